/*
 * Lays a finished cube out as a grid of cells. The column tree and the row tree are each walked
 * once, in the order the cube gave them, into flat lists of columns and lines. Header rows are
 * built from the list of columns, so they can only be made after it, and the body is filled by
 * meeting each line with each column. Shares, ranks and running totals are worked out at that last
 * step from the plain totals of the cube.
 */
import type { CellValue, PivotAggregation, PivotTableRecord } from '@/spreadsheet/session/model'
import { CellError, type Scalar } from '../store'
import type { PivotCube, PivotField, PivotNode } from './pivot-cube'
import { itemKey } from './pivot-source'
import { AGGREGATION_NAMES } from './totals'

/** A row or column of values. */
export interface PivotLine {
  /**
   * A blank line carries the node of the item it follows, so only the kind tells it from that
   * item's own lines.
   */
  readonly kind: 'item' | 'subtotal' | 'grand' | 'blank'
  /** The item that it stands for; the root for grand totals. */
  readonly node: PivotNode
  /** Calculates its totals in another way than the value fields say. */
  readonly aggregation?: PivotAggregation
  /** Whether values stand in it: outer items may show their names alone. */
  readonly hasValues: boolean
  /** Position of the value field that a column shows. */
  readonly value: number
}

export interface PivotCell {
  readonly value: Scalar
  readonly numberFormat?: string
  readonly indent?: number
}

export interface PivotLayout {
  /** The output from its upper left cell on, without report filters. */
  readonly cells: readonly (readonly PivotCell[])[]
  /**
   * The line at index i is the row `headerRows + i` of `cells`; likewise the column at index j
   * stands at `labelColumns + j`.
   */
  readonly lines: readonly PivotLine[]
  readonly columns: readonly PivotLine[]
  readonly headerRows: number
  readonly labelColumns: number
  /** Whether the first row names the value and the columns. */
  readonly hasCaptionRow: boolean
  /** Report filters, above the output: caption and choice. */
  readonly pages: readonly (readonly [caption: string, choice: PivotCell])[]
}

const BLANK: PivotCell = { value: null }

/** Arranges a pivot table as its settings say. `show` gives the text of an item under a number format. */
export function layOutPivot(cube: PivotCube, show: (value: CellValue, numberFormat?: string) => string): PivotLayout {
  return new Arranger(cube, show).arrange()
}

class Arranger {
  private readonly table: PivotTableRecord
  /**
   * Labels are keyed by label column, counted from 0; positions without an entry become empty
   * cells.
   */
  private readonly lines: (PivotLine & { readonly labels: ReadonlyMap<number, PivotCell> })[] = []
  private readonly columns: PivotLine[] = []
  private readonly total: string

  constructor(
    private readonly cube: PivotCube,
    private readonly show: (value: CellValue, numberFormat?: string) => string,
  ) {
    this.table = cube.table
    this.total = this.table.captions?.total ?? 'Grand Total'
  }

  arrange(): PivotLayout {
    const { cube, table } = this
    const { rows, columns, values } = cube
    const hasMany = values.length > 1
    // The label column of each row field. A field shares the column of the one before it if that
    // one is compact: compact, compact, tabular, tabular gives 0, 0, 0, 1.
    const labelAt = rows.map(() => 0)
    for (let field = 1; field < rows.length; field++) {
      labelAt[field] = labelAt[field - 1]! + (this.formOf(rows[field - 1]!) === 'compact' ? 0 : 1)
    }
    // Without row fields, column fields still need one label column, for the corner and for the
    // name of a single value.
    const labelColumns = rows.length ? labelAt.at(-1)! + 1 : columns.length ? 1 : 0

    if (values.length) this.addColumns(cube.columnRoot)
    if (rows.length) this.addLines(cube.rowRoot, labelAt, new Map())
    const hasLines = this.lines.length > 0
    // Has to follow `addLines`, both to stand last and to know whether there is anything to total.
    if (rows.length && table.showRowGrandTotals && hasLines) {
      this.addLine('grand', cube.rowRoot, new Map([[0, { value: this.total }]]))
    }
    // Without row fields, one line at the root shows everything. It is labelled only for a single
    // value above column fields, since several values have their names in a header row.
    if (!rows.length && values.length) {
      const labels = columns.length && !hasMany ? new Map([[0, { value: values[0]!.name }]]) : new Map()
      this.addLine('item', cube.rowRoot, labels)
    }

    const headers = this.headers(labelAt, labelColumns)
    const body = this.lines.map((line) => [
      ...Array.from({ length: labelColumns }, (_, column) => line.labels.get(column) ?? BLANK),
      ...this.columns.map((column) => this.valueCell(line, column)),
    ])
    return {
      cells: [...headers, ...body],
      lines: this.lines,
      columns: this.columns,
      headerRows: headers.length,
      labelColumns,
      hasCaptionRow: columns.length > 0,
      pages: cube.pages.map((page) => [page.caption, this.choiceOf(page)] as const),
    }
  }

