/*
 * Measures a chart's texts, has a layout place everything, and translates the resulting graphics
 * into descriptions of SVG elements. The order of the texts ties the steps together: metrics are
 * handed over in that order, and a text graphic points back to its text by index. Measuring and
 * drawing use the same font, kerning and spacing settings, so that placed texts fit. An error on
 * the way gives undefined instead of a partial drawing.
 */
import { expandFontFamilyStack } from '@/text/fonts'
import type { ExtendedChart } from '@/word/model'
import { measuringContext } from '../../layout'
import { PX_PER_PT } from '../declarations'

export interface ChartTextStyle {
  readonly fontFamily: string
  /** Points. */
  readonly fontSize: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly kerning?: boolean
  readonly trackingPt?: number
  readonly color?: string
  /** Measured large, for more exact widths. */
  readonly preciseMetrics?: boolean
}

export interface ChartText {
  readonly value: string
  readonly style: ChartTextStyle
}

export interface ChartScene {
  readonly width: number
  readonly height: number
  /**
   * Members are open here; shapeOf reads them through the narrower Graphic.
   */
  readonly graphics: readonly { readonly kind: string; readonly [member: string]: unknown }[]
}

/** Who lays charts of the newer kinds out: the texts come first, since their sizes decide where everything goes. */
export interface ExtendedChartLayout {
  /**
   * Indexes in this list serve as the ids of text graphics, so scene must refer to the same order.
   */
  texts(chart: ExtendedChart): readonly ChartText[]
  scene(
    chart: ExtendedChart,
    size: { readonly width: number; readonly height: number },
    metrics: readonly { readonly width: number; readonly ascent: number; readonly height: number }[],
  ): ChartScene
}

/** A piece of a chart's drawing as an element of SVG. */
export interface ChartShape {
  readonly tag: 'path' | 'rect' | 'line' | 'circle' | 'text'
  readonly attributes: Readonly<Record<string, string | number | undefined>>
  readonly text?: string
}

const PRECISION = 16

