/*
 * Drives a mounted spreadsheet editor in a browser with keys, menus, drags and paste events, and
 * checks what copying, cutting and pasting leave in the workbook. One session and one editor serve
 * the whole run: select puts the focus on a range, a step acts on it, and contents reads the cells
 * back from a snapshot. Because changes stay in the session, tests rely on undo to get back to the
 * starting cells, and some begin with what the test before them left. Second workbooks are mounted
 * inside the tests that need them.
 */
import { mount } from '@vue/test-utils'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { newChartMarkup } from '@/graphics/charts'
import { OFFICE_DRAWING_MIME_TYPE } from '@/graphics/payloads'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

/**
 * The formula in B3 reads the cell to its left, so its text tells how references were shifted:
 * copied one row up, =A3*2 becomes =A2*2.
 */
const session = sessionOf({ A1: 1, A2: 2, A3: 3, B3: '=A3*2', C1: 'x' })
let wrapper: ReturnType<typeof mountEditor>
/**
 * Attached to the document, since focus, key presses and the measured places of cells need
 * elements that are really on the page.
 */
const mountEditor = () => mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
beforeAll(async () => {
  wrapper = mountEditor()
  await vi.waitFor(() => expect(wrapper.find('[data-address="A2"]').exists()).toBe(true), 60_000)
})
afterAll(() => wrapper.unmount())

/**
 * Sets the range, then waits for the textarea of the cell editor. Keys and paste events go to the
 * element that has the focus, so acting earlier could miss the grid. While the textarea is absent
 * the callback throws, and waitFor tries again.
 */
async function select(range: string) {
  wrapper.vm.focusRange(range)
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
}
/**
 * A formula comes before its value, and an empty or absent cell gives null. It reads the first
 * worksheet whichever sheet is shown, so tests that add a sheet still see the source cells through
 * it.
 */
const contents = (...addresses: string[]) => {
  const { cells } = session.getSnapshot().workbook.worksheets[0]!
  return addresses.map((address) => cells[address]?.formula ?? cells[address]?.value ?? null)
}

// Rows go in above the target. With row 3 copied to row 2, the old row 2 moves to row 4's upper
// neighbour and the source to row 4, so both formulas read their own row: =A2*2 and =A4*2. With
// rows 1 and 2 put in at row 2, the source itself is split: 1, then the copies 1 and 2, then the
// old 2.
test.each([
  ['copied rows', 'c', 'A3:Z3', 'A2', [1, 3, 2, 3, '=A2*2', '=A4*2']],
  ['copied rows in their own midst', 'c', 'A1:Z2', 'A2', [1, 1, 2, 2, null, null]],
  ['cut rows', 'x', 'A3:Z3', 'A1', [3, 1, 2, null, null, null]],
])('%s go between the others', async (_, key, source, target, after) => {
  // The cases share the session, so each one has to get back to the starting cells before its rows
  // are counted.
  while (session.getSnapshot().history.canUndo) session.undo()
  await select(source)
  await userEvent.keyboard(`{Control>}${key}{/Control}`)
  await select(target)
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: /^Insert (copied|cut) rows$/ }).click()
  await expect.poll(() => contents('A1', 'A2', 'A3', 'A4', 'B2', 'B4')).toEqual(after)
  // A single undo must take back the whole insertion, for cut rows both the removal and the new
  // place.
  session.undo()
  expect(contents('A1', 'A2', 'A3', 'A4', 'B3')).toEqual([1, 2, 3, null, '=A3*2'])
})

