/*
 * Reads ranges of cells, duplicates within them and whole sheets. The store keeps cells in blocks
 * of `PAGE_ROWS` rows, with a page for each column inside a block; `range.describe` and
 * `sheet.filteredRows` walk these blocks themselves. `range.get` and `sheet.get` also need the
 * sheet's entry in `view.record()`, which they find by the id made from its key. Rows and columns
 * count from 0, and an area includes its last row and column.
 */
import { ExactSum } from '../exact-sum'
import { cellValueOf } from '../records/cell-records'
import { areaName } from '../package/references'
import { finish } from '@/kernels/frame'
import { isDateFormat } from '@/text/numbers'
import { PAGE_ROWS } from '../store'
import { isFiltered } from '../actions/formats'
import { bodyOf, findDuplicates } from '../actions/sorting'
import { type CellField, describeCell } from './cell-description'
import { type Paging, rangeOf, sheetOf, type WorkbookView } from './workbook-view'

export interface RangeRead extends Paging {
  readonly sheet: string
  readonly range: string
}

interface DuplicateOptions {
  readonly columns?: readonly number[]
  readonly hasHeader?: boolean
  readonly matchCase?: boolean
  /** Leaves out rows that a filter hides. */
  readonly onlyShown?: boolean
}

export const rangeReads = {
  'range.get'(
    view: WorkbookView,
    { sheet: reference, range, fields, from = 0, limit = Infinity }: RangeRead & { fields?: readonly CellField[] },
  ) {
    const sheet = sheetOf(view, reference)
    const asked = rangeOf(range)
    // A single cell is answered even beyond the sheet's extent. Larger ranges are cut to it, so
    // that asking for whole columns doesn't describe rows the sheet lacks.
    const isOne = asked.top === asked.bottom && asked.left === asked.right
    const extent = view.record().worksheets.find(({ id }) => id === `sheet-${sheet.key}`)!
    const area = isOne
      ? asked
      : {
          ...asked,
          bottom: Math.min(asked.bottom, extent.rowCount - 1),
          right: Math.min(asked.right, extent.columnCount - 1),
        }
    // Pages count rows, not cells: of 1000 rows, `from` 200 and `limit` 100 give rows 200 to 299
    // and `nextFrom` 300. A range wholly below the extent ends above its top, hence the floor of
    // 0.
    const total = Math.max(0, area.bottom - area.top + 1)
    const end = Math.min(from + limit, total)
    const cells = []
    for (let row = area.top + from; row < area.top + end; row++) {
      const line = []
      for (let column = area.left; column <= area.right; column++) {
        line.push(describeCell(view, sheet, row, column, fields, isOne))
      }
      cells.push(line)
    }
    return {
      sheetId: `sheet-${sheet.key}`,
      range: areaName(area),
      cells,
      total,
      ...(end < total ? { truncated: true, nextFrom: end } : { truncated: false }),
    }
  },

  'range.describe'(
    view: WorkbookView,
    { sheet: reference, range, onlyShown = false, dates = false }: RangeRead & { onlyShown?: boolean; dates?: boolean },
  ) {
    const sheet = sheetOf(view, reference)
    const area = rangeOf(range)
    const { styles } = view.workbook
    // Remembers the answer for each style, so a number format is examined once however many cells
    // use it.
    const dateStyles = new Map<number, boolean>()
    const isDate = (style: number): boolean => {
      let known = dateStyles.get(style)
      if (known === undefined) {
        // Styles other than 0 are one higher than the place of their record: style 5 reads record
        // 4. Styles 0 and 1 both read record 0.
        known = isDateFormat(styles.get(style ? style - 1 : 0).numberFormat)
        dateStyles.set(style, known)
      }
      return known
    }
    // Numbers whose style is no date format, gathered only when `dates` is set. They count in the
    // main totals as well.
    const others = { count: 0, total: new ExactSum() }
    const counts = { populated: 0, numericCount: 0, textCount: 0, booleanCount: 0, errorCount: 0, formulaCount: 0 }
    const total = new ExactSum()
    let min = Infinity
    let max = -Infinity
    const { cells } = sheet
    let used: { top: number; left: number; bottom: number; right: number } | undefined
    // The shift by 8 divides by 256 and has to agree with `PAGE_ROWS`. Rows 250 to 600 touch
    // blocks 0 to 2; absent blocks and pages are passed over as empty.
    for (let index = area.top >>> 8; index <= area.bottom >>> 8 && index < cells.blocks.length; index++) {
      const pages = cells.blocks[index]?.pages ?? []
      for (let column = area.left; column <= area.right && column < pages.length; column++) {
        const page = pages[column]
        if (!page) continue
        // In block 2, row 600 is offset 88, and a top at row 250 gives -262, which the loop raises
        // to 0. The length of `kinds` is a limit too.
        const last = Math.min(area.bottom - index * PAGE_ROWS, page.kinds.length - 1)
        for (let offset = Math.max(area.top - index * PAGE_ROWS, 0); offset <= last; offset++) {
          const kind = page.kinds[offset]!
          const hasFormula = (page.formulas?.[offset] ?? 0) > 0
          // A formula without a value still counts as populated, but under none of the four kinds,
          // so `populated` can exceed their sum.
          if (!kind && !hasFormula) continue
          const row = index * PAGE_ROWS + offset
          // Stands before `used` and the counts, so rows that a filter hides affect neither.
          if (onlyShown && view.workbook.rowFormats.get(cells.rowFormat(row)).filtered) continue
          used = used
            ? {
                top: Math.min(used.top, row),
                left: Math.min(used.left, column),
                bottom: Math.max(used.bottom, row),
                right: Math.max(used.right, column),
              }
            : { top: row, left: column, bottom: row, right: column }
          counts.populated++
          if (hasFormula) counts.formulaCount++
          if (kind === 1) {
            const value = page.numbers[offset]!
            counts.numericCount++
            total.add(value)
            if (dates && !isDate(cells.style(row, column))) {
              others.count++
              others.total.add(value)
            }
            if (value < min) min = value
            if (value > max) max = value
          } else if (kind === 3) counts.booleanCount++
          else if (kind === 4) counts.errorCount++
          else if (kind) counts.textCount++
        }
      }
    }
    // Without numbers the extremes would still be infinite and the average would divide by 0, so
    // all four results are null.
    const hasNumbers = counts.numericCount > 0
    return {
      range: areaName(area),
      usedRange: used ? areaName(used) : null,
      ...counts,
      sum: hasNumbers ? total.total : null,
      average: hasNumbers ? total.total / counts.numericCount : null,
      min: hasNumbers ? min : null,
      max: hasNumbers ? max : null,
      ...(dates ? { withoutDates: { count: others.count, sum: others.total.total } } : {}),
    }
  },

  'range.duplicates.get'(
    view: WorkbookView,
    { sheet: reference, range, options = {} }: RangeRead & { options?: DuplicateOptions },
  ) {
    const { hasHeader = false, matchCase = false, onlyShown = false } = options
    const sheet = sheetOf(view, reference)
    const area = bodyOf(sheet, rangeOf(range), hasHeader)
    // Columns count from the left edge of the area, not of the sheet: for C1:E9 the default is 0,
    // 1 and 2.
    const columns = options.columns ?? Array.from({ length: area.right - area.left + 1 }, (_, index) => index)
    const isLeftOut = (row: number) => onlyShown && isFiltered(view, sheet, row)
    const { groups, duplicates } = finish(findDuplicates(sheet, area, columns, matchCase, isLeftOut))
    return {
      groups: groups.map(({ values, rows }) => ({ values: values.map(cellValueOf), rows })),
      duplicateRows: duplicates,
    }
  },

  'sheet.filteredRows'(view: WorkbookView, { sheet: reference }: { sheet: string }) {
    const { cells } = sheetOf(view, reference)
    const rows: number[] = []
    cells.blocks.forEach((block, index) => {
      // Blocks without `rows` add nothing. In the others each offset leads to a row format, which
      // tells whether a filter hides the row.
      for (let offset = 0; block?.rows && offset < PAGE_ROWS; offset++) {
        if (view.workbook.rowFormats.get(block.rows[offset]!).filtered) rows.push(index * PAGE_ROWS + offset)
      }
    })
    return rows
  },

  'sheet.get'(view: WorkbookView, { sheet: reference }: { sheet: string }) {
    const sheet = sheetOf(view, reference)
    // `cells` is split off so that the answer doesn't carry them; only their number is returned,
    // as `populatedCells`.
    const { cells, ...record } = view.record().worksheets.find(({ id }) => id === `sheet-${sheet.key}`)!
    const used = sheet.cells.usedArea()
    // `record` still holds the protection with its hash, so this copy must be spread after
    // `...record` to replace it.
    const protection = record.protection && withoutHash(record.protection)
    // Hidden rows and columns are plain lists of numbers. Each number gets the size 0 so that
    // `inRuns` can join them, and then only the places are kept: 3, 4, 5 and 9 become "3-5" and
    // "9".
    const { rowHeights, columnWidths, hiddenRows, hiddenColumns } = record
    return {
      ...record,
      rowHeights: Object.fromEntries(inRuns(rowHeights)),
      columnWidths: Object.fromEntries(inRuns(columnWidths)),
      hiddenRows: inRuns(Object.fromEntries(hiddenRows.map((row) => [row, 0]))).map(([rows]) => rows),
      hiddenColumns: inRuns(Object.fromEntries(hiddenColumns.map((column) => [column, 0]))).map(([columns]) => columns),
      ...(protection ? { protection } : {}),
      usedRange: used ? areaName(used) : null,
      populatedCells: Object.keys(cells).length,
    }
  },
}

/** Neighbours of the same size under one key, such as "2-40": some files give every row its height. */
function inRuns(sizes: Readonly<Record<number, number>>): (readonly [place: string, size: number])[] {
  const runs: { first: number; last: number; size: number }[] = []
  // Relies on JavaScript listing integer keys in ascending order, whatever the order they were
  // added in. Sizes { 2: 20, 3: 20, 4: 15 } give "2-3" with 20 and "4" with 15.
  for (const [key, size] of Object.entries(sizes)) {
    const run = runs.at(-1)
    if (run && run.last === Number(key) - 1 && run.size === size) run.last++
    else runs.push({ first: Number(key), last: Number(key), size })
  }
  return runs.map(({ first, last, size }) => [first === last ? `${first}` : `${first}-${last}`, size])
}

/** Nobody who asks needs the password's hash. */
function withoutHash<T extends { readonly hash?: unknown }>(protection: T): Omit<T, 'hash'> {
  const { hash: _, ...shown } = protection
  return shown
}
