import {
  createParagraph,
  type DrawingNode,
  type ObjectPlacement,
  type ParagraphBlock,
  type WordBlock,
  type WordSection,
} from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { rememberPiece } from '../blocks/paragraph-piece'
import type { PageGeometry } from '../page'
import type { LayoutPiece } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { blockContentBounds } from '../tables/content-bounds'
import { contentHeight, stackBlocks } from '../tables/row-heights'

type Frame = NonNullable<ParagraphBlock['__frame']>

const framed = (block: WordBlock | undefined): Frame | undefined => {
  const frame = block?.type === 'paragraph' ? block.__frame : undefined
  const { 'w:vAnchor': anchor = 'page', 'w:dropCap': dropCap = 'none' } = frame ?? {}
  return anchor === 'text' || dropCap !== 'none' ? undefined : frame
}
const NO_MARGINS = { top: 0, right: 0, bottom: 0, left: 0 }
const BOX = {
  kind: 'shape',
  x: 0,
  y: 0,
  fill: 'none',
  stroke: 'none',
  strokeWidth: 0,
  verticalAlignment: 'top',
  textMargins: NO_MARGINS,
} as const
const WRAPS: Readonly<Record<string, ObjectPlacement['wrap']>> = { notBeside: 'topBottom', none: 'inFrontText' }

const lengthsOf = (frame: Frame) => (name: string) => pointsToPx((Number(frame[name]) || 0) / 20)

/** What paragraphs need that stand in a frame together, and their texts by themselves. */
function contentOf(frame: Frame, blocks: readonly ParagraphBlock[], column: number, context: FlowContext) {
  const lengthOf = lengthsOf(frame)
  const content = () => Math.max(...blocks.map((block) => blockContentBounds(block, context.styles).max))
  const width = lengthOf('w:w') || Math.min(column, Math.ceil(content()))
  const textBlocks = blocks.map((block) => {
    const { __frame: _, ...own } = block
    return own
  })
  const height = Math.max(lengthOf('w:h'), frame['w:hRule'] === 'exact' ? 0 : contentHeight(textBlocks, width, context))
  return { width, height, textBlocks }
}

function boxOf(frame: Frame, blocks: readonly ParagraphBlock[], column: number, context: FlowContext): DrawingNode {
  const lengthOf = lengthsOf(frame)
  const { width, height, textBlocks } = contentOf(frame, blocks, column, context)
  const [beside, above] = [lengthOf('w:hSpace'), lengthOf('w:vSpace')]
  const anchorOf = (name: string) => (frame[name] === 'text' ? 'column' : (frame[name] ?? 'page'))
  const placeOf = (anchor: string, align: string, offset: string) => ({
    relativeTo: anchorOf(anchor),
    ...(frame[align] ? { align: frame[align] } : { offsetPx: lengthOf(offset) }),
  })
  const id = `${blocks[0]!.id}-frame`
  const size = { width, height }
  return {
    id,
    type: 'inlineDrawing',
    widthPx: width,
    heightPx: height,
    wrap: WRAPS[frame['w:wrap'] ?? ''] ?? 'square',
    distanceFromTextPx: { top: above, right: beside, bottom: above, left: beside },
    horizontalPosition: placeOf('w:hAnchor', 'w:xAlign', 'w:x'),
    verticalPosition: placeOf('w:vAnchor', 'w:yAlign', 'w:y'),
    elements: [{ ...BOX, ...size, id: `${id}-box`, textBlocks }],
  }
}

/** Paragraphs of a header or footer that have a place of their own on the page, as text boxes there. */
export function withPageFrames(
  blocks: readonly WordBlock[],
  column: number,
  context: FlowContext,
): readonly WordBlock[] {
  if (!blocks.some(framed)) return blocks
  const out: WordBlock[] = []
  let boxes: DrawingNode[] = []
  const anchorIn = (paragraph: ParagraphBlock) => {
    out.push({ ...paragraph, children: [...boxes, ...paragraph.children] })
    boxes = []
  }
  for (let from = 0; from < blocks.length;) {
    const block = blocks[from]!
    const frame = framed(block)
    let to = from + 1
    if (frame) {
      // Neighbours with the same frame stand in it together.
      const key = JSON.stringify(frame)
      while (to < blocks.length && JSON.stringify(framed(blocks[to])) === key) to++
      boxes.push(boxOf(frame, blocks.slice(from, to) as ParagraphBlock[], column, context))
    } else if (boxes.length > 0 && block.type === 'paragraph') anchorIn(block)
    else out.push(block)
    from = to
  }
  if (boxes.length > 0) anchorIn(createParagraph(`${boxes[0]!.id}-anchor`))
  return out
}

