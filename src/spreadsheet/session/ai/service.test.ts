/*
 * Runs the spreadsheet's AI commands against real sessions and checks what callers get back:
 * refusals, notes, revisions and the state of the workbook afterwards. Most cases open a small
 * workbook through one helper, send a batch and then look at the answer or at the session's view.
 * Revisions carry much of the proof, since a refused batch has to leave the number where it was
 * and a successful one raises it by one. Several cases play a person who is typing or has just
 * typed, whose cell the commands must leave alone.
 */
import { expect, test, vi } from 'vitest'
import type { AiCommandInput } from '@/core/ai'
import { sessionOf } from '../session.fixture'
import { createSpreadsheetAi, type SpreadsheetAiOptions } from './service'

/**
 * A value that starts with "=" is refused here, as a formula belongs in cell.formula; one of the
 * refusals below depends on that.
 */
const set = (address: string, value: unknown) => ({ type: 'cell.set', sheet: 'Sheet1', address, cell: { value } })
const cells = { type: 'range.get', sheet: 'Sheet1', range: 'A1', fields: ['value'] }

/**
 * run always sends baseRevision 0, so it works for one successful write per session, though any
 * number of refused ones may come before it. Cases that write more than once call
 * ai.executeCommands with the session's current revision.
 */
function open(options: Partial<SpreadsheetAiOptions> = {}, values: Parameters<typeof sessionOf>[0] = { A1: 1 }) {
  const session = sessionOf(values)
  const ai = createSpreadsheetAi(session, { isReadOnly: () => false, actor: { id: 'ann' }, ...options })
  const run = (...commands: readonly AiCommandInput[]) => ai.executeCommands(commands, { baseRevision: 0 })
  return { session, ai, run }
}

// Each row holds a batch, the expected code and a part of the message. The two long batches tell
// the limits apart: 101 reads break the limit of 100 commands, while 51 writes stay below that and
// break the limit of 50 writes.
test.each([
  [[], 'InvalidArgument', 'AI command batch cannot be empty'],
  [Array(101).fill(cells), 'LimitExceeded', 'AI command batch contains 101 commands; maximum is 100'],
  [Array(51).fill(set('A1', 2)), 'LimitExceeded', 'Transaction contains 51 writes; maximum is 50'],
  [[{ type: 'cell.sett' }], 'NotSupported', 'Unsupported spreadsheet AI command: cell.sett. Did you mean cell.set'],
  [[{ ...cells, sheet: 'None' }], 'InvalidArgument', 'None'],
  [[set('A2', '=A1*2')], 'InvalidArgument', 'take as formula: {"formula": "=A1*2"}'],
  [
    [{ type: 'table.create', sheet: 'Sheet1', range: 'A1:B3', options: { style: 'Medium 2' } }],
    'InvalidArgument',
    'no table style "Medium 2". There are TableStyleLight1',
  ],
  [
    [{ type: 'chart.create', sheet: 'Sheet1', range: 'A1:B3', options: { sourceRange: 'Costs!A1:B3' } }],
    'InvalidArgument',
    'sourceRange',
  ],
  [
    [{ type: 'range.setCells', sheet: 'Sheet1', range: 'K1:L1', cells: [[{ value: 1 }, { value: 2 }, { value: 3 }]] }],
    'InvalidArgument',
    'cells holds 3 columns, and K1:L1 has 2',
  ],
  [
    [{ type: 'range.fill', sheet: 'Sheet1', sourceRange: 'A1:B1', targetRange: 'A9:B9' }],
    'InvalidArgument',
    'as A1:B9 does. range.copy',
  ],
  [[{ type: 'range.fill', sheet: 'Sheet1', sourceRange: 'A1:B1', targetRange: 'A1:A9' }], 'InvalidArgument', 'A1:B9'],
  [
    [
      {
        type: 'dataValidation.set',
        sheet: 'Sheet1',
        ranges: ['A1'],
        validation: { type: 'whole', formula1: '0' },
      },
    ],
    'InvalidArgument',
    'validation.formula2 is needed with the operator "between"',
  ],
  [[{ type: 'manifest.get', types: ['none'] }], 'NotSupported', 'Unsupported XLSX AI command type: none'],
  [
    [{ type: 'comment.add', sheet: 'Sheet1', address: 'A1', text: 'a', author: { id: 'bob' } }],
    'InvalidArgument',
    'comment.add.author is Host-owned and is not allowed in an AI action',
  ],
])('refuses %j', async (commands, code, message) => {
  const { run, session } = open()
  await expect(run(...commands)).rejects.toMatchObject({ code, message: expect.stringContaining(message) })
  // A refusal must come before anything is applied, so the revision is still that of a new
  // session.
  expect(session.getRevision()).toBe(0)
})

