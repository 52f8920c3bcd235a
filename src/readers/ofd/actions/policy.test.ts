/*
 * Checks the end of a validity period at its boundaries, with and without a time of day.
 */
import { expect, it } from 'vitest'
import { assertOfdPermission } from './policy'

// A bare day lasts through 23:59:59.999, and an end with a time still includes that very moment.
it.each([
  ['2026-12-31', '2026-12-31T15:00:00', true],
  ['2026-12-31', '2027-01-01T00:00:00', false],
  ['2026-12-31 08:00:00', '2026-12-31T08:00:00', true],
  ['2026-12-31 08:00:00', '2026-12-31T08:00:01', false],
])('a document that is valid until %s can be read at %s: %s', (end, now, isValid) => {
  const read = () => assertOfdPermission({ validPeriod: { end }, print: { allowed: true } }, 'read', Date.parse(now))
  if (isValid) expect(read).not.toThrow()
  else expect(read).toThrow('outside its permitted validity period')
})
