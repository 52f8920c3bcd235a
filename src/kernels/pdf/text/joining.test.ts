/*
 * Checks that `drawnCharacters` returns the signs of a line from left to right as they stand on
 * the page, for lines from the right, from the left and mixed.
 */
import { expect, it } from 'vitest'
import { drawnCharacters } from './joining'

// Each row holds a name, the line as it is stored and the signs expected from left to right.
// Numbers and Latin words keep their inner order while the Hebrew around them is turned round.
it.each([
  ['a name in brackets', 'אושר (Marta), 14.1.2026', '14.1.2026 ,(Marta) רשוא'],
  ['a date before the first word', '14/1 אושר', 'רשוא 14/1'],
  ['a price and a share', 'מחיר 50% או ₪12.50!', '!₪12.50 וא 50% ריחמ'],
  ['words in a Latin line', 'Ask שלום 12, please', 'Ask 12 םולש, please'],
  ['only Latin', 'Marta (2026)', 'Marta (2026)'],
  ['blanks and marks of the web', '\u202a+33\u202f6\t\u00ad12\u200b\u202c', '+33 6    12'],
  ['marks among Hebrew', '\u200fשלום\u200e', 'םולש'],
])('a line with %s is drawn as it is read', (_name, line, drawn) => {
  const signs = drawnCharacters(line, () => true)
  expect(signs.map(({ character }) => character).join('')).toBe(drawn)
})

it('a line that goes on with a Latin word stays in the order of its paragraph', () => {
  // The third argument overrides the side that the first letter, a Latin one here, would give.
  const signs = drawnCharacters('Marta אישרה', () => true, true)
  expect(signs.map(({ character }) => character).join('')).toBe('הרשיא Marta')
})
