import { isEqual } from '@/schema'
import { changeAfter, type TextChange, wordChangesBetween } from './text-merge'

/** Others may write within or beside what is changed, but not replace it. */
const collide = (mine: TextChange, theirs: TextChange) =>
  theirs.end > theirs.start &&
  (mine.end > mine.start
    ? mine.start < theirs.end && theirs.start < mine.end
    : theirs.start < mine.start && mine.start < theirs.end)

/** Signs that no text has. */
const [FIRST_SIGN, LAST_SIGN] = [0xe000, 0xf8ff]

/**
 * The letters of `now` with what leads from `from` to `to`, when both came from `from`. A letter is whatever `keyOf`
 * tells apart: one with its look, a picture, the end of a line. Nothing when the two have changed the same letters, unless
 * `keepsBoth`: then all that either has written stays.
 */
export function lettersBeside<Letter>(
  from: readonly Letter[],
  to: readonly Letter[],
  now: readonly Letter[],
  keyOf: (letter: Letter) => string,
  { keepsBoth = false }: { readonly keepsBoth?: boolean } = {},
): readonly Letter[] | undefined {
  const signs = new Map<string, string>()
  const known = new Map<string, Letter>()
  // With a sign for each kind of letter, the lists can be compared as texts.
  const [old, next, present] = [from, to, now].map((letters) =>
    letters
      .map((letter) => {
        const key = keyOf(letter)
        const sign = signs.get(key) ?? String.fromCharCode(FIRST_SIGN + signs.size)
        signs.set(key, sign)
        known.set(sign, letter)
        return sign
      })
      .join(''),
  ) as [string, string, string]
  if (signs.size > LAST_SIGN - FIRST_SIGN) return undefined
  const gaps = new Set([...signs].flatMap(([key, sign]) => (/^\s|\s$/.test(key) ? [sign] : [])))
  const isGap = (sign: string) => gaps.has(sign)
  const mine = wordChangesBetween(old, next, isGap)
  const theirs = wordChangesBetween(old, present, isGap)
  if (!keepsBoth && mine.some((one) => theirs.some((other) => collide(one, other)))) return undefined
  const letters = [...now]
  // From the end, where both lists end alike.
  let behind = old.length - next.length
  for (const change of mine.toReversed()) {
    const { start, end, text } = changeAfter(change, theirs)
    const [last, { length }] = [change.end - behind, change.text]
    const theirsWithin = Array.from(text.slice(length), (sign) => known.get(sign)!)
    letters.splice(start, end - start, ...to.slice(last - length, last), ...theirsWithin)
    behind -= change.end - change.start - length
  }
  return letters
}

/** A letter, or what stands as one in a text, with its look. */
export interface StyledLetter<Style extends object = object> {
  readonly text: string
  readonly style: Style
}

/** A `keyOf` that tells apart letters that read or look different. */
export function styledLetterKeys(): (letter: StyledLetter) => string {
  const styles: object[] = []
  const known = new Map<object, number>()
  return ({ text, style }) => {
    let index = known.get(style) ?? styles.findIndex((one) => isEqual(one, style))
    if (index < 0) index = styles.push(style) - 1
    known.set(style, index)
    return `${index} ${text}`
  }
}
