/*
 * Runs table commands against a kernel opened on a small document and checks the texts, ids,
 * widths, revisions and saved XML that they leave. Most tests start from the same three by three
 * table and read it back as a grid of texts, in which merged cells are repeated over the places
 * they cover. Because a command can replace the table, the helpers look it up anew in the current
 * document at each call. Tests of tracked changes also decide each revision both ways and repeat
 * that on a reopened copy of the saved document.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import {
  blockPlainText,
  type DocxCommand,
  numberingPresets,
  type ParagraphBlock,
  resolveParagraphFormats,
  type TableBlock,
  tableCellGrid,
  type TextNode,
  walkInlineNodes,
} from '@/word/model'
import { body, ids, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/** Three by three, the cells named by row and column. */
function open(): WordKernel {
  const kernel = openDocument(body('before', 'after'))
  const values = ['1', '2', '3'].map((row) => ['a', 'b', 'c'].map((column) => column + row))
  const at = { blockId: ids(kernel)[0]!, offset: 6 }
  run(kernel, { type: 'table.insert', at, rows: 3, columns: 3, values })
  return kernel
}

/**
 * Finds the first table at the top level only. Where a test has two tables, the one nearer the
 * start is meant.
 */
const tableOf = (kernel: WordKernel): TableBlock =>
  kernel.document.blocks.find((block): block is TableBlock => block.type === 'table')!

/**
 * The paragraphs are joined without a separator, unlike in shown(): a cell merged from b1 and b2
 * is found as "b1b2", though it is displayed as "b1+b2". A text that occurs twice yields the first
 * cell in the grid.
 */
const cellId = (kernel: WordKernel, text: string): string =>
  tableCellGrid(tableOf(kernel)).find(({ cell }) => cell.blocks.map(blockPlainText).join('') === text)!.cell.id

/** Each row as it shows: a merged cell stands in all places that it covers. */
function shown(kernel: WordKernel): string[] {
  const table = tableOf(kernel)
  const grid = tableCellGrid(table)
  // The width comes from the table's own columns and not from the cells, so that cells and columns
  // which no longer agree are noticed.
  const columns = table.columns!.length
  return table.rows.map((_, row) =>
    Array.from({ length: columns }, (__, column) => {
      const covers = grid.filter(
        (each) =>
          each.rowIndex <= row && row <= each.rowEndIndex && each.columnStart <= column && column <= each.columnEnd,
      )
      // Exactly one cell must cover each place. A gap gives none and an overlap two, so calling
      // this helper already checks that the spans fit together, whatever texts are expected.
      expect(covers).toHaveLength(1)
      return covers[0]!.cell.blocks.map(blockPlainText).join('+') || '-'
    }).join(' '),
  )
}

/**
 * Commands are made only when their turn comes, since the ids of rows and cells depend on what the
 * commands before them did.
 */
type MakeCommand = (kernel: WordKernel, tableId: string) => DocxCommand

const merge =
  (...cells: string[]): MakeCommand =>
  (kernel, tableId) => ({ type: 'table.cells.merge', tableId, cellIds: cells.map((text) => cellId(kernel, text)) })

/**
 * Row and column indexes in a case refer to the table as the earlier commands left it. In "adds
 * and removes columns" the column put in at 1 crosses the merged a1+b1, which then covers three
 * places; the second row reads a2 x b2 c2. Deleting columns 0 and 3 leaves a1+b1 over two places,
 * and x b2 below it.
 */
