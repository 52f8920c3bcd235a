/*
 * Checks what is left of a workbook after it was saved as a file and opened again. The tests build
 * a workbook from a few cells, apply actions to it with change, and mostly pass it through reopen,
 * which saves and opens it in one go. Some compare whole models with comparable, others unzip the
 * saved bytes and look into single parts, since a model doesn't tell how something is written.
 * Where a test reopens before its first action, the action meets a workbook that comes from a file
 * rather than one just made.
 */
import { cellStyleAt, type SpreadsheetAction } from '@/spreadsheet/session/model'
import { readZip } from '@/ooxml'
import { expect, test } from 'vitest'
import { OpenWorkbook } from '../open-workbook'
import { type Cells, cellsOf, change, CLOCK, valuesOf, workbookOf } from '../workbook.fixture'

/**
 * Id of the first sheet, which actions ask for; formulas use its name, Sheet1, instead. Sheets
 * that are added later are numbered on, so a sheet.add is followed up as sheet-2 and a duplicate
 * after it as sheet-3.
 */
const sheet = 'sheet-1'
/**
 * Small on purpose, but with a text, a number, a formula and a styled date among them. A1:B3 has
 * headings in its first row, so the same block can serve as a table, a filter range and the source
 * of a chart.
 */
const cells: Cells = {
  A1: 'Name',
  B1: 'Count',
  A2: 'a',
  B2: 3,
  A3: 'b',
  B3: 5,
  C2: '=B2*2',
  D1: { value: 45000, style: { numberFormat: 'yyyy-mm-dd', fill: '#FFEE00', font: { bold: true, size: 14 } } },
}

/** The record without what a file can't keep as it is, and with what stands for absent settings. */
function comparable(workbook: OpenWorkbook): unknown {
  // Picks the parts of the model that have to come back; whatever isn't named here is not
  // compared, so a new part of the model needs to be added to both this line and the text below.
  const { worksheets, definedNames, cellStyles, theme, protection, locale, calculation } = workbook.introduce().model
  const usual = { defaultRowHeight: 21, defaultColumnWidth: 15.29, showRowColHeaders: true }
  // The defaults come first in the spread, so a sheet's own settings win over them. A sheet that
  // leaves out its default row height thus equals one that was read back with 21 written out.
  const sheets = worksheets.map((one) => ({ ...usual, ...one }))
  // Going through JSON drops properties that are undefined, so a setting that is absent equals one
  // that is present without a value.
  const text = JSON.stringify({ sheets, definedNames, cellStyles, theme, protection, locale, calculation })
  const left = ['id', 'colorSource', 'fontScheme', 'rowCount', 'columnCount']
  // A reviver that returns undefined removes the property. It is called for every level, so an id
  // is left out of comments, drawings and rules just as it is of sheets.
  return JSON.parse(text, (name, value) => (left.includes(name) ? undefined : value))
}

/**
 * The clock is passed in, so that formulas that depend on the date give the same results on every
 * run.
 */
const reopen = (workbook: OpenWorkbook) => OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)

