/*
 * Carries out the actions on pivot tables, their charts and their slicers. `withInput` merges an
 * input into a table's record; `build` then lays it out over its source, checks the room, clears
 * the old output and writes cells, rules, record and source data. Updates and refreshes compare
 * the headings of the data that a table was built from with those of its source now, so that
 * renamed columns keep their fields and filters. `choose` turns a slicer's choice into a filter
 * and rebuilds the table. Builds replace records and sheets, so tables have to be looked up again
 * by id afterwards.
 */
import type {
  CellStyle,
  CellValue,
  ChartRecord,
  ObjectAnchor,
  PivotColumn,
  PivotFieldSettings,
  PivotInput,
  PivotPageField,
  PivotTableRecord,
  PivotValueField,
  SlicerRecord,
} from '@/spreadsheet/session/model'
import { finish } from '@/kernels/frame'
import { isEqual } from '@/schema'
import { lookAfterChange, lookOfNewChart } from '../objects/chart-reader'
import { attempt } from '../package/damaged-part'
import { areaName, cellName, parseArea } from '../package/references'
import { buildPivot, builtSource, occupiedAreas } from '../pivots/built-pivot'
import { pivotChartSource } from '../pivots/pivot-charts'
import type { PivotCell, PivotLayout, PivotLine } from '../pivots/pivot-layout'
import { itemKey, itemValue, type PivotSource, readPivotSource, sourceArea } from '../pivots/pivot-source'
import { sharingSlicers } from '../pivots/shared-slicers'
import { type NewNames, newNameOf, renamedColumns, withNewNames } from '../pivots/renamed-columns'
import {
  type Area,
  contains,
  encloses,
  LAST_COLUMN,
  LAST_ROW,
  type Sheet,
  type SheetTable,
  type WorkbookContent,
} from '../store'
import { fitColumnsTo } from './autofit'
import { followOutput } from './follow-change'
import { type ActionContext, type ActionHandlers, areaOf, cellOf } from './context'
import { CHART_GROUND, findObject, freeAnchor, topLayer } from './objects'
import { withRanges } from './rules'
import { moveCells } from './structure'
import { foreignIn, removePivot } from './whole-pivots'

const DEFAULT_STYLE = 'PivotStyleLight16'

