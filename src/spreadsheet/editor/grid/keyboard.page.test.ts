/*
 * Sends keys, presses and input method events to an editor mounted in a real browser, and checks
 * what becomes of the selection, the cells, the focus and the scroll position. One session and one
 * editor serve the whole run, so `begin` undoes as long as the history allows, selects the start
 * range and puts the focus into the cells. What undo doesn't reach, such as an open entry, search
 * or dialog, a test has to close itself, which is why several end with Escape. `sheet`, `content`
 * and `styleOf` read the session anew at each call, while expectations that depend on rendering or
 * delayed input are polled.
 */
import { mount } from '@vue/test-utils'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { holdKeys } from '@/ui/base'
import { cellAt, cellStyleAt, parseCellAddress, type WorksheetState } from '../../session'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

/** B2 to D5 hold numbers, with a gap at B4; F2 stands apart. */
const cells = { B2: 1, C2: 2, D2: 3, B3: 4, C3: 5, D3: 6, C4: 8, D4: 9, B5: 10, C5: 11, D5: 12, F2: 'x', F5: '=B5*2' }
const session = sessionOf(cells)
let wrapper: ReturnType<typeof mountEditor>
/**
 * Attached to the body, because focus, layout and scrolling need elements that are in the
 * document.
 */
const mountEditor = () => mount(XlsxEditor, { attachTo: document.body, props: { source: session } })

beforeAll(async () => {
  wrapper = mountEditor()
  // The first test needs cells that are drawn, so the run waits for one of them.
  await vi.waitFor(() => expect(wrapper.find('[data-address="B2"]').exists()).toBe(true))
})
afterAll(() => wrapper.unmount())

/**
 * A function and not a constant, since the tests ask again after their actions and want the first
 * sheet as it is then.
 */
const sheet = (): WorksheetState => session.getSnapshot().workbook.worksheets[0]!
const focusCells = () => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus()

/** The sheet as it was, with a range selected and the keyboard in the cells. */
async function begin(range: string) {
  while (session.getSnapshot().history.canUndo) session.undo()
  // The sheet is named here because the test before may have ended on another one; `focusRange`
  // gets just an address.
  session.select({ sheetId: sheet().id, range: 'A1' })
  wrapper.vm.focusRange(range)
  // `focusCells` throws as long as there is no field, which makes `waitFor` try again.
  await vi.waitFor(focusCells)
}

// Start, keys and the range expected. `{Shift>}` holds a key down and `{/Shift}` lets it go. The
// sheet ends at Z100, so Ctrl and the arrow down in the empty column A reach A100. From B2 the
// same keys stop at B3, before the gap at B4, and from B3 they leap to B5. Enter after Tabs goes
// below the cell where the Tabs began, from C3 over E3 to C4; an arrow in between ends that row,
// so that Enter leads from E3 to E4.
test.each([
  ['B2', '{ArrowRight}', 'C2'],
  ['B2', '{ArrowUp}{ArrowUp}{ArrowLeft}{ArrowLeft}', 'A1'],
  ['B2', '{Shift>}{ArrowDown}{ArrowRight}{/Shift}', 'B2:C3'],
  ['B2', '{Shift>}{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}{/Shift}', 'B2:B4'],
  ['B2', '{Control>}{ArrowDown}{/Control}', 'B3'],
  ['B3', '{Control>}{ArrowDown}{/Control}', 'B5'],
  ['A1', '{Control>}{ArrowDown}{/Control}', 'A100'],
  ['B2', '{Control>}{ArrowRight}{ArrowRight}{/Control}', 'F2'],
  ['B2', '{Control>}{Shift>}{ArrowRight}{/Shift}{/Control}', 'B2:D2'],
  ['B2:F2', '{Control>}{Shift>}{ArrowDown}{/Shift}{/Control}', 'B2:F3'],
  ['C3', '{Home}', 'A3'],
  ['C3', '{Shift>}{Home}{/Shift}', 'A3:C3'],
  ['C3', '{Control>}{Home}{/Control}', 'A1'],
  ['A1', '{Control>}{End}{/Control}', 'F5'],
  // A cell that only has a look holds nothing.
  ['H9', '{Control>}b{End}{/Control}', 'F5'],
  ['C3', '{Enter}', 'C4'],
  ['C3', '{Shift>}{Enter}{/Shift}', 'C2'],
  ['C3', '{Tab}', 'D3'],
  ['C3', '{Shift>}{Tab}{/Shift}', 'B3'],
  ['C3', '{Tab}{Tab}{Enter}', 'C4'],
  ['C3', '{Tab}{ArrowRight}{Enter}', 'E4'],
  ['C3', '{Shift>} {/Shift}', 'A3:Z3'],
  ['B2:C4', '{Shift>} {/Shift}', 'A2:Z4'],
  ['C3', '{Control>} {/Control}', 'C1:C100'],
  ['C3', '{Control>}a{/Control}', 'A1:Z100'],
  ['C90', '{PageDown}', 'C100'],
  ['C5', '{PageUp}', 'C1'],
  ['Y5', '{Alt>}{PageDown}{/Alt}', 'Z5'],
  ['B2', '{Alt>}{ArrowDown}{ArrowRight}{/Alt}', 'C3'],
])('from %s the keys %s select %s', async (start, keys, selected) => {
  await begin(start)
  await userEvent.keyboard(keys)
  expect(session.getSelection().range).toBe(selected)
})

test.each([
  ['C3', '{Control>}{End}{/Control}', 'F3'],
  ['C3', '{Control>}{Home}{/Control}', 'A2'],
  ['C90', '{PageDown}', 'C99'],
])('among hidden rows %s and the keys %s lead to %s, which is seen', async (start, keys, selected) => {
  await begin(start)
  // Indices count from 0, so the three calls below hide row 1, rows 4 and 5, and row 100. The last
  // cell in use, F5, is then out of sight, and Ctrl+End has to stop at F3.
  const hide = (index: number, count: number) =>
    ({ type: 'row.visibility.set', sheet: sheet().id, index, count, hidden: true }) as const
  session.apply({ actions: [hide(0, 1), hide(3, 2), hide(99, 1)] }, {})
  // Gives the editor a round of updates with the hidden rows before the keys arrive.
  await nextTick()
  await userEvent.keyboard(keys)
  expect(session.getSelection().range).toBe(selected)
})

test('Enter leads below the first cell of a row filled by Tab, also when somebody else inserts columns meanwhile', async () => {
  await begin('C3')
  await userEvent.keyboard('{Tab}')
  // Index 3 is column D, where Tab led, so the selection goes to E3, and by the column put in
  // front of A to F3. The start of the row, C3, is moved by the second column alone and becomes
  // D3. Enter must therefore give D4.
  for (const index of [3, 0])
    session.apply({ actions: [{ type: 'column.insert', sheet: sheet().id, index, count: 1 }] }, {})
  expect(session.getSelection().range).toBe('F3')
  await userEvent.keyboard('{Enter}')
  expect(session.getSelection().range).toBe('D4')
})

test('Enter ends a cell behind a word that the keyboard has not ended yet', async () => {
  await begin('A1')
  // The composition is begun through the protocol of the browser and left open, so Enter arrives
  // while the word still belongs to the input method.
  await cdp().send('Input.imeSetComposition', { text: 'word', selectionStart: 4, selectionEnd: 4 })
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => session.getSelection().range).toBe('A2')
  // Row 0 and column 0 are A1, where the word was begun.
  expect(cellAt(sheet().cells, 0, 0)?.value).toBe('word')
})

test('a word that an input method still changes is not completed from its column', async () => {
  await begin('H1')
  await userEvent.keyboard('おにぎり{Enter}')
  // The first step, お, also begins the おにぎり entered above, which completion could offer. Text put
  // into the field at that moment would get in the way of the steps that follow.
  for (const text of ['お', 'おちゃ', 'お茶'])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // Ends the composition with the word that was chosen.
  await cdp().send('Input.insertText', { text: 'お茶' })
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => content('H2')).toBe('お茶')
})