test('the manifest says once how cells can look, however often a command takes that', async () => {
  const { ai } = open()
  const ask = { type: 'manifest.get', types: ['conditionalFormatting.add'], format: 'json-schema' }
  // The style fields are expected once in the whole JSON text, which holds only if commands refer
  // to one shared definition instead of repeating it.
  expect(JSON.stringify(await ai.executeCommands(ask)).match(/"shrinkToFit":/g)).toHaveLength(1)
})

test('whole columns and rows are read and written by their names', async () => {
  const { run, ai } = open({}, { B2: 4, B5: 6 })
  // One cell is given for the whole of row 7 and fills it with the same formula. B7 thus holds
  // =SUM(B1:B6), which is 4 + 6 = 10.
  const written = { type: 'range.setCells', sheet: 'Sheet1', range: '7:7', cells: [[{ formula: '=SUM(B1:B6)' }]] }
  expect(await run(written)).toMatchObject({ success: true, revision: 1 })
  // Without the limit, B:B would go on far below the seven rows that matter here.
  const { values } = (await ai.executeCommands({ ...cells, range: 'B:B', limit: 7 })) as { readonly values: unknown }
  // toMatchObject lets {} stand for a cell without asserting anything about it, so only rows 2, 5
  // and 7 are checked for values.
  expect(values).toMatchObject([{ cells: [[{}], [{ value: 4 }], [{}], [{}], [{ value: 6 }], [{}], [{ value: 10 }]] }])
})

test('says which numbers and days were written as texts, but not of codes and words', async () => {
  const { run } = open()
  // Only the first three should be reported. 007 and the phone number are codes, May and "4 boats"
  // are words, the empty text says nothing, and the last 7 is a number already.
  const row = ['12', '£480.00', '2027-04-02', '007', 'May', '', '4 boats', '+44 1632 960001', 7].map((value) => ({
    value,
  }))
  const { notes } = (await run({ type: 'range.setCells', sheet: 'Sheet1', range: 'A1:I1', cells: [row] })) as {
    readonly notes?: unknown
  }
  // The indexes point into the cells that the caller sent, not to addresses in the sheet.
  expect(String(notes).match(/cells\[0\]\[\d\]/g)).toEqual(['cells[0][0]', 'cells[0][1]', 'cells[0][2]'])
  expect(String(notes)).not.toContain('more')
})

test('says which formulas name what doesn’t exist', async () => {
  const { run } = open()
  // =1/0 shows an error as well, but everything that it names exists, so it has to stay out of the
  // note.
  const row = ['=SUM(A1)', '=SUMME(A1)', '=Hours!A1', '=1/0'].map((formula) => ({ formula }))
  const { notes } = (await run({ type: 'range.setCells', sheet: 'Sheet1', range: 'B2:E2', cells: [row] })) as {
    readonly notes?: unknown
  }
  // The expected text runs on from D2 straight to the next sentence, which proves that E2 isn't
  // listed. B2 is left out before C2 in the same way.
  expect(String(notes)).toContain('exist: C2 =SUMME(A1) shows #NAME?, D2 =Hours!A1 shows #REF!. Functions')
})