// Each case is a name and the actions that are applied before saving; the empty list of the first
// one tests the cells alone. The actions of a case run in order and may build on each other: the
// reply in the comments case names as its parent the id that ends in 7, which belongs to the
// comment added with commentId 7 just before, and the sheets case hides sheet-2 and moves sheet-3,
// which its first two actions have made.
test.each<[string, SpreadsheetAction[]]>([
  ['cells of all kinds', []],
  ['texts that need care', [{ type: 'cell.set', sheet, address: 'A9', cell: { value: ' <a> & "b"\n_x0041_\u0007 ' } }]],
  [
    'a table whose heading needs care',
    [
      { type: 'cell.set', sheet, address: 'B1', cell: { value: 'Co\u0007unt\nof "all" _x0041_' } },
      { type: 'table.create', sheet, range: 'A1:B3', options: { name: 'People' } },
    ],
  ],
  [
    'formatted texts',
    [
      {
        type: 'cell.richText.set',
        sheet,
        address: 'A9',
        runs: [{ text: 'plain ' }, { text: 'bold', font: { bold: true, color: '#FF0000' } }],
      },
    ],
  ],
  [
    'a style in a colour of its own',
    [{ type: 'cellStyle.upsert', style: { name: 'Warning', style: { font: { color: '#FF0000' } } } }],
  ],
  ['spilling formulas', [{ type: 'cell.set', sheet, address: 'F1', cell: { formula: '=SEQUENCE(3)' } }]],
  [
    'links and notes',
    [
      {
        type: 'hyperlink.set',
        sheet,
        address: 'A2',
        hyperlink: { target: 'https://example.org/?a=1&b=2', tooltip: 'Tip' },
      },
      { type: 'hyperlink.set', sheet, address: 'A3', hyperlink: { location: 'Sheet1!B2' } },
      { type: 'note.set', sheet, address: 'B2', note: 'First\nsecond' },
    ],
  ],
  [
    'comments',
    [
      { type: 'comment.add', sheet, address: 'B3', text: 'Why?', author: { id: 'u1', name: 'Ann' }, commentId: 7 },
      {
        type: 'comment.add',
        sheet,
        address: 'B3',
        text: 'So.',
        author: { id: 'u2', name: 'Ben' },
        parentId: '{00000000-0000-0000-0000-000000000007}',
      },
    ],
  ],
  [
    'sizes, hidden rows, outline and frozen panes',
    [
      { type: 'row.height.set', sheet, index: 1, count: 2, size: 33 },
      { type: 'column.width.set', sheet, index: 0, count: 1, size: 20 },
      { type: 'row.visibility.set', sheet, index: 4, count: 1, hidden: true },
      { type: 'row.outline.group', sheet, index: 5, count: 2 },
      { type: 'column.outline.group', sheet, index: 3, count: 1 },
      { type: 'sheet.freezePanes.set', sheet, rows: 1, columns: 2 },
    ],
  ],
  [
    'merges, borders, whole columns and rows',
    [
      { type: 'range.merge', sheet, range: 'F5:G6' },
      {
        type: 'range.borders',
        sheet,
        range: 'A1:B3',
        options: { preset: 'outside', style: 'thick', color: '#112233' },
      },
      { type: 'range.format', sheet, range: 'E1:E1048576', style: { horizontalAlignment: 'center', wrapText: true } },
      { type: 'range.format', sheet, range: 'A4:XFD4', style: { numberFormat: '0.00' } },
    ],
  ],
  [
    'cells without the look of their column or row',
    [
      { type: 'range.format', sheet, range: 'E1:E1048576', style: { fill: '#FFFF00' } },
      { type: 'range.format', sheet, range: 'A6:XFD6', style: { fill: '#FFFF00' } },
      { type: 'range.clear', sheet, range: 'E3:F6', applyTo: 'formats' },
    ],
  ],
  [
    'filters',
    [
      {
        type: 'filter.apply',
        sheet,
        range: 'A1:B3',
        column: 1,
        criteria: { conditions: [{ operator: 'greaterThan', value: 4 }] },
      },
    ],
  ],
  [
    'filters by value',
    [{ type: 'filter.apply', sheet, range: 'A1:B3', column: 0, criteria: { values: ['a'], includeBlanks: true } }],
  ],
  [
    'tables',
    [
      { type: 'table.create', sheet, range: 'A1:B3', options: { name: 'Stock' } },
      { type: 'cell.set', sheet, address: 'F1', cell: { formula: '=SUM(Stock[Count])' } },
      { type: 'table.style.set', table: 'Stock', showRowStripes: false, showFirstColumn: true },
    ],
  ],
  [
    'rules',
    [
      {
        type: 'dataValidation.set',
        sheet,
        ranges: ['B2:B9'],
        validation: { type: 'whole', operator: 'between', formula1: '1', formula2: '10', error: 'No!' },
      },
      {
        type: 'conditionalFormatting.add',
        sheet,
        ranges: ['B2:B3'],
        rule: { type: 'expression', formula: '=B2>4', style: { fill: '#00FF00' } },
      },
      {
        type: 'conditionalFormatting.add',
        sheet,
        ranges: ['B2:B3'],
        rule: { type: 'containsText', text: 'x', style: { font: { bold: true } } },
      },
      {
        type: 'conditionalFormatting.add',
        sheet,
        ranges: ['B2:B3'],
        rule: {
          type: 'iconSet',
          name: '3Stars',
          thresholds: [0, 33, 67].map((value) => ({ type: 'percent', value })),
          reverse: true,
          showValue: false,
        },
      },
    ],
  ],
  [
    'page setup',
    [
      { type: 'page.setup.set', sheet, setup: { orientation: 'landscape', paperSize: 9, scale: 80 } },
      {
        type: 'page.margins.set',
        sheet,
        margins: { top: 1, bottom: 1, left: 0.5, right: 0.5, header: 0.3, footer: 0.3 },
      },
      { type: 'headerFooter.set', sheet, value: { oddHeader: '&CTitle & more' } },
      { type: 'print.area.set', sheet, ranges: ['A1:B3', 'D1:D3'] },
      { type: 'print.titles.set', sheet, rows: '1:1', columns: 'A:B' },
      { type: 'pageBreaks.set', sheet, axis: 'row', breaks: [4, 8] },
    ],
  ],
  [
    'names, calculation and protection',
    [
      { type: 'name.define', name: 'Rate', formula: '=Sheet1!$B$2' },
      { type: 'name.define', name: 'Local', formula: '=1+1', scopeSheetId: sheet },
      { type: 'calculation.set', settings: { mode: 'manual', iterate: true, maxIterations: 50 } },
      { type: 'protection.sheet.set', sheet, options: { sort: false } },
      { type: 'protection.workbook.set', options: { lockStructure: true } },
      { type: 'locale.set', settings: { locale: 'de-DE', currency: 'EUR', formulaArgumentSeparator: ';' } },
    ],
  ],
  [
    'charts',
    [
      {
        type: 'chart.create',
        sheet,
        range: 'A1:B3',
        options: { type: 'column', title: 'Stock & more', anchor: { row: 5, column: 1, width: 400, height: 200 } },
      },
      {
        type: 'chart.create',
        sheet,
        range: 'A1:B3',
        options: { type: 'line', smooth: true, legend: { visible: false }, categoryAxisTitle: 'Name' },
      },
      { type: 'chart.create', sheet, range: 'A1:B3', options: { type: 'pie', showDataLabels: true } },
    ],
  ],
  [
    'pictures and shapes',
    [
      {
        type: 'drawing.image.add',
        sheet,
        data: 'data:image/png;base64,iVBORw0KGgo=',
        options: { name: 'Dot', altText: 'A <dot>' },
      },
      {
        type: 'drawing.shape.add',
        sheet,
        options: {
          shapeType: 'roundedRectangle',
          text: 'Two\nlines',
          anchor: { row: 3, column: 2, width: 150, height: 60 },
          style: {
            fill: '#FF0000',
            lineColor: '#00FF00',
            lineWidth: 2,
            fontSize: 12,
            textColor: '#112233',
            rotation: 30,
          },
        },
      },
      {
        type: 'drawing.shape.add',
        sheet,
        options: {
          shapeType: 'rectangle',
          text: 'Note',
          anchor: { row: 8, column: 2, width: 150, height: 60 },
          style: {
            fill: '#FFFFFF',
            lineColor: '#000000',
            lineWidth: 1,
            fontSize: 10,
            fontFamily: 'Lucida & Co',
            textColor: '#112233',
            textAlign: 'right',
            verticalAlign: 'top',
          },
        },
      },
    ],
  ],
  [
    'sheets',
    [
      { type: 'sheet.add' },
      { type: 'sheet.duplicate', sheet },
      { type: 'sheet.rename', sheet, name: "It's new" },
      { type: 'sheet.tabColor.set', sheet, color: '#ABCDEF' },
      { type: 'sheet.visibility.set', sheet: 'sheet-2', visibility: 'hidden' },
      { type: 'sheet.reorder', sheet: 'sheet-3', index: 0 },
    ],
  ],
])('a file keeps %s', (_, actions) => {
  // The workbook is taken through a file first, so that the actions change one that was opened.
  // What they add must then fit in with the parts that are already there.
  const workbook = reopen(workbookOf(cells))
  if (actions.length) change(workbook, ...actions)
  const again = reopen(workbook)
  // Both sides are models, before and after the file, so a case needs no expected values of its
  // own.
  expect(comparable(again)).toEqual(comparable(workbook))
  // What was read back can be changed and saved again.
  change(again, { type: 'row.insert', sheet, index: 0, count: 1 })
  // The inserted row moves all that lies on the sheet down by one, so references of every kind
  // have to be written anew. Without a change the second round would prove little, since an
  // unchanged workbook is saved with the bytes it was opened from.
  expect(comparable(reopen(again))).toEqual(comparable(again))
})

