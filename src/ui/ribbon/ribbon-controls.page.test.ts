/*
 * Mounts the ribbon's controls in a real page and drives them by mouse, keyboard and touch, then
 * compares the events they emit and where the focus ends up. Popovers are looked up in the whole
 * document, and since they appear, move the focus and close with a delay, the tests poll for those
 * states before going on. Most parents here don't answer `update:modelValue`, so where a prop has
 * to follow an event the test sets it by hand or keeps it in a ref.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defineComponent, type FunctionalComponent, h, nextTick, ref } from 'vue'
import { lazyPart, useRibbonMode } from '@/ui/base'
import { UiTextField } from '@/ui/controls'
import { takeForTouchScreen } from '../base/touch-screen.fixture'
import FontSizePicker from './FontSizePicker.vue'
import { provideEditorFileActions } from './file-actions'
import './RibbonPopoverPanel.vue'
import UiColorPicker from './UiColorPicker.vue'
import UiEditorFileSection from './UiEditorFileSection.vue'
import UiFileButton from './UiFileButton.vue'
import UiFontPicker from './UiFontPicker.vue'
import UiFontRibbonControls from './UiFontRibbonControls.vue'
import UiMenuList from './UiMenuList.vue'
import UiParagraphRibbonControls from './UiParagraphRibbonControls.vue'
import UiRibbonField from './UiRibbonField.vue'
import UiRibbonPopover from './UiRibbonPopover.vue'
import UiSelectionPane from './UiSelectionPane.vue'
import type { SelectionPaneRow } from './UiSelectionPane.vue'
import UiSmartArtPagedGallery from './UiSmartArtPagedGallery.vue'
import UiTableSizePicker from './UiTableSizePicker.vue'

// Lookups go through the whole document, so anything left mounted by one test could be found by
// the next.
enableAutoUnmount(afterEach)
afterAll(disableAutoUnmount)

/**
 * Null while no popover is in the page, which is how the tests tell that one has closed.
 */
const popover = () => document.querySelector<HTMLElement>('.qrn-kit-ui-ribbon-picker')
const popoverShown = () => vi.waitFor(() => expect(popover()).not.toBeNull(), 15_000)
/**
 * The label wins over the text, and the first match in document order is taken. Despite the `!`
 * the result is undefined if nothing matches, and a test below relies on that to show that a
 * command is absent.
 */
const named = (name: string, within: ParentNode = document) =>
  Array.from(within.querySelectorAll<HTMLButtonElement>('button')).find(
    (button) => (button.ariaLabel ?? button.textContent)?.trim() === name,
  )!

test('file commands follow the state of the document', async () => {
  const section = mount(UiEditorFileSection, {
    props: { dirty: true, exports: [{ id: 'pdf', label: 'PDF' }], macros: {} },
    attachTo: document.body,
  })
  // Names come in document order, so the comparisons check the order of the commands as well.
  const usable = () => Array.from(document.querySelectorAll('button:enabled'), (button) => button.ariaLabel)
  expect(usable()).toEqual(['New', 'Open', 'Save', 'Save as', 'Export', 'Macros'])
  await section.setProps({ dirty: false })
  expect(usable()).toEqual(['New', 'Open', 'Save as', 'Export', 'Macros'])
  await section.setProps({ readonly: true })
  expect(usable()).toEqual(['Open', 'Export', 'Macros'])
  // Props add up over the calls: by now the document is unchanged, read-only and loading at once.
  await section.setProps({ loading: true })
  expect(usable()).toEqual(['Macros'])
})

test.each([
  [true, 0],
  [false, 1],
])('an ancestor that answers %s to New leaves %i requests', async (handled, requests) => {
  const request = vi.fn()
  mount(
    defineComponent(() => {
      // Provided in the setup of a wrapper, because `inject` looks for values among a component's
      // ancestors.
      provideEditorFileActions(() => ({ newDocument: async () => handled }))
      return () => h(UiEditorFileSection, { onNew: request })
    }),
    { attachTo: document.body },
  )
  named('New').click()
  // The answer is a promise even when it is false, so the request can't be counted straight after
  // the click. The two ticks let the answer arrive first.
  await nextTick()
  await nextTick()
  expect(request).toHaveBeenCalledTimes(requests)
})

