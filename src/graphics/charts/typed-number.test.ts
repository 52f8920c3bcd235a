/*
 * Typed amounts become plain digits: "1,234" loses its comma as a group sign, while "0,125" cannot
 * be a group and gets a point.
 */
import { expect, test } from 'vitest'
import { plainNumber } from './typed-number'

test.each([
  ['1,234', '1234'],
  ['12,5', '12.5'],
  ['0,125', '0.125'],
  ['-3.25', '-3.25'],
  ['12 %', '0.12'],
  ['\u221211 %', '-0.11'],
  ['(1,200)', '-1200'],
  ['1 200,5 €', '1 200,5 €'],
  ['￥5600', '5600'],
  ['３０．５', '30.5'],
  ['١٢٫٥', '12.5'],
  ['n/a', 'n/a'],
])('"%s" means %s', (text, number) => expect(plainNumber(text)).toBe(number))
