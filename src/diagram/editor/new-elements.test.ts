import { expect, test } from 'vitest'
import type { VsdxAction, VsdxShape } from '../model'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import { boxForLetters, heightAtWidth, heightForText, TEXT_BOX, useNewElements } from './new-elements'

const title = 'How we lend musical instruments'
const box: VsdxShape = {
  ...TEXT_BOX,
  id: 'box',
  sourceShapeId: 1,
  x: 0,
  y: 0,
  width: 120,
  height: 20,
  zIndex: 0,
  text: title,
}

test.each([
  ['that is as high as its text goes with that', {}, true],
  ['that was made higher stays so', { height: 200 }, false],
  ['with a frame stays as high as it is', { stroke: '#000000' }, false],
] as const)('a text box %s when it is made wider', (_, more, isFitted) => {
  // The height is fitted to the text first, since `heightAtWidth` gives undefined for a box that
  // is 2 or more off its text, as with 200, or that has a visible stroke.
  const shape = { ...box, height: heightForText(box), ...more }
  const height = heightAtWidth(shape, 400)
  expect(height !== undefined && height < shape.height).toBe(isFitted)
})

test.each([
  ['on one line stays on it', { width: 300 }, true, true],
  ['breaks only where the page ends', { width: 300, x: 450 }, true, false],
  ['on two lines doesn’t get a third one', { width: 170 }, true, false],
  ['of several lines gets higher', { text: `${title} ${title}` }, false, false],
] as const)('a title that gets larger %s', (_, more, isWider, isOneLine) => {
  const before = { ...box, ...more }
  const larger = { ...before, textFormat: { fontSizePt: 24 } }
  // Just the sides that change are returned, so the others come from the box before. At x = 450
  // the page leaves 816 - 450 = 366 for the width.
  const { width = before.width, height = before.height } = boxForLetters(before, larger, 816)
  // A height below 60 stands for a single line of the 24 pt letters.
  expect([width > before.width, height < 60, before.x + width <= 816]).toEqual([isWider, isOneLine, true])
})

test('a text box whose beginning somebody points to stays on the page, one that was drawn lies as it was', () => {
  const page = { id: 0, name: '', width: 800, height: 600, elements: [] }
  const made: VsdxShape[] = []
  const drawing = {
    session: { value: { nextSourceShapeId: () => -1, sharedElementId: () => 'box' } },
    isEditable: { value: true },
    run([action]: readonly VsdxAction[]) {
      // `run` calls the drawing a second time for covered names, so other actions, or none, arrive
      // here too.
      if (action?.type === 'text-box.insert') made.push(action.textBox)
      return { createdIds: ['box'] }
    },
  } as unknown as DrawingBinding
  const selection = { page: { value: page }, select() {} } as unknown as DrawingSelection
  const { insertTextBox } = useNewElements(drawing, selection)
  for (const place of [
    { x: 40, y: 590 },
    { x: 790, y: 40 },
    { x: 40, y: 590, width: 300 },
    { x: 40, y: 700 },
  ]) {
    insertTextBox({ ...place, text: '' })
  }
  // Without a width the box is 220 by 56: 590 becomes 600 - 56 = 544, and 790 becomes 800 - 220 =
  // 580. A given width, or a start beyond the page such as 700, leaves the place alone.
  expect(made.map(({ x, y }) => [x, y])).toEqual([
    [40, 544],
    [580, 40],
    [40, 590],
    [40, 700],
  ])
})