export const pivotHandlers: ActionHandlers = {
  'pivot.create'({ sourceSheet, sourceRange, destinationSheet, destinationAddress, options = {} }, context) {
    // The source is read as values, so its formulas have to be up to date first.
    context.calculate()
    const { key } = context.sheet(destinationSheet)
    // Sheet and range are brought into the one form that records use. `tableOver` compares ranges
    // as text and would miss a list if the range were written in another way.
    const source = { sheetId: `sheet-${context.sheet(sourceSheet).key}`, range: areaName(areaOf(sourceRange)) }
    const named = tableOver(context, source)
    const { row, column } = cellOf(destinationAddress)
    // Starts from an empty record and lays the options over it. Name, source and destination are
    // settled above, so they are passed as undefined, which `withInput` drops.
    const table = withInput(
      context,
      {
        id: context.newId('pivot'),
        name: freeName(context, options.name),
        source: named ? { ...source, name: named } : source,
        destination: { sheetId: `sheet-${key}`, address: cellName(row, column) },
        rowFields: [],
        columnFields: [],
        valueFields: [],
        layout: 'compact',
        showRowGrandTotals: true,
        showColumnGrandTotals: true,
        style: DEFAULT_STYLE,
      },
      { ...options, name: undefined, source: undefined, destination: undefined },
    )
    const count = build(context, table)
    context.created.add(table.id)
    // The output range is known only to the stored record, so this goes by id and has to follow
    // the build.
    fitOutput(context, table.id)
    return count
  },

  'pivot.update'({ pivotTable, patch }, context) {
    context.calculate()
    const { sheet, table: known } = findPivot(context, pivotTable)
    refuseUnsupported(known)
    // The layout that people see now, worked out from the data the table was built from and not
    // from the source of today. It is undefined if that data can't be had; formats are then left
    // alone.
    const shown = attempt(() => buildPivot(context.workbook, known, builtSource(context.workbook, known)).layout)
    const before = withShownFormats(context, sheet, known, shown)
    // A table's own name is among the taken ones. The comparison without case lets "sales" become
    // "Sales" without running into itself.
    if (patch.name && patch.name.toLowerCase() !== before.name.toLowerCase()) checkFree(context, patch.name)
    const names = namesSinceBuilt(context, before)
    const table = names.size ? withNewNames(before, names) : before
    const next = withInput(context, table, patch, names)
    // If nothing but the name differs, the cells needn't be built again. Renamed headings make the
    // records differ too, so they lead to a full build.
    if (next.name !== before.name && isEqual({ ...next, name: before.name }, before)) return rename(context, next)
    const source = readPivotSource(context.workbook, next.source)
    // The build clears the cells of `before`. Passing `true` gives up the looks of the output,
    // since another arrangement of fields leaves no parts to match them with.
    const count = build(context, withoutGoneFilters(next, source), before, true, source, shown)
    settleSlicers(context, next, names, source)
    fitOutput(context, table.id)
    return count
  },

  'pivot.refresh'({ pivotTable }, context) {
    context.calculate()
    const { table } = findPivot(context, pivotTable)
    if (table.unsupported) {
      // An update throws for such a table, while a refresh reports it as skipped and counts 0, so
      // that a caller can go on with others.
      return { count: 0, result: { skipped: `${table.name} wasn’t refreshed: ${table.unsupported}` } }
    }
    let count = refresh(context, table)
    // Tables with one slicer are built from the same data.
    for (const id of sharingSlicers(context.workbook.content, table.id)) {
      // Looked up in each round, because the refreshes before it may have replaced sheets and
      // records.
      const { table: other } = findPivot(context, id)
      if (!other.unsupported) count += refresh(context, other)
    }
    return count
  },

  'pivot.delete'({ pivotTable, clearOutput = false }, context) {
    const { sheet, table } = findPivot(context, pivotTable)
    const edited = context.edit(`sheet-${sheet.key}`)
    // The table itself counts as one, and the cells that are cleared are added to it.
    let count = 1
    for (const area of occupiedAreas(table)) {
      if (clearOutput) count += clearArea(context, edited, area)
      // Formulas that ask the table for its data find none any more.
      else context.workbook.dirty.addArea(sheet.key, area)
    }
    removePivot(context, edited, table)
    return count
  },

  'pivot.chart.create'({ pivotTable, options = {} }, context) {
    context.calculate()
    const { sheet, table } = findPivot(context, pivotTable)
    const source = pivotChartSource(context.workbook, table)
    if (!source) throw new Error('The pivot table has no values to draw')
    const edited = context.edit(`sheet-${sheet.key}`)
    const { charts } = edited.settings
    const output = parseArea(table.outputRange!)!
    const beside = { row: output.top, column: output.right + 2 }
    let number = charts.length + 1
    while (charts.some(({ name }) => name === `Chart ${number}`)) number++
    // What comes from the pivot table is spread after the options, so these can't give the chart
    // other data. `pivotTable` ties it to the table, which lets `followObjects` update it after
    // each build.
    const chart: ChartRecord = {
      legend: { visible: true, position: 'right' },
      showDataLabels: false,
      stacked: false,
      smooth: false,
      ...options,
      ...source,
      id: context.newId('chart'),
      layer: topLayer(edited.settings),
      name: options.name ?? `Chart ${number}`,
      type: options.type ?? 'column',
      anchor: freeAnchor(context, edited, { ...beside, width: 480, height: 288 }, options.anchor),
      style: { ...CHART_GROUND, ...options.style },
      pivotTable: table.id,
    }
    const look = lookOfNewChart(chart, context.looks.originalTheme)
    context.set(edited, { charts: [...charts, { ...chart, ...(look && { look }) }] })
    context.created.add(chart.id)
    return 1
  },

  'slicer.create'({ pivotTable, sourceColumn, options = {} }, context) {
    context.calculate()
    const { table: before } = findPivot(context, pivotTable)
    refuseUnsupported(before)
    const source = readPivotSource(context.workbook, before.source)
    const position = source.position(sourceColumn)
    if (position === undefined) throw new Error(`The source has no column "${sourceColumn}"`)
    // The table doesn't know columns that have come since it was refreshed.
    if (builtSource(context.workbook, before).position(sourceColumn) === undefined) refresh(context, before)
    // The refresh may have replaced sheet and record, so both are fetched again before they are
    // used.
    const { sheet, table } = findPivot(context, before.id)
    const column = source.name(position)
    const edited = context.edit(`sheet-${sheet.key}`)
    const { slicers } = edited.settings
    // `||` rather than `??`, because an empty heading needs a title too: the one at position 2
    // becomes "Column 3".
    const header = source.headers[position] || `Column ${position + 1}`
    const name = freeSlicerName(slicerNames(context), options.name ?? header)
    const output = parseArea(table.outputRange!)!
    const beside = { row: output.top, column: output.right + 2 }
    const slicer: SlicerRecord = {
      title: header,
      columns: 1,
      ...options,
      id: context.newId('slicer'),
      name,
      pivotTable: table.id,
      sourceColumn: column,
      selectedItems: options.selectedItems ?? [],
      anchor: freeAnchor(context, edited, { ...beside, width: 192, height: 232 }, options.anchor),
    }
    // Stored before the choice is applied, because the rebuild looks for the table's slicers on
    // the sheets and moves them along if the output grows.
    context.set(edited, { slicers: [...slicers, slicer] })
    context.created.add(slicer.id)
    if (slicer.selectedItems.length) choose(context, table, slicer)
    return 1
  },

  'slicer.update'({ slicer: reference, patch }, context) {
    context.calculate()
    const sheet = context.workbook.content.sheets.find(({ settings }) =>
      settings.slicers.some(({ id, name }) => id === reference || name.toLowerCase() === reference.toLowerCase()),
    )
    if (!sheet) throw new Error(`Slicer not found: ${reference}`)
    const { id, pivotTable, otherPivotTables = [] } = findObject(sheet.settings.slicers, reference, 'Slicer')
    // Tables whose headings have changed are refreshed first. That renames the column in their
    // fields and slicers, so the choice below is looked up under the present heading.
    for (const one of patch.selectedItems ? [pivotTable, ...otherPivotTables] : []) {
      const { table } = findPivot(context, one)
      if (!table.unsupported && namesSinceBuilt(context, table).size) refresh(context, table)
    }
    const edited = context.edit(`sheet-${sheet.key}`)
    // Read again by id, since a refresh above may have given the slicer another `sourceColumn`.
    const slicer = findObject(edited.settings.slicers, id, 'Slicer')
    const { sourceColumn } = slicer
    const next = { ...slicer, ...patch, id, pivotTable, sourceColumn, anchor: { ...slicer.anchor, ...patch.anchor } }
    // A patch without `selectedItems` touches no pivot table. An empty list does, as it takes the
    // filter away.
    for (const one of patch.selectedItems ? [pivotTable, ...otherPivotTables] : []) {
      const { table } = findPivot(context, one)
      refuseUnsupported(table)
      choose(context, table, next)
    }
    // The rebuilds may have stored other slicers in the meantime, so the list is read anew and
    // only this slicer is replaced.
    const slicers = context.sheet(`sheet-${sheet.key}`).settings.slicers.map((one) => (one.id === id ? next : one))
    context.set(context.edit(`sheet-${sheet.key}`), { slicers })
    return 1
  },
}

/** Values have the number format that somebody gave all their cells: it goes with them wherever the table shows them. */
function withShownFormats(
  { looks }: ActionContext,
  sheet: Sheet,
  table: PivotTableRecord,
  layout: PivotLayout | undefined,
): PivotTableRecord {
  const output = parseArea(table.outputRange ?? '')
  if (!layout || !output) return table
  const { cells, columns, headerRows, labelColumns } = layout
  // Finds the one format that all number cells of a value field share. If the layout gives
  // `General` and every cell shows `0.00`, the answer is `0.00`; with `0.00` and `0%` mixed it is
  // undefined. A field without number cells stays usual, so it gets no format either.
  const formatOf = (value: number) => {
    const formats = new Set<string>()
    let isUsual = true
    for (const [row, line] of cells.entries()) {
      if (row < headerRows) continue
      columns.forEach((column, at) => {
        const cell = column.value === value ? line[labelColumns + at] : undefined
        if (typeof cell?.value !== 'number') return
        const style = sheet.cells.style(output.top + row, output.left + labelColumns + at)
        // Style indexes of cells count from 1, and 0 means none, hence the step back by one.
        const { numberFormat = 'General' } = looks.full(style ? style - 1 : 0)
        formats.add(numberFormat)
        isUsual &&= numberFormat === (cell.numberFormat ?? 'General')
      })
    }
    return isUsual || formats.size !== 1 ? undefined : [...formats][0]
  }
  const valueFields = table.valueFields.map((field, value) => {
    const numberFormat = formatOf(value)
    return numberFormat === undefined ? field : { ...field, numberFormat }
  })
  // The same object comes back if nothing was found, so the record stays identical.
  return isEqual(valueFields, table.valueFields) ? table : { ...table, valueFields }
}

