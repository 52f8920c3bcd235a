import { expandFontFamilyStack } from '@/text/fonts'
import type { VsdxTextFormat } from '../model'
import type { TextStyle } from './surface'

export const DEFAULT_FAMILY = 'Calibri'

const SMALLER = 0.65

const NO_FORMAT: VsdxTextFormat = {}
const styles = new WeakMap<VsdxTextFormat, Map<number, TextStyle>>()

/** How a format is drawn, always as the same record. `fallbackSize` holds for formats without a size of their own. */
export function textStyle(format: VsdxTextFormat = NO_FORMAT, fallbackSize: number): TextStyle {
  let bySize = styles.get(format)
  if (!bySize) styles.set(format, (bySize = new Map()))
  let style = bySize.get(fallbackSize)
  if (!style) bySize.set(fallbackSize, (style = makeStyle(format, fallbackSize)))
  return style
}

function makeStyle(format: VsdxTextFormat, fallbackSize: number): TextStyle {
  const { fontSizePt, fontScale = 1, position } = format
  const size = fontSizePt === undefined ? fallbackSize : (fontSizePt * 4) / 3
  const rise = position === 'superscript' ? size * 0.35 : position === 'subscript' ? -size * 0.14 : 0
  return {
    family: expandFontFamilyStack(quoted(format.fontFamily || DEFAULT_FAMILY)),
    size: position ? size * SMALLER : size,
    isBold: format.bold === true,
    isItalic: format.italic === true,
    isSmallCaps: format.smallCaps === true,
    stretch: fontScale < 1 ? 'condensed' : fontScale > 1 ? 'expanded' : 'normal',
    color: format.color ?? '#1f1f1f',
    opacity: format.opacity ?? 1,
    rise,
    underline: format.underline ?? 'none',
    isStruck: format.strikethrough === true,
    isOverlined: format.overline === true,
  }
}

const quoted = (family: string) => (family.includes(',') ? family : `"${family.replaceAll(/["\\]/g, '')}"`)

/** The characters that a format shows for a text. */
export function displayedText(text: string, format: VsdxTextFormat | undefined): string {
  if (format?.caps === 'all') return text.toUpperCase()
  if (format?.caps === 'initial') return text.replace(/(^|\s)(\p{L})/gu, (_, gap, letter) => gap + letter.toUpperCase())
  return text
}

export interface TextMeasurer {
  width(text: string, style: TextStyle): number
  /** Above and below the baseline. */
  extent(style: TextStyle): { readonly ascent: number; readonly descent: number }
}

export const cssFont = ({ isItalic, isSmallCaps, isBold, size, family }: TextStyle): string =>
  `${isItalic ? 'italic' : 'normal'} ${isSmallCaps ? 'small-caps' : 'normal'} ${isBold ? 700 : 400} ${size}px ${family}`

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

export function applyTextStyle(context: Context, style: TextStyle): void {
  context.font = cssFont(style)
  context.fontStretch = style.stretch
}

/** What was measured in one font. */
interface Measures {
  readonly widths: Map<string, number>
  extent?: { readonly ascent: number; readonly descent: number }
}

/** Lists of fonts that texts of this page were measured in. */
export const measuredStacks = new Set<string>()

/** Measures in the fonts that a canvas draws with. */
export function canvasMeasurer(context: Context): TextMeasurer {
  let current: Measures | undefined
  const byFont = new Map<string, Measures>()
  const byStyle = new WeakMap<TextStyle, Measures>()
  // Every shape has a style of its own, and most of them are alike.
  const measuresOf = (style: TextStyle): Measures => {
    let measures = byStyle.get(style)
    if (!measures) {
      const font = `${cssFont(style)} ${style.stretch}`
      measures = byFont.get(font) ?? { widths: new Map() }
      byFont.set(font, measures)
      measuredStacks.add(style.family)
      byStyle.set(style, measures)
    }
    return measures
  }
  const use = (measures: Measures, style: TextStyle) => {
    if (measures !== current) applyTextStyle(context, style)
    current = measures
  }
  return {
    width(text, style) {
      const measures = measuresOf(style)
      let width = measures.widths.get(text)
      if (width === undefined) {
        use(measures, style)
        measures.widths.set(text, (width = context.measureText(text).width))
      }
      return width
    },
    extent(style) {
      const measures = measuresOf(style)
      if (!measures.extent) {
        use(measures, style)
        const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('Mg')
        measures.extent = {
          ascent: fontBoundingBoxAscent || 0.8 * style.size,
          descent: fontBoundingBoxDescent || 0.2 * style.size,
        }
      }
      return measures.extent
    },
  }
}

/** Widths of letters in hundredths of the size, where there is no canvas to measure with. */
function letterShare(letter: string): number {
  if (/[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\uff00-\uff60]|[\ud800-\udfff]/.test(letter)) return 1
  if (/[ijl.,:;'|!I ]/.test(letter)) return 0.25
  if (/[frt()[\]\-/"]/.test(letter)) return 0.34
  if (/[mwMW@%]/.test(letter)) return 0.82
  return /[A-Z&]/.test(letter) ? 0.6 : 0.5
}

export const estimatingMeasurer: TextMeasurer = {
  width(text, { size, isBold, stretch }) {
    let share = 0
    for (const letter of text) share += letterShare(letter)
    return share * size * (isBold ? 1.05 : 1) * (stretch === 'condensed' ? 0.85 : stretch === 'expanded' ? 1.15 : 1)
  },
  extent: ({ size }) => ({ ascent: 0.95 * size, descent: 0.25 * size }),
}

let shared: TextMeasurer | undefined

/** The page's own fonts where there is a page, else estimates. */
export function availableMeasurer(): TextMeasurer {
  if (!shared && typeof OffscreenCanvas !== 'undefined') {
    const context = new OffscreenCanvas(1, 1).getContext('2d')
    if (context) shared = canvasMeasurer(context)
  }
  return shared ?? estimatingMeasurer
}

/** Fonts that have arrived make letters as wide as they are. */
export function forgetMeasures(): void {
  shared = undefined
}
