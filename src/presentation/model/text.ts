import type { MathAst } from '@/text/equations'
import type { Inheriting, PptxEffects, PptxGradient, PptxLetterPaint, PptxPictureSource } from './paint'

/** The link of a run or an element: an address, or the part path of a slide; `ppaction://…` texts for jumps. */
export interface PptxLinks {
  readonly hyperlink?: string
  readonly hyperlinkAction?: string
  readonly hyperlinkTooltip?: string
  readonly hoverHyperlink?: string
  readonly hoverHyperlinkAction?: string
  readonly hoverHyperlinkTooltip?: string
}

export interface PptxTextOutline {
  readonly width?: number
  readonly color?: string
  readonly dash?: string
  readonly cap?: string
  readonly compound?: string
  readonly join?: string
  readonly miterLimit?: number
}

export interface PptxMath {
  readonly plainText: string
  readonly mathMl?: string
  readonly display?: boolean
  readonly justification?: string
  readonly tree?: MathAst
  /** The markup that the tree was read from; without it the tree is written. */
  readonly omml?: string
}

export interface PptxRunStyle extends Inheriting, PptxLinks, PptxEffects {
  /** Points. */
  readonly fontSize?: number
  readonly fontFamily?: string
  readonly eastAsianFontFamily?: string
  readonly complexFontFamily?: string
  readonly symbolFontFamily?: string
  readonly symbolCharacter?: string
  readonly color?: string
  /** The colour that a link's letters were given beneath that of links: bullets and what is typed behind it take it. */
  readonly unlinkedColor?: string
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  /** A CSS line style: "solid", "double", "dotted", "dashed", "wavy". */
  readonly underlineStyle?: string
  readonly underlineColor?: string
  readonly strike?: boolean
  readonly capitalization?: 'all' | 'small' | 'none'
  /** Points. */
  readonly characterSpacing?: number
  readonly kerning?: number
  /** Percent of the font size; positive raises. */
  readonly baseline?: number
  readonly highlight?: string
  readonly outline?: PptxTextOutline
  readonly fillGradient?: PptxGradient
  /** How somebody wants the letters, while they have another colour because nobody could read them on their ground. */
  readonly wantedPaint?: PptxLetterPaint
  readonly language?: string
  readonly alternateLanguage?: string
  readonly noProof?: boolean
  readonly dirty?: boolean
  readonly proofingError?: boolean
  readonly smartTagClean?: boolean
  readonly smartTagId?: number
  readonly kumimoji?: boolean
  readonly normalizeHeight?: boolean
}

export interface PptxRun extends PptxRunStyle {
  /** Exactly "\n" is a line break, exactly "\t" a tab. */
  readonly text: string
  /** "slidenum", "datetime1" and so on. */
  readonly fieldType?: string
  readonly fieldId?: string
  readonly math?: PptxMath
}

export interface PptxMeasure {
  readonly unit: 'pt' | 'percent'
  readonly value: number
}

export interface PptxTabStop {
  readonly position: number
  readonly align?: string
  readonly leader?: string
}

export type PptxTextAlign = 'l' | 'ctr' | 'r' | 'just' | 'justLow' | 'dist' | 'thaiDist' | 'justDist'

export interface PptxParagraphStyle extends Inheriting {
  /** 0 to 8. */
  readonly level?: number
  readonly align?: PptxTextAlign
  readonly marginLeft?: number
  readonly marginRight?: number
  readonly indent?: number
  readonly rtl?: boolean
  readonly spaceBefore?: PptxMeasure
  readonly spaceAfter?: PptxMeasure
  readonly lineSpacing?: PptxMeasure
  readonly fontAlign?: string
  readonly defaultTabSize?: number
  readonly latinLineBreak?: boolean
  readonly eastAsianLineBreak?: boolean
  readonly hangingPunctuation?: boolean
  readonly tabStops?: readonly PptxTabStop[]
  readonly bullet?: boolean
  readonly bulletChar?: string
  readonly bulletFontFamily?: string
  readonly bulletFontFollowText?: boolean
  readonly bulletColor?: string
  readonly bulletColorFollowText?: boolean
  /** How the bullet is painted where that can be seen, if it has another colour for its ground. */
  readonly wantedBulletPaint?: PptxLetterPaint
  readonly bulletSize?: PptxMeasure
  readonly bulletSizeFollowText?: boolean
  readonly bulletImage?: PptxPictureSource
  /** A numbering scheme such as "arabicPeriod". */
  readonly autoNumber?: string
  readonly autoNumberStart?: number
}

export interface PptxParagraph extends PptxParagraphStyle {
  readonly runs: readonly PptxRun[]
  readonly endRunStyle?: PptxRunStyle
  /** Attributes that the opening asked for by name. */
  readonly anchors?: Readonly<Record<string, string>>
}

export interface PptxAutoFit {
  readonly type: 'none' | 'normal' | 'shape'
  /** Percent. */
  readonly fontScale?: number
  readonly lineSpacingReduction?: number
}

export interface PptxPadding {
  readonly left?: number
  readonly top?: number
  readonly right?: number
  readonly bottom?: number
}

export interface PptxTextBody {
  readonly paragraphs: readonly PptxParagraph[]
  readonly defaultRunStyle?: PptxRunStyle
  readonly padding?: PptxPadding
  readonly verticalAlign?: 't' | 'ctr' | 'mid' | 'b'
  readonly anchorCenter?: boolean
  /** "vert", "vert270", "eaVert" and so on; horizontal text has none. */
  readonly textDirection?: string
  readonly wrap?: 'none'
  readonly horizontalOverflow?: string
  readonly verticalOverflow?: string
  readonly autoFit?: PptxAutoFit
  readonly textRotation?: number
  readonly columns?: number
  readonly columnGap?: number
  readonly rtlColumns?: boolean
  readonly upright?: boolean
  readonly fromWordArt?: boolean
  readonly forceAntiAlias?: boolean
  readonly spaceFirstLastParagraph?: boolean
  readonly isTextBox?: boolean
  readonly textWarp?: { readonly type: string; readonly adjustments?: readonly PptxAdjustment[] }
}

export interface PptxAdjustment {
  readonly name: string
  readonly value: number
}
