import { cellStyleAt } from '@/spreadsheet/session/model'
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
    for (const one of [workbook, OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)]) {
      const { model } = one.introduce()
      const fillAt = (address: string) =>
        cellStyleAt(model, model.worksheets[0]!, Number(address[1]) - 1, address.charCodeAt(0) - 65)?.fill
      const plain = ['E3', 'E4', 'A6', 'B6'].filter((address) => fillAt(address) === undefined)
      expect(plain).toEqual(cleared)
    }
  }
})
