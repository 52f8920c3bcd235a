/*
 * Checks the ruler's arithmetic: ticks, the limits of indents, the places of markers and the
 * commands for several paragraphs. An empty section gives the default page, 816 px wide with
 * margins of 96 px, and 3 pt are 4 px throughout.
 */
import { expect, test } from 'vitest'
import type { ParagraphFormat } from '@/word/model'
import { dragPoints, indentCommands, indentMarkerLeft, rulerMetrics, withIndent } from './ruler-metrics'

test('centimetres are counted from the left margin', () => {
  const { ticks } = rulerMetrics({})
  // The text is 624 px wide and a quarter of a centimetre about 9.45 px, so 66 steps fit, and the
  // tick at zero makes 67. Every fourth one after zero has a label, the last at index 64.
  expect(ticks).toHaveLength(67)
  expect(ticks.flatMap(({ label }) => label ?? [])).toEqual(Array.from({ length: 16 }, (_, index) => `${index + 1}`))
})

// The left indent of 36 pt limits how far the first line hangs out; the other two stay between 0
// and 360.
test.each([
  ['first', -100, { firstLineIndentPt: -36 }],
  ['left', 900, { leftIndentPt: 360 }],
  ['right', -9, { rightIndentPt: 0 }],
] as const)('the %s indent set to %d pt', (marker, points, expected) => {
  expect(withIndent({ leftIndentPt: 36 }, marker, points)).toEqual(expected)
})

test('markers stand where the text begins and ends', () => {
  const format = { leftIndentPt: 36, firstLineIndentPt: -18, rightIndentPt: 9 }
  const at = (['first', 'left', 'right'] as const).map((marker) => indentMarkerLeft(marker, format, rulerMetrics({})))
  expect(at).toEqual([96 + 24, 96 + 48, 816 - 96 - 12])
  // 12 px at half zoom are 24 px of the page, or 18 pt. Going right makes a right indent smaller,
  // and larger once the text is turned.
  expect(dragPoints('right', 12, 0.5)).toBe(-18)
  const turned = { ...format, rightToLeft: true }
  const there = (['first', 'left', 'right'] as const).map((marker) =>
    indentMarkerLeft(marker, turned, rulerMetrics({})),
  )
  expect(there).toEqual([816 - 96 - 24, 816 - 96 - 48, 96 + 12])
  expect(dragPoints('right', 12, 0.5, turned)).toBe(18)
})

test('all selected paragraphs get the indent; first lines hang out as far as each allows', () => {
  const paragraphs = [72, 0].map((leftIndentPt) => ({
    id: `at ${leftIndentPt}`,
    type: 'paragraph' as const,
    format: { leftIndentPt },
    children: [],
  }))
  const indents = (indent: ParagraphFormat) =>
    indentCommands(paragraphs, indent, ({ format }) => format).flatMap((command) =>
      command.type === 'paragraph.format' ? command.blockIds.map((id) => [id, command.format]) : [],
    )
  expect(indents({ leftIndentPt: 36 })).toEqual([
    ['at 72', { leftIndentPt: 36 }],
    ['at 0', { leftIndentPt: 36 }],
  ])
  // The second paragraph has no indent to hang into. Its limit is a negated zero, and `toEqual`
  // tells -0 from 0.
  expect(indents({ firstLineIndentPt: -36 })).toEqual([
    ['at 72', { firstLineIndentPt: -36 }],
    ['at 0', { firstLineIndentPt: -0 }],
  ])
})
