/*
 * Handles pivot tables when a change along the rows or columns alters the size of their output,
 * and when one is taken off its sheet. The refusal compares cells, readers and output ranges at
 * their places from before the change, so it belongs before the cells move. The sparing runs once
 * they have moved, while the output ranges in the settings are still the old ones, and hands its
 * result on inside the change. It relies on the search for foreign content, which answers with a
 * message or with undefined when the place is free.
 */
import { type PivotTableRecord, sheetPrefixText } from '@/spreadsheet/session/model'
import { attempt } from '../package/damaged-part'
import { areaName, cellName, parseArea } from '../package/references'
import { builtSource, occupiedAreas } from '../pivots/built-pivot'
import { type Area, contains, intersection, LAST_ROW, type Sheet, type Workbook } from '../store'
import type { ActionContext } from './context'
import { type AxisChange, dropLooseSlicers, followArea } from './follow-change'

type ShapeChange = Extract<AxisChange, { intervals: unknown }>

/**
 * The change with the pivot tables that it cuts and that stay whole. The cells have moved by now; the tables are written
 * anew when all is done.
 */
export function sparingPivots(workbook: Workbook, change: ShapeChange): ShapeChange {
  const [first, last] = change.axis === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const)
  const { cells, settings } = workbook.sheet(change.sheet)!
  /** Where columns come or go, formulas may read the free cells below a table, too, for the items that it will have. */
  const roomEnd = (output: Area) => {
    // Row numbers stay put when columns change, so only then can a row found in the moved cells be
    // combined with the old area.
    if (change.axis === 'row') return output.top
    let end = LAST_ROW
    cells.forEachIn({ ...output, top: output.bottom + 1, bottom: LAST_ROW }, (row, column) => {
      // Comparing with the end so far keeps the topmost content whatever the order of the visit:
      // with content in rows 14 and 20 the end is 13.
      if (row <= end && (cells.value(row, column) !== null || cells.formula(row, column))) end = row - 1
    })
    return end
  }
  const whole = settings.pivotTables.flatMap((table) => {
    const area = table.outputRange && !table.unsupported ? parseArea(table.outputRange) : undefined
    const now = area && followArea(area, change, change.sheet)
    // A table that is gone, or has only moved, is not cut and needs no sparing.
    if (!now || now[last] - now[first] === area[last] - area[first]) return []
    const shift = now[first] - area[first]
    const next = { ...table, outputRange: areaName(now) }
    // The first area is left out because the full-size one below takes its place in the check.
    const [, ...filters] = occupiedAreas(next)
    // The old size at the new start. With columns 2 to 6 and columns 1 and 3 deleted, the output
    // follows to 1 to 4, the shift is -1, and columns 1 to 5 must be free.
    const kept = { ...area, [first]: now[first], [last]: area[last] + shift }
    const isSpared =
      !foreignIn(workbook, next, [kept, ...filters], occupiedAreas(next)) && attempt(() => builtSource(workbook, table))
    // The area keeps its coordinates from before the change; the shift tells how far its start has
    // moved.
    return isSpared ? [{ area: { ...area, bottom: Math.max(area.bottom, roomEnd(now)) }, shift }] : []
  })
  return whole.length ? { ...change, whole } : change
}

/**
 * Formulas beside a pivot table that read their own row (column) of it come beside other items when it is cut. Nobody
 * notices where further formulas read those.
 */
export function refuseMixedItems({ workbook, engine }: ActionContext, change: ShapeChange): void {
  const { sheet: key, axis } = change
  const [first, last] = axis === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const)
  for (const { name, outputRange, unsupported } of workbook.sheet(key)!.settings.pivotTables) {
    const area = outputRange && !unsupported ? parseArea(outputRange) : undefined
    const now = area && followArea(area, change, key)
    if (!now || now[last] - now[first] === area[last] - area[first]) continue
    for (const reader of engine.dependents({ ...area, sheet: key }, Infinity)) {
      const { sheet, row, column } = reader
      const at = reader[axis]
      // Only formulas on the same sheet, outside the table but level with its lines, can end up
      // beside other items.
      if (sheet !== key || at < area[first] || at > area[last] || contains(area, row, column)) continue
      const cell = { top: row, left: column, bottom: row, right: column }
      const next = followArea(cell, change, key)
      // A formula that moves as far as the table's start keeps its place. With rows 5 to 10 and
      // row 7 deleted, one in row 6 stays, but one in row 9 moves by -1 while the start moves by
      // 0.
      if (!next || next[first] - at === now[first] - area[first]) continue
      const isOwnLine = (one: Area) => one[first] === at && one[last] === at
      if (!engine.precedents(reader).some((one) => isOwnLine(one) && one.sheet === key && intersection(one, area)))
        continue
      // Being read within its own line is tolerated; a reader on another line or sheet makes the
      // change fail.
      if (engine.dependents({ ...cell, sheet: key }, Infinity).some((one) => one.sheet !== key || one[axis] !== at))
        throw new Error(`${cellName(row, column)} reads the pivot table "${name}"`)
    }
  }
}

/** Takes a table from its sheet, but not what its cells show. */
export function removePivot(context: ActionContext, sheet: Sheet, table: PivotTableRecord): void {
  context.set(sheet, { pivotTables: sheet.settings.pivotTables.filter(({ id }) => id !== table.id) })
  context.deleted.add(table.id)
  const sources = new Map(context.workbook.content.pivotSources)
  // The sources are edited in a copy, and the workbook changes only if there was an entry to
  // delete.
  if (sources.delete(table.id)) context.workbook.change({ pivotSources: sources })
  dropLooseSlicers(context)
  for (const { key, settings } of context.workbook.content.sheets) {
    if (!settings.charts.some((chart) => chart.pivotTable === table.id)) continue
    // Charts stay, with the ranges that they show.
    const charts = settings.charts.map((chart) => {
      const { pivotTable: own, ...plain } = chart
      return own === table.id ? plain : chart
    })
    context.set(context.edit(`sheet-${key}`), { charts })
  }
}

/** What stands in the way of a table. */
export function foreignIn(
  workbook: Workbook,
  table: PivotTableRecord,
  areas: readonly Area[],
  own: readonly Area[],
): string | undefined {
  // Sheets are looked up by their key with a prefix, the form in which the destination holds it.
  const sheet = workbook.content.sheets.find(({ key }) => `sheet-${key}` === table.destination.sheetId)
  if (!sheet) return `Worksheet not found: ${table.destination.sheetId}`
  for (const area of areas) {
    const other = sheet.settings.pivotTables.find(
      (one) => one.id !== table.id && occupiedAreas(one).some((cells) => intersection(cells, area)),
    )
    if (other) return `The pivot table would cover "${other.name}"`
    if (sheet.tables.some((one) => intersection(one.area, area))) return 'The pivot table would cover a table'
    if (sheet.merges.some((merge) => intersection(merge, area))) {
      return 'The pivot table would cover merged cells'
    }
    let covered: string | undefined
    sheet.cells.forEachIn(area, (row, column) => {
      // Own areas excuse cell content only; other pivot tables, tables and merges have already
      // been refused above, even inside them.
      if (covered || own.some((one) => contains(one, row, column))) return
      if (sheet.cells.value(row, column) === null && !sheet.cells.formula(row, column)) return
      covered = cellName(row, column)
    })
    if (covered) {
      return `The pivot table would cover cells with content, such as ${sheetPrefixText(sheet.name)}${covered}`
    }
  }
  return undefined
}
