import type { ContentControl, TableBlock } from '@/word/model'
import type { DocumentEdit } from './document-edit'

/**
 * New rows of a table that stand between two rows of a control belong to it, too. A repeating section holds each of them
 * as an item of its own, like the one above.
 */
export function joinRowControls(edit: DocumentEdit, before: TableBlock): void {
  const { id: tableId, rows } = edit.table(before.id)
  const isRound = ({ rowIds, blockIds }: ContentControl) => rowIds !== undefined && blockIds?.includes(tableId) === true
  if (!edit.get('contentControls').some(isRound)) return
  const old = new Set(before.rows.map(({ id }) => id))
  for (const [at, { id }] of rows.entries()) {
    const [above, below] = [rows[at - 1]?.id, rows.slice(at + 1).find((row) => old.has(row.id))?.id]
    if (old.has(id) || above === undefined || below === undefined) continue
    const controls = edit.get('contentControls').map((control) => {
      const { rowIds = [] } = control
      if (!isRound(control) || !rowIds.includes(above) || !rowIds.includes(below) || rowIds.includes(id)) return control
      return { ...control, rowIds: rowIds.toSpliced(rowIds.indexOf(above) + 1, 0, id) }
    })
    const holds = (control: ContentControl, row: string) => isRound(control) && control.rowIds!.includes(row)
    const like = controls.findLastIndex(
      (control) => control.type === 'repeatingSectionItem' && holds(control, above) && !holds(control, id),
    )
    const isInSection = controls.some((one) => one.id === controls[like]?.parentId && holds(one, id))
    if (isInSection) controls.splice(like + 1, 0, { ...controls[like]!, id: edit.ids.control(), rowIds: [id] })
    edit.set('contentControls', controls)
  }
}
