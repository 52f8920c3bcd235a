import {
  type AutoFilter,
  type ChartRecord,
  type ConditionalFormat,
  type FilterCriteria,
  filtersOf,
  type PivotTableRecord,
  type SolverModel,
} from '@/spreadsheet/session/model'
import { movedDataTable } from '../analysis/data-tables'
import type { AdjustedFormula, CellPlace, FormulaEngine, ReferenceChange } from '../calculation'
import type { Steps } from '@/kernels/frame'
import { withMove } from '../cell-moves'
import { findSourceRange, sourceText } from '../objects/chart-series'
import { areaName, cellName, columnName, parseArea } from '../package/references'
import { changedArea } from '../formula'
import { closedUp, spreadOut } from '../intervals'
import {
  type Area,
  contains,
  intersection,
  LAST_COLUMN,
  LAST_ROW,
  PAGE_ROWS,
  type Sheet,
  type SheetArea,
  type SheetTable,
  WHOLE_SHEET,
  type Workbook,
} from '../store'
import type { ActionContext } from './context'
import { filterRows } from './filters'
import { mapFormulas, mapPoints, withRanges } from './rules'

/** Where a cell of the changed sheet stood before, on the same sheet unless another one is given. */
export type FormerPlace = (row: number, column: number) => readonly [row: number, column: number, sheet?: number]

/**
 * Lets everything that refers to cells follow a change of the workbook's shape, after the cells themselves have moved:
 * formulas, names, rules, charts, links and the rest.
 */
export function* followChange(
  context: ActionContext,
  change: ReferenceChange,
  changedSheet: number,
  former: FormerPlace,
): Steps<void> {
  const { workbook } = context
  workbook.change({ moves: withMove(workbook.content.moves, change, context.token) })
  const rearranged = 'axis' in change && rearrangedCells(change)
  if (rearranged) workbook.dirty.addArea(changedSheet, rearranged)
  for (const { key } of workbook.content.sheets) {
    yield* followFormulas(context, key, change, key === changedSheet ? former : undefined)
    followLinks(context, key, change)
    yield* followSettings(context, key, change)
  }
  context.engine.follow(workbook.content.sheets.map(({ key }) => ({ sheet: key, ...WHOLE_SHEET })))
  followNames(context, change)
  const { solverModels: models } = workbook.content
  const solverModels = models?.flatMap((model) => followModel(model, change) ?? [])
  if (models?.some((model, index) => model !== solverModels![index])) workbook.change({ solverModels })
  dropLooseSlicers(context)
}

function followNames({ workbook, engine }: ActionContext, change: ReferenceChange): void {
  const { names } = workbook.content
  let isChanged = false
  const next = names.map((name) => {
    const place = { sheet: name.sheet ?? workbook.content.sheets[0]!.key, row: 0, column: 0 }
    // A name for several cells may stand for a whole list.
    const { formula } = engine.adjustSource(name.source, place, change, place, name.source.includes(':'))
    if (formula === name.source) return name
    isChanged = true
    return { ...name, source: formula }
  })
  if (isChanged) workbook.change({ names: next })
}

/** The model goes with the cell whose result it is about. */
function followModel(model: SolverModel, change: ReferenceChange): SolverModel | undefined {
  const key = Number(/^sheet-(\d+)$/.exec(model.sheet)?.[1] ?? -1)
  const range = (text: string) => (parseArea(text.trim()) ? followRange(text.trim(), change, key) : text)
  const objectiveCell = range(model.objectiveCell)
  if (objectiveCell === undefined) return undefined
  const { changingCells: cells } = model
  const inputs = (typeof cells === 'string' ? cells.split(/[,;]/) : cells).flatMap((text) => range(text) ?? [])
  return same(model, {
    objectiveCell,
    changingCells: typeof cells === 'string' ? inputs.join(',') : inputs,
    constraints: model.constraints.flatMap((one) => {
      const [cell, value] = [range(one.cell), typeof one.value === 'string' ? range(one.value) : one.value]
      if (cell === undefined || (value === undefined && one.value !== undefined)) return []
      return [{ ...one, cell, ...(value !== undefined && { value }) }]
    }),
  })
}

