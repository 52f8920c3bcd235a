/*
 * Checks edits that address an element's text by decoded offsets while the raw writing around them
 * has to survive. The splice table gives content, start, end, value and the expected content or
 * error message. The other tests cover empty elements, the expected-text guard, setting a whole
 * text and keeping outer blanks.
 */
import { describe, expect, it, test } from 'vitest'
import { setXmlElementText, spliceXmlElementText } from './element-text'

const t = { name: 't' }

function outcome(edit: () => string): string {
  try {
    return edit()
  } catch (error) {
    return (error as Error).message
  }
}

const indivisible = 'XML text splice offset falls inside an indivisible lexical token'

describe('splicing', () => {
  // Offsets count decoded units: `a&amp;b` has length 3, and its range 1 to 2 is the whole
  // reference. At offset 2 of `ab<!--c-->cd` an insertion goes behind the comment, a range ending
  // there stops before it, and a range from 1 to 3 would enclose it and is refused. The emoji
  // takes two units, so offset 2 falls into its middle.
  test.each<[string, number, number, string, string]>([
    ['a&amp;b', 1, 1, 'x', 'ax&amp;b'],
    ['a&amp;b', 1, 2, '<', 'a&lt;b'],
    ['a&amp;b', 0, 1, 'a', 'a&amp;b'],
    ['ab<!--c-->cd', 2, 2, 'x', 'ab<!--c-->xcd'],
    ['ab<!--c-->cd', 2, 4, 'x', 'ab<!--c-->x'],
    ['ab<!--c--><?d?>cd', 0, 2, 'x', 'x<!--c--><?d?>cd'],
    ['ab<!--c-->cd', 1, 3, 'x', 'XML text splice cannot remove text around interstitial lexical markup'],
    ['a\r\nb', 1, 2, ' ', 'a b'],
    ['a😀b', 2, 2, 'x', indivisible],
    ['<![CDATA[ab]]>c', 1, 1, 'x', indivisible],
    ['<![CDATA[ab]]>c', 0, 2, 'x', 'xc'],
    ['ab', 1, 3, '', 'XML text splice range is outside the decoded text'],
    ['ab', 2, 1, '', 'Invalid decoded XML text splice range'],
    ['a<b/>', 0, 0, '', 'XML element must hold text only: t'],
    ['a&nbsp;', 0, 0, 'x', 'Unsupported XML entity in text element: &nbsp;'],
    ['a', 0, 0, '\0', 'XML text splice value contains a character forbidden by XML 1.0'],
  ])('%j from %i to %i by %j gives %j', (content, start, end, value, expected) => {
    const result = outcome(() => spliceXmlElementText(`<t>${content}</t>`, t, { start, end, value }))
    // Strips the wrapper from a successful result; an error message does not match the pattern and
    // is compared as it is.
    expect(result.replace(/^<t>([^]*)<\/t>$/, '$1')).toBe(expected)
  })

  it('opens an empty element, and checks what the caller expects', () => {
    const splice = (text: string, expectedText?: string | null) =>
      outcome(() => spliceXmlElementText(text, t, { start: 0, end: 0, value: 'x', expectedText }))
    expect(splice('<t a="1"/>', '')).toBe('<t a="1">x</t>')
    expect(splice('<t>a</t>', 'a')).toBe('<t>xa</t>')
    expect(splice('<t>a</t>', 'b')).toBe('XML text splice expected value does not match')
    // Null is not the same as leaving the expectation out: it equals no text, not even an empty
    // one.
    expect(splice('<t></t>', null)).toBe('XML text splice expected value does not match')
  })
})

// Equality is judged on decoded text, so `&#65;` with a comment already equals `A` and is kept. A
// different value replaces the whole content, and the comment goes with it.
it('sets text only where it differs', () => {
  expect(setXmlElementText('<t/>', t, '')).toBe('<t/>')
  expect(setXmlElementText('<t>&#65;<!--c--></t>', t, 'A')).toBe('<t>&#65;<!--c--></t>')
  expect(setXmlElementText('<t>&#65;<!--c--></t>', t, 'a & b')).toBe('<t>a &amp; b</t>')
})

it('keeps blanks at the ends of texts that readers would trim', () => {
  const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const drawing = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"'
  expect(setXmlElementText(`<w:r ${word}><w:t>a</w:t></w:r>`, t, 'a ')).toBe(
    `<w:r ${word}><w:t xml:space="preserve">a </w:t></w:r>`,
  )
  // The drawing text has the same local name `t`, but its namespace is not one that gets the
  // attribute.
  expect(setXmlElementText(`<a:r ${drawing}><a:t>a</a:t></a:r>`, t, 'a ')).toBe(`<a:r ${drawing}><a:t>a </a:t></a:r>`)
})