// The cells copied inside the editor must lose to the newer content that the mocked clipboard
// returns. The two forms differ on purpose: in the plain text “free” is the second field and would
// land in F1, while the HTML heading spans two columns, so F1 stays empty and “free” goes to G1,
// above “c”.
test('“Paste special” takes what was copied last, also elsewhere, and each value in its column', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  await select('A1:A2')
  await userEvent.keyboard('{Control>}c{/Control}')
  const html =
    '<table><tr><td colspan="2">Under 6</td><td>free</td></tr><tr><td>a</td><td>b</td><td>c</td></tr></table>'
  const forms = { 'text/html': html, 'text/plain': 'Under 6\tfree\na\tb\tc' }
  const blobs = Object.entries(forms).map(([type, text]) => [type, new Blob([text], { type })])
  const read = vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([new ClipboardItem(Object.fromEntries(blobs))])
  // Registered as soon as the spy exists, so that a failing check can't leave the mocked clipboard
  // to the tests after it.
  onTestFinished(() => read.mockRestore())
  await select('E1')
  await userEvent.keyboard('{Control>}{Alt>}v{/Alt}{/Control}')
  await page.getByRole('radio', { name: 'Values' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Paste', exact: true }).click()
  await expect.poll(() => contents('E1', 'F1', 'G1', 'G2')).toEqual(['Under 6', null, 'free', 'c'])
})

// Three values pasted from H3 on need two rows more than the table has. The totals row therefore
// moves from row 4 to row 6 instead of being overwritten, and one undo brings back both the values
// and the row.
test('rows pasted from the empty last row of a table on leave its totals below them', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const cells = { H1: 'Tea', I1: 'Price', H2: 5, I2: 7 }
  const typed = Object.entries(cells).map(([address, value]) => ({
    type: 'cell.set' as const,
    sheet: 'sheet-1',
    address,
    cell: { value },
  }))
  const options = { headerRow: true, totalsRow: true }
  // The range covers the header and two rows of data, of which the second is empty. The totals go
  // into the row below it, which is why “Total” stands in H4 before the paste.
  session.apply({ actions: [...typed, { type: 'table.create', sheet: 'sheet-1', range: 'H1:I3', options }] })
  const column = () => contents('H2', 'H3', 'H4', 'H5', 'H6')
  await select('A1:A3')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('H3')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(column).toEqual([5, 1, 2, 3, 'Total'])
  session.undo()
  expect(column()).toEqual([5, null, 'Total', null, null])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The new row falls inside the merge C1:C3, which has to grow by one row to C1:C4. The copied “x”
// gets no cell of its own there, so C2 stays empty; a second merge or a split one would fail the
// check.
test('a merged heading beside copied rows goes on beside their copies', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  session.apply({ actions: [{ type: 'range.merge', sheet: 'sheet-1', range: 'C1:C3' }] })
  await select('A1:Z1')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('A2')
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: 'Insert copied rows' }).click()
  await expect.poll(() => contents('A2', 'C1', 'C2')).toEqual([1, 'x', null])
  expect(session.getSnapshot().workbook.worksheets[0]!.merges).toEqual(['C1:C4'])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The row put in at the top moves the source from D3 to D4 and its formula from =A$1 to =A$2, and
// what is pasted must show the same shift. The dollar sign holds the row, so D6 gets =A$2 whether
// D4 was copied or cut; only the cut empties D4.
test.each([
  ['copied', 'c', '=A$2'],
  ['cut', 'x', null],
])('cells that were %s are still known after a row was put in for them, and after typing', async (_, key, left) => {
  while (session.getSnapshot().history.canUndo) session.undo()
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'D3', cell: { formula: '=A$1' } }] })
  await select('D3')
  await userEvent.keyboard(`{Control>}${key}{/Control}`)
  await select('A1:Z1')
  await userEvent.keyboard('{Control>}{Shift>}={/Shift}{/Control}')
  await expect.poll(() => contents('D4')).toEqual(['=A$2'])
  // Typing is a second kind of change between copy and paste. C1 is empty at this point, since its
  // “x” moved down with the first row.
  await select('C1')
  await userEvent.keyboard('new{Enter}')
  await expect.poll(() => contents('C1')).toEqual(['new'])
  await select('D6')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('D4', 'D6')).toEqual([left, '=A$2'])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The filter hides row 2, so the cut leaves the 2 in A2 and the paste passes over E2: 1 goes to E1
// and 3 to E3, the next row that is shown. Emptying the old cells and filling the new ones must be
// one step of the history, or a single undo would restore half of it.
test('cells that are cut and pasted in a filtered list come back at one Ctrl+Z', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const list = { sheet: 'sheet-1', range: 'A1:C3', column: 0 }
  session.apply({ actions: [{ type: 'filter.apply', ...list, criteria: { values: [3] } }] })
  await select('A1:A3')
  await userEvent.keyboard('{Control>}x{/Control}')
  await select('E1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('A1', 'A2', 'A3', 'E1', 'E2', 'E3')).toEqual([null, 2, null, 1, null, 3])
  session.undo()
  expect(contents('A1', 'A2', 'A3', 'E1', 'E2', 'E3')).toEqual([1, 2, 3, null, null, null])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// What counts is which rows were shown at the time of copying. Neither 2 nor 3 matches the filter
// applied afterwards, so both source rows are hidden by then, yet both arrive at E6 and E7. The
// target lies below the filtered range.
test('cells that a filter hides after they were copied are pasted as they were', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  await select('A2:B3')
  await userEvent.keyboard('{Control>}c{/Control}')
  const criteria = { values: ['1'] }
  session.apply({ actions: [{ type: 'filter.apply', sheet: 'sheet-1', range: 'A1:A3', column: 0, criteria }] })
  await select('E6')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('E6', 'E7', 'F7')).toEqual([2, 3, '=E7*2'])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// Row 2 is hidden by the filter and must not be treated as chosen. Hiding rows marks the indexes 0
// and 2, counted from zero. On the other sheet the two cut rows close up to A1 and A2, while the
// first sheet keeps its 2 in place.
test('rows of a filtered list are hidden, and go to another sheet, without those between them', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const list = { sheet: 'sheet-1', range: 'A1:C3', column: 0 }
  session.apply({ actions: [{ type: 'filter.apply', ...list, criteria: { values: [3] } }] })
  await select('A1:Z3')
  await userEvent.keyboard('{Control>}9{/Control}')
  const sheetAt = (index: number) => session.getSnapshot().workbook.worksheets[index]!
  await expect.poll(() => sheetAt(0).hiddenRows).toEqual([0, 2])
  session.undo()
  await select('A1:Z3')
  await userEvent.keyboard('{Control>}x{/Control}')
  await page.getByRole('button', { name: 'Add sheet' }).click()
  await select('A1')
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: 'Insert cut rows' }).click()
  await expect.poll(() => contents('A1', 'A2', 'A3')).toEqual([null, 2, null])
  expect(sheetAt(1).cells).toMatchObject({ A1: { value: 1 }, A2: { value: 3 } })
  while (session.getSnapshot().history.canUndo) session.undo()
})