/** Lets what one sheet says follow a change of names alone. */
export function* followOnSheet(context: ActionContext, key: number, change: ReferenceChange): Steps<void> {
  yield* followFormulas(context, key, change, undefined)
  yield* followSettings(context, key, change)
  context.engine.follow([{ sheet: key, ...WHOLE_SHEET }])
}

/** Charts of all rows of a table draw the rows that it takes in, and formulas, names and choices read those, too. */
export function growWithTable(context: ActionContext, change: Extract<ReferenceChange, { type: 'growTable' }>): void {
  const { workbook, engine } = context
  const { area, headerRows } = change
  const { sheet: key } = area
  const sourceOn = (sheet: number) => (text: string) =>
    engine.adjustSource(text, { sheet, row: LAST_ROW, column: 0 }, change).formula
  for (const sheet of workbook.content.sheets) {
    const { charts: before } = sheet.settings
    const source = sourceOn(sheet.key)
    const charts = before.map((chart) => (chart.seriesIn === 'rows' ? chart : withSources(chart, source)))
    if (charts.some((chart, index) => chart !== before[index])) context.set(workbook.sheet(sheet.key)!, { charts })
  }
  // What reads the only row may be about that row.
  if (area.top + headerRows === area.bottom) return
  for (const sheet of workbook.content.sheets) {
    const { dataValidations: rules } = sheet.settings
    const choices = sourceOn(sheet.key)
    const next = rules.map((rule) => (rule.type === 'list' ? same(rule, mapFormulas(rule, choices)) : rule))
    if (next.some((rule, index) => rule !== rules[index]))
      context.set(workbook.sheet(sheet.key)!, { dataValidations: next })
  }
  followNames(context, change)
  const edited = workbook.edit(key)
  const tables = edited.tables.map((table) =>
    withFormulas(table, (text) => engine.adjustSource(text, { sheet: key, ...firstCell(table) }, change).formula),
  )
  if (tables.some((table, index) => table !== edited.tables[index])) edited.tables = tables
  followReaders(context, { ...area, top: area.bottom }, change)
}

/** Formulas and names that read the output of a pivot table go on reading the same part of it. */
export function followOutput(context: ActionContext, change: Extract<ReferenceChange, { type: 'fitOutput' }>): void {
  followNames(context, change)
  followReaders(context, change.area, change)
}

function followReaders({ workbook, engine }: ActionContext, area: SheetArea, change: ReferenceChange): void {
  for (const reader of engine.dependents(area, Infinity)) {
    const { sheet, row, column } = reader
    const number = workbook.sheet(sheet)!.cells.formula(row, column)
    const { formula } = engine.adjust(number, reader, reader, change)
    if (formula === number) continue
    workbook.edit(sheet).cells.setFormula(row, column, formula)
    workbook.dirty.add(sheet, row, column)
  }
}

function withSources(chart: ChartRecord, source: (text: string) => string): ChartRecord {
  const series = chart.series.map((one) =>
    same(one, {
      valuesSource: source(one.valuesSource),
      ...(one.nameSource ? { nameSource: source(one.nameSource) } : {}),
      ...(one.categoriesSource ? { categoriesSource: source(one.categoriesSource) } : {}),
      ...(one.xValuesSource ? { xValuesSource: source(one.xValuesSource) } : {}),
      ...(one.bubbleSizesSource ? { bubbleSizesSource: source(one.bubbleSizesSource) } : {}),
    }),
  )
  const followed = same(chart, { ...(chart.sourceRange ? { sourceRange: source(chart.sourceRange) } : {}), series })
  return followed === chart ? chart : withoutLostSeries(followed)
}

/** Cells that came in among those of a chart may be none of its own: its range says what it draws, or nothing. */
function withOwnRange(workbook: Workbook, chart: ChartRecord): ChartRecord {
  const { sourceRange: _, seriesIn: _in, firstRowAsHeaders: _row, firstColumnAsCategories: _column, ...drawn } = chart
  return { ...drawn, ...findSourceRange(workbook, chart) }
}

