import { LAST_ROW } from '../store'

/**
 * Whether `formula` is what `above` becomes when it is filled down by `rows`. Columns of such formulas share one entry of
 * the formula table. May say no where it is so, but never the opposite.
 */
export function isFilledFrom(above: string, formula: string, rows: number): boolean {
  let a = 0
  let b = 0
  let previous = 0
  while (a < above.length) {
    const code = above.charCodeAt(a)
    if (code !== formula.charCodeAt(b)) return false
    // Quoted texts and sheet names, and what stands in brackets, must be the same.
    if (code === 34 || code === 39 || code === 91) {
      const close = code === 91 ? 93 : code
      do {
        a++
        b++
        if (a >= above.length || above.charCodeAt(a) !== formula.charCodeAt(b)) return false
      } while (above.charCodeAt(a) !== close)
    } else if (isLetter(code) && !isWordPart(previous)) {
      let end = a + 1
      while (isLetter(above.charCodeAt(end))) end++
      const letters = above.slice(a, end)
      if (letters !== formula.slice(b, b + end - a)) return false
      b += end - a
      a = end
      if (isDigit(above.charCodeAt(a)) && isDigit(formula.charCodeAt(b))) {
        const oneEnd = endOfDigits(above, a)
        const otherEnd = endOfDigits(formula, b)
        const row = Number(above.slice(a, oneEnd))
        const difference = Number(formula.slice(b, otherEnd)) - row
        const next = above.charCodeAt(oneEnd)
        const isReference = isColumn(letters) && row <= LAST_ROW && !isWordPart(next) && !isCallOrSheet(next)
        if (difference !== (isReference ? rows : 0)) return false
        a = oneEnd
        b = otherEnd
      }
      previous = 48
      continue
    } else if (isDigit(code) && !isWordPart(previous)) {
      // A plain number, or the row of a whole-row range, which is left to the engine.
      const end = endOfDigits(above, a)
      if (above.charCodeAt(end) === 58 || previous === 58) return false
      if (above.slice(a, end) !== formula.slice(b, endOfDigits(formula, b))) return false
      b += end - a
      a = end
      previous = 48
      continue
    }
    previous = code
    a++
    b++
  }
  return b === formula.length
}

/** Longer words with a number behind them are names. */
function isColumn(letters: string): boolean {
  return letters.length < 3 || (letters.length === 3 && letters.toUpperCase() <= 'XFD')
}

function endOfDigits(text: string, from: number): number {
  while (isDigit(text.charCodeAt(from))) from++
  return from
}

const isDigit = (code: number) => code >= 48 && code <= 57
const isLetter = (code: number) => (code >= 65 && code <= 90) || (code >= 97 && code <= 122)
/** Letters, digits, "_", ".", "\" and everything beyond ASCII. "$" stands before a reference, not in a word. */
const isWordPart = (code: number) =>
  isDigit(code) || isLetter(code) || code === 95 || code === 46 || code === 92 || code > 127
/** "(" or "!" after a word. */
const isCallOrSheet = (code: number) => code === 40 || code === 33
