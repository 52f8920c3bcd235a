/*
 * Drives the xlsx kernel through its requests, as a host would, and checks replies, refusals and
 * saved bytes. Before each test a new kernel opens a workbook whose first sheet holds 2 in A1,
 * `=A1*2` in A2 and a text in A3; the numbers expected below follow from these. `ask` sends a
 * request to the shared `kernel`, `query` wraps a reading command and `set` builds the action that
 * writes one cell. Tests of delimited text open a workbook of their own in the same kernel, which
 * takes the place of the first one.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { createDefaultWorkbookState, type WorkbookState } from '@/spreadsheet/session/model'
import { beforeEach, describe, expect, test } from 'vitest'
import { createKernel } from './index'
import { CLOCK } from './workbook.fixture'

/**
 * Replaced before each test, so revisions, checkpoints and undo steps don't carry over from one
 * test to the next.
 */
let kernel: OfficeKernelInstance
const ask = (op: string, members: object = {}) => kernel.request<any>({ op, ...members })
const query = (command: object) => ask('query', { command })
/**
 * Builds the action without sending it, so that several can go into one batch; it is always aimed
 * at `sheet-1`.
 */
const set = (address: string, cell: object) => ({ type: 'cell.set', sheet: 'sheet-1', address, cell })

/**
 * Keeps the first sheet of a default workbook with its id and settings, and swaps only its cells.
 * Other sheets are left out.
 */
function stateOf(cells: object): WorkbookState {
  const state = createDefaultWorkbookState('Book')
  return { ...state, worksheets: [{ ...state.worksheets[0]!, cells: cells as never }] }
}

beforeEach(() => {
  kernel = OfficeKernelInstance.from(createKernel)
  // The clock of the fixture is given along, so that results don't hang on when the tests run.
  ask('openModel', {
    workbook: stateOf({ A1: { value: 2 }, A2: { formula: '=A1*2' }, A3: { value: 'text' } }),
    ...CLOCK,
  })
})

test('an edit answers with its result, the state and what changed', () => {
  // `baseRevision` has to match the revision of the workbook, which is 0 just after opening.
  const reply = ask('apply', { actions: [set('A1', { value: 5 })], baseRevision: 0, now: 1 })
  expect(reply.result).toMatchObject({
    revision: 1,
    transactionId: 'tx-1',
    noop: false,
    affectedIds: ['sheet-1'],
    effects: [{ commandIndex: 0, type: 'cell.set', count: 1 }],
  })
  expect(reply.state).toMatchObject({ revision: 1, canUndo: true, canRedo: false })
  expect(reply.changes.worksheetIds).toEqual(['sheet-1'])
  // A2 wasn't written by the action, but its result follows A1: 5 * 2 = 10. The changes must carry
  // such cells too, or a host would keep showing 4.
  expect(reply.changes.worksheets[0].cells.A2).toMatchObject({ formula: '=A1*2', cachedValue: 10 })
})

test('patches hold only the cells that changed', () => {
  const { changes } = ask('apply', { actions: [set('A1', { value: 5 })], patches: true })
  expect(changes.worksheets).toBeUndefined()
  // The trip through JSON leaves plain data without undefined members, so that the keys counted
  // below are those that a receiver would see.
  const [patch] = JSON.parse(JSON.stringify(changes.worksheetPatches))
  expect(patch).toMatchObject({
    id: 'sheet-1',
    set: {},
    removed: [],
    cells: { A1: { value: 5 }, A2: { cachedValue: 10 } },
  })
  // A3 depends on nothing that changed and must not be listed.
  expect(Object.keys(patch.cells)).toEqual(['A1', 'A2'])
  // Undoing sends a patch of the same two cells, with A1 back at 2, rather than whole sheets.
  const back = ask('undo', { patches: true }).changes.worksheetPatches[0].cells
  expect([Object.keys(back), back.A1.value]).toEqual([['A1', 'A2'], 2])
})

test('formulas of older programs take the value of their own row', () => {
  // With `dynamicArray` false the formula gives one value instead of spilling: in row 2 the range
  // A1:A3 stands for A2, so F2 is 2 * 2 = 4. The model shows this by an `@` before the range.
  const doubled = { formula: '=A1:A3*2', dynamicArray: false }
  const cells = { A1: { value: 1 }, A2: { value: 2 }, A3: { value: 3 }, F1: doubled, F2: doubled }
  const { model } = ask('openModel', { workbook: stateOf(cells), ...CLOCK })
  expect(model.worksheets[0].cells.F2).toMatchObject({ formula: '=@A1:A3*2', cachedValue: 4 })
  ask('apply', { actions: [set('A1', { value: 5 })] })
  // With A1 at 5 only F1 changes, to 10. F3 stays empty, which proves that nothing spills down
  // from F1 or F2.
  expect(['F1', 'F2', 'F3'].map((address) => ask('evaluateCell', { sheet: 'sheet-1', address }))).toEqual([10, 4, null])
})

test('what changes nothing leaves no trace', () => {
  // A1 holds 2 already. Such a batch must not raise the revision or add an undo step, and its
  // reply has no changes at all.
  const { result, state, changes } = ask('apply', { actions: [set('A1', { value: 2 })] })
  expect([result.noop, result.revision, state.canUndo, changes]).toEqual([true, 0, false, undefined])
})