test('choosing the same file twice tells it twice, choosing none tells nothing', () => {
  const button = mount(UiFileButton, { props: { label: 'Open' } })
  const input = button.get('input').element
  const choose = (...names: string[]) => {
    // A file input accepts nothing but a real `FileList`, and a `DataTransfer` is the way to build
    // one in a script.
    const chosen = new DataTransfer()
    for (const name of names) chosen.items.add(new File(['x'], name))
    input.files = chosen.files
    // Setting `files` from a script fires no event, so the one that a user's choice would cause is
    // sent by hand.
    input.dispatchEvent(new Event('change'))
  }
  // Fires `change` with an empty list; it must leave no trace among the events compared below.
  choose()
  choose('a.txt')
  choose('a.txt')
  expect(button.emitted('select')?.map(([chosen]) => (chosen as File[])[0]?.name)).toEqual(['a.txt', 'a.txt'])
})

test('a menu list is walked around its ends, past what is disabled', async () => {
  const items = ['a', 'b', 'c'].map((id) => ({ id, label: id, disabled: id === 'b' }))
  const list = mount(UiMenuList, { props: { items }, attachTo: document.body })
  list.get('button').element.focus()
  const press = async (key: string) => {
    await userEvent.keyboard(`{${key}}`)
    return document.activeElement?.textContent?.trim()
  }
  // The focus starts on a. ArrowUp goes round the start to c, passing the disabled b on no
  // account; ArrowDown goes round the end to a, ArrowRight moves nothing, and End leads to c. The
  // presses are awaited in turn, so each starts where the one before ended.
  expect([await press('ArrowUp'), await press('ArrowDown'), await press('ArrowRight'), await press('End')]).toEqual([
    'c',
    'a',
    'a',
    'c',
  ])
})

test('a list button applies its first usable style, or takes the list away; its menu closes with a choice', async () => {
  const bulletItems = [
    { id: 'none', label: 'None' },
    { id: 'disc', label: 'Disc', disabled: true },
    { id: 'square', label: 'Square' },
  ]
  const controls = mount(UiParagraphRibbonControls, {
    props: { bulletItems, numberingItems: [bulletItems[0]!], alignment: 'justify', showListLevelControls: true },
    attachTo: document.body,
  })
  // Two buttons have names that begin with "Bullets": the one that applies a style and the one
  // that opens the menu.
  const [apply, choose] = controls.findAll('[aria-label^="Bullets"]')
  expect(choose!.attributes('aria-label')).toBe('Bullets: more choices')
  // None stands for no list and Disc is disabled, so the press applies Square. Numbering has
  // nothing but None to offer, so its press emits nothing.
  await apply!.trigger('click')
  named('Numbering').click()
  expect(controls.emitted()).toMatchObject({ 'select-bullet': [[bulletItems[2]]] })
  expect(controls.emitted('select-numbering')).toBeUndefined()
  expect(controls.findAll('[aria-pressed="true"]').map((button) => button.attributes('aria-label'))).toEqual([
    'Justify',
  ])
  // Absent here although asked for by the prop; the next test finds these commands in the mobile
  // mode.
  expect(named('Promote list level')).toBeUndefined()

  await userEvent.click(choose!.element)
  await popoverShown()
  named('None', popover()!).click()
  // The second event is None from the menu, after Square from the button.
  expect(controls.emitted('select-bullet')).toHaveLength(2)
  await vi.waitFor(() => expect(popover()).toBeNull())

  // In a list the button takes it away.
  const none = { ...bulletItems[0]!, checked: false }
  // An explicit `checked: false` on None is what tells the control that the text is in a list.
  // Before, the field was missing and the button did not count as pressed.
  await controls.setProps({ bulletItems: [none, ...bulletItems.slice(1)] })
  expect(apply!.attributes('aria-pressed')).toBe('true')
  await apply!.trigger('click')
  // Index 2 is the third event; it hands back the very entry for None that the props gave.
  expect(controls.emitted('select-bullet')![2]).toEqual([none])
})

test('phones name the paragraph commands and offer list levels', () => {
  const controls = mount(
    defineComponent(() => {
      // The mode is set in a wrapper, so that the controls find it above them.
      useRibbonMode(() => 'mobile')
      return () => h(UiParagraphRibbonControls, { showListLevelControls: true, spacingLabel: '1.5' })
    }),
  )
  expect(controls.text()).toContain('Promote list level')
  expect(controls.find('.qrn-kit-ui-paragraph-ribbon-controls__row').exists()).toBe(false)
})

