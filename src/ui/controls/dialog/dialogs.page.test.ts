/*
 * Works the dialogs by mouse and keyboard, both those mounted as components and the questions that
 * `editorDialogs` asks without one. The helpers search the document and not a wrapper, since a
 * question has no wrapper and is put into the page by itself. Questions share one queue for the
 * whole module, so each test has to see its own answered: one left open would hold back those of
 * the tests after it. The bare imports load in advance what the first question would otherwise
 * fetch.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type Component, defineComponent, h, ref } from 'vue'
import './DialogPanel.vue'
import { editorDialogs, useEditorDialogs } from './editor-dialogs'
import { lazyDialog } from './lazy-dialog'
import './render-question'
import UiButton from '../UiButton.vue'
import UiTextField from '../UiTextField.vue'
import UiConfirmDialog from './UiConfirmDialog.vue'
import UiDialog from './UiDialog.vue'

enableAutoUnmount(afterEach)
afterAll(disableAutoUnmount)

/**
 * Queried anew at each call, because dialogs come and go between two steps.
 */
const dialogs = () => document.querySelectorAll<HTMLElement>('[role="dialog"]')
const title = () => dialogs()[0]?.querySelector('.qrn-kit-ui-dialog__title')?.textContent
/**
 * Matches the trimmed text exactly, in the first dialog of the page; undefined when there is no
 * such button.
 */
const button = (name: string) =>
  Array.from(dialogs()[0]?.querySelectorAll('button') ?? []).find((candidate) => candidate.textContent?.trim() === name)
/**
 * Waits up to 15 seconds, which also covers a dialog that is loaded late or tried again.
 */
const shown = (name: string) => vi.waitFor(() => expect(title()).toBe(name), 15_000)
const noneShown = () => vi.waitFor(() => expect(dialogs()).toHaveLength(0))
const focused = (element: () => unknown) => vi.waitFor(() => expect(document.activeElement).toBe(element()))

test('a prompt is answered by keyboard alone, once its text is acceptable', async () => {
  const opener = document.body.appendChild(document.createElement('button'))
  // The question remembers the focused element when it is asked and gives the focus back to it at
  // the end.
  opener.focus()
  const answer = editorDialogs.prompt('Sheet name', {
    locale: 'en-US',
    title: 'Rename',
    value: 'Plan',
    required: true,
    validate: (text) => (text === 'Plan' ? 'This name is taken.' : null),
  })
  await shown('Rename')
  const input = dialogs()[0]!.querySelector('input')!
  await focused(() => input)

  // "Plan" is what the field starts with and what `validate` refuses, so Enter shows the message
  // and keeps both the dialog and the focus.
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(dialogs()[0]!.querySelector('[role="alert"]')?.textContent).toBe('This name is taken.'))
  expect([input.getAttribute('aria-invalid'), document.activeElement]).toEqual(['true', input])

  // Two blanks count as empty for `required`: OK is disabled, the earlier message goes, and the
  // Enter below must not answer.
  await userEvent.fill(input, '  ')
  expect(button('OK')!.disabled).toBe(true)
  expect(dialogs()[0]!.querySelector('[role="alert"]')).toBeNull()
  await userEvent.keyboard('{Enter}')

  await userEvent.fill(input, 'Costs ')
  await userEvent.keyboard('{Enter}')
  // The blank at the end is kept: the text is answered as typed, not trimmed.
  expect(await answer).toBe('Costs ')
  await noneShown()
  expect(document.activeElement).toBe(opener)
  opener.remove()
})

test('what a double click asks is asked once, and its second press leaves the keyboard in the field', async () => {
  const opener = document.body.appendChild(document.createElement('button'))
  opener.textContent = 'Costs'
  const answers: unknown[] = []
  // Both clicks ask with the same label, title and value. While the first prompt is open, the
  // second is answered null at once and never queued.
  const ask = () => editorDialogs.prompt('Name', { title: 'Rename', value: 'Costs' })
  opener.addEventListener('click', async () => answers.push(await ask()))
  await userEvent.dblClick(opener)
  await shown('Rename')
  await focused(() => dialogs()[0]!.querySelector('input'))
  // A press beside the dialog must neither close it nor take the focus or the selection from the
  // field, or "Plan" would not replace "Costs".
  await userEvent.click(document.querySelector('.qrn-kit-ui-dialog__overlay')!, { position: { x: 5, y: 5 } })
  await userEvent.keyboard('Plan{Enter}')
  await noneShown()
  // Null comes first, as the refused question doesn't wait for anybody.
  await vi.waitFor(() => expect(answers).toEqual([null, 'Plan']))
  // The answer took the question off the list of those being asked, so the same one may be asked
  // again.
  opener.click()
  await shown('Rename')
  await userEvent.keyboard('{Escape}')
  await noneShown()
  opener.remove()
})

