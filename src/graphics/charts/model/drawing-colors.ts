import { attributeOf, childOf, childrenOf, toNumber } from './chart-xml'
import type { RenderGradient } from './render-chart'

/** Turns a theme colour's name, such as "accent2", into six hexadecimal digits. */
export type SchemeColors = (name: string) => string | undefined

/** The colour of a fill or line, such as "#4472C4"; gradients and patterns give their first. */
export function drawingColor(owner: Element | undefined, schemeColors: SchemeColors): string | undefined {
  const fill =
    childOf(owner, 'a:solidFill') ??
    childOf(childOf(childOf(owner, 'a:gradFill'), 'a:gsLst'), 'a:gs') ??
    childOf(childOf(owner, 'a:pattFill'), 'a:fgClr')
  return colorIn(fill, schemeColors)
}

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

type Change = (channels: number[], amount: number) => number[]

const CHANGES: Readonly<Record<string, Change>> = {
  lumMod: (channels, amount) => withLightness(channels, (lightness) => lightness * amount),
  lumOff: (channels, amount) => withLightness(channels, (lightness) => lightness + amount),
  shade: (channels, amount) => channels.map((channel) => channel * amount),
  tint: (channels, amount) => channels.map((channel) => channel * amount + 1 - amount),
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
