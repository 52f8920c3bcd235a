/*
 * Merges the command groups of the Word editor into one table and binds it to an editor, either
 * for components or as a registry to list. The table's keys are the command names, and its type
 * follows from the groups. The groups are spread one after another, so a name must be unique
 * across them: a later group would silently replace an earlier command of the same name.
 */
import { type ComputedRef, watch } from 'vue'
import { commandsFor, type EditorCommandRegistry, useListedCommands } from '@/ui/commands'
import { type DocxEditorController, useDocxEditor } from '../editor-context'
import { editCommands, fileCommands } from './edit'
import { insertCommands } from './insert'
import { listCommands } from './lists'
import { elementCommands, equationCommands, objectCommands } from './objects'
import { citationCommands, contentsCommands, indexCommands, noteCommands, referenceCommands } from './references'
import {
  acceptCommands,
  changeCommands,
  commentCommands,
  compareCommands,
  rejectCommands,
  resultCommands,
  reviewCommands,
  trackingCommands,
} from './review'
import { tableCommands } from './table'
import { letterCommands, pageCommands, paragraphCommands } from './text'
import { viewCommands } from './view'

/** All that people can do in a Word document. */
export const WORD_COMMANDS = {
  ...fileCommands,
  ...editCommands,
  ...letterCommands,
  ...paragraphCommands,
  ...insertCommands,
  ...referenceCommands,
  ...citationCommands,
  ...contentsCommands,
  ...indexCommands,
  ...noteCommands,
  ...reviewCommands,
  ...commentCommands,
  ...trackingCommands,
  ...acceptCommands,
  ...rejectCommands,
  ...changeCommands,
  ...compareCommands,
  ...resultCommands,
  ...viewCommands,
  ...listCommands,
  ...tableCommands,
  ...pageCommands,
  ...objectCommands,
  ...elementCommands,
  ...equationCommands,
}

/**
 * Binds the whole table to one editor; useWordCommands does the same with the editor it gets from
 * useDocxEditor.
 */
export const commandsOf = (editor: DocxEditorController) => commandsFor(editor, WORD_COMMANDS)

/** For components: buttons, dropdowns and menus of commands, by their names. */
export const useWordCommands = (component: string) => commandsOf(useDocxEditor(component))

/** What people and hosts list, search and run. A host hears when its own list has some of these names already. */
export function useListedWordCommands(editor: DocxEditorController): ComputedRef<EditorCommandRegistry> {
  const registry = useListedCommands(editor.frame, editor, WORD_COMMANDS)
  watch(
    () => editor.props.commandRegistry,
    (given) => {
      // Stays silent when the host gave no registry or when its registry is the one in use.
      if (!given || registry.value === given) return
      // Cuts the prefix off by its length before the lookup: 'docx.edit.undo' becomes 'edit.undo',
      // which is a key of the table.
      const taken = given.list({ format: 'docx' }).find(({ id }) => id.slice('docx.'.length) in WORD_COMMANDS)
      editor.emit('error', new Error(`Editor command ${taken?.id} is already registered.`))
    },
    { immediate: true },
  )
  return registry
}