test('the font group shows little unless asked for more', async () => {
  const font = mount(UiFontRibbonControls, { props: { color: '#C43E1C' } })
  const toggles = () => font.findAll('[aria-pressed]').map((button) => button.attributes('aria-label'))
  expect(toggles()).toEqual(['Bold', 'Italic', 'Underline', 'Strikethrough'])
  await font.get('[aria-label="Bold"]').trigger('click')
  // One event, and without arguments.
  expect(font.emitted('toggle-bold')).toEqual([[]])
  // The two props work apart from each other: the advanced commands come in while strikethrough
  // goes.
  await font.setProps({ showAdvanced: true, showStrike: false })
  expect(toggles()).toEqual(['Bold', 'Italic', 'Underline', 'Double underline', 'Subscript', 'Superscript'])
})

test('a colour is picked by keyboard', async () => {
  // The value is the name of a theme colour, and `resolvedValue` the colour it stands for at the
  // moment. The button's name is derived from the latter.
  const picker = mount(UiColorPicker, {
    props: { label: 'Fill', modelValue: 'accent1', resolvedValue: '#156082', allowNone: true },
    attachTo: document.body,
  })
  const trigger = picker.get('button').element
  expect(trigger.ariaLabel).toBe('Fill: dark blue')
  trigger.focus()
  await userEvent.keyboard('{Enter}')
  await popoverShown()
  expect(popover()!.querySelector('[aria-pressed="true"]')?.ariaLabel).toBe('dark blue, #156082')
  // Puts the focus on the first row of swatches, so that the arrows start from a known place.
  popover()!.querySelector<HTMLElement>('.qrn-kit-ui-color-picker__row')!.focus()
  await userEvent.keyboard('{ArrowDown}{ArrowRight}{ArrowDown}{Enter}')
  // A hex value goes out, although the value that came in was a name.
  expect(picker.emitted('update:modelValue')).toEqual([['#D1D4D8']])
  // The focus has to return to the trigger, or whoever works by keyboard would lose their place.
  await vi.waitFor(() => expect(document.activeElement).toBe(trigger))
})

test('a table is sized by keyboard, within the grid', async () => {
  const picker = mount(UiTableSizePicker, { props: { rows: 2, columns: 3 }, attachTo: document.body })
  named('Insert a table').click()
  await popoverShown()
  // 2 rows by 3 columns make the 6 cells.
  expect(popover()!.querySelectorAll('[role="gridcell"]')).toHaveLength(6)
  popover()!.querySelector<HTMLElement>('[role="gridcell"]')!.focus()
  // Starting at column 1, row 1, the third ArrowRight stops at column 3 and the second ArrowDown
  // at row 2. ArrowLeft then leads to column 2, which leaves 2 × 2 and so 4 active cells.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowRight}{ArrowDown}{ArrowDown}{ArrowLeft}')
  await expect.poll(() => popover()!.querySelector('h3')!.textContent).toBe('2 × 2 table')
  expect(popover()!.querySelectorAll('[data-active="true"]')).toHaveLength(4)
  await userEvent.keyboard('{Enter}')
  expect(picker.emitted('select')).toEqual([[{ columns: 2, rows: 2 }]])
  await picker.setProps({ disabled: true })
  // One opening and one closing; disabling the closed picker adds no event.
  expect(picker.emitted('update:modelValue')).toEqual([[true], [false]])
})

test('keys pressed before a popover has the keyboard are for it, not for the text behind', async () => {
  const behind = document.body.appendChild(document.createElement('textarea'))
  const picker = mount(UiTableSizePicker, { attachTo: document.body })
  behind.focus()
  // Dispatched by hand, the click leaves the focus in the textarea. A `detail` of 1 makes it look
  // like a mouse press, where `click()` would give 0, as a key does.
  named('Insert a table').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  // Sent without waiting for the popover. Every key has to count: one step right and two down from
  // the first cell make 2 columns and 3 rows.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{ArrowDown}{Enter}')
  await vi.waitFor(() => expect(picker.emitted('select')).toEqual([[{ columns: 2, rows: 3 }]]))
  // A stray Enter would have left a line break here.
  expect(behind.value).toBe('')
  // Test utils unmount components, but this element was added by hand and has to be removed by
  // hand.
  behind.remove()
})

