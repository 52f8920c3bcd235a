/**
 * Formats of text and paragraphs. Both are open records of direct formatting: a key stands only where the source states
 * it, and keys that nobody here knows travel along unchanged. `…Pt` are points; colours are six hexadecimal digits, with
 * or without "#".
 */

export interface FontSlots {
  readonly ascii?: string
  readonly hAnsi?: string
  readonly eastAsia?: string
  readonly cs?: string
}

export interface EffectColor {
  readonly value?: string
  /** A slot of the theme, such as "accent1". */
  readonly theme?: string
  readonly lumMod?: number
  readonly lumOff?: number
  readonly shade?: number
  readonly tint?: number
  readonly opacity?: number
}

export interface EffectGradient {
  readonly angle?: number
  readonly stops: readonly { readonly positionPercent: number; readonly color: EffectColor }[]
}

export interface TextEffects {
  readonly fill?: { readonly color?: EffectColor; readonly gradient?: EffectGradient; readonly none?: boolean }
  readonly outline?: {
    readonly widthPt?: number
    readonly color?: EffectColor
    readonly gradient?: EffectGradient
    readonly none?: boolean
  }
  readonly glow?: { readonly radiusPt: number; readonly color?: EffectColor }
  readonly shadow?: {
    readonly blurPt?: number
    readonly distancePt?: number
    readonly angleDeg?: number
    readonly color?: EffectColor
  }
  readonly reflection?: {
    readonly blurPt?: number
    readonly distancePt?: number
    /** Where it begins; 0.5 when absent. */
    readonly startOpacity?: number
    readonly endPercent?: number
  }
}

export interface TextFormat {
  readonly fontFamily?: string
  readonly fontSlots?: FontSlots
  /** "eastAsia" when the run's characters of doubtful script take the East Asian font. */
  readonly fontHint?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  /** A style such as "single"; "none" switches it off. */
  readonly underline?: string
  readonly underlineColor?: string
  readonly strikethrough?: boolean
  readonly doubleStrikethrough?: boolean
  readonly allCaps?: boolean
  readonly smallCaps?: boolean
  readonly hidden?: boolean
  readonly superscript?: boolean
  readonly subscript?: boolean
  readonly rightToLeft?: boolean
  readonly color?: string
  readonly highlight?: string
  readonly shading?: string
  /** Raised above the line, or lowered when negative. */
  readonly baselineOffsetPt?: number
  readonly characterSpacingPt?: number
  readonly characterScalePercent?: number
  /** The size from which letters are kerned. */
  readonly kerningMinPt?: number
  /** In styles: the size of text that runs from right to left, where it isn't `fontSizePt`. */
  readonly __complexFontSizePt?: number
  /** The same for its weight and slope. "inherit" leaves them to the style below, whatever other text is. */
  readonly __complexBold?: boolean | 'inherit'
  readonly __complexItalic?: boolean | 'inherit'
  readonly language?: string
  readonly __eastAsianLanguage?: string
  readonly characterStyleId?: string
  readonly effects?: TextEffects
  /** What a run beside the body was read from, where that says more than this record: colours of the theme, frames. */
  readonly __docxRunProperties?: string
  readonly [key: string]: unknown
}

export interface TabStop {
  readonly positionPt: number
  /** "clear" removes an inherited stop at the same place. */
  readonly alignment: 'left' | 'center' | 'right' | 'end' | 'decimal' | 'bar' | 'clear'
  readonly leader?: string
}

/** An exact or least line height. It and `lineSpacing` exclude each other. */
export interface LineHeightRule {
  readonly rule: 'exact' | 'atLeast'
  readonly pt: number
}

export interface ParagraphFormat {
  readonly alignment?: string
  readonly leftIndentPt?: number
  readonly rightIndentPt?: number
  /** Negative for a hanging indent. */
  readonly firstLineIndentPt?: number
  readonly spaceBeforePt?: number
  readonly spaceAfterPt?: number
  readonly autoSpaceBefore?: boolean
  readonly autoSpaceAfter?: boolean
  /** A multiple of single spacing. */
  readonly lineSpacing?: number
  readonly keepWithNext?: boolean
  readonly keepLinesTogether?: boolean
  readonly pageBreakBefore?: boolean
  readonly widowControl?: boolean
  readonly contextualSpacing?: boolean
  readonly suppressLineNumbers?: boolean
  readonly kinsoku?: boolean
  readonly rightToLeft?: boolean
  /** Space between East Asian and Latin letters, and digits: on unless false. */
  readonly autoSpaceDE?: boolean
  readonly autoSpaceDN?: boolean
  readonly listType?: 'bullet' | 'decimal' | 'multilevel'
  readonly listLevel?: number
  readonly borderPreset?: 'none' | 'box' | 'bottom' | 'top-bottom' | 'between'
  readonly shading?: string
  readonly tabStops?: readonly TabStop[]
  /** Indents in hundredths of a character, which win over those in points when the font is known. */
  readonly __leftIndentChars?: number
  readonly __rightIndentChars?: number
  readonly __firstLineIndentChars?: number
  /** Spacing in hundredths of a line. */
  readonly __spaceBeforeLines?: number
  readonly __spaceAfterLines?: number
  readonly __snapToGrid?: boolean
  readonly __overflowPunctuation?: boolean
  readonly __wordWrap?: boolean
  readonly __suppressAutoHyphens?: boolean
  /** In styles only. */
  readonly __docxStyleLineHeightRule?: LineHeightRule
  readonly [key: string]: unknown
}

/** One line of a paragraph's border as the package states it. */
export interface ParagraphBorder {
  readonly side: 'top' | 'bottom' | 'left' | 'right' | 'between'
  readonly val: string
  /** Eighths of a point. */
  readonly sz?: number
  /** Points. */
  readonly space?: number
  readonly color?: string
  readonly themeColor?: string
  readonly themeTint?: string
  readonly themeShade?: string
}

/** CSS declarations by property name. */
export type CssDeclarations = Readonly<Record<string, string>>
