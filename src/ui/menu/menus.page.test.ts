/*
 * Mounts the menu components in a real page and drives them by keyboard, pointer and dispatched
 * events, then looks at the document, the focus and what was emitted. Most checks poll, since
 * menus appear, fade and move the focus some time after the input that causes it. The helpers at
 * the top find the open menu and the focused item by role or class, so they work across
 * components. Focus, pointer position and document.body are shared by the tests, so elements added
 * by hand are removed again and mounted components are unmounted after each test.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type Component, defineComponent, h, nextTick, ref, withDirectives } from 'vue'
import { lazyPart, useRibbonMode, vTooltip } from '@/ui/base'
import '../base/tooltip/TooltipBubble.vue'
import { useContextMenuFocus } from './context-menu-focus'
import ContextMenuPanel from './ContextMenuPanel.vue'
import DropdownMenu from './DropdownMenu.vue'
import './MenuSheetDialog.vue'
import { keepKeysForMenu } from './early-keys'
import { cloneElementPreview } from './layout-clone'
import type { MenuItem } from './menu-item'
import UiContextMenu from './UiContextMenu.vue'
import UiDropdown from './UiDropdown.vue'
import UiRibbonCommandButton from './UiRibbonCommandButton.vue'

// A menu left mounted by one test would be found by the document-wide queries of the next.
// Switching this off at the end matters because enabling it twice throws.
enableAutoUnmount(afterEach)
afterAll(disableAutoUnmount)

/**
 * The disabled item stands in the middle, so arrow keys have something to skip.
 */
const sizes: MenuItem[] = [
  { id: 's10', label: '10' },
  { id: 's11', label: '11', disabled: true },
  { id: 's12', label: '12' },
]
/**
 * A menu that is fading out no longer has the state "open", so null here does not mean that its
 * element has gone.
 */
const open = () => document.querySelector<HTMLElement>('[role="menu"][data-state="open"]')
/**
 * Waits up to 15 seconds where vi.waitFor would give up after one.
 */
const menuShown = () => vi.waitFor(() => expect(open()).not.toBeNull(), 15_000)
const panelOpen = ref(false)
/**
 * The prefix also matches menuitemcheckbox. Entries of the phone sheet are plain buttons, hence
 * the second half.
 */
const ITEM = '[role^="menuitem"], .qrn-kit-ui-mobile-menu button'
/**
 * The focus may lie on something inside the item, so the search goes upwards. Without a focused
 * item the text is empty and the polling goes on.
 */
const focusedText = (text: string) =>
  vi.waitFor(() => expect(document.activeElement?.closest(ITEM)?.textContent ?? '').toContain(text))

test('a dropdown works by keyboard and marks what its trigger shows', async () => {
  const menu = mount(UiDropdown, {
    props: { items: sizes, label: '12', ariaLabel: 'Font size' },
    attachTo: document.body,
  })
  const trigger = menu.get('button').element
  expect(trigger.getAttribute('aria-label')).toBe('Font size 12')
  trigger.focus()
  await userEvent.keyboard('{ArrowDown}')
  await menuShown()
  expect(open()!.getAttribute('aria-label')).toBe('Font size')
  // No selectedId is given, so the mark can only come from the trigger's label: "12" is the label
  // of just one item, s12.
  const marks = Array.from(open()!.querySelectorAll('[role="menuitemcheckbox"]'), (item) =>
    item.getAttribute('aria-checked'),
  )
  expect(marks).toEqual(['false', 'false', 'true'])
  // The focus starts on the checked item, not on the first. ArrowUp then passes over the disabled
  // "11" to "10".
  await focusedText('12')
  await userEvent.keyboard('{ArrowUp}')
  await focusedText('10')
  await userEvent.keyboard('{ArrowDown}')
  await focusedText('12')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(menu.emitted('select')).toEqual([[sizes[2]]]))
  await vi.waitFor(() => expect(document.activeElement).toBe(trigger))

  // Works only because the focus came back to the trigger after the choice.
  await userEvent.keyboard('{Enter}')
  await menuShown()
  await userEvent.keyboard('{Escape}')
  // Both are compared in one array, so the menu must be closed and the trigger focused at the same
  // moment.
  await vi.waitFor(() => expect([open(), document.activeElement]).toEqual([null, trigger]))

  await userEvent.click(trigger)
  await menuShown()
  // Opened by pointer, the menu still counts from the checked "12": one step up, past the disabled
  // "11", is "10".
  await userEvent.keyboard('{ArrowUp}')
  await focusedText('10')
})

