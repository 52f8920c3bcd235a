import type { CellFont } from '@/spreadsheet/session/model'

/** Widths of a digit in shares of the font's size. */
const DIGITS: readonly (readonly [RegExp, number])[] = [
  [/^(?:calibri|carlito)/i, 0.507],
  [/^aptos narrow/i, 0.487],
  [/^(?:arial narrow|liberation sans narrow)/i, 0.456],
  [/^(?:arial|helvetica|liberation sans|aptos|cambria)/i, 0.556],
  [/^(?:tahoma|segoe ui|microsoft yahei)/i, 0.543],
  [/^verdana/i, 0.636],
  [/^(?:courier|georgia)/i, 0.607],
  [/^(?:simsun|nsimsun|宋体|新宋体|simhei|黑体|dengxian|等线)/i, 0.52],
]

/** The grid's widths count digits of 7 pixels; files count those of the workbook's default font, in whole pixels. */
export function digitWidthOf({ family = '', size = 11 }: CellFont = {}): number {
  const share = DIGITS.find(([name]) => name.test(family))?.[1] ?? 0.5
  return Math.max(3, Math.round(((size * 4) / 3) * share))
}

/** A width of a file in digits of 7 pixels. */
export const toGridWidth = (width: number, digit: number): number => (digit === 7 ? width : (width * digit) / 7)

export const toFileWidth = (width: number, digit: number): number =>
  digit === 7 ? width : Math.round(((width * 7) / digit) * 1e6) / 1e6