const SHARES: Readonly<Record<string, number>> = { center: 0.5, right: 1, bottom: 1, outside: 1 }

export interface FrameOnPage {
  readonly piece: LayoutPiece<ParagraphBlock>
  /** The room that the frame takes from the text, told with its first paragraph. Pixels from the page's top left corner. */
  readonly taken?: { readonly left: number; readonly right: number; readonly top: number; readonly bottom: number }
  /** Text stands only above and below. */
  readonly isBand: boolean
  /** The last paragraph of the document that stands in the same frame. */
  readonly lastIndex: number
}

/** A paragraph that stands at a place of the page, from its edges. */
export const pieceAt = (
  paragraph: LayoutPiece<ParagraphBlock>,
  place: NonNullable<LayoutPiece['__layoutPlace']>,
): LayoutPiece<ParagraphBlock> =>
  rememberPiece(paragraph, `on page ${JSON.stringify(place)}`, () => {
    const { __layoutFrame: _, ...rest } = paragraph
    return { ...rest, __layoutPageTableFloatSide: 'left', __layoutPlace: place }
  })

/**
 * Where a paragraph of the text stands whose frame has a place on the page, as address fields of letters have. Nothing for
 * those that stand in or beside the text.
 */
export function frameOnPage(
  paragraph: LayoutPiece<ParagraphBlock>,
  /** Those of the document, and where it stands among them. */
  { blocks, index }: { readonly blocks: readonly WordBlock[]; readonly index: number },
  {
    section,
    geometry,
    column,
  }: { section: WordSection; geometry: PageGeometry; column: PageGeometry['columns'][number] },
  context: FlowContext,
): FrameOnPage | undefined {
  const frame = framed(paragraph)
  // A frame without a height of its own stands in its line.
  const hasHeight = frame?.['w:yAlign'] ? frame['w:yAlign'] !== 'inline' : Number(frame?.['w:y'] ?? 0) !== 0
  if (!frame || !hasHeight || geometry.isVertical || paragraph.__layoutContinuation) return undefined
  const key = JSON.stringify(frame)
  const isSame = (block: WordBlock | undefined) => JSON.stringify(framed(block)) === key
  let [from, to] = [index, index + 1]
  while (isSame(blocks[from - 1])) from--
  while (isSame(blocks[to])) to++
  const together = blocks.slice(from, to) as ParagraphBlock[]
  const { width, height, textBlocks } = contentOf(frame, together, column.width, context)
  const lengthOf = lengthsOf(frame)
  const { pageWidth, pageHeight } = geometry
  const {
    left: leftMargin = 96,
    right = 96,
    top: above = 96,
    bottom: below = 96,
    gutter = 0,
  } = section.pageMargins ?? {}
  const start = leftMargin + gutter
  const across = {
    page: [0, pageWidth],
    margin: [start, pageWidth - start - right],
    text: [start + column.left, column.width],
  }[frame['w:hAnchor'] ?? 'page'] ?? [0, pageWidth]
  const down = frame['w:vAnchor'] === 'margin' ? [above, pageHeight - above - below] : [0, pageHeight]
  const placeIn = ([edge, room]: readonly number[], size: number, align: string | undefined, offset: string) =>
    edge! + (align ? (SHARES[align] ?? 0) * (room! - size) : lengthOf(offset))
  const left = placeIn(across, width, frame['w:xAlign'], 'w:x')
  const top = placeIn(down, height, frame['w:yAlign'], 'w:y')
  const own = stackBlocks(textBlocks, width, context)[index - from]?.top ?? 0
  const place = { left, top: top + own, right: pageWidth - left - width }
  const { 'w:wrap': wrap } = frame
  const [beside, over] = [lengthOf('w:hSpace'), lengthOf('w:vSpace')]
  return {
    piece: pieceAt(paragraph, place),
    isBand: wrap === 'notBeside',
    lastIndex: to - 1,
    ...(index === from &&
      wrap !== 'none' && {
        taken: { left: left - beside, right: left + width + beside, top: top - over, bottom: top + height + over },
      }),
  }
}
