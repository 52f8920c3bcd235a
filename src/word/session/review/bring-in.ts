import { type DocxCommand, planDocumentRestore, type WordDocument } from '@/word/model'
import type { ExecuteCommand } from '../insertion/document-insertion'
import { changedBlockIds } from '../kernel/model-session'
import type { MediaLibrary } from '../media/media-library'
import type { TransactionOptions, WordTransaction } from '../model'

/** Makes a document that was put together from the open one and another the open one's next state, as one step. */
export function bringIn(
  result: WordDocument,
  current: WordDocument,
  library: MediaLibrary,
  assets: Parameters<MediaLibrary['addAll']>[0],
  execute: ExecuteCommand,
  options?: TransactionOptions,
): WordTransaction {
  const plan = planDocumentRestore(result, current, new Set(changedBlockIds(current, result)))
  const command: DocxCommand = {
    type: 'document.restore',
    plan: { ...plan, expectedBodyIds: current.blocks.map(({ id }) => id) },
  }
  const forget = library.addAll(assets)
  try {
    return execute(command, { ...options, baseRevision: current.revision })
  } catch (error) {
    forget()
    throw error
  }
}