// Both cases reach the same order by opposite ways. Below: row 3 is hidden, so rows 2 and 4 go
// under row 5. Above: row 4 is hidden, so rows 3 and 5 go over row 2. Each gives 1, 3, 5, 2, 4,
// which fails if the hidden row goes along or if the target isn't adjusted for the rows that
// leave.
test.each([
  ['below', [2, 4, 5], 'A2:Z4', 'A6'],
  ['above', [2, 3, 5], 'A3:Z5', 'A2'],
])('cut rows of a filtered list go %s others without those between them', async (_, values, source, target) => {
  while (session.getSnapshot().history.canUndo) session.undo()
  session.apply({
    actions: [
      { type: 'range.setCells', sheet: 'sheet-1', range: 'A4:A5', cells: [[{ value: 4 }], [{ value: 5 }]] },
      { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:C5', column: 0, criteria: { values } },
    ],
  })
  await select(source)
  await userEvent.keyboard('{Control>}x{/Control}')
  await select(target)
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: 'Insert cut rows' }).click()
  await expect.poll(() => contents('A1', 'A2', 'A3', 'A4', 'A5')).toEqual([1, 3, 5, 2, 4])
  session.undo()
  expect(contents('A1', 'A2', 'A3', 'A4', 'A5')).toEqual([1, 2, 3, 4, 5])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The selection is one column wide and the source three, so the width comes from the source and
// the number of rows from the selection. Each copy shifts its formula by itself: =E1*2 in F1,
// =E3*2 in F3. E4 shows that the filling stops at the last chosen row.
test('a copied row of cells fills as many rows as are chosen in its first column', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  await select('A3:C3')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('E1:E3')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('E1', 'F1', 'E3', 'F3', 'E4')).toEqual([3, '=E1*2', 3, '=E3*2', null])
  session.undo()
})

// A1:A100 counts as a whole column here, which is what makes the width part of the copy. Column A
// is 30 wide, and column E, index 4, has no width of its own until the paste; undo must return it
// to undefined, not to a number.
test('whole columns bring their widths along, and give them back by undo', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  session.apply({ actions: [{ type: 'column.width.set', sheet: 'sheet-1', index: 0, count: 1, size: 30 }] })
  const width = () => session.getSnapshot().workbook.worksheets[0]!.columnWidths[4]
  await select('A1:A100')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('E1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('E3')).toEqual([3])
  expect(width()).toBeCloseTo(30)
  session.undo()
  expect([width(), ...contents('E3')]).toEqual([undefined, null])
  // Nothing is copied again before this: the copy has to outlast the paste and its undo, now for
  // inserting columns instead of filling them.
  await select('E1:E100')
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await page.getByRole('menuitem', { name: 'Insert copied columns' }).click()
  await expect.poll(width).toBeCloseTo(30)
  session.undo()

  const other = sessionOf({})
  const second = mount(XlsxEditor, { attachTo: document.body, props: { source: other } })
  onTestFinished(() => second.unmount())
  await expect.poll(() => second.vm.ready()).toBe(true)
  await select('A1:Z100')
  await userEvent.keyboard('{Control>}c{/Control}')
  // The select helper works on the shared editor, so the second one gets its range and its focus
  // by hand. Without the wait, the keys would still go to the first editor.
  second.vm.focusRange('B1')
  await vi.waitFor(() => second.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  await userEvent.keyboard('{Control>}v{/Control}')
  // Column A of the copy lands in column B of the other workbook, which is index 1.
  await expect.poll(() => other.getSnapshot().workbook.worksheets[0]!.columnWidths[1]).toBeCloseTo(30)
})

// B3 multiplies the cell to its left, and each target cell does the same with its own neighbour in
// column D. E3 lies between the two ranges and must stay empty, so the ranges can't be filled as
// one block from E1 to E4.
test('copied cells go into each of several ranges that are selected', async () => {
  await select('B3')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('E4')
  // select comes first because it gives the editor the focus; the session then takes the two
  // ranges that the helper can't express.
  session.select({ sheetId: 'sheet-1', range: 'E4', ranges: ['E1:E2', 'E4'], activeCell: 'E4' })
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('E1', 'E2', 'E3', 'E4')).toEqual(['=D1*2', '=D2*2', null, '=D4*2'])
  session.undo()
})

