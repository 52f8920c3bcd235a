/*
 * Checks how cell looks and row heights come out after edits that format, clear, copy, insert,
 * restyle or autofit. Each test builds a small workbook from an address-to-value map, sends
 * actions through `change`, then takes a model from `introduce()` and reads it with `cellStyleAt`
 * or `rowHeights`. Actions apply in the order given, so a format listed first is already in place
 * when a later write lands. Addresses in actions are A1 style, while row and column indices count
 * from zero.
 */
import { type CellStyle, cellStyleAt } from '@/spreadsheet/session/model'
import { expect, test } from 'vitest'
import { OpenWorkbook } from '../open-workbook'
import { change, CLOCK, workbookOf } from '../workbook.fixture'

const sheet = 'sheet-1'
const yellow = { fill: '#FFFF00' }

test.each([
  ['an empty cell', 'E3', ['E3']],
  ['a cell with content', 'E4', ['E4']],
  ['a cell of a filled row', 'B6', ['B6']],
  ['the column', 'E1:E1048576', ['E3', 'E4']],
  ['the row', 'A6:XFD6', ['A6', 'B6']],
  ['the sheet', 'A1:XFD1048576', ['E3', 'E4', 'A6', 'B6']],
])('%s of a filled column or row loses its colour, and is without it in the file', (_, range, cleared) => {
  for (const applyTo of ['fill', 'formats'] as const) {
    const workbook = workbookOf({ A1: 1, E4: 'x' })
    const filled = ['E1:E1048576', 'A6:XFD6']
    change(workbook, ...filled.map((one) => ({ type: 'range.format', sheet, range: one, style: yellow }) as const))
    change(workbook, { type: 'range.clear', sheet, range, applyTo })
    // The second pass saves the workbook and opens the bytes again, so a fill that vanished only
    // in memory would still fail.
    for (const one of [workbook, OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)]) {
      const { model } = one.introduce()
      const fillAt = (address: string) =>
        cellStyleAt(model, model.worksheets[0]!, Number(address[1]) - 1, address.charCodeAt(0) - 65)?.fill
      const plain = ['E3', 'E4', 'A6', 'B6'].filter((address) => fillAt(address) === undefined)
      expect(plain).toEqual(cleared)
    }
  }
})

test.each([
  ['E1:E1048576', 'A6:XFD6'],
  ['A6:XFD6', 'E1:E1048576'],
])('an empty cell where %s and then %s get a look has both looks', (...ranges) => {
  const workbook = workbookOf({ A1: 1 })
  const looks = [{ numberFormat: '0.00' }, { font: { bold: true } }]
  const all = { type: 'range.format', sheet, range: 'A1:XFD1048576', style: { font: { italic: true } } } as const
  // Looks go by position, not by range: the first range gets the number format and the second gets
  // bold, whichever of them is the column.
  change(workbook, all, ...ranges.map((range, at) => ({ ...all, range, style: looks[at]! })))
  const { model } = workbook.introduce()
  const styleAt = (row: number, column: number) => cellStyleAt(model, model.worksheets[0]!, row, column)
  // Row 5, column 4 is E6, where the two ranges cross; it must also keep the italic set on the
  // whole sheet.
  expect(styleAt(5, 4)).toMatchObject({ numberFormat: '0.00', font: { bold: true, italic: true } })
  // I6 lies only in the row and E9 only in the column. Which look each has depends on the order,
  // so only the shared italic is checked.
  expect([styleAt(5, 8), styleAt(8, 4)]).toMatchObject([{ font: { italic: true } }, { font: { italic: true } }])
})

test('rows that are inserted or copied have the height that somebody gave their neighbours or originals', () => {
  const workbook = workbookOf({ A1: 'Day', A2: 1, A3: 2, A8: 3 })
  change(
    workbook,
    { type: 'row.height.set', sheet, index: 1, count: 2, size: 40 },
    { type: 'row.insert', sheet, index: 2, count: 1 },
    {
      type: 'range.copy',
      sourceSheet: sheet,
      sourceRange: 'A4:Z5',
      targetSheet: sheet,
      targetRange: 'A11',
    },
  )
  // Indices 1 and 2 are set to 40; the insert at 2 takes that height and pushes the old row 2 to
  // 3. Copying indices 3 and 4 to 10 and 11 carries 40 to 10 only, since row 4 has no height of
  // its own.
  expect(workbook.introduce().model.worksheets[0]!.rowHeights).toEqual({ 1: 40, 2: 40, 3: 40, 10: 40 })
})

