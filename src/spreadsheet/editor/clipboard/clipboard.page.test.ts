import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import type { AiContentTransferStore } from '@/core/ai'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'
import { readSpreadsheetHtmlTable } from './read-html-table'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('a table of a web page keeps values, merges and looks', () => {
  const html =
    '<p>before</p><table><tr><td colspan="2" style="font-weight:bold">Sales</td></tr><tr><td>1.5</td><td>x</td></tr></table>'
  const copied = readSpreadsheetHtmlTable(html)!
  expect(copied.cells).toMatchObject([
    [{ value: 'Sales', style: { font: { bold: true } } }, {}],
    [{ value: '1.5' }, { value: 'x' }],
  ])
  expect(copied.merges).toHaveLength(1)
})

test('connected applications carry cells from one workbook to another', { timeout: 60_000 }, async () => {
  const records = new Map<string, Awaited<ReturnType<AiContentTransferStore['resolve']>>>()
  const store: AiContentTransferStore = {
    put: async ({ payload }) => {
      const handle = `handle-${records.size + 1}`
      records.set(handle, payload)
      return { handle }
    },
    resolve: async ({ handle }) => records.get(handle)!,
  }
  const open = async (cells: Parameters<typeof sessionOf>[0], readonly = false) => {
    const props = { source: sessionOf(cells), aiContentTransfer: store, readonly }
    const editor = mount(XlsxEditor, { attachTo: document.body, props })
    cleanups.push(() => editor.unmount())
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    const run = async (command: object, baseRevision?: number) =>
      (await editor.vm.executeCommands([command as never], { baseRevision })) as {
        readonly noop: boolean
        readonly values: readonly Record<string, unknown>[]
      }
    const value = (address: string) => editor.vm.getWorkbook()!.worksheets[0]!.cells[address]
    return { editor, run, value }
  }
  const from = await open({ A1: { value: 'Tea', style: { font: { bold: true } } }, B1: 3, C1: '=B1*2' }, true)
  from.editor.vm.focusRange('A1:C1')
  const captured = await from.run({ type: 'content.transfer.capture', baseRevision: 0 })
  expect(captured.values[0]).toMatchObject({
    editorKind: 'xlsx',
    sourceRevision: 0,
    summary: '1 rows from Sheet1!A1:C1',
  })

  const to = await open({ A1: 'here' })
  const { handle } = captured.values[0]!
  const insert = { type: 'content.transfer.insert', handle, anchor: 'B4' }
  await expect(to.run(insert, 7)).rejects.toMatchObject({ code: 'RevisionConflict' })
  const inserted = await to.run(insert, 0)
  expect(inserted).toMatchObject({ noop: false, values: [{ inserted: true }] })
  expect(to.value('B4')).toMatchObject({ value: 'Tea', style: { font: { bold: true } } })
  expect(to.value('D4')).toMatchObject({ formula: '=C4*2', cachedValue: 6 })
  await expect(from.run(insert, 0)).rejects.toMatchObject({ code: 'ReadOnly' })
})
