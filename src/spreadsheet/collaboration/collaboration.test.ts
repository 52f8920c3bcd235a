/*
 * Lets several people edit one workbook through a shared test service and checks that they end
 * with the same contents and that edits land where they were meant. The usual path is this: join
 * gives a person a session and a client, the two sides edit without knowing of each other, often
 * with one line cut by disconnect, and after reconnect and settle the cells are compared in
 * everybody's session. Edits are often not awaited, because those of somebody who is cut off can't
 * be acknowledged before the line is back. The random tests draw from dice, so a failing seed can
 * be run again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { TestService } from '../../core/collaboration/service.fixture'
import {
  cellAt,
  type ChartRecord,
  createDefaultWorkbookState,
  type SpreadsheetAction,
  type WorksheetState,
  XlsxKernelSession,
} from '../session'
import { newKernel, sessionOf } from '../session/session.fixture'
import { WorkbookCoauthoringSession, type WorkbookCoauthoringOptions } from './index'

/**
 * Returns a function that draws whole numbers from 0 up to, but without, below. The state lives in
 * the closure, so the same seed gives the same draws in the same order, and one more draw anywhere
 * shifts all that follow. dice(1)(100) makes the state 1103527590, which is 0.2569 of 2 ** 32, and
 * so returns 25.
 */
