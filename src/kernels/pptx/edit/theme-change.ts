import { isEqual } from '@/schema'
import {
  type PptxFill,
  type PptxSlide,
  type PptxTheme,
  THEME_COLOR_NAMES,
  themeColorDigits,
} from '@/presentation/model'
import { lightness, middleColor } from './legible'
import { retheme } from './themed'

const SLOTS = ['dk1', 'lt1', 'dk2', 'lt2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']
const isAlias = (name: string) => /^(?:tx|bg|text|background)\d$/.test(name)

/** The slot whose colour a name of text or background has; that of its number where several look the same. */
function slotOf(name: string, colors: PptxTheme['colors']): string | undefined {
  const usual = `${/^(?:tx|text)/.test(name) ? 'dk' : 'lt'}${name.at(-1)}`
  return [usual, ...SLOTS].find((slot) => colors[slot] !== undefined && colors[slot] === colors[name])
}

/**
 * Where a name of text or background leads once the first background has a slot's colour: all others follow it, so that
 * dark slides have light letters.
 */
function slotOnGround(name: string, { bg1, dk1, lt1 }: PptxTheme['colors']): string | undefined {
  if (bg1 !== dk1 && bg1 !== lt1) return undefined
  const isLetters = name.startsWith('t')
  return `${isLetters === (bg1 === lt1) ? 'dk' : 'lt'}${name.at(-1)}`
}

/**
 * A theme of the deck with what `wanted` has otherwise than `base`, which is the deck's usual one: other masters keep
 * what nobody changed. A theme with other fills and lines is another theme, and comes whole.
 */
export function changedTheme(theme: PptxTheme, wanted: PptxTheme, base: PptxTheme): PptxTheme {
  const isWhole = wanted.formatScheme !== undefined && wanted.formatScheme !== base.formatScheme
  const isNew = (value: unknown, old: unknown) => value !== undefined && (isWhole || !isEqual(value, old))
  const given = Object.entries(wanted.colors).filter(([name, color]) => isNew(color, base.colors[name]))
  const colors: Record<string, string> = { ...theme.colors, ...Object.fromEntries(given) }
  const named = new Set(given.map(([name]) => name))
  for (const name of THEME_COLOR_NAMES.filter((one) => isAlias(one) && !named.has(one))) {
    const onGround = named.has('bg1') ? slotOnGround(name, colors) : undefined
    const slot = onGround ?? (theme.colors[name] && slotOf(name, theme.colors))
    if (slot) colors[name] = themeColorDigits({ colors }, slot)
  }
  const others = (['name', 'majorFont', 'minorFont', 'formatScheme'] as const).filter((field) =>
    isNew(wanted[field], base[field]),
  )
  return { ...theme, ...Object.fromEntries(others.map((field) => [field, wanted[field]])), colors }
}

const isLight = (color: string) => lightness(color)! > 0.5
const isSlotLight = (theme: PptxTheme, slot: string) => isLight(`#${themeColorDigits(theme, slot)}`)

/** Whether a ground is light; nothing for pictures. */
function isFillLight({ type, color, gradient }: PptxFill): boolean | undefined {
  if (type === 'gradient' && gradient) return isLight(middleColor(gradient))
  return color === undefined || type === 'image' ? undefined : isLight(color)
}

/**
 * A theme for slides that had another one. Where most of them stand on pictures, or on colours that don't follow it, what is
 * dark stays dark: the theme's names for texts and grounds lead to its colours the other way round.
 */
export function themeOnGrounds(theme: PptxTheme, old: PptxTheme, slides: readonly PptxSlide[]): PptxTheme {
  const wasLight = isSlotLight(old, 'bg1')
  if (isSlotLight(theme, 'bg1') === wasLight) return theme
  const follows = ({ background, backgroundFill, inheritedBackgroundFill: inherited }: PptxSlide) => {
    // Pictures that somebody put behind single slides say nothing of the others.
    const fill = backgroundFill && backgroundFill.type !== 'image' ? backgroundFill : inherited
    if (!fill) return background === undefined
    return isFillLight(retheme(fill, theme)) === !wasLight
  }
  const ground = ['lt1', 'dk1'].find((slot) => isSlotLight(theme, slot) === wasLight)
  if (ground === undefined || 2 * slides.filter(follows).length >= slides.length) return theme
  const colors = { ...theme.colors, bg1: themeColorDigits(theme, ground) }
  const names = THEME_COLOR_NAMES.filter((name) => isAlias(name) && name in colors)
  return {
    ...theme,
    colors: {
      ...colors,
      ...Object.fromEntries(names.map((name) => [name, themeColorDigits(theme, slotOnGround(name, colors)!)])),
    },
  }
}