test('a popover is done with Enter in its field', async () => {
  const onChange = vi.fn<(text: string) => void>()
  const field = () => h(UiTextField, { label: 'Width', onChange })
  const wrapper = mount(UiRibbonPopover, {
    attachTo: document.body,
    props: { label: 'Exact size', modelValue: true },
    slots: { default: field },
  })
  await popoverShown()
  await vi.waitFor(() => expect(popover()!.querySelector('input')).toBe(document.activeElement))
  await userEvent.keyboard('72{Enter}')
  // Enter must hand over the text once and not again as the popover is asked to close.
  expect(onChange).toHaveBeenCalledExactlyOnceWith('72')
  // It was open from the start through its prop, so the request to close is the sole event.
  expect(wrapper.emitted('update:modelValue')).toEqual([[false]])
})

test('a popover in which nothing can be used is closed by Escape', async () => {
  const wrapper = mount(UiRibbonPopover, {
    attachTo: document.body,
    props: { label: 'Font' },
    slots: { default: () => h('button', { disabled: true }, 'Bold') },
  })
  named('Font').click()
  // The click merely asks to be opened; the test then plays the parent and sets the prop.
  await wrapper.setProps({ modelValue: true })
  // A disabled button can't take the focus, so the panel itself must hold it for Escape to be
  // heard there.
  await vi.waitFor(() => expect(popover()).toBe(document.activeElement))
  await userEvent.keyboard('{Escape}')
  expect(wrapper.emitted('update:modelValue')).toEqual([[true], [false]])
})

test.each([
  [false, 'INPUT'],
  [true, 'DIV'],
])('a popover with a search begins there unless it is used by touch: %s', async (matches, tag) => {
  // Has to come before the mount, so that the popover finds the kind of screen already settled
  // when it opens.
  takeForTouchScreen(matches)
  mount(UiRibbonPopover, {
    attachTo: document.body,
    props: { label: 'Shapes', modelValue: true },
    slots: { default: () => [h('input', { type: 'search' }), h('button', 'Process')] },
  })
  await popoverShown()
  // Waits for the focus to be anywhere inside before its element is looked at. By touch it rests
  // on a DIV, since a focused field would bring up the on-screen keyboard.
  await vi.waitFor(() => expect(popover()!.contains(document.activeElement)).toBe(true))
  expect(document.activeElement!.tagName).toBe(tag)
})

test('a popover that could not be fetched is fetched, or told of, with each further press', async () => {
  const failed = vi.fn<() => void>()
  // Rejects on each call until it is told otherwise further down.
  const load = vi.fn<() => Promise<FunctionalComponent>>().mockRejectedValue(new TypeError('Offline'))
  const Panel = lazyPart(load)
  const open = ref(false)
  const setOpen = (isOpen: boolean) => (open.value = isOpen)
  // The stub puts the lazy part in place of the real panel, so its failure happens inside the
  // popover. The error handler collects what would otherwise surface as an uncaught error.
  mount(() => h(UiRibbonPopover, { label: 'Export', modelValue: open.value, 'onUpdate:modelValue': setOpen }), {
    attachTo: document.body,
    global: { config: { errorHandler: failed }, stubs: { RibbonPopoverPanel: defineComponent(() => () => h(Panel)) } },
  })
  for (const times of [1, 2]) {
    named('Export').click()
    await vi.waitFor(() => expect(failed).toHaveBeenCalledTimes(times))
    // The popover has to fall back to closed, so that the next press is again one that opens it.
    expect(open.value).toBe(false)
  }
  // The same `Panel` is used again, so an earlier failure must not have been kept as its result.
  load.mockResolvedValue(() => 'Fetched')
  named('Export').click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Fetched'))
})

test('a popover that is higher than the window is scrolled within it', async () => {
  mount(UiRibbonPopover, {
    attachTo: document.body,
    props: { label: 'Shapes', modelValue: true },
    slots: { default: () => h('div', { style: 'height: 3000px' }) },
  })
  await popoverShown()
  // Polled, because the panel may be in the page before it has its final place and height.
  await vi.waitFor(() => expect(popover()!.getBoundingClientRect().bottom).toBeLessThanOrEqual(innerHeight))
  // Checked as well, since a panel of 3000 pixels could also meet the limit below by sticking out
  // above.
  expect(popover()!.getBoundingClientRect().top).toBeGreaterThanOrEqual(0)
})

