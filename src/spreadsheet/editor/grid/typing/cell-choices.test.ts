/*
 * Takes the second entry of a cell's list, enters it and checks that the cell then holds the value
 * itself while it shows the text that was offered.
 */
import { expect, test } from 'vitest'
import { parseCellAddress } from '../../../session'
import { sessionOf } from '../../../session/session.fixture'
import { choicesAt } from './cell-choices'

const dated = (value: number) => ({ value, style: { numberFormat: 'dd/mm/yyyy' } })

// A format of the cell's own wins: 46297 is offered as 2026, yet entered whole. Only words of the
// rule are read as if typed, so 20% becomes 0.2 while the 007 of a cell stays text.
test.each([
  ['dates of cells', '$A$1:$A$2', {}, '02/10/2026', 46297],
  ['dates in a cell with a format of its own', '$A$1:$A$2', { numberFormat: 'yyyy' }, '2026', 46297],
  ['percentages of the rule itself', '"5%, 20%"', {}, '20%', 0.2],
  ['numbers that cells hold as texts', '$B$1:$B$2', {}, '007', '007'],
  ['truth values', '$C$1:$C$2', {}, 'TRUE', true],
])('of %s, the chosen one is entered as what it is', (_, formula1, style, text, value) => {
  const session = sessionOf(
    { A1: dated(46296), A2: dated(46297), B1: '006', B2: '007', C1: false, C2: true, E1: { style } },
    { dataValidations: [{ id: 'v1', ranges: ['E1'], type: 'list', formula1 }] },
  )
  const { workbook } = session.getSnapshot()
  const editability = session.view.getCellEditability('sheet-1', 'E1')
  // `false` is not dropped as empty, so TRUE comes second.
  const chosen = choicesAt(workbook, workbook.worksheets[0]!, parseCellAddress('E1'), editability)[1]!
  expect(chosen.text).toBe(text)
  const set = { type: 'cell.set', sheet: 'sheet-1', address: 'E1', validateInput: true } as const
  session.apply({ actions: [{ ...set, cell: chosen.content }] })
  expect(session.view.getCellValue('sheet-1', 'E1')).toBe(value)
  expect(session.view.formatCellDisplay('sheet-1', 'E1')).toBe(text)
})