describe('changes in steps', () => {
  // Only starts the batch; the work, and any failure in it, comes with `continueApplying`.
  const begin = (...actions: object[]) => ask('apply', { actions, isInSteps: true })
  const goOn = (milliseconds: number) => ask('continueApplying', { milliseconds })
  const valueOf = (address: string) => ask('evaluateCell', { sheet: 'sheet-1', address })
  // 25 columns by 8999 rows, 224,975 cells: enough work that a step of 0 milliseconds can't finish
  // the batch.
  const many = { type: 'range.format', sheet: 'sheet-1', range: 'B2:Z9000', style: { fill: '#FF0000' } }

  test('the workbook reads as it was until the end', () => {
    begin(set('A1', { value: 5 }), many)
    // Even without any time some work is done and progress told. Were the batch over already,
    // `progress` would be undefined and the checks below would test nothing.
    const { progress } = goOn(0)
    // Taken in the middle of the batch, this checkpoint holds the workbook from before it, which
    // the last line of the test reads.
    const { handle } = ask('checkpoint')
    expect([valueOf('A2'), progress]).toEqual([4, expect.any(Number)])
    // Selecting is the one change that is let through meanwhile. It raises no revision, and the
    // selection is still there in the state that comes with the end of the batch.
    expect(ask('select', { selection: { sheetId: 'sheet-1', range: 'C3' } }).state.revision).toBe(0)
    // A second change would build on a half-finished workbook, so it is refused until the first
    // has ended.
    expect(() => ask('apply', { actions: [set('A1', { value: 6 })] })).toThrow('on its way')
    // Without a limit of time the rest runs in one call, which then brings the reply that `apply`
    // held back.
    const { applied } = goOn(Infinity)
    expect([applied.result.revision, applied.state.selection.range, valueOf('A2')]).toEqual([1, 'C3', 10])
    expect(ask('readCheckpoint', { handle, request: { op: 'evaluateCell', sheet: 'sheet-1', address: 'A2' } })).toBe(4)
  })

  test('a change that is stopped or fails leaves nothing behind', () => {
    begin(set('A1', { value: 5 }), many)
    // Lets the batch get under way first, so that stopping has something to take back.
    goOn(0)
    ask('stopApplying')
    expect([valueOf('A1'), ask('state').state]).toEqual([2, expect.objectContaining({ revision: 0, canUndo: false })])
    begin(set('A1', { value: 5 }), set('A1', { formula: '=(' }))
    // The index counts from 0, so this names the second action. The first one was valid, yet A2
    // reads 4 afterwards: a batch holds as a whole or not at all.
    expect(() => goOn(Infinity)).toThrow('commands[1]')
    expect(valueOf('A2')).toBe(4)
  })
})

test('cells of a checkpoint are found where they went, and come back when that is undone', () => {
  const sheet = 'sheet-1'
  const { handle } = ask('checkpoint')
  // Gives undefined as a whole when nothing has moved, since the reply then has no `cells`, and
  // undefined in place of a single range that is gone.
  const follow = (...ranges: string[]) =>
    ask('followCells', { handle, cells: ranges.map((range) => ({ sheetId: sheet, range })) }).cells?.map(
      (one: { range: string } | null) => one?.range,
    )
  ask('apply', { actions: [set('A1', { value: 5 })] })
  // Writing a value moves no cells, so the places known from the checkpoint still hold.
  expect(follow('A1')).toBeUndefined()
  const move = { type: 'range.move', sourceSheet: sheet, sourceRange: 'A3', targetSheet: sheet, targetAddress: 'C1' }
  // Two rows come in above row 2, so A2 goes to A4 and A3 to A5. The move then takes A5 to C1.
  ask('apply', {
    actions: [
      { type: 'row.insert', sheet, index: 1, count: 2 },
      { ...move, sourceRange: 'A5' },
    ],
  })
  // A3 is followed through both actions to C1. The cell that stood in C1 was written over and is
  // gone. A1:B2 grows to A1:B4, because the new rows fall between its two rows.
  expect(follow('A1', 'A2', 'A3', 'C1', 'A1:B2')).toEqual(['A1', 'A4', 'C1', undefined, 'A1:B4'])
  const later = ask('checkpoint').handle
  ask('undo')
  // After the undo the places are again those of the first checkpoint, although changes lie in
  // between.
  expect(follow('A3')).toBeUndefined()
  const cells = ['C1', 'A4', 'A2'].map((range) => ({ sheetId: sheet, range }))
  // Seen from the later checkpoint the way leads back: C1 to A3 and A4 to A2. A2 lay in one of the
  // inserted rows, which the undo removed, hence null.
  expect(ask('followCells', { handle: later, cells }).cells).toMatchObject([{ range: 'A3' }, { range: 'A2' }, null])

  // A change that is taken back and done again behind another one leaves even the cells that it made.
  const insert = { type: 'row.insert', sheet, index: 0, count: 1 }
  const before = ask('checkpoint').handle
  ask('apply', { actions: [insert] })
  // A1 of this checkpoint lies in the row that the insertion made; it had no place in the workbook
  // before.
  const made = { handle: ask('checkpoint').handle, cells: [{ sheetId: sheet, range: 'A1' }] }
  ask('restore', { handle: before })
  expect(ask('followCells', made).cells).toEqual([null])
  // The same insertion comes second here, behind an edit that moves nothing. The row it makes
  // counts as the one from before, so A1 is found again.
  ask('apply', { actions: [set('A1', { value: 6 }), insert] })
  expect(ask('followCells', made).cells).toEqual(made.cells)
  ask('restore', { handle: before })
  ask('apply', { actions: [{ ...insert, type: 'column.insert' }, insert] })
  // The column inserted first pushes the old column A to B, and the cell of the new row goes along
  // with it.
  expect(ask('followCells', made).cells).toMatchObject([{ range: 'B1' }])
})

test('hiding the sheet that one works on shows the next one', () => {
  // Shared by both steps below: the sheet's id and the visibility it is to get.
  const show = (sheet: string, visibility: string) => ({ type: 'sheet.visibility.set', sheet, visibility })
  ask('apply', { actions: [{ type: 'sheet.add' }, { type: 'sheet.add' }] })
  ask('select', { selection: { sheetId: 'sheet-2', range: 'B2' } })
  const { state, changes } = ask('apply', { actions: [show('sheet-2', 'hidden')] })
  // The next sheet is shown with A1 selected, and not with B2, which belonged to the hidden one.
  // `activeSheetId` has to be among the changes, or a host that follows only these would stay on
  // the hidden sheet.
  expect([state.selection, changes.set.activeSheetId]).toEqual([{ sheetId: 'sheet-3', range: 'A1' }, 'sheet-3'])
  // No sheet follows `sheet-3` and `sheet-2` is hidden, so the choice falls back to `sheet-1`.
  // Undoing the hiding brings the selection back to `sheet-3`.
  expect(ask('apply', { actions: [show('sheet-3', 'hidden')] }).state.selection.sheetId).toBe('sheet-1')
  expect(ask('undo').state.selection.sheetId).toBe('sheet-3')
})