// The source is 22 columns by 6000 rows, so its last cell Z6000 lands in AW6000 when the first
// goes to AB1. D1 changes after the copy, and later all changes are undone, so the second workbook
// can't get its cells by reading the source sheet again.
test('many copied cells stay what they were when their sheet changes, also in another workbook', async () => {
  const set = (address: string, value: string | number, style = {}) =>
    session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address, cell: { value, style } }] })
  // Text that looks like a number: it must arrive as “0041”, not as 41.
  set('E1', '0041')
  // Shown with one decimal place, so a copy made from the displayed text would lose digits. The
  // full 2.345 has to come through together with its format.
  set('F1', 2.345, { numberFormat: '0.0' })
  set('Z6000', 'end')
  await select('E1:Z6000')
  await userEvent.keyboard('{Control>}c{/Control}')
  set('D1', 'changed')
  await select('AB1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('AB1', 'AW6000')).toEqual(['0041', 'end'])
  while (session.getSnapshot().history.canUndo) session.undo()

  const other = sessionOf({ A1: 'here' })
  const second = mount(XlsxEditor, { attachTo: document.body, props: { source: other } })
  onTestFinished(() => second.unmount())
  await expect.poll(() => second.vm.ready()).toBe(true)
  // Both ways of pasting are tried in turn at separate places. F1 is the second column of the
  // source, so its number is looked for one column to the right of where each paste begins.
  for (const [key, first, number] of [
    ['v', 'A1', 'B1'],
    ['{Shift>}v{/Shift}', 'AB1', 'AC1'],
  ] as const) {
    second.vm.focusRange(first)
    await vi.waitFor(() => second.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
    await userEvent.keyboard(`{Control>}${key}{/Control}`)
    const cell = () => other.getSnapshot().workbook.worksheets[0]!.cells[number]
    await expect.poll(cell, { message: key }).toMatchObject({ value: 2.345, style: { numberFormat: '0.0' } })
  }
})

// The values 1, 2 and 3 reach J5, and the table grows with them, filling its formula down: =J3*2,
// =J4*2. The empty rest of A1:A9 adds no rows, so K6 stays empty. With a note in K4, growing would
// overwrite it; the values still go in, but the table doesn't grow and K3 gets no formula.
test.each([
  ['takes in rows that are pasted right below it', null, [1, 2, '=J3*2', '=J4*2', null]],
  ['leaves them where something stands beside them', 'note', [1, 2, null, 'note', null]],
])('a table %s', async (_, beside, after) => {
  const set = (address: string, cell: object) => ({ type: 'cell.set', sheet: 'sheet-1', address, cell }) as const
  session.apply({
    actions: [
      set('J1', { value: 'Count' }),
      set('K1', { value: 'Twice' }),
      set('J2', { value: 7 }),
      set('K2', { formula: '=J2*2' }),
      set('K4', { value: beside }),
      { type: 'table.create', sheet: 'sheet-1', range: 'J1:K2' },
    ],
  })
  // What is copied goes on below its last value, as whole columns do.
  await select('A1:A9')
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('J3')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('J3', 'J4', 'K3', 'K4', 'K6')).toEqual(after)
  while (session.getSnapshot().history.canUndo) session.undo()
})

