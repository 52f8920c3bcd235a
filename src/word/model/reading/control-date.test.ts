/*
 * Checks that a day is written by a control's format and language, and that typed text is read
 * back to the same day or refused.
 */
import { expect, test } from 'vitest'
import { formatControlDate, typedControlDay } from './control-date'

test.each([
  ['d MMMM yyyy', 'en-GB', '4 May 2026'],
  ['dddd, MMM dd, yy', 'en-US', 'Monday, May 04, 26'],
  ["d 'de' MMMM 'de' yyyy", 'es-ES', '4 de mayo de 2026'],
  ['d MMMM yyyy', 'cs-CZ', '4 května 2026'],
  ['yyyy-MM-dd', undefined, '2026-05-04'],
  [undefined, undefined, 'May 4, 2026'],
])('a day is written as %s (%s)', (format, language, expected) => {
  // An absent format or language is left out, so that the reader's locale steps in.
  const date = { ...(format && { format }), ...(language && { language }) }
  expect(formatControlDate(new Date('2026-05-04T00:00:00Z'), date, 'en-US')).toBe(expected)
  const isClear = format?.includes('yyyy')
  // The space at the end must not matter. Without a format, or with a year of two digits, the text
  // isn't read back.
  expect(typedControlDay(`${expected} `, date)).toBe(isClear ? '2026-05-04' : undefined)
  // A second candidate for the day makes the text ambiguous, so no day may come out.
  expect(typedControlDay(expected.replace('4', '31 or 4'), date)).toBeUndefined()
})

// Slashes follow the order of the format or language, unless a number above 12 can't be a month.
// The 31st of April must not roll over into May.
test.each([
  ['17.11.1958', 'd MMMM yyyy', 'en-GB', '1958-11-17'],
  ['3/6/2025', 'd MMMM yyyy', 'en-GB', '2025-06-03'],
  ['3/6/2025', 'MMMM d, yyyy', 'en-US', '2025-03-06'],
  ['3/6/2025', 'dd/MM/yyyy', 'en-US', '2025-06-03'],
  ['17/11/1958', 'M/d/yyyy', 'en-US', '1958-11-17'],
  ['1 june 2025', 'dd/MM/yyyy', 'en-GB', '2025-06-01'],
  ['Jun. 1, 2025', 'dd/MM/yyyy', 'en-GB', '2025-06-01'],
  ['4 května 2026', 'd. M. yyyy', 'cs-CZ', '2026-05-04'],
  ['2025-6-3', 'd MMMM yyyy', 'en-GB', '2025-06-03'],
  ['31.4.2025', 'd MMMM yyyy', 'en-GB', undefined],
  ['3 or 2025', 'd MMMM yyyy', 'en-GB', undefined],
  ['June 2025', 'd MMMM yyyy', 'en-GB', undefined],
  ['1.6.25', 'd MMMM yyyy', 'en-GB', '2025-06-01'],
  ['3/4/61', 'M/d/yyyy', 'en-US', '1961-03-04'],
  ['26-5-4', 'yyyy-MM-dd', 'en-GB', undefined],
  ['26-5-4', 'd MMMM yyyy', 'sv-SE', undefined],
])('%s typed where %s (%s) is asked for names %s', (typed, format, language, day) => {
  expect(typedControlDay(typed, { format, language })).toBe(day)
})