test('says which formulas and charts have nothing to show', async () => {
  const { run } = open({}, { A1: 'Price', A2: 650, C1: 'Tax', C2: 65 })
  const chart = { type: 'chart.create', sheet: 'Sheet1' }
  // A3 adds up a range that contains A3 itself. The first chart finds 650 and 65 in its two areas
  // and earns no note, while D1:E4 is empty.
  const answer = await run(
    { type: 'cell.set', sheet: 'Sheet1', address: 'A3', cell: { formula: '=SUM(A1:A3)' } },
    { ...chart, range: 'A1:A2,C1:C2' },
    { ...chart, range: 'D1:E4' },
  )
  // toMatchObject compares the length of arrays, so a third note, such as one about the first
  // chart, would fail this.
  expect(answer).toMatchObject({
    notes: [expect.stringMatching(/own cell.*: A3 =SUM\(A1:A3\)\.$/), expect.stringMatching(/no numbers in D1:E4\.$/)],
  })
})

test('says which revisions part when a change was planned too early', async () => {
  const { ai, run } = open()
  await run(set('A1', 2))
  // The first write has raised the revision to 1, and run still sends 0.
  await expect(run(set('A1', 3))).rejects.toMatchObject({
    message: 'Spreadsheet revision conflict: expected 0, current 1',
    details: { expectedRevision: 0, currentRevision: 1 },
  })
  // A read needs no baseRevision, and its receipt has the shape of a write that changed nothing.
  expect(await ai.executeCommands([cells])).toMatchObject({ noop: true, createdIds: [], effects: [] })
})

test('the host is asked for each change before any is made', async () => {
  // Agrees to the write into A1 and refuses the one into A2, so that the batch has one change of
  // each kind.
  const permission = vi.fn((command: AiCommandInput) => command.address !== 'A2')
  const { run, session } = open({ permission })
  await expect(run(set('A1', 2), set('A2', 3))).rejects.toMatchObject({
    code: 'PermissionDenied',
    message: 'Host denied spreadsheet action cell.set',
    commandIndex: 1,
  })
  // Both commands were asked about, yet A1 wasn't written either: one refusal stops the whole
  // batch.
  expect([permission.mock.calls.length, session.getRevision()]).toEqual([2, 0])
})

test('a workbook that is only read offers no changes', async () => {
  const { ai, run } = open({ isReadOnly: () => true })
  expect(ai.getCommandManifest()).toMatchObject({ format: 'xlsx', access: 'read' })
  // Leaving changes out of the manifest isn't enough by itself, so the lines below also send one
  // and ask for one by its type.
  expect(ai.getCommandManifest().commands.every(({ effect }) => effect === 'read')).toBe(true)
  const message = 'Cannot execute cell.set in a read-only spreadsheet session'
  await expect(run(set('A1', 2))).rejects.toMatchObject({ code: 'ReadOnly', message })
  // getCommandManifest throws at once instead of returning a promise, hence the function around
  // the call.
  expect(() => ai.getCommandManifest({ types: ['cell.set'] })).toThrow(
    'XLSX command is unavailable in this session: cell.set',
  )
})

test('who writes into a protected sheet is told how to find the cells that can be written', async () => {
  const { session, ai } = open()
  // Reads the revision anew for each call, because every successful write below raises it.
  const write = (...commands: AiCommandInput[]) => ai.executeCommands(commands, { baseRevision: session.getRevision() })
  const free = { type: 'range.format', sheet: 'Sheet1', range: 'B1', style: { protection: { locked: false } } }
  // B1 is unlocked in the same batch before protection begins; afterwards the format of a cell
  // could no longer be changed so simply. A1 keeps the default, which is locked.
  await write(free, { type: 'protection.sheet.set', sheet: 'Sheet1' })
  await write(set('B1', 4))
  await expect(write(set('A1', 4))).rejects.toMatchObject({
    code: 'ProtectedRange',
    message: expect.stringContaining('is protected. range.get with the field "editability"'),
  })
})