/** Series go with the cells of their values, unless the chart would be left without any. */
function withoutLostSeries(chart: ChartRecord): ChartRecord {
  const { series, look } = chart
  const isLeft = series.map(({ valuesSource }) => !valuesSource.includes('#REF!'))
  if (!isLeft.includes(false) || !isLeft.includes(true)) return chart
  const looks = look?.series.length === series.length ? look.series.filter((_, index) => isLeft[index]) : look?.series
  return {
    ...chart,
    series: series.filter((_, index) => isLeft[index]),
    ...(look && looks && { look: { ...look, series: looks } }),
  }
}

/** The record with some of it changed, or itself when nothing is. */
const same = <T extends object>(record: T, changed: Partial<T>): T =>
  JSON.stringify({ ...record, ...changed }) === JSON.stringify(record) ? record : { ...record, ...changed }

/**
 * Cells that other ones stand in after rows or columns came, went or changed places: formulas that read them along with
 * others have new results, though their ranges may be called as before. Of deleted ones it is where the gap closed. Where only
 * some cells are pushed aside, ranges that also read cells beside them stay, so that all behind them counts.
 */
function rearrangedCells(change: AxisChange): Area {
  const { axis } = change
  const [first, end] = rearrangedLines(change)
  const last = isWholeAxis(change) ? end : Infinity
  const { from = 0, to = Infinity } = 'from' in change ? change : {}
  return axis === 'row'
    ? { top: Math.min(first, LAST_ROW), bottom: Math.min(last, LAST_ROW), left: from, right: Math.min(to, LAST_COLUMN) }
    : {
        left: Math.min(first, LAST_COLUMN),
        right: Math.min(last, LAST_COLUMN),
        top: from,
        bottom: Math.min(to, LAST_ROW),
      }
}

function rearrangedLines(change: AxisChange): readonly [number, number] {
  if (change.type === 'reorder') {
    const { index, count, destination } = change
    return [Math.min(index, destination), Math.max(index, destination) + count - 1]
  }
  const { type, intervals } = change
  const [first, last] = [intervals[0]!, intervals.at(-1)!]
  return [first.index, type === 'delete' ? last.index - last.before : last.index + last.count - 1]
}

/**
 * A source that stands for all cells of some areas, written for the first of them, as it reads for their first cell after
 * a change. The first cell may go, or part from the others, so it is taken from one that keeps what it refers to.
 */
export function followSource(
  engine: FormulaEngine,
  source: string,
  sheet: number,
  areas: readonly Area[],
  change: ReferenceChange,
  showsLists = false,
): string {
  const [first] = areas
  const next = areas.flatMap((area) => followArea(area, change, sheet) ?? [])[0]
  const adjusted = (text: string, place: CellPlace) =>
    engine.adjustSource(text, place, change, place, showsLists).formula
  if (!first || !next) return adjusted(source, { sheet, row: 0, column: 0 })
  const [before, after] = [first, next].map(({ top, left }) => ({ sheet, row: top, column: left })) as [
    CellPlace,
    CellPlace,
  ]
  const unmoved = engine.translate(source, before, after)
  const corners = areas.flatMap(({ top, left, bottom, right }) => [
    { sheet, row: top, column: left },
    { sheet, row: bottom, column: right },
  ])
  let found: string | undefined
  for (const corner of corners) {
    const { row, column } = corner
    const place = followArea({ top: row, bottom: row, left: column, right: column }, change, sheet)
    if (!place) continue
    const own = adjusted(engine.translate(source, before, corner), corner)
    const text = engine.translate(own, { sheet, row: place.top, column: place.left }, after)
    if (text === unmoved) return text
    if (found === undefined || (found.includes('#REF!') && !text.includes('#REF!'))) found = text
  }
  return found ?? unmoved
}

