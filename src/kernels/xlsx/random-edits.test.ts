/*
 * Applies random actions to a small workbook and checks what must hold whatever they were: table
 * names stay unique, the saved file reads back the same, and undoing returns the first worksheets.
 * `start` builds the workbook, `anyAction` draws each action from the sheets as they are at that
 * moment, and `summary` reduces a workbook to what is compared after saving. All chance comes from
 * `dice`, so a failing seed can be run again.
 */
import { expect, test } from 'vitest'
import { plainCellValue, type SpreadsheetAction, type WorksheetState } from '@/spreadsheet/session/model'
import { OpenWorkbook } from './open-workbook'
import { cellName, columnName } from './package/references'
import { change, CLOCK, workbookOf } from './workbook.fixture'

/** Numbers that look random and are the same in every run. */
function dice(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    // `Math.imul` keeps the low 32 bits of the product, and `>>> 0` makes the sum unsigned, so the
    // state stays below 2 ** 32.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    // The quotient is below 1, so the result runs from 0 to `below` - 1: a state of 2 ** 31 with
    // `below` 6 gives 3.
    return Math.floor((state / 2 ** 32) * below)
  }
}

/**
 * Rows are drawn from 0 to 11, so that actions also fall below the list, which ends in row 7, and
 * below the total in row 9.
 */
const SIZE = 12

/** A list with totals, a table, a pivot table of it and what else refers to cells. */
function start(): OpenWorkbook {
  // Three names appear twice each in rows 2 to 7, with costs from 0 to 12.5, so the pivot table
  // has rows to combine.
  const list = Array.from({ length: 6 }, (_, at) => [
    [`A${at + 2}`, `Item ${at % 3}`],
    [`B${at + 2}`, at * 2.5],
    [`C${at + 2}`, `=B${at + 2}*2`],
  ]).flat()
  const cells = { A1: 'Name', B1: 'Cost', C1: 'Twice', B9: '=SUM(B2:B7)', ...Object.fromEntries(list) }
  const workbook = workbookOf(cells, { Other: { A1: '=Sheet1!B9', A2: 'Plan', B2: '=SUM(Sheet1!B2:C7)' } })
  const sheet = 'sheet-1'
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:C7', options: { name: 'Jan' } },
    {
      type: 'pivot.create',
      sourceSheet: sheet,
      sourceRange: 'A1:C7',
      destinationSheet: 'sheet-2',
      destinationAddress: 'D4',
      options: { rowFields: ['Name'], valueFields: ['Cost'] },
    },
    { type: 'range.merge', sheet, range: 'E2:F3' },
    { type: 'hyperlink.set', sheet, address: 'E5', hyperlink: { location: 'Other!A1' } },
    { type: 'name.define', name: 'Costs', formula: '=Sheet1!$B$2:$B$7' },
  )
  return workbook
}