const cases: [name: string, commands: MakeCommand[], expected: string[]][] = [
  [
    'adds rows like their neighbour',
    [(k, tableId) => ({ type: 'table.row.insert', tableId, afterRowId: tableOf(k).rows[0]!.id, values: [['x', 'y']] })],
    ['a1 b1 c1', 'x y -', 'a2 b2 c2', 'a3 b3 c3'],
  ],
  [
    'grows merged cells that a new row crosses',
    [merge('b1', 'b2'), (k, tableId) => ({ type: 'table.row.insert', tableId, beforeRowId: tableOf(k).rows[1]!.id })],
    ['a1 b1+b2 c1', '- b1+b2 -', 'a2 b1+b2 c2', 'a3 b3 c3'],
  ],
  [
    'finds a cell for each text beside merged cells',
    [
      merge('a1', 'b1'),
      merge('a2', 'a3'),
      (k, tableId) => ({
        type: 'table.row.insert',
        tableId,
        afterRowId: tableOf(k).rows[0]!.id,
        values: [['x', 'y', 'z']],
      }),
      (k, tableId) => ({
        type: 'table.row.insert',
        tableId,
        afterRowId: tableOf(k).rows[2]!.id,
        values: [['', 'v', 'w']],
      }),
    ],
    ['a1+b1 a1+b1 c1', 'x y z', 'a2+a3 b2 c2', 'a2+a3 v w', 'a2+a3 b3 c3'],
  ],
  [
    'hands a merged cell on when its first row goes',
    [merge('b1', 'b2'), (k, tableId) => ({ type: 'table.row.delete', tableId, rowIds: [tableOf(k).rows[0]!.id] })],
    ['a2 b1+b2 c2', 'a3 b3 c3'],
  ],
  [
    'adds and removes columns',
    [
      merge('a1', 'b1'),
      (_, tableId) => ({ type: 'table.column.insert', tableId, columnIndex: 1, values: [[], ['x']] }),
      (_, tableId) => ({ type: 'table.column.delete', tableId, columnIndexes: [0, 3] }),
    ],
    ['a1+b1 a1+b1', 'x b2', '- b3'],
  ],
  [
    'splits a cell, and others cover its pieces',
    [(k, tableId) => ({ type: 'table.cell.split', tableId, cellId: cellId(k, 'b2'), columns: 3 })],
    ['a1 b1 b1 b1 c1', 'a2 b2 - - c2', 'a3 b3 b3 b3 c3'],
  ],
  [
    'fills rows below the header',
    [
      (_, tableId) => ({ type: 'table.format', tableId, format: { repeatHeaderRow: true } }),
      (_, tableId) => ({ type: 'table.fill', tableId, values: [['x', 'y', 'z']] }),
      (_, tableId) => ({ type: 'table.fill', tableId, values: [['p', 'q']], mode: 'append' }),
    ],
    ['a1 b1 c1', 'x y z', 'p q -'],
  ],
]

test.each(cases)('%s, and every row covers the same grid', (_name, commands, expected) => {
  const kernel = open()
  const { document } = kernel
  for (const command of commands) run(kernel, command(kernel, tableOf(kernel).id))
  expect(shown(kernel)).toEqual(expected)
  // Each command has to be one step of undo, so as many steps as commands lead back to the start.
  // The comparison is by identity: undo must bring back the very same blocks, not equal ones.
  kernel.operations.navigate!({ undo: true, count: commands.length, projection: true, projectionDelta: true })
  expect(kernel.document.blocks).toBe(document.blocks)
})

test('a new table takes all of its values or none, and stands apart from one above it', () => {
  const kernel = open()
  const before = ids(kernel).at(-1)!
  const insert = { type: 'table.insert', before, rows: 1, columns: 2 } as const
  // Three values do not fit two columns. The refusal must leave nothing behind, or the list of
  // block types below would show an extra table.
  expect(() => run(kernel, { ...insert, values: [['a', 'b', 'c']] })).toThrow('3 columns')
  run(kernel, { ...insert, values: [['a', 'b']] })
  const types = kernel.document.blocks.map(({ type }) => type)
  // The new table goes in before the last paragraph, directly behind the first table. The
  // paragraph between them is added by the insert, because Word would run two adjoining tables
  // together.
  expect(types).toEqual(['paragraph', 'table', 'paragraph', 'table', 'paragraph'])
})

test.each([false, true])(
  'a table that is moved or copied beside another one stands apart from it (tracked: %s)',
  (enabled) => {
    const kernel = open()
    const types = () => kernel.document.blocks.map(({ type }) => type)
    const first = tableOf(kernel).id
    run(kernel, { type: 'document.blocks.copy', blockIds: [first], afterBlockId: first })
    expect(types()).toEqual(['paragraph', 'table', 'paragraph', 'table', 'paragraph'])
    run(kernel, { type: 'tracking.set', enabled })
    // Block 3 is the copy: paragraph, table, paragraph, copy, paragraph. Moving it behind block 0
    // puts it right in front of the original, where a separating paragraph is needed again.
    const second = kernel.document.blocks[3]!.id
    run(kernel, { type: 'document.blocks.move', blockIds: [second], afterBlockId: kernel.document.blocks[0]!.id })
    // Only the first four blocks are compared, so the expectation holds with and without tracking,
    // whatever remains at the old place.
    expect(types().slice(0, 4)).toEqual(['paragraph', 'table', 'paragraph', 'table'])
  },
)

