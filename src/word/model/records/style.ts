import type { CssDeclarations, LineHeightRule, ParagraphBorder, ParagraphFormat, TextFormat } from './format'

/** A paragraph or character style. Document defaults are laid into every root style, so the cascade needs nothing else. */
export interface WordStyle {
  readonly id: string
  readonly name: string
  /** A paragraph style when absent. */
  readonly type?: 'character' | 'paragraph'
  readonly builtIn?: boolean
  readonly quickStyle?: boolean
  readonly basedOn?: string
  readonly nextStyleId?: string
  readonly linkedStyleId?: string
  readonly paragraphFormat?: ParagraphFormat
  readonly textFormat?: TextFormat
  readonly outlineLevel?: number
  readonly listId?: string
  readonly listLevel?: number
  /** Says what a text is and not how it looks, as in Markdown: elsewhere the style of its name decides on that. */
  readonly isPlain?: boolean
  /** Format keys that stem from the document's defaults and yield to table styles. */
  readonly __docxTableDefaultKeys?: readonly string[]
  readonly __docxDocumentDefaultFontSizePt?: number
  /** Outline level for navigation when `outlineLevel` is absent. */
  readonly __docxNavigationOutlineLevel?: number
  readonly __docxStyleLineHeightRule?: LineHeightRule
  readonly __paragraphBorders?: readonly ParagraphBorder[]
}

/** What a table style gives to one region of its tables. */
export interface TableStyleRegion {
  readonly type: string
  readonly tableCss?: CssDeclarations
  readonly cellCss?: CssDeclarations
  readonly paragraphCss?: CssDeclarations
  readonly textCss?: CssDeclarations
}

export interface WordTableStyle {
  readonly id: string
  readonly name: string
  readonly builtIn?: boolean
  readonly quickStyle?: boolean
  readonly isDefault?: boolean
  readonly basedOn?: string
  readonly tableCss?: CssDeclarations
  readonly cellCss?: CssDeclarations
  readonly paragraphDefaults?: ParagraphFormat
  readonly textDefaults?: TextFormat
  readonly bandSizes?: { readonly rows?: number; readonly columns?: number }
  readonly allowRowBreakAcrossPages?: boolean
  /** Rows, columns and bands: "firstRow", "band1Horizontal", … */
  readonly regions?: readonly TableStyleRegion[]
  /** "nwCell", "neCell", "swCell", "seCell". */
  readonly cornerRegions?: readonly TableStyleRegion[]
}

export interface NumberingLevel {
  readonly level: number
  readonly start: number
  readonly format: string
  /** "%1." puts the first level's number before a full stop. */
  readonly levelText: string
  readonly suffix?: 'tab' | 'space' | 'nothing'
  readonly alignment?: string
  readonly leftIndentPt?: number
  readonly hangingIndentPt?: number
  readonly tabStopPt?: number
  readonly markerFontFamily?: string
  readonly markerFontSizePt?: number
  readonly markerColor?: string
  readonly bulletPictureId?: string
  readonly style?: string
  readonly restartAfter?: number
}

export interface NumberingDefinition {
  /** The package's number id as text. */
  readonly id: string
  readonly abstractId?: string
  readonly name?: string
  readonly kind: 'bullet' | 'numbering' | 'multilevel'
  readonly multiLevelType?: string
  readonly levels: readonly NumberingLevel[]
  readonly source?: 'document' | 'custom' | 'builtIn'
  readonly builtIn?: boolean
  readonly modified?: boolean
}

/**
 * A list of another document under a number that is free among the present ones. Lists that share their levels there
 * share them here: `abstractIds` keeps what they were called.
 */
export function adoptedList(
  present: readonly NumberingDefinition[],
  definition: NumberingDefinition,
  abstractIds: Map<string, string>,
): NumberingDefinition {
  const next = (values: readonly string[]) =>
    String(1 + values.reduce((most, value) => Math.max(most, Number(value) || 0), 0))
  const old = definition.abstractId ?? definition.id
  const abstractId = abstractIds.get(old) ?? next(present.map((one) => one.abstractId ?? one.id))
  abstractIds.set(old, abstractId)
  return { ...definition, id: next(present.map(({ id }) => id)), abstractId, modified: true }
}
