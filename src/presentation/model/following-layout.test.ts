/*
 * Checks which layout a new slide gets after one on the first layout of a short list, with each
 * list written as compact strings.
 */
import { expect, test } from 'vitest'
import type { PptxElement } from './element'
import { followingLayout } from './following-layout'
import type { PptxLayout } from './slide'

/** "type: places"; the type may be missing. */
const layouts = (...all: readonly string[]) =>
  all.map((one, index): PptxLayout => {
    const [type, places = ''] = one.split(':')
    // Splitting an empty string still gives one empty place, which is dropped here, so a layout
    // without places gets no elements.
    const elements = places.split(' ').flatMap((place) => (place ? [{ placeholder: { type: place } }] : []))
    // No layout has a masterId, so all count as siblings; the ids are indexes, which makes '0' the
    // first one.
    return { id: String(index), ...(type && { type }), elements: elements as unknown as PptxElement[] }
  })

test.each([
  ['a title page that says so', layouts('title:ctrTitle subTitle', 'titleOnly:title', 'obj:title obj'), 2],
  ['a title page with a closing page behind it', layouts('title:ctrTitle', ':title', 'twoObj:title body body'), 2],
  ['a title in the middle', layouts(':ctrTitle subTitle', ':title obj'), 1],
  ['a first page with only a title and a footer', layouts(':title ftr', ':title obj'), 1],
  ['a first page with more than a title', layouts(':title body', ':title obj'), 0],
  ['titles alone, where there is nothing else', layouts(':title', ':title'), 0],
  ['a page that says that it has only a title', layouts('titleOnly:title', 'obj:title obj'), 0],
])('what follows %s', (_, all, index) => {
  expect(followingLayout(all, { layoutId: '0' })).toBe(all[index])
})
