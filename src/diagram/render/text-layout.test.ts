/*
 * Checks line layout with a measurer of fixed letter widths, so that expected places can be
 * counted by hand: ten units a letter, whatever the style.
 */
import { expect, test } from 'vitest'
import type { VsdxConnector } from '../model'
import { labelRoom } from './text-bounds'
import { layOutText } from './text-layout'

/** Each letter is as wide as it is high. */
const measurer = { width: (text: string) => text.length * 10, extent: () => ({ ascent: 8, descent: 2 }) }

test.each([
  ['Come ', 'now', ['Come  0', 'now 50']],
  ['نعم ', '(OK)', ['(OK) 0 rtl', 'نعم  40 rtl']],
])('the formats of a line follow one another as one reads: %s', (first, second, expected) => {
  // Five letters put the second run at 50. In the Arabic case the first run stands on the right,
  // behind the 40 units of "(OK)".
  const textRuns = [{ text: first, format: { bold: true } }, { text: second }]
  const area = { x: 0, y: 0, width: 200, height: 20 }
  const { pieces } = layOutText({ textAlignment: 'left', textRuns }, area, measurer)
  const shown = pieces.map(({ text, x, isRightToLeft }) => `${text} ${x}${isRightToLeft ? ' rtl' : ''}`)
  expect(shown).toEqual(expected)
})

test.each([
  ['yes, please', 70],
  ['warranty', 90],
  ['not under warranty', 90],
])('on a short line the label %j breaks between its words only', (text, expected) => {
  const path = 'M 0 0 L 70 0'
  // The longest word decides: "warranty" takes 80, and the label margins of 5 on both sides make
  // it 90.
  const line = { kind: 'connector', x: 0, y: 0, width: 70, height: 0, path, fromShapeId: 1, toShapeId: 2, text }
  expect(labelRoom(line as VsdxConnector, measurer)).toBe(expected)
})

test('names break behind their hyphens, attributes not behind a minus', () => {
  const text = 'Ada Moosbrugger-Unterwalden -bunks'
  // "Ada Moosbrugger-" fills the 160 exactly. "Unterwalden -bunks" would need 180.
  const { pieces } = layOutText({ text }, { x: 0, y: 0, width: 160, height: 20 }, measurer)
  expect(pieces.map((piece) => piece.text)).toEqual(['Ada Moosbrugger-', 'Unterwalden', '-bunks'])
})
