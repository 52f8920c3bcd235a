import { changesBetween, placeAfter } from '@/text/differences'
import {
  findBlock,
  findParagraph,
  inlineLength,
  paragraphsOf,
  paragraphText,
  type SelectionSnapshot,
  selectionSnapshot,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'

/**
 * A selection in a later version of its document. An end whose paragraph is gone goes to the nearest one that is left. With
 * `followsText`, ends stay at their letters when somebody else has changed the text before them.
 */
export function survivingSelection(
  selection: WordSelection | null,
  before: WordDocument,
  after: WordDocument,
  { followsText = false }: { readonly followsText?: boolean } = {},
): SelectionSnapshot | null {
  if (!selection) return null
  const move = (position: WordPosition): WordPosition | undefined => {
    const paragraph = findParagraph(after, position.blockId)
    if (!paragraph) return findBlock(after, position.blockId) ? position : nearestPosition(position, before, after)
    const old = followsText ? findParagraph(before, position.blockId) : undefined
    const changes = old && old !== paragraph ? changesBetween(paragraphText(old), paragraphText(paragraph)) : []
    const offset = Math.min(placeAfter(position.offset, changes), inlineLength(paragraph.children))
    return offset === position.offset ? position : { ...position, offset }
  }
  const [anchor, focus] = [move(selection.anchor), move(selection.focus)]
  if (!anchor || !focus) return null
  // Where a chosen table stood, one writes on.
  const isGone = selection.kind === 'table' && !findBlock(after, selection.anchor.blockId)
  return selectionSnapshot(after, isGone ? { kind: 'text', anchor, focus } : { ...selection, anchor, focus })
}

function nearestPosition({ blockId }: WordPosition, before: WordDocument, after: WordDocument) {
  const paragraphs = paragraphsOf(before)
  const block = findBlock(before, blockId)
  const [first] = block ? paragraphsOf({ blocks: [block] }) : []
  const index = paragraphs.findIndex(({ id }) => id === first?.id)
  if (index < 0) return undefined
  const next = paragraphs.slice(index + 1).find(({ id }) => findParagraph(after, id))
  if (next) return { blockId: next.id, offset: 0 }
  const previous = paragraphs.slice(0, index).findLast(({ id }) => findParagraph(after, id))
  const paragraph = previous && findParagraph(after, previous.id)
  return paragraph && { blockId: paragraph.id, offset: inlineLength(paragraph.children) }
}
