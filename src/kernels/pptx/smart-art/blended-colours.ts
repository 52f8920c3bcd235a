import { hslOf, opaque } from '@/graphics/colour'
import { parseThemeColorReference, type PptxElement, type PptxTheme, themeColorDigits } from '@/presentation/model'
import { retheme } from '../edit/themed'

const ACCENTS = [1, 2, 3, 4, 5, 6].map((number) => `accent${number}`)
const OFFSETS = ['hueOff', 'satOff', 'lumOff'] as const

/** Once round the hues, in hundredths of a degree. */
const ROUND = 36_000
const shorterWay = (hue: number) => hue - Math.round(hue / ROUND) * ROUND
const hslIn = (theme: PptxTheme, name: string) => hslOf(opaque(themeColorDigits(theme, name)).rgb)

/** How far it is from one colour to another, as references say it. The hue takes the shorter way. */
function wayBetween(theme: PptxTheme, from: string, to: string): readonly number[] {
  const [one, other] = [hslIn(theme, from), hslIn(theme, to)]
  const [hue, saturation, lightness] = other.map((value, index) => (value - one[index]!) * 100)
  return [shorterWay(hue!), saturation!, lightness!]
}

/** The reference in the new theme, if it means a colour on the way from one accent to another. */
function blended(reference: string, before: PptxTheme, now: PptxTheme): string {
  const { scheme, ...changes } = parseThemeColorReference(reference)!
  const [hueOff = 0, ...others] = OFFSETS.map((name) => changes[name] ?? 0)
  const offsets = [shorterWay(hueOff), ...others]
  if (!ACCENTS.includes(scheme) || offsets.every((one) => one === 0)) return reference
  // Other accents may lie in nearly the same direction: the way that fits best is meant.
  const [way] = ACCENTS.flatMap((to) => {
    const old = wayBetween(before, scheme, to)
    const longest = old.findIndex((one) => Math.abs(one) === Math.max(...old.map(Math.abs)))
    const share = offsets[longest]! / old[longest]!
    // Hues are counted in hundredths of a degree.
    const miss = Math.max(...offsets.map((one, index) => Math.abs(one - share * old[index]!) / (index === 0 ? 100 : 1)))
    return share > 0 && share < 1.01 && miss < 1 ? [{ to, old, share, miss }] : []
  }).toSorted((one, other) => one.miss - other.miss)
  if (!way) return reference
  const next = wayBetween(now, scheme, way.to)
  if (next.every((one, index) => one === way.old[index])) return reference
  const plain = reference.replaceAll(/\+(?:hue|sat|lum)Off[-\d.]+/g, '')
  const [hue = 0, ...rest] = next.map((one) => one * way.share)
  // Some programs don't go on beyond either end of the hues.
  const from = hslIn(now, scheme)[0] * 100
  const within = hue - Math.floor((from + hue) / ROUND) * ROUND
  return plain + [within, ...rest].map((one, index) => `+${OFFSETS[index]}${Math.round(one * 1000) / 1000}`).join('')
}

function withReferences<T>(value: T, change: (reference: string) => string): T {
  if (Array.isArray(value)) return value.map((one: unknown) => withReferences(one, change)) as T
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, one]) => [
      name,
      name === 'themeRefs'
        ? Object.fromEntries(
            Object.entries(one as Record<string, string>).map(([path, reference]) => [
              path,
              reference.startsWith('theme:') ? change(reference) : reference,
            ]),
          )
        : withReferences(one, change),
    ]),
  ) as T
}

/**
 * The shapes of a drawn diagram in another theme. Diagrams of many colours go from one accent to another, and name what
 * lies between by its distance from the first: that is another one between other accents.
 */
export const withBlendedColours = (
  shapes: readonly PptxElement[],
  before: PptxTheme,
  now: PptxTheme,
): readonly PptxElement[] =>
  retheme(
    withReferences(shapes, (reference) => blended(reference, before, now)),
    now,
  )
