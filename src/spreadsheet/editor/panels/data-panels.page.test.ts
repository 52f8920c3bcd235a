/*
 * Drives the mounted editor through its ribbon, dialogs, menus and keys in a real browser, and
 * reads the outcome from the session behind it. The usual path is that open mounts the editor on a
 * fresh session and puts the keyboard into the grid, the test works the page, and the session's
 * snapshot or view shows what the workbook took. Several tests change the session while a dialog
 * is open, as somebody else at work in the same workbook would, and check that the dialog follows
 * its cells. The mounted editor is shared through one variable, so a test has to call open before
 * it uses that.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { SpreadsheetAction, WorkbookState } from '../../session'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

/**
 * A list in A1:C3 with two columns of text and one of numbers. Column D stays empty, so that E1
 * and the formula that open puts under it are no part of the list.
 */
const cells = {
  A1: 'City',
  B1: 'Kind',
  C1: 'Sales',
  A2: 'Oslo',
  B2: 'Tea',
  C2: 12,
  A3: 'Rome',
  B3: 'Milk',
  C3: 30,
  E1: 2,
}
/**
 * Kept outside the tests so that the editor is unmounted after a failed test, too; otherwise its
 * dialogs would still be on the page for the next one.
 */
let wrapper: ReturnType<typeof mount<typeof XlsxEditor>> | undefined
afterEach(() => wrapper?.unmount())

/**
 * Mounts the editor with the given cells selected, and returns the session. E2 is =E1*3, which is
 * 6 at first.
 */
