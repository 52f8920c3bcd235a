import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { officeDrawingOf } from './office-drawing'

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
  const [drawn, label, ...rest] = officeDrawingOf([line], page).elements
  expect(rest).toEqual([])
  expect(drawn).not.toHaveProperty('text')
  expect(label).toMatchObject({ kind: 'shape', text: 'Yes', fill: '#ffffff', stroke: 'none', zIndex: 4 })
  expect(label!.x + label!.width / 2).toBeCloseTo(200)
  expect(label!.y + label!.height / 2).toBeCloseTo(50)
})