function anyAction(sheets: readonly WorksheetState[], roll: (below: number) => number): Partial<SpreadsheetAction> {
  const one = <Item>(items: readonly Item[]) => items[roll(items.length)]!
  // The two draws are independent, so `other` may be the same sheet, and moves and copies also
  // happen within one.
  const [{ id: sheet, name }, { id: other }] = [one(sheets), one(sheets)]
  const [row, column, count] = [roll(SIZE), roll(6), 1 + roll(2)]
  const address = cellName(row, column)
  const range = `${address}:${cellName(row + roll(4), column + roll(3))}`
  // The choices are functions so that only the drawn one runs. Otherwise the rolls inside all the
  // others would be used up at every step. Some draws can't be carried out, such as an update of
  // "Jan" after its renaming; the test accepts refusals.
  return one<() => Partial<SpreadsheetAction>>([
    () => ({ type: one(['row.insert', 'row.delete']), sheet, index: row, count }),
    () => ({ type: one(['column.insert', 'column.delete']), sheet, index: column, count }),
    () => ({ type: 'row.move', sheet, index: 1 + row, count, destination: 1 + roll(SIZE) }),
    () => ({ type: 'range.insertCells', sheet, range, shift: one(['down', 'right']) }),
    () => ({ type: 'range.deleteCells', sheet, range, shift: one(['up', 'left']) }),
    () => ({ type: 'range.move', sourceSheet: sheet, sourceRange: range, targetSheet: other, targetAddress: 'B3' }),
    () => ({ type: 'range.copy', sourceSheet: sheet, sourceRange: range, targetSheet: other, targetRange: address }),
    () => ({ type: 'sheet.duplicate', sheet }),
    () => ({ type: 'sheet.rename', sheet, name: `${name.slice(0, 9)} & '${roll(99)}` }),
    () => ({ type: 'sheet.delete', sheet }),
    () => ({ type: 'cell.set', sheet, address, cell: one([{ value: 7 }, { value: ' <a> ' }, { formula: '=B2&"x"' }]) }),
    () => ({ type: 'filter.apply', sheet, range: `A1:${columnName(5)}9`, column: 0, criteria: { values: ['Item 1'] } }),
    () => ({ type: 'table.create', sheet, range }),
    () => ({ type: 'table.update', table: 'Jan', patch: { name: `Feb_${roll(9)}` } }),
    () => ({ type: 'pivot.refresh', pivotTable: 'PivotTable1' }),
    () => ({ type: 'range.merge', sheet, range }),
  ])()
}

/** What a file has to say again. */
const summary = (workbook: OpenWorkbook) =>
  workbook.introduce().model.worksheets.map(({ name, cells, tables, merges, pivotTables, hiddenRows, autoFilter }) => [
    [name, merges, hiddenRows ?? [], Object.keys(autoFilter?.columns ?? {}).length ? autoFilter!.range : ''],
    tables?.map((table) => [table.name, table.range, table.columns]),
    pivotTables.map(({ outputRange, source }) => [outputRange, source.name]),
    Object.entries(cells).flatMap(([address, cell]) => {
      // A cell whose plain value is null is left out, even if it has a formula.
      const value = plainCellValue(cell)
      // A circle counts as 0 in files.
      return value === null ? [] : [[address, cell.formula, value === '#CYCLE!' ? 0 : value]]
    }),
  ])

test.each(Array.from({ length: 40 }, (_, seed) => seed))(
  'random changes %i are saved, and undone to the original',
  (seed) => {
    const workbook = start()
    // Kept for the last comparison, which means something only as long as later changes leave this
    // model alone.
    const first = workbook.introduce().model
    const roll = dice(seed * 7919 + 1)
    const done: unknown[] = []
    let steps = 0
    for (let step = 0; step < 8; step++) {
      // Takes the sheets afresh at every step, since earlier actions may have added, renamed or
      // deleted some.
      const action = anyAction(workbook.introduce().model.worksheets, roll)
      try {
        // Changes that did nothing aren't counted, so the loop at the end calls `undo` once for
        // each step that changed something.
        if (!change(workbook, action).result.noop) steps++
        // Goes into the failure messages, to show which actions led to a failure.
        done.push(action)
      } catch (error) {
        // Refusals leave the workbook as it is.
        expect(String(error), JSON.stringify([...done, action])).not.toMatch(/undefined|TypeError|not a function/)
      }
    }
    const tables = workbook.introduce().model.worksheets.flatMap((sheet) => sheet.tables ?? [])
    // Names are compared in lower case and over all sheets: "Jan" and "jan" would make the set
    // smaller than the list.
    expect(new Set(tables.map(({ name }) => name.toLowerCase())).size).toBe(tables.length)
    // Has to come before the undoing, as it is the changed workbook that must survive the file.
    expect(summary(OpenWorkbook.open(workbook.save(), CLOCK)), JSON.stringify(done)).toEqual(summary(workbook))
    for (; steps > 0; steps--) workbook.undo()
    expect(workbook.introduce().model.worksheets).toEqual(first.worksheets)
  },
)
