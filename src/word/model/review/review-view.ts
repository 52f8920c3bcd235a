import type { ParagraphBlock } from '../records/block'
import type { InlineNode, RevisionNode } from '../records/inline'

/** What a tracked change shows: "final" and "all" leave out deletions, "original" shows what stood there before. */
export function revisionChildrenForView(node: RevisionNode, view: string): readonly InlineNode[] {
  if (view === 'final' || view === 'all') return node.changeType === 'delete' ? [] : node.children
  if (view !== 'original') return node.children
  if (node.changeType === 'insert') return []
  return node.changeType === 'format' && node.previousChildren?.length ? node.previousChildren : node.children
}

/** A paragraph whose pending change of properties is taken back. */
export function withPreviousProperties(paragraph: ParagraphBlock): ParagraphBlock {
  const { propertyRevision: change, ...settled } = paragraph
  if (!change) return paragraph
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

/** Files don't say which number an item had. Where it was in the same list, it is that of today. */
function previousLook(paragraph: ParagraphBlock): ParagraphBlock {
  const previous = withPreviousProperties(paragraph)
  const { numbering } = paragraph
  const listOf = ({ listId, listLevel = 0, styleId }: ParagraphBlock) => [listId, listLevel, styleId].join()
  const isSameItem = !previous.numbering && numbering && listOf(previous) === listOf(paragraph)
  return isSameItem ? { ...previous, numbering } : previous
}

/** A paragraph with the properties that a view shows, mostly the same object: "original" shows those before a change. */
export function paragraphForView(paragraph: ParagraphBlock, view: string): ParagraphBlock {
  if (view !== 'original' || !paragraph.propertyRevision) return paragraph
  const known = before.get(paragraph) ?? previousLook(paragraph)
  before.set(paragraph, known)
  return known
}
