import { type CommandFacts, commandTables, type Condition } from '@/ui/commands'
import { isForbidden, type ProtectedFeature } from '../../session'
import type { WorkbookEditor } from '../editor-context'
import { countOf } from '../grid/headers/dimension-ranges'
import type { DataPanelId, PanelSubject } from '../panels/data-panels'

/** Makes tables of the workbook editor's commands. */
export const workbookCommands = /* @__PURE__ */ commandTables<WorkbookEditor>()

export type WorkbookFacts = CommandFacts<WorkbookEditor>
export type WorkbookCondition = Condition<WorkbookEditor>

export const isLoaded: WorkbookCondition = ({ workbook }) =>
  workbook.session.value !== undefined || 'xlsx.cannot.loading'

export const isWritable: WorkbookCondition = (editor) => {
  if (editor.workbook.isEditable.value) return true
  return editor.workbook.session.value ? 'xlsx.cannot.readonly' : 'xlsx.cannot.loading'
}

/** There are cells to change: a chart may fill the sheet. */
export const hasCells: WorkbookCondition = (editor) => {
  const answer = isWritable(editor)
  return answer === true ? editor.workbook.chartSheet.value === undefined || 'xlsx.cannot.chartSheet' : answer
}

/** The sheet's protection doesn't forbid it. Single cells may be locked all the same, and say so when they are changed. */
export const allows =
  (feature: ProtectedFeature): WorkbookCondition =>
  ({ workbook }) =>
    !isForbidden(workbook.sheet.value.protection, feature) || 'xlsx.cannot.protected'

/** Several rows are selected, or columns. */
export const spans =
  (axis: 'row' | 'column'): WorkbookCondition =>
  ({ selection }) => {
    const { start, end } = selection.range.value
    return end[axis] > start[axis] || (axis === 'row' ? 'xlsx.cannot.oneRow' : 'xlsx.cannot.oneColumn')
  }

/** Some rows or columns are left when the selected ones go. */
export const leavesSome =
  (axis: 'row' | 'column'): WorkbookCondition =>
  ({ sheets, workbook }) => {
    const chosen = sheets.targets(axis).reduce((sum, { count }) => sum + count, 0)
    return chosen < countOf(workbook.sheet.value, axis) || 'xlsx.cannot.all'
  }

/** Opens a panel. */
export const opens =
  (id: DataPanelId, subject?: PanelSubject) =>
  ({ panels }: WorkbookEditor): void =>
    panels.open(id, subject)
