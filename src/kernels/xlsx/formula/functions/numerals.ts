/*
 * Converts numbers to and from Roman numerals and to and from digits in another base. Both
 * directions of each pair work on text and plain numbers alone, without an Evaluation, and return
 * an error value for input they can't represent.
 */
import type { Scalar } from '../../store'
import { NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, plain } from './definition'

/**
 * Size, letters and the lowest form that allows them. The order from large to small matters,
 * because roman takes the first entry that fits.
 */
const ROMAN: readonly (readonly [number, string, number])[] = [
  [1000, 'M', 0],
  [999, 'IM', 4],
  [995, 'VM', 3],
  [990, 'XM', 2],
  [950, 'LM', 1],
  [900, 'CM', 0],
  [500, 'D', 0],
  [499, 'ID', 4],
  [495, 'VD', 3],
  [490, 'XD', 2],
  [450, 'LD', 1],
  [400, 'CD', 0],
  [100, 'C', 0],
  [99, 'IC', 2],
  [95, 'VC', 1],
  [90, 'XC', 0],
  [50, 'L', 0],
  [49, 'IL', 2],
  [45, 'VL', 1],
  [40, 'XL', 0],
  [10, 'X', 0],
  [9, 'IX', 0],
  [5, 'V', 0],
  [4, 'IV', 0],
  [1, 'I', 0],
]

/** `form` from 0, the classic one, to 4, the shortest. */
function roman(value: number, form: Scalar = 0): Value {
  // The booleans stand for the two ends, true for 0 and false for 4.
  const short = form === true ? 0 : form === false ? 4 : Math.trunc(Number(form ?? 0))
  let rest = Math.trunc(value)
  // The negated range test also turns away NaN, which a form that is no number becomes. Zero
  // passes and gives an empty text.
  if (rest < 0 || rest > 3999 || !(short >= 0 && short <= 4)) return VALUE_ERROR
  let text = ''
  for (const [size, letters, needed] of ROMAN) {
    // With 499, form 0 gives CDXCIX, form 1 gives LDVLIV and form 4 gives ID.
    while (needed <= short && rest >= size) {
      text += letters
      rest -= size
    }
  }
  return text
}

function arabic(text: string): Value {
  const sizes: Readonly<Record<string, number>> = { I: 1, V: 5, X: 10, L: 50, C: 100, D: 500, M: 1000 }
  const trimmed = text.trim().toUpperCase()
  const letters = trimmed.replace(/^-/, '')
  if (/[^IVXLCDM]/.test(letters)) return VALUE_ERROR
  const values = Array.from(letters, (letter) => sizes[letter]!)
  // A letter smaller than the next one is subtracted: MCMXIV is 1000 - 100 + 1000 + 10 - 1 + 5, or
  // 1914.
  const total = values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
  return trimmed.startsWith('-') ? -total : total
}

const DIGITS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ'

export const NUMERALS: FunctionTable = {
  ROMAN: plain('n|v', roman),
  ARABIC: plain('s', arabic),
  BASE: plain('nn|n', (value: number, radix: number, length = 0) => {
    const base = Math.trunc(radix)
    // From 2 ** 53 on, not every whole number can be told apart; bases 2 to 36 are those toString
    // accepts.
    if (value < 0 || value >= 2 ** 53 || base < 2 || base > 36 || length < 0 || length > 255) return NUMBER_ERROR
    // The length only pads and never cuts: 7 in base 2 with length 5 is 00111.
    return Math.trunc(value).toString(base).toUpperCase().padStart(Math.trunc(length), '0')
  }),
  DECIMAL: plain('sn', (text: string, radix: number) => {
    const base = Math.trunc(radix)
    let value = 0
    for (const letter of text.trim().toUpperCase()) {
      const digit = DIGITS.indexOf(letter)
      if (digit < 0 || digit >= base) return NUMBER_ERROR
      // Each further digit shifts the earlier ones up by one place: FF in base 16 goes from 15 to
      // 15 * 16 + 15, or 255.
      value = value * base + digit
    }
    return value
  }),
}
