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
export function lightness(css: string): number | undefined {
  if (css === 'transparent' || css === 'none') return undefined
  const { rgb, alpha } = channelsOf(css)
  return alpha > 0.6 ? (0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2]) / 255 : undefined
}

/** So much of one colour in another. */
export function mixed(color: string, other: string, share: number): string {
  const [one, under] = [channelsOf(color).rgb, channelsOf(other).rgb]
  const [red, green, blue] = one.map((value, index) => value * share + under[index]! * (1 - share))
  return cssOfChannels({ rgb: [red!, green!, blue!], alpha: 1 })
}

/** Each colour of a gradient counts as much as is seen of it. */
export function middleColor(gradient: PptxGradient): string {
  const stops = gradient.stops.toSorted((a, b) => a.position - b.position)
  const all = stops.map(({ color, position }, index) => {
    const [before, next] = [stops[index - 1]?.position ?? -position, stops[index + 1]?.position ?? 200 - position]
    return { rgb: channelsOf(color).rgb, share: (next - before) / 200 }
  })
  const [red, green, blue] = [0, 1, 2].map((at) => all.reduce((sum, { rgb, share }) => sum + rgb[at]! * share, 0))
  return cssOfChannels({ rgb: [red!, green!, blue!], alpha: 1 })
}

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

/** The colours that a gradient has in a part of the box that it fills, from one end to the other. */
export function colorsIn(gradient: PptxGradient, box: Box, part: Box): readonly string[] {
  const stops = gradient.stops.toSorted((a, b) => a.position - b.position)
  if (gradient.type !== 'linear') return stops.map(({ color }) => color)
  const turn = ((gradient.angle ?? 90) * Math.PI) / 180
  const [right, down] = [Math.sin(turn), -Math.cos(turn)]
  const reach = Math.abs(right) * box.width + Math.abs(down) * box.height
  const places = [part.x, part.x + part.width].flatMap((x) =>
    [part.y, part.y + part.height].map((y) => {
      const way = (x - box.x - box.width / 2) * right + (y - box.y - box.height / 2) * down
      return Math.min(100, Math.max(0, 50 + (100 * way) / reach))
    }),
  )
  const at = (place: number) => {
    const next = stops.find(({ position }) => position >= place) ?? stops.at(-1)!
    const before = stops.findLast(({ position }) => position <= place) ?? next
    const share = next.position === before.position ? 0 : (place - before.position) / (next.position - before.position)
    return mixed(next.color, before.color, share)
  }
  const [from, to] = [Math.min(...places), Math.max(...places)]
  const between = stops.filter(({ position }) => position > from && position < to)
  return [at(from), ...between.map(({ color }) => color), at(to)]
}

interface Filled {
  readonly fill?: string
  readonly fillGradient?: PptxGradient
  readonly fillPattern?: PptxFillPattern
}

/** The one colour that a fill gives to letters as their ground; nothing where there is none. */
export function groundOfFill({ fill, fillGradient, fillPattern }: Filled): string | undefined {
  if (fillPattern && fillPattern.mean === fill) {
    // Lines and figures leave most of the ground free.
    const share = Number(/^pct(\d+)$/.exec(fillPattern.preset)?.[1] ?? 25) / 100
    return mixed(fillPattern.foreground, fillPattern.background, share)
  }
  if (fillGradient) return middleColor(fillGradient)
  return fill && lightness(fill) !== undefined ? fill : undefined
}

/** What letters stand on: one colour, or those that go over into one another. */
export type Ground = string | readonly string[]

const seenColor = ({ color, fillGradient }: PptxRunStyle) => (fillGradient ? middleColor(fillGradient) : color)
const colorsOf = (ground: Ground) => (typeof ground === 'string' ? [ground] : ground)

/** How far letters stand out from their ground where that is least, from 0 to 1. What has no colour needn't. */
function distance(style: PptxRunStyle, ground: Ground): number {
  const letters = lightness(seenColor(style) ?? 'none')
  if (letters === undefined) return 1
  return Math.min(...colorsOf(ground).map((one) => Math.abs(letters - (lightness(one) ?? 1))))
}

/** How much light comes from a colour, with some that always falls on the page. */
function light(css: string): number {
  const [red, green, blue] = channelsOf(css).rgb.map((value) => (value / 255) ** 2.2)
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue! + 0.05
}

/** How much more light comes from letters than from their ground, or the other way round, where that is least. */
export function contrast(style: PptxRunStyle, ground: Ground): number {
  const letters = light(seenColor(style) ?? '#000000')
  return Math.min(...colorsOf(ground).map((one) => Math.max(letters / light(one), light(one) / letters)))
}

/** Letters can be read everywhere with this contrast. */
const CLEAR = 3.5

