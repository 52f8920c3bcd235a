/*
 * Runs the steps of a plan one after another, each on the output of the one before, and reports
 * what came of it. Steps, input and sources are checked before the first step, and the data again
 * after each one, all datasets against one shared budget. The result adds hashes of input and
 * plan, row counts for each step, and a comparison of the first data with the last.
 */
import {
  canonicalHash,
  cloneTableDataset,
  defaultTableLimits,
  TableBudget,
  type TableDataset,
  type TableLimits,
  validateTableDataset,
} from './dataset'
import { expressionColumns } from './expression'
import { applyTableStep } from './operations'
import { type TableStep, validateTableSteps } from './steps'
import { tableError, TableDatasetError } from './table-error'

export interface TablePlanResult {
  readonly dataset: TableDataset
  readonly sourceHash: string
  readonly planHash: string
  /** For each derived column: what it was worked out from. */
  readonly dependencies: readonly {
    readonly column: string
    readonly inputs: readonly string[]
    readonly stepIndex: number
  }[]
  readonly steps: readonly {
    readonly index: number
    readonly op: TableStep['op']
    readonly inputRows: number
    readonly outputRows: number
  }[]
  readonly changes: TableChanges
}

export interface TableChanges {
  readonly addedRows: readonly string[]
  readonly removedRows: readonly string[]
  readonly addedColumns: readonly string[]
  readonly removedColumns: readonly string[]
  readonly movedRows: number
  readonly changedCells: number
}

/**
 * Rows and columns are matched by key, so a renamed key counts as one removed and one added.
 */
export function compareDatasets(before: TableDataset, after: TableDataset): TableChanges {
  const keys = (items: readonly { readonly key: string }[]) => items.map(({ key }) => key)
  const missing = (items: readonly { readonly key: string }[], others: readonly { readonly key: string }[]) => {
    const known = new Set(keys(others))
    return keys(items).filter((key) => !known.has(key))
  }
  const places = new Map(before.rows.map((row, index) => [row.key, { row, index }]))
  let [movedRows, changedCells] = [0, 0]
  for (const [index, row] of after.rows.entries()) {
    const old = places.get(row.key)
    // Only the index is compared: if the first of three rows goes, the other two count as moved.
    if (old && old.index !== index) movedRows++
    for (const { key } of after.columns) {
      const [was, is] = [old?.row.cells[key], row.cells[key]]
      // A cell without a predecessor counts as changed, so a new column adds one for each row.
      // Cells that are the same object skip the costly hashing. Cells of removed rows or columns
      // are not counted.
      if (!was || (was !== is && canonicalHash(was) !== canonicalHash(is))) changedCells++
    }
  }
  return {
    addedRows: missing(after.rows, before.rows),
    removedRows: missing(before.rows, after.rows),
    addedColumns: missing(after.columns, before.columns),
    removedColumns: missing(before.columns, after.columns),
    movedRows,
    changedCells,
  }
}

/** Runs a plan over a table's data. What is given stays as it is. */
export function runTablePlan(
  input: TableDataset,
  steps: readonly TableStep[],
  sources: Readonly<Record<string, TableDataset>> = {},
  limits: Partial<TableLimits> = {},
): TablePlanResult {
  // Comes first because the code below relies on the form of the steps, such as their length and
  // `op`.
  validateTableSteps(steps)
  const budget = new TableBudget({ ...defaultTableLimits, ...limits })
  validateTableDataset(input, budget)
  if (steps.length > budget.limits.maxSteps) throw tableError('LimitExceeded', 'Table step limit exceeded.')
  // Sources are checked even if no step names them.
  for (const source of Object.values(sources)) validateTableDataset(source, budget)
  const dependencies: TablePlanResult['dependencies'][number][] = []
  const told: TablePlanResult['steps'][number][] = []
  let dataset = input
  for (const [index, step] of steps.entries()) {
    const inputs = step.op === 'derive' ? [...expressionColumns(step.expression)] : []
    // Read before `dataset` is replaced, or it would equal the output count.
    const inputRows = dataset.rows.length
    try {
      dataset = applyTableStep(dataset, step, sources, budget, inputs)
      // Stands inside the try so that a fault in a step's result also carries the index of that
      // step.
      validateTableDataset(dataset, budget)
    } catch (error) {
      // Other errors pass on unchanged; only table faults are made anew, with the same code and
      // details plus `stepIndex`.
      if (!(error instanceof TableDatasetError)) throw error
      throw tableError(error.code, error.message, { ...error.details, stepIndex: index })
    }
    if (step.op === 'derive') dependencies.push({ column: step.column.key, inputs, stepIndex: index })
    told.push({ index, op: step.op, inputRows, outputRows: dataset.rows.length })
  }
  // Sorted by name, so that the order in which sources are given does not change the plan's hash.
  // Names are keys of one object and cannot be equal, so the comparison needs no zero.
  const named = Object.entries(sources)
    .map(([name, source]) => [name, canonicalHash(source)] as const)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  // With no steps `dataset` is still the input object itself, hence the clone for the result.
  return {
    dataset: cloneTableDataset(dataset),
    sourceHash: canonicalHash(input),
    planHash: canonicalHash({ steps, sources: named }),
    dependencies,
    steps: told,
    changes: compareDatasets(input, dataset),
  }
}
