/*
 * Drives the small controls in a browser with real pointer and key input, and checks what they
 * emit and what stands in the page afterwards. Most owners here never write an emitted value back,
 * so a control has to show the value it was given and not what was just pressed. Controls that
 * need focus or the pointer are attached to the body.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { UiIcon } from '@/ui/base'
import '../base/tooltip/TooltipBubble.vue'
import '../base/icons/all-drawings'
import UiBooleanToggle from './UiBooleanToggle.vue'
import UiIconButton from './UiIconButton.vue'
import UiInput from './UiInput.vue'
import UiSegmentedControl from './UiSegmentedControl.vue'
import UiTextField from './UiTextField.vue'

enableAutoUnmount(afterEach)
// `enableAutoUnmount` throws when it is called a second time without this in between.
afterAll(disableAutoUnmount)

test('a tooltip tells the name of an icon button, and leaves with the pointer or when somebody types', async () => {
  const button = mount(UiIconButton, { props: { icon: 'bold', label: 'Bold' }, attachTo: document.body })
  expect(button.get('button').attributes('aria-label')).toBe('Bold')
  // Undefined means that the tooltip's element is gone, not that it is empty.
  const tooltip = () => document.querySelector('.qrn-kit-ui-tooltip')?.textContent
  // The first round takes the pointer away; the second leaves it on the button and presses a key.
  for (const leave of [() => userEvent.unhover(button.get('button').element), () => userEvent.keyboard('a')]) {
    await userEvent.hover(button.get('button').element)
    await vi.waitFor(() => expect(tooltip()).toContain('Bold'), 15_000)
    await leave()
    await vi.waitFor(() => expect(tooltip()).toBeUndefined())
  }
})

test('a check box toggles by Space and Enter, and only with the consent of its owner', async () => {
  const box = mount(UiBooleanToggle, { props: { label: 'Header row' }, attachTo: document.body })
  const input = box.get('input').element
  input.focus()
  await userEvent.keyboard(' {Enter}')
  // Both keys answer true: the owner left the value at false, so Enter toggles from false again,
  // as Space did.
  expect(box.emitted('change')).toEqual([[true], [true]])
  // The browser ticks the input by itself, so the control has to set it back to the value of its
  // owner.
  await vi.waitFor(() => expect(input.checked).toBe(false))
  await box.setProps({ indeterminate: true })
  expect([box.attributes('data-checked'), box.get('input').attributes('role')]).toEqual(['true', 'checkbox'])
  await box.setProps({ disabled: true })
  // Sent by hand, as a disabled input takes no keys; the two changes from before must remain the
  // whole list.
  input.dispatchEvent(new Event('change'))
  expect(box.emitted('change')).toHaveLength(2)
})

test('a choice that leads on to the next question decides only the one that was asked', async () => {
  const answers = ref<readonly string[]>([])
  // `modelValue` stays empty after each answer, as if a new question had taken the place of the
  // old one.
  const Questions = () =>
    h(UiSegmentedControl, {
      manual: true,
      // The next question has no answer yet.
      modelValue: '',
      items: ['Mine', 'Theirs'].map((label) => ({ id: label, label })),
      'onUpdate:modelValue': (id: string) => (answers.value = [...answers.value, id]),
    })
  const questions = mount(Questions, { attachTo: document.body })
  await userEvent.click(questions.findAll('button')[1]!.element)
  // With `manual` the arrow moves the focus from "Theirs" to "Mine" without choosing it; Enter
  // then chooses.
  await userEvent.keyboard('{ArrowLeft}')
  expect(answers.value).toEqual(['Theirs'])
  await userEvent.keyboard('{Enter}')
  expect(answers.value).toEqual(['Theirs', 'Mine'])
})

test('Enter on a check box accepts the dialog that it stands in', async () => {
  // Without `preventDefault` the browser would submit the form and leave the test page.
  const submit = vi.fn((event: Event) => event.preventDefault())
  const Dialog = () =>
    h('form', { onSubmit: submit }, [h(UiBooleanToggle, { label: 'Header row' }), h('button', { type: 'submit' })])
  const dialog = mount(Dialog, { attachTo: document.body })
  dialog.get('input').element.focus()
  await userEvent.keyboard('{Enter}')
  // Inside a form Enter submits once and leaves the box unticked, whereas the box without a form
  // above is toggled by it.
  expect([submit.mock.calls.length, dialog.get('input').element.checked]).toEqual([1, false])
})

// The whole text has to be a number to become one: "12a" stays text, where Vue's own `.number`
// would make it 12.
test.each([
  ['12', 12],
  ['', ''],
  ['12a', '12a'],
])('a number field answers "%s" with %j', async (text, value) => {
  const update = vi.fn()
  const props = { modelValue: 'x', modelModifiers: { number: true }, 'onUpdate:modelValue': update }
  await mount(UiInput, { props }).get('input').setValue(text)
  expect(update).toHaveBeenCalledWith(value)
})

test('a number field comes back to its last number when it is emptied, and to its limits', async () => {
  const update = vi.fn()
  const props = { type: 'number', min: 1, max: 409, modelValue: 11, 'onUpdate:modelValue': update }
  const field = mount(UiInput, { props, attachTo: document.body }).get('input').element
  await userEvent.fill(field, '')
  await userEvent.tab()
  // Emptied and left, the field returns to 11. Without the number modifier the answer is the
  // string.
  expect([field.value, update.mock.lastCall]).toEqual(['11', ['11']])
  await userEvent.fill(field, '500')
  await userEvent.keyboard('{Enter}')
  // Enter applies the limits without leaving the field: 500 becomes the maximum, 409.
  expect([field.value, update.mock.lastCall]).toEqual(['409', ['409']])
})

// The step decides what a comma means: with 0.1 it is the decimal sign, so "1,5" is 1.5; with 1 it
// separates thousands, so "1,920" is 1920. Arabic digits and their decimal sign become Latin ones.
test.each([
  ['1,5', 0.1, '1.5'],
  ['1,920', 1, '1920'],
  ['١٢٫٥', 0.1, '12.5'],
])('"%s" typed where steps are %d is %s', async (text, step, value) => {
  const field = mount(UiInput, { props: { type: 'number', step }, attachTo: document.body }).get('input').element
  field.focus()
  await userEvent.keyboard(text)
  expect(field.value).toBe(value)
})

// Left empty, the field goes back to 12, unless a placeholder says what empty stands for: then the
// empty text is the answer. 0 is raised to the minimum, 1.
test.each([
  ['', undefined, [['12']]],
  ['', 'Continued', [['']]],
  ['0', undefined, [['1']]],
])('a number field of 12 left with "%s" and the hint %j tells %j, once', async (text, placeholder, changes) => {
  const field = mount(UiTextField, {
    props: { type: 'number', min: 1, modelValue: 12, placeholder },
    attachTo: document.body,
  })
  await userEvent.fill(field.get('input').element, text)
  await userEvent.keyboard('{Enter}')
  // Compares the complete list, so a second event for the same edit would fail.
  expect(field.emitted('change')).toEqual(changes)
})

test.each([
  [{ name: 'change-case' as const }, 'Aa', 'tarnwell'],
  [{ name: 'file-png' as const }, 'PNG', 'domain'],
  [{ name: 'bold' as const, title: 'Bold' }, 'Bold', 'lucide'],
])('%j is drawn', async (props, text, source) => {
  const icon = mount(UiIcon, { props })
  // The drawing may come after the mount, hence the wait. For "bold" the text is the title that
  // was passed.
  await vi.waitFor(() => expect([icon.text(), icon.attributes('data-icon-source')]).toEqual([text, source]))
})

test('an icon takes pixels or any length', async () => {
  const size = (value: number | string) =>
    (mount(UiIcon, { props: { name: 'close', size: value } }).element as unknown as SVGElement).style.getPropertyValue(
      '--qrn-kit-ui-icon-size',
    )
  // A number gets "px" appended; a string goes into the custom property as it is.
  expect([size(16), size('1.25em')]).toEqual(['16px', '1.25em'])
})