/** Another name alone leaves the cells as they are. Charts say in the file to which table they belong. */
function rename(context: ActionContext, table: PivotTableRecord): number {
  // All sheets are searched, because a chart may stand on another sheet than its pivot table.
  for (const { key, settings } of context.workbook.content.sheets) {
    const { pivotTables, charts } = settings
    if (pivotTables.some(({ id }) => id === table.id)) {
      const renamed = pivotTables.map((one) => (one.id === table.id ? table : one))
      context.set(context.edit(`sheet-${key}`), { pivotTables: renamed })
    }
    if (charts.some(({ pivotTable }) => pivotTable === table.id)) {
      // The record holds the table's id and not its name, so its content stays the same. Only the
      // new object shows that the chart is affected.
      const touched = charts.map((chart) => (chart.pivotTable === table.id ? { ...chart } : chart))
      context.set(context.edit(`sheet-${key}`), { charts: touched })
    }
  }
  return 1
}

function refuseUnsupported({ name, unsupported }: PivotTableRecord): void {
  if (unsupported) throw new Error(`${name} can’t be changed here: ${unsupported}`)
}

/** By id, then by name in any letter case. */
export function findPivot(
  context: Pick<ActionContext, 'workbook'>,
  reference: string,
): { readonly sheet: Sheet; readonly table: PivotTableRecord } {
  // The pairs show the state at the time of the call. After a build or refresh, `sheet` and
  // `table` from an earlier call are out of date.
  const all = context.workbook.content.sheets.flatMap((sheet) =>
    sheet.settings.pivotTables.map((table) => ({ sheet, table })),
  )
  const name = reference.toLowerCase()
  const found =
    all.find(({ table }) => table.id === reference) ?? all.find(({ table }) => table.name.toLowerCase() === name)
  if (!found) throw new Error(`PivotTable not found: ${reference}`)
  return found
}

/**
 * Names are gathered in lower case over the whole workbook, as they have to differ there and not
 * only on one sheet.
 */
const namesOf = ({ workbook }: ActionContext) =>
  new Set(workbook.content.sheets.flatMap(({ settings }) => settings.pivotTables.map(({ name }) => name.toLowerCase())))

function checkFree(context: ActionContext, name: string): void {
  if (namesOf(context).has(name.toLowerCase())) throw new Error(`The name "${name}" is taken`)
}

function freeName(context: ActionContext, wish: string | undefined): string {
  // A wish of blanks counts as none. A real one is trimmed and has to be free: it is refused
  // rather than given a number.
  if (wish?.trim()) {
    checkFree(context, wish.trim())
    return wish.trim()
  }
  const taken = namesOf(context)
  // Counts from 1 and so fills gaps: with PivotTable1 and PivotTable3 taken the answer is
  // PivotTable2.
  let number = 1
  while (taken.has(`pivottable${number}`)) number++
  return `PivotTable${number}`
}

/**
 * The pivot tables of a sheet for its copy, with the names of the copied tables, and the slicers that filter them there.
 * Those of the sheet's own data are of the copied data there. Those that can't be built anew leave their cells alone.
 */
export function copyPivots(
  context: ActionContext,
  sheet: Sheet,
  key: number,
  tables: readonly SheetTable[],
): Pick<Sheet['settings'], 'pivotTables' | 'slicers'> & {
  /** The ids of the copies by those of the copied pivot tables. */
  readonly copyIds: ReadonlyMap<string, string>
} {
  const { workbook } = context
  const taken = namesOf(context)
  const sources = new Map(workbook.content.pivotSources)
  const copyIds = new Map<string, string>()
  const pivotTables = sheet.settings.pivotTables.flatMap((table) => {
    if (table.unsupported) return []
    // The kept data comes first; otherwise it is read again, and a failure there only means that
    // this table isn't copied as one.
    const source = sources.get(table.id) ?? attempt(() => builtSource(workbook, table))
    // Without any data the cells alone are copied.
    if (!source) return []
    let number = 1
    while (taken.has(`pivottable${number}`)) number++
    // The copies aren't on any sheet yet, so `namesOf` wouldn't know them. Without this line two
    // copies could get the same name.
    taken.add(`pivottable${number}`)
    const { name: listName, ...from } = table.source
    // Relies on `tables` having the order of `sheet.tables`. An unknown list gives index -1 and so
    // undefined.
    const list = tables[sheet.tables.findIndex((one) => one.name === listName)]
    // The source moves to the new sheet only if it was on the copied one and is a plain range or a
    // list with a copy there. In the other cases the copy goes on reading what the original reads.
    const copy = {
      ...table,
      source:
        from.sheetId === `sheet-${sheet.key}` && (list || listName === undefined)
          ? { ...from, sheetId: `sheet-${key}`, ...(list && { name: list.name }) }
          : table.source,
      id: context.newId('pivot'),
      name: `PivotTable${number}`,
      destination: { ...table.destination, sheetId: `sheet-${key}` },
    }
    sources.set(copy.id, source)
    copyIds.set(table.id, copy.id)
    return [copy]
  })
  // Stored at once, while the returned tables and slicers are left for the caller to put on the
  // new sheet.
  if (pivotTables.length) workbook.change({ pivotSources: sources })
  const names = slicerNames(context)
  const slicers = sheet.settings.slicers.flatMap(({ otherPivotTables, ...slicer }): SlicerRecord[] => {
    // Only tables that were copied are left, and the first of them becomes the main one. If the
    // slicer's own table wasn't copied, another that it filters takes that part; with none left
    // the slicer is dropped.
    const [pivotTable, ...others] = [slicer.pivotTable, ...(otherPivotTables ?? [])].flatMap(
      (id) => copyIds.get(id) ?? [],
    )
    if (pivotTable === undefined) return []
    const name = freeSlicerName(names, slicer.name)
    names.add(name.toLowerCase())
    const id = context.newId('slicer')
    return [{ ...slicer, id, name, pivotTable, ...(others.length && { otherPivotTables: others }) }]
  })
  return { pivotTables, slicers, copyIds }
}

const slicerNames = ({ workbook }: ActionContext) =>
  new Set(workbook.content.sheets.flatMap(({ settings }) => settings.slicers.map(({ name }) => name.toLowerCase())))

function freeSlicerName(taken: ReadonlySet<string>, wish: string): string {
  let name = wish
  // A taken wish isn't refused but numbered: "Region" becomes "Region 1", then "Region 2". A free
  // one is kept as it is.
  for (let number = 1; taken.has(name.toLowerCase()); number++) name = `${wish} ${number}`
  return name
}

