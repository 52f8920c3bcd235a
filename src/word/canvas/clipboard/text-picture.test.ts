/*
 * Checks column starts with ten pixels per character.
 */
import { expect, test } from 'vitest'
import { columnStarts } from './text-picture'

test('cells in a picture of text stand below one another, whatever is empty or missing', () => {
  const widthOf = (text: string) => text.length * 10
  // Monday gives 60 + 20 = 80, Doses 80 + 50 + 20 = 150.
  expect(
    columnStarts(
      'A heading over all columns\t\t\n\tDoses\tCost\nMonday\t40\t7.50\nTotal\t1,240\n\nA sentence without cells',
      widthOf,
    ),
  ).toEqual([0, 80, 150])
})
