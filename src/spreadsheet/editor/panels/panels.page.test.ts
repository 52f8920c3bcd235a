/*
 * Drives the whole editor in a real browser with keys and clicks, then compares the session's data
 * or the page with what is expected. Each test mounts its own editor through `open`, which hands
 * back the session, the wrapper and a reader of the rows that a filter leaves. Actions applied
 * straight to the session prepare a state or play the part of another person. The polls and waits
 * matter: dialogs and cells appear some time after the event that causes them, and keys sent too
 * early would reach the wrong element.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DocumentVersion, VersionAdapter } from '@/core/recovery'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

const cleanups: (() => void)[] = []
// splice(0) empties the list while handing it over, so no cleanup runs again after the next test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/**
 * "ink" and "Ink" differ in case only, and the costs 4, 9 and 30 give each row a number of its
 * own. D1 stands apart from the list, behind the empty column C.
 */
const cells = { A1: 'Item', B1: 'Cost', A2: 'Paper', A3: 'ink', A4: 'Ink', B2: 4, B3: 9, B4: 30, D1: 2 }

/**
 * The props are spread after `source`, so a test can pass its own session. It must then read that
 * one, as the returned session is still the one made from `cells`.
 */
async function open(range: string, props = {}) {
  const session = sessionOf(cells)
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session, ...props } })
  cleanups.push(() => wrapper.unmount())
  await expect.poll(() => wrapper.find('[data-address="B2"]').exists()).toBe(true)
  wrapper.vm.focusRange(range)
  // Accessing the element throws while the cell editor isn't there, and waitFor tries again until
  // it is.
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  // The view counts rows from 0 and the header is left out, so the indexes 1 to 3 come back as the
  // sheet's rows 2 to 4.
  const shown = () => {
    const hidden = new Set(session.view.getFilteredOutRows('sheet-1'))
    return [1, 2, 3].filter((row) => !hidden.has(row)).map((row) => row + 1)
  }
  return { session, wrapper, shown }
}
/**
 * Without `exact`, a name such as "Paste" would also match longer names that contain it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a column is filtered under its header by value and by rule, and what is typed next goes into a row that is shown', async () => {
  const { session, shown } = await open('A2')
  await userEvent.keyboard('{Control>}{Shift>}l{/Shift}{/Control}')
  await button('Filter Item').click()
  // Capitals find both "ink" and "Ink", so rows 3 and 4 remain.
  await page.getByRole('searchbox', { name: 'Search values' }).fill('INK')
  await expect.element(page.getByRole('checkbox', { name: 'Paper' })).not.toBeInTheDocument()
  await button('Apply').click()
  expect(shown()).toEqual([3, 4])
  await expect.element(page.getByText(/^2 of \d rows$/)).toBeInTheDocument()
  // The selection was at A2, whose row is now hidden, and has moved on to the first row that is
  // shown.
  expect(session.getSelection().range).toBe('A3')

  // By keyboard it opens as a dialog, for the column of the selection.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{Alt>}{ArrowDown}{/Alt}')
  await page.getByRole('tab', { name: 'Rules' }).click()
  await page.getByRole('textbox', { name: 'Value' }).fill('9')
  await button('Apply').click()
  // The keys went from A3 to B4. Of the costs 9 and 30 still shown, the value 9 leaves row 3, and
  // the selection leaves the hidden B4 for B3.
  expect(shown()).toEqual([3])
  expect(session.getSelection().range).toBe('B3')

  await button('Filter Item').click()
  await button('Clear filter').hover()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await button('Filter Item').click()
  await button('Clear filter').click()
  // Clearing the filter of Item changes nothing visible, as the rule on Cost still hides rows 2
  // and 4.
  expect(shown()).toEqual([3])
  // The first undo brings back the filter of Item, the second takes away the rule on Cost.
  session.undo()
  session.undo()
  expect(shown()).toEqual([3, 4])
})

test('a filter is set by keys alone: they stay in its menu, and a search begins with all that it finds', async () => {
  const { session, shown } = await open('A2')
  await userEvent.keyboard('{Control>}{Shift>}l{/Shift}{/Control}')
  await button('Filter Cost').click()
  await page.getByRole('tab', { name: 'Rules' }).click()
  const condition = page.getByRole('button', { name: 'Condition' })
  await condition.click()
  await page.getByRole('menuitemcheckbox', { name: 'Less than' }).click()
  // The focus has to be back on the button, or the Tab that follows would not lead to the value
  // field.
  await expect.element(condition).toHaveFocus()
  await userEvent.keyboard('{Tab}10{Enter}')
  // Costs 4 and 9 are below 10; 30 in row 4 is not.
  await expect.poll(shown).toEqual([2, 3])

  // Each word replaces the filter on Item while the rule on Cost stays. So "ink" gives row 3
  // alone, although row 4 matches the word as well.
  for (const [word, rows] of [
    ['paper', [2]],
    ['ink', [3]],
  ] as const) {
    await button('Filter Item').click()
    await expect.element(page.getByRole('searchbox', { name: 'Search values' })).toHaveFocus()
    await userEvent.keyboard(`${word}{Enter}`)
    await expect.poll(shown).toEqual(rows)
  }
  // The heading must be unchanged, since what was typed belonged to the menu and not to a cell.
  expect(session.getSnapshot().workbook.worksheets[0]!.cells.B1).toMatchObject({ value: 'Cost' })
})

test('what looks the same is one line in the menu of a filter, and so is a day whatever the time', async () => {
  const at = (value: number) => ({ value, style: { numberFormat: 'yyyy-mm-dd hh:mm' } })
  // 0.1 + 0.2 is 0.30000000000000004, not equal to 0.3 but shown the same. The serials are 2
  // January 2025 at 06:00 and at 12:00.
  const source = sessionOf({ A1: 'Sum', B1: 'Sold', A2: 0.3, A3: 0.1 + 0.2, A4: 7, B2: at(45659.25), B3: at(45659.5) })
  const { wrapper } = await open('A2', { source })
  await userEvent.keyboard('{Control>}{Shift>}l{/Shift}{/Control}')
  await button('Filter Sold').click()
  // The days are listed below their month, which has to be opened first.
  await vi.waitFor(() => document.querySelector<HTMLElement>('.is-month > button')!.click())
  // A click fails when its locator matches two elements, so it also proves that the day has one
  // line. The same goes for 0.3 below.
  await page.getByRole('checkbox', { name: '2025-01-02' }).click()
  await userEvent.keyboard('{Escape}')
  await button('Filter Sum').click()
  await page.getByRole('checkbox', { name: '0.3' }).click()
  await button('Apply').click()
  await vi.waitFor(() => expect(wrapper.find('[data-address="A2"]').exists()).toBe(false))
  // One click on 0.3 hides both of its rows, and the row with 7 stays.
  expect([...source.view.getFilteredOutRows('sheet-1')]).toEqual([1, 2])
})

test('in a filtered list whole rows go, unless somebody chooses cells', async () => {
  const { session, wrapper } = await open('A1')
  const action = { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:B4', column: 0, criteria: { values: ['ink'] } }
  session.apply({ actions: [action as never] }, {})
  wrapper.vm.focusRange('A3')
  await userEvent.keyboard('{Control>}-{/Control}')
  await expect.element(page.getByRole('radio', { name: 'Whole rows' })).toBeChecked()
  await userEvent.keyboard('{Enter}')
  // Row 3 is gone as a whole: the cost 30 has moved up together with "Ink".
  await expect.poll(() => session.view.getCellValue('sheet-1', 'B3')).toBe(30)
  expect(session.view.getCellValue('sheet-1', 'A3')).toBe('Ink')
})

test('"Paste" puts copied letters where the caret is in an open cell', async () => {
  const copied = new ClipboardItem({ 'text/plain': 'blue ' })
  // The clipboard is replaced, so the test needs no permission from the browser and leaves the
  // real one alone.
  const read = vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([copied])
  cleanups.push(() => read.mockRestore())
  const { session } = await open('A2')
  await userEvent.keyboard('{F2}{Home}')
  await button('Paste').first().click()
  // The caret was put at the front by Home, so the letters go before "Paper". The cell must still
  // be open after the click on the button.
  await expect.poll(() => document.activeElement).toHaveProperty('value', 'blue Paper')
  await userEvent.keyboard('{Enter}')
  expect(session.view.getCellValue('sheet-1', 'A2')).toBe('blue Paper')
})

test('copied numbers are combined with those that are there, also after Escape', async () => {
  const { session, wrapper } = await open('D1')
  const textarea = wrapper.find('.qrn-kit-xlsx-cell-editor textarea').element
  // A dispatched copy event doesn't write to the system clipboard by itself; its data stays in the
  // DataTransfer given here.
  textarea.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, clipboardData: new DataTransfer() }))
  await userEvent.keyboard('{Escape}')
  wrapper.vm.focusRange('B2')
  await userEvent.keyboard('{Control>}{Alt>}v{/Alt}{/Control}')
  await page.getByRole('radio', { name: 'Multiply' }).click()
  // The dialog's button is the last with this name; the ribbon has one too.
  await button('Paste').last().click()
  // 4 in B2 times the copied 2 from D1.
  await expect.poll(() => session.view.getCellValue('sheet-1', 'B2')).toBe(8)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('cells get a number format by what it is for, and nothing else changes', async () => {
  const { session } = await open('B2:B3')
  await userEvent.keyboard('{Control>}1{/Control}')
  await button('Kind General').click()
  await page.getByText('Percentage', { exact: true }).click()
  await button('Apply').click()
  const [sheet] = session.getSnapshot().workbook.worksheets
  // B4 lies outside the selection and shows that the format went no further. A cell without a
  // format counts as General.
  const formats = ['B2', 'B3', 'B4'].map((address) => sheet!.cells[address]!.style?.numberFormat ?? 'General')
  expect(formats).toEqual(['0.00%', '0.00%', 'General'])
})

test('a password that is typed at once protects the sheet after Enter, and the same way it ends', async () => {
  // Wide enough for all buttons of the ribbon.
  await page.viewport(1900, 800)
  const { session } = await open('A2')
  await page.getByRole('tab', { name: 'Review' }).click()
  for (const [name, isProtected] of [
    ['Protect sheet', true],
    ['Unprotect sheet', false],
  ] as const) {
    await button(name).click()
    // Nothing is clicked in the dialog: the password field must have the focus by itself, or the
    // typed letters would be lost.
    await expect.element(page.getByLabelText(/^Password/).first()).toHaveFocus()
    await userEvent.keyboard('oar{Enter}')
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    // A sheet that has no protection record counts as not protected.
    expect(session.getSnapshot().workbook.worksheets[0]!.protection?.enabled ?? false).toBe(isProtected)
  }
})

test('who chooses other margins or more pages types them at once', async () => {
  await page.viewport(1900, 800)
  const { session } = await open('A2')
  await page.getByRole('tab', { name: 'Page layout' }).click()
  // 12 and 13 differ so that a mix-up of width and height would show. The height's button still
  // reads "Automatic" after the width was set.
  for (const [menu, item, typed] of [
    ['Margins', 'Other margins…', '2'],
    ['Width Automatic', 'More pages…', '12'],
    ['Height Automatic', 'More pages…', '13'],
  ] as const) {
    await button(menu).click()
    await page.getByText(item, { exact: true }).click()
    // Typing has to wait until a field inside a label of the dialog has the focus.
    await expect.poll(() => !!document.activeElement?.closest('[role="dialog"] label')).toBe(true)
    await userEvent.keyboard(`${typed}{Enter}`)
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  }
  const { pageMargins, pageSetup } = session.getSnapshot().workbook.worksheets[0]!
  expect([pageMargins?.top, pageSetup?.fitToWidth, pageSetup?.fitToHeight]).toEqual([2, 12, 13])
})

test('a host that keeps versions gets them, and gives them back as unsaved changes', async () => {
  // Stands in for the host's storage. Nothing is ever removed from it, so its length gives each
  // version an id of its own.
  const kept: { version: DocumentVersion; blob: Blob }[] = []
  const versionAdapter: VersionAdapter = {
    list: async () => kept.map(({ version }) => version),
    load: async ({ versionId }) => kept.find(({ version }) => version.id === versionId)!.blob,
    async save({ documentId, format, blob, label }) {
      const version = { id: `v${kept.length}`, documentId, format, label, createdAt: new Date().toISOString() }
      kept.push({ version: version as DocumentVersion, blob })
      return version as DocumentVersion
    },
  }
  // With a blank id and an empty file name, the version is expected under "workbook.xlsx".
  const { wrapper, session } = await open('B2', { versionAdapter, documentId: ' ', fileName: '' })
  await button('Version history').click()
  await page.getByRole('textbox', { name: 'Name of the new version' }).fill('Before')
  await button('Save version').click()
  await expect
    .poll(() => kept.map(({ version }) => [version.documentId, version.label]))
    .toEqual([['workbook.xlsx', 'Before']])
  // The version was saved with 4 in B2, so restoring it must take this 100 away again.
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'B2', cell: { value: 100 } }] })
  await button('Restore').click()
  await expect.poll(() => wrapper.find('[data-address="B2"]').text()).toBe('4')
  expect(wrapper.vm.isDirty()).toBe(true)
  // Restoring is a change that the host hasn't stored yet, so no `saved` event may have come.
  expect(wrapper.emitted('saved')).toBeUndefined()
})

test('cells are inserted and the others move as somebody says', async () => {
  const { session } = await open('A2')
  await userEvent.keyboard('{Control>}+{/Control}')
  await expect.element(page.getByRole('radio', { name: 'Move cells down' })).toHaveFocus()
  await page.getByRole('radio', { name: 'Move cells right' }).click()
  await button('OK').click()
  const row = () => ['A2', 'B2', 'C2'].map((address) => session.view.getCellValue('sheet-1', address))
  // A2 is empty, and "Paper" and 4 have each moved one column to the right.
  expect(row()).toEqual([null, 'Paper', 4])
  // The keyboard comes back to the cells when the dialog is gone.
  await expect.poll(() => document.activeElement?.closest('.qrn-kit-xlsx-cell-editor')).toBeTruthy()
  // The next shortcut is for the cells, so the first dialog has to be gone before it is pressed.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await userEvent.keyboard('{Control>}-{/Control}')
  await page.getByRole('radio', { name: 'Cells from the right' }).click()
  await button('OK').click()
  expect(row()).toEqual(['Paper', 4, null])
})

test.each([
  ['that was only read', ''],
  ['that was being changed', ' too'],
])('a note %s goes to no other cell when its own is deleted', async (_case, typed) => {
  const { session } = await open('B2')
  const note = { type: 'note.set', sheet: 'sheet-1', address: 'B2', note: 'Ask Ines' }
  session.apply({ actions: [note as never] }, {})
  await userEvent.keyboard('{Shift>}{F2}{/Shift}')
  const field = page.getByRole('textbox', { name: 'Note at B2' })
  await field.click()
  await userEvent.keyboard(`{Control>}{End}{/Control}${typed}`)
  // Index 1 is row 2, the row of the note. Afterwards B2 is the cell that was B3, and it must not
  // receive the note when Escape closes the field.
  session.apply({ actions: [{ type: 'row.delete', sheet: 'sheet-1', index: 1, count: 1 }] }, { isOthers: true })
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  expect(session.view.getWorksheet('sheet-1')!.cells.B2).not.toHaveProperty('note')
})

test('a comment is not put at another cell when its own is deleted while somebody writes it', async () => {
  const { session } = await open('B2')
  const comments = () => session.view.getWorksheet('sheet-1')!.threadedComments.map(({ address }) => address)
  await userEvent.keyboard('{Shift>}{F2}{/Shift}')
  await page.getByText('Comments at B2').click()
  await page.getByPlaceholder('Add a comment').click()
  await userEvent.keyboard('Who pays?')
  session.apply({ actions: [{ type: 'row.delete', sheet: 'sheet-1', index: 1, count: 1 }] }, { isOthers: true })
  await button('Comment').click()
  await expect.element(page.getByText(/deleted the cell/)).toBeVisible()
  // The first click after the deletion is answered with a message and stores nothing.
  expect(comments()).toEqual([])
  // Whoever means the cell that stands there now sends it again.
  await button('Comment').click()
  await expect.poll(comments).toEqual(['B2'])
})

test('looks that were chosen for cells go to no others when theirs are deleted', async () => {
  const { session } = await open('B2')
  await userEvent.keyboard('{Control>}1{/Control}')
  await page.getByText('Protection', { exact: true }).click()
  await page.getByRole('checkbox').first().click()
  // The dialog is still open with a choice made for B2 when its row goes, so Apply has to answer
  // with the message.
  session.apply({ actions: [{ type: 'row.delete', sheet: 'sheet-1', index: 1, count: 1 }] }, { isOthers: true })
  await button('Apply').click()
  await expect.element(page.getByText('Somebody has deleted the cell.')).toBeVisible()
})

test('a built-in cell style that is changed keeps its borders, and loses the fill that it shall not have', async () => {
  await page.viewport(1900, 800)
  const { session } = await open('A2')
  await button('Cell styles').click()
  await page.getByText('Manage styles…').click()
  await page.getByRole('option', { name: 'Output' }).click()
  await button('Fill: light grey').click()
  await button('No colour').click()
  await button('Add style').click()
  const { cellStyles } = session.getSnapshot().workbook
  const { builtinId, style } = cellStyles.find(({ name }) => name === 'Output')!
  const normal = cellStyles.find(({ name }) => name === 'Normal')!.style
  // The id 21 shows that the built-in "Output" itself was changed and no second style made. The
  // top border was not touched in the dialog and must still be thin.
  expect([builtinId, style.font?.size, style.borders?.top?.style]).toEqual([21, normal.font?.size, 'thin'])
  // "No colour" has to remove the fill altogether, not leave an empty one.
  expect(style.fill).toBeUndefined()
})

test('a rule of a filter that is applied again asks for the same number, whatever the decimal sign', async () => {
  const { session, shown } = await open('B2')
  const at = { sheet: 'sheet-1', range: 'A1:B4' } as const
  // The locale is set first, so the rule's 4.5 is shown with a decimal comma when the menu opens.
  session.apply({
    actions: [
      { type: 'locale.set', settings: { locale: 'de-DE' } },
      { type: 'filter.apply', ...at, column: 1, criteria: { conditions: [{ operator: 'greaterThan', value: 4.5 }] } },
    ],
  })
  await button('Filter Cost').click()
  await expect.element(page.getByRole('textbox', { name: 'Value' })).toHaveValue('4,5')
  await button('Apply').click()
  // Applied unchanged, "4,5" must be read as 4.5, which keeps 9 and 30. Read as 45 it would hide
  // all three rows.
  expect(shown()).toEqual([3, 4])
})
