import { widestRows } from '../actions/autofit'
import type { Steps } from '@/kernels/frame'
import type { CellValue } from '@/spreadsheet/session/model'
import { cellValueOf } from '../records/cell-records'
import { NUMBER, PAGE_ROWS, type Sheet, TEXT } from '../store'
import { ConditionalVisuals } from './conditional-visual'
import { rangeOf, sheetOf, type WorkbookView } from './workbook-view'

/** A value that a column holds. Values of different kinds are different: the number 5 and the text "5". */
export interface DistinctValue {
  readonly value: CellValue
  /** Cells that hold it. */
  count: number
  /** The number formats of these cells; values with the same ones share the list. */
  numberFormats: readonly string[]
}

/** Answers the colour of a row's cell as it is shown: "none" without a fill, black for text without a colour. */
export function cellColors(
  { workbook, engine, looks }: Pick<WorkbookView, 'workbook' | 'engine' | 'looks'>,
  sheet: Sheet,
  column: number,
  target: 'fill' | 'font',
): (row: number) => string {
  const visuals = sheet.settings.conditionalFormatting.length ? new ConditionalVisuals({ workbook, engine }) : undefined
  const own = new Map<number, string>()
  return (row) => {
    const added = visuals?.visual(sheet, row, column).style
    const shown = target === 'fill' ? added?.fill : added?.font?.color
    if (shown) return shown
    const number = Math.max(sheet.cells.style(row, column) - 1, 0)
    let color = own.get(number)
    if (color === undefined) {
      const style = looks.full(number)
      color = (target === 'fill' ? style.fill : (style.font?.color ?? '#000000')) ?? 'none'
      own.set(number, color)
    }
    return color
  }
}

export const columnReads = {
  /** For each column, rows with the texts that need most room. */
  *'column.widestRows'(
    view: WorkbookView,
    { sheet: reference, index, count }: { sheet: string; index: number; count: number },
  ): Steps<number[][]> {
    const sheet = sheetOf(view, reference)
    const rows: number[][] = []
    while (rows.length < count) {
      rows.push(yield* widestRows(view, sheet, index + rows.length))
      yield rows.length / count
    }
    return rows
  },

  /** The different values of a range, which is one column. Blank cells aren't listed. */
  'column.values'(view: WorkbookView, { sheet: reference, range }: { sheet: string; range: string }): DistinctValue[] {
    const { cells } = sheetOf(view, reference)
    const { top, bottom, left } = rangeOf(range)
    const numbers = new Map<number, DistinctValue>()
    const texts = new Map<number, DistinctValue>()
    const others = new Map<CellValue, DistinctValue>()
    const lists = new Map<string, readonly string[]>()
    const byStyle: (readonly string[])[] = []
    const formatsOf = (style: number) => {
      const format = view.looks.full(Math.max(style - 1, 0)).numberFormat ?? 'General'
      const list = lists.get(format) ?? [format]
      lists.set(format, list)
      return (byStyle[style] = list)
    }
    for (let index = top >>> 8; index <= bottom >>> 8 && index < cells.blocks.length; index++) {
      const page = cells.blocks[index]?.pages[left]
      if (!page) continue
      const end = Math.min(bottom - index * PAGE_ROWS + 1, page.kinds.length)
      for (let offset = Math.max(top - index * PAGE_ROWS, 0); offset < end; offset++) {
        const kind = page.kinds[offset]
        if (!kind) continue
        const style = page.styles?.[offset] ?? 0
        const formats = byStyle[style] ?? formatsOf(style)
        const number = page.numbers[offset]!
        const found = kind === NUMBER ? numbers.get(number) : kind === TEXT ? texts.get(number) : undefined
        if (found) {
          found.count++
          if (found.numberFormats !== formats) found.numberFormats = join(found.numberFormats, formats)
        } else if (kind === NUMBER) numbers.set(number, { value: number, count: 1, numberFormats: formats })
        else if (kind === TEXT) texts.set(number, { value: cells.texts.get(number), count: 1, numberFormats: formats })
        else {
          const value = cellValueOf(cells.value(index * PAGE_ROWS + offset, left))
          add(others, { value, count: 1, numberFormats: formats })
        }
      }
    }
    // The same text may stand in the table several times, and come from formulas too.
    for (const found of texts.values()) add(others, found)
    others.delete('')
    return [...numbers.values(), ...others.values()]
  },

  /** The colours of a range, which is one column, and how many cells show each. */
  'column.colors'(
    view: WorkbookView,
    { sheet: reference, range, target }: { sheet: string; range: string; target: 'fill' | 'font' },
  ) {
    const sheet = sheetOf(view, reference)
    const { top, bottom, left } = rangeOf(range)
    const colorAt = cellColors(view, sheet, left, target)
    const counts = new Map<string, number>()
    // Rows below the last used one all look alike.
    const last = Math.min(bottom, sheet.cells.blocks.length * PAGE_ROWS)
    for (let row = top; row <= last; row++) {
      const color = colorAt(row)
      counts.set(color, (counts.get(color) ?? 0) + (row === last ? bottom - last + 1 : 1))
    }
    return Array.from(counts, ([color, count]) => ({ color, count }))
  },
}

function add(all: Map<CellValue, DistinctValue>, one: DistinctValue): void {
  const same = all.get(one.value)
  if (!same) all.set(one.value, one)
  else {
    same.count += one.count
    same.numberFormats = join(same.numberFormats, one.numberFormats)
  }
}

const join = (one: readonly string[], other: readonly string[]) =>
  other.every((format) => one.includes(format)) ? one : [...new Set([...one, ...other])]