test('behind a table that is only struck one goes on in the next paragraph', () => {
  const kernel = open()
  run(kernel, { type: 'tracking.set', enabled: true })
  const { selection } = run(kernel, { type: 'table.delete', tableId: tableOf(kernel).id }).receipt
  // While tracking, the deleted table stays in the document until the change is decided, so the
  // cursor must not land in it but at the start of the paragraph that follows.
  expect(selection?.anchor).toEqual({ blockId: kernel.document.blocks.at(-1)!.id, offset: 0 })
})

test('a total stays the last row when a fill brings more rows, or fewer', () => {
  const kernel = open()
  const { id: tableId, rows } = tableOf(kernel)
  const total = ['a3', '', '9']
  // The first fill brings four rows for two places below the header, the second goes back from
  // four to two. Both end in the same total.
  const fills = [
    [['x', 'y', 'z'], ['p', 'q', 'r'], ['s', 't', 'u'], total],
    [['v', 'w', 'x'], total],
  ]
  for (const values of fills) {
    run(kernel, { type: 'table.fill', tableId, headerRows: 1, values })
    expect(shown(kernel)).toEqual(['a1 b1 c1', ...values.map((row) => row.map((text) => text || '-').join(' '))])
    // The id shows that the original last row was kept and moved, and that rows were added or
    // removed above it. Matching rows purely by position would have given the total another row.
    expect(tableOf(kernel).rows.at(-1)!.id).toBe(rows[2]!.id)
  }
})

test('repeats all rows that merged cells of the first one reach into', () => {
  const kernel = open()
  const tableId = tableOf(kernel).id
  const headers = () => tableOf(kernel).rows.map(({ isHeader = false }) => isHeader)
  // The merged cell reaches from the first row into the second, so a heading of one row would cut
  // through it. Both rows must be flagged, and both cleared again.
  run(kernel, merge('a1', 'a2')(kernel, tableId))
  run(kernel, { type: 'table.format', tableId, format: { repeatHeaderRow: true } })
  expect(headers()).toEqual([true, true, false])
  run(kernel, { type: 'table.format', tableId, format: { repeatHeaderRow: false } })
  expect(headers()).toEqual([false, false, false])
})

// Percentages in the XML count fiftieths of a percent: 2500 is 50% and 1250 is 25%. The first row
// has two cells over two columns each, the second has four single ones. The new column falls
// between the two wide cells, and its cell in the first row must get half of its neighbour's 50%,
// which is 25%, as in the row below.
test('a column beside a merged cell whose width is a share of the table is as wide as the others', () => {
  const cell = (share: number, span = 1) =>
    `<w:tc><w:tcPr><w:tcW w:w="${share}" w:type="pct"/><w:gridSpan w:val="${span}"/></w:tcPr><w:p/></w:tc>`
  const rows = [cell(2500, 2).repeat(2), cell(1250).repeat(4)].map((cells) => `<w:tr>${cells}</w:tr>`)
  const grid = `<w:tblGrid>${'<w:gridCol w:w="2500"/>'.repeat(4)}</w:tblGrid>`
  const kernel = openDocument(body(`<w:tbl><w:tblPr/>${grid}${rows.join('')}</w:tbl>`, 'x'))
  run(kernel, { type: 'table.column.insert', tableId: tableOf(kernel).id, afterColumn: 1 })
  expect(tableOf(kernel).rows.map(({ cells }) => cells.map(({ width }) => width))).toEqual([
    ['50%', '25%', '50%'],
    Array(5).fill('25%'),
  ])
})

test('keeps the width of the table while columns come, go and are dragged', () => {
  const kernel = open()
  // parseFloat reads the number in front of the unit. A column without a width would make the sum
  // NaN, and the comparison would fail.
  const width = () => tableOf(kernel).columns!.reduce((sum, column) => sum + parseFloat(String(column.width)), 0)
  const tableId = tableOf(kernel).id
  const before = width()
  run(kernel, { type: 'table.column.insert', tableId, afterColumn: 0 })
  run(kernel, { type: 'table.column.resize', tableId, columnIndex: 1, widthPt: 30 })
  expect(width()).toBeCloseTo(before, 3)
  // Column 1 is the one just inserted. It has exactly the dragged width, so the other columns must
  // have taken up the difference for the sum to stay the same.
  expect(tableOf(kernel).columns![1]).toEqual({ width: '30pt' })
})

