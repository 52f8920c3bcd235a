import { onScopeDispose, type Ref } from 'vue'
import { followFormula } from '../formula/move-references'
import type { WorkbookBinding } from '../workbook-binding'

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
