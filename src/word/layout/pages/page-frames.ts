import {
  createParagraph,
  type DrawingNode,
  type ObjectPlacement,
  type ParagraphBlock,
  type WordBlock,
} from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { pointsToPx } from '../rules/lengths'
import { blockContentBounds } from '../tables/content-bounds'
import { contentHeight } from '../tables/row-heights'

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

function boxOf(frame: Frame, blocks: readonly ParagraphBlock[], column: number, context: FlowContext): DrawingNode {
  const lengthOf = (name: string) => pointsToPx((Number(frame[name]) || 0) / 20)
  const content = () => Math.max(...blocks.map((block) => blockContentBounds(block, context.styles).max))
  const width = lengthOf('w:w') || Math.min(column, Math.ceil(content()))
  const textBlocks = blocks.map((block) => {
    const { __frame: _, ...own } = block
    return own
  })
  const height = Math.max(lengthOf('w:h'), frame['w:hRule'] === 'exact' ? 0 : contentHeight(textBlocks, width, context))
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
