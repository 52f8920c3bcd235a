import { tag } from '@/ooxml'
import { type Matrix, parsePathData, transformPath } from '@/diagram/model'
import type { Row } from '../sheet/sheet'
import { cellNumber, cellTag } from './sheet-editor'

export interface OutlineFlags {
  readonly noFill?: boolean
  readonly noLine?: boolean
}

/**
 * An outline as a section of a file. `toInches` brings path points into the shape's own inches; with a size, points are
 * written as shares of it, so that the outline follows the shape.
 */
export function outlineSection(
  index: number,
  d: string,
  toInches: Matrix,
  flags: OutlineFlags,
  size?: readonly [width: number, height: number],
  inherited: readonly Row[] = [],
): string {
  const isRelative = size !== undefined && size[0] !== 0 && size[1] !== 0
  const [width, height] = isRelative ? size : [1, 1]
  const segments = transformPath(parsePathData(d), toInches)
  const rows: string[] = []
  const prefix = isRelative ? 'Rel' : ''
  const row = (type: string, numbers: Readonly<Record<string, number>>) =>
    rows.push(
      tag(
        'Row',
        { T: type, IX: rows.length + 1 },
        Object.entries(numbers)
          .map(([name, value]) => cellTag(name, cellNumber(value)))
          .join(''),
      ),
    )
  const x = (value: number) => value / width
  const y = (value: number) => value / height
  let [startX, startY, atX, atY] = [0, 0, 0, 0]
  for (const { type, points } of segments) {
    const [endX = startX, endY = startY] = points.slice(-2)
    if (type === 'M') {
      row(`${prefix}MoveTo`, { X: x(endX), Y: y(endY) })
      ;[startX, startY] = [endX, endY]
    } else if (type === 'C') {
      const [a, b, c, d_] = points as [number, number, number, number]
      const cells = { X: x(endX), Y: y(endY), A: x(a), B: y(b), C: x(c), D: y(d_) }
      // Curves are only written in shares; lines without height have none.
      if (isRelative) row('RelCubBezTo', cells)
      else for (const point of flattened([atX, atY, ...points])) row('LineTo', { X: point[0], Y: point[1] })
    } else if (type === 'L' || Math.hypot(endX - atX, endY - atY) > 1e-9) {
      row(`${prefix}LineTo`, { X: x(endX), Y: y(endY) })
    }
    ;[atX, atY] = [endX, endY]
  }
  // What the master's outline has beyond these rows mustn't show.
  for (const { key, type } of inherited) {
    if (Number(key) > rows.length) rows.push(tag('Row', { T: type, IX: key, Del: 1 }))
  }
  const flag = (name: string, value: boolean | undefined) => cellTag(name, value ? 1 : 0)
  const cells = flag('NoFill', flags.noFill) + flag('NoLine', flags.noLine) + flag('NoShow', false)
  return tag('Section', { N: 'Geometry', IX: index }, cells + rows.join(''))
}

function flattened(points: readonly number[]): [number, number][] {
  const [x0, y0, x1, y1, x2, y2, x3, y3] = points as [number, number, number, number, number, number, number, number]
  return Array.from({ length: 16 }, (_, i) => {
    const [t, u] = [(i + 1) / 16, 1 - (i + 1) / 16]
    const [a, b, c, d] = [u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t]
    return [a * x0 + b * x1 + c * x2 + d * x3, a * y0 + b * y1 + c * y2 + d * y3]
  })
}
