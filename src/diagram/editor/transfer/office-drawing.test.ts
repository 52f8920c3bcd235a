/*
 * Checks how page elements are turned into the drawing payload shared with other editors, and how
 * such a payload becomes page elements again. `officeDrawingOf` is called with bare literals, and
 * the places expected of it follow from the numbers in those literals. Where one element becomes
 * several, such as a line and its label, the tests rely on the order in which they come out: the
 * drawn thing first, what stands beside it after. Two tests feed the result of one direction into
 * the other, and there `validateVsdxAction` has no `expect` around it because a throw is enough to
 * fail the test.
 */
import { expect, test } from 'vitest'
import { validateVsdxAction, type VsdxConnector, type VsdxElement } from '../../model'
import { TEXT_BOX } from '../new-elements'
import { elementsFromOfficeDrawing, officeDrawingOf } from './office-drawing'
import { toldOutside } from './told-outside'

test('the label of a line goes to other editors as a box over the line', () => {
  const line = {
    id: 'shape-3',
    sourceShapeId: 3,
    kind: 'connector',
    connectorType: 'straight',
    x: 100,
    y: 50,
    width: 200,
    height: 0,
    zIndex: 4,
    path: 'M 100 50 L 300 50',
    text: 'Yes',
  } as VsdxElement
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [line] }
  // An element that became one box too many would land in `rest`.
  const [drawn, label, ...rest] = officeDrawingOf([line], page).elements
  expect(rest).toEqual([])
  expect(drawn).not.toHaveProperty('text')
  // The payload numbers its elements by position, so the line's own 4 is dropped: the line gets 0
  // and its label 1. White is what `labelOf` falls back to when neither the line nor its text box
  // names a background.
  expect(label).toMatchObject({ kind: 'shape', text: 'Yes', fill: '#ffffff', stroke: 'none', zIndex: 1 })
  // The label is widened by the same room on both sides, so its centre stays in the middle of the
  // line: (100 + 300) / 2 = 200.
  expect(label!.x + label!.width / 2).toBeCloseTo(200)
  expect(label!.y + label!.height / 2).toBeCloseTo(50)
})

test('a line between shapes has its label again when it comes back', async () => {
  const box = (id: string, sourceShapeId: number, x: number) =>
    ({ id, sourceShapeId, kind: 'shape', shapeType: 'rect', x, y: 40, width: 60, height: 40, zIndex: 1 }) as VsdxElement
  // These are the `sourceShapeId` numbers of the boxes, not their ids. Export turns them into
  // `fromElementId` and `toElementId`; without both of those, `withLabels` leaves a line without
  // its label on the way back.
  const ends = { fromShapeId: 1, toShapeId: 2 }
  const place = { x: 60, y: 60, width: 100, height: 0, zIndex: 3, path: '' }
  const line = { id: 'c', sourceShapeId: 3, kind: 'connector', connectorType: 'elbow', ...place, ...ends, text: 'No' }
  const elements = [box('a', 1, 0), box('b', 2, 160), line as VsdxElement]
  const sent = officeDrawingOf(elements, { id: 0, name: 'One', width: 800, height: 600, elements })
  // Two boxes, the line and its label. Coming back there are three, because the line takes the
  // label in.
  expect(sent.elements).toHaveLength(4)
  const back = await elementsFromOfficeDrawing(sent)
  expect(back).toMatchObject([{ kind: 'shape' }, { kind: 'shape' }, { kind: 'connector', text: 'No' }])
  // `textBox` holds the centre of the label, not its left edge: the line runs from 60 to 160, so
  // 110.
  expect((back[2] as VsdxConnector).textBox!.x).toBeCloseTo(110)
  validateVsdxAction({ type: 'element.add', pageId: 0, element: back[2]! })
})

test('a straight line between shapes stays straight, whatever it crosses', async () => {
  // An elbow whose width or height is under one pixel needs no bend, so its path is written as one
  // straight piece. With a width of 50 below, the path stays empty.
  const line = { id: 'c', kind: 'connector', connectorType: 'elbow', x: 30, y: 40, width: 0, height: 100 } as const
  const drawing = { kind: 'office-drawing', version: 1 } as const
  expect(await elementsFromOfficeDrawing({ ...drawing, elements: [line] })).toMatchObject([
    { path: 'M 30 40 L 30 140' },
  ])
  const bent = { ...line, width: 50 }
  expect(await elementsFromOfficeDrawing({ ...drawing, elements: [bent] })).toMatchObject([{ path: '' }])
})

