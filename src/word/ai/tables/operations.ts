/*
 * Applies one step (filter, sort, derive, group, join, append or transpose) to a dataset and
 * returns a new one, leaving the input unchanged. `applyTableStep` picks the function by `op`;
 * each checks its columns, sources and shape before it builds rows. Steps that drop, reorder or
 * multiply rows end in `guardMergedRows`, which keeps merged regions whole. Calculated cells carry
 * the merged origins of the cells they came from, and the budget passed in is spent along the way.
 */
import {
  type CellOrigin,
  compareTypedValues,
  type DatasetCell,
  type DatasetRow,
  type TableBudget,
  type TableColumn,
  type TableDataset,
  type TypedValue,
  typeOfValue,
  valueText,
} from './dataset'
import { BoundedDecimal } from './decimal'
import { evaluateTableExpression } from './expression'
import type { SortKey, TableStep } from './steps'
import { invalidTable, tableError } from './table-error'

type Sources = Readonly<Record<string, TableDataset>>
type Step<Op extends TableStep['op']> = Extract<TableStep, { readonly op: Op }>

function requireColumn({ columns }: TableDataset, key: string): TableColumn {
  const column = columns.find((one) => one.key === key)
  if (column) return column
  throw tableError('TargetNotFound', `Unknown column: ${key}`)
}

function requireFlatRows({ rows }: TableDataset): void {
  if (!rows.some(({ parent }) => parent)) return
  const message = 'This operation requires flat rows; explicitly flatten the hierarchy first.'
  throw tableError('UnsafeReplacement', message)
}

function requireUnmerged({ merges }: TableDataset): void {
  if (merges?.length) throw tableError('UnsafeReplacement', 'This operation requires a table without merged cells.')
}

function requireSource(sources: Sources, name: string): TableDataset {
  // The own-property test stops a name such as "constructor" from finding something inherited.
  const source = Object.hasOwn(sources, name) ? sources[name] : undefined
  if (source) return source
  throw tableError('TargetNotFound', `Unknown table source: ${name}`)
}

/** The same data with other rows. Rows that share a merged cell stay together or go together. */
function guardMergedRows(dataset: TableDataset, rows: readonly DatasetRow[]): TableDataset {
  // Row positions in the new order. A region survives only if its rows are still neighbours in
  // their old order: if its first row now stands at 5, the second must stand at 6. A region whose
  // rows are all gone is dropped, and one that lost only some throws.
  const places = new Map(rows.map(({ key }, index) => [key, index]))
  const merges = (dataset.merges ?? []).filter((region) => {
    const kept = region.rows.filter((key) => places.has(key))
    if (kept.length === 0) return false
    if (kept.length < region.rows.length) {
      throw tableError('UnsafeReplacement', 'Operation cuts through a merged row region.', { rows: region.rows })
    }
    const first = places.get(region.rows[0]!)!
    if (region.rows.some((key, index) => places.get(key) !== first + index)) {
      const message = 'Operation separates or reverses a merged row region.'
      throw tableError('UnsafeReplacement', message, { rows: region.rows })
    }
    return true
  })
  // Taken out first so that the result has no `merges` at all, not an empty list, when no region
  // is left.
  const { merges: _, ...rest } = dataset
  return { ...rest, rows, ...(merges.length > 0 && { merges }) }
}

function mergeOrigins(cells: readonly (DatasetCell | undefined)[], budget: TableBudget): CellOrigin[] {
  const origins = new Map<string, CellOrigin>()
  for (const cell of cells) {
    for (const origin of cell?.origins ?? []) {
      budget.spend()
      // The JSON text serves as identity, so equal origins from several cells count once, at the
      // place of the first. Budget is spent on repeats too, but the lineage limit counts distinct
      // origins.
      origins.set(JSON.stringify(origin), origin)
      if (origins.size > budget.limits.maxOrigins) throw tableError('LimitExceeded', 'Lineage budget exceeded.')
    }
  }
  return [...origins.values()]
}

const cellOf = (value: TypedValue, origins: readonly CellOrigin[] = []): DatasetCell => ({
  value,
  display: valueText(value),
  origins,
})

const columnSet = ({ columns }: TableDataset) => new Set(columns.map(({ key }) => key))