test('a question asked by a command that is gone has the colours of the suite', async () => {
  const command = document.body.appendChild(document.createElement('button'))
  command.focus()
  // With the focused button removed, the focus falls back to the body, from which no theme
  // variables are collected.
  command.remove()
  const answer = editorDialogs.alert('Saved', { title: 'Done' })
  await shown('Done')
  // A bare element with the palette that a question's container gets serves as the measure for the
  // colour.
  const suite = document.body.appendChild(document.createElement('div'))
  suite.dataset.editorPalette = 'tarnwell'
  const primary = (element: Element) => getComputedStyle(element).getPropertyValue('--qrn-kit-ui-primary')
  expect(primary(dialogs()[0]!)).toBe(primary(suite))
  suite.remove()
  await userEvent.keyboard('{Enter}')
  await answer
})

// Undefined leaves the choice to the dialog, which takes its first control; the other case names
// the field by selector.
test.each([undefined, '.costs'])(
  'a dialog begins with a field whose text is replaced by typing: %s',
  async (initialFocus) => {
    mount(UiDialog, {
      attachTo: document.body,
      props: { modelValue: true, title: 'Costs…', initialFocus },
      slots: { default: '<input class="costs" value="12" />' },
    })
    // The title was given as "Costs…" and is expected without its ellipsis.
    await shown('Costs')
    await focused(() => dialogs()[0]!.querySelector('input'))
    // The text is selected when the field gets the focus: typing gives "34", not "1234".
    await userEvent.keyboard('34')
    expect(document.activeElement).toHaveProperty('value', '34')
  },
)

test('Enter in a text field confirms a dialog without a form, once that is possible', async () => {
  const onConfirm = vi.fn<() => void>()
  const footer = (disabled: boolean) => () => h(UiButton, { kind: 'primary', disabled, onClick: onConfirm }, () => 'OK')
  // The disabled round comes first, since both share one mock: its count has to be 0 before the
  // second round makes it 1.
  for (const disabled of [true, false]) {
    const dialog = mount(UiDialog, {
      attachTo: document.body,
      props: { modelValue: true, title: 'Shape' },
      slots: { default: () => h(UiTextField, { label: 'Name' }), footer: footer(disabled) },
    })
    const field = () => dialogs()[0]?.querySelector('input')
    await focused(field)
    await userEvent.keyboard('Roof{Enter}')
    expect(onConfirm).toHaveBeenCalledTimes(disabled ? 0 : 1)
    if (disabled) expect(document.activeElement).toBe(field())
    // Otherwise the helpers, which look at the first dialog, would find this one in the next
    // round.
    dialog.unmount()
    await noneShown()
  }
})

test('a dialog stands still while one works in it: what comes into it moves nothing above, as far as there is room', async () => {
  const height = ref(100)
  const room = () => h('button', { onClick: () => (height.value += 100) }, 'More')
  mount(UiDialog, {
    attachTo: document.body,
    props: { modelValue: true, title: 'Room' },
    slots: { default: () => [room(), h('div', { style: { height: `${height.value}px` } })] },
  })
  await shown('Room')
  // The position is measured after this first press, so it is from here on that the dialog must
  // stand still.
  await userEvent.click(button('More')!)
  const dialog = dialogs()[0]!
  const { top } = dialog.getBoundingClientRect()
  await userEvent.click(button('More')!)
  // Two presses make 100 into 300; the dialog grows downwards while its top stays.
  expect([dialog.getBoundingClientRect().top, height.value]).toEqual([top, 300])
  height.value = 5000
  // At 5000 there is no room left below, so the top may move: the dialog fills the window up to 24
  // pixels from either edge.
  await vi.waitFor(() => expect(dialog.getBoundingClientRect().bottom).toBe(innerHeight - 24))
  expect(dialog.getBoundingClientRect().top).toBe(24)
})

