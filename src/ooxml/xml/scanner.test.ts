/*
 * Pins down what XmlScanner reports: tokens that cover the source, names under chosen prefixes,
 * the walk over children, and the message of each failure. Most tests go through `tokens`, which
 * reads a source to its end and gives a list that is easy to compare. Texts and bytes must give
 * the same tokens and the same errors.
 */
import { describe, expect, it, test } from 'vitest'
import { encodeXmlTextLike } from './encoding'
import { XmlScanner, type XmlScannerOptions } from './scanner'

/** Each token as "kind source", elements with their reported name. */
function tokens(source: ConstructorParameters<typeof XmlScanner>[0], options?: XmlScannerOptions): string[] {
  const xml = new XmlScanner(source, options)
  const seen: string[] = []
  while (xml.next()) {
    const what = xml.kind === 'start' || xml.kind === 'end' ? xml.name : xml.source
    seen.push(`${xml.kind} ${what}`)
  }
  return seen
}

/**
 * Holds the awkward cases in one document: a no-break space between attributes, a `>` inside a
 * value, blanks around `=`, a line break before the closing `>`, CDATA that ends in extra
 * brackets, and a blank between `/` and `>`.
 */
const everything = `<?xml version="1.0"?>\r\n<!-- <a> --><w:a \u00a0 x="1 > 0" w:y = '"'\n><b/>text &amp; <![CDATA[<c>]]]]><d\t/ ></w:a >\n<?end?>`

it('covers the source without a gap', () => {
  const xml = new XmlScanner(everything)
  let covered = ''
  while (xml.next()) {
    // Each token begins where the one before it ended, so nothing is left out or reported twice.
    expect(xml.start).toBe(covered.length)
    covered += xml.source
    expect(xml.end).toBe(covered.length)
  }
  expect(covered).toBe(everything)
})

it('gives names, attributes and text', () => {
  // An empty element gives a start and an end, though its tag stands in the source once.
  expect(tokens(everything)).toEqual([
    'instruction <?xml version="1.0"?>',
    'text \r\n',
    'comment <!-- <a> -->',
    'start w:a',
    'start b',
    'end b',
    'text text &amp; ',
    'cdata <![CDATA[<c>]]]]>',
    'start d',
    'end d',
    'end w:a',
    'text \n',
    'instruction <?end?>',
  ])
  const xml = new XmlScanner(everything)
  // Stops on the first start tag, the root; attributes are asked for while the scanner stands
  // there.
  while (xml.next() !== 'start');
  expect([xml.attributeCount, xml.attribute('x'), xml.attribute('w:y'), xml.attribute('y')]).toEqual([
    2,
    '1 > 0',
    '"',
    undefined,
  ])
  // Joins the texts of all descendants, with `&amp;` resolved and CDATA as it stands. It reads up
  // to the root's end, hence the depth of 0.
  expect(xml.readText()).toBe('text & <c>]]')
  expect(xml.depth).toBe(0)
})

it('reads bytes piece by piece, wherever they are cut', () => {
  const text = `<a b="漢字"><c d='${'long '.repeat(20)}'/>😀 text</a>`
  // The byte order mark must not show up as text: the tokens are compared with those of the text
  // without it.
  const utf8 = new TextEncoder().encode(`\ufeff${text}`)
  const utf16 = encodeXmlTextLike(text, Uint8Array.of(0xfe, 0xff))
  for (const bytes of [utf8, utf16]) {
    // Size 1 cuts through the byte order mark and every longer character; 1000 is more than either
    // encoding takes, so all comes in one piece.
    for (const size of [1, 2, 3, 7, 64, 1000]) {
      const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) =>
        bytes.subarray(i * size, (i + 1) * size),
      )
      expect(tokens(pieces)).toEqual(tokens(text))
    }
  }
})

