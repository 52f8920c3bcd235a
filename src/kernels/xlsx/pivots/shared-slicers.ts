import type { WorkbookContent } from '../store'

/** The other pivot tables that the slicers of a pivot table filter, too. They share what they were built from. */
export function sharingSlicers({ sheets }: WorkbookContent, pivotTable: string): ReadonlySet<string> {
  const slicers = sheets.flatMap(({ settings }) => settings.slicers)
  const found = new Set([pivotTable])
  for (const id of found) {
    for (const { pivotTable: first, otherPivotTables = [] } of slicers) {
      const all = [first, ...otherPivotTables]
      if (all.includes(id)) for (const one of all) found.add(one)
    }
  }
  found.delete(pivotTable)
  return found
}