// One cause for each code: a base revision of 3 where the workbook stands at 0, an empty batch, an
// action without its address and cell, and a formula that can't be parsed.
test.each([
  ['SpreadsheetRevisionConflictError', { actions: [set('A1', { value: 1 })], baseRevision: 3 }],
  ['Error', { actions: [] }],
  ['TypeError', { actions: [{ type: 'cell.set', sheet: 'sheet-1' }] }],
  ['SpreadsheetActionExecutionError', { actions: [set('A1', { formula: '=(' })] }],
])('a refusal has the code %s', (code, request) => {
  // Checks the `code` member, by which a caller can tell refusals apart whatever their message
  // says.
  expect(() => ask('apply', request)).toThrow(expect.objectContaining({ code }))
})

describe('checkpoints', () => {
  test('they stand still while the workbook goes on', () => {
    const { handle } = ask('checkpoint')
    ask('apply', { actions: [set('A1', { value: 50 })] })
    const read = (address: string) =>
      ask('readCheckpoint', { handle, request: { op: 'evaluateCell', sheet: 'sheet-1', address } })
    // The checkpoint still gives 2 * 2 = 4, the live workbook 50 * 2 = 100. The live cell is asked
    // for by the sheet's name and with a lower-case absolute address, which has to lead to the
    // same cell.
    expect([read('A2'), ask('evaluateCell', { sheet: 'Sheet1', address: '$a$2' })]).toEqual([4, 100])
    // Revision and undo history go back with the cells, so the edit can't be undone after the
    // restore.
    expect(ask('restore', { handle }).state).toMatchObject({ revision: 0, canUndo: false })
    expect(ask('evaluateCell', { sheet: 0, address: 'A2' })).toBe(4)
  })

  test('batches are tried without changing anything', () => {
    const { handle } = ask('checkpoint')
    const first = set('A1', { value: 7 })
    const attempt = (actions: object[]) => ask('readCheckpoint', { handle, request: { op: 'apply', actions } })
    // The first trial gives 7 * 2 = 14. The second one sends the first action again, since each
    // trial starts from the checkpoint and keeps nothing: only with it does B1 become 14 + 1 = 15.
    expect(attempt([first]).changes.worksheets[0].cells.A2.cachedValue).toBe(14)
    const { changes } = attempt([first, set('B1', { formula: '=A2+1' })])
    expect(changes.worksheets[0].cells.B1.cachedValue).toBe(15)
    // Neither trial has reached the live workbook.
    expect(ask('evaluateCell', { sheet: 'sheet-1', address: 'A2' })).toBe(4)
  })
})

describe('reads', () => {
  test('cells are described with their texts and whether they can be written', () => {
    // Cells come as rows of columns, hence the double brackets for a single one.
    const [[cell]] = query({ type: 'range.get', sheet: 'sheet-1', range: 'A2' }).cells
    expect(cell).toMatchObject({
      address: 'A2',
      value: 4,
      displayValue: '4',
      formula: '=A1*2',
      editability: { writable: true },
    })
    // Nine cells, of which the page skips one and takes two, A2 and A3. `nextFrom` is 1 + 2 = 3,
    // the `from` of the following page.
    const page = query({ type: 'range.get', sheet: 'sheet-1', range: 'A1:A9', fields: ['value'], from: 1, limit: 2 })
    expect(page).toMatchObject({ cells: [[{ value: 4 }], [{ value: 'text' }]], total: 9, truncated: true, nextFrom: 3 })
  })

  test('ranges are summed up', () => {
    // The empty cells up to C100 don't count. Of the three that are filled, 2 and 4 are numbers,
    // so the average is 6 / 2 = 3; the text is left out of it. A2 counts both as a number and as a
    // formula.
    expect(query({ type: 'range.describe', sheet: 'sheet-1', range: 'A1:C100' })).toMatchObject({
      usedRange: 'A1:A3',
      populated: 3,
      numericCount: 2,
      textCount: 1,
      formulaCount: 1,
      sum: 6,
      average: 3,
      min: 2,
      max: 4,
    })
  })

  test('texts are found in values, shown texts and formulas', () => {
    ask('apply', { actions: [set('B1', { value: 0.5, style: { numberFormat: '0%' } })] })
    const find = (text: string, options = {}) =>
      query({ type: 'workbook.find', query: text, options }).items.map((item: any) => `${item.address} ${item.field}`)
    // The cell holds 0.5; only its number format makes it `50%`, so the shown text has to be
    // searched as well.
    expect(find('50%')).toEqual(['B1 value'])
    // Case doesn't matter, neither here nor for the pattern `^T.x`, which finds `text`.
    expect(find('a1')).toEqual(['A2 formula'])
    expect(find('^T.x', { useRegExp: true })).toEqual(['A3 value'])
    // Nested repetition like this can make matching time grow exponentially with the length of the
    // text, so the pattern is refused before it is run.
    expect(() => find('(a+)+$', { useRegExp: true })).toThrow('could take too long')
  })

  test('formulas tell what they depend on', () => {
    const trace = (type: string, address: string) => query({ type, sheet: 'sheet-1', address }).items
    expect(trace('formula.precedents.get', 'A2')).toMatchObject([{ range: 'A1', depth: 1 }])
    // The same link seen from the other end: A2 reads A1, and a direct link has depth 1.
    expect(trace('formula.dependents.get', 'A1')).toMatchObject([{ range: 'A2', depth: 1 }])
  })

  test('the sheet is exported as shown', () => {
    ask('apply', { actions: [set('B1', { value: 'a,"b"' })] })
    // A field with a comma or a quote is put in quotes, and quotes within it are doubled. Rows
    // without a value in B still get their comma, so that each line has the same number of fields.
    expect(ask('exportDelimited', { sheet: 'sheet-1' })).toBe('2,"a,""b"""\r\n4,\r\ntext,\r\n')
    // A single cell makes a line without delimiters, and the formula stands in place of its result
    // 4.
    expect(
      ask('exportDelimited', { sheet: 'sheet-1', options: { includeFormulas: true, range: 'A2', delimiter: ';' } }),
    ).toBe('=A1*2\r\n')
  })

  test('cells below and beside that were emptied leave neither lines nor columns in an exported sheet', () => {
    // The fill outlives the clearing of contents, so C5 still exists as a styled cell. Were styled
    // cells counted, the export would have five lines of three fields.
    const style = { fill: '#FFEE00' }
    ask('apply', {
      actions: [
        set('C5', { value: 'gone', style }),
        { type: 'range.clear', sheet: 'sheet-1', range: 'C5', applyTo: 'contents' },
      ],
    })
    expect(ask('exportDelimited', { sheet: 'sheet-1' })).toBe('2\r\n4\r\ntext\r\n')
  })
})

