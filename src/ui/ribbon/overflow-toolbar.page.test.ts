/*
 * Mounts the toolbar in the page and changes nothing but its font size, to see a group leave for
 * the menu and return.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import UiOverflowToolbar from './UiOverflowToolbar.vue'

test('a group comes back from the menu when the letters of the others get narrower', async () => {
  const text = () => h('span', { style: 'white-space: nowrap' }, 'Some letters')
  const toolbar = mount(UiOverflowToolbar<'a' | 'b' | 'c'>, {
    props: { groups: [{ id: 'a' }, { id: 'b' }, { id: 'c' }], toolbarLabel: 'Tools', overflowLabel: 'More' },
    slots: { a: text, b: text, c: text },
    attachTo: document.body,
  })
  const element = toolbar.element as HTMLElement
  // The width stays fixed, so the toolbar has to notice that its groups have grown rather than
  // itself.
  element.style.cssText += '; width: 330px; font: 14px monospace'
  const shown = () => element.querySelectorAll(':scope > [data-toolbar-group]').length
  // Each count is polled, because the new fit comes after the style change.
  await vi.waitFor(() => expect(shown()).toBe(3))
  element.style.fontSize = '18px'
  await vi.waitFor(() => expect(shown()).toBe(2))
  element.style.fontSize = '14px'
  await vi.waitFor(() => expect(shown()).toBe(3))
  toolbar.unmount()
})
