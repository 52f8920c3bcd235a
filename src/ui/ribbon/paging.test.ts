/*
 * Checks the page arithmetic on ten entries shown four at a time, where the last page starts at 10
 * - 4 = 6.
 */
import { expect, test } from 'vitest'
import { entryByKey, pageOf, reveal, turnPage } from './paging'

const ten = { count: 10, pageSize: 4 }

// A turn on from 4 would reach 8 and is clamped to 6; turning back from there gives 2 and not 4.
test.each([
  ['turning on from the start', turnPage(ten, 0, 1), 4],
  ['turning to a full last page', turnPage(ten, 4, 1), 6],
  ['turning back from there', turnPage(ten, 6, -1), 2],
  ['turning back from the start', turnPage(ten, 0, -1), 0],
  ['the page of the last entry', pageOf(ten, 9), 6],
  ['an entry in sight', reveal(ten, 2, 5), 2],
  ['an entry out of sight', reveal(ten, 0, 5), 4],
  ['Right on the last entry', entryByKey(ten, 9, 'ArrowRight'), 9],
  ['Up on the first entry', entryByKey(ten, 0, 'ArrowUp'), 0],
  ['End', entryByKey(ten, 3, 'End'), 9],
  ['any other key', entryByKey(ten, 3, 'a'), undefined],
  ['fewer entries than a page', turnPage({ count: 3, pageSize: 4 }, 0, 1), 0],
])('%s', (_, position, expected) => expect(position).toBe(expected))
