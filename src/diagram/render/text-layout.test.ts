import { expect, test } from 'vitest'
import { layOutText } from './text-layout'

/** Each letter is as wide as it is high. */
const measurer = { width: (text: string) => text.length * 10, extent: () => ({ ascent: 8, descent: 2 }) }

test.each([
  ['Come ', 'now', ['Come  0', 'now 50']],
  ['نعم ', '(OK)', ['(OK) 0 rtl', 'نعم  40 rtl']],
])('the formats of a line follow one another as one reads: %s', (first, second, expected) => {
  const textRuns = [{ text: first, format: { bold: true } }, { text: second }]
  const area = { x: 0, y: 0, width: 200, height: 20 }
  const { pieces } = layOutText({ textAlignment: 'left', textRuns }, area, measurer)
  const shown = pieces.map(({ text, x, isRightToLeft }) => `${text} ${x}${isRightToLeft ? ' rtl' : ''}`)
  expect(shown).toEqual(expected)
})
