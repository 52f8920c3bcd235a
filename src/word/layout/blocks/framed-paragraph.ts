import { type ParagraphBlock, resolveParagraphFormats, type WordBlock } from '@/word/model'
import { type FlowContext, paragraphBox } from './paragraph-lines'
import { rememberPiece } from './paragraph-piece'
import { LEAST_BESIDE } from '../lines/exclusions'
import type { Exclusion, LayoutPiece } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { blockContentBounds } from '../tables/content-bounds'

export interface FramedParagraph {
  readonly piece: LayoutPiece<ParagraphBlock>
  readonly height: number
  /** What the text that follows flows around, from where the frame begins. */
  readonly exclusion: Exclusion
}

/** A frame is as high as some lines beside it, which the page and the file round differently. Pixels. */
const ROUNDING = 2

/**
 * Where a paragraph stands that has text beside it, such as a drop capital. Nothing for those that stand in the text's own
 * order: frames that the page places, and those that leave no room beside them.
 */
export function framedParagraph(
  paragraph: LayoutPiece<ParagraphBlock>,
  column: number,
  context: FlowContext,
  gridPitch?: number,
): FramedParagraph | undefined {
  const { __frame: frame, __layoutContinuation: isContinued } = paragraph
  if (!frame || isContinued) return undefined
  const { 'w:wrap': wrap = 'around', 'w:dropCap': dropCap = 'none', 'w:vAnchor': anchor = 'page' } = frame
  const isCapital = dropCap === 'drop'
  const isBeside = isCapital || (dropCap === 'none' && anchor === 'text' && frame['w:yAlign'] !== 'inline')
  if (!isBeside || wrap === 'none' || wrap === 'notBeside') return undefined
  const lengthOf = (name: string) => pointsToPx((Number(frame[name]) || 0) / 20)
  const width = Math.min(column, lengthOf('w:w') || Math.ceil(blockContentBounds(paragraph, context.styles).max))
  const share = { center: 0.5, right: 1, outside: 1 }[frame['w:xAlign'] ?? '']
  const start = share === undefined ? Math.max(0, lengthOf('w:x')) : share * (column - width)
  const after = column - start - width
  const isLeft = start <= after
  const distance = lengthOf('w:hSpace')
  if ((isLeft ? after : start) - distance < LEAST_BESIDE) return undefined
  const side = isLeft ? 'left' : 'right'
  const offset = isLeft ? start : after
  const { spaceAfterPt } = resolveParagraphFormats(context.styles, paragraph).paragraphFormat
  const height = Math.max(
    paragraphBox(paragraph, width, context, gridPitch).height,
    frame['w:hRule'] === 'exact' ? 0 : lengthOf('w:h'),
  )
  const below = isCapital ? -ROUNDING : pointsToPx(spaceAfterPt)
  const placed = { side, offset, width, distance, below } as const
  return {
    piece: rememberPiece(paragraph, `framed ${JSON.stringify(placed)}`, () => ({
      ...paragraph,
      __layoutPageTableFloatSide: side,
      __layoutFrame: placed,
    })),
    height,
    exclusion: { side, top: 0, bottom: height + below, width: offset + width + distance },
  }
}

/** The blocks of a cell as they are drawn there: framed paragraphs may have the text beside them. */
export const withFramesBeside = (
  blocks: readonly WordBlock[],
  width: number,
  context: FlowContext,
): readonly WordBlock[] =>
  blocks.some((block) => block.type === 'paragraph' && block.__frame)
    ? blocks.map((block) => (block.type === 'paragraph' && framedParagraph(block, width, context)?.piece) || block)
    : blocks
