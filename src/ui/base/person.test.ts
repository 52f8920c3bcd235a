/*
 * Checks that colours are spread without repeats, don't depend on the order of the list, and agree
 * with the variables in `theme.css`. A colour changed in only one of the two places fails here.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { personColor, personColors, personSlot } from './person'

test('people who are seen together have colours of their own, mostly their usual ones', () => {
  const people = ['Ann', 'Bob', 'Cid', 'Dee', 'Eve', 'Fay', 'Gus'].map((id) => ({ id }))
  const colors = personColors(people)
  expect(new Set(colors.values()).size).toBe(7)
  expect(personColors(people.toReversed())).toEqual(colors)
  // Alone, nobody has taken the usual colour.
  expect(personColors([{ id: 'Cid' }]).get('Cid')).toBe(personColor('Cid'))
  // Both have the same usual colour.
  const [earlier, later] = ['Jon Lindgren', 'Author'].map((id, since) => ({ id, since }))
  // The earlier one is passed last and still gets the shared colour, since `since` decides.
  expect(personColors([later!, earlier!]).get('Jon Lindgren')).toBe(personColor('Author'))
  const given = personColors([
    { id: 'Ann', slot: 3 },
    { id: 'Bob', slot: 12 },
  ])
  // Slot 3 is taken as it is; slot 12 wraps around the seven colours to 5.
  expect([...given.values()]).toEqual(['#0f7d5c', '#8f5a00'])
})

test('hosts find the same colours as variables of the page', () => {
  const theme = readFileSync(new URL('theme.css', import.meta.url), 'utf8')
  for (const id of ['Ann', 'Bob', 'Cid', 'Dee', 'Eve', 'Fay', 'Gus', 'Hal', 'Ida', 'Jon'])
    expect(theme).toContain(`--qrn-kit-docx-presence-${personSlot(id)}: ${personColor(id)};`)
})