// J1 holds digits as text, so 37858 pasted below it stays a string. The neighbour K1 is a number
// and 12 becomes one too. 1.5 is more than digits, so it turns into a number even in the column of
// codes.
test('digits pasted below codes are codes, other numbers stay numbers', async () => {
  const code = { value: '00412', style: { numberFormat: '@' } }
  const set = (address: string, cell: object) => ({ type: 'cell.set', sheet: 'sheet-1', address, cell }) as const
  session.apply({ actions: [set('J1', code), set('K1', { value: 7 })] })
  await select('J2')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', '37858\t12\n1.5\t8')
  // A made-up event carries its own DataTransfer, so the test decides exactly which formats are
  // offered. It has to bubble to reach listeners above the focused element.
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => contents('J2', 'K2', 'J3', 'K3')).toEqual(['37858', 12, 1.5, 8])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The quotes keep the line break inside one field, so the tab after it still leads to K2 and no
// second row begins. The cell must also wrap its text, or both lines would stand in one.
test('lines of a pasted text stand below each other', async () => {
  await select('J2')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', '"1 Road\nTown"\t12')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => contents('J2', 'K2')).toEqual(['1 Road\nTown', 12])
  expect(session.getSnapshot().workbook.worksheets[0]!.cells.J2!.style?.wrapText).toBe(true)
  while (session.getSnapshot().history.canUndo) session.undo()
})

test('what was said of an earlier paste is over when the next one begins', async () => {
  await select('H30')
  const paste = (text: string) => {
    const clipboardData = new DataTransfer()
    // An empty text adds no entry at all, so the first paste offers no format that the editor
    // could use.
    if (text) clipboardData.setData('text/plain', text)
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  }
  paste('')
  await expect.element(page.getByText('There is nothing to paste.')).toBeVisible()
  paste('Lark')
  await expect.poll(() => contents('H30')).toEqual(['Lark'])
  // The value has arrived by now, so the second paste is done and the message is looked up once,
  // without waiting for it to go away.
  expect(page.getByText('There is nothing to paste.').query()).toBeNull()
})

// The check is about the contents alone: both cells must be filled although the sheet is protected
// and the long sentence doesn't fit column K. Whether the column became wider is left open.
test('unlocked cells of a protected sheet take in a table whose words want wider columns', async () => {
  session.apply({
    actions: [
      { type: 'protection.range.set', sheet: 'sheet-1', range: 'J1:K9', locked: false },
      { type: 'protection.sheet.set', sheet: 'sheet-1', options: {} },
    ],
  })
  await select('J1')
  const clipboardData = new DataTransfer()
  const words = 'The birds are held back until the fog has gone'
  clipboardData.setData('text/html', `<table><tr><td>Fog</td><td>${words}</td></tr></table>`)
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => contents('J1', 'K1')).toEqual(['Fog', words])
  while (session.getSnapshot().history.canUndo) session.undo()
})