test('a column is as wide as somebody makes it, also where texts have made the columns until then', () => {
  const kernel = open()
  const { id: tableId, rows } = tableOf(kernel)
  const cellIds = rows.flatMap(({ cells }) => cells.map(({ id }) => id))
  // The first two commands take the widths off the cells and the table, so that only the content
  // sizes the columns. The drag must then write a width on the cell itself.
  run(kernel, [
    { type: 'table.cell.format', tableId, cellIds, format: { width: null } },
    { type: 'table.format', tableId, format: { autoFit: 'content', width: null } },
    { type: 'table.column.resize', tableId, columnIndex: 0, widthPt: 90 },
  ])
  expect(tableOf(kernel).rows[0]!.cells[0]!.width).toBe('90pt')
})

test('a narrow table grows with new columns as far as the text reaches', () => {
  const kernel = open()
  const tableId = tableOf(kernel).id
  const columns = [{ width: '100pt' }, { width: '60pt' }, { width: '140pt' }]
  run(kernel, { type: 'table.format', tableId, format: { autoFit: 'content', width: '300pt', columns } })
  run(kernel, { type: 'table.column.insert', tableId, afterColumn: 1 })
  // The columns make 300pt; the new one takes the 60pt of the column it follows, which gives
  // 360pt. It does not matter on which side of its twin toSpliced puts it, as both are equal.
  expect(tableOf(kernel)).toMatchObject({ width: '360pt', columns: columns.toSpliced(1, 0, { width: '60pt' }) })
  run(kernel, { type: 'table.column.insert', tableId })
  // The growth ends at 468pt, which is 6.5 inches of 72 points, the room that the text has on the
  // page.
  expect(tableOf(kernel).width).toBe('468pt')
})

test.each([
  ['300pt', '400pt'],
  ['60%', '80%'],
])(
  'a table with a width of %s grows with its last column, and with others for which there is no room',
  (width, expected) => {
    const kernel = open()
    const tableId = tableOf(kernel).id
    run(kernel, { type: 'table.format', tableId, format: { width } })
    const widths = [0, 1, 2].map(
      (columnIndex) => ({ type: 'table.column.resize', tableId, columnIndex, widthPt: 100 }) as const,
    )
    for (const command of widths) run(kernel, command)
    // The drags that set each column to 100pt may have changed the table's width, so it is set
    // once more before the actual check.
    run(kernel, { type: 'table.format', tableId, format: { width } })
    run(kernel, { type: 'table.column.resize', tableId, columnIndex: 2, widthPt: 200 })
    // The last column has no neighbour to take room from, so the columns grow from 300pt to 400pt
    // and the table by the same ratio: 300pt becomes 400pt, and 60% becomes 80%.
    expect(tableOf(kernel).width).toBe(expected)
    run(kernel, { type: 'table.column.resize', tableId, columnIndex: 0, widthPt: 290 })
    // Column 0 wants 190pt more. Its neighbour gives up 90pt and keeps 10pt, and the missing 100pt
    // widen the table from 400pt to 500pt, hence the factor 1.25.
    expect(tableOf(kernel).columns!.map((column) => column.width)).toEqual(['290pt', '10pt', '200pt'])
    expect(parseFloat(String(tableOf(kernel).width))).toBeCloseTo(parseFloat(expected) * 1.25)
  },
)

// The first entry of each case is part of the test's title and also the words that the error has
// to contain. Each command brings one text more than it has cells for: a second row, a second
// column, a fourth row.
test.each<[string, MakeCommand]>([
  ['count says 1', (_, tableId) => ({ type: 'table.row.insert', tableId, count: 1, values: [['x'], ['y']] })],
  ['1 new column', (_, tableId) => ({ type: 'table.column.insert', tableId, count: 1, values: [['x', 'y']] })],
  ['of 3 rows', (_, tableId) => ({ type: 'table.column.insert', tableId, values: [['x'], [], [], ['y']] })],
])('texts without a cell are refused, not lost: %s', (reason, command) => {
  const kernel = open()
  expect(() => run(kernel, command(kernel, tableOf(kernel).id))).toThrow(reason)
  // Still three rows of three cells: the check comes before the change, so no part of a refused
  // command is carried out.
  expect(tableOf(kernel).rows.map(({ cells }) => cells.length)).toEqual([3, 3, 3])
})

test('a cell whose paragraphs are deleted keeps the look of its text', () => {
  const kernel = open()
  const { id } = tableOf(kernel).rows[0]!.cells[0]!.blocks[0]!
  run(kernel, { type: 'paragraph.format', blockIds: [id], format: { alignment: 'center' } })
  run(kernel, { type: 'paragraph.delete', blockIds: [id] })
  // toMatchObject wants arrays of equal length, so this also says that exactly one paragraph
  // remains, empty but still centred.
  expect(tableOf(kernel).rows[0]!.cells[0]!.blocks).toMatchObject([{ format: { alignment: 'center' }, children: [] }])
})

