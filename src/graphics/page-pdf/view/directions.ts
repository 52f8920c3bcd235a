const RIGHT_TO_LEFT = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufeff'
const LEFT_TO_RIGHT = `(?![${RIGHT_TO_LEFT}])[\\p{L}\\p{N}]`

const HOLDS_RIGHT_TO_LEFT = new RegExp(`[${RIGHT_TO_LEFT}]`)
/** Letters of one direction; what stands between them counts by itself. */
const PARTS = new RegExp(
  `[${RIGHT_TO_LEFT}]+|${LEFT_TO_RIGHT}(?:[^${RIGHT_TO_LEFT}\\s]*${LEFT_TO_RIGHT})?\\p{M}*|[^]`,
  'gu',
)

/** How words are cut where letters of both directions may meet; nothing elsewhere. */
export const directionParts = (text: string, { direction }: CSSStyleDeclaration): RegExp | undefined =>
  direction === 'rtl' || HOLDS_RIGHT_TO_LEFT.test(text) ? PARTS : undefined

const PAIRS = '()[]{}<>«»‹›≤≥'
const MIRRORED: ReadonlyMap<string, string> = new Map(
  Array.from(PAIRS, (character, at) => [character, PAIRS[at ^ 1]!] as const),
)

/** A bracket as it is drawn: the other way round where the text runs from right to left. */
export function drawnBracket(node: Text, index: number, { direction }: CSSStyleDeclaration): string {
  const character = node.data[index]!
  const mirrored = MIRRORED.get(character)
  if (!mirrored) return character
  const range = document.createRange()
  const boxOf = (at: number) => {
    range.setStart(node, at)
    range.setEnd(node, at + 1)
    return range.getBoundingClientRect()
  }
  const own = boxOf(index)
  const isBeside = ({ top, width }: DOMRect) => width > 0 && Math.abs(top - own.top) < own.height / 2
  const next = index + 1 < node.length ? boxOf(index + 1) : undefined
  if (next && isBeside(next)) return next.left < own.left ? mirrored : character
  const last = index > 0 ? boxOf(index - 1) : undefined
  if (last && isBeside(last)) return last.left > own.left ? mirrored : character
  return direction === 'rtl' ? mirrored : character
}
