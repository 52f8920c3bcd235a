/*
 * Merges the command groups of the sibling modules into one table and binds it to an editor
 * through `commandsFor`. Components go through `useDrawingCommands`, which finds the editor first;
 * code that already holds an editor calls `commandsOf` directly. The groups are spread into one
 * flat object, so their command names share a single namespace: where two groups use the same key,
 * the one spread later silently wins.
 */
import { commandsFor } from '@/ui/commands'
import { type DiagramEditor, useDiagramEditor } from '../editor-context'
import {
  alignCommands,
  arrangeMenu,
  arrangeMenus,
  groupCommands,
  orderCommands,
  spaceCommands,
  turnCommands,
} from './arrange'
import { commentCommands } from './comments'
import { connectorCommands, toolCommands } from './connectors'
import { dialogCommands } from './dialogs'
import { editCommands, fileCommands } from './edit'
import { formatCommands, textCommands } from './formats'
import { issueCommands } from './issues'
import { layoutCommands } from './layout'
import { pageCommands } from './pages'
import { dataCommands } from './shape-data'
import { shapeCommands } from './shapes'
import { subprocessCommands } from './subprocess'
import { viewCommands } from './view'

/** All that people can do in a drawing. */
export const DRAWING_COMMANDS = {
  ...fileCommands,
  ...editCommands,
  ...groupCommands,
  ...pageCommands,
  ...toolCommands,
  ...viewCommands,
  ...alignCommands,
  ...arrangeMenu,
  ...arrangeMenus,
  ...commentCommands,
  ...connectorCommands,
  ...dataCommands,
  ...dialogCommands,
  ...formatCommands,
  ...issueCommands,
  ...layoutCommands,
  ...orderCommands,
  ...shapeCommands,
  ...spaceCommands,
  ...subprocessCommands,
  ...textCommands,
  ...turnCommands,
}

/**
 * Calls `commandsFor` anew each time; nothing is kept here between calls.
 */
export const commandsOf = (editor: DiagramEditor) => commandsFor(editor, DRAWING_COMMANDS)

/** For components: buttons, dropdowns and menus of commands, by their names. */
export const useDrawingCommands = (component: string) => commandsOf(useDiagramEditor(component))
