/*
 * Tells whether a document shows a picture, and copies blocks without their source anchors. Both
 * walks go down through table rows into the cells, so nested tables are covered. The picture
 * search also follows inline children, headers and footers, and ends at the first hit.
 */
import { childrenOf, type InlineNode, type WordBlock, type WordDocument, type WordSection } from '@/word/model'

const PICTURES: ReadonlySet<string> = new Set(['inlinePicture', 'inlineDrawing'])

const showsPicture = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => PICTURES.has(node.type) || showsPicture(childrenOf(node) ?? []))

const blocksShowPicture = (blocks: readonly WordBlock[]): boolean =>
  blocks.some((block) => {
    if (block.type === 'paragraph') return showsPicture(block.children)
    // A cell holds blocks again, so this calls itself for them. Blocks that are neither paragraphs
    // nor tables count as showing nothing.
    return block.type === 'table' && block.rows.some((row) => row.cells.some((cell) => blocksShowPicture(cell.blocks)))
  })

const sectionShowsPicture = ({ header, footer }: WordSection): boolean =>
  [header, footer].some((side) =>
    [side?.content, side?.firstPageContent, side?.evenPageContent].some((content) =>
      content?.some(
        (one) => one.runs.some((run) => run.type === 'object') || (one.table && blocksShowPicture([one.table])),
      ),
    ),
  )

/** Whether the body, a header or a footer shows a picture. */
export const hasPictures = (document: WordDocument): boolean =>
  document.sections.some(sectionShowsPicture) || blocksShowPicture(document.blocks)

/** The blocks without the anchors that the caller's own markup left in the source. */
export function withoutAnchors(blocks: readonly WordBlock[]): readonly WordBlock[] {
  return blocks.map((block) => {
    // The rest is a new object, so the blocks passed in keep their anchors.
    const { sourceAnchors: _, ...rest } = block
    if (rest.type !== 'table') return rest as WordBlock
    return {
      ...rest,
      rows: rest.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: withoutAnchors(cell.blocks) })),
      })),
    }
  })
}
