/*
 * Turns a document assembled elsewhere into the next state of the open one, through a single
 * restore command. Locked content controls are checked first, on contents stripped of comment
 * anchors; then the plan is made, the media are added to the library and the command runs. Media
 * must be there before the command and are taken out again if it throws.
 */
import { isEqual } from '@/schema'
import {
  childrenOf,
  type ContentControl,
  type DocxCommand,
  findBlock,
  findInlineNode,
  hasLockedContents,
  type InlineNode,
  mapParagraphs,
  planDocumentRestore,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import type { ExecuteCommand } from '../insertion/document-insertion'
import { changedBlockIds } from '../kernel/model-session'
import type { MediaLibrary } from '../media/media-library'
import type { TransactionOptions, WordTransaction } from '../model'

/** Without the comments on it, which anybody may make. They cut texts into pieces. */
function withoutComments(nodes: readonly InlineNode[]): readonly InlineNode[] {
  const out: InlineNode[] = []
  const pieces = nodes.flatMap((node) => {
    const children = childrenOf(node)
    if (!children) return [node]
    const inner = withoutComments(children)
    return node.type === 'commentAnchor' ? inner : [{ ...node, children: inner } as InlineNode]
  })
  for (const node of pieces) {
    // Neighbouring texts of equal format are joined and lose their ids. "The ", a commented
    // "first" and " clause" become one text, equal to the same words without a comment.
    const last = out.at(-1)
    if (node.type !== 'text') out.push(node)
    else if (last?.type !== 'text' || !isEqual(node.format, last.format)) {
      out.push({ id: '', type: 'text', text: node.text, format: node.format })
    } else out[out.length - 1] = { ...last, text: last.text + node.text }
  }
  return out
}

/** What a control holds, as far as it is there. */
function contentsOf(
  document: WordDocument,
  { inlineNodeId, rootBlockIds, blockIds = [] }: ContentControl,
): readonly unknown[] {
  if (inlineNodeId !== undefined) {
    const node = findInlineNode(document, inlineNodeId)?.node
    return [node && withoutComments([node])]
  }
  return (rootBlockIds ?? blockIds).map((id) => {
    const block = findBlock(document, id)
    return block && mapParagraphs([block], (one) => ({ ...one, children: withoutComments(one.children) }))
  })
}

/** Refuses to change what stands in locked controls, and to take such controls away. */
function assertLocksHold(result: WordDocument, current: WordDocument): void {
  for (const control of current.contentControls) {
    const { id, lock = 'unlocked', title, tag } = control
    if (lock === 'unlocked') continue
    // Both sides are looked up by the ids of the current control, so a block that is gone from the
    // result shows as undefined and counts as changed.
    const [before, after] = [contentsOf(current, control), contentsOf(result, control)]
    const isKept = result.contentControls.some((one) => one.id === id && one.lock === lock)
    // A control that locks only itself must keep its nodes, but their contents may differ. Nodes
    // already missing before are passed over.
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
    // The revision comes after the caller's options and so overrides any base revision in them.
    return execute(command, { ...options, baseRevision: current.revision })
  } catch (error) {
    forget()
    throw error
  }
}