test('the key for decimals on the number pad writes the sign of the region', async () => {
  await begin('A1')
  session.apply({ actions: [{ type: 'locale.set', settings: { locale: 'fr' } }] })
  // The event carries a point, together with the code and the location of the number pad. In
  // French the decimal sign is a comma, so the field must get 12,5 for the cell to hold the number
  // 12.5.
  const key = { code: 'NumpadDecimal', key: '.', text: '.', location: 3, isKeypad: true }
  await userEvent.keyboard('12')
  for (const type of ['keyDown', 'keyUp'] as const) await cdp().send('Input.dispatchKeyEvent', { ...key, type })
  await userEvent.keyboard('5{Enter}')
  await expect.poll(() => content('A1')).toBe(12.5)
})

test('a click begins a row for Tab and Enter, also on the cell where Tab led', async () => {
  await begin('B3')
  await userEvent.keyboard('{Tab}')
  // Tab has already selected C3, so this click changes no selection. It must still make C3 the
  // start of the row: without that, the last Enter would go below B3 and give B4.
  await userEvent.click(wrapper.get('[data-address="C3"]').element)
  await userEvent.keyboard('{Tab}{Enter}')
  expect(session.getSelection().range).toBe('C4')
})

test('on a protected sheet Tab leads to the cells that can be written in', async () => {
  await begin('A9')
  const options = { sheet: sheet().id }
  // Six cells stay open: A, B and E in rows 8 and 9. Tab takes them row by row and goes from the
  // last one, E9, round to A8. Shift+Tab leads from B8 back to A8, and Enter down to A9.
  session.apply({
    actions: [
      { type: 'protection.range.set', ...options, range: 'A8:B9', locked: false },
      { type: 'protection.range.set', ...options, range: 'E8:E9', locked: false },
      { type: 'protection.sheet.set', ...options, options: {} },
    ],
  })
  const visited: string[] = []
  for (const keys of ['{Tab}', '{Tab}', '{Tab}', '{Tab}', '{Shift>}{Tab}{/Shift}', '{Enter}']) {
    await userEvent.keyboard(keys)
    visited.push(session.getSnapshot().selection.range)
  }
  expect(visited).toEqual(['B9', 'E9', 'A8', 'B8', 'A8', 'A9'])
})

test('protection may leave only the cells to fill in within reach', async () => {
  await begin('B2')
  const options = { sheet: sheet().id }
  session.apply({
    actions: [
      { type: 'protection.range.set', ...options, range: 'B2', locked: false },
      { type: 'protection.range.set', ...options, range: 'B5', locked: false },
      { type: 'protection.range.set', ...options, range: 'D5', locked: false },
      { type: 'protection.sheet.set', ...options, options: { selectLockedCells: true } },
    ],
  })
  // `selectLockedCells: true` takes the selecting of locked cells away here: the press on C3
  // leaves B2 selected.
  await userEvent.click(wrapper.get('[data-address="C3"]').element)
  const visited = [session.getSelection().range]
  // Arrows leap over locked cells in their line and stay where no open one follows, as at D5,
  // which has none to its right or above. Enter goes round instead, from D5 to B2 and on to B5.
  // Home stays at B5, the first open cell of its row.
  for (const keys of ['{ArrowDown}', '{ArrowRight}', '{ArrowRight}', '{ArrowUp}', '{Enter}', '{Enter}', '{Home}']) {
    await userEvent.keyboard(keys)
    visited.push(session.getSelection().range)
  }
  expect(visited).toEqual(['B2', 'B5', 'D5', 'D5', 'D5', 'B2', 'B5', 'B5'])
})

test('what is typed once the group of the selected cell was closed goes into its summary', async () => {
  await begin('A5')
  // Index 3 and count 2 are rows 4 and 5, so the selected A5 is inside the group. Once that is
  // closed, the selection must be in a row that is seen, which is row 6 right below.
  session.apply({ actions: [{ type: 'row.outline.group', sheet: sheet().id, index: 3, count: 2 }] })
  await page.getByRole('button', { name: 'Close rows 4 to 5' }).click()
  expect(session.getSelection().range).toBe('A6')
})

test("Tab and Enter in selected cells skip those that aren't seen", async () => {
  await begin('B2:D6')
  const id = sheet().id
  session.apply({
    actions: [
      { type: 'column.visibility.set', sheet: id, index: 2, count: 1, hidden: true },
      { type: 'row.visibility.set', sheet: id, index: 2, count: 2, hidden: true },
      { type: 'range.merge', sheet: id, range: 'B5:B6' },
    ],
  })
  const active = () => session.getSelection().activeCell
  // What can be visited is B2, D2, the merged B5, D5 and D6. Tab goes by rows: B2, D2, B5. Enter
  // goes by columns: below the merged B5 nothing is left in column B, so D2 follows. With Shift
  // the same ways lead back.
  for (const [key, next] of [
    ['{Tab}', 'D2'],
    ['{Tab}', 'B5'],
    ['{Enter}', 'D2'],
    ['{Shift>}{Enter}{/Shift}', 'B5'],
    ['{Shift>}{Tab}{/Shift}', 'D2'],
  ] as const) {
    await userEvent.keyboard(key)
    expect(active()).toBe(next)
  }
  // Column B is hidden now as well, so D2 is the one cell of B2:D2 that is seen. The 7 must go
  // there and leave the 1 in B2 as it is.
  session.apply({ actions: [{ type: 'column.visibility.set', sheet: id, index: 1, count: 1, hidden: true }] })
  wrapper.vm.focusRange('B2:D2')
  await vi.waitFor(focusCells)
  await userEvent.keyboard('7{Enter}')
  await expect.poll(() => [content('B2'), content('D2')]).toEqual([1, 7])
})

test('Tab behind the last cell of a table begins its next row, also above totals', async () => {
  await begin('A1')
  session.apply({ actions: [{ type: 'table.create', sheet: sheet().id, range: 'H1:I2' }] }, {})
  wrapper.vm.focusRange('I2')
  // I2 is the last cell of the table, so Tab adds row 3 and goes to H3. The 7 is entered there,
  // and Enter leads to H4.
  await userEvent.keyboard('{Tab}7{Enter}')
  const [table] = sheet().tables
  expect([table!.range, session.getSelection().range]).toEqual(['H1:I3', 'H4'])
  session.apply({ actions: [{ type: 'table.update', table: table!.id, patch: { totalsRow: true } }] }, {})
  wrapper.vm.focusRange('I3')
  // With its totals the table reaches down to row 4. Tab behind I3 puts a row in above them: the 8
  // lands in H4, which is row 3 and column 7 counted from 0, and the table ends at row 5.
  await userEvent.keyboard('{Tab}8{Enter}')
  expect(sheet().tables[0]!.range).toBe('H1:I5')
  expect(cellAt(sheet().cells, 3, 7)).toMatchObject({ value: 8 })
})

test('Ctrl and an arrow stop at the last number that is shown, not at cells that only have a colour', async () => {
  await begin('C2')
  const [target, fill] = [{ sheet: sheet().id }, { fill: '#FFFF00' }]
  session.apply({ actions: [{ type: 'range.format', ...target, range: 'C6:C9', style: fill }] }, {})
  // Column C has numbers down to C5, and the coloured cells follow on them without a gap. If
  // colour counted as content, this would run on to C9.
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  expect(session.getSelection().range).toBe('C5')
  // Index 4 is row 5. With C5 out of sight, the 8 in C4 is the last number that is shown.
  session.apply({ actions: [{ type: 'row.visibility.set', ...target, index: 4, count: 1, hidden: true }] }, {})
  wrapper.vm.focusRange('C2')
  await vi.waitFor(focusCells)
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  expect(session.getSelection().range).toBe('C4')
})

