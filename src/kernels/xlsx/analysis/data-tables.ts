import type { CellPlace, FormulaEngine } from '../calculation'
import { cellName, parseArea } from '../package/references'
import { type Area, intersection, type Scalar, type Sheet, type SheetArea, type Workbook } from '../store'
import { Trial } from './trial'

/** What a table of results puts where: the values beside it into input cells. */
export interface DataTableInputs {
  /** Takes the values of the row above the results. */
  readonly row?: string
  /** Takes the values of the column left of them. */
  readonly column?: string
}

/** How files say it. */
export function dataTableSource({ row, column }: DataTableInputs): string {
  if (row && column) return `dt2D="1" dtr="1" r1="${row}" r2="${column}"`
  return row ? `dt2D="0" dtr="1" r1="${row}"` : `dt2D="0" dtr="0" r1="${column}"`
}

export function readDataTable(source: string): DataTableInputs {
  const attribute = (name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(source)?.[1]
  const isOn = (name: string) => ['1', 'true'].includes(attribute(name) ?? '')
  const [first, second] = [attribute('r1'), attribute('r2')]
  if (isOn('dt2D')) return { ...(first ? { row: first } : {}), ...(second ? { column: second } : {}) }
  if (!first || isOn('del1')) return {}
  return isOn('dtr') ? { row: first } : { column: first }
}

/** The same table after its input cells moved; `follow` gives a cell's new place. */
export function movedDataTable(source: string, follow: (cell: Area) => Area | undefined): string {
  const { row, column } = readDataTable(source)
  const moved = (text: string | undefined) => {
    const area = text ? parseArea(text) : undefined
    const next = area && follow(area)
    return next && cellName(next.top, next.left)
  }
  const next = { row: moved(row), column: moved(column) }
  // A table that lost an input keeps the results that it has.
  if ((row && !next.row) || (column && !next.column)) return `${source.replace(/\s*del1="[^"]*"/, '')} del1="1"`
  return row === next.row && column === next.column ? source : dataTableSource(next as DataTableInputs)
}

const MOST_CALCULATIONS = 20_000

/**
 * Calculates the tables of results that something changed for. `changed` are the areas that differ since they were
 * calculated last; without it all are.
 */
export function calculateDataTables(workbook: Workbook, engine: FormulaEngine, changed?: readonly SheetArea[]): void {
  for (const { key } of workbook.content.sheets) {
    const sheet = workbook.sheet(key)!
    for (const area of sheet.arrays.values()) {
      if (!area.isDataTable) continue
      const number = sheet.cells.formula(area.top, area.left)
      if (number <= 0 || workbook.formulas.get(number).kind !== 'dataTable') continue
      const inputs = readDataTable(workbook.formulas.get(number).source)
      if (!(inputs.row || inputs.column) || (changed && !isReached(engine, key, area, changed))) continue
      calculateTable(workbook, engine, sheet, area, inputs)
      // What reads its results has new ones before the trials of the next table, which are taken back.
      engine.calculate()
    }
  }
}

/** Whether something changed that the formulas or values around a table read. */
function isReached(engine: FormulaEngine, sheet: number, area: Area, changed: readonly SheetArea[]): boolean {
  const seen = new Set<string>()
  const waiting: SheetArea[] = [
    { sheet, top: area.top - 1, bottom: area.top - 1, left: area.left - 1, right: area.right },
    { sheet, top: area.top, bottom: area.bottom, left: area.left - 1, right: area.left - 1 },
  ]
  for (let one = waiting.pop(); one; one = waiting.pop()) {
    const { top, left, bottom, right } = one
    const key = `${one.sheet} ${top} ${left} ${bottom} ${right}`
    if (seen.has(key)) continue
    seen.add(key)
    if (changed.some((other) => other.sheet === one.sheet && intersection(one, other))) return true
    // Far chains are calculated rather than followed to their end.
    if (seen.size > 2000 || (bottom - top + 1) * (right - left + 1) > 2000) return true
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        waiting.push(...engine.precedents({ sheet: one.sheet, row, column }))
      }
    }
  }
  return false
}

function calculateTable(
  workbook: Workbook,
  engine: FormulaEngine,
  { key, cells }: Sheet,
  { top, left, bottom, right }: Area,
  inputs: DataTableInputs,
): void {
  const place = (text: string): CellPlace => {
    const area = parseArea(text)!
    return { sheet: key, row: area.top, column: area.left }
  }
  const targets = [inputs.row, inputs.column].flatMap((text) => (text ? [place(text)] : []))
  const results: Scalar[][] = []
  const trial = new Trial(workbook, engine)
  try {
    for (let row = top; row <= bottom; row++) {
      const line: Scalar[] = []
      for (let column = left; column <= right; column++) {
        const values = [
          ...(inputs.row ? [cells.value(top - 1, column)] : []),
          ...(inputs.column ? [cells.value(row, left - 1)] : []),
        ]
        // With one input the formulas stand where the other one's values would.
        const formula = {
          sheet: key,
          row: inputs.row && !inputs.column ? row : top - 1,
          column: inputs.column && !inputs.row ? column : left - 1,
        }
        if (trial.count >= MOST_CALCULATIONS) return
        line.push(trial.results(targets, values, [formula])[0]!)
      }
      results.push(line)
    }
  } finally {
    trial.end()
  }
  const own = workbook.edit(key).cells
  results.forEach((line, row) =>
    line.forEach((value, column) => {
      own.setResult(top + row, left + column, value ?? 0)
      workbook.dirty.add(key, top + row, left + column)
    }),
  )
}