function measure({ value, style }: ChartText) {
  const context = measuringContext()
  const factor = style.preciseMetrics ? PRECISION : 1
  const size = style.fontSize * PX_PER_PT
  // Without a canvas the size is estimated: five characters at 16 pixels count as 40 wide, with an
  // ascent of 14.4 and a height of 19.2.
  if (!context) return { width: value.length * size * 0.5, ascent: size * 0.9, height: size * 1.2 }
  const weight = `${style.italic ? 'italic ' : ''}${style.bold ? 'bold ' : ''}`
  // The context comes from layout, so its font, kerning and spacing are put back after measuring.
  context.save()
  // With precise metrics a 12 pixel font is measured at 192, and the results are divided by 16
  // again. The letter spacing has to grow by the same factor.
  context.font = `${weight}${size * factor}px ${expandFontFamilyStack(style.fontFamily)}`
  context.fontKerning = style.kerning ? 'normal' : 'none'
  context.letterSpacing = `${(style.trackingPt ?? 0) * PX_PER_PT * factor}px`
  const { width, fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText(value)
  context.restore()
  const ascent = fontBoundingBoxAscent / factor
  // A line is at least 1.2 times its font size high, even when the font's own ascent and descent
  // are less.
  return { width: width / factor, ascent, height: Math.max(1.2 * size, ascent + fontBoundingBoxDescent / factor) }
}

/** The drawing of a chart; nothing when it can't be laid out, and its stored picture stands in. */
export function extendedChartShapes(
  layout: ExtendedChartLayout,
  chart: ExtendedChart,
  size: { readonly width: number; readonly height: number },
): { readonly width: number; readonly height: number; readonly shapes: readonly ChartShape[] } | undefined {
  try {
    const texts = layout.texts(chart)
    const metrics = texts.map(measure)
    const { width, height, graphics } = layout.scene(chart, size, metrics)
    // One graphic may give no shape at all, hence the flattening.
    const shapes = graphics.flatMap((graphic) => shapeOf(graphic as Graphic, texts, metrics))
    return { width, height, shapes }
  } catch (error) {
    // A chart that nobody understands is still worth its picture.
    console.warn(error)
    return undefined
  }
}

type Point = readonly [x: number, y: number]
interface Graphic {
  readonly kind: string
  readonly fill?: string
  readonly line?: { readonly paint: string; readonly width: number }
  readonly rect?: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
  readonly commands?: readonly (readonly [string, ...number[]])[]
  /**
   * A number for a "rule", a point for a "line".
   */
  readonly from?: Point | number
  readonly to?: Point | number
  readonly center?: Point
  readonly radius?: number
  /**
   * Index into the chart's texts and their metrics.
   */
  readonly id?: number
  /** A line of the text, where it has several. */
  readonly value?: string
  readonly anchor?: 'middle'
  readonly x?: number
  readonly y?: number
  readonly angle?: number
  readonly rotate?: boolean
  readonly baseline?: number
}

const LETTERS: Readonly<Record<string, string>> = { move: 'M', line: 'L', quad: 'Q', cubic: 'C', close: 'Z', arc: 'A' }

function shapeOf(
  graphic: Graphic,
  texts: readonly ChartText[],
  metrics: readonly { readonly ascent: number }[],
): ChartShape[] {
  const { fill, line, x = 0, y = 0 } = graphic
  const paint = { fill: fill ?? 'none', stroke: line?.paint, 'stroke-width': line?.width }
  switch (graphic.kind) {
    case 'rect':
      return [{ tag: 'rect', attributes: { ...graphic.rect, ...paint } }]
    case 'vectorPath': {
      // A command such as move with 3 and 4 becomes "M3 4", and close becomes "Z". A name without
      // a letter here is written as it is.
      const data = (graphic.commands ?? []).map(([name, ...numbers]) => `${LETTERS[name] ?? name}${numbers.join(' ')}`)
      return [{ tag: 'path', attributes: { d: data.join(''), ...paint } }]
    }
    case 'rule':
      // A rule is horizontal: its ends are x positions and both share the graphic's y.
      return [{ tag: 'line', attributes: { x1: Number(graphic.from), x2: Number(graphic.to), y1: y, y2: y, ...paint } }]
    case 'line': {
      // A line without its points throws here, which makes extendedChartShapes give up the whole
      // chart.
      const [x1, y1] = graphic.from as Point
      const [x2, y2] = graphic.to as Point
      return [{ tag: 'line', attributes: { x1, y1, x2, y2, ...paint } }]
    }
    case 'circle': {
      const [cx, cy] = graphic.center ?? [0, 0]
      return [{ tag: 'circle', attributes: { cx, cy, r: graphic.radius, ...paint } }]
    }
    case 'text':
    case 'rotatedText': {
      // A missing or unknown id finds no text, and the graphic is left out.
      const text = texts[graphic.id ?? -1]
      if (!text) return []
      // A given angle wins over the rotate flag, even when it is 0. The flag alone means a quarter
      // turn, with the text reading upwards.
      const angle = graphic.angle ?? (graphic.rotate ? -90 : 0)
      const { fontFamily, fontSize, bold, italic, kerning, trackingPt = 0, color = '#595959' } = text.style
      // The transform moves the origin to the graphic's position and turns the text around it; y
      // then lowers the baseline from there. At y 20 with an ascent of 14 and no turn, the
      // baseline lies at 34.
      const attributes = {
        y: graphic.baseline ?? metrics[graphic.id!]!.ascent,
        transform: `translate(${x} ${y})${angle ? ` rotate(${angle})` : ''}`,
        fill: color,
        'text-anchor': graphic.anchor,
        style:
          `font:${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${fontSize * PX_PER_PT}px ${expandFontFamilyStack(fontFamily)};` +
          `font-kerning:${kerning ? 'normal' : 'none'};letter-spacing:${trackingPt * PX_PER_PT}px;white-space:pre`,
      }
      return [{ tag: 'text', attributes, text: graphic.value ?? text.value }]
    }
    default:
      // Unknown kinds are skipped, and the rest of the chart is still drawn.
      return []
  }
}
