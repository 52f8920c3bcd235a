import type {
  PptxBackground,
  PptxElement,
  PptxFillPattern,
  PptxGradient,
  PptxParagraph,
  PptxRunStyle,
  PptxSlide,
  PptxTheme,
} from '@/presentation/model'
import { cssOfChannels } from '@/graphics/colour'
import { channelsOf } from '../theme/color'
import { withFields } from './themed'

/** How light a colour is to the eye, from 0 to 1; nothing for what lets the ground through. */
function lightness(css: string): number | undefined {
  const { rgb, alpha } = channelsOf(css)
  return alpha > 0.6 ? (0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2]) / 255 : undefined
}

interface Filled {
  readonly fill?: string
  readonly fillGradient?: PptxGradient
  readonly fillPattern?: PptxFillPattern
}

/** How light the ground is that a fill gives to letters; nothing where there is none. */
export function groundLightness({ fill, fillGradient, fillPattern }: Filled): number | undefined {
  if (fillPattern && fillPattern.mean === fill) {
    const [drawn = 0.5, under = 0.5] = [fillPattern.foreground, fillPattern.background].map(lightness)
    // Lines and figures leave most of the ground free.
    const share = Number(/^pct(\d+)$/.exec(fillPattern.preset)?.[1] ?? 25) / 100
    return drawn * share + under * (1 - share)
  }
  if (!fillGradient) return fill && fill !== 'none' ? lightness(fill) : undefined
  const stops = fillGradient.stops.map(({ color }) => lightness(color) ?? 0.5)
  return stops.reduce((sum, one) => sum + one, 0) / stops.length
}

function isLost({ color, themeRefs }: PptxRunStyle, ground: number): boolean {
  const letters = color && themeRefs?.color ? lightness(color) : undefined
  return letters !== undefined && Math.abs(letters - ground) <= 0.15
}

/** The style in a colour that can be read on its ground. Colours that aren't the theme's stay. */
export function legibleStyle<Style extends PptxRunStyle>(style: Style, ground: number, theme: PptxTheme): Style {
  if (!isLost(style, ground)) return style
  const [dark, light] = ['theme:dk1', 'theme:lt1'].map((color) => withFields(style, { color }, theme))
  const distance = ({ color = '' }: PptxRunStyle) => Math.abs((lightness(color) ?? ground) - ground)
  return distance(dark!) > distance(light!) ? dark! : light!
}

/** Each colour of a gradient counts as much as is seen of it. */
function middleColor(gradient: PptxGradient): string {
  const stops = gradient.stops.toSorted((a, b) => a.position - b.position)
  const all = stops.map(({ color, position }, index) => {
    const [before, next] = [stops[index - 1]?.position ?? -position, stops[index + 1]?.position ?? 200 - position]
    return { rgb: channelsOf(color).rgb, share: (next - before) / 200 }
  })
  const [red, green, blue] = [0, 1, 2].map((at) => all.reduce((sum, { rgb, share }) => sum + rgb[at]! * share, 0))
  return cssOfChannels({ rgb: [red!, green!, blue!], alpha: 1 })
}

/**
 * The usual style for letters that stand on a slide's ground itself, if that is one colour: dark or light, whichever is
 * farther from it, where the usual colour would be lost.
 */
export function styleOnGround<Style extends PptxRunStyle>(
  usual: Style,
  ground: string | undefined,
  theme: PptxTheme | undefined,
): Style {
  const isPlain = (color: string | undefined) => color !== undefined && /^#[\da-f]{6}$/i.test(color)
  const under = isPlain(ground) ? lightness(ground!)! : undefined
  const seen = ({ color, fillGradient }: PptxRunStyle) => (fillGradient ? middleColor(fillGradient) : color)
  const distance = (style: PptxRunStyle) => {
    const color = seen(style)
    return Math.abs((isPlain(color) ? lightness(color!)! : 0) - (under ?? 0))
  }
  if (under === undefined || !isPlain(seen(usual)) || distance(usual) >= 0.25) return usual
  const others = ['theme:tx1', 'theme:bg1'].map((color) => withFields(usual, { color, fillGradient: null }, theme))
  return others.reduce((one, other) => (distance(other) > distance(one) ? other : one))
}