const copy = {
  type: 'range.copy',
  sourceSheet: sheet,
  sourceRange: 'A1',
  targetSheet: sheet,
  targetRange: 'E3',
} as const
test.each([
  ['copied as a value', { ...copy, mode: 'values' }],
  ['copied as a formula', { ...copy, mode: 'formulas' }],
  ['added', { ...copy, mode: 'values', operation: 'add' }],
  ['added as a whole cell', { ...copy, mode: 'all', operation: 'add' }],
  ['written', { type: 'range.setCells', sheet, range: 'E3', cells: [[{ value: 1 }]] }],
] as const)('a number that is %s into an empty cell of a formatted column looks like the others', (_, action) => {
  const workbook = workbookOf({ A1: 1 })
  change(workbook, { type: 'range.format', sheet, range: 'E1:E1048576', style: { numberFormat: '"£"0.00' } }, action)
  const { model } = workbook.introduce()
  expect(cellStyleAt(model, model.worksheets[0]!, 2, 4)?.numberFormat).toBe('"£"0.00')
})

test.each([
  ['below whole pounds', '"£"#,##0', 40, 9.5, '"£"#,##0.00'],
  ['below whole percentages', '0%', 0.07, 0.095, '0.00%'],
  ['that is whole', '"£"#,##0', 40, 9, '"£"#,##0'],
  ['below pounds that are rounded already', '"£"#,##0', 40.2, 9.5, '"£"#,##0'],
  ['below whole thousands', '#,##0,', 4000, 9.5, '#,##0,'],
] as const)('a number %s is seen as it was typed or copied elsewhere', (_, numberFormat, above, value, expected) => {
  const style = { font: { bold: true } }
  for (const write of [
    { type: 'cell.set', sheet, address: 'A3', cell: { value }, validateInput: true },
    { type: 'range.setCells', sheet, range: 'A3', cells: [[{ value, style }]], options: { sourceStart: 'A1' } },
  ] as const) {
    const workbook = workbookOf({ A1: 'Cost', A2: above })
    change(workbook, { type: 'range.format', sheet, range: 'A2:A3', style: { numberFormat } }, write)
    const { model } = workbook.introduce()
    expect(cellStyleAt(model, model.worksheets[0]!, 2, 0)?.numberFormat).toBe(expected)
  }
})

test('a cell style that is saved without its fill takes the fill from its cells', () => {
  const workbook = workbookOf({ A1: 'Done' })
  const save = (style: CellStyle) => ({ type: 'cellStyle.upsert', style: { name: 'Done', style } }) as const
  const styleOf = () => {
    const { model } = workbook.introduce()
    return cellStyleAt(model, model.worksheets[0]!, 0, 0)
  }
  change(workbook, save({ fill: '#C6EFCE', font: { bold: true } }))
  change(workbook, { type: 'range.cellStyle.apply', sheet, range: 'A1', name: 'Done' })
  expect(styleOf()).toMatchObject({ fill: '#C6EFCE', font: { bold: true } })
  // Saving under the same name replaces the style instead of merging it, and A1 follows without
  // the style being applied again.
  change(workbook, save({ font: { bold: true } }))
  expect(styleOf()).toMatchObject({ font: { bold: true } })
  expect(styleOf()?.fill).toBeUndefined()
})

test('a row grows for a heading that stands upright, and shrinks when it lies again', () => {
  const workbook = workbookOf({ A1: 'Quarterly results' })
  const heightAfter = (textRotation: number) => {
    const style = { textRotation }
    change(
      workbook,
      { type: 'range.format', sheet, range: 'A1', style },
      { type: 'row.autofit', sheet, index: 0, count: 1 },
    )
    // A row with no recorded height counts as 0.
    return workbook.introduce().model.worksheets[0]!.rowHeights[0] ?? 0
  }
  const height = heightAfter(90)
  expect(height).toBeGreaterThan(75)
  // Formatting without `row.autofit` must leave the height exactly as it was; the next
  // `heightAfter` call measures again.
  change(workbook, { type: 'range.format', sheet, range: 'A1', style: { font: { size: 13 } } })
  expect(workbook.introduce().model.worksheets[0]!.rowHeights[0]).toBe(height)
  expect(heightAfter(0)).toBeLessThan(25)
})
