/*
 * Merges the command groups of the neighbouring modules into one flat record and hands it to
 * `commandsFor` together with an editor. Groups are spread one after another, so of two entries
 * with the same id only the later would remain: ids have to differ across all groups. Components
 * come in by the hook, which finds the editor first and then takes the same path.
 */
import { commandsFor } from '@/ui/commands'
import { type PresentationEditor, usePresentationEditor } from '../editor-context'
import { animationCommands } from './animations'
import {
  alignCommands,
  arrangeMenus,
  distributeCommands,
  groupCommands,
  orderCommands,
  toSlide,
  turnCommands,
} from './arrange-commands'
import { commentCommands } from './comments'
import { editCommands, fileCommands } from './edit'
import { insertCommands } from './insert'
import { lookCommands } from './looks'
import { showCommands } from './show'
import { wholeSlideCommands } from './slide-commands'
import { tableCommands } from './table'
import { paragraphCommands, textCommands } from './text'
import { transitionCommands } from './transitions'
import { viewCommands } from './view'

/** All that people can do in a presentation. */
export const DECK_COMMANDS = {
  ...fileCommands,
  ...editCommands,
  ...wholeSlideCommands,
  ...showCommands,
  ...viewCommands,
  ...insertCommands,
  ...alignCommands,
  ...animationCommands,
  ...arrangeMenus,
  ...commentCommands,
  ...distributeCommands,
  ...groupCommands,
  ...lookCommands,
  ...orderCommands,
  ...paragraphCommands,
  ...tableCommands,
  ...textCommands,
  ...toSlide,
  ...transitionCommands,
  ...turnCommands,
}

/**
 * For callers that already hold an editor; unlike the hook, it looks nothing up.
 */
export const commandsOf = (editor: PresentationEditor) => commandsFor(editor, DECK_COMMANDS)

/** For components: buttons, dropdowns and menus of commands, by their names. */
export const useDeckCommands = (component: string) => commandsOf(usePresentationEditor(component))
