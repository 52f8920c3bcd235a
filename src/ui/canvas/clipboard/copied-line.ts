/** A line of text on a page that isn't set anew, and the box that it fills, also where only a part of it is copied. */
export interface CopiedLine {
  readonly text: string
  readonly box: { readonly left: number; readonly right: number; readonly top: number; readonly height: number }
  /** Some of its parts stand far from one another, as in a row of a table. */
  readonly isRow?: boolean
  /** Where more than a blank is between them. A line without them is one part. */
  readonly parts?: readonly LinePart[]
}

export interface LinePart {
  readonly text: string
  readonly left: number
  readonly right: number
  readonly top: number
  readonly height: number
}

export const ITEM_MARK = String.raw`^\s*(?:[•▪◦●■*–—-]|\(?(?:\d{1,3}|\p{L})[.)])`
const IS_ITEM_MARK = new RegExp(String.raw`${ITEM_MARK}\s*$`, 'u')
export const IDEOGRAPH = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

export const partsOf = ({ text, box, parts }: CopiedLine): readonly LinePart[] => parts ?? [{ text, ...box }]

/** A line with one more piece, which stands to the right of the others. */
export function lineWith(line: CopiedLine | undefined, { text, box }: CopiedLine): CopiedLine {
  if (!line) return { text, box }
  const words = line.text + text
  // A blank has no place of its own: it fills the room before the next piece.
  if (!text.trim()) return { ...line, parts: partsOf(line), text: words }
  if (!line.text.trim()) return { text: words, box }
  const gap = box.left - line.box.right
  const isFar = gap > 1.5 * line.box.height && !IS_ITEM_MARK.test(line.text)
  const sides = { left: Math.min(line.box.left, box.left), right: Math.max(line.box.right, box.right) }
  const known = partsOf(line)
  const last = known.at(-1)!
  const hasBlank = /\s$/.test(line.text) && !/\s$/.test(last.text)
  const top = Math.min(last.top, box.top)
  const longer = {
    text: `${last.text}${hasBlank ? ' ' : ''}${text}`,
    left: Math.min(last.left, box.left),
    right: Math.max(last.right, box.right),
    top,
    height: Math.max(last.top + last.height, box.top + box.height) - top,
  }
  // Figures of neighbouring columns may nearly touch.
  const isApart = isFar || (gap > 0.5 * line.box.height && !IS_ITEM_MARK.test(line.text))
  const parts = isApart ? [...known, { text, ...box }] : [...known.slice(0, -1), longer]
  return { text: words, box: { ...line.box, ...sides }, parts, ...((isFar || line.isRow) && { isRow: true }) }
}

/** Commas and full stops among Han characters, which bring their own room. */
const WIDE_MARK = /[\u3001-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]/

/** Words that were cut at the end of a line are whole. */
export function joined(text: string, next: string): string {
  const before = text.trimEnd()
  const after = next.trimStart()
  if (/\p{Ll}[-\u00ad\u2010]$/u.test(before) && /^\p{Ll}/u.test(after)) return before.slice(0, -1) + after
  const [last, first] = [before.at(-1) ?? '', after[0] ?? '']
  const runsOn =
    /[-\u2010/]$/.test(before) || (IDEOGRAPH.test(last) && IDEOGRAPH.test(first)) || WIDE_MARK.test(last + first)
  return before + (runsOn ? '' : ' ') + after
}
