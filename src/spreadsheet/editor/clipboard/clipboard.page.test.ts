/*
 * Checks what the spreadsheet editor makes of content from elsewhere. All tests but one hand
 * markup straight to the HTML readers and compare the cells, merges, pictures and widths that come
 * back, or the undefined that sends a paste on to its next form. The remaining one mounts two
 * editors on one shared transfer store and carries cells between them by a handle. What a test
 * mounts is noted in a shared list, which is emptied after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import type { AiContentTransferStore } from '@/core/ai'
import type { CellInput } from '../../session'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'
import { withPictureSizes } from './page-pictures'
import { readSpreadsheetHtmlTable, readSpreadsheetHtmlText } from './read-html-table'

const cleanups: (() => void)[] = []
// `splice(0)` takes the entries out while returning them, so a later test doesn't unmount the same
// editor again.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('the words below a picture stay free, however little a page says about its size', async () => {
  const picture = Object.assign(document.createElement('canvas'), { width: 900, height: 600 }).toDataURL()
  // A width alone fixes the height by the picture's proportions: 450 × 600 / 900 = 300. Without
  // any size the picture is expected at 320, less than its own 600.
  for (const [size, height] of [
    ['', 320],
    ['width="450"', 300],
  ] as const) {
    // `paste` takes the same two steps in this order: sizes are awaited first, because the reader
    // itself is synchronous.
    const html = await withPictureSizes(`<p><img src="${picture}" ${size}></p><p>end</p>`)
    const { cells, pictures } = readSpreadsheetHtmlTable(html)!
    // The comparison below is strict. With rows of 20 pixels, 'end' must have index 17 or more for
    // a height of 320 (17 × 20 = 340), and 16 or more for 300. If 'end' were lost, the index of -1
    // would fail as well.
    expect(pictures).toMatchObject([{ row: 0, height }])
    // In the lowest rows that people have.
    expect(cells.findIndex(([cell]) => cell!.value === 'end') * 20).toBeGreaterThan(height)
  }
})

test('a table of a web page keeps values, merges and looks, and the text around it', () => {
  const html = `<h2>Sales</h2>of <b>this</b> year<table><tr><td colspan="2" style="font-weight:bold;border:0 none;border-bottom:2px solid #ff0000">Total</td></tr>
    <tr><td>1.5</td><td><a href="https://a.test/">x</a><img src="data:image/png;base64,AA==" alt="Moon"></td></tr></table><ul><li>after</li></ul>
    <p><img src="data:image/png;base64,AA==" width="30" height="50" alt="Sun"></p><p>end</p>`
  const { cells, merges, pictures } = readSpreadsheetHtmlTable(html)!
  // `toMatchObject` wants arrays of the same length but ignores further properties, so `{}` proves
  // only that there is a cell. Text around the table is padded to its two columns. The Sun
  // picture, 50 pixels high, keeps rows 5 to 7 free, and 'end' follows in row 8.
  expect(cells).toMatchObject([
    [{ value: 'Sales', style: { font: { bold: true } } }, {}],
    [
      { value: 'of this year', richText: [{ text: 'of ' }, { text: 'this', font: { bold: true } }, { text: ' year' }] },
      {},
    ],
    [
      { value: 'Total', style: { font: { bold: true }, borders: { bottom: { style: 'medium', color: '#FF0000' } } } },
      {},
    ],
    [{ value: '1.5' }, { value: 'x', hyperlink: { target: 'https://a.test/' } }],
    [{ value: 'after' }, {}],
    [{}, {}],
    [{}, {}],
    [{}, {}],
    [{ value: 'end' }, {}],
  ])
  // Rows count from the top of the page, not of the table: the heading and the line of text put
  // its first row at 2.
  expect(merges).toEqual([{ row: 2, column: 0, rowSpan: 1, columnSpan: 2 }])
  expect(pictures).toMatchObject([
    { row: 3, column: 1, altText: 'Moon' },
    { row: 5, altText: 'Sun', width: 30, height: 50 },
  ])
  // A long title in the middle of its page would begin left of column A.
  const centred = 'style="text-align:center"'
  const titled = readSpreadsheetHtmlTable(`<p ${centred}>Title</p><table><tr><td ${centred}>1</td></tr></table>`)!
  expect(titled.cells.map(([cell]) => cell!.style?.horizontalAlignment)).toEqual([undefined, 'center'])
  // With neither a table nor a picture there is nothing to lay out as cells; `paste` then goes on
  // to images and plain text.
  expect(readSpreadsheetHtmlTable('<p>only text</p>')).toBeUndefined()
  // The rules stand inside comment marks within the style element and must still be read. The
  // class has to win over `td`, whose weight of 400 must leave the second cell without any `bold`.
  const styled = `<head><style><!--td {font-weight:400;} .xl65 {background:#FFFF00; font-weight:700;}--></style></head>
    <table><tr><td class=xl65>Sum</td><td>12</td></tr></table>`
  const [[sum, number]] = readSpreadsheetHtmlTable(styled)!.cells as [CellInput[]]
  expect(sum).toMatchObject({ value: 'Sum', style: { fill: '#FFFF00', font: { bold: true } } })
  expect([number!.value, number!.style?.font?.bold]).toEqual(['12', undefined])
  // Long words of a page break their lines in a wide column; those of a sheet have the sheet's own width.
  const long = `<tr><td>Fog</td><td>${'Wind '.repeat(30)}</td></tr>`
  const [web, sheet] = ['', '<col width="64">'].map((columns) =>
    readSpreadsheetHtmlTable(`<table>${columns}${long}</table>`),
  )
  expect(web).toMatchObject({ widths: [expect.any(Number), 300], cells: [[{}, { style: { wrapText: true } }]] })
  // Empty `widths` give `columnsFor` nothing to widen, so the columns of the target stay as they
  // are.
  expect(sheet).toMatchObject({ widths: [], cells: [[{}, { value: expect.stringContaining('Wind') }]] })
  const text = '<p style="color:red"><b>One</b></p><p style="color:#333333">and <i style="color:#0070C0">two</i></p>'
  // `toEqual` fails on properties that are too many, so this also shows that the red of the whole
  // first paragraph was dropped.
  expect(readSpreadsheetHtmlText(text, 'One\r\nand two')).toEqual([
    [{ value: 'One', style: { font: { bold: true } } }],
    [
      {
        value: 'and two',
        richText: [
          { text: 'and ', font: {} },
          // Only words that stand out from others have a colour of their own.
          { text: 'two', font: { italic: true, color: '#0070C0' } },
        ],
      },
    ],
  ])
  // A tab in the plain text means columns, which paragraphs can't tell. On undefined, `paste`
  // splits the plain text with `typedCells` instead.
  expect(readSpreadsheetHtmlText(text, 'One\tand two')).toBeUndefined()
  const list = '<p>Do:</p><ol start="3"><li><p>wash</p></li><li>dry<ul><li>well</li></ul></li></ol>'
  // Some editors wrap all of it up as one word.
  for (const whole of [list, `<b style="font-weight:normal">${list}</b>`]) {
    const rows = readSpreadsheetHtmlText(whole, 'Do:\n\nwash\ndry\nwell')!
    // The blank line of the plain text becomes a row without a value. Numbers count on from
    // `start`, and the nested bullet item comes without a mark.
    expect(rows.map(([cell]) => cell!.value)).toEqual(['Do:', undefined, '3. wash', '4. dry', 'well'])
  }
  const mail =
    '<p><b>Do:</b></p><p style="mso-list:l0 level1 lfo1"><span style="mso-list:Ignore">·<span>&nbsp;&nbsp; </span></span>wash</p>'
  // The bullet is in the plain text and in the markup, where its span is marked to be ignored; it
  // must not become part of the value.
  expect(readSpreadsheetHtmlText(mail, 'Do:\n· wash')!.map(([cell]) => cell!.value)).toEqual(['Do:', 'wash'])
  const code = readSpreadsheetHtmlTable(
    '<table><caption>Codes</caption><tr><td><pre>a\n  b</pre></td></tr><tr><td><ul><li>c<ul><li>d</ul></ul></td></tr></table>',
  )
  // Within a table cell a list stays in one cell, so here its items do keep bullets, one line
  // each.
  expect(code!.cells.map(([cell]) => cell!.value)).toEqual(['Codes', 'a\n  b', '• c\n• d'])
  const indented = readSpreadsheetHtmlTable('<h2>Hive<br>\n\tand bees</h2><table><tr><td>1</td></tr></table>')
  expect(indented!.cells[0]![0]!.value).toBe('Hive\nand bees')
})

test('cells of another spreadsheet keep the formats of their numbers, and texts that look like dates', () => {
  // `String.raw` keeps the backslashes for the style parser. There `\0022` is a quotation mark and
  // `\#` a plain #, so the second format becomes `"£"#,##0.0`.
  const html = String.raw`<style><!--td {mso-number-format:General;} .x1 {mso-number-format:"\@";}
    .x2 {color:red;mso-number-format:"\0022£\0022\#\,\#\#0\.0";}--></style><table><tr><td class=x1>1-2</td><td class=x2>£1,240.5</td>
    <td style='mso-number-format:"0\.0%"'>62.5%</td><td data-sheets-value='{"1":2,"2":"3-4"}'>3-4</td><td style='mso-number-format:"Short Date"'>03/10/2030</td></tr></table>`
  const [row] = readSpreadsheetHtmlTable(html)!.cells
  // The '@' matters later: `typedCell` returns such cells untouched, so 1-2 and 3-4 aren't read as
  // typed input. "Short Date" is a name and no format code, so none is given.
  expect(row!.map(({ style }) => style?.numberFormat)).toEqual(['@', '"£"#,##0.0', '0.0%', '@', undefined])
})

test('letters look as the page says around them, and equations stay in their lines', () => {
  const html = `<div style="font-family:Georgia"><ul><li>a</li></ul><table><tr><td align="right">b <code
    style="font-size:.8em">c</code></td></tr></table></div>`
  const { cells } = readSpreadsheetHtmlTable(html)!
  expect(cells).toMatchObject([
    [{ value: 'a', style: { font: { family: 'Georgia' } } }],
    [{ value: 'b c', style: { horizontalAlignment: 'right' } }],
  ])
  // `toMatchObject` would overlook an extra size, so the whole result is searched for one.
  expect(JSON.stringify(cells)).not.toContain('"size"')
  // 13.3333 pixels × 0.75 are 10 points.
  const sized = readSpreadsheetHtmlTable('<table><tr><td style="font-size:13.3333px">of 10 points</td></tr></table>')!
  expect(sized.cells).toMatchObject([[{ style: { font: { size: 10 } } }]])
  const labelled = readSpreadsheetHtmlTable('<table><tr><td><b>Lake</b><div>from the north</div></td></tr></table>')!
  expect(labelled.cells).toMatchObject([[{ value: 'Lake\nfrom the north' }]])
  const nested = readSpreadsheetHtmlTable(
    '<table><tr><td><p><b>Lock</b></p><table> <tr> <td><p><b>Day </b></p></td> <td><p>open</p></td> </tr> </table></td></tr></table>',
  )!
  // The line break between the inner paragraphs joins the bold run, while the blanks between the
  // tags of the inner table leave no trace.
  expect(nested.cells[0]![0]!.richText!.map(({ text, font }) => [text, font?.bold])).toEqual([
    ['Lock\nDay ', true],
    ['open', undefined],
  ])
  const formula = '<p>So <math><mi>y</mi><mo>=</mo><mn>2</mn></math></p><p>is</p>'
  // The plain text breaks the equation into lines of its own, five in all; the two paragraphs
  // decide the rows.
  const lines = readSpreadsheetHtmlText(formula, 'So \ny\n=\n2\nis')!
  expect(lines.map(([cell]) => cell!.value)).toEqual(['So y=2', 'is'])
  const own = '<p>So <span data-vornhall-equation="a^{2}">a²</span></p>'
  // The plain text has the equation's source, but the cell gets what the page shows.
  expect(readSpreadsheetHtmlText(own, 'So a^{2}')).toEqual([[{ value: 'So a²' }]])
})

test('connected applications carry cells from one workbook to another', async () => {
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
    // Registered before the wait, so that an editor that never gets ready is unmounted too.
    cleanups.push(() => editor.unmount())
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    const run = async (command: object, baseRevision?: number) =>
      (await editor.vm.executeCommands([command as never], { baseRevision })) as {
        readonly noop: boolean
        readonly values: readonly Record<string, unknown>[]
      }
    // Asks for the workbook at each call, so that it shows what the last command left.
    const value = (address: string) => editor.vm.getWorkbook()!.worksheets[0]!.cells[address]
    return { editor, run, value }
  }
  // This one is read-only: capturing must work all the same, while the insertion at the end is
  // refused.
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
  // The revision is still 0. That the same insertion succeeds with 0 afterwards shows that the
  // refused one changed nothing.
  await expect(to.run(insert, 7)).rejects.toMatchObject({ code: 'RevisionConflict' })
  // The tests before have typed: nothing comes in until somebody who writes has paused.
  const inserted = await vi.waitFor(() => to.run(insert, 0), { timeout: 60_000, interval: 500 })
  expect(inserted).toMatchObject({ noop: false, values: [{ inserted: true }] })
  expect(to.value('B4')).toMatchObject({ value: 'Tea', style: { font: { bold: true } } })
  // From A1 to B4 everything moves one column right and three rows down: `=B1*2` in C1 becomes
  // `=C4*2` in D4, and 3 × 2 is 6.
  expect(to.value('D4')).toMatchObject({ formula: '=C4*2', cachedValue: 6 })
  await expect(from.run(insert, 0)).rejects.toMatchObject({ code: 'ReadOnly' })
})

test('black letters of a page are left to the cell that they come to, unless they bring their ground', () => {
  const cells = ['color:#000000', 'color:#000000;background-color:#FFFFFF'].map((css) => `<td style="${css}">a</td>`)
  const styles = readSpreadsheetHtmlTable(`<table><tr>${cells.join('')}</tr></table>`)!.cells[0]!
  expect(styles.map(({ style }) => style?.font?.color)).toEqual([undefined, '#000000'])
})