/** The one colour that stands for a background, which of a gradient is the middle of its colours; none for pictures. */
export const groundColor = ({ background, backgroundFill }: PptxBackground): string | undefined =>
  backgroundFill?.type === 'gradient' && backgroundFill.gradient ? middleColor(backgroundFill.gradient) : background

/** What a slide has from its layout or master, else the white of the page. */
export const inheritedGround = ({ inheritedBackground: background, inheritedBackgroundFill: fill }: PptxSlide) =>
  groundColor(background || fill ? { background, backgroundFill: fill } : { background: '#FFFFFF' })

/** The ground that is seen on a slide. */
export const groundOf = (slide: PptxSlide): string | undefined =>
  slide.background === undefined ? inheritedGround(slide) : groundColor(slide)

/** None for a picture that stays: what stood on it is as dark or light as somebody chose it for that. */
export type Grounds = readonly [before: string | undefined, now: string | undefined] | readonly []

/**
 * Paragraphs that came from one ground to another, in letters that the new one doesn't hide. `old` are the same ones as they
 * stood on the first, where their letters have changed as well.
 */
export function paragraphsOnGround(
  paragraphs: readonly PptxParagraph[],
  grounds: Grounds,
  theme: PptxTheme | undefined,
  old: readonly PptxParagraph[] = paragraphs,
): readonly PptxParagraph[] {
  const [before, now] = grounds
  const groundFor = ({ color }: PptxRunStyle) => ((lightness(color ?? '#000000') ?? 0) > 0.5 ? '#000000' : '#FFFFFF')
  const legible = <Style extends PptxRunStyle>(style: Style, was: PptxRunStyle = style) => {
    if (!grounds.length) return styleOnGround(style, groundFor(was), theme)
    // What was hidden before is so on purpose.
    return styleOnGround(was, before, theme) === was ? styleOnGround(style, now, theme) : style
  }
  return paragraphs.map((paragraph, index) => ({
    ...paragraph,
    runs: paragraph.runs.map((run, at) => legible(run, old[index]?.runs[at])),
    ...(paragraph.endRunStyle && { endRunStyle: legible(paragraph.endRunStyle, old[index]?.endRunStyle) }),
  }))
}

/** Paragraphs whose letters can be read on their ground. */
export const legibleParagraphs = (
  paragraphs: readonly PptxParagraph[],
  ground: number,
  theme: PptxTheme,
): readonly PptxParagraph[] =>
  paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => legibleStyle(run, ground, theme)),
    ...(paragraph.endRunStyle && { endRunStyle: legibleStyle(paragraph.endRunStyle, ground, theme) }),
  }))

const isLostIn = (text: readonly PptxParagraph[], ground: number | undefined) =>
  ground !== undefined && text.some(({ runs }) => runs.some((run) => isLost(run, ground)))

/**
 * A text or a table in the colours of a new theme, with letters that can still be read: dark and light change places in
 * some themes for texts, not for what is painted under them.
 */
export function withLegibleLetters(element: PptxElement, before: PptxElement, theme: PptxTheme): PptxElement {
  if (element === before) return element
  const legible = (
    text: readonly PptxParagraph[],
    fill: Filled,
    oldText: readonly PptxParagraph[],
    oldFill: Filled,
  ) => {
    const ground = groundLightness(fill)
    if (!isLostIn(text, ground) || isLostIn(oldText, groundLightness(oldFill))) return text
    return legibleParagraphs(text, ground!, theme)
  }
  if (element.type === 'text' && before.type === 'text') {
    return { ...element, paragraphs: legible(element.paragraphs, element, before.paragraphs, before) }
  }
  if (element.type !== 'table' || before.type !== 'table') return element
  const rows = element.rows.map((row, rowIndex) => ({
    ...row,
    cells: row.cells.map((cell, column) => {
      const old = before.rows[rowIndex]?.cells[column]
      return old ? { ...cell, text: legible(cell.text, cell, old.text, old) } : cell
    }),
  }))
  return { ...element, rows }
}
