import { chartFamily, is3DChart } from '../kinds'
import { isDeepBarChart, type RenderChart, type RenderSurface } from '../model/render-chart'
import {
  appendSvg,
  type ChartBox,
  type ChartContext,
  type ChartPaper,
  clamped,
  classes,
  factOf,
  numberFact,
  rounded,
  setFacts,
} from './svg'

/** How far things go back, to the right and up. */
export interface ChartDepth {
  readonly dx: number
  readonly dy: number
}

/** Says on the drawing how deep its room is. Pies lie on no ground. */
export function applyChartDepth(svg: Element, chart: RenderChart): void {
  const { type, view3D } = chart
  if (!is3DChart(type) || chartFamily(type) === 'pie') return
  const depth = clamped(view3D?.depthPercent ?? 100, 20, 300) / 100
  const turn = clamped(Math.abs(view3D?.rotationY ?? 20), 5, 60)
  const tilt = clamped(Math.abs(view3D?.rotationX ?? 15), 5, 60)
  // Series that stand behind each other need more room.
  const size = /^(?:line|area)/.test(type!) || isDeepBarChart(chart) ? 12 : 8
  applyDepth(svg, {
    dx: clamped(size * depth * Math.sin((turn * Math.PI) / 180) * 1.5, 2, 14),
    dy: clamped(size * depth * Math.sin((tilt * Math.PI) / 180) * 1.5, 1.5, 10),
  })
}

const applyDepth = (svg: Element, { dx, dy }: ChartDepth) =>
  setFacts(svg, { chart3DPreview: true, chart3DPreviewOffsetX: rounded(dx), chart3DPreviewOffsetY: rounded(dy) })

export function chartDepth(svg: Element): ChartDepth | undefined {
  if (factOf(svg, 'chart3DPreview') === undefined) return undefined
  return { dx: numberFact(svg, 'chart3DPreviewOffsetX') ?? 0, dy: numberFact(svg, 'chart3DPreviewOffsetY') ?? 0 }
}

/** The front of a room that has to fit into a box. */
export function frontOf(box: ChartBox, depth: ChartDepth | undefined): ChartBox {
  if (!depth) return box
  const { dx, dy } = depth
  return {
    x: box.x,
    y: rounded(box.y + dy),
    width: rounded(Math.max(1, box.width - dx)),
    height: rounded(Math.max(1, box.height - dy)),
  }
}

export type Corner = readonly [x: number, y: number]

const polygon = (
  { context, svg, prefix }: ChartPaper,
  name: string,
  corners: readonly Corner[],
  look: Readonly<Record<string, string | number | undefined>>,
): Element =>
  appendSvg(context, svg, 'polygon', {
    class: classes(prefix, name),
    points: corners.map((corner) => corner.map(rounded).join(',')).join(' '),
    ...look,
  })

/** The walls and the floor, as far as the file paints them. */
export function appendChartRoom(paper: ChartPaper, { backWall, sideWall, floor }: RenderChart): void {
  const depth = chartDepth(paper.svg)
  if (!depth) return
  const { dx, dy } = depth
  const { x, y, width, height } = paper.plot
  const [right, bottom] = [x + width, y + height]
  const wall = (name: string, surface: RenderSurface | undefined, corners: readonly Corner[]) => {
    const line = surface?.lineColor === 'none' ? undefined : surface?.lineColor
    if (!surface?.fill && !line) return
    polygon(paper, `chart-3d-${name}`, corners, {
      'data-chart-3d-surface': name,
      fill: surface?.fill ?? 'none',
      stroke: line,
      'stroke-width': line && 0.2,
    })
  }
  wall('back-wall', backWall, [
    [x + dx, y - dy],
    [right + dx, y - dy],
    [right + dx, bottom - dy],
    [x + dx, bottom - dy],
  ])
  wall('side-wall', sideWall, [
    [x, y],
    [x + dx, y - dy],
    [x + dx, bottom - dy],
    [x, bottom],
  ])
  wall('floor', floor, [
    [x, bottom],
    [right, bottom],
    [right + dx, bottom - dy],
    [x + dx, bottom - dy],
  ])
}

