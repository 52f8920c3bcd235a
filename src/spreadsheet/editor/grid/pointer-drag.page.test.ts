/*
 * Mounts the whole editor over a session, drives it with pointer events made by hand and reads the
 * outcome from the session or the page. The wrapper is attached to `document.body`, since places
 * come from real layout and events must bubble up to the window, where `dragOverSheet` listens
 * during a drag. No event names a pointer id, so press, move and release share the default 0 and
 * count as one pointer. What takes time is awaited with `vi.waitFor`, which tries again until its
 * callback stops throwing. Some tests change the session halfway with `isOthers`, as if somebody
 * else had edited.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { formatRangeAddress } from '../../session'
import { sessionOf } from '../../session/session.fixture'
import { takeForTouchScreen } from '../../../ui/base/touch-screen.fixture'
import XlsxEditor from '../XlsxEditor.vue'

test('a selection that is pulled to the edge of the screen goes on there while the pointer rests', async () => {
  const session = sessionOf({ B2: 1 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const cell = await vi.waitFor(() => wrapper.get('[data-address="B2"]').element)
  const { left, top } = cell.getBoundingClientRect()
  const send = (type: string, clientX: number) =>
    cell.dispatchEvent(new PointerEvent(type, { clientX, clientY: top + 5, pointerType: 'mouse', bubbles: true }))
  const selected = () => session.getSnapshot().selection.range

  send('pointerdown', left + 5)
  // `beyondWindow` turns `innerWidth - 1` into `innerWidth + 1`, so the last pixel counts as
  // outside, where a real pointer on a full screen could never get.
  send('pointermove', window.innerWidth - 1)
  // Read before the 50 ms interval can fire. No event is sent until the range differs from this,
  // so the change has to come from repeated moves.
  const inView = selected()
  expect(inView).toMatch(/^B2:/)
  await vi.waitFor(() => expect(selected()).not.toBe(inView))
  // 0 becomes -1, beyond the left edge. B2 stays the anchor, so the range turns round and reads
  // A2:B2.
  send('pointermove', 0)
  await vi.waitFor(() => expect(selected()).toBe('A2:B2'))
  // Letting go ends the drag, which clears its interval and its listeners on the window.
  send('pointerup', 0)
})

test('a chart that is pulled beyond the edge takes the sheet along', async () => {
  const session = sessionOf({ A1: 'Rent', B1: 7 })
  session.apply({ actions: [{ type: 'chart.create', sheet: 'sheet-1', range: 'A1:B1' }] })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const chart = await vi.waitFor(() => wrapper.get('.qrn-kit-xlsx-chart').element)
  const { left, top } = chart.getBoundingClientRect()
  const send = (type: string, clientX: number) =>
    chart.dispatchEvent(new PointerEvent(type, { clientX, clientY: top + 20, bubbles: true }))
  const column = () => session.getSnapshot().workbook.worksheets[0]!.charts[0]!.anchor.column

  send('pointerdown', left + 20)
  send('pointermove', window.innerWidth - 1)
  const { element: scroller } = wrapper.get('.qrn-kit-xlsx-scroller')
  // No further move is sent during this wait: the sheet has to scroll while the pointer rests.
  await vi.waitFor(() => expect(scroller.scrollLeft).toBeGreaterThan(300))
  // Goes straight to the window, where a drag listens. Its default id 0 is that of the press; `up`
  // ignores any other.
  window.dispatchEvent(new PointerEvent('pointerup'))
  // Read from the workbook, so the chart must have been moved there and not just on the screen.
  await vi.waitFor(() => expect(column()).toBeGreaterThan(4))
})

test('cells that others move while they are filled on are filled on where they are', async () => {
  const session = sessionOf({ B2: 7 })
  session.select({ sheetId: 'sheet-1', range: 'B2' })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const handle = await vi.waitFor(() => wrapper.get('.qrn-kit-xlsx-fill-handle').element)
  const { left, bottom, height } = wrapper.get('[data-address="B2"]').element.getBoundingClientRect()
  /** So many rows below B2. */
  const send = (type: string, rows: number) => {
    // Half a row up from a lower border is the middle of a row: 0 gives B2 itself, 1 gives B3 and
    // 2 gives B4.
    const place = { clientX: left + 5, clientY: bottom + (rows - 0.5) * height }
    handle.dispatchEvent(new PointerEvent(type, { ...place, bubbles: true }))
  }

  send('pointerdown', 0)
  send('pointermove', 1)
  // Moves the 7 from B2 to B3 during the drag. The fill has to start from B3 and reach row 4,
  // hence null, 7, 7; the address B2 would now be an empty cell.
  session.apply({ actions: [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }] }, { isOthers: true })
  send('pointermove', 2)
  send('pointerup', 2)
  const column = () => ['B2', 'B3', 'B4'].map((address) => session.view.getCellValue('sheet-1', address))
  await vi.waitFor(() => expect(column()).toEqual([null, 7, 7]))
})

