/*
 * Plays three refused attempts on the mounted password form, typing without a click or clearing in
 * between.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import PdfPasswordForm from './PdfPasswordForm.vue'

test('what is typed after a wrong password replaces it, each time', async () => {
  const form = mount(PdfPasswordForm, { attachTo: document.body, props: { busy: false, wrong: false } })
  for (const password of ['first', 'second', 'third']) {
    await userEvent.keyboard(`${password}{Enter}`)
    expect(form.emitted('enter')!.at(-1)).toEqual([password])
    // A refusal arrives as busy going on and off; unless the old text is replaced then, the second
    // entry would be firstsecond.
    await form.setProps({ busy: true })
    await form.setProps({ busy: false, wrong: true })
  }
  form.unmount()
})