test('says how many cells lose what they hold when they are merged', async () => {
  const merge = { type: 'range.merge', sheet: 'Sheet1', range: 'A2:XFD9' }
  // The merged area holds three cells with content, A3, B3 and E3, and an empty text in D3. The
  // expected count is 2, one less than the cells with content.
  const { run } = open({}, { A3: 'Elm', B3: 4, D3: '', E3: 1987 })
  expect(await run(merge)).toMatchObject({ notes: [expect.stringContaining('emptied 2 cells')] })
  // The default workbook fills only A1, which lies above A2:XFD9, so the merge has nothing to
  // report.
  expect(await open().run(merge)).not.toHaveProperty('notes')
})

test('says what a change does that its caller may not expect', async () => {
  const { session, ai } = open({}, { E1: 'Name', E2: 'b', E3: 'a', E4: 'b' })
  // The sheet stands before the spread, so a command could still name another one.
  const write = (command: AiCommandInput) =>
    ai.executeCommands([{ sheet: 'Sheet1', ...command }], { baseRevision: session.getRevision() })
  await write({ type: 'range.merge', range: 'A1:C1' })
  const row = [{ value: 'Title' }, { value: 7 }, {}]
  const notes = (text: string) => ({ notes: [expect.stringContaining(text)] })
  // B1 lies under the merge A1:C1 and gets a 7 that nobody sees. C1 is given an empty cell, and
  // the note doesn't name it.
  expect(await write({ type: 'range.setCells', range: 'A1:C1', cells: [row] })).toMatchObject(notes('B1 beneath A1.'))
  // One formula is given for three cells, so that each of D2, D3 and D4 gets the same text unless
  // the options ask for translation.
  const fill = (formula: string, options = {}) =>
    write({ type: 'range.setCells', range: 'D2:D4', cells: [[{ formula }]], options })
  expect(await fill('=B2*C2')).toMatchObject(notes('=B2*C2 names the same cells all over D2:D4'))
  // Neither formula repeats a relative reference by mistake: $B$2 is fixed on purpose, and "B2"
  // within quotes is a text.
  for (const formula of ['=$B$2*2', '=LEN("B2")']) expect(await fill(formula)).not.toHaveProperty('notes')
  // With a start and translation the references move along, so D3 reads B3*C3 and there is nothing
  // to warn about.
  expect(await fill('=B2*C2', { sourceStart: 'D2', translateFormulas: true })).not.toHaveProperty('notes')
  await write({ type: 'filter.apply', range: 'E1:E4', column: 0, criteria: { values: ['b'] } })
  const sort = { type: 'range.sort', range: 'E1:E4', keys: [{ column: 0, direction: 'ascending' }], hasHeader: true }
  // The filter on "b" hides row 3, which holds "a". That one row is what the sort leaves in place.
  expect(await write(sort)).toMatchObject(notes('Rows that a filter hides stayed where they were: 1.'))
  const format = { type: 'range.format', range: 'E2:F4', style: { fill: '#FFFF00' }, onlyShown: true }
  // E2:F4 has six cells, but row 3 is still hidden, so onlyShown leaves two rows of two cells.
  expect(await write(format)).toMatchObject({ effects: [{ count: 4 }] })
})

test('says that rows below a table are none of it', async () => {
  const { session, ai } = open()
  const write = async (command: AiCommandInput) =>
    (await ai.executeCommands([command], { baseRevision: session.getRevision() })) as { readonly notes?: unknown }
  await write({ type: 'table.create', sheet: 'Sheet1', range: 'A1:B2', options: { name: 'Elms' } })
  const rows = [[{ value: 'a' }, { value: 2 }]]
  // The range names only A3, while the row has two cells, so A3:B3 is written, directly below the
  // table.
  const below = await write({ type: 'range.setCells', sheet: 'Sheet1', range: 'A3', cells: rows })
  expect(String(below.notes)).toContain('below table Elms, which ends with A1:B2')
  // C3:D3 is in the same row but outside the table's columns A and B, so it can't be mistaken for
  // a part of it.
  expect(await write({ type: 'range.setCells', sheet: 'Sheet1', range: 'C3', cells: rows })).not.toHaveProperty('notes')
})