test.each(['€', 'CHF', ''])('amounts in "%s" are numbers again when an exported sheet is opened', (sign) => {
  const amounts = [1280.5, -1280.5, 0]
  // Without a sign this stays an empty string, so the formats get no empty pair of quotes.
  const money = sign && `"${sign}"`
  // Four sections: positive numbers, negative ones in brackets, zero as a dash, and texts. The
  // second format below has brackets too, while the third leaves negative numbers their minus and
  // puts the sign behind.
  const account = `_(${money}* #,##0.00_);_(${money}* \\(#,##0.00\\);_(${money}* "-"??_);_(@_)`
  const formats = [account, `${money}#,##0.00_);[Red]\\(${money}#,##0.00\\)`, `#,##0.00" ${sign}"`]
  // One column for each format, A to C, with the heading in row 1 and the amounts in rows 2 to 4.
  const cells = formats.flatMap((numberFormat, column) =>
    ['Net', ...amounts].map((value, row) => set(`${'ABC'[column]}${row + 1}`, { value, style: { numberFormat } })),
  )
  ask('apply', { actions: cells })
  const text = ask('exportDelimited', { sheet: 'sheet-1' })
  // Neither locale nor delimiter is given, so the numbers must be recognised from the exported
  // text alone.
  const { model } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text })
  const read = model.worksheets[0].cells
  // Without a sign, accounts write nothing as a mere dash.
  const nothing = sign ? 0 : '-'
  for (const column of 'ABC') {
    const values = [1, 2, 3, 4].map((row) => read[`${column}${row}`].value)
    expect(values).toEqual(['Net', 1280.5, -1280.5, column === 'A' ? nothing : 0])
  }
})

test('where commas part decimals, plain numbers, amounts and dates are the same when an exported sheet is opened', () => {
  const amount = { value: 119.4, style: { numberFormat: '#,##0.00" €"' } }
  // 45293 is 2 January 2024. If day and month were swapped on the way, 1 February would come back
  // as 45323, so the test would notice.
  const day = { value: 45293, style: { numberFormat: 'm/d/yyyy' } }
  ask('apply', {
    actions: [
      { type: 'locale.set', settings: { locale: 'de-DE' } },
      set('A1', { value: 39.8 }),
      set('A2', { value: 1.65 }),
      set('B1', amount),
      set('C1', day),
    ],
  })
  const text = ask('exportDelimited', { sheet: 'sheet-1' })
  // The comma parts both decimals and fields, so such numbers have to be quoted, or 39,8 would
  // fall into two cells.
  expect(text).toContain('"39,8","119,40 €"')
  const workbook = createDefaultWorkbookState('Text')
  const { cells } = ask('openDelimited', { workbook, text }).model.worksheets[0]
  expect(['A1', 'A2', 'B1', 'C1'].map((address) => cells[address].value)).toEqual([39.8, 1.65, 119.4, 45293])
})

test('delimited text becomes cells', () => {
  // Holds several traps at once: a byte order mark, semicolons, a quoted field with a semicolon,
  // doubled quotes and a line break, zeros before a number, a date and something that looks like a
  // formula.
  const text = '\ufeffname;count;day\r\n"a;""b""\r\nc";007;2024-03-05\r\nx;1.5;=1+1'
  const { model } = ask('openDelimited', {
    workbook: createDefaultWorkbookState('Text'),
    text,
    options: { delimiter: 'auto' },
  })
  const { cells } = model.worksheets[0]
  // The break within the field becomes a mere `\n`. `007` stays a text, as its zeros would be lost
  // in a number, and `=1+1` is kept as a value instead of being calculated.
  expect([cells.A2.value, cells.B2.value, cells.C2.value, cells.B3.value, cells.C3.value]).toEqual([
    'a;"b"\nc',
    '007',
    45356,
    1.5,
    '=1+1',
  ])
  // Only the cell with a line break is set to wrap; the others get no such style.
  expect([cells.A2.style.wrapText, cells.A3.style?.wrapText]).toEqual([true, undefined])
})

// A space may part thousands, as in `1 234`, and the plain 500 below it fits in. Nine digits in
// groups of three stay texts when the whole column looks like that.
test.each([
  [
    ['1 234', '500'],
    [1234, 500],
  ],
  [
    ['9 500', '32 500'],
    [9500, 32_500],
  ],
  [
    ['732 829 320', '552 100 554'],
    ['732 829 320', '552 100 554'],
  ],
])('in a French list %j are %j', (fields, values) => {
  // The first case gives the lines `Sum;Place`, `1 234;Lyon` and `500;Brest`, so the values to
  // check stand in A2 and A3.
  const text = `Sum;Place\n${fields.join(';Lyon\n')};Brest\n`
  const workbook = createDefaultWorkbookState('Text')
  const { cells } = ask('openDelimited', { workbook, text, options: { locale: 'fr' } }).model.worksheets[0]
  expect([cells.A2.value, cells.A3.value]).toEqual(values)
})

