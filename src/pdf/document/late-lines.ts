import type { PdfTextItem } from './text-blocks'

interface Line<Item> {
  readonly items: Item[]
  /** In the file's own units, which count upwards. Lines that don't run across the page have no box. */
  readonly box:
    | { readonly left: number; readonly right: number; readonly base: number; readonly size: number }
    | undefined
  /** Where its words begin behind wide room. */
  readonly starts: readonly number[]
}

/** Between the rows around a cell, in sizes of its letters: elsewhere whole lists stand. */
const MOST_ROOM = 9
/** Of maps and plans, whose words have no order. */
const MOST_LINES = 1500

function lineOf<Item extends PdfTextItem>(items: Item[]): Line<Item> {
  const seen = items.filter(({ str }) => str.trim())
  const isAcross = seen.every(({ transform: [a = 0, b = 0] }) => a > 0 && Math.abs(b) < 0.01 * a)
  if (seen.length === 0 || !isAcross) return { items, box: undefined, starts: [] }
  const left = Math.min(...seen.map(({ transform }) => transform[4]!))
  const right = Math.max(...seen.map(({ transform, width }) => transform[4]! + width))
  const size = Math.max(...seen.map(({ transform }) => transform[0]!))
  const ends = seen.map(({ transform, width }) => transform[4]! + width)
  const starts = seen.map(({ transform }) => transform[4]!).filter((x, index) => !(x - ends[index - 1]! < size))
  return { items, box: { left, right, size, base: seen[0]!.transform[5]! }, starts }
}

/** 1 where the first line stands above the second with letters over its letters, -1 below it, 0 where neither is so. */
function order({ box: one }: Line<unknown>, { box: other }: Line<unknown>): number {
  if (!one || !other || one.left >= other.right || other.left >= one.right) return 0
  const step = (one.base - other.base) / Math.max(one.size, other.size)
  return Math.abs(step) < 0.9 ? 0 : Math.sign(step)
}

/** Whether a line begins exactly below or above words of another, as the cells of a column do. */
const isAligned = ({ box }: Line<unknown>, { starts }: Line<unknown>): boolean =>
  starts.some((start) => Math.abs(start - box!.left) < 0.1 * box!.size)

const isCellBetween = (line: Line<unknown>, above: Line<unknown>, below: Line<unknown>): boolean =>
  isAligned(line, above) && isAligned(line, below) && above.box!.base - below.box!.base < MOST_ROOM * line.box!.size

/**
 * The lines of a page in the order of reading. Spreadsheets draw cells of several lines, or letters, after all others, so
 * that nobody could select them with their table: these come back between the cells above and below.
 */
export function withLateLines<Item extends PdfTextItem>(items: readonly Item[]): Item[] {
  const lines: Line<Item>[] = []
  let own: Item[] = []
  for (const [index, item] of items.entries()) {
    const isLast = index === items.length - 1
    own.push(isLast ? { ...item, hasEOL: true } : item)
    if (!item.hasEOL && !isLast) continue
    lines.push(lineOf(own))
    own = []
  }
  if (lines.length > MOST_LINES) return [...items]
  const placed: Line<Item>[] = []
  let lowest = Infinity
  for (const line of lines) {
    const { base = -Infinity, size = 0 } = line.box ?? {}
    const next = base > lowest ? placed.findIndex((one) => order(line, one) > 0) : -1
    const above = placed.findLastIndex((one) => order(line, one) < 0)
    if (above >= 0 && above < next && isCellBetween(line, placed[above]!, placed[next]!)) {
      // Before the other cells of its row.
      const beside = placed.findIndex(({ box }, index) => index > above && box && box.base < base + size / 2)
      placed.splice(beside, 0, line)
    } else placed.push(line)
    lowest = Math.min(lowest, line.box ? base : Infinity)
  }
  return placed.flatMap((line) => line.items)
}