test('a popover that fades out leaves presses to what lies behind it', async () => {
  mount(UiTableSizePicker, { attachTo: document.body })
  named('Insert a table').click()
  await popoverShown()
  // Measured while the popover is open, so that the same point can be tried again once it is
  // closing.
  const { left, top, width, height } = popover()!.getBoundingClientRect()
  const isInTheWay = () =>
    document.elementFromPoint(left + width / 2, top + height / 2)?.closest('[data-reka-popper-content-wrapper]') != null
  // Shows that the point does hit the popover at first; without this the last check would prove
  // little.
  expect(isInTheWay()).toBe(true)
  // Stretches the animation, so that the closed panel is still in the page when the point is tried
  // again.
  popover()!.style.animationDuration = '10s'
  popover()!.querySelector<HTMLElement>('[role="gridcell"]')!.click()
  await vi.waitFor(() => expect(popover()?.dataset.state).toBe('closed'))
  expect(isInTheWay()).toBe(false)
})

test('an object is renamed in place, chosen, or left alone', async () => {
  const row = (id: string, rest: Partial<SelectionPaneRow> = {}): SelectionPaneRow => ({
    id,
    icon: 'shape',
    name: id,
    type: 'Shape',
    ...rest,
  })
  // a can be renamed, b isn't selected, and c is selected but can be neither renamed nor locked.
  const items = [
    row('a', { selected: true }),
    row('b'),
    row('c', { selected: true, canRename: false, canToggleLocked: false }),
  ]
  const pane = mount(UiSelectionPane, { props: { items }, attachTo: document.body })
  const name = (index: number) => pane.findAll('.qrn-kit-ui-selection-pane__name')[index]!

  // A click on the name of an object that is already selected starts renaming instead of selecting
  // it.
  await name(0).trigger('click')
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('INPUT'))
  await userEvent.keyboard(' Jar {Enter}')
  // The old name is replaced, not added to, and the spaces around the new one are dropped.
  expect(pane.emitted('rename')).toEqual([[items[0], 'Jar']])

  // The prop still says "a", as nobody applied the new name. A double click opens the field too,
  // and Escape drops what was typed.
  await name(0).trigger('dblclick')
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('INPUT'))
  await userEvent.keyboard('x{Escape}')
  expect(pane.emitted('rename')).toHaveLength(1)

  await name(1).trigger('click')
  // c is selected like a, but can't be renamed, so the click selects it alone; with Ctrl it is an
  // addition.
  await name(2).trigger('click')
  await name(2).trigger('click', { ctrlKey: true })
  // Fingers have no keys: each tap adds, or takes away.
  name(0).element.dispatchEvent(new PointerEvent('click', { pointerType: 'touch', bubbles: true }))
  const chosen = pane.emitted('select')?.map(([row, isAdding]) => [(row as SelectionPaneRow).id, isAdding])
  expect(chosen).toEqual([
    ['b', false],
    ['c', false],
    ['c', true],
    ['a', true],
  ])
  expect(pane.find('[data-element-id="c"] [aria-label="Lock"]').exists()).toBe(false)
})

test('a paged gallery shows the page of the current entry and is walked to its end', async () => {
  const entries = Array.from({ length: 10 }, (_, index) => ({ id: `e${index}`, label: `Entry ${index}` }))
  const gallery = mount(UiSmartArtPagedGallery, {
    props: { entries, selected: 'e5', label: 'Layouts' },
    attachTo: document.body,
  })
  // Pages out of sight are in the document as well, but inert, so they have to be left out.
  const shown = () =>
    gallery
      .findAll('.qrn-kit-ui-smartart-gallery__page:not([inert]) button')
      .map((button) => button.attributes('data-gallery-index'))
  // Entry 5 stands on the page that starts at floor(5 / 4) × 4 = 4.
  expect(shown()).toEqual(['4', '5', '6', '7'])
  gallery.get<HTMLElement>('[data-gallery-index="5"]').element.focus()
  await userEvent.keyboard('{End}')
  await vi.waitFor(() => expect(document.activeElement?.ariaLabel).toBe('Entry 9'))
  // The last page is kept full: it starts at 10 - 4 = 6 and repeats entries 6 and 7.
  expect(shown()).toEqual(['6', '7', '8', '9'])
  expect(gallery.get('[aria-label="Next Layouts"]').attributes('disabled')).toBe('')
  await userEvent.keyboard('{Enter}')
  expect(gallery.emitted('select')).toEqual([['e9']])
  await userEvent.click(gallery.get('[aria-expanded]').element)
  await popoverShown()
  expect(popover()!.querySelectorAll('button')).toHaveLength(10)
})