test('a long menu ends within the window, wherever its trigger stands', async () => {
  const items = Array.from({ length: 60 }, (_, index) => ({ id: `${index}`, label: `${index}` }))
  for (const variant of ['list', 'context-menu', 'gallery'] as const) {
    const menu = mount(UiDropdown, { props: { items, label: 'Arrange', variant }, attachTo: document.body })
    // At 45% of the height, the trigger leaves roughly half the window above and half below for 60
    // items.
    Object.assign(menu.get('button').element.style, { position: 'fixed', top: `${innerHeight * 0.45}px` })
    await menu.get('button').trigger('click')
    await menuShown()
    await vi.waitFor(() => {
      const { top, bottom } = open()!.getBoundingClientRect()
      // The variant is the message of the assertion, so a failure tells which round of the loop it
      // was.
      expect([top >= 0, bottom <= innerHeight], variant).toEqual([true, true])
    })
    // The rounds share one test, so automatic unmounting comes too late: open() could find the
    // menu of the round before.
    menu.unmount()
  }
})

test('Tab right after a choice in a dialog leads to what follows the list', async () => {
  const Form = () =>
    h('div', { 'data-ui-overlay': 'dialog' }, [h(UiDropdown, { items: sizes, label: '12' }), h('input')])
  const form = mount(Form, { attachTo: document.body })
  form.get('button').element.focus()
  await userEvent.keyboard('{ArrowDown}')
  await focusedText('12')
  // Both keys go out in one call, with no wait for the menu to close in between. Tab must still
  // start from the dropdown's place and reach the input.
  await userEvent.keyboard('{Enter}{Tab}')
  await vi.waitFor(() => expect(document.activeElement).toBe(form.get('input').element))
})

test('letters typed before a menu has the keyboard are for the menu', async () => {
  const behind = document.body.appendChild(document.createElement('input'))
  const menu = mount(UiDropdown, {
    props: { items: [...sizes, { id: 'other', label: 'Other size' }], label: '', ariaLabel: 'Size' },
    attachTo: document.body,
  })
  behind.focus()
  // A dispatched click does not move the focus, so the input behind still has it when the typing
  // starts. The detail of 1 marks a pointer click; one made by a key has 0.
  menu.get('button').element.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  // The space has to count as part of the searched text, not as a key that chooses an item.
  await userEvent.keyboard('other s{Enter}')
  await vi.waitFor(() => expect(menu.emitted('select')).toEqual([[{ id: 'other', label: 'Other size' }]]))
  expect(behind.value).toBe('')
  behind.remove()
})

test('letters wait as long as the code of a menu takes to load, unless somebody presses elsewhere meanwhile', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const late = document.body.appendChild(document.createElement('div'))
  // A bare element with the role of a menu is enough to receive the held keys; its listener
  // records what arrives.
  late.setAttribute('role', 'menu')
  late.tabIndex = -1
  const heard: string[] = []
  late.addEventListener('keydown', ({ key }) => heard.push(key))
  let arrive!: (part: Component) => void
  // The promise stays pending until arrive is called, so a part counts as loading for as long as
  // the test wants.
  mount(lazyPart(() => new Promise<Component>((resolve) => (arrive = resolve))))
  field.focus()

  // Only these two are faked, so that two minutes can pass at once further down.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const close = vi.fn()
    keepKeysForMenu(close)
    await userEvent.keyboard('lost')
    // The press elsewhere ends the first wait: close is called and "lost" is dropped.
    document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    expect(close).toHaveBeenCalledOnce()
    keepKeysForMenu(close)
    await userEvent.keyboard('bo')
    // Time alone must not end the second wait while the part is still loading.
    vi.advanceTimersByTime(120_000)
  } finally {
    // Restored even when an expectation fails, or later tests would wait on timers that never run.
    vi.useRealTimers()
  }
  // The part arrives as a component that renders nothing; the focus on the menu then lets the held
  // keys through.
  arrive(() => null)
  late.focus()
  // Just the letters of the second wait arrive, in the order typed.
  await vi.waitFor(() => expect(heard).toEqual(['b', 'o']))
  expect(field.value).toBe('')
  for (const one of [field, late]) one.remove()
})