test('tracks rows and columns, and takes them out or leaves them when they are decided', () => {
  const kernel = open()
  run(kernel, { type: 'tracking.set', enabled: true })
  const track = { intents: [{ tracked: true }] }
  const tableId = tableOf(kernel).id
  run(kernel, { type: 'table.row.delete', tableId, rowIds: [tableOf(kernel).rows[1]!.id] }, track)
  run(kernel, { type: 'table.row.insert', tableId, values: [['x', 'y', 'z']] }, track)
  // The deleted row keeps its place in the grid until the change is accepted, but its text no
  // longer counts as text of the cells.
  expect(shown(kernel)).toEqual(['a1 b1 c1', '- - -', 'a3 b3 c3', 'x y z'])
  const revisionIds = kernel.document.revisions.map(({ id }) => id)
  // One revision for each row, not one for each of its cells or texts.
  expect(revisionIds).toHaveLength(2)
  run(kernel, { type: 'revision.accept', revisionIds })
  expect(shown(kernel)).toEqual(['a1 b1 c1', 'a3 b3 c3', 'x y z'])
})

/** Refused, the change leaves the table as it was before, and accepted as it is left; so does the saved one. */
function expectOneChange(kernel: WordKernel, file: Uint8Array, before: readonly string[], left: readonly string[]) {
  for (const [type, expected] of [
    ['revision.reject', before],
    ['revision.accept', left],
  ] as const) {
    // The copy is opened anew for each decision, while the kernel is brought back by undo at the
    // end of the loop. Without that undo the second decision would find no revision left.
    const again = new WordKernel()
    again.open(file)
    for (const one of [kernel, again]) {
      expect(one.document.revisions).toHaveLength(1)
      run(one, { type, revisionIds: [one.document.revisions[0]!.id] })
      expect(shown(one)).toEqual(expected)
      expect(one.document.revisions).toEqual([])
    }
    kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  }
}

test.each<[what: string, command: MakeCommand, left: readonly string[]]>([
  [
    'row',
    (k, tableId) => ({ type: 'table.row.delete', tableId, rowIds: [tableOf(k).rows[1]!.id] }),
    ['a1 b1 c1', 'a3 b3 c3'],
  ],
  [
    'column',
    (_, tableId) => ({ type: 'table.column.delete', tableId, columnIndexes: [1] }),
    ['a1 c1', 'a2 c2', 'a3 c3'],
  ],
])('the text of a deleted %s is marked, too, and one change with it, also after saving', (_, command, left) => {
  const kernel = open()
  const track = { intents: [{ tracked: true }] }
  // Taken before the typing below, because rejecting the deletion must give back "b2" and not the
  // text typed in meanwhile.
  const before = shown(kernel)
  // What one has typed oneself just goes.
  const typedInto = tableOf(kernel).rows[1]!.cells[1]!.blocks[0]!.id
  // This makes the cell read "b2!" and "new" as a tracked insertion. Deleting the row or column
  // removes that insertion outright, so only a single revision remains to be decided.
  run(kernel, { type: 'text.insert', at: { blockId: typedInto, offset: 2 }, text: '!\nnew' }, track)
  run(kernel, command(kernel, tableOf(kernel).id), track)
  const file = kernel.save()
  // The tag that follows directly on b2 shows that the typed "!" was not saved as deleted text.
  expect(new OpenXmlPackage(file).load('word/document.xml')).toMatch(/<w:delText[^>]*>b2</)
  expectOneChange(kernel, file, before, left)
})

test.each<[what: string, command: MakeCommand, left: readonly string[]]>([
  [
    'row',
    (_, tableId) => ({ type: 'table.row.insert', tableId, values: [['x', 'y', 'z']] }),
    ['a1 b1 c1', 'a2 b2 c2', 'a3 b3 c3', 'x y z'],
  ],
  [
    'column',
    (_, tableId) => ({ type: 'table.column.insert', tableId, values: [['x'], ['y'], ['z']] }),
    ['a1 b1 c1 x', 'a2 b2 c2 y', 'a3 b3 c3 z'],
  ],
])('the text of a new %s is marked, too, and one change with it, also after saving', (_, command, left) => {
  const kernel = open()
  const before = shown(kernel)
  run(kernel, command(kernel, tableOf(kernel).id), { intents: [{ tracked: true }] })
  const file = kernel.save()
  // The lookahead stops at the first closing w:ins, so x must stand inside the same insertion and
  // not somewhere behind it. Requiring a run right after the opening tag rules out the mark that
  // belongs to the row or cell itself.
  expect(new OpenXmlPackage(file).load('word/document.xml')).toMatch(/<w:ins [^>]*><w:r>(?:(?!<\/w:ins>).)*>x</)
  expectOneChange(kernel, file, before, left)
})

