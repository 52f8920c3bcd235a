/*
 * Checks that a caret or selection finds the whole link around it, even one split into differently
 * styled runs.
 */
import { expect, test } from 'vitest'
import { linkStretchAt } from './link-stretch'

test('a link is found as a whole from a caret or a word in it, over all of its runs', () => {
  const [old, other] = ['https://example.com/old', 'https://example.com/other']
  // The runs begin at 0, 4, 8, 12 and 16, so the old link reaches from 4 to 12.
  const runs = [
    { text: 'See ' },
    { text: 'the ', hyperlink: old },
    { text: 'quay', hyperlink: old, bold: true },
    { text: 'side', hyperlink: other },
    { text: ' today' },
  ]
  const at = (start: number, end = start) => {
    const range = { from: { paragraph: 2, offset: start }, to: { paragraph: 2, offset: end } }
    const found = linkStretchAt({ runs }, range)
    return found && [found.startOffset, found.endOffset, found.run.hyperlink]
  }
  expect(at(6)).toEqual([4, 12, old])
  expect(at(8, 12)).toEqual([4, 12, old])
  expect(at(14)).toEqual([12, 16, other])
  expect(at(2)).toBeUndefined()
  // Offset 18 lies behind both links.
  expect(at(8, 18)).toBeUndefined()
})
