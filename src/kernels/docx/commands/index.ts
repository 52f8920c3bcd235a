/*
 * Merges the handlers of the separate command families into one table, keyed by command type.
 * Nearly all entries arrive by spreading a family's object; the exception is a lone function that
 * gets its key here. If two families define the same key, the later spread wins, so the order
 * matters as soon as keys overlap.
 */
import { authorityCommands } from './authorities'
import { chunkCommands } from './chunks'
import { citationCommands } from './citations'
import { commentCommands } from './comments'
import { contentsCommands } from './contents'
import { controlCommands } from './controls'
import { diagramCommands } from './diagrams'
import { documentCommands } from './document'
import { drawingCommands } from './drawings'
import { equationCommands } from './equations'
import type { CommandFamily } from './family'
import { fieldCommands } from './fields'
import { indexCommands } from './indexes'
import { runInsertDocument } from './insert-document'
import { linkCommands } from './links'
import { listCommands } from './lists'
import { noteCommands } from './notes'
import { objectCommands } from './objects'
import { paragraphCommands } from './paragraphs'
import { pageCommands } from './keyed-pages'
import { replacingCommands } from './replace-all'
import { reviewCommands } from './review'
import { sectionCommands } from './sections'
import { styleCommands } from './styles'
import { tableCommands } from './tables'
import { tableViewCommands } from './table-views'
import { textCommands } from './text'
import { updateCommands } from './update-all'

/**
 * These keys are taken out before Required is applied, so the compiler demands a handler for every
 * other key of CommandFamily and a command without one fails to build. Intersecting with
 * CommandFamily keeps these three valid as lookup keys, though the result may then be undefined.
 */
type SessionCommand = 'selection.set' | 'history.undo' | 'history.redo'

/** The session works on its own history and selection; the kernel runs all else. A new family joins here. */
export const commandHandlers: Required<Omit<CommandFamily, SessionCommand>> & CommandFamily = {
  ...textCommands,
  ...replacingCommands,
  'document.insert': runInsertDocument,
  ...chunkCommands,
  ...paragraphCommands,
  ...listCommands,
  ...styleCommands,
  ...documentCommands,
  ...reviewCommands,
  ...tableCommands,
  ...commentCommands,
  ...noteCommands,
  ...sectionCommands,
  ...controlCommands,
  ...linkCommands,
  ...fieldCommands,
  ...objectCommands,
  ...equationCommands,
  ...drawingCommands,
  ...diagramCommands,
  ...contentsCommands,
  ...indexCommands,
  ...authorityCommands,
  ...citationCommands,
  ...pageCommands,
  ...tableViewCommands,
  ...updateCommands,
}
