/*
 * Runs the editor in a browser and works its buttons, crop handles and keys to see what cropping,
 * turning and background removal do to a picture. openPicture builds a document with a kernel,
 * saves it, opens the editor on the result and clicks the picture, so that the picture tools have
 * a selection to work on. The tests then look at the screen or at the document, and poll where a
 * change arrives later.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { encodePng } from '@/graphics/pictures'
import { ids, openDocument, run } from '@/kernels/docx/document.fixture'
import type { ParagraphBlock, PictureNode } from '@/word/model'
import { openEditor } from '../editor.fixture'

/**
 * Looks the element up anew at each call, so that polls see a redrawn picture.
 */
const picture = () => document.querySelector('.qrn-kit-docx-word-inline--picture')!

async function openPicture(count = 1) {
  const kernel = openDocument('<w:p><w:r><w:t>One</w:t></w:r></w:p>')
  // The file holds one pixel; the size given on registering, 90 by 60, is what the tests of size
  // count on.
  const bytes = encodePng(Uint8Array.of(0, 0, 0, 255), 1, 1)
  kernel.registerMedia('photo', { bytes, mimeType: 'image/png', size: { width: 90, height: 60 } })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  for (let index = 0; index < count; index++) run(kernel, { type: 'picture.insert', at, assetId: 'photo' })
  const editor = await openEditor('', { source: kernel.save() })
  await expect.poll(picture).not.toBeNull()
  await page.elementLocator(picture()).click()
  return editor
}
/**
 * Without the exact match, the name would also fit the handles, such as "Crop, left".
 */
const crop = page.getByRole('button', { name: 'Crop', exact: true })

test.each(['Enter', 'Escape'])('%s ends cropping and leaves the picture selected', async (key) => {
  const editor = await openPicture()
  await crop.click()
  await expect.element(crop).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard(`{${key}}`)
  await expect.element(crop).toHaveAttribute('aria-pressed', 'false')
  // An Enter that got through to the text would have split the paragraph in two.
  expect(editor.getDocument().blocks).toHaveLength(1)
})

test('what is left of a picture behind the text stays where it was when its left side is cut off', async () => {
  await openPicture()
  await page.getByRole('button', { name: 'Wrap text' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Behind the text' }).click()
  await crop.click()
  const { left, right } = picture().getBoundingClientRect()
  const handle = page.getByRole('button', { name: 'Crop, left', exact: true })
  handle.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true, cancelable: true }))
  // The left side has to have moved first, or the right side would be compared before anything had
  // happened.
  await expect.poll(() => picture().getBoundingClientRect().left).toBeGreaterThan(left)
  expect(picture().getBoundingClientRect().right).toBeCloseTo(right, 0)
})

test('a cropped picture keeps its crop and its size when its background is removed', async () => {
  const editor = await openPicture()
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as PictureNode
  await crop.click()
  const handle = page.getByRole('button', { name: 'Crop, left', exact: true })
  handle.element().dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true, cancelable: true }))
  await expect.poll(() => node().crop?.left).toBeGreaterThan(0)
  const before = node()
  await page.getByRole('button', { name: 'Remove background' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Apply' }).click()
  // A new asset shows that the change has arrived; before that, the comparison below would pass by
  // itself.
  await expect.poll(() => node().assetId).not.toBe(before.assetId)
  const { crop: cut, widthPx, heightPx } = before
  expect(node()).toMatchObject({ crop: cut, widthPx, heightPx })
})

test('the handles of a turned picture lie above the picture beside it, and its sides go along with them', async () => {
  const editor = await openPicture(2)
  await page.getByRole('button', { name: 'Rotate right 90°' }).click()
  await expect.poll(() => picture().getBoundingClientRect().height).toBeGreaterThan(80)
  const { right, top, bottom } = picture().getBoundingClientRect()
  // The second picture stands beside the first, so the topmost element 3 px beyond the right side
  // tells which of them is in front.
  const handle = document.elementFromPoint(right + 3, (top + bottom) / 2)!
  expect(handle.className).toContain('picture-handle')
  const send = (type: string, clientX: number) =>
    handle.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, pointerId: 1, clientX }))
  for (const [type, x] of [
    ['pointerdown', 0],
    ['pointermove', 30],
    ['pointerup', 30],
  ] as const)
    send(type, x)
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as PictureNode
  // After a quarter turn, the side on the right belongs to the picture's own height: 60 plus the
  // 30 px of the drag.
  await expect.poll(() => Math.round(node().heightPx ?? 0)).toBe(90)
})
