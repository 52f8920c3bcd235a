/*
 * Draws strokes on an OffscreenCanvas and judges them by the pixels that come back. Some tests
 * compare exact values; others add up alpha, which measures the inked area in pixels, as 255
 * stands for one that is fully covered. Each drawing gets a fresh InkCache, so no ink is carried
 * over from another.
 */
import { expect, test } from 'vitest'
import { shapeStrokePoints, type StrokeElement } from '../model'
import { drawNotebookStroke, InkCache } from './painter'

/**
 * Only tells the painter the paper's colour. The tests that use it leave the canvas transparent,
 * so that alpha counts nothing but ink.
 */
const white = { color: '#ffffff' }

test.each([
  ['#ffffff', [17, 16, 10]],
  ['#101010', [133, 110, 19]],
])('a marker on paper of %s', (color, expected) => {
  const context = new OffscreenCanvas(20, 20).getContext('2d') as unknown as CanvasRenderingContext2D
  // In the white case the marker crosses near-black #111111, and no channel may rise above its 17.
  // On dark paper the expected colour is an even mix: (16 + 250) / 2 = 133 for red.
  context.fillStyle = color === '#ffffff' ? '#111111' : color
  context.fillRect(0, 0, 20, 20)
  const marker = {
    id: 'a',
    kind: 'stroke',
    tool: 'highlighter',
    color: '#facc15',
    width: 14,
    opacity: 0.5,
    pressure: false,
    points: [{ x: 10, y: 10, pressure: 0.5 }],
  } as const
  drawNotebookStroke(context, marker, new InkCache(), { color })
  expect([...context.getImageData(10, 10, 1, 1).data].slice(0, 3)).toEqual(expected)
})

test('a rectangle is as thick at its corners as along its sides', () => {
  const points = shapeStrokePoints('rectangle', { x: 20, y: 20 }, { x: 120, y: 80 })
  const shape = { id: 'a', kind: 'stroke', tool: 'pen', color: '#000000', width: 4, opacity: 1, shape: 'rectangle' }
  const context = new OffscreenCanvas(140, 100).getContext('2d') as unknown as CanvasRenderingContext2D
  drawNotebookStroke(context, { ...shape, pressure: false, points } as StrokeElement, new InkCache(), white)
  // The alpha in a strip one pixel wide, divided by 255, is the thickness of the line that it
  // crosses.
  const inkAcross = (x: number, y: number, width: number, height: number) => {
    const { data } = context.getImageData(x, y, width, height)
    return Math.round(data.filter((_, index) => index % 4 === 3).reduce((sum, alpha) => sum + alpha, 0) / 255)
  }
  // The left side covers x from 18 to 22 and the right one 118 to 122, so columns 22 and 117 lie
  // just inside them, as close to the corners as a strip can measure one side alone.
  const corners = [22, 117].flatMap((x) => [14, 74].map((y) => inkAcross(x, y, 1, 12)))
  const sides = [22, 77].flatMap((y) => [14, 114].map((x) => inkAcross(x, y, 12, 1)))
  expect([...corners, ...sides]).toEqual(Array(8).fill(4))
})

test.each(['fountain', 'brush'])('dots of the %s show, though pens touch and leave the paper lightly', (penStyle) => {
  const width = 6
  const inkOf = (at: (share: number) => { x: number; y: number }) => {
    const points = [0.04, 0.3, 0.5, 0.5, 0.5, 0.3, 0.04].map((pressure, index) => ({ ...at(index / 6), pressure }))
    const context = new OffscreenCanvas(60, 40).getContext('2d') as unknown as CanvasRenderingContext2D
    const pen = { id: 'a', kind: 'stroke', tool: 'pen', color: '#000000', width, opacity: 1, pressure: true, penStyle }
    drawNotebookStroke(context, { ...pen, points } as StrokeElement, new InkCache(), white)
    const { data } = context.getImageData(0, 0, 60, 40)
    return data.reduce((sum, value, index) => sum + (index % 4 === 3 ? value / 255 : 0), 0)
  }
  // The area of a round dot as wide as the pen, here about 28.3 pixels. The lines below are 0 to
  // 2.5 pen widths long, and even the shortest must reach nine tenths of it.
  const dot = Math.PI * (width / 2) ** 2
  for (const widths of [0, 0.3, 1, 1.9, 2.5]) {
    const line = inkOf((share) => ({ x: 20 + share * widths * width, y: 20 }))
    expect(line, `line of ${widths}`).toBeGreaterThan(0.9 * dot)
  }
  for (const widths of [0.2, 0.4, 0.6]) {
    const [radius, turn] = [(widths * width) / 2, 2 * Math.PI]
    const ring = inkOf((share) => ({
      x: 20 + radius * Math.cos(turn * share),
      y: 20 + radius * Math.sin(turn * share),
    }))
    // A ring reaches half a pen width beyond its radius, so with its hole filled it covers (1 +
    // widths) ** 2 dots. At 0.6 that is 2.56 dots, about 72 pixels, of which 58 have to be inked.
    expect(ring, `ring of ${widths}`).toBeGreaterThan(0.8 * (1 + widths) ** 2 * dot)
  }
})

test('small letters of a fine pen are whole', () => {
  const points = Array.from({ length: 25 }, (_, index) => {
    const turn = (index * Math.PI) / 12
    return { x: 4 + 2 * Math.sin(turn), y: 4 - 2 * Math.cos(turn), pressure: 0.5 }
  })
  const pen = { id: 'a', kind: 'stroke', tool: 'pen', color: '#000000', width: 0.5, opacity: 1, penStyle: 'fountain' }
  const context = new OffscreenCanvas(80, 80).getContext('2d') as unknown as CanvasRenderingContext2D
  context.scale(10, 10)
  drawNotebookStroke(context, { ...pen, pressure: true, points } as StrokeElement, new InkCache(), white)
  // At ten pixels to the unit, the circle has its centre at 40, 40 and a radius of 20. The pen
  // starts and ends at the top, 40, 20; the diagonal samples at 26 and 54 lie about 14 from the
  // centre.
  const [top, right, bottom, left] = [
    [40, 20],
    [60, 40],
    [40, 60],
    [20, 40],
  ].map(([x, y]) => context.getImageData(x!, y!, 1, 1).data[3])
  const [topLeft, topRight] = [26, 54].map((x) => context.getImageData(x, 26, 1, 1).data[3])
  expect([top, right, bottom, left, topLeft, topRight]).toEqual(Array(6).fill(255))
})

test.each(['watercolor', 'crayon', 'oil'])('a dot of the %s is no hairline because the pen trembled', (penStyle) => {
  const inkOf = (way: readonly number[]) => {
    const points = way.map((at) => ({ x: 30 + at, y: 30 + at, pressure: 0.5 }))
    const context = new OffscreenCanvas(60, 60).getContext('2d') as unknown as CanvasRenderingContext2D
    const pen = {
      id: 'a',
      kind: 'stroke',
      tool: 'pen',
      color: '#000000',
      width: 24,
      opacity: 1,
      pressure: true,
      penStyle,
    }
    drawNotebookStroke(context, { ...pen, brushVersion: 2, points } as StrokeElement, new InkCache(), white)
    const { data } = context.getImageData(0, 0, 60, 60)
    return data.reduce((sum, value, index) => sum + (index % 4 === 3 ? value / 255 : 0), 0)
  }
  const still = inkOf([0])
  // Without this, a dot that left no ink would make the comparison below nearly meaningless.
  expect(still).toBeGreaterThan(10)
  for (const way of [0.3, 1]) expect(inkOf([0, way]), `${way}`).toBeGreaterThan(0.7 * still)
})
