import { type ParagraphBlock, type ParagraphPropertyRevision, stableStringify } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'

/** The state that a tracked change of a paragraph's properties keeps. */
export function previousProperties(paragraph: ParagraphBlock): Omit<ParagraphPropertyRevision, 'id'> {
  const { format, styleId, listId, listLevel, numbering } = paragraph
  return {
    previousFormat: format,
    ...(styleId !== undefined && { previousStyleId: styleId }),
    ...(listId !== undefined && { previousListId: listId }),
    ...(listLevel !== undefined && { previousListLevel: listLevel }),
    ...(numbering && { previousNumbering: numbering }),
  }
}

/** Puts a paragraph with other properties in its place. Tracked, the earliest state is kept until it comes back. */
export function changeProperties(edit: DocumentEdit, next: ParagraphBlock): void {
  const before = edit.paragraph(next.id)
  const known = before.propertyRevision
  const tracks = edit.isTracked && !edit.get('settings').doNotTrackFormatting
  if (!tracks && !known) return edit.replace(next)
  const { propertyRevision: _, ...plain } = next
  if (known) {
    const { id: __, author: ___, date: ____, ...old } = known
    const isBack = stableStringify(previousProperties(plain)) === stableStringify(old)
    return edit.replace(isBack ? plain : { ...next, propertyRevision: known })
  }
  const { actor: author, date } = edit.settings
  const id = edit.revisionId('format', { blockId: next.id, paragraphFormat: true })
  edit.replace({ ...plain, propertyRevision: { id, author, date, ...previousProperties(before) } })
}
