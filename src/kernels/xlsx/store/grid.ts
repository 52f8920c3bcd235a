import type { TextRun } from '@/spreadsheet/session/model'
import type { Area } from './area'
import type { CellExtras } from './extras'
import {
  BOOLEAN,
  type CellPage,
  copyPage,
  createPage,
  EMPTY,
  ERROR,
  NUMBER,
  OWN_TEXT,
  PAGE_ROWS,
  pageLength,
  TEXT,
} from './page'
import type { TextTable } from './texts'
import { CellError, type Scalar } from './value'

/** The pages of 256 rows by column, and what the rows themselves have. Shared like pages: see `CellPage.owner`. */
export interface RowBlock {
  readonly owner: number
  readonly pages: (CellPage | undefined)[]
  /** Numbers of row formats in the workbook's table; 0 for rows without one. */
  rows: Uint32Array | undefined
  /** `owner` of the rows: they stay shared while only cells are written. */
  rowsOwner: number
}

/**
 * The cells of a sheet, in blocks of 256 rows. Ranges are loops over the typed arrays of pages:
 *
 *     const page = grid.pageAt(row, column) // holds rows from row & ~255 on
 *     if (page?.kinds[row & 255] === NUMBER) sum += page.numbers[row & 255]
 *
 * Reading is always allowed. Whoever writes must have got the grid from `Workbook.edit`.
 */
export class CellGrid {
  constructor(
    readonly owner: number,
    readonly texts: TextTable,
    readonly blocks: (RowBlock | undefined)[] = [],
  ) {}

  /** The same cells for another owner. Blocks and pages are shared until one of the two writes. */
  fork(owner: number): CellGrid {
    return new CellGrid(owner, this.texts, this.blocks.slice())
  }

  /** The page that holds a cell, or nothing when no cell near it is populated. Read only. */
  pageAt(row: number, column: number): CellPage | undefined {
    return this.blocks[row >>> 8]?.pages[column]
  }

  value(row: number, column: number): Scalar {
    const page = this.pageAt(row, column)
    return page ? pageValue(page, row & 255, this.texts) : null
  }

  /** The formatted runs of the cell's text, if it has them. */
  runs(row: number, column: number): readonly TextRun[] | undefined {
    const page = this.pageAt(row, column)
    return page?.kinds[row & 255] === TEXT ? this.texts.runsOf(page.numbers[row & 255]!) : undefined
  }

  /** The number of the cell's formula, below 0 in a cell that an array fills, else 0. */
  formula(row: number, column: number): number {
    return this.pageAt(row, column)?.formulas?.[row & 255] ?? 0
  }

  /** Index of the cell's own format plus one; 0 when it has none. */
  style(row: number, column: number): number {
    return this.pageAt(row, column)?.styles?.[row & 255] ?? 0
  }

  extras(row: number, column: number): CellExtras | undefined {
    return this.pageAt(row, column)?.extras?.get(row & 255)
  }

  /** Whether the cell has a value, formula, format or anything else. */
  isPopulated(row: number, column: number): boolean {
    const page = this.pageAt(row, column)
    return page !== undefined && isPopulatedIn(page, row & 255)
  }

  /** Number of the row's format in the workbook's table, or 0. */
  rowFormat(row: number): number {
    return this.blocks[row >>> 8]?.rows?.[row & 255] ?? 0
  }

  /** A page to write into, with room for the cell. */
  editPage(row: number, column: number): CellPage {
    const block = this.editBlock(row >>> 8)
    const page = block.pages[column]
    const index = row & 255
    if (page && page.owner === this.owner && index < page.kinds.length) return page
    const length = Math.max(pageLength(index), page?.kinds.length ?? 0)
    const own = page ? copyPage(page, this.owner, length) : createPage(this.owner, length)
    // A column far to the right must not turn the list into a dictionary.
    while (block.pages.length < column) block.pages.push(undefined)
    return (block.pages[column] = own)
  }

  editBlock(index: number): RowBlock {
    const block = this.blocks[index]
    if (block?.owner === this.owner) return block
    while (this.blocks.length < index) this.blocks.push(undefined)
    return (this.blocks[index] = {
      owner: this.owner,
      pages: block ? block.pages.slice() : [],
      rows: block?.rows,
      rowsOwner: block?.rowsOwner ?? this.owner,
    })
  }

  /** Writes a constant: texts go to the text table. The cell's formula stays, so clear it first. */
  setValue(row: number, column: number, value: Scalar): void {
    if (typeof value === 'string') this.put(row, column, TEXT, this.texts.add(value))
    else this.setResult(row, column, value)
  }

  /** Writes a text by its number in the text table, such as one with formatted runs. */
  setText(row: number, column: number, text: number): void {
    this.put(row, column, TEXT, text)
  }

  /** Writes a result of a formula. */
  setResult(row: number, column: number, value: Scalar): void {
    if (typeof value === 'number') {
      if (Number.isFinite(value)) this.put(row, column, NUMBER, value)
      else this.put(row, column, ERROR, CellError.of('#NUM!').code)
    } else if (typeof value === 'string') {
      this.put(row, column, OWN_TEXT, 0)
      const page = this.editPage(row, column)
      ;(page.texts ??= [])[row & 255] = value
    } else if (typeof value === 'boolean') this.put(row, column, BOOLEAN, value ? 1 : 0)
    else if (value) this.put(row, column, ERROR, value.code)
    else if (this.pageAt(row, column)) this.put(row, column, EMPTY, 0)
  }

