/*
 * Checks that workbooks which were written in unusual ways, or are damaged, can be opened, changed
 * and saved without losing what only their files know. The usual path is to make a workbook with
 * the fixture, save it and rewrite some of its parts as text, open the result, apply actions, and
 * then compare either the introduced model or the text of a saved part. Many cases look at both
 * the live workbook and one that is opened again from its bytes, so that memory and file can't
 * drift apart. The rewriting leans on how the application's own writer spells its XML: a pattern
 * that no longer matches leaves the part as it was, and the case then tests an ordinary file.
 */
import { assertOfficePackageIntegrity, createZipEntry, readZip, withRenamedParts, writeZip } from '@/ooxml'
import {
  type CellValue,
  DEFAULT_COLUMN_PIXELS,
  DEFAULT_ROW_PIXELS,
  type DrawingRecord,
} from '@/spreadsheet/session/model'
import { describe, expect, test } from 'vitest'
import { OpenWorkbook } from '../open-workbook'
import { query } from '../query'
import { type Cells, change, CLOCK, valuesOf, workbookOf } from '../workbook.fixture'

const sheet = 'sheet-1'
const SHEET = 'xl/worksheets/sheet1.xml'
const TEXTS = 'xl/sharedStrings.xml'

/** A file as another program might have written it: our own with some parts changed. */
function fileOf(
  workbook: OpenWorkbook,
  changes: Readonly<Record<string, string | ((text: string) => string)>>,
): Uint8Array<ArrayBuffer> {
  // The workbook is saved first, so an edit sees the very text that the writer gives, with its
  // order of attributes and its prefixes.
  const entries = readZip(workbook.save())
  for (const [path, edit] of Object.entries(changes)) {
    // A function needs a part that is already there, since partOf throws for a missing one. A
    // plain string can also add a new part, which then needs a relationship to be found.
    const text = typeof edit === 'string' ? edit : edit(partOf(entries, path))
    entries.set(path, createZipEntry(path, new TextEncoder().encode(text)))
  }
  return writeZip(entries.values())
}

/**
 * The assertion makes a missing part fail the test at once instead of giving an empty text, on
 * which a check for something absent would pass.
 */
const partOf = (entries: ReturnType<typeof readZip>, path: string) =>
  new TextDecoder().decode(entries.get(path)!.bytes())

/**
 * The id is the same each time, so a part that gets two relationships this way must have one of
 * them renamed. The target counts from the folder of the part that owns the relationships.
 */
const relationship = (type: string, target: string) => (text: string) =>
  text.replace('</Relationships>', `<Relationship Id="own1" Type="${type}" Target="${target}"/></Relationships>`)

/**
 * One row of headings and two of data, which tables and charts take as A1:B3. Several cases
 * compare the opened values with this object, so a cell that is added here shows up in them.
 */
const cells: Cells = { A1: 'Name', B1: 'Count', A2: 'a', B2: 3, A3: 'b', B3: 5 }

test('attributes by which others refer to cells are reported and saved', () => {
  const bytes = fileOf(workbookOf({ A1: 'one', A2: 'two', A3: 3 }), {
    // Only the first text of the list is marked, which is that of A1. The escaped ampersand shows
    // that values are decoded: "x &amp; y" is reported as "x & y".
    [TEXTS]: (text) => text.replace('<si><t', '<si data-id="first"><t data-part="x &amp; y"'),
    // The lookahead puts the attribute in front of the address, so a reader that expects r to come
    // first would miss the cell.
    [SHEET]: (text) => text.replace(/<c (?=[^>]*r="A3")/, '<c data-id="third" '),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK, { anchorAttributes: ['data-id', 'data-part'] })
  // A cell is set before saving, so that the marks have to outlast a change to the sheet and to
  // the list of texts.
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value: 'new' } })
  const saved = new Uint8Array(workbook.save())
  // The live workbook and the saved one must agree. A1 gathers the marks of the text and of its
  // inner element in one object, A2 has none, and A3 has that of the cell itself, as its number
  // has no entry in the list of texts.
  for (const one of [workbook, OpenWorkbook.open(saved, CLOCK, { anchorAttributes: ['data-id', 'data-part'] })]) {
    const records = one.introduce().model.worksheets[0]!.cells
    expect([records.A1, records.A2, records.A3].map((cell) => cell?.anchors)).toEqual([
      { 'data-id': 'first', 'data-part': 'x & y' },
      undefined,
      { 'data-id': 'third' },
    ])
  }
  // Without the option the property is absent altogether, not merely empty.
  expect(OpenWorkbook.open(saved, CLOCK).introduce().model.worksheets[0]!.cells.A1).not.toHaveProperty('anchors')
})

describe('what other programs write in their own way', () => {
  const WORKBOOK = 'xl/workbook.xml'
  const DRAWING = 'xl/drawings/drawing1.xml'
  const relations = / xmlns:r="[^"]*"/
  // Puts "x:" before the names of elements, in opening and closing tags alike, and binds the
  // default namespace to that prefix. The XML declaration stays whole, because "?" is no word
  // character.
  const withPrefix = (text: string) => text.replaceAll(/(<\/?)(?=\w)/g, '$1x:').replace('xmlns=', 'xmlns:x=')

  // Each row changes only the spelling of a part, not its meaning. In the third one every cell
  // gets blanks around its equals signs and a comment that holds a value of 9, which a reader
  // searching for the tag as plain text would take for the cell's own.
  test.each<readonly [string, Parameters<typeof fileOf>[1]]>([
    [
      'prefixes declared where they are used',
      {
        // The declaration moves from the root to the element that uses it. Only the first place is
        // served, which is enough as long as the workbook has a single sheet.
        [WORKBOOK]: (text) => text.replace(relations, '').replace(/(?=r:id=)/, `${relations.exec(text)![0].trim()} `),
      },
    ],
    ['sheets with a prefix', { [SHEET]: withPrefix }],
    [
      'spaces and comments in cells',
      { [SHEET]: (text) => text.replaceAll(/(<c [^>]*>)/g, (tag) => `${tag.replaceAll('=', ' = ')}<!-- <v>9</v> -->`) },
    ],
    [
      'drawings without a prefix',
      {
        // The drawing's own prefix becomes the default namespace, while elements with the prefix
        // "a" keep theirs. Code that asks for "xdr:" by its letters would find no anchor here.
        [DRAWING]: (text) => text.replaceAll(/(<\/?)xdr:/g, '$1').replace('xmlns:xdr=', 'xmlns='),
      },
    ],
  ])('%s: sheets are copied, shapes move, and all is there again', (_, changes) => {
    const made = workbookOf(cells)
    const box = { shapeType: 'rectangle', text: 'Box', anchor: { row: 1, column: 1, width: 90, height: 40 } }
    change(made, { type: 'drawing.shape.add', sheet, options: box })
    const bytes = fileOf(made, changes)
    const workbook = OpenWorkbook.open(bytes, CLOCK)
    expect(valuesOf(workbook)).toEqual(cells)
    const [{ id: drawing, anchor }] = workbook.introduce().model.worksheets[0]!.drawings as [DrawingRecord]
    // The sheet is copied before the box moves, so the copy must keep the box in row 1 while the
    // first sheet has it in row 6.
    change(workbook, { type: 'sheet.duplicate', sheet })
    change(workbook, { type: 'drawing.update', sheet, drawing, patch: { anchor: { ...anchor, row: 6 } } })
    change(workbook, { type: 'drawing.shape.add', sheet, options: { ...box, text: 'New' } })
    const saved = new Uint8Array(workbook.save())
    assertOfficePackageIntegrity(saved, 'a.xlsx')
    const again = OpenWorkbook.open(saved, CLOCK)
    expect([valuesOf(again), valuesOf(again, 1)]).toEqual([cells, cells])
    const shapes = again.introduce().model.worksheets.map(({ drawings }) => drawings.map((one) => one.anchor.row))
    // The first sheet holds the moved box and the new one, in that order. The copy holds only the
    // box it was made with, since the new one came later.
    expect(shapes).toEqual([[6, 1], [1]])
  })
})

test('a new table gets a number that no table has, wherever the file keeps its tables', () => {
  const made = workbookOf(cells)
  change(made, { type: 'table.create', sheet, range: 'A1:B3' })
  const table = 'xl/tables/table1.xml'
  // Single quotes are as good as double ones in XML. A search for the number that knows only
  // double quotes would believe 1 to be free.
  const single = fileOf(made, { [table]: (text) => text.replace(/ id="1"/, " id='1'") })
  // The table's part also moves out of the usual folder, so neither its name nor its place tells
  // that it is a table; only the relationships do.
  const workbook = OpenWorkbook.open(
    new Uint8Array(withRenamedParts(single, new Map([[table, 'xl/lists/one.xml']]))),
    CLOCK,
  )
  change(workbook, { type: 'table.create', sheet, range: 'D1:E3' })
  // The name table1.xml is free again after the move and goes to the new table. Its number must
  // still be 2, since 1 is taken by the table in the other folder.
  expect(partOf(readZip(workbook.save()), table)).toContain(' id="2"')
})

