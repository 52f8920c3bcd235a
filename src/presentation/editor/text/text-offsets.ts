import { isBefore, type TextPoint, type TextRange } from './text-dom'

/*
 * Participants name a place in a text by one number: letters from its beginning, with one for the end of each paragraph.
 */

export const offsetOfPoint = (paragraphs: readonly string[], { paragraph, offset }: TextPoint): number =>
  paragraphs.slice(0, paragraph).reduce((sum, { length }) => sum + length + 1, offset)

/** The nearest place, for a text that has become shorter. */
export function pointAtOffset(paragraphs: readonly string[], offset: number): TextPoint {
  let left = Math.max(0, offset)
  for (const [paragraph, { length }] of paragraphs.entries()) {
    if (left <= length) return { paragraph, offset: left }
    left -= length + 1
  }
  return { paragraph: Math.max(0, paragraphs.length - 1), offset: paragraphs.at(-1)?.length ?? 0 }
}

export function rangeAtOffsets(paragraphs: readonly string[], anchor: number, focus: number): TextRange {
  const [from, to] = [pointAtOffset(paragraphs, anchor), pointAtOffset(paragraphs, focus)]
  return isBefore(to, from) ? { from: to, to: from } : { from, to }
}
