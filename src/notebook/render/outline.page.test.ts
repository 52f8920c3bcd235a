import { expect, test } from 'vitest'
import { shapeStrokePoints, type StrokeElement } from '../model'
import { drawNotebookStroke, InkCache } from './painter'

test('a rectangle is as thick at its corners as along its sides', () => {
  const points = shapeStrokePoints('rectangle', { x: 20, y: 20 }, { x: 120, y: 80 })
  const shape = { id: 'a', kind: 'stroke', tool: 'pen', color: '#000000', width: 4, opacity: 1, shape: 'rectangle' }
  const context = new OffscreenCanvas(140, 100).getContext('2d') as unknown as CanvasRenderingContext2D
  drawNotebookStroke(context, { ...shape, pressure: false, points } as StrokeElement, new InkCache())
  const inkAcross = (x: number, y: number, width: number, height: number) => {
    const { data } = context.getImageData(x, y, width, height)
    return Math.round(data.filter((_, index) => index % 4 === 3).reduce((sum, alpha) => sum + alpha, 0) / 255)
  }
  const corners = [22, 117].flatMap((x) => [14, 74].map((y) => inkAcross(x, y, 1, 12)))
  const sides = [22, 77].flatMap((y) => [14, 114].map((x) => inkAcross(x, y, 12, 1)))
  expect([...corners, ...sides]).toEqual(Array(8).fill(4))
})