test('cells that others move while a formula is pointed at them stay in it', async () => {
  const session = sessionOf({ B2: 1, B3: 2, B4: 4 })
  session.select({ sheetId: 'sheet-1', range: 'D1' })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const { element } = await vi.waitFor(() => wrapper.get('[data-address="B2"]'))
  const { left, top, height } = element.getBoundingClientRect()
  const send = (type: string, rows: number) => {
    // Counted from the top of B2 to the middle of a row: 1 is B3, 3 is B5.
    const place = { clientX: left + 5, clientY: top + (rows + 0.5) * height }
    element.dispatchEvent(new PointerEvent(type, { ...place, pointerType: 'mouse', bubbles: true }))
  }
  const editor = wrapper.get('.qrn-kit-xlsx-cell-editor textarea')
  const typed = () => (editor.element as HTMLTextAreaElement).value

  // The open bracket leaves room for a reference, so pressing a cell writes its address instead of
  // ending the input.
  await editor.setValue('=SUM(')
  send('pointerdown', 0)
  send('pointermove', 1)
  await vi.waitFor(() => expect(typed()).toBe('=SUM(B2:B3'))
  // B2:B3 has to become B3:B4 with its cells. The pointer then goes to row 5, which moves the end
  // alone: B3:B5.
  session.apply({ actions: [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }] }, { isOthers: true })
  send('pointermove', 3)
  send('pointerup', 3)
  await vi.waitFor(() => expect(typed()).toBe('=SUM(B3:B5'))
})

