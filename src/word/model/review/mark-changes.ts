import type { MarkRevision, ParagraphBlock, ParagraphChanges } from '../records/block'
import { childrenOf, type InlineNode, type RevisionNode } from '../records/inline'
import { hasVisibleContent } from '../text/text'

/** The pending changes of a paragraph mark, row or cell, each by itself and the earlier one first. */
export function changesOfMark(mark: MarkRevision | undefined): readonly MarkRevision[] {
  if (!mark?.insertion) return mark ? [mark] : []
  const { insertion, ...deletion } = mark
  return [insertion, deletion]
}

/** The ids of a paragraph's pending changes apart from those of its text. */
export const idsOfParagraphChanges = ({
  markRevision,
  markFormatRevision,
  propertyRevision,
}: ParagraphChanges): readonly string[] =>
  [...changesOfMark(markRevision), markFormatRevision, propertyRevision].flatMap((change) => change?.id ?? [])

/** The changes of what is struck now: who had inserted it stays known, and who struck it first. */
export function withDeletion(before: MarkRevision | undefined, deletion: MarkRevision): MarkRevision {
  if (!before) return deletion
  return before.type === 'delete' ? before : { ...deletion, insertion: before }
}

/**
 * What somebody else has written into a paragraph that is struck whole, with its end. It stays a paragraph of its own
 * when the deletion is accepted, instead of beginning the next one.
 */
export function writtenIntoStruck({ markRevision: mark, children }: ParagraphBlock): RevisionNode | undefined {
  if (mark?.type !== 'delete') return undefined
  let written: RevisionNode | undefined
  const isStruck = (nodes: readonly InlineNode[]): boolean =>
    nodes.every((node) => {
      if (node.type !== 'revision' || node.changeType === 'format') {
        const inner = childrenOf(node)
        return inner ? isStruck(inner) : !hasVisibleContent([node])
      }
      if (node.changeType === 'delete' || isStruck(node.children)) return true
      written ??= node
      // What stood there before only loses its end.
      const isOlder = node.date !== undefined && mark.date !== undefined && node.date < mark.date
      return node.author !== mark.author && !isOlder
    })
  return isStruck(children) ? written : undefined
}
