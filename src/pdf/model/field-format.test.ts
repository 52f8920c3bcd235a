/*
 * Checks typed texts against what their fields show, one format call per row. Texts that a format
 * can't read, such as the time 9:75 or a number with +49, must come back just as they were typed.
 */
import { expect, test } from 'vitest'
import { formattedText } from './field-format'

test.each([
  ['AFNumber_Format', [2, 2, 0, 0, ' €', false], '1234.5', '1.234,50 €'],
  ['AFNumber_Format', [2, 0, 0, 0, '$', true], '8.325', '$8.33'],
  ['AFDate_FormatEx', ['d mmm yyyy'], '3/2/2027', '3 Feb 2027'],
  ['AFTime_Format', [1], '14:05', '2:05 pm'],
  ['AFTime_Format', [0], '9:75', '9:75'],
  ['AFSpecial_Format', [2], '5550142877', '(555) 014-2877'],
  ['AFSpecial_Format', [2], '555 0142', '555-0142'],
  ['AFSpecial_Format', [1], '902101234', '90210-1234'],
  ['AFSpecial_Format', [2], '+49 30 1234567', '+49 30 1234567'],
])('%s %j shows %s as %s', (name, parameters, typed, shown) => {
  expect(formattedText({ name, parameters }, typed)).toBe(shown)
})