test('Ctrl+Home also scrolls back what moves below frozen rows', async () => {
  await begin('A1')
  session.apply({ actions: [{ type: 'sheet.freezePanes.set', sheet: sheet().id, rows: 1, columns: 0 }] }, {})
  const { element: scroller } = wrapper.find('.qrn-kit-xlsx-scroller')
  wrapper.vm.focusRange('C90')
  await vi.waitFor(focusCells)
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(0)
  // A1 is in the frozen row and in view already, so bringing the selected cell into view would
  // move nothing. The key has to scroll the rest by itself.
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  await expect.poll(() => scroller.scrollTop).toBe(0)
  expect(session.getSelection().range).toBe('A1')
})

test('what a search finds is marked in frozen rows, too', async () => {
  await begin('A1')
  session.apply({ actions: [{ type: 'sheet.freezePanes.set', sheet: sheet().id, rows: 2, columns: 0 }] }, {})
  await userEvent.keyboard('{Control>}f{/Control}')
  await page.getByRole('search').getByRole('textbox').first().fill('x')
  // Matches are painted through the highlight registry of CSS and not by elements of their own, so
  // the test follows the registered ranges to the panes they lie in. The `x` is in F2, within the
  // two frozen rows.
  const marks = () => [...(CSS.highlights.get('qrn-kit-ui-find-match') ?? [])] as Range[]
  await expect
    .poll(() => marks().some(({ startContainer }) => startContainer.parentElement?.closest('.is-frozen')))
    .toBe(true)
  // Closes the search, which `begin` wouldn't do.
  await userEvent.keyboard('{Escape}')
})

test('a sheet with frozen rows is shown from its start, wherever the one before was scrolled to', async () => {
  await begin('A1')
  session.apply({ actions: [{ type: 'sheet.add' }] })
  const { id } = session.getSnapshot().workbook.worksheets.at(-1)!
  session.apply({ actions: [{ type: 'sheet.freezePanes.set', sheet: id, rows: 1, columns: 0 }] })
  const { element: scroller } = wrapper.find('.qrn-kit-xlsx-scroller')
  wrapper.vm.focusRange('C90')
  await vi.waitFor(focusCells)
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(0)
  // The same scrolling element serves both sheets, so the way scrolled for C90 would carry over if
  // the change of sheet didn't set it back.
  await userEvent.keyboard('{Control>}{PageDown}{/Control}')
  await expect.poll(() => scroller.scrollTop).toBe(0)
  expect(session.getSelection()).toMatchObject({ sheetId: id, range: 'A1' })
})

test('a sheet whose first row and column are hidden begins at the first cell that is seen', async () => {
  await begin('C3')
  const { id } = sheet()
  const hidden = { sheet: id, index: 0, count: 1, hidden: true }
  session.apply({
    actions: [
      { type: 'row.visibility.set', ...hidden },
      { type: 'column.visibility.set', ...hidden },
      { type: 'sheet.add' },
    ],
  })
  // Leaving the sheet and coming back makes the editor choose a cell anew; C3 from before isn't
  // kept. With row 1 and column A hidden, that cell is B2 and not A1.
  await userEvent.keyboard('{Control>}{PageDown}{/Control}')
  await expect.poll(() => session.getSelection().sheetId).not.toBe(id)
  await userEvent.keyboard('{Control>}{PageUp}{/Control}')
  expect(session.getSelection()).toMatchObject({ sheetId: id, range: 'B2' })
})

/** Whether people can see some of a cell, below what is frozen. */
const isSeen = (address: string) => {
  const { top, bottom } = wrapper.get('.qrn-kit-xlsx-scroller').element.getBoundingClientRect()
  // Cells in frozen panes are left out, since they don't tell how far the sheet is scrolled.
  const places = wrapper.findAll(`.qrn-kit-xlsx-pane:not(.is-frozen) [data-address="${address}"]`)
  return places.some(({ element }) => {
    const place = element.getBoundingClientRect()
    // A cell cut off at an edge still counts as seen, one without height doesn't.
    return place.height > 0 && place.bottom > top + 48 && place.top < bottom
  })
}

test('who filters a long list, or shows all its rows, goes on seeing rows of it', async () => {
  await begin('A1')
  const [target, range] = [{ sheet: sheet().id }, 'A1:A900']
  // `rare` is at the indices 1, 11 and so on, which are A2, A12 and further to A892, 90 rows
  // together. A92, A402 and A892, which are looked for below, thus stay in the filtered list.
  const values = Array.from({ length: 900 }, (_, row) => [{ value: row % 10 === 1 ? 'rare' : 'often' }])
  session.apply({
    actions: [
      { type: 'range.setCells', ...target, range, cells: values },
      { type: 'range.format', ...target, range: 'A901:A990', style: { fill: '#FFFF00' } },
      { type: 'sheet.freezePanes.set', ...target, rows: 1, columns: 0 },
    ],
  })
  const filter = () =>
    session.apply({
      actions: [{ type: 'filter.apply', ...target, range, column: 0, criteria: { values: ['rare'] } }],
    })
  // Who comes to its end sees the rows before it.
  wrapper.vm.focusRange('A900')
  await expect.poll(() => isSeen('A892')).toBe(true)
  wrapper.vm.focusRange('A915')
  await expect.poll(() => isSeen('A915')).toBe(true)
  // The frozen heading is in view as well.
  wrapper.vm.focusRange('A1')
  // The view is still at A915, since going to the frozen A1 scrolls nothing. The filter hides 809
  // rows above that place, and the end of the list must then be in sight rather than what lies
  // below it.
  filter()
  await expect.poll(() => isSeen('A892')).toBe(true)
  session.undo()
  wrapper.vm.focusRange('A402')
  await expect.poll(() => isSeen('A402')).toBe(true)
  // A402 is among the rows that stay. It must remain in view although hundreds of rows around it
  // go, and again when they return.
  filter()
  await expect.poll(() => isSeen('A402')).toBe(true)
  const showAll = () => session.apply({ actions: [{ type: 'filter.clear', ...target, range }] })
  showAll()
  await expect.poll(() => isSeen('A402')).toBe(true)
  // So does who found a row by it.
  wrapper.vm.focusRange('A2')
  filter()
  // A92 is the tenth of the rows that the filter leaves, so it is near the top here and much
  // further down once the others are back.
  await expect.poll(() => isSeen('A92')).toBe(true)
  await userEvent.click(wrapper.get('[data-address="A92"]').element)
  showAll()
  await expect.poll(() => isSeen('A92')).toBe(true)
  // And who searched for one that it hid, of which the search tells.
  session.apply({ actions: [{ type: 'range.setCells', ...target, range: 'A500', cells: [[{ value: 'lost' }]] }] })
  // A500 held `often` and now holds `lost`, neither of which the filter lets through, so its row
  // is hidden when the search finds it.
  filter()
  await userEvent.keyboard('{Control>}f{/Control}lost{Enter}')
  await expect.element(page.getByText('A500 is in a row that a filter hides.')).toBeVisible()
  showAll()
  await expect.poll(() => isSeen('A500')).toBe(true)
})

test('undoing shows the cell that it selects, and what is selected further begins there', async () => {
  await begin('C3')
  await userEvent.keyboard('7{Enter}')
  wrapper.vm.focusRange('C90')
  await expect.poll(() => isSeen('C3')).toBe(false)
  await vi.waitFor(focusCells)
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(() => isSeen('C3')).toBe(true)
  // Extends from the cell that undoing selected. If undoing had moved the view alone, this would
  // still begin at C90.
  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  expect(session.getSelection().range).toBe('C3:C4')
})

