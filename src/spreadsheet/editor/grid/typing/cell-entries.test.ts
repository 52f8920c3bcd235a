/*
 * Lets several people type into one shared workbook through a TestService and checks where their
 * entries end up. `join` wires one person together: a kernel session, a snapshot that follows it,
 * a coauthoring client, and the entries, editing and selection that work on them. The tests let
 * one person change rows, looks or values while another types, deliver messages through `rounds`,
 * and compare the cells both then see with the entries reported as overtaken. The cleanups that
 * `join` collects are shared by the whole file, so a test that joins people has to end with
 * `cleanUp`.
 */
import { expect, test, vi } from 'vitest'
import { computed, effectScope, ref, shallowRef } from 'vue'
import { TestService } from '../../../../core/collaboration/service.fixture'
import { standStill, turns, type Typist, typeInAllOrders } from '../../../../ui/document/typing-orders.fixture'
import { WorkbookCoauthoringSession } from '../../../collaboration'
import {
  createDefaultWorkbookState,
  parseCellAddress,
  type SpreadsheetAction,
  XlsxKernelSession,
} from '../../../session'
import { createGridGeometry, layoutColumns, layoutRows } from '../../../session/render'
import { cellRecords, newKernel } from '../../../session/session.fixture'
import {
  type CellsMovedListener,
  type ChangeListener,
  followMovedCells,
  type WorkbookBinding,
} from '../../workbook-binding'
import { useGridSelection } from '../grid-selection'
import type { GridView } from '../grid-view'
import { useCellEditing } from './cell-editing'
import { cellForTyping, mergedEntry, typedContent, useCellEntries } from './cell-entries'

const { cleanups, cleanUp } = standStill()

const state = createDefaultWorkbookState('Shared')
/**
 * Everybody starts from this same content at revision 0. The 3 in B1 is the number that formulas
 * further down read.
 */
const base = {
  ...state,
  worksheets: [{ ...state.worksheets[0]!, cells: cellRecords({ A1: 'Harbour', B1: 3 }) }],
}

/** Somebody who types into cells. */
function join(service: TestService, name: string, options = {}) {
  const session = XlsxKernelSession.fromWorkbook(newKernel(), base, { collaboration: true })
  const snapshot = shallowRef(session.getSnapshot())
  const stopListening = session.subscribe((change) => (snapshot.value = change.snapshot))
  // True just while this person's own `apply` runs, which is how change listeners tell own changes
  // from those of others.
  let isOwn = false
  const workbook = {
    session: ref(session),
    snapshot,
    sheet: computed(() => snapshot.value.workbook.worksheets[0]!),
    isEditable: ref(true),
    message: ref(''),
    // A refused action throws in the session and becomes undefined here, which `useCellEntries`
    // reads as a refusal. The flag is reset in `finally`, or a refusal would make later changes of
    // others look like own ones.
    apply(actions: readonly SpreadsheetAction[]) {
      isOwn = true
      try {
        return session.apply({ actions }, {})
      } catch {
        return undefined
      } finally {
        isOwn = false
      }
    },
    select: (selection: never) => session.select(selection),
    onChange: (listener: ChangeListener) =>
      cleanups.push(session.subscribe(() => listener(base, isOwn), { includeSelection: false })),
    onCellsMoved: (listener: CellsMovedListener) => cleanups.push(followMovedCells(session, listener)),
  } as unknown as WorkbookBinding
  const client = new WorkbookCoauthoringSession(session, service.join(name, { baseRevision: 0 }), {
    ...options,
    // `entries` is declared further down, so this callback may run only after `scope.run` has
    // returned; earlier, reading it would throw.
    onRollback: (id) => entries.takeBack(id),
  })
  const hideable = shallowRef<readonly number[]>()
  const filteredOutRows = computed(() => {
    // Reading the snapshot makes this recompute after changes: the session itself is a plain
    // object that Vue doesn't track.
    const rows = snapshot.value && session.view.getFilteredOutRows('sheet-1')
    // Without a list, all rows filtered out are hidden. With one, just those also listed: rows 1
    // and 2 filtered out and `hideOnly([2])` leave 2.
    return rows.filter((row) => hideable.value?.includes(row) ?? true)
  })
  const geometry = computed(() => {
    const { value: sheet } = workbook.sheet
    return createGridGeometry(layoutRows(sheet, filteredOutRows.value, new Map()), layoutColumns(sheet), sheet)
  })
  const hideOnly = (rows?: readonly number[]) => (hideable.value = rows)
  const view = { reveal() {}, filteredOutRows, hideOnly, geometry } as unknown as GridView
  const overtaken: string[] = []
  // No component surrounds these composables, so the scope owns their effects until the cleanup
  // stops it.
  const scope = effectScope()
  const [entries, editing, selection] = scope.run(() => {
    const made = useCellEntries(
      workbook,
      () => client,
      (address, text) => overtaken.push(`${address} ${text}`),
    )
    const grid = useGridSelection(workbook, view)
    return [made, useCellEditing(workbook, view, grid, made, { refusal: String }), grid] as const
  })!
  cleanups.push(() => {
    stopListening()
    void client.leave()
    scope.stop()
  })
  // Knows columns A and B only. Rows count from 0, so (1, 0) reads A2.
  const value = (row: number, column: number) => session.view.getCellValue('sheet-1', `${'AB'[column]}${row + 1}`)
  return {
    value,
    apply: workbook.apply,
    overtaken,
    editing,
    selection,
    // An entry can be waiting without the client having anything pending, and text in an open cell
    // is known to neither, so all three are asked.
    isBusy: () => entries.isWaiting.value || client.pending > 0 || editing.cell.value !== undefined,
    // Types into the first row. The result is that of the commit, which is true also for an entry
    // that still has to wait.
    enter(column: number, text: string) {
      editing.start({ row: 0, column }, text)
      return editing.commit()
    },
  }
}