test('results that had no room fill their cells once they have it, also after opening', () => {
  // SEQUENCE(3) needs A1:A3, but A3 is taken, so A1 shows #SPILL! and the sum over its results
  // takes on the same error.
  const workbook = reopen(workbookOf({ A1: '=SEQUENCE(3)', A3: 'in the way', B1: '=SUM(A1#)' }))
  expect(valuesOf(workbook)).toEqual({ A1: '#SPILL!', A3: 'in the way', B1: '#SPILL!' })
  // Clearing A3 makes room without touching the formula itself. A1 then spills 1, 2 and 3, and B1
  // adds them up to 6, although the workbook was opened with errors in both cells.
  change(workbook, { type: 'range.clear', sheet, range: 'A3', applyTo: 'contents' })
  expect(valuesOf(workbook)).toEqual({ A1: 1, A2: 2, A3: 3, B1: 6 })
})

test('a circle counts as 0 in files, but its pasted value stays an error', () => {
  // The formula refers to its own cell, so it has no result that could be worked out.
  const workbook = workbookOf({ A1: '=A1+1' })
  const copied = { sourceSheet: 'sheet-1', sourceRange: 'A1', targetSheet: 'sheet-1', targetRange: 'B1' }
  // Copying in the mode for values puts the result into B1 instead of the formula. That result is
  // an error in a plain cell, which has to come back as #VALUE!, while A1 itself is read back as
  // 0.
  change(workbook, { type: 'range.copy', ...copied, mode: 'values' })
  expect(valuesOf(OpenWorkbook.open(workbook.save(), CLOCK))).toEqual({ A1: 0, B1: '#VALUE!' })
})

test('Arabic lines of a shape run from right to left', () => {
  const workbook = reopen(workbookOf({}))
  // The second line holds Arabic and Latin letters along with brackets, so it shows that a mixed
  // line that starts in Arabic counts as one from right to left.
  change(workbook, { type: 'drawing.shape.add', sheet, options: { text: 'Hot!\nساخن (Hot)!' } })
  const drawing = new TextDecoder().decode(readZip(workbook.save()).get('xl/drawings/drawing1.xml')!.bytes())
  // Each line is a paragraph with properties of its own. The direction is set for the second one
  // alone, and both stay centred.
  expect(drawing.match(/<a:pPr[^>]*>/g)).toEqual(['<a:pPr algn="ctr"/>', '<a:pPr algn="ctr" rtl="1"/>'])
})

test('a sheet tells how deep its rows and columns are grouped, for the buttons of other programs', () => {
  const workbook = reopen(workbookOf(cells))
  // A function rather than a value, since it has to save the workbook anew each time to see the
  // state after the latest change.
  const format = () =>
    /<sheetFormatPr[^>]*>/.exec(
      new TextDecoder().decode(readZip(workbook.save()).get('xl/worksheets/sheet1.xml')!.bytes()),
    )![0]
  // Taken before anything is grouped, so the later checks can name what is added to the element
  // without repeating the rest of it.
  const usual = format()
  const rows = { type: 'row.outline.group', sheet, index: 1, count: 1 } as const
  // The same action is applied twice to the row, which puts it two levels deep, while the column
  // is grouped once. Hence the 2 and the 1 in the element.
  change(workbook, rows, rows, { type: 'column.outline.group', sheet, index: 3, count: 1 })
  expect(format()).toBe(usual.replace('/>', ' outlineLevelRow="2" outlineLevelCol="1"/>'))
  // The row at index 1 and the column at index 3 are the ones that were grouped. With them gone no
  // level is left, and both attributes have to disappear rather than stay at their old depth.
  change(
    workbook,
    { type: 'row.delete', sheet, index: 1, count: 1 },
    { type: 'column.delete', sheet, index: 3, count: 1 },
  )
  expect(format()).toBe(usual)
})

