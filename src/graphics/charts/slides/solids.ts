import type { RenderSeries } from '../model/render-chart'
import { appendFace, type ChartDepth, type Corner } from './depth'
import { appendSvg, type ChartBox, type ChartPaper, classes, rounded } from './svg'

/** What columns and bars with depth can be besides boxes. */
export const isRoundOrPointed = (shape: RenderSeries['barShape']): boolean => shape !== undefined && shape !== 'box'

/** Where a solid is cut, along the value axis, and how thick it is there: 1 is the whole bar, 0 a point. */
export interface SolidEnd {
  readonly at: number
  readonly share: number
}

/** A cylinder, cone or pyramid, or a slice of one. */
export interface Solid {
  readonly isRound: boolean
  readonly isVertical: boolean
  /** Of the bar's front. */
  readonly box: ChartBox
  readonly depth: ChartDepth
  readonly ends: readonly [SolidEnd, SolidEnd]
}

/** The cut at an end, from the angle -90°, which looks at the reader. `edge` is the side that has the shade or the light. */
function pointAt({ isVertical, box, depth, isRound }: Solid, { at, share }: SolidEnd, angle: number): Corner {
  const edge = (isVertical ? box.width / 2 : -box.height / 2) * share
  const [backX, backY] = [(depth.dx / 2) * share, (-depth.dy / 2) * share]
  // Square cuts have their corners where round ones are at 45°.
  const [across, back] = [Math.cos(angle), Math.sin(angle)].map((one) => (isRound ? one : Math.sign(one))) as [
    number,
    number,
  ]
  const [middleX, middleY] = isVertical ? [box.x + box.width / 2, at] : [at, box.y + box.height / 2]
  return [
    middleX + depth.dx / 2 + (isVertical ? across * edge : 0) + back * backX,
    middleY - depth.dy / 2 + (isVertical ? 0 : across * edge) + back * backY,
  ]
}

const TURN = 2 * Math.PI
const anglesOf = ({ isRound }: Solid): number[] => {
  const count = isRound ? 32 : 4
  return Array.from({ length: count }, (_, index) => TURN * ((index + (isRound ? 0 : 0.5)) / count))
}
const cutOf = (solid: Solid, end: SolidEnd): Corner[] => anglesOf(solid).map((angle) => pointAt(solid, end, angle))

/** The smallest outline without dents around all points. */
function hullOf(points: readonly Corner[]): Corner[] {
  const sorted = points.toSorted(([ax, ay], [bx, by]) => ax - bx || ay - by)
  const halfOf = (list: readonly Corner[]) => {
    const half: Corner[] = []
    for (const point of list) {
      while (half.length > 1) {
        const [[ax, ay], [bx, by]] = half.slice(-2) as [Corner, Corner]
        if ((bx - ax) * (point[1] - ay) - (by - ay) * (point[0] - ax) > 0) break
        half.pop()
      }
      half.push(point)
    }
    return half.slice(0, -1)
  }
  return [...halfOf(sorted), ...halfOf(sorted.toReversed())]
}

export const solidOutline = (solid: Solid): string =>
  `M${hullOf(solid.ends.flatMap((end) => cutOf(solid, end)))
    .map((corner) => corner.map(rounded).join(' '))
    .join('L')}Z`

/** The end that is seen, and the light or the shade on the side. */
export function appendSolidFaces(paper: ChartPaper, solid: Solid, fill: string): void {
  const { isRound, isVertical, box, depth, ends } = solid
  const light = isVertical ? 'side' : 'top'
  const strip = (from: number, to: number): Corner[] => {
    const angles = Array.from({ length: 9 }, (_, index) => from + ((to - from) * index) / 8)
    const [one, other] = ends.map((end) => angles.map((angle) => pointAt(solid, end, angle))) as [Corner[], Corner[]]
    return [...one, ...other.toReversed()]
  }
  if (isRound) {
    const widest = Math.atan2(isVertical ? depth.dx : depth.dy, isVertical ? box.width : box.height)
    // Rounded sides grow darker, or lighter, in steps.
    for (const from of [-1, -0.7, -0.4]) appendShade(paper, strip(from, widest), light)
  } else appendFace(paper, strip(-Math.PI / 4, Math.PI / 4), fill, light)
  const seen = ends.toSorted((a, b) => (isVertical ? a.at - b.at : b.at - a.at))[0]!
  if (seen.share > 0) appendFace(paper, cutOf(solid, seen), fill, isVertical ? 'top' : 'side')
}

const appendShade = ({ context, svg, prefix }: ChartPaper, corners: readonly Corner[], light: 'top' | 'side'): void => {
  appendSvg(context, svg, 'polygon', {
    class: classes(prefix, 'chart-3d-face'),
    'data-chart-3d-face': light,
    points: corners.map((corner) => corner.map(rounded).join(',')).join(' '),
    fill: light === 'top' ? '#ffffff' : '#000000',
    'fill-opacity': 0.1,
    stroke: 'none',
  })
}
