import { RIGHT_TO_LEFT } from '@/text/scripts'
import type { PdfTextItem } from './text-blocks'

/** How far a piece may stand from the end of the one before, in sizes of their letters. */
const NEAR = 0.5

const isBlank = ({ str }: PdfTextItem): boolean => str !== '' && str.trim() === ''
const isTurned = ({ str, dir }: PdfTextItem): boolean => dir === 'rtl' && RIGHT_TO_LEFT.test(str)

/** How far along its line a piece begins behind the start of another, and how far above or below it. */
function distance(from: PdfTextItem, { transform }: PdfTextItem) {
  const [a = 1, b = 0, , , x = 0, y = 0] = from.transform
  const size = Math.hypot(a, b) || 1
  const [across, down] = [transform[4]! - x, transform[5]! - y]
  return { along: (across * a + down * b) / size, aside: Math.abs(down * a - across * b) / size, size }
}

/** Whether a piece begins on the same line where another ends. */
function follows(before: PdfTextItem, item: PdfTextItem): boolean {
  const { along, aside, size } = distance(before, item)
  return !before.hasEOL && Math.abs(along - before.width) < NEAR * size && aside < 0.1 * size
}

/**
 * Lines from right to left that the file draws from the left, in pieces where words stand far apart or are lengthened: each
 * in one piece, with its words in the order of reading.
 */
export function joinTurnedPieces<Item extends PdfTextItem>(items: readonly Item[]): Item[] {
  const joined: Item[] = []
  for (let index = 0; index < items.length; index++) {
    const first = items[index]!
    let end = index
    if (isTurned(first)) {
      for (let at = index + 1; at < items.length && follows(items[at - 1]!, items[at]!); at++) {
        const item = items[at]!
        if (isTurned(item) && item.fontName === first.fontName) end = at
        else if (!isBlank(item)) break
      }
    }
    const last = items[end]!
    const str = items.slice(index, end + 1).reduceRight((text, item) => text + item.str, '')
    const width = distance(first, last).along + last.width
    joined.push(end > index ? { ...first, str, width, hasEOL: last.hasEOL } : first)
    index = end
  }
  return joined
}
