/*
 * Exercises the two edits of a text stream, replacing a range of characters and formatting it, on
 * small sources whose results are compared as whole strings. Offsets count decoded characters
 * across all the text elements under the selected `p`, so the rows mostly vary where a range
 * begins and ends against element borders, atomic elements and runs. `outcome` turns a thrown
 * error into its message, which lets success and failure share one table.
 */
import { describe, expect, it, test } from 'vitest'
import { formatXmlTextStream } from './run-formatting'
import { replaceXmlTextStream } from './text-stream'

const p = { name: 'p' }
/**
 * A `tab` takes up one character of the stream and a `mark` none, while text inside `rPr` is not
 * counted.
 */
const names = { textElementNames: ['t'], atomicElementText: { tab: '\t', mark: null }, propertyElementNames: ['rPr'] }

function outcome(edit: () => string): string {
  try {
    // Takes off the `<p>` that the tests wrap around their content; a result that is not wrapped
    // exactly so stays whole.
    return edit().replace(/^<p>([^]*)<\/p>$/, '$1')
  } catch (error) {
    return (error as Error).message
  }
}

describe('replacing', () => {
  const two = '<r><t>ab</t></r><r><t>cd</t></r>'
  const tabbed = '<t>ab</t><tab/><t>cd</t>'
  // An insertion on the border of two text elements goes to the end of the earlier one, but after
  // a tab it goes to the start of the next, as at 3 in "ab", tab, "cd". An unknown entity counts
  // as the characters it is written with, so after `&own;` the next text starts at 5; its element
  // can be passed over but not edited. A changed CDATA section comes back as escaped text.
  test.each<[string, number, number, string, string]>([
    [two, 2, 2, 'X', '<r><t>abX</t></r><r><t>cd</t></r>'],
    [two, 0, 0, 'X', '<r><t>Xab</t></r><r><t>cd</t></r>'],
    [two, 1, 3, 'X', '<r><t>aX</t></r><r><t>d</t></r>'],
    [two, 0, 4, '', '<r><t></t></r><r><t></t></r>'],
    [two, 1, 2, 'b', two],
    [two, 3, 5, '', 'XML text stream range is invalid: 3-5'],
    [tabbed, 3, 3, 'X', '<t>ab</t><tab/><t>Xcd</t>'],
    [tabbed, 2, 2, 'X', '<t>abX</t><tab/><t>cd</t>'],
    [tabbed, 1, 3, 'X', 'XML text stream replacement intersects an immutable inline element'],
    ['<tab/><tab/>', 1, 1, 'X', 'XML text stream insertion has no adjacent editable text element'],
    ['<r/>', 0, 0, 'X', 'XML text stream has no editable text elements'],
    ['<r/>', 0, 0, '', '<r/>'],
    ['<t/>', 0, 0, 'X', 'Editable XML text element is self-closing: t'],
    ['<t><![CDATA[a<b]]></t>', 1, 2, '&', '<t>a&amp;b</t>'],
    ['<t>&own;</t><t>a</t>', 5, 6, 'b', '<t>&own;</t><t>b</t>'],
    ['<t>&own;</t>', 0, 0, 'b', 'Unsupported XML entity in text element: &own;'],
    ['<rPr><t>no</t></rPr><t>a</t>', 0, 1, 'b', '<rPr><t>no</t></rPr><t>b</t>'],
  ])('%s from %i to %i by %j gives %s', (content, start, end, value, expected) => {
    expect(outcome(() => replaceXmlTextStream(`<p>${content}</p>`, p, { ...names, start, end, value }))).toBe(expected)
  })

  // The range 0-9 is also too long for a text of one character, so the message shows that the
  // expected text is compared before the range.
  it('tells first that the caller looks at an old text', () => {
    const change = { ...names, start: 0, end: 9, value: '', expectedText: 'old' }
    expect(outcome(() => replaceXmlTextStream('<p><t>a</t></p>', p, change))).toBe(
      'XML text stream no longer matches the editor source text',
    )
  })

  it('reads the active branch of alternate content, or all of them', () => {
    const mc = 'http://schemas.openxmlformats.org/markup-compatibility/2006'
    const text = (a: string, b: string) =>
      `<p xmlns:m="${mc}" xmlns:n="urn:n"><m:AlternateContent><m:Choice Requires="n"><t>${a}</t></m:Choice><m:Fallback><t>${b}</t></m:Fallback></m:AlternateContent></p>`
    // Without an argument the option is undefined and both branches belong to the stream, which
    // then reads "ab".
    const replace = (supportedNamespaceUris?: string[]) =>
      replaceXmlTextStream(text('a', 'b'), p, {
        ...names,
        alternateContent: supportedNamespaceUris && { supportedNamespaceUris },
        start: 0,
        end: 1,
        value: 'X',
      })
    expect(replace(['urn:n'])).toBe(text('X', 'b'))
    expect(replace([])).toBe(text('a', 'X'))
    // The range 0-1 covers just the first character of "ab", so the second branch keeps its text.
    expect(replace()).toBe(text('X', 'b'))
  })
})