/**
 * Returns a new list and refuses an existing key, so a step cannot silently overwrite a column.
 */
function addColumn({ columns }: TableDataset, column: TableColumn): TableColumn[] {
  if (!columns.some(({ key }) => key === column.key)) return [...columns, column]
  throw tableError('AmbiguousTarget', 'Duplicate column key.', { key: column.key })
}

/**
 * Works in three passes: find the rows that match, widen that set through the hierarchy, then
 * build the result in the original order. A null predicate counts as no match.
 */
function filter(dataset: TableDataset, step: Step<'filter'>, budget: TableBudget): TableDataset {
  const context = { budget, columns: columnSet(dataset) }
  const byKey = new Map(dataset.rows.map((row) => [row.key, row]))
  const matches = new Set<string>()
  for (const row of dataset.rows) {
    const value = evaluateTableExpression(step.predicate, row, context)
    if (value !== null && typeof value !== 'boolean') {
      throw invalidTable('A filter predicate must give true, false or null.', { row: row.key, value })
    }
    if (value) matches.add(row.key)
  }
  const kept = new Set(matches)
  for (const row of dataset.rows) {
    // Climbs from each row to its top ancestor. With A > B > C, a match on C keeps B and A under
    // `retainAncestors`, and a match on A keeps B and C under `matchSubtree`. Both test `matches`,
    // not the growing `kept`; otherwise a retained ancestor would pull in its other descendants.
    for (let at = row.parent; at; at = byKey.get(at)?.parent) {
      budget.spend()
      if (step.retainAncestors && matches.has(row.key)) kept.add(at)
      if (step.matchSubtree && matches.has(at)) kept.add(row.key)
    }
  }
  const rows = dataset.rows.flatMap((row): DatasetRow[] => {
    if (!kept.has(row.key)) return []
    // A kept row whose direct parent was dropped becomes a top row, as its `parent` would point to
    // a row that no longer exists.
    if (!row.parent || kept.has(row.parent)) return [row]
    const { parent: _, ...top } = row
    return [top]
  })
  return guardMergedRows(dataset, rows)
}

/**
 * The first key that tells the rows apart decides. A result of 0 leaves them in their earlier
 * order, because `toSorted` is stable.
 */
function compareSortRows(a: DatasetRow, b: DatasetRow, keys: readonly SortKey[], budget: TableBudget): number {
  budget.spend()
  for (const { column, direction, nulls, order } of keys) {
    const [first, second] = [a.cells[column]?.value ?? null, b.cells[column]?.value ?? null]
    if (first === null && second === null) continue
    // Returns before the direction is applied, so `nulls` means the same place in ascending and
    // descending order.
    if (first === null || second === null) return (first === null) === (nulls === 'first') ? -1 : 1
    let result: number
    if (order?.length) {
      budget.spend(2 * order.length)
      // Ranks by position in the given list, and unlisted values share the rank after the last.
      // With the order [b, a], b is 0, a is 1 and c is 2; `desc` turns this round, so unlisted
      // values then come first.
      const rank = (value: TypedValue) => {
        const place = order.findIndex((one) => compareTypedValues(one, value) === 0)
        return place < 0 ? order.length : place
      }
      result = rank(first) - rank(second)
    } else result = compareTypedValues(first, second)
    if (result !== 0) return direction === 'desc' ? -result : result
  }
  return 0
}

function sort(dataset: TableDataset, { keys, scope }: Step<'sort'>, budget: TableBudget): TableDataset {
  for (const { column } of keys) requireColumn(dataset, column)
  const sorted = (rows: readonly DatasetRow[]) => rows.toSorted((a, b) => compareSortRows(a, b, keys, budget))
  if (scope === 'flat') {
    requireFlatRows(dataset)
    return guardMergedRows(dataset, sorted(dataset.rows))
  }
  // Groups the rows by parent, with top rows under undefined. Siblings are then sorted among
  // themselves and each row is followed at once by its own subtree, so sorting never moves a child
  // away from its parent.
  const children = new Map<string | undefined, DatasetRow[]>()
  for (const row of dataset.rows) children.set(row.parent, [...(children.get(row.parent) ?? []), row])
  const rows: DatasetRow[] = []
  const place = (parent: string | undefined) => {
    for (const row of sorted(children.get(parent) ?? [])) {
      rows.push(row)
      place(row.key)
    }
  }
  place(undefined)
  return guardMergedRows(dataset, rows)
}

