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
/** With so many of its letters a name at an angle says more than its first words. */
const MANY_LETTERS = 8
const FEWEST_LETTERS = 5

const widthOf = (text: string, size: number): number => text.length * size * LETTER

/** Names in full when they fit, else in several lines, at an angle or cut; dates and numbers leave some out. */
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
    const hasRoom = (line: string) => widthOf(line, size) + 0.8 <= step
    const lines = texts.map((text) => wrapped(text, hasRoom))
    const most = Math.max(...lines.map(({ length }) => length))
    const fits = lines.every((parts) => parts.every(hasRoom))
    const shown = Math.min(MOST_LINES, 1 + Math.floor(room / (LINE * size)))
    if (fits && most <= shown) return { lines, skip, isAngled: false, depth: (most - 1) * LINE * size }
    const letters = step < 1.3 * size ? 0 : Math.floor(Math.min(room, MOST_DEPTH) / (0.71 * size * LETTER))
    if (fits && shown > 1 && letters < MANY_LETTERS) {
      const begun = lines.map((parts) => (parts.length > shown ? cutAfter(parts, shown, hasRoom) : parts))
      return { lines: begun, skip, isAngled: false, depth: (shown - 1) * LINE * size }
    }
    if (letters >= FEWEST_LETTERS) {
      const cut = texts.map((text) => [text.length > letters ? `${text.slice(0, letters - 1)}…` : text])
      const longest = Math.max(...cut.map(([text]) => widthOf(text!, size)))
      return { lines: cut, skip, isAngled: true, depth: 0.71 * longest }
    }
  }
  return single(Math.max(skip, Math.ceil(widest / gap)))
}

function cutAfter(lines: readonly string[], count: number, hasRoom: (line: string) => boolean): string[] {
  const last = `${lines[count - 1]!}…`
  return [...lines.slice(0, count - 1), hasRoom(last) ? last : last.replace(/.…$/su, '…')]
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