test('a cell that one types into stays where it is while others insert and delete rows above it', async () => {
  await begin('C90')
  await userEvent.keyboard('7')
  const typedInto = () => {
    // The focused field tells its cell by its label and its place on the screen by its upper edge.
    // Both are compared, so the address may change while the edge may not.
    const { top } = document.activeElement!.getBoundingClientRect()
    return [document.activeElement!.getAttribute('aria-label'), Math.round(top)]
  }
  const [address, top] = typedInto()
  expect(address).toBe('C90')
  // Forty rows above take the cell from C90 to C130. For `top` to stay the same, the view has to
  // scroll along by their height, and back again when they are deleted.
  session.apply({ actions: [{ type: 'row.insert', sheet: sheet().id, index: 8, count: 40 }] })
  await expect.poll(typedInto).toEqual(['C130', top])
  session.apply({ actions: [{ type: 'row.delete', sheet: sheet().id, index: 8, count: 40 }] })
  await expect.poll(typedInto).toEqual(['C90', top])
  await userEvent.keyboard('{Enter}')
  expect(content('C90')).toBe(7)
})

test('who presses a cell that others have moved, before that can be seen, gets that cell', async () => {
  await begin('A1')
  const cellOf = (address: string) => wrapper.get(`.qrn-kit-xlsx-pane [data-address="${address}"]`).element
  const { left, top } = cellOf('C4').getBoundingClientRect()
  const press = (timeStamp: number) => {
    const place = { clientX: left + 5, clientY: top + 5, bubbles: true, cancelable: true }
    const event = new PointerEvent('pointerdown', { ...place, pointerType: 'mouse', isPrimary: true })
    // The browser sets `timeStamp` itself and makes it read-only, so the value wanted is defined
    // on the event object.
    Object.defineProperty(event, 'timeStamp', { value: timeStamp })
    cellOf('C4').dispatchEvent(event)
    // Lets the pointer go, so that no drag is left open for the next press.
    window.dispatchEvent(new PointerEvent('pointerup', { ...place, pointerType: 'mouse', isPrimary: true }))
    return session.getSelection().range
  }
  const before = performance.now()
  session.apply({ actions: [{ type: 'row.insert', sheet: sheet().id, index: 1, count: 1 }] })
  await expect.poll(() => cellOf('C5').textContent?.trim()).toBe('8')
  // The row put in at index 1 has moved the 8 from C4 to C5. A press older than that was meant for
  // the 8 and must select C5, although it hits the element of C4. One stamped far later means the
  // cell that is at C4 by then.
  expect(press(before)).toBe('C5')
  await expect.poll(() => press(before + 1e6)).toBe('C4')
})

/** What a cell holds: its formula, else its value. */
const content = (address: string) => {
  const { row, column } = parseCellAddress(address)
  const cell = cellAt(sheet().cells, row, column)
  // A cell that doesn't exist and one without a value both give null, so the expectations needn't
  // tell them apart.
  return cell?.formula ?? cell?.value ?? null
}
const styleOf = (address: string) => sheet().cells[address]?.style ?? {}

// Start, keys, what is read and what it should be. A single row takes from the row above with
// Ctrl+D: B4:C4 get 4 and 5. The sum of C2:C3 goes to C6, because C4 and C5 are taken. `ap` is
// completed to `apple`, with the small letter as typed, unless Backspace refuses it. A full-width
// bracket closes a formula, too. Rows and columns count from 0, so hiding by B2:B3 gives rows 1
// and 2 or column 1. Without row 2, B2 holds 4 and B3 is the gap.
test.each<[string, string, () => unknown, unknown]>([
  ['B2:B5', '{Delete}', () => ['B2', 'B5', 'C2'].map(content), [null, null, 2]],
  ['B2', '{Backspace}', () => content('B2'), null],
  ['B2:B4', '{Control>}d{/Control}', () => ['B3', 'B4', 'B5'].map(content), [1, 1, 10]],
  ['B2:D2', '{Control>}r{/Control}', () => ['C2', 'D2'].map(content), [1, 1]],
  ['B4:C4', '{Control>}d{/Control}', () => ['B4', 'C4', 'D4'].map(content), [4, 5, 9]],
  ['E5', '{Control>}r{/Control}', () => content('E5'), 12],
  ['E2', '{Alt>}={/Alt}', () => content('E2'), '=SUM(B2:D2)'],
  ['C2:C3', '{Alt>}={/Alt}', () => ['C4', 'C6'].map(content), [8, '=SUM(C2:C3)']],
  ['E2', '7{Enter}8{Enter}', () => ['E2', 'E3'].map(content), [7, 8]],
  ['E2', '=B2*2{Enter}', () => content('E2'), '=B2*2'],
  ['E2', '=SUM(B2:B3）{Enter}', () => content('E2'), '=SUM(B2:B3)'],
  ['F3', 'Apple{Enter}ap{Enter}', () => ['F3', 'F4'].map(content), ['Apple', 'apple']],
  ['F3', 'Apple{Enter}ap{Backspace}{Enter}', () => content('F4'), 'ap'],
  ['E2', '7{Escape}', () => content('E2'), null],
  ['B2', '{F2}5{Enter}', () => content('B2'), 15],
  // The end of a line that goes on below.
  [
    'F3',
    `${'oar '.repeat(60)}{F2}{Control>}{Home}{/Control}{End}s{Enter}`,
    () => content('F3'),
    expect.stringMatching(/^oar .*oars oar /),
  ],
  ['B2', '{F2}', () => getComputedStyle(document.activeElement!).caretColor !== 'rgba(0, 0, 0, 0)', true],
  ['B2', '7{Enter}{Control>}z{/Control}', () => content('B2'), 1],
  ['B2', '7{Enter}{Control>}zy{/Control}', () => content('B2'), 7],
  ['B2', '7{Enter}{Control>}z{Shift>}z{/Shift}{/Control}', () => content('B2'), 7],
  ['B2:C2', '{Control>}b{/Control}', () => ['B2', 'C2'].map((one) => styleOf(one).font?.bold), [true, true]],
  [
    'F3',
    'big deal{F2}{Control>}{Shift>}{ArrowLeft}{/Shift}b{/Control}',
    () => sheet().cells.F3!.richText?.map(({ text, font }) => [text, font?.bold]),
    [
      ['big ', undefined],
      ['deal', true],
    ],
  ],
  ['B2', '{Control>}i{/Control}', () => styleOf('B2').font?.italic, true],
  ['B2', '{Control>}u{/Control}', () => styleOf('B2').font?.underline, true],
  ['B2', '{Control>}5{/Control}', () => styleOf('B2').font?.strike, true],
  ['B2', '{Control>}{Shift>}[Digit5]{/Shift}{/Control}', () => styleOf('B2').numberFormat, '0%'],
  ['B2', '{Control>}{Shift>}[Digit1]{/Shift}{/Control}', () => styleOf('B2').numberFormat, '#,##0.00'],
  ['B2', '{Control>}{Shift>}[Digit7]{/Shift}{/Control}', () => styleOf('B2').borders?.top?.style, 'thin'],
  ['E2', '{Control>};{/Control}', () => styleOf('E2').numberFormat, 'm/d/yyyy'],
  ['E2', '{Control>}{Shift>}:{/Shift}{/Control}', () => styleOf('E2').numberFormat, 'h:mm AM/PM'],
  ['B2:B3', '{Control>}[Digit9]{/Control}', () => sheet().hiddenRows, [1, 2]],
  ['B2', '{Control>}[Digit9]{/Control}78{Escape}{Control>}z{/Control}', () => sheet().hiddenRows, []],
  ['B2', '{Control>}[Digit9]{/Control}78{Enter}', () => content('B2'), 78],
  ['B2:B3', '{Control>}[Digit0]{/Control}', () => sheet().hiddenColumns, [1]],
  ['B2:B3', '{Alt>}{Shift>}{ArrowRight}{/Shift}{/Alt}', () => sheet().rowOutlineLevels, { 1: 1, 2: 1 }],
  ['B2', '{Control>}{Shift>}l{/Shift}{/Control}', () => sheet().autoFilter?.range, 'B2:D5'],
  ['A2:Z2', '{Control>}{Shift>}+{/Shift}{/Control}', () => ['B2', 'B3'].map(content), [null, 1]],
  ['A2:Z2', '{Control>}-{/Control}', () => ['B2', 'B3'].map(content), [4, null]],
])('at %s the keys %s change the sheet', async (start, keys, read, expected) => {
  await begin(start)
  await userEvent.keyboard(keys)
  // `read` is a function so that it runs after the keys and not when the table is built.
  expect(read()).toEqual(expected)
})