test('a font is typed after a press on the name of the open list, too', async () => {
  const picker = mount(UiFontPicker, { attachTo: document.body, props: { modelValue: 'Aptos' } })
  const name = picker.get('button span').element
  // The arrow opens the list, which takes the focus; the name beside it is where a font is typed.
  await userEvent.click(picker.get('button svg').element)
  await vi.waitFor(() => expect(document.activeElement!.closest('[role="menu"]')).toBeTruthy())
  // The list is still open at this press, and the letters that follow must reach the field and not
  // the list.
  await userEvent.click(name)
  await userEvent.keyboard('Georgia{Enter}')
  await vi.waitFor(() => expect(picker.emitted('select')).toEqual([['Georgia']]))
})

test('a font size is chosen from the list or typed, in whole and half points', async () => {
  const sizes = ['10', '16', '36'].map((id) => ({ id, label: id }))
  const picker = mount(FontSizePicker, { attachTo: document.body, props: { items: sizes, label: '12' } })
  const button = picker.get('button').element
  const type = async (keys: string) => {
    // The list of the round before may still be closing, and a click on it then would not open it
    // afresh.
    await vi.waitFor(() => expect(button.getAttribute('aria-expanded')).toBe('false'))
    await userEvent.click(button)
    await userEvent.keyboard(keys)
  }
  // The comma is read as a decimal point. 17.3 is no half point and 9999 is out of range, so
  // neither is emitted.
  for (const typed of ['17', '10,5', '17.3', '9999']) await type(`${typed}{Enter}`)
  // Left without Enter, so that the press elsewhere is what completes it.
  await type('28')
  // A press elsewhere takes it, before anything else hears of that press.
  const shown = picker.emitted('select')!
  // By then 17, 10.5 and 28 must have been emitted, so the size is applied before the press gets
  // to the body's own listeners.
  document.body.addEventListener('pointerdown', () => expect(shown).toHaveLength(3), { once: true })
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // Escape discards the 30, and in the next line it closes a list in which nothing was typed.
  await type('30{Escape}')
  await type('{Escape}')
  await userEvent.tripleClick(button)
  await userEvent.keyboard('32{Enter}')
  // Control and A select the 9, so that 33 replaces it; otherwise 933 would come out.
  await type('9{Control>}a{/Control}33{Enter}')
  // Whoever presses the number of the open list types another one there, not into the document.
  await type('{Shift}')
  await userEvent.click(picker.get('button span').element)
  await userEvent.keyboard('34{Enter}')
  // Emits nothing itself, but waits for the list to close after 34 before the sizes are compared.
  await type('{Escape}')
  // `shown` was taken earlier and has gone on growing, as it is the wrapper's own record of the
  // events.
  expect(shown.map(([item]) => (item as { id: string }).id)).toEqual(['17', '10.5', '28', '32', '33', '34'])
})

test.each([
  ['3', ['3.1', '3.2']],
  ['', []],
])('the arrows of a number that reads "%s" for all that is selected change it to %j', async (value, changes) => {
  const heard: string[] = []
  // Changes to an empty text are not recorded.
  const onChange = ({ target }: Event) => {
    const { value: text } = target as HTMLInputElement
    if (text) heard.push(text)
  }
  // An empty value stands for a selection whose numbers differ. There the arrows must not make up
  // a number, which would then apply to everything selected.
  const number = () => h('input', { type: 'number', min: 0.1, step: 0.1, value, onChange })
  const field = mount(UiRibbonField, {
    props: { label: 'Height' },
    slots: { default: number },
    attachTo: document.body,
  })
  field.get('input').element.focus()
  // Two presses, each heard on its own: from 3 in steps of 0.1 to 3.1 and then 3.2.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  expect(heard).toEqual(changes)
})