  setFormula(row: number, column: number, formula: number): void {
    if (!formula && !this.formula(row, column)) return
    const page = this.editPage(row, column)
    ;(page.formulas ??= new Int32Array(page.kinds.length))[row & 255] = formula
  }

  setStyle(row: number, column: number, style: number): void {
    if (!style && !this.style(row, column)) return
    const page = this.editPage(row, column)
    ;(page.styles ??= new Uint32Array(page.kinds.length))[row & 255] = style
  }

  /** Undefined removes them. */
  setExtras(row: number, column: number, extras: CellExtras | undefined): void {
    if (!extras && !this.extras(row, column)) return
    const page = this.editPage(row, column)
    if (extras) (page.extras ??= new Map()).set(row & 255, extras)
    else page.extras?.delete(row & 255)
  }

  setRowFormat(row: number, format: number): void {
    if (!format && !this.rowFormat(row)) return
    const block = this.editBlock(row >>> 8)
    if (!block.rows || block.rowsOwner !== this.owner) {
      block.rows = block.rows?.slice() ?? new Uint32Array(PAGE_ROWS)
      block.rowsOwner = this.owner
    }
    block.rows[row & 255] = format
  }

  /** Calls for each populated cell of an area, column by column within blocks of rows. The caller may write the cell. */
  forEachIn({ top, left, bottom, right }: Area, visit: (row: number, column: number) => void): void {
    for (let index = top >>> 8; index <= bottom >>> 8 && index < this.blocks.length; index++) {
      const pages = this.blocks[index]?.pages ?? []
      const first = Math.max(top - index * PAGE_ROWS, 0)
      const last = Math.min(bottom - index * PAGE_ROWS, PAGE_ROWS - 1)
      for (let column = left; column <= right && column < pages.length; column++) {
        const page = pages[column]
        for (let row = first; page && row <= last && row < page.kinds.length; row++) {
          if (isPopulatedIn(page, row)) visit(index * PAGE_ROWS + row, column)
        }
      }
    }
  }

  /** The smallest area that holds all populated cells. */
  usedArea(): Area | undefined {
    let used: Area | undefined
    this.blocks.forEach((block, index) => {
      const area = block && usedAreaOf(block, block.owner !== this.owner)
      if (!area) return
      const top = index * PAGE_ROWS
      used = {
        top: used?.top ?? top + area.top,
        left: Math.min(used?.left ?? area.left, area.left),
        bottom: top + area.bottom,
        right: Math.max(used?.right ?? 0, area.right),
      }
    })
    return used
  }

  private put(row: number, column: number, kind: number, number: number): void {
    const page = this.editPage(row, column)
    const index = row & 255
    if (page.kinds[index] === OWN_TEXT && page.texts) page.texts[index] = undefined
    page.kinds[index] = kind
    page.numbers[index] = number
  }
}

/** The value of a page's cell; `index` is its row & 255. */
export function pageValue(page: CellPage, index: number, texts: TextTable): Scalar {
  switch (page.kinds[index]) {
    case NUMBER:
      return page.numbers[index]!
    case TEXT:
      return texts.get(page.numbers[index]!)
    case OWN_TEXT:
      return page.texts![index]!
    case BOOLEAN:
      return page.numbers[index] === 1
    case ERROR:
      return CellError.fromCode(page.numbers[index]!)
    default:
      return null
  }
}

export function hasContentIn(page: CellPage, index: number): boolean {
  return page.kinds[index]! > EMPTY || !!page.formulas?.[index]
}

export function isPopulatedIn(page: CellPage, index: number): boolean {
  return hasContentIn(page, index) || !!page.styles?.[index] || !!page.extras?.has(index)
}

/** Lists may be sorted so that a column's numbers come last. */
const ROWS_LOOKED_AT = 50_000

/** Where a list's column has its first number, whose format tells what the column holds; its top if none is found. */
export function rowOfFirstNumber(cells: CellGrid, column: number, top: number, bottom: number): number {
  const last = Math.min(bottom, top + ROWS_LOOKED_AT)
  for (let row = top; row <= last; row++) if (typeof cells.value(row, column) === 'number') return row
  return top
}

const usedAreas = new WeakMap<RowBlock, Area | null>()

/** The populated area of a block, rows counted within it. Found once for a block that nobody can change any more. */
function usedAreaOf(block: RowBlock, isShared: boolean): Area | null {
  const known = usedAreas.get(block)
  if (known !== undefined) return known
  let top = PAGE_ROWS
  let left = Infinity
  let bottom = -1
  let right = -1
  block.pages.forEach((page, column) => {
    if (!page) return
    let first = 0
    let last = page.kinds.length - 1
    while (first <= last && !isPopulatedIn(page, first)) first++
    if (first > last) return
    while (!isPopulatedIn(page, last)) last--
    top = Math.min(top, first)
    bottom = Math.max(bottom, last)
    left = Math.min(left, column)
    right = column
  })
  const area = bottom < 0 ? null : { top, left, bottom, right }
  if (isShared) usedAreas.set(block, area)
  return area
}
