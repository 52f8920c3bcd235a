import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

test.each([
  ['a workbook for reading', true, ['Copy'], 'Ready'],
  ['a protected sheet', false, ['Cut', 'Copy', 'Paste', 'Clear contents'], 'End the protection'],
])('%s: what can’t be done is grey, and no key does it', async (_, readonly, offered, message) => {
  const session = sessionOf({ A1: 'Tea', B1: 3 })
  if (!readonly) session.apply({ actions: [{ type: 'protection.sheet.set', sheet: 'sheet-1' }] })
  const { revision } = session.getSnapshot()
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session, readonly } })
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  await userEvent.keyboard('{Control>}b{/Control}')
  await expect.poll(() => wrapper.text()).toContain(message)
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  const isGrey = (name: string) =>
    page.getByRole('menuitem', { name, exact: true }).query()?.getAttribute('aria-disabled') === 'true'
  await expect.poll(() => isGrey('Format cells…')).toBe(true)
  expect(['Cut', 'Copy', 'Paste', 'Clear contents'].filter((name) => !isGrey(name))).toEqual(offered)
  expect(session.getSnapshot().revision).toBe(revision)
  wrapper.unmount()
})
