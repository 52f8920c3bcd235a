/*
 * Mounts the editor on small drawn pictures with recovery switched on and looks at what it keeps,
 * restores, copies and exports. A crash is played by unmounting without saving and opening the
 * same name again, so the tests share one store and one file name. The results are decoded again,
 * because their measures show whether a turn or a crop really reached the pixels.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { RecoveryStore } from '@/core/recovery'
import ImageEditor from './ImageEditor.vue'

const store = new RecoveryStore()
// The tests all use `plan.png`, so work kept by one would otherwise be offered in the next.
afterEach(() => store.delete('plan.png', 'image'))

async function open(source: Blob) {
  const wrapper = mount(ImageEditor, {
    props: { source, fileName: 'plan.png', recoveryEnabled: true },
    attachTo: document.body,
  })
  const editor = wrapper.vm as unknown as { isDirty(): boolean; ready(): boolean; exportFile(): Promise<Blob> }
  // Commands given before the picture has loaded would have nothing to work on.
  await vi.waitFor(() => expect(editor.ready()).toBe(true))
  return { wrapper, editor }
}

test('what was done to a picture comes back after a crash, as unsaved work', async () => {
  await page.viewport(1280, 800)
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const source = await canvas.convertToBlob()
  const first = await open(source)
  await page.getByRole('button', { name: 'Rotate right' }).click()
  // Keeping happens some time after the change; unmounting earlier could leave nothing to restore.
  await vi.waitFor(async () => expect(await store.get('plan.png', 'image')).toBeDefined())
  first.wrapper.unmount()

  const { wrapper, editor } = await open(source)
  // Kept work is only offered at first: the picture counts as unchanged until Restore is pressed.
  expect(editor.isDirty()).toBe(false)
  await page.getByRole('button', { name: 'Restore', exact: true }).click()
  await vi.waitFor(() => expect(editor.isDirty()).toBe(true))
  // Restored work is where the new history begins, so there is no earlier step to go back to.
  await expect.element(page.getByRole('button', { name: /^Undo/ }).first()).toBeDisabled()
  const { width, height } = await createImageBitmap(await editor.exportFile())
  // The picture of 40 × 20 was turned once, so its sides have changed places.
  expect([width, height]).toEqual([20, 40])
  wrapper.unmount()
})

test('whoever opens another picture of that name is told that the kept work was done in the first', async () => {
  // Both pictures have the same name and size and differ in color alone, so only their content can
  // tell them apart.
  const pictureOf = async (color: string) => {
    const canvas = new OffscreenCanvas(40, 20)
    const context = canvas.getContext('2d')!
    context.fillStyle = color
    context.fillRect(0, 0, 40, 20)
    return canvas.convertToBlob()
  }
  const first = await open(await pictureOf('red'))
  await page.getByRole('button', { name: 'Rotate right' }).click()
  await vi.waitFor(async () => expect(await store.get('plan.png', 'image')).toBeDefined())
  first.wrapper.unmount()
  const { wrapper } = await open(await pictureOf('blue'))
  await expect
    .element(page.getByText('These changes were made in another file of this name', { exact: false }))
    .toBeVisible()
  await page.getByRole('button', { name: 'Discard changes' }).click()
  wrapper.unmount()
})

test('Ctrl+C copies the picture as it is now', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const { wrapper } = await open(await canvas.convertToBlob())
  await page.getByRole('button', { name: 'Rotate right' }).click()
  // The real clipboard may ask for permission; the replacement also keeps what was written, to be
  // read below.
  const write = vi.spyOn(navigator.clipboard, 'write').mockResolvedValue()
  await userEvent.keyboard('{Control>}c{/Control}')
  await vi.waitFor(() => expect(write).toHaveBeenCalled())
  const { width, height } = await createImageBitmap(await write.mock.calls[0]![0][0]!.getType('image/png'))
  expect([width, height]).toEqual([20, 40])
  write.mockRestore()
  wrapper.unmount()
})

test('pressed again, Crop cuts the picture to the frame', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const { wrapper, editor } = await open(await canvas.convertToBlob())
  const crop = page.getByRole('button', { name: 'Crop', exact: true })
  await crop.click()
  const corner = page.getByRole('button', { name: 'Resize crop from bottom right' })
  await expect.element(corner).toBeVisible()
  ;(corner.element() as HTMLElement).focus()
  // With Shift an arrow key moves the corner by ten pixels: 10 of 40 cuts a quarter off the right,
  // which leaves 30 × 20.
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  await crop.click()
  await expect.element(corner).not.toBeInTheDocument()
  const { width, height } = await createImageBitmap(await editor.exportFile())
  expect([width, height]).toEqual([30, 20])
  wrapper.unmount()
})