const code = (value: string) => ({ value, style: { numberFormat: '@' } })

// A2 and C1 hold codes, so digits typed beneath them stay text with their zeros, even in C3 with
// the empty C2 between. A5 is cut off from the list by blank cells and becomes the number 7.
test.each<[string, string, string, unknown]>([
  ['below a code', 'A3', '00555', code('00555')],
  ['below a code', 'A3', '555', code('555')],
  ['below a code', 'A3', '=1+1', { formula: '=1+1' }],
  ['where others of the list have a code', 'C3', '0306889515', code('0306889515')],
  ['below the list', 'A5', '007', { value: 7 }],
  ['below numbers', 'B3', '007', { value: 7 }],
  ['in a column for text', 'E5', '007', { value: '007' }],
  ['in a column of shares', 'F5', '70', { value: 0.7 }],
])('what is typed %s, in %s: %s', (_, address, text, content) => {
  const [sheet] = state.worksheets
  const cells = cellRecords({ A1: 'No.', A2: code('00412'), B2: 7, C1: code('040112233'), C2: null, D2: 'Kiel' })
  // Keys are column indexes from 0: 4 is E, 5 is F. E5 and F5 have no cell, so `cellForTyping`
  // hands on these styles, and 70 under a percent format is stored as 0.7.
  const columnStyles = { 4: { numberFormat: '@' }, 5: { numberFormat: '0%' } }
  const list = { ...sheet!, cells, columnStyles }
  const at = parseCellAddress(address)
  expect(typedContent(state, list, at, cellForTyping(state, list, at), text)).toEqual(content)
})

test('no letter is lost, in whatever order two people type into one cell, and answers and refusals come', () =>
  typeInAllOrders({
    format: 'xlsx',
    count: 200,
    begin: 'Harbour',
    join(service, name, isAtStart): Typist {
      const { editing, value, isBusy } = join(service, name)
      return {
        name,
        isBusy,
        text: () => String(value(0, 0)),
        // The letter is added to whatever the field holds by now, which may include letters of the
        // other person.
        type(letter) {
          if (!editing.cell.value) editing.start({ row: 0, column: 0 })
          editing.text.value = isAtStart ? letter + editing.text.value : editing.text.value + letter
        },
        // What others keep out at once stays in the cell's field.
        draw: () => void editing.commit(),
      }
    },
    cleanUp,
  }))

// Entries that share nothing with the old text are joined, one's own last. "Kiel harbour" and
// "Port of Kiel" both contain "Kiel", so their changes are merged within the text. Undefined means
// that the two can't be combined, as with the number 12.
test.each([
  ['no', 'yes, 4 April', 'by card', 'yes, 4 April by card'],
  ['', 'Bread', 'Soap', undefined],
  ['Kiel', 'Kiel harbour', 'Port of Kiel', 'Port of Kiel harbour'],
  ['no', '12', 'by card', undefined],
  ['no', 'yes', 'yes', 'yes'],
])('%j, for which one has typed %j and another %j, is then %j', (from, now, to, text) => {
  // The table lists what is there now before what was typed last, while the function takes them
  // the other way round.
  expect(mergedEntry(from, to, now)).toBe(text)
})