/**
 * Fields without a label are told by their type.
 */
const focused = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.getAttribute('type')
test.each<[string, () => unknown, unknown]>([
  ['{Control>}f{/Control}', focused, 'Find'],
  ['{Control>}h{/Control}', focused, 'Find'],
  ['{Control>}g{/Control}', focused, 'Name box'],
  ['{F5}', focused, 'Name box'],
  [
    '{Control>}1{/Control}',
    () => page.getByRole('dialog').query()?.textContent,
    expect.stringContaining('Format cells'),
  ],
  ['{Control>}k{/Control}', () => page.getByRole('dialog').query()?.textContent, expect.stringContaining('Link')],
  ['{Shift>}{F2}{/Shift}', () => page.getByRole('dialog').query()?.textContent, expect.stringContaining('Comments')],
  [
    '{Shift>}{F3}{/Shift}',
    () => page.getByRole('dialog').query()?.textContent,
    expect.stringContaining('Insert function'),
  ],
  ['{Shift>}{F10}{/Shift}', () => page.getByRole('menuitem', { name: 'Cut' }).query() !== null, true],
  ['{Control>}`{/Control}', () => wrapper.find('[data-address="F5"]').text(), '=B5*2'],
])('the keys %s open what they are for', async (keys, read, expected) => {
  await begin('B2')
  await userEvent.keyboard(keys)
  await expect.poll(read).toEqual(expected)
  // Closes what the keys opened and waits until no dialog is left, so that the next keys reach the
  // cells.
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => page.getByRole('dialog').query()).toBeNull()
})

test('one entry fills all selected cells, and stays open when they refuse it', async () => {
  const formulas = () => ['H1', 'H2', 'H3'].map(content)
  await begin('H1:H3')
  // The formula is written for the first cell and moves along with the others: B2 in H1 becomes B3
  // in H2 and B4 in H3.
  await userEvent.keyboard('=B2*2{Control>}{Enter}{/Control}')
  await expect.poll(formulas).toEqual(['=B2*2', '=B3*2', '=B4*2'])
  await begin('H1:H3')
  // This formula is unfinished, so the entry has to stay open with its text, and none of the three
  // cells may get part of it.
  await userEvent.keyboard('=1+{Control>}{Enter}{/Control}')
  await expect
    .poll(() => wrapper.find<HTMLTextAreaElement>('.qrn-kit-xlsx-cell-editor textarea').element.value)
    .toBe('=1+')
  expect(formulas()).toEqual([null, null, null])
  await userEvent.keyboard('{Escape}')
})

test('cells found by formula and value lose their marks with the search', async () => {
  await begin('A1')
  // With the format `mmm` these cells show names of months, so 2025 can't be read in them and is
  // found by what lies behind. Such finds are marked on the cell itself, four of them here.
  const formulas = { H1: '=DATE(2025,1,1)', I1: '=DATE(2025,2,1)', H2: '=2025-5', I2: '=2025-6' }
  const written = Object.entries(formulas).map(([address, formula]) => ({
    type: 'cell.set' as const,
    sheet: 'sheet-1',
    address,
    cell: { formula, style: { numberFormat: 'mmm' } },
  }))
  session.apply({ actions: written })
  const marked = () => wrapper.findAll('.qrn-kit-xlsx-find-cell').length
  await userEvent.keyboard('{Control>}f{/Control}2025')
  await expect.poll(marked).toBe(4)
  await userEvent.keyboard('{Escape}')
  await expect.poll(marked).toBe(0)
})

test('a deleted row leaves the next one selected, so that the same keys take it away, too', async () => {
  await begin('A3')
  await userEvent.keyboard('{Shift>} {/Shift}{Control>}-{/Control}')
  // Row 3 is gone, so the 10 from B5 is at B4. The selection stays at row 3, which is the former
  // row 4 by now, and the second time brings the 10 up to B3.
  await expect.poll(() => content('B4')).toBe(10)
  await expect.poll(() => session.getSelection().range).toBe('A3:Z3')
  await userEvent.keyboard('{Control>}-{/Control}')
  await expect.poll(() => content('B3')).toBe(10)

  // A filter hides the third row, which isn't the next one that is seen.
  await begin('A2')
  const filter = { range: 'B2:D5', column: 1, criteria: { values: [2, 8, 11] }, hasHeader: false }
  session.apply({ actions: [{ type: 'filter.apply', sheet: 'sheet-1', ...filter }] })
  // Column 1 of the range is C, whose 5 in row 3 isn't among the values. Once row 2 is deleted,
  // this hidden row takes its place, so the selection must go on to row 3, which is seen. Deleting
  // that one leaves the hidden 4 in B2 and the 10 in B3.
  await userEvent.keyboard('{Shift>} {/Shift}{Control>}-{/Control}')
  await expect.poll(() => session.getSelection().range).toBe('A3:Z3')
  await userEvent.keyboard('{Control>}-{/Control}')
  await expect.poll(() => ['B2', 'B3'].map(content)).toEqual([4, 10])
})

test('a function whose name is typed whole is the one that is inserted', async () => {
  await begin('H1')
  await userEvent.keyboard('{Shift>}{F3}{/Shift}')
  await page.getByRole('searchbox').click()
  // A search for `average` can also suit longer names, such as AVERAGEIF. Enter must take the one
  // that is typed whole.
  await userEvent.keyboard('average{Enter}')
  const field = () => wrapper.find<HTMLTextAreaElement>('.qrn-kit-xlsx-cell-editor textarea').element.value
  await expect.poll(field).toBe('=AVERAGE(')
  await userEvent.keyboard('{Escape}')
})

test('who comes to a chart by Tab moves and deletes it, not the cells behind it', async () => {
  await begin('B2')
  const [id, anchor] = [sheet().id, { row: 6, column: 1, width: 200, height: 100 }]
  session.apply({ actions: [{ type: 'chart.create', sheet: id, range: 'B2:D3', options: { type: 'column', anchor } }] })
  await expect.poll(() => wrapper.find('.qrn-kit-xlsx-chart').exists()).toBe(true)
  // F5 puts the focus into the name box, from where three Tabs lead to the chart.
  await userEvent.keyboard('{F5}{Tab}{Tab}{Tab}')
  await expect.poll(focused).toContain('selected')
  // The 7 must not begin an entry in B2 while the chart has the focus. Shift and an arrow move the
  // chart by 10, Ctrl and an arrow by 1, which gives the offsets below.
  await userEvent.keyboard('7{Shift>}{ArrowRight}{/Shift}{Control>}{ArrowDown}{/Control}')
  expect(sheet().charts[0]!.anchor).toMatchObject({ row: 6, column: 1, offsetX: 10, offsetY: 1 })
  await userEvent.keyboard('{Delete}')
  expect([sheet().charts, content('B2')]).toEqual([[], 1])
  // With the chart gone, the focus is back in the cells, whose label tells the range, the active
  // cell and its value.
  expect(focused()).toBe('B2:D3, B2, 1')
})