/** The name of a table that is exactly the source, so that the pivot table grows with it. */
function tableOver({ workbook }: ActionContext, { sheetId, range }: PivotTableRecord['source']): string | undefined {
  const sheet = workbook.content.sheets.find(({ key }) => `sheet-${key}` === sheetId)
  // Totals rows don't belong to the data: a list over A1:C10 with one totals row matches the
  // source A1:C9.
  return sheet?.tables.find(({ area, totalsRows }) => areaName({ ...area, bottom: area.bottom - totalsRows }) === range)
    ?.name
}

/** The headings that the source of a table has by now, by the ones that people still see in it. */
const namesSinceBuilt = ({ workbook }: ActionContext, table: PivotTableRecord): NewNames =>
  attempt(() => renamedColumns(builtSource(workbook, table), readPivotSource(workbook, table.source))) ?? new Map()

/** Takes over what an input says of a table. Fields may be named by their headers alone, also by former ones. */
function withInput(
  context: ActionContext,
  table: PivotTableRecord,
  input: PivotInput,
  names: NewNames = new Map(),
): PivotTableRecord {
  // Keys with undefined are dropped first, as spreading them would wipe out what the table has.
  const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined)) as PivotInput
  const { source: nextSource, destination, rowFields, columnFields, valueFields, ...settings } = given
  let { source } = table
  const { sheetId: sourceSheet = source.sheetId, range = source.range } = nextSource ?? {}
  // Only another place replaces the source. Naming the same range again keeps the record, and with
  // it the name of its list.
  if (range && (range !== source.range || sourceSheet !== source.sheetId)) {
    const moved = { ...nextSource, sheetId: sourceSheet, range: areaName(areaOf(range)) }
    // The old list's name mustn't go along to a new range; it is looked up afresh for the cells
    // chosen now.
    const { name: _, ...plain } = moved
    const name = tableOver(context, plain)
    source = (name ? { ...plain, name } : plain) as PivotTableRecord['source']
  }
  const columns = readPivotSource(context.workbook, source)
  // Turns a heading as people know it into the one in the source now, spelled as it is there.
  // Fields made by grouping have no column in the source, so they pass by their name alone. Fields
  // of the same input are looked at first, so a group can be defined and used at once.
  const named = (former: PivotColumn): PivotColumn => {
    const column = newNameOf(names, former)
    const fields = settings.fields ?? table.fields
    if (fields?.some(({ group, sourceColumn }) => group?.base !== undefined && sourceColumn === column)) return column
    const position = columns.position(column)
    if (position === undefined) throw new Error(`The source has no column "${column}"`)
    return columns.name(position)
  }
  const plainField = (field: PivotColumn | { readonly sourceColumn: PivotColumn }) => ({
    sourceColumn: named(typeof field === 'object' ? field.sourceColumn : field),
  })
  const valueField = (field: PivotColumn | PivotValueField): PivotValueField => {
    if (typeof field !== 'object') {
      // Without an aggregation the values decide: numbers without any text are summed, everything
      // else is counted. Blanks don't matter, so 3, blank, 5 gives a sum, while 3, "n/a" or an
      // empty column gives a count.
      const values = columns.columns[columns.position(field) ?? -1] ?? []
      const isNumeric =
        values.some((value) => typeof value === 'number') && !values.some((value) => typeof value === 'string')
      return { sourceColumn: named(field), aggregation: isNumeric ? 'sum' : 'count' }
    }
    const sourceColumn = named(field.sourceColumn)
    // A field that stays keeps its name and format.
    const old = table.valueFields.find(
      (one) => one.sourceColumn === sourceColumn && one.aggregation === (field.aggregation ?? 'sum'),
    )
    const { showValuesAs = 'normal', numberFormat, ...rest } = { ...old, ...field }
    // Shares and ranks aren't written like the amounts that they stand for.
    const isOther = showValuesAs !== (old?.showValuesAs ?? 'normal') && numberFormat === old?.numberFormat
    return {
      ...rest,
      ...(numberFormat === undefined || isOther ? {} : { numberFormat }),
      sourceColumn,
      aggregation: field.aggregation ?? 'sum',
      ...(showValuesAs === 'normal' ? {} : { showValuesAs }),
    }
  }
  // Address and sheet are settled apart, so an input may change one and keep the other.
  const address = destination?.address ? cellOf(destination.address) : cellOf(table.destination.address)
  const sheetId = destination?.sheetId ? `sheet-${context.sheet(destination.sheetId).key}` : table.destination.sheetId
  const wanted: PivotTableRecord = {
    ...table,
    ...settings,
    id: table.id,
    name: settings.name?.trim() || table.name,
    source,
    destination: { sheetId, address: cellName(address.row, address.column) },
    rowFields: rowFields?.map(plainField) ?? table.rowFields,
    columnFields: columnFields?.map(plainField) ?? table.columnFields,
    valueFields: valueFields?.map(valueField) ?? table.valueFields,
  }
  const next = names.size ? withNewNames(wanted, names) : wanted
  // Values aren't in this list, so a column may stand in the rows and be summed as well.
  const keys = [...next.rowFields, ...next.columnFields, ...(next.pageFields ?? [])].map(({ sourceColumn }) =>
    String(sourceColumn).toLowerCase(),
  )
  // `indexOf` finds the first place of a key, so a repeated one differs from its own index: in
  // region, year, region the third has 0 instead of 2.
  const twice = keys.find((key, index) => keys.indexOf(key) !== index)
  if (twice !== undefined) throw new Error(`The column "${twice}" can stand in rows, columns or filters only once`)
  // Another layout replaces the forms that single fields have.
  if (settings.layout && settings.layout !== table.layout && table.fields) {
    return { ...next, fields: table.fields.map((field) => withoutLayout(field)) }
  }
  return next
}

function withoutLayout(field: PivotFieldSettings): PivotFieldSettings {
  const { layout: _, ...rest } = field
  return rest
}

/** Pivot tables of a list that is no table any more go on reading its cells. */
export function leaveTable(context: ActionContext, name: string): void {
  const { content } = context.workbook
  for (const { key, settings } of content.sheets) {
    const { pivotTables } = settings
    const next = pivotTables.map((table) => {
      const { name: own, ...source } = table.source
      // If the list's cells can't be found, the table keeps its source with the name. Otherwise
      // the name goes and the present cells take its place, so this has to run while the list
      // still exists.
      const area = own?.toLowerCase() === name.toLowerCase() ? sourceArea(content, table.source) : undefined
      return area ? { ...table, source: { ...source, sheetId: `sheet-${area.sheet}`, range: areaName(area) } } : table
    })
    // Sheets on which no table changed aren't opened for editing.
    if (next.some((table, at) => table !== pivotTables[at])) {
      context.set(context.edit(`sheet-${key}`), { pivotTables: next })
    }
  }
}