test('words below a shape go to other editors as a box below it, those inside stay', () => {
  const figure = {
    id: 'a',
    sourceShapeId: 1,
    kind: 'shape',
    x: 100,
    y: 50,
    width: 40,
    height: 60,
    zIndex: 1,
    text: 'Ann',
  }
  // Only the size of the page is read, so its list of elements may stay empty.
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  const sent = (textMargins: object) =>
    officeDrawingOf([{ ...figure, textMargins } as unknown as VsdxElement], page).elements
  // `toMatchObject` also compares the length of arrays, so this proves that no second box was
  // made.
  expect(sent({ left: 4, right: 4, top: 2, bottom: 2 })).toMatchObject([{ text: 'Ann' }])
  // The margins leave 40 + 20 + 20 = 80 across and 60 - 60 + 20 = 20 down, with the middle moved
  // down by (60 + 20) / 2 = 40. That is more than half the height of 60, so the words count as
  // outside. The box is 80 * 1.1 + 8 = 96 wide around x 120, hence 72, and 20 high around y 50 +
  // 30 + 40 = 120, hence 110.
  const [drawn, words] = sent({ left: -20, right: -20, top: 60, bottom: -20 })
  expect(drawn).not.toHaveProperty('text')
  expect(words).toMatchObject({ text: 'Ann', x: 72, width: 96, y: 110, height: 20, fill: 'none' })
})

test('other editors get room for whole letters', () => {
  const row = { id: 'a', sourceShapeId: 1, kind: 'shape', x: 0, y: 50, width: 200, height: 24, zIndex: 1, text: 'age' }
  const textFormat = { fontSizePt: 12 }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  // The last element is the shape itself while its words stay inside, and the box of the words
  // once they leave it.
  const sent = (textMargins: object) =>
    officeDrawingOf([{ ...row, textFormat, textMargins } as unknown as VsdxElement], page).elements.at(-1)!
  // Margins of 5 would leave 24 - 10 = 14 for the letters, so both shrink by the same share.
  const { top, bottom } = sent({ top: 5, bottom: 5 }).textMargins!
  expect(top).toBe(bottom)
  expect(24 - top! - bottom!).toBeGreaterThan(17)
  // Here only 24 - 26 + 8 = 6 is left, and the box grows to the height of its lines. Text aligned
  // to the middle grows evenly both ways, so the centre stays at 50 + 12 + (26 + 8) / 2.
  const below = sent({ top: 26, bottom: -8 })
  expect(below.height).toBeGreaterThan(17)
  expect(below.y + below.height / 2).toBeCloseTo(50 + 12 + 17)
})

test('parts with colours and words of their own go to other editors as shapes', () => {
  // Each slot lies within one path: 1 to 9 in the first, 11 to 19 in the second.
  const cell = (x: number, text: string) => ({ id: text, x: x + 1, y: 1, width: 8, height: 8, text })
  const geometry = {
    width: 20,
    height: 10,
    paths: [
      { d: 'M 0 0 H 10 V 10 H 0 Z', fill: '#ff0000' },
      { d: 'M 10 0 H 20 V 10 H 10 Z', fill: '#00ff00', noLine: true },
    ],
    textSlots: [cell(0, 'Strengths'), cell(10, 'Threats')],
  }
  const box = { x: 100, y: 50, width: 200, height: 100, zIndex: 1 }
  const matrix = { ...box, id: 'a', sourceShapeId: 1, kind: 'shape', shapeType: 'SWOT', stroke: '#000000', geometry }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  const sent = (more: object) => officeDrawingOf([{ ...matrix, ...more } as VsdxElement], page).elements
  // The geometry of 20 by 10 fills a box of 200 by 100, so each unit counts ten pixels. No
  // connector is attached to the shape; otherwise an unpainted frame would come first for it to
  // hold on to.
  expect(sent({})).toMatchObject([
    { text: 'Strengths', fill: '#ff0000', stroke: '#000000', x: 100, y: 50, width: 100, height: 100 },
    { text: 'Threats', fill: '#00ff00', stroke: 'none', x: 200, y: 50, width: 100, height: 100 },
  ])
  // They stay one thing.
  expect(new Set(sent({}).map(({ groupId }) => groupId))).toEqual(new Set(['a-whole']))
  // The parts turn about the middle of the whole, x 200: the first has its centre at 150, which
  // goes to 250, so its left edge is at 200.
  expect(sent({ rotation: 180 })).toMatchObject([{ x: 200 }, { x: 100, rotation: 180 }])
  expect(toldOutside([matrix as VsdxElement]).plainText).toBe('Strengths\nThreats')
})

test('a new text box has no colours that other editors don’t know', () => {
  const box = { ...TEXT_BOX, id: 'a', sourceShapeId: 1, x: 0, y: 0, width: 90, height: 60, zIndex: 1, text: 'Ink' }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [box] }
  expect(officeDrawingOf([box], page).elements).toMatchObject([{ text: 'Ink', fill: 'none', stroke: 'none' }])
})

