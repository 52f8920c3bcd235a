import { expect, test } from 'vitest'
import { readSpreadsheetHtmlTable } from './read-html-table'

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
