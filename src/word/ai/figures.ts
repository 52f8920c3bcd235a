/*
 * Groups the drawings and pictures of a document's body into figures with a caption, readable text
 * and the range they fill. The blocks are walked in order, tables cell by cell, and a run of
 * neighbouring paragraphs with visuals becomes one figure. Nothing is stored: a lookup by id walks
 * the document anew. Blocks that sensitiveBlockIds names give neither visuals nor captions.
 */
import {
  childrenOf,
  type DrawingNode,
  type InlineNode,
  paragraphStyleId,
  type ParagraphBlock,
  paragraphText,
  parseSeqInstruction,
  type PictureNode,
  type TextRange,
  type WordBlock,
  type WordDocument,
  walkInlineNodes,
} from '@/word/model'
import { refusal } from './errors'
import { drawingReadModel } from './reading/drawing-record'
import { sensitiveBlockIds } from './reading/sensitive-blocks'
import { captionStyle } from './references/captions'

/** Drawings and pictures that stand together, with their caption. */
export interface VisualFigure {
  /** Its first drawing. */
  readonly id: string
  readonly kind: 'diagram' | 'picture'
  readonly caption?: string
  readonly text: string
  readonly drawingIds: readonly string[]
  readonly blockIds: readonly string[]
  readonly range: TextRange
}

type Visual = DrawingNode | PictureNode

/**
 * Goes into nodes that hold others and keeps the order of the text. A drawing or picture is taken
 * whole, without a search inside it.
 */
function visualsIn(nodes: readonly InlineNode[]): Visual[] {
  return nodes.flatMap((node) =>
    node.type === 'inlineDrawing' || node.type === 'inlinePicture' ? [node] : visualsIn(childrenOf(node) ?? []),
  )
}

/** The figures of the body, in reading order. Neighbouring paragraphs with drawings make one. */
export function visualFigures(document: WordDocument): VisualFigure[] {
  const hidden = sensitiveBlockIds(document)
  const styleId = captionStyle(document)?.id
  // The caption style is enough; failing that, a field that parses as a SEQ instruction counts, so
  // captions in another style are found too.
  const isCaption = (block: WordBlock | undefined): block is ParagraphBlock => {
    if (block?.type !== 'paragraph' || hidden.has(block.id)) return false
    if (styleId !== undefined && paragraphStyleId(block) === styleId) return true
    let counts = false
    walkInlineNodes(
      [block],
      (node) => (counts ||= node.type === 'field' && Boolean(parseSeqInstruction(node.instruction))),
    )
    return counts
  }
  const visualsOf = (block: WordBlock | undefined) =>
    block?.type === 'paragraph' && !hidden.has(block.id) ? visualsIn(block.children) : []
  const figures: VisualFigure[] = []
  const visit = (blocks: readonly WordBlock[]) => {
    for (let index = 0; index < blocks.length; index++) {
      const block = blocks[index]!
      // Each cell has a block list of its own, so a figure never reaches from one cell into the
      // next.
      if (block.type === 'table') for (const row of block.rows) for (const cell of row.cells) visit(cell.blocks)
      if (visualsOf(block).length === 0) continue
      const start = index
      // Moves index to the last paragraph of the run. With drawings in blocks 3 to 5, start is 3,
      // index ends at 5, and the caption is sought in 6, then in 2, then in the run itself.
      while (visualsOf(blocks[index + 1]).length > 0) index++
      const paragraphs = blocks.slice(start, index + 1) as readonly ParagraphBlock[]
      const caption = [blocks[index + 1], blocks[start - 1], ...paragraphs].find(isCaption)
      figures.push(figureOf(paragraphs, paragraphs.flatMap(visualsOf), caption))
    }
  }
  visit(document.blocks)
  return figures
}

/**
 * Objects in the text can read as U+FFFC; left in, it would show up in captions and keep a
 * paragraph with nothing but a drawing from counting as empty.
 */
const wordsOf = (paragraph: ParagraphBlock) => paragraphText(paragraph).replaceAll('\uFFFC', '').trim()

function figureOf(
  paragraphs: readonly ParagraphBlock[],
  visuals: readonly Visual[],
  caption: ParagraphBlock | undefined,
): VisualFigure {
  const drawn = visuals.flatMap((node) =>
    node.type === 'inlineDrawing'
      ? drawingReadModel(node, '').elements.map(({ text }) => (typeof text === 'string' ? text.trim() : ''))
      : [node.altText ?? ''],
  )
  const [first, last] = [paragraphs[0]!, paragraphs.at(-1)!]
  return {
    id: visuals[0]!.id,
    kind: visuals.some(({ type }) => type === 'inlineDrawing') ? 'diagram' : 'picture',
    ...(caption && { caption: wordsOf(caption) }),
    text: [...paragraphs.map(wordsOf), ...drawn].filter(Boolean).join('\n'),
    drawingIds: visuals.map(({ id }) => id),
    blockIds: paragraphs.map(({ id }) => id),
    range: {
      anchor: { blockId: first.id, offset: 0 },
      focus: { blockId: last.id, offset: paragraphText(last).length },
    },
  }
}

/** The figure that a drawing or picture belongs to. */
export function requireFigure(document: WordDocument, id: string): VisualFigure {
  // Matches a drawing at any place in the figure, not just the first, which gives the figure its
  // id.
  const figure = visualFigures(document).find(({ drawingIds }) => drawingIds.includes(id))
  if (figure) return figure
  throw refusal('NotFound', `Figure not found: ${id}`, { path: 'figureId' })
}