function dice(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    // A plain product of two such numbers can go beyond 2 ** 53 and lose its low bits; Math.imul
    // keeps the lower 32. Its result may be negative, and >>> 0 brings the sum back to between 0
    // and 2 ** 32 - 1, so that the fraction below stays under 1.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

/**
 * Everybody starts from this workbook and joins at revision 0, so whoever comes later can reach
 * the present state from the changes alone.
 */
const base = createDefaultWorkbookState('Shared')

type Adapter = ConstructorParameters<typeof WorkbookCoauthoringSession>[1]

/**
 * The default options hold only when none are passed: they aren't merged. A test that passes {}
 * therefore runs with the client's own idle time for leases, not with 0. Passing an adapter of
 * one's own lets a test slow down or record the calls to the service.
 */
function join(
  service: TestService,
  name: string,
  options: WorkbookCoauthoringOptions = { leaseIdleMs: 0 },
  adapter: Adapter = service.join(name, { baseRevision: 0 }),
) {
  const session = XlsxKernelSession.fromWorkbook(newKernel(), base, { collaboration: true })
  const client = new WorkbookCoauthoringSession(session, adapter, options)
  return { name, session, client }
}

type Person = ReturnType<typeof join>

/**
 * The way through JSON gives plain data that later edits don't touch, and members whose value is
 * undefined drop out, so that they count the same as absent ones.
 */
const contentOf = ({ view }: XlsxKernelSession) => JSON.parse(JSON.stringify(view.state)) as unknown

/**
 * Draws one action for the workbook as this person sees it now, so its addresses may be out of
 * date by the time it reaches the others. That is what the random test is after.
 */
function randomAction(session: XlsxKernelSession, roll: (below: number) => number): SpreadsheetAction {
  const sheets = session.getSnapshot().workbook.worksheets
  // The list has at least one sheet, since none of the choices below deletes one.
  const sheet = sheets[roll(sheets.length)]!.id
  const address = () => `${'ABCD'[roll(4)]}${roll(8) + 1}`
  // The first row lies between 1 and 4 and the last between 5 and 8, so a range can't be upside
  // down; the shortest is A4:C5.
  const range = () => `A${roll(4) + 1}:C${roll(4) + 5}`
  // Counted from 0, unlike the rows in addresses. Merging adds 1 for that reason: index 0 merges
  // A1:B1.
  const index = roll(6)
  // The whole list is built on each call, whichever action is picked in the end. A call thus takes
  // the same number of draws each time, but a choice that is added or moved gives every seed
  // another course.
  const choices: readonly SpreadsheetAction[] = [
    { type: 'cell.set', sheet, address: address(), cell: { value: roll(100) } },
    { type: 'cell.set', sheet, address: address(), cell: { value: 'text' } },
    { type: 'cell.set', sheet, address: address(), cell: { formula: `=${address()}*2+SUM(${range()})` } },
    { type: 'cell.set', sheet, address: address(), cell: { formula: '=RAND()' } },
    { type: 'range.format', sheet, range: range(), style: { font: { bold: true } } },
    { type: 'range.clear', sheet, range: address(), applyTo: 'all' },
    { type: 'row.insert', sheet, index, count: 1 },
    { type: 'row.delete', sheet, index, count: 1 },
    { type: 'column.insert', sheet, index: roll(3), count: 1 },
    {
      type: 'range.sort',
      sheet,
      range: 'A1:C6',
      keys: [{ column: roll(3), direction: 'ascending' }],
    },
    { type: 'range.merge', sheet, range: `A${index + 1}:B${index + 1}` },
    { type: 'range.copy', sourceSheet: sheet, sourceRange: range(), targetSheet: sheet, targetRange: address() },
    { type: 'range.move', sourceSheet: sheet, sourceRange: range(), targetSheet: sheet, targetAddress: address() },
    {
      type: 'range.setCells',
      sheet,
      range: address(),
      cells: [[{ value: 1 }, { formula: address() }], [{ value: 2 }]],
    },
    { type: 'range.insertCells', sheet, range: address(), shift: 'down' },
    { type: 'range.deleteCells', sheet, range: address(), shift: 'up' },
    { type: 'range.removeDuplicates', sheet, range: range(), columns: [0] },
    { type: 'workbook.replace', query: 'text', replacement: 'word' },
    { type: 'row.move', sheet, index, count: 1, destination: roll(6) },
    { type: 'column.delete', sheet, index: roll(3), count: 1 },
    { type: 'sheet.duplicate', sheet },
    { type: 'chart.create', sheet, range: range() },
    { type: 'sheet.add' },
    { type: 'sheet.rename', sheet, name: `Name ${roll(50)}` },
    { type: 'comment.add', sheet, address: address(), text: 'Why?', author: { id: 'ann', name: 'Ann' } },
  ]
  return choices[roll(choices.length)]!
}

// Only one test replaces the clock. Without this, a failure in its middle would leave the later
// tests with timers that stand still.
afterEach(() => void vi.useRealTimers())

// The two slow runs have even seeds, which leaves out leaseIdleMs: 0 below, and two of their turns
// last as long as the 2000 ms of a lease.
test.each([
  ...[1, 2, 3, 4, 5, 6].map((seed) => [seed, 5] as const),
  // Leases end while what was sent under them is on its way.
  [2, 1000] as const,
  [4, 1000] as const,
])('three people end with the same workbook (%i, turns of %i ms)', async (seed, turnMs) => {
  // Turns take as long on any machine.
  vi.useFakeTimers()
  // The async variant also lets promises go on between timers; the clients need that to answer
  // what the service has sent.
  const nextTurn = () => vi.advanceTimersByTimeAsync(turnMs)
  // One sequence decides on people, actions, broken lines and what the service takes for chance,
  // so the seed alone fixes the course of a run.
  const roll = dice(seed)
  const service = new TestService({
    format: 'xlsx',
    // What somebody held who lost the line keeps the others waiting for so long.
    leaseMs: 2000,
    nextTurn,
    // Makes a fraction from 0 to just under 1, as Math.random does.
    random: () => roll(2 ** 30) / 2 ** 30,
  })
  // Errors that clients report are collected instead of thrown, and the last line of the test
  // expects that there were none.
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  const people = ['ann', 'bob', 'cid'].map((name) =>
    join(service, name, { onError, ...(seed % 2 && { leaseIdleMs: 0 }) }),
  )
  // Who is cut off at the moment. These people go on editing like the others, so their changes
  // pile up until they are back.
  const away = new Set<string>()
  for (let step = 0; step < 120; step++) {
    const { name, session, client } = people[roll(3)]!
    // Two steps in three make an edit. It isn't awaited, so that later edits overlap with it.
    if (roll(3) > 0) void client.edit([randomAction(session, roll)])
    // Moves the service on by 0 to 5 steps. Giving way after each one lets clients react in
    // between, so that changes meet at different stages of their way.
    for (let moves = roll(6); moves > 0; moves--) {
      service.step()
      await Promise.resolve()
    }
    // About one step in twenty cuts somebody off. In half of these cases their leases end at once,
    // so others may take over cells that the absent person has already changed on their side.
    if (roll(20) === 0 && !away.has(name)) {
      service.disconnect(name)
      away.add(name)
      if (roll(2)) service.expireLeases()
    } else if (away.has(name) && roll(3) === 0) {
      service.reconnect(name)
      away.delete(name)
    }
    // Without this the clock would stand still, and neither waiting times nor leases would run out
    // during the steps.
    if (roll(4) === 0) await nextTurn()
  }
  // Whoever is still away couldn't send what they have pending, and the comparison needs everybody
  // up to date.
  for (const name of away) service.reconnect(name)
  await service.settle(...people)
  // Somebody who comes last and has made no edit knows the workbook from the service's changes
  // alone. That makes this session the measure for the others, whose contents went through edits
  // made early and then moved or taken back.
  const late = join(service, 'late')
  await service.settle()
  for (const { session, client } of people) {
    expect([client.pending, client.revision]).toEqual([0, service.revision])
    expect(contentOf(session)).toEqual(contentOf(late.session))
  }
  // Equal workbooks would prove little if hardly any change had got through.
  expect(service.revision).toBeGreaterThan(10)
  expect(errors).toEqual([])
})

/**
 * The id of the sheet that the shared starting workbook has. The helpers below build their actions
 * for it.
 */
const sheet = 'sheet-1'
const set = (address: string, cell: object) => ({ type: 'cell.set', sheet, address, cell }) as SpreadsheetAction
/**
 * Rows are counted from 0 here and from 1 in addresses: rows('insert', 1) puts an empty row above
 * A2 and turns a,b,c,d into a,,b,c,d.
 */
const rows = (type: 'insert' | 'delete', index: number, count = 1) =>
  ({ type: `row.${type}`, sheet, index, count }) as SpreadsheetAction
/**
 * A target larger than the source is filled by repeating it: with a and b in A1:A2, copying them
 * to A3:A6 writes a,b,a,b.
 */
const copy = (sourceRange: string, targetRange: string) =>
  ({ type: 'range.copy', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetRange }) as const
/**
 * A cut names only the first cell of its target; the size comes from the source.
 */
const cut = (sourceRange: string, targetAddress: string) =>
  ({ type: 'range.move', sourceSheet: sheet, sourceRange, targetSheet: sheet, targetAddress }) as const
const sort = (range: string) =>
  ({ type: 'range.sort', sheet, range, keys: [{ column: 0, direction: 'descending' }] }) as const
/**
 * Takes one cell for each row, so the block is a single column wide. An empty object stands for a
 * cell without content.
 */
const paste = (range: string, cells: readonly object[], options = {}) =>
  ({ type: 'range.setCells', sheet, range, cells: cells.map((cell) => [cell]), options }) as SpreadsheetAction
const cells = (type: 'insert' | 'delete', range: string) =>
  ({ type: `range.${type}Cells`, sheet, range, shift: type === 'insert' ? 'down' : 'up' }) as SpreadsheetAction
const replace = { type: 'workbook.replace', query: 'b', replacement: 'B' } as const
/**
 * The destination is the index at which the row stands afterwards: b goes from index 1 to 2, and
 * a,b,c,d becomes a,c,b,d.
 */
const moveRow = { type: 'row.move', sheet, index: 1, count: 1, destination: 2 } as const
const noColumn = { type: 'column.delete', sheet, index: 2, count: 1 } as const
const letters = ['x', 'y', 'z'].map((value) => ({ value }))
/**
 * The scenario has to exist before it is applied, and applying it writes x into A3, where c stood.
 */
const scenario: SpreadsheetAction[] = [
  { type: 'whatIf.scenario.create', sheet, name: 'New', values: { A3: 'x' } },
  { type: 'whatIf.scenario.apply', sheet, scenario: 'New' },
]
/**
 * A4 is twice A3, and A3 may grow up to 9, so the largest result is 18. The order matters: the
 * model needs its cells, and solving needs the model.
 */
const solver = [
  set('A3', { value: 1 }),
  set('A4', { formula: 'A3*2' }),
  {
    type: 'solver.model.set',
    model: {
      id: 'm',
      sheet,
      objectiveCell: 'A4',
      objective: 'max',
      changingCells: ['A3'],
      constraints: [{ cell: 'A3', operator: '<=', value: 9 }],
    },
  },
  { type: 'solver.solve', model: 'm' },
] as SpreadsheetAction[]
const table = { type: 'table.create', sheet, range: 'A1:A4' } as const
const chart = { type: 'chart.create', sheet, range: 'A1:A4' } as const
const rule = {
  type: 'conditionalFormatting.add',
  sheet,
  ranges: ['A1:A4'],
  rule: { type: 'duplicateValues' },
} as unknown as SpreadsheetAction

/**
 * What happens when Ann and Bob both start from a,b,c,d in A1:A4, and Bob makes his changes
 * without knowing hers, which count as the earlier ones. The last text is column A in the end,
 * from A1 down, with nothing between commas for an empty cell. In the first case Ann puts a row
 * above b while Bob writes x over c in A3; his cell has become A4 by then, which gives a,,b,x,d.
 * An edit whose cell has been deleted falls away, as y stays and x is missing after a deleted row
 * 2.
 */
const MEETING: readonly [what: string, ann: SpreadsheetAction[], bob: SpreadsheetAction[], column: string][] = [
  ['an entry below a new row', [rows('insert', 1)], [set('A3', { value: 'x' })], 'a,,b,x,d'],
  ['a formula', [rows('insert', 1)], [set('A4', { formula: 'COUNTA($A1:A$3)' })], 'a,,b,c,3'],
  [
    'a formula that names the sheet',
    [rows('insert', 1), { type: 'sheet.rename', sheet, name: 'Our list' }],
    [set('A4', { formula: 'COUNTA(Sheet1!$A1:A$3)' })],
    'a,,b,c,3',
  ],
  [
    'a named range',
    [rows('insert', 1)],
    [{ type: 'name.define', name: 'Ours', formula: '=Sheet1!$A$1:$A$3' }, set('A4', { formula: 'ROWS(Ours)' })],
    'a,,b,c,4',
  ],
  [
    'a new row and what is typed there',
    [rows('insert', 0)],
    [rows('insert', 2), set('A3', { value: 'x' })],
    ',a,b,x,c,d',
  ],
  ['a cell that is copied down', [rows('insert', 2)], [copy('A1', 'A2:A4')], 'a,a,,a,a'],
  ['two cells that are repeated', [rows('insert', 4)], [copy('A1:A2', 'A3:A6')], 'a,b,a,b,,a,b'],
  ['a cell that is copied to fewer rows', [rows('delete', 2)], [copy('A1', 'A2:A4')], 'a,a,a'],
  ['an entry elsewhere', [set('A4', { value: 'y' })], [rows('insert', 1), set('A2', { value: 'x' })], 'a,x,b,c,y'],
  [
    'two new rows in one place',
    [rows('insert', 1), set('A2', { value: 'y' })],
    [rows('insert', 1), set('A2', { value: 'x' })],
    'a,y,x,b,c,d',
  ],
  ['another row that is deleted', [rows('delete', 0)], [rows('delete', 2), set('A2', { value: 'x' })], 'x,d'],
  ['a row that is deleted', [rows('delete', 1)], [set('A2', { value: 'x' }), set('A3', { value: 'y' })], 'a,y,d'],
  ['a copy beside an entry', [set('A1', { value: 'y' })], [copy('A3', 'A4:A5')], 'y,b,c,c,c'],
  ['a copy below a new row', [rows('insert', 1)], [copy('A2:A3', 'A4')], 'a,,b,c,b,c'],
  ['a copy of a deleted row', [rows('delete', 0)], [copy('A1', 'A5'), set('B5', { value: 'x' })], 'b,c,d,a'],
  ['a copy around a new row', [rows('insert', 4)], [copy('A1:A2', 'A4:A5')], 'a,b,c,a,,b'],
  ['a copy over a deleted row', [rows('delete', 3)], [copy('A1:A2', 'A4:A5')], 'a,b,c,b'],
  ['cells that are cut beside an entry', [set('A1', { value: 'y' })], [cut('A3', 'A5')], 'y,b,,d,c'],
  ['an entry in cells that are cut', [cut('A2', 'A5')], [set('A2', { value: 'x' })], 'a,,c,d,x'],
  ['cells that are cut over an entry', [set('A5', { value: 'y' })], [cut('A2', 'A5')], 'a,b,c,d,y'],
  ['cells that are pasted below a new row', [rows('insert', 1)], [paste('A3:A4', [{ value: 'x' }, {}])], 'a,,b,x,d'],
  [
    'formulas that are pasted below a new row',
    [rows('insert', 1)],
    [paste('A3:A4', [{ formula: 'A1' }, { formula: 'A1' }], { sourceStart: 'A3', translateFormulas: true })],
    'a,,b,a,a',
  ],
  ['an entry below inserted cells', [cells('insert', 'A2')], [set('A3', { value: 'x' })], 'a,,b,x,d'],
  ['cells that are inserted above an entry', [set('A3', { value: 'y' })], [cells('insert', 'A2')], 'a,,b,y,d'],
  ['cells that are deleted above an entry', [set('A3', { value: 'y' })], [cells('delete', 'A2')], 'a,y,d'],
  ['an entry in a row that is moved', [moveRow], [set('A2', { value: 'x' })], 'a,c,x,d'],
  ['a row that is moved below a new one', [rows('insert', 0)], [moveRow], ',a,c,b,d'],
  ['an entry while words are replaced', [replace], [set('A3', { value: 'x' })], 'a,B,x,d'],
  ['words that are replaced beside an entry', [set('A3', { value: 'y' })], [replace], 'a,B,y,d'],
  [
    'words that are replaced where they were found',
    [rows('insert', 1), set('A2', { value: 'b' })],
    [replace],
    'a,b,B,c,d',
  ],
  [
    'a word that is replaced below a new row',
    [rows('insert', 1)],
    [{ ...replace, options: { sheet, range: 'A2' } }],
    'a,,B,c,d',
  ],
  [
    'words that are replaced in a list that is sorted',
    [sort('A1:A4')],
    [replace, set('A1', { value: 'b' })],
    'd,c,B,b',
  ],
  [
    'a column that is deleted beside an entry',
    [set('A3', { value: 'y' })],
    [set('A1', { formula: 'COLUMNS(A:C)' }), noColumn],
    '2,b,y,d',
  ],
  ['rows sorted below a new one', [rows('insert', 0)], [sort('A2:A4')], ',a,d,c,b'],
  ['an entry in a list that is sorted', [sort('A1:A4')], [set('A2', { value: 'x' })], 'd,c,x,a'],
  ['a row that is deleted from a list that is sorted', [sort('A1:A4')], [rows('delete', 1)], 'd,c,a'],
  ['rows that are deleted from a list that is sorted', [sort('A1:A3')], [rows('delete', 2, 2)], 'b,a'],
  [
    'a row that both have deleted, one of them from the sorted list',
    [rows('delete', 0), rows('delete', 2)],
    [sort('A1:A4'), rows('delete', 0)],
    'c,b',
  ],
  ['a list that is sorted beside an entry', [set('A2', { value: 'x' })], [sort('A1:A4')], 'x,d,c,a'],
  [
    'two rows deleted one by one, of which the second has got an entry',
    [set('A3', { value: 'x' })],
    [rows('delete', 1), rows('delete', 1)],
    'a,x,d',
  ],
  [
    'two rows deleted one by one, of which the second has got another entry',
    [set('B3', { value: 'x' })],
    [rows('delete', 1), rows('delete', 1)],
    'a,c,d',
  ],
  ['cells that are pasted around a new row', [rows('insert', 1)], [paste('A1:A3', letters)], 'x,,y,z,d'],
  ['cells that are pasted over a deleted row', [rows('delete', 1)], [paste('A1:A3', letters)], 'x,z,d'],
  [
    'cells that are pasted into a sorted list of which one was deleted',
    [cells('delete', 'A2')],
    [sort('A1:A4'), paste('A3:A4', letters.slice(1))],
    'd,c,z',
  ],
  ['cells that are pasted into a list that is sorted', [sort('A1:A4')], [paste('A1:A3', letters)], 'd,z,y,x'],
  ['a row that is copied onto several of a sorted list', [sort('A1:A4')], [copy('A1', 'A2:A3')], 'd,a,a,a'],
  ['rows that are copied onto others of a sorted list', [sort('A1:A4')], [copy('A1:A2', 'A3:A4')], 'b,a,b,a'],
  ['a formula in a list that is sorted', [sort('A1:A4')], [set('A2', { formula: 'ROW(B2)' })], 'd,c,3,a'],
  ['a formula there about what stands below', [sort('A1:A4')], [set('A2', { formula: 'ROW(B9)' })], 'd,c,9,a'],
  [
    'a pasted formula in a list that is sorted',
    [sort('A1:A4')],
    [paste('A1:A2', [{ value: 'x' }, { formula: 'ROW(B2)' }])],
    'd,c,3,x',
  ],
  ['cells that are cut around a new row', [rows('insert', 1)], [cut('A1:A3', 'A5')], ',,,,d,a,,b,c'],
  ['cells that are cut around a deleted row', [rows('delete', 1)], [cut('A1:A3', 'A5')], ',,d,a,c'],
  ['a scenario beside an entry', [set('A1', { value: 'y' })], scenario, 'y,b,x,d'],
  ['a scenario below a new row', [rows('insert', 1)], scenario, 'a,,b,x,d'],
  ['what the solver finds below a new row', [rows('insert', 1)], solver, 'a,,b,9,18'],
  ['an entry in a table that is made', [table], [set('A3', { value: 'x' })], 'a,b,x,d'],
  ['an entry under a new chart', [chart], [set('A3', { value: 'x' })], 'a,b,x,d'],
  ['an entry under a new rule', [rule], [set('A3', { value: 'x' })], 'a,b,x,d'],
]

// Each case runs twice. Without the cut, both people edit at the same moment. With it, Bob edits
// first, but his first change is lost on its way and he comes back after Ann's changes have gone
// through. Both ways have to end with the same column.
test.each([...MEETING.map((row) => [...row, false] as const), ...MEETING.map((row) => [...row, true] as const)])(
  'changes go to where their cells are by then: %s',
  async (_, anns, bobs, column, isCutOff) => {
    // Counts what Bob has tried to send, and tells the test below that his first change is gone.
    let sent = 0
    const service: TestService = new TestService({
      format: 'xlsx',
      refuses({ transaction }) {
        // The count goes up only for Bob in the run with the cut, and only his first change is
        // lost; undefined lets a change through. When he sends again after coming back, nothing
        // holds him up.
        if (!isCutOff || transaction.actorId !== 'bob' || sent++ > 0) return undefined
        // It gets lost on its way, and nobody knows whether it has arrived.
        service.disconnect('bob')
        service.expireLeases()
        return 'lost'
      },
    })
    const [ann, bob] = ['ann', 'bob'].map((name) => join(service, name, {}))
    // Both must know the four letters before the case begins, since its addresses are meant for
    // them.
    await ann!.client.edit(['a', 'b', 'c', 'd'].map((value, row) => set(`A${row + 1}`, { value }))).done
    await service.settle()
    // Each action goes out as a change of its own, without waiting for the one before, so a later
    // action has to follow cells which the earlier ones have moved.
    const edit = ({ client }: ReturnType<typeof join>, actions: readonly SpreadsheetAction[]) => {
      for (const action of actions) void client.edit([action])
    }
    if (isCutOff) {
      edit(bob!, bobs)
      // Ann may begin only when Bob's change is lost. If she were earlier, he could hear of her
      // changes before he sends his own.
      await expect.poll(() => sent).toBe(1)
    }
    edit(ann!, anns)
    if (isCutOff) {
      // Her changes have to be settled before Bob returns, so that his are carried over to a
      // workbook that has moved on.
      await service.settle(ann!)
      service.reconnect('bob')
    } else edit(bob!, bobs)
    await service.settle(ann!, bob!)
    for (const { session } of [ann!, bob!]) {
      const { cells } = session.getSnapshot().workbook.worksheets[0]!
      // The expected text sets the number of rows to read: a,,b,x,d has five parts, so A1 to A5
      // are read and A6 must be empty.
      const length = column.split(',').length
      // A formula is compared by its result, which stands in cachedValue; other cells have just a
      // value. Empty cells give undefined, which join turns into nothing between two commas.
      const values = Array.from({ length }, (_, row) => cells[`A${row + 1}`]).map(
        (cell) => cell?.cachedValue ?? cell?.value,
      )
      // The cell below the expected ones is checked too, or a value that was left over at the end
      // would go unnoticed.
      expect([values.join(), cells[`A${length + 1}`]?.value]).toEqual([column, undefined])
    }
  },
)

const HEADS = ['Name', 'Amount', 'Note']

/** Where the columns of the list stand, and the rows that have a name. */
function listOf({ session }: Person) {
  const { cells } = session.getSnapshot().workbook.worksheets[0]!
  // Columns may have been moved, so they are found by their heading. The headings stay in row 1,
  // because the random actions on the list begin at row 2, or at index 1.
  const columns = HEADS.map((head) => 'ABCD'.split('').find((column) => cells[`${column}1`]?.value === head)!)
  // Texts come in the order of HEADS, wherever the columns stand, so texts[0] is the name.
  const lines = Array.from({ length: 40 }, (_, index) => ({
    row: index + 2,
    texts: columns.map((column) => String(cells[`${column}${index + 2}`]?.value ?? '')),
  }))
  // A row stays in the list as soon as one of its three texts is there. An amount that has lost
  // its name is thus kept, and the check at the end can find it.
  return { columns, lines: lines.filter(({ texts }) => texts.join('') !== '') }
}

/**
 * Draws an action on the list as this person sees it. It needs at least one line to choose from:
 * the test begins with six, and a person deletes at most one in each of their four steps.
 */
function listAction(person: Person, roll: (below: number) => number): SpreadsheetAction {
  const { columns, lines } = listOf(person)
  const index = roll(lines.length)
  const { row, texts } = lines[index]!
  // Lines reach from A to D, one column more than there are headings. Cutting or deleting a line
  // therefore takes all its parts along, whichever columns they stand in.
  const [line, end] = [`A${row}:D${row}`, lines.at(-1)!.row]
  // The next line joins in only if it stands directly below. Otherwise the pasted block of two
  // amounts would write into an empty row between them.
  const below = lines[index + 1]?.row === row + 1 ? [lines[index + 1]!] : []
  // Amounts begin with the name of their row, such as "Tar 57", so one that ends up beside another
  // name gives itself away.
  const amounts = [lines[index]!, ...below].map((one) => ({ value: `${one.texts[0]} ${roll(100)}` }))
  // As in randomAction, the list is built in full, so its length and order decide what a seed
  // does. Row indexes start at 1 here to leave the headings alone.
  const choices: readonly SpreadsheetAction[] = [
    set(`${columns[1]}${row}`, amounts[0]!),
    set(`${columns[2]}${row}`, { value: `${texts[0]} is late` }),
    paste(`${columns[1]}${row}:${columns[1]}${row + below.length}`, amounts),
    { ...sort(`A2:D${end}`), keys: [{ column: roll(4), direction: 'descending' }] },
    rows('insert', row - 1),
    rows('delete', row - 1),
    { type: 'row.move', sheet, index: row - 1, count: 1, destination: 1 + roll(end - 1) },
    { type: 'column.move', sheet, index: roll(4), count: 1, destination: roll(4) },
    cells('insert', line),
    cells('delete', line),
    copy(line, `A${end + 1}`),
    cut(line, `A${end + 1}`),
  ]
  return choices[roll(choices.length)]!
}

test('amounts and notes stay beside their names, whatever others do to the list meanwhile', async () => {
  for (let seed = 1; seed <= 60; seed++) {
    const roll = dice(seed)
    const service = new TestService({ format: 'xlsx' })
    const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
    // Gives rows such as Tar and "Tar 0"; the notes are empty at first.
    const list = ['Rope', 'Tar', 'Nails', 'Oil', 'Salt', 'Beans'].map((value) => [{ value }, { value: `${value} 0` }])
    const heads = HEADS.map((value) => ({ value }))
    await ann.client.edit([
      { type: 'range.setCells', sheet, range: 'A1:C1', cells: [heads] },
      { type: 'range.setCells', sheet, range: 'A2:B7', cells: list },
    ]).done
    await service.settle(ann, bob)
    service.disconnect('bob')
    // Bob collects four changes while he is away, each made on his own state of the list. Ann's go
    // through one at a time, so his have to be carried over everything she did.
    for (let step = 0; step < 4; step++) {
      void bob.client.edit([listAction(bob, roll)])
      await ann.client.edit([listAction(ann, roll)]).done
    }
    service.reconnect('bob')
    await service.settle(ann, bob)
    const { lines } = listOf(ann)
    // The parts of a row belong together if it has a name and the other texts are empty or begin
    // with that name and a space. Tar with "Tar 0" and "Tar is late" passes; Tar with "Oil 0"
    // doesn't.
    const isOfOne = ({ texts: [name, ...others] }: (typeof lines)[0]) =>
      name !== '' && others.every((text) => text === '' || text.startsWith(`${name} `))
    // The seed stands on both sides so that a failure shows which course to run again.
    expect([seed, lines.filter((line) => !isOfOne(line))]).toEqual([seed, []])
    expect(contentOf(bob.session)).toEqual(contentOf(ann.session))
  }
})

test('a column stays that somebody writes in while another one deletes it after the one before', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, name, {}))
  const letters = ['a', 'b', 'c', 'd'].map((value) => ({ value }))
  await ann!.client.edit([{ type: 'range.setCells', sheet, range: 'A1:D1', cells: [letters] }]).done
  await service.settle()
  service.disconnect('bob')
  void ann!.client.edit([set('C2', { value: 'x' })])
  // The first deletion takes away B. C then becomes B, so the second one, though it has the same
  // index, means the column into which Ann is writing.
  for (let times = 0; times < 2; times++) void bob!.client.edit([{ ...noColumn, index: 1 }])
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  for (const { session } of [ann!, bob!]) {
    const { cells } = session.getSnapshot().workbook.worksheets[0]!
    // Only b is gone. Column C has stayed because of Ann's entry and now stands at B, with c on
    // top and x below it.
    expect(['A1', 'B1', 'C1', 'B2'].map((address) => cells[address]?.value)).toEqual(['a', 'c', 'd', 'x'])
  }
})