test('goes with its last row or column, and a paragraph stays', () => {
  const kernel = open()
  const { id, rows } = tableOf(kernel)
  run(kernel, { type: 'table.row.delete', tableId: id, rowIds: rows.map((row) => row.id) })
  // With its last row gone the table must vanish altogether, as one without rows cannot stand in
  // the document.
  expect(kernel.document.blocks.map(blockPlainText)).toEqual(['before', 'after'])
})

test('a copied table has no identifier twice', () => {
  const row = '<w:tr w14:paraId="10B5E2C1"><w:tc><w:p w14:paraId="10B5E2C2"/></w:tc></w:tr>'
  const kernel = openDocument(`<w:tbl><w:tblGrid><w:gridCol/></w:tblGrid>${row}</w:tbl>${body('after')}`)
  // The fragment holds the table's own blocks, identifiers included, so the insert has to give the
  // copy new ones.
  const fragment = { version: 1 as const, blocks: kernel.document.blocks.slice(0, 1) }
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[1]!, offset: 5 }, fragment })
  const xml = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  const identifiers = Array.from(xml.matchAll(/paraId="(\w+)"/g), ([, id]) => id)
  // Two tables split the text into three pieces. This makes sure that the copy was saved, so the
  // check for duplicates below has both to compare.
  expect(xml.split('<w:tbl>')).toHaveLength(3)
  expect(new Set(identifiers).size).toBe(identifiers.length)
})

test('a row whose only cell goes with its column goes too', () => {
  const row = (...cells: string[]) => `<w:tr>${cells.map((cell) => `<w:tc>${body(cell)}</w:tc>`).join('')}</w:tr>`
  const kernel = openDocument(
    `<w:tbl><w:tblGrid><w:gridCol/><w:gridCol/></w:tblGrid>${row('a', 'b')}${row('short')}</w:tbl>${body('after')}`,
  )
  const tableId = kernel.document.blocks[0]!.id
  // The second row has a cell in column 0 only. Once that is deleted the row would be empty, which
  // Word does not accept, so just the first row stays, with the cell "b".
  run(kernel, { type: 'table.column.delete', tableId, columnIndexes: [0] })
  expect(tableOf(kernel).rows.map(({ cells }) => cells.length)).toEqual([1])
})

test('a new row of a checklist has its marks', () => {
  const kernel = open()
  const [row] = tableOf(kernel).rows
  const blockIds = row!.cells.map((cell) => cell.blocks[0]!.id)
  run(kernel, { type: 'paragraph.list', blockIds, action: 'apply', definition: numberingPresets()[0]! })
  run(kernel, { type: 'table.row.insert', tableId: tableOf(kernel).id, afterRowId: row!.id })
  const markers = tableOf(kernel).rows.map(({ cells }) => (cells[0]!.blocks[0] as ParagraphBlock).numbering?.marker)
  // Row 0 has a mark, the new row 1 has the same one, and the former second row, now row 2, was
  // not in the list and must stay without.
  expect([markers[0] !== undefined, markers[1], markers[2]]).toEqual([true, markers[0], undefined])
})

test('whoever adds a row or a column goes on in its first cell', () => {
  const kernel = open()
  const { id: tableId, rows } = tableOf(kernel)
  const placeAfter = (command: DocxCommand) => {
    const { selection } = run(kernel, command).receipt
    // The cursor is translated into a place in the grid by finding the cell whose first paragraph
    // holds it. An empty result would mean that it stands outside the table or deeper in a cell.
    return tableCellGrid(tableOf(kernel))
      .filter(({ cell }) => cell.blocks[0]!.id === selection?.anchor.blockId)
      .map(({ rowIndex, columnStart }) => [rowIndex, columnStart])
  }
  expect(placeAfter({ type: 'table.row.insert', tableId, afterRowId: rows[0]!.id })).toEqual([[1, 0]])
  expect(placeAfter({ type: 'table.column.insert', tableId, columnIndex: 3 })).toEqual([[0, 3]])
})

