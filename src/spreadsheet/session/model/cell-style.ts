import { completeFormatCode } from '@/text/numbers'

/** Where a resolved colour came from. Keep it with a colour that stays, drop it with one that is replaced. */
export type ColorSource = Readonly<Record<string, unknown>>

export type HorizontalAlignment =
  | 'general'
  | 'left'
  | 'center'
  | 'right'
  | 'fill'
  | 'justify'
  | 'centerContinuous'
  | 'distributed'
export type VerticalAlignment = 'top' | 'center' | 'bottom' | 'justify' | 'distributed'

/** Colours are "#RRGGBB" throughout. */
export interface CellFont {
  readonly family?: string
  /** Points. */
  readonly size?: number
  readonly color?: string
  readonly colorSource?: ColorSource
  readonly bold?: boolean
  readonly italic?: boolean
  readonly strike?: boolean
  readonly underline?: boolean | 'double' | 'singleAccounting' | 'doubleAccounting'
  readonly verticalAlign?: 'superscript' | 'subscript'
  readonly outline?: boolean
  readonly shadow?: boolean
  /** The font slot of the theme that the family came from. */
  readonly scheme?: 'major' | 'minor'
}

export interface CellBorder {
  /** "thin", "medium", "dashed" and the format's other line names. Without one the border is removed. */
  readonly style?: string
  readonly color?: string
  readonly colorSource?: ColorSource
}

export interface CellBorders {
  readonly top?: CellBorder
  readonly bottom?: CellBorder
  readonly left?: CellBorder
  readonly right?: CellBorder
  readonly diagonal?: CellBorder & { readonly up?: boolean; readonly down?: boolean }
}

export interface FillPattern {
  readonly type: string
  readonly foreground?: string
  readonly background?: string
  readonly foregroundSource?: ColorSource
  readonly backgroundSource?: ColorSource
}

export interface FillGradient {
  readonly type: 'linear' | 'path'
  /** Degrees, for linear gradients. */
  readonly degree?: number
  /** The centre of a path gradient, as fractions of the cell. */
  readonly left?: number
  readonly right?: number
  readonly top?: number
  readonly bottom?: number
  readonly stops: readonly {
    readonly position: number
    readonly color: string
    readonly colorSource?: ColorSource
  }[]
}

/** How a cell looks. What is absent has its default. */
export interface CellStyle {
  /** "General" when absent. */
  readonly numberFormat?: string
  readonly horizontalAlignment?: HorizontalAlignment
  readonly verticalAlignment?: VerticalAlignment
  readonly indent?: number
  /** Degrees: 1 to 90 go up, 91 to 180 go down by 1 to 90; 255 stacks the letters. */
  readonly textRotation?: number
  readonly wrapText?: boolean
  readonly shrinkToFit?: boolean
  /** The text was typed after an apostrophe, so that it stays text. */
  readonly quotePrefix?: boolean
  readonly readingOrder?: 'leftToRight' | 'rightToLeft'
  readonly font?: CellFont
  /** Fill colour. A pattern or gradient is drawn while this equals its foreground or first stop. */
  readonly fill?: string
  readonly fillSource?: ColorSource
  readonly fillPattern?: FillPattern
  readonly fillGradient?: FillGradient
  readonly borders?: CellBorders
  readonly protection?: { readonly locked?: boolean; readonly hidden?: boolean }
  /** The named cell style that it came from. */
  readonly namedStyle?: string
}

/**
 * The style after a patch. Fields of the patch replace those of the style; fonts, borders (side by side) and protection
 * merge. A new plain fill removes pattern and gradient, a new font family leaves the theme's font slot.
 */
export function mergeCellStyle(style: CellStyle | undefined, patch: CellStyle | undefined): CellStyle | undefined {
  if (!patch) return style
  const merged: { -readonly [Field in keyof CellStyle]: CellStyle[Field] } = { ...style }
  if ('fill' in patch && !('fillPattern' in patch) && !('fillGradient' in patch)) {
    delete merged.fillPattern
    delete merged.fillGradient
    delete merged.fillSource
  }
  Object.assign(merged, patch)
  // A pattern or gradient alone is the whole fill: its first colour says that it holds.
  const { fillGradient, fillPattern, textRotation, numberFormat } = patch
  if ((fillGradient || fillPattern) && !('fill' in patch)) {
    const isNone = !fillGradient && fillPattern?.type === 'none'
    if (isNone) delete merged.fill
    else merged.fill = fillGradient?.stops[0]?.color ?? fillPattern?.foreground ?? '#000000'
    if (!('fillSource' in patch)) delete merged.fillSource
    if (!fillGradient) delete merged.fillGradient
    if (!fillPattern || isNone) delete merged.fillPattern
  }
  if (numberFormat !== undefined) merged.numberFormat = completeFormatCode(numberFormat)
  // Files count those that go down from 91 on.
  if (textRotation && textRotation < 0) merged.textRotation = 90 - textRotation
  if (patch.font) {
    merged.font = { ...style?.font, ...patch.font }
    if (patch.font.family !== undefined && patch.font.scheme === undefined) {
      const { scheme: _, ...font } = merged.font
      merged.font = font
    }
  }
  if (patch.borders) merged.borders = { ...style?.borders, ...patch.borders }
  if (patch.protection) merged.protection = { ...style?.protection, ...patch.protection }
  return merged
}

/** The style itself when it has no fill. */
export function withoutFill(style: CellStyle): CellStyle {
  const { fill, fillSource, fillPattern, fillGradient, ...rest } = style
  return (fill ?? fillSource ?? fillPattern ?? fillGradient) ? rest : style
}
