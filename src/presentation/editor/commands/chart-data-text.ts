import { cellNumber, type RenderChart } from '@/graphics/charts'

/** Rows of cells, separated by tabs or commas, as spreadsheets give them: names of categories first, then a row for each series. */
export interface ChartDataText {
  readonly categories: readonly string[]
  readonly series: readonly { readonly name: string; readonly values: readonly (number | null)[] }[]
  /** Cells that hold something that isn't a number. */
  readonly invalid: number
}

interface Words {
  readonly category: (number: number) => string
  readonly series: (number: number) => string
  /** Above the names of the series. */
  readonly heading: string
}

const written = (field: string) => (/[",\t\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field)

export function chartDataText({ series }: Pick<RenderChart, 'series'>, words: Words): string {
  const named = series.find(({ categories }) => categories?.length)?.categories
  const categories = named ?? (series[0]?.values ?? []).map((_, index) => words.category(index + 1))
  const rows = series.map(({ name, values }, index) => [
    name || words.series(index + 1),
    ...categories.map((_, at) => String(values[at] ?? '')),
  ])
  return [[words.heading, ...categories], ...rows].map((row) => row.map(written).join(', ')).join('\n')
}

function fieldsOf(line: string, delimiter: string): string[] {
  const fields = ['']
  let isQuoted = false
  for (let at = 0; at < line.length; at++) {
    const letter = line[at]!
    if (letter === '"' && isQuoted && line[at + 1] === '"') {
      fields.push(`${fields.pop()!}"`)
      at++
    } else if (letter === '"') isQuoted = !isQuoted
    else if (letter === delimiter && !isQuoted) fields.push('')
    else fields.push(fields.pop()! + letter)
  }
  return fields.map((field) => field.trim())
}

const turned = (rows: readonly (readonly string[])[]): string[][] =>
  Array.from({ length: Math.max(0, ...rows.map(({ length }) => length)) }, (_, column) =>
    rows.map((row) => row[column] ?? ''),
  )

/** The text with its series as categories. */
export const turnedChartDataText = (text: string): string =>
  turned(rowsOf(text).rows)
    .map((row) => row.map(written).join(', '))
    .join('\n')

/** Without what is empty at the right and below. A tab in the first line means that tabs separate. */
function rowsOf(text: string): { readonly rows: readonly (readonly string[])[]; readonly areCells: boolean } {
  const lines = text.split(/\r?\n/).filter(Boolean)
  const areCells = lines[0]?.includes('\t') === true
  const rows = lines
    .map((line) => fieldsOf(line, areCells ? '\t' : ','))
    .filter((row, index) => index === 0 || row.some(Boolean))
  const width = Math.max(0, ...rows.map((row) => row.findLastIndex(Boolean) + 1))
  return { rows: rows.map((row) => row.slice(0, width)), areCells }
}

/**
 * Cells of a sheet mostly have their categories below each other: of those that were pasted, the longer side is taken for
 * them. The text of a chart itself has a line for each series.
 */
export function parseChartDataText(text: string, words: Words): ChartDataText {
  const { rows: given, areCells } = rowsOf(text)
  const isUpright = areCells && given[0]![0] !== words.heading && given.length > given[0]!.length
  const [header = [], ...rows] = isUpright ? turned(given) : given
  const width = Math.max(header.length, ...rows.map((row) => row.length)) - 1
  const categories = Array.from({ length: Math.max(1, width) }, (_, at) => header[at + 1] || words.category(at + 1))
  let invalid = 0
  const series = rows.map(([name, ...cells], index) => ({
    name: name || words.series(index + 1),
    values: categories.map((_, at) => {
      const value = cellNumber(cells[at] ?? '')
      if (value === null || Number.isFinite(value)) return value
      invalid++
      return null
    }),
  }))
  return { categories, series, invalid }
}