describe('namespaces', () => {
  // Two namespaces share `w`, as two dialects do, and the empty prefix gives bare names. A
  // document that uses `w` for a namespace not listed here gets `{urn:other}p`, so it can't be
  // taken for the known one. Prefixes that aren't customary, or aren't declared, stay as written.
  const prefixes = { 'urn:main': 'w', 'urn:strict-main': 'w', 'urn:drawing': 'a', 'urn:sheet': '' }

  test.each([
    ['<w:p xmlns:w="urn:main"><w:r/></w:p>', 'w:p w:r'],
    ['<ns0:p xmlns:ns0="urn:strict-main"><ns0:r/></ns0:p>', 'w:p w:r'],
    ['<p xmlns="urn:main"><r xmlns="urn:drawing"/><r/></p>', 'w:p a:r w:r'],
    ['<x:row xmlns:x="urn:sheet"><x:c/></x:row>', 'row c'],
    ['<w:p xmlns:w="urn:other"><v:r xmlns:v="urn:vml"/></w:p>', '{urn:other}p v:r'],
    ['<w:p><a:r/></w:p>', 'w:p a:r'],
  ])('%s reports %s', (text, names) => {
    const starts = tokens(text, { prefixes }).filter((token) => token.startsWith('start '))
    expect(starts.map((token) => token.slice(6)).join(' ')).toBe(names)
  })

  it('end with the element that declares them', () => {
    // The last `p:c` stands behind the end of `b`, so its prefix has no namespace any more.
    const xml = new XmlScanner('<a><b xmlns="urn:1" xmlns:p="urn:2"><p:c p:d="" e=""/></b><p:c/></a>')
    const seen: unknown[] = []
    while (xml.next()) if (xml.kind === 'start') seen.push(xml.namespace)
    expect(seen).toEqual([undefined, 'urn:1', 'urn:2', undefined])
  })
})

it('walks children and leaves out what nobody reads', () => {
  const xml = new XmlScanner(
    '<list><item>1</item><other><item>no</item></other><item/><item>2<b>3</b></item></list><after/>',
  )
  xml.next()
  // Taken while the scanner stands on the start of `list`: nextChild needs this depth to know
  // whose children to give.
  const list = xml.depth
  const items: string[] = []
  while (xml.nextChild(list)) if (xml.name === 'item') items.push(xml.readText())
  // The item inside `other` is no child of the list, so "no" is missing. The last item includes
  // the text of its `b`.
  expect(items).toEqual(['1', '', '23'])
  // The walk ends on the list's own end tag and doesn't run on to `after`.
  expect([xml.kind, xml.name]).toEqual(['end', 'list'])
})

// Offsets count from 0. End tags are compared by the whole name as written, so neither `x:a` nor
// `ab` is closed by `</a>`.
test.each([
  ['<!-- never ends', 'Unterminated XML token: -->'],
  ['<a><![CDATA[ ]]</a>', 'Unterminated XML token: ]]>'],
  ['<?xml ', 'Unterminated XML token: ?>'],
  ['<a', 'Unterminated XML tag'],
  ['<a b="1>', 'Unterminated XML tag'],
  ['<a></a', 'Unterminated XML tag'],
  ['<1/>', 'Expected XML name at offset 1'],
  ['<a ="1"/>', 'Expected XML name at offset 3'],
  ['<x:a></a>', 'Unmatched XML end tag: a'],
  ['<ab></a>', 'Unmatched XML end tag: a'],
  ['</a>', 'Unmatched XML end tag: a'],
  ['<a b/>', 'Malformed XML attribute: b'],
  ['<a b=1/>', 'Unquoted XML attribute: b'],
  ['<a / b="1">', 'Malformed XML tag: a'],
  ['<a><b>', 'Unclosed XML element: b'],
  ['<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>', 'XML document types are not allowed'],
])('%s fails: %s', (text, message) => {
  expect(() => tokens(text)).toThrow(message)
  expect(() => tokens([new TextEncoder().encode(text)])).toThrow(message)
})

it('refuses bottomless nesting', () => {
  // No `maxDepth` is given, so this is the default limit. The error must come before the end of
  // the source, where the elements would be reported as unclosed.
  expect(() => tokens('<a>'.repeat(3000))).toThrow('XML is nested deeper than 2000 elements')
})

it('skips a document type on demand and expands nothing from it', () => {
  // The comment and the quoted value both hold a `]>` or `]` that doesn't end the document type,
  // and the comment and the instruction hold a lone quote that doesn't open a string.
  const text = `<!DOCTYPE a [<!-- it's ]> --><!ENTITY b "]>"><?p '?>]><a>&b;</a>`
  // The last 10 characters are `<a>&b;</a>`; all before them is one token. The reference `&b;`
  // stays as it is.
  expect(tokens(text, { doctype: 'skip' })).toEqual([`doctype ${text.slice(0, -10)}`, 'start a', 'text &b;', 'end a'])
})
