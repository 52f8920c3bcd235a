import {
  type DrawingNode,
  type InlineNode,
  isEmptyInlines,
  type ParagraphBlock,
  type TableBlock,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordTableStyle,
  projectDocumentTableStyles,
} from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { rememberPiece } from '../blocks/paragraph-piece'
import { currentFontEpoch } from '../measure/measurement-state'
import { marginsOfNewShape, outlineSides, sidesAroundText, textMarginsOf } from '../rules/text-room'
import { withLayoutSettings } from '../settings'
import { contentHeight } from '../tables/row-heights'

interface BoxContext extends FlowContext {
  /** Given where the styles aren't laid onto the tables in the boxes yet. */
  readonly tableStyles?: readonly WordTableStyle[]
}
const contextOf = ({ styles, tableStyles }: WordDocument): BoxContext => ({ styles, tableStyles, view: 'markup' })

/** Whether a block holds text boxes that grow: nearly none does, and all are asked each time. */
const growing = new WeakMap<WordBlock, boolean>()

interface Remembered {
  readonly key: readonly unknown[]
  readonly block: WordBlock
}
const known = new WeakMap<WordBlock, Remembered>()

const grows = ({ textFit, textBlocks, textDirection, rotation }: WordDrawingElement): boolean =>
  textFit === 'resize' && !!textBlocks?.length && !textDirection && !rotation

const holdsGrowing = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) =>
    node.type === 'inlineDrawing' ? node.elements.some(grows) : 'children' in node && holdsGrowing(node.children),
  )

function isGrowing(block: WordBlock): boolean {
  const answer = growing.get(block)
  if (answer !== undefined) return answer
  const found: boolean =
    block.type === 'table'
      ? block.rows.some(({ cells }) => cells.some(({ blocks }) => blocks.some(isGrowing)))
      : block.type === 'paragraph' && holdsGrowing(block.children)
  growing.set(block, found)
  return found
}

/** A block whose text boxes are as high as their texts, where they ask for it. Others stay the same object. */
export function withGrownBoxes(block: WordBlock, context: FlowContext): WordBlock {
  if (!isGrowing(block)) return block
  const key = [context.styles, context.view, currentFontEpoch()]
  const entry = known.get(block)
  if (entry?.key.every((part, index) => part === key[index])) return entry.block
  const grown = block.type === 'table' ? grownTable(block, context) : grownParagraph(block as ParagraphBlock, context)
  known.set(block, { key, block: grown })
  return grown
}

function grownTable(table: TableBlock, context: FlowContext): TableBlock {
  const rows = table.rows.map((row) => {
    if (!row.cells.some(({ blocks }) => blocks.some(isGrowing))) return row
    const cells = row.cells.map((cell) => ({
      ...cell,
      blocks: cell.blocks.map((block) => withGrownBoxes(block, context)),
    }))
    return { ...row, cells }
  })
  return { ...table, rows }
}

function grownParagraph(paragraph: ParagraphBlock, context: FlowContext): ParagraphBlock {
  const heights: number[] = []
  const children = grownNodes(paragraph.children, context, heights)
  if (heights.length === 0) return paragraph
  return rememberPiece(paragraph, `grown ${heights.join(' ')}`, () => ({ ...paragraph, children }))
}

const grownNodes = (nodes: readonly InlineNode[], context: FlowContext, heights: number[]): readonly InlineNode[] =>
  nodes.map((node): InlineNode => {
    if (node.type === 'inlineDrawing') return grownDrawing(node, context, heights)
    if (!('children' in node) || !holdsGrowing(node.children)) return node
    return { ...node, children: grownNodes(node.children, context, heights) } as InlineNode
  })

function grownDrawing(node: DrawingNode, context: BoxContext, heights: number[]): DrawingNode {
  const count = heights.length
  const elements = node.elements.map((element) => {
    if (!grows(element)) return element
    const height = heightOfText(element, context)
    if (height <= element.height + 1) return element
    heights.push(height)
    return { ...element, height }
  })
  if (heights.length === count) return node
  const grown = bottomOf(elements) - bottomOf(node.elements)
  return { ...node, elements, heightPx: (node.heightPx ?? bottomOf(node.elements)) + grown }
}

/** A drawing whose text boxes are as high as the screen shows them. */
export const drawingAsShown = (document: WordDocument, node: DrawingNode): DrawingNode =>
  withLayoutSettings(document.settings, () => grownDrawing(node, contextOf(document), []))

