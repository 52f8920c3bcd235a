import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import { childrenOf, type DrawingNode, type InlineNode, isDeletion } from '../records/inline'
import { paragraphsOf } from '../text/walk'
import { captionParts } from './caption'

/*
 * The caption of a picture that text runs around stands in a text box below it. References, numbers and lists treat it
 * like one that stands behind the paragraph with the box.
 */

const NONE: readonly ParagraphBlock[] = []
const captions = new WeakMap<ParagraphBlock, readonly ParagraphBlock[]>()

/** The captions in the text boxes of a paragraph. */
export function boxedCaptionsOf(paragraph: ParagraphBlock): readonly ParagraphBlock[] {
  const known = captions.get(paragraph)
  if (known) return known
  const visit = (nodes: readonly InlineNode[]): ParagraphBlock[] =>
    nodes.flatMap((node) => {
      if (isDeletion(node)) return []
      if (node.type !== 'inlineDrawing') return visit(childrenOf(node) ?? [])
      const texts = node.elements.flatMap(({ textBlocks }) => (textBlocks ? paragraphsOf({ blocks: textBlocks }) : []))
      return texts.filter((text) => captionParts(text))
    })
  const found = visit(paragraph.children)
  captions.set(paragraph, found.length > 0 ? found : NONE)
  return captions.get(paragraph)!
}

/** The text box with the caption of an object, which stands right behind that in the text. */
export function captionBoxOf(paragraph: ParagraphBlock, objectId: string): DrawingNode | undefined {
  const index = paragraph.children.findIndex(({ id }) => id === objectId)
  const next = index === -1 ? undefined : paragraph.children[index + 1]
  if (next?.type !== 'inlineDrawing') return undefined
  return boxedCaptionsOf({ ...paragraph, children: [next] }).length > 0 ? next : undefined
}

/** The paragraph whose text box holds a caption. */
export const boxedCaptionHost = (document: { readonly blocks: readonly WordBlock[] }, id: string) =>
  paragraphsOf(document).find((paragraph) => boxedCaptionsOf(paragraph).some((caption) => caption.id === id))

const listed = new WeakMap<readonly WordBlock[], readonly WordBlock[]>()

function withCaptions(blocks: readonly WordBlock[]): readonly WordBlock[] {
  let isChanged = false
  const next = blocks.flatMap((block): readonly WordBlock[] => {
    const own = block.type === 'paragraph' ? boxedCaptionsOf(block) : NONE
    const table = block.type === 'table' ? withCaptionsInCells(block) : block
    isChanged ||= own.length > 0 || table !== block
    return own.length > 0 ? [block, ...own] : [table]
  })
  return isChanged ? next : blocks
}

function withCaptionsInCells(table: TableBlock): TableBlock {
  if (!paragraphsOf({ blocks: [table] }).some((paragraph) => boxedCaptionsOf(paragraph).length > 0)) return table
  const rows = table.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({ ...cell, blocks: withCaptions(cell.blocks) })),
  }))
  return { ...table, rows }
}

/** The document to look for references in: captions in text boxes stand in its text, too. Not to be changed or shown. */
export function withBoxedCaptions<Document extends { readonly blocks: readonly WordBlock[] }>(
  document: Document,
): Document {
  let blocks = listed.get(document.blocks)
  if (!blocks) listed.set(document.blocks, (blocks = withCaptions(document.blocks)))
  return blocks === document.blocks ? document : { ...document, blocks }
}