test('copied cells are marked until Escape, and pasted by Ctrl+V', async () => {
  await begin('B2')
  const field = wrapper.find('.qrn-kit-xlsx-cell-editor textarea').element
  // One object goes through copying and pasting, so the test doesn't depend on the clipboard of
  // the system.
  const clipboardData = new DataTransfer()
  field.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, clipboardData }))
  await expect.poll(() => wrapper.find('.qrn-kit-xlsx-clipboard-outline').exists()).toBe(true)
  wrapper.vm.focusRange('E2')
  field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  await expect.poll(() => content('E2')).toBe(1)
  await begin('B2')
  field.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, clipboardData }))
  await expect.poll(() => wrapper.find('.qrn-kit-xlsx-clipboard-outline').exists()).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => wrapper.find('.qrn-kit-xlsx-clipboard-outline').exists()).toBe(false)
})

test('cells pasted into a filtered list leave its hidden rows alone', async () => {
  await begin('C3:C5')
  const filter = { type: 'filter.apply', sheet: sheet().id, range: 'B2:D5', column: 2 } as const
  session.apply({ actions: [{ ...filter, criteria: { values: [6, 12] } }] })
  const field = wrapper.find('.qrn-kit-xlsx-cell-editor textarea').element
  const clipboardData = new DataTransfer()
  const paste = () =>
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  // Column 2 of the range is D, whose 9 is filtered out, so row 4 is hidden. Copying C3:C5 takes
  // the 5 and the 11 alone, and pasting from B3 on puts them into rows 3 and 5. B4 stays empty.
  field.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, clipboardData }))
  wrapper.vm.focusRange('B3')
  paste()
  await expect.poll(() => ['B3', 'B4', 'B5'].map(content)).toEqual([5, null, 11])
  // One value fills what is selected and shown.
  clipboardData.clearData()
  clipboardData.setData('text/plain', '7')
  wrapper.vm.focusRange('C3:C5')
  paste()
  await expect.poll(() => ['C3', 'C4', 'C5'].map(content)).toEqual([7, 8, 7])
  // Cells that are moved, and values alone, go the same way.
  session.apply({
    actions: ['H8', 'H9'].map((cell, index) => ({
      type: 'range.setCells',
      sheet: sheet().id,
      range: cell,
      cells: [[{ value: 20 + index }]],
    })),
  })
  const send = (type: string) =>
    field.dispatchEvent(new ClipboardEvent(type, { bubbles: true, cancelable: true, clipboardData }))
  // H8 and H9 follow one another, but their 20 and 21 must go into rows 3 and 5, past the hidden
  // row 4 with its 9 in D4.
  wrapper.vm.focusRange('H8:H9')
  send('copy')
  wrapper.vm.focusRange('D3')
  await userEvent.keyboard('{Control>}{Alt>}v{/Alt}{/Control}')
  await page.getByRole('radio', { name: 'Values', exact: true }).click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => ['D3', 'D4', 'D5'].map(content)).toEqual([20, 9, 21])
  await vi.waitFor(focusCells)
  wrapper.vm.focusRange('H8:H9')
  // Cells that are moved have to step over the hidden row in the same way, and leave H8 and H9
  // empty.
  send('cut')
  wrapper.vm.focusRange('B3')
  send('paste')
  await expect.poll(() => ['B3', 'B4', 'B5', 'H8', 'H9'].map(content)).toEqual([20, null, 21, null, null])
})

test('cells that were cut move although an application works in their sheet, unless it has changed them', async () => {
  await begin('B2:B3')
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    wrapper
      .find('.qrn-kit-xlsx-cell-editor textarea')
      .element.dispatchEvent(new ClipboardEvent(type, { bubbles: true, cancelable: true, clipboardData }))
  const write = (address: string) =>
    session.apply({ actions: [{ type: 'cell.set', sheet: sheet().id, address, cell: { value: 99 } }] })
  send('cut')
  // A9 is outside the cells that were cut, so writing there must not end the cut.
  write('A9')
  // Moves the cells that were cut to B3:B4. Pasting has to empty them there and not at their old
  // place B2:B3.
  session.apply({ actions: [{ type: 'row.insert', sheet: sheet().id, index: 0, count: 1 }] })
  wrapper.vm.focusRange('H8')
  send('paste')
  await expect.poll(() => ['B3', 'B4', 'H8', 'H9'].map(content)).toEqual([null, null, 1, 4])
  wrapper.vm.focusRange('C3')
  send('cut')
  // This changes the very cell that was cut. Pasting then gives H10 the 2 that was taken, and
  // leaves the 99 in C3 instead of clearing it.
  write('C3')
  wrapper.vm.focusRange('H10')
  send('paste')
  await expect.poll(() => ['C3', 'H10'].map(content)).toEqual([99, 2])
})

test('text that is being written has the menu of the browser', async () => {
  await begin('B2')
  await userEvent.keyboard('12')
  const { element } = wrapper.find('.qrn-kit-xlsx-cell-editor textarea')
  // `dispatchEvent` answers false once a listener has prevented the default, so true means that
  // the browser would open its own menu.
  const isLeftToBrowser = () =>
    element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  expect(isLeftToBrowser()).toBe(true)
  // Ends the entry but leaves the focus in the same field, which now stands for the cells and has
  // the menu of the editor.
  await userEvent.keyboard('{Escape}')
  expect(isLeftToBrowser()).toBe(false)
  await userEvent.keyboard('{Escape}')
})

test('whoever searched and then presses a heading or an edge writes in the cells', async () => {
  await begin('H5')
  for (const [role, name, cell] of [
    ['columnheader', 'H', 'H1'],
    ['separator', 'Width of column H', 'H2'],
  ] as const) {
    // The search takes the focus first, so that the press has something to give back. The heading
    // selects column H, and `Tea` goes into H1. The edge selects nothing, so the second `Tea` goes
    // into H2, where Enter had led.
    await userEvent.keyboard('{Control>}f{/Control}')
    await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
    await userEvent.click(page.getByRole(role, { name, exact: true }))
    await userEvent.keyboard('Tea{Enter}')
    expect(content(cell)).toBe('Tea')
  }
})

test('who saves while typing types on in the cell', async () => {
  await begin('E3')
  await userEvent.keyboard('=B3*')
  await userEvent.keyboard('{Backspace}')
  // Saving enters `=B3` in the cell without ending the entry. The keys after it must go on behind
  // that text and give `=B3+1`, not begin the cell anew.
  await wrapper.vm.saveFile({ deliver: () => {} })
  expect([content('E3'), wrapper.vm.isDirty()]).toEqual(['=B3', false])
  await userEvent.keyboard('+1{Enter}')
  expect([content('E3'), session.getSelection().range]).toEqual(['=B3+1', 'E4'])
})

test('a name of the workbook stays as it is typed, also where a function is called the same', async () => {
  await begin('H1')
  session.apply({ actions: [{ type: 'name.define', name: 'Rate', formula: '=Sheet1!$B$5' }] })
  // `Rate` is typed whole and is a name, so the first Tab enters it and leads to I1. `RAND` is a
  // function, so the second Tab completes it with its bracket and stays in the cell, where the
  // closing one is still to come.
  await userEvent.keyboard('=Rate{Tab}=RAND{Tab}')
  expect(content('H1')).toBe('=Rate')
  await userEvent.keyboard('){Enter}')
  expect(content('I1')).toBe('=RAND()')
})

