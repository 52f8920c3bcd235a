import type { ParagraphBlock, ParagraphPropertyRevision } from '../records/block'
import type { InlineNode, RevisionNode } from '../records/inline'

/** What a tracked change shows: "final" and "all" leave out deletions, "original" shows what stood there before. */
export function revisionChildrenForView(node: RevisionNode, view: string): readonly InlineNode[] {
  if (view === 'final' || view === 'all') return node.changeType === 'delete' ? [] : node.children
  if (view !== 'original') return node.children
  if (node.changeType === 'insert') return []
  return node.changeType === 'format' && node.previousChildren?.length ? node.previousChildren : node.children
}

const listOf = ({ listId, listLevel = 0, styleId, format }: ParagraphBlock): string =>
  [listId, listLevel, styleId, format.listType, format.listLevel].join()

/**
 * A paragraph whose pending change of properties is taken back. Its number is that of today where it stays the same item:
 * others may have come before it since.
 */
export function withPreviousProperties(paragraph: ParagraphBlock): ParagraphBlock {
  const { propertyRevision, numbering } = paragraph
  if (!propertyRevision) return paragraph
  const previous = previousState(paragraph, propertyRevision)
  return numbering && listOf(previous) === listOf(paragraph) ? { ...previous, numbering } : previous
}

function previousState(paragraph: ParagraphBlock, change: ParagraphPropertyRevision): ParagraphBlock {
  const { propertyRevision: ________, ...settled } = paragraph
  const { styleId: _, listId: __, listLevel: ___, numbering: ____, outlineLevel: _____, ...others } = settled
  const { lineHeightRule: ______, __paragraphBorders: _______, ...plain } = others
  return {
    ...plain,
    format: change.previousFormat ?? {},
    ...(change.previousStyleId !== undefined && { styleId: change.previousStyleId }),
    ...(change.previousListId !== undefined && { listId: change.previousListId }),
    ...(change.previousListLevel !== undefined && { listLevel: change.previousListLevel }),
    ...(change.previousNumbering && { numbering: change.previousNumbering }),
    ...(change.previousOutlineLevel !== undefined && { outlineLevel: change.previousOutlineLevel }),
    ...(change.previousLineHeightRule && { lineHeightRule: change.previousLineHeightRule }),
    ...(change.previousBorders && { __paragraphBorders: change.previousBorders }),
  }
}

const before = new WeakMap<ParagraphBlock, ParagraphBlock>()

/** A paragraph with the properties that a view shows, mostly the same object: "original" shows those before a change. */
export function paragraphForView(paragraph: ParagraphBlock, view: string): ParagraphBlock {
  if (view !== 'original' || !paragraph.propertyRevision) return paragraph
  const known = before.get(paragraph) ?? withPreviousProperties(paragraph)
  before.set(paragraph, known)
  return known
}
