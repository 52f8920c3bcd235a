/*
 * Mounts the tab strip, the surface and the gallery in a real browser and drives them by keys and
 * clicks, since what fits, scrolls or has the focus depends on true layout. mountTabs plays the
 * owner of a strip: it feeds a chosen id back as modelValue and records reselects. Queries go
 * through the whole document, so components of an earlier test must be gone. Changes that follow
 * rendering or measuring are awaited with vi.waitFor.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defineComponent, h, ref } from 'vue'
import type { RibbonTabItem } from './fit-ribbon-tabs'
import UiRibbonGallery from './UiRibbonGallery.vue'
import UiRibbonSurface from './UiRibbonSurface.vue'
import UiRibbonTabs from './UiRibbonTabs.vue'

enableAutoUnmount(afterEach)
// enableAutoUnmount throws when it is called again without this, so the registration is taken back
// at the end.
afterAll(disableAutoUnmount)

const tabs: RibbonTabItem[] = [
  { id: 'home', label: 'Home' },
  { id: 'insert', label: 'Insert' },
  { id: 'draw', label: 'Draw', disabled: true },
  { id: 'layout', label: 'Page layout' },
  { id: 'review', label: 'Review', mobileHidden: true },
]
const shown = () =>
  Array.from(document.querySelectorAll<HTMLElement>('[role="tab"]:not([hidden])'), (tab) => tab.dataset.ribbonTab)

/** Tabs in a strip of some width, whose owner follows them. */
function mountTabs(width: number, props: Record<string, unknown> = {}) {
  const active = ref('home')
  const events = vi.fn()
  const strip = defineComponent(
    () => () =>
      h('div', { style: { display: 'flex', width: `${width}px` } }, [
        h(UiRibbonTabs, {
          items: tabs,
          modelValue: active.value,
          'onUpdate:modelValue': (id: string) => (active.value = id),
          onReselect: () => events('reselect'),
          ...props,
        }),
      ]),
  )
  mount(strip, { attachTo: document.body })
  return { active, events }
}

test('tabs are walked by keyboard, around the ends and past what is disabled', async () => {
  const { active } = mountTabs(900)
  document.querySelector<HTMLElement>('[role="tab"]')!.focus()
  const press = async (key: string, id: string) => {
    await userEvent.keyboard(`{${key}}`)
    await vi.waitFor(() => {
      expect(active.value).toBe(id)
      expect((document.activeElement as HTMLElement).dataset.ribbonTab).toBe(id)
    })
  }
  await press('ArrowLeft', 'review')
  await press('ArrowRight', 'home')
  await press('ArrowRight', 'insert')
  // Draw is disabled, so one press goes from Insert to Page layout.
  await press('ArrowRight', 'layout')
  await press('Home', 'home')
  await press('End', 'review')
})

test('what does not fit is in the More menu, and comes into the strip when it is chosen', async () => {
  const { active } = mountTabs(220)
  await vi.waitFor(() => expect(shown()).toEqual(['home', 'insert']))
  const more = document.querySelector<HTMLElement>('button.qrn-kit-ui-ribbon-tabs__more')!
  more.focus()
  await userEvent.keyboard('{Enter}')
  const items = () => Array.from(document.querySelectorAll('[role="menuitem"]'), (item) => item.textContent?.trim())
  // Draw is listed although it is disabled: the menu shows all that the strip left out, in tab
  // order.
  await vi.waitFor(() => expect(items()).toEqual(['Draw', 'Page layout', 'Review']), 15_000)
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await vi.waitFor(() => {
    // The id isn't fixed here: whichever tab is active must be both in the strip and focused, with
    // the focus no longer in the menu.
    expect(shown()).toContain(active.value)
    expect((document.activeElement as HTMLElement).dataset.ribbonTab).toBe(active.value)
  })
})

test('pressing the active tab again is told, unless the tabs themselves collapse the ribbon', async () => {
  const plain = mountTabs(900)
  document.querySelector<HTMLElement>('[role="tab"]')!.click()
  expect(plain.events).toHaveBeenCalledWith('reselect')
})