function derive(
  dataset: TableDataset,
  step: Step<'derive'>,
  inputs: readonly string[],
  budget: TableBudget,
): TableDataset {
  const { column, expression, scale, rounding } = step
  // Holds only the columns that existed before, so the expression cannot read the column it is
  // defining.
  const context = { budget, columns: columnSet(dataset) }
  return {
    ...dataset,
    columns: addColumn(dataset, column),
    rows: dataset.rows.map((row) => {
      let value = evaluateTableExpression(expression, row, context)
      // Rounds decimals only; null, text and error values pass unchanged.
      if (scale !== undefined && typeOfValue(value) === 'decimal') {
        value = { decimal: BoundedDecimal.parse(valueText(value)).quantize(scale, rounding).toString() }
      }
      // Origins come from all of `inputs`, whichever branch of the expression gave the value.
      const origins = mergeOrigins(
        inputs.map((key) => row.cells[key]),
        budget,
      )
      return { ...row, cells: { ...row.cells, [column.key]: cellOf(value, origins) } }
    }),
  }
}

/**
 * Nulls are left out first. `count` returns before errors are looked for, so it counts error
 * cells; the other functions return the first error, or null when nothing is left. A sum over no
 * values is thus null, not 0.
 */
function aggregate(fn: 'sum' | 'count' | 'min' | 'max', cells: readonly (DatasetCell | undefined)[]): TypedValue {
  const values = cells.map((cell) => cell?.value ?? null).filter((value) => value !== null)
  if (fn === 'count') return { decimal: String(values.length) }
  const error = values.find((value) => typeOfValue(value) === 'error')
  if (error !== undefined || values.length === 0) return error ?? null
  if (fn === 'sum') {
    if (values.some((value) => typeOfValue(value) !== 'decimal')) throw invalidTable('sum requires a decimal column.')
    const total = values.reduce<BoundedDecimal>(
      (sum, value) => sum.add(BoundedDecimal.parse(valueText(value))),
      new BoundedDecimal(0n, 0),
    )
    return { decimal: total.toString() }
  }
  const wanted = fn === 'min' ? -1 : 1
  // A value replaces the best only when strictly beyond it, so the earliest of equal values stays,
  // with its own notation.
  return values.reduce((best, value) => (compareTypedValues(value, best) === wanted ? value : best))
}

/**
 * Makes one row per distinct combination of the `by` values, in order of first appearance. A
 * dataset without rows gives no groups.
 */
function group(dataset: TableDataset, { by, aggregates = [] }: Step<'group'>, budget: TableBudget): TableDataset {
  requireFlatRows(dataset)
  requireUnmerged(dataset)
  const columns = by.map((key) => requireColumn(dataset, key))
  const groups = new Map<string, DatasetRow[]>()
  for (const row of dataset.rows) {
    budget.spend(by.length)
    // Compares values by their JSON text after `comparable`, so 1.50 and 1.5 land in one group.
    // Nulls form a group of their own.
    const name = JSON.stringify(by.map((key) => comparable(row.cells[key]!.value)))
    groups.set(name, [...(groups.get(name) ?? []), row])
  }
  let all: TableDataset = { ...dataset, columns }
  for (const { column, source } of aggregates) {
    if (source !== undefined) requireColumn(dataset, source)
    // Adding to the growing list catches a clash with a `by` column as well as one between two
    // aggregates.
    all = { ...all, columns: addColumn(all, column) }
  }
  const rows = [...groups.values()].map((members, index): DatasetRow => {
    const named = by.map((key) => {
      const cells = members.map((row) => row.cells[key]!)
      // Shows the first member's value and display, but carries the origins of all members.
      return [key, { ...cells[0]!, origins: mergeOrigins(cells, budget) }] as const
    })
    const told = aggregates.map(({ column, fn, source }) => {
      const cells = source === undefined ? [] : members.map((row) => row.cells[source]!)
      // `count` without a source counts rows; with a source it counts that column's values that
      // are not null.
      const value = source === undefined && fn === 'count' ? { decimal: String(members.length) } : aggregate(fn, cells)
      return [column.key, cellOf(value, mergeOrigins(cells, budget))] as const
    })
    return { key: `g${index}`, kind: 'group', cells: Object.fromEntries([...named, ...told]) }
  })
  return { ...all, rows }
}