test('an unchanged workbook is saved as it was opened', () => {
  const bytes = workbookOf(cells).save()
  const workbook = OpenWorkbook.open(new Uint8Array(bytes), CLOCK)
  // Equal bytes, not just equal content: opening and saving alone must not pack or reorder
  // anything differently.
  expect(workbook.save()).toEqual(bytes)
  change(workbook, { type: 'cell.set', sheet, address: 'A1', cell: { value: 'x' } })
  const old = readZip(bytes)
  // Lists the parts whose content differs from before. The lookup expects each part to have been
  // in the old file too, so a part that was newly added would make the test fail here.
  const names = [...readZip(workbook.save())]
    .filter(([name, entry]) => !isSame(entry.bytes(), old.get(name)!.bytes()))
    .map(([name]) => name)
  // A1 held the text Name and now holds x, so the list of shared texts changes along with the
  // sheet. All other parts must keep their content to the byte.
  expect(names).toEqual(['xl/worksheets/sheet1.xml', 'xl/sharedStrings.xml'])
  // Undoing the one change has to lead back to the very bytes that were opened, not to a newly
  // written file that says the same.
  workbook.undo()
  expect(workbook.save()).toEqual(bytes)
})

test('rows of new sheets get the height that their texts need, which the grid measures again after opening', () => {
  const wrapText = { wrapText: true }
  const title = { value: 'Title', style: { font: { size: 36 } } }
  const text = 'A text that takes several lines in its column'
  // Four rows for four cases: a large font, a plain text that needs no height of its own, a long
  // text that wraps, and a large font again whose row is then set to a height by hand.
  const workbook = workbookOf({ A1: title, A2: 'x', A3: { value: text, style: wrapText }, A4: title })
  change(workbook, { type: 'row.height.set', sheet, index: 3, count: 1, size: 10 })
  const heights = () => {
    const part = new TextDecoder().decode(readZip(workbook.save()).get('xl/worksheets/sheet1.xml')!.bytes())
    // Matches rows where the height directly follows the number, so rows without one are left out.
    // The file counts rows from 1 and the model from 0, so the row with r="1" becomes key 0.
    return Object.fromEntries(
      Array.from(part.matchAll(/<row r="(\d+)" ht="([^"]+)/g), (row) => [+row[1]! - 1, +row[2]!]),
    )
  }
  // Row 3 keeps the 10 that was set, although its title needs 45.75 like the one in row 0. The
  // height of the wrapped text may be off by less than 5, which is what a precision of -1 allows,
  // since it depends on how the text is measured.
  expect(heights()).toEqual({ 0: 45.75, 2: expect.closeTo(62, -1), 3: 10 })
  // Heights that were worked out for the file don't come back as if a user had set them; just the
  // one set by hand does.
  expect(reopen(workbook).introduce().model.worksheets[0]!.rowHeights).toEqual({ 3: 10 })
  change(workbook, { type: 'column.width.set', sheet, index: 0, count: 1, size: 80 })
  // In a column 80 wide the text fits on one line, so its row needs no height any more. That shows
  // heights are worked out at each saving and not kept from the last one.
  expect(heights()).toEqual({ 0: 45.75, 3: 10 })
})

test('sparklines follow their cells, on copies of their sheet too', () => {
  const sparklineGroups = [
    {
      id: 'sparklines-1',
      type: 'column',
      sparklines: [{ source: 'Sheet1!A2:B2', location: 'E2' }],
      colors: { series: '#156082', seriesSource: { theme: 4 }, low: '#FF0000' },
      markers: true,
      displayEmptyCellsAs: 'gap',
    },
  ] as const
  const workbook = reopen(workbookOf(cells, {}, { sparklineGroups }))
  // The row goes in before the sheet is copied, so both sheets have the sparkline in E3, with
  // A3:B3 as its source.
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 1 }, { type: 'sheet.duplicate', sheet })
  const again = reopen(workbook)
  const lines = again.introduce().model.worksheets.map((one) => one.sparklineGroups)
  const moved = { ...sparklineGroups[0], sparklines: [{ source: 'Sheet1!A3:B3', location: 'E3' }] }
  // Compared in full, so colours, theme and markers have to survive as well. For the copy just the
  // type and the place are checked.
  expect(lines[0]).toEqual([moved])
  expect(lines[1]).toMatchObject([{ type: 'column', sparklines: [{ location: 'E3' }] }])
  // Index 4 is column E, where the sparkline sits. Deleting the cell it is shown in removes it,
  // and the fallback accepts both a missing list and an empty one.
  change(again, { type: 'column.delete', sheet, index: 4, count: 1 })
  expect(reopen(again).introduce().model.worksheets[0]!.sparklineGroups ?? []).toEqual([])
})

