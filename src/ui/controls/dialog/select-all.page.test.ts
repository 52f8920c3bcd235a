/*
 * Checks in a real browser that Ctrl+A inside an open dialog stays within the focused field, and
 * selects nothing while a checkbox has the focus.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import UiDialog from './UiDialog.vue'

test('"Select all" in a dialog takes the text of a field, never the words of the page', async () => {
  const wrapper = mount(UiDialog, {
    attachTo: document.body,
    props: { modelValue: true, title: 'Protection' },
    slots: { default: '<input type="checkbox" /><input value="Tea" />' },
  })
  await vi.waitFor(() => expect(document.activeElement).toHaveProperty('type', 'checkbox'))
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(String(document.getSelection())).toBe('')
  // End drops any selection that Tab made, so only Ctrl+A can explain why "s" replaces "Tea"
  // instead of giving "Teas".
  await userEvent.keyboard('{Tab}{End}{Control>}a{/Control}s')
  await expect.poll(() => document.activeElement).toHaveProperty('value', 's')
  wrapper.unmount()
})
