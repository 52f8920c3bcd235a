import type { AiCommand } from '@/core/ai'
import { layoutCommands, reviewCommands } from './layout-and-review'
import { objectCommands, pathCommands, transferInsertCommand } from './objects'
import { referenceCommands } from './references'
import { tableCommands } from './tables'
import { textCommands } from './text'

export { objectDefinitions } from './objects'

export interface OfferedWrites {
  /** The host reads files by paths of its own. */
  readonly resolvesPaths: boolean
  /** The host keeps captured content. */
  readonly transfers: boolean
}

/** The changes that connected applications can make to a Word document. The commands of one call are one step. */
export const wordWriteCommands = ({ resolvesPaths, transfers }: OfferedWrites): readonly AiCommand[] => [
  ...textCommands,
  ...tableCommands,
  ...objectCommands,
  ...referenceCommands,
  ...layoutCommands,
  ...reviewCommands,
  ...(resolvesPaths ? pathCommands : []),
  ...(transfers ? [transferInsertCommand] : []),
]