describe('formatting', () => {
  const order = ['b', 'i', 'sz']
  const format = (
    content: string,
    start: number,
    end: number,
    properties: Record<string, string | null>,
    ordered = true,
  ) =>
    outcome(() =>
      formatXmlTextStream(`<p>${content}</p>`, p, {
        ...names,
        runElementNames: ['r'],
        propertyContainerName: 'rPr',
        propertyOrder: ordered ? order : undefined,
        properties,
        start,
        end,
      }),
    )
  const bold = { b: '<b/>' }

  // The second column is computed while the table is built. In "halves" the range 1-3 cuts "ab"
  // and "cd" in the middle, and both pieces of the first run keep its attribute and old
  // properties. In the row with the mark, what precedes the text stays in the first piece, and the
  // tab, "c" and the note follow into the last. The final row fails because `x` holds a text
  // element below a direct child of the run.
  test.each<[string, string, string]>([
    [
      'whole runs',
      format('<r><t>ab</t></r><r><rPr><sz/></rPr><t>cd</t></r>', 0, 4, bold),
      '<r><rPr><b/></rPr><t>ab</t></r><r><rPr><b/><sz/></rPr><t>cd</t></r>',
    ],
    [
      'halves',
      format('<r x="1"><rPr><i/></rPr><t>ab</t></r><r><t>cd</t></r>', 1, 3, bold),
      '<r x="1"><rPr><i/></rPr><t>a</t></r><r x="1"><rPr><b/><i/></rPr><t>b</t></r><r><rPr><b/></rPr><t>c</t></r><r><t>d</t></r>',
    ],
    [
      'a middle, with what stands beside the text',
      format('<r><mark/> <t a="1">a&amp;b</t><tab/><t>c</t><note/></r>', 1, 3, bold),
      '<r><mark/> <t a="1">a</t></r><r><rPr><b/></rPr><t a="1">&amp;b</t></r><r><tab/><t>c</t><note/></r>',
    ],
    ['removal', format('<r><rPr><b/><i/></rPr><t>ab</t></r>', 0, 2, { b: null }), '<r><rPr><i/></rPr><t>ab</t></r>'],
    ['removal of nothing', format('<r><t>ab</t></r>', 0, 2, { b: null }), '<r><t>ab</t></r>'],
    [
      'without an order',
      format('<r><rPr><sz/></rPr><t>a</t></r>', 0, 1, bold, false),
      '<r><rPr><sz/><b/></rPr><t>a</t></r>',
    ],
    ['nothing', format('<r><t>ab</t></r>', 1, 1, bold), '<r><t>ab</t></r>'],
    ['no run', format('<t>ab</t>', 0, 1, bold), 'XML text element has no editable run ancestor: t'],
    ['too far', format('<r><t>ab</t></r>', 0, 3, bold), 'XML text format range is invalid: 0-3'],
    [
      'half a tab',
      format('<r><t>a</t><x><t>b</t></x></r>', 0, 1, bold),
      'Partial XML run formatting requires a branch-aware nested-stream splitter',
    ],
  ])('%s', (_, result, expected) => {
    expect(result).toBe(expected)
  })

  // The names given without a prefix, such as `t` and `p`, match the `w:` elements here.
  it('keeps the blanks where a word text is cut', () => {
    const w = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
    const result = formatXmlTextStream(`<w:p ${w}><w:r><w:t>a b</w:t></w:r></w:p>`, p, {
      ...names,
      runElementNames: ['w:r'],
      propertyContainerName: 'w:rPr',
      properties: { 'w:b': '<w:b/>' },
      start: 0,
      end: 1,
    })
    // The range starts at 0, so no run comes before the formatted one. Just " b" has a blank at
    // its edge and needs the attribute; "a" keeps its start tag as it was.
    expect(result).toContain(
      '<w:r><w:rPr><w:b/></w:rPr><w:t>a</w:t></w:r><w:r><w:t xml:space="preserve"> b</w:t></w:r>',
    )
  })
})
