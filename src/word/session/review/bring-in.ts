import { isEqual } from '@/schema'
import {
  type ContentControl,
  type DocxCommand,
  findBlock,
  findInlineNode,
  hasLockedContents,
  planDocumentRestore,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import type { ExecuteCommand } from '../insertion/document-insertion'
import { changedBlockIds } from '../kernel/model-session'
import type { MediaLibrary } from '../media/media-library'
import type { TransactionOptions, WordTransaction } from '../model'

/** What a control holds, as far as it is there. */
const contentsOf = (
  document: WordDocument,
  { inlineNodeId, rootBlockIds, blockIds = [] }: ContentControl,
): readonly unknown[] =>
  inlineNodeId === undefined
    ? (rootBlockIds ?? blockIds).map((id) => findBlock(document, id))
    : [findInlineNode(document, inlineNodeId)?.node]

/** Refuses to change what stands in locked controls, and to take such controls away. */
function assertLocksHold(result: WordDocument, current: WordDocument): void {
  for (const control of current.contentControls) {
    const { id, lock = 'unlocked', title, tag } = control
    if (lock === 'unlocked') continue
    const [before, after] = [contentsOf(current, control), contentsOf(result, control)]
    const isKept = result.contentControls.some((one) => one.id === id && one.lock === lock)
    const isChanged = before.some(
      (node, at) => node && (!after[at] || (hasLockedContents(control) && !isEqual(node, after[at]))),
    )
    if (isKept && !isChanged) continue
    throw new WordEditorError('PermissionDenied', `The comparison would modify locked content control ${id}.`, {
      reason: 'lockedControl',
      name: title || tag || id,
    })
  }
}

/** Makes a document that was put together from the open one and another the open one's next state, as one step. */
export function bringIn(
  result: WordDocument,
  current: WordDocument,
  library: MediaLibrary,
  assets: Parameters<MediaLibrary['addAll']>[0],
  execute: ExecuteCommand,
  options?: TransactionOptions,
  marksLocked = false,
): WordTransaction {
  if (!marksLocked) assertLocksHold(result, current)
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
