/*
 * Compares adjustPixels with the browser's own canvas filters, pixel by pixel, and checks the
 * files of renderImage for size, white ground and damaged input. The tests share one drawn source,
 * and pixelsOf reads pixels back with or without a filter.
 */
import { expect, test } from 'vitest'
import { defaultImageState, imageOutputSize, type ImageAdjustments } from '../model'
import { adjustPixels } from './adjust-pixels'
import { renderImage } from './render'

/** Colours in soft steps with a transparent corner. */
function colors(width = 64, height = 48): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const gradient = context.createLinearGradient(0, 0, width, height)
  for (const [at, color] of ['#e8452c', '#f2c14e', '#3b7a57', '#2b50aa', '#101820'].entries()) {
    gradient.addColorStop(at / 4, color)
  }
  context.fillStyle = gradient
  context.fillRect(0, 0, width, height)
  // These pixels have no alpha at all; the JPEG test looks at the first of them.
  context.clearRect(0, 0, 12, 9)
  return canvas
}

const pixelsOf = (source: CanvasImageSource, { width, height }: { width: number; height: number }, filter = 'none') => {
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  // A filter affects only what is drawn after it is set.
  context.filter = filter
  context.drawImage(source, 0, 0)
  return context.getImageData(0, 0, width, height)
}

// Filters take 1 plus the adjustment, so brightness 0.4 is brightness(1.4); a temperature of -1 is
// a turn by -12 degrees. The functions stand in the order in which adjustPixels applies its steps,
// as swapping them would change the colours.
test.each<[Partial<ImageAdjustments>, string, width?: number, height?: number]>([
  [{ brightness: 0.4, contrast: -0.3 }, 'brightness(1.4) contrast(0.7)'],
  [{ saturation: 0.8, grayscale: 0.3 }, 'saturate(1.8) grayscale(0.3)'],
  [{ sepia: 0.6, temperature: -1 }, 'sepia(0.6) hue-rotate(-12deg)'],
  [{ blur: 4 }, 'blur(4px)'],
  // In several bands.
  [{ blur: 12 }, 'blur(12px)', 200, 900],
])('pixels adjusted by %j look like the preview', async (given, filter, width = 64, height = 48) => {
  // At a width of 200 a slice of the blur holds 656 rows, so 900 rows need a second one and test
  // the seam between them.
  const canvas = colors(width, height)
  const shown = pixelsOf(canvas, canvas, filter).data
  const made = pixelsOf(canvas, canvas)
  // Works in place, so the pixels are read a second time rather than shared with the expected
  // ones.
  await adjustPixels(made, defaultImageState({ adjustments: given }).adjustments)
  let worst = 0
  for (let at = 0; at < shown.length; at += 4) {
    // Hardly visible pixels carry hardly any colour.
    if (shown[at + 3]! < 40) continue
    for (let channel = 0; channel < 4; channel++) {
      worst = Math.max(worst, Math.abs(shown[at + channel]! - made.data[at + channel]!))
    }
  }
  // A blur may differ more, since three passes of averages only come close to the browser's curve.
  expect(worst).toBeLessThan(given.blur ? 12 : 4)
})

test.each([
  { rotation: 90, crop: { left: 0.25, right: 0.1 } },
  { rotation: 30, maxDimension: 20 },
  { crop: { top: 0.33 }, flipHorizontal: true, maxDimension: 31 },
])('a file by %j has the announced size', async (given) => {
  const canvas = colors()
  // Cropping 64 pixels by 0.25 and 0.1 leaves 41.6, so the announced size and the rendered one
  // must also agree on rounding.
  const state = defaultImageState(given)
  const blob = await renderImage(await canvas.convertToBlob(), state, { format: 'png' })
  const { width, height } = await createImageBitmap(blob)
  expect({ width, height }).toEqual(imageOutputSize(canvas, state))
})

test('transparent parts turn white in a JPEG, also where colours were adjusted', async () => {
  // Grayscale makes the recolouring run, and full quality keeps the compression from shifting the
  // white by much.
  const state = defaultImageState({ adjustments: { grayscale: 1 }, quality: 1 })
  const blob = await renderImage(await colors().convertToBlob(), state, { format: 'jpeg' })
  const bitmap = await createImageBitmap(blob)
  expect(blob.type).toBe('image/jpeg')
  expect(
    pixelsOf(bitmap, bitmap)
      .data.slice(0, 3)
      .every((value) => value > 250),
  ).toBe(true)
})

test('a photo that has lost its end can still be turned and saved', async () => {
  const whole = await colors().convertToBlob({ type: 'image/jpeg' })
  // Slicing drops the type unless it is given again.
  const cut = whole.slice(0, whole.size - 200, whole.type)
  const blob = await renderImage(cut, defaultImageState({ rotation: 90 }), { format: 'jpeg' })
  const { width, height } = await createImageBitmap(blob)
  // A quarter turn swaps the sides of 64 by 48.
  expect([width, height]).toEqual([48, 64])
})
