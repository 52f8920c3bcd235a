/*
 * Runs the page commands on small pages whose contents are mostly plain pictures, so that each
 * result can be worked out by hand. The commands on drafts change them in place, and the tests
 * read the elements back from the layers; `withWritten` returns its pages instead.
 */
import { expect, test } from 'vitest'
import {
  createNotebookPage,
  draftPage,
  elementBounds,
  type ImageElement,
  type NotebookPage,
  shapeStrokePoints,
  type StrokeElement,
} from '../model'
import { arrangeElements, connectShapes, elementIdsOf, makeSheet, withWritten } from './page-commands'

const picture = (id: string, x: number, y: number, width: number, height: number): ImageElement => ({
  id,
  kind: 'image',
  src: '',
  x,
  y,
  width,
  height,
  opacity: 1,
})

test.each([
  ['left', 0, [0, 0], [0, 40]],
  ['top', 0, [0, 0], [50, 0]],
  // The page's left side is up, and its foot on the left.
  ['top', 1, [0, 0], [0, 40]],
  ['left', 1, [0, 30], [50, 40]],
  ['left', 2, [60, 0], [50, 40]],
] as const)('things are aligned %s as they are seen after %i quarter turns', (mode, rotation, ...places) => {
  const page = draftPage(createNotebookPage())
  page.layers[0]!.elements = [picture('a', 0, 0, 10, 20), picture('b', 50, 40, 20, 10)]
  // For 'left' after one quarter turn, a point (x, y) is seen at (-y, x). 'a' then spans -20 to 0
  // across and 'b' -50 to -40, so 'a' must go 30 to the left as seen, which is 30 down the page:
  // (0, 30).
  arrangeElements(page, ['a', 'b'], mode, rotation)
  const found = page.layers[0]!.elements.map((element) => 'x' in element && [element.x, element.y])
  expect(found).toEqual(places)
})

test.each([
  ['right', { x: 140, y: 28 }, { x: 140, y: 0 }],
  ['right', { x: 140, y: 60 }, { x: 140, y: 35 }],
  ['bottom', { x: 44, y: 90 }, { x: 0, y: 90 }],
] as const)('an arrow to the %s that ends at %o makes a shape there, straight where it nearly was', (side, end, at) => {
  const page = draftPage(createNotebookPage())
  const points = shapeStrokePoints('rectangle', { x: 0, y: 0 }, { x: 100, y: 50 })
  page.layers[0]!.elements = [
    { id: 'a', kind: 'stroke', shape: 'rectangle', width: 0, points } as unknown as StrokeElement,
  ]
  // The right side's anchor is at y 25. An end at 28 is nearly level, so the new shape stands at y
  // 0 like its source; an end at 60 is not, and the shape is centred there: 60 - 25 = 35.
  const made = connectShapes(page, { sourceId: 'a', side, end })
  expect(elementBounds(page.layers[0]!.elements.find(({ id }) => id === made)!)).toMatchObject(at)
})

test('work that comes back leaves what was written since the notebook was opened', () => {
  // Keeps the page's id, by which kept and present pages are matched.
  const holding = (page: NotebookPage, ...ids: string[]): NotebookPage => {
    const elements = ids.map((id) => picture(id, 0, 0, 10, 10))
    return { ...page, layers: [{ ...page.layers[0]!, elements }] }
  }
  const [first, second, unknown] = [createNotebookPage(), createNotebookPage(), createNotebookPage()]
  const kept = [holding(first, 'old', 'kept'), holding(second)]
  const present = [
    holding(first, 'old', 'taken out', 'new'),
    holding(second),
    holding(unknown, 'beside'),
    createNotebookPage(),
  ]
  // 'taken out' was there at opening and is missing from the kept page, so it stays away. 'new' is
  // known to neither and is added. The unknown page comes along for 'beside', the empty last one
  // doesn't.
  const pages = withWritten(kept, present, new Set(['old', 'taken out']))
  expect(pages.map(elementIdsOf)).toEqual([['old', 'kept', 'new'], [], ['beside']])
})

test.each<[string, boolean, [x: number, y: number, width: number, height: number], object]>([
  ['a board holds stays where it fits', true, [40, 50, 100, 100], { x: 40, y: 50, width: 100 }],
  ['a board holds comes from elsewhere', true, [-900, 50, 100, 100], { x: 36, y: 50, width: 100 }],
  ['a board holds gets smaller where it has no room', true, [10, 4000, 1200, 600], { x: 36, y: 36, width: 528 }],
  ['a larger sheet holds stays where it fits', false, [40, 50, 100, 100], { x: 40, y: 50, width: 100 }],
  ['a larger sheet holds low comes up', false, [40, 700, 100, 100], { x: 40, y: 36, width: 100 }],
  ['fills a larger sheet gets smaller', false, [36, 36, 400, 792], { y: 36, width: expect.closeTo((400 * 528) / 792) }],
  ['runs off a larger sheet goes on doing so', false, [-50, 40, 100, 100], { x: -50, y: 40, width: 100 }],
])('what %s on a sheet', (_, infinite, place, expected) => {
  const page = draftPage({ ...createNotebookPage(), infinite })
  page.layers[0]!.elements = [picture('a', ...place)]
  // Margins of 36 leave 528 of 600. A picture of 1200 by 600 shrinks by 528 / 1200 = 0.44 to 528
  // by 264. The one at x -50 stays, as only its part on the sheet counts, and that fits.
  makeSheet(page, 600, 600)
  expect(page.layers[0]!.elements[0]).toMatchObject(expected)
})
