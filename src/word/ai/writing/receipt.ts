import type { AiWriteReceipt } from '@/core/ai'
import { findInlineNode, findParagraph, type WordBlock, type WordDocument } from '@/word/model'
import type { WordTransaction } from '../../session'
import { type DocumentNode, documentNodeIndex } from '../handles/document-ids'
import { diagramNodeIds } from '../reading/drawing-record'

/** Parts of paragraphs that come and go with formats and markers say nothing to callers. */
const isTold = ({ kind }: DocumentNode) => kind !== 'other'

/** What is in one index and not in the other, without what is inside of it. */
function onlyIn(
  nodes: ReadonlyMap<string, DocumentNode>,
  others: ReadonlyMap<string, DocumentNode>,
): [string, DocumentNode][] {
  const isNew = (id: string | undefined): boolean => id !== undefined && nodes.has(id) && !others.has(id)
  return [...nodes].filter(([id, node]) => isTold(node) && !others.has(id) && !isNew(node.parentId))
}

/** Entries that diagrams have now and didn't have before. */
function newDiagramNodes(before: WordDocument, after: WordDocument, drawingIds: readonly string[]): string[] {
  return drawingIds.flatMap((id) => {
    const [old, now] = [before, after].map((document) => {
      const node = findInlineNode(document, id)?.node
      return node?.type === 'inlineDrawing' ? diagramNodeIds(node) : []
    })
    return now!.filter((nodeId) => !old!.includes(nodeId))
  })
}

/** By which `reference.insert` can refer to the captions among new paragraphs. */
function captionReferenceTargets(document: WordDocument, createdIds: readonly string[]) {
  return createdIds.flatMap((blockId) => {
    const whole = findParagraph(document, blockId)?.children[0]
    const number = whole?.type === 'bookmark' ? whole.children[0] : undefined
    if (whole?.type !== 'bookmark' || number?.type !== 'bookmark') return []
    if (number.id !== `${blockId}-label-number-bookmark`) return []
    const targetOf = ({ name }: typeof number) => ({ targetId: name, targetType: 'bookmark' })
    return [{ blockId, labelAndNumber: targetOf(number), fullCaption: targetOf(whole) }]
  })
}

/** Generated lists whose page numbers were written after the transaction. */
interface RenewedLists {
  /** As the transaction left it. */
  readonly written: WordDocument
  readonly listIds: readonly string[]
}

/**
 * What a transaction did: what came, what went and what it touched, each thing named once by its outermost part. Lists
 * that were numbered after it count with it; what others did meanwhile doesn't.
 */
export function receiptOf(
  before: WordDocument,
  after: WordDocument,
  transaction: Pick<WordTransaction, 'revision' | 'affectedNodeIds' | 'blockIds'>,
  { written, listIds }: RenewedLists = { written: after, listIds: [] },
): AiWriteReceipt {
  const isEntry = (block: WordBlock) =>
    block.type === 'paragraph' && block.generatedList !== undefined && listIds.includes(block.generatedList.id)
  const [oldEntries, entries] = [written, after].map(({ blocks }) => blocks.filter(isEntry))
  const renumbered = entries!.filter((entry) => !oldEntries!.includes(entry)).map(({ id }) => id)
  const revision = renumbered.length > 0 ? after.revision : transaction.revision
  if (revision === before.revision) return { revision, noop: true }

  const [old, done, now] = [before, written, after].map(documentNodeIndex)
  const ours = new Set([...oldEntries!.map(({ id }) => id), ...renumbered])
  const created = onlyIn(now!, old!).filter(([id]) => done!.has(id) || ours.has(id))
  const touchedDrawings = transaction.affectedNodeIds.filter((id) => old!.get(id)?.kind === 'drawing')
  const createdIds = [...created.map(([id]) => id), ...newDiagramNodes(before, after, touchedDrawings)]
  const createdCommentIds = created.filter(([, { kind }]) => kind === 'comment').map(([id]) => id)
  const captionTargets = captionReferenceTargets(after, createdIds)
  const deletedIds = onlyIn(old!, now!).flatMap(([id]) => (!done!.has(id) || ours.has(id) ? [id] : []))
  const touched = new Set([...transaction.affectedNodeIds, ...renumbered])
  const affectedIds = [...touched].filter((id) => old!.has(id) && now!.has(id) && isTold(now!.get(id)!))
  const blockIds =
    transaction.blockIds && [...new Set([...transaction.blockIds, ...renumbered])].filter((id) => now!.has(id))
  return {
    revision,
    createdCount: createdIds.length,
    deletedCount: deletedIds.length,
    affectedCount: affectedIds.length,
    ...(blockIds && { blockIds }),
    createdIds,
    ...(createdCommentIds.length > 0 && { createdCommentIds }),
    ...(captionTargets.length > 0 && { captionTargets }),
    deletedIds,
    affectedIds,
  }
}