test('sparklines come along with copied and moved cells, and into new rows of their list', () => {
  const line = (row: number) => ({ source: `Sheet1!A${row}:B${row}`, location: `E${row}` })
  const group = { id: 'sparklines-1', type: 'column', colors: {}, displayEmptyCellsAs: 'gap' } as const
  // Starts with sparklines in E2 and E3, each drawn from columns A and B of its own row.
  const workbook = reopen(workbookOf(cells, {}, { sparklineGroups: [{ ...group, sparklines: [line(2), line(3)] }] }))
  const from = { sourceSheet: sheet, sourceRange: 'A3:E3' }
  // The order matters. Row 3 is copied to row 1 of the other sheet and then moved to its row 5,
  // which leaves E3 empty until the fill from E2 puts a sparkline there again. The new row at
  // index 2 pushes that one to E4 and gets one of its own in E3. Last, row 2 moves to row 9 and
  // takes its sparkline along to E9.
  change(
    workbook,
    { type: 'sheet.add' },
    { type: 'sheet.rename', sheet: 'sheet-2', name: 'My copy' },
    { type: 'range.copy', ...from, targetSheet: 'sheet-2', targetRange: 'A1:E1' },
    { type: 'range.move', ...from, targetSheet: 'sheet-2', targetAddress: 'A5' },
    { type: 'range.fill', sheet, sourceRange: 'E2', targetRange: 'E2:E3' },
    { type: 'row.insert', sheet, index: 2, count: 1 },
    { type: 'range.move', sourceSheet: sheet, sourceRange: 'A2:E2', targetSheet: sheet, targetAddress: 'A9' },
  )
  const lines = reopen(workbook)
    .introduce()
    .model.worksheets.map(({ sparklineGroups }) =>
      sparklineGroups?.flatMap(({ sparklines }) => sparklines.map(({ source, location }) => `${location} ${source}`)),
    )
  // Sorted, since the order within a group doesn't matter here. The name of the second sheet
  // contains a blank, so its sources have to come back in quotes.
  expect(lines.map((one) => one?.toSorted())).toEqual([
    ['E3 Sheet1!A3:B3', 'E4 Sheet1!A4:B4', 'E9 Sheet1!A9:B9'],
    ["E1 'My copy'!A1:B1", "E5 'My copy'!A5:B5"],
  ])
})

test('deleted texts are gone from the file', () => {
  const workbook = reopen(workbookOf({ A1: 'secret', A2: 'shared', A3: 'shared' }))
  // Takes away the single use of one text, but just one of two uses of the other. The first must
  // leave the list of shared texts, the second must stay for A3.
  change(workbook, { type: 'range.clear', sheet, range: 'A1:A2', applyTo: 'contents' })
  const bytes = workbook.save()
  const texts = new TextDecoder().decode(readZip(bytes).get('xl/sharedStrings.xml')!.bytes())
  expect(texts).not.toContain('secret')
  // Removing a text can shift the numbers of those after it, so the test also checks that A3 still
  // finds the right one.
  expect(cellsOf(OpenWorkbook.open(new Uint8Array(bytes), CLOCK))).toEqual({ A3: 'shared' })
})

test('a copied note of a file has a box with a number of its own', () => {
  const workbook = workbookOf(cells)
  change(workbook, { type: 'note.set', sheet, address: 'A1', note: 'Note' })
  // The note is saved and opened before it is copied, so its box is one that was read from a file
  // and already has an id there.
  const again = reopen(workbook)
  const copied = { sourceSheet: sheet, sourceRange: 'A1', targetSheet: sheet }
  change(
    again,
    { type: 'range.copy', ...copied, targetRange: 'A5' },
    { type: 'range.copy', ...copied, targetRange: 'C7' },
  )
  const drawing = new TextDecoder().decode(readZip(again.save()).get('xl/drawings/vmlDrawing1.vml')!.bytes())
  const ids = Array.from(drawing.matchAll(/<v:shape id="([^"]*)"/g), ([, id]) => id)
  // One box for the note in A1 and one for each copy. The set drops duplicates, so its size is 3
  // only if no two boxes share an id.
  expect([ids.length, new Set(ids).size]).toEqual([3, 3])
})

test('notes that go to another sheet keep their authors', () => {
  const workbook = reopen(workbookOf(cells))
  change(workbook, { type: 'note.set', sheet, address: 'A1', note: 'Note' })
  const author = { id: 'u1', name: 'Ann' }
  const again = reopen(workbook)
  // The copy gets a thread in addition to the note it took over, by an author that the file didn't
  // have before.
  change(
    again,
    { type: 'sheet.duplicate', sheet },
    { type: 'comment.add', sheet: 'sheet-2', address: 'A2', text: 'Why?', author },
  )
  // The first sheet gets its thread in a separate step, after the copy was made, so that both
  // sheets hold a note and a thread when they are saved.
  change(again, { type: 'comment.add', sheet, address: 'B2', text: 'So', author })
  const notes = reopen(again)
    .introduce()
    .model.worksheets.map((one) => one.cells.A1?.note)
  expect(notes).toEqual(['Note', 'Note'])
})

test('a copied sheet has the threads of the first one, each with comments of its own', () => {
  const workbook = workbookOf(cells)
  const author = { id: 'u1', name: 'Ann' }
  change(workbook, { type: 'comment.add', sheet, address: 'A1', text: 'Why?', author })
  // The reply needs the id of the comment it answers, and that is known only once the comment is
  // in the model. This is why the changes are made one by one.
  const [first] = workbook.introduce().model.worksheets[0]!.threadedComments
  change(workbook, { type: 'comment.add', sheet, address: 'A1', text: 'So', author, parentId: first!.id })
  change(workbook, { type: 'sheet.duplicate', sheet })
  // Edits the first sheet's comment after copying. If the copy shared its comments, it would show
  // How? as well.
  change(workbook, { type: 'comment.update', comment: first!.id, text: 'How?' })
  const threads = reopen(workbook)
    .introduce()
    .model.worksheets.map(({ threadedComments }) => threadedComments)
  expect(threads.map((comments) => comments.map(({ text }) => text))).toEqual([
    ['How?', 'So'],
    ['Why?', 'So'],
  ])
  // The reply on the copy must point to the first comment of the copy, not to the one it was
  // copied from; otherwise it would belong to a thread of another sheet.
  expect(threads[1]![1]!.parentId).toBe(threads[1]![0]!.id)
})

