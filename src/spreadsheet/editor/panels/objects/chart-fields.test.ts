import { expect, test } from 'vitest'
import { formatRangeAddress, parseRangeAddress } from '../../../session'
import { sessionOf } from '../../../session/session.fixture'
import { chartSources, guessChartHeaders } from './chart-fields'

const cells = { A1: 'Name', B1: 'Tea', C1: 'Sum', A2: 'Ann', B2: 1, C2: 3, A3: 'Bob', B3: 2, C3: 5 }

test.each([
  ['A1:A3 C1:C3', 'A1:A3 C1:C3', true, true],
  ['A2:A3 C2:C3', 'A2:A3 C2:C3', false, true],
  ['A1:C1 A3:C3', 'A1:C1 A3:C3', true, true],
  ['A1:A1048576 C1:C1048576', 'A1:A3 C1:C3', true, true],
  // These don't fit together.
  ['A1:A3 C1:C2', 'A1:C3', true, true],
])('a chart of %s takes %s', (selected, taken, firstRowAsHeaders, firstColumnAsCategories) => {
  const sheet = sessionOf(cells).getSnapshot().workbook.worksheets[0]!
  const sources = chartSources(sheet, selected.split(' ').map(parseRangeAddress), parseRangeAddress('A1:C3'))
  expect(sources.map(formatRangeAddress).join(' ')).toBe(taken)
  expect(guessChartHeaders(sheet, sources)).toEqual({ firstRowAsHeaders, firstColumnAsCategories })
})
