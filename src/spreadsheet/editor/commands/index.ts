import { commandsFor } from '@/ui/commands'
import { useWorkbookEditor, type WorkbookEditor } from '../editor-context'
import { cellCommands } from './cells'
import { dataCommands, dataMenus, sourceCommands } from './data'
import { clipboardCommands, contentCommands, editMenus, fileCommands, stepCommands } from './edit'
import { formulaCommands } from './formulas'
import { insertCommands } from './insert'
import { lookCommands } from './look'
import { objectCommands, pivotCommands, tableCommands } from './objects'
import { pageCommands } from './page'
import { reviewCommands } from './review'
import { workbookSheetCommands } from './sheets'
import { freezeCommands, viewCommands } from './view'

/** All that people can do in a workbook. */
export const WORKBOOK_COMMANDS = {
  ...fileCommands,
  ...stepCommands,
  ...formulaCommands,
  ...reviewCommands,
  ...cellCommands,
  ...clipboardCommands,
  ...contentCommands,
  ...dataCommands,
  ...dataMenus,
  ...editMenus,
  ...freezeCommands,
  ...insertCommands,
  ...lookCommands,
  ...objectCommands,
  ...pageCommands,
  ...pivotCommands,
  ...sourceCommands,
  ...tableCommands,
  ...viewCommands,
  ...workbookSheetCommands,
}

export type WorkbookCommandName = keyof typeof WORKBOOK_COMMANDS

export const commandsOf = (editor: WorkbookEditor) => commandsFor(editor, WORKBOOK_COMMANDS)

/**
 * For the ribbon: buttons, dropdowns and menus of commands, by their names. Before they run, they give the keyboard back
 * to the cells, so that people can type at once.
 */
export function useWorkbookCommands(component: string) {
  const editor = useWorkbookEditor(component)
  return commandsOf({ ...editor, beforeCommand: editor.editing.focus })
}