// The other person changes, deletes or copies the sheet while its copy is still waiting to be
// sent. The copy has to show the sheet as it was when Ann copied it.
test.each<[string, readonly SpreadsheetAction[]]>([
  ['writes in', [set('A2', { value: 'y' })]],
  ['inserts a row in', [rows('insert', 1)]],
  ['deletes', [{ type: 'sheet.delete', sheet }]],
  ['copies', [{ type: 'sheet.duplicate', sheet }]],
])('a copy of a sheet that somebody else %s meanwhile has what was to be copied', async (_, theirs) => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const sheetsOf = ({ session }: Person) => session.getSnapshot().workbook.worksheets
  await ann.client.edit([{ type: 'sheet.add' }]).done
  await service.settle(ann, bob)
  const other = sheetsOf(ann)[1]!.id
  const amounts = ['Amount', 1, 2].map((value) => [{ value }])
  // Besides plain cells, the sheet gets what a copy can easily lose: a table, a chart, a formula
  // that looks at another sheet and one that names the table.
  await ann.client.edit([
    { type: 'range.setCells', sheet, range: 'A1:A3', cells: amounts },
    { type: 'table.create', sheet, range: 'A1:A3' },
    chart,
    set('C1', { formula: 'Sheet2!A1' }),
    set('C2', { formula: 'SUM(Table1[Amount])' }),
    { type: 'cell.set', sheet: other, address: 'A1', cell: { value: 'first' } },
  ]).done
  await service.settle(ann, bob)
  service.disconnect('ann')
  void ann.client.edit([{ type: 'sheet.duplicate', sheet }])
  // The copy stands directly behind the sheet it was made from, at the index where the other sheet
  // was before. Its id is kept, since Bob may delete or copy sheets meanwhile.
  const copy = sheetsOf(ann)[1]!.id
  void ann.client.edit([{ type: 'cell.set', sheet: copy, address: 'A3', cell: { value: 5 } }])
  // After his own changes Bob puts a row on top of the second sheet. What C1 of the copy reads
  // moves from A1 to A2 there, so its formula has to follow.
  for (const action of [...theirs, { ...rows('insert', 0), sheet: other } as SpreadsheetAction]) {
    await bob.client.edit([action]).done
  }
  service.reconnect('ann')
  await service.settle(ann, bob)
  for (const person of [ann, bob]) {
    const { cells, charts } = sheetsOf(person).find(({ id }) => id === copy)!
    // A2 is still 1, even where Bob has written y into the sheet that was copied, and A3 has the 5
    // that Ann wrote into the copy afterwards.
    expect(['A2', 'A3'].map((address) => cells[address]?.value)).toEqual([1, 5])
    // 6 is 1 + 5, so the formula adds up the copy's own table. The table of the first sheet had 1
    // and 2, which would give 3.
    expect(['C1', 'C2'].map((address) => cells[address]?.cachedValue)).toEqual(['first', 6])
    expect(charts).toHaveLength(1)
  }
  expect(contentOf(ann.session)).toEqual(contentOf(bob.session))
  // Equal contents aren't enough here: the exported files have to agree byte for byte.
  const [anns, bobs] = [ann, bob].map(({ session }) => new Uint8Array(session.exportCollaborationXlsx(0)))
  expect(anns).toEqual(bobs)
})