/** Equal for values that compare as equal, such as 1.50 and 1.5. */
function comparable(value: TypedValue): unknown {
  if (typeOfValue(value) !== 'decimal') return value
  const text = valueText(value)
  // "1.50" becomes "1.5" and "2.00" becomes "2", while "100" has no point and keeps its zeros. The
  // wrapping object keeps the decimal 1 apart from the text "1" once both are JSON.
  return { decimal: text.includes('.') ? text.replace(/\.?0+$/, '') : text }
}

/**
 * Indexes the source rows by key, then looks up each row of the dataset, so the left order is
 * kept. A `full` join puts the unmatched source rows at the end.
 */
function join(dataset: TableDataset, step: Step<'join'>, sources: Sources, budget: TableBudget): TableDataset {
  const { how, keys, prefix, duplicates } = step
  const source = requireSource(sources, step.source)
  requireFlatRows(dataset)
  requireFlatRows(source)
  for (const { left, right } of keys) {
    if (requireColumn(dataset, left).type === requireColumn(source, right).type) continue
    throw invalidTable('Values have incompatible types.', { left, right })
  }
  // The right key columns are not added, since their values already stand in the left ones. The
  // others get the prefix, so `total` under the prefix `x` becomes `x_total`.
  const joined = new Set(keys.map(({ right }) => right))
  const added = source.columns.filter(({ key }) => !joined.has(key))
  const nameOf = (key: string) => `${prefix}_${key}`
  let all = dataset
  for (const column of added) all = { ...all, columns: addColumn(all, { ...column, key: nameOf(column.key) }) }

  const keyOf = (row: DatasetRow, side: 'left' | 'right') => {
    budget.spend(keys.length)
    const values = keys.map((pair) => row.cells[pair[side]]?.value ?? null)
    // A null or an error in any key column means no match, not even with another null. Such a
    // source row is left out of the index, yet a `full` join still lists it.
    const canMatch = values.every((value) => value !== null && typeOfValue(value) !== 'error')
    return canMatch ? JSON.stringify(values.map(comparable)) : undefined
  }
  const matches = new Map<string, DatasetRow[]>()
  for (const row of source.rows) {
    const name = keyOf(row, 'right')
    if (name !== undefined) matches.set(name, [...(matches.get(name) ?? []), row])
  }
  const withRight = (left: Readonly<Record<string, DatasetCell>>, right: DatasetRow | undefined) => ({
    ...left,
    ...Object.fromEntries(added.map(({ key }) => [nameOf(key), right?.cells[key] ?? cellOf(null)])),
  })
  const used = new Set<DatasetRow>()
  const rows = dataset.rows.flatMap((row): DatasetRow[] => {
    const name = keyOf(row, 'left')
    const found = name === undefined ? [] : (matches.get(name) ?? [])
    // Refuses several source rows for one left row. Several left rows may still share one source
    // row.
    if (found.length > 1 && duplicates === 'error') {
      throw tableError('AmbiguousTarget', 'Several source rows match one row.', { row: row.key })
    }
    for (const right of found) used.add(right)
    if (found.length === 0) return how === 'inner' ? [] : [{ ...row, cells: withRight(row.cells, undefined) }]
    // The first keeps the row's own key, and with it the looks of its cells.
    return found.map((right, index) => ({
      ...row,
      ...(index > 0 && { key: `${row.key}.${index}` }),
      cells: withRight(row.cells, right),
    }))
  })
  const rest = how === 'full' ? source.rows.filter((row) => !used.has(row)) : []
  const only = rest.map((row): DatasetRow => {
    // Fills the left key columns from the source row, so an unmatched source row still shows its
    // key; the remaining left columns are null.
    const shared = new Map(keys.map(({ left, right }) => [left, row.cells[right]!]))
    const left = Object.fromEntries(dataset.columns.map(({ key }) => [key, shared.get(key) ?? cellOf(null)]))
    return { key: `${prefix}.${row.key}`, cells: withRight(left, row) }
  })
  // Multiplied rows can split a region: if r1 and r2 are merged and r1 matches twice, r1.1 comes
  // between them and the join is refused.
  return guardMergedRows(all, [...rows, ...only])
}