test('a cell with a thread and a note has one element in the file, from which both come back', () => {
  const workbook = reopen(workbookOf(cells))
  change(
    workbook,
    { type: 'note.set', sheet, address: 'A1', note: 'First\nsecond' },
    { type: 'comment.add', sheet, address: 'A1', text: 'Why?', author: { id: 'u1', name: 'Ann' } },
  )
  const texts = new TextDecoder().decode(readZip(workbook.save()).get('xl/comments1.xml')!.bytes())
  // Note and thread both want an entry for A1 among the sheet's comments, but the file may hold
  // one for a cell, so they have to share it.
  expect(texts.match(/ref="A1"/g)).toHaveLength(1)
  const [again] = reopen(workbook).introduce().model.worksheets
  // From that shared entry the note must come back without any text of the thread, and the thread
  // without that of the note.
  expect(again!.cells.A1?.note).toBe('First\nsecond')
  expect(again!.threadedComments.map(({ text }) => text)).toEqual(['Why?'])
})

test('bubbles take their sizes from the cells beside them, and other kinds take these as values', () => {
  const workbook = workbookOf({ A1: 'x', B1: 'y', C1: 'Size', A2: 1, B2: 2, C2: 3, A3: 4, B3: 5, C3: 6 })
  // With a heading row and three columns, A gives the x values, B the y values and C the sizes, so
  // the three columns make a single series.
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3', options: { type: 'bubble' } })
  const chartOf = (one: typeof workbook) => one.introduce().model.worksheets[0]!.charts![0]!
  expect(chartOf(reopen(workbook)).series).toMatchObject([
    { valuesSource: 'Sheet1!$B$2:$B$3', bubbleSizesSource: 'Sheet1!$C$2:$C$3' },
  ])
  // A scatter chart has no sizes, so column C turns from the sizes of the one series into the
  // values of a second one. The id is taken from the workbook that is changed, not from the
  // reopened one.
  change(workbook, { type: 'chart.update', sheet, chart: chartOf(workbook).id, patch: { type: 'scatter' } })
  expect(chartOf(workbook).series).toHaveLength(2)
})

test('what only a deleted sheet used goes with it', () => {
  const workbook = reopen(workbookOf(cells, { Kept: { A1: 1 } }))
  const data = 'data:image/png;base64,iVBORw0KGgo='
  // The note and the chart belong to the first sheet alone, while the same picture is placed on
  // both. Deleting the first sheet must therefore take the chart and the note with it, but leave a
  // picture for the other.
  change(
    workbook,
    { type: 'note.set', sheet, address: 'A1', note: 'Note' },
    { type: 'drawing.image.add', sheet, data },
    { type: 'drawing.image.add', sheet: 'sheet-2', data },
    { type: 'chart.create', sheet, range: 'A1:B3' },
  )
  const again = reopen(workbook)
  change(again, { type: 'sheet.delete', sheet })
  const names = [...readZip(again.save()).keys()].filter((name) => /drawing|media|chart|comment|sheets\//.test(name))
  // The parts of the remaining sheet keep their numbers, sheet2 and drawing2, rather than moving
  // up. The names are sorted, since their order in the package is of no interest here.
  expect(names.sort()).toEqual([
    'xl/drawings/_rels/drawing2.xml.rels',
    'xl/drawings/drawing2.xml',
    'xl/media/image1.png',
    'xl/worksheets/_rels/sheet2.xml.rels',
    'xl/worksheets/sheet2.xml',
  ])
})

function isSame(one: Uint8Array, other: Uint8Array): boolean {
  // The lengths have to be compared first, because every looks at the bytes of one alone: 1, 2
  // would otherwise count as the same as 1, 2, 3.
  return one.length === other.length && one.every((byte, index) => byte === other[index])
}

test('a file with very many texts is packed step by step, and each step goes on where the last one ended', () => {
  // Each text is different, so none can be shared and the list of texts grows to 30,000 entries.
  // That makes it large enough to need several steps.
  const texts = Array.from({ length: 30_000 }, (_, index) => [`A${index + 1}`, `text number ${index} of many`])
  const workbook = reopen(workbookOf(Object.fromEntries(texts)))
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value: 'another text' } })
  let steps = 1
  // prepareSave does one step per call and tells whether it is done. The count starts at 1 so that
  // it includes the last call, which ends the loop without adding to it; the limit of 100 keeps a
  // preparation that makes no progress from running forever.
  while (!workbook.prepareSave() && steps < 100) steps++
  expect(steps).toBeGreaterThan(3)
  expect(steps).toBeLessThan(100)
  const { cells: saved } = reopen(workbook).introduce().model.worksheets[0]!
  // Looks at the last text of the long list and at the one added after opening, as these would
  // suffer first if a step left something out.
  expect([saved.A30000, saved.B1]).toMatchObject([{ value: 'text number 29999 of many' }, { value: 'another text' }])
})