test('dates and credits of a bank statement count, also below its balance', () => {
  // The table begins in row 4, since the empty line keeps its row. The lines above it have other
  // contents and must not spoil the columns below.
  const text = 'Account;DE12\nBalance of 31.03.2026:;9,50\n\nDay;Sum\n31.03.26;+1.250,50\n30.03.26;-3,50\n'
  const { model } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text })
  const { cells } = model.worksheets[0]
  // 46112 is 31 March 2026, read from a year of two digits. The plus before a credit is dropped,
  // and `1.250,50` becomes 1250.5.
  expect(['A5', 'A6', 'B5', 'B6'].map((at) => cells[at].value)).toEqual([46112, 46111, 1250.5, -3.5])
})

test('remarks above the columns, and commas in amounts, part nothing', () => {
  // The first line has no semicolon and the second only one, while the table has two in each line.
  // Splitting at commas would tear `1.234,56` and `0,5` apart.
  const text = '# exported 2026-11-03\n# station;value\nstation;meter;value\nLindenhof;45;1.234,56\nTurm;46;0,5'
  const { model } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text })
  const { cells } = model.worksheets[0]
  expect(['A1', 'B2', 'A4', 'C5'].map((at) => cells[at].value)).toEqual([
    '# exported 2026-11-03',
    'value',
    'Lindenhof',
    0.5,
  ])
})

// Each case has a name, the text, the locale that the workbook should get and the values of B1, B2
// and A3. The two fields in column B are judged together; the third stands in column A and often
// shows how the file writes numbers or dates. In the British case `24/12/2026` can only have the
// day first, so `3/4/2026` is 3 April, 46115. In the open case nothing decides, and the same field
// stays a text.
test.each<[string, string, string | undefined, unknown[]]>([
  ['German', 'a;1.234,50\nb;3,5\n24.12.2026;x', 'de-DE', [1234.5, 3.5, 46380]],
  ['Polish', 'a;1\u00a0234,50 zł\nb;18,90 zł\n24.12.2026;x', 'de-DE', [1234.5, 18.9, 46380]],
  ['French', 'a;1 234,50\nb;12 345\n24.12.2026;x', 'de-DE', [1234.5, '12 345', 46380]],
  ['British', 'a,3/4/2026\nb,24/12/2026\n7,x', 'en-GB', [46115, 46380, 7]],
  ['British, with a slip,', `a,24/12/2026\nb,"3,50"\n7,x${'\n7,1.5'.repeat(20)}`, 'en-GB', [46380, '3,50', 7]],
  ['short years', 'a;24.12.26\nb;1.12.26\n3,5;x', 'de-DE', [46380, 46357, 3.5]],
  ['short American years', 'a,12/24/26\nb,1/4/26\n7,x', undefined, [46380, 46026, 7]],
  ['versions', 'a;24.12.26\nb;1.2.3\n3,5;x', 'de-DE', ['24.12.26', '1.2.3', 3.5]],
  ['open', 'a,3/4/2026\nb,2026-01-05 8:30\n7,x', undefined, ['3/4/2026', 46027 + 8.5 / 24, 7]],
  ['named months', 'a,07 Mar 2025\nb,7-MAR-2025\n 12.50 ,x', undefined, [45723, 45723, 12.5]],
  ['British bank', 'a,07 Mar 25\nb,13-FEB-25\n7,x', undefined, [45723, 45701, 7]],
  ['Dutch', 'a;07-03-2025\nb;13-02-2025\n3,5;x', 'de-DE', [45723, 45701, 3.5]],
  ['German months', 'a;7. März 2025\nb;7. Sept. 2025\n3,5;x', 'de-DE', [45723, 45907, 3.5]],
  ['Hungarian', 'a;2025. 03. 07.\nb;7. 3. 2025\n3,5;x', 'de-DE', [45723, 45723, 3.5]],
  ['month first', 'a,"Mar 7, 2025"\nb,"Item 7, 2025"\n7,x', undefined, [45723, 'Item 7, 2025', 7]],
  ['American', 'a,"7,200"\nb,12.5%\n"$1,050.20",x', undefined, [7200, 0.125, 1050.2]],
  ['bracketed', 'a,(12.50)\nb,"€(1,280.00)"\n"(1,280)",x', undefined, [-12.5, -1280, -1280]],
  ['trailing German', 'a;12,50-\nb;1.234,50- €\n24.12.2026;x', 'de-DE', [-12.5, -1234.5, 46380]],
  ['timed', 'a,0:45\nb,12:00:00\n"06:00 PM",x', undefined, [0.03125, 0.5, 0.75]],
  ['scored', 'a,2:10\nb,1:0\n1/14/2025 6:00 PM,x', undefined, ['2:10', '1:0', 45671.75]],
  ['whole negative', 'a,(12)\nb,7\n(030),x', undefined, [-12, 7, '(030)']],
  ['numbered', 'a,(1)\nb,(2)\n12-,x', undefined, ['(1)', '(2)', '12-']],
  ['Chinese', 'a,2025/3/1\nb,￥5600\n7,x', undefined, [45717, 5600, 7]],
  [
    'measured',
    'a,-.3732209835446072\nb,-2.517372390284928\n1234567890123456,x',
    undefined,
    [-0.3732209835446072, -2.517372390284928, '1234567890123456'],
  ],
  ['postal', 'a,02997\nb,12345\n7,x', undefined, ['02997', '12345', 7]],
  ['article numbers', 'a,12E3\nb,0012\n7,x', undefined, ['12E3', '0012', 7]],
  ['part numbers', 'a,12E3\nb,12F3\n7,x', undefined, ['12E3', '12F3', 7]],
  ['models', 'a,2024r\nb,1234 r\n7,x', undefined, ['2024r', '1234 r', 7]],
  ['vouchers', 'a,1E5\nb,SPRING-10\n7,x', undefined, ['1E5', 'SPRING-10', 7]],
  ['Arabic digits', 'a;١٢٫٥\nb;٢٤/١٢/٢٠٢٦\n٧;x', 'en-GB', [12.5, 46380, 7]],
  ['Japanese dates', 'a,１２\nb,2027年5月7日\n7,x', undefined, [12, 46514, 7]],
  ['powers', 'a,Q1\nb,12E3\n7,x', undefined, ['Q1', 12_000, 7]],
])('%s text is read as it is written', (_, text, locale, [first, second, third]) => {
  // Neighbours decide what a doubtful field means: `12E3` is 12,000 beside `Q1`, but a text beside
  // `12F3`. Likewise `(12)` is -12 above a 7, while `(1)` above `(2)` is a numbered list and stays
  // as written.
  const { model } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text })
  const { cells } = model.worksheets[0]
  expect([cells.B1.value, cells.B2.value, cells.A3.value]).toEqual([first, second, third])
  // No options were given, so the locale can only come from the text. Undefined means that the
  // file showed no need for one.
  expect(model.locale?.locale).toBe(locale)
})

