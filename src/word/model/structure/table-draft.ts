import { isEqual } from '@/schema'
import type { TableBlock, TableCell, TableRow } from '../records/block'
import { tableCellGrid } from './table-grid'

/** Twentieths of a point. */
type Twips = number

const TWIPS_PER_UNIT: Readonly<Record<string, number>> = { pt: 20, px: 15, in: 1440, cm: 1440 / 2.54, mm: 144 / 2.54 }

/** A width in twips; nothing for shares of something else. */
export function twipsOf(width: string | number | undefined): Twips | undefined {
  if (typeof width === 'number') return Math.round(width * 15)
  const match = /^([\d.]+)([a-z]+)$/.exec(width ?? '')
  const unit = match && TWIPS_PER_UNIT[match[2]!]
  return unit ? Math.round(Number(match[1]) * unit) : undefined
}

export const pointsText = (twips: Twips): string => `${twips / 20}pt`

/** Equal parts; the last one takes what rounding leaves. */
export function shareOut(total: Twips, count: number): Twips[] {
  const part = Math.floor(total / count)
  return Array.from({ length: count }, (_, index) => (index === count - 1 ? total - part * (count - 1) : part))
}

const sumOf = (widths: readonly Twips[]): Twips => widths.reduce((sum, width) => sum + width, 0)

/** Shares a width out by what the columns have. */
function stretch(widths: Twips[], total: Twips): void {
  const sum = sumOf(widths) || 1
  let rest = total
  widths.forEach((width, index) => {
    const next = index === widths.length - 1 ? rest : Math.round((width * total) / sum)
    widths[index] = next
    rest -= next
  })
}

type Columns = NonNullable<TableBlock['columns']>

/** What a pending change of a table keeps of its columns, where it has changed them. */
export const formerColumns = ({ propertyRevision }: TableBlock): Columns | undefined =>
  (propertyRevision?.previous as Pick<TableBlock, 'columns'> | undefined)?.columns

function withFormerColumns(table: TableBlock, widths: readonly Twips[]): TableBlock {
  const { propertyRevision: change } = table
  const columns = widths.map((width) => ({ width: pointsText(width) }))
  if (!change || isEqual(columns, formerColumns(table))) return table
  return { ...table, propertyRevision: { ...change, previous: { ...(change.previous as object), columns } } }
}

/** A cell with its place in the grid. */
export interface CellPlace {
  cell: TableCell
  row: number
  rows: number
  column: number
  columns: number
}

interface RowDraft {
  row: Omit<TableRow, 'cells'>
  /** Grid columns left free at the beginning and at the end. */
  before: number
  after: number
}

export const coversRow = ({ row, rows }: CellPlace, at: number): boolean => row <= at && at < row + rows
export const coversColumn = ({ column, columns }: CellPlace, at: number): boolean =>
  column <= at && at < column + columns

/**
 * A table as a grid, so that rows and columns can come and go while every row covers the same columns. Merged cells stand
 * once, with all that they cover.
 */
export class TableDraft {
  readonly widths: Twips[]
  readonly rows: RowDraft[]
  places: CellPlace[]
  /** Where nobody gave a column a width, they share the table by their texts, until somebody does. */
  hasWidths: boolean
  /** The columns' widths before a tracked change of them. They come and go like the others. */
  private readonly former: Twips[] | undefined
  /** What the grid gave each cell at first, by their ids. */
  private readonly given: ReadonlyMap<string, Twips>