test('a formula points at cells of other sheets, and everything typed is entered in its own sheet', async () => {
  await begin('H1')
  session.apply({ actions: [{ type: 'sheet.add' }] })
  const other = session.getSnapshot().workbook.worksheets[1]!.id
  session.apply({ actions: [{ type: 'sheet.rename', sheet: other, name: 'My costs' }] })
  const show = async (sheetId: string, range = 'A1') => {
    session.select({ sheetId, range })
    await nextTick()
    await nextTick()
  }

  await userEvent.keyboard('=SUM(')
  await show(other)
  // The arrows count from the cell of the formula, H1, and not from A1, which is selected in the
  // other sheet: down gives H2, and with Shift H2:H3. Enter closes the bracket, enters the formula
  // in its own sheet and leads to H2 there.
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowDown}{/Shift}{Enter}')
  expect(content('H1')).toBe("=SUM('My costs'!H2:H3)")
  expect(session.getSelection()).toMatchObject({ sheetId: sheet().id, range: 'H2' })

  // Plain text can't point at cells, so going to another sheet enters it in H2 of its own. Undoing
  // leads back there. After redoing, H2 of the other sheet must still be empty.
  await userEvent.keyboard('Tea')
  await show(other)
  expect(content('H2')).toBe('Tea')
  expect(session.getSelection().sheetId).toBe(other)
  session.undo()
  expect(session.getSelection()).toMatchObject({ sheetId: sheet().id, range: 'H2' })
  session.redo()
  await show(other)
  expect(session.getSnapshot().workbook.worksheets[1]!.cells['H2']).toBeUndefined()

  await show(sheet().id, 'H3')
  await userEvent.keyboard('=')
  await show(other)
  // Gives the formula up while another sheet is shown, which has to lead back to the cell where it
  // was begun.
  await userEvent.keyboard('{Escape}')
  expect(content('H3')).toBeNull()
  expect(session.getSelection()).toMatchObject({ sheetId: sheet().id, range: 'H3' })

  // On the way to the cells, groups are opened and closed.
  session.apply({ actions: [{ type: 'row.outline.group', sheet: other, index: 5, count: 2 }] })
  await userEvent.keyboard('=')
  await show(other)
  // The press on this button must neither end the formula nor keep the keys from it: the arrow up
  // still counts from H3 and points at H2.
  await userEvent.click(page.getByRole('button', { name: 'Close rows 6 to 7' }))
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(content('H3')).toBe("='My costs'!H2")

  await show(sheet().id, 'H4:H5')
  await userEvent.keyboard('=')
  await show(other)
  // The arrow counts from the first of the two cells, so H4 points at H5. Ctrl+Enter fills both,
  // and the reference moves along to H6 in the second.
  await userEvent.keyboard('{ArrowDown}{Control>}{Enter}{/Control}')
  await expect.poll(() => ['H4', 'H5'].map(content)).toEqual(["='My costs'!H5", "='My costs'!H6"])

  // The own sheet comes back as it was, however far the other one was scrolled.
  const scroller = document.querySelector('.qrn-kit-xlsx-scroller')!
  await userEvent.keyboard('=')
  await show(other)
  // The column is empty below, so the reference goes to its far end and takes the view along.
  await userEvent.keyboard('{Control>}{ArrowDown}{/Control}')
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(200)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => scroller.scrollTop).toBe(0)
})

test('what is being typed can be kept beside the workbook, and is entered when that is opened again', async () => {
  await begin('H1')
  const kept: string[] = []
  // Whatever its name says, `writtenComments` also answers with the entry that is still open. It
  // is kept as text at each change, as it would be beside a file.
  const stop = wrapper.vm.subscribe(() => kept.push(JSON.stringify(wrapper.vm.writtenComments())))
  await userEvent.keyboard('Half')
  await nextTick()
  const written = JSON.parse(kept.at(-1)!) as readonly unknown[]
  // Once the entry is given up, nothing may be left to keep, or it would come back on opening.
  await userEvent.keyboard('{Escape}')
  await nextTick()
  expect(kept.at(-1)).toBe('[]')
  stop()
  expect(content('H1')).toBeNull()
  // Enters the text without a key being pressed: H1 was empty just before.
  wrapper.vm.restoreComments(written)
  expect(content('H1')).toBe('Half')
})

test('a word of an input method goes into the cell to which a Tab leads that still waits', async () => {
  await begin('H1')
  // Keys are held back from here on, so that the Tab is still waiting when the input method
  // begins.
  const release = holdKeys(60_000)
  await userEvent.keyboard('Day{Tab}')
  release()
  const field = wrapper.find<HTMLTextAreaElement>('.qrn-kit-xlsx-cell-editor textarea').element
  const tell = (type: string) => field.dispatchEvent(new CompositionEvent(type, { data: '茶', bubbles: true }))
  tell('compositionstart')
  // Composition events made by a script change no text, so the character is put into the field by
  // hand between their start and end.
  field.setRangeText('茶', field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new InputEvent('input', { isComposing: true, bubbles: true }))
  tell('compositionend')
  // `Day` must be in H1 without the character that followed, which belongs to the entry in I1.
  await expect.poll(() => content('H1')).toBe('Day')
  await expect.poll(() => field.value).toBe('茶')
  await userEvent.keyboard('{Enter}')
  expect(['H1', 'I1'].map(content)).toEqual(['Day', '茶'])
})

test('Shift and the tab of a further sheet lead a reference through all sheets up to it', async () => {
  await begin('H1')
  for (const name of ['May', 'June', 'July']) {
    session.apply({ actions: [{ type: 'sheet.add' }] })
    const added = session.getSnapshot().workbook.worksheets.at(-1)!.id
    session.apply({ actions: [{ type: 'sheet.rename', sheet: added, name }] })
  }
  const click = (name: string, modifiers: 'Shift'[] = []) =>
    userEvent.click(page.getByRole('tab', { name }), { modifiers })
  await userEvent.keyboard('=SUM(')
  await click('May')
  // Shift takes June as the further end before any cell is pointed at. The arrows then give H2:H3
  // for both sheets.
  await click('June', ['Shift'])
  await userEvent.keyboard('{ArrowDown}{Shift>}{ArrowDown}{/Shift}')
  // July takes the place of June as the end, while May and the cells stay. The comma after it goes
  // on with the formula.
  await click('July', ['Shift'])
  await userEvent.keyboard(',1{Enter}')
  expect(content('H1')).toBe('=SUM(May:July!H2:H3,1)')
})

test('a reference that is marked in the formula bar gives way to the cell that is clicked', async () => {
  await begin('H5')
  await userEvent.keyboard('=SUM(B3,1){Enter}{ArrowUp}')
  const bar = page.getByRole('textbox', { name: 'Formula bar' }).element() as HTMLTextAreaElement
  await expect.poll(() => bar.value).toBe('=SUM(B3,1)')
  bar.focus()
  // Characters 5 and 6 are `B3`. The `pointerup` stands for the mouse that would have marked them,
  // so that the editor hears of it.
  bar.setSelectionRange(5, 7)
  bar.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  await nextTick()
  // The press has to replace the marked `B3` and leave `,1)` behind it.
  await userEvent.click(wrapper.get('[data-address="D2"]').element)
  await userEvent.keyboard('{Enter}')
  expect(content('H5')).toBe('=SUM(D2,1)')
})

test('the formula bar shows the beginning of a long formula to its end, and all of it to whoever works there', async () => {
  await begin('G7')
  const formula = `=" "&SUM(${Array.from({ length: 30 }, (_, row) => `B${row + 2}`).join()})`
  session.apply({ actions: [{ type: 'cell.set', sheet: sheet().id, address: 'G7', cell: { formula } }] }, {})
  const bar = page.getByRole('textbox', { name: 'Formula bar' }).element() as HTMLTextAreaElement
  await expect.poll(() => bar.value).toBe(formula)
  // Text inside a textarea has no nodes to put a range around, so the parts of the formula are
  // measured in the element before it.
  const letters = bar.previousElementSibling!
  const field = bar.parentElement!
  const isSeen = (letter: Node) => {
    const range = document.createRange()
    range.selectNode(letter)
    // A part counts as seen if the lower edge of the field doesn't cut it off.
    return range.getBoundingClientRect().bottom <= field.getBoundingClientRect().bottom
  }
  // The only space stands before them all.
  expect(isSeen(letters.children[1]!)).toBe(true)
  expect(isSeen(letters.lastElementChild!)).toBe(false)
  // With the focus the field has to show the last part as well, and without it the formula is cut
  // off again.
  bar.focus()
  await expect.poll(() => isSeen(letters.lastElementChild!)).toBe(true)
  focusCells()
  await expect.poll(() => isSeen(letters.lastElementChild!)).toBe(false)
})