// 3/4/2026 is 46115 as 3 April and 46085 as 4 March. With `de-DE`, which writes neither order with
// slashes, it stays a text. The last case has a day of 24 at its end, and this outweighs the
// American locale.
test.each<[string, string, number | string]>([
  ['en-GB', '1/12/2026', 46115],
  ['en-US', '1/12/2026', 46085],
  ['de-DE', '1/12/2026', '3/4/2026'],
  // A sorted list may show late which of the two comes first.
  ['en-US', '24/12/2026', 46115],
])(
  'where a file leaves it open, %s decides whether 3/4 is in March or April, unless %s follows',
  (locale, last, day) => {
    // The deciding line comes after 1200 others, so a reader that judged only the beginning of a
    // file would miss it.
    const text = `Day,Paid\n${'3/4/2026,7\n'.repeat(1200)}${last},7`
    const workbook = createDefaultWorkbookState('Text')
    const { cells } = ask('openDelimited', { workbook, text, options: { locale } }).model.worksheets[0]
    expect(cells.A2.value).toBe(day)
  },
)

// The locale says what to expect, but an amount whose marks leave no doubt counts in any case: in
// `1.234,50` the last mark can only part the decimals.
test.each([
  ['de-AT', '1.234,50'],
  ['fr', '1.234,50'],
  ['de', '1 234,50'],
  ['en-US', "1'234.50"],
])('in %s amounts of others are read as well, such as %s', (locale, amount) => {
  // The amount is tried both bare and with a currency sign, in two columns, so that neither helps
  // the other.
  const text = `Paid;Sum\n${amount};${amount} €\n`
  const workbook = createDefaultWorkbookState('Text')
  const { cells } = ask('openDelimited', { workbook, text, options: { locale } }).model.worksheets[0]
  expect([cells.A2.value, cells.B2.value]).toEqual([1234.5, 1234.5])
})

// `14:05` doesn't tell whether hours are written with two digits; the morning time does. The
// format found there has to hold for both cells, or the column would look uneven.
test.each([
  ['08:30', '14:05', 'hh:mm'],
  ['8:30', '14:05', 'h:mm'],
])('times such as %s and %s look alike', (first, second, numberFormat) => {
  const text = `Time\n${first}\n${second}`
  const { cells } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text }).model.worksheets[0]
  expect([cells.A2.style, cells.A3.style]).toMatchObject([{ numberFormat }, { numberFormat }])
})

test('long numbers show all their digits, and those with zeros before them stay texts', () => {
  const text = 'EAN,Account\n5012345678900,5012345678900\n50123457,0012345678905'
  const { cells } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text }).model.worksheets[0]
  // Cells without a number format show a number of 13 digits in powers of ten, so it gets the
  // format `0`. The 8 digits of A3 are shown in full anyway and need none.
  expect(cells.A2).toMatchObject({ value: 5_012_345_678_900, style: { numberFormat: '0' } })
  // `0012345678905` would lose its zeros as a number. It keeps its whole column as texts, so B2 is
  // a string although the same digits in A2 are a number.
  expect([cells.A3.style?.numberFormat, cells.B2.value]).toEqual([undefined, '5012345678900'])
})

test('prices keep the zeros behind them, unless other numbers of the column have more or fewer decimals', () => {
  // Three columns for three cases: two decimals throughout with zeros at the end, decimals of
  // differing length, and two decimals of which none ends in zero.
  const text = 'Price;Weight;Place\n2,60;0,50;1,25\n0,72;1,5;1,75\n-1,70;2;2,25'
  const { cells } = ask('openDelimited', { workbook: createDefaultWorkbookState('Text'), text }).model.worksheets[0]
  const formatOf = (address: string) => cells[address].style?.numberFormat
  // Only column A would lose something, as 2,60 would show as 2,6. In C nothing is lost without a
  // format, and in B no single format fits 0,50, 1,5 and 2.
  expect(['A2', 'A3', 'A4', 'B2', 'C2'].map(formatOf)).toEqual(['0.00', '0.00', '0.00', undefined, undefined])
})

