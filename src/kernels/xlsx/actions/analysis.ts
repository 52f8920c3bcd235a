/*
 * Carries out what-if and solver actions on a sheet: seeking a goal, keeping and applying
 * scenarios, laying out data tables, and storing and solving solver models. A search is a
 * generator that tries values through a `Trial`, so it can be stepped from outside or run to its
 * end in one go by `finish`. Handlers that search take the solution carried by the action if there
 * is one and search only without it. Either way the values are then written to the sheet as
 * ordinary cell input, and the workbook is calculated before the resulting cell is read back.
 */
import type {
  CellInput,
  CellValue,
  SolverModel,
  SpreadsheetAction,
  SpreadsheetActionOf,
} from '@/spreadsheet/session/model'
import { dataTableSource } from '../analysis/data-tables'
import { type Search, seekGoal } from '../analysis/goal-seek'
import { solve, type SolverRule } from '../analysis/solver'
import { Trial } from '../analysis/trial'
import type { CellPlace } from '../calculation'
import { areaName, cellName } from '../package/references'
import { cellValueOf } from '../records/cell-records'
import { type Area, LAST_COLUMN, LAST_ROW, type Scalar, type Sheet } from '../store'
import { fillArray, ownNumberFormat, writeCell, writeFormula, writeStyle, writeValue } from './cell-input'
import { type ActionContext, type ActionHandlers, areaOf, cellOf } from './context'
import { findObject } from './objects'

/** What a search found: values by address. */
export type Solution = Readonly<Record<string, CellValue>>

/**
 * Wall-clock limit for a search that `solver.solve` runs itself. Goal seek passes no step to
 * `finish`, so this limit doesn't apply to it.
 */
const MOST_MILLISECONDS = 10_000

