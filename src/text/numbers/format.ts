import type { LocaleSettings } from './locale'

/** What a cell holds. Errors are their texts, such as "#N/A". */
export type CellValue = number | string | boolean | null | undefined

export interface FormattedValue {
  /** The display text; a repeated character of the code takes no room in it. */
  readonly text: string
  /** Colour that the code asks for, "#RRGGBB". */
  readonly color?: string
  /** Set when the code repeats a character to fill the cell: `before`, `char` as often as it fits, `after`. */
  readonly fill?: { readonly before: string; readonly char: string; readonly after: string }
}

/**
 * The display text, colour and fill of a value. An absent or empty code is General; `settings` may be partial or
 * absent, as workbooks store them. `generalWidth` is the room of the General format in characters.
 */
export function formatSpreadsheetValue(
  _value: CellValue,
  _code?: string,
  _settings?: Partial<LocaleSettings>,
  _generalWidth = 11,
): FormattedValue {
  throw new Error('Number formats are being built')
}

/** The display text of a value alone; the quick way for many cells. */
export function formatCellValue(value: CellValue, code?: string, settings?: Partial<LocaleSettings>): string {
  return formatSpreadsheetValue(value, code, settings).text
}
