/*
 * Runs the picture tools on real canvases: tiny pictures are painted pixel by pixel, put through
 * planning, optimising, transforming or background removal, and decoded again to compare exact
 * colours. The later tests drive the two dialogs through the page and read the files from their
 * emitted events. Those dialogs are unmounted by hand at the end of a test, and what is left in
 * the shared overlay root is emptied after each one.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { optimizeImage, planImageOptimization } from './optimize-image'
import { decodeImageForCanvas, pictureFile } from './picture-canvas'
import { placeInPicture } from './picture-look'
import { clearEdgeBackground, removeImageBackground } from './remove-background'
import { cropInsetsForAspectRatio, PREVIEW_SIZE, transformImage } from './transform-image'
import UiImageOptimizeDialog from './UiImageOptimizeDialog.vue'
import UiImageTransformDialog from './UiImageTransformDialog.vue'

afterEach(() => document.querySelector('.qrn-kit-ui-overlay-root')?.replaceChildren())

/** A picture whose pixels are the given colours, row by row. */
async function picture(rows: readonly (readonly string[])[], type = 'image/png'): Promise<Blob> {
  const canvas = document.createElement('canvas')
  canvas.width = rows[0]!.length
  canvas.height = rows.length
  const context = canvas.getContext('2d')!
  rows.forEach((row, y) =>
    row.forEach((colour, x) => {
      context.fillStyle = colour
      context.fillRect(x, y, 1, 1)
    }),
  )
  // Quality 1 keeps a JPEG close to the given colours; PNG ignores it.
  return new Promise((resolve) => canvas.toBlob((blob) => resolve(blob!), type, 1))
}

/**
 * Gives rows of "r,g,b,a" strings, so that whole pictures can be compared with toEqual. The
 * decoded picture may be closed before the pixels are read, since they are already drawn.
 */
async function pixelsOf(blob: Blob) {
  const { source, width, height, close } = await decodeImageForCanvas(blob)
  const context = new OffscreenCanvas(width, height).getContext('2d')!
  context.drawImage(source, 0, 0)
  close()
  const { data } = context.getImageData(0, 0, width, height)
  const at = (pixel: number) => data.slice(pixel * 4, pixel * 4 + 4).join(',')
  return Array.from({ length: height }, (_, y) => Array.from({ length: width }, (_, x) => at(y * width + x)))
}
const RED = '255,0,0,255'
const BLUE = '0,0,255,255'
const NONE = '0,0,0,0'

// A square from 4000 × 3000 loses a quarter of the width. Focus 0.9 would put the square's centre
// at 3600, past the right edge, so the whole quarter comes off the left; focus 0.5 takes an eighth
// from each side. A ratio of 1.00005 is close enough to 1 that nothing is cut.
test.each([
  [4000, 3000, 1, 0.9, 0.5, [0.25, 0, 0, 0]],
  [4000, 3000, 1, 0.5, 0.5, [0.125, 0, 0.125, 0]],
  [1000, 1000, 1.00005, 0.5, 0.5, [0, 0, 0, 0]],
  [1000, 2000, 1, 0.5, 0, [0, 0, 0, 0.5]],
])('%i × %i cropped to %d', (width, height, ratio, focusX, focusY, expected) => {
  const { left, top, right, bottom } = cropInsetsForAspectRatio({ width, height }, ratio, focusX, focusY)
  expect([left, top, right, bottom].map((inset) => Number(inset.toFixed(6)))).toEqual(expected)
})

// A GIF can't be written again, so 'original' becomes PNG. A limit of 2048 scales by 0.256, which
// makes 6000 into 1536. Quality is clamped to 0.1 and 1, and a dimension of 0.2 is raised to 1,
// where the height of 0.75 rounds up to a whole pixel.
test.each([
  [{ maxDimension: 2048 }, 'image/png', 2048, 1536, undefined],
  [{}, 'image/png', 7303, 5477, undefined],
  [{ format: 'jpeg', quality: 0, maxDimension: 100 } as const, 'image/jpeg', 100, 75, 0.1],
  [{ format: 'webp', quality: 2, maxDimension: 0.2 } as const, 'image/webp', 1, 1, 1],
])('the plan for %j', (limits, mimeType, width, height, quality) => {
  const plan = planImageOptimization({ width: 8000, height: 6000 }, 'image/gif', limits)
  expect(plan).toMatchObject({ mimeType, width, height })
  expect(plan.quality).toBe(quality)
})

test('transparent parts of a JPEG become white', async () => {
  const result = await optimizeImage(await picture([['transparent']]), { format: 'jpeg' })
  expect(await pixelsOf(result.blob)).toEqual([['255,255,255,255']])
  expect(result.savedBytes).toBe(result.inputBytes - result.outputBytes)
})

