import type { OfferedColor } from '@/ui/ribbon'
import { tinted } from './tints'

const COLUMNS = ['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']
/** Greys in place of what small themes lack, as shares of white in the colour of their texts. */
const GREYS: Readonly<Record<string, number>> = { lt2: 0.9, dk2: 0.25, accent6: 0.5 }

const OF_WHITE = [-0.05, -0.15, -0.25, -0.35, -0.5]
const OF_BLACK = [0.5, 0.35, 0.25, 0.15, 0.05]
const OF_OTHERS = [0.8, 0.6, 0.4, -0.25, -0.5]

/** What colour pickers offer: the theme's colours, and five rows of their tints. */
export function themePalette(colors: ReadonlyMap<string, string>): readonly (readonly OfferedColor[])[] {
  const text = `#${colors.get('dk1') ?? '000000'}`
  const base = COLUMNS.map((slot) => {
    const color = colors.get(slot)
    return color ? `#${color.toUpperCase()}` : tinted(text, GREYS[slot] ?? 0)
  })
  const sharesOf = (color: string) =>
    /^#(F.){3}$/.test(color) ? OF_WHITE : /^#(0.){3}$/.test(color) ? OF_BLACK : OF_OTHERS
  const rows = [base, ...OF_OTHERS.map((_, row) => base.map((color) => tinted(color, sharesOf(color)[row]!)))]
  return rows.map((row) => row.map((color) => ({ color, value: color })))
}
