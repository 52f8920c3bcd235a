/*
 * Checks in a browser that the mounted editor refuses what its state forbids, and that a replaced
 * picture keeps its proportions. The first test goes through keys and the context menu; the second
 * calls the picture command directly on a bound workbook.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { effectScope } from 'vue'
import { sessionOf } from '../../session/session.fixture'
import { bindWorkbook } from '../workbook-binding.fixture'
import XlsxEditor from '../XlsxEditor.vue'
import { usePictureCommands } from './picture-commands'

test.each([
  ['a workbook for reading', true, ['Copy'], 'Ready'],
  ['a protected sheet', false, ['Cut', 'Copy', 'Paste', 'Clear contents'], 'End the protection'],
])('%s: what can’t be done is grey, and no key does it', async (_, readonly, offered, message) => {
  const session = sessionOf({ A1: 'Tea', B1: 3 })
  // Only the editable case gets a protected sheet, so each case has a single cause for its grey
  // items.
  if (!readonly) session.apply({ actions: [{ type: 'protection.sheet.set', sheet: 'sheet-1' }] })
  // Read after the protection is set, so that the comparison at the end covers only what the keys
  // did.
  const { revision } = session.getSnapshot()
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session, readonly } })
  // The cell editor appears only once the workbook is open, and reading `element` throws until
  // then, so this is tried again.
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  await userEvent.keyboard('{Control>}b{/Control}')
  await expect.poll(() => wrapper.text()).toContain(message)
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  // An item that is missing counts as not grey. Waiting for `Format cells…` to turn grey first
  // makes sure that the menu is open before the others are read.
  const isGrey = (name: string) =>
    page.getByRole('menuitem', { name, exact: true }).query()?.getAttribute('aria-disabled') === 'true'
  await expect.poll(() => isGrey('Format cells…')).toBe(true)
  expect(['Cut', 'Copy', 'Paste', 'Clear contents'].filter((name) => !isGrey(name))).toEqual(offered)
  expect(session.getSnapshot().revision).toBe(revision)
  wrapper.unmount()
})

test.each([
  ['a tall picture', 100, 200, { width: 100, height: 200 }],
  ['one of the same proportions', 80, 40, { width: 400, height: 200 }],
])('%s takes the place of a wide one undistorted', async (_, width, height, size) => {
  // The frame measures 400 by 200. A picture of 100 by 200 fits its height at scale 1 and stays
  // 100 wide; one of 80 by 40 grows five times and fills the frame.
  const picture = (across: number, down: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${across}" height="${down}"/>`
  const data = `data:image/svg+xml;base64,${btoa(picture(40, 20))}`
  const anchor = { row: 0, column: 0, width: 400, height: 200 }
  // Outside of a component, a scope is needed to stop the effects of the binding at the end.
  const scope = effectScope()
  const workbook = scope.run(() => bindWorkbook())!
  await workbook.open(sessionOf({}))
  workbook.apply([{ type: 'drawing.image.add', sheet: 'sheet-1', data, options: { anchor } }])
  const commanded = { ...workbook, isTyping: () => false, applyBesideTyping: workbook.apply, besideFormula: workbook }
  const { replace } = usePictureCommands(commanded, undefined as never, undefined as never)
  await replace(
    workbook.sheet.value.drawings[0]!,
    new File([picture(width, height)], 'a.svg', { type: 'image/svg+xml' }),
  )
  expect(workbook.sheet.value.drawings[0]!.anchor).toMatchObject(size)
  scope.stop()
})
