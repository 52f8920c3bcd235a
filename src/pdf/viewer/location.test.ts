/*
 * Checks which regions and which passage come out of a locator and its highlights.
 */
import { expect, test } from 'vitest'
import { readPdfLocation } from './location'

const box = { x: 0.1, y: 0.2, width: 0.3, height: 0.1 }

// The bad region reaches from 0.9 to 1.2 across the page, and spoils the good one beside it.
test.each([
  ['a page', { page: 2 }, [], { regions: [{ page: 2, rects: [] }] }],
  ['a page that is not there', { page: 4 }, [], undefined],
  [
    'one bad region among good ones',
    { regions: [{ page: 1 }, { page: 1, rects: [{ ...box, x: 0.9 }] }] },
    [],
    undefined,
  ],
  [
    'marks on other pages',
    { page: 1, rects: [box] },
    [{ locator: { page: 3, rects: [box] } }, { type: 'rect', page: 9, ...box }],
    {
      regions: [
        { page: 1, rects: [box] },
        { page: 3, rects: [box] },
      ],
    },
  ],
  [
    'a passage',
    { page: 1 },
    [{ type: 'text', text: 'quay', start: 4, locator: { page: 1, rects: [box] } }],
    { regions: [{ page: 1, rects: [] }], text: { pageNumber: 1, bbox: box, text: 'quay', start: 4 } },
  ],
])('an application points at %s', (_, locator, highlights, expected) => {
  // The document has 3 pages, so a locator for page 4 gives nothing, while a mark on page 9 is
  // merely left out.
  expect(readPdfLocation({ locator, highlights }, 3)).toEqual(expected)
})