// Each case gives the font of the letters, the font of the paragraph's mark, and whether the mark
// is bold. Georgia in bold must come out each time: from the letters if they are in Georgia, and
// from the mark if the letters are in Wingdings, a font of symbols that would turn typed text into
// signs.
test.each([
  ['Georgia', 'Wingdings', '<w:b/>'],
  ['Wingdings', 'Georgia', '<w:b/>'],
  ['Georgia', 'Georgia', ''],
])(
  'what is typed in a new column beside %s looks like letters, not like their end in %s%s or like signs',
  (own, last, weight) => {
    const look = (font: string, more: string) => `<w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}"/>${more}</w:rPr>`
    const end = look(last, `${weight}<w:highlight w:val="yellow"/>`)
    const text = `<w:p><w:pPr>${end}</w:pPr><w:r>${look(own, '<w:b/>')}<w:t>A1</w:t></w:r></w:p>`
    const kernel = openDocument(
      `<w:tbl><w:tblGrid><w:gridCol w:w="2000"/></w:tblGrid><w:tr><w:tc>${text}</w:tc></w:tr></w:tbl><w:p/>`,
    )
    run(kernel, { type: 'table.column.insert', tableId: kernel.document.blocks[0]!.id, columnIndex: 1 })
    const cell = (kernel.document.blocks[0] as TableBlock).rows[0]!.cells[1]!
    run(kernel, { type: 'text.insert', at: { blockId: cell.blocks[0]!.id, offset: 0 }, text: 'A2' })
    const { children } = (kernel.document.blocks[0] as TableBlock).rows[0]!.cells[1]!.blocks[0] as ParagraphBlock
    expect(children).toMatchObject([{ text: 'A2', format: { fontFamily: 'Georgia', bold: true } }])
    // The highlight is only on the paragraph's mark. It must not get into the new text even when
    // the mark supplies the font.
    expect(Object.keys((children[0] as TextNode).format)).not.toContain('highlight')
  },
)

test('a new column beside numbered rows leaves their numbers as they are', () => {
  const kernel = open()
  const { id: tableId, rows } = tableOf(kernel)
  const blockIds = rows.map(({ cells }) => cells[0]!.blocks[0]!.id)
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  run(kernel, { type: 'paragraph.list', blockIds, action: 'apply', definition })
  // The new cells lie between the numbered ones in reading order. If they joined the list they
  // would take every second number, and the old cells would read 1., 3., 5.
  run(kernel, { type: 'table.column.insert', tableId, columnIndex: 1 })
  const markers = tableOf(kernel).rows.map(({ cells }) =>
    cells.slice(0, 2).map(({ blocks }) => (blocks[0] as ParagraphBlock).numbering?.marker),
  )
  expect(markers).toEqual(['1.', '2.', '3.'].map((marker) => [marker, undefined]))
})

// At either end of "two" the paragraph stays whole and no empty one is left beside the table. Only
// an offset inside the word splits it, here into "t" and "wo".
test.each([
  [0, ['table', 'two', 'more']],
  [3, ['two', 'table', 'more']],
  [1, ['t', 'table', 'wo', 'more']],
])('a table put in behind %d letters stands there', (offset, expected) => {
  const kernel = openDocument(body('two', 'more'))
  run(kernel, { type: 'table.insert', at: { blockId: ids(kernel)[0]!, offset }, rows: 1, columns: 1 })
  const names = kernel.document.blocks.map((block) => (block.type === 'table' ? 'table' : blockPlainText(block)))
  expect(names).toEqual(expected)
})

