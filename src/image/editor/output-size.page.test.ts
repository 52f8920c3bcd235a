import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defaultImageState } from '../model'
import ImageOutputDialog from './ImageOutputDialog.vue'

test('the other side follows the one that is typed, and an emptied one comes back', async () => {
  const size = { width: 1800, height: 1200 }
  const state = defaultImageState()
  const props = { modelValue: true, state, size, fileName: 'a.jpg', intent: 'export', initialFormat: 'jpeg' } as const
  const wrapper = mount(ImageOutputDialog, { props, attachTo: document.body })
  const [width, height] = [page.getByRole('spinbutton').first(), page.getByRole('spinbutton').last()]
  await userEvent.clear(width)
  await userEvent.keyboard('{Tab}')
  await expect.element(width).toHaveValue(1800)
  await userEvent.fill(height, '600')
  await expect.element(width).toHaveValue(900)
  // What is typed stays until the field is left.
  await userEvent.click(width)
  await userEvent.keyboard('{End}0')
  await expect.element(width).toHaveValue(9000)
  await expect.element(height).toHaveValue(1200)
  await userEvent.keyboard('{Backspace}{Backspace}{Tab}')
  await expect.element(width).toHaveValue(90)
  await expect.element(height).toHaveValue(60)
  wrapper.unmount()
})
