import type { WorksheetState } from './workbook-state'

/** Sizes of rows and columns without one of their own, in pixels. */
export const DEFAULT_ROW_PIXELS = 28
export const DEFAULT_COLUMN_PIXELS = 112

/** The width of a column that is so many characters wide. */
export function columnPixels(characters: number): number {
  return Math.max(8, Math.round(characters * 7 + 5))
}

/** The width of a column of a sheet as it is when nothing hides it. */
export function columnPixelsOf(
  { columnWidths, defaultColumnWidth }: Pick<WorksheetState, 'columnWidths' | 'defaultColumnWidth'>,
  column: number,
): number {
  const characters = columnWidths[column] ?? defaultColumnWidth
  return characters === undefined ? DEFAULT_COLUMN_PIXELS : columnPixels(characters)
}

/** The height of a row of so many points. */
export function rowPixels(points: number): number {
  return Math.max(2, (points * 4) / 3)
}
