/*
 * Feeds small inputs built in memory through the opening functions and the TSV converter, then
 * compares sheet names and cell values in the session's snapshot, or the error with which the
 * promise rejects. Delimited text, XLSX bytes and binary data tables all end as sessions of the
 * same shape, so the checks read alike. Two helpers write bytes by hand, for UTF-16 text and for a
 * data table with one column.
 */
import { expect, test, vi } from 'vitest'
import { TSV_TO_XLSX_CONVERTER } from './converters'
import { plainCellValue } from './model'
import { openWorkbookSession, openWorkbookSource } from './opening'
import { sessionOf } from './session.fixture'

/**
 * The byte order mark goes first, so a reader can tell the byte order, which is that of the
 * machine. One unit is taken per character, so the text must hold no characters that need a
 * surrogate pair.
 */
const utf16 = (text: string) => {
  const units = Uint16Array.from(`\ufeff${text}`, (character) => character.charCodeAt(0))
  return new Uint8Array(units.buffer)
}
/** "名,1" in GB 18030. */
const gb18030 = Uint8Array.of(0xc3, 0xfb, 0xd7, 0xd6, 0xba, 0xcd, 0xb3, 0xc7, 0xca, 0xd0, 0x2c, 0x31)

// Each case gives a source, the expected sheet name and the expected first row. The slash in
// "Q1/Q2" becomes a blank because Excel forbids it in sheet names, and a blob without a name falls
// back to "Sheet1".
test.each([
  ['comma', new File(['a,1\nb,2'], 'My data.csv'), 'My data', ['a', 1]],
  ['semicolon', new File(['a;1\nb;2'], 'x.csv'), 'x', ['a', 1]],
  ['separator that the first line names', new File(['sep=|\r\na|1\r\nb, c; d|2'], 'x.csv'), 'x', ['a', 1]],
  ['tab', new File(['a\t1'], 'Q1/Q2.tsv'), 'Q1 Q2', ['a', 1]],
  ['name that Excel refuses', new File(['a,1'], 'History.csv'), 'History 1', ['a', 1]],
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
  // One budget per call, so that each rejection can come from that limit alone.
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

test('the same text makes the same workbook on another day', async () => {
  // A File without a modification time takes the current one, which would differ between the two
  // runs.
  const blob = new File(['a\tb'], 'x.tsv', { lastModified: Date.UTC(2024, 4, 1) })
  const made = async (day: string) => {
    vi.setSystemTime(day)
    return new Uint8Array(await (await TSV_TO_XLSX_CONVERTER.convert({ kind: 'bytes', blob }, {})).arrayBuffer())
  }
  try {
    expect(await made('2025-01-01')).toEqual(await made('2025-01-02'))
  } finally {
    // Runs even when the comparison fails; otherwise later tests would keep the faked date.
    vi.useRealTimers()
  }
})

/** A data table of one column. */
function tableOf(name: string, values: readonly number[]): File {
  // The name must be ASCII, since its length also counts as its bytes. "cm" with three values
  // makes 141 + 2 + 24 = 167 bytes.
  const bytes = new Uint8Array(141 + name.length + values.length * 8)
  const view = new DataView(bytes.buffer)
  bytes.set([0xff, 0xff, 0, 0, 7, 0, 0, 0, 4, 0, 0, 0, 1, 0, 1, 0, 2, 0])
  view.setUint32(18, values.length, true)
  view.setUint32(26, 1, true)
  bytes.set([7, 0, 8, 0, 0, 0], 50)
  view.setUint32(100, 1, true)
  // Points to offset 112, where the column's own record starts with the length of its name.
  view.setUint32(104, 112, true)
  view.setUint16(112, name.length, true)
  bytes.set([...new TextEncoder().encode(name), 1, 0, 0, 0, 0, 8], 114)
  // Values fill the end of the file: with 167 bytes and three rows they start at 143, 151 and 159.
  // That is no multiple of 8, which a DataView accepts and a Float64Array over the buffer
  // wouldn't.
  values.forEach((value, row) => view.setFloat64(bytes.length + (row - values.length) * 8, value, true))
  return new File([bytes], 'Heights.jmp')
}

test('a data table opens as a workbook', async () => {
  const open = (maxCells?: number) =>
    openWorkbookSession(tableOf('cm', [171, NaN, 180.5]), maxCells ? { import: { maxCells } } : {})
  const [sheet] = (await open()).getSnapshot().workbook.worksheets
  expect([sheet!.name, ...['A1', 'A2', 'A3', 'A4'].map((at) => plainCellValue(sheet!.cells[at]))]).toEqual([
    'Heights',
    'cm',
    171,
    null,
    180.5,
  ])
  await expect(open(2)).rejects.toThrow('JMP table exceeds the 2-cell import budget')
  // All three cuts fall before offset 112, so nothing of the column is left to save.
  for (const length of [40, 90, 111]) {
    const cutOff = new File([tableOf('cm', [171]).slice(0, length)], 'Heights.jmp')
    await expect(openWorkbookSession(cutOff)).rejects.toMatchObject({ details: { reason: 'damaged' } })
  }
  // Without its last three bytes the second value is incomplete. The table still opens, but keeps
  // only the column's name in A1 and reports one mended part.
  const almostWhole = await openWorkbookSession(tableOf('cm', [171, 180.5]).slice(0, -3))
  expect(Object.keys(almostWhole.getSnapshot().workbook.worksheets[0]!.cells)).toEqual(['A1'])
  expect(almostWhole.mendedParts).toHaveLength(1)
  const rowStates = new Uint8Array(await tableOf('Marked', [1, 2]).arrayBuffer())
  // Changes the first byte after the name, at 114 + 6 = 120, from 1 to 3. The column then keeps
  // its heading and counts as empty, not as mended.
  rowStates[114 + 'Marked'.length] = 3
  const named = await openWorkbookSession(rowStates)
  expect(named.getSnapshot().workbook.worksheets[0]!.cells).toMatchObject({ A1: { value: 'Marked' } })
  expect([named.hasEmptyColumns, named.mendedParts]).toEqual([true, []])
})

test('what is no workbook is refused by name', async () => {
  await expect(openWorkbookSource({ a: 1 } as never)).rejects.toMatchObject({ code: 'InvalidDocument' })
})
