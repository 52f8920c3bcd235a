/*
 * Runs the editor in a real browser without a source and gives it its first picture, once through
 * the file input and once by pasting. The first test follows the name from the uploaded file to
 * the delivered one; the second checks when a paste is taken.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { registerFileDelivery } from '@/core/host'
import ImageEditor from './ImageEditor.vue'

test('a new picture is called as the file that it begins with, until somebody renames it', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const wrapper = mount(ImageEditor, { props: { fileName: 'Image.png' }, attachTo: document.body })
  const file = new File([await canvas.convertToBlob()], 'lighthouse.png', { type: 'image/png' })
  const input = document.querySelector<HTMLInputElement>('.vornix-image-empty input')!
  await userEvent.upload(page.elementLocator(input), file)
  // The editor only announces the name; the prop stays `Image.png` until the parent changes it,
  // which the next step does by hand.
  await vi.waitFor(() => expect(wrapper.emitted('named')).toEqual([['lighthouse.png']]))
  await wrapper.setProps({ fileName: 'Pier No. 2.png' })
  const deliver = vi.fn(async () => {})
  // Stands in for the host, so that saving hands the file to `deliver`; the returned function
  // takes the registration back before the next test.
  const takeBack = registerFileDelivery(deliver)
  await userEvent.keyboard('{Control>}s{/Control}')
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledWith(expect.objectContaining({ fileName: 'Pier No. 2.png' })))
  takeBack()
  wrapper.unmount()
})

test('a new picture begins with one that is pasted', async () => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const wrapper = mount(ImageEditor, { props: { fileName: 'Image.png' }, attachTo: document.body })
  await page.getByText('No picture yet').findElement()
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
  const pasteInto = (target: Element) =>
    target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // It may be meant for somebody else.
  wrapper.element.style.display = 'none'
  // `dispatchEvent` returns false once a listener has prevented the default, so true means that
  // the hidden editor left the paste alone.
  expect(pasteInto(document.body)).toBe(true)
  wrapper.element.style.display = ''
  expect(pasteInto(document.body)).toBe(false)
  await expect.element(page.getByText('40 × 20')).toBeVisible()
  wrapper.unmount()
})
