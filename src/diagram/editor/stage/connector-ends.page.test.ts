import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { endNear } from './connector-ends'

test('on a lane a line ends where it is let go, on a shape it holds on to it', () => {
  const shape = (id: string, x: number, width: number, more: object) =>
    ({ id, kind: 'shape', x, y: 0, width, height: 200, zIndex: 0, fill: '#ffffff', ...more }) as VsdxElement
  const lane = { shapeType: 'crossFunctionalSwimlane', textMargins: { right: 770 }, textRotation: 0 }
  const elements = [shape('lane', 0, 800, lane), shape('step', 300, 100, { shapeType: 'rect', y: 50, height: 100 })]
  const endAt = (x: number, y: number) => {
    const { element, ...place } = endNear(elements, { x, y }, 1)
    return element?.id ?? place
  }
  expect(endAt(600, 130)).toEqual({ x: 600, y: 130 })
  expect(endAt(340, 90)).toBe('step')
  expect(endAt(15, 60)).toBe('lane')
})
