import { expect, it } from 'vitest'
import { patternOfWords } from '.'

it.each([
  ["it's", 'So it’s done', 'it’s'],
  ['a+b', 'a+b', 'a+b'],
  ['يقدم', 'كان يُقدَّم الشاي', 'يُقدَّم'],
  ['يُقدم', 'يُقدَّم', 'يُقدَّم'],
  ['الى', 'من هنا إلى هناك', 'إلى'],
  ['عام', 'في عـــام', 'عـــام'],
  ['שלום', 'שָׁלוֹם!', 'שָׁלוֹם'],
  ['يَقدم', 'يُقدَّم', undefined],
])('%s in "%s"', (words, text, found) => {
  expect(new RegExp(patternOfWords(words), 'giu').exec(text)?.[0]).toBe(found)
})
