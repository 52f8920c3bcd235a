/*
 * Checks the preset shapes in two ways: a sweep over the names in PPTX_SHAPE_NAMES with extreme
 * boxes and handles, which looks only for missing shapes and numbers that aren't finite, and a few
 * shapes whose path and text box are compared exactly.
 */
import { expect, it } from 'vitest'
import { PPTX_SHAPE_NAMES } from '@/presentation/model'
import { drawingmlCustomGeometrySvgPath } from '../custom-geometry'
import { presetGeometry } from './index'

/**
 * NaN and Infinity count as numbers here and are collected too; strings, booleans and undefined
 * are dropped.
 */
const numbersIn = (value: unknown): number[] =>
  typeof value === 'number'
    ? [value]
    : value && typeof value === 'object'
      ? Object.values(value).flatMap(numbersIn)
      : []

it('draws every shape of the file format, however narrow it is and wherever its handles stand', () => {
  const handles = ['adj', 'adj1', 'adj2', 'adj3', 'adj4', 'adj5']
  for (const name of PPTX_SHAPE_NAMES) {
    for (const [width, height] of [
      [100, 100],
      [400, 3],
      [3, 400],
    ] as const) {
      // With undefined the list stays empty and the shape's own initial values apply; 200,000 is
      // twice the whole in 100,000ths, to press against upper limits.
      for (const value of [undefined, 0, 50_000, 200_000]) {
        const adjustments = value === undefined ? [] : handles.map((handle) => ({ name: handle, value }))
        const geometry = presetGeometry(name, width, height, adjustments)
        // A name without an outline gives undefined, which fails here with the name as the
        // message.
        expect(geometry?.commands.length, name).toBeGreaterThan(1)
        const unsound = numbersIn(geometry).filter((number) => !Number.isFinite(number))
        expect(unsound, `${name} ${width} × ${height}, handles at ${value}`).toEqual([])
      }
    }
  }
  expect(presetGeometry('unknown', 100, 100)).toBeUndefined()
  expect(presetGeometry('rect', 0, 100)).toBeUndefined()
})

it('draws what the file format says', () => {
  const pathOf = (name: string, width: number, height: number, value?: number) => {
    const geometry = presetGeometry(name, width, height, value === undefined ? [] : [{ name: 'adj', value }])!
    return { path: drawingmlCustomGeometrySvgPath(geometry.commands), text: Object.values(geometry.textRect) }
  }
  expect(pathOf('roundRect', 200, 100, 20_000).path).toBe(
    'M 0 20 A 20 20 0 0 1 20 0 L 180 0 A 20 20 0 0 1 200 20 L 200 80 A 20 20 0 0 1 180 100 L 20 100 A 20 20 0 0 1 0 80 Z',
  )
  expect(pathOf('triangle', 200, 100)).toEqual({ path: 'M 0 100 L 100 0 L 200 100 Z', text: [50, 50, 150, 100] })
  // The head is 50 long, and its slope from 150, 0 to 200, 50 is at 175 when it reaches the
  // shaft's top at 25, hence the text's right edge.
  expect(pathOf('rightArrow', 200, 100)).toEqual({
    path: 'M 0 25 L 150 25 L 150 0 L 200 50 L 150 100 L 150 75 L 0 75 Z',
    text: [0, 25, 175, 75],
  })
  // The same arrow, turned.
  expect(pathOf('upArrow', 100, 200).path).toBe('M 25 200 L 25 50 L 0 50 L 50 0 L 100 50 L 75 50 L 75 200 Z')
})