test('raised and lowered digits are written out for others, which can’t move them', () => {
  const textRuns = [{ text: 'H' }, { text: '2', format: { position: 'subscript' } }, { text: 'O' }]
  const box = { id: 'a', sourceShapeId: 1, kind: 'shape', x: 0, y: 0, width: 90, height: 60, zIndex: 1 }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  // `text` is put together again from the changed runs, so that both say the same.
  const { elements } = officeDrawingOf([{ ...box, text: 'H2O', textRuns } as unknown as VsdxElement], page)
  expect(elements).toMatchObject([{ text: 'H₂O' }])
})

test('what only other editors know of an element is left out, so that drawings take it; links stay', async () => {
  const box = { x: 0, y: 0, width: 100, height: 50 }
  const picture = { ...box, id: 'a', kind: 'image', src: 'data:image/png;base64,AA==', shapeType: 'ellipse' } as const
  const address = 'https://example.org/a'
  const textRuns = [{ text: 'See ' }, { text: 'here', hyperlink: address }]
  const more = { opacity: 0.5, bevel: true, textFit: 'shrink', text: 'See here', textRuns } as const
  const shape = { ...box, id: 'b', kind: 'shape', fill: '#FF0000', ...more } as const
  const elements = await elementsFromOfficeDrawing({ kind: 'office-drawing', version: 1, elements: [picture, shape] })
  // The link of a single run becomes the link of the whole shape, and `opacity` is multiplied into
  // `fillOpacity`: 0.5 * 1.
  expect(elements).toMatchObject([{ kind: 'image' }, { kind: 'shape', fillOpacity: 0.5, hyperlink: { address } }])
  // Fields that are not listed in `VSDX_FIELDS_OF_KIND` for the kind of element have been dropped
  // by now.
  for (const element of elements) validateVsdxAction({ type: 'element.add', pageId: 0, element })
  const page = { id: 0, name: 'One', width: 800, height: 600, elements }
  expect(officeDrawingOf(elements, page).elements[1]).toHaveProperty('hyperlink', address)
})

test('what a shape shows of its data goes to other editors as a shape beside it, and margins are named', () => {
  const dataGraphic = { type: 'text', fieldName: 'Waiting', value: 14 }
  const box = { id: 'a', sourceShapeId: 1, kind: 'shape', x: 100, y: 90, width: 80, height: 60, zIndex: 1 }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  const { elements } = officeDrawingOf([{ ...box, text: 'List', dataGraphic } as unknown as VsdxElement], page)
  // The shape names no margins, so the defaults are written out. The data box ends at 56 + 30 =
  // 86, just above the shape at 90.
  expect(elements).toMatchObject([
    { text: 'List', textMargins: { left: 10, top: 7 } },
    { text: 'Waiting\n14', y: 56, height: 30, stroke: '#4472c4' },
  ])
  expect(elements[0]).not.toHaveProperty('dataGraphic')
})

/**
 * The usual radius is a sixth of the shorter side, here 80 / 6, about 13.3. A radius within half a
 * pixel of it goes by name; 30 is written out as a path, as is 9 on the box of 90 by 60, where 10
 * is usual.
 */
const rounded = { shapeType: 'roundedRectangle', width: 150, height: 80 }
test.each([
  ['with the usual round corners by its name', rounded, 'roundRect', false],
  ['with corners of its own written out', { ...rounded, cornerRadius: 30 }, 'rect', true],
  ['with round corners that it got written out', { shapeType: 'rect', cornerRadius: 9 }, 'rect', true],
  ['by the name that files have for it', { shapeType: 'flowChartData' }, 'flowChartInputOutput', false],
  ['that only drawings know written out', { shapeType: 'flowChartCustom1' }, 'rect', true],
  ['as the step that it is', { shapeType: 'flowChartProcess' }, 'flowChartProcess', false],
])('a shape goes to other editors %s', (_, look, shapeType, isWritten) => {
  // `look` is spread last, so that a row can replace the size as well.
  const shape = { id: 'a', sourceShapeId: 1, kind: 'shape', x: 0, y: 0, width: 90, height: 60, zIndex: 1, ...look }
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  const [sent] = officeDrawingOf([shape as VsdxElement], page).elements
  expect([sent!.shapeType, sent!.geometry !== undefined]).toEqual([shapeType, isWritten])
})

test('a curve goes as far round in other editors as here', () => {
  const ends = { fromConnectionSite: 2, toConnectionSite: 2, path: '' }
  const line = { id: 'a', sourceShapeId: 1, kind: 'connector', connectorType: 'curved', zIndex: 1, ...ends }
  // A negative width runs leftwards: the curve starts at x 300 and ends at 100, and its two bends
  // are expected below these ends at one height.
  const curve = { ...line, x: 300, y: 100, width: -200, height: 0 } as VsdxElement
  const page = { id: 0, name: 'One', width: 800, height: 600, elements: [] }
  const [sent] = officeDrawingOf([curve], page).elements
  const [one, other] = sent!.routePoints!
  expect([one!.x, other!.x, one!.y === other!.y, one!.y > 150]).toEqual([300, 100, true, true])
})