/** Slicers go with the last of their pivot tables. */
export function dropLooseSlicers(context: ActionContext): void {
  const { sheets } = context.workbook.content
  if (!sheets.some(({ settings }) => settings.slicers.length)) return
  const tables = new Set(sheets.flatMap(({ settings }) => settings.pivotTables.map(({ id }) => id)))
  for (const sheet of sheets) {
    const slicers = sheet.settings.slicers.flatMap((slicer) => {
      const { otherPivotTables = [], ...own } = slicer
      const [pivotTable, ...others] = [own.pivotTable, ...otherPivotTables].filter((id) => tables.has(id))
      if (!pivotTable) return []
      if (others.length === otherPivotTables.length) return [slicer]
      return [{ ...own, pivotTable, ...(others.length ? { otherPivotTables: others } : {}) }]
    })
    if (
      slicers.some((slicer, at) => slicer !== sheet.settings.slicers[at]) ||
      slicers.length < sheet.settings.slicers.length
    )
      context.set(sheet, { slicers })
  }
}

/** Output and source of a pivot table move with their cells; it goes with all of its output. */
function followPivot(table: PivotTableRecord, change: ReferenceChange, key: number): PivotTableRecord | undefined {
  if (change.type === 'renameTable' || change.type === 'renameName') {
    const isMeant = table.source.name?.toLowerCase() === change.from.toLowerCase() && change.from !== change.to
    return isMeant ? { ...table, source: { ...table.source, name: change.to } } : table
  }
  const output = table.outputRange ? parseArea(table.outputRange) : undefined
  const moved = output && followArea(output, change, key)
  if (output && !moved) return undefined
  const { source } = table
  const area = source.range ? parseArea(source.range) : undefined
  const origin = Number(/^sheet-(\d+)$/.exec(source.sheetId ?? '')?.[1] ?? -1)
  const read = area && followArea(area, change, origin)
  if (moved === output && read === area) return table
  const { range: _, ...rest } = source
  return {
    ...table,
    source: read ? { ...source, range: areaName(read) } : rest,
    ...(moved
      ? {
          outputRange: areaName(moved),
          destination: { ...table.destination, address: cellName(moved.top, moved.left) },
        }
      : {}),
  }
}

/**
 * A pivot table over a list reads the rows that join it, as the list's sum and its charts do. `source` follows a reference to
 * what the table read `before`.
 */
function withWholeList(
  { content }: Workbook,
  table: PivotTableRecord,
  source: (text: string) => string,
  before: PivotTableRecord,
): PivotTableRecord {
  const { range, name, sheetId } = before.source
  const sheet = content.sheets.find(({ key }) => `sheet-${key}` === sheetId)
  const area = range && name === undefined ? parseArea(range) : undefined
  const now = parseArea(table.source.range ?? '')
  if (!sheet || !area || !now) return table
  const text = source(sourceText(sheet, area))
  const list = parseArea(text.slice(text.lastIndexOf('!') + 1))
  if (list?.top !== now.top || list.bottom <= now.bottom) return table
  return { ...table, source: { ...table.source, range: areaName({ ...now, bottom: list.bottom }) } }
}

/** Changes that mean the same for a formula wherever in a table it stands, or on the rest of the sheet. */
const ABOUT_NAMES: ReadonlySet<ReferenceChange['type']> = new Set([
  'renameSheet',
  'moveSheet',
  'deleteSheet',
  'deleteLink',
  'renameTable',
  'cutTable',
  'deleteTable',
  'renameName',
])