test('a double click fills down from the handle, and edits a cell whose handle only came with the first click', async () => {
  const session = sessionOf({ A1: 1, A2: 2, A3: 3, B1: 5, B2: 6, B3: 7 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const click = async (selector: string) => {
    const { element } = await vi.waitFor(() => wrapper.get(selector))
    const { right, bottom } = element.getBoundingClientRect()
    // Just inside the lower right corner, where the fill handle appears once the cell is selected,
    // so a second click at the same place meets the handle.
    const place = { clientX: right - 4, clientY: bottom - 4, bubbles: true }
    for (const type of ['pointerdown', 'pointerup']) element.dispatchEvent(new PointerEvent(type, place))
    // The caller decides whether a double click follows. It goes to the element of this click, as
    // in a browser, where the second click determines the target.
    return () => element.dispatchEvent(new MouseEvent('dblclick', place))
  }
  const handle = '.qrn-kit-xlsx-fill-handle'
  const column = () => ['B1', 'B2', 'B3'].map((address) => session.view.getCellValue('sheet-1', address))

  await click('[data-address="B1"]')
  await vi.waitFor(() => expect(session.getSnapshot().selection.range).toBe('B1'))
  // Only this second click hit the handle, the first one hit the cell. The double click is
  // therefore meant for the cell: its editor opens and 5, 6, 7 stay.
  const edit = await click(handle)
  edit()
  const editor = await vi.waitFor(() => wrapper.get('.qrn-kit-xlsx-cell-editor textarea'))
  expect(column()).toEqual([5, 6, 7])

  await editor.trigger('keydown', { key: 'Escape' })
  // Now both clicks fall on the handle, so the same double click fills the 5 of B1 down over the 6
  // and the 7.
  await click(handle)
  const fill = await click(handle)
  fill()
  await vi.waitFor(() => expect(column()).toEqual([5, 5, 5]))
})

test('Shift goes on from the row that was pressed, wherever others have moved it', async () => {
  const session = sessionOf({ A2: 1, A4: 2 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const press = async (row: number, shiftKey = false) => {
    // `data-index` counts from 0, `row` from 1.
    const header = await vi.waitFor(() => wrapper.get(`.qrn-kit-xlsx-row-header[data-index="${row - 1}"]`))
    const { left, top } = header.element.getBoundingClientRect()
    const init = { clientX: left + 5, clientY: top + 8, shiftKey, pointerType: 'mouse', bubbles: true }
    for (const type of ['pointerdown', 'pointerup']) header.element.dispatchEvent(new PointerEvent(type, init))
  }
  await vi.waitFor(() => wrapper.get('[data-address="A2"]'))
  await press(2)
  expect(session.getSnapshot().selection.range).toMatch(/^A2:/)
  // The pressed row 2 becomes row 3, so Shift on row 5 has to select rows 3 to 5. A remembered
  // number would still begin at A2.
  session.apply({ actions: [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }] }, { isOthers: true })
  await press(5, true)
  expect(session.getSnapshot().selection.range).toMatch(/^A3:[A-Z]+5$/)
})

test('a right press on the edge of a header selects the column or row under the pointer for its menu', async () => {
  const session = sessionOf({ A1: 1 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const press = async (edge: string, from: number) => {
    const handle = await vi.waitFor(() => wrapper.get(`[aria-label="${edge}"]`).element)
    const { left, top, width, height } = handle.getBoundingClientRect()
    // The handle lies across the border of two headers: at 0.2 of its width the pointer is still
    // over column C, at 0.8 already over D, though the label names C both times.
    const place = { clientX: left + width * from, clientY: top + height * from }
    handle.dispatchEvent(new PointerEvent('pointerdown', { ...place, button: 2, bubbles: true }))
    // Read without waiting, so the selection has to be made while the press itself is handled.
    return session.getSnapshot().selection.range
  }

  expect(await press('Width of column C', 0.2)).toMatch(/^C1:C/)
  expect(await press('Width of column C', 0.8)).toMatch(/^D1:D/)
  expect(await press('Height of row 3', 0.2)).toMatch(/^A3:/)
})

test('a fitted column has room for a heading that its table makes bold', async () => {
  const session = sessionOf({ A1: 'Departures of the morning', A2: 'Tea' })
  const target = { sheet: 'sheet-1', range: 'A1:A2' }
  session.apply({ actions: [{ type: 'table.create', ...target }] })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const width = () => session.getSnapshot().workbook.worksheets[0]!.columnWidths[0]
  const fitted = async () => {
    // Without this reset the second call would find the width of the first fit, which is not 3
    // either, and return it before anything was measured.
    session.apply({ actions: [{ type: 'column.width.set', sheet: 'sheet-1', index: 0, count: 1, size: 3 }] })
    const handle = await vi.waitFor(() => wrapper.get('[aria-label="Width of column A"]').element)
    handle.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
    await expect.poll(width).not.toBe(3)
    return width()
  }
  const byTable = await fitted()
  // Bold on the cells themselves must add nothing. Had the first fit measured the heading in
  // normal weight, this one would come out wider.
  session.apply({ actions: [{ type: 'range.format', ...target, style: { font: { bold: true } } }] })
  expect(await fitted()).toBe(byTable)
})

test('an application fits columns as closely as people do, in one step', async () => {
  const session = sessionOf({ A1: 'Departures of the morning' })
  const props = { source: session, currentUser: { id: 'app', name: 'App' } }
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props })
  onTestFinished(() => wrapper.unmount())
  const width = () => session.getSnapshot().workbook.worksheets[0]!.columnWidths[0]
  const handle = await vi.waitFor(() => wrapper.get('[aria-label="Width of column A"]').element)
  handle.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  // A column that was never sized has no width here, so undefined means not fitted yet, and
  // further down that the undo took the fit back.
  await expect.poll(width).toBeDefined()
  const byHand = width()
  session.undo()
  expect(width()).toBeUndefined()

  // Names the sheet by its title, not by the id that actions use. Three columns are asked for, yet
  // a single `undo` has to clear the width again.
  const fit = { type: 'column.autofit', sheet: 'Sheet1', index: 0, count: 3 }
  await wrapper.vm.executeCommands([fit], { baseRevision: session.getRevision() })
  expect(width()).toBe(byHand)
  session.undo()
  expect(width()).toBeUndefined()
})

test('on touch screens the comment of a cell shows once the cell is tapped', async () => {
  takeForTouchScreen()
  const session = sessionOf({ B2: 7 })
  const author = { id: 'mia', name: 'Mia' }
  session.apply({ actions: [{ type: 'comment.add', sheet: 'sheet-1', address: 'B2', text: 'Is this right?', author }] })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const cell = await vi.waitFor(() => wrapper.get('[data-address="B2"]').element)
  const { left, top } = cell.getBoundingClientRect()
  const finger = { clientX: left + 5, clientY: top + 5, pointerType: 'touch', bubbles: true }
  for (const type of ['pointerdown', 'pointerup']) cell.dispatchEvent(new PointerEvent(type, finger))
  // A finger that is lifted also leaves the element, as touch knows no hovering. The comment has
  // to outlast that.
  wrapper.get('.qrn-kit-xlsx-scroller').element.dispatchEvent(new PointerEvent('pointerleave', finger))
  await vi.waitFor(() => expect(wrapper.get('[role="tooltip"]').text()).toContain('Is this right?'))
})

test('a finger that stays opens the menu for all that is selected there, else for what it is on', async () => {
  const session = sessionOf({ B2: 1, B3: 2, B4: 3 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  await vi.waitFor(() => wrapper.get('[data-address="B2"]'))
  const selectedAfter = async (range: string, pressed: string) => {
    session.select({ sheetId: 'sheet-1', range })
    // Lets the new selection reach the page before the press.
    await nextTick()
    const { element } = wrapper.get(pressed)
    const { left, top } = element.getBoundingClientRect()
    const finger = { clientX: left + 5, clientY: top + 5, pointerType: 'touch', bubbles: true, cancelable: true }
    element.dispatchEvent(new PointerEvent('pointerdown', finger))
    // Comes between press and release, as when a finger stays. `dragOverSheet` stops a touch drag
    // here without calling `end`.
    element.dispatchEvent(new PointerEvent('contextmenu', { ...finger, button: 2 }))
    element.dispatchEvent(new PointerEvent('pointerup', finger))
    await nextTick()
    // The release must not pass for a tap that starts editing, not even on B4 when it is already
    // selected.
    expect(wrapper.find('.qrn-kit-xlsx-cell-editor.is-open').exists()).toBe(false)
    return session.getSnapshot().selection.range
  }
  expect(await selectedAfter('B2:B3', '[data-address="B3"]')).toBe('B2:B3')
  expect(await selectedAfter('B2:B3', '[data-address="B4"]')).toBe('B4')
  expect(await selectedAfter('B4', '[data-address="B4"]')).toBe('B4')
  const { columnCount } = session.getSnapshot().workbook.worksheets[0]!
  // Rows 2 and 3 over their full width. Index 2 of the header is row 3, which lies inside, so both
  // rows stay selected.
  const rows = formatRangeAddress({ start: { row: 1, column: 0 }, end: { row: 2, column: columnCount - 1 } })
  expect(await selectedAfter(rows, '.qrn-kit-xlsx-row-header[data-index="2"]')).toBe(rows)
})
