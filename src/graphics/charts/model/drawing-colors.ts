import { changeColor, type ColorElement, cssOfChannels, drawingColorOf, hexOfChannels, opaque } from '@/graphics/colour'
import { type XmlElement, xmlShare } from '@/ooxml'
import { attributeOf, childOf, childrenOf, toNumber } from './chart-xml'
import type { RenderGradient } from './render-chart'

/** Turns a theme colour's name, such as "accent2", into six hexadecimal digits. */
export type SchemeColors = (name: string) => string | undefined

type ColorChange = readonly [name: 'lumMod' | 'lumOff', percent: number]

/** What becomes of colours each time that they are given out again: of the theme's accents, from the seventh thing on. */
const ROUNDS: readonly (readonly ColorChange[])[] = [
  [],
  [['lumMod', 60]],
  [
    ['lumMod', 80],
    ['lumOff', 20],
  ],
  [['lumMod', 80]],
  [
    ['lumMod', 60],
    ['lumOff', 40],
  ],
  [['lumMod', 50]],
]
const changesAt = (place: number, count: number) => ROUNDS[Math.floor(place / count) % ROUNDS.length]!
const accentAt = (place: number) => ({ name: `accent${(place % 6) + 1}`, changes: changesAt(place, 6) })

function changed(color: string, changes: readonly ColorChange[]): string {
  if (!changes.length) return color
  const channels = changes.reduce((last, [change, percent]) => changeColor(last, change, percent / 100), opaque(color))
  return `#${hexOfChannels(channels)}`
}

/** Colours such as "#4472C4" in turn; nothing when there are none. */
export const colorInTurn = (colors: readonly string[], place: number): string | undefined =>
  colors.length ? changed(colors[place % colors.length]!, changesAt(place, colors.length)) : undefined

/** The theme's accents in turn, which things have that say nothing of their own. */
export const accentsOf =
  (schemeColors: SchemeColors) =>
  (place: number): string | undefined => {
    const { name, changes } = accentAt(place)
    const digits = schemeColors(name)
    return digits && changed(`#${digits}`, changes)
  }

/** The accent of that place as drawings write it. */
export function accentMarkup(place: number): string {
  const { name, changes } = accentAt(place)
  const written = changes.map(([change, percent]) => `<a:${change} val="${percent * 1000}"/>`).join('')
  return written ? `<a:schemeClr val="${name}">${written}</a:schemeClr>` : `<a:schemeClr val="${name}"/>`
}

/** Whether a colour is the accent that its thing has anyway. */
export function isAccentOf(place: number, { name, attributes, children }: ColorElement): boolean {
  const accent = accentAt(place)
  return (
    name === 'a:schemeClr' &&
    attributes.val === accent.name &&
    children.length === accent.changes.length &&
    accent.changes.every(
      ([change, percent], index) =>
        children[index]!.name === `a:${change}` && Number(children[index]!.attributes.val) === percent * 1000,
    )
  )
}

/** The colour of a fill or line, such as "#4472C4"; gradients give their first, patterns their mean. */
export function drawingColor(owner: XmlElement | undefined, schemeColors: SchemeColors): string | undefined {
  const fill = childOf(owner, 'a:solidFill') ?? childOf(childOf(childOf(owner, 'a:gradFill'), 'a:gsLst'), 'a:gs')
  const pattern = childOf(owner, 'a:pattFill')
  return fill || !pattern ? colorIn(fill, schemeColors) : patternColor(pattern, schemeColors)
}

/** The colour of thin lines, through which whatever lies under the chart shines as far as the file says. */
export function lineColor(line: XmlElement | undefined, schemeColors: SchemeColors): string | undefined {
  const [color] = childrenOf(childOf(line, 'a:solidFill'))
  const channels = color && drawingColorOf(color, schemeColors)
  return channels && channels.alpha < 1 ? cssOfChannels(channels) : drawingColor(line, schemeColors)
}

/** A pattern seen from afar. */
function patternColor(pattern: XmlElement, schemeColors: SchemeColors): string | undefined {
  const front = colorIn(childOf(pattern, 'a:fgClr'), schemeColors)
  const back = colorIn(childOf(pattern, 'a:bgClr'), schemeColors)
  if (!front || !back) return front ?? back
  const name = attributeOf(pattern, 'prst') ?? ''
  const percent = /^pct(\d+)$/.exec(name)?.[1]
  const share = percent ? Number(percent) / 100 : (SHARES[name.slice(0, 2)] ?? 0.4)
  const mixed = [1, 3, 5].map((at) => {
    const [one, other] = [front, back].map((color) => parseInt(color.slice(at, at + 2), 16))
    return Math.round(one! * share + other! * (1 - share))
      .toString(16)
      .padStart(2, '0')
  })
  return `#${mixed.join('').toUpperCase()}`
}

/** How much of a pattern its lines take, by the beginning of its name: light, dark, wide and so on. */
const SHARES: Readonly<Record<string, number>> = { lt: 0.25, dk: 0.6, wd: 0.5, na: 0.5, sm: 0.3, lg: 0.5, di: 0.2 }

export function drawingGradient(owner: XmlElement | undefined, schemeColors: SchemeColors): RenderGradient | undefined {
  const gradient = childOf(owner, 'a:gradFill')
  const stops = childrenOf(childOf(gradient, 'a:gsLst'), 'a:gs').flatMap((stop) => {
    const color = colorIn(stop, schemeColors)
    return color ? [{ position: Math.round((xmlShare(attributeOf(stop, 'pos')) ?? 0) * 100_000) / 1000, color }] : []
  })
  const angle = (toNumber(attributeOf(childOf(gradient, 'a:lin'), 'ang')) ?? 5_400_000) / 60_000 + 90
  return stops.length > 1 ? { angle, stops } : undefined
}

function colorIn(fill: XmlElement | undefined, schemeColors: SchemeColors): string | undefined {
  const color = childrenOf(fill)[0]
  const channels = color && drawingColorOf(color, schemeColors)
  return channels && `#${hexOfChannels(channels)}`
}

function isLight(digits: string): boolean {
  const [red, green, blue] = opaque(digits).rgb
  return 0.3 * red + 0.6 * green + 0.1 * blue > 128
}

/** The colour of letters that say nothing of their own, where it isn't the dark one: on dark slides they are light. */
export function usualLetters(schemeColors: SchemeColors): { readonly color?: string } {
  const letters = schemeColors('tx1')
  return letters && isLight(letters) ? { color: `#${letters}` } : {}
}