// The props are functions called during render, so a change of panelOpen renders the panel again.
test.each([
  ['dropdown', () => ({ open: panelOpen.value, trigger: document.body }), DropdownMenu],
  ['context menu', () => ({ open: panelOpen.value, label: 'Size', point: { x: 9, y: 9 } }), ContextMenuPanel],
])('a %s that opens again while it fades out has the keyboard', async (_name, props, panel) => {
  const elsewhere = document.body.appendChild(document.createElement('input'))
  panelOpen.value = true
  mount(
    defineComponent(() => () => h(panel as Component, { items: sizes, ...props() })),
    { attachTo: document.body },
  )
  // To be called after menuShown: with no open menu and no focus inside one, both sides would be
  // null and agree.
  const hasKeyboard = () => vi.waitFor(() => expect(document.activeElement?.closest('[role="menu"]')).toBe(open()))
  await menuShown()
  await hasKeyboard()
  panelOpen.value = false
  await vi.waitFor(() => expect(open()).toBeNull())
  // Takes the focus away during the fade, so the reopened menu has to fetch it anew.
  elsewhere.focus()
  panelOpen.value = true
  await menuShown()
  await hasKeyboard()
  elsewhere.remove()
})

test('what a menu opened keeps the keyboard, also when the pointer then leaves the menu', async () => {
  const opened = document.body.appendChild(document.createElement('button'))
  opened.textContent = 'Portrait'
  opened.style.cssText = 'position: fixed; right: 0; bottom: 0'
  // Moves the focus within the select handler itself, while the menu is still on its way out.
  const onSelect = () => opened.focus()
  const menu = mount(UiDropdown, { props: { items: sizes, label: '10', onSelect }, attachTo: document.body })
  await userEvent.click(menu.get('button').element)
  await menuShown()
  await userEvent.click(open()!.querySelector(ITEM)!)
  // Takes the pointer off the items of the closing menu, which must not pull the focus back.
  await userEvent.hover(opened)
  // Queried without the state, unlike open(), so that a fading menu still counts as present.
  await vi.waitFor(() => expect(document.querySelector('[role="menu"]')).toBeNull())
  // One timer turn and one frame give a late return of the focus the chance to happen before the
  // check.
  await new Promise((resolve) => setTimeout(resolve))
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(opened)
  opened.remove()
})

test('a submenu at the left stays open for a pointer that gets there in one move', async () => {
  const items = [{ id: 'size', label: 'Size', children: sizes }]
  const menu = mount(UiDropdown, {
    props: { items, label: 'Format', variant: 'context-menu' },
    attrs: { style: 'position: fixed; top: 0; right: 0' },
    attachTo: document.body,
  })
  await userEvent.click(menu.get('button').element)
  await menuShown()
  await userEvent.click(open()!.querySelector(ITEM)!)
  // The submenu's items come last in the document, so its "12" is the last match once it is shown.
  const last = () => [...document.querySelectorAll(ITEM)].at(-1)!
  await vi.waitFor(() => expect(last().textContent).toContain('12'))
  const item = last()
  expect(item.getBoundingClientRect().right).toBeLessThan(open()!.getBoundingClientRect().left)
  await userEvent.hover(item)
  // Time in which the submenu could wrongly close after the pointer's jump.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await userEvent.click(item)
  expect(menu.emitted('select')).toEqual([[sizes[2]]])
})

