/*
 * Tells the shared font loader which fonts the shown sheet uses. Rows in view, frozen ones
 * included, give one use for each run of text in their cells, while charts and drawings have
 * theirs collected by a helper. Once fonts have loaded, the grid measures again, as text may now
 * take up another size.
 */
import { type DocumentProps, type FontUse, useDocumentFonts } from '@/ui/document'
import { cellAt } from '../session'
import { fontFamily, type RowView } from '../session/render'
import type { GridView } from './grid/grid-view'
import { fontsOfObject } from './grid/objects/object-fonts'
import type { WorkbookBinding } from './workbook-binding'

/** Loads the fonts of the sheet's objects, of the cells in view, and of those that come into view. */
export function useCellFonts(
  { sheet, snapshot, session }: WorkbookBinding,
  { frozenRows, rows, measureAgain }: GridView,
  props: DocumentProps,
  onError: (error: Error) => void,
): void {
  const usesOf = ({ cells }: RowView): FontUse[] => {
    const { theme } = snapshot.value.workbook
    return cells.flatMap(({ row, column, text, font: ofCell }) => {
      // A cell without rich text counts as a single run with no font of its own.
      const uses = cellAt(sheet.value.cells, row, column)?.richText ?? [{ text, font: undefined }]
      return uses.map((run) => {
        // The run goes over the cell: one that sets only bold keeps the cell's family and size.
        const font = { ...ofCell, ...run.font }
        return { text: run.text, font: { ...font, family: fontFamily(font, theme) } }
      })
    })
  }
  useDocumentFonts({
    format: 'xlsx',
    session: () => session.value,
    props,
    defaultFamily: () => fontFamily(undefined, snapshot.value.workbook.theme),
    parts: () => [...frozenRows.value, ...rows.value, ...sheet.value.charts, ...sheet.value.drawings],
    usesOf: (part) => ('cells' in part ? usesOf(part) : fontsOfObject(part)),
    onLoaded: measureAgain,
    onError,
  })
}
