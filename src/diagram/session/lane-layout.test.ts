/*
 * Checks how a flowchart is laid out along swimlanes, how a hierarchy's connectors are attached,
 * and which elements a layout picks by itself. Small builders make pages of plain boxes and
 * connectors, `layOut` runs the proposal and finds the results by id, and the tests compare places
 * worked out from the gaps, edges and band width of the lane layout.
 */
import { expect, test } from 'vitest'
import type { VsdxElement, VsdxPage } from '../model'
import { inFlowOrder } from './flow-layout'
import { laidOutIds } from './laid-out'
import { proposeVsdxLayout } from './layout'

/**
 * The number serves as id, as `sourceShapeId` and as `zIndex`: connectors refer to the second,
 * results are looked up by the first.
 */
const box = (number: number, shapeType: string, x: number, y: number, width: number, height: number) =>
  ({ id: `${number}`, sourceShapeId: number, kind: 'shape', shapeType, x, y, width, height, zIndex: number }) as const
const line = (number: number, fromShapeId: number, toShapeId: number) =>
  ({
    ...box(number, '', 0, 0, 9, 0),
    kind: 'connector',
    path: '',
    connectorType: 'elbow',
    fromShapeId,
    toShapeId,
  }) as const
const layOut = (kind: string, elements: readonly VsdxElement[]) => {
  const page = { id: 0, name: '', width: 800, height: 600, elements } as VsdxPage
  return new Map(inFlowOrder(page, proposeVsdxLayout(page, kind)).map((element) => [element.id, element]))
}

test('steps stay on their lanes, which become as long as they have to', () => {
  const lanes = [0, 1].map((place) => box(place + 1, 'crossFunctionalSwimlane', 20, 20 + 100 * place, 300, 100))
  const steps = [box(3, 'rect', 200, 30, 100, 40), box(4, 'rect', 90, 130, 100, 40), box(5, 'rect', 80, 30, 100, 40)]
  const places = layOut('flowchart', [...lanes, ...steps, line(6, 3, 4), line(7, 4, 5)])
  // Steps begin at 20 + 64 = 84. Step 4 is on another lane than 3 and may stand beside it; 5 finds
  // that place taken on its own lane and goes one further, to 84 + 100 + 48 = 232.
  expect(['3', '4', '5'].map((id) => [places.get(id)!.x, places.get(id)!.y])).toEqual([
    [84, 50],
    [84, 150],
    [232, 50],
  ])
  // Step 5 ends at 332 and needs 24 behind it, so 356, but the lanes ended at 320. Both grow by
  // 36.
  expect(['1', '2'].map((id) => places.get(id)!.width)).toEqual([336, 336])
})

test('steps stay in their phases, whose lines move with them', () => {
  const lanes = [0, 1].map((place) => box(place + 1, 'crossFunctionalSwimlane', 20, 20 + 100 * place, 900, 100))
  const geometry = { width: 8, height: 200, paths: [{ d: 'M 4 0 V 200', noFill: true }] }
  const lines = [600, 700].map((x, place) => ({
    ...box(place + 3, 'crossFunctionalSeparator', x, 20, 8, 200),
    geometry,
  }))
  // The last phase begins on the lower lane with a step to which nothing leads.
  const steps = [box(5, 'rect', 90, 30, 100, 40), box(6, 'rect', 400, 30, 100, 40), box(7, 'rect', 750, 130, 100, 40)]
  const places = layOut('flowchart', [...lanes, ...lines, ...steps, line(8, 5, 6), line(9, 7, 6)])
  // The phase between the lines is empty and keeps 48, so the columns begin at 84, 232, 380 and
  // 476. Each line, 8 wide, is centred in the gap before its next phase: 380 - 28 = 352 and 476 -
  // 28 = 448. Step 7 leads to 6 but doesn't push it, as its phase comes later.
  expect(['5', '6', '3', '4', '7'].map((id) => places.get(id)!.x)).toEqual([84, 232, 352, 448, 476])
})

test('steps stand behind the name of a lane, whose band grows with it', () => {
  // The second path draws the line behind the name at 8 of 100, which makes the band 8% of the
  // lane however long that becomes.
  const paths = [{ d: 'M 0 0 H 100 V 100 H 0 Z' }, { d: 'M 8 0 V 100' }]
  const lane = { ...box(1, 'crossFunctionalSwimlane', 0, 0, 1000, 100), geometry: { width: 100, height: 100, paths } }
  const steps = Array.from({ length: 8 }, (_, i) => box(i + 2, 'rect', 20 + 110 * i, 30, 100, 40))
  const places = layOut('flowchart', [lane, ...steps])
  const [{ width }, first, last] = ['1', '2', '9'].map((id) => places.get(id)!) as [
    VsdxElement,
    VsdxElement,
    VsdxElement,
  ]
  // Steps and gaps need 1184 beside the band, so the lane grows to 1184 / 0.92, about 1287. The
  // division leaves fractions, hence the comparison by closeness.
  expect(first.x).toBeCloseTo(width * 0.08 + 24)
  expect(last.x + 100 + 24).toBeCloseTo(width)
})

test('in a hierarchy all lines leave below and arrive above', () => {
  const people = [1, 2, 3, 4].map((number) => box(number, 'rect', 100 * number, 0, 80, 40))
  const places = layOut('hierarchy', [...people, line(5, 1, 2), line(6, 1, 3), line(7, 1, 4)])
  for (const id of ['5', '6', '7']) {
    expect(places.get(id)).toMatchObject({ fromConnectionSite: 2, toConnectionSite: 0 })
  }
})

test('steps that nothing leads to yet are laid out with the others on their lane, notes and titles stay', () => {
  const lanes = [0, 1].map((place) => box(place + 1, 'crossFunctionalSwimlane', 20, 20 + 100 * place, 600, 100))
  const steps = [60, 180, 300].map((x, place) => box(place + 3, 'rect', x, 30, 100, 40))
  const note = { ...box(6, 'rect', 420, 30, 100, 40), fill: 'transparent', stroke: 'transparent' }
  const [title, elsewhere] = [box(7, 'rect', 20, 400, 100, 40), box(8, 'rect', 60, 130, 100, 40)]
  const elements = [...lanes, ...steps, note, title, elsewhere, line(9, 3, 4)] as VsdxElement[]
  // Only 3 and 4 are connected; 5 joins them as it shares their lane. The note has neither fill
  // nor stroke, the title is on no lane, and 8 is on a lane without connected steps.
  expect(laidOutIds({ id: 0, name: '', width: 800, height: 600, elements })).toEqual(['3', '4', '5'])
})
