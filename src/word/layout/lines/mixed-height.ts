import { normalizeFontFamilyKey } from '@/text/fonts'
import { firstFontFamily, lineHeightFactor } from '../rules/line-metrics'

/** How far letters reach above and below the line, in ems, where fonts that often share a line differ in it. */
const REACH: Readonly<Record<string, readonly [ascent: number, descent: number]>> = {
  arial: [0.905, 0.212],
  calibri: [0.952, 0.269],
  'calibri light': [0.952, 0.269],
  cambria: [0.95, 0.222],
  consolas: [0.92, 0.251],
  'courier new': [0.833, 0.3],
  georgia: [0.917, 0.219],
  'segoe ui': [1.079, 0.251],
  symbol: [1.005, 0.22],
  tahoma: [1, 0.207],
  'times new roman': [0.891, 0.216],
  'trebuchet ms': [0.939, 0.222],
  verdana: [1.005, 0.21],
  wingdings: [0.898, 0.211],
}

export const reachOf = (families: string): readonly [ascent: number, descent: number] | undefined =>
  REACH[normalizeFontFamilyKey(firstFontFamily(families) ?? '')]

/** How far the letters of a font reach below the line. */
export const descentOf = ({ family, size }: SizedFont): number => size * (reachOf(family)?.[1] ?? 0.22)

export interface SizedFont {
  readonly family: string
  readonly size: number
  readonly bold?: boolean
  readonly italic?: boolean
}

/** The height of a line with two fonts in it: from the top of the higher one to the bottom of the lower one. */
export function mixedHeight(one: SizedFont, other: SizedFont): number {
  const whole = ({ family, size, bold, italic }: SizedFont) => size * lineHeightFactor(family, bold, italic)
  const highest = Math.max(whole(one), whole(other))
  const [a, b] = [reachOf(one.family), reachOf(other.family)]
  if (!a || !b) return highest
  return Math.max(highest, Math.max(a[0] * one.size, b[0] * other.size) + Math.max(a[1] * one.size, b[1] * other.size))
}