function* followFormulas(
  context: ActionContext,
  key: number,
  change: ReferenceChange,
  former: FormerPlace | undefined,
): Steps<void> {
  const { workbook, engine } = context
  const { blocks } = workbook.sheet(key)!.cells
  // When whole columns move, or something has another name, all cells of a column that share a formula share the next one too.
  const isWholeColumn = 'axis' in change && change.axis === 'column' && !('from' in change) && !('whole' in change)
  const isAboutNames = ABOUT_NAMES.has(change.type)
  const { tables } = workbook.sheet(key)!
  const deleted = change.type === 'deleteTable' ? tableRows(workbook, change.name) : undefined
  /** Within a table, columns are named without it. What reads its own row of one can't do so above and below. */
  const shareOf = (number: number, row: number, column: number) => {
    if (!isAboutNames) return number
    const isInRows = deleted !== undefined && row >= deleted.first && row <= deleted.last
    return number + 2 ** 32 * (2 * tables.findIndex(({ area }) => contains(area, row, column)) + Number(isInRows))
  }
  const columns: (Map<number, AdjustedFormula<number>> | undefined)[] = []
  for (let index = 0; index < blocks.length; index++) {
    if (index % 16 === 0) yield index / blocks.length
    const pages = blocks[index]?.pages ?? []
    for (let column = 0; column < pages.length; column++) {
      const formulas = pages[column]?.formulas
      if (!formulas) continue
      const known = isWholeColumn || isAboutNames ? (columns[column] ??= new Map()) : undefined
      for (let offset = 0; offset < formulas.length; offset++) {
        const number = formulas[offset]!
        if (number <= 0) continue
        const row = index * PAGE_ROWS + offset
        const own = workbook.formulas.get(number)
        if (own.kind === 'dataTable') {
          const source = movedDataTable(own.source, (cell) => followArea(cell, change, key))
          if (source === own.source) continue
          workbook.edit(key).cells.setFormula(row, column, workbook.formulas.add({ ...own, source, row, column }))
          continue
        }
        const [oldRow, oldColumn, oldSheet = key] = former ? former(row, column) : [row, column]
        const before = { sheet: oldSheet, row: oldRow, column: oldColumn }
        const share = shareOf(number, row, column)
        let adjusted = known?.get(share)
        if (!adjusted) {
          adjusted = engine.adjust(number, before, { sheet: key, row, column }, change)
          if (!adjusted.isOwn) known?.set(share, adjusted)
        }
        const { formula, isChanged } = adjusted
        if (formula !== number) workbook.edit(key).cells.setFormula(row, column, formula)
        if (isChanged) workbook.dirty.add(key, row, column)
      }
    }
  }
}

/** The rows of a table between its headings and its totals. */
function tableRows({ content }: Workbook, name: string) {
  const table = content.sheets.flatMap(({ tables }) => tables).find((one) => one.name === name)
  return table && { first: table.area.top + table.headerRows, last: table.area.bottom - table.totalsRows }
}

/** Links to places in the workbook. Those whose place is gone stay as they are. */
function followLinks({ workbook, engine }: ActionContext, key: number, change: ReferenceChange): void {
  const { blocks } = workbook.sheet(key)!.cells
  blocks.forEach((block, index) =>
    block?.pages.forEach((page, column) =>
      page?.extras?.forEach((extras, offset) => {
        const { hyperlink } = extras
        if (!hyperlink?.location) return
        // Files write sheet names with blanks also without quotes.
        const source = hyperlink.location.replace(/^#/, '').replace(/^([^'!]+)!/, "'$1'!")
        const { formula } = engine.adjustSource(source, { sheet: key, row: 0, column: 0 }, change)
        if (formula === source || formula.includes('#REF!')) return
        const next = { ...extras, hyperlink: { ...hyperlink, location: formula } }
        workbook.edit(key).cells.setExtras(index * PAGE_ROWS + offset, column, next)
      }),
    ),
  )
}

/** Where the cells of a rule stand that left its others with their rows or columns, unless they have come among `others`. */
function takenAlong(
  ranges: readonly string[],
  placed: readonly string[],
  others: readonly string[],
  change: ReferenceChange,
  key: number,
): string[] {
  if (change.type !== 'reorder' || change.sheet !== key) return []
  const { axis, index, count, destination } = change
  const [first, last] = axis === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const)
  const taken = [...placed, ...others].flatMap((text) => parseArea(text) ?? [])
  return ranges.flatMap((text) => {
    const area = parseArea(text)
    if (!area || area[last] < index || area[first] >= index + count) return []
    const moved = {
      ...area,
      [first]: Math.max(area[first], index) - index + destination,
      [last]: Math.min(area[last], index + count - 1) - index + destination,
    }
    return taken.some((one) => intersection(one, moved)) ? [] : areaName(moved)
  })
}