test('a second press on the trigger closes the menu; disabling does too', async () => {
  const menu = mount(UiDropdown, { props: { items: sizes, label: 'Size', disabled: false }, attachTo: document.body })
  await userEvent.click(menu.get('button').element)
  await menuShown()
  await userEvent.click(menu.get('button').element)
  await vi.waitFor(() => expect(open()).toBeNull())
  await userEvent.click(menu.get('button').element)
  await menuShown()
  await menu.setProps({ disabled: true })
  // In order: first press, second press, third press, and the disabling, which closes the menu
  // without any press.
  expect(menu.emitted('update:modelValue')?.map(([value]) => value)).toEqual([true, false, true, false])
  await vi.waitFor(() => expect(open()).toBeNull())
})

test('a press on what can be dragged, which keeps it to itself, closes the menu', async () => {
  const drawn = () => [
    h(UiDropdown, { items: sizes, label: 'Size' }),
    h('i', { style: 'position: fixed; inset: 50% 0 0', onPointerdown: (event: Event) => event.stopPropagation() }),
  ]
  const page = mount(
    defineComponent(() => drawn),
    { attachTo: document.body },
  )
  await userEvent.click(page.get('button').element)
  await menuShown()
  await userEvent.click(page.get('i').element)
  await vi.waitFor(() => expect(open()).toBeNull())
})

test('a ribbon trigger shows the line that is chosen', async () => {
  const items: MenuItem[] = [
    { id: 'dash', label: 'Dash', previewStyle: { maskImage: 'url(dash.svg)' } },
    { id: 'none', label: 'None' },
  ]
  const menu = mount(UiDropdown, { props: { items, label: 'Line', presentation: 'ribbon', selectedId: 'dash' } })
  const trigger = menu.get('button')
  // The menu is never opened here: the mask comes from the previewStyle of the item with the
  // selected id.
  expect(trigger.element.style.getPropertyValue('--qrn-kit-ui-trigger-preview-mask')).toBe('url(dash.svg)')
  await menu.setProps({ selectedId: 'none' })
  // "None" has no previewStyle, so neither the attribute nor any inline style may be left over.
  expect([trigger.attributes('data-icon-preview'), trigger.element.style.length]).toEqual([undefined, 0])
})

test.each(['Paste', 'Conditional format'])('the arrow of the large command "%s" is in sight', async (label) => {
  const props = { label, icon: 'table' as const, size: 'lg' as const, menuIndicator: true }
  const command = mount(UiRibbonCommandButton, { props, attachTo: document.body })
  const bottomOf = (part: string) =>
    command.get(`.qrn-kit-ui-ribbon-command-button__${part}`).element.getBoundingClientRect().bottom
  // The arrow may not reach lower than the label, whether that has one word or two.
  await vi.waitFor(() => expect(bottomOf('menu-indicator')).toBeLessThanOrEqual(bottomOf('label')))
})