  constructor(
    private readonly table: TableBlock,
    /** Shared out where the table names no widths. */
    availableWidth: Twips,
  ) {
    const grid = tableCellGrid(table)
    const count = Math.max(
      1,
      table.columns?.length ?? 0,
      ...grid.map(({ columnEnd }) => columnEnd + 1),
      ...table.rows.map((row) => (row.gridBefore ?? 0) + (row.gridAfter ?? 0)),
    )
    const known = Array.from({ length: count }, (_, index) => twipsOf(table.columns?.[index]?.width))
    const stated = [...(table.columns ?? []), ...grid.map(({ cell }) => cell)]
    this.hasWidths = !table.columns?.length || stated.some(({ width }) => width !== undefined && width !== 'auto')
    const rest = known.filter((width) => width === undefined).length
    const used = known.reduce<Twips>((sum, width) => sum + (width ?? 0), 0)
    const shares = rest > 0 ? shareOut(Math.max(rest * 240, availableWidth - used), rest) : []
    this.widths = known.map((width) => width ?? shares.shift()!)
    const former = formerColumns(table)?.map(({ width }) => twipsOf(width))
    this.former = former?.length === count && former.every((width) => width !== undefined) ? former : undefined
    this.rows = table.rows.map((whole) => {
      const { cells: _, ...row } = whole
      return { row, before: row.gridBefore ?? 0, after: row.gridAfter ?? 0 }
    })
    this.places = grid.map(({ cell, rowIndex, rowEndIndex, columnStart, columnEnd }) => ({
      cell,
      row: rowIndex,
      // A merge that a file lets run past the last row ends there.
      rows: Math.min(rowEndIndex, table.rows.length - 1) - rowIndex + 1,
      column: columnStart,
      columns: columnEnd - columnStart + 1,
    }))
    this.given = new Map(this.places.map((place) => [place.cell.id, this.widthOf(place)]))
  }

  get columnCount(): number {
    return this.widths.length
  }

  widthOf({ column, columns }: Pick<CellPlace, 'column' | 'columns'>): Twips {
    return sumOf(this.widths.slice(column, column + columns))
  }

  inRow(at: number): CellPlace[] {
    return this.places.filter((place) => coversRow(place, at)).toSorted((a, b) => a.column - b.column)
  }

  placeOf(cellId: string): CellPlace | undefined {
    return this.places.find(({ cell }) => cell.id === cellId)
  }

  /** New rows at a place. Merged cells that cross it grow; `make` gives the others, each like one of the model row. */
  insertRows(
    at: number,
    rows: readonly Omit<TableRow, 'cells'>[],
    model: number,
    make: (like: CellPlace, row: number) => TableCell,
  ): void {
    const like = this.rows[model]!
    const neighbours = this.inRow(model)
    const crossing = new Set(this.places.filter((place) => place.row < at && place.row + place.rows > at))
    for (const place of this.places) if (place.row >= at) place.row += rows.length
    for (const place of crossing) place.rows += rows.length
    this.rows.splice(at, 0, ...rows.map((row) => ({ ...like, row })))
    rows.forEach((_, index) => {
      for (const place of neighbours) {
        if (crossing.has(place)) continue
        const { column, columns } = place
        this.places.push({ cell: make(place, index), row: at + index, rows: 1, column, columns })
      }
    })
  }

  /** A merged cell that begins in the row goes on in the next one, with its content. */
  removeRow(at: number): void {
    this.places = this.places.filter((place) => {
      if (coversRow(place, at)) place.rows--
      else if (place.row > at) place.row--
      return place.rows > 0
    })
    this.rows.splice(at, 1)
  }

  /**
   * New columns at a place; cells that cross it grow. `make` gives the others, each like the one beside it. The table gets
   * wider as long as there is room, then its columns become narrower.
   */
  insertColumns(
    at: number,
    count: number,
    make: (like: CellPlace, column: number) => TableCell,
    room: Twips = 0,
  ): void {
    const total = sumOf(this.widths)
    const neighbour = at > 0 ? at - 1 : 0
    const likes = this.places.filter((place) => coversColumn(place, neighbour))
    const crossing = new Set(this.places.filter((place) => place.column < at && place.column + place.columns > at))
    for (const place of this.places) if (place.column >= at) place.column += count
    for (const place of crossing) place.columns += count
    for (const row of this.rows) {
      if (row.before > at || (at > 0 && row.before === at)) row.before += count
      else if (this.columnCount - row.after < at || (row.after > 0 && this.columnCount - row.after === at)) {
        row.after += count
      }
    }
    for (const like of likes) {
      if (crossing.has(like)) continue
      for (let index = 0; index < count; index++) {
        const { row, rows } = like
        this.places.push({ cell: make(like, index), row, rows, column: at + index, columns: 1 })
      }
    }
    const width = this.widths[neighbour]!
    this.widths.splice(at, 0, ...Array<Twips>(count).fill(width))
    this.stretch(Math.min(total + count * width, Math.max(total, room)))
    if (!this.former) return
    const before = sumOf(this.former)
    this.former.splice(at, 0, ...Array<Twips>(count).fill(this.former[neighbour]!))
    stretch(this.former, before)
  }

