/*
 * Checks the element parser against one small XML text, comparing element fields and the text cut
 * out by the reported positions, then name matching and the sharing of parsed lists between calls.
 */
import { expect, it, test } from 'vitest'
import { matchesXmlName, parseSourceXmlRanges } from './elements'

const W = 'urn:w'
/**
 * Holds tag-like text in a comment and a CDATA section, a `>` inside an attribute value and an
 * undeclared prefix `v`; none of the `<no/>` may turn up as an element.
 */
const text = `<?xml version="1.0"?>\n<w:doc xmlns:w="${W}" xmlns="urn:d">
  <w:p a="x > y" w:b='&amp;&#x41;&nbsp;' xml:space="preserve"><t/><!-- <no/> --><![CDATA[<no/>]]></w:p >
  <v:q /></w:doc>\n<!-- end -->`

it('locates elements, tags and content', () => {
  const elements = parseSourceXmlRanges(text)
  const cut = (from: number, to: number) => text.slice(from, to)
  expect(elements.map((e) => [e.qName, e.namespaceUri, e.parent, e.children, e.selfClosing])).toEqual([
    ['w:doc', W, undefined, [1, 3], false],
    ['w:p', W, 0, [2], false],
    ['t', 'urn:d', 1, [], true],
    ['v:q', 'urn:ooxml-core:unbound-prefix:v', 0, [], true],
  ])
  const [doc, p, , q] = elements
  expect(cut(p!.startTagEnd, p!.endTagStart)).toBe('<t/><!-- <no/> --><![CDATA[<no/>]]>')
  expect(cut(p!.endTagStart, p!.end)).toBe('</w:p >')
  expect(cut(q!.startTagStart, q!.end)).toBe('<v:q />')
  // A self-closing element has no end tag, so both positions fall back to the end of its only tag.
  expect([q!.endTagStart, q!.end]).toEqual([q!.startTagEnd, q!.startTagEnd])
  expect(text.slice(doc!.end)).toBe('\n<!-- end -->')
  // `t` declares no namespace, so it must share the very map of its ancestor, not an equal copy.
  expect(elements[2]!.namespaceBindings).toBe(doc!.namespaceBindings)
  expect([...doc!.namespaceBindings.keys()]).toEqual(['xml', 'xmlns', 'w', ''])
})

it('locates attributes and resolves their names', () => {
  const { attributes } = parseSourceXmlRanges(text)[1]!
  expect(attributes.map((a) => [a.name, a.namespaceUri, a.value, a.quote])).toEqual([
    ['a', null, 'x > y', '"'],
    ['w:b', W, '&A&nbsp;', "'"],
    ['xml:space', 'http://www.w3.org/XML/1998/namespace', 'preserve', '"'],
  ])
  // The range covers the raw text, while `value` above is decoded: `&amp;&#x41;` becomes `&A`, and
  // the unknown `&nbsp;` stays.
  expect(text.slice(attributes[1]!.valueStart, attributes[1]!.valueEnd)).toBe('&amp;&#x41;&nbsp;')
  expect(text.slice(attributes[0]!.fullStart, attributes[0]!.fullEnd)).toBe(' a="x > y"')
  const declarations = parseSourceXmlRanges(text)[0]!.attributes
  expect(declarations.map((a) => a.namespaceUri)).toEqual(Array(2).fill('http://www.w3.org/2000/xmlns/'))
})

test.each([
  ['p', true],
  ['w:p', true],
  ['v:p', false],
  [{ namespaceUri: W, localName: 'p' }, true],
  [{ namespaceUri: null, localName: 'p' }, false],
])('w:p is %j: %s', (name, matches) => {
  expect(matchesXmlName(parseSourceXmlRanges(text)[1]!, name)).toBe(matches)
})

it('accepts several top elements and reads a text anew only when four others came between', () => {
  const texts = Array.from({ length: 5 }, (_, i) => `<a${i}/><b/>`)
  const first = texts.map(parseSourceXmlRanges)
  expect(first[0]!.map((e) => e.parent)).toEqual([undefined, undefined])
  // After five texts the list holds numbers 4, 3, 2 and 1, so the last is still shared while the
  // first has dropped out and is parsed again.
  expect(parseSourceXmlRanges(texts[4]!)).toBe(first[4])
  expect(parseSourceXmlRanges(texts[0]!)).not.toBe(first[0])
})
