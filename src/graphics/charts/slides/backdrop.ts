/*
 * Adds faint walls and a floor behind an already drawn chart and leans its bars, to suggest a
 * third dimension. The view settings become one offset, dx and dy, from which the surfaces and the
 * shift of the bars are both derived; it is also stored as facts on the svg. It has to run after
 * the bars exist, since it looks for their rects in the drawing.
 */
import type { RenderChart } from '../model/render-chart'
import { chartPlotAreaBox } from './legend'
import { appendSvg, type ChartContext, clamped, classes, rounded, setAttributes, setFacts } from './svg'

/**
 * These types get a backdrop even when the chart carries no view or wall settings.
 */
const KINDS = new Set([
  'bar3DChart',
  'line3DChart',
  'area3DChart',
  'pie3DChart',
  'surface3DChart',
  'wireframeSurface3DChart',
])

/** Hints at the depth of a 3-D chart: walls and a floor behind a drawing that leans a little. */
export function appendChart3DBackdrop(context: ChartContext, svg: Element, chart: RenderChart, prefix: string): void {
  const { view3D, floor, sideWall, backWall, type } = chart
  if (!view3D && !floor && !sideWall && !backWall && !KINDS.has(type ?? '')) return
  // Settings are clamped before they are combined, so an extreme value in a file can't throw the
  // surfaces far off the plot.
  const depth = clamped(view3D?.depthPercent ?? 80, 0, 300)
  const turn = clamped(view3D?.rotationY ?? 20, -90, 90)
  const tilt = clamped(view3D?.rotationX ?? 15, -90, 90)
  const tall = clamped(view3D?.heightPercent ?? 100, 20, 500)
  // With the defaults this is 3 + 20 / 10 + 80 / 55, about 6.45. A negative turn sends the offset
  // to the left; its size stays between 2 and 14.
  const dx = rounded(clamped(3 + Math.abs(turn) / 10 + depth / 55, 2, 14) * (turn < 0 ? -1 : 1))
  // Stays positive and is subtracted from y below, so depth goes upward. The defaults give about
  // 5.39.
  const dy = rounded(clamped(2 + Math.abs(tilt) / 12 + tall / 80 + depth / 90, 2, 14))
  setFacts(svg, { chart3DPreview: true, chart3DPreviewOffsetX: dx, chart3DPreviewOffsetY: dy })

  const { x, y, width, height } = chartPlotAreaBox(svg)
  const [right, bottom] = [x + width, y + height]
  // Read once, before any wall is added. Each wall goes in front of this same node, so all lie
  // behind the drawing and keep the order of the calls; reading it anew would reverse them.
  const first = svg.firstChild
  const wall = (
    name: string,
    surface: 'backWall' | 'sideWall' | 'floor',
    corners: readonly (readonly [number, number])[],
    fill: string,
    stroke: string,
  ) => {
    const polygon = appendSvg(context, svg, 'polygon', {
      class: classes(prefix, name),
      'data-chart-3d-surface': surface,
      points: corners.map((corner) => corner.map(rounded).join(',')).join(' '),
      fill: chart[surface]?.fill ?? fill,
      'fill-opacity': 0.32,
      stroke: chart[surface]?.lineColor ?? stroke,
      'stroke-width': 0.55,
    })
    svg.insertBefore(polygon, first)
  }
  // The corners of each surface go round its outline, and neighbouring surfaces share corners, so
  // they meet without a gap.
  const back = [
    [x, y],
    [x + dx, y - dy],
    [right + dx, y - dy],
    [right, y],
  ] as const
  const side = [
    [right, y],
    [right + dx, y - dy],
    [right + dx, bottom - dy],
    [right, bottom],
  ] as const
  const ground = [
    [x, bottom],
    [right, bottom],
    [right + dx, bottom - dy],
    [x + dx, bottom - dy],
  ] as const
  wall('chart-3d-back-wall', 'backWall', back, '#F3F4F6', '#CBD5E1')
  wall('chart-3d-side-wall', 'sideWall', side, '#E5E7EB', '#94A3B8')
  wall('chart-3d-floor', 'floor', ground, '#E5E7EB', '#94A3B8')

  // Bars lean a little. Their height stays, because it says their value; so do lines, which would leave their markers.
  const skew = rounded(clamped(turn / 8, -8, 8))
  // The same offset, much reduced: the defaults move a bar about 0.77 to the right and 0.43 up.
  const shift = `${rounded(clamped(0.12 * dx, -2.5, 2.5))}px, ${rounded(clamped(-0.08 * dy, -2.5, 0))}px`
  const series = classes(prefix, 'chart-series')
  for (const shape of Array.from(svg.getElementsByTagName('rect'))) {
    // Compares whole class names, so a rect whose class merely begins the same is left alone. Bars
    // drawn as paths aren't touched either.
    if (!(shape.getAttribute('class') ?? '').split(' ').includes(series)) continue
    setAttributes(shape, {
      'data-chart-3d-transform': true,
      'data-chart-3d-skew-x': skew,
      style: `transform-box: fill-box; transform-origin: center bottom; transform: translate(${shift}) skewX(${skew}deg)`,
    })
  }
}
