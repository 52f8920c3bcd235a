/*
 * Checks how undo and redo treat a user's entry when an application has changed the workbook after
 * it. Each test builds a small workbook, applies batches with or without the flags in
 * `application`, and compares the cells as one line of text after undoing and redoing. The fixed
 * cases spell out the expected states; the last test runs random mixtures of edits, undos and
 * redos and checks only where both ends of the history lead.
 */
import { expect, test } from 'vitest'
import type { SpreadsheetAction } from '@/spreadsheet/session/model'
import type { OpenWorkbook } from './open-workbook'
import { valuesOf, workbookOf } from './workbook.fixture'

const set = (address: string, cell: object) =>
  ({ type: 'cell.set', sheet: 'sheet-1', address, cell }) as SpreadsheetAction
const value = (address: string, entry: string | number) => set(address, { value: entry })
const application = { isOthers: true, isBesideTyping: true }
/**
 * Sorted by address, so that the order in which cells were filled can't make equal workbooks
 * differ.
 */
const say = (workbook: OpenWorkbook) =>
  Object.entries(valuesOf(workbook))
    .toSorted(([a], [b]) => a.localeCompare(b))
    .map((cell) => cell.join('='))
    .join(' ')

// The last element of a case lists the cells after each undo in turn. With a row inserted above,
// the entry stands in A3 when the first undo takes it back, which leaves `A2=1 B2=1`.
test.each<readonly [string, readonly SpreadsheetAction[], readonly string[]]>([
  ['other cells', [value('C1', 'Best'), value('C2', 'Raffle')], ['A1=1 B1=1 C1=Best C2=Raffle', 'A1=1 B1=1']],
  // The sum follows the entry.
  ['a formula over it', [set('C1', { formula: '=SUM(A1:A9)' })], ['A1=1 B1=1 C1=1', 'A1=1 B1=1']],
  ['the rows above', [{ type: 'row.insert', sheet: 'sheet-1', index: 0, count: 1 }], ['A2=1 B2=1', 'A1=1 B1=1']],
  // These rest on the entry: the latest goes first.
  ['the same cell', [value('A2', 7)], ['A1=1 A2=5 B1=6', 'A1=1 B1=1']],
  ['its row', [{ type: 'row.delete', sheet: 'sheet-1', index: 1, count: 1 }], ['A1=1 A2=5 B1=6', 'A1=1 B1=1']],
])('an entry is taken back before an application’s change of %s', (_, actions, expected) => {
  const workbook = workbookOf({ A1: 1, B1: '=A1+A2' })
  workbook.apply({ actions: [value('A2', 5)] })
  workbook.apply({ actions, ...application })
  const last = say(workbook)
  expect(expected.map(() => (workbook.undo(), say(workbook)))).toEqual(expected)
  // Only the state after as many redos as undos counts; those between are not compared.
  expect(expected.map(() => (workbook.redo(), say(workbook))).at(-1)).toBe(last)
})

test.each([application, { isOthers: true }])('what an application does in two parts is one step (%o)', (facts) => {
  const workbook = workbookOf({ A1: 1 })
  workbook.apply({ actions: [value('A2', 5)] })
  workbook.apply({ actions: [value('C1', 'a')], ...facts })
  workbook.apply({ actions: [value('C2', 'b')], ...facts, continuesStep: true })
  const undone = [0, 1].map(() => (workbook.undo(), say(workbook)))
  // With `isBesideTyping` the first undo removes the 5 from A2 and leaves C1 and C2; without it,
  // both parts go at once and the 5 stays.
  expect(undone).toEqual([facts === application ? 'A1=1 C1=a C2=b' : 'A1=1 A2=5', 'A1=1'])
  expect([0, 1].map(() => (workbook.redo(), say(workbook))).at(-1)).toBe('A1=1 A2=5 C1=a C2=b')
})

test('an entry that was taken back comes again after an application has written elsewhere', () => {
  const workbook = workbookOf({ A1: 1, B1: '=A1+A2' })
  workbook.apply({ actions: [value('A2', 5)] })
  workbook.undo()
  workbook.apply({ actions: [value('A1', 2)], ...application })
  workbook.redo()
  expect(say(workbook)).toBe('A1=2 A2=5 B1=7')
  workbook.undo()
  workbook.apply({ actions: [value('A2', 9)], ...application })
  workbook.redo()
  // The redo must not bring back the 5 over the application's 9: B1 is 2 + 9 = 11.
  expect(say(workbook)).toBe('A1=2 A2=9 B1=11')
})

test('undoing leads to the first workbook and redoing to the last, whoever changed what', () => {
  let seed = 5
  // A fixed seed makes each run draw the same numbers, so a failure can be repeated. Products stay
  // far below 2^53 and thus exact.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  for (let round = 0; round < 40; round++) {
    const workbook = workbookOf({ A1: 1, A2: 'two', B1: '=SUM(A1:A4)', B2: '=B1*2' })
    const go = (step: 'undo' | 'redo') => {
      while (workbook.state[step === 'undo' ? 'canUndo' : 'canRedo']) workbook[step]()
      return say(workbook)
    }
    const first = say(workbook)
    for (let step = 0; step < 14; step++) {
      const address = `${'ABC'[pick(3)]}${1 + pick(4)}`
      // All four actions are built before one is picked, so the row action draws its numbers even
      // when it isn't used.
      const action = [
        value(address, step),
        value(address, `text ${step}`),
        set(address, { formula: `=A1+${step}` }),
        { type: pick(2) ? 'row.insert' : 'row.delete', sheet: 'sheet-1', index: pick(3), count: 1 } as const,
      ][pick(20) % 4 === 3 ? pick(4) : pick(3)]!
      // 0 undoes, 1 redoes, 2 and 3 are the user's edits, 4 to 6 the application's.
      const kind = pick(7)
      if (kind === 0) workbook.undo()
      else if (kind === 1) workbook.redo()
      else workbook.apply({ actions: [action], ...(kind > 3 && application) })
    }
    const last = go('redo')
    expect([go('undo'), go('redo'), go('undo')]).toEqual([first, last, first])
    // Results are those that a whole calculation gives.
    workbook.calculate()
    expect(say(workbook)).toBe(first)
  }
})