test('what is typed while a dialog is still loading goes into its field, not into the text behind', async () => {
  const text = document.body.appendChild(document.createElement('textarea'))
  text.focus()
  // Replaced by the resolver once the loader runs, so it has to be called after the mount.
  let load = (_component: Component) => {}
  const Late = lazyDialog(() => new Promise((resolve) => (load = resolve)))
  mount(
    defineComponent(() => () => h('div', [h(Late)])),
    { attachTo: document.body },
  )
  // Kept while nothing is there to type into, then applied in order: "ab" loses its "b", "²c"
  // follows, and the "d" typed later makes "a²cd".
  await userEvent.keyboard('ab{Backspace}²c')
  load(defineComponent(() => () => h(UiDialog, { modelValue: true, title: 'Link' }, () => h('input'))))
  await shown('Link')
  await focused(() => dialogs()[0]!.querySelector('input'))
  await userEvent.keyboard('d')
  await vi.waitFor(() => expect(dialogs()[0]!.querySelector('input')!.value).toBe('a²cd'))
  // The textarea had the focus all that time and must not have received any of it.
  expect(text.value).toBe('')
  text.remove()
})

test.each([
  ['as soon as the device has one', () => window.dispatchEvent(new Event('online'))],
  ['also when the device noticed nothing', () => {}],
])('what could not be fetched without a connection opens once there is one, %s', async (_, connect) => {
  const Found = defineComponent(() => () => h(UiDialog, { modelValue: true, title: 'Found' }))
  // The first load fails as it would offline; each later one succeeds.
  const load = vi
    .fn<() => Promise<Component>>()
    .mockRejectedValueOnce(new TypeError('Offline'))
    .mockResolvedValue(Found)
  const failure = vi.fn<() => void>()
  mount(lazyDialog(load), { attachTo: document.body, global: { config: { errorHandler: failure } } })
  // The failure is reported once to the application's error handler, and no dialog is shown for
  // it.
  await vi.waitFor(() => expect(failure).toHaveBeenCalledOnce())
  expect(dialogs()).toHaveLength(0)
  // In the second case nothing is sent, so the loader has to be tried again without a signal from
  // the browser.
  connect()
  await shown('Found')
})

test('what could not be fetched does not open over the work of someone who typed meanwhile, but when it is asked for again', async () => {
  const isOpen = ref(true)
  // Nothing else sets `isOpen` to false, so the wait for it below proves that the owner was told
  // to close.
  const close = () => (isOpen.value = false)
  const Late = defineComponent(
    () => () => h(UiDialog, { modelValue: true, title: 'Late', 'onUpdate:modelValue': close }),
  )
  const load = vi.fn<() => Promise<Component>>().mockRejectedValueOnce(new TypeError('Offline')).mockResolvedValue(Late)
  const failure = vi.fn<() => void>()
  const Dialog = lazyDialog(load)
  mount(
    defineComponent(() => () => h('div', isOpen.value ? [h(Dialog)] : [])),
    { attachTo: document.body, global: { config: { errorHandler: failure } } },
  )
  await vi.waitFor(() => expect(failure).toHaveBeenCalledOnce())
  // A key pressed between the failure and the connection is what keeps the dialog from opening by
  // itself.
  await userEvent.keyboard('{Escape}')
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(isOpen.value).toBe(false))
  expect(dialogs()).toHaveLength(0)
  // Asking anew opens it, although the first load had failed.
  isOpen.value = true
  await shown('Late')
})

test('questions wait for each other; an aborted one never shows', async () => {
  const abort = new AbortController()
  const options = { locale: 'en-US' }
  const first = editorDialogs.alert('1', { ...options, title: 'First' })
  const second = editorDialogs.confirm('2', { ...options, title: 'Second', signal: abort.signal })
  const third = editorDialogs.confirm('3', { ...options, title: 'Third' })
  await shown('First')
  // The second question is still waiting: it leaves the queue with false, and the first stays
  // open. After that one the third is next.
  abort.abort()
  expect(await second).toBe(false)
  button('OK')!.click()
  expect(await first).toBe(true)
  await shown('Third')
  // A plain confirmation begins on Cancel, so a stray Enter does not agree to it.
  await focused(() => button('Cancel'))
  await userEvent.keyboard('{Escape}')
  expect(await third).toBe(false)
  await noneShown()
})

