import { attributeOf, childOf, childrenOf, toNumber } from './chart-xml'
import type { RenderGradient } from './render-chart'

/** Turns a theme colour's name, such as "accent2", into six hexadecimal digits. */
export type SchemeColors = (name: string) => string | undefined

/** The colour of a fill or line, such as "#4472C4"; gradients give their first, patterns their mean. */
export function drawingColor(owner: Element | undefined, schemeColors: SchemeColors): string | undefined {
  const fill = childOf(owner, 'a:solidFill') ?? childOf(childOf(childOf(owner, 'a:gradFill'), 'a:gsLst'), 'a:gs')
  const pattern = childOf(owner, 'a:pattFill')
  return fill || !pattern ? colorIn(fill, schemeColors) : patternColor(pattern, schemeColors)
}

/** A pattern seen from afar. */
function patternColor(pattern: Element, schemeColors: SchemeColors): string | undefined {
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

export function drawingGradient(owner: Element | undefined, schemeColors: SchemeColors): RenderGradient | undefined {
  const gradient = childOf(owner, 'a:gradFill')
  const stops = childrenOf(childOf(gradient, 'a:gsLst'), 'a:gs').flatMap((stop) => {
    const color = colorIn(stop, schemeColors)
    return color ? [{ position: (toNumber(attributeOf(stop, 'pos')) ?? 0) / 1000, color }] : []
  })
  const angle = (toNumber(attributeOf(childOf(gradient, 'a:lin'), 'ang')) ?? 5_400_000) / 60_000 + 90
  return stops.length > 1 ? { angle, stops } : undefined
}

function colorIn(fill: Element | undefined, schemeColors: SchemeColors): string | undefined {
  const color = childrenOf(fill)[0]
  const name = attributeOf(color, 'val') ?? ''
  const digits = { srgbClr: name, sysClr: attributeOf(color, 'lastClr'), schemeClr: schemeColors(name) }[
    color?.localName ?? ''
  ]
  if (!color || !digits || !/^[\da-f]{6}$/i.test(digits)) return undefined
  let channels = [0, 2, 4].map((at) => parseInt(digits.slice(at, at + 2), 16) / 255)
  for (const change of childrenOf(color)) {
    const amount = Number(attributeOf(change, 'val') ?? 100_000) / 100_000
    const apply = CHANGES[change.localName]
    if (apply && Number.isFinite(amount)) channels = apply(channels, amount)
  }
  const hex = channels.map((channel) =>
    Math.round(Math.min(1, Math.max(0, channel)) * 255)
      .toString(16)
      .padStart(2, '0'),
  )
  return `#${hex.join('').toUpperCase()}`
}

const linear = (share: number): number => (share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4)
const gamma = (light: number): number => (light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055)

type Change = (channels: number[], amount: number) => number[]

const CHANGES: Readonly<Record<string, Change>> = {
  lumMod: (channels, amount) => withLightness(channels, (lightness) => lightness * amount),
  lumOff: (channels, amount) => withLightness(channels, (lightness) => lightness + amount),
  shade: (channels, amount) => channels.map((channel) => gamma(linear(channel) * amount)),
  tint: (channels, amount) => channels.map((channel) => gamma(linear(channel) * amount + 1 - amount)),
}

/** Keeps hue and saturation. */
function withLightness(channels: number[], change: (lightness: number) => number): number[] {
  const [low, high] = [Math.min(...channels), Math.max(...channels)]
  const lightness = (low + high) / 2
  const next = Math.min(1, Math.max(0, change(lightness)))
  const reach = (one: number) => 1 - Math.abs(2 * one - 1)
  const factor = reach(lightness) === 0 ? 0 : reach(next) / reach(lightness)
  return channels.map((channel) => next + (channel - lightness) * factor)
}