/** The table with the place that its source has now, if it goes by a name. */
function withSourcePlace({ workbook }: ActionContext, table: PivotTableRecord): PivotTableRecord {
  const area = table.source.name === undefined ? undefined : sourceArea(workbook.content, table.source)
  return area ? { ...table, source: { ...table.source, sheetId: `sheet-${area.sheet}`, range: areaName(area) } } : table
}

function refresh(context: ActionContext, before: PivotTableRecord): number {
  const table = withSourcePlace(context, before)
  const source = readPivotSource(context.workbook, table.source)
  // The data of the last build is set against the source of today. The result maps former headings
  // to new ones and is empty if none was renamed.
  const names = renamedColumns(builtSource(context.workbook, table), source)
  const next = names.size ? withNewNames(table, names) : table
  // `table` goes along with its old headings, because the former layout can be worked out only
  // from those and the former data.
  const count = rebuild(context, withoutGoneFilters(next, source), table, source)
  settleSlicers(context, next, names, source)
  fitMovedOutput(context, table)
  return count
}

/** Slicers have the new names of their columns, leave with them, and let all through once nothing that they chose is left. */
function settleSlicers(context: ActionContext, table: PivotTableRecord, names: NewNames, source: PivotSource): void {
  for (const { key, settings } of context.workbook.content.sheets) {
    const slicers = settings.slicers.flatMap((slicer) => {
      if (slicer.pivotTable !== table.id) return [slicer]
      const sourceColumn = newNameOf(names, slicer.sourceColumn)
      if (!isKnownColumn(table, source, sourceColumn)) return []
      // The test for the length keeps a slicer without a choice out of this: `areGone` says yes to
      // an empty list. A slicer with only "North" chosen is emptied once no "North" is left.
      const isLoose = slicer.selectedItems.length > 0 && areGone(table, source, { sourceColumn }, slicer.selectedItems)
      if (sourceColumn === slicer.sourceColumn && !isLoose) return [slicer]
      return [{ ...slicer, sourceColumn, ...(isLoose && { selectedItems: [] }) }]
    })
    // Unchanged slicers come back as the same objects, so comparing them one by one tells whether
    // the sheet has to be stored.
    const isSame =
      slicers.length === settings.slicers.length && slicers.every((one, at) => one === settings.slicers[at])
    if (!isSame) context.set(context.edit(`sheet-${key}`), { slicers })
  }
}

/** Groups are fields of their own. */
const isKnownColumn = ({ fields = [] }: PivotTableRecord, source: PivotSource, column: PivotColumn) =>
  source.position(column) !== undefined ||
  fields.some(({ sourceColumn, group }) => sourceColumn === column && group?.base !== undefined)

/** A table without fields still has one cell. */
const outputFrom = (top: number, left: number, { cells }: PivotLayout): Area => ({
  top,
  left,
  bottom: top + Math.max(1, cells.length) - 1,
  right: left + Math.max(1, cells[0]?.length ?? 0) - 1,
})

/**
 * Calculates a table over its source as it is now and writes it in place of `before`. With `isOther` the cells' looks
 * begin anew; else they stay where they are.
 */
function build(
  context: ActionContext,
  table: PivotTableRecord,
  before?: PivotTableRecord,
  isOther = false,
  source = readPivotSource(context.workbook, table.source),
  /** How `before` is laid out, where its headings may get other rows and columns. */
  shown?: PivotLayout,
): number {
  const { workbook } = context
  const { layout } = buildPivot(workbook, table, source)
  const start = cellOf(table.destination.address)
  // Filters stand above the output with one empty row between. Two of them need 3 rows, so a table
  // meant for row 0 starts at row 3, with its filters in rows 0 and 1.
  const filters = layout.pages.length ? layout.pages.length + 1 : 0
  const [top, left] = [Math.max(start.row, filters), start.column]
  const output = outputFrom(top, left, layout)
  // This check and `refuseForeign` come before the first cell is cleared, so a table that finds no
  // room leaves the old one whole.
  if (output.bottom > LAST_ROW || output.right > LAST_COLUMN)
    throw new Error('The pivot table doesn’t fit on the sheet')
  const next: PivotTableRecord = {
    ...table,
    destination: { ...table.destination, address: cellName(top, left) },
    outputRange: areaName(output),
  }
  const areas = occupiedAreas(next)
  const isSameSheet = before?.destination.sheetId === next.destination.sheetId
  const old = before ? occupiedAreas(before) : []
  // Cells of the old output may be written over, but only on the same sheet; on another one the
  // table owns nothing yet.
  refuseForeign(context, next, areas, isSameSheet ? old : [])

  const isKept = isSameSheet && !isOther
  const output0 = before?.outputRange ? parseArea(before.outputRange) : undefined
  // Has to come before the clearing below, which takes the styles of the old output away.
  // `looksByPart` copies them at once, so its answer doesn't depend on the cells later.
  const looks = isKept && output0 ? looksByPart(context.sheet(next.destination.sheetId), output0, layout) : undefined
  if (before) {
    const place = context.edit(before.destination.sheetId)
    // Report filters keep their looks where they are; the output's follow its parts.
    for (const area of old) clearArea(context, place, area, isKept && area !== old[0] ? areas : [])
    if (!isSameSheet) {
      // A table that moves to another sheet has to leave the list of the old one, or it would be
      // there twice.
      context.set(place, { pivotTables: place.settings.pivotTables.filter(({ id }) => id !== next.id) })
    }
  }
  const sheet = context.edit(next.destination.sheetId)
  layout.cells.forEach((line, row) =>
    line.forEach((cell, column) => {
      const look = looks?.(row, column)
      // The look goes first, since `writeCell` reads the cell's style and adds number format and
      // indent to it.
      if (look) sheet.cells.setStyle(top + row, left + column, look)
      writeCell(context, sheet, top + row, left + column, cell)
    }),
  )
  layout.pages.forEach(([caption, choice], index) => {
    const row = top - filters + index
    writeCell(context, sheet, row, left, { value: caption })
    writeCell(context, sheet, row, left + 1, choice)
  })
  for (const area of areas) workbook.dirty.addArea(sheet.key, area)
  if (isSameSheet && output0) followRules(context, sheet, output0, output, layout, shown)
  const list = sheet.settings.pivotTables
  const isKnown = list.some(({ id }) => id === next.id)
  context.set(sheet, { pivotTables: isKnown ? list.map((one) => (one.id === next.id ? next : one)) : [...list, next] })
  // Kept together with the table, because later steps work out from this data what the cells show.
  // It has to be the very source that the layout came from.
  workbook.change({ pivotSources: new Map(workbook.content.pivotSources).set(next.id, source) })
  // Comes after the record is stored, as charts and slicers are matched to the table as it is now.
  // Without an old output on this sheet nothing is moved.
  followObjects(context, next, isSameSheet ? output0 : undefined)
  return layout.cells.length * (layout.cells[0]?.length ?? 0)
}

