/*
 * Checks that a copied list loses its typed marks when its numbers count on, and that other text
 * comes back unchanged.
 */
import { expect, test } from 'vitest'
import { withoutTypedMarks } from './typed-marks'

test.each([
  ['1. Paint\n2. Pipes\n    a. sink\n    b. boiler\n3. Lease', 'Paint\nPipes\n\tsink\n\tboiler\nLease'],
  ['2. Rent\n2.1 due\n2.2 late\n3. End\n', 'Rent\n\tdue\n\tlate\nEnd\n'],
  ['(h) one\n(i) two\n(j) three', 'one\ntwo\nthree'],
  ['• tea\n• milk', 'tea\nmilk'],
  // The beginning of the first item wasn't copied.
  ['ing\n2. Pipes\n3. Lease', 'ing\nPipes\nLease'],
])('the items of a copied list %j have no marks of their own in another list', (text, expected) => {
  expect(withoutTypedMarks(text)).toBe(expected)
})

// On one level 5 can't follow 5, nor "b" (2) "J" (10), nor 24 12. The last three have fewer than
// two marks.
test.each(['1.5 l milk\n2.5 kg flour', 'J. Smith\nB. Jones', '12. May\n24. June', '1. Paint', 'a\n1. b', 'a\nb'])(
  'the words %j stay as they are',
  (text) => expect(withoutTypedMarks(text)).toBe(text),
)