test("in a phone's ribbon the menu is a sheet whose levels are walked back", async () => {
  const items: MenuItem[] = [
    {
      id: 'insert',
      label: 'Insert',
      children: [{ id: 'row', label: 'Row', children: [{ id: 'above', label: 'Above' }] }],
    },
  ]
  const isNaming = ref(false)
  const field = () => document.querySelector<HTMLElement>('#name')
  const select = vi.fn(async () => {
    isNaming.value = true
    // The input exists only after the next render, so it cannot be focused before.
    await nextTick()
    field()!.focus()
  })
  mount(
    defineComponent(() => {
      // Called in the setup of the component around the dropdown, which then shows its menu as a
      // sheet.
      useRibbonMode(() => 'mobile')
      return () => [
        h(UiDropdown, { items, label: 'More', onSelect: select }),
        isNaming.value && h('input', { id: 'name' }),
      ]
    }),
    { attachTo: document.body },
  )
  await userEvent.click(document.querySelector('.qrn-kit-ui-dropdown__trigger')!)
  const sheet = () => document.querySelector<HTMLElement>('.qrn-kit-ui-mobile-menu')
  // Compares the whole name, the aria-label first, so that "Insert" does not match "Back to
  // Insert".
  const press = (name: string) =>
    Array.from(sheet()!.querySelectorAll('button'))
      .find((button) => (button.ariaLabel ?? button.textContent)?.trim() === name)!
      .click()
  await vi.waitFor(() => expect(sheet()).not.toBeNull(), 15_000)
  press('Insert')
  // The buttons of the next level exist only after a render.
  await nextTick()
  press('Row')
  await nextTick()
  // Going back puts the focus on the entry whose level was left: "Row" first, then "Insert". The
  // topmost level is named after the trigger, "More".
  press('Back to Insert')
  await focusedText('Row')
  press('Back to More')
  await focusedText('Insert')
  press('Insert')
  await nextTick()
  press('Row')
  await nextTick()
  press('Above')
  expect(select.mock.calls).toEqual([[{ id: 'above', label: 'Above' }]])
  await vi.waitFor(() => expect(sheet()).toBeNull())
  // The keyboard stays with what was chosen, also once the sheet has gone.
  await new Promise((resolve) => setTimeout(resolve))
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
})

test('a context menu swallows the press that opened it, nests, and gives the focus back', async () => {
  const items: MenuItem[] = [
    { id: 'cut', label: 'Cut' },
    { id: 'a', label: 'Insert', children: [{ id: 'b', label: 'Row', children: [{ id: 'c', label: 'Above' }] }] },
  ]
  const select = vi.fn()
  const clicks = vi.fn()
  // Assigned during setup, because the composable is called inside a component; the test then
  // steers the menu from outside through it.
  let focus!: ReturnType<typeof useContextMenuFocus>
  mount(
    defineComponent(() => {
      focus = useContextMenuFocus()
      return () => [
        h('button', { id: 'place', onClick: clicks }, 'Place'),
        h(UiContextMenu, { active: focus.active.value, items, onSelect: select, 'onUpdate:active': focus.setActive }),
      ]
    }),
    { attachTo: document.body },
  )
  const place = document.querySelector<HTMLElement>('#place')!
  const trigger = document.querySelector<HTMLElement>('.qrn-kit-ui-context-menu__trigger')!
  // A pointer that another test left over the menu would take the keyboard from its items.
  await userEvent.hover(place)
  const openMenu = async () => {
    // Remembered before the menu is activated, since opening moves the focus into the menu.
    focus.rememberReturnFocus(place)
    await focus.setActive(true)
    await nextTick()
    // Carries the point at which the menu must open; its left and top are compared with 40 and 50
    // below.
    trigger.dispatchEvent(
      new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, clientX: 40, clientY: 50 }),
    )
    await menuShown()
    await focusedText('Cut')
  }

  await openMenu()
  await userEvent.keyboard('{Enter}')
  const chosen = () => select.mock.calls.map(([item]) => item.id)
  await vi.waitFor(() => expect(chosen()).toEqual(['cut']))
  // The first menu has to be gone entirely before the second opening, or the queries could meet
  // the old one.
  await vi.waitFor(() => expect(document.querySelector('.qrn-kit-ui-context-menu')).toBeNull())

  await openMenu()
  await vi.waitFor(() => expect(open()!.getBoundingClientRect()).toMatchObject({ left: 40, top: 50 }))
  // The focused item has no outline right after opening, and gets one as soon as a key moves
  // within the menu.
  const frame = () => getComputedStyle(document.activeElement!).outlineStyle
  expect(frame()).toBe('none')
  await userEvent.keyboard('{Home}')
  await vi.waitFor(() => expect(frame()).toBe('solid'))
  const press = () => place.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  // Only the first click after opening is swallowed; the second reaches the button.
  press()
  expect(clicks).not.toHaveBeenCalled()
  press()
  expect(clicks).toHaveBeenCalledTimes(1)

  // Home left the focus on "Cut", the first item, so ArrowUp wraps around to the last.
  await userEvent.keyboard('{ArrowUp}')
  await focusedText('Insert')
  await userEvent.keyboard('{ArrowRight}')
  await focusedText('Row')
  await userEvent.keyboard('{ArrowRight}')
  await focusedText('Above')
  await userEvent.keyboard('{Enter}')
  // Opening the submenus selects nothing: after "cut" only the innermost item's id is added.
  await vi.waitFor(() => expect(chosen()).toEqual(['cut', 'c']))
  await vi.waitFor(() => expect([focus.active.value, document.activeElement]).toEqual([false, place]))
})