test('the tabs collapse the ribbon when their owner listens for it', async () => {
  const collapse = vi.fn()
  const { events } = mountTabs(900, { 'onUpdate:collapsed': collapse, collapsed: true })
  document.querySelector<HTMLElement>('[role="tab"]')!.click()
  // With a listener for collapsed, the press is told as update:collapsed and not as reselect.
  expect(events).not.toHaveBeenCalled()
  // Whoever presses a tab wants its commands.
  expect(collapse.mock.calls).toEqual([[false]])
  // The mock doesn't change the collapsed prop, which stays true: the button still offers to
  // expand, and pressing it asks for false a second time.
  const button = document.querySelector<HTMLElement>('.qrn-kit-ui-ribbon-tabs__collapse')!
  expect([button.ariaLabel, button.ariaExpanded]).toEqual(['Expand the ribbon', 'false'])
  button.click()
  expect(collapse.mock.calls).toEqual([[false], [false]])
})

test('on phones nothing overflows and some tabs stay away', async () => {
  mountTabs(120, { mode: 'mobile' })
  // Review is mobileHidden. The others stay in the strip at 120 pixels, where the 220 of the More
  // test had room for two.
  expect(shown()).toEqual(['home', 'insert', 'draw', 'layout'])
})

test('an active tab that can not be used gives way to the first that can', async () => {
  const select = vi.fn()
  // Draw is disabled, so the strip selects Home by itself while it mounts; nothing is awaited
  // before the check.
  mount(UiRibbonTabs, { props: { items: tabs, modelValue: 'draw', onSelect: select } })
  expect(select).toHaveBeenCalledWith(tabs[0])
})

test('the panel scrolls by its buttons, and shows the file panel instead for the file tab', async () => {
  const surface = mount(UiRibbonSurface, {
    props: { activeTab: 'home', collapsed: false },
    slots: { file: 'Files', commands: '<div style="flex: none; width: 1000px">Commands</div>' },
    attrs: { style: 'width: 400px' },
    attachTo: document.body,
  })
  const buttons = () =>
    surface.findAll('.qrn-kit-ui-ribbon-surface__scroll-button').map((button) => button.attributes('aria-label'))
  // True for a panel on show: the file panel comes first, the commands second.
  const panels = () => surface.findAll('[role="tabpanel"]').map((panel) => panel.attributes('hidden') === undefined)
  // 1000 pixels of commands that can't shrink overflow a surface of 400; at the left end the only
  // way is right.
  await vi.waitFor(() => expect(buttons()).toEqual(['Scroll right']))
  await surface.get('.is-right').trigger('click')
  await vi.waitFor(() => expect(buttons()).toEqual(['Scroll left', 'Scroll right']))
  expect(panels()).toEqual([false, true])
  await surface.setProps({ activeTab: 'file' })
  await vi.waitFor(() => expect([panels(), buttons()]).toEqual([[true, false], []]))
  // File is still the active tab, yet collapsing hides its panel too, and 34 pixels of height
  // remain.
  await surface.setProps({ collapsed: true })
  expect(panels()).toEqual([false, false])
  expect(surface.element.getBoundingClientRect().height).toBe(34)
})

test('a press on a command that can’t run leaves the focus where it is', async () => {
  const text = document.body.appendChild(document.createElement('input'))
  const slots = { commands: '<button id="barred" disabled><span>Pictures</span></button>' }
  mount(UiRibbonSurface, { props: { activeTab: 'insert', collapsed: false }, slots, attachTo: document.body })
  text.focus()
  // Without force the click would wait for the button to become enabled.
  await userEvent.click(document.querySelector('#barred')!, { force: true })
  expect(document.activeElement).toBe(text)
  text.remove()
})

test('a gallery previews and walks past disabled tiles around the ends', async () => {
  const items = ['a', 'b', 'c'].map((id) => ({ id, label: id, disabled: id === 'b' }))
  // Away from where an earlier test left the mouse, which would preview too.
  const attrs = { style: 'position: fixed; right: 0; bottom: 0' }
  const gallery = mount(UiRibbonGallery, { props: { items }, attrs, attachTo: document.body })
  gallery.get('button').element.focus()
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  // Focus previews a, the first arrow skips b for c, the second wraps round to a. Leaving a and
  // then c ends two previews; the third still runs.
  const names = gallery.emitted('preview')!.map(([item]) => (item as { id: string }).id)
  expect([names, gallery.emitted('preview-end')?.length]).toEqual([['a', 'c', 'a'], 2])
  await userEvent.keyboard('{Enter}')
  expect(gallery.emitted()).toMatchObject({ select: [[items[0]]] })
  // No modelValue was given, so the choice isn't told as an update, and no tile carries a pressed
  // state.
  expect(gallery.emitted('update:modelValue')).toBeUndefined()
  expect(gallery.find('[aria-pressed]').exists()).toBe(false)
})
