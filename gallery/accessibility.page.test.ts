/*
 * Shows one gallery page after another in a colour scheme and language, opens a menu or dialog
 * where the row names one, and lets axe-core look for faults. The rows share the reactive gallery
 * state and the root element, so each row sets page, scheme and language before it mounts.
 */
import { mount } from '@vue/test-utils'
import axe from 'axe-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '@/ui/controls/dialog/DialogPanel.vue'
import { gallery } from './gallery-state'
import GalleryPage from './GalleryPage.vue'
import '@/ui/menu/DropdownMenu.vue'
import { loadIcons } from '@/ui/base'

const root = document.documentElement
const { colorScheme } = root.style
const { lang } = root
beforeAll(loadIcons)
afterAll(() => {
  root.style.colorScheme = colorScheme
  root.lang = lang
})

test.each([
  ['controls', 'light', 'en-US', undefined],
  ['controls', 'dark', 'zh-CN', undefined],
  ['menus', 'light', 'en-US', 'Shapes'],
  ['menus', 'dark', 'zh-CN', '样式'],
  ['dialogs', 'light', 'en-US', 'Page setup'],
  ['dialogs', 'dark', 'zh-CN', '页面设置'],
  ['states', 'dark', 'en-US', undefined],
  ['shell', 'light', 'zh-CN', undefined],
  ['shell', 'dark', 'en-US', undefined],
  ['tools', 'light', 'en-US', 'Reduce size'],
  ['tools', 'dark', 'zh-CN', undefined],
  ['canvas', 'light', 'en-US', undefined],
  ['comments', 'light', 'zh-CN', undefined],
  ['comments', 'dark', 'en-US', undefined],
])('%s in %s and %s has no serious fault (open: %s)', async (page, scheme, locale, opened) => {
  Object.assign(gallery, { page, scheme, locale })
  root.style.colorScheme = scheme
  root.lang = locale
  const view = mount(GalleryPage, { attachTo: document.body })
  if (opened) {
    const button = view.findAll('button').find((candidate) => candidate.text().trim() === opened)
    await button!.trigger('click')
    await expect.poll(() => document.querySelector('[role="menu"], [role="dialog"]')).not.toBeNull()
  }
  // Colours in mid-transition would falsify the contrast that axe measures, so running animations
  // are awaited. Endless ones are left out, because their `finished` promise would never settle.
  const passing = document
    .getAnimations()
    .filter((animation) => animation.effect?.getComputedTiming().endTime !== Infinity)
  // A cancelled animation rejects its promise; that must not fail the test.
  await Promise.allSettled(passing.map((animation) => animation.finished))
  const { violations } = await axe.run(document, { resultTypes: ['violations'] })
  const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')
  // Compares texts instead of a count, so that a failure prints each rule with the HTML that broke
  // it.
  expect(serious.map(({ id, nodes }) => `${id}: ${nodes.map((node) => node.html).join(' ')}`)).toEqual([])
  view.unmount()
})
