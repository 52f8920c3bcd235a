/** How the names along an axis are written so that none lies over its neighbour. Lengths are units of the drawing. */
export interface CategoryNames {
  readonly lines: readonly (readonly string[])[]
  /** Every so many categories has a name. */
  readonly skip: number
  readonly isAngled: boolean
  /** From the first baseline to the end of the last line. */
  readonly depth: number
}

/** The width of a letter, as a share of its size. */
const LETTER = 0.52
const LINE = 1.15
const MOST_LINES = 3
/** What slanting names may take under a plot. */
const MOST_DEPTH = 13

const widthOf = (text: string, size: number): number => text.length * size * LETTER

/** Names in full when they fit, else in several lines, else at an angle; dates and numbers leave some out. */
export function fitCategoryNames(
  texts: readonly string[],
  size: number,
  gap: number,
  skip = 1,
  /** Under the first line. */
  room = MOST_DEPTH,
): CategoryNames {
  const step = gap * skip
  const single = (every: number): CategoryNames => ({
    lines: texts.map((text) => [text]),
    skip: every,
    isAngled: false,
    depth: 0,
  })
  const widest = Math.max(...texts.map((text) => widthOf(text, size))) + 1
  if (widest <= step) return single(skip)
  if (texts.some((text) => /\p{L}{2}/u.test(text))) {
    const lines = texts.map((text) => wrapped(text, (line) => widthOf(line, size) + 0.8 <= step))
    const most = Math.max(...lines.map(({ length }) => length))
    const fits = lines.every((parts) => parts.every((part) => widthOf(part, size) + 0.8 <= step))
    const depth = (most - 1) * LINE * size
    if (fits && most <= MOST_LINES && depth <= room) return { lines, skip, isAngled: false, depth }
    const letters = Math.floor(Math.min(room, MOST_DEPTH) / (0.71 * size * LETTER))
    if (step >= 1.3 * size && letters >= 8) {
      const cut = texts.map((text) => [text.length > letters ? `${text.slice(0, letters - 1)}…` : text])
      const longest = Math.max(...cut.map(([text]) => widthOf(text!, size)))
      return { lines: cut, skip, isAngled: true, depth: 0.71 * longest }
    }
  }
  return single(Math.max(skip, Math.ceil(widest / gap)))
}

/** Each line takes as many words as fit. */
function wrapped(text: string, fits: (line: string) => boolean): string[] {
  const lines: string[] = []
  for (const word of text.split(/\s+/)) {
    const longer = lines.length > 0 ? `${lines.at(-1)} ${word}` : word
    if (lines.length > 0 && fits(longer)) lines[lines.length - 1] = longer
    else lines.push(word)
  }
  return lines
}

export const lineHeight = (size: number): number => LINE * size