// The typed cell has the zero-based row 4 and column 1, which is B5. Each command removes, moves,
// hides, overwrites or locks it, or disturbs the rows being filled around it. Some name the sheet
// by its ID and others by its name, and both have to be recognised as the same sheet.
test.each([
  ['its row', { type: 'row.delete', sheet: 'Sheet1', index: 3, count: 3 }],
  ['its column', { type: 'column.delete', sheet: 'sheet-1', index: 1, count: 1 }],
  ['its sheet', { type: 'sheet.delete', sheet: 'sheet-1' }],
  ['it', { type: 'range.deleteCells', sheet: 'sheet-1', range: 'A4:C5', shift: 'up' }],
  [
    'it by writing there',
    { type: 'range.setCells', sheet: 'Sheet1', range: 'A5', cells: [[{ value: 1 }, { value: 2 }]] },
  ],
  ['it to merge cells', { type: 'range.merge', sheet: 'Sheet1', range: 'A4:C6' }],
  ['its sheet out of sight', { type: 'sheet.visibility.set', sheet: 'sheet-1', visibility: 'hidden' }],
  ['its sheet by protecting it', { type: 'protection.sheet.set', sheet: 'Sheet1' }],
  ['the row below out of sight', { type: 'row.visibility.set', sheet: 'sheet-1', index: 5, count: 2, hidden: true }],
  ['what stands there', { type: 'range.clear', sheet: 'Sheet1', range: 'A1:C9', applyTo: 'contents' }],
  [
    'it for copied cells',
    { type: 'range.copy', sourceSheet: 'Sheet1', sourceRange: 'F1:G3', targetSheet: 'Sheet1', targetRange: 'A3' },
  ],
  ['the place behind it', { type: 'column.insert', sheet: 'sheet-1', index: 2, count: 1 }],
  ['its place for totals', { type: 'table.create', sheet: 'Sheet1', range: 'A1:C4', options: { totalsRow: true } }],
  ['the row below it', { type: 'row.move', sheet: 'sheet-1', index: 4, count: 1, destination: 1 }],
  [
    'its list to sort it',
    { type: 'range.sort', sheet: 'Sheet1', range: 'A1:C5', keys: [{ column: 0, direction: 'ascending' }] },
  ],
  [
    'the rows of its list to filter them',
    { type: 'filter.apply', sheet: 'Sheet1', range: 'A1:C5', column: 0, criteria: { values: [1] } },
  ],
  ['a place in the rows that they fill', { type: 'column.insert', sheet: 'sheet-1', index: 3, count: 1 }],
  ['its row, once that has moved', { type: 'row.delete', sheet: 'sheet-1', index: 6, count: 1 }, 2],
])('while a person types into a cell, nobody else takes %s', async (_, command, rowsBefore = 0) => {
  const { session, run } = open({
    typedCell: () => ({ sheet: 'sheet-1', row: 4, column: 1 }),
    filledColumns: () => [0, 3],
  })
  // In the last case two rows go in at the top first, which moves the typed cell from row 4 to row
  // 6. The delete at index 6 hits it only if the check follows the cell through the batch.
  const insert = { type: 'row.insert', sheet: 'sheet-1', index: 0, count: rowsBefore }
  const failure = { code: 'RevisionConflict', details: { reason: 'PersonIsWriting' } }
  await expect(run(...(rowsBefore ? [insert] : []), command)).rejects.toMatchObject(failure)
  // In the last case this also shows that the row insert before the refused command was not kept.
  expect(session.getRevision()).toBe(0)
  const behind = { type: 'column.insert', sheet: 'sheet-1', index: 4, count: 1 }
  // Commands that merely shift the typed cell or lie beyond the filled columns go through. Rows 0
  // to 3 end just above it, and index 4 is the first column behind 3, where an insert was refused
  // above.
  await run({ type: 'row.delete', sheet: 'sheet-1', index: 0, count: 4 }, behind)
  expect(session.getRevision()).toBe(1)
})

