/*
 * Holds the formula engine against the results that spreadsheet files store. One check empties the
 * stored results that the engine can calculate and works them out again, the other changes inputs
 * and puts them back. Both then compare cell by cell and throw on a difference that `known`
 * doesn't list. Each collects its results before it touches anything, because `stored` has to be
 * what the file held. Both write to the workbook they are given, so it is no longer as it was
 * opened.
 */
import type { DocumentKind } from '../../../../tools/documents/kind'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel as createLegacyKernel } from '@/kernels/legacy'
import type { WorkbookState } from '@/spreadsheet/session/model'
import type { FormulaEngine } from '../calculation'
import { OpenWorkbook } from '../open-workbook'
import { readWorkbook } from '../package/read/workbook-reader'
import { CellError, LAST_COLUMN, LAST_ROW, type Scalar, type SheetArea, type Workbook } from '../store'
import { createFormulaEngine } from './index'
import known from './known-differences.json'

interface Result {
  readonly sheet: number
  readonly row: number
  readonly column: number
  /**
   * Above zero, a number in `workbook.formulas`. Below zero, with its sign turned, a key of the
   * sheet's `arrays`, whose first cell has the formula.
   */
  readonly formula: number
  readonly stored: Scalar
}

/** Their results depend on chance, on the machine, or on what the workbook doesn't hold. */
const MAY_DIFFER = /\b(?:RAND|RANDBETWEEN|RANDARRAY|CELL|INFO|PHONETIC|NOW|TODAY)\(/i
/** Found by approximation, and the last digits with it. */
const APPROXIMATE = /\b(?:IRR|XIRR|RATE|YIELD\w*|ODDF\w+|BESSEL\w|\w+\.?INV(?:\.\w+)?)\(/i

/**
 * Reads `stored` only when a result is asked for, so callers spread the generator into a list
 * before they change any cell.
 */
function* resultsOf({ content }: Workbook): Generator<Result> {
  for (const { key, cells } of content.sheets) {
    for (const [index, block] of cells.blocks.entries()) {
      for (const [column, page] of (block?.pages ?? []).entries()) {
        for (const [at, formula] of (page?.formulas ?? []).entries()) {
          if (!formula) continue
          // A block spans 256 rows: entry 5 of block 2 is row 517, counted from 0.
          const row = index * 256 + at
          yield { sheet: key, row, column, formula, stored: cells.value(row, column) }
        }
      }
    }
  }
}

function isSame(one: Scalar, other: Scalar, isApproximate: boolean): boolean {
  if (typeof one === 'number' && typeof other === 'number') {
    const difference = Math.abs(one - other)
    // The allowance grows with the numbers: 1000 and 1000.00005 differ by 0.00005, which passes
    // within 1e-7 of their size (0.0001) but not within 1e-12. Close to zero that share shrinks to
    // nothing, so a fixed 1e-13 takes over there.
    return difference <= Math.max(Math.abs(one), Math.abs(other)) * (isApproximate ? 1e-7 : 1e-12) || difference < 1e-13
  }
  return one === other || (one === null && other === '') || (one === '' && other === null)
}

/** As a serial number of the 1900 system. */
const SOME_DAY = 45_000
/**
 * Day 25,569 is the start of 1970, so serial 45,000 gives 19,431 days in milliseconds.
 */
const millisecondsOf = (serial: number) => (serial - 25_569) * 86_400_000

/** The time at which the file was calculated, if one of its cells tells. */
function storedTime(workbook: Workbook, results: readonly Result[]): number {
  const { formulas, content } = workbook
  const own = results.find(({ formula }) => formula > 0 && /^(?:NOW|TODAY)\(\)$/i.test(formulas.get(formula).source))
  const serial = typeof own?.stored === 'number' ? own.stored : SOME_DAY
  // The 1904 system numbers the same day 1,462 lower, so the start of 1970 is 24,107 there.
  return (serial - (content.locale.dateSystem === 1904 ? 24_107 : 25_569)) * 86_400_000
}

/** Calculates the whole workbook without its stored results. Gives those that come out otherwise. */
export function recalculate(workbook: Workbook): { readonly count: number; readonly differences: readonly string[] } {
  const engine = createFormulaEngine(workbook)
  // Foreign formulas are left out before anything is emptied: the engine couldn't bring their
  // results back, and other formulas may still read them. A cell whose array is gone gets number 0
  // and drops out, too.
  const results = [...resultsOf(workbook)].filter(({ sheet, formula }) => {
    const number = formula > 0 ? formula : anchorFormula(workbook.sheet(sheet)!, -formula)
    return number > 0 && !engine.isForeign(number)
  })
  const localNow = storedTime(workbook, results)
  workbook.clock = { now: localNow, localNow, randomSeed: 1 }
  // A formula that the engine then misses stays empty and shows up as a difference, instead of
  // passing with its old result.
  for (const { sheet, row, column } of results) workbook.edit(sheet).cells.setResult(row, column, null)
  engine.follow()
  engine.calculate('all')
  return { count: results.length, differences: differencesFrom(workbook, engine, results) }
}

function differencesFrom(workbook: Workbook, engine: FormulaEngine, results: readonly Result[]): string[] {
  return results.flatMap(({ sheet: key, row, column, formula, stored }) => {
    const sheet = workbook.sheet(key)!
    const value = sheet.cells.value(row, column)
    // A cell that an array fills has no text of its own, so it is judged and shown by the formula
    // of the array's first cell, moved to its own place.
    const number = formula > 0 ? formula : anchorFormula(sheet, -formula)
    const source = number > 0 ? engine.source(number, row, column) : ''
    if (MAY_DIFFER.test(source) || isSame(value, stored, APPROXIMATE.test(source))) return []
    const shown = (one: Scalar) => (one instanceof CellError ? one.text : JSON.stringify(one))
    return [
      `${sheet.name}!R${row + 1}C${column + 1} ${source.slice(0, 160)}: ${shown(value)} instead of ${shown(stored)}`,
    ]
  })
}

/**
 * Changes each number that a formula reads, one after another, and puts it back. Gives the formulas that then have
 * another result than before, and cells that hold something new.
 */
export function editInputs(workbook: Workbook): readonly string[] {
  const engine = createFormulaEngine(workbook)
  const results = [...resultsOf(workbook)]
  // Counts the filled cells of each sheet. Comparing results alone would miss values that land in
  // cells which held no formula before.
  const filled = () =>
    workbook.content.sheets.map(({ cells }) => {
      let count = 0
      cells.forEachIn({ top: 0, left: 0, bottom: LAST_ROW, right: LAST_COLUMN }, (row, column) => {
        if (cells.value(row, column) !== null) count++
      })
      return count
    })
  const before = filled()
  workbook.clock = { now: 0, localNow: storedTime(workbook, results), randomSeed: 1 }
  engine.follow()
  const edited = new Set<string>()
  for (const { sheet: key, row, column, formula } of results) {
    // Cells that an array fills are passed over; the array's first cell stands for them.
    if (formula < 0) continue
    // Takes the first area with a number that wasn't edited yet, then leaves the loop, so a
    // formula leads to one edited input at most.
    for (const area of engine.precedents({ sheet: key, row, column })) {
      const input = firstNumber(workbook, area)
      if (!input || edited.has(`${area.sheet} ${input.row} ${input.column}`)) continue
      edited.add(`${area.sheet} ${input.row} ${input.column}`)
      // An input of 5 becomes 6 and then 5 again, with a calculation after each, so the last one
      // should restore every result.
      for (const value of [input.value + 1, input.value]) {
        workbook.edit(area.sheet).cells.setValue(input.row, input.column, value)
        workbook.dirty.add(area.sheet, input.row, input.column)
        engine.calculate()
      }
      break
    }
    // The set grows by one at most for each formula, so it can't jump past the limit.
    if (edited.size === MOST_EDITS) break
  }
  const differences = differencesFrom(workbook, engine, results)
  const after = filled()
  const grown = workbook.content.sheets.flatMap(({ name }, index) =>
    before[index] === after[index] ? [] : [`${name} holds ${after[index]} instead of ${before[index]} values`],
  )
  return [...differences, ...grown]
}

/** So many edits of one workbook show what there is to see. */
const MOST_EDITS = 2000

function firstNumber(
  workbook: Workbook,
  area: SheetArea,
): { readonly row: number; readonly column: number; readonly value: number } | undefined {
  const cells = workbook.sheet(area.sheet)?.cells
  let found: ReturnType<typeof firstNumber>
  // Looks at no more than 101 rows and 11 columns, which keeps references to whole columns cheap.
  const bottom = Math.min(area.bottom, area.top + 100)
  cells?.forEachIn({ ...area, bottom, right: Math.min(area.right, area.left + 10) }, (row, column) => {
    const value = cells.value(row, column)
    // A number that a formula gives is no input: writing over it would change the workbook itself.
    // The walk goes on after a find, hence the test of `found`.
    if (!found && typeof value === 'number' && !cells.formula(row, column)) found = { row, column, value }
  })
  return found
}

function anchorFormula(sheet: NonNullable<ReturnType<Workbook['sheet']>>, array: number): number {
  const area = sheet.arrays.get(array)
  return area ? sheet.cells.formula(area.top, area.left) : 0
}

const reasons: Readonly<Record<string, Readonly<Record<string, string>>>> = known

function assertKnown(differences: readonly string[], name: string): void {
  // Known differences are listed by document name and by how their message starts, such as sheet
  // and cell. A document without an entry may have none.
  const unknown = differences.filter((one) => !Object.keys(reasons[name] ?? {}).some((start) => one.startsWith(start)))
  if (unknown.length > 0) throw new Error(`${unknown.length} results differ: ${unknown.slice(0, 3).join(' | ')}`)
}

const checks: DocumentKind<Workbook>['checks'] = {
  'formulas keep their results when an input changes and returns'(workbook, { name }) {
    assertKnown(editInputs(workbook), name)
  },
  'formulas give their stored results'(workbook, { name }) {
    assertKnown(recalculate(workbook).differences, name)
  },
}

export const documents: readonly DocumentKind<Workbook>[] = [
  { extensions: ['xlsx', 'xlsm'], open: (bytes) => readWorkbook(bytes).workbook, checks },
  {
    extensions: ['xls'],
    open(bytes) {
      const kernel = OfficeKernelInstance.from(createLegacyKernel)
      kernel.request({ op: 'spreadsheetImport', format: 'xls', sourceName: 'Workbook.xls' })
      const { model } = kernel.open<{ model: WorkbookState }>(bytes)
      // A fixed day in place of the machine's, so that opening the same file gives the same
      // workbook on any day.
      const clock = { now: 0, localNow: millisecondsOf(SOME_DAY), randomSeed: 1 }
      return OpenWorkbook.create(model, clock, { trustsResults: true }).workbook
    },
    checks,
  },
]