test('F4 and Enter go by the caret in a formula bar that was only clicked', async () => {
  await begin('H6')
  await userEvent.keyboard('=B3+D2{Enter}{ArrowUp}')
  const bar = page.getByRole('textbox', { name: 'Formula bar' }).element() as HTMLTextAreaElement
  await expect.poll(() => bar.value).toBe('=B3+D2')
  bar.focus()
  bar.setSelectionRange(2, 2)
  // The caret stands within `B3`, so F4 fixes that reference and leaves `D2` alone.
  await userEvent.keyboard('{F4}{Enter}')
  expect(content('H6')).toBe('=$B$3+D2')
  await userEvent.keyboard('{ArrowUp}')
  await expect.poll(() => bar.value).toBe('=$B$3+D2')
  bar.focus()
  // Nothing was changed in the bar, so Enter leaves the formula as it is and leads to H7, where
  // `Tea` is written.
  await userEvent.keyboard('{Enter}Tea{Enter}')
  expect(['H6', 'H7'].map(content)).toEqual(['=$B$3+D2', 'Tea'])
})

test('typing is entered before the selection moves on or a command changes the sheet', async () => {
  await begin('H1')
  await userEvent.keyboard('Tea')
  wrapper.vm.focusRange('H3')
  await nextTick()
  await vi.waitFor(focusCells)
  await userEvent.keyboard('Rice')
  expect(content('H1')).toBe('Tea')

  // `Rice` must be in its cell before the menu opens, since the commands there change the sheet.
  await userEvent.click(page.getByRole('rowheader', { name: '2', exact: true }), { button: 'right' })
  expect(content('H3')).toBe('Rice')
  await userEvent.keyboard('{Escape}')

  wrapper.vm.focusRange('H3')
  await nextTick()
  await vi.waitFor(focusCells)
  await userEvent.keyboard('Salt')
  // `Salt` is entered first, and is then what gets undone, so `Rice` is back. If the entry weren't
  // a step of its own, undoing would take `Rice` away.
  wrapper.vm.undo()
  expect(content('H3')).toBe('Rice')
})

test('several lines can be typed into the open cells of a protected sheet', async () => {
  await begin('E2')
  const at = { sheet: 'sheet-1' } as const
  session.apply({
    actions: [
      { type: 'protection.range.set', ...at, range: 'E2', locked: false },
      { type: 'protection.sheet.set', ...at, options: {} },
    ],
  })
  await userEvent.keyboard('a{Alt>}{Enter}{/Alt}b{Enter}')
  expect(content('E2')).toBe('a\nb')
  // A line break brings wrapping with it. That has to go with the text although the sheet is
  // protected without further permissions.
  expect(sheet().cells.E2!.style?.wrapText).toBe(true)
})

test('a filtered list gets as many rows as one sees selected', async () => {
  await begin('A3:Z5')
  const criteria = { values: [2, 5, 11] }
  session.apply({
    actions: [{ type: 'filter.apply', sheet: 'sheet-1', range: 'B2:D5', column: 1, criteria, hasHeader: false }],
  })
  // C4 holds 8, which isn't among the values, so two of the three selected rows are seen and two
  // are put in. The 4 goes from B3 to B5 and the 10 from B5 to B7.
  await userEvent.keyboard('{Control>}{Shift>}+{/Shift}{/Control}')
  expect(['B3', 'B4', 'B5', 'B7'].map(content)).toEqual([null, null, 4, 10])
})

test.each([
  ['chosen in a filtered list end at the active cell when its rows come back', true, 'B3'],
  ['chosen before a list was filtered stay chosen', false, 'B3:B5'],
])('cells %s', async (_, isFilteredBefore, left) => {
  await begin('B3')
  const filter = { type: 'filter.apply', sheet: 'sheet-1', range: 'B2:D5', column: 1 } as const
  const selectCells = () => userEvent.keyboard('{Shift>}{ArrowDown}{ArrowDown}{/Shift}')
  // Both cases reach B3:B5: by two steps before the filter, or by one after it, since row 4 is
  // hidden then. The range chosen across the hidden row falls back to B3 when that returns.
  if (!isFilteredBefore) await selectCells()
  session.apply({ actions: [{ ...filter, criteria: { values: [5, 11] } }] })
  await nextTick()
  if (isFilteredBefore) await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}')
  await expect.poll(() => session.getSnapshot().selection.range).toBe('B3:B5')
  session.apply({ actions: [{ type: 'filter.clear', sheet: 'sheet-1' }] })
  await nextTick()
  expect(session.getSnapshot().selection.range).toBe(left)
})

test('a copied format goes to the cells, columns and rows that are pressed next', async () => {
  await begin('B2')
  await userEvent.keyboard('{Control>}b{/Control}')
  const isBold = (address: string) => {
    const { row, column } = parseCellAddress(address)
    // Asks for the look at a place and not in a stored cell, since F3 or D3 may get theirs from a
    // whole row or column.
    return cellStyleAt(session.getSnapshot().workbook, sheet(), row, column)?.font?.bold === true
  }
  const copy = page.getByRole('button', { name: 'Copy formatting' })
  for (const pressed of [
    page.getByRole('columnheader', { name: 'D', exact: true }),
    page.getByRole('rowheader', { name: '5', exact: true }),
  ]) {
    // In the second round the format is taken from column D, which is selected by then and bold
    // itself. Both presses thus pass on the same look.
    await userEvent.click(copy)
    await userEvent.click(pressed)
  }
  expect(['D3', 'B5', 'F5', 'C3'].map(isBold)).toEqual([true, true, true, false])
})

test('an amount has its currency at the left edge of the cell and its digits at the right one', async () => {
  await begin('B2')
  session.apply({
    actions: [{ type: 'range.format', sheet: 'sheet-1', range: 'B2', style: { numberFormat: '"£"* #,##0.00' } }],
  })
  const cell = await vi.waitFor(() => {
    const found = wrapper.get('[data-address="B2"]').element
    expect(found.textContent).toContain('£')
    return found
  })
  // In the format, `* ` repeats a space until the cell is full, and the `i` is that filling. It
  // must begin behind the currency and end more than 15 pixels before the right edge, which leaves
  // the digits there.
  const [edges, filled] = [cell, cell.querySelector('i')!].map((element) => element.getBoundingClientRect())
  expect(filled!.left).toBeGreaterThan(edges!.left)
  expect(filled!.right).toBeLessThan(edges!.right - 15)
})

test('who types on after others have taken the row away writes over nothing, until a pause or a press', async () => {
  await begin('B3')
  // However slow the machine is, these keys follow one another at once.
  const now = performance.now() + 60_000
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now)
  // Gives the real clock back even when an expectation fails, since the tests share one page.
  onTestFinished(() => void clock.mockRestore())
  await userEvent.keyboard('ab')
  clock.mockReturnValue(now + 100)
  // Index 2 is row 3, the one being typed in. The row that moves up has nothing in B and the
  // numbers 8 and 9 in C and D.
  session.apply({ actions: [{ type: 'row.delete', sheet: sheet().id, index: 2, count: 1 }] })
  await nextTick()
  // These keys come a tenth of a second after the last ones and still mean the deleted cell.
  // Neither `cd` nor `ef`, which follows the Tab, may be written into the row that took its place.
  await userEvent.keyboard('cd{Tab}ef{Enter}')
  const rowNow = () => ['B3', 'C3', 'D3'].map((address) => session.view.getCellValue(sheet().id, address))
  expect(rowNow()).toEqual([null, 8, 9])
  // A press chooses a cell of the sheet as it is now, so what is typed from here on is written
  // again.
  await userEvent.click(wrapper.find('[data-address="C3"]').element)
  await userEvent.keyboard('5{Enter}')
  expect(rowNow()).toEqual([null, 5, 9])
})