test('a question outlives the sheet that it was asked from', async () => {
  const sheet = document.createElement('dialog')
  sheet.innerHTML = '<button>Save a copy</button>'
  document.body.append(sheet)
  // A modal sheet makes the rest of the page inert, so the question has to be placed with regard
  // to it.
  sheet.showModal()
  sheet.querySelector('button')!.focus()
  const answer = editorDialogs.alert('1', { locale: 'en-US', title: 'Name' })
  // Removed in the same turn as the question was asked, before its dialog is put into the page.
  sheet.remove()
  await shown('Name')
  button('OK')!.click()
  expect(await answer).toBe(true)
})

// Neither question enters the queue, so no dialog has to be waited for. Each kind gives its own
// answer for cancelling: null for a prompt, false for a confirmation.
test('an aborted signal answers at once, in the way of the question', async () => {
  const signal = AbortSignal.abort()
  expect(await editorDialogs.prompt('x', { signal })).toBeNull()
  expect(await editorDialogs.confirm('x', { signal })).toBe(false)
})

test('questions end with the component that asked them, in its locale', async () => {
  let ask!: ReturnType<typeof useEditorDialogs>
  const editor = mount(
    defineComponent(() => {
      // Called during setup, because it ties itself to the component's scope to learn when that
      // ends.
      ask = useEditorDialogs(() => ({ locale: 'zh-CN' }))
      return () => h('div')
    }),
  )
  const open = ask.discardChanges()
  // Waits behind the first question, so the unmount has to end one that is open and one that never
  // showed.
  const waiting = ask.prompt('x')
  await shown('放弃未保存的更改？')
  editor.unmount()
  expect([await open, await waiting]).toEqual([false, null])
  await noneShown()
})

test('a double click on OK means it alone, two clicks also the page behind', async () => {
  const behind = document.body.appendChild(document.createElement('div'))
  // Covers the whole window, so whatever gets past the dialog is heard here.
  behind.style.cssText = 'position: fixed; inset: 0'
  const heard: string[] = []
  for (const type of ['pointerdown', 'mousedown', 'click', 'dblclick'])
    behind.addEventListener(type, () => heard.push(type))
  for (const isDouble of [true, false]) {
    const answer = editorDialogs.alert('1', { locale: 'en-US', title: 'Done' })
    await shown('Done')
    // Measured while the button is there; it is gone when the page behind is clicked at the same
    // spot.
    const { left, top } = button('OK')!.getBoundingClientRect()
    if (isDouble) await userEvent.dblClick(button('OK')!, { position: { x: 9, y: 9 } })
    else await userEvent.click(button('OK')!, { position: { x: 9, y: 9 } })
    expect(await answer).toBe(true)
    // Holds in both rounds: not even the second press of the double click may reach the page.
    expect(heard).toEqual([])
    if (!isDouble) await userEvent.click(behind, { position: { x: left + 9, y: top + 9 } })
  }
  // The separate click of the second round arrives complete, and is not taken for the second half
  // of a double one.
  expect(heard).toEqual(['pointerdown', 'mousedown', 'click'])
  behind.remove()
})

test('a press outside does not answer, Escape cancels', async () => {
  const dialog = mount(UiConfirmDialog, {
    props: { modelValue: true, title: 'Delete?', description: 'Gone for good.' },
    attachTo: document.body,
  })
  await shown('Delete?')
  await userEvent.click(document.querySelector('.qrn-kit-ui-dialog__overlay')!, { position: { x: 5, y: 5 } })
  // No event at all: neither an answer nor a request to close.
  expect(dialog.emitted()).toEqual({})
  await userEvent.keyboard('{Escape}')
  // Escape asks the owner to close and reports the cancelling, once each.
  expect(dialog.emitted()).toEqual({ 'update:modelValue': [[false]], cancel: [[]] })
})
