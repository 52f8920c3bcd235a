/*
 * Checks how a paragraph is cut into stretches by direction, and when Latin words among text from
 * right to left keep the signs at their ends.
 */
import { expect, it } from 'vitest'
import { directedStretches, keepsItsSigns } from './direction'

/** The pieces of a text, those from right to left in brackets of their own. */
const shown = (text: string, isRightToLeft: boolean) => {
  let start = 0
  return directedStretches(text, isRightToLeft).map((one) => {
    // The old start is read before the second argument moves it, so each piece begins where the
    // last one ended.
    const piece = text.slice(start, (start = one.end))
    return one.isRightToLeft ? `<${piece}>` : piece
  })
}

it.each([
  ['Only Latin, 7.', true, ['Only Latin, 7.']],
  ['الرصيف (Quay 7)؛ عام 2020.', true, ['<الرصيف (>', 'Quay 7', '<)؛ عام 2020.>']],
  ['من Komebi 2 (Plus) جديد', true, ['<من >', 'Komebi 2 (Plus)', '< جديد>']],
  ['من Komebi (جديد)', true, ['<من >', 'Komebi', '< (جديد)>']],
  ['خلطة Leeds (2026)', true, ['<خلطة >', 'Leeds (2026)']],
  ['Ask أحمد علي, please.', false, ['Ask ', '<أحمد علي>', ', please.']],
  ['שלום!', false, ['<שלום>', '!']],
  ['שלום!', true, ['<שלום!>']],
])('%s', (text, isRightToLeft, pieces) => {
  expect(shown(text, isRightToLeft)).toEqual(pieces)
})

// The text before decides for a closing bracket: with "(" open there, the ")" of "XXE)" belongs to
// it and doesn't stay.
it.each([
  ['exec()', '', true],
  ['C++ ', '', true],
  ['“white-list”', '', true],
  ['.NET', '', true],
  ['XXE)', 'ישויות ', true],
  ['XXE)', 'ישויות (', false],
  ['(API', 'ממשק ', false],
  ['API"', 'ממשק "', false],
  ['Web,', '', false],
  ['- Web', '', false],
  ['2017)', '', false],
])('signs of "%s" behind "%s" stay: %s', (words, before, isKept) => {
  expect(keepsItsSigns(words, before)).toBe(isKept)
})