  /** The others may take the room, so that the table stays as wide as it is. */
  removeColumns(columns: Iterable<number>, keepsWidth: boolean): void {
    const grids = [this.widths, ...(this.former ? [this.former] : [])].map((grid) => [grid, sumOf(grid)] as const)
    for (const column of [...new Set(columns)].toSorted((a, b) => b - a)) this.removeColumn(column)
    if (keepsWidth) for (const [grid, total] of grids) stretch(grid, total)
  }

  private removeColumn(at: number): void {
    this.places = this.places.filter((place) => {
      if (coversColumn(place, at)) place.columns--
      else if (place.column > at) place.column--
      return place.columns > 0
    })
    for (const row of this.rows) {
      if (at < row.before) row.before--
      else if (at >= this.columnCount - row.after) row.after--
    }
    this.widths.splice(at, 1)
    this.former?.splice(at, 1)
  }

  /** Shares a width out by what the columns have. */
  stretch(total: Twips): void {
    stretch(this.widths, total)
  }

  /** Cuts up a column. */
  divideColumn(at: number, count: number): void {
    for (const grid of [this.widths, this.former]) grid?.splice(at, 1, ...shareOut(grid[at]!, count))
  }

  /** The smallest rectangle of whole cells round some others. */
  rectangleAround(places: readonly CellPlace[]): CellPlace[] {
    let inside = [...places]
    for (;;) {
      const top = Math.min(...inside.map(({ row }) => row))
      const left = Math.min(...inside.map(({ column }) => column))
      const bottom = Math.max(...inside.map(({ row, rows }) => row + rows))
      const right = Math.max(...inside.map(({ column, columns }) => column + columns))
      const next = this.places.filter(
        ({ row, rows, column, columns }) =>
          row < bottom && row + rows > top && column < right && column + columns > left,
      )
      if (next.length === inside.length) return next.toSorted((a, b) => a.row - b.row || a.column - b.column)
      inside = next
    }
  }

  toTable(): TableBlock {
    const rows = this.rows.map(({ row, before, after }, index): TableRow => {
      const { gridBefore: _, gridAfter: __, ...rest } = row
      const cells = this.places
        .filter((place) => place.row === index)
        .toSorted((a, b) => a.column - b.column)
        .map((place) => this.toCell(place))
      return { ...rest, ...(before > 0 && { gridBefore: before }), ...(after > 0 && { gridAfter: after }), cells }
    })
    const columns = this.widths.map((width, index) => {
      if (!this.hasWidths) return {}
      const known = this.table.columns?.[index]
      return known && twipsOf(known.width) === width ? known : { width: pointsText(width) }
    })
    const { former, table } = this
    const isCounted = former?.length === columns.length
    return { ...(isCounted ? withFormerColumns(table, former) : table), columns, rows }
  }

  private toCell(place: CellPlace): TableCell {
    const { cell, rows, columns } = place
    const width = this.widthOf(place)
    // Shares of the table and widths that a file leaves out stay as they are, and others as long as the grid does.
    const known = this.given.get(cell.id) === width ? undefined : twipsOf(cell.width)
    const isSame =
      (cell.rowSpan ?? 1) === rows && (cell.columnSpan ?? 1) === columns && (known === undefined || known === width)
    if (isSame) return cell
    const { rowSpan: _, columnSpan: __, verticalMerge: ___, ...rest } = cell
    return {
      ...rest,
      ...(columns > 1 && { columnSpan: columns }),
      ...(rows > 1 && { rowSpan: rows }),
      ...(known !== undefined && { width: pointsText(width) }),
    }
  }
}
