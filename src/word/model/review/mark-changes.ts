import type { MarkRevision, ParagraphChanges } from '../records/block'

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
