/*
 * Checks that the kernel from `createKernel` turns Excel 97 files into workbooks and refuses what
 * it can't read. Small helpers build records byte by byte, `workbookOf` wraps them into a compound
 * file with one sheet, and `read` sends that through a kernel. The tests then compare cells,
 * formulas and saved XML with what the records say. The request goes in before `open`, since it
 * settles whether the whole workbook or one range comes back.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { OpenXmlPackage, writeCompoundFile } from '@/ooxml'
import { plainCellValue, type WorkbookState } from '@/spreadsheet/session/model'
import { createKernel } from './index'

/**
 * Low byte first: 0x0600 becomes 0, 6.
 */
const u16 = (...numbers: number[]) => numbers.flatMap((number) => [number & 255, (number >> 8) & 255])
const u32 = (...numbers: number[]) => numbers.flatMap((number) => u16(number & 0xffff, number >>> 16))
const f64 = (number: number) => [...new Uint8Array(Float64Array.of(number).buffer)]
const letters = (text: string) => [...text].map((letter) => letter.charCodeAt(0))
const record = (type: number, ...data: number[]) => [...u16(type, data.length), ...data]

/**
 * `result` has to be exactly eight bytes, because the fields after it are found by their fixed
 * places.
 */
const formula = (row: number, column: number, result: readonly number[], ...tokens: number[]) =>
  record(0x06, ...u16(row, column, 0), ...result, ...u16(0), ...u32(0), ...u16(tokens.length), ...tokens)

/** The workbook as a file of Excel 97. */
function workbookOf(...records: readonly (readonly number[])[]): Uint8Array<ArrayBuffer> {
  const begin = record(0x0809, ...u16(0x0600, 5, 0, 0), ...u32(0, 0))
  // The table announces one text of four letters, but its first record holds two. The continuation
  // opens with a flag byte of its own, where 1 means two bytes a letter.
  const texts = [
    ...record(0xfc, ...u32(1, 1), ...u16(4), 0, ...letters('ab')),
    // The text goes on with wide letters.
    ...record(0x3c, 1, ...u16(0x4e2d, 0x6587)),
  ]
  const end = record(0x0a)
  // Where the sheet's own records begin: 20 + 4 for the header + 8 fixed bytes + 4 letters of
  // "Main" + 26 + 4 = 66. Another length ahead of the sheet has to be counted here too, or the
  // offset points into the wrong record.
  const offset = begin.length + 4 + 8 + 4 + texts.length + end.length
  const sheet = record(0x85, ...u32(offset), 0, 0, 4, 0, ...letters('Main'))
  const bytes = [...begin, ...sheet, ...texts, ...end, ...begin, ...records.flat(), ...end]
  return writeCompoundFile({ streams: [{ name: 'Workbook', bytes: Uint8Array.from(bytes) }] })
}

function read(bytes: Uint8Array): WorkbookState {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'spreadsheetImport', format: 'xls', sourceName: 'Old.xls' })
  return kernel.open<{ model: WorkbookState }>(bytes).model
}

test('an older workbook gives its cells', () => {
  // The packed number is 7 << 2 | 2 = 30, where bit 1 marks a whole number. In A3 the two bytes of
  // 255 mark a result that is no number, so its text stands in the next record.
  const workbook = workbookOf(
    record(0xfd, ...u16(0, 0, 0), ...u32(0)),
    record(0x027e, ...u16(1, 0, 0), ...u32(((7 << 2) | 2) >>> 0)),
    // A formula with a text, which follows; one that was never calculated.
    formula(2, 0, [0, 0, 0, 0, 0, 0, 255, 255], 0x17, 1, 0, ...letters('x'), 0x44, ...u16(0, 0xc000), 0x08),
    record(0x0207, ...u16(2), 0, ...letters('xa')),
    formula(3, 0, f64(0), 0x44, ...u16(1, 0xc000), 0x1e, ...u16(2), 0x05),
  )
  const { name, worksheets } = read(workbook)
  const cells = Object.entries(worksheets[0]!.cells).map(([at, cell]) => [at, cell.formula ?? plainCellValue(cell)])
  expect([name, worksheets[0]!.name, ...cells]).toEqual([
    'Old',
    'Main',
    ['A1', 'ab中文'],
    ['A2', 7],
    ['A3', '="x"&A1'],
    ['A4', '=A2*2'],
  ])
  expect(worksheets[0]!.cells.A3!.cachedValue).toBe('xa')
  // The record holds 0 although 7 * 2 is 14; no value is wanted rather than that 0.
  expect(worksheets[0]!.cells.A4!.cachedValue).toBeUndefined()
})

test('formulas of older workbooks take the value of their own row', () => {
  // Rows 0 to 2 of column 0 without the relative bits, hence `$A$1:$A$3` in both rows.
  const doubled = [0x45, ...u16(0, 2, 0, 0), 0x1e, ...u16(2), 0x05]
  const { worksheets } = read(workbookOf(formula(0, 5, f64(2), ...doubled), formula(1, 5, f64(4), ...doubled)))
  expect(worksheets[0]!.cells.F1).toMatchObject({ formula: '=$A$1:$A$3*2', dynamicArray: false })
})

test('a range becomes a workbook of its own, with what its formulas give', () => {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'configure', fileName: 'Old.xls', tableSource: 'main!B2:C3' })
  const two = ((2 << 2) | 2) >>> 0
  const answer = kernel.open(
    workbookOf(
      record(0x027e, ...u16(0, 0, 0), ...u32(two)),
      record(0x027e, ...u16(1, 1, 0), ...u32(two)),
      formula(2, 2, f64(4), 0x44, ...u16(1, 0xc001), 0x1e, ...u16(2), 0x05),
    ),
  )
  expect(answer).toMatchObject({ sourceFormat: 'spreadsheet-table', targetFormat: 'xlsx' })
  const sheet = new OpenXmlPackage(kernel.save()).load('xl/worksheets/sheet1.xml')!
  // B2 and C3 have moved to A1 and B2, and the old A1 is gone. The pattern would catch `<f>` as
  // well, so this list shows that only the result 4 came along.
  expect(sheet.match(/<c r="\w+"|<f>|<v>\w+/g)).toEqual(['<c r="A1"', '<v>2', '<c r="B2"', '<v>4'])
})

// 700 bytes are more than the 512 under which `knownKind` reports a file as cut off, so that one
// must fail as damaged; 20 bytes are fewer.
test.each([
  [
    'another document',
    writeCompoundFile({ streams: [{ name: 'WordDocument', bytes: new Uint8Array(8) }] }),
    'no Excel',
  ],
  [
    'a newer one with a password',
    writeCompoundFile({ streams: [{ name: 'EncryptedPackage', bytes: new Uint8Array(8) }] }),
    'password',
  ],
  ['one cut off', workbookOf().slice(0, 700), 'damaged'],
  ['one of which little has come', workbookOf().slice(0, 20), 'cut off'],
])('%s is refused with a reason', (_, bytes, reason) => {
  expect(() => read(bytes)).toThrow(reason)
})