export const analysisHandlers: ActionHandlers = {
  'whatIf.goalSeek'(action, context) {
    const { sheet: reference, setCell, changingCell } = action.options
    const solution = action.solution ?? finish(searchFor(action, context)!)
    // Only the first value counts, and it goes to `changingCell` whatever address the solution has
    // for it. An empty solution clears the cell with null.
    const [value] = Object.values(solution)
    const sheet = context.edit(reference)
    writeSolution(context, sheet, { [changingCell]: value ?? null })
    // The formula in `setCell` has to see the new input before its value is read for the result.
    context.calculate()
    const { row, column } = cellOf(setCell)
    return {
      count: 1,
      result: { value: value ?? null, result: cellValueOf(context.sheet(reference).cells.value(row, column)) },
    }
  },

  'whatIf.scenario.create'({ sheet: reference, name, values }, context) {
    const sheet = context.edit(reference)
    // Addresses are parsed and written again in one form, so that two spellings of a cell become
    // the same key. `Object.fromEntries` below then keeps the later value, but the limits count
    // the entries before that merging.
    const entries = Object.entries(values).map(([address, value]) => {
      const { row, column } = cellOf(address)
      return [cellName(row, column), value] as const
    })
    if (!entries.length) throw new Error('A scenario needs at least one cell')
    // Other programs refuse workbooks with more.
    if (entries.length > 32) throw new Error('A scenario changes at most 32 cells')
    const scenarios = sheet.settings.scenarios ?? []
    // A name that differs only in case means the same scenario. It is replaced at its place in the
    // list and keeps its id, so references to that id still hold, and it isn't reported as
    // created.
    const old = scenarios.find((one) => one.name.toLowerCase() === name.toLowerCase())
    const scenario = { ...old, id: old?.id ?? context.newId('scenario'), name, values: Object.fromEntries(entries) }
    context.set(sheet, {
      scenarios: old ? scenarios.map((one) => (one === old ? scenario : one)) : [...scenarios, scenario],
    })
    if (!old) context.created.add(scenario.id)
    return 1
  },

  'whatIf.scenario.apply'({ sheet: reference, scenario: id }, context) {
    const sheet = context.edit(reference)
    const { values } = findObject(sheet.settings.scenarios ?? [], id, 'Scenario')
    writeSolution(context, sheet, values)
    return Object.keys(values).length
  },

  'whatIf.scenario.delete'({ sheet: reference, scenario: id }, context) {
    const sheet = context.edit(reference)
    const scenario = findObject(sheet.settings.scenarios ?? [], id, 'Scenario')
    const left = sheet.settings.scenarios!.filter((one) => one !== scenario)
    // The last deletion leaves undefined rather than an empty list, which is why readers fall back
    // to `[]`.
    context.set(sheet, { scenarios: left.length ? left : undefined })
    context.deleted.add(scenario.id)
    return 1
  },

  'whatIf.dataTable.create'({ options }, context) {
    const { sheet: reference, formulaCell, destination, rowInputCell, columnInputCell } = options
    // Values without their input cell are ignored, so the lengths below also tell which directions
    // the table has.
    const rowValues = rowInputCell ? (options.rowValues ?? []) : []
    const columnValues = columnInputCell ? (options.columnValues ?? []) : []
    if (!rowValues.length && !columnValues.length) throw new Error('A data table needs an input cell and values for it')
    if ((rowInputCell && !rowValues.length) || (columnInputCell && !columnValues.length)) {
      throw new Error('Each input cell of a data table needs values')
    }
    const sheet = context.edit(reference)
    const { row, column } = cellOf(destination)
    // `row` and `column` are the table's top left corner, and `bottom` and `right` are inclusive.
    // With only a column input and 3 values at row 4, column 2, `bottom` is 7 and `right` is 3:
    // the missing direction still takes one line for the results.
    const bottom = row + Math.max(1, columnValues.length)
    const right = column + Math.max(1, rowValues.length)
    if (bottom > LAST_ROW || right > LAST_COLUMN) throw new Error('The data table would go beyond the sheet')
    const inputs = {
      ...(rowInputCell ? { row: nameOf(rowInputCell) } : {}),
      ...(columnInputCell ? { column: nameOf(columnInputCell) } : {}),
    }
    const formula = cellOf(formulaCell)
    // Where the table expects its formula. With two inputs that is the corner itself; with only a
    // column input it is one cell to the right, above the results, and with only a row input one
    // cell down, to their left.
    const first = {
      row: rowInputCell && !columnInputCell ? row + 1 : row,
      column: columnInputCell && !rowInputCell ? column + 1 : column,
    }
    const results = { top: row + 1, left: column + 1, bottom, right }
    for (const place of [formula, ...Object.values(inputs).map(cellOf)]) {
      const isCovered = place.row >= row && place.row <= bottom && place.column >= column && place.column <= right
      // The formula may lie inside the table only where the table wants it anyway. Input cells may
      // not lie inside at all, as the writes below would overwrite them.
      if (isCovered && (place !== formula || place.row !== first.row || place.column !== first.column)) {
        throw new Error('The data table would cover the cells that it reads')
      }
    }
    const write = (value: CellValue, y: number, x: number) => writeCell(context, sheet, y, x, { value } as CellInput)
    rowValues.forEach((value, index) => write(value, row, column + 1 + index))
    columnValues.forEach((value, index) => write(value, row + 1 + index, column))
    // A formula elsewhere is reached by a plain reference, so the original cell stays as it is.
    // One that is already in place needs nothing, and a reference there would point to itself.
    if (formula.row !== first.row || formula.column !== first.column) {
      writeFormula(context, sheet, first.row, first.column, `=${cellName(formula.row, formula.column)}`)
    }
    // Empties the result cells before the array that fills them is laid over the area.
    for (let y = results.top; y <= bottom; y++) {
      for (let x = results.left; x <= right; x++) writeValue(context, sheet, y, x, null)
    }
    const number = context.workbook.formulas.add({
      source: dataTableSource(inputs),
      row: results.top,
      column: results.left,
      kind: 'dataTable',
    })
    fillArray(context, sheet, { ...results, dynamic: false, isDataTable: true }, number)
    // Formats come last. Results and the formula's cell look like the formula, while the values
    // along the top and the left look like the input cells they stand in for.
    const corner = { top: first.row, left: first.column, bottom: first.row, right: first.column }
    showLike(context, sheet, formula, corner)
    showLike(context, sheet, formula, results)
    if (rowInputCell) showLike(context, sheet, cellOf(rowInputCell), { ...results, top: row, bottom: row })
    if (columnInputCell) showLike(context, sheet, cellOf(columnInputCell), { ...results, left: column, right: column })
    return { count: (bottom - row) * (right - column), result: { range: areaName(results) } }
  },

  'solver.model.set'({ model }, context) {
    const { workbook } = context
    const sheet = context.sheet(model.sheet)
    const models = workbook.content.solverModels ?? []
    const old = models.find(({ id }) => id === model.id)
    // Constraints are stored as a list even when none are given, because `searchSolution` loops
    // over them without a check. The sheet is stored by its key, whatever kind of reference the
    // action used.
    const next = {
      ...model,
      constraints: model.constraints ?? [],
      id: model.id ?? context.newId('solver'),
      sheet: `sheet-${sheet.key}`,
    }
    workbook.change({ solverModels: old ? models.map((one) => (one === old ? next : one)) : [...models, next] })
    if (!old) context.created.add(next.id)
    return 1
  },

  'solver.solve'(action, context) {
    // Refuses before any search starts, so a shared workbook only ever gets values that came with
    // the action.
    if (context.isShared && !action.solution) throw new Error('Co-authoring needs the solution with the action')
    let iterations = 0
    const started = Date.now()
    const solution =
      action.solution ??
      finish(searchFor(action, context)!, () => {
        // Counts the search's pauses and checks the time at each one, so a single long step isn't
        // cut short. `iterations` stays 0 when the action brings its solution.
        iterations++
        if (Date.now() - started > MOST_MILLISECONDS) throw new Error('The search takes too long')
      })
    const model = modelOf(context, action.model)
    const sheet = context.edit(model.sheet)
    writeSolution(context, sheet, solution)
    context.calculate()
    const { row, column } = cellOf(model.objectiveCell)
    const objective = cellValueOf(context.sheet(model.sheet).cells.value(row, column))
    return { count: Object.keys(solution).length, result: { objective, values: solution, iterations } }
  },
}