test('formulas name the same cells when rows and columns come and go, also by tracked changes', () => {
  const cell = (content: string) => `<w:tc><w:p>${content}</w:p></w:tc>`
  const amount = (formula: string) => cell(`<w:fldSimple w:instr="${formula}"><w:r><w:t>0</w:t></w:r></w:fldSimple>`)
  const row = (formula: string, ...values: string[]) =>
    `<w:tr>${values.map((value) => cell(`<w:r><w:t>${value}</w:t></w:r>`)).join('')}${amount(formula)}</w:tr>`
  // The products are 180, 900 and 60. The last row consists of a single cell, whose formula names
  // the second row both by itself and as the start of a range.
  const rows = [row('=A1*B1', '4', '45'), row('=A2*B2', '1', '900'), row('=A3*B3', '3', '20'), row('=C1+C2+SUM(C2:C3)')]
  const kernel = openDocument(`<w:tbl><w:tblGrid>${'<w:gridCol/>'.repeat(3)}</w:tblGrid>${rows.join('')}</w:tbl><w:p/>`)
  const formulas = (from = kernel) => {
    const found: string[] = []
    // void drops the number that push returns, so the callback hands nothing back to the walk.
    walkInlineNodes([tableOf(from)], (node) => void (node.type === 'field' && found.push(node.instruction.trim())))
    return found
  }
  const { id: tableId, rows: given } = tableOf(kernel)
  run(kernel, { type: 'tracking.set', enabled: true })
  run(kernel, { type: 'table.row.delete', tableId, rowIds: [given[1]!.id] })
  // A tracked deletion can still be rejected, so until it is accepted the references stay as they
  // were.
  expect(formulas()).toEqual(['=A1*B1', '=A2*B2', '=A3*B3', '=C1+C2+SUM(C2:C3)'])
  const revisionIds = kernel.document.revisions.map(({ id }) => id)
  run(kernel, [
    { type: 'revision.accept', revisionIds },
    { type: 'tracking.set', enabled: false },
  ])
  // With the second row gone, the third moves up and its formula follows. The single reference to
  // the lost cell turns into 0, while the range C2:C3 shrinks to the row that is left of it.
  expect(formulas()).toEqual(['=A1*B1', '=A2*B2', '=C1+0+SUM(C2:C2)'])
  run(kernel, { type: 'table.row.insert', tableId, beforeRowId: given[0]!.id })
  run(kernel, { type: 'table.column.insert', tableId, columnIndex: 0 })
  run(kernel, { type: 'field.updateAll' })
  const again = new WordKernel()
  again.open(kernel.save())
  // A row above and a column to the left shift each reference by one in both directions: A1
  // becomes B2, and C2 becomes D3.
  expect(formulas(again)).toEqual(['=B2*C2', '=B3*C3', '=D2+0+SUM(D3:D3)'])
  // 4 × 45 and 3 × 20 make 180 and 60, so the total of the remaining rows is 240.
  expect(blockPlainText(tableOf(again))).toContain('240')
  // What comes between a list and its total counts.
  run(again, { type: 'table.row.insert', tableId: tableOf(again).id, afterRowId: tableOf(again).rows[2]!.id })
  // The new row lies directly below the end of the range D3:D3 and above the total, outside the
  // range by position. The range must still grow to D4.
  expect(formulas(again).at(-1)).toBe('=D2+0+SUM(D3:D4)')
})

test('letters of a new table stand off its lines, also where no style of the document says so', () => {
  const bare = '<w:style w:type="table" w:styleId="TableNormal" w:default="1"><w:name w:val="Table Normal"/></w:style>'
  const room = '<w:tblPr><w:tblCellMar><w:left w:w="80" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style>'
  // Room ends in the closing tag that it replaces, so the second variant is the same style with a
  // cell margin added.
  const paddings = [bare, bare.replace('</w:style>', room)].map((styles) => {
    const kernel = openDocument({ body: body('One'), styles })
    run(kernel, { type: 'table.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, rows: 1, columns: 1 })
    return tableOf(kernel).cellPaddingPt
  })
  // Where the style has no margins the table brings its own, 5.4pt or 108 twentieths of a point on
  // either side. Where the style sets one, the table leaves it alone.
  expect(paddings).toEqual([{ left: 5.4, right: 5.4 }, undefined])
})

test('cells of a new table run like the text above it, whatever way the document has by itself', () => {
  // The default style makes paragraphs run from right to left. The first text just inherits that,
  // and the second turns it off for itself.
  const styles = '<w:style w:type="paragraph" w:styleId="Normal" w:default="1"><w:pPr><w:bidi/></w:pPr></w:style>'
  const english = '<w:p><w:pPr><w:bidi w:val="0"/></w:pPr><w:r><w:t>One</w:t></w:r></w:p>'
  const ways = [body('אחת'), english].map((text) => {
    const kernel = openDocument({ body: text, styles })
    run(kernel, { type: 'table.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, rows: 1, columns: 1 })
    const cell = tableOf(kernel).rows[0]!.cells[0]!.blocks[0] as ParagraphBlock
    // The style must be resolved here, since a cell that sets nothing itself still runs from right
    // to left by inheritance. Below the English text the cell therefore has to carry its own
    // setting to come out as false.
    const { rightToLeft } = resolveParagraphFormats(kernel.document.styles, cell).paragraphFormat
    return [tableOf(kernel).style?.direction, rightToLeft]
  })
  expect(ways).toEqual([
    ['rtl', true],
    [undefined, false],
  ])
})
