import { dateFromSerial, numberKind, serialFromDate } from '@/text/numbers'
import { chartKind } from '../kinds'
import type { RenderChart, RenderSeries } from '../model'
import { placesAfter } from '../places-after'
import { cellNumber, plainNumber } from '../typed-number'

/** What people change of a chart in a table: its numbers by category and series, its kind and title. */
export interface ChartTableData {
  readonly title: string
  /** The name of the kind. */
  readonly kind: string
  /** Of charts whose points have two values: those across. */
  readonly categories: readonly string[]
  /** Categories are numbers of days, which people read and write as dates. */
  readonly areDates?: boolean
  readonly series: readonly ChartTableSeries[]
}

export interface ChartTableSeries {
  readonly name: string
  readonly values: readonly (number | null)[]
  readonly color?: string
  /** Of points: where they stand across, unless that is where the categories say. */
  readonly xValues?: readonly (number | null)[]
  /** Of bubbles: one for each value. */
  readonly bubbleSizes?: readonly (number | null)[]
}

/** Whether points have a place of their own instead of a category. */
export const standsByValue = (kind: string): boolean => chartKind(kind)?.axes === 'values'
/** Whether points have a size beside their value. */
export const hasSizes = (kind: string): boolean => chartKind(kind)?.name === 'bubble'

const asText = (value: unknown) => (value === undefined || value === null ? '' : String(value))

export function chartTableOf(
  kind: string,
  title: unknown,
  series: readonly (Pick<RenderSeries, 'name' | 'values'> &
    Partial<Pick<RenderSeries, 'categories' | 'xValues' | 'bubbleSizes' | 'color'>>)[],
  axes: RenderChart['axes'] = {},
): ChartTableData {
  const length = Math.max(1, ...series.map(({ values }) => values.length))
  const across = standsByValue(kind)
    ? series.find(({ xValues }) => xValues?.length)?.xValues
    : series.find(({ categories }) => categories?.length)?.categories
  const format = (axes.date ?? axes.category)?.numberFormat
  const areDates = !standsByValue(kind) && numberKind(format) === 'date' && across?.every(isDay)
  return {
    kind,
    ...(areDates && { areDates }),
    title: typeof title === 'string' ? title : '',
    categories: Array.from({ length }, (_, index) => asText(across?.[index])),
    series: series.map(({ name, values, color, xValues, bubbleSizes }) => ({
      name: asText(name),
      values: Array.from({ length }, (_, index) => values[index] ?? null),
      ...(color && { color }),
      ...(standsByValue(kind) &&
        xValues?.some((value, index) => asText(value) !== asText(across?.[index])) && {
          xValues: Array.from({ length }, (_, index) => xValues[index] ?? null),
        }),
      ...(hasSizes(kind) && {
        bubbleSizes: Array.from({ length }, (_, index) => (bubbleSizes?.length ? (bubbleSizes[index] ?? null) : 1)),
      }),
    })),
  }
}

const isDay = (value: unknown) => /^\d+(?:\.0+)?$/.test(String(value)) && dateFromSerial(Number(value)) !== undefined

/** The number of a day as a date that reads the same everywhere. */
export function dateOfDay(text: string): string {
  const date = isDay(text) ? dateFromSerial(Number(text)) : undefined
  if (!date) return text
  return [date.year, date.month, date.day].map((part) => String(part).padStart(2, '0')).join('-')
}

/** Dates as numbers of days. Where other texts stand among them, all are texts. */
export function daysOfDates(texts: readonly string[]): readonly string[] {
  const days = texts.map((text) => {
    const [, year, month, day] = /^\s*(\d{4})-(\d\d?)-(\d\d?)\s*$/.exec(text) ?? []
    return year ? String(serialFromDate(Number(year), Number(month), Number(day))) : text.trim()
  })
  return days.every((day) => day === '' || isDay(day)) ? days : texts
}

/** The texts of a chart's table: series side by side under their names, categories in the first column. */
export type ChartCells = readonly (readonly string[])[]
/** Stand for a name over the places of the series that follows, and over the sizes of the one before. */
export const [PLACES, SIZES] = ['\0places', '\0sizes'] as const
const isBeside = (name: string | undefined) => name === PLACES || name === SIZES

/** What stands over the columns after cells were pasted; columns beside a series stay such by their place. */
export function namesAfterPaste(
  names: readonly string[],
  before: readonly string[],
  areSized: boolean,
  newName: (number: number) => string,
): string[] {
  const next: string[] = []
  let count = 0
  for (const [index, name] of names.entries()) {
    const old = names.length === before.length ? before[index] : undefined
    const needsSizes = areSized && index > 1 && next[index - 1] !== SIZES
    const beside = [name, old].find(isBeside) ?? (needsSizes ? SIZES : undefined)
    if (index > 0 && !beside) count++
    next.push(beside ?? (name || (index ? newName(count) : '')))
  }
  return next
}

