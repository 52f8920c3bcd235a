import type { ChartRecord } from '@/spreadsheet/session/model'
import { childOf, parseXmlTree } from '../package/xml-tree'
import type { Sheet } from '../store'

/** The name by which a chart's part knows its pivot table. The book between the brackets may stay out. */
export function pivotSourceOf(sheets: readonly Sheet[], { pivotTable }: ChartRecord): string | undefined {
  for (const { name, settings } of sheets) {
    const table = settings.pivotTables.find(({ id }) => id === pivotTable)
    if (table) return `[]${name}!${table.name}`
  }
  return undefined
}

/** The pivot table that a chart's part names. */
export function findPivotTable(sheets: readonly Sheet[], part: string): Pick<ChartRecord, 'pivotTable'> {
  if (!part.includes('pivotSource')) return {}
  const source = childOf(childOf(parseXmlTree(part), 'c:pivotSource'), 'c:name')?.text ?? ''
  const [, sheetName = '', tableName] = /^'?(?:\[[^\]]*\])?(.*?)'?!([^!]*)$/.exec(source) ?? []
  const isNamed = (one: string, other: string) => one.toLowerCase() === other.replaceAll("''", "'").toLowerCase()
  const found = sheets
    .filter(({ name }) => isNamed(name, sheetName))
    .flatMap(({ settings }) => settings.pivotTables)
    .find(({ name }) => tableName !== undefined && isNamed(name, tableName))
  return found ? { pivotTable: found.id } : {}
}