/** What a change makes of an area; undefined when nothing is left of it on its sheet. */
export function followArea<T extends Area>(area: T, change: ReferenceChange, sheet: number): T | undefined {
  const next = changedArea({ ...area, sheet }, change)
  if (next?.sheet !== sheet) return undefined
  const { top, left, bottom, right } = next
  return top === area.top && left === area.left && bottom === area.bottom && right === area.right
    ? area
    : { ...area, top, left, bottom, right }
}

/** The same for the name of a cell or an area. */
function followRange(text: string, change: ReferenceChange, sheet: number): string | undefined {
  const area = parseArea(text)
  const moved = area && followArea(area, change, sheet)
  return moved && areaName(moved)
}

export type AxisChange = Extract<ReferenceChange, { axis: unknown }>

/** Where rows or columns stand after a change; undefined when none is left. */
export function followStretch(first: number, last: number, change: AxisChange): readonly [number, number] | undefined {
  const isRow = change.axis === 'row'
  const area = isRow ? { top: first, bottom: last, left: 0, right: 0 } : { top: 0, bottom: 0, left: first, right: last }
  const next = followArea(area, change, change.sheet)
  return next && (isRow ? [next.top, next.bottom] : [next.left, next.right])
}

/** Where a row or column stands after a block of them was moved. */
export function reorderedIndex(
  one: number,
  { index, count, destination }: Extract<AxisChange, { type: 'reorder' }>,
): number {
  if (one >= index && one < index + count) return one - index + destination
  const without = one >= index + count ? one - count : one
  return without >= destination ? without + count : without
}

