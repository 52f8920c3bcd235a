import type { DocumentKind } from '../../../../tools/documents/kind'
import { readWorkbook } from '../package/workbook-reader'
import { CellError, type Scalar, type Workbook } from '../store'
import { createFormulaEngine } from './index'
import known from './known-differences.json'

interface Result {
  readonly sheet: number
  readonly row: number
  readonly column: number
  readonly formula: number
  readonly stored: Scalar
}

/** Their results depend on chance, on the machine, or on what the workbook doesn't hold. */
const MAY_DIFFER = /\b(?:RAND|RANDBETWEEN|RANDARRAY|CELL|INFO|PHONETIC|NOW|TODAY)\(/i
/** Found by approximation, and the last digits with it. */
const APPROXIMATE = /\b(?:IRR|XIRR|RATE|YIELD\w*|ODDF\w+|BESSEL\w|\w+\.?INV(?:\.\w+)?)\(/i

function* resultsOf({ content }: Workbook): Generator<Result> {
  for (const { key, cells } of content.sheets) {
    for (const [index, block] of cells.blocks.entries()) {
      for (const [column, page] of (block?.pages ?? []).entries()) {
        for (const [at, formula] of (page?.formulas ?? []).entries()) {
          if (!formula) continue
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
    return difference <= Math.max(Math.abs(one), Math.abs(other)) * (isApproximate ? 1e-7 : 1e-12) || difference < 1e-13
  }
  return one === other || (one === null && other === '') || (one === '' && other === null)
}

/** The time at which the file was calculated, if one of its cells tells. */
function storedTime(workbook: Workbook, results: readonly Result[]): number {
  const { formulas, content } = workbook
  const own = results.find(({ formula }) => formula > 0 && /^(?:NOW|TODAY)\(\)$/i.test(formulas.get(formula).source))
  const serial = typeof own?.stored === 'number' ? own.stored : 45_000
  return (serial - (content.locale.dateSystem === 1904 ? 24_107 : 25_569)) * 86_400_000
}

/** Calculates the whole workbook without its stored results. Gives those that come out otherwise. */
export function recalculate(workbook: Workbook): { readonly count: number; readonly differences: readonly string[] } {
  const engine = createFormulaEngine(workbook)
  const results = [...resultsOf(workbook)].filter(({ sheet, formula }) => {
    const number = formula > 0 ? formula : anchorFormula(workbook.sheet(sheet)!, -formula)
    return number > 0 && !engine.isForeign(number)
  })
  const localNow = storedTime(workbook, results)
  workbook.clock = { now: localNow, localNow, randomSeed: 1 }
  for (const { sheet, row, column } of results) workbook.edit(sheet).cells.setResult(row, column, null)
  engine.follow()
  engine.calculate('all')
  const shown = (value: Scalar) => (value instanceof CellError ? value.text : JSON.stringify(value))
  const differences = results.flatMap(({ sheet: key, row, column, formula, stored }) => {
    const sheet = workbook.sheet(key)!
    const value = sheet.cells.value(row, column)
    const number = formula > 0 ? formula : anchorFormula(sheet, -formula)
    const source = number > 0 ? engine.source(number, row, column) : ''
    if (MAY_DIFFER.test(source) || isSame(value, stored, APPROXIMATE.test(source))) return []
    return [
      `${sheet.name}!R${row + 1}C${column + 1} ${source.slice(0, 160)}: ${shown(value)} instead of ${shown(stored)}`,
    ]
  })
  return { count: results.length, differences }
}

function anchorFormula(sheet: NonNullable<ReturnType<Workbook['sheet']>>, array: number): number {
  const area = sheet.arrays.get(array)
  return area ? sheet.cells.formula(area.top, area.left) : 0
}

export const documents: DocumentKind<Workbook> = {
  extensions: ['xlsx', 'xlsm'],
  open: (bytes) => readWorkbook(bytes).workbook,
  checks: {
    'formulas give their stored results'(workbook, { name }) {
      const { differences } = recalculate(workbook)
      const reasons: Readonly<Record<string, Readonly<Record<string, string>>>> = known
      const unknown = differences.filter(
        (one) => !Object.keys(reasons[name] ?? {}).some((start) => one.startsWith(start)),
      )
      if (unknown.length > 0) throw new Error(`${unknown.length} results differ: ${unknown.slice(0, 3).join(' | ')}`)
    },
  },
}
