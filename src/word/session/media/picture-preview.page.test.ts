/*
 * Checks that metafiles embedded in a web page become PNG data URLs, while a PNG and the page's
 * type stay as they were.
 */
import { expect, test } from 'vitest'
import { emf } from '@/graphics/metafile/metafile.fixture'
import { toDataUrl } from '@/ooxml'
import { withShownPictures } from './picture-preview'

test('drawings in an exported web page are pictures that every browser shows', async () => {
  const png = 'data:image/png;base64,AAAA'
  const drawing = toDataUrl(emf([14, [0, 0, 0]]), 'image/x-emf')
  // The same drawing stands on both sides of the PNG, so the first and third addresses must match.
  const page = new Blob([`<img src="${drawing}"><img src="${png}"><img src="${drawing}">`], { type: 'text/html' })
  const shown = await withShownPictures(page)
  const [first, second, third] = (await shown.text()).match(/data:[^"]+/g)!
  expect(first).toMatch(/^data:image\/png;base64,iVBOR/)
  expect([second, third, shown.type]).toEqual([png, first, 'text/html'])
})