test('an array formula of one cell keeps to it', () => {
  // C1 and D1 start with the same formula on purpose: the first replacement rewrites the one in
  // C1, after which the second finds the one in D1. The text in D2 stands where a result that
  // spills would go.
  const bytes = fileOf(workbookOf({ A1: 1, A2: 2, A3: 3, C1: '=A1*2', D1: '=A1*2', D2: 'x' }), {
    [SHEET]: (text) =>
      text
        .replace(/<f>A1\*2<\/f>/, '<f t="array" ref="C1">A1:A3*2</f>')
        .replace(/<f>A1\*2<\/f>/, '<f t="array" ref="D1">A1:A3*2</f>'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'cell.set', sheet, address: 'A1', cell: { value: 5 } })
  // From A1:A3*2 each cell shows only the first result, 5 * 2 = 10. C2 and C3 stay empty, and D1
  // isn't blocked by the text below it, as it would be if the formula spilled.
  expect(valuesOf(workbook)).toEqual({ A1: 5, A2: 2, A3: 3, C1: 10, D1: 10, D2: 'x' })
})

test('a filter by average hides its rows until it is cleared, and is kept', () => {
  const criterion = '<filterColumn colId="0"><dynamicFilter type="aboveAverage" val="3"/></filterColumn>'
  // SUBTOTAL with 9 adds up cells and leaves out rows that a filter hides, but not those hidden by
  // hand. Its result thus tells how the hidden row 2 was understood. Adding B1 gives a way to have
  // the formula calculated again.
  const bytes = fileOf(workbookOf({ A1: 'Count', A2: 1, A3: 9, B1: 1, B2: '=SUBTOTAL(9,A2:A3)+B1' }), {
    [SHEET]: (text) =>
      text
        .replace('</sheetData>', `</sheetData><autoFilter ref="A1:A3">${criterion}</autoFilter>`)
        .replace(/(?<=<row r="2")/, ' hidden="1"'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const subtotal = () => valuesOf(workbook).B2
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value: 0 } })
  // With B1 at 0 only A3 counts, which gives 9. A row 2 taken for one hidden by hand would give 1
  // + 9 = 10.
  expect(subtotal()).toBe(9)
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 1 })
  // The range moves down with its cells, but the criterion is written back word for word, with its
  // remembered average of 3: moving cells is no reason to apply the filter anew.
  expect(partOf(readZip(workbook.save()), SHEET)).toContain(`<autoFilter ref="A2:A4">${criterion}`)
  workbook.undo()
  change(workbook, { type: 'filter.clear', sheet, column: 0 })
  // Undoing took back only the inserted row, so B1 is still 0. With the filter cleared, row 2
  // counts again: 1 + 9 = 10.
  expect(subtotal()).toBe(10)
})