/** A single text box in less room than it is wide: its text takes more lines instead. Nothing where a node is more. */
export function boxInWidth(
  node: DrawingNode,
  widthPx: number,
  context: FlowContext,
): Pick<DrawingNode, 'widthPx' | 'heightPx' | 'elements'> | undefined {
  const [element, ...others] = node.elements
  const isBox = others.length === 0 && !!element?.textBlocks?.length && !element.textDirection && !element.rotation
  if (!isBox || node.advancedObject) return undefined
  const width = element.width - ((node.widthPx ?? element.width) - widthPx)
  const height = Math.max(element.height, heightOfText({ ...element, width }, context))
  const heightPx = (node.heightPx ?? element.height) + height - element.height
  return { widthPx, heightPx, elements: [{ ...element, width, height }] }
}

/** How wide the text of a box is. */
export function widthOfText(element: WordDrawingElement, { styles }: FlowContext): number {
  const { right, left } = textMarginsOf(element)
  const around = sidesAroundText(element, styles) ?? { right: 0, left: 0 }
  return Math.max(1, element.width - left - right - around.left - around.right)
}

/** How high a text box has to be for its text. */
function heightOfText(element: WordDrawingElement, { tableStyles, ...context }: BoxContext): number {
  const { textBlocks = [], height } = element
  const { blocks } = tableStyles
    ? projectDocumentTableStyles({ blocks: textBlocks, tableStyles })
    : { blocks: textBlocks }
  const { top, bottom } = textMarginsOf(element)
  const around = sidesAroundText(element, context.styles) ?? { top: 0, bottom: 0 }
  const needed = contentHeight(blocks, widthOfText(element, context), context) + top + bottom
  // The text area keeps its share of a higher shape.
  const share = height > 0 ? 1 - (around.top + around.bottom) / height : 1
  return Math.ceil(needed / Math.max(0.1, share))
}

/** How many empty paragraphs end a text, after its first one. Nobody misses them where they are cut off. */
const emptyAtEnd = ({ textBlocks = [] }: WordDrawingElement): number => {
  const last = textBlocks.findLastIndex((block) => block.type !== 'paragraph' || !isEmptyInlines(block.children))
  return textBlocks.length - 1 - Math.max(0, last)
}

/** Other programs need a little more or less room for the same text. */
const ABOUT = 4

/**
 * Whether a text box grows with its text (`textFit`) after it got another text or size. One with room left doesn't, since
 * other programs would make it as low as its text. What was cut off before stays so.
 */
export function textFitAfter(
  document: WordDocument,
  before: WordDrawingElement,
  after: WordDrawingElement,
): string | undefined {
  const { textFit, shapeType = '', textDirection, rotation } = before
  const isBox =
    /^(?:rect(?:angle)?|round(?:Rect|edRectangle))$/.test(shapeType) &&
    !textDirection &&
    !rotation &&
    textFit !== 'shrink'
  if (!isBox || !after.textBlocks?.length) return textFit
  return withLayoutSettings(document.settings, () => {
    const context = contextOf(document)
    if (textFit === 'resize') return heightOfText(after, context) > after.height - ABOUT ? textFit : undefined
    // Nothing is cut off before the whole box is full, round corners included.
    const unseen = emptyAtEnd(before)
    const isCut = (box: WordDrawingElement) => {
      const { textBlocks = [], height } = box
      const seen = textBlocks.slice(0, textBlocks.length - Math.min(unseen, emptyAtEnd(box)))
      return heightOfText({ ...box, textBlocks: seen, shapeType: 'rect' }, context) > height + 1
    }
    return isCut(after) && !isCut(before) ? 'resize' : textFit
  })
}

const isPainted = ({ fill = 'none', fillGradient, stroke = 'none' }: WordDrawingElement): boolean =>
  fillGradient !== undefined || fill !== 'none' || stroke !== 'none'

/**
 * Texts of other editors may need a little more room here: their boxes grow with them. Painted ones among others keep their
 * size, or they would cover these. Outlines that leave room around a text already need no more.
 */
export function withRoomForTexts(document: WordDocument, node: DrawingNode): DrawingNode {
  const { elements } = node
  const isLow = (element: WordDrawingElement): boolean => {
    const { shapeType = '', customGeometry, textBlocks, textDirection, rotation } = element
    const isBox = /^(?:rect(?:angle)?|textBox)$/.test(shapeType) && !customGeometry && !textDirection && !rotation
    if (!isBox || !textBlocks?.length || (elements.length > 1 && isPainted(element))) return false
    return heightOfText(element, contextOf(document)) > element.height + 1
  }
  return withLayoutSettings(document.settings, () => ({
    ...node,
    elements: elements.map((element) => {
      if (isLow(element)) return { ...element, textFit: 'resize' }
      const isNarrow = !element.textMargins && element.textBlocks?.length && outlineSides(element)
      return isNarrow ? { ...element, textMargins: marginsOfNewShape(element) } : element
    }),
  }))
}

const bottomOf = (elements: readonly WordDrawingElement[]): number =>
  Math.max(...elements.map(({ y, height }) => y + height))
