/*
 * Mounts the ribbon groups and one format section to check what they pass on: capabilities decide
 * which sections and dialogs exist, events of a section open a dialog, and events of the dialog
 * leave through the groups. Child components are driven by emitting their events directly, so no
 * picture is processed here.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test } from 'vitest'
import UiImageFormatSection from './UiImageFormatSection.vue'
import UiImageOptimizeDialog from './UiImageOptimizeDialog.vue'
import UiImageTransformDialog from './UiImageTransformDialog.vue'
import UiImageFormatRibbonGroups from './UiImageFormatRibbonGroups.vue'

enableAutoUnmount(afterEach)
// Auto-unmounting is state of the test library itself and may be enabled only once at a time, so
// it is given back at the end.
afterAll(disableAutoUnmount)

test('groups and dialogs follow what the editor can do', async () => {
  const groups = mount(UiImageFormatRibbonGroups)
  const sections = () => groups.findAllComponents(UiImageFormatSection).map((section) => section.props('section'))
  expect([sections(), groups.findComponent(UiImageOptimizeDialog).exists()]).toEqual([[], false])
  await groups.setProps({ capabilities: { altText: true } })
  expect(sections()).toEqual(['accessibility'])
  await groups.setProps({
    capabilities: { optimize: true, rotate: true },
    optimizeSources: [{ source: 'blob:x', name: 'x' }],
  })
  expect(sections()).toEqual(['adjust', 'arrange'])
  // Only a list for the whole document was given, no selected picture, so the button is disabled.
  // The list doesn't reach the dialog either, as documentOptimize is not among the capabilities.
  expect(groups.findComponent(UiImageFormatSection).props('optimizeDisabled')).toBe(true)
  expect(groups.findComponent(UiImageOptimizeDialog).props('sources')).toEqual([])
})

test('a request for a processing opens its dialog, whose picture goes to the editor', async () => {
  const groups = mount(UiImageFormatRibbonGroups, {
    props: { capabilities: { cropPresets: true }, optimizeSource: 'blob:x' },
  })
  groups.findComponent(UiImageFormatSection).vm.$emit('request-crop-presets')
  await groups.vm.$nextTick()
  const dialog = groups.findComponent(UiImageTransformDialog)
  expect([dialog.props('mode'), dialog.props('modelValue')]).toEqual(['crop', true])
  const file = new File(['x'], 'x.png')
  // The mode 'crop' goes in as the third argument and comes out of the groups as true.
  dialog.vm.$emit('processed', [file], { width: 1 }, 'crop', [])
  dialog.vm.$emit('update:modelValue', false)
  await groups.vm.$nextTick()
  expect(groups.emitted('processed-files')).toEqual([[[file], { width: 1 }, true, []]])
  expect(groups.findComponent(UiImageTransformDialog).exists()).toBe(false)
})

test('the opacity changes once, however far its slider moves', async () => {
  const section = mount(UiImageFormatSection, { props: { section: 'appearance', capabilities: { opacity: true } } })
  const slider = section.get<HTMLInputElement>('input[type=range]')
  for (const value of ['0.8', '0.6', '0.5']) {
    slider.element.value = value
    // Each input event only changes the percentage shown; the one change event at the end carries
    // the value to the editor.
    await slider.trigger('input')
    expect(section.get('output').text()).toBe(`${Number(value) * 100}%`)
  }
  await slider.trigger('change')
  expect(section.emitted('update:opacity')).toEqual([[0.5]])
})