test.each<[string, SpreadsheetAction]>([
  ['is higher', { type: 'row.height.set', sheet, index: 3, count: 2, size: 60 }],
  ['is hidden', { type: 'row.visibility.set', sheet, index: 3, count: 2, hidden: true }],
  ['holds a long text', { type: 'range.format', sheet, range: 'A4', style: { wrapText: true } }],
])('what lies over a row keeps its size and place when the row %s', (_, action) => {
  // The text in A4 is long enough to need several lines once it wraps, which is how the third case
  // makes its row higher without setting a height.
  const own = workbookOf({ A4: 'Every visitor signs the book at the gate before walking on to the marked path' })
  // The shape starts in the row at index 1, and the first two actions change those at 3 and 4, so
  // what changes lies below its upper edge.
  const anchor = { row: 1, column: 1, width: 300, height: 200 }
  change(own, { type: 'drawing.shape.add', sheet, options: { shapeType: 'rectangle', anchor } })
  const workbook = reopen(own)
  change(workbook, action)
  // Two more shapes form a group and are added after the row has changed, one of them 250 further
  // down. A group is thus checked along with the shape that was there before.
  const members = [anchor, { ...anchor, offsetY: 250 }].map((place) => ({ anchor: place, groupId: 'group-1' }))
  change(workbook, ...members.map((options) => ({ type: 'drawing.shape.add', sheet, options }) as const))
  // Goes through the file twice, so that an anchor that is converted with a small error each time
  // would show.
  const anchors = reopen(reopen(workbook))
    .introduce()
    .model.worksheets[0]!.drawings.map((one) => one.anchor)
  expect(anchors).toEqual([anchor, anchor, { ...anchor, offsetY: 250 }])
})

test('who turns calculation to manual after some days finds the new results in the file', () => {
  const file = new Uint8Array(workbookOf({ A1: '=DAY(TODAY())', A2: '=A1*2' }).save())
  // One day has 86,400,000 milliseconds. Both times are moved by the same amount, so the
  // difference between them stays as it was.
  const later = { ...CLOCK, now: CLOCK.now + 86_400_000, localNow: CLOCK.localNow + 86_400_000 }
  const workbook = OpenWorkbook.open(file, later)
  // The results stored in the file are from the day before. Turning to manual must not freeze
  // those, but the ones of the later day.
  change(workbook, { type: 'calculation.set', settings: { mode: 'manual' } })
  const again = OpenWorkbook.open(new Uint8Array(workbook.save()), later)
  // On the later day A1 gives 2, and A2 doubles it to 4. The second formula shows that cells that
  // depend on the date indirectly are saved with new results too.
  expect(valuesOf(again)).toEqual({ A1: 2, A2: 4 })
  expect(valuesOf(again)).toEqual(valuesOf(workbook))
})

test('links to other workbooks keep their names, and the cells that names stand for there', () => {
  const workbook = workbookOf({})
  // The values that the link remembers from the other workbook, among them an error, which has to
  // come back as well.
  const settings = { sheetNames: ['Data'], cachedValues: { Data: { A1: 4, A2: '#N/A' } } }
  const create = (target: string, options = {}): SpreadsheetAction => ({
    type: 'externalLink.create',
    target,
    options: { ...settings, ...options },
  })
  // The first link gets no name and takes it from the last part of its path, Plain.xlsx. The
  // second one has a name that differs from its file, so it can't be derived and has to be kept.
  change(workbook, create('old/Plain.xlsx'), create('Costs 2026.xlsx', { name: 'Costs', refreshOnOpen: true }))
  change(workbook, { type: 'cell.set', sheet, address: 'A1', cell: { formula: '=[Costs]Data!A1*2' } })
  const saved = reopen(workbook)
  const linksOf = (one: OpenWorkbook) => one.introduce().model.externalLinks
  expect(linksOf(saved)).toMatchObject([
    { name: 'Plain.xlsx', ...settings },
    { name: 'Costs', target: 'Costs 2026.xlsx', refreshOnOpen: true, ...settings },
  ])
  expect(cellsOf(saved)).toEqual({ A1: '=[Costs]Data!A1*2' })
  const [, { id }] = linksOf(saved)! as [unknown, { id: string }]
  // Just the target changes, so the name Costs must stay, as formulas refer to the link by it.
  change(saved, { type: 'externalLink.update', link: id, patch: { target: 'Costs 2027.xlsx', refreshOnOpen: false } })
  const again = reopen(saved)
  expect(linksOf(again)![1]).toMatchObject({ name: 'Costs', target: 'Costs 2027.xlsx', ...settings })
  // Turning the setting off is the same as not having it, so it isn't expected back as false.
  expect(linksOf(again)![1]).not.toHaveProperty('refreshOnOpen')
  // Worked out from the remembered value of A1 on Data, 4 times 2; the other workbook itself isn't
  // there to be read.
  expect(valuesOf(again)).toEqual({ A1: 8 })
})

