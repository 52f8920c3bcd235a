import {
  BLOCK_ROWS,
  type CellBlock,
  type CellRecord,
  type CellStyle,
  type CellValue,
  createSheetCells,
  type SheetCells,
} from '@/spreadsheet/session/model'
import { readDataTable } from '../analysis/data-tables'
import type { FormulaEngine } from '../calculation'
import { areaName, cellName } from '../package/references'
import {
  type ArrayArea,
  arrayAt,
  CellError,
  type CellPage,
  isPopulatedIn,
  pageValue,
  type RowBlock,
  type Scalar,
  type Sheet,
  TEXT,
  type Workbook,
} from '../store'

type Arrays = Sheet['arrays']
type CellLook = ReturnType<CellBlock['look']>

export function cellValueOf(value: Scalar): CellValue {
  return value instanceof CellError ? value.text : value
}

/** The records of a page at one place: a page that moves to another column says other formulas there. */
interface PageRecords {
  readonly top: number
  readonly column: number
  readonly records: (CellRecord | undefined)[]
  /** The page that this one replaced: cells that are the same have the same record. */
  before: CellPage | undefined
}

/**
 * Makes the records by which the application sees cells: when they are asked for, and each once. A page has its records
 * for good, because a kept page never changes; those of equal cells pass on to the page that replaces it.
 */
export class CellRecords {
  private readonly pages = new WeakMap<CellPage, PageRecords>()
  private readonly blocks = new WeakMap<
    RowBlock,
    { readonly view: StoreBlock; readonly arrays: readonly ArrayArea[] }
  >()

  constructor(
    private readonly workbook: Workbook,
    private readonly engine: FormulaEngine,
    /** The look of a format; undefined for the one that cells have anyway. */
    private readonly styleOf: (index: number) => CellStyle | undefined,
  ) {}

  /** The cells of a sheet whose content is kept. `before` is the view that it replaces. */
  view(sheet: Sheet, before?: Sheet): SheetCells {
    const { arrays } = sheet
    const held = arraysByBlock(arrays)
    const blocks = sheet.cells.blocks.map((block, index) => {
      if (!block) return undefined
      const known = this.blocks.get(block)
      const own = held.get(index) ?? []
      if (known?.arrays.length === own.length && own.every((area, at) => area === known.arrays[at])) return known.view
      const old = known ? undefined : before?.cells.blocks[index]
      if (old) this.passOn(old, block, index * BLOCK_ROWS)
      const view = new StoreBlock(
        block,
        (page, row, column) => this.cell(arrays, page, index * BLOCK_ROWS + row, column),
        (page, row) => this.look(page, row),
      )
      this.blocks.set(block, { view, arrays: own })
      return view
    })
    return createSheetCells(blocks)
  }

  private passOn(old: RowBlock, next: RowBlock, top: number): void {
    next.pages.forEach((page, column) => {
      const before = old.pages[column]
      if (!page || !before || page === before || this.pages.has(page)) return
      // Only neighbouring versions are ever compared, so older ones can go.
      const known = this.pages.get(before)
      if (known) known.before = undefined
      this.pages.set(page, { top, column, records: [], before })
    })
  }

  private cell(arrays: Arrays, page: CellPage, row: number, column: number): CellRecord {
    const top = row - (row & 255)
    const index = row & 255
    let known = this.pages.get(page)
    if (known?.column !== column || known.top !== top) {
      known = { top, column, records: [], before: undefined }
      this.pages.set(page, known)
    }
    const { before, records } = known
    const record = (records[index] ??=
      before && isSameCell(before, page, index)
        ? this.cell(arrays, before, row, column)
        : this.make(arrays, page, row, column))
    // An array may have grown while this cell stayed the same.
    if (!record.formulaRange || record.formulaRange === arrayRange(arrays, page.formulas![index]!, row, column)) {
      return record
    }
    return (records[index] = this.make(arrays, page, row, column))
  }

  private look(page: CellPage, index: number): CellLook {
    const own = page.styles?.[index] ?? 0
    const runs = page.kinds[index] === TEXT ? this.workbook.texts.runsOf(page.numbers[index]!) : undefined
    const style = this.styleOf(own ? own - 1 : 0)
    return { ...(style ? { style } : {}), ...(runs ? { richText: runs } : {}) }
  }

