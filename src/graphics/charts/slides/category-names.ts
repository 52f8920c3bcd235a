import type { RenderTextStyle } from '../model/render-chart'
import { lettersIn, textWidth, truncateChartText, widestOf } from './text-width'

/** How the names along an axis are written so that none lies over its neighbour. Lengths are units of the drawing. */
export interface CategoryNames {
  readonly lines: readonly (readonly string[])[]
  /** Every so many categories has a name. */
  readonly skip: number
  /** By so many degrees they are turned to the left. */
  readonly angle: 0 | 45 | 90
  /** From the first baseline to the end of the last line. */
  readonly depth: number
}

const LINE = 1.15
const MOST_LINES = 3
/** What names may take under a plot, which becomes lower for them. */
const MOST_DEPTH = 19
/** With so many of its letters a name at an angle says more than its first words. */
const MANY_LETTERS = 8
const FEWEST_LETTERS = 5
/** Of a name's width at an angle. */
const SLOPE = 0.71

/** Names in full when they fit, else in several lines, at an angle, upright or cut; only where no name has room, some are left out. */
export function fitCategoryNames(
  texts: readonly string[],
  size: number,
  look: RenderTextStyle | undefined,
  gap: number,
  skip = 1,
  /** Under the first line. */
  room = MOST_DEPTH,
): CategoryNames {
  const step = gap * skip
  const single = (every: number): CategoryNames => ({
    lines: texts.map((text) => [text]),
    skip: every,
    angle: 0,
    depth: 0,
  })
  const widest = widestOf(texts, size, look)
  if (widest + 1 <= step) return single(skip)
  const areWords = texts.some((text) => /\p{L}{2}/u.test(text))
  const hasRoom = (line: string) => textWidth(line, size, look) + 0.8 <= step
  const lines = areWords ? texts.map((text) => wrapped(text, hasRoom)) : []
  const most = Math.max(...lines.map(({ length }) => length))
  const fits = areWords && lines.every((parts) => parts.every(hasRoom))
  const shown = Math.min(MOST_LINES, 1 + Math.floor(room / (LINE * size)))
  if (fits && most <= shown) return { lines, skip, angle: 0, depth: (most - 1) * LINE * size }
  // Between narrow columns there is room for upright names only.
  const angle = step < 1.3 * size ? 90 : 45
  const slope = angle === 90 ? 1 : SLOPE
  const slanted = step < size ? 0 : Math.min(room, MOST_DEPTH) / slope
  const letters = lettersIn(slanted, size, look)
  if (fits && shown > 1 && letters < MANY_LETTERS) {
    const begun = lines.map((parts) => (parts.length > shown ? cutAfter(parts, shown, hasRoom) : parts))
    return { lines: begun, skip, angle: 0, depth: (shown - 1) * LINE * size }
  }
  if (widest <= slanted || (areWords && letters >= FEWEST_LETTERS)) {
    const cut = texts.map((text) => [truncateChartText(text, letters, '…')])
    const longest = widestOf(cut.flat(), size, look)
    return { lines: cut, skip, angle, depth: slope * longest }
  }
  return single(Math.max(skip, Math.ceil((widest + 1) / gap)))
}

function cutAfter(lines: readonly string[], count: number, hasRoom: (line: string) => boolean): string[] {
  const last = `${lines[count - 1]!}…`
  return [...lines.slice(0, count - 1), hasRoom(last) ? last : last.replace(/.…$/su, '…')]
}

/** Each line takes as many words as fit. Scripts without spaces may break anywhere but before a mark. */
function wrapped(text: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = []
  for (const word of text.match(/\s*(?:[\u2e80-\uffef][\u3001\u3002\uff01-\uff1f]*|[^\s\u2e80-\uffef]+)/g) ?? [text]) {
    const longer = `${lines.at(-1) ?? ''}${word}`
    if (lines.length > 0 && fits(longer)) lines[lines.length - 1] = longer
    else lines.push(word.trim())
  }
  return lines
}

export const lineHeight = (size: number): number => LINE * size