  private choiceOf(page: PivotCube['pages'][number]): PivotCell {
    // A choice on the page itself goes before the shown items of the field settings.
    const chosen = page.shown.length ? page.shown : page.settings.shownItems
    const all = new Map(page.items.map((item) => [itemKey(item), item]))
    const shown = chosen ?? (page.allowsSeveral && all.size === 1 ? [...all.values()] : [])
    if (shown.length === 1) return this.labelOf(page, shown[0]!)
    // Of five items, none or all five chosen read "(All)" and three read "(Multiple Items)"; a
    // single one has already returned its own label.
    return { value: shown.length && shown.length < all.size ? '(Multiple Items)' : '(All)' }
  }

  private formOf({ settings }: PivotField): PivotTableRecord['layout'] {
    return settings.layout ?? this.table.layout
  }

  private textOf(field: PivotField, item: CellValue): string {
    // A caption given for the item replaces its text, even for blanks and numbers.
    const caption = field.settings.captions?.find((one) => itemKey(one.item) === itemKey(item))?.caption
    if (caption !== undefined) return caption
    if (typeof item === 'string') return item
    return item === null ? '(blank)' : this.show(item, field.numberFormat)
  }

  /** Numbers stay numbers, so that they can be formatted and sorted. */
  private labelOf(field: PivotField, item: CellValue): PivotCell {
    // A number with a caption becomes text, as the caption couldn't be shown in a numeric cell.
    const hasCaption = field.settings.captions?.some((one) => itemKey(one.item) === itemKey(item))
    if (typeof item !== 'number' || hasCaption) return { value: this.textOf(field, item) }
    return { value: item, ...(field.numberFormat ? { numberFormat: field.numberFormat } : {}) }
  }

  private addLine(
    kind: PivotLine['kind'],
    node: PivotNode,
    labels: ReadonlyMap<number, PivotCell>,
    { hasValues = true, aggregation }: { hasValues?: boolean; aggregation?: PivotAggregation } = {},
  ): void {
    // The value is only a filler for lines: `valueCell` takes the value field from the column.
    this.lines.push({ kind, node, labels, hasValues, value: 0, ...(aggregation ? { aggregation } : {}) })
  }

  /** `open` has the labels of outer items that still wait for their first row. */
  private addLines(parent: PivotNode, labelAt: readonly number[], open: ReadonlyMap<number, PivotCell>): void {
    const { rows } = this.cube
    const depth = parent.depth
    const field = rows[depth]!
    const { settings } = field
    const column = labelAt[depth]!
    // The outermost field in the same label column. The distance from it is the indent, so the
    // third of three compact fields is indented by 2.
    const first = labelAt.indexOf(column)
    const isInnermost = depth === rows.length - 1
    const form = this.formOf(field)
    const { subtotals, subtotalsBelow = false, repeatsLabels = false } = settings
    let waiting = open
    for (const node of parent.children) {
      const label = this.labelOf(field, node.item)
      const indented = depth > first ? { ...label, indent: depth - first } : label
      const labels = new Map(waiting).set(column, indented)
      // Outer labels stand beside the first child only. They are kept for the following children
      // if this field or one outside it repeats labels.
      if (!repeatsLabels && !this.repeatsOuter(depth)) waiting = new Map()
      // A collapsed item is laid out like an innermost one: a single line with its totals, and
      // nothing of what lies below it.
      const isCollapsed = settings.collapsedItems?.some((item) => itemKey(item) === itemKey(node.item)) ?? false
      if (isInnermost || isCollapsed) {
        this.addLine('item', node, labels)
        continue
      }
      // Undefined subtotals mean one total by the value field's own function; an empty list means
      // none.
      const hasTotals = subtotals === undefined || subtotals.length > 0
      // Tabular items have no line of their own to hold totals, and chosen functions may need
      // several lines, so both put totals below.
      const isBelow = form === 'tabular' || subtotalsBelow || (subtotals?.length ?? 0) > 0
      // In tabular form the item's label waits for the line of its first child. In the other forms
      // the item takes its own line, so the children start without waiting labels.
      if (form === 'tabular') this.addLines(node, labelAt, labels)
      else {
        this.addLine('item', node, labels, { hasValues: hasTotals && !isBelow })
        this.addLines(node, labelAt, new Map())
      }
      if (hasTotals && isBelow) {
        const text = this.textOf(field, node.item)
        // One line for each function: an item North with the default total gives "North Total".
        // The undefined entry leaves the function to the value field.
        for (const aggregation of subtotals ?? [undefined]) {
          const name = aggregation ? AGGREGATION_NAMES[aggregation] : 'Total'
          const total = { value: `${text} ${name}`, ...(depth > first ? { indent: depth - first } : {}) }
          this.addLine('subtotal', node, new Map([[column, total]]), aggregation ? { aggregation } : {})
        }
      }
      if (settings.hasBlankLines) this.addLine('blank', node, new Map(), { hasValues: false })
    }
  }

