import type { RenderChart } from '@/graphics/charts'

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

/** A tab in the first line means that tabs separate. */
export function parseChartDataText(text: string, words: Words): ChartDataText {
  const lines = text.split(/\r?\n/).filter(Boolean)
  const delimiter = lines[0]?.includes('\t') ? '\t' : ','
  const [header = [], ...rows] = lines.map((line) => fieldsOf(line, delimiter))
  const others = rows.filter((fields) => fields.some(Boolean))
  const width = Math.max(header.length, ...others.map((row) => row.length)) - 1
  const categories = Array.from({ length: Math.max(1, width) }, (_, at) => header[at + 1] || words.category(at + 1))
  let invalid = 0
  const series = others.map(([name, ...cells], index) => ({
    name: name || words.series(index + 1),
    values: categories.map((_, at) => {
      // "1,234" is one number, whoever wrote it.
      const cell = (cells[at] ?? '').replaceAll(',', '')
      const value = Number(cell)
      if (cell !== '' && !Number.isFinite(value)) invalid++
      return cell === '' || !Number.isFinite(value) ? null : value
    }),
  }))
  return { categories, series, invalid }
}