/**
 * Puts the source rows after the existing ones, whose order and merges therefore need no check.
 * Only the source has to be flat.
 */
function append(dataset: TableDataset, { source: name, columns }: Step<'append'>, sources: Sources): TableDataset {
  const source = requireSource(sources, name)
  requireFlatRows(source)
  // Maps each target column to the source column that fills it. A target may appear once, but one
  // source column may fill several targets.
  const from = new Map<string, string>()
  for (const { left, right } of columns) {
    if (requireColumn(dataset, left).type !== requireColumn(source, right).type) {
      throw invalidTable('Values have incompatible types.', { left, right })
    }
    if (from.has(left)) throw tableError('AmbiguousTarget', 'A column is mapped twice.', { column: left })
    from.set(left, right)
  }
  const rows = source.rows.map((row): DatasetRow => {
    const cells = dataset.columns.map(({ key }) => [key, row.cells[from.get(key) ?? ''] ?? cellOf(null)] as const)
    // The source name in front separates these keys from the table's own.
    return { key: `${name}.${row.key}`, ...(row.kind && { kind: row.kind }), cells: Object.fromEntries(cells) }
  })
  return { ...dataset, rows: [...dataset.rows, ...rows] }
}

/**
 * Row keys become column keys and the other way round. With columns name, q1, q2 and rows r1, r2,
 * the header column name gives the columns `labelColumn`, r1, r2 and the rows q1, q2.
 */
function transpose(dataset: TableDataset, step: Step<'transpose'>): TableDataset {
  const { labelColumn, headerColumn, mixedTypes, merges } = step
  requireFlatRows(dataset)
  if (merges === 'error') requireUnmerged(dataset)
  requireColumn(dataset, headerColumn)
  const turned = dataset.columns.filter(({ key }) => key !== headerColumn)
  const types = new Set(turned.map(({ type }) => type))
  if (types.size > 1 && mixedTypes === 'error') throw invalidTable('The columns hold values of different types.')
  // A turned column mixes what used to be separate columns, so it keeps a type only if they all
  // shared one. Otherwise it is text, and `asText` converts the values but leaves nulls, displays
  // and origins alone.
  const type = types.size === 1 ? [...types][0]! : 'string'
  const asText = (cell: DatasetCell): DatasetCell =>
    types.size === 1 || cell.value === null ? cell : { ...cell, value: valueText(cell.value) }
  const columns: TableColumn[] = [
    { key: labelColumn, type: 'string', label: requireColumn(dataset, headerColumn).label },
    ...dataset.rows.map((row): TableColumn => ({
      key: row.key,
      type,
      label: (row.cells[headerColumn]?.display ?? '').slice(0, 1000),
    })),
  ]
  // Regions name the old rows, which are now columns, so merges are dropped when the step does not
  // refuse them.
  const { merges: _, ...rest } = dataset
  return {
    ...rest,
    columns,
    rows: turned.map((column): DatasetRow => ({
      key: column.key,
      cells: Object.fromEntries([
        [labelColumn, cellOf(column.label)],
        ...dataset.rows.map((row) => [row.key, asText(row.cells[column.key]!)] as const),
      ]),
    })),
  }
}

/** What a step makes of a table's data. `inputs` are the columns that a derived one reads. */
export function applyTableStep(
  dataset: TableDataset,
  step: TableStep,
  sources: Sources,
  budget: TableBudget,
  inputs: readonly string[],
): TableDataset {
  // There is no default case: under strict null checks, an operation added to `TableStep` fails to
  // compile here until it is handled.
  switch (step.op) {
    case 'filter':
      return filter(dataset, step, budget)
    case 'sort':
      return sort(dataset, step, budget)
    case 'derive':
      return derive(dataset, step, inputs, budget)
    case 'group':
      return group(dataset, step, budget)
    case 'join':
      return join(dataset, step, sources, budget)
    case 'append':
      return append(dataset, step, sources)
    case 'transpose':
      return transpose(dataset, step)
  }
}
