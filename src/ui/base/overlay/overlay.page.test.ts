/*
 * Checks in a live page how floating layers stack, carry their theme, count as dialogs and answer
 * to touch. The root element and `openDialogs` belong to the page or a module and not to one test,
 * so mounted components go after each test and the next one waits until the root has left. Tests
 * that take the root by hand have to release it themselves, or that wait would fail.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h, ref, withDirectives } from 'vue'
import { ensureOverlayRoot, openDialogs } from './overlay-root'
import { vSheetGrip } from './sheet-grip'
import { collectThemeVariables } from './theme-variables'
import UiOverlay from './UiOverlay.vue'

enableAutoUnmount(afterEach)
// `enableAutoUnmount` throws when it is already on, so it is switched off for whoever shares the
// module next.
afterAll(disableAutoUnmount)

const root = () => document.querySelector<HTMLElement>('[data-ui-overlay-root]')
const layerOf = (text: string) =>
  Array.from(document.querySelectorAll<HTMLElement>('[data-ui-overlay]')).find((layer) => layer.textContent === text)
/**
 * Without such a layer this is NaN, which equals no expected number, so `waitFor` goes on trying.
 * An empty `zIndex` reads as 0.
 */
const orderOf = (text: string) => Number(layerOf(text)?.style.zIndex)

// Whatever an earlier test had floating fades first.
beforeEach(() => vi.waitFor(() => expect(root()).toBeNull()))

test('the root counts up while anyone holds it, and starts again afterwards', () => {
  const first = ensureOverlayRoot(document)
  const second = ensureOverlayRoot(document)
  expect([first.raise(), second.raise(), first.raise(5)]).toEqual([1, 2, 6])
  first.release()
  // A second release by the same holder must not use up the hold of `second`: the root has to be
  // there still.
  first.release()
  expect(root()).not.toBeNull()
  second.release()
  expect(root()).toBeNull()
  const next = ensureOverlayRoot(document)
  expect(next.raise()).toBe(1)
  next.release()
})

test('what floats next is seen also where a page was emptied under what floated before', () => {
  const lost = ensureOverlayRoot(document)
  lost.element.remove()
  const next = ensureOverlayRoot(document)
  // This release comes late, when a new root is in the page. It must not count against the holders
  // of that one, or `last` would get another element than `next`.
  lost.release()
  const last = ensureOverlayRoot(document)
  expect([next.element, last.element]).toEqual([root(), root()])
  next.release()
  last.release()
  expect(root()).toBeNull()
})

test('layers stack in the order of opening, and above the layer they were opened from', async () => {
  const states = ref({ a: 'closed', b: 'open' })
  const box = (name: 'a' | 'b', inner?: () => unknown) =>
    h(UiOverlay, null, () => [h('i', { 'data-state': states.value[name] }, name), inner?.()])
  mount(
    defineComponent(() => () => [box('a'), box('b')]),
    { attachTo: document.body },
  )
  await vi.waitFor(() => expect([orderOf('a'), orderOf('b')]).toEqual([0, 1]))
  // `a` opens after `b` and so takes the next number, 2, although it comes first in the page; `b`
  // keeps its 1.
  states.value = { a: 'open', b: 'open' }
  await vi.waitFor(() => expect([orderOf('a'), orderOf('b')]).toEqual([2, 1]))
})

test('an open layer follows the theme of where it was declared', async () => {
  const theme = ref('rgb(1, 2, 3)')
  mount(
    defineComponent(
      () => () =>
        h(
          'div',
          { style: { '--qrn-kit-ui-accent': theme.value, '--qrn-kit-docx-page': '1px', '--other': '1' } },
          h(UiOverlay, null, () => h('i', 'panel')),
        ),
    ),
    { attachTo: document.body },
  )
  const read = (name: string) => layerOf('panel')?.style.getPropertyValue(name)
  await vi.waitFor(() => expect(read('--qrn-kit-ui-accent')).toBe('rgb(1, 2, 3)'))
  // `--qrn-kit-docx-page` is not in the fixed list of names and is copied for its prefix alone.
  // `--other` has no such prefix, so reading it gives an empty text.
  expect([read('--qrn-kit-docx-page'), read('--other')]).toEqual(['1px', ''])
  theme.value = 'rgb(4, 5, 6)'
  await vi.waitFor(() => expect(read('--qrn-kit-ui-accent')).toBe('rgb(4, 5, 6)'))
})

test('dialogs count from opening until they close or go', async () => {
  const state = ref('open')
  const dialog = () => mount(() => h(UiOverlay, { kind: 'dialog' }, () => h('i', { 'data-state': state.value })))
  const first = dialog()
  dialog()
  await vi.waitFor(() => expect(openDialogs.value).toBe(2))
  // Unmounting counts down at once, so nothing is awaited here. The second dialog stays mounted
  // and leaves the count only by its state.
  first.unmount()
  expect(openDialogs.value).toBe(1)
  state.value = 'closed'
  await vi.waitFor(() => expect(openDialogs.value).toBe(0))
})

test('there is no theme without an element', () => expect(collectThemeVariables(null)).toEqual({}))

// The sheet takes hold within 44 pixels of its edge and goes when pulled more than 90, or faster
// than 0.5 pixels a millisecond. So 30 and 10 is held but too short, 30 and 200 goes, and 120 is
// never held, however far the pull.
test.each([
  [30, 10, false],
  [30, 200, true],
  [120, 200, false],
])('a sheet held %i pixels below its edge and pulled down by %i goes: %s', (from, way, isGone) => {
  const close = vi.fn()
  const sheet = mount(
    defineComponent(() => () => withDirectives(h('div', { style: 'height: 400px' }), [[vSheetGrip, { close }]])),
    { attachTo: document.body },
  ).element
  const { top } = sheet.getBoundingClientRect()
  const touch = (type: string, down: number) => {
    const finger = new Touch({ identifier: 0, target: sheet, clientX: 20, clientY: top + from + down })
    const touches = type === 'touchend' ? [] : [finger]
    sheet.dispatchEvent(new TouchEvent(type, { touches, cancelable: true, bubbles: true }))
  }
  const started = performance.now()
  touch('touchstart', 0)
  touch('touchmove', way)
  // The grip reads speed from the time stamps of the events. Over some 40 ms, 10 pixels make about
  // 0.25 a millisecond; sent at once, they would count as a fast pull and close the sheet.
  while (performance.now() - started < 40);
  touch('touchend', way)
  expect(close).toHaveBeenCalledTimes(isGone ? 1 : 0)
})