async function open(range: string) {
  await page.viewport(1400, 900)
  const session = sessionOf({ ...cells, E2: '=E1*3' })
  const editor = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  wrapper = editor
  // The grid has to be drawn before cells in it can be selected.
  await expect.poll(() => editor.find('[data-address="B2"]').exists()).toBe(true)
  editor.vm.focusRange(range)
  // Keys reach the grid through the text area of its cell editor. Reading the element throws until
  // it is there, and waitFor tries again.
  await vi.waitFor(() => editor.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  return session
}
const dialog = () => page.getByRole('dialog')
const inDialog = (name: string) => dialog().getByRole('button', { name, exact: true })

const sheet = ({ worksheets }: WorkbookState) => worksheets[0]!

/** The tab and button of the ribbon, what is typed into fields, the button that applies, and what the workbook holds. */
const panels: readonly {
  range: string
  tab: string
  command: string
  fields?: Readonly<Record<string, string>>
  apply: string
  result: (workbook: WorkbookState) => unknown
  /**
   * Only the named parts have to match. After one undo they must not match any more, so it has to
   * differ from what the workbook holds at the start.
   */
  expected: unknown
}[] = [
  {
    range: 'A1:C3',
    tab: 'Insert',
    command: 'Table',
    fields: { 'Name of the table': 'Trade' },
    apply: 'OK',
    result: (workbook) => sheet(workbook).tables,
    expected: [{ name: 'Trade', range: 'A1:C3' }],
  },
  {
    // Headings that are to be filled in later.
    range: 'A1:C1',
    tab: 'Insert',
    command: 'Table',
    apply: 'OK',
    // The heading row alone was chosen, so the table takes one more row below it: A1:C1 becomes
    // A1:C2.
    result: (workbook) => sheet(workbook).tables,
    expected: [{ range: 'A1:C2', columns: [{ name: 'City' }, { name: 'Kind' }, { name: 'Sales' }] }],
  },
  {
    range: 'A2',
    tab: 'Insert',
    command: 'Columns',
    fields: { Title: 'Sales by city' },
    apply: 'Insert chart',
    // One selected cell stands for its whole list. City gives the labels and Sales the numbers,
    // while Kind, which is text as well, is left out.
    result: (workbook) => sheet(workbook).charts,
    expected: [{ type: 'column', title: 'Sales by city', sourceRange: 'Sheet1!A1:A3,Sheet1!C1:C3' }],
  },
  {
    range: 'A2',
    tab: 'Insert',
    command: 'Pivot table',
    apply: 'Insert pivot table',
    // No field was chosen in the dialog, so what it suggests by itself must already contain a sum
    // and a place for the result.
    result: (workbook) => sheet(workbook).pivotTables,
    expected: [{ valueFields: [{ aggregation: 'sum' }], outputRange: expect.any(String) }],
  },
  {
    range: 'E1',
    tab: 'Formulas',
    command: 'Names',
    fields: { Name: 'Rate' },
    apply: 'Add name',
    // The formula has to hold the selected cell with both dollar signs, or the name would mean
    // different cells depending on where it is used.
    result: (workbook) => workbook.definedNames,
    expected: [{ name: 'Rate', formula: expect.stringContaining('$E$1') }],
  },
  {
    range: 'E2',
    tab: 'Data',
    command: 'What-if',
    fields: { 'Wanted result': '$21.00', 'By changing cell': 'E1' },
    apply: 'Find input',
    // "$21.00" has to be read as 21. E2 is E1 times 3, so E1 must go from 2 to 7. The search only
    // comes near that, hence closeTo with three decimals.
    result: (workbook) => sheet(workbook).cells.E1,
    expected: { value: expect.closeTo(7, 3) },
  },
  {
    range: 'B2:B3',
    tab: 'Data',
    command: 'Data validation',
    fields: { 'Entries, or the cells that hold them': 'Tea, Milk' },
    apply: 'OK',
    result: (workbook) => sheet(workbook).dataValidations,
    expected: [{ type: 'list', ranges: ['B2:B3'] }],
  },
]

test.each(panels)('$tab > $command makes what its fields say', async ({ range, tab, command, ...panel }) => {
  const session = await open(range)
  await page.getByRole('tab', { name: tab, exact: true }).click()
  await page.getByRole('button', { name: command, exact: true }).first().click()
  // Panels without fields go straight to the button, and so test what the dialog fills in by
  // itself.
  for (const [label, text] of Object.entries(panel.fields ?? {})) {
    await dialog().getByRole('textbox', { name: label, exact: true }).first().fill(text)
  }
  await inDialog(panel.apply).click()
  // Polled, because the workbook may get the change a moment after the click.
  await expect.poll(() => panel.result(session.getSnapshot().workbook)).toMatchObject(panel.expected as object)
  // One step back has to take away what the dialog made, however many changes it consisted of.
  session.undo()
  expect(panel.result(session.getSnapshot().workbook)).not.toMatchObject(panel.expected as object)
})

test('scenarios read what is typed as cells do, and cells of other sheets are refused with a reason', async () => {
  const session = await open('E1')
  await page.getByRole('tab', { name: 'Data', exact: true }).click()
  await page.getByRole('button', { name: 'What-if', exact: true }).click()
  await dialog().getByRole('textbox', { name: 'Cell with the formula' }).fill('E2')
  // The input cell has to be on the sheet of the formula. The message must name the reference that
  // was refused, so that one sees which field is meant.
  await dialog().getByRole('textbox', { name: 'By changing cell' }).fill('Basics!B2')
  await inDialog('Find input').click()
  await expect.element(dialog().getByRole('alert')).toHaveTextContent('Basics!B2')
  await dialog().getByText('Scenarios', { exact: true }).click()
  // A field for each of the two cells appears once they are named here; G3 is still empty in the
  // workbook.
  await dialog().getByRole('textbox', { name: 'Changing cells' }).fill('E1, G3')
  await dialog().getByRole('textbox', { name: 'E1', exact: true }).fill('12%')
  await dialog().getByRole('textbox', { name: 'G3', exact: true }).fill('7')
  await inDialog('Save scenario').click()
  const { scenarios } = sheet(session.getSnapshot().workbook)
  // The typed "12%" is kept as the number 0.12, just as a cell would take it, and not as text.
  expect(scenarios).toMatchObject([{ values: { E1: 0.12, G3: 7 } }])
})

test('new charts stand below what is beside their cells, a second one below the first', async () => {
  const session = await open('A2')
  const anchors = () => sheet(session.getSnapshot().workbook).charts.map(({ anchor }) => anchor)
  // The second round starts from the same sheet, now with the first chart on it, which the new one
  // has to avoid.
  for (const count of [1, 2]) {
    await page.getByRole('tab', { name: 'Insert', exact: true }).click()
    await page.getByRole('button', { name: 'Columns', exact: true }).first().click()
    await inDialog('Insert chart').click()
    await expect.poll(() => anchors().length).toBe(count)
  }
  const [first, second] = anchors()
  // E1 and E2 are filled beside the list, so the chart may not begin at the top there.
  expect(first).toMatchObject({ row: 3, column: 4 })
  expect(second!.column).toBe(first!.column)
  // The distance in rows, at 28 for each, has to exceed the height of the first chart; otherwise
  // the two would overlap.
  expect((second!.row - first!.row) * 28).toBeGreaterThan(first!.height)
})

test('a new chart beside a frozen heading comes into view below it, too', async () => {
  const session = await open('A1')
  session.apply({ actions: [{ type: 'sheet.freezePanes.set', sheet: 'sheet-1', rows: 1, columns: 0 }] })
  // Throws while the cell is not drawn, which the polls below take as "not yet".
  const topOf = (address: string) => wrapper!.find(`[data-address="${address}"]`).element.getBoundingClientRect().top
  wrapper!.vm.focusRange('A90')
  // Waits until the sheet has really scrolled down; without that the last check would hold from
  // the start.
  await expect.poll(() => topOf('A90')).toBeGreaterThan(topOf('A1'))
  // C1 is in the frozen row and visible at any scroll position, so selecting it gives no reason to
  // scroll back. Only the new chart does.
  wrapper!.vm.focusRange('C1')
  await page.getByRole('tab', { name: 'Insert', exact: true }).click()
  await page.getByRole('button', { name: 'Columns', exact: true }).first().click()
  await inDialog('Insert chart').click()
  // Behind or above the frozen row, A2 would not have a greater top than A1.
  await expect.poll(() => topOf('A2')).toBeGreaterThan(topOf('A1'))
})

test('cells with a list offer its entries, and say what they think of others', async () => {
  const session = await open('B2')
  // Sets the rule for the same cells again, so that the second half of the test can go on with
  // another errorStyle.
  const rule = (errorStyle: 'stop' | 'warning') => {
    const validation = { type: 'list', formula1: '"Tea,Milk"', errorStyle, error: 'No such drink' } as const
    session.apply({ actions: [{ type: 'dataValidation.set', sheet: 'sheet-1', ranges: ['B2:B3'], validation }] })
  }
  const drink = () => session.view.getCellValue('sheet-1', 'B2')
  rule('stop')
  // Alt and the down arrow open the list of the selected cell without a click.
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}')
  await page.getByRole('menuitemcheckbox', { name: 'Milk' }).click()
  await expect.poll(drink).toBe('Milk')

  await userEvent.keyboard('Beer{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('No such drink')
  // Read without polling: the alert is there already, so the entry has been refused and the old
  // value must still stand.
  expect(drink()).toBe('Milk')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()

  rule('warning')
  // The refused entry left the selection on B2, so this goes into the same cell. With a warning
  // the value is taken first and the alert comes with it.
  await userEvent.keyboard('Beer{Enter}')
  await expect.poll(drink).toBe('Beer')
  // The button in the alert takes the entry back, and the cell has its value from before.
  await page.getByRole('alert').getByRole('button').click()
  expect(drink()).toBe('Milk')
})

test('sums at the end of a filtered list stay there when its menu sorts it', async () => {
  const session = await open('B2')
  // The filter covers row 4 as well, so the sum is inside the range that the menu sorts.
  session.apply({
    actions: [
      { type: 'cell.set', sheet: 'sheet-1', address: 'C4', cell: { formula: '=SUM(C2:C3)' } },
      { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:C4', column: 0, criteria: {}, hasHeader: true },
    ],
  })
  await page.getByRole('button', { name: /Sales/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Sort descending' }).click()
  const sales = () => ['C2', 'C3', 'C4'].map((address) => session.view.getCellValue('sheet-1', address))
  // 12 and 30 change places while 42 stays last. Sorted along with them, 42 would have come first.
  await expect.poll(sales).toEqual([30, 12, 42])
})

test('sorting goes by the column that was chosen while its cells are corrected, and others move it', async () => {
  const session = await open('C2')
  await page.getByRole('tab', { name: 'Data', exact: true }).click()
  await page.getByRole('button', { name: 'Custom sort', exact: true }).click()
  const range = dialog().getByRole('textbox', { name: 'Cells', exact: true })
  await userEvent.clear(range)
  // Typed key by key and not filled in at once, so that the field passes through unfinished
  // ranges. The column to sort by, Sales, has to survive them.
  await userEvent.type(range, 'B2:C3')
  await dialog().getByRole('button', { name: 'Order' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Descending' }).click()
  // The new column comes before B, so the typed B2:C3 now means C2:D3, and Sales has moved from C
  // to D.
  session.apply({ actions: [{ type: 'column.insert', sheet: 'sheet-1', index: 1, count: 1 }] })
  await inDialog('Sort').click()
  const rows = () => ['A2', 'C2', 'D2'].map((address) => session.view.getCellValue('sheet-1', address))
  // Sales descending puts Milk with 30 first; Kind descending would have put Tea first. Oslo stays
  // in A2, as column A was not part of the typed range.
  await expect.poll(rows).toEqual(['Oslo', 'Milk', 30])
})

test('a rule for what may be typed means the cells that were typed, though others move them', async () => {
  const session = await open('C2')
  await page.getByRole('tab', { name: 'Data', exact: true }).click()
  await page.getByRole('button', { name: 'Data validation', exact: true }).click()
  const entries = dialog().getByRole('textbox', { name: 'Entries, or the cells that hold them' })
  await userEvent.type(entries, '=A2:A3')
  // Two rows on top move the selected C2 to C4 and the typed A2:A3 to A4:A5. The dialog is open
  // and has to carry both along.
  session.apply({ actions: [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 2 }] })
  await inDialog('OK').click()
  const rules = () => sheet(session.getSnapshot().workbook).dataValidations
  await expect.poll(rules).toMatchObject([{ ranges: ['C4'], formula1: '$A$4:$A$5' }])
})

test('a rule opened in one of its cells says what holds there, and is changed there or in all of them', async () => {
  const session = await open('C3')
  const validation = { type: 'custom', formula1: '=C2<100' } as const
  session.apply({ actions: [{ type: 'dataValidation.set', sheet: 'sheet-1', ranges: ['C2:C9'], validation }] })
  const change = async (formula: string, everywhere: boolean) => {
    await page.getByRole('button', { name: 'Data validation', exact: true }).click()
    const field = dialog().getByRole('textbox', { name: 'Formula that must be true' })
    // The rule is written for C2, the first of its cells. Opened in C3 it has to read as it
    // applies there, one row further down.
    await expect.element(field).toHaveValue('=C3<100')
    // From here on the formula is meant for the first cell of the rule and no longer for the
    // selected one.
    if (everywhere) await dialog().getByText('All cells with this rule: C2:C9').click()
    await field.fill(formula)
    await inDialog('OK').click()
  }
  const rules = () => sheet(session.getSnapshot().workbook).dataValidations
  await page.getByRole('tab', { name: 'Data', exact: true }).click()
  await change('=C3<200', false)
  // A change in C3 alone cuts that cell out of the old rule, which keeps C2 and C4:C9, and gives
  // it a rule of its own.
  await expect.poll(rules).toMatchObject([{ ranges: ['C2', 'C4:C9'] }, { ranges: ['C3'], formula1: 'C3<200' }])
  // Brings back the one rule for C2:C9, as change expects to find the old formula in the field.
  session.undo()
  await change('=C2<300', true)
  // Read as the formula of C3, "=C2<300" would have been stored one row higher, as C1<300.
  await expect.poll(rules).toMatchObject([{ ranges: ['C2:C9'], formula1: 'C2<300' }])
})

test('the menu of a filter stays with its list and what was chosen there while others change rows', async () => {
  const session = await open('B2')
  const filter = { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:C3', column: 0, criteria: {}, hasHeader: true }
  session.apply({ actions: [filter as SpreadsheetAction] })
  await page.getByRole('button', { name: 'Filter Kind' }).click()
  await dialog().getByRole('checkbox', { name: 'Tea' }).click()
  // Remembered to show that the menu is not built anew when rows change under it, which would lose
  // the focus.
  const { activeElement: focused } = document
  // The first insertion is inside the list and the second above it. The headings end up in row 2,
  // Tea in row 3, Beer in row 4 and Milk in row 5; B6 is just below the list.
  session.apply({
    actions: [
      { type: 'row.insert', sheet: 'sheet-1', index: 2, count: 1 },
      { type: 'cell.set', sheet: 'sheet-1', address: 'B3', cell: { value: 'Beer' } },
      { type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 },
      { type: 'cell.set', sheet: 'sheet-1', address: 'B6', cell: { value: 'no part of it' } },
    ],
  })
  // Milk becomes Wine, a value that the menu did not have when it was opened.
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'B5', cell: { value: 'Wine' } }] })
  // Gives the page a frame to draw the changes before the focus is compared.
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(focused)
  await inDialog('Apply').click()
  // Rows are counted from 0, so 2 is row 3 with Tea. Beer and Wine came after the choice was made
  // and have to stay visible.
  await expect.poll(() => session.view.getFilteredOutRows('sheet-1')).toEqual([2])
  await expect.poll(() => dialog().query()).toBe(null)
})

test('a host hears of a comment that the workbook has taken', async () => {
  const session = await open('B2')
  const commentSubmitted = vi.fn()
  // The host and the user are handed over after mounting, so the editor has to take them up while
  // it runs.
  await wrapper!.setProps({
    commentHost: { commentSubmitted },
    documentId: 'trade',
    currentUser: { id: 'u1', name: 'Ann' },
  })
  await page.getByRole('tab', { name: 'Insert', exact: true }).click()
  await page.getByRole('button', { name: 'New comment' }).click()
  await dialog().getByRole('textbox').fill('Is this right?')
  await dialog().getByRole('button', { name: 'Comment', exact: true }).click()
  await expect.poll(() => commentSubmitted.mock.calls.length).toBe(1)
  const [comment] = sheet(session.getSnapshot().workbook).threadedComments
  // The id is compared with that of the comment in the workbook, so the host can find there what
  // it was told about.
  expect(commentSubmitted.mock.calls[0]![0]).toMatchObject({
    documentId: 'trade',
    kind: 'thread',
    messageId: comment!.id,
    text: 'Is this right?',
    actor: { name: 'Ann' },
  })
})

/**
 * Puts a pivot table with the sum of Sales by City at A9, below the other cells, and returns its
 * id. It goes through the session, so tests that only need such a table do not depend on the
 * dialog.
 */
function addPivotTable(session: Awaited<ReturnType<typeof open>>) {
  const [id] = session.apply({
    actions: [
      {
        type: 'pivot.create',
        sourceSheet: 'sheet-1',
        sourceRange: 'A1:C3',
        destinationSheet: 'sheet-1',
        destinationAddress: 'A9',
        options: { rowFields: ['City'], valueFields: ['Sales'] },
      },
    ],
  }).createdIds
  return id!
}

test('a chart made while a pivot table is edited comes with what was changed before', async () => {
  const session = await open('A1')
  addPivotTable(session)
  wrapper!.vm.focusRange('A10')
  // A10 is part of the pivot table's result, so editing it is refused with a message.
  await userEvent.keyboard('{F2}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('belongs to a pivot table')
  // Also when somebody is on the next cell already.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('belongs to a pivot table')).toBeInTheDocument()
  await page.getByRole('tab', { name: 'Pivot table', exact: true }).click()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  // The new name is not applied by itself. The button for the chart is pressed next, and has to
  // save the name along with making the chart.
  await dialog().getByRole('textbox', { name: 'Name', exact: true }).fill('Trade')
  await inDialog('Insert chart').click()
  const made = () => sheet(session.getSnapshot().workbook)
  await expect.poll(() => made().charts).toHaveLength(1)
  expect(made().pivotTables[0]!.name).toBe('Trade')
  // What was refused before is over.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('a double click on a sum of a pivot table shows the rows behind it', async () => {
  addPivotTable(await open('A1'))
  const sum = await vi.waitFor(() => wrapper!.get('[data-address="B10"]').element)
  await userEvent.dblClick(sum)
  // Each city has a single row in the source, so the sum for one of them is made of one row.
  await expect.element(dialog().getByText('Source rows: 1')).toBeVisible()
})

test('a pivot table can be given the cells of another sheet, and one that is put there is shown', async () => {
  const session = await open('A1')
  addPivotTable(session)
  // The copy of the sheet gets a name with a space and a table of its own. Activating the first
  // sheet comes last, because the places without a sheet name below mean the active one.
  session.apply({
    actions: [
      { type: 'sheet.duplicate', sheet: 'sheet-1' },
      { type: 'sheet.rename', sheet: 'sheet-2', name: 'Next year' },
      { type: 'table.create', sheet: 'sheet-2', range: 'A1:C3', options: { name: 'Sales2' } },
      { type: 'sheet.activate', sheet: 'sheet-1' },
    ],
  })
  const pivotTables = () => session.getSnapshot().workbook.worksheets.map((one) => one.pivotTables)
  wrapper!.vm.focusRange('A10')
  await page.getByRole('tab', { name: 'Pivot table', exact: true }).click()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  const cells = dialog().getByRole('textbox', { name: 'Cells', exact: true })
  await cells.fill('Last year!A1:C3')
  // There is no sheet of this name, so the dialog must not let the source be applied.
  await expect.element(inDialog('Apply')).toBeDisabled()
  // A sheet name with a space needs quotation marks, as in a formula.
  await cells.fill("'Next year'!A1:C2")
  await expect.element(inDialog('Apply')).toBeEnabled()
  await cells.fill('sales2')
  await inDialog('Apply').click()
  // The name of a table serves as a source, too, whatever its case: "sales2" finds Sales2 and
  // gives its sheet and range.
  await expect.poll(() => pivotTables()[0]![0]!.source).toMatchObject({ sheetId: 'sheet-2', range: 'A1:C3' })

  wrapper!.vm.focusRange('A2')
  await page.getByRole('tab', { name: 'Insert', exact: true }).click()
  await page.getByRole('button', { name: 'Pivot table', exact: true }).click()
  await dialog().getByRole('textbox', { name: 'Put it at' }).fill('F20')
  await inDialog('Insert pivot table').click()
  await expect.poll(() => pivotTables()[0]).toHaveLength(2)
  // The selection has moved from A2 to the place of the new table, which brings it into view.
  expect(session.getSnapshot().selection).toMatchObject({ sheetId: 'sheet-1', range: 'F20' })
})

test('one undo takes back a slicer’s first choice, not the slicer', async () => {
  const session = await open('A1')
  const pivotTable = addPivotTable(session)
  session.apply({ actions: [{ type: 'slicer.create', pivotTable, sourceColumn: 'Kind' }] })
  const chosen = () => sheet(session.getSnapshot().workbook).slicers.map(({ selectedItems }) => selectedItems)
  await userEvent.click(page.getByRole('button', { name: 'Tea', exact: true }))
  // An untouched slicer lets everything through. The first click on Tea takes Tea out, which
  // leaves Milk as what is chosen.
  expect(chosen()).toEqual([['Milk']])
  session.undo()
  // One slicer with nothing chosen. An empty outer list would mean that the undo had removed the
  // slicer itself.
  expect(chosen()).toEqual([[]])
})

test('fewer decimals are taken from the numbers of a column that is chosen with its heading', async () => {
  const session = await open('C1:C3')
  // The selection begins with a heading, which has no decimals to go by. 2.625 shows three, so one
  // fewer gives 2.63.
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'C2', cell: { value: 2.625 } }] })
  await userEvent.click(page.getByRole('button', { name: 'Fewer decimal places' }))
  await expect.poll(() => wrapper!.find('[data-address="C2"]').text()).toBe('2.63')
  await expect.element(page.getByText('Sum: 32.63')).toBeInTheDocument()
})

