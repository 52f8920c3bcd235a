import { type LocaleSettings, regionOf } from '@/text/numbers'
import type { CellValue } from '../../../session'
import { parseCellInput } from '../../formula/cell-input'

/** Values that somebody typed with commas between them, or semicolons where commas are for decimals, read as in cells. */
export function valueList(text: string, locale: Partial<LocaleSettings> = {}): CellValue[] {
  return text
    .split(regionOf(locale.locale).decimalSeparator === ',' ? /[;\n]|, +/ : /[,，;\n]/)
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece) => parseCellInput(piece, { locale }).value ?? piece)
}
