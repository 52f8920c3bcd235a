import type { ParagraphBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import { childrenOf, isDeletion, type InlineNode } from '../records/inline'
import type { TextRange, WordPosition, WordSelection } from '../records/position'
import { clampRange } from './span'
import { hasVisibleContent, inlineLength, inlineNodeLength, paragraphText } from './text'
import { findParagraph, paragraphsOf, walkBlocks } from './walk'

/** A range in document order, with its paragraphs' places among all paragraphs. */
export interface OrderedSelection {
  readonly start: WordPosition
  readonly end: WordPosition
  readonly startIndex: number
  readonly endIndex: number
  /** All paragraphs of the document. */
  readonly paragraphs: readonly ParagraphBlock[]
}

export function orderSelection(document: Pick<WordDocument, 'blocks'>, { anchor, focus }: TextRange): OrderedSelection {
  const paragraphs = paragraphsOf(document)
  const anchorIndex = paragraphs.findIndex((paragraph) => paragraph.id === anchor.blockId)
  const focusIndex =
    focus.blockId === anchor.blockId ? anchorIndex : paragraphs.findIndex((paragraph) => paragraph.id === focus.blockId)
  if (anchorIndex < 0 || focusIndex < 0) throw new WordEditorError('NotFound', 'Selection paragraph not found.')
  const forwards = anchorIndex < focusIndex || (anchorIndex === focusIndex && anchor.offset <= focus.offset)
  return forwards
    ? { start: anchor, end: focus, startIndex: anchorIndex, endIndex: focusIndex, paragraphs }
    : { start: focus, end: anchor, startIndex: focusIndex, endIndex: anchorIndex, paragraphs }
}

/**
 * The paragraphs that change with what is selected. Whoever selects a line by Shift+Down ends where the next one begins,
 * which stays as it is; the document's last one, when it is empty, can't be selected otherwise.
 */
export function coveredParagraphs({
  end,
  startIndex,
  endIndex,
  paragraphs,
}: Omit<OrderedSelection, 'start'>): readonly ParagraphBlock[] {
  const isEmptyLast = endIndex === paragraphs.length - 1 && inlineLength(paragraphs[endIndex]!.children) === 0
  const isOnlyReached = endIndex > startIndex && end.offset === 0 && !isEmptyLast
  return paragraphs.slice(startIndex, isOnlyReached ? endIndex : endIndex + 1)
}

/** Which part of one of its paragraphs an ordered selection covers. */
export function paragraphSelectionSpan(
  selection: OrderedSelection,
  index: number,
): { readonly start: number; readonly end: number; readonly role: 'single' | 'start' | 'middle' | 'end' } {
  const { start, end, startIndex, endIndex, paragraphs } = selection
  const paragraph = paragraphs[index]
  const from = index === startIndex ? start.offset : 0
  const to = index === endIndex ? end.offset : inlineLength(paragraph?.children ?? [])
  if (startIndex === endIndex) return { start: from, end: to, role: 'single' }
  return { start: from, end: to, role: index === startIndex ? 'start' : index === endIndex ? 'end' : 'middle' }
}

/** The selected text, its paragraphs joined by line feeds or by what `separator` gives for a pair of neighbours. */
export function joinSelectionText(
  selection: OrderedSelection,
  separator?: (previous: ParagraphBlock, next: ParagraphBlock) => string | undefined,
): string {
  let text = ''
  for (let index = selection.startIndex; index <= selection.endIndex; index++) {
    const paragraph = selection.paragraphs[index]!
    const { start, end } = paragraphSelectionSpan(selection, index)
    if (index > selection.startIndex) text += separator?.(selection.paragraphs[index - 1]!, paragraph) ?? '\n'
    text += paragraphText(paragraph).slice(start, end)
  }
  return text
}

/** The selected text as reviewers see it: paragraphs that a pending change joins are one. */
export function reviewSelectionText(document: WordDocument, range: TextRange): string {
  const joined = new Set(
    document.revisions.flatMap(({ status, structure }) =>
      status === 'pending' && structure?.kind === 'paragraphMerge'
        ? [`${structure.firstBlockId}\n${structure.secondBlockId}`]
        : [],
    ),
  )
  return joinSelectionText(orderSelection(document, range), (previous, next) =>
    joined.has(`${previous.id}\n${next.id}`) ? '' : undefined,
  )
}

/** The selected text; empty when a paragraph of the range is gone. */
export function selectionText(document: WordDocument, range: TextRange): string {
  const { anchor, focus } = range
  if (anchor.blockId !== focus.blockId) {
    try {
      return joinSelectionText(orderSelection(document, range))
    } catch (error) {
      if (error instanceof WordEditorError && error.code === 'NotFound') return ''
      throw error
    }
  }
  const paragraph = findParagraph(document, anchor.blockId)
  if (!paragraph) return ''
  const [start, end] = clampRange(
    paragraph,
    Math.min(anchor.offset, focus.offset),
    Math.max(anchor.offset, focus.offset),
  )
  return paragraphText(paragraph).slice(start, end)
}

export interface SelectionSnapshot extends WordSelection {
  readonly kind: 'text' | 'table' | 'object'
  readonly isCollapsed: boolean
  /** Put together when it is read: it may be the whole document's. */
  readonly text: string
}

export function selectionSnapshot(document: WordDocument, selection: WordSelection): SelectionSnapshot {
  const { anchor, focus, kind = 'text', objectIds } = selection
  const isCollapsed = anchor.blockId === focus.blockId && anchor.offset === focus.offset
  let text: string | undefined
  return {
    anchor,
    focus,
    kind,
    ...(objectIds && { objectIds }),
    isCollapsed,
    get text() {
      return (text ??= isCollapsed ? '' : selectionText(document, selection))
    },
  }
}

export interface CommentAnchorage {
  readonly range: TextRange
  /** Whether the text that it stands at shows anything. */
  readonly content: boolean
}

/** Where each comment stands, by its id: from its first anchor's start to its last one's end. */
export function collectCommentAnchors(blocks: readonly WordBlock[]): Map<string, CommentAnchorage> {
  const anchors = new Map<string, CommentAnchorage>()
  walkBlocks(blocks, (block) => {
    if (block.type === 'paragraph') collectAnchors(block.children, block.id, 0, false, anchors)
  })
  return anchors
}

/** Where comments stand that speak about text boxes or notes: at the object or the note's mark, by the comments' ids. */
export function collectSideComments({
  blocks,
  footnotes,
  endnotes,
}: Pick<WordDocument, 'blocks' | 'footnotes' | 'endnotes'>): Map<string, TextRange> {
  const places = new Map<string, TextRange>()
  const inNotes = new Map(
    [...footnotes, ...endnotes].map(({ id, body = [] }) => [
      id,
      body.flatMap(({ runs }) => runs.flatMap(({ comments = [] }) => comments)),
    ]),
  )
  const commentsOf = (node: InlineNode): Iterable<string> => {
    if (node.type === 'footnoteReference') return inNotes.get(node.footnoteId) ?? []
    if (node.type === 'endnoteReference') return inNotes.get(node.endnoteId) ?? []
    const texts = node.type === 'inlineDrawing' ? node.elements.flatMap(({ textBlocks = [] }) => textBlocks) : []
    return texts.length > 0 ? collectCommentAnchors(texts).keys() : []
  }
  walkBlocks(blocks, (block) => {
    if (block.type !== 'paragraph') return
    const { id: blockId } = block
    const visit = (nodes: readonly InlineNode[], start: number) => {
      let offset = start
      for (const node of nodes) {
        const end = offset + inlineNodeLength(node)
        for (const id of commentsOf(node)) {
          places.set(id, { anchor: { blockId, offset }, focus: { blockId, offset: end } })
        }
        const children = isDeletion(node) ? undefined : childrenOf(node)
        if (children) visit(children, offset)
        offset = end
      }
    }
    visit(block.children, 0)
  })
  return places
}

function collectAnchors(
  nodes: readonly InlineNode[],
  blockId: string,
  start: number,
  deleted: boolean,
  anchors: Map<string, CommentAnchorage>,
): void {
  let offset = start
  for (const node of nodes) {
    const end = deleted ? offset : offset + inlineNodeLength(node)
    if (node.type === 'commentAnchor') {
      const known = anchors.get(node.commentId)
      anchors.set(node.commentId, {
        range: { anchor: known?.range.anchor ?? { blockId, offset }, focus: { blockId, offset: end } },
        content: known?.content || hasVisibleContent(node.children),
      })
    }
    const children = childrenOf(node)
    if (children) collectAnchors(children, blockId, offset, deleted || isDeletion(node), anchors)
    offset = end
  }
}

export function hasCommentAnchor(nodes: readonly InlineNode[]): boolean {
  return nodes.some((node) => node.type === 'commentAnchor' || hasCommentAnchor(childrenOf(node) ?? []))
}
