import { expect, test } from 'vitest'
import { cellsOfHtmlTable } from './office-table'

test('a table of a spreadsheet keeps its colours, emphasis and merged cells', () => {
  const html = `<html><head><style><!--
    td { color: black; font-weight: 400; border: none }
    .x1 { background: #FFC000; font-weight: 700; text-align: center; border: .5pt solid windowtext;
      font-family: Calibri; font-size: 11pt }
  --></style></head><body><table>
    <tr><td class=x1 colspan=2>Total</td></tr>
    <tr><td>a<br>b</td><td style="color: red"><i>5</i></td></tr></table></body></html>`
  const page = new DOMParser().parseFromString(html, 'text/html')
  const [total, covered, plain, red] = cellsOfHtmlTable(page.querySelector('table')!).flat()
  expect(total).toMatchObject({
    colSpan: 2,
    fill: '#FFC000',
    text: [
      { align: 'ctr', runs: [{ text: 'Total', bold: true, color: '#000000', fontFamily: 'Calibri', fontSize: 11 }] },
    ],
    borders: { top: { color: '#000000' } },
  })
  expect(covered).toEqual({})
  expect(plain).toEqual({ text: [{ runs: [{ text: 'a\nb' }] }] })
  expect(red).toEqual({ text: [{ runs: [{ text: '5', color: '#FF0000', italic: true }] }] })
})