test.each([copy('A1:C1', 'A5'), cut('A1:C1', 'A5')])(
  'a row lands whole by $type while a column is moved',
  async (action) => {
    const service = new TestService({ format: 'xlsx' })
    const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
    // The letters go in as one row, so the list is wrapped once; paste would put them below each
    // other.
    await ann.client.edit([{ type: 'range.setCells', sheet, range: 'A1:C1', cells: [letters] }]).done
    await service.settle(ann, bob)
    service.disconnect('bob')
    void bob.client.edit([action])
    // z moves to the front, so the row reads z,x,y.
    await ann.client.edit([{ type: 'column.move', sheet, index: 2, count: 1, destination: 0 }]).done
    service.reconnect('bob')
    await service.settle(ann, bob)
    const { cells } = ann.session.getSnapshot().workbook.worksheets[0]!
    // Bob's row has to show the same order as the moved columns. Had he just written x,y,z to
    // A5:C5, its values would stand under the wrong columns.
    expect(['A5', 'B5', 'C5'].map((address) => cells[address]?.value)).toEqual(['z', 'x', 'y'])
  },
)

test('two people comment on one cell at the same time, and a third one deletes its row', async () => {
  const service = new TestService({ format: 'xlsx' })
  const people = ['ann', 'bob', 'cid'].map((name) => join(service, name, {}))
  // The type with exactly three people lets them be used without checking for undefined.
  const [ann, bob, cid] = people as [(typeof people)[0], (typeof people)[0], (typeof people)[0]]
  for (const { name, client } of [ann, bob]) {
    void client.edit([{ type: 'comment.add', sheet, address: 'A2', text: name, author: { id: name, name } }])
  }
  void cid.client.edit([rows('delete', 1)])
  await service.settle(...people)
  for (const { session } of people) {
    const [{ threadedComments = [] }] = session.getSnapshot().workbook.worksheets as [WorksheetState]
    // Neither comment may replace the other, though both were added to A2 before either person had
    // heard of the other's.
    expect(threadedComments.map(({ address, text }) => `${address} ${text}`)).toEqual(['A2 ann', 'A2 bob'])
  }
})

