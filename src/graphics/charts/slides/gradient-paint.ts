/*
 * Adds a linear gradient definition to the drawing for each gradient-filled series and returns
 * copies whose colour is a url reference to it.
 */
import type { RenderSeries } from '../model/render-chart'
import { appendSvg, type ChartContext, rounded } from './svg'

/** The series with paints that refer to their gradients, which are added to the drawing. */
export function chartSeriesWithGradientPaint(
  context: ChartContext,
  svg: Element,
  series: readonly RenderSeries[],
): readonly RenderSeries[] {
  if (!series.some(({ fillGradient }) => fillGradient)) return series
  // The serial keeps ids of several drawings apart where the context counts them; otherwise it is
  // 0.
  const serial = context.nextSerial?.() ?? 0
  const definitions = appendSvg(context, svg, 'defs', {})
  return series.map((one, index) => {
    if (!one.fillGradient) return one
    const { angle = 180, stops } = one.fillGradient
    const id = `chart-gradient-${serial}-${index}`
    // Angle 0 points up and turns clockwise: 180 gives y1 0 and y2 1, top to bottom.
    const radians = (angle * Math.PI) / 180
    const [dx, dy] = [Math.sin(radians) / 2, -Math.cos(radians) / 2]
    const gradient = appendSvg(context, definitions, 'linearGradient', {
      id,
      x1: rounded(0.5 - dx),
      y1: rounded(0.5 - dy),
      x2: rounded(0.5 + dx),
      y2: rounded(0.5 + dy),
    })
    for (const { position, color } of stops) {
      appendSvg(context, gradient, 'stop', { offset: `${rounded(position)}%`, 'stop-color': color })
    }
    // Lines keep a plain colour, so `stops` must not be empty unless the line has its own.
    return { ...one, color: `url(#${id})`, line: { ...one.line, color: one.line?.color ?? stops[0]!.color } }
  })
}
