/*
 * Checks which elements a common fill or line reaches, using small boxes that all start at the
 * same height.
 */
import { expect, test } from 'vitest'
import type { PptxTextElement } from './element'
import { paintedTogether } from './painted-ground'

const text = (id: string, x: number, width: number, fields: Partial<PptxTextElement> = {}): PptxTextElement => ({
  id,
  type: 'text',
  x,
  y: 0,
  width,
  height: 20,
  paragraphs: [{ runs: [{ text: '1' }] }],
  ...fields,
})
const dot = text('dot', 0, 20, { fill: '#D24726', paragraphs: [] })

// In the third case the "1" is about 12 wide at the left of its box, so its middle, near x = 6,
// misses the dot at 100 to 120.
test.each([
  ['a number on its dot', [dot, text('a', 0, 20)], ['dot']],
  ['a label beside its dot', [dot, text('a', 30, 90)], ['dot', 'a']],
  ['a label whose wide box reaches below the dot', [{ ...dot, x: 100 }, text('a', 0, 220)], ['dot', 'a']],
  ['a framed number', [dot, text('a', 0, 20, { line: { color: '#000000' } })], ['dot', 'a']],
  ['bare boxes alone', [text('a', 0, 20), text('b', 0, 20)], ['a', 'b']],
])('of %s, a common colour paints %j', (_, elements, painted) => {
  expect(paintedTogether(elements).map(({ id }) => id)).toEqual(painted)
})
