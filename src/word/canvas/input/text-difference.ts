import type { TextRange, WordPosition } from '@/word/model'

export interface TextDifference {
  /** UTF-16 units before the change. */
  readonly start: number
  readonly removed: string
  readonly inserted: string
}

const isLowSurrogate = (text: string, index: number): boolean => {
  const unit = text.charCodeAt(index)
  return unit >= 0xdc00 && unit <= 0xdfff
}

/** The one stretch in which two versions of a text differ. Characters of two units stay whole. */
export function diffText(before: string, after: string): TextDifference {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let [beforeEnd, afterEnd] = [before.length, after.length]
  while (beforeEnd > start && afterEnd > start && before[beforeEnd - 1] === after[afterEnd - 1]) {
    beforeEnd--
    afterEnd--
  }
  if (start > 0 && (isLowSurrogate(before, start) || isLowSurrogate(after, start))) start--
  if (isLowSurrogate(before, beforeEnd)) beforeEnd++
  if (isLowSurrogate(after, afterEnd)) afterEnd++
  return { start, removed: before.slice(start, beforeEnd), inserted: after.slice(start, afterEnd) }
}

/**
 * Remembers a range while others may change its paragraphs. Calling the answer gives the range as it stands then, or
 * nothing when its own place was changed.
 */
export function captureRangeAcrossEdits(
  range: TextRange,
  blockText: (blockId: string) => string | undefined,
  rangeKey: (range: TextRange) => unknown,
): () => TextRange | undefined {
  const texts = new Map([range.anchor, range.focus].map(({ blockId }) => [blockId, blockText(blockId)]))
  const key = rangeKey(range)
  const move = (position: WordPosition): WordPosition | undefined => {
    const [before, after] = [texts.get(position.blockId), blockText(position.blockId)]
    if (before === undefined || after === undefined) return undefined
    if (before === after) return position
    const { start, removed, inserted } = diffText(before, after)
    const end = start + removed.length
    if (position.offset < start) return position
    if (position.offset > end || (position.offset === end && removed !== '')) {
      return { ...position, offset: position.offset + inserted.length - removed.length }
    }
    return undefined
  }
  return () => {
    const [anchor, focus] = [move(range.anchor), move(range.focus)]
    if (!anchor || !focus) return undefined
    const moved = { anchor, focus }
    return rangeKey(moved) === key ? moved : undefined
  }
}
