import type { WorkbookEditor } from '../editor-context'
import { countOf } from '../grid/headers/dimension-ranges'

type Ports = Pick<WorkbookEditor, 'workbook' | 'selection' | 'sheets' | 'panels'>

/** Inserts or deletes as many cells as are selected: whole rows or columns at once; for others somebody has to say where the rest goes. */
export function shiftSelectedCells({ workbook, selection, sheets, panels }: Ports, kind: 'insert' | 'delete'): void {
  const { start, end } = selection.range.value
  const spansAll = (axis: 'row' | 'column') => start[axis] === 0 && end[axis] >= countOf(workbook.sheet.value, axis) - 1
  if (spansAll('row')) void sheets[kind]('column')
  else if (spansAll('column')) void sheets[kind]('row')
  else panels.open(`${kind}Cells`)
}
