/*
 * Checks that comparing with the original ends as soon as the picture changes. Commands are
 * emitted from the ribbon component as its buttons would, and its `showBefore` prop tells what the
 * editor made of them.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import ImageEditor from './ImageEditor.vue'
import ImageRibbonGroups, { type ImageCommand } from './ImageRibbonGroups.vue'

test('who turns a picture or undoes that while comparing sees the picture again, not the original', async () => {
  const source = await new OffscreenCanvas(40, 20).getContext('2d')!.canvas.convertToBlob()
  const wrapper = mount(ImageEditor, { props: { source, fileName: 'pier.png' }, attachTo: document.body })
  await vi.waitFor(() => expect(wrapper.emitted('loaded')).toBeTruthy())
  const ribbon = wrapper.findComponent(ImageRibbonGroups)
  const give = async (command: ImageCommand) => {
    ribbon.vm.$emit('command', command)
    // The prop reaches the ribbon with the next render, not at once.
    await wrapper.vm.$nextTick()
    return ribbon.props('showBefore')
  }
  expect([await give('toggle-before'), await give('rotate-right'), await give('toggle-before')]).toEqual([
    true,
    false,
    true,
  ])
  // Undo comes by keyboard here, from inside the stage, and takes the turn back while the original
  // is showing.
  document.body
    .querySelector('[class*=stage]')!
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true }))
  await vi.waitFor(() => expect(ribbon.props('showBefore')).toBe(false))
  wrapper.unmount()
})