// Links are read across and then down, from E5 to F6. As rows become columns, A3 moves from below
// A2 to beside it. In the last case row 3 is hidden, so the links begin with row 4; of the two
// empty rows that are shown, the second gets none.
test.each([
  ['what was copied', 'A2:B3', [], false, ['=A2', '=B2', '=A3', '=B3']],
  ['its rows as columns', 'A2:B3', [], true, ['=A2', '=A3', '=B2', '=B3']],
  ['an empty row below those that a filter hides', 'A3:B5', [1, 2], false, ['=A4', '=B4', null, null]],
])('links show %s', async (_, copied, values, isTransposed, links) => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const filter = { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:A3', column: 0, criteria: { values } } as const
  // An empty list means that the case runs without a filter, not with one that matches nothing.
  if (values.length) session.apply({ actions: [filter] })
  await select(copied)
  await userEvent.keyboard('{Control>}c{/Control}')
  await select('E5')
  await userEvent.keyboard('{Control>}{Alt>}v{/Alt}{/Control}')
  if (isTransposed) await page.getByText('Rows become columns').click()
  await page.getByRole('button', { name: 'Paste links' }).click()
  await expect.poll(() => contents('E5', 'F5', 'E6', 'F6')).toEqual(links)
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The same drag from A3 to C2 with and without Ctrl. A move empties A3 and turns B3 into =C2*2,
// because the formula follows the cell. A copy fills both cells and leaves the formula reading A3.
test.each([
  ['pulled to another place by their outline, and what refers to them follows', false, [null, 3, '=C2*2']],
  ['copied when Ctrl is held from the beginning', true, [3, 3, '=A3*2']],
])('cells are %s', async (_, ctrlKey, after) => {
  await select('A3')
  const edge = await vi.waitFor(() => wrapper.get('.qrn-kit-xlsx-selection-edge.is-bottom').element)
  const { left, top } = edge.getBoundingClientRect()
  // C2 is located by the left side of C1 and the top of A2. Eight pixels are added later so that
  // the pointer is inside the cell, not on its border.
  const [column, row] = ['C1', 'A2'].map((cell) =>
    wrapper.get(`[data-address="${cell}"]`).element.getBoundingClientRect(),
  )
  const to = { left: column!.left, top: row!.top }
  const press = (type: string, clientX: number, clientY: number) =>
    new PointerEvent(type, { pointerId: 1, button: 0, bubbles: true, cancelable: true, ctrlKey, clientX, clientY })
  edge.dispatchEvent(press('pointerdown', left + 8, top + 1))
  // The edge takes the press, but the move and the release go to the window, as the pointer has
  // left the edge by then. All three share one pointer id and the same state of Ctrl.
  window.dispatchEvent(press('pointermove', to.left + 8, to.top + 8))
  window.dispatchEvent(press('pointerup', to.left + 8, to.top + 8))
  await expect.poll(() => contents('A3', 'C2', 'B3')).toEqual(after)
  session.undo()
})

// E1 reads A200, and after the cut cell is pasted into D1 it must read =D1. The row number is far
// beyond the rows used elsewhere, so the move can't depend on the cell lying in the grid as first
// laid out.
test('what refers to a cell that was cut follows it, also from below the rows that the sheet has', async () => {
  session.apply({
    actions: [
      { type: 'cell.set', sheet: 'sheet-1', address: 'A200', cell: { value: 5 } },
      { type: 'cell.set', sheet: 'sheet-1', address: 'E1', cell: { formula: '=A200' } },
    ],
  })
  await select('A200')
  await userEvent.keyboard('{Control>}x{/Control}')
  await select('D1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('A200', 'D1', 'E1')).toEqual([null, 5, '=D1'])
})

// Each workbook has its own session, and the paste in one has to empty cells in the other. The
// removal is a step in the history of the first session, so undoing there brings the two words
// back.
test('cells that were cut leave their workbook once another one has them, and come back by undo', async () => {
  const set = (address: string) => ({ type: 'cell.set', sheet: 'sheet-1', address, cell: { value: 'away' } }) as const
  session.apply({ actions: [set('G1'), set('G2')] })
  const other = sessionOf({ A1: 'here' })
  await select('G1:G2')
  await userEvent.keyboard('{Control>}x{/Control}')
  const second = mount(XlsxEditor, { attachTo: document.body, props: { source: other } })
  onTestFinished(() => second.unmount())
  await expect.poll(() => second.vm.ready()).toBe(true)
  second.vm.focusRange('A2')
  await vi.waitFor(() => second.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())
  // Cutting alone changes nothing yet. If the cells were emptied here already, a cut that is never
  // pasted would lose them.
  expect(contents('G1', 'G2')).toEqual(['away', 'away'])
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('G1', 'G2')).toEqual([null, null])
  expect(other.getSnapshot().workbook.worksheets[0]!.cells).toMatchObject({
    A2: { value: 'away' },
    A3: { value: 'away' },
  })
  session.undo()
  expect(contents('G1', 'G2')).toEqual(['away', 'away'])
})

// Adding a sheet comes between cut and paste and must not make the editor forget the cut. The
// formula in B3 stays on the first sheet and follows its cell across: =A3*2 becomes =Sheet2!A1*2.
test('cells that were cut go to a sheet that is added before they are pasted', async () => {
  await select('A3')
  await userEvent.keyboard('{Control>}x{/Control}')
  await page.getByRole('button', { name: 'Add sheet' }).click()
  await select('A1')
  await userEvent.keyboard('{Control>}v{/Control}')
  await expect.poll(() => contents('A3', 'B3')).toEqual([null, '=Sheet2!A1*2'])
})

// No cell is selected again between the pastes, so each one starts while the chart before it is
// selected. The next content still has to go below that chart, at least 8 rows further down,
// whether it is another chart or plain words.
test('charts of other editors, and words, are pasted one below the other, though each chart is selected then', async () => {
  const series = [{ name: 'Fares', categories: ['May', 'June'], values: [4, 5] }]
  const chart = { id: 'c', name: 'Fares', x: 0, y: 0, width: 300, height: 200 }
  const markup = newChartMarkup({ type: 'column', title: 'Fares', series })
  const payload = { kind: 'office-drawing', version: 1, elements: [], charts: [{ ...chart, markup }] }
  await select('H1')
  // Charts are collected from all sheets, because the test before this one leaves its added sheet
  // in the workbook and nothing is undone first.
  const places = () => {
    const { worksheets } = session.getSnapshot().workbook
    return worksheets.flatMap(({ charts }) => charts.map(({ anchor }) => anchor.row))
  }
  function paste(type: string, content: string) {
    const clipboardData = new DataTransfer()
    clipboardData.setData(type, content)
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  }
  // The first chart must be in the workbook before the second is pasted, or there would be nothing
  // to go below.
  for (const count of [1, 2]) {
    paste(OFFICE_DRAWING_MIME_TYPE, JSON.stringify(payload))
    await expect.poll(() => places().length).toBe(count)
  }
  const [first, second] = places()
  expect(second! - first!).toBeGreaterThanOrEqual(8)
  paste('text/plain', 'Buses')
  // Rows are counted from zero here, as in the anchors of the charts, so the two can be compared;
  // the address needs one more.
  const rowOfWords = () =>
    session
      .getSnapshot()
      .workbook.worksheets.flatMap(({ cells }) =>
        Array.from({ length: 60 }, (_, row) => row).filter((row) => cells[`H${row + 1}`]?.value === 'Buses'),
      )
  await expect.poll(() => rowOfWords()[0]).toBeGreaterThanOrEqual(second! + 8)
  while (session.getSnapshot().history.canUndo) session.undo()
})

// Words and picture come from one paste and must be one step of the history: undo takes both, redo
// returns both. The picture is less than one pixel high as the page gives it, and still has to
// count as a picture.
test('a part of a web page comes with its pictures, and goes with them at one Ctrl+Z', async () => {
  const pixel = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', `<p>Tea</p><p><img src="${pixel}" width="40" height="0.5"></p>`)
  await select('H1')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const pictures = () => session.getSnapshot().workbook.worksheets.flatMap(({ drawings }) => drawings).length
  await expect.poll(() => [...contents('H1'), pictures()]).toEqual(['Tea', 1])
  await userEvent.keyboard('{Control>}z{/Control}')
  expect([...contents('H1'), pictures()]).toEqual([null, 0])
  await userEvent.keyboard('{Control>}y{/Control}')
  expect([...contents('H1'), pictures()]).toEqual(['Tea', 1])
  // What is typed before the pictures are there doesn't keep them away.
  await select('K1')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('{ArrowRight}5{Enter}')
  await expect.poll(() => [...contents('K1', 'L1'), pictures()]).toEqual(['Tea', 5, 2])
})

// The widths 30 and 50 tell the two pictures apart. Delete is pressed with no selecting in
// between, so what is left shows what the second paste had selected: the list must be [30], not
// [50] and not both.
test('a pasted picture is selected: Delete takes it, not the one before', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const pictures = () => session.getSnapshot().workbook.worksheets[0]!.drawings.map(({ anchor }) => anchor.width)
  const paste = async (width: number) => {
    const canvas = new OffscreenCanvas(width, 20)
    canvas.getContext('2d')!.fillRect(0, 0, width, 20)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'sea.png', { type: 'image/png' }))
    // Going back to the cell before each paste moves the selection off the picture pasted last.
    await select('M1')
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
    await expect.poll(() => pictures().at(-1)).toBe(width)
  }
  await paste(30)
  await paste(50)
  await userEvent.keyboard('{Delete}')
  await expect.poll(pictures).toEqual([30])
})