/**
 * The looks that a table's output has, for its next one: headings, items and totals keep theirs, however many items come
 * or go. New items look like the last one.
 */
function looksByPart({ cells }: Sheet, output: Area, layout: PivotLayout): (row: number, column: number) => number {
  const width = output.right - output.left + 1
  const styles = Array.from({ length: output.bottom - output.top + 1 }, (_, row) =>
    Array.from({ length: width }, (__, column) => cells.style(output.top + row, output.left + column)),
  )
  const placeOf = (lines: readonly PivotLine[], first: number, old: number) => {
    // The unbroken run of grand totals at the end. Totals are matched from the end, items from the
    // start.
    const totals = lines.length - (lines.findLastIndex(({ kind }) => kind !== 'grand') + 1)
    const length = first + lines.length
    const lastValue = Math.max(0, ...lines.map(({ value }) => value))
    return (at: number) => {
      if (at < first) return Math.min(at, old - 1)
      if (at >= length - totals) return Math.max(0, old - (length - at))
      const last = old - totals - 1
      // Each value of a new item looks like the same one of the last item.
      const place = at <= last ? at : last - lastValue + lines[at - first]!.value
      // Items never take the look of a heading, even if the old output had no item line.
      return Math.max(place, Math.min(first, old - 1))
    }
  }
  const rowOf = placeOf(layout.lines, layout.headerRows, styles.length)
  const columnOf = placeOf(layout.columns, layout.labelColumns, width)
  return (row, column) => styles[rowOf(row)]?.[columnOf(column)] ?? 0
}

/** Where the last item stands among lines that end at a place. */
const lastItem = (lines: readonly { readonly kind: string }[], end: number) =>
  end - (lines.length - 1 - lines.findLastIndex(({ kind }) => kind !== 'grand'))

/** Builds a table anew where it is. Formulas go on reading the items and totals that they read before. */
function rebuild(
  context: ActionContext,
  next: PivotTableRecord,
  before: PivotTableRecord,
  source: PivotSource,
): number {
  const { workbook } = context
  // Rows that came inside the output since it was built are no part of it.
  const old = attempt(() => buildPivot(workbook, before, builtSource(workbook, before)).layout)
  const count = build(context, next, before, false, source)
  const { sheet, table } = findPivot(context, before.id)
  const [from, output] = [before.outputRange, table.outputRange].map((text) => parseArea(text ?? ''))
  // Only an output that still starts at the same cell can be followed by how far it grew. Without
  // the old layout there is nothing to compare.
  if (!old || !from || !output || from.top !== output.top || from.left !== output.left) return count
  const { top, left } = from
  const area = outputFrom(top, left, old)
  // Negative when the table has shrunk; growth at the last item and loss there are handled alike.
  const [rows, columns] = [output.bottom - area.bottom, output.right - area.right]
  if (!rows && !columns) return count
  // `last` is the last item before the totals. If the old output ended in row 6 with one total, it
  // is row 5; if the new one ends in row 8, `by` is 2.
  followOutput(context, {
    type: 'fitOutput',
    area: { ...area, sheet: sheet.key },
    rows: { last: lastItem(old.lines, area.bottom), by: rows },
    columns: { last: lastItem(old.columns, area.right), by: columns },
  })
  return count
}

/** Colours by rule, too, stay with the totals, and those that go up to the last item take in new ones. */
function followRules(
  context: ActionContext,
  sheet: Sheet,
  before: Area,
  after: Area,
  layout: PivotLayout,
  shown = layout,
): void {
  // How far the first item moves because the headings take more or fewer rows. With the same top
  // and 2 heading rows instead of 1 this is 1.
  const down = after.top + layout.headerRows - before.top - shown.headerRows
  const across = after.left + layout.labelColumns - before.left - shown.labelColumns
  // `end` is the old last item and `next` the new one. With 5 and 8, a rule over rows 3 to 5
  // becomes 3 to 8, one on the total in row 6 goes to row 9, and one over rows 3 to 4 stays.
  const placeOf = (end: number, next: number) => (first: number, last: number) =>
    [first > end ? first + next - end : first, last >= end ? last + next - end : last] as const
  const rowsOf = placeOf(lastItem(shown.lines, before.bottom + down), lastItem(layout.lines, after.bottom))
  const columnsOf = placeOf(lastItem(shown.columns, before.right + across), lastItem(layout.columns, after.right))
  const rules = sheet.settings.conditionalFormatting.map((rule) => {
    const ranges = rule.ranges.map((range) => {
      const area = parseArea(range)
      // Ranges that reach beyond the old output aren't only about the table, so they are left
      // alone.
      if (!area || !encloses(before, area)) return range
      const [top, bottom] = rowsOf(area.top + down, area.bottom + down)
      const [left, right] = columnsOf(area.left + across, area.right + across)
      // A rule whose items are all filtered out keeps its place until they come back.
      return top > bottom || left > right ? range : areaName({ top, left, bottom, right })
    })
    return ranges.every((range, at) => range === rule.ranges[at]) ? rule : withRanges(context, rule, sheet.key, ranges)
  })
  if (rules.some((rule, at) => rule !== sheet.settings.conditionalFormatting[at])) {
    context.set(sheet, { conditionalFormatting: rules })
  }
}

/**
 * Rows and columns that came or went inside a pivot table leave it whole: it goes on showing what it showed, unless that
 * would cover other cells.
 */
