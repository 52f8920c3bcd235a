import { onScopeDispose, type Ref } from 'vue'
import { columnIndexToName, parseRangeAddress } from '../../session'
import { followFormula } from '../formula/move-references'
import { WHOLE_SHEET, type WorkbookBinding } from '../workbook-binding'

/** Changes fields of an open panel whenever others move cells; `follow` gives a formula as it reads then. */
function onFormulasMoved(
  { snapshot, sheet, onCellsMoved }: WorkbookBinding,
  fields: readonly Ref<string>[],
  moved: (text: string, follow: (formula: string) => string) => string,
): void {
  const { id } = sheet.value
  onScopeDispose(
    onCellsMoved((follow) => {
      const { worksheets: sheets } = snapshot.value.workbook
      const followed = (formula: string) => followFormula(formula, follow, { from: id, to: id, sheets }).text
      for (const field of fields) field.value = moved(field.value, followed)
    }),
  )
}

/** Fields of an open panel that name cells, as "A1:B9" or "Sheet2!A1": they stay with these while others move them. */
export const useFollowedCells = (workbook: WorkbookBinding, ...fields: Ref<string>[]): void =>
  onFormulasMoved(workbook, fields, (text, follow) => follow(`=${text}`).slice(1))

/** The same for fields in which formulas are typed; other texts stay as they are. */
export const useFollowedFormulas = (workbook: WorkbookBinding, ...fields: Ref<string>[]): void =>
  onFormulasMoved(workbook, fields, (text, follow) => (text.startsWith('=') ? follow(text) : text))

/** Columns of the sheet that an open panel has chosen: they stay the same ones while others move them. */
export function useFollowedColumns(
  { sheet, onCellsMoved }: WorkbookBinding,
  chosen: () => readonly { column: number }[],
): void {
  const { id: sheetId } = sheet.value
  onScopeDispose(
    onCellsMoved((follow) => {
      for (const choice of chosen()) {
        const name = columnIndexToName(choice.column)
        const moved = follow({ sheetId, range: `${name}1:${name}${WHOLE_SHEET.rowCount}` })
        if (moved) choice.column = parseRangeAddress(moved.range).start.column
      }
    }),
  )
}
