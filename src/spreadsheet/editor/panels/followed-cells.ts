import { onScopeDispose, type Ref } from 'vue'
import { columnIndexToName, parseRangeAddress } from '../../session'
import { followFormula } from '../formula/move-references'
import { WHOLE_SHEET, type WorkbookBinding } from '../workbook-binding'

/** Fields of an open panel that name cells, as "A1:B9" or "Sheet2!A1": they stay with these while others move them. */
export function useFollowedCells({ snapshot, sheet, onCellsMoved }: WorkbookBinding, ...fields: Ref<string>[]): void {
  const { id } = sheet.value
  onScopeDispose(
    onCellsMoved((follow) => {
      const { worksheets: sheets } = snapshot.value.workbook
      for (const field of fields) {
        field.value = followFormula(`=${field.value}`, follow, { from: id, to: id, sheets }).text.slice(1)
      }
    }),
  )
}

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