const YEAR = /^(19|20)\d\d$/
/** "Q1", "Spring 2027", "May 2027": words that have a number, rather than an amount with its unit. */
const NUMBERED = /^\p{L}\d|\p{L}{4}|\p{L}.*\b(19|20)\d\d$/u
const isNumber = (text: string) => Number.isFinite(cellNumber(text) ?? 0)

/** "Sales", "Q1", or over numbers also a year and what is none itself, as "2025/26". */
const isName = (text: string, below: readonly string[]) =>
  YEAR.test(text.trim())
    ? !below.every((other) => YEAR.test(other.trim()))
    : text.trim() !== '' &&
      (NUMBERED.test(text.trim()) ||
        !/\d/.test(plainNumber(text)) ||
        (!isNumber(text) && below.length > 0 && below.every(isNumber)))

/**
 * The table after cells were pasted at a place in it. A whole table, whose first row has names, replaces everything;
 * others go from the place on, which makes room.
 */
export function withPastedCells(table: ChartCells, pasted: ChartCells, row: number, column: number): ChartCells {
  const lines = pasted.filter((line) => line.some((text) => text.trim()))
  const filled = Math.max(0, ...lines.map((line) => line.findLastIndex((text) => text.trim()) + 1))
  const [first = [], ...others] = lines
  const isAtStart = column === 0 || (column === 1 && others.every(([name = '']) => isName(name, [])))
  const isWhole =
    isAtStart &&
    row <= 1 &&
    lines.length > 1 &&
    filled > 1 &&
    first.slice(1, filled).every((text, index) =>
      isName(
        text,
        others.map((line) => line[index + 1] ?? ''),
      ),
    )
  const [top, left] = isWhole ? [0, 0] : [row, column]
  const height = isWhole ? lines.length : Math.max(table.length, top + lines.length)
  const width = isWhole ? filled : Math.max(table[0]!.length, left + filled)
  return Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (__, x) => {
      const text = x - left < filled ? lines[y - top]?.[x - left] : undefined
      if (text === undefined) return table[y]?.[x] ?? ''
      return y > 0 && x > 0 ? plainNumber(text) : text.trim()
    }),
  )
}

/** A row or column by its place in each of three tables, as far as it stands there. */
interface Line {
  readonly before?: number
  readonly mine?: number
  readonly theirs?: number
}

function mergedLines(names: readonly string[], mine: readonly string[], theirs: readonly string[]): Line[] {
  const [inMine, inTheirs] = [placesAfter(names, mine), placesAfter(names, theirs)]
  const lines = theirs.flatMap((_, place): Line[] => {
    const before = inTheirs.indexOf(place)
    if (before === -1) return [{ theirs: place }]
    return inMine[before] === undefined ? [] : [{ before, mine: inMine[before], theirs: place }]
  })
  for (const place of mine.keys()) {
    if (inMine.includes(place)) continue
    const last = lines.findIndex((line) => line.mine === place - 1)
    lines.splice(last === -1 ? lines.length : last + 1, 0, { mine: place })
  }
  return lines
}

export interface MergedCells {
  readonly cells: ChartCells
  /** Where a cell of mine stands now, unless others have removed it. */
  placeOf(row: number, column: number): { readonly row: number; readonly column: number } | undefined
}

/** What two people have made of one table: where both changed a cell, it says what `mine` does. */
export function mergedCells(before: ChartCells, mine: ChartCells, theirs: ChartCells): MergedCells {
  const tables = [before, mine, theirs] as const
  const namesOfRows = tables.map((table) => table.map(([name = '']) => name)) as [string[], string[], string[]]
  const namesOfColumns = tables.map(([names = []]) => names) as [string[], string[], string[]]
  const cell = (table: ChartCells, row: number | undefined, column: number | undefined) =>
    row === undefined || column === undefined ? undefined : table[row]?.[column]
  const [rows, columns] = [mergedLines(...namesOfRows), mergedLines(...namesOfColumns)]
  return {
    cells: rows.map((row) =>
      columns.map((column) => {
        const own = cell(mine, row.mine, column.mine)
        const other = cell(theirs, row.theirs, column.theirs)
        return (own === cell(before, row.before, column.before) ? other : (own ?? other)) ?? ''
      }),
    ),
    placeOf(row, column) {
      const place = {
        row: rows.findIndex((one) => one.mine === row),
        column: columns.findIndex((one) => one.mine === column),
      }
      return place.row === -1 || place.column === -1 ? undefined : place
    },
  }
}
