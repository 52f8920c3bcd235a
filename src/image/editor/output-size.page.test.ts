/*
 * Drives the output dialog in a real browser, with the two number fields as width and height. The
 * first test covers how they follow each other while somebody types, the second what one dialog
 * passes on to the next one mounted after it.
 */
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
  // The sides keep 3:2, so a height of 600 gives a width of 900.
  await expect.element(width).toHaveValue(900)
  // What is typed stays until the field is left.
  await userEvent.click(width)
  // The caret goes to the end of 900, and the added 0 makes it 9000. The height then shows the
  // picture's own 1200 and not 6000.
  await userEvent.keyboard('{End}0')
  await expect.element(width).toHaveValue(9000)
  await expect.element(height).toHaveValue(1200)
  // Two digits less leave 90, and the height follows to 60.
  await userEvent.keyboard('{Backspace}{Backspace}{Tab}')
  await expect.element(width).toHaveValue(90)
  await expect.element(height).toHaveValue(60)
  wrapper.unmount()
})

test('photos that are exported one after another get the same size and quality, but none that is saved', async () => {
  const state = defaultImageState()
  const ask = (intent: 'export' | 'save', [width, height]: readonly [number, number]) => {
    const props = { modelValue: true, state, size: { width, height }, fileName: 'a.jpg', intent, initialFormat: 'jpeg' }
    return mount(ImageOutputDialog, { props: props as never, attachTo: document.body })
  }
  const width = page.getByRole('spinbutton').first()
  // The 800 typed first holds for the longer side: the upright photo gets 3000 × 800 / 4000 = 600,
  // and the small one stays at 640. Saving offers the full 4000 and leaves the 800 for the next
  // export. Typing the full 4000 lifts the limit, so the last photo is offered at 5000.
  for (const [intent, photo, offered, typed] of [
    ['export', [4000, 3000], 4000, '800'],
    ['export', [3000, 4000], 600, undefined],
    ['export', [640, 480], 640, undefined],
    ['save', [4000, 3000], 4000, undefined],
    ['export', [4000, 3000], 800, '4000'],
    ['export', [5000, 3000], 5000, undefined],
  ] as const) {
    const dialog = ask(intent, photo)
    await expect.element(width).toHaveValue(offered)
    if (typed) await userEvent.fill(width, typed)
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => dialog.emitted('confirm')).toHaveLength(1)
    dialog.unmount()
  }
})
