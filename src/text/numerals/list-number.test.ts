/*
 * Runs the same five numbers through each format, chosen to go past the end of short alphabets,
 * cycles and the twenty enclosed characters. An unknown format must give plain digits.
 */
import { expect, test } from 'vitest'
import { formatListNumber } from '.'

test.each([
  ['lowerRoman', 'i iv xx xxi liii'],
  ['upperLetter', 'A D T U AAA'],
  ['chicago', '* § §§§§§ ****** **************'],
  ['decimalEnclosedCircleChinese', '① ④ ⑳ 21 53'],
  ['decimalEnclosedParen', '⑴ ⑷ ⒇ (21) (53)'],
  ['chineseCountingThousand', '一 四 二十 二十一 五十三'],
  ['chineseLegalSimplified', '壹 肆 贰拾 贰拾壹 伍拾叁'],
  ['ideographZodiac', '子 卯 未 申 辰'],
  ['nothing known', '1 4 20 21 53'],
])('numbers written as %s', (format, expected) =>
  expect([1, 4, 20, 21, 53].map((value) => formatListNumber(value, format)).join(' ')).toBe(expected),
)