/**
 * Whether letters can hardly be read. Among light colours the eye needs a greater difference. `least` is a contrast that
 * they had and have to keep.
 */
export function isLostOn(style: PptxRunStyle, ground: Ground, least = 0): boolean {
  const apart = distance(style, ground)
  if (apart < 0.25 || apart === 1) return apart < 1
  return contrast(style, ground) < Math.max(2, Math.min(CLEAR, least))
}

/** Letters as somebody wants them, whatever they stand on. */
export function asWanted<Style extends PptxRunStyle>(style: Style): Style {
  const { wantedPaint, color: _, fillGradient: __, themeRefs, ...rest } = style
  if (!wantedPaint) return style
  const { color: ___, ...others } = themeRefs ?? {}
  const refs = { ...others, ...wantedPaint.themeRefs }
  const { themeRefs: ____, ...paint } = wantedPaint
  return { ...rest, ...paint, ...(Object.keys(refs).length > 0 && { themeRefs: refs }) } as Style
}

/** Letters in another colour than somebody wants, which they get back where it can be read. */
export function insteadOf<Style extends PptxRunStyle>(wanted: PptxRunStyle, legible: Style): Style {
  const { color, fillGradient, themeRefs } = wanted
  return {
    ...legible,
    wantedPaint: {
      ...(color !== undefined && { color }),
      ...(fillGradient && { fillGradient }),
      ...(themeRefs?.color && { themeRefs: { color: themeRefs.color } }),
    },
  }
}

/**
 * The style in a colour that can be read on its ground. Colours that aren't the theme's stay, unless they could be read on
 * the ground `before`.
 */
export function legibleStyle<Style extends PptxRunStyle>(
  style: Style,
  ground: string,
  theme: PptxTheme,
  before = ground,
): Style {
  const wanted = asWanted(style)
  if (!wanted.color || !isLostOn(wanted, ground)) return wanted
  if (!wanted.themeRefs?.color && !style.wantedPaint && (before === ground || isLostOn(wanted, before))) return wanted
  const [dark, light] = ['theme:dk1', 'theme:lt1'].map((one) => withFields(wanted, { color: one }, theme))
  const legible = contrast(dark!, ground) > contrast(light!, ground) ? dark! : light!
  return legible.color === wanted.color ? wanted : insteadOf(wanted, legible)
}

/** Paragraphs whose letters can be read on their ground. */
export const legibleParagraphs = (
  paragraphs: readonly PptxParagraph[],
  ground: string,
  theme: PptxTheme,
  before = ground,
): readonly PptxParagraph[] =>
  paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => legibleStyle(run, ground, theme, before)),
    ...(paragraph.endRunStyle && { endRunStyle: legibleStyle(paragraph.endRunStyle, ground, theme, before) }),
  }))

/**
 * The usual style for letters that stand on a ground, if that is known. Where its colour would be lost, they are as other
 * texts or in the colour of the page: what stands out, and if both do, what is nearer to the usual colour. On dark and
 * light at once, letters may do best as they were.
 */
export function styleOnGround<Style extends PptxRunStyle>(
  usual: Style,
  ground: Ground | undefined,
  theme: PptxTheme | undefined,
  least = 0,
  { color: old }: PptxRunStyle = usual,
): Style {
  if (ground === undefined || !isLostOn(usual, ground, least)) return usual
  const inColor = (color: string) => withFields(usual, { color, fillGradient: null }, theme)
  const others = ['theme:tx1', 'theme:bg1'].map(inColor)
  const change = (one: Style) => distance(one, seenColor(usual)!)
  const [nearest] = others.filter((one) => !isLostOn(one, ground, CLEAR)).toSorted((a, b) => change(a) - change(b))
  return (
    nearest ??
    [...others, ...(old === undefined ? [] : [inColor(old)])].reduce(
      (one, other) => (distance(other, ground) > distance(one, ground) ? other : one),
      usual,
    )
  )
}

/** The one colour that stands for a background, which of a gradient is the middle of its colours; none for pictures. */
export const groundColor = ({ background, backgroundFill }: PptxBackground): string | undefined =>
  backgroundFill?.type === 'gradient' && backgroundFill.gradient ? middleColor(backgroundFill.gradient) : background

/** What a slide has from its layout or master, else the white of the page. */
export const inheritedGround = ({ inheritedBackground: background, inheritedBackgroundFill: fill }: PptxSlide) =>
  groundColor(background || fill ? { background, backgroundFill: fill } : { background: '#FFFFFF' })

/** The ground that is seen on a slide. */
export const groundOf = (slide: PptxSlide): string | undefined =>
  slide.background === undefined && slide.backgroundFill === undefined ? inheritedGround(slide) : groundColor(slide)