  private make(arrays: Arrays, page: CellPage, row: number, column: number): CellRecord {
    const index = row & 255
    const { texts, formulas } = this.workbook
    const formula = page.formulas?.[index] ?? 0
    const value = cellValueOf(pageValue(page, index, texts))
    const record: { -readonly [Field in keyof CellRecord]: CellRecord[Field] } = {}
    if (formula > 0) {
      const { kind, source } = formulas.get(formula)
      record.formula = kind === 'dataTable' ? tableText(source) : this.engine.text(formula, row, column)
      record.cachedValue = value
      if (kind !== 'plain') {
        record.formulaType = kind === 'dataTable' ? 'dataTable' : 'array'
        record.formulaRange = arrayRange(arrays, formula, row, column)
        if (kind === 'dynamic') record.dynamicArray = true
      }
    } else {
      if (value !== null) record.value = value
      const area = formula < 0 ? arrays.get(-formula) : undefined
      if (area) {
        record.formulaType = area.dynamic ? 'spill' : area.isDataTable ? 'dataTable' : 'array'
        record.formulaRange = areaName(area)
      }
    }
    let anchors = page.extras?.get(index)?.anchors
    if (page.kinds[index] === TEXT) {
      const runs = texts.runsOf(page.numbers[index]!)
      if (runs) record.richText = runs
      const own = texts.anchorsOf(page.numbers[index]!)
      if (own) anchors = { ...own, ...anchors }
    }
    const own = page.styles?.[index] ?? 0
    const style = this.styleOf(own ? own - 1 : 0)
    if (style) record.style = style
    const extras = page.extras?.get(index)
    if (extras?.hyperlink) record.hyperlink = extras.hyperlink
    if (extras?.note) record.note = extras.note.text
    if (anchors) record.anchors = anchors
    return record
  }
}

/** The cells that an array fills, of which the cell is one. */
function arrayRange(arrays: Arrays, formula: number, row: number, column: number): string {
  const area = formula < 0 ? arrays.get(-formula) : arrayAt(arrays, row, column)?.[1]
  return area ? areaName(area) : cellName(row, column)
}

/** The arrays that have cells in each block of rows. */
function arraysByBlock(arrays: Arrays): ReadonlyMap<number, readonly ArrayArea[]> {
  const blocks = new Map<number, ArrayArea[]>()
  for (const area of arrays.values()) {
    for (let index = Math.floor(area.top / BLOCK_ROWS); index * BLOCK_ROWS <= area.bottom; index++) {
      const list = blocks.get(index)
      if (list) list.push(area)
      else blocks.set(index, [area])
    }
  }
  return blocks
}

function isSameCell(one: CellPage, other: CellPage, index: number): boolean {
  return (
    one.kinds[index] === other.kinds[index] &&
    Object.is(one.numbers[index], other.numbers[index]) &&
    one.texts?.[index] === other.texts?.[index] &&
    (one.styles?.[index] ?? 0) === (other.styles?.[index] ?? 0) &&
    (one.formulas?.[index] ?? 0) === (other.formulas?.[index] ?? 0) &&
    one.extras?.get(index) === other.extras?.get(index)
  )
}

class StoreBlock implements CellBlock {
  private count = -1
  /** Columns with a page. */
  private readonly used: readonly number[]

  constructor(
    private readonly block: RowBlock,
    private readonly make: (page: CellPage, row: number, column: number) => CellRecord,
    private readonly lookAt: (page: CellPage, row: number) => CellLook,
  ) {
    const used: number[] = []
    block.pages.forEach((page, column) => {
      if (page) used.push(column)
    })
    this.used = used
  }

  get size(): number {
    if (this.count < 0) {
      this.count = 0
      for (const column of this.used) {
        const page = this.block.pages[column]!
        for (let index = 0; index < page.kinds.length; index++) if (isPopulatedIn(page, index)) this.count++
      }
    }
    return this.count
  }

  cell(row: number, column: number): CellRecord | undefined {
    const page = this.block.pages[column]
    return page && isPopulatedIn(page, row) ? this.make(page, row, column) : undefined
  }

  look(row: number, column: number): CellLook {
    return this.lookAt(this.block.pages[column]!, row)
  }

  columns(row: number): readonly number[] {
    return this.used.filter((column) => isPopulatedIn(this.block.pages[column]!, row))
  }
}

/** A what-if table as people read it: the cells into which it puts its values. */
function tableText(source: string): string {
  const { row = '', column = '' } = readDataTable(source)
  return `=TABLE(${row},${column})`
}
