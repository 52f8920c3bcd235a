/*
 * Checks which shapes slideShapes leaves over, what padding their words keep and when they may no
 * longer wrap. The first table compares ids and the padding of the last shape, the second looks at
 * wrapping alone.
 */
import { expect, test } from 'vitest'
import type { PptxElement, PptxTextElement } from '../../model'
import { slideShapes } from './slide-shapes'

const circle: PptxElement = {
  id: 'a',
  type: 'shape',
  shapeType: 'ellipse',
  fill: '#C2452D',
  x: 10,
  y: 0,
  width: 100,
  height: 100,
}
const words = (fields: Partial<PptxTextElement> = {}): PptxElement => ({
  id: 'b',
  type: 'text',
  padding: { left: 0, top: 0, right: 0, bottom: 0 },
  paragraphs: [{ runs: [{ text: 'Sow' }] }],
  x: 30,
  y: 20,
  width: 60,
  height: 60,
  ...fields,
})
/** What the outline of a circle leaves to its words begins here. */
const corner = 50 * (1 - Math.SQRT1_2)

// The words begin 20 inside the circle at each side and its outline takes about 14.6 of that, so
// about 5.4 is left.
test.each<[what: string, shapes: PptxElement[], ids: string[], room: number]>([
  ['words on a circle are its own', [circle, words()], ['a'], 20 - corner],
  [
    'words in a circle keep their room',
    [words({ ...circle, type: 'text', padding: { left: 20, top: 20, right: 20, bottom: 20 } })],
    ['a'],
    20 - corner,
  ],
  ['words beside it stay apart', [circle, words({ x: 200 })], ['a', 'b'], 0],
  ['words with a ground stay apart', [circle, words({ fill: '#FFFFFF' })], ['a', 'b'], 0],
])('%s', (_, shapes, ids, room) => {
  const made = slideShapes(shapes)
  expect(made.map(({ id }) => id)).toEqual(ids)
  const last = made.at(-1) as PptxTextElement
  expect(last.paragraphs[0]!.runs[0]!.text).toBe('Sow')
  for (const side of Object.values(last.padding!)) expect(side).toBeCloseTo(room, 1)
})

// On the right, 5 is less than the 14.6 that the outline takes: the padding there stops at 0 and
// the text counts as tight. Words with a space between them may still break, so their wrap stays
// unset.
test.each([
  ['Sow', 'none'],
  ['Sow it', undefined],
])('%s, which had more room than a circle leaves to words, stays on its line', (text, wrap) => {
  const paragraphs = [{ runs: [{ text }] }]
  const made = slideShapes([words({ ...circle, type: 'text', paragraphs, padding: { left: 50, top: 20, right: 5 } })])
  expect((made[0] as PptxTextElement).wrap).toBe(wrap)
})