  private repeatsOuter(depth: number): boolean {
    return this.cube.rows.slice(0, depth).some(({ settings }) => settings.repeatsLabels)
  }

  private addColumns(parent: PivotNode): void {
    const { columns, values } = this.cube
    const add = (kind: PivotLine['kind'], node: PivotNode, aggregation?: PivotAggregation) => {
      // Every place on the column axis takes one column for each value field, so three items and
      // two values make six columns before any totals.
      for (let value = 0; value < values.length; value++) {
        this.columns.push({ kind, node, value, hasValues: true, ...(aggregation ? { aggregation } : {}) })
      }
    }
    // Without column fields the values stand side by side at the root, as items and not as grand
    // totals.
    if (!columns.length) return add('item', parent)
    const field = columns[parent.depth]!
    const { subtotals = [undefined], collapsedItems } = field.settings
    for (const node of parent.children) {
      const isCollapsed = collapsedItems?.some((item) => itemKey(item) === itemKey(node.item))
      if (node.depth === columns.length || isCollapsed) {
        add('item', node)
        continue
      }
      this.addColumns(node)
      for (const aggregation of subtotals) add('subtotal', node, aggregation)
    }
    // Only the call for the root has a parent node without a parent, so the grand total is added
    // once and after all items.
    if (!parent.parent && this.table.showColumnGrandTotals && parent.children.length) add('grand', parent)
  }

  private headers(labelAt: readonly number[], labelColumns: number): PivotCell[][] {
    const { cube, table } = this
    const { rows, columns, values } = cube
    const hasMany = values.length > 1
    const width = labelColumns + this.columns.length
    const blankRow = () => Array.from({ length: width }, () => BLANK)
    // Hiding headers blanks the captions of fields alone; names of values and labels of items go
    // on showing.
    const caption = (text: string): PivotCell => (table.hidesHeaders ? BLANK : { value: text })
    const isCompact = (fields: readonly PivotField[]) => fields.length > 0 && this.formOf(fields[0]!) === 'compact'
    const result: PivotCell[][] = []
    if (columns.length) {
      const top = blankRow()
      // A single value is named in the corner; several are named in the last header row or within
      // the texts of totals.
      if (labelColumns && values.length === 1) top[0] = { value: values[0]!.name }
      const names = isCompact(columns)
        ? [table.captions?.columns ?? 'Column Labels']
        : [...columns.map((field) => field.caption), ...(hasMany ? ['Values'] : [])]
      names.forEach((name, index) => {
        // Captions beyond the width are dropped, which keeps all rows equally long when there are
        // few columns.
        if (labelColumns + index < width) top[labelColumns + index] = caption(name)
      })
      result.push(top)
      columns.forEach((field, depth) => {
        const line = blankRow()
        let last: PivotNode | undefined
        this.columns.forEach(({ kind, node, value, aggregation }, index) => {
          const at = labelColumns + index
          const name = values[value]!.name
          if (kind === 'grand') {
            // Grand totals are named in the first field's row only; the rows below stay empty in
            // that column.
            if (depth === 0) line[at] = { value: hasMany ? `Total ${name}` : this.total }
          } else if (kind === 'subtotal') {
            // A subtotal is named in the row of the field it totals. With several values the name
            // of the value takes the place of the function.
            if (node.depth === depth + 1) {
              const text = this.textOf(field, node.item)
              const word = hasMany ? name : aggregation ? AGGREGATION_NAMES[aggregation] : 'Total'
              line[at] = { value: `${text} ${word}` }
            }
          } else if (node.depth > depth) {
            // Climbs from the column's node to its ancestor in this row. The label is written
            // where that ancestor changes, so an item over four columns is named once unless
            // labels repeat. Nodes are compared by identity, so the same item under another parent
            // is named again.
            let own = node
            while (own.depth > depth + 1) own = own.parent!
            if (own !== last || field.settings.repeatsLabels) line[at] = this.labelOf(field, own.item)
            last = own
          }
        })
        result.push(line)
      })
    }
    if (!columns.length || hasMany) {
      const line = blankRow()
      this.columns.forEach(({ kind, value }, index) => {
        // Totals are skipped because the rows above already include the name of their value.
        if (kind === 'item') line[labelColumns + index] = { value: values[value]!.name }
      })
      if (values.length || labelColumns) result.push(line)
    }
    const last = result.at(-1)
    if (last && rows.length) {
      rows.forEach((field, depth) => {
        // Fields that share a column would overwrite each other, so only the first of them writes
        // its caption.
        if (labelAt.indexOf(labelAt[depth]!) !== depth) return
        const isShared = this.formOf(field) === 'compact'
        last[labelAt[depth]!] = caption(
          isShared && depth === 0 ? (table.captions?.rows ?? 'Row Labels') : field.caption,
        )
      })
    }
    return result
  }

