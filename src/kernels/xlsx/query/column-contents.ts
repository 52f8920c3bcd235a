import type { CellValue } from '@/spreadsheet/session/model'
import { cellValueOf } from '../records/cell-records'
import { NUMBER, PAGE_ROWS, type Sheet, TEXT } from '../store'
import { ConditionalVisuals } from './conditional-visual'
import { rangeOf, sheetOf, type WorkbookView } from './workbook-view'

/** A value that a column holds. Values of different kinds are different: the number 5 and the text "5". */
export interface DistinctValue {
  readonly value: CellValue
  /** Cells that hold it. */
  readonly count: number
  /** The number formats of these cells. */
  readonly numberFormats: readonly string[]
}

interface Found {
  count: number
  /** Number of the first cell's style as the page has it, and of others where they differ. */
  readonly style: number
  more?: Set<number>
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
  /** The different values of a range, which is one column. Blank cells aren't listed. */
  'column.values'(view: WorkbookView, { sheet: reference, range }: { sheet: string; range: string }): DistinctValue[] {
    const { cells } = sheetOf(view, reference)
    const { top, bottom, left } = rangeOf(range)
    const numbers = new Map<number, Found>()
    const texts = new Map<number, Found>()
    const others = new Map<CellValue, Found>()
    for (let index = top >>> 8; index <= bottom >>> 8 && index < cells.blocks.length; index++) {
      const page = cells.blocks[index]?.pages[left]
      if (!page) continue
      const end = Math.min(bottom - index * PAGE_ROWS + 1, page.kinds.length)
      for (let offset = Math.max(top - index * PAGE_ROWS, 0); offset < end; offset++) {
        const kind = page.kinds[offset]
        const style = page.styles?.[offset] ?? 0
        if (kind === NUMBER) note(numbers, page.numbers[offset]!, style)
        else if (kind === TEXT) note(texts, page.numbers[offset]!, style)
        else if (kind) note(others, cellValueOf(cells.value(index * PAGE_ROWS + offset, left)), style)
      }
    }
    // The same text may stand in the table several times, and come from formulas too.
    for (const [number, found] of texts) {
      const text = cells.texts.get(number)
      const same = others.get(text)
      if (!same) others.set(text, found)
      else {
        same.count += found.count
        same.more = new Set([...(same.more ?? []), found.style, ...(found.more ?? [])])
      }
    }
    others.delete('')
    const formats = new Map<number, string>()
    const formatOf = (style: number) => {
      let format = formats.get(style)
      if (format === undefined) {
        format = view.looks.full(Math.max(style - 1, 0)).numberFormat ?? 'General'
        formats.set(style, format)
      }
      return format
    }
    const all: readonly (readonly [CellValue, Found])[] = [...numbers, ...others]
    const lists = new Map<number, readonly string[]>()
    const formatsOf = ({ style, more }: Found) => {
      if (more) return [...new Set([style, ...more].map(formatOf))]
      let list = lists.get(style)
      if (!list) lists.set(style, (list = [formatOf(style)]))
      return list
    }
    return all.map(([value, found]) => ({ value, count: found.count, numberFormats: formatsOf(found) }))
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

function note<Key>(all: Map<Key, Found>, key: Key, style: number): void {
  const found = all.get(key)
  if (!found) all.set(key, { count: 1, style })
  else {
    found.count++
    if (style !== found.style) (found.more ??= new Set()).add(style)
  }
}