// Both cells start with the old link. “Rope” comes without one, so J1 must end with none at all;
// merging the pasted cell into the old one would keep it. K1 must take the new target.
test('a table from a web page leaves nothing of the links that were in its cells', async () => {
  const set = { type: 'hyperlink.set', sheet: 'sheet-1', hyperlink: { target: 'https://old.test/' } } as const
  session.apply({ actions: ['J1', 'K1'].map((address) => ({ ...set, address })) })
  const clipboardData = new DataTransfer()
  const html = '<table><tr><td>Rope</td><td><a href="https://new.test/">Mast</a></td></tr></table>'
  clipboardData.setData('text/html', html)
  await select('J1')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => contents('J1', 'K1')).toEqual(['Rope', 'Mast'])
  const { J1, K1 } = session.getSnapshot().workbook.worksheets[0]!.cells
  expect([J1, K1].map((cell) => cell!.hyperlink?.target)).toEqual([undefined, 'https://new.test/'])
})

// The opacity of 0.15 belongs to the fill alone. Set on the whole shape, it would fade the words
// too, so the button has to keep 1 and the path has to carry 0.15. The font list must end in a
// general family, for computers without the named font.
test('words on a see-through shape of another editor are as strong as they were, in a font of their kind', async () => {
  const format = { color: '#000000', fontFamily: 'Aptos' }
  const box = { id: 'b', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 90, height: 30 }
  const elements = [{ ...box, text: 'Stage 2', textFormat: format, fill: '#156082', fillOpacity: 0.15 }]
  const clipboardData = new DataTransfer()
  clipboardData.setData(OFFICE_DRAWING_MIME_TYPE, JSON.stringify({ kind: 'office-drawing', version: 1, elements }))
  await select('H1')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const words = page.getByText('Stage 2')
  await expect.element(words).toBeInTheDocument()
  const shape = words.element().closest('button')!
  expect(getComputedStyle(shape).opacity).toBe('1')
  expect(getComputedStyle(shape.querySelector('path')!).fillOpacity).toBe('0.15')
  expect(getComputedStyle(words.element()).fontFamily).toMatch(/sans-serif$/)
  session.undo()
})