test('crops, turns and flips', async () => {
  const source = await picture([['red', 'blue']])
  const turned = await transformImage(source, { rotation: 90 })
  // Clockwise, the left end of the row comes to the top: red above blue.
  expect([turned.width, turned.height, await pixelsOf(turned.blob)]).toEqual([1, 2, [[RED], [BLUE]]])
  expect(await pixelsOf((await transformImage(source, { flipHorizontal: true })).blob)).toEqual([[BLUE, RED]])
  expect(await pixelsOf((await transformImage(source, { crop: { insets: { left: 0.5 } } })).blob)).toEqual([[BLUE]])
})

test('can make a picture smaller that is larger than the result may be', async () => {
  const source = await picture([['red', 'red']])
  const limits = { maxDimension: 1, maxPixels: 1 }
  // Two pixels exceed maxPixels, which also bounds the source unless maxSourcePixels is given.
  await expect(transformImage(source, limits)).rejects.toMatchObject({ code: 'large' })
  expect(await transformImage(source, { ...limits, maxSourcePixels: Infinity })).toMatchObject({ width: 1, height: 1 })
})

test('adjusts colours, and leaves what is transparent alone', async () => {
  const source = await picture([['rgb(100 100 100)', 'transparent']])
  const adjustments = { brightness: 50, temperature: 100 }
  const [[changed, clear]] = (await pixelsOf((await transformImage(source, { adjustments })).blob)) as [string[]]
  // Brightness alone would treat the equal channels of a grey alike; red and blue on either side
  // of 150 show that the temperature pulls them apart.
  const [red, , blue] = changed!.split(',').map(Number)
  expect(red).toBeGreaterThan(150)
  expect(blue).toBeLessThan(150)
  expect(clear).toBe(NONE)
})

test('a large photo is as blurred as its preview', async () => {
  const greyAt = async (width: number) => {
    const canvas = new OffscreenCanvas(width, width / 4)
    // The left half is opaque black and the right half stays transparent, so alpha alone shows how
    // far the blur reaches. Excess height of the rectangle is clipped.
    canvas.getContext('2d')!.fillRect(0, 0, width / 2, width)
    const { blob } = await transformImage(await canvas.convertToBlob(), { adjustments: { blur: 18 } })
    // Samples the middle row at 17/32 of the width, just right of the edge at 16/32, where alpha
    // would be 0 without blur. The width must be divisible by 32 for a whole index.
    return Number((await pixelsOf(blob))[width / 8]![(width / 32) * 17]!.split(',')[3])
  }
  // A blur with a fixed radius in pixels would reach a five times smaller share of the photo, and
  // its alpha here would fall well below that of the preview.
  const [preview, photo] = [await greyAt(PREVIEW_SIZE), await greyAt(PREVIEW_SIZE * 5)]
  expect(preview).toBeGreaterThan(20)
  expect(Math.abs(photo - preview)).toBeLessThan(8)
})

test('clears the background that touches the border, not what the subject encloses', async () => {
  // The white centre has the colour of the background, but red closes it off from the border, so
  // it has to stay opaque.
  const ring = [
    ['white', 'white', 'white', 'white', 'white'],
    ['white', 'red', 'red', 'red', 'white'],
    ['white', 'red', 'white', 'red', 'white'],
    ['white', 'red', 'red', 'red', 'white'],
    ['white', 'white', 'white', 'white', 'white'],
  ]
  const { blob } = await removeImageBackground(await picture(ring))
  const rows = await pixelsOf(blob)
  expect(rows[0]).toEqual([NONE, NONE, NONE, NONE, NONE])
  expect(rows[2]).toEqual([NONE, RED, '255,255,255,255', RED, NONE])
})

test('the background fades over the soft edge', async () => {
  // Only the red channel varies. 70 lies 12 beyond the tolerance of 58, half of the feather of 24,
  // so alpha is half of 255, rounded to 128. 120 is past 58 + 24 and stays opaque, while both
  // zeros vanish.
  const row = [0, 70, 120, 0].flatMap((grey) => [grey, 0, 0, 255])
  const rgba = new Uint8ClampedArray(row)
  await clearEdgeBackground(rgba, { width: 4, height: 1 }, { tolerance: 58, feather: 24 })
  expect([3, 7, 11, 15].map((index) => rgba[index])).toEqual([0, 128, 255, 0])
})

test('work can be stopped', async () => {
  const source = await picture([['red']])
  // Aborted before the work starts. A Blob needs no fetch, so for optimizeImage it is the check at
  // the start of decoding that throws.
  const signal = AbortSignal.abort()
  for (const work of [optimizeImage, transformImage, removeImageBackground]) {
    await expect(work(source, { signal })).rejects.toMatchObject({ name: 'AbortError' })
  }
})

test('files are named by what they are', () => {
  const blob = new Blob([], { type: 'image/jpeg' })
  // ". Plan" is not taken for a file ending because of its space, and a blank name falls back to
  // "Picture".
  const names = [pictureFile(blob, 'Boat.heic'), pictureFile(blob, 'Q1. Plan', 'cropped'), pictureFile(blob, ' ')]
  expect(names.map(({ name }) => name)).toEqual(['Boat.jpg', 'Q1. Plan-cropped.jpg', 'Picture.jpg'])
})