test('a text that is formatted stays with its cell while somebody else inserts a row', async () => {
  const session = await open('A2')
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: /^Format text/ }).click()
  await expect.element(dialog()).toBeVisible()
  // The dialog was opened for A2. With the new row on top that cell is A3, and A2 now holds the
  // heading.
  session.apply({ actions: [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }] }, { isOthers: true })
  // Selecting everything first makes Bergen replace Oslo instead of being added to it.
  await userEvent.keyboard('{Control>}a{/Control}Bergen')
  await inDialog('OK').click()
  const cellsNow = () => sheet(session.getSnapshot().workbook).cells
  await expect.poll(() => [cellsNow().A2?.value, cellsNow().A3?.value]).toEqual(['City', 'Bergen'])
})

test('a name gets the cells that were chosen, and page setup leaves what others set, while these work on', async () => {
  const session = await open('A2:A3')
  const others = (...actions: SpreadsheetAction[]) => session.apply({ actions }, { isOthers: true })
  const row = { type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 } as const
  const now = () => session.getSnapshot().workbook
  // Set before any dialog opens. Each of the two rows inserted later moves the title row down,
  // from 1 to 2 and then to 3.
  others({ type: 'print.titles.set', sheet: 'sheet-1', rows: '1:1' })

  await page.getByRole('tab', { name: 'Formulas', exact: true }).click()
  await page.getByRole('button', { name: 'Names', exact: true }).click()
  await dialog().getByLabelText('Name', { exact: true }).fill('Cities')
  // The dialog has taken A2:A3 from the selection by now, so it has to follow them to A3:A4.
  others(row)
  await inDialog('Add name').click()
  await expect.poll(() => now().definedNames).toMatchObject([{ name: 'Cities', formula: "='Sheet1'!$A$3:$A$4" }])
  // The dialog for names stays open after adding one, and only one dialog is open at a time.
  await userEvent.keyboard('{Escape}')

  await page.getByRole('tab', { name: 'Page layout', exact: true }).click()
  await page.getByRole('button', { name: 'Page setup', exact: true }).click()
  await dialog().getByLabelText('Headings').click()
  // Page setup was opened with the title row at 2 and no header. Writing back all its fields would
  // undo both of these changes, so only the headings that were ticked may be written.
  others(row, { type: 'headerFooter.set', sheet: 'sheet-1', value: { oddHeader: 'Cities' } })
  await inDialog('OK').click()
  await expect
    .poll(() => sheet(now()))
    .toMatchObject({
      printTitleRows: '$3:$3',
      headerFooter: { oddHeader: 'Cities' },
      printOptions: { printHeadings: true },
    })
})

// A file with a place in it, a web page with a part of it, and a place in this workbook, which has
// no target at all.
test.each([
  { target: '../reports/May.xlsx', location: 'Sheet1!B2' },
  { target: 'https://example.com/page', location: 'part' },
  { location: 'Totals' },
])('a link leads where it led after its hint was changed: %o', async (hyperlink) => {
  const session = await open('A1')
  const set = { type: 'hyperlink.set', sheet: 'sheet-1', address: 'A2' } as const
  session.apply({ actions: [{ ...set, hyperlink }] })
  wrapper!.vm.focusRange('A2')
  await userEvent.keyboard('{Control>}k{/Control}')
  await page.getByRole('textbox', { name: 'Hint' }).fill('Here')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog()).not.toBeInTheDocument()
  // Compared as a whole, so that neither target nor location is lost or made up. The display text
  // was never set and comes from the cell.
  expect(sheet(session.getSnapshot().workbook).cells.A2!.hyperlink).toEqual({
    ...hyperlink,
    tooltip: 'Here',
    display: 'Oslo',
  })
})