test('rules look at the same cells as before when somebody inserts a row meanwhile', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  service.disconnect('bob')
  // Everything moves down by one row, while Bob, who is cut off, still writes his rules for the
  // old rows.
  void ann.client.edit([rows('insert', 0)])
  const validation = { type: 'list', formula1: '=$D$1:$D$3' } as const
  void bob.client.edit([{ type: 'dataValidation.set', sheet, ranges: ['A1:A4'], validation }])
  const rule = { type: 'expression', formula: '$B1>5' } as const
  void bob.client.edit([{ type: 'conditionalFormatting.add', sheet, ranges: ['A1:A4'], rule } as SpreadsheetAction])
  await service.settle(ann)
  service.reconnect('bob')
  await service.settle(ann, bob)
  const written = JSON.stringify(contentOf(ann.session))
  // Addresses inside the rules have to move as cells do: the list from $D$1:$D$3 to $D$2:$D$4, and
  // the condition from $B1 to $B2.
  expect([written.includes('$D$2:$D$4'), written.includes('$B2>5')]).toEqual([true, true])
})

test('charts draw the cells that were chosen when somebody inserts a column between them meanwhile', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const amounts = ['a', 'b'].map((value, row) => [{ value }, { value: row + 1 }])
  // The chart takes its series from columns, so the numbers in column B become its values.
  const create = { type: 'chart.create', sheet, range: 'A1:B2', options: { seriesIn: 'columns' } } as const
  await ann.client.edit([{ type: 'range.setCells', sheet, range: 'A1:B2', cells: amounts }, create]).done
  await service.settle(ann, bob)
  const chartsOf = ({ session }: typeof ann) => session.getSnapshot().workbook.worksheets[0]!.charts ?? []
  const [{ id, series }] = chartsOf(bob) as [ChartRecord]
  service.disconnect('bob')
  void ann.client.edit([{ type: 'column.insert', sheet, index: 1, count: 1 }])
  void bob.client.edit([create])
  // Only the colour is new, but the patch carries the whole series, together with the source in
  // column B that is out of date once Ann's column is in.
  const coloured = series.map((one) => ({ ...one, color: '#FF0000' }))
  void bob.client.edit([{ type: 'chart.update', sheet, chart: id, patch: { series: coloured } }])
  await service.settle(ann)
  service.reconnect('bob')
  await service.settle(ann, bob)
  for (const person of [ann, bob]) {
    const drawn = chartsOf(person).map((chart) => chart.series.map(({ valuesSource }) => valuesSource))
    // Two charts have to look at column C: the one that Bob makes while he is away, and the
    // earlier one whose series he replaces with the old address in it.
    expect(drawn).toEqual([['Sheet1!$C$1:$C$2'], ['Sheet1!$C$1:$C$2']])
  }
})

test('what several people do to one sheet at once beside its cells all gets in', async () => {
  // Chance always gives 0 here, which keeps the outcome the same from run to run; the name
  // expected at the end depends on who comes first.
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const people = ['ann', 'bob', 'cid'].map((name) => join(service, name, {}))
  const rule = { type: 'cellIs', operator: 'greaterThan', formula1: '4', style: { font: { bold: true } } } as const
  const rename = (name: string): SpreadsheetAction => ({ type: 'sheet.rename', sheet, name })
  const mark = (range: string): SpreadsheetAction => ({
    type: 'conditionalFormatting.add',
    sheet,
    ranges: [range],
    rule,
  })
  const freeze: SpreadsheetAction = { type: 'sheet.freezePanes.set', sheet, rows: 1, columns: 0 }
  // One list for each person. Both Ann and Cid rename the sheet, and the other changes can stand
  // beside each other.
  const all = [
    [chart, rename('Costs')],
    [chart, freeze, mark('A1:A4')],
    [mark('B1:B4'), rename('Prices')],
  ]
  // Seven separate changes go out without waiting, so a refused name can't pull down the changes
  // beside it.
  const outcomes = people.flatMap(({ client }, index) => all[index]!.map((action) => client.edit([action]).done))
  await service.settle(...people)
  // A sheet has one name.
  const statuses = (await Promise.all(outcomes)).map(({ status }) => status)
  // One of the seven is rejected, and the name Costs below shows that it was Cid's renaming.
  expect(statuses.filter((status) => status !== 'acknowledged')).toEqual(['rejected'])
  for (const { session } of people) {
    const { name, charts, conditionalFormatting, frozenRows } = session.getSnapshot().workbook.worksheets[0]!
    expect([name, charts?.length, conditionalFormatting.length, frozenRows]).toEqual(['Costs', 2, 2, 1])
  }
})

