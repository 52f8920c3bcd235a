/*
 * Mounts the phone editor in a real browser, zooms in until the picture overflows its stage, then
 * starts cropping and expects the far corner's handle within view.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import MobileImage from './MobileImage.vue'

test('whoever has looked at a part of the picture sees all corners to crop it by', async () => {
  const canvas = new OffscreenCanvas(900, 600)
  canvas.getContext('2d')!.fillRect(0, 0, 90, 90)
  const picture = await canvas.convertToBlob()
  const style = 'width: 360px; height: 640px'
  const wrapper = mount(MobileImage, { props: { source: picture }, attrs: { style }, attachTo: document.body })
  const stage = page.getByRole('region', { name: 'Image.png' })
  const element = await stage.findElement()
  // Each try sends another zoom step, since the stage may not react to the first ones; wheel
  // events with Ctrl held are how browsers report a pinch on a trackpad.
  await vi.waitFor(() => {
    element.dispatchEvent(new WheelEvent('wheel', { deltaY: -60, ctrlKey: true, bubbles: true, cancelable: true }))
    expect(element.scrollWidth).toBeGreaterThan(element.clientWidth + 100)
  })
  await userEvent.click(page.getByRole('button', { name: 'Crop', exact: true }))
  await expect.element(page.getByRole('button', { name: 'Resize crop from bottom right' })).toBeInViewport()
  wrapper.unmount()
})
