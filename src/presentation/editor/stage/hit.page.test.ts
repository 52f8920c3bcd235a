/*
 * Pins down which element hitAt picks where several overlap or lie close together. Three tests
 * build a bare sheet by hand and pair its data-element-id nodes with a model list, whose order
 * decides which is upper. The sheet is fixed at the window's corner, so path coordinates equal
 * client coordinates. The last test opens a real deck and judges by the text selection after a
 * double click.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { PptxElement, PptxSlide } from '../../model'
import { openDeck } from '../editor.fixture'
import { hitAt } from './hit'

test('of two lines side by side the nearest is meant, and where they cross the upper one', () => {
  const lines = { first: 'M 20 50 H 220', second: 'M 20 54 H 220', across: 'M 100 10 V 90' }
  const sheet = document.createElement('div')
  sheet.style = 'position: fixed; left: 0; top: 0'
  sheet.innerHTML = Object.entries(lines)
    .map(
      ([id, d]) =>
        `<svg data-element-id="${id}" style="position: absolute" width="300" height="99"><path d="${d}"/></svg>`,
    )
    .join('')
  document.body.append(sheet)
  // Keeps the key order, so 'across' comes last and counts as the upper one.
  const elements = Object.keys(lines).map((id) => ({ id, type: 'shape', shapeType: 'line' }) as PptxElement)
  const at = (clientX: number, clientY: number) =>
    hitAt(sheet, { elements } as unknown as PptxSlide, { clientX, clientY })?.element.id
  // At y 48 the lines are 2 and 6 pixels away, so 'first' wins. At (100, 50) both 'first' and
  // 'across' are 0 away, and a tie goes to the later element.
  expect([at(160, 48), at(160, 50), at(160, 54), at(100, 50)]).toEqual(['first', 'first', 'second', 'across'])
  // The nearest line is 16 pixels off, beyond the reach of 7.
  expect(at(160, 70)).toBeUndefined()
  // Round two boxes, far outside its own frame.
  sheet.firstElementChild!.outerHTML = `<div data-element-id="first" style="position: absolute; width: 1px; height: 1px">
    <svg overflow="visible"><path d="M 20 50 V 90 H 220 V 50"/></svg></div>`
  // The path's lower run at y 90 is 2 pixels away, though the element's own frame is a single
  // pixel.
  expect(at(160, 88)).toBe('first')
  sheet.remove()
})

test('a box is taken beside the end of its connector, and the connector on its line', () => {
  const sheet = document.createElement('div')
  sheet.style = 'position: fixed; left: 0; top: 0'
  sheet.innerHTML = `<div data-element-id="box" style="position: absolute; width: 100px; height: 40px"></div>
    <svg data-element-id="line" style="position: absolute" width="300" height="99"><path d="M 50 40 V 90"/></svg>`
  document.body.append(sheet)
  const connector = { type: 'straight', start: { x: 50, y: 40, elementId: 'box' }, end: { x: 50, y: 90 } }
  const elements = [
    { id: 'box', type: 'text', fill: '#2F6DB5', paragraphs: [] },
    { id: 'line', type: 'shape', connector },
  ]
  const at = (clientX: number, clientY: number) =>
    hitAt(sheet, { elements } as unknown as PptxSlide, { clientX, clientY })?.element.id
  // The connector starts at (50, 40). At y 34 it is 6 pixels off, within reach, but the filled box
  // it is glued to wins beyond 2 pixels. At y 39 it is 1 off and wins. (54, 46) lies below the
  // box, so only the line is left.
  expect([at(50, 34), at(50, 39), at(54, 46)]).toEqual(['box', 'line', 'line'])
  sheet.remove()
})

test('an empty frame around something is taken by its line, and what it surrounds inside of it', () => {
  const sheet = document.createElement('div')
  sheet.style = 'position: fixed; left: 0; top: 0'
  const box = 'position: absolute; width: 200px; height: 60px'
  sheet.innerHTML = `<div data-element-id="picture" style="${box}"></div>
    <div data-element-id="frame" style="${box}; left: 40px; top: 20px; width: 100px; height: 30px">
      <svg width="100" height="30"><path d="M 0 0 H 100 V 30 H 0 Z" fill="none" stroke="red"/></svg></div>`
  document.body.append(sheet)
  const elements = [
    { id: 'picture', type: 'image' },
    { id: 'frame', type: 'text', paragraphs: [] },
  ]
  const at = (clientX: number, clientY: number) =>
    hitAt(sheet, { elements } as unknown as PptxSlide, { clientX, clientY })?.element.id
  // The frame spans x 40 to 140 and y 20 to 50. The first two places are 1 and 2 pixels from its
  // outline, within the reach of 3; the third is 15 away and falls through to the picture.
  expect([at(41, 35), at(90, 48), at(90, 35), at(20, 35)]).toEqual(['frame', 'frame', 'picture', 'picture'])
  sheet.remove()
})

test('a double click on words under a highlighted area goes into these, not into the area', async () => {
  const deck = Deck.create()
  const [slideId, id] = ['256', '256.9']
  const place = { x: 100, y: 300, width: 300, height: 32 }
  deck.run(
    { type: 'addTextBox', slideId, text: 'Mountain huts', ...place },
    { type: 'addShape', slideId, id, shapeType: 'rect', ...place },
    { type: 'updateElementFill', slideId, elementIds: [id], fill: { type: 'solid', color: 'rgba(255, 255, 0, 0.3)' } },
  )
  // The click is forced because the shape covers the words and would fail the check that the
  // target receives it.
  const stage = await openDeck(deck)
  await stage
    .getByText('Mountain')
    .last()
    .dblClick({ force: true, position: { x: 20, y: 10 } })
  await expect.poll(() => getSelection()!.toString()).toBe('Mountain')
})