/** A face in the colour of its shape, lit from above. */
export function appendFace(paper: ChartPaper, corners: readonly Corner[], fill: string, light: 'top' | 'side'): void {
  if (fill === 'none') return
  const look = { 'data-chart-3d-face': light, stroke: 'none' }
  polygon(paper, 'chart-3d-face', corners, { ...look, fill })
  const shade = light === 'top' ? { fill: '#ffffff', 'fill-opacity': 0.25 } : { fill: '#000000', 'fill-opacity': 0.25 }
  polygon(paper, 'chart-3d-face', corners, { ...look, ...shade })
}

/** How much of the room's depth a column takes. */
const BAR_DEPTH = 0.75

export const barDepth = (svg: Element): ChartDepth | undefined => {
  const depth = chartDepth(svg)
  return depth && { dx: depth.dx * BAR_DEPTH, dy: depth.dy * BAR_DEPTH }
}

/** The top and the side of a column or a bar. */
export function appendBarFaces(paper: ChartPaper, bar: Element): void {
  const depth = barDepth(paper.svg)
  if (!depth) return
  const { dx, dy } = depth
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map((name) => Number(bar.getAttribute(name))) as [
    number,
    number,
    number,
    number,
  ]
  const fill = bar.getAttribute('fill') ?? 'none'
  const top: Corner[] = [
    [x, y],
    [x + dx, y - dy],
    [x + width + dx, y - dy],
    [x + width, y],
  ]
  const side: Corner[] = [
    [x + width, y],
    [x + width + dx, y - dy],
    [x + width + dx, y + height - dy],
    [x + width, y + height],
  ]
  appendFace(paper, top, fill, 'top')
  appendFace(paper, side, fill, 'side')
}

/** A strip behind a line, or on the upper edge of an area. */
export function appendRibbon(
  paper: ChartPaper,
  points: readonly { readonly x: number; readonly y: number }[],
  { dx, dy }: ChartDepth,
  fill: string,
): void {
  for (const [index, to] of points.entries()) {
    const from = points[index - 1]
    if (!from || !Number.isFinite(from.y) || !Number.isFinite(to.y)) continue
    // What falls away to the right lies in the shade.
    const light = to.y > from.y ? 'side' : 'top'
    const strip: Corner[] = [
      [from.x, from.y],
      [from.x + dx, from.y - dy],
      [to.x + dx, to.y - dy],
      [to.x, to.y],
    ]
    appendFace(paper, strip, fill, light)
  }
}

/** The end of an area, seen from the right. */
export function appendAreaEnd(
  paper: ChartPaper,
  { x, y, baseline }: { readonly x: number; readonly y: number; readonly baseline: number },
  { dx, dy }: ChartDepth,
  fill: string,
): void {
  const end: Corner[] = [
    [x, y],
    [x + dx, y - dy],
    [x + dx, baseline - dy],
    [x, baseline],
  ]
  appendFace(paper, end, fill, 'side')
}

/** Paper for each series of a chart whose series stand behind each other; the last is drawn first. */
export function chartLayers(paper: ChartPaper, count: number): { papers: ChartPaper[]; depth: ChartDepth } | undefined {
  const depth = chartDepth(paper.svg)
  if (!depth) return undefined
  const step = { dx: depth.dx / count, dy: depth.dy / count }
  const papers = Array.from({ length: count }, (_, place) => {
    const index = count - 1 - place
    const shift = `translate(${rounded(index * step.dx)} ${rounded(-index * step.dy)})`
    const own = layer(paper.context, paper, shift)
    applyDepth(own.svg, step)
    return own
  }).toReversed()
  return { papers, depth: { dx: step.dx * BAR_DEPTH, dy: step.dy * BAR_DEPTH } }
}

const layer = (context: ChartContext, paper: ChartPaper, transform: string): ChartPaper => ({
  ...paper,
  svg: appendSvg(context, paper.svg, 'g', { transform }),
})
