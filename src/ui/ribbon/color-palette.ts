import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'

/** The colours that every picker offers: a theme with its tints, and the standard ones. */
export const themeColors = '#FFFFFF #17263A #E8EEF5 #0E2841 #156082 #D98F36 #2F8072 #7A5A9C #5D7FA3 #C43E1C'.split(' ')

export const standardColors = '#A3243B #C43E1C #E3A94F #F2D64B #7FB356 #107C41 #3AA6B9 #185ABD #0E2841 #7346B5'.split(
  ' ',
)

/** Shares of white (above 0) or black (below 0) in the rows below a theme colour. */
const tints = [0.8, 0.6, 0.4, -0.25, -0.5]
/** White has no lighter tints. */
const whiteTints = [-0.05, -0.15, -0.25, -0.35, -0.5]

/** The five rows of tints below the theme colours, each as long as they are. */
export const tintRows: readonly (readonly string[])[] = /* @__PURE__ */ tints.map((share, row) =>
  themeColors.map((color) => tint(color, color === '#FFFFFF' ? whiteTints[row]! : share)),
)

/** Mixes a share of white into a colour, or of black when the share is below 0. */
export function tint(color: string, share: number): string {
  const channels = [1, 3, 5].map((start) => {
    const value = parseInt(color.slice(start, start + 2), 16)
    const mixed = share > 0 ? value + (255 - value) * share : value * (1 + share)
    return Math.round(mixed).toString(16).padStart(2, '0')
  })
  return `#${channels.join('').toUpperCase()}`
}

/** A colour that a picker offers: what it looks like, and what choosing it answers. */
export interface OfferedColor {
  readonly color: string
  readonly value: string
}

const SLOTS = ['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']
/** Greys in place of what small themes lack, as shares of white in the colour of their texts. */
const GREYS: Readonly<Record<string, number>> = { lt2: 0.9, dk2: 0.25, accent6: 0.5 }
const blackTints = [0.5, 0.35, 0.25, 0.15, 0.05]

/** All shares of white or black by which pickers make tints of some colour. */
export const tintShares: ReadonlySet<number> = /* @__PURE__ */ new Set([...tints, ...whiteTints, ...blackTints])

/** The first row that pickers offer for a document's theme, given its colours by slots such as "accent1". */
export function themeRow(colors: Readonly<Record<string, string>>): readonly string[] {
  const colorOf = (slot: string) => colors[slot] && `#${colors[slot].replace('#', '').toUpperCase()}`
  const text = colorOf('dk1') || '#000000'
  return SLOTS.map((slot) => colorOf(slot) || tint(text, GREYS[slot] ?? 0))
}

/** The rows that pickers offer for a document's theme: its colours and their tints. */
export function themePalette(colors: Readonly<Record<string, string>>): readonly (readonly OfferedColor[])[] {
  const base = themeRow(colors)
  const sharesOf = (color: string) =>
    /^#(F.){3}$/.test(color) ? whiteTints : /^#(0.){3}$/.test(color) ? blackTints : tints
  const rows = [base, ...tints.map((_, row) => base.map((color) => tint(color, sharesOf(color)[row]!)))]
  return rows.map((row) => row.map((color) => ({ color, value: color })))
}

const rowsKey: InjectionKey<ComputedRef<readonly (readonly OfferedColor[])[]>> = Symbol('UiThemeColors')

/** The pickers below the calling component offer these rows of ten colours in place of the usual theme. */
export const provideThemeColors = (rows: ComputedRef<readonly (readonly OfferedColor[])[]>): void =>
  provide(rowsKey, rows)

export const useThemeColors = (): ComputedRef<readonly (readonly OfferedColor[])[]> | undefined =>
  inject(rowsKey, undefined)

/** The colours of the document's theme by their slots, such as "accent1"; none where a document has no theme. */
export function useSchemeColors(): ComputedRef<Readonly<Record<string, string>>> {
  const rows = useThemeColors()
  return computed(() => Object.fromEntries((rows?.value[0] ?? []).map(({ color }, slot) => [SLOTS[slot], color])))
}

/** The pickers below the calling component answer with the colours themselves, never with references to the theme. */
export function offerPlainColors(): void {
  const rows = useThemeColors()
  if (rows)
    provideThemeColors(computed(() => rows.value.map((row) => row.map(({ color }) => ({ color, value: color })))))
}