test.each([1, 2, 3, 4])('what is changed about new things never overtakes what made them (%i)', async (seed) => {
  const roll = dice(seed)
  // The seed varies what the service draws by chance; the test itself makes the same four edits
  // each time.
  const service = new TestService({ format: 'xlsx', random: () => roll(2 ** 30) / 2 ** 30 })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  await service.settle(ann, bob)
  service.disconnect('bob')
  const sheetOf = ({ session }: Person) => session.getSnapshot().workbook.worksheets[0]!
  void bob.client.edit([chart])
  // The new chart is in Bob's own workbook at once, though he is cut off, so its id can be read
  // here. Others know that id only after the change that makes the chart.
  void bob.client.edit([{ type: 'chart.update', sheet, chart: sheetOf(bob).charts![0]!.id, patch: { title: 'Rope' } }])
  void bob.client.edit([{ type: 'sheet.add' }])
  // This formula needs the sheet from the edit before. If it came first, there would be no Sheet2
  // for it to read.
  void bob.client.edit([set('D1', { formula: 'Sheet2!A1+1' })])
  service.reconnect('bob')
  await service.settle(ann, bob)
  for (const person of [ann, bob]) {
    expect(sheetOf(person).charts![0]!.title).toBe('Rope')
    // Row 0 and column 3 are D1. The cell on the new sheet is empty and counts as 0, so the result
    // is 1.
    expect(cellAt(sheetOf(person).cells, 0, 3)).toMatchObject({ formula: '=Sheet2!A1+1', cachedValue: 1 })
  }
})

// The last column names the bold cells in the end. In the second case A1:A3 becomes c,b,a while
// Bob marks b, c and d: they now stand in A2, A1 and A4. In the third, all four become d,c,b,a,
// and the b he marked in A2 is in A3.
test.each([
  ['a list that is sorted by itself', 'A2:A4', 'A1:A4', 'A1 A2 A3 A4'],
  ['rows that are sorted with others', 'A1:A3', 'A2:A4', 'A1 A2 A4'],
  ['a row that is sorted with others', 'A1:A4', 'A2', 'A3'],
])('%s keeps the look that somebody gives it meanwhile', async (_, sorted, range, bold) => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, name, {}))
  await ann!.client.edit(['a', 'b', 'c', 'd'].map((value, row) => set(`A${row + 1}`, { value }))).done
  await service.settle()
  service.disconnect('bob')
  void ann!.client.edit([sort(sorted)])
  void bob!.client.edit([{ type: 'range.format', sheet, range, style: { font: { bold: true } } }])
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  for (const { session } of [ann!, bob!]) {
    const { cells } = session.getSnapshot().workbook.worksheets[0]!
    const isBold = (address: string) => cells[address]?.style?.font?.bold === true
    expect(['A1', 'A2', 'A3', 'A4'].filter(isBold).join(' ')).toBe(bold)
  }
})

// Runs in both orders, since notes may have to follow a sorting that came earlier, and a sorting
// may have to take along notes that it didn't know of.
test.each(['notes', 'sorted list'])(
  'notes beside a list stay with its rows while somebody sorts it; first come the %s',
  async (first) => {
    const service = new TestService({ format: 'xlsx' })
    const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
    await ann.client.edit(['a', 'b', 'c', 'd'].map((value, row) => set(`A${row + 1}`, { value }))).done
    await service.settle(ann, bob)
    // Whoever is to come second is cut off: Bob, who sorts, when the notes come first, and
    // otherwise Ann, who writes them.
    const away = first === 'notes' ? 'bob' : 'ann'
    service.disconnect(away)
    void ann.client.edit([set('B1', { value: 'on a' })])
    void ann.client.edit([paste('B3:B4', [{ value: 'on c' }, { formula: 'A4' }])])
    void ann.client.edit([set('C3', { value: 'more' })])
    void ann.client.edit([set('E3', { value: 'apart' })])
    void bob.client.edit([sort('A1:A4')])
    await service.settle(away === 'bob' ? ann : bob)
    service.reconnect(away)
    await service.settle(ann, bob)
    for (const { session } of [ann, bob]) {
      const { cells } = session.getSnapshot().workbook.worksheets[0]!
      const notes = [1, 2, 3, 4].map((row) => cells[`B${row}`]).map((cell) => cell?.cachedValue ?? cell?.value)
      // The list becomes d,c,b,a, and the notes go with it. The formula beside d reads its own row
      // and gives d in row 1, c keeps its note in row 2, b has none, and the note on a ends in row
      // 4.
      expect(notes).toEqual(['d', 'on c', undefined, 'on a'])
      // C3 goes up to row 2 together with c. E3 stays where it is: the empty column D lies between
      // it and the list.
      expect([cells.C2?.value, cells.E3?.value]).toEqual(['more', 'apart'])
    }
  },
)

test('what somebody writes into a row that they have just inserted stays whole while others write elsewhere', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  // Two rows, each with a number and a formula that doubles it.
  const amounts = [1, 2].map((value, row) => [{ value }, { formula: `A${row + 1}*2` }])
  await ann.client.edit([{ type: 'range.setCells', sheet, range: 'A1:B2', cells: amounts }]).done
  await service.settle(ann, bob)
  service.disconnect('bob')
  void bob.client.edit([rows('insert', 2)])
  void bob.client.edit([set('A3', { value: 3 })])
  const [source, target] = ['B2', 'B2:B3']
  // The formula in B2 is copied onto itself and into the new row 3, where it becomes A3*2.
  void bob.client.edit([
    { type: 'range.copy', sourceSheet: sheet, sourceRange: source, targetSheet: sheet, targetRange: target },
  ])
  void bob.client.edit([set('C1', { formula: 'SUM(A1:B3)' })])
  // A row on top moves all of Bob's cells down by one after he has made his edits.
  await ann.client.edit([rows('insert', 0)]).done
  service.reconnect('bob')
  await service.settle(ann, bob)
  for (const { session } of [ann, bob]) {
    const { cells } = session.getSnapshot().workbook.worksheets[0]!
    // Bob's 3 is in A4 by now, so B4 gives 6, and the sum over A1:B3 has become A2:B4. A part of
    // his row that stayed behind would change one of the two.
    expect([cells.B4?.cachedValue, cells.C2?.formula]).toEqual([6, '=SUM(A2:B4)'])
  }
})

test('whoever pastes learns which cells were deleted before they could be filled', async () => {
  const service = new TestService({ format: 'xlsx' })
  const lost: unknown[] = []
  // Keeps the arguments of each call as a list, so that the number of calls is checked as well.
  const onCellsLost = (...told: unknown[]) => void lost.push(told)
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', { onCellsLost })]
  await ann.client.edit([set('A4', { value: 'd' })]).done
  await service.settle(ann, bob)
  service.disconnect('bob')
  void bob.client.edit([paste('A1:A3', letters)])
  // First the row for which Bob's y was meant disappears, then a new one on top moves the rest
  // down.
  for (const action of [rows('delete', 1), rows('insert', 0)]) await ann.client.edit([action]).done
  service.reconnect('bob')
  await service.settle(ann, bob)
  // The address is the one Bob pasted to, and only y is reported: x and z still have cells to go
  // to.
  expect(lost).toEqual([['A2', 'y']])
})

