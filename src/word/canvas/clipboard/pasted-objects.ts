import { isPageRelative } from '@/word/layout'
import {
  type ClipboardFragment,
  COPY_OFFSET,
  findParagraph,
  holdsOnlyObjects,
  type InlineNode,
  isBesideText,
  mapInlineNodes,
  movedBy,
  type ObjectPlacement,
  type ObjectPosition,
  objectsBeside,
  type ParagraphBlock,
  type WordDocument,
  type WordPosition,
  type WordSelection,
  walkInlineNodes,
} from '@/word/model'

type Placed = InlineNode & ObjectPlacement & { readonly widthPx?: number; readonly heightPx?: number }

const placedIn = (blocks: ClipboardFragment['blocks']): Placed[] => {
  const found: Placed[] = []
  walkInlineNodes(blocks, (node) => isBesideText(node) && found.push(node))
  return found
}

/** Two objects of which one covers the other say the same. */
function placeOf(node: Placed, step = 0): string {
  const { type, widthPx = 0, heightPx = 0, horizontalPosition, verticalPosition } = node
  const say = ({ relativeTo, align, offsetPx = 0 }: ObjectPosition = {}) => [
    relativeTo,
    align ?? Math.round(offsetPx + step),
  ]
  const size = [widthPx, heightPx].map(Math.round)
  return [type, ...size, ...say(horizontalPosition), ...say(verticalPosition)].join()
}

/**
 * Objects beside the text come where they were, unless the same stands there already. `onPage`: the ids of what stands on
 * the page into which they come, for those that have their places on pages.
 */
export function besideOriginals(
  document: WordDocument,
  fragment: ClipboardFragment,
  { blockId }: WordPosition,
  onPage: ReadonlySet<string> = new Set(),
): ClipboardFragment {
  const [first] = holdsOnlyObjects(fragment) ? placedIn(fragment.blocks) : []
  const paragraph = findParagraph(document, blockId)
  // What is aligned on both sides has one place only.
  if (!first || !paragraph || placeOf(first) === placeOf(first, COPY_OFFSET)) return fragment
  const isOnPage = [first.horizontalPosition, first.verticalPosition].every(isPageRelative)
  const others = isOnPage ? placedIn(document.blocks).filter(({ id }) => onPage.has(id)) : []
  const taken = new Set([...placedIn([paragraph]), ...others].map((one) => placeOf(one)))
  let step = 0
  while (taken.has(placeOf(first, step))) step += COPY_OFFSET
  if (step === 0) return fragment
  // Without a height of its own, a copy comes to the top.
  const blocks = mapInlineNodes(fragment.blocks, (node) =>
    isBesideText(node) ? movedBy({ ...node, __docxStackHeight: undefined }, step, step) : node,
  )
  return { ...fragment, blocks }
}

/** The objects that a paragraph has got beside its text. */
export function newObjects(before: ParagraphBlock, after: ParagraphBlock): WordSelection | undefined {
  const known = new Set(objectsBeside(before).map(({ id }) => id))
  const made = objectsBeside(after).filter(({ id }) => !known.has(id))
  const [first] = made
  if (!first) return undefined
  const [anchor, focus] = [first.offset, first.offset + 1].map((offset) => ({ blockId: after.id, offset }))
  return { kind: 'object', anchor: anchor!, focus: focus!, objectIds: made.map(({ id }) => id) }
}
