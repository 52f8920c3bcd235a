/*
 * Runs the picture functions on images drawn on a canvas, since decoding, measuring and cropping
 * them takes a browser. One test turns a finished background fill back into a blob to measure it,
 * the other mixes good files with a broken one.
 */
import { expect, test } from 'vitest'
import { backgroundPicture, pictureSize, readPictures } from './insert-commands'

test('a photo behind a slide is cut to its proportions, and one that has them stays the same file', async () => {
  const photo = new OffscreenCanvas(400, 300)
  photo.getContext('2d')!.fillRect(0, 0, 200, 300)
  const file = await photo.convertToBlob({ type: 'image/jpeg' })
  const sizeBehind = async (slide: { width: number; height: number }) => {
    const { image } = await backgroundPicture(file, slide)
    const blob = await (await fetch(image!.src!)).blob()
    return { ...(await pictureSize(blob)), isSame: blob.size === file.size }
  }
  // The photo is 4:3. For a 2:1 slide it keeps its width of 400 and gets 400 / 2 = 200 as height;
  // 960 by 720 is 4:3 too, so nothing is cut.
  expect(await sizeBehind({ width: 1280, height: 640 })).toEqual({ width: 400, height: 200, isSame: false })
  expect(await sizeBehind({ width: 960, height: 720 })).toEqual({ width: 400, height: 300, isSame: true })
})

test('of several photos, all come but the one that is damaged, which is told', async () => {
  const canvas = new OffscreenCanvas(40, 30)
  canvas.getContext('2d')!.fillRect(0, 0, 20, 30)
  const good = await canvas.convertToBlob()
  const damaged = new Blob(['Sign in'], { type: 'image/jpeg' })
  const { read, failures } = await readPictures([good, damaged, good])
  expect(read.map(({ own }) => own)).toEqual([
    { width: 40, height: 30 },
    { width: 40, height: 30 },
  ])
  expect(failures).toMatchObject([{ code: 'damagedPicture' }])
  // With nothing read, the first failure is thrown instead of returned.
  await expect(readPictures([damaged])).rejects.toMatchObject({ code: 'damagedPicture' })
})