// Some of these cover B2, such as the formats of A1:C3 and the note; others change something apart
// from it. Neither kind may shut out a person who fills B2.
test.each<SpreadsheetAction>([
  { type: 'range.format', sheet, range: 'A1:C3', style: { font: { bold: true } } },
  { type: 'range.borders', sheet, range: 'A1:C3', options: { preset: 'all' } },
  { type: 'note.set', sheet, address: 'B2', note: 'Why?' },
  { type: 'whatIf.goalSeek', options: { sheet, setCell: 'D1', targetValue: 8, changingCell: 'C1' } },
  { type: 'locale.set', settings: { locale: 'de-DE', currency: 'EUR' } },
])('nobody is refused who writes in a cell at the same time as $type', async (action) => {
  // Both orders are tried, as the refusal could depend on who asks first.
  for (const isFirst of [true, false]) {
    const service = new TestService({ format: 'xlsx' })
    const [ann, bob] = ['ann', 'bob'].map((name) => join(service, name, {})) as [Person, Person]
    await ann.client.edit([set('C1', { value: 1 }), set('D1', { formula: 'C1*2' })]).done
    await service.settle(ann, bob)
    const write = () => bob.client.edit([set('B2', { value: 'x' })]).done
    const early = isFirst ? write() : undefined
    // The list is worked out from left to right, so without an early write Bob's edit starts after
    // Ann's. Her outcome comes first in either case.
    const outcomes = [ann.client.edit([action]).done, early ?? write()]
    expect(await Promise.all(outcomes)).toMatchObject([{ status: 'acknowledged' }, { status: 'acknowledged' }])
  }
})

test('where people write 1,5 they find and replace it so, and the others get the same number', async () => {
  const service = new TestService({ format: 'xlsx' })
  // Both open the same file, which makes the locale the only difference between them.
  const file = new Uint8Array(await XlsxKernelSession.fromWorkbook(newKernel(), base).exportXlsx())
  const [ann, bob] = ['de-DE', 'en-US'].map((locale, index) => {
    const session = XlsxKernelSession.open(newKernel(), file, { collaboration: true, locale })
    const adapter: Adapter = service.join(`person-${index}`, { baseRevision: 0 })
    return { name: `person-${index}`, session, client: new WorkbookCoauthoringSession(session, adapter, {}) }
  }) as [Person, Person]
  // With a decimal comma, "1,5 kg" is text because of its unit, and 2.5 is a number that Ann sees
  // as 2,5.
  await ann.client.edit([set('E1', { value: '1,5 kg' }), set('E2', { value: 2.5 })]).done
  await ann.client.edit([{ type: 'workbook.replace', query: ' kg', replacement: '' }]).done
  // Search and replacement are written as Ann sees numbers. Bob's session has to read them the
  // same way, though a comma means something else in his locale.
  await ann.client.edit([{ type: 'workbook.replace', query: '2,5', replacement: '3,25' }]).done
  await service.settle(ann, bob)
  expect(ann.session.view.findPage('3,25', {}).total).toBe(1)
  for (const { session } of [ann, bob]) {
    const { cells } = session.view.sheet()
    // Column 4 is E. Both cells have to be numbers: E1 turned from text into 1.5 once its unit was
    // gone, and E2 went from 2.5 to 3.25.
    expect([0, 1].map((row) => cellAt(cells, row, 4)?.value)).toEqual([1.5, 3.25])
  }
})

test('pictures travel by the asset channel', async () => {
  const service = new TestService({ format: 'xlsx', capabilities: ['xlsx-replay:2'] })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const data = `data:image/png;base64,${'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='}`
  const edit = ann.client.edit([{ type: 'drawing.image.add', sheet: 'sheet-1', data } as SpreadsheetAction])
  expect(await edit.done).toMatchObject({ status: 'acknowledged' })
  await service.settle()
  // The change arrives apart from the picture it refers to, so Bob's contents are complete only
  // after this.
  await bob.session.awaitCollaborationAssets()
  // The picture is kept once among the assets, and the beginning of its base64 text may not turn
  // up in the log of changes.
  expect([service.assets.size, JSON.stringify(service.log).includes('iVBOR')]).toEqual([1, false])
  expect(contentOf(bob.session)).toEqual(contentOf(ann.session))
  const reopened = XlsxKernelSession.open(newKernel(), new Uint8Array(await bob.session.exportXlsx()))
  // Bob, who got the picture from the service, has to save a file with the very data that Ann put
  // in.
  expect(reopened.getSnapshot().workbook.worksheets[0]!.drawings[0]!.data).toBe(data)
})

test('people comment on the same cell, and the file has what both wrote', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  for (const { name, client } of [ann, bob]) {
    const comment: SpreadsheetAction = {
      type: 'comment.add',
      sheet: 'sheet-1',
      address: 'A1',
      text: name,
      author: { id: name, name },
    }
    expect(await client.edit([comment]).done).toMatchObject({ status: 'acknowledged' })
    await service.settle()
    // Ends what the first person holds before the next one comments on the same cell. Here the two
    // come one after the other.
    service.expireLeases()
  }
  // Reading the saved file again shows that both comments are written there, not just kept in the
  // session.
  const reopened = XlsxKernelSession.open(newKernel(), new Uint8Array(await ann.session.exportXlsx()))
  const { threadedComments } = reopened.getSnapshot().workbook.worksheets[0]!
  expect(threadedComments.map(({ text }) => text)).toEqual(['ann', 'bob'])
})

// Works on sessions directly, without clients or a service. Both carry out changes a and c; the
// second one also carries out b and takes it back in between.
test('random numbers are the same everywhere after a change was taken back', () => {
  const sessions = [1, 2].map(() => XlsxKernelSession.fromWorkbook(newKernel(), base, { collaboration: true }))
  const carryOut = (session: XlsxKernelSession, id: string, action: object) =>
    session.applyCollaboration({ id, intents: [action as SpreadsheetAction], timestamp: 1, actorId: 'ann' })
  const values = sessions.map((session, index) => {
    carryOut(session, 'a', { type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { formula: '=RAND()' } })
    if (index === 1) {
      const before = session.checkpoint()
      // Deletes the very row with the random number, so restoring has to bring back the cell as
      // well as whatever later draws depend on.
      carryOut(session, 'b', { type: 'row.delete', sheet: 'sheet-1', index: 0, count: 1 })
      session.restoreCheckpoint(before)
    }
    carryOut(session, 'c', { type: 'range.merge', sheet: 'sheet-1', range: 'C3:D3' })
    return session.getSnapshot().workbook.worksheets[0]!.cells.A1!.cachedValue
  })
  expect(values[1]).toBe(values[0])
})

// The third text picks the change that is refused, by an address in it. The quotes belong to it,
// so that the address has to match as a whole.
test.each<[what: string, edits: readonly SpreadsheetAction[], lost: string, values: string]>([
  ['a cell that is written and copied', [set('A2', { value: 'b' }), copy('A2', 'A3')], '"A2"', 'a,b,b'],
  ['a cell that is copied and written anew', [copy('A1', 'A3'), set('A1', { value: 'c' })], '"A3"', 'c,,a'],
])('%s stays so when the service misses the first change at first', async (_, edits, lost, values) => {
  let isMissed = false
  const service = new TestService({
    format: 'xlsx',
    refuses({ transaction }) {
      // Refuses the first change that contains the address, and lets it through when it is sent
      // again.
      if (isMissed || !JSON.stringify(transaction).includes(lost)) return undefined
      isMissed = true
      return 'lease-conflict'
    },
  })
  const people = ['ann', 'bob'].map((name) => join(service, name, {}))
  await people[0]!.client.edit([set('A1', { value: 'a' })]).done
  service.disconnect('ann')
  // Both edits are made while Ann is away, so the second is already waiting when the first is
  // refused. It may not overtake: in the second case A3 would otherwise get c, not the a that
  // stood in A1 when it was copied.
  for (const edit of edits) void people[0]!.client.edit([edit])
  service.reconnect('ann')
  await service.settle(...people)
  for (const { session } of people) {
    const { cells } = session.getSnapshot().workbook.worksheets[0]!
    expect(['A1', 'A2', 'A3'].map((address) => cells[address]?.value).join()).toBe(values)
  }
  // Without a refusal the test would pass and have shown nothing.
  expect(isMissed).toBe(true)
})

