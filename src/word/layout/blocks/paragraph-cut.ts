import { type ParagraphBlock, resolveParagraphFormats } from '@/word/model'
import type { LayoutPiece } from '../piece'
import type { FlowContext, ParagraphBox } from './paragraph-lines'

/** Heights that differ by less are equal. */
export const FIT_TOLERANCE = 0.1

/** How many lines of a paragraph must at least stay together at a cut. */
export function linesKeptTogether(paragraph: ParagraphBlock, { styles }: FlowContext): number {
  return resolveParagraphFormats(styles, paragraph).paragraphFormat.widowControl === false ? 1 : 2
}

/**
 * How many lines of a paragraph stand within a height; nothing when it can't be cut there. No single line is left on
 * either side unless the paragraph allows it.
 */
export function linesWithin(
  paragraph: LayoutPiece<ParagraphBlock>,
  { lines }: ParagraphBox,
  available: number,
  context: FlowContext,
  isFree = false,
): number | undefined {
  const { paragraphFormat: format } = resolveParagraphFormats(context.styles, paragraph)
  if (format.keepLinesTogether && !isFree) return undefined
  let count = 0
  for (let height = 0; count < lines.length; count++) {
    height += lines[count]!.height
    if (height > available + FIT_TOLERANCE) break
  }
  const together = isFree ? 1 : linesKeptTogether(paragraph, context)
  // A piece that goes on from the page before has had its first lines there.
  const least = paragraph.__layoutContinuation ? 1 : together
  count = Math.min(count, lines.length - together)
  return count >= least ? count : undefined
}
