import { effectScope, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { newKernel } from '../session/session.fixture'
import { createDefaultWorkbookState, XlsxKernelSession } from '../session'
import { useGridSelection } from './grid/grid-selection'
import { useGridView } from './grid/grid-view'
import { useStatusItems } from './status-items'
import { bindWorkbook } from './workbook-binding.fixture'

test('a refusal stands until the person goes on to other cells, but long enough to be read', async () => {
  const scope = effectScope()
  const workbook = scope.run(() => bindWorkbook())!
  await workbook.open(XlsxKernelSession.fromWorkbook(newKernel(), createDefaultWorkbookState('Test')))
  const items = scope.run(() =>
    useStatusItems(workbook, useGridSelection(workbook, useGridView(workbook)), (key) => key),
  )!
  vi.useFakeTimers()
  const after = async (seconds: number, range?: string) => {
    if (range) workbook.select({ sheetId: 'sheet-1', range })
    await nextTick()
    vi.advanceTimersByTime(1000 * seconds)
    return items.value[0]!.tone
  }
  const refuse = () => workbook.apply([{ type: 'sheet.delete', sheet: 'none' }])
  refuse()
  expect([await after(60), await after(1, 'B2')]).toEqual(['danger', 'default'])
  refuse()
  expect([await after(4, 'C3'), await after(4)]).toEqual(['danger', 'default'])
  refuse()
  await after(4, 'D4')
  refuse()
  expect([await after(4), await after(60)]).toEqual(['danger', 'danger'])
  vi.useRealTimers()
  scope.stop()
})
