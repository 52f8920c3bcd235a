import { isEqual } from '@/schema'
import { type PptxTheme, THEME_COLOR_NAMES, themeColorDigits } from '@/presentation/model'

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
