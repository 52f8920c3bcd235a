import { expect, test } from 'vitest'
import { TSV_TO_XLSX_CONVERTER } from './converters'
import { plainCellValue } from './model'
import { openWorkbookSession, openWorkbookSource } from './opening'
import { sessionOf } from './session.fixture'

const utf16 = (text: string) => {
  const units = Uint16Array.from(`\ufeff${text}`, (character) => character.charCodeAt(0))
  return new Uint8Array(units.buffer)
}
/** "名,1" in GB 18030. */
const gb18030 = Uint8Array.of(0xc3, 0xfb, 0xd7, 0xd6, 0xba, 0xcd, 0xb3, 0xc7, 0xca, 0xd0, 0x2c, 0x31)

test.each([
  ['comma', new File(['a,1\nb,2'], 'My data.csv'), 'My data', ['a', 1]],
  ['semicolon', new File(['a;1\nb;2'], 'x.csv'), 'x', ['a', 1]],
  ['tab', new File(['a\t1'], 'Q1/Q2.tsv'), 'Q1 Q2', ['a', 1]],
  ['UTF-16', new File([utf16('ä,1')], 'x.csv'), 'x', ['ä', 1]],
  ['GB 18030', new File([gb18030], 'x.csv'), 'x', ['名字和城市', 1]],
  ['no name', new Blob(['a,=1+1'], { type: 'text/csv' }), 'Sheet1', ['a', '=1+1']],
])('delimited text opens: %s', async (_, source, name, row) => {
  const { worksheets } = (await openWorkbookSource(source)).getSnapshot().workbook
  const { cells } = worksheets[0]!
  expect([worksheets[0]!.name, [cells.A1, cells.B1].map(plainCellValue)]).toEqual([name, row])
})

test('budgets hold before and after reading', async () => {
  const bytes = new Uint8Array(await sessionOf({ A1: 1, A2: 2 }, {}, { B: {} }).exportXlsx())
  const open = (budgets: object) => openWorkbookSession(bytes, { import: budgets })
  await expect(open({ maxSourceBytes: 10 })).rejects.toThrow(RangeError)
  await expect(open({ maxWorksheets: 1 })).rejects.toThrow('XLSX workbook exceeds the 1-worksheet import budget')
  await expect(open({ maxCells: 1 })).rejects.toThrow('XLSX workbook exceeds the 1-cell import budget')
})

test('tab-separated text becomes a workbook', async () => {
  const input = { kind: 'bytes', blob: new Blob(['a\tb']), fileName: 'Q1 report.tsv' } as const
  const session = await openWorkbookSession(await TSV_TO_XLSX_CONVERTER.convert(input, {}))
  const [sheet] = session.getSnapshot().workbook.worksheets
  expect([sheet!.name, sheet!.cells.B1!.value]).toEqual(['Q1 report', 'b'])
})