  private valueCell(line: PivotLine, column: PivotLine): PivotCell {
    if (!line.hasValues) return BLANK
    const { numberFormat } = this.cube.values[column.value]!
    const value = shownValue(this.cube, line, column)
    return value === null || !numberFormat ? { value } : { value, numberFormat }
  }
}

/** The value where a row and a column meet, as a share, rank or running total if the field asks for it. */
function shownValue(cube: PivotCube, line: PivotLine, column: PivotLine): Scalar {
  const { value } = column
  // Where two subtotals cross, the function of the line goes before that of the column.
  const aggregation = line.aggregation ?? column.aggregation
  const at = (row: PivotNode | undefined, across: PivotNode | undefined) =>
    row && across ? cube.total(row, across, value, aggregation) : null
  const own = at(line.node, column.node)
  const { showValuesAs = 'normal', baseField } = cube.values[value]!.settings
  // An error or an empty value of the cell itself comes through unchanged before the whole is
  // looked at. A 25 in a whole of 200 gives 0.125.
  const shareOf = (whole: Scalar): Scalar => {
    if (typeof own !== 'number') return own
    if (typeof whole !== 'number') return whole
    return whole === 0 ? CellError.of('#DIV/0!') : own / whole
  }
  switch (showValuesAs) {
    case 'normal':
      return own
    case 'percentOfGrandTotal':
      return shareOf(at(cube.rowRoot, cube.columnRoot))
    case 'percentOfRowTotal':
      return shareOf(at(line.node, cube.columnRoot))
    case 'percentOfColumnTotal':
      return shareOf(at(cube.rowRoot, column.node))
  }
  // The others compare an item with those beside it.
  const isBase = ({ column: name }: PivotField) =>
    name === baseField || cube.source.position(name) === cube.source.position(baseField ?? '')
  // The columns serve as base only if the base field is found there and not among the rows;
  // otherwise the comparison runs down the rows.
  const across = baseField !== undefined && !cube.rows.some(isBase) && cube.columns.some(isBase)
  const fields = across ? cube.columns : cube.rows
  const found = baseField === undefined ? -1 : fields.findIndex(isBase)
  // Node depths start at 1 for the first field, hence the added 1. An unknown base stands for the
  // innermost field.
  const depth = (found < 0 ? fields.length - 1 : found) + 1
  const node = across ? column.node : line.node
  // A total outside the base field has no item of that field to compare, so the cell stays empty.
  if (node.depth < depth) return null
  const beside = besideAt(node, depth)
  const amounts = beside.nodes.map((one) => (across ? at(line.node, one) : at(one, column.node)))
  if (showValuesAs === 'runningTotal') {
    const upTo = amounts.slice(0, beside.index + 1)
    // The first error up to here takes over the sum. Empty values count as 0, so 10, empty and 5
    // run 10, 10, 15.
    return upTo.find((one) => one instanceof CellError) ?? upTo.reduce<number>((sum, one) => sum + Number(one ?? 0), 0)
  }
  if (typeof own !== 'number') return own
  // Equal amounts share a rank and leave no gap: 9, 9 and 7 rank 1, 1 and 2 from the largest.
  const others = new Set(amounts.filter((one) => typeof one === 'number'))
  return 1 + [...others].filter((one) => (showValuesAs === 'rankLargest' ? one > own : one < own)).length
}

/** The nodes that differ from one only in the item at that depth, in their order. */
function besideAt(
  node: PivotNode,
  depth: number,
): { readonly nodes: readonly (PivotNode | undefined)[]; readonly index: number } {
  const below: PivotNode[] = []
  let base = node
  while (base.depth > depth) {
    below.unshift(base)
    base = base.parent!
  }
  const siblings = base.parent!.children
  // Follows the same inner items below each sibling: from March in 2023, compared by year, it
  // leads to March in 2022. A sibling without such an item gives undefined and keeps its place, so
  // that the index still fits.
  const nodes = siblings.map((sibling) =>
    below.reduce<PivotNode | undefined>(
      (one, { item }) => one?.children.find((child) => itemKey(child.item) === itemKey(item)),
      sibling,
    ),
  )
  return { nodes, index: siblings.indexOf(base) }
}