/**
 * Delivers messages until none is left, then moves the fake clock by 200 ms, so that timers can
 * send more. The usual 40 rounds make 8 seconds.
 */
async function rounds(service: TestService, count = 40) {
  for (let round = 0; round < count; round++) {
    while (service.step()) await turns()
    vi.advanceTimersByTime(200)
    await turns()
  }
}

// Results are rows 1 and 2 of the column typed into. With a row inserted above, 7 meant for B1
// lands in B2, and `=B1*2` typed in A1 reads B2 from A2: 3 * 2 = 6.
test.each([
  ['number', 'goes along with its cell', 'row.insert', 1, '7', [null, 7], []],
  ['number', 'goes nowhere when its cell is deleted', 'row.delete', 1, '7', [null, null], ['B1 7']],
  ['formula', 'keeps to its cells', 'row.insert', 0, '=B1*2', [null, 6], []],
])('a %s that had to wait %s', async (_, __, type, column, text, results, overtaken) => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  await rounds(service)
  ann.apply([{ type, sheet: 'sheet-1', index: 0, count: 1 } as SpreadsheetAction])
  service.step()
  // Entered before another turn is awaited, so Bob still types by the old rows.
  expect(bob.enter(column, text)).toBe(true)
  await rounds(service)
  for (const { value } of [ann, bob]) expect([value(0, column), value(1, column)]).toEqual(results)
  expect(bob.overtaken).toEqual(overtaken)
  cleanUp()
})

test('a number comes into a cell that somebody else is at work on, unless that was filled', async () => {
  for (const isFilled of [false, true]) {
    const service = new TestService({ format: 'xlsx', random: () => 0 })
    const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
    await rounds(service)
    // Ann holds the cell before Bob hears of it.
    if (isFilled) ann.enter(1, '5')
    else ann.apply([{ type: 'range.format', sheet: 'sheet-1', range: 'B1', style: { font: { bold: true } } }])
    service.step()
    // Bob sees his 7 at once, whether or not it will last.
    expect([bob.enter(1, '7'), bob.value(0, 1)]).toEqual([true, 7])
    // A new look of the cell and a number in it go together.
    while (isFilled && bob.value(0, 1) === 7) await rounds(service, 1)
    await rounds(service)
    // Ann's 5 was there first, so Bob's 7 gives way and is reported to him. Bold type leaves the
    // value alone, so there his 7 stays.
    const number = isFilled ? 5 : 7
    expect([ann, bob].map(({ value }) => value(0, 1))).toEqual([number, number])
    expect(bob.overtaken).toEqual(isFilled ? ['B1 7'] : [])
    cleanUp()
  }
})

test('numbers typed one after the other come in when somebody else lets go of their cells', async () => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, name, { leaseIdleMs: 2000 }))
  await rounds(service)
  ann!.apply([{ type: 'range.format', sheet: 'sheet-1', range: 'A1:B2', style: { font: { bold: true } } }])
  // Five rounds are 1000 ms, short of the 2000 ms after which Ann's idle hold ends, so Bob's
  // numbers have to wait. The 40 rounds after them go well past it.
  await rounds(service, 5)
  expect(['7', '8'].map((number, column) => bob!.enter(column, number))).toEqual([true, true])
  await rounds(service)
  for (const { value } of [ann!, bob!]) expect([value(0, 0), value(0, 1)]).toEqual([7, 8])
  cleanUp()
})

test('a formula that is still being typed keeps to its cells when somebody else inserts rows and columns before them', async () => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  await rounds(service)
  // The first sum is multiplied by 0, so it shows how a whole column is followed without changing
  // the result.
  bob.editing.start({ row: 4, column: 0 }, '=SUM(B:B)*0+SUM(')
  bob.editing.point({ row: 0, column: 1 })
  ann.apply([
    { type: 'row.insert', sheet: 'sheet-1', index: 0, count: 2 },
    { type: 'column.insert', sheet: 'sheet-1', index: 0, count: 1 },
  ])
  await rounds(service)
  // Two rows and one column inserted before B1 make it C3, and B:B becomes C:C.
  expect([bob.editing.text.value, bob.editing.pointed.value?.cell.row]).toEqual(['=SUM(C:C)*0+SUM(C3', 2])
  bob.editing.commit()
  await rounds(service)
  // Bob's cell went from A5 to B7, which is (6, 1), and its value is the 3 that once stood in B1.
  expect(ann.value(6, 1)).toBe(3)
  cleanUp()
})