export function mendPivots(context: ActionContext, before: WorkbookContent): void {
  const { workbook } = context
  // Size alone is compared, not place: a table that was moved as a whole isn't built again.
  const sizeOf = ({ outputRange }: PivotTableRecord) => {
    const { top = 0, left = 0, bottom = 0, right = 0 } = parseArea(outputRange ?? '') ?? {}
    return `${bottom - top} ${right - left}`
  }
  for (const { key } of workbook.content.sheets) {
    const old = before.sheets.find((sheet) => sheet.key === key)?.settings.pivotTables ?? []
    for (const table of workbook.sheet(key)!.settings.pivotTables) {
      const known = old.find(({ id }) => id === table.id)
      // Comes before the test of the size, because rows between filters and table move the output
      // without changing its size.
      if (known) keepFiltersAbove(context, before, key, known, table)
      if (!known || table.unsupported || sizeOf(known) === sizeOf(table)) continue
      // Each build stores a new source object, so a different one here shows that the table was
      // built during this very action.
      const own = workbook.content.pivotSources.get(table.id)
      // It was built anew for a reason of its own.
      if (own !== before.pivotSources.get(table.id)) continue
      const source = own ?? workbook.filedPivotSources.get(table.id)?.()
      // A file may leave the data out; what it was read from may be gone by now.
      const pivot = source
        ? buildPivot(workbook, table, source)
        : attempt(() => buildPivot(workbook, table, builtSource(workbook, table)))
      if (!pivot) continue
      const { layout, cube } = pivot
      const [output, ...filters] = occupiedAreas(table)
      if (!output) continue
      const whole = outputFrom(output.top, output.left, layout)
      // The table is made whole only if the added cells are free; otherwise it stays as the change
      // left it.
      if (!foreignIn(context.workbook, table, [whole, ...filters], occupiedAreas(table)))
        build(context, table, table, false, cube.source)
    }
  }
}

/** Report filters are known by their distance from the table: where rows came or went between them, they follow it. */
function keepFiltersAbove(
  context: ActionContext,
  before: WorkbookContent,
  key: number,
  known: PivotTableRecord,
  table: PivotTableRecord,
): void {
  const [output, filters] = occupiedAreas(table)
  const [oldOutput, oldFilters] = occupiedAreas(known)
  const old = before.sheets.find((sheet) => sheet.key === key)
  if (!old || !output || !filters || !oldOutput || !oldFilters || output.top === oldOutput.top) return
  const { cells } = context.workbook.sheet(key)!
  const { left, right } = filters
  const first = Math.min(filters.top, oldFilters.top)
  let row = output.top
  const found: number[] = []
  // Goes through the old captions from the bottom up and looks for each above the one found
  // before, so their order has to be unchanged. An empty caption matches nothing.
  for (let own = oldFilters.bottom; own >= oldFilters.top; own--) {
    const caption = old.cells.value(own, oldFilters.left)
    do row--
    while (row >= first && (caption === null || cells.value(row, left) !== caption))
    // If one caption can't be found, none is moved.
    if (row < first) return
    found.unshift(row)
  }
  // Pairs of present and wanted row. If the output went from row 4 to row 6, two filters from rows
  // 1 and 2 have to go to rows 3 and 4. Those already in place drop out.
  const moves = found.map((from, index) => [from, filters.top + index] as const).filter(([from, to]) => from !== to)
  // A row that is itself one of the filters counts as free, because it is moved away too.
  const isFree = (to: number) =>
    found.includes(to) ||
    [left, right].every((column) => cells.value(to, column) === null && !cells.formula(to, column))
  if (!moves.every(([, to]) => isFree(to))) return
  // None may land on one that is still to go.
  for (const [from, to] of moves[0] && moves[0][1] > moves[0][0] ? moves.toReversed() : moves) {
    finish(moveCells(context, key, { top: from, left, bottom: from, right }, key, to, left))
  }
}

/** Nothing that isn't the table's own is overwritten. */
function refuseForeign(
  context: ActionContext,
  table: PivotTableRecord,
  areas: readonly Area[],
  own: readonly Area[],
): void {
  const reason = foreignIn(context.workbook, table, areas, own)
  if (reason) throw new Error(reason)
}

/** Empties cells; those outside `kept` lose their looks too. */
function clearArea({ workbook }: ActionContext, sheet: Sheet, area: Area, kept: readonly Area[] = []): number {
  let count = 0
  sheet.cells.forEachIn(area, (row, column) => {
    // Formula 0 and style 0 stand for none.
    sheet.cells.setFormula(row, column, 0)
    sheet.cells.setValue(row, column, null)
    if (!kept.some((one) => contains(one, row, column))) sheet.cells.setStyle(row, column, 0)
    count++
  })
  // Formulas elsewhere may read these cells, so they have to be calculated again.
  workbook.dirty.addArea(sheet.key, area)
  return count
}

function writeCell(context: ActionContext, sheet: Sheet, row: number, column: number, cell: PivotCell): void {
  const { value, numberFormat, indent = 0 } = cell
  // Only the value is written. A formula in the cell isn't touched here; `clearArea` has removed
  // those of the old output.
  sheet.cells.setValue(row, column, value)
  const index = sheet.cells.style(row, column)
  const style = context.looks.full(index ? index - 1 : 0)
  // A number format that the cell already has wins over the one from the layout, so what somebody
  // chose outlasts a refresh.
  const isPlain = !style.numberFormat || style.numberFormat === 'General'
  // Alignment changes only together with the indent: a cell that goes from indent 1 to 0 returns
  // to `general`, and one whose indent fits keeps its own alignment.
  const wishes: CellStyle = {
    ...(numberFormat && isPlain ? { numberFormat } : {}),
    ...(indent !== (style.indent ?? 0) ? { indent, horizontalAlignment: indent ? 'left' : 'general' } : {}),
  }
  if (Object.keys(wishes).length) sheet.cells.setStyle(row, column, context.styleIndex({ ...style, ...wishes }, index))
}

/** Headings that have moved on to other columns since then have room there. */
function fitMovedOutput(context: ActionContext, { id, outputRange }: PivotTableRecord): void {
  const lastColumn = (range = '') => parseArea(range)?.right
  // `outputRange` belongs to the record from before the build, the other one to the record stored
  // now. If the last column is the same, widths that people set stay.
  if (lastColumn(findPivot(context, id).table.outputRange) !== lastColumn(outputRange)) fitOutput(context, id)
}

/** Makes new columns wide enough for their texts. */
function fitOutput(context: ActionContext, id: string): void {
  const { sheet, table } = findPivot(context, id)
  const { left, right, bottom } = parseArea(table.outputRange!)!
  // The topmost of all areas, so that the texts of the report filters count for the widths too.
  const top = Math.min(...occupiedAreas(table).map((area) => area.top))
  // At most 50 columns are fitted: from column 2 that is up to column 51.
  fitColumnsTo(context, sheet, { top, left, bottom, right: Math.min(right, left + 49) })
}

