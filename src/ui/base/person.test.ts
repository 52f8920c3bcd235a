import { expect, test } from 'vitest'
import { personColor, personColors } from './person'

test('people who are seen together have colours of their own, mostly their usual ones', () => {
  const people = ['Ann', 'Bob', 'Cid', 'Dee', 'Eve', 'Fay', 'Gus'].map((id) => ({ id }))
  const colors = personColors(people)
  expect(new Set(colors.values()).size).toBe(7)
  expect(personColors(people.toReversed())).toEqual(colors)
  expect(personColors([{ id: 'Cid' }]).get('Cid')).toBe(personColor('Cid'))
  const given = personColors([
    { id: 'Ann', slot: 3 },
    { id: 'Bob', slot: 12 },
  ])
  expect([...given.values()]).toEqual(['#0f7d5c', '#8f5a00'])
})
