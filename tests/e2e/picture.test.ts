/*
 * Tests the picture editor with a small bitmap built in memory, whose two colours tell which part
 * is left after a cut. On the desktop the picture is turned, restored, cropped by keyboard and
 * exported, and the exported PNG is decoded again to check its size and a pixel. On a phone the
 * crop frame is dragged by its corner and applied in two ways.
 */
import { expect } from 'vitest'
import { phone, test } from './open-page'

/** 40 × 20 pixels, left half red, right half blue, as a bitmap without compression. */
function bitmap(): Buffer {
  const [width, height] = [40, 20]
  const header = Buffer.alloc(54)
  header.write('BM')
  // The size of the whole file: 54 + 40 × 20 × 3 = 2454 bytes.
  header.writeUInt32LE(54 + width * height * 3, 2)
  header.writeUInt32LE(54, 10)
  header.writeUInt32LE(40, 14)
  header.writeInt32LE(width, 18)
  // A positive height means that rows are stored from the bottom up. It makes no difference here,
  // because the rows are all alike.
  header.writeInt32LE(height, 22)
  header.writeUInt16LE(1, 26)
  header.writeUInt16LE(24, 28)
  // Bitmaps store blue, green, red, so [0, 0, 255] is red. A row takes 40 × 3 = 120 bytes, a
  // multiple of four as the format demands; another width might need padding.
  const row = [...Array(20).fill([0, 0, 255]), ...Array(20).fill([255, 0, 0])].flat()
  return Buffer.concat([header, ...Array.from({ length: height }, () => Buffer.from(row))])
}
const file = { name: 'flag.bmp', mimeType: 'image/bmp', buffer: bitmap() }

test('a picture is turned, taken back, cropped and exported', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.locator('input[type=file]').first().setInputFiles(file)
  const status = page.getByText('Output size: 20 × 40')
  await page.getByRole('button', { name: 'Rotate right' }).click()
  await status.waitFor()
  await page.keyboard.press('Control+z')
  await status.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Crop', exact: true }).click()
  await page.getByRole('button', { name: 'Resize crop from top left' }).click()
  // Both presses together have to move the left edge by 20 pixels, which leaves the blue right
  // half of 20 × 20.
  for (let step = 0; step < 2; step++) await page.keyboard.press('Shift+ArrowRight')
  await page.getByRole('button', { name: 'Apply crop' }).click()
  await page.getByText('Output size: 20 × 20').waitFor()

  await page.getByRole('tab', { name: 'File', exact: true }).click()
  await page.getByRole('button', { name: 'Export' }).click()
  await page.getByRole('menuitem', { name: 'PNG' }).click()
  const download = page.waitForEvent('download')
  await page.getByRole('dialog').getByRole('button', { name: 'Export' }).click()
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  const png = Buffer.concat(chunks)
  // A PNG holds its width at byte 16 and its height at byte 20, both big-endian.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([20, 20])
  const blue = await page.evaluate(async (base64) => {
    const picture = await createImageBitmap(await (await fetch(`data:image/png;base64,${base64}`)).blob())
    const context = new OffscreenCanvas(20, 20).getContext('2d')!
    context.drawImage(picture, 0, 0)
    return [...context.getImageData(0, 0, 1, 1).data]
  }, png.toString('base64'))
  // The first pixel is blue and opaque only if the red half was cut away.
  expect(blue).toEqual([0, 0, 255, 255])
})

test('a phone cuts a picture by finger', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page.locator('input[type=file]').first().setInputFiles(file)
  await page.getByRole('button', { name: 'Edit' }).click()
  // Presses 8 pixels right of and 4 below the handle's own box, which must still catch it, then
  // drags 10 to the right and 4 down.
  const drawFrame = async () => {
    await page.getByRole('button', { name: 'Crop', exact: true }).click()
    const corner = (await page.getByRole('button', { name: 'Resize crop from top left' }).boundingBox())!
    // Fingers are broader than what they press.
    await page.mouse.move(corner.x + corner.width + 8, corner.y + corner.height + 4)
    await page.mouse.down()
    await page.mouse.move(corner.x + corner.width + 18, corner.y + corner.height + 8)
    await page.mouse.up()
  }
  await drawFrame()
  await page.getByRole('button', { name: 'Apply crop' }).click()
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByRole('region', { name: 'View and edit picture' }).waitFor()

  // "Done" cuts it, too.
  await drawFrame()
  await page.getByRole('button', { name: 'Done editing' }).click()
  await page.getByRole('button', { name: 'Edit document' }).click()
  // The first cut was undone, so an Undo that can be pressed comes from the second.
  await expect.poll(() => page.getByRole('button', { name: 'Undo' }).isEnabled()).toBe(true)
})
