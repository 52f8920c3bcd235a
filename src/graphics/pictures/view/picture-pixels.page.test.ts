/*
 * Checks in a browser that a drawing gains pixels, while a picture that already has them comes
 * back as the same blob.
 */
import { expect, test } from 'vitest'
import { picturePixels } from './picture-pixels'

test('a drawing becomes fine pixels of its proportions, and photos stay as they are', async () => {
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="40" height="20" fill="red"/></svg>'
  const picture = await picturePixels(new Blob([svg], { type: 'image/svg+xml' }))
  const { width, height } = await createImageBitmap(picture)
  // The scale is 2048 / 40 = 51.2, which takes the height of 20 to 1024.
  expect([picture.type, width, height]).toEqual(['image/png', 2048, 1024])
  expect(await picturePixels(picture)).toBe(picture)
})