/** The search that an action needs before it can be carried out; nothing for one that has its solution or needs none. */
export function searchFor(action: SpreadsheetAction, context: ActionContext): Search<Solution> | undefined {
  if (action.type === 'whatIf.goalSeek' && !action.solution) return searchGoal(action, context)
  if (action.type === 'solver.solve' && !action.solution) return searchSolution(modelOf(context, action.model), context)
  return undefined
}

/**
 * Runs a search to its end and returns its result. `step` is called after each pause but not after
 * the last result, and may throw to stop the search.
 */
function finish<T>(search: Search<T>, step?: () => void): T {
  for (;;) {
    const { done, value } = search.next()
    if (done) return value as T
    try {
      step?.()
    } catch (error) {
      // Lets the search put everything back.
      search.return(undefined as never)
      // `return` above runs the `finally` blocks of the generator, which end its trial, before the
      // error goes on to the caller.
      throw error
    }
  }
}

/**
 * Writes plain values through `writeCell`, as scenarios, goal seek and the solver all do. It
 * doesn't calculate; callers that read results afterwards must do that.
 */
function writeSolution(context: ActionContext, sheet: Sheet, values: Solution): void {
  for (const [address, value] of Object.entries(values)) {
    const { row, column } = cellOf(address)
    writeCell(context, sheet, row, column, { value })
  }
}

const nameOf = (address: string) => {
  const { row, column } = cellOf(address)
  return cellName(row, column)
}

/**
 * Empty cells count as 0 and booleans as 1 or 0. Everything else, such as text, gives undefined,
 * which callers treat as no usable number.
 */
const numberOf = (value: Scalar | undefined) =>
  typeof value === 'number' ? value : value === null ? 0 : typeof value === 'boolean' ? Number(value) : undefined

function* searchGoal({ options }: SpreadsheetActionOf<'whatIf.goalSeek'>, context: ActionContext): Search<Solution> {
  // Start values and formulas must be up to date before the trial begins.
  context.calculate()
  const sheet = context.sheet(options.sheet)
  const place = (address: string): CellPlace => ({ sheet: sheet.key, ...cellOf(address) })
  const [target, input] = [place(options.setCell), place(options.changingCell)]
  // Only a positive formula number passes for the target, whereas any number other than 0 rules
  // out the changing cell below.
  if (sheet.cells.formula(target.row, target.column) <= 0) throw new Error(`${options.setCell} must hold a formula`)
  if (sheet.cells.formula(input.row, input.column))
    throw new Error(`${options.changingCell} must hold a value, not a formula`)
  const start = numberOf(sheet.cells.value(input.row, input.column))
  if (start === undefined) throw new Error(`${options.changingCell} must hold a number`)
  const trial = new Trial(context.workbook, context.engine)
  try {
    const evaluate = (value: number) => numberOf(trial.results([input], [value], [target])[0])
    return { [cellName(input.row, input.column)]: yield* seekGoal(evaluate, start, options.targetValue) }
  } finally {
    // Runs when the search ends, fails or is stopped through `return`, so a trial is never left
    // open.
    trial.end()
  }
}

/**
 * Accepts an id or a name; the first model in the list that matches either one wins.
 */
function modelOf({ workbook }: ActionContext, id: string): SolverModel {
  const model = workbook.content.solverModels?.find((one) => one.id === id || one.name === id)
  if (!model) throw new Error(`Solver model not found: ${id}`)
  return model
}

