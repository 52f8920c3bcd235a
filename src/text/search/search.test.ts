/*
 * Runs the expression that `patternOfWords` builds against texts in several scripts, and uses
 * `textWith` as the callback of a list's `map`, as its callers can.
 */
import { expect, it } from 'vitest'
import { patternOfWords, textWith } from '.'

// A vowel mark in the text that the words lack is passed over, but one that they have must agree:
// 'يقدم' finds 'يُقدَّم', 'يَقدم' doesn't.
it.each([
  ["it's", 'So it’s done', 'it’s'],
  ['a+b', 'a+b', 'a+b'],
  ['ist', 'İstanbul', 'İst'],
  ['ISPARTA', 'ısparta', 'ısparta'],
  ['8:00 (a-b)', '朝８：００　（ａ－ｂ）', '８：００　（ａ－ｂ）'],
  ['Ｔｅｌ．', 'tel. 12', 'tel.'],
  ['ダン]', 'ﾀﾞﾝ]', 'ﾀﾞﾝ]'],
  ['ﾀﾞﾝ', 'ハダンダン', 'ダン'],
  ['非-中', '非\u2011中', '非\u2011中'],
  ['يقدم', 'كان يُقدَّم الشاي', 'يُقدَّم'],
  ['يُقدم', 'يُقدَّم', 'يُقدَّم'],
  ['الى', 'من هنا إلى هناك', 'إلى'],
  ['عام', 'في عـــام', 'عـــام'],
  ['שלום', 'שָׁלוֹם!', 'שָׁלוֹם'],
  ['يَقدم', 'يُقدَّم', undefined],
])('%s in "%s"', (words, text, found) => {
  // Compares the matched piece itself, in the text's own spelling. Without a match `exec` gives
  // null, and `?.` turns that into the undefined of the last row.
  expect(new RegExp(patternOfWords(words), 'giu').exec(text)?.[0]).toBe(found)
})

it('lists show what has the words that one looks for, and all without words', () => {
  const cities = ['أبوظبي', 'Beirut (a.b)', undefined]
  const found = (words: string) => cities.map(textWith(words))
  expect(found('ابو')).toEqual([true, false, false])
  expect(found(' BEIRUT (A.b ')).toEqual([false, true, false])
  expect(found(' ')).toEqual([true, true, true])
})