test('rows that were hidden before a filter hid them, too, stay so when it is cleared after opening', () => {
  const workbook = workbookOf({ A1: 'Kind', A2: 'a', A3: 'b', A4: 'a', A5: 'b', A6: 'b' })
  // The row at index 2 is hidden by hand, those at 3 and 4 by a collapsed group, and the filter
  // hides all that hold b: 2, 4 and 5. So 2 and 4 are hidden for two reasons, and 3 for one that
  // has nothing to do with the filter.
  change(
    workbook,
    { type: 'row.visibility.set', sheet: 'sheet-1', index: 2, count: 1, hidden: true },
    { type: 'row.outline.group', sheet: 'sheet-1', index: 3, count: 2 },
    { type: 'row.outline.collapse', sheet: 'sheet-1', index: 3, collapsed: true },
    { type: 'filter.apply', sheet: 'sheet-1', range: 'A1:A6', column: 0, criteria: { values: ['a'] } },
  )
  const again = OpenWorkbook.open(OpenWorkbook.open(workbook.save(), CLOCK).save(), CLOCK)
  change(again, { type: 'filter.clear', sheet: 'sheet-1' })
  // Clearing the filter brings back index 5 alone. In the file a row has the same hidden attribute
  // whatever hid it, so the reasons have to be told apart on opening.
  expect(again.introduce().model.worksheets[0]!.hiddenRows).toEqual([2, 3, 4])
})

test('dates that a filter lets through are known in every region, and by other programs', () => {
  const day = (value: number) => ({ value, style: { numberFormat: 'm/d/yyyy' } })
  // A1 is the heading of the filtered range, so its date, 2 June 2027, doesn't count as one the
  // filter holds back. That of A4, 21 May 2027, does.
  const first = { A1: day(46540), A2: day(46515), A3: day(46527.5), A4: day(46528), A5: 'open' }
  // All days of a month or year stand for the whole of it.
  const workbook = workbookOf({ ...first, A6: day(46550), A7: day(46560), A8: day(46950) })
  const criteria = { values: [46515, 46527.5, 'open', 46550, 46560, 46950] }
  change(workbook, { type: 'locale.set', settings: { locale: 'en-GB' } })
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:A8', column: 0, criteria })
  const bytes = workbook.save()
  const part = new TextDecoder().decode(readZip(bytes).get('xl/worksheets/sheet1.xml')!.bytes())
  // May has a day that is held back, so its two dates are listed singly, the one with .5 down to
  // the second as 12:00 on 20 May. Both dates of June pass, 46550 and 46560, and so does the
  // single one of 2028, so these shrink to a month and a year.
  expect(part.match(/<filters>.*<\/filters>/)?.[0]).toBe(
    '<filters><filter val="open"/><dateGroupItem year="2027" month="5" day="8" dateTimeGrouping="day"/>' +
      '<dateGroupItem year="2027" month="5" day="20" hour="12" minute="0" second="0" dateTimeGrouping="second"/>' +
      '<dateGroupItem year="2027" month="6" dateTimeGrouping="month"/>' +
      '<dateGroupItem year="2028" dateTimeGrouping="year"/></filters>',
  )
  // Opened for another region than it was saved in, where day and month are written the other way
  // round. The month and the year have to unfold into the dates of the cells again.
  const opened = OpenWorkbook.open(bytes, CLOCK, { locale: 'en-US' })
  expect(opened.introduce().model.worksheets[0]!.autoFilter!.columns[0]).toMatchObject(criteria)
})

test('cells keep the names of their cell styles, also of two with one look, and of one that was changed', () => {
  const save = (name: string, fill: string) => ({ type: 'cellStyle.upsert', style: { name, style: { fill } } }) as const
  const apply = (range: string, name: string) => ({ type: 'range.cellStyle.apply', sheet, range, name }) as const
  // Gathers the named styles with their fills, and for A1 and A2 which style they name and which
  // fill they show, so a name that is lost shows up even if the look is right.
  const looks = (workbook: OpenWorkbook) => {
    const { model } = workbook.introduce()
    const styles = model.cellStyles.map(({ name, style }) => [name, style.fill])
    const cells = [0, 1].map((row) => cellStyleAt(model, model.worksheets[0]!, row, 0))
    return { styles, cells: cells.map((style) => [style?.namedStyle, style?.fill]) }
  }
  const workbook = workbookOf(cells)
  // Both styles have the same fill, so A1 and A2 look alike, and the name is all that tells them
  // apart.
  change(workbook, save('Planned', '#EEEEEE'), save('Paid', '#EEEEEE'), apply('A1', 'Planned'), apply('A2', 'Paid'))
  const again = reopen(workbook)
  expect(looks(again)).toEqual(looks(workbook))
  // Changes one style and deletes the other after opening, to see that the file follows: the new
  // fill for Paid, and no Planned any more.
  change(again, save('Paid', '#DDEEFF'), { type: 'cellStyle.delete', name: 'Planned' })
  expect(looks(reopen(again))).toEqual(looks(again))
})

test('a table’s columns have ids of their own after one was deleted and another put in', () => {
  const made = workbookOf({ A1: 'Play', B1: 'Day', C1: 'Seats', D1: 'Price', A2: 'Hamlet', B2: 1, C2: 80, D2: 12 })
  change(made, { type: 'table.create', sheet, range: 'A1:D2' })
  const workbook = reopen(made)
  const one = { sheet, count: 1 } as const
  // Deletes Day, the column with id 2, which leaves 1, 3 and 4. The new column then goes in at
  // index 2, between Seats and Price.
  change(workbook, { type: 'column.delete', index: 1, ...one }, { type: 'column.insert', index: 2, ...one })
  const table = new TextDecoder().decode(readZip(workbook.save()).get('xl/tables/table1.xml')!.bytes())
  // The new column gets 5, one more than the highest id, and not the 2 that became free. The
  // others keep theirs, so the ids are no longer in order.
  expect(Array.from(table.matchAll(/<tableColumn id="(\d+)"/g), ([, id]) => id)).toEqual(['1', '3', '5', '4'])
})
