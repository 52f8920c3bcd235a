/*
 * Checks the margins and grid tracks that `pageColumnBands` gives to section bands, on hand-made
 * pages with little more than the fields it reads, hence the casts.
 */
import { expect, test } from 'vitest'
import type { LayoutPage } from '@/word/layout'
import { pageColumnBands } from './page-frame'

test('a section that begins within a page keeps side margins of its own', () => {
  const band = (id: string, left: number, width: number) => ({
    section: { id, pageMargins: { top: 96, right: 96, bottom: 96, left } },
    frames: [],
    columns: [{ left: 0, width }],
    top: 0,
    height: 20,
  })
  const bands = [band('title', 96, 624), band('columns', 48, 672)]
  const page = { section: bands[0]!.section, geometry: {}, blocks: [], sectionBands: bands }
  const shown = pageColumnBands(page as unknown as LayoutPage)
  // The first band has the page's own margins, so it gets no shift; the second moves by 48 - 96 =
  // -48.
  expect(shown.map(({ style }) => style!.marginLeft)).toEqual([undefined, '-48px'])
})

test('where the first column stands at the right, the others follow to its left, with a line between them', () => {
  const band = {
    section: { id: 'columns', columnSeparator: true },
    frames: [],
    columns: [
      { left: 350, width: 300 },
      { left: 0, width: 300 },
    ],
  }
  const page = { section: band.section, geometry: {}, blocks: [], sectionBands: [band] }
  const [shown] = pageColumnBands(page as unknown as LayoutPage)
  // Tracks go from left to right whatever the order of the columns: 300, a gap of 350 - 0 - 300 =
  // 50, then 300.
  expect(shown!.style!.gridTemplateColumns).toBe('300px 50px 300px')
  expect(shown!.groups.map(({ place }) => place)).toEqual([1, 0])
  // The gap is the second track.
  expect(shown!.lines).toEqual([2])
})