/** Charts of a pivot table show its new cells. They and its slicers make way for them where they stood beside the old ones. */
function followObjects(context: ActionContext, table: PivotTableRecord, before?: Area): void {
  const output = parseArea(table.outputRange!)!
  for (const { key, settings } of context.workbook.content.sheets) {
    const isOwn = ({ pivotTable }: { readonly pivotTable?: string }) => pivotTable === table.id
    const isBeside = before && `sheet-${key}` === table.destination.sheetId
    // `clearOf` returns the same object when nothing has to move, which is why the slicers below
    // can be compared by identity.
    const anchorOf = ({ anchor }: { readonly anchor: ObjectAnchor }) =>
      isBeside ? clearOf(anchor, before, output) : anchor
    if (settings.slicers.some((slicer) => isOwn(slicer) && anchorOf(slicer) !== slicer.anchor)) {
      const slicers = settings.slicers.map((one) => (isOwn(one) ? { ...one, anchor: anchorOf(one) } : one))
      context.set(context.edit(`sheet-${key}`), { slicers })
    }
    if (!settings.charts.some(isOwn)) continue
    const source = pivotChartSource(context.workbook, table)
    // Without values there is nothing to draw, so the charts stay as they were.
    if (!source) continue
    const charts = settings.charts.map((chart) => {
      if (!isOwn(chart)) return chart
      const next = { ...chart, ...source, anchor: anchorOf(chart) }
      const look = lookAfterChange(chart, next, context.looks.originalTheme)
      return { ...next, ...(look && { look }) }
    })
    context.set(context.edit(`sheet-${key}`), { charts })
  }
}

/** Where an object stands that stood beside or below cells which have become more since. */
function clearOf(anchor: ObjectAnchor, before: Area, { bottom, right }: Area): ObjectAnchor {
  const { row, column } = anchor
  // What already stands clear of the new output stays, so objects don't move when a table shrinks.
  if (row > bottom || column > right) return anchor
  // The distance to the table is kept: an object at column 6 beside an output that ended at 4 goes
  // to column 8 when it ends at 6. One beside the table moves to the right even if it stands below
  // it as well.
  if (column > before.right) return { ...anchor, column: column + right - before.right }
  // Objects that lay on the old output stay there, as they weren't beside or below it.
  return row > before.bottom ? { ...anchor, row: row + bottom - before.bottom } : anchor
}

/** What filtered by a column leaves with it, or with all that it chose; rows, columns and values don't go unasked. */
function withoutGoneFilters(table: PivotTableRecord, source: PivotSource): PivotTableRecord {
  const fields = table.fields?.filter(({ sourceColumn }) => isKnownColumn(table, source, sourceColumn))
  // If no field has gone, the table itself is passed on.
  return withoutGoneItems(fields?.length === table.fields?.length ? table : { ...table, fields }, source)
}

/** Filters let everything through when none of the items that they chose is left in the source. */
function withoutGoneItems(table: PivotTableRecord, source: PivotSource): PivotTableRecord {
  const { pageFields, fields } = table
  return {
    ...table,
    ...(pageFields && {
      pageFields: pageFields.map((page) => (areGone(table, source, page, page.items) ? { ...page, items: [] } : page)),
    }),
    ...(fields && {
      fields: fields.flatMap((field) => {
        const { shownItems, ...rest } = field
        if (!shownItems || !areGone(table, source, field, shownItems)) return [field]
        // `sourceColumn` is one key, so more than one means that the field has other settings to
        // keep. A field that only filtered is dropped.
        return Object.keys(rest).length > 1 ? [rest] : []
      }),
    }),
  }
}

function areGone(
  { fields }: PivotTableRecord,
  source: PivotSource,
  { sourceColumn }: { readonly sourceColumn: PivotColumn },
  items: readonly CellValue[],
): boolean {
  // An unknown column gives undefined, and the answer below is then no: what can't be looked up
  // isn't called gone.
  const values = source.columns[source.position(sourceColumn) ?? -1]
  // The items of a grouped field are its groups and don't appear among the source's values, so
  // looking for them there would wrongly drop the filter.
  const isGrouped = fields?.some((one) => one.group && isSameColumn(source, one.sourceColumn, sourceColumn))
  if (!values || isGrouped) return false
  const chosen = new Set(items.map(itemKey))
  // One item that is left is enough to keep the filter. An empty list counts as gone, so `choose`
  // and `settleSlicers` test the length before they ask.
  return !values.some((value) => chosen.has(itemKey(itemValue(value))))
}

/** Lets a pivot table show what a slicer lets through. */
function choose(context: ActionContext, table: PivotTableRecord, { sourceColumn, selectedItems }: SlicerRecord): void {
  const source = readPivotSource(context.workbook, table.source)
  if (!isKnownColumn(table, source, sourceColumn)) throw new Error(`The source has no column "${sourceColumn}"`)
  // Other programs repair tables that show no item at all.
  if (selectedItems.length && areGone(table, source, { sourceColumn }, selectedItems)) {
    throw new Error(`The column "${sourceColumn}" has none of the chosen items`)
  }
  const fields = table.fields ?? []
  const at = fields.findIndex((field) => isSameColumn(source, field.sourceColumn, sourceColumn))
  // The former choice is taken out and other settings of the field stay. A column without settings
  // starts with its name alone.
  const { shownItems: _, ...field } = fields[at] ?? { sourceColumn }
  // A report filter and its slicer are one choice.
  const isPage = (page: PivotPageField) => isSameColumn(source, page.sourceColumn, sourceColumn)
  const { pageFields = [] } = table
  // If the column is a report filter, the choice goes into the items of that filter below and not
  // into `shownItems`.
  const next = selectedItems.length && !pageFields.some(isPage) ? { ...field, shownItems: selectedItems } : field
  // With the choice cleared, a field that only filtered has nothing left but its column, so it
  // leaves the list: `Region` with "North" shown disappears, while a field with its own layout
  // stays.
  const isNeeded = Object.keys(next).length > 1
  const list = at < 0 ? [...fields, next] : fields.map((one, index) => (index === at ? next : one))
  const chosen = {
    ...table,
    ...(pageFields.length && {
      pageFields: pageFields.map((page) => (isPage(page) ? { ...page, items: selectedItems } : page)),
    }),
    fields: isNeeded ? list : list.filter((one) => one !== next),
  }
  // `table` is passed as the state before, so that looks and formulas that read the output can
  // follow its items.
  rebuild(context, chosen, table, source)
  fitMovedOutput(context, table)
}

const isSameColumn = (source: PivotSource, one: PivotColumn, other: PivotColumn) =>
  itemKey(one as CellValue) === itemKey(other as CellValue) || source.position(one) === source.position(other)