test('protected cells are refused where protection counts', () => {
  // Cells are locked unless told otherwise, so A1 is freed before the sheet is protected, and A3
  // stays locked.
  ask('apply', {
    actions: [
      { type: 'protection.range.set', sheet: 'sheet-1', range: 'A1', locked: false },
      { type: 'protection.sheet.set', sheet: 'sheet-1', options: { password: 'secret' } },
    ],
  })
  // Gives a function rather than the reply, since `expect` has to make the call itself to catch
  // what it throws.
  const change = (address: string, protection: boolean) => () =>
    ask('apply', { actions: [set(address, { value: 1 })], protection })
  expect(change('A3', true)).toThrow(
    expect.objectContaining({ code: 'SpreadsheetAiError', message: 'The sheet "Sheet1" is protected.' }),
  )
  expect(change('A1', true)).not.toThrow()
  // Without `protection` in the request the locked cell can be written: the caller decides whether
  // protection counts.
  expect(change('A3', false)).not.toThrow()
  const where = { sheet: 'Sheet1', range: 'A3' }
  const table = { sheet: 'Sheet1', formulaCell: 'A3', destination: 'C1', rowInputCell: 'A1', rowValues: [1] }
  // Sent without `protection`, so that the scenario and the table can be made on a sheet that is
  // protected already.
  ask('apply', {
    actions: [
      { type: 'whatIf.scenario.create', sheet: 'Sheet1', name: 'Worst', values: { A3: 1 } },
      { type: 'table.create', sheet: 'Sheet1', range: 'F1:F3' },
    ],
  })
  // None of these names a locked cell the way `cell.set` does. They reach it through a search, a
  // scenario, the destination of a data table or a table, and the check has to see through each.
  for (const action of [
    { type: 'workbook.replace', query: '1', replacement: '2', options: where },
    { type: 'whatIf.scenario.apply', sheet: 'Sheet1', scenario: 'Worst' },
    { type: 'whatIf.dataTable.create', options: table },
    { type: 'table.update', table: 'Table1', patch: { totalsRow: true } },
    { type: 'table.style.set', table: 'Table1', showRowStripes: false },
  ]) {
    expect(() => ask('apply', { actions: [action], protection: true })).toThrow('The sheet "Sheet1" is protected.')
  }
  // Without a range the replacement isn't refused as a whole: the sheet is passed over, and the
  // effect says why.
  const everywhere = { type: 'workbook.replace', query: 'Column', replacement: 'Row', options: { sheet: 'Sheet1' } }
  const [{ result }] = ask('apply', { actions: [everywhere], protection: true }).result.effects
  expect(result.skipped).toBe('The sheet "Sheet1" is protected.')
  // The password is checked even though the request doesn't ask for protection. The wrong one has
  // to be tried first, as the right one takes the protection away.
  const clear = (password: string) => () =>
    ask('apply', { actions: [{ type: 'protection.sheet.clear', sheet: 'sheet-1', password }] })
  expect(clear('wrong')).toThrow('The password is not correct.')
  expect(clear('secret')).not.toThrow()
})

test('cells of an unlocked row or column can be changed while the sheet is protected', () => {
  const free = (range: string) => ({ type: 'protection.range.set', sheet: 'sheet-1', range, locked: false })
  const protect = { type: 'protection.sheet.set', sheet: 'sheet-1', options: {} }
  // The ranges span the full height and width of a sheet, 1,048,576 rows and XFD as the last
  // column, and so stand for a whole column and a whole row.
  ask('apply', { actions: [free('H1:H1048576'), free('A30:XFD30'), protect] })
  // Compares two answers about the same cell: what `range.get` says of its editability and what
  // happens when it is written. They must agree, or a host would offer edits that are then
  // refused.
  const isOpen = (address: string) => {
    const [[{ editability }]] = query({ type: 'range.get', sheet: 'sheet-1', range: address }).cells
    const change = () => ask('apply', { actions: [set(address, { value: 1 })], protection: true })
    if (editability.writable) expect(change).not.toThrow()
    else expect(change).toThrow('protected')
    return editability.writable
  }
  // H40 lies in the free column, K30 in the free row and K40 in neither.
  expect(['H40', 'K30', 'K40'].map(isOpen)).toEqual([true, true, false])
})

test('the records of a protected list can be sorted below locked headings', () => {
  const free = { type: 'protection.range.set', sheet: 'sheet-1', range: 'A3:B5', locked: false }
  // The sort that goes through below shows that `sort: false` doesn't forbid sorting here. What
  // remains to be checked is whether the cells that move are unlocked.
  ask('apply', { actions: [free, { type: 'protection.sheet.set', sheet: 'sheet-1', options: { sort: false } }] })
  const sort = (range: string) => () => {
    const keys = [{ column: 0, direction: 'ascending' }]
    ask('apply', {
      actions: [{ type: 'range.sort', sheet: 'sheet-1', range, keys, hasHeader: true }],
      protection: true,
    })
  }
  // With a heading, A2:B5 moves only rows 3 to 5, which are free. A1:B5 would move row 2 as well,
  // and that is locked.
  expect(sort('A2:B5')).not.toThrow()
  expect(sort('A1:B5')).toThrow('protected')
})

test('undoing leaves protection as it is, and what has been protected since', () => {
  const run = (action: object) => ask('apply', { actions: [action] }).state
  const steps = () => {
    const { canUndo, canRedo } = ask('state').state
    return [canUndo, canRedo]
  }
  run(set('A3', { value: 'typed' }))
  run({ type: 'protection.sheet.set', sheet: 'sheet-1', options: { password: 'secret' } })
  // The typed text came before the protection, so it can't be undone while the sheet is protected.
  expect(steps()).toEqual([false, false])
  run(set('A1', { value: 7 }))
  // A change made since then can be undone as usual.
  expect(steps()).toEqual([true, false])
  const [sheet] = ask('undo').changes.worksheets
  // Undoing takes back A1 alone: A3 keeps what was typed before, and the sheet stays protected.
  expect(sheet).toMatchObject({ cells: { A1: { value: 2 }, A3: { value: 'typed' } }, protection: { enabled: true } })
  expect(steps()).toEqual([false, true])
  run({ type: 'protection.sheet.clear', sheet: 'sheet-1', password: 'secret' })
  // Once the protection is lifted, the older step can be reached again and A3 goes back to `text`.
  // Redoing brings the text back but not the protection.
  expect(ask('undo').changes.worksheets[0].cells.A3).toMatchObject({ value: 'text' })
  expect(ask('redo').changes.worksheets[0].protection).toBeUndefined()
})

