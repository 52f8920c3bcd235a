/** What a drawing's file says beside its pages. */

/** A theme's colours by slot (`dk1`, `lt1`, `accent1`, …), six hexadecimal digits without "#". */
export type VsdxThemeColors = Readonly<Record<string, string>>

export interface VsdxTheme {
  /** The number by which pages name the theme. */
  readonly index?: number
  readonly name: string
  readonly colorSchemeName: string
  readonly colors: VsdxThemeColors
  /** Seven colours each: `dk1`, `lt1` and `accent1` to `accent5`. */
  readonly colorVariants: readonly { readonly index: number; readonly colors: readonly string[] }[]
}

export interface VsdxSourceMasterShape {
  readonly id: number
  readonly nameU?: string
  readonly shapeType?: string
  readonly children?: readonly VsdxSourceMasterShape[]
}

export interface VsdxSourceMaster {
  readonly id: number
  readonly name: string
  readonly nameU?: string
  readonly uniqueId?: string
  readonly hidden?: boolean
  readonly shapes: readonly VsdxSourceMasterShape[]
}

export interface VsdxSourceShape {
  /** The shape's number in the file. */
  readonly id: number
  readonly children?: readonly VsdxSourceShape[]
}

export interface VsdxSource {
  /** Those of the first theme; empty without one. */
  readonly themeColors: VsdxThemeColors
  readonly themes: readonly VsdxTheme[]
  readonly masters: readonly VsdxSourceMaster[]
  readonly pages: readonly { readonly id: number; readonly name: string; readonly shapes: readonly VsdxSourceShape[] }[]
}

export interface VsdxSnapshot {
  readonly document: VsdxSource
  /** Every path in the package, in its order. */
  readonly partPaths: readonly string[]
}

/** One value of the file's own sheets. */
export interface VsdxCell {
  readonly value: unknown
  readonly formula: unknown
  readonly unit: unknown
  readonly error: unknown
}
