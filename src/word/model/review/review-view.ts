import type { ParagraphBlock, ParagraphPropertyRevision } from '../records/block'
import { childrenOf, type InlineNode, type RevisionNode } from '../records/inline'
import type { TextFormat } from '../records/format'
import { inlineNodeLength } from '../text/text'

/** The content of a change of format as it looked before. Later changes may have cut it into smaller pieces. */
export function withPreviousFormats({ children, previousChildren = [] }: RevisionNode): InlineNode[] {
  const formatAt = (offset: number) => {
    let end = 0
    const before = previousChildren.find((node) => (end += inlineNodeLength(node)) > offset) ?? previousChildren.at(-1)
    return before && 'format' in before ? (before.format as TextFormat) : undefined
  }
  const visit = (nodes: readonly InlineNode[], from: number): InlineNode[] => {
    let start = from
    return nodes.map((node) => {
      const at = start
      start += inlineNodeLength(node)
      const inner = childrenOf(node)
      if (inner) return { ...node, children: visit(inner, at) } as InlineNode
      const format = formatAt(at)
      return format && 'format' in node ? ({ ...node, format } as InlineNode) : node
    })
  }
  return visit(children, 0)
}

const looksBefore = new WeakMap<RevisionNode, readonly InlineNode[]>()

/** What a tracked change shows: "final" and "all" leave out deletions, "original" shows what stood there before. */
export function revisionChildrenForView(node: RevisionNode, view: string): readonly InlineNode[] {
  if (view === 'final' || view === 'all') return node.changeType === 'delete' ? [] : node.children
  if (view !== 'original') return node.children
  if (node.changeType === 'insert') return []
  if (node.changeType !== 'format' || !node.previousChildren?.length) return node.children
  const known = looksBefore.get(node) ?? withPreviousFormats(node)
  looksBefore.set(node, known)
  return known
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