test.each(['still being typed', 'on its way'])(
  'a number that is %s stays beside its row when somebody sorts',
  async (state) => {
    const service = new TestService({ format: 'xlsx', random: () => 0 })
    const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
    const sheet = 'sheet-1'
    ann.apply([{ type: 'cell.set', sheet, address: 'A2', cell: { value: 'Boats' } }])
    await rounds(service)
    bob.editing.start({ row: 1, column: 1 }, '7')
    // "Boats" sorts before "Harbour", so row 2 becomes row 1: the 7 typed in B2 belongs in B1, and
    // the 3 moves down to B2.
    ann.apply([{ type: 'range.sort', sheet, range: 'A1:B2', keys: [{ column: 0, direction: 'ascending' }] }])
    service.step()
    if (state === 'on its way') bob.editing.commit()
    await rounds(service)
    // Enters the number that was still being typed when the sort arrived.
    bob.editing.commit()
    await rounds(service)
    for (const { value } of [ann, bob]) expect([value(0, 0), value(0, 1), value(1, 1)]).toEqual(['Boats', 7, 3])
    cleanUp()
  },
)

const sheet = 'sheet-1'
const byName: SpreadsheetAction = {
  type: 'range.sort',
  sheet,
  range: 'A1:B3',
  keys: [{ column: 0, direction: 'ascending' }],
}
const filtered = {
  type: 'filter.apply',
  sheet,
  range: 'A1:B3',
  column: 0,
  criteria: { values: ['Ash'] },
  hasHeader: false,
}
/**
 * Index 2 is the third row, that of Ash: one action pushes it down, the other deletes it.
 */
const [added, removed] = ['row.insert', 'row.delete'].map((type) => ({ type, sheet, index: 2, count: 1 }))

// Each part is one row, name then number; a part without a name starts with a blank. Once Ash is
// deleted, the 3 goes into the row now third.
test.each([
  ['sorts it', byName, 'Ash 3, Mill 1, Tarn 2,  4'],
  ['filters it', filtered, 'Mill 1, Tarn 2, Ash 3,  4'],
  ['adds a record', added, 'Mill 1, Tarn 2,  , Ash 3,  4'],
  ['deletes one', removed, 'Mill 1, Tarn 2,  3,  4'],
])('numbers typed one below the other stay with their records when somebody else %s', async (_, action, result) => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const cells = ['Mill', 'Tarn', 'Ash'].map((value) => [{ value }, {}])
  ann.apply([{ type: 'range.setCells', sheet, range: 'A1:B3', cells }])
  await rounds(service)
  bob.selection.moveTo({ row: 0, column: 1 })
  for (const number of ['1', '2', '3', '4']) {
    // Bob has entered 1 and stands beside Tarn when the change comes.
    if (number === '2') ann.apply([action as SpreadsheetAction])
    await rounds(service)
    // Starts at the active cell, not at a counted row: after the sort, 2 belongs in row 3 beside
    // Tarn, and Enter must then lead to Ash in row 1.
    bob.editing.start(bob.selection.active.value, number)
    bob.editing.commit()
    bob.selection.advance('Enter', false)
  }
  await rounds(service)
  for (const { value } of [ann, bob]) {
    const rows = result.split(', ').map((_row, row) => `${value(row, 0) ?? ''} ${value(row, 1) ?? ''}`)
    expect(rows.join(', ')).toBe(result)
  }
  cleanUp()
})

// Sorting puts Ash first, Mill second and Tarn third. Tarn and Ash, selected together as A2:B3,
// are then no longer neighbours and become two ranges, while Mill and Tarn stay one.
test.each([
  [['A2:Z2'], ['A3:Z3']],
  [['A1:B2'], ['A2:B3']],
  [['A2:B3'], ['A1:B1', 'A3:B3']],
  [['A1:B3'], ['A1:B3']],
  [['A2'], ['A3']],
])('the records %s that are selected stay so when somebody else sorts them', async (before, after) => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const cells = ['Mill', 'Tarn', 'Ash'].map((value) => [{ value }, {}])
  ann.apply([{ type: 'range.setCells', sheet, range: 'A1:B3', cells }])
  await rounds(service)
  bob.selection.selectRanges(before)
  ann.apply([byName as SpreadsheetAction])
  await rounds(service)
  expect(bob.selection.addresses.value).toEqual(after)
  cleanUp()
})
