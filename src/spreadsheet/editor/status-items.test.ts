/*
 * Checks the labels and tones of the status bar against a real session: which numbers enter the
 * average and the sum and in what format they are written, then how long a refusal stays. The
 * first two items are the state and the selected range, so the figures are read from the third on.
 */
import { effectScope, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { newKernel } from '../session/session.fixture'
import { createDefaultWorkbookState, XlsxKernelSession } from '../session'
import { useGridSelection } from './grid/grid-selection'
import { useGridView } from './grid/grid-view'
import { useStatusItems } from './status-items'
import { bindWorkbook } from './workbook-binding.fixture'

async function openItems() {
  const scope = effectScope()
  const workbook = scope.run(() => bindWorkbook())!
  await workbook.open(XlsxKernelSession.fromWorkbook(newKernel(), createDefaultWorkbookState('Test')))
  // The items set up watchers and a clean-up, so they are made inside the scope; stopping it at
  // the end of a test ends them.
  const items = scope.run(() => {
    const selection = useGridSelection(workbook, useGridView(workbook))
    return useStatusItems(workbook, selection, (key, { value } = {}) => (value ? `${key} ${value}` : key))
  })!
  return { scope, workbook, items }
}

test('dates among amounts count neither in their sum nor for how it is written', async () => {
  const { scope, workbook, items } = await openItems()
  const style = (numberFormat: string) => ({ style: { numberFormat } })
  workbook.apply([
    {
      type: 'range.setCells',
      sheet: 'sheet-1',
      range: 'A1:A3',
      cells: [[{ value: 46023, ...style('mmm-yy') }], [{ value: -40, ...style('0.00') }], [{ value: 10 }]],
    },
  ])
  // A1 is a date, so only -40 and 10 are added: -30, and -15 on average. The two decimals come
  // from A2, the cell below the active one.
  workbook.select({ sheetId: 'sheet-1', range: 'A1:A3' })
  expect(items.value.slice(2).map(({ label }) => label)).toEqual([
    'status.average -15.00',
    'status.count 3',
    'status.sum -30.00',
  ])
  workbook.apply([
    { type: 'range.setCells', sheet: 'sheet-1', range: 'B1', cells: [[{ value: 46025, ...style('mmm-yy') }]] },
  ])
  workbook.select({ sheetId: 'sheet-1', range: 'A1:B1' })
  // Among dates alone there is an average, 46024 here, but no sum.
  expect(items.value.slice(2).map(({ label }) => label)).toEqual(['status.average Jan-26', 'status.count 2'])
  // The label of a row says nothing about its numbers.
  workbook.apply([{ type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { value: 'Month' } }])
  workbook.apply([
    { type: 'range.copy', sourceSheet: 'sheet-1', sourceRange: 'B1', targetSheet: 'sheet-1', targetRange: 'C1' },
  ])
  workbook.select({ sheetId: 'sheet-1', range: 'A1:C1' })
  expect(items.value.slice(2).map(({ label }) => label)).toEqual(['status.average Jan-26', 'status.count 3'])
  workbook.apply([
    {
      type: 'range.setCells',
      sheet: 'sheet-1',
      range: 'E2:E4',
      cells: [[{ value: 46023, ...style('mmm-yy') }], [{ value: 5 }], [{ value: 7 }]],
    },
  ])
  // E1 is empty and E2 a date, so the format is that of the first plain number, the 5 in E3.
  workbook.select({ sheetId: 'sheet-1', range: 'E1:E100' })
  expect(items.value.slice(2).map(({ label }) => label)).toEqual([
    'status.average 6',
    'status.count 3',
    'status.sum 12',
  ])
  // Nor do the hours at which something was counted.
  workbook.apply([{ type: 'cell.set', sheet: 'sheet-1', address: 'E2', cell: { value: 0.4375, ...style('h:mm') } }])
  expect(items.value.slice(2).at(-1)!.label).toBe('status.sum 12')
  workbook.apply([{ type: 'cell.set', sheet: 'sheet-1', address: 'D4', cell: { value: 46030, ...style('mmm-yy') } }])
  workbook.select({ sheetId: 'sheet-1', range: 'D2:E4' })
  expect(items.value.slice(2).map(({ label }) => label)).toEqual([
    'status.average 6',
    'status.count 4',
    'status.sum 12',
  ])
  // Nor do the title and the heading above a whole column.
  workbook.apply([{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 3 }])
  workbook.select({ sheetId: 'sheet-1', range: 'B1:C100' })
  expect(items.value.slice(2).map(({ label }) => label)).toEqual(['status.average Jan-26', 'status.count 2'])
  scope.stop()
})

test('a refusal stands until the person goes on to other cells, but long enough to be read', async () => {
  const { scope, workbook, items } = await openItems()
  vi.useFakeTimers()
  const after = async (seconds: number, range?: string) => {
    if (range) workbook.select({ sheetId: 'sheet-1', range })
    // The watcher of the selection runs on the next tick; before that, no timer is set that the
    // clock could reach.
    await nextTick()
    vi.advanceTimersByTime(1000 * seconds)
    return items.value[0]!.tone
  }
  const refuse = () => workbook.apply([{ type: 'sheet.delete', sheet: 'none' }])
  refuse()
  expect([await after(60), await after(1, 'B2')]).toEqual(['danger', 'default'])
  refuse()
  // Six seconds are granted from the refusal on: at 4 it still stands though the selection moved
  // at once, at 8 it is gone.
  expect([await after(4, 'C3'), await after(4)]).toEqual(['danger', 'default'])
  refuse()
  await after(4, 'D4')
  refuse()
  // The second refusal cancels the timer of the first, which would have cleared it after two
  // seconds. Nobody has moved on since, so it stays.
  expect([await after(4), await after(60)]).toEqual(['danger', 'danger'])
  vi.useRealTimers()
  scope.stop()
})