/**
 * Searches the whole document for the exact trimmed text, so a dialog left over from an earlier
 * test could be found first.
 */
const button = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('[role="dialog"] button')].find(
    (node) => node.textContent?.trim() === name,
  )

test('the dialog reduces all pictures of the document', async () => {
  const source = await picture([['red']])
  const sources = ['a.png', 'b.png', 'c.png'].map((name) => ({ source, name }))
  const dialog = mount(UiImageOptimizeDialog, {
    attachTo: document.body,
    props: { modelValue: true, source, sourceName: 'a.png', sources },
  })
  await expect.poll(() => button('This picture')).toBeTruthy()
  expect(document.activeElement?.closest('.qrn-kit-ui-image-optimize-dialog__format')).not.toBeNull()
  // Switches the scope from the selected picture to the whole document; the batch then holds a
  // file for each source, in the given order.
  dialog.findAllComponents({ name: 'UiSelect' })[0]!.vm.$emit('update:modelValue', 'document')
  button('Reduce size')!.click()
  await expect.poll(() => dialog.emitted('update:modelValue')).toEqual([[false]])
  const [batch] = dialog.emitted<[{ file: File }[]]>('optimized-batch')![0]!
  expect(batch.map(({ file }) => file.name)).toEqual(['a.png', 'b.png', 'c.png'])
  dialog.unmount()
})

test.each(['crop', 'adjust'] as const)(
  'a photo stays one after "%s", else it would be several times as large',
  async (mode) => {
    const source = await picture([['red', 'blue']], 'image/jpeg')
    const props = { modelValue: true, source, sourceName: 'Boat.jpg', mode }
    const dialog = mount(UiImageTransformDialog, { attachTo: document.body, props })
    await expect.poll(() => button('Apply')).toBeTruthy()
    button('Apply')!.click()
    await expect.poll(() => dialog.emitted<[File[]]>('processed')?.[0]![0][0]?.type).toBe('image/jpeg')
    dialog.unmount()
  },
)

test('a ratio is that of the part of a picture that people see, as it is turned', async () => {
  const row = [...Array<string>(4).fill('red'), ...Array<string>(4).fill('blue')]
  const source = await picture(Array<string[]>(6).fill(row))
  // Of 8 × 6 pixels the crop leaves the blue 4 × 6, which people see as 6 × 4 after the turn. That
  // is 3:2 already, so nothing more is cut, and the file keeps its unturned 4 × 6.
  const look = { crop: { left: 0.5 }, rotation: 90 }
  // Another one that is selected stands upright.
  const upright = { source: await picture(Array<string[]>(6).fill(Array<string>(3).fill('red'))), look: {} }
  const dialog = mount(UiImageTransformDialog, {
    attachTo: document.body,
    props: { modelValue: true, source, look, mode: 'crop', others: () => [upright] },
  })
  await expect.poll(() => button('Apply')).toBeTruthy()
  dialog.findComponent({ name: 'UiSelect' }).vm.$emit('update:modelValue', '3:2')
  button('Apply')!.click()
  await expect.poll(() => dialog.emitted('processed')).toBeTruthy()
  const [[file, other]] = dialog.emitted<[File[]]>('processed')![0]!
  expect(await pixelsOf(file!)).toEqual(Array<string[]>(6).fill(Array<string>(4).fill(BLUE)))
  // The upright 3 × 6 picture is measured by its own look and loses height down to 3 × 2.
  expect(await pixelsOf(other!)).toEqual(Array<string[]>(2).fill(Array<string>(3).fill(RED)))
  dialog.unmount()
})

// The left middle is (-0.5, 0) from the centre. One quarter turn makes it (0, 0.5), the bottom
// middle of the picture, and flipV then moves that to the top. -90 counts as three quarter turns,
// and 3 degrees as none.
test.each([
  [{ rotation: 90 }, [0.5, 1]],
  [{ rotation: -90 }, [0.5, 0]],
  [{ flipH: true, rotation: 3 }, [1, 0.5]],
  [{ flipV: true, rotation: 90 }, [0.5, 0]],
])('with %j people see at the left what the picture has at %j', (look, place) => {
  expect(placeInPicture(look, 0, 0.5)).toEqual(place)
})

test('a picture that can not be read is reported, and the dialog stays', async () => {
  // The type claims a PNG but the bytes are none, so the failure comes from decoding.
  const source = new Blob(['x'], { type: 'image/png' })
  const dialog = mount(UiImageTransformDialog, {
    attachTo: document.body,
    props: { modelValue: true, source, mode: 'crop' },
  })
  await expect.poll(() => button('Apply')).toBeTruthy()
  button('Apply')!.click()
  await expect.poll(() => document.querySelector('[role="alert"]')?.textContent).toBeTruthy()
  // The dialog would ask to be closed through this event; its absence means that it stays open
  // with the message.
  expect(dialog.emitted('update:modelValue')).toBeUndefined()
  dialog.unmount()
})
