/*
 * Reads pivot tables and slicers by way of `pivotOf`, which finds a table and has its cube and
 * layout built from the source. `pivot.get` takes values from the layout's cells and names rows
 * and columns by keys. `pivot.drillDown` accepts such keys, follows them down the cube with
 * `nodeAt` and returns the source records where the two nodes meet. The items of a slicer come
 * from the cube too.
 */
import type { CellValue, SlicerRecord } from '@/spreadsheet/session/model'
import { findPivot } from '../actions/pivots'
import { buildPivot, type BuiltPivot, builtSource } from '../pivots/built-pivot'
import { calendarOrder } from '../pivots/calendar-order'
import { itemOrder, keyOf, type PivotNode } from '../pivots/pivot-cube'
import type { PivotLayout } from '../pivots/pivot-layout'
import { itemKey, itemValue } from '../pivots/pivot-source'
import { invalid, pageOf, type Paging, type WorkbookView } from './workbook-view'

function pivotOf(view: WorkbookView, reference: string) {
  try {
    const { table } = findPivot(view, String(reference))
    return { table, pivot: buildPivot(view.workbook, table, builtSource(view.workbook, table)) }
  } catch (error) {
    // Failures in finding the table and in building it both reach the caller as invalid arguments,
    // with their own message.
    throw invalid((error as Error).message)
  }
}

const textOf = (key: readonly CellValue[]) => key.map((item) => (item === null ? '(blank)' : String(item))).join(' · ')

/** Rows or columns with values. Those of several value fields name the field as their last item. */
function itemsOf({ cube }: BuiltPivot, lines: PivotLayout['lines'], areColumns: boolean) {
  return lines.flatMap((line, index) => {
    // Lines without values are dropped, yet `index` remains the place in the full layout, by which
    // `pivot.get` finds the cells.
    if (!line.hasValues) return []
    const key = keyOf(line.node)
    // With a single value field the name stays empty and out of the key. With several, a column
    // "North" of the field "Sum" gets the key ["North", "Sum"] and the label "North · Sum".
    const name = areColumns && cube.values.length > 1 ? cube.values[line.value]!.name : ''
    const label = [line.kind === 'grand' || !key.length ? 'Grand Total' : textOf(key), name].filter(Boolean).join(' · ')
    return [{ index, item: { key: name ? [...key, name] : key, label } }]
  })
}

function nodeAt({ cube }: BuiltPivot, root: PivotNode, key: readonly CellValue[] = []): PivotNode {
  const names = new Set(cube.values.map(({ name }) => itemKey(name)))
  const depth = root === cube.rowRoot ? cube.rows.length : cube.columns.length
  // Undoes what `itemsOf` appends. With one column field, ["North", "Sum"] is longer than the
  // depth of 1 and becomes ["North"], while ["Sum"] alone is looked up as an item, even if a value
  // field has that name.
  const path = key.length > depth && names.has(itemKey(key.at(-1)!)) ? key.slice(0, -1) : key
  // An empty path ends at the root, so leaving out a key in `pivot.drillDown` means the whole
  // axis.
  let node = root
  for (const wish of path) {
    const next = node.children.find(({ item }) => itemKey(item) === itemKey(wish))
    if (!next) throw invalid(`The pivot table has no item "${textOf(key)}"`)
    node = next
  }
  return node
}

/** Nothing when the data has lost the slicer's column, or can't be read. */
function itemsToChoose(view: WorkbookView, { pivotTable, sourceColumn }: SlicerRecord): readonly CellValue[] {
  try {
    return pivotOf(view, pivotTable).pivot.cube.itemsOf(sourceColumn)
  } catch {
    return []
  }
}

export const pivotReads = {
  'pivot.get'(view: WorkbookView, { pivotTable }: { pivotTable: string }) {
    const { table, pivot } = pivotOf(view, pivotTable)
    const { layout } = pivot
    const rows = itemsOf(pivot, layout.lines, false)
    const columns = itemsOf(pivot, layout.columns, true)
    const values = rows.map((row) =>
      columns.map((column) => {
        // Line indexes start after the header rows and label columns. A missing cell, or one that
        // holds no number, becomes null.
        const value = layout.cells[layout.headerRows + row.index]?.[layout.labelColumns + column.index]?.value
        return typeof value === 'number' ? value : null
      }),
    )
    return {
      pivotTable: table,
      rows: rows.map(({ item }) => item),
      columns: columns.map(({ item }) => item),
      values,
      ...(table.outputRange ? { outputRange: table.outputRange } : {}),
    }
  },

  'pivot.drillDown'(
    view: WorkbookView,
    {
      pivotTable,
      rowKey,
      columnKey,
      unpaged = false,
      ...paging
    }: Paging & {
      pivotTable: string
      rowKey?: readonly CellValue[]
      columnKey?: readonly CellValue[]
      unpaged?: boolean
    },
  ) {
    const { pivot } = pivotOf(view, pivotTable)
    const { cube } = pivot
    const { headers, columns } = cube.source
    const records = cube.recordsOf(nodeAt(pivot, cube.rowRoot, rowKey), nodeAt(pivot, cube.columnRoot, columnKey))
    // Paging comes before the values are looked up, so only the records of this page are turned
    // into rows. `unpaged` overrides both `from` and `limit`.
    const { items, ...page } = pageOf(records, unpaged ? {} : paging)
    return { headers, rows: items.map((record) => columns.map((column) => itemValue(column[record]!))), ...page }
  },

  'slicer.items'(view: WorkbookView, { slicer: reference }: { slicer: string }) {
    const slicers = view.workbook.content.sheets.flatMap(({ settings }) => settings.slicers)
    const name = String(reference).toLowerCase()
    const slicer = slicers.find(({ id }) => id === reference) ?? slicers.find((one) => one.name.toLowerCase() === name)
    if (!slicer) throw invalid(`Slicer not found: ${reference}`)
    const { locale } = view.workbook.content.locale
    const compareItems = itemOrder(locale)
    // Items with equal keys become one, which has the place of the first and the value of the
    // last.
    const items = [...new Map(itemsToChoose(view, slicer).map((item) => [itemKey(item), item])).values()]
    const months = calendarOrder(items, locale)
    // An order from `calendarOrder` replaces the sort. Blanks go to the end either way.
    if (months) return [...months, ...items.filter((item) => item === null)]
    return items.sort((one, other) => {
      if (one === null || other === null) return Number(one === null) - Number(other === null)
      return compareItems(one, other)
    })
  },
}