test('a grey entry says why, what lies behind the menu says nothing, and one Escape still closes the menu', async () => {
  // With a delay of 0, this tooltip would show at once if the open menu did not hold it back.
  const behind = mount(() => withDirectives(h('button', 'Bold'), [[vTooltip, { text: 'Bold', delayDuration: 0 }]]), {
    attachTo: document.body,
  })
  const items: MenuItem[] = [
    { id: 'cut', label: 'Cut', disabled: true, reason: 'Nothing is selected.' },
    { id: 'paste', label: 'Paste' },
  ]
  const active = ref(true)
  mount(
    defineComponent(
      () => () => h(UiContextMenu, { active: active.value, items, 'onUpdate:active': (on) => (active.value = on) }),
    ),
    { attachTo: document.body },
  )
  await menuShown()
  // "Cut" is disabled, so the focus starts on the second entry.
  await focusedText('Paste')
  const tooltip = () => document.querySelector('.qrn-kit-ui-tooltip')?.textContent ?? ''
  behind.element.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }))
  // An absence cannot be polled for, so a wrong tooltip gets 50 ms to turn up.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(tooltip()).toBe('')
  await userEvent.hover(open()!.querySelector('[data-disabled]')!)
  await vi.waitFor(() => expect(tooltip()).toContain('Nothing is selected.'), 15_000)
  await userEvent.keyboard('{Escape}')
  // The tooltip of the grey entry must not use up the Escape: one press removes both.
  await vi.waitFor(() => expect([open(), tooltip()]).toEqual([null, '']))
})

test('an empty context menu stays away', async () => {
  mount(UiContextMenu, { props: { active: true, items: [] }, attachTo: document.body })
  await nextTick()
  expect(open()).toBeNull()
})

// The smaller ratio sets the scale. For 200 by 200 that is 200 / 960, so 540 becomes 112.5 high
// and (200 - 112.5) / 2 = 43.75 remains above. The first box fits exactly at 0.2.
test.each([
  [192, 108, 0.2, 0, 0],
  [200, 200, 200 / 960, 0, 43.75],
])('a layout of 960 by 540 is centred in a box of %i by %i', (width, height, scale, left, top) => {
  const box = document.body.appendChild(document.createElement('div'))
  Object.assign(box.style, { width: `${width}px`, height: `${height}px`, position: 'relative' })
  const element = document.createElement('div')
  element.id = 'slide'
  cloneElementPreview(box, { element, width: 960, height: 540 })
  const clone = box.firstElementChild as HTMLElement
  // The clone loses its id, as the original's would otherwise occur twice in a document.
  expect([clone.id, parseFloat(clone.style.left), parseFloat(clone.style.top)]).toEqual(['', left, top])
  expect(parseFloat(clone.style.transform.slice('scale('.length))).toBeCloseTo(scale, 5)
  box.remove()
})

test('the owner may hold the open state', async () => {
  const held = ref(false)
  // The owner passes modelValue but ignores the update event, so a click alone must not open the
  // menu.
  mount(
    defineComponent(() => () => h(UiDropdown, { items: sizes, label: 'x', modelValue: held.value })),
    { attachTo: document.body },
  )
  await userEvent.click(document.querySelector('.qrn-kit-ui-dropdown__trigger')!)
  expect(open()).toBeNull()
  held.value = true
  await menuShown()
})