function* followSettings(context: ActionContext, key: number, change: ReferenceChange): Steps<void> {
  const { workbook, engine } = context
  const sheet = workbook.sheet(key)!
  const { settings } = sheet
  const next: Record<string, unknown> = {}
  const range = (text: string) => followRange(text, change, key)
  const place = { sheet: key, row: 0, column: 0 }
  const source = (text: string) => engine.adjustSource(text, place, change).formula
  const ofLists = (text: string) => engine.adjustSource(text, place, change, place, true).formula
  const update = <T>(
    name: keyof Sheet['settings'],
    list: readonly T[] | undefined,
    map: (item: T, index: number) => T | undefined,
  ) => {
    if (!list?.length) return
    const mapped = list.map(map)
    if (mapped.some((item, index) => item !== list[index])) next[name] = mapped.filter((item) => item !== undefined)
  }
  /** Keeps the record when nothing in it changed. */
  for (const name of ['dataValidations', 'conditionalFormatting'] as const) {
    const placed = settings[name].map((rule) => rule.ranges.flatMap((text) => range(text) ?? []))
    update(name, settings[name] as readonly ConditionalFormat[], (rule, index) => {
      // Cells have one validation: where they join a list with one, it holds.
      const others = name === 'dataValidations' ? placed.toSpliced(index, 1).flat() : []
      const ranges = placed[index]!
      const areas = rule.ranges.flatMap((text) => parseArea(text) ?? [])
      // What people choose from is a whole list.
      const isChoice = (rule as { type: string }).type === 'list'
      const follow = (text: string) => followSource(engine, text, key, areas, change, isChoice)
      if (!ranges.length) return undefined
      const followed = same(rule, { ranges, ...mapFormulas(rule, follow), ...mapPoints(rule, source) })
      const taken = takenAlong(rule.ranges, ranges, others, change, key)
      return taken.length ? withRanges(context, followed, key, [...ranges, ...taken]) : followed
    })
  }
  update('threadedComments', settings.threadedComments, (comment) => {
    const address = range(comment.address)
    return address === undefined ? undefined : same(comment, { address })
  })
  update('scenarios', settings.scenarios, (scenario) => {
    const values = Object.entries(scenario.values).flatMap(([address, value]) => {
      const cell = range(address)
      return cell === undefined ? [] : [[cell, value] as const]
    })
    return values.length ? same(scenario, { values: Object.fromEntries(values) }) : undefined
  })
  for (const name of ['printArea', 'ignoredNumberAsText', 'openAreas'] as const) update(name, settings[name], range)
  if (settings.keptAreas) {
    const { protectedRanges, ignoredErrors } = settings.keptAreas
    const follow = (places: readonly string[]) => places.flatMap((text) => range(text) ?? [])
    const kept = same(settings.keptAreas, {
      protectedRanges: protectedRanges.map(follow),
      ignoredErrors: ignoredErrors.map(follow),
    })
    if (kept !== settings.keptAreas) next.keptAreas = kept
  }
  for (const name of ['scenarios', 'printArea', 'ignoredNumberAsText', 'openAreas'] as const) {
    if ((next[name] as readonly unknown[] | undefined)?.length === 0) next[name] = undefined
  }
  if (settings.autoFilter) {
    const filter = followFilter(settings.autoFilter, change, key)
    if (filter !== settings.autoFilter) next.autoFilter = filter
  }
  update('otherFilters', settings.otherFilters, (filter) => followFilter(filter, change, key))
  update('charts', settings.charts, (chart) => {
    const followed = withSources(chart, chart.seriesIn === 'rows' ? source : ofLists)
    const isRearranged = 'axis' in change || change.type === 'move'
    return same(followed !== chart && isRearranged ? withOwnRange(workbook, followed) : followed, {
      anchor: followAnchor(chart.anchor, change, key),
    })
  })
  update('drawings', settings.drawings, (drawing) =>
    same(drawing, { anchor: followAnchor(drawing.anchor, change, key) }),
  )
  update('slicers', settings.slicers, (slicer) => same(slicer, { anchor: followAnchor(slicer.anchor, change, key) }))
  update('pivotTables', settings.pivotTables, (table) => {
    const followed = followPivot(table, change, key)
    return followed && withWholeList(workbook, followed, ofLists, table)
  })
  update('sparklineGroups', settings.sparklineGroups, (group) => {
    const sparklines = group.sparklines.flatMap((line) => {
      const location = line.location.split(' ').flatMap((cell) => range(cell) ?? [])
      return location.length ? [{ source: source(line.source), location: location.join(' ') }] : []
    })
    return sparklines.length ? same(group, { sparklines }) : undefined
  })
  if ('axis' in change && change.sheet === key && !('from' in change && change.from !== undefined)) {
    const isRow = change.axis === 'row'
    const breaks = isRow ? 'rowPageBreaks' : 'columnPageBreaks'
    update(breaks, settings[breaks], (index) => {
      return followStretch(index, index, change)?.[0]
    })
    if (next[breaks]) next[breaks] = [...new Set(next[breaks] as number[])].sort((one, other) => one - other)
    const frozen = isRow ? 'frozenRows' : 'frozenColumns'
    const count = settings[frozen]
    if (count && change.type !== 'reorder') {
      const { type, intervals } = change
      const left = type === 'insert' ? spreadOut(count - 1, intervals) + 1 : closedUp(count, intervals)
      if (left !== count) next[frozen] = left
    }
    const titles = isRow ? 'printTitleRows' : 'printTitleColumns'
    const area = settings[titles] ? parseArea(settings[titles]) : undefined
    const moved = area && followArea(area, change, key)
    if (area && !moved) next[titles] = undefined
    else if (moved) {
      const text = isRow
        ? `$${moved.top + 1}:$${moved.bottom + 1}`
        : `$${columnName(moved.left)}:$${columnName(moved.right)}`
      if (text !== settings[titles]) next[titles] = text
    }
  }
  if (Object.keys(next).length) context.set(sheet, next)
  // Whoever moves rows or columns takes their tables along.
  if (!('axis' in change) || change.sheet !== key) {
    const tables = sheet.tables.map((table) =>
      withFormulas(
        table,
        (formula) => engine.adjustSource(formula, { sheet: key, ...firstCell(table) }, change).formula,
      ),
    )
    if (tables.some((table, index) => table !== sheet.tables[index])) workbook.edit(key).tables = tables
  }
  // Criteria that went with their column hide nothing any more, and shifted cells stand in other rows.
  const criteria = (filters: readonly AutoFilter[]) =>
    filters.reduce((sum, { columns }) => sum + Object.keys(columns).length, 0)
  const filtered = criteria(filtersOf(settings))
  const left = criteria(filtersOf({ ...settings, ...next }))
  const isOther = 'autoFilter' in next || 'otherFilters' in next
  // Rows may have moved out of a filter's reach.
  const isMoved = change.type === 'reorder' && change.axis === 'row' && change.sheet === key
  if (filtered && (isMoved || (isOther && (left < filtered || !isWholeAxis(change))))) yield* filterRows(context, sheet)

  // Whoever moves cells takes their merges along.
  if (change.type === 'move') return
  const merges = sheet.merges.map((merge) => followArea(merge, change, key))
  if (merges.some((merge, index) => merge !== sheet.merges[index])) {
    workbook.edit(key).merges = merges.filter(
      (merge) => merge !== undefined && (merge.top !== merge.bottom || merge.left !== merge.right),
    ) as Area[]
  }
}