function* searchSolution(model: SolverModel, context: ActionContext): Search<Solution> {
  context.calculate()
  const sheet = context.sheet(model.sheet)
  const cellsOf = (text: string): CellPlace[] => {
    const { top, left, bottom, right } = areaOf(text)
    // The limit holds for each text by itself, before its places are listed: 2000 cells in a
    // column pass, 2001 don't.
    if ((bottom - top + 1) * (right - left + 1) > 2000) throw new Error(`Too many cells: ${text}`)
    const places: CellPlace[] = []
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) places.push({ sheet: sheet.key, row, column })
    }
    return places
  }
  const { changingCells } = model
  const texts = typeof changingCells === 'string' ? changingCells.split(/[,;]/) : changingCells
  const inputs = texts.flatMap(cellsOf)
  if (!inputs.length) throw new Error('The solver needs cells that it may change')
  const keyOf = ({ row, column }: CellPlace) => cellName(row, column)
  // Maps a cell's name to its position in `inputs`. Solver values, `whole` and `binary` all use
  // these positions.
  const variables = new Map(inputs.map((place, index) => [keyOf(place), index]))
  for (const { row, column } of inputs) {
    if (sheet.cells.formula(row, column)) throw new Error(`${cellName(row, column)} must hold a value, not a formula`)
  }
  const [objective] = cellsOf(model.objectiveCell)
  if (sheet.cells.formula(objective!.row, objective!.column) <= 0) {
    throw new Error(`${model.objectiveCell} must hold a formula`)
  }

  // Everything that a trial must read back, with the objective at index 0. Rules refer to their
  // cells by index in this list, so entries may only be added at the end.
  const outputs: CellPlace[] = [objective!]
  const whole = new Set<number>()
  const binary = new Set<number>()
  const rules: SolverRule[] = []
  for (const { cell, operator, value } of model.constraints) {
    const compared = cellsOf(cell)
    // These constrain the variable itself rather than a calculated value, so they only work on
    // changing cells and add no rule.
    if (operator === 'int' || operator === 'bin') {
      for (const place of compared) {
        const index = variables.get(keyOf(place))
        if (index === undefined) throw new Error(`${keyOf(place)} isn’t among the changing cells`)
        ;(operator === 'int' ? whole : binary).add(index)
      }
      continue
    }
    // Blank text is excluded because `Number` would turn it into 0. Text such as "10" is a
    // constant, and other text is read as cells.
    const isNumber =
      typeof value === 'number' || (typeof value === 'string' && value.trim() !== '' && !Number.isNaN(Number(value)))
    const limits = isNumber || value === undefined ? [] : cellsOf(String(value))
    if (!isNumber && limits.length !== 1 && limits.length !== compared.length) {
      throw new Error(`A constraint compares ${cell} with as many cells or with one value`)
    }
    compared.forEach((place, index) => {
      const left = outputs.push(place) - 1
      // A single limit serves every compared cell; otherwise they pair up in order. For two cells
      // against one limit, `outputs` holds objective, first cell, limit, second cell, limit, and
      // the rules are 1 against 2 and 3 against 4. Against a constant, the rules have left sides 1
      // and 2.
      const limit = limits[limits.length === 1 ? 0 : index]
      const right = limit ? outputs.push(limit) - 1 : { constant: Number(value ?? 0) }
      rules.push({ operator, left, right })
    })
  }
  const trial = new Trial(context.workbook, context.engine)
  try {
    // Changing cells without a number start at 0 here, whereas goal seek refuses them.
    const found = yield* solve({
      start: inputs.map(({ row, column }) => numberOf(sheet.cells.value(row, column)) ?? 0),
      evaluate(values) {
        const results = trial.results(inputs, values, outputs).map(numberOf)
        // One output without a number makes the whole attempt unusable, so the solver gets
        // undefined instead of a partial list.
        return results.includes(undefined) ? undefined : (results as number[])
      },
      objective: model.objective === 'value' ? { value: model.targetValue ?? 0 } : model.objective,
      rules,
      nonNegative: model.nonNegative ?? false,
      whole,
      binary,
    })
    return Object.fromEntries(found.map((value, index) => [keyOf(inputs[index]!), value]))
  } finally {
    trial.end()
  }
}

/** Numbers look like the cell that they were or are for, such as percentages, unless their cells have a format. */
function showLike(context: ActionContext, sheet: Sheet, like: { row: number; column: number }, area: Area): void {
  // Without a format of its own, the model cell has nothing to pass on and the area stays
  // untouched.
  const numberFormat = ownNumberFormat(context, sheet, like.row, like.column)
  if (!numberFormat) return
  for (let { top: row } = area; row <= area.bottom; row++) {
    for (let { left: column } = area; column <= area.right; column++) {
      if (!ownNumberFormat(context, sheet, row, column)) writeStyle(context, sheet, row, column, { numberFormat })
    }
  }
}