test('what a workbook refuses is refused in the same words when it is shared', () => {
  // Returns the error instead of throwing it, so that the errors of two sessions can be laid side
  // by side. If nothing is thrown it returns undefined, and reading the message below then fails
  // the test.
  const failure = (session: XlsxKernelSession) => {
    try {
      session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { formula: '=1 2' } }] })
      return undefined
    } catch (error) {
      return error as Error
    }
  }
  // The first session stands alone. In the second, apply goes through the client, which throws a
  // refusal made from the rejection; message, cause and class have to survive that.
  const [alone, shared] = [sessionOf({}), join(new TestService({ format: 'xlsx' }), 'ann').session].map(failure)
  expect([shared?.message, shared?.cause]).toEqual([alone!.message, alone!.cause])
  expect(shared).toBeInstanceOf(alone!.constructor)
})

test('what one participant has searched for is the same for everybody', async () => {
  const service = new TestService({ format: 'xlsx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const sheet = 'sheet-1'
  const set = (address: string, cell: object) => ({ type: 'cell.set', sheet, address, cell }) as const
  const constraints = [{ cell: 'A1', operator: '<=', value: 9 }] as const
  const model = { id: 'm', sheet, objectiveCell: 'B1', objective: 'max', changingCells: ['A1'], constraints } as const
  // Applying to the session is enough, because the client has attached itself to it and passes the
  // actions on to the service.
  ann.session.apply({ actions: [set('A1', { value: 1 }), set('B1', { formula: '=A1*2' })] })
  ann.session.apply({ actions: [{ type: 'solver.model.set', model }] })
  ann.session.apply({ actions: [{ type: 'solver.solve', model: 'm' }] })
  await service.settle()
  // B1 is twice A1, and A1 may be 9 at most, hence 18. The search ends close to it, so three
  // decimals have to do.
  for (const { session } of [ann, bob]) expect(session.view.getCellValue(sheet, 'B1')).toBeCloseTo(18, 3)
  // Here nearly the same isn't enough: Bob has to get the values that Ann's search found, not
  // search anew.
  expect(contentOf(ann.session)).toEqual(contentOf(bob.session))
})

// Three kinds of damage: no list at all, a list with null in it, and an action that lacks its
// fields.
test.each([['no list'], [[null]], [[{ type: 'cell.set' }]]])(
  'a change that can’t be read, %j, is left out, and all goes on',
  async (intents) => {
    const service = new TestService({ format: 'xlsx' })
    const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
    const transaction = { id: 'damaged', intents, baseRevision: 0 }
    const submission = { transaction, transactionId: 'damaged', scopes: [], blockIds: [], exclusive: false }
    // Sent by the bare adapter, since a client would look at the actions before sending them.
    await service.join('eve', { baseRevision: 0 }).submit({ ...submission, baseRevision: 0 } as never)
    const cell = { value: 'after it' }
    await ann!.client.edit([{ type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell }]).done
    await expect.poll(() => contentOf(bob!.session)).toEqual(contentOf(ann!.session))
    // Two equal workbooks could both lack the entry, so it is looked for as well.
    expect(JSON.stringify(contentOf(bob!.session))).toContain('after it')
  },
)

test('cells that are filled one after another don’t each wait for a lease of their own', async () => {
  const service = new TestService({ format: 'xlsx', random: () => 0 })
  const adapter = service.join('ann', { baseRevision: 0 }) as Adapter
  const asked: number[] = []
  const acquire: typeof adapter.leases.acquire = (request) => {
    // Notes how many changes the service had taken when this lease was asked for.
    asked.push(service.revision)
    return adapter.leases.acquire(request)
  }
  const { session, client } = join(service, 'ann', {}, { ...adapter, leases: { ...adapter.leases, acquire } })
  const sheet = session.getSnapshot().workbook.worksheets[0]!.id
  // The edits follow each other without waiting, so four of them are there before the first is
  // through. A client that asked for one lease after another would ask for the later ones at
  // revision 2 and above.
  for (const address of ['A1', 'A2', 'A3', 'A4', 'A5']) {
    void client.edit([{ type: 'cell.set', sheet, address, cell: { value: address } }])
  }
  await service.settle({ client })
  // The first one was asked for before there were others.
  expect([service.revision, asked.filter((revision) => revision <= 1).length]).toEqual([5, 5])
})

test('a row can be inserted while others change one cell after another over a slow line', async () => {
  const service = new TestService({ format: 'xlsx' })
  const wait = () => new Promise((resolve) => setTimeout(resolve, 100))
  // Wraps a call so that it waits 100 ms on the way there and 100 ms on the way back. finally
  // passes on the answer, or the failure, after the second wait.
  const slow =
    <Values extends unknown[], Answer>(call: (...values: Values) => Promise<Answer>) =>
    (...values: Values) =>
      wait()
        .then(() => call(...values))
        .finally(wait)
  const [ann, bob, cid] = ['ann', 'bob', 'cid'].map((name) => {
    const adapter: Adapter = service.join(name, { baseRevision: 0 })
    const { acquire, renew, release, held } = adapter.leases
    const leases = { acquire: slow(acquire), renew: slow(renew), release: slow(release), held: slow(held!) }
    return join(service, name, {}, { ...adapter, leases, submit: slow(adapter.submit) })
  }) as [ReturnType<typeof join>, ReturnType<typeof join>, ReturnType<typeof join>]
  const sheet = bob.session.getSnapshot().workbook.worksheets[0]!.id
  let isInserted = false
  let count = 0
  // Fills cells in one column, one at a time, until Bob's row is in. The count is shared by all
  // writers and stays within rows 2 to 51.
  const write = async ({ client }: typeof ann, column: string, start: number) => {
    await new Promise((resolve) => setTimeout(resolve, start))
    while (!isInserted) {
      const address = `${column}${(count++ % 50) + 2}`
      await client.edit([{ type: 'cell.set', sheet, address, cell: { value: count } }]).done
    }
  }
  // Ann and Cid write in two columns each, and the starts are 150 ms apart, so some cell is held
  // nearly all the time. Bob needs the whole sheet for his row and has to get his turn between
  // them.
  const writing = [write(ann, 'A', 0), write(cid, 'B', 150), write(ann, 'C', 300), write(cid, 'D', 450)]
  await wait()
  const { status } = await bob.client.edit([{ type: 'row.insert', sheet, index: 0, count: 1 }]).done
  // Ends the writers' loops; without it the next line would wait forever.
  isInserted = true
  await Promise.all(writing)
  expect(status).toBe('acknowledged')
})

// Ann writes x over a in A5 while Bob's own change hasn't been sent. After his new row, a stands
// in A6 for him: writing there meets her x and is refused, while A5 is another cell and keeps his
// y. In the third case he sorts b above a and then writes over a in A6, again her cell; her x
// stays, and sorting x and b downwards puts x first.
test.each<[string, string, SpreadsheetAction, string, readonly string[], number]>([
  ['a new row', 'the same cell as', rows('insert', 1), 'A6', ['', 'x', 'b'], 1],
  ['a new row', 'the cell before', rows('insert', 1), 'A5', ['y', 'x', 'b'], 0],
  ['a sorted list', 'the same cell as', sort('A5:A6'), 'A6', ['x', 'b', ''], 1],
])('with %s still on its way, somebody fills %s another one', async (_, __, own, address, values, refused) => {
  const service = new TestService({ format: 'xlsx' })
  const told: unknown[] = []
  const ann = join(service, 'ann', {})
  // Collects what Bob is told when a change of his is taken back.
  const bob = join(service, 'bob', { onRollback: (...given) => void told.push(given) })
  await ann.client.edit([paste('A5:A6', [{ value: 'a' }, { value: 'b' }])]).done
  await service.settle(ann, bob)
  service.disconnect('bob')
  void ann.client.edit([set('A5', { value: 'x' })])
  void bob.client.edit([own])
  void bob.client.edit([set(address, { value: 'y' })])
  await service.settle(ann)
  service.reconnect('bob')
  await service.settle(ann, bob)
  for (const { session } of [ann, bob]) {
    const { cells: filled } = session.getSnapshot().workbook.worksheets[0]!
    expect(['A5', 'A6', 'A7'].map((one) => filled[one]?.value ?? '')).toEqual(values)
  }
  // Bob hears of a change taken back just where he wrote into Ann's cell, and of none where he
  // filled the one before.
  expect(told).toHaveLength(refused)
})