// The target is fixed at the click, not when the clipboard answers. In between the selection moves
// to A1, so the word must go to E5, A1 must keep its 1, and the selection must not be pulled back.
test('content goes where it was asked for, though people go on while the browser asks them first', async () => {
  let answer!: (items: ClipboardItems) => void
  // A promise runs its function at once, so answer is set before the button is clicked, and the
  // read stays open until the test calls it.
  const read = vi.spyOn(navigator.clipboard, 'read').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  while (session.getSnapshot().history.canUndo) session.undo()
  await select('E5')
  await page.getByRole('button', { name: 'Paste', exact: true }).click()
  await expect.poll(() => read.mock.calls.length).toBe(1)
  wrapper.vm.focusRange('A1')
  answer([new ClipboardItem({ 'text/plain': new Blob(['Ships'], { type: 'text/plain' }) })])
  await expect.poll(() => contents('E5', 'A1')).toEqual(['Ships', 1])
  await expect.poll(() => session.getSnapshot().selection.range).toBe('A1')
  read.mockRestore()
})

// No shape is chosen after the first paste, so copying has to take both shapes of the group. The
// copy keeps their distance of 120, and pasted at H9 they are anchored in row index 8.
test('the shapes of a group are copied, pasted and deleted together', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  const box = { kind: 'shape', shapeType: 'rect', y: 0, width: 90, height: 30, fill: '#DDEEFF' }
  const elements = [0, 120].map((x) => ({ ...box, id: `s${x}`, x, text: `From ${x}` }))
  const clipboardData = new DataTransfer()
  const payload = { kind: 'office-drawing', version: 1, source: 'vsdx', elements }
  clipboardData.setData(OFFICE_DRAWING_MIME_TYPE, JSON.stringify(payload))
  await select('H1')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const shapes = () => session.getSnapshot().workbook.worksheets[0]!.drawings
  await expect.poll(() => shapes().length).toBe(2)
  const copied = new DataTransfer()
  document.activeElement!.dispatchEvent(
    new ClipboardEvent('copy', { clipboardData: copied, bubbles: true, cancelable: true }),
  )
  // The data is read right after the event, so the editor must have filled it while the event was
  // handled. The positions are rounded, as they may not come back as whole numbers.
  const portable = JSON.parse(copied.getData(OFFICE_DRAWING_MIME_TYPE)) as { elements: { x: number; text: string }[] }
  expect(portable.elements.map(({ x, text }) => [Math.round(x), text])).toEqual([
    [0, 'From 0'],
    [120, 'From 120'],
  ])
  await select('H9')
  document.activeElement!.dispatchEvent(
    new ClipboardEvent('paste', { clipboardData: copied, bubbles: true, cancelable: true }),
  )
  await expect.poll(() => shapes().map(({ anchor }) => anchor.row)).toEqual([0, 0, 8, 8])
  // Two different ids among four shapes: the pasted pair needs a group of its own. With the old id
  // kept, Delete would take all four instead of two.
  expect(new Set(shapes().map(({ groupId }) => groupId)).size).toBe(2)
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => shapes().length).toBe(2)
  while (session.getSnapshot().history.canUndo) session.undo()
})

// The nine lines stand in a cell merged over rows 5 and 6. The extra height goes to row 6 alone,
// index 5, while row 5 and the unmerged row 7 keep no height of their own. Giving the room to the
// first row, or to both, would fail.
test('the last of several rows has room for the lines of a cell that is merged over them', async () => {
  while (session.getSnapshot().history.canUndo) session.undo()
  await select('H5')
  const clipboardData = new DataTransfer()
  const lines = Array.from({ length: 9 }, (_, line) => `Line ${line}`).join('<br>')
  clipboardData.setData(
    'text/html',
    `<table><tr><td rowspan="2">${lines}</td><td>a</td></tr><tr><td>b</td></tr><tr><td>c</td><td>d</td></tr></table>`,
  )
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => contents('I6', 'I7')).toEqual(['b', 'd'])
  const { rowHeights } = session.getSnapshot().workbook.worksheets[0]!
  expect([rowHeights[4], rowHeights[5]! > 80, rowHeights[6]]).toEqual([undefined, true, undefined])
})