test('nobody closes a group of rows around a cell into which a person types', async () => {
  const { run, session } = open({ typedCell: () => ({ sheet: 'sheet-1', row: 4, column: 1 }) })
  // A group at index 2 covers rows 2 to 4, the typed one included; one at index 8 covers 8 to 10.
  const group = (index: number) => ({ type: 'row.outline.group', sheet: 'sheet-1', index, count: 3 })
  const close = (index: number) => ({ type: 'row.outline.collapse', sheet: 'sheet-1', index, collapsed: true })
  // Group and close travel in one batch, so the check has to know of a group that the workbook
  // doesn't have yet.
  await expect(run(group(2), close(2))).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  await run(group(8), close(8))
  expect(session.getRevision()).toBe(1)
})

test('between two entries of a person, totals don’t take the place of the next one', async () => {
  // The function is there but returns nothing: an editor is attached, and no cell is open in it at
  // this moment.
  const { session, ai } = open({ typedCell: () => undefined })
  const addTotals = () => {
    const table = { type: 'table.create', sheet: 'Sheet1', range: 'A1:B2', options: { totalsRow: true } }
    return ai.executeCommands([table], { baseRevision: session.getRevision() })
  }
  // Applied straight to the session, as a person's own entry is, and not through the AI service.
  // This is what makes the session count as being written in by a person.
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'A2', cell: { value: 'Elm' } }] })
  session.select({ sheetId: 'sheet-1', range: 'A3' })
  // A totals row for A1:B2 would go into row 3, where the selected A3 waits for the next entry.
  await expect(addTotals()).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  session.select({ sheetId: 'sheet-1', range: 'D3' })
  // D3 is in the same row but not under the table, so the totals may go there.
  expect(await addTotals()).toMatchObject({ noop: false })
})

test('a new chart leaves the selected cell in sight, into which somebody may be typing', async () => {
  const { session, run } = open()
  session.select({ sheetId: 'sheet-1', range: 'D4' })
  await run({ type: 'chart.create', sheet: 'Sheet1', range: 'A1:A2' })
  // The anchor is zero-based: row 0 and column 5 are F1, to the right of the selected D4. No
  // typedCell is given, so the selection alone decides the place.
  expect(session.view.getWorksheet('sheet-1')!.charts[0]!.anchor).toMatchObject({ row: 0, column: 5 })
})

test.each([
  ['range.sort', { keys: [{ column: 0, direction: 'descending' }] }],
  ['range.removeDuplicates', { columns: [0] }],
])('%s doesn’t part the rows of a table that somebody has widened', async (type, options) => {
  const { session, ai, run } = open()
  // Two equal values and a larger one give both commands something to do: sorting downwards brings
  // the 2 up, and removing duplicates drops one of the 1s.
  await run({ type: 'table.create', sheet: 'Sheet1', range: 'A1:C4' }, set('A2', 1), set('A3', 1), set('A4', 2))
  const change = (range: string) =>
    ai.executeCommands([{ type, sheet: 'Sheet1', range, hasHeader: true, ...options }], {
      baseRevision: session.getRevision(),
    })
  // A1:B4 is what a caller would send who read the table before column C was added. Moving only A
  // and B would tear each record away from its value in C.
  await expect(change('A1:B4')).rejects.toMatchObject({ message: expect.stringContaining('columns go from A to C') })
  expect(await change('A1:C4')).toMatchObject({ noop: false })
})

