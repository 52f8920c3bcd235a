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
  const date = { ...(format && { format }), ...(language && { language }) }
  expect(formatControlDate(new Date('2026-05-04T00:00:00Z'), date, 'en-US')).toBe(expected)
  const isClear = format?.includes('yyyy')
  expect(typedControlDay(`${expected} `, date)).toBe(isClear ? '2026-05-04' : undefined)
  expect(typedControlDay(expected.replace('4', '31 or 4'), date)).toBeUndefined()
})