const firstCell = ({ area, headerRows }: SheetTable) => ({ row: area.top + headerRows, column: area.left })

/** The table with the formulas of its columns changed, or itself when none changes. */
export function withFormulas(table: SheetTable, change: (formula: string, offset: number) => string): SheetTable {
  const columns = table.columns.map((column, offset) => {
    const { calculatedFormula: formula } = column
    const next = formula === undefined ? undefined : change(formula, offset)
    return next === formula ? column : { ...column, calculatedFormula: next }
  })
  return columns.some((column, offset) => column !== table.columns[offset]) ? { ...table, columns } : table
}

/** Whether whole rows or columns come, go or change places. */
const isWholeAxis = (change: ReferenceChange): change is AxisChange =>
  'axis' in change && !('from' in change && change.from !== undefined)

/** A filter's criteria stay with their columns. */
function followFilter(filter: AutoFilter, change: ReferenceChange, key: number): AutoFilter | undefined {
  const area = parseArea(filter.range)
  const moved = area && followArea(area, change, key)
  if (!moved) return undefined
  // A filter goes with the row of its buttons.
  const header = filter.hasHeader === false ? undefined : { ...area, bottom: area.top }
  if (header && change.type === 'delete' && !followArea(header, change, key)) return undefined
  if (!isWholeAxis(change) || change.axis === 'row' || change.sheet !== key) {
    const columns = isWholeAxis(change) && change.sheet === key ? mapHidden(filter.columns, change) : filter.columns
    return moved === area && columns === filter.columns ? filter : { ...filter, range: areaName(moved), columns }
  }
  const columns: Record<string, FilterCriteria> = {}
  for (const [offset, criteria] of Object.entries(filter.columns)) {
    const column = area.left + Number(offset)
    const place = followStretch(column, column, change)?.[0]
    if (place !== undefined && place >= moved.left && place <= moved.right) columns[place - moved.left] = criteria
  }
  const next = { ...filter, range: areaName(moved), columns }
  return JSON.stringify(next) === JSON.stringify(filter) ? filter : next
}

/** What only a file's program can filter by goes on hiding the same rows. */
function mapHidden(columns: AutoFilter['columns'], change: AxisChange): AutoFilter['columns'] {
  if (!Object.values(columns).some(({ foreign }) => foreign)) return columns
  return Object.fromEntries(
    Object.entries(columns).map(([offset, criteria]) => {
      const { foreign } = criteria
      const hiddenRows = foreign?.hiddenRows.flatMap((row) => followStretch(row, row, change)?.[0] ?? [])
      return [offset, hiddenRows ? { ...criteria, foreign: { ...foreign, hiddenRows } } : criteria]
    }),
  )
}

function followAnchor<T extends { readonly row: number; readonly column: number }>(
  anchor: T,
  change: ReferenceChange,
  sheet: number,
): T {
  if (!('axis' in change) || change.sheet !== sheet || ('from' in change && change.from !== undefined)) return anchor
  const name = change.axis
  // When the cell below it is gone, it stands where the gap closed.
  const place =
    change.type === 'delete'
      ? closedUp(anchor[name], change.intervals)
      : (followStretch(anchor[name], anchor[name], change)?.[0] ?? anchor[name])
  return place === anchor[name] ? anchor : { ...anchor, [name]: place }
}