test('a sheet whose rows all have a height of their own says so in a word', async () => {
  // Rows 0 to 19,999 all carry a height, and only row 7 differs, so three spans have to be enough.
  const rowHeights = Object.fromEntries(Array.from({ length: 20_000 }, (_, row) => [row, row === 7 ? 40 : 15.75]))
  const session = sessionOf({ A1: 1 }, { rowHeights, hiddenRows: [3, 4, 5, 9] })
  const ai = createSpreadsheetAi(session, { isReadOnly: () => true })
  // Spans are zero-based and include both ends. A single row stands under its bare number, as 7
  // and 9 do.
  const settings = { rowHeights: { '0-6': 15.75, '7': 40, '8-19999': 15.75 }, hiddenRows: ['3-5', '9'] }
  await expect(ai.executeCommands([{ type: 'sheet.get', sheet: 'Sheet1' }], {})).resolves.toMatchObject({
    values: [settings],
  })
})

test.each([
  // A column shows 650, 4,800 and the code 0012.
  [{ values: ['650'] }, [2, 3]],
  [{ values: ['4,800', '0012'] }, [1]],
  [{ conditions: [{ operator: 'greaterThan', value: '1000' }] }, [1, 3]],
  [{ conditions: [{ operator: 'beginsWith', value: '00' }] }, [1, 2]],
  [{ values: ['7'] }, [1, 2, 3]],
])('a filter takes amounts as cells show them: %j', async (criteria, hidden) => {
  // The header is row 0, so the data are rows 1 to 3: 650, 4800 shown as 4,800, and the text 0012.
  // The expected lists name the rows that are hidden, not those that stay.
  const { run, session } = open(
    {},
    { A1: 'Price', A2: 650, A3: { value: 4800, style: { numberFormat: '#,##0' } }, A4: '0012' },
  )
  const answer = await run({ type: 'filter.apply', sheet: 'Sheet1', range: 'A1:A4', column: 0, criteria })
  expect(session.view.getFilteredOutRows('Sheet1')).toEqual(hidden)
  // Only the filter on "7" matches nothing and hides all three rows, so the warning must appear
  // there and in no other case.
  expect(JSON.stringify(answer).includes('hides every row')).toBe(hidden.length === 3)
})

test('rules take days, words and cells as callers write them', async () => {
  const { run, session } = open()
  // Both validations go to the same B2:B9, so the list replaces the date rule, and only one
  // validation is left at the end.
  const place = { sheet: 'Sheet1', ranges: ['B2:B9'] }
  const allow = (validation: object) => ({ type: 'dataValidation.set', ...place, validation })
  const colour = (formula1: string) => ({
    type: 'conditionalFormatting.add',
    ...place,
    rule: { type: 'cellIs', operator: 'equal', formula1, style: { fill: '#FFC7CE' } },
  })
  await run(
    allow({ type: 'date', operator: 'greaterThan', formula1: '2027-01-01' }),
    allow({ type: 'list', formula1: '=Sheet1!D1:D9' }),
    { type: 'name.define', name: 'Rate', formula: 'Sheet1!D1*2' },
    ...['Not yet', 'Rate', '1,200', 'A1', '"x"'].map(colour),
  )
  const { dataValidations, conditionalFormatting } = session.view.sheet('Sheet1')
  // The references get dollar signs, so the list reads D1:D9 for every cell of B2:B9 instead of
  // sliding down with each row.
  expect(dataValidations.map(({ formula1 }) => formula1)).toEqual(['Sheet1!$D$1:$D$9'])
  // The rule that was added last comes first in the sheet, hence the reversal.
  expect(conditionalFormatting.map(({ formula1 }) => formula1).toReversed()).toEqual([
    '"Not yet"',
    'Rate',
    '1200',
    'A1',
    '"x"',
  ])
  expect(session.view.state.definedNames).toMatchObject([{ formula: '=Sheet1!$D$1*2' }])
})