test('ranges of a protected sheet that are open to all can be changed, and go along with their cells', () => {
  // The first range has a password and is therefore closed, the second has none and is open to
  // all. The same helper builds the expected text further down, so order and attributes must come
  // back unchanged.
  const ranges = (closed: string, open: string) =>
    `<protectedRanges><protectedRange password="CC1A" sqref="${closed}" name="Boss"/>` +
    `<protectedRange sqref="${open}" name="All"/></protectedRanges>`
  const errors = (place: string) => `<ignoredErrors><ignoredError sqref="${place}" formula="1"/></ignoredErrors>`
  // In this format insertRows="0" means that the protection doesn't forbid inserting rows. The
  // element for ignored errors goes to the end of the sheet, behind the ranges.
  const bytes = fileOf(workbookOf(cells), {
    [SHEET]: (text) =>
      text
        .replace('</sheetData>', `</sheetData><sheetProtection sheet="1" insertRows="0"/>${ranges('A2', 'B2:B3 D1')}`)
        .replace('</worksheet>', `${errors('B3')}</worksheet>`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  // Applies with protection switched on, as opposed to the change helper, so that the sheet's
  // rules are enforced.
  const set = (address: string) =>
    workbook.apply({ actions: [{ type: 'cell.set', sheet, address, cell: { value: 7 } }], protection: true })
  set('B3')
  expect(() => set('A2')).toThrow('protected')
  // The index counts from 0, so the new row comes between rows 1 and 2. What was open as B2:B3 is
  // now B3:B4, while D1 above it stays.
  change(workbook, { type: 'row.insert', sheet, index: 1, count: 1 })
  set('B4')
  // B2 belongs to the inserted row now. It was open before, so this fails if the range grows
  // instead of moving.
  expect(() => set('B2')).toThrow('protected')
  const written = partOf(readZip(workbook.save()), SHEET)
  expect(written).toContain(ranges('A3', 'B3:B4 D1'))
  expect(written).toContain(errors('B4'))
  change(workbook, { type: 'sheet.duplicate', sheet })
  const copies = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model.worksheets
  // Only the ranges without a password are listed, one entry for each area of the sqref, and the
  // copied sheet has the same ones.
  expect(copies.map(({ openAreas }) => openAreas)).toEqual([
    ['B3:B4', 'D1'],
    ['B3:B4', 'D1'],
  ])
})

// Each row has a criterion as the file holds it, with outdated bounds where it has any, then a
// piece of the text expected after saving, and the rows that should be hidden, counted from 1.
test.each([
  ['<dynamicFilter type="aboveAverage" val="1"/>', 'val="5"', [2, 3]],
  ['<dynamicFilter type="thisMonth" val="1" maxVal="2"/>', 'val="46023" maxVal="46054"', [2, 4]],
  ['<dynamicFilter type="Q2"/>', 'type="Q2"', [2, 3, 4]],
  ['<iconFilter iconSet="3Arrows" iconId="0"/>', 'iconId="0"', [4]],
])('%s looks at the cells again when the filter is applied', (criterion, written, hidden) => {
  // Only the criterion by average takes the small numbers: 1, 2 and 12 have the average 5, so rows
  // 2 and 3 go. The others take serial dates. This month runs from 46023 up to but not including
  // 46054, which hides the day before it and the first day after it; all three lie outside the
  // second quarter.
  const days: readonly CellValue[] = criterion.includes('type="a') ? [1, 2, 12] : [46_022, 46_023, 46_054]
  const rule = {
    type: 'iconSet',
    name: '3Arrows',
    thresholds: [0, 33, 67].map((value) => ({ type: 'percent', value })),
  }
  // The icon case needs the rule over A2:A4. From 46022 to 46054 its bounds at 33 and 67 percent
  // are about 46032.6 and 46043.4, so the first two days get icon 0 and stay, and the third, in
  // row 4, is hidden.
  const made = workbookOf({ A1: 'Day', A2: days[0]!, A3: days[1]!, A4: days[2]!, B1: 'Kind' })
  change(made, { type: 'conditionalFormatting.add', sheet, ranges: ['A2:A4'], rule })
  const column = `<autoFilter ref="A1:B4"><filterColumn colId="0">${criterion}</filterColumn></autoFilter>`
  const bytes = fileOf(made, { [SHEET]: (text) => text.replace('</sheetData>', `</sheetData>${column}`) })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const filtered = () => query(workbook, { type: 'sheet.filteredRows', sheet })
  // The file marks no row as hidden, and opening it doesn't apply the filter by itself.
  expect(filtered()).toEqual([])
  // This criterion is for the other column, "Kind", whose cells below the heading are empty.
  // Letting blanks through hides nothing there, so whatever disappears is the work of the first
  // column's criterion, which is looked at again along the way.
  const criteria = { values: [], includeBlanks: true }
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:B4', column: 1, criteria })
  // The query counts rows from 0, the table of cases from 1.
  expect(filtered()).toEqual(hidden.map((row) => row - 1))
  expect(partOf(readZip(workbook.save()), SHEET)).toContain(written)
})

// The rule and its look stand in two places of the sheet and are tied by nothing but the id. Both
// have to follow the cells, and both have to go when the rule goes.
test('the look that a file’s extension gives data bars goes with them, and when they go', () => {
  const id = '{D3FDCBF3-C3A3-1545-8D2D-B270B67A8F05}'
  const x14 = 'xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main"'
  // The upper end is a formula, so that a reference inside the look must move as well, not only
  // the range it applies to.
  const ends = `<x14:cfvo type="autoMin"/><x14:cfvo type="formula"><xm:f>$B$3</xm:f></x14:cfvo>`
  const bar = `<x14:dataBar gradient="0">${ends}</x14:dataBar>`
  const look = `<x14:cfRule type="dataBar" id="${id}">${bar}</x14:cfRule><xm:sqref>B2:B3</xm:sqref>`
  const made = workbookOf(cells)
  change(made, { type: 'conditionalFormatting.add', sheet, ranges: ['B2:B3'], rule: { type: 'dataBar' } })
  // The first edit gives the plain rule the id, the second adds the look under the same id at the
  // end of the sheet.
  const bytes = fileOf(made, {
    [SHEET]: (text) =>
      text
        .replace('</cfRule>', `<extLst><ext ${x14} uri="{own}"><x14:id>${id}</x14:id></ext></extLst></cfRule>`)
        .replace(
          '</worksheet>',
          `<extLst><ext ${x14} uri="{78C0D931-6437-407d-A8EE-F0AAD7539E65}"><x14:conditionalFormattings>` +
            `<x14:conditionalFormatting xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main">${look}` +
            `</x14:conditionalFormatting></x14:conditionalFormattings></ext></extLst></worksheet>`,
        ),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const written = () => partOf(readZip(workbook.save()), SHEET)
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 2 })
  // Two rows above push everything down by two. The rest of the look, such as the missing
  // gradient, must come back letter by letter.
  expect(written()).toContain(look.replace('$B$3', '$B$5').replace('B2:B3', 'B4:B5'))
  change(workbook, { type: 'conditionalFormatting.remove', sheet, ranges: ['B4:B5'] })
  // The id occurs in the rule and in the extension, so one check covers both: neither may be left
  // behind.
  expect(written()).not.toContain(id)
})

test('a table’s name alone stands for its data, in formulas of other programs, too', () => {
  const made = workbookOf({ A1: 'Herb', B1: 'Pots', A2: 'Dill', B2: 3, A3: 'Mint', B3: 5 })
  // The name stands in three places that are read differently: as an argument that takes a range,
  // inside a text that is resolved while calculating, and as the only argument of a sum.
  const formulas = ['=VLOOKUP("mint",Herbs,2,FALSE)', '=ROWS(INDIRECT("Herbs"))', '=SUM(Herbs)']
  change(
    made,
    { type: 'table.create', sheet, range: 'A1:B3', options: { name: 'Herbs' } },
    ...formulas.map(
      (formula, row) => ({ type: 'cell.set', sheet, address: `D${row + 1}`, cell: { formula } }) as const,
    ),
  )
  const bytes = fileOf(made, {
    [SHEET]: (text) => {
      // Guards the replacement below. If the writer spelled the reference in another way, nothing
      // would be replaced and the bare name would go untested.
      expect(text).toContain('<f>SUM(Herbs[])</f>')
      return text.replace('<f>SUM(Herbs[])</f>', '<f>SUM(Herbs)</f>')
    },
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'cell.set', sheet, address: 'B3', cell: { value: 6 } })
  // D1 finds the new 6 beside "Mint" whatever the case of its letters. D2 counts 2 rows, as the
  // heading isn't part of the data. D3 adds 3 + 6 = 9 and passes over the names of the herbs.
  expect(valuesOf(workbook)).toMatchObject({ D1: 6, D2: 2, D3: 9 })
  // Renaming the table has to reach the bare names too. D2 is left out of what follows, since its
  // name stands inside a text.
  change(workbook, { type: 'table.update', table: 'Herbs', patch: { name: 'Plants' } })
  const { D1, D3 } = workbook.introduce().model.worksheets[0]!.cells
  expect([D1, D3]).toMatchObject([{ formula: '=VLOOKUP("mint",Plants,2,FALSE)' }, { formula: '=SUM(Plants)' }])
  expect(valuesOf(workbook)).toMatchObject({ D1: 6, D3: 9 })
})

test('bars of positive numbers begin at 0, in files, too, and so does one that is added later', () => {
  const bars = (ranges: string[]) => {
    const rule = { type: 'dataBar', min: { type: 'autoMin' }, max: { type: 'autoMax' } }
    return { type: 'conditionalFormatting.add', sheet, ranges, rule } as const
  }
  const lengths = (workbook: OpenWorkbook) =>
    ['B2', 'C2'].map((address) => workbook.conditionalVisual(sheet, address).dataBar?.percent)
  // With a beginning at 0, the bar of B2 is 3 / 5 = 0.6 long and that of C2 is 1 / 4 = 0.25. If
  // bars began at the lowest value, both would have no length.
  const made = workbookOf({ B2: 3, B3: 5, C2: 1, C3: 4 })
  change(made, bars(['B2:B3']))
  const opened = OpenWorkbook.open(new Uint8Array(made.save()), CLOCK)
  change(opened, bars(['C2:C3']))
  const again = OpenWorkbook.open(new Uint8Array(opened.save()), CLOCK)
  // The first workbook never gets the rule for column C, hence undefined. The other two must
  // agree, whether the rule was read from the file or has just been added beside one that was.
  expect([made, opened, again].map(lengths)).toEqual([
    [0.6, undefined],
    [0.6, 0.25],
    [0.6, 0.25],
  ])
})

test('a copied sheet draws bars with the colours, borders and shades of those in the file', () => {
  // A negative number is needed beside the positive one, as two of the three colours belong to
  // negative bars and the axis.
  const made = workbookOf({ A1: 3, A2: -5 })
  const rule = { type: 'dataBar', min: { type: 'autoMin' }, max: { type: 'autoMax' } } as const
  change(made, { type: 'conditionalFormatting.add', sheet, ranges: ['A1:A2'], rule })
  const look = '<x14:dataBar border="1" gradient="1" direction="rightToLeft">'
  const colors = ['borderColor', 'negativeFillColor', 'axisColor']
    .map((name) => `<x14:${name} rgb="FFC00000"/>`)
    .join('')
  const bytes = fileOf(made, {
    // The writer's own opening tag gives way to one with a border and another direction. In the
    // second replacement "$&" puts the closing tag back behind the colours, so these follow the
    // two ends of the bar.
    [SHEET]: (text) => text.replace(/<x14:dataBar[^>]*>/, look).replace('</x14:dataBar>', `${colors}$&`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  const copy = partOf(readZip(workbook.save()), 'xl/worksheets/sheet2.xml')
  // The copy has to hold the whole element in the same order, with the attributes that the model
  // may not show.
  expect(copy).toContain(`${look}<x14:cfvo type="autoMin"/><x14:cfvo type="autoMax"/>${colors}</x14:dataBar>`)
  const { worksheets } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model
  // Both sheets are read again, the original and the copy. The colour FFC00000 loses its leading
  // pair for opacity and is reported as #C00000.
  for (const { conditionalFormatting } of worksheets)
    expect(conditionalFormatting).toMatchObject([{ negativeColor: '#C00000' }])
})

test('a new colour takes the place of one from the theme', () => {
  // The colour is swapped in the list of looks, so the cell itself is untouched and still points
  // to the same entry.
  const bytes = fileOf(workbookOf({ A1: { value: 1, style: { font: { color: '#123456' } } } }), {
    'xl/styles.xml': (text) => text.replace('<color rgb="FF123456"/>', '<color theme="4" tint="0.4"/>'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const fontOf = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.cells.A1?.style?.font
  expect(fontOf(workbook)).toMatchObject({ colorSource: { theme: 4, tint: 0.4 } })
  // The new style names only a colour. The source in the theme has to be dropped with it, because
  // a colour that still had one would turn back to that of the theme.
  change(workbook, { type: 'range.format', sheet, range: 'A1', style: { font: { color: '#00FF00' } } })
  for (const one of [workbook, OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)]) {
    expect(fontOf(one)).toMatchObject({ color: '#00FF00' })
    expect(fontOf(one)).not.toHaveProperty('colorSource')
  }
})

test('a changed theme is saved in the part that the file has, and cells name its fonts', () => {
  const workbook = OpenWorkbook.open(new Uint8Array(workbookOf(cells).save()), CLOCK)
  // The quotes in the name have to be escaped in the attribute where it is written; unescaped,
  // they would end it early and make the part unreadable.
  const theme = { name: 'Own "one"', majorFont: 'Georgia', minorFont: 'Verdana' }
  change(workbook, { type: 'workbook.theme.set', theme })
  const bytes = new Uint8Array(workbook.save())
  expect(OpenWorkbook.open(bytes, CLOCK).introduce().model.theme).toMatchObject(theme)
  const styles = partOf(readZip(bytes), 'xl/styles.xml')
  // Collecting the names in a set shows that no font of the list still has its old name: all of
  // them now have the theme's minor font, which is the one for cells.
  expect(new Set(styles.match(/<name val="[^"]*"/g))).toEqual(new Set(['<name val="Verdana"']))
})

test('charts and rules follow a changed theme at once, as they do when the file is opened again', () => {
  const made = workbookOf(cells)
  const cellIs = { type: 'cellIs', operator: 'greaterThan', formula1: '4' } as const
  // The colour is given twice, as a plain value and as entry 4 of the theme, which is accent1.
  // Once the theme changes, the plain value is outdated and must give way.
  const style = { font: { color: '#4472C4', colorSource: { theme: 4 } } }
  change(made, { type: 'conditionalFormatting.add', sheet, ranges: ['B2:B3'], rule: { ...cellIs, style } })
  change(made, { type: 'chart.create', sheet, range: 'A1:B3' })
  // The first chart is now one that was read from a file, and the next one is made in this
  // session. Both kinds have to follow the theme, and a change of title mustn't cut the second off
  // from it.
  const workbook = OpenWorkbook.open(new Uint8Array(made.save()), CLOCK)
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B3' })
  change(workbook, { type: 'chart.update', sheet, chart: 'Chart 2', patch: { title: 'Counts' } })
  const { theme } = workbook.introduce().model
  // The other colours are carried over, so that just accent1 differs.
  const colors = { ...theme!.colors, accent1: '#123456' }
  change(workbook, { type: 'workbook.theme.set', theme: { colors } })
  const again = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)
  for (const one of [workbook, again]) {
    const { charts, conditionalFormatting } = one.introduce().model.worksheets[0]!
    // Accent1 is the colour of a chart's first series and of the rule's font, so the same value is
    // expected in all places, live and after opening again.
    expect(charts.map(({ look }) => look!.series[0]!.color)).toEqual(['#123456', '#123456'])
    expect(conditionalFormatting[0]!.style!.font!.color).toBe('#123456')
  }
})

test('shapes that say nothing of their own look as the theme has them', () => {
  const own = workbookOf(cells)
  change(own, { type: 'drawing.shape.add', sheet, options: { shapeType: 'rectangle', text: 'One' } })
  // The two numbers choose a line and a fill from the theme's lists, and the scheme colours say
  // what they are drawn in: accent2 for the line, accent1 for the fill, lt1 for the text.
  const usual = (line: number, fill: number) =>
    `<xdr:style><a:lnRef idx="${line}"><a:schemeClr val="accent2"/></a:lnRef><a:fillRef idx="${fill}"><a:schemeClr val="accent1"/></a:fillRef><a:effectRef idx="0"><a:schemeClr val="accent1"/></a:effectRef><a:fontRef idx="minor"><a:schemeClr val="lt1"/></a:fontRef></xdr:style>`
  // Takes away what the shape says of itself: everything behind its geometry, and the properties
  // of its text. Only the style element is left to tell how it looks.
  const bare = (style: string) => (text: string) =>
    text
      .replace(/<\/a:prstGeom>.*?<\/xdr:spPr>/s, `</a:prstGeom></xdr:spPr>${style}`)
      .replace(/<a:rPr\b.*?<\/a:rPr>/s, '<a:rPr/>')
  const styleOf = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.drawings![0]!.style
  const lookOf = (style: string) =>
    styleOf(OpenWorkbook.open(fileOf(own, { 'xl/drawings/drawing1.xml': bare(style) }), CLOCK))
  const workbook = OpenWorkbook.open(fileOf(own, { 'xl/drawings/drawing1.xml': bare(usual(2, 1)) }), CLOCK)
  const { theme } = workbook.introduce().model
  change(workbook, { type: 'sheet.add' })
  change(workbook, { type: 'drawing.shape.add', sheet: 'sheet-2', options: { shapeType: 'rectangle' } })
  change(workbook, { type: 'workbook.theme.set', theme: { colors: { ...theme!.colors, accent1: '#123456' } } })
  // The shape follows the new accent1, while the line keeps accent2, which wasn't changed.
  expect(styleOf(workbook)).toMatchObject({ fill: '#123456', lineColor: theme!.colors.accent2 })
  const { accent1, accent2, light1 } = own.introduce().model.theme!.colors
  // An exact comparison, so that nothing else is reported as if the shape had said it. The width
  // of 1 comes from the theme's second line.
  expect(lookOf(usual(2, 1))).toEqual({ fill: accent1, lineColor: accent2, lineWidth: 1, textColor: light1 })
  // Number 0 means no line and no fill, although colours are still named beside it. Reading the
  // colours alone would paint a shape that should be empty.
  expect(lookOf(usual(0, 0))).toMatchObject({ fillEnabled: false, lineEnabled: false })
})

test('mirrored shapes and the heads of lines are read, and stay when something else about them changes', () => {
  const own = workbookOf(cells)
  const anchor = { row: 1, column: 1, width: 100, height: 50 }
  change(own, { type: 'drawing.shape.add', sheet, options: { shapeType: 'homePlate', anchor } })
  change(own, { type: 'drawing.shape.add', sheet, options: { shapeType: 'arrow', anchor } })
  // Sizes are in units of which 9525 make a pixel, so this frame is 300 by 50 pixels.
  const frame = '<a:off x="0" y="0"/><a:ext cx="2857500" cy="476250"/>'
  // The inner frame equals the outer one, so the group neither moves nor scales what it holds and
  // passes on only its mirroring.
  const inner = frame.replace('a:off', 'a:chOff').replace('a:ext', 'a:chExt')
  // The first pattern finds the frame that belongs to the line with an arrow head: its lookahead
  // stops at the next frame, so that of the shape before it can't match. The second wraps the
  // first shape in a group that is mirrored from left to right.
  const mirrored = (text: string) =>
    text
      .replace(/<a:xfrm>(?=(?:(?!<a:xfrm).)*?tailEnd)/s, '<a:xfrm flipV="1">')
      .replace(/<xdr:sp .*?<\/xdr:sp>/s, (shape) => {
        const group = `<xdr:grpSpPr><a:xfrm flipH="1">${frame}${inner}</a:xfrm></xdr:grpSpPr>`
        return `<xdr:grpSp><xdr:nvGrpSpPr><xdr:cNvPr id="90" name="G"/><xdr:cNvGrpSpPr/></xdr:nvGrpSpPr>${group}${shape}</xdr:grpSp>`
      })
  const workbook = OpenWorkbook.open(fileOf(own, { 'xl/drawings/drawing1.xml': mirrored }), CLOCK)
  const drawingsOf = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.drawings
  const [plate, line] = drawingsOf(workbook)
  expect(plate).toMatchObject({ shapeType: 'homePlate', style: { flipH: true } })
  // An arrow comes back from the file as a connector with a head at its end, not under the name it
  // was added with.
  expect(line).toMatchObject({ shapeType: 'connector', style: { flipV: true, endArrow: 'triangle' } })
  // The patch says nothing of the mirroring, which comes from the group and not from the shape. It
  // has to outlast a new rotation and a new fill.
  change(workbook, {
    type: 'drawing.update',
    sheet,
    drawing: plate!.id,
    patch: { style: { rotation: 30, fill: '#00FF00' } },
  })
  change(workbook, { type: 'drawing.update', sheet, drawing: line!.id, patch: { style: { lineColor: '#FF0000' } } })
  const again = drawingsOf(OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK))
  // The line, too, keeps its head and its mirroring although only its colour was set.
  expect(again).toMatchObject([
    { style: { flipH: true, rotation: 30, fill: '#00FF00' } },
    { style: { flipV: true, endArrow: 'triangle', lineColor: '#FF0000' } },
  ])
})

test('a first chart brings the theme along that gives it its colours', () => {
  const entries = readZip(workbookOf(cells).save())
  // Part and relationship go together; a relationship whose part is gone would be a damaged file,
  // not one without a theme.
  entries.delete('xl/theme/theme1.xml')
  const relations = 'xl/_rels/workbook.xml.rels'
  const rest = partOf(entries, relations).replace(/<Relationship [^>]*theme1.xml[^>]*>/, '')
  entries.set(relations, createZipEntry(relations, new TextEncoder().encode(rest)))
  const workbook = OpenWorkbook.open(writeZip(entries.values()), CLOCK)
  const themes = () => [...readZip(workbook.save()).keys()].filter((name) => name.includes('theme'))
  change(workbook, { type: 'cell.set', sheet, address: 'A9', cell: { value: 1 } })
  // An ordinary change mustn't bring in a theme: the file stays without one until something needs
  // it.
  expect(themes()).toEqual([])
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B3' })
  // The chart names its colours by their place in the theme, so without one other programs would
  // have nothing to draw it with.
  expect(themes()).toEqual(['xl/theme/theme1.xml'])
})

test('a changed chart keeps what only its file knows', () => {
  const own = workbookOf(cells)
  change(own, { type: 'chart.create', sheet, range: 'A1:B3', options: { type: 'column', title: 'Old' } })
  const path = 'xl/charts/chart1.xml'
  const workbook = OpenWorkbook.open(
    fileOf(own, {
      // The writer's own gap is removed, and another is put before the first axis id, where the
      // format wants it. The extension at the end stands for content that the model has no field
      // for.
      [path]: (text) =>
        text
          .replace(/<c:gapWidth[^>]*>/, '')
          .replace(/(<c:axId\b)/, '<c:gapWidth val="77"/>$1')
          .replace('</c:chartSpace>', '<c:extLst><c:ext uri="{own}"/></c:extLst></c:chartSpace>'),
    }),
    CLOCK,
  )
  const [chart] = workbook.introduce().model.worksheets[0]!.charts
  change(workbook, { type: 'chart.update', sheet, chart: chart!.id, patch: { title: 'New' } })
  const text = partOf(readZip(workbook.save()), path)
  // The new title must take the place of the old one and not stand beside it. The gap and the
  // extension show that the part is edited and not written afresh from the model.
  expect(text).toContain('New')
  expect(text).not.toContain('Old')
  expect(text).toContain('<c:gapWidth val="77"/>')
  expect(text).toContain('<c:ext uri="{own}"/>')
})

test('a shape that would grow with its cells has the size in the file that it is seen with', () => {
  const own = workbookOf({ A1: 1 })
  const anchor = { row: 1, column: 1, width: 300, height: 200 }
  change(own, { type: 'drawing.shape.add', sheet, options: { shapeType: 'rectangle', anchor } })
  // Without editAs an anchor counts as one that moves and grows with its cells, which is the
  // format's default. Such an anchor says where the shape ends by a cell and not by a size.
  const growing = fileOf(own, { 'xl/drawings/drawing1.xml': (text) => text.replace(' editAs="oneCell"', '') })
  const workbook = OpenWorkbook.open(growing, CLOCK)
  // Hides rows 4 to 23, counted from 1, on which the lower part of the shape lies. If the end cell
  // stayed the same in the file, the shape would be read back lower than its 200 pixels.
  change(workbook, { type: 'row.visibility.set', sheet, index: 3, count: 20, hidden: true })
  const hidden = OpenWorkbook.open(workbook.save(), CLOCK)
  change(hidden, { type: 'row.visibility.set', sheet, index: 3, count: 20, hidden: false })
  const shown = OpenWorkbook.open(hidden.save(), CLOCK)
  // Both ways are covered: hiding must not shrink the shape, and showing the rows again must not
  // stretch it.
  for (const one of [hidden, shown]) expect(one.introduce().model.worksheets[0]!.drawings[0]!.anchor).toEqual(anchor)
})

test('an object that only some programs know stays wrapped when it moves', () => {
  const own = workbookOf(cells)
  change(own, {
    type: 'drawing.shape.add',
    sheet,
    options: { text: 'Press', anchor: { row: 2, column: 1, width: 90, height: 30 } },
  })
  const path = 'xl/drawings/drawing1.xml'
  // Requires="a14" tells programs without that extension to take the fallback, which is empty
  // here. An object that lost its wrapper would be forced on programs that don't know it.
  const open =
    '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">' +
    '<mc:Choice xmlns:a14="http://schemas.microsoft.com/office/drawing/2010/main" Requires="a14">'
  const close = '</mc:Choice><mc:Fallback/></mc:AlternateContent>'
  const workbook = OpenWorkbook.open(
    fileOf(own, { [path]: (text) => text.replace(/<xdr:twoCellAnchor .*<\/xdr:twoCellAnchor>/s, `${open}$&${close}`) }),
    CLOCK,
  )
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 2 })
  const bytes = new Uint8Array(workbook.save())
  const text = partOf(readZip(bytes), path)
  // The wrapper must stand directly around the anchor on both sides, with its declarations
  // unchanged. The anchor inside is the part that may be rewritten.
  expect(text).toContain(`${open}<xdr:twoCellAnchor editAs="oneCell">`)
  expect(text).toContain(`</xdr:twoCellAnchor>${close}`)
  const [shape] = OpenWorkbook.open(bytes, CLOCK).introduce().model.worksheets[0]!.drawings
  // Two rows above take the shape from row 2 to row 4, and it is still read through the wrapper
  // with its text and size.
  expect(shape).toMatchObject({ text: 'Press', anchor: { row: 4, column: 1, width: 90, height: 30 } })
})

test('a chart of a kind that has no editor is copied alone and with its sheet, over the cells of the copy', () => {
  const own = workbookOf(cells)
  change(own, { type: 'chart.create', sheet, range: 'A1:B3', options: { type: 'line' } })
  // Renaming the element in opening and closing tags turns a line chart into an area chart, whose
  // series are written alike.
  const bytes = fileOf(own, { 'xl/charts/chart1.xml': (text) => text.replaceAll('c:lineChart', 'c:areaChart') })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  // The id and the kind are handed over apart, as the source of the copy. The name is left out,
  // since two charts of a sheet shouldn't share one.
  const { id, type: kind, name: _, ...options } = workbook.introduce().model.worksheets[0]!.charts[0]!
  change(workbook, { type: 'chart.create', sheet, range: 'A1', options, copyOf: { id, type: kind } })
  const { worksheets } = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model
  const charts = worksheets.flatMap((one) => one.charts)
  // The copy on the same sheet reads the same cells as its source, while the one that came with
  // its sheet reads those of the copied sheet. That name has blanks and brackets and is therefore
  // quoted.
  expect(charts.map(({ type, series }) => [type, series[0]!.valuesSource])).toEqual([
    ['area', 'Sheet1!$B$2:$B$3'],
    ['area', 'Sheet1!$B$2:$B$3'],
    ['area', "'Sheet1 (2)'!$B$2:$B$3"],
  ])
})

test('an object far from the cell that it counts from begins in the cell below it', () => {
  const own = workbookOf(cells)
  // Three usual columns and 5 pixels, two usual rows and 6 pixels: the offsets reach well beyond
  // the cell A1 from which they count.
  const [offsetX, offsetY] = [3 * DEFAULT_COLUMN_PIXELS + 5, 2 * DEFAULT_ROW_PIXELS + 6]
  const anchor = { row: 0, column: 0, offsetX, offsetY, width: 4, height: 7 }
  change(own, { type: 'drawing.shape.add', sheet, options: { anchor } })
  const { drawings } = OpenWorkbook.open(new Uint8Array(own.save()), CLOCK).introduce().model.worksheets[0]!
  // Whole columns and rows are taken off the offsets, which leaves column 3 with 5 and row 2 with
  // 6. The size isn't touched.
  expect(drawings[0]!.anchor).toEqual({ row: 2, column: 3, offsetX: 5, offsetY: 6, width: 4, height: 7 })
})

test('a form control moves with its cells everywhere in the file', () => {
  const own = workbookOf(cells)
  change(own, { type: 'drawing.shape.add', sheet, options: { anchor: { row: 2, column: 1, width: 90, height: 30 } } })
  // The control repeats its place inside the sheet's own XML, besides the anchor in the drawing.
  // Both have to move, or programs would disagree on where it stands.
  const place =
    '<from><xdr:col>1</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>2</xdr:row><xdr:rowOff>0</xdr:rowOff></from>'
  const control = `<controls><control shapeId="2" name="Box"><controlPr><anchor>${place}</anchor></controlPr></control></controls>`
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/ctrlProp'
  const bytes = fileOf(own, {
    [SHEET]: (text) => text.replace('</worksheet>', `${control}</worksheet>`),
    'xl/worksheets/_rels/sheet1.xml.rels': relationship(type, '../ctrlProps/ctrlProp1.xml'),
    'xl/ctrlProps/ctrlProp1.xml': `<formControlPr objectType="Drop" fmlaLink="B2" fmlaRange="Sheet1!$A$2:$A$3" sel="1"/>`,
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  // One change moves the cells and renames the sheet. The link B2 has no sheet name and only
  // moves, while the range names its sheet and needs both.
  change(
    workbook,
    { type: 'row.insert', sheet, index: 0, count: 2 },
    { type: 'sheet.rename', sheet, name: "Year's list" },
  )
  const saved = readZip(workbook.save())
  expect(partOf(saved, SHEET)).toContain('<xdr:row>4</xdr:row>')
  // In a quoted sheet name an apostrophe is doubled, which the replacement does for the expected
  // text. Type and selection must stay as they were.
  expect(partOf(saved, 'xl/ctrlProps/ctrlProp1.xml')).toContain(
    `objectType="Drop" fmlaLink="B4" fmlaRange="'Year's list'!$A$4:$A$5" sel="1"`.replace("r's", "r''s"),
  )
})

test('a copied sheet has form controls of its own, which write to its own cells', () => {
  const own = workbookOf(cells)
  change(own, { type: 'drawing.shape.add', sheet, options: { anchor: { row: 2, column: 1, width: 90, height: 30 } } })
  const base = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
  const control = `<controls><control shapeId="2" r:id="own1" xmlns:r="${base}"/></controls>`
  // A control is spread over four places: the sheet, the drawing, the older drawing and its
  // properties. The helper gives the same id each time, so that of the older drawing is renamed
  // before the second relationship is added.
  const bytes = fileOf(own, {
    [SHEET]: (text) => text.replace('</worksheet>', `${control}</worksheet>`),
    'xl/drawings/drawing1.xml': (text) => text.replace('<xdr:cNvPr ', '$&hidden="1" '),
    'xl/worksheets/_rels/sheet1.xml.rels': (text) =>
      relationship(
        `${base}/ctrlProp`,
        '../ctrlProps/ctrlProp1.xml',
      )(relationship(`${base}/vmlDrawing`, '../drawings/vmlDrawing1.vml')(text).replace('own1', 'own2')),
    // Many programs write these as web pages were written.
    'xl/drawings/vmlDrawing1.vml':
      '<xml><v:shape id="_x0000_s2" type="#_x0000_t201">a<br>b<x:FmlaLink>Sheet1!$B$2</x:FmlaLink></v:shape></xml>',
    'xl/ctrlProps/ctrlProp1.xml': '<formControlPr objectType="CheckBox" fmlaLink="Sheet1!$B$2"/>',
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const insert = (at: string) => change(workbook, { type: 'row.insert', sheet: at, index: 0, count: 1 })
  // The link starts at B2. One row before copying takes both sheets to B3, one more takes the
  // first to B4, and two more take the copy to B5, so a link that followed the wrong sheet would
  // show a different number.
  insert(sheet)
  change(workbook, { type: 'sheet.duplicate', sheet })
  insert(sheet)
  insert(workbook.introduce().model.worksheets[1]!.id)
  insert(workbook.introduce().model.worksheets[1]!.id)
  const saved = readZip(workbook.save())
  // The number is read from the copied sheet instead of being fixed here. What counts is that it
  // is a new one and the same in all the parts of the copy.
  const [number] = /(?<=shapeId=")\d+/.exec(partOf(saved, 'xl/worksheets/sheet2.xml'))!
  expect(number).not.toBe('2')
  expect(partOf(saved, 'xl/drawings/drawing2.xml')).toContain(`id="${number}"`)
  // The copy is written as proper XML, so the open line break of the source comes out closed.
  expect(partOf(saved, 'xl/drawings/vmlDrawing2.vml')).toMatch(new RegExp(`id="_x0000_s${number}".*a<br/>b`))
  expect(partOf(saved, 'xl/ctrlProps/ctrlProp2.xml')).toContain(`fmlaLink="'Sheet1 (2)'!$B$5"`)
  // The first control must not have followed the rows that were inserted in the copy.
  expect(partOf(saved, 'xl/ctrlProps/ctrlProp1.xml')).toContain('fmlaLink="Sheet1!$B$4"')
})

/** Two controls, the second with a picture of its own. */
function fileWithControls(): Uint8Array {
  const own = workbookOf(cells)
  const options = { anchor: { row: 2, column: 1, width: 90, height: 30 } }
  change(own, { type: 'drawing.shape.add', sheet, options }, { type: 'drawing.shape.add', sheet, options })
  const image = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image'
  // The picture is an attribute with the id of a relationship, or an empty string for a control
  // that has none.
  const control = (id: number, picture: string) =>
    `<control shapeId="${id}"><controlPr xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"${picture}/></control>`
  return fileOf(own, {
    'xl/drawings/drawing1.xml': (text) => text.replace(/<xdr:cNvPr /g, '$&hidden="1" '),
    'xl/worksheets/_rels/sheet1.xml.rels': relationship(image, '../media/image1.emf'),
    'xl/media/image1.emf': 'picture',
    // The two shapes that were added are expected to be numbered 2 and 3, and the controls refer
    // to them by these numbers.
    [SHEET]: (text) =>
      text.replace('</worksheet>', `<controls>${control(2, '')}${control(3, ' r:id="own1"')}</controls></worksheet>`),
  })
}

test('the stand-in of a control is hidden unless the file has a picture of the control', () => {
  const { drawings } = OpenWorkbook.open(fileWithControls(), CLOCK).introduce().model.worksheets[0]!
  // Both shapes are hidden in the drawing. The second comes out as a visible image nonetheless,
  // because its control has a picture to show in place of the shape.
  expect(drawings.map(({ type, hidden }) => [type, hidden])).toEqual([
    ['shape', true],
    ['image', undefined],
  ])
})

test('of a damaged picture is shown what can be read', () => {
  const file = fileWithControls()
  // Decoding one byte to one character makes the place in the text that of the byte in the file.
  // This works only while such a short part is stored without compression; otherwise the word
  // wouldn't be found.
  const at = new TextDecoder('latin1').decode(file).indexOf('picture')
  // The capital "P" changes a single byte in a copy of the file, so the part no longer fits its
  // checksum, though its bytes can still be read.
  const { drawings } = OpenWorkbook.open(file.with(at, 0x50), CLOCK).introduce().model.worksheets[0]!
  expect(drawings[1]).toMatchObject({ data: expect.stringContaining(btoa('Picture')) })
})

test('the cells that were selected are selected again', () => {
  const view =
    '<sheetViews><sheetView workbookViewId="0"><selection activeCell="B3" sqref="D1 B2:C3"/></sheetView></sheetViews>'
  const bytes = fileOf(workbookOf(cells), {
    // The view must stand before sheetFormatPr, as the format fixes the order of elements, and a
    // view that is there already is removed so that there aren't two.
    [SHEET]: (text) => text.replace(/<sheetViews>.*<\/sheetViews>/, '').replace('<sheetFormatPr', `${view}$&`),
  })
  const { selection } = OpenWorkbook.open(bytes, CLOCK).introduce().state
  // The main range is the area that holds the active cell B3, not the first one of the list. The
  // list keeps its order.
  expect(selection).toEqual({ sheetId: sheet, range: 'B2:C3', ranges: ['D1', 'B2:C3'], activeCell: 'B3' })
})

test('only the sheet that is shown stays selected, since others change all selected sheets as one', () => {
  const view = '<sheetViews><sheetView tabSelected="1" workbookViewId="0"/></sheetViews>'
  const others = ['xl/worksheets/sheet2.xml', 'xl/worksheets/sheet3.xml']
  const select = (text: string) =>
    text.replace(/<sheetViews>.*<\/sheetViews>/, '').replace('<sheetFormatPr', `${view}$&`)
  // The first two sheets are both marked as selected, as after choosing two tabs; the third is
  // there to show that it doesn't become so.
  const bytes = fileOf(workbookOf(cells, { Second: { A1: 1 }, Third: { A1: 1 } }), {
    [SHEET]: select,
    [others[0]!]: select,
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const selected = () => {
    const entries = readZip(workbook.save())
    return [SHEET, ...others].filter((path) => partOf(entries, path).includes('tabSelected="1"'))
  }
  // As long as nothing is changed, the file's own selection is written back.
  expect(selected()).toEqual([SHEET, others[0]])
  change(workbook, { type: 'sheet.activate', sheet: 'sheet-2' })
  // Activating the second sheet must also take the mark from the first, whose part would otherwise
  // need no writing.
  expect(selected()).toEqual([others[0]])
  change(workbook, { type: 'cell.set', sheet, address: 'A1', cell: { value: 'x' } })
  // Changing a cell writes the first sheet anew, although it isn't the one shown. It mustn't come
  // back with its old mark.
  expect(selected()).toEqual([others[0]])
})

test('relationships in another encoding don’t keep anything from being added', () => {
  const own = workbookOf(cells)
  change(own, { type: 'chart.create', sheet, range: 'A1:B3' })
  const path = 'xl/drawings/_rels/drawing1.xml.rels'
  const entries = readZip(own.save())
  // Written as one byte, this letter isn't valid UTF-8. It stands in a comment, so the
  // relationships themselves are still readable.
  const text = partOf(entries, path).replace('</Relationships>', '<!-- \xe9 --></Relationships>')
  // Each character becomes one byte, which is what makes the encoding differ. That holds for
  // characters up to 255, and the rest of the text is plain ASCII.
  entries.set(
    path,
    createZipEntry(
      path,
      Uint8Array.from(text, (character) => character.charCodeAt(0)),
    ),
  )
  const workbook = OpenWorkbook.open(writeZip(entries.values()), CLOCK)
  const data = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='
  // The image needs a relationship of its own in the very part that has the odd byte, next to that
  // of the chart.
  change(workbook, { type: 'drawing.image.add', sheet, data })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model.worksheets[0]!
  expect(saved.drawings).toMatchObject([{ data }])
})

test('connections are named without what they connect with', () => {
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
  const bytes = fileOf(workbookOf(cells), {
    'xl/_rels/workbook.xml.rels': relationship(`${office}/connections`, 'connections.xml'),
    'xl/connections.xml':
      '<connections xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><connection id="1" name="Sales" ' +
      'type="5" refreshOnLoad="1"><dbPr connection="Password=secret"/></connection></connections>',
  })
  const { model } = OpenWorkbook.open(bytes, CLOCK).introduce()
  // The comparison is exact, so any further field, such as the string by which the program
  // connects, would fail it. Type 5 is told as "oledb".
  expect(model.connections).toEqual([{ id: '1', name: 'Sales', type: 'oledb', refreshOnOpen: true }])
})

test('names of another workbook stand for the cells that are remembered', () => {
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
  const main = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"'
  // The formulas 1+1, 1+2 and 1+3 only mark places: they are swapped below for references to the
  // other workbook, where [1] is the first one listed.
  const bytes = fileOf(workbookOf({ A1: '=1+1', A2: '=1+2', A3: '=1+3' }), {
    'xl/_rels/workbook.xml.rels': relationship(`${office}/externalLink`, 'externalLinks/link1.xml'),
    'xl/workbook.xml': (text) =>
      text.replace(
        '</sheets>',
        `</sheets><externalReferences><externalReference xmlns:r="${office}" r:id="own1"/></externalReferences>`,
      ),
    'xl/externalLinks/link1.xml':
      `<externalLink ${main}><externalBook><sheetNames><sheetName val="Data"/></sheetNames><definedNames>` +
      '<definedName name="Rate" refersTo="=Data!$B$2"/></definedNames><sheetDataSet><sheetData sheetId="0">' +
      '<row r="2"><cell r="B2"><v>5</v></cell></row></sheetData></sheetDataSet></externalBook></externalLink>',
    // The third cell asks for a name that the other workbook doesn't define and gets 7 as its
    // remembered value, so it is plain to see whether that value is kept.
    [SHEET]: (text) =>
      text
        .replace('1+1', '[1]!Rate*2')
        .replace('1+2', '[1]Data!Rate')
        .replace(/1\+3<\/f><v>\d/, '[1]!Gone</f><v>7'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  // Calculating is needed because the first two cells still have the results of the old formulas,
  // 2 and 3.
  workbook.calculate()
  // Rate leads to B2 of "Data", where 5 is remembered: 5 * 2 = 10, and 5 when the name is asked
  // for by its sheet. The unknown name leaves the 7 alone.
  expect(valuesOf(workbook)).toEqual({ A1: 10, A2: 5, A3: 7 })
  change(workbook, { type: 'externalLink.update', link: 'link-1', patch: { cachedValues: { Data: { B2: 6 } } } })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)
  saved.calculate()
  // The new 6 must have reached the part of the link, since this workbook was opened from the
  // saved file: 6 * 2 = 12.
  expect(valuesOf(saved)).toEqual({ A1: 12, A2: 6, A3: 7 })
})

test('rules keep what only their file knows when another one is changed or removed', () => {
  // The three rules have the same range and operator and differ in their priority and in one
  // attribute that the model doesn't know.
  const ruleOf = (priority: number, more: string) =>
    `<conditionalFormatting sqref="B2:B3"><cfRule type="cellIs" priority="${priority}" operator="greaterThan" ${more}>` +
    '<formula>1</formula></cfRule></conditionalFormatting>'
  const bytes = fileOf(workbookOf(cells), {
    [SHEET]: (text) =>
      text.replace('</sheetData>', `</sheetData>${ruleOf(1, '')}${ruleOf(2, 'own="kept"')}${ruleOf(3, '')}`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const rulesOf = () => workbook.introduce().model.worksheets[0]!.conditionalFormatting
  const [first, second, third] = rulesOf().map(({ id }) => id)
  const at = { sheet, ranges: ['B2:B3'] }
  const rule = { type: 'cellIs', operator: 'lessThan', formula1: '9' } as const
  // The first rule goes and the third is replaced in one change, so the second must be untouched
  // between two changed neighbours.
  change(
    workbook,
    { type: 'conditionalFormatting.remove', ...at, rule: first! },
    { type: 'conditionalFormatting.add', ...at, rule, replaces: third! },
  )
  // Priorities aren't counted anew: the second rule keeps its 2, and the new one takes the 3 of
  // the rule it replaces.
  expect(rulesOf()).toMatchObject([
    { id: second, priority: 2 },
    { operator: 'lessThan', priority: 3 },
  ])
  expect(partOf(readZip(workbook.save()), SHEET)).toContain('own="kept"')
})

test('icons that were chosen one by one are those of their cells, also in a copied sheet', () => {
  const x14 = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main'
  // The values 1, 3 and 5 meet the bounds 0, 3 and 5, and a value that equals a bound belongs to
  // it. Each cell thus gets another of the three icons.
  const point = (value: number) => `<x14:cfvo type="num"><xm:f>${value}</xm:f></x14:cfvo>`
  const extension =
    `<extLst><ext xmlns:x14="${x14}" uri="{78C0D931-6437-407d-A8EE-F0AAD7539E65}"><x14:conditionalFormattings>` +
    '<x14:conditionalFormatting xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main">' +
    '<x14:cfRule type="iconSet" priority="1" id="{A0000000-0000-0000-0000-000000000001}">' +
    `<x14:iconSet iconSet="3Arrows" custom="1">${point(0)}${point(3)}${point(5)}<x14:cfIcon iconSet="3Symbols" iconId="0"/>` +
    '<x14:cfIcon iconSet="NoIcons" iconId="0"/><x14:cfIcon iconSet="3Stars" iconId="2"/></x14:iconSet></x14:cfRule>' +
    '<xm:sqref>A1:A3</xm:sqref></x14:conditionalFormatting></x14:conditionalFormattings></ext></extLst>'
  const bytes = fileOf(workbookOf({ A1: 1, A2: 3, A3: 5 }), {
    [SHEET]: (text) => text.replace('</worksheet>', `${extension}</worksheet>`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)
  saved.calculate()
  for (const { id } of saved.introduce().model.worksheets) {
    const iconOf = (address: string) => saved.conditionalVisual(id, address).icon?.symbol
    // The icons come from three different sets. "NoIcons" means that the cell shows none, which is
    // not the same as falling back to the arrows that the rule names.
    expect(['A1', 'A2', 'A3'].map(iconOf)).toEqual(['✖', undefined, '★'])
  }
  const written = [...readZip(workbook.save()).keys()].filter((path) => path.startsWith('xl/worksheets/sheet'))
  // Each sheet's extension needs an id in the full form for its rule, the copy's as well.
  for (const path of written)
    expect(partOf(readZip(workbook.save()), path)).toMatch(/<x14:cfRule [^>]*id="\{[-\dA-F]{36}\}"/)
})

test('a copied sheet has the rules that read other sheets, too', () => {
  const x14 = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main'
  const rule = (type: string, priority: number, ...formulas: string[]) =>
    '<x14:conditionalFormatting xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main">' +
    `<x14:cfRule type="${type}" priority="${priority}" id="{A0000000-0000-0000-0000-00000000000${priority}}">` +
    formulas.map((formula) => `<xm:f>${formula}</xm:f>`).join('') +
    '<x14:dxf><font><b/></font></x14:dxf></x14:cfRule><xm:sqref>A1:A3</xm:sqref></x14:conditionalFormatting>'
  // One rule compares a cell with another sheet, the other asks for how its text begins and holds
  // the text's source as a second formula.
  const extension =
    `<extLst><ext xmlns:x14="${x14}" uri="{78C0D931-6437-407d-A8EE-F0AAD7539E65}"><x14:conditionalFormattings>` +
    rule('expression', 1, 'A1=Other!$A$1') +
    rule('beginsWith', 2, 'LEFT(A1,LEN(Other!$A$2))=Other!$A$2', 'Other!$A$2') +
    '</x14:conditionalFormattings></ext></extLst>'
  const bytes = fileOf(workbookOf({ A1: 1, A2: 'Tea pot', A3: 'Pot' }, { Other: { A1: 1, A2: 'Tea' } }), {
    [SHEET]: (text) => text.replace('</worksheet>', `${extension}</worksheet>`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK)
  const [own, copy] = saved.introduce().model.worksheets
  for (const { id } of [own!, copy!]) {
    const isBold = (address: string) => saved.conditionalVisual(id, address).style?.font?.bold
    // A1 equals the 1 on the other sheet, "Tea pot" begins with "Tea", and "Pot" meets neither
    // rule. The copy comes directly behind its source, so it is the second of the list.
    expect(['A1', 'A2', 'A3'].map(isBold)).toEqual([true, true, undefined])
  }
  // The third part is the copy, since "Other" has the second. Its rules are written as plain ones,
  // which the check on bold cells above shows to work.
  expect(partOf(readZip(workbook.save()), 'xl/worksheets/sheet3.xml')).not.toContain('x14:cfRule')
})

test('names keep their comments when another one is added, they name other cells or another sheet knows them', () => {
  // The second name belongs to a macro and isn't a range. Its attributes must come through
  // although it is neither changed nor understood as cells.
  const names =
    '<definedNames><definedName name="Rate" comment="Of the &quot;old&quot; bank">Sheet1!$A$1</definedName>' +
    '<definedName name="Run" function="1" vbProcedure="1">Run</definedName></definedNames>'
  const bytes = fileOf(workbookOf({ A1: 1 }), {
    'xl/workbook.xml': (text) => text.replace('</sheets>', `</sheets>${names}`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const define = (name: string, formula: string) => ({ type: 'name.define', name, formula }) as const
  // One name is added and another gets a new target. The action says nothing of the comment, so it
  // has to be taken from the name that was there, with its quotes escaped again.
  change(workbook, define('Other', '=Sheet1!$B$1'), define('Rate', '=Sheet1!$C$1'))
  const text = partOf(readZip(workbook.save()), 'xl/workbook.xml')
  expect(text).toContain('<definedName name="Rate" comment="Of the &quot;old&quot; bank">Sheet1!$C$1<')
  expect(text).toContain('<definedName name="Run" function="1" vbProcedure="1">')

  // Deleting and defining in one change moves the name from the workbook to a sheet. The comment
  // goes along, although the new definition has a scope and the old one had none.
  change(workbook, { type: 'name.delete', name: 'Rate' }, { ...define('Rate', '=Sheet1!$C$1'), scopeSheetId: sheet })
  expect(partOf(readZip(workbook.save()), 'xl/workbook.xml')).toContain(
    '<definedName name="Rate" localSheetId="0" comment="Of the &quot;old&quot; bank">Sheet1!$C$1<',
  )
})

test('who joins others in a workbook saves its hidden names and comments on names, too', () => {
  const names =
    '<definedName name="Rate" comment="Of the bank">Sheet1!$A$1</definedName>' +
    '<definedName name="Secret" hidden="1">Sheet1!$A$1</definedName>'
  const bytes = fileOf(workbookOf({ A1: 1 }), {
    'xl/workbook.xml': (text) => text.replace('</sheets>', `</sheets><definedNames>${names}</definedNames>`),
  })
  // Both start from the same bytes, as two people would who open one file. Only the first one
  // makes a change.
  const [first, joined] = [OpenWorkbook.open(bytes, CLOCK), OpenWorkbook.open(bytes, CLOCK)]
  change(first, { type: 'row.insert', sheet, index: 0, count: 1 })
  // The state has to bring more than the model lists: a hidden name and a comment, both with their
  // references moved by the inserted row. In the replacement below "$2" is plain text, as a
  // pattern that is a string has no groups.
  joined.restoreState(first.exportState())
  expect(partOf(readZip(joined.save()), 'xl/workbook.xml')).toContain(names.replaceAll('$A$1', '$A$2'))
})

test('a copied sheet declares the namespaces of what its rows keep', () => {
  const own = 'xmlns:own="urn:own" xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"'
  const bytes = fileOf(workbookOf(cells), {
    // The prefix is declared on the root, far from the row that uses it. Copying the row without
    // the declaration would give XML that can't be read.
    [SHEET]: (text) =>
      text
        .replace('<worksheet ', `<worksheet ${own} mc:Ignorable="own" `)
        .replace('<row r="1"', '<row r="1" own:level="3"'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  const text = partOf(readZip(workbook.save()), 'xl/worksheets/sheet2.xml')
  expect(text).toContain('own:level="3"')
  // The list of prefixes to be ignored matters as well: without it, a program that doesn't know
  // this one may refuse the sheet.
  expect(text).toMatch(/<worksheet [^>]*xmlns:own="urn:own"[^>]* mc:Ignorable="own"/)
})

test('a chart sheet is shown with the values that the file remembers, and kept', () => {
  const own = workbookOf({ A1: 'Tea', A2: 'Milk', B1: 4, B2: 9 }, { Notes: { A1: 1 } })
  const options = { type: 'pie', firstRowAsHeaders: false, firstColumnAsCategories: true, title: 'Drinks' } as const
  change(own, { type: 'chart.create', sheet, range: 'A1:B2', options })
  // Changing the type of the first relationship makes a chart sheet of Sheet1, so the cells that
  // the chart reads are no longer there. The language is a detail that only the chart's part
  // knows.
  const bytes = fileOf(own, {
    'xl/_rels/workbook.xml.rels': (text) => text.replace('/worksheet"', '/chartsheet"'),
    'xl/charts/chart1.xml': (text) => text.replace(/<c:chartSpace[^>]*>/, '$&<c:lang val="cy-GB"/>'),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const shown = { name: 'Sheet1', isActive: true, chart: { type: 'pie', title: 'Drinks' } }
  const { worksheets, chartSheets } = workbook.introduce().model
  expect([worksheets.map(({ name }) => name), chartSheets]).toMatchObject([['Notes'], [shown]])
  // The chart is asked for through a worksheet's id, as its own sheet isn't among the worksheets.
  // The values 4 and 9 can only come from what the chart remembers.
  const data = query(workbook, { type: 'chart.data', sheet: worksheets[0]!.id, chart: chartSheets![0]!.chart.id })
  expect(data).toMatchObject({ series: [{ values: [4, 9] }] })
  // Copies look as it does.
  const read = { type: 'chart.markup', sheet: worksheets[0]!.id, chart: chartSheets![0]!.chart.id }
  expect(query(workbook, read)).toMatchObject({ markup: expect.stringContaining('cy-GB') })

  change(workbook, { type: 'cell.set', sheet: worksheets[0]!.id, address: 'A2', cell: { value: 2 } })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model
  // A change on the other sheet and a save leave the chart sheet in its place, still active.
  expect(saved.chartSheets).toMatchObject([shown])
})

test('names of a chart sheet stay its own, follow their cells and aren’t listed', () => {
  const scoped = (name: string, source: string) =>
    `<definedName name="${name}" localSheetId="0">${source}</definedName>`
  // The number 0 counts all tabs, chart sheets included, so both names belong to the chart sheet
  // while their cells lie on "Notes".
  const names = scoped('Span', 'Notes!$A$1') + scoped('_xlnm.Print_Area', 'Notes!$A$1')
  const bytes = fileOf(workbookOf({}, { Notes: { A1: 1 } }), {
    'xl/_rels/workbook.xml.rels': (text) => text.replace('/worksheet"', '/chartsheet"'),
    'xl/workbook.xml': (text) => text.replace('</sheets>', `</sheets><definedNames>${names}</definedNames>`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  const notes = workbook.introduce().model.worksheets[0]!.id
  // The second action defines the same name for the whole workbook. It must stand beside the chart
  // sheet's own and not replace it.
  change(
    workbook,
    { type: 'row.insert', sheet: notes, index: 0, count: 1 },
    { type: 'name.define', name: 'Span', formula: '=Notes!$B$1' },
  )
  expect(workbook.introduce().model.definedNames).toEqual([{ name: 'Span', formula: '=Notes!$B$1' }])
  const text = partOf(readZip(workbook.save()), 'xl/workbook.xml')
  // Both scoped names moved from row 1 to row 2 with the inserted row, though the list above shows
  // only the workbook's own.
  expect(text).toContain(scoped('Span', 'Notes!$A$2') + scoped('_xlnm.Print_Area', 'Notes!$A$2'))
})

test('a chart follows its cells although those of another series are gone', () => {
  const own = workbookOf({ A1: 'Tea', B1: 'Milk', A2: 4, B2: 9 })
  change(own, {
    type: 'chart.create',
    sheet,
    range: 'A1:B2',
    options: { seriesIn: 'columns', firstRowAsHeaders: true },
  })
  // Only the first series loses its reference, as the replacement meets its values first. The
  // second still points to B2.
  const bytes = fileOf(own, { 'xl/charts/chart1.xml': (text) => text.replace('Sheet1!$A$2', 'Sheet1!#REF!') })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'cell.set', sheet, address: 'B2', cell: { value: 10 } })
  const [chart] = workbook.introduce().model.worksheets[0]!.charts
  const data = query(workbook, { type: 'chart.data', sheet, chart: chart!.id })
  // The first series shows the 4 that the chart remembers, and the second the new 10. A lost
  // reference must not freeze the whole chart.
  expect(data).toMatchObject({ series: [{ values: [4] }, { values: [10] }] })
})

test('a workbook of chart sheets alone takes a worksheet once it has cells', () => {
  const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
  const bytes = fileOf(workbookOf({}), {
    'xl/_rels/workbook.xml.rels': (text) => text.replace(`${office}/worksheet`, `${office}/chartsheet`),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  // The model offers a worksheet to work on even here, where the file has none.
  const [only] = workbook.introduce().model.worksheets
  change(workbook, { type: 'cell.set', sheet: only!.id, address: 'A1', cell: { value: 'kept' } })
  const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model.worksheets
  // Once it has a cell, that worksheet is written and keeps its id, so whatever refers to it stays
  // valid after saving.
  expect(saved.map(({ id, cells: own }) => [id, own.A1?.value])).toEqual([[only!.id, 'kept']])
})

describe('damage', () => {
  test('in a part beside the cells keeps nobody from opening, changing and saving', () => {
    const own = workbookOf(cells)
    change(
      own,
      { type: 'note.set', sheet, address: 'A1', note: 'Note' },
      { type: 'drawing.shape.add', sheet, options: { text: 'Shape' } },
    )
    // Half of a part is sure to lack its closing tags, so it can't be read as XML.
    const broken = (text: string) => text.slice(0, text.length / 2)
    const bytes = fileOf(own, {
      'docProps/core.xml': broken,
      'xl/comments1.xml': broken,
      'xl/drawings/drawing1.xml': broken,
      'xl/theme/theme1.xml': broken,
    })
    const workbook = OpenWorkbook.open(bytes, CLOCK)
    // The new note and the new shape go to just those parts that are damaged, which therefore have
    // to be made anew.
    change(
      workbook,
      { type: 'note.set', sheet, address: 'B2', note: 'Another' },
      { type: 'drawing.shape.add', sheet, options: { text: 'Other' } },
    )
    const saved = OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK).introduce().model.worksheets[0]!
    // The cell keeps its value next to the note. Of the drawings only the new one is left, as the
    // old one was lost with its part.
    expect(saved.cells.B2).toMatchObject({ value: 3, note: 'Another' })
    expect(saved.drawings.map(({ text }) => text)).toEqual(['Other'])
  })

  // Cells are what a workbook is for, so here nothing may be left out in silence. The first case
  // breaks the XML; the second is sound XML whose column lies beyond the last one.
  test.each([
    ['cut off', (text: string) => text.slice(0, text.indexOf('</row>'))],
    ['with an impossible address', (text: string) => text.replace('r="A1"', 'r="AAAA1"')],
  ])('in the cells is told: a sheet %s', (_, damage) => {
    const bytes = fileOf(workbookOf(cells), { [SHEET]: damage })
    expect(() => OpenWorkbook.open(bytes, CLOCK)).toThrow(/^The workbook is damaged/)
  })

  test('in the list of texts leaves cells empty, also once other texts are written', () => {
    // Only the first text stays, while the cells still ask for the other two by their numbers.
    const bytes = fileOf(workbookOf({ A1: 'Brush', A2: 'Rod', B1: 'Rope' }), {
      'xl/sharedStrings.xml': (text) => text.replace(/(<si>.*?<\/si>).*(?=<\/sst>)/s, '$1'),
    })
    const workbook = OpenWorkbook.open(bytes, CLOCK)
    change(workbook, { type: 'cell.set', sheet, address: 'C9', cell: { value: 'New' } })
    const saved = new Uint8Array(workbook.save())
    const parts = readZip(saved)
    const count = partOf(parts, 'xl/sharedStrings.xml').match(/<si>/g)!.length
    const named = partOf(parts, SHEET).matchAll(/t="s"[^>]*><v>(\d+)/g)
    // The new text takes a place at the end of the shortened list, where a number without a text
    // already points. Written back as they were, the old cells would suddenly show "New", so no
    // number may reach the count.
    expect(Math.max(...Array.from(named, ([, index]) => Number(index)))).toBeLessThan(count)
    const texts = Object.values(valuesOf(OpenWorkbook.open(saved, CLOCK)))
    // The cells whose texts are gone may come back as empty texts, which are filtered out before
    // comparing.
    expect(texts.filter((text) => text !== '')).toEqual(['Brush', 'New'])
  })

  test('in its looks leaves plain cells, which others can be made bold beside', () => {
    const own = workbookOf({ A1: 'Brush', A2: 'Rod', B1: 'Rope' })
    const bold = (at: string) => ({ type: 'range.format', sheet, range: at, style: { font: { bold: true } } }) as const
    change(own, bold('A1'), { type: 'range.format', sheet, range: 'B1', style: { fill: '#FF0000' } })
    // The looks go with their relationship, but the cells keep the numbers by which they refer to
    // them.
    const entries = readZip(own.save())
    entries.delete('xl/styles.xml')
    const relations = 'xl/_rels/workbook.xml.rels'
    const without = partOf(entries, relations).replace(/<Relationship [^>]*styles\.xml"[^>]*>/, '')
    entries.set(relations, createZipEntry(relations, new TextEncoder().encode(without)))
    const workbook = OpenWorkbook.open(writeZip(entries.values()), CLOCK)
    // This makes the first new look, which could get a number that A1 or B1 still holds. These two
    // must not turn bold with it.
    change(workbook, bold('A2'))
    const looks = (one: OpenWorkbook) => {
      const { cells: found } = one.introduce().model.worksheets[0]!
      return ['A1', 'A2', 'B1'].map((at) => [found[at]!.style?.font?.bold, found[at]!.style?.fill])
    }
    // Taking the first entry of an empty list gives undefined, so only A2 is expected to be bold
    // and no cell to have a fill.
    const expected = [[], [true], []].map(([isBold]) => [isBold, undefined])
    expect(looks(workbook)).toEqual(expected)
    expect(looks(OpenWorkbook.open(new Uint8Array(workbook.save()), CLOCK))).toEqual(expected)
  })

  test('in a single number shows what stands there', () => {
    // The cell says that it holds a number, but the text isn't one. It is shown as it stands
    // instead of becoming 0 or closing the whole file.
    const bytes = fileOf(workbookOf(cells), { [SHEET]: (text) => text.replace('<v>3</v>', '<v>three</v>') })
    expect(Object.values(valuesOf(OpenWorkbook.open(bytes, CLOCK)))).toContain('three')
  })
})

test('people who are mentioned in comments stay so when others are answered or the text changes before them', () => {
  const author = { id: 'u1', name: 'Ann' }
  const first = workbookOf({ A1: 1 })
  change(
    first,
    { type: 'comment.add', sheet, address: 'A1', text: 'Ask @Bob or @Zoe now', author },
    { type: 'comment.add', sheet, address: 'A2', text: 'Ask @Bob', author },
  )
  const mention = (start: number) =>
    `<mention mentionpersonId="{B}" mentionId="{M${start}}" startIndex="${start}" length="4"/>`
  const extension = '<extLst><ext xmlns:y="urn:y" uri="{T}"><y:task/></ext></extLst>'
  const path = 'xl/threadedComments/threadedComment1.xml'
  const workbook = OpenWorkbook.open(
    fileOf(first, {
      // The first comment gets both mentions and an extension, the second just one, so that an
      // untouched comment can be compared as well.
      [path]: (text) =>
        text
          .replace('now</text>', `now</text><mentions>${mention(4)}${mention(12)}</mentions>${extension}`)
          .replace('@Bob</text>', `@Bob</text><mentions>${mention(4)}</mentions>`),
    }),
    CLOCK,
  )
  const [one] = workbook.introduce().model.worksheets[0]!.threadedComments
  change(workbook, { type: 'comment.update', comment: one!.id, text: 'Ask @Tim or @Zoe' })
  change(workbook, { type: 'comment.update', comment: one!.id, text: 'Ask @Timothy or @Zoe now' })
  const text = partOf(readZip(workbook.save()), path)
  const moved = mention(12).replace('startIndex="12"', 'startIndex="16"')
  expect(text).toContain(`@Zoe now</text><mentions>${moved}</mentions>${extension}`)
  expect(text).toContain(`<text>Ask @Bob</text><mentions>${mention(4)}</mentions>`)
})

test('shapes that nobody sees, as stand in for check boxes, stay so on a copied sheet', () => {
  const made = workbookOf({ A1: 'Form' })
  change(made, { type: 'drawing.shape.add', sheet, options: { text: 'Yes' } })
  // Other programs hide the shape that belongs to a check box and draw the box themselves. Shown
  // on the copy, it would lie there as a second object.
  const bytes = fileOf(made, {
    'xl/drawings/drawing1.xml': (text) => text.replace('<xdr:cNvPr ', '<xdr:cNvPr hidden="1" '),
  })
  const workbook = OpenWorkbook.open(bytes, CLOCK)
  change(workbook, { type: 'sheet.duplicate', sheet })
  const { worksheets } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model
  // The hidden state is compared after saving, so it has to be in the drawing of the copy and not
  // only in memory.
  expect(worksheets.map(({ drawings }) => drawings.map(({ hidden }) => hidden))).toEqual([[true], [true]])
})