// Both cells hold the same value, so lowest and highest are equal and the usual share, (value -
// min) / (max - min), would be 0 / 0. Zero gets an empty bar and 0.5 a full one.
test.each([
  [0, 0],
  [0.5, 1],
])('the data bar of %d among its like fills %d of the cell', (value, percent) => {
  const rule = { type: 'dataBar', min: { type: 'min' }, max: { type: 'max' }, color: '#00FF00' }
  ask('apply', {
    actions: [
      set('C1', { value }),
      set('C2', { value }),
      { type: 'conditionalFormatting.add', sheet: 'sheet-1', ranges: ['C1:C2'], rule },
    ],
  })
  const { visual } = ask('conditionalCellVisual', { sheet: 'sheet-1', address: 'C2' })
  expect(visual).toEqual({ dataBar: { percent, color: '#00FF00' } })
})

test('conditional formats change how cells look', () => {
  ask('apply', {
    actions: [
      {
        type: 'conditionalFormatting.add',
        sheet: 'sheet-1',
        ranges: ['A1:A3'],
        rule: { type: 'cellIs', operator: 'greaterThan', formula1: '3', style: { fill: '#FF0000' } },
      },
      {
        type: 'conditionalFormatting.add',
        sheet: 'sheet-1',
        ranges: ['A1:A2'],
        rule: { type: 'dataBar', min: { type: 'num', value: 0 }, max: { type: 'max' }, color: '#00FF00' },
      },
    ],
  })
  const look = (address: string) => ask('conditionalCellVisual', { sheet: 'sheet-1', address }).visual
  // The bar runs from 0 to the highest value in A1:A2, which is 4: A1 fills 2 / 4 and A2 all of
  // it. Only A2 is above 3 and gets the fill as well.
  expect(look('A1')).toEqual({ dataBar: { percent: 0.5, color: '#00FF00' } })
  expect(look('A2')).toEqual({ dataBar: { percent: 1, color: '#00FF00' }, style: { fill: '#FF0000' } })
  // A cell outside the ranges has an empty look, not an undefined one.
  expect(look('B1')).toEqual({})

  // Of several rules the newest one wins, part by part; they follow the numbers.
  const rule = (formula: string, style: object, stopIfTrue = false) => ({
    type: 'conditionalFormatting.add',
    sheet: 'sheet-1',
    ranges: ['C1:C9'],
    rule: { type: 'expression', formula, style, stopIfTrue },
  })
  // The rules go in from oldest to newest, so they are weighed from the last line upwards. The
  // second one stops those below it, which is why the underline never shows.
  ask('apply', {
    actions: [
      set('C1', { value: 1 }),
      set('C2', { value: 1 }),
      rule('=C1>0', { font: { underline: true } }),
      rule('=C1>0', { fill: '#0000FF' }, true),
      rule('=C1=1', { font: { bold: false, italic: true }, fill: '#00FF00' }),
      rule('=COUNTIF($C$1:$C$9,C1)>1', { font: { bold: true } }),
    ],
  })
  // C1 and C2 both hold 1, so the count is 2 and the newest rule makes C1 bold. The next one adds
  // italic and green; its `bold: false` and the blue of the one after it come too late.
  expect(look('C1')).toEqual({ style: { font: { bold: true, italic: true }, fill: '#00FF00' } })
  ask('apply', { actions: [set('C2', { value: 2 })] })
  // With C2 at 2 the value 1 occurs only once. The newest rule falls away, and `bold: false` from
  // the one below now shows.
  expect(look('C1')).toEqual({ style: { font: { bold: false, italic: true }, fill: '#00FF00' } })
  // 2 isn't 1, so the blue rule is the first that holds for C2, and it stops the underline.
  expect(look('C2')).toEqual({ style: { fill: '#0000FF' } })
})

test('co-authors come to the same workbook from the same batches', () => {
  // The package before any change, from which the second kernel starts too.
  const root = Array.from(kernel.save())
  const other = OfficeKernelInstance.from(createKernel)
  // Time, seed and token are fixed, since the random number and the ids of new objects must come
  // out alike for each author.
  const batch = { idToken: 'abc', now: 5, localNow: 5, randomSeed: 7 }
  const actions = [
    set('B1', { formula: '=RANDBETWEEN(1,1000000)' }),
    { type: 'drawing.shape.add', sheet: 'sheet-1' },
    { type: 'sheet.add', sheetId: 9 },
  ]
  const first = ask('apply', { actions, ...batch, dryRun: true })
  // A dry run tells what would happen without a revision or changes.
  expect([first.result.noop, first.changes, first.state.revision]).toEqual([false, undefined, 0])
  // A batch with an `idToken` leaves no undo step.
  expect(ask('apply', { actions, ...batch }).state.canUndo).toBe(false)
  // Two authors could otherwise give the same number to different sheets, so a shared batch has to
  // bring it along.
  expect(() => ask('apply', { actions: [{ type: 'sheet.add' }], ...batch })).toThrow(
    'needs the number of the new sheet',
  )

  // Parks the state, so that the `save` on the next line gives it instead of a package.
  ask('exportCollaborationState', { codec: 'workbook-state' })
  const bytes = Array.from(kernel.save())
  // `restoreCollaborationState` takes no time of its own and works with the clock that is set
  // here.
  other.request({ op: 'clock', ...batch })
  const restored = other.request<any>({ op: 'restoreCollaborationState', root, bytes, codec: 'workbook-state' })
  // Through JSON, members that are undefined drop out, and both sides can be compared as plain
  // data.
  const all = (state: any) => JSON.parse(JSON.stringify(state.model.worksheets))
  expect(restored.state.revision).toBe(1)
  ask('exportCollaborationState', { codec: 'workbook-state' })
  // The saved state is JSON in UTF-8. Its sheets, random number included, must equal those of the
  // other kernel.
  expect(all(restored)).toEqual(all(JSON.parse(new TextDecoder().decode(kernel.save()))))
})