test('a format of words would hide the numbers, and a comment without any says nothing', async () => {
  const { run, session } = open({}, { A1: 650 })
  const format = (numberFormat: string) => ({
    type: 'range.format',
    sheet: 'Sheet1',
    range: 'A1',
    style: { numberFormat },
  })
  // These are descriptions or bare symbols, not format codes, and a cell would show them in place
  // of its number.
  for (const code of ['currency', 'short date', 'EUR', '2']) {
    await expect(run(format(code))).rejects.toThrow('style.numberFormat: cells would show')
  }
  const comment = { type: 'comment.add', sheet: 'Sheet1', address: 'A1', text: ' ' }
  await expect(run(comment)).rejects.toThrow('a comment needs words')
  // The refused comment must not leave an empty thread behind.
  expect(session.view.sheet('Sheet1').threadedComments).toEqual([])
  // Codes that look odd but are valid have to pass, even ;;;, which shows nothing. All the
  // refusals before left the revision at 0, so run still fits.
  await run(...['General', '@', ';;;', '"free"', '#,##0 kr', 'd mmm', '[h]:mm'].map(format))
})

test('headers take page numbers and signs as callers write them', async () => {
  const { run, session } = open()
  // Mixes the two kinds of ampersand: those that begin a code, such as &L, &R, &12 and &D, and
  // those that are meant as a sign, which have to be doubled. The && in the footer is doubled
  // already and must stay as it is.
  const value = { oddHeader: '&LSales & more&R&[Page] of {{NUMPAGES}}', oddFooter: 'A && B &"Arial,Bold"&12&D &' }
  await run({ type: 'headerFooter.set', sheet: 'Sheet1', value })
  expect(session.view.sheet('Sheet1').headerFooter).toMatchObject({
    oddHeader: '&LSales && more&R&P of &N',
    oddFooter: 'A && B &"Arial,Bold"&12&D &&',
  })
})

test('headings are sorted into the numbers below them only when the caller says so', async () => {
  const { run, session } = open({}, { A1: 'Item', B1: 'Price', A2: 'Bus', B2: 9, A3: 'Hall', B3: 4 })
  const sort = { type: 'range.sort', sheet: 'Sheet1', range: 'A1:B3', keys: [{ column: 1, direction: 'ascending' }] }
  // Price stands above the numbers 9 and 4, so the first row looks like a header, and the caller
  // has to say whether it is one.
  await expect(run(sort)).rejects.toThrow('true lets the first row (Item, Price) stay above')
  await run({ ...sort, hasHeader: true })
  // With the header kept in place, 4 comes before 9, so Hall moves from row 3 to row 2.
  expect(session.view.getCellValue('Sheet1', 'A2')).toBe('Hall')
})

test('links of cells lead to pages and sheets as callers name them', async () => {
  // The resolver hands each path back unchanged, so the links below show only what the commands
  // themselves make of them.
  const { run, session } = open({ resourceOptions: { resolveResource: (path: unknown) => path } as never })
  const link = (address: string, hyperlink: object) => ({ type: 'hyperlink.set', sheet: 'Sheet1', address, hyperlink })
  const site = { value: 'Site', hyperlink: { target: 'a@example.com' } }
  await expect(run(link('A1', { location: "'Old one'!A1" }))).rejects.toThrow('a sheet that the workbook lacks')
  const answer = await run(link('A1', { target: 'www.example.com' }), link('B1', { location: 'sheet1' }), {
    type: 'cell.set',
    sheet: 'Sheet1',
    address: 'C1',
    cell: site,
  })
  // A1 holds a 1 and C1 is given the word Site, so only B1 has a link and nothing to click on.
  expect(answer).toMatchObject({ notes: ['Nobody sees the link of an empty cell: B1. cell.set gives it words.'] })
  const links = ['A1', 'B1', 'C1'].map((address) => session.view.getCell('Sheet1', address).hyperlink)
  expect(links).toEqual([
    { target: 'https://www.example.com' },
    { location: "'Sheet1'!A1" },
    { target: 'mailto:a@example.com' },
  ])
})
