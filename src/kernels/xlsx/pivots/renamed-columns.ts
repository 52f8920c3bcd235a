import type { PivotColumn, PivotTableRecord } from '@/spreadsheet/session/model'
import type { PivotSource } from '../store'
import { AGGREGATION_NAMES } from './totals'

/** New headers by the old ones, in lower case. */
export type NewNames = ReadonlyMap<string, string>

/** Headers that say something else now: they stand between the same ones as before. */
export function renamedColumns(before: PivotSource, now: PivotSource): NewNames {
  const gone = unknownHeaders(before.headers, now.headers)
  const names = new Map<string, string>()
  for (const [place, fresh] of unknownHeaders(now.headers, before.headers)) {
    const old = gone.get(place)
    if (old?.length === fresh.length) old.forEach((header, index) => names.set(header.toLowerCase(), fresh[index]!))
  }
  return names
}

/** Headers that the `others` don't have, by the ones around them that both have. */
function unknownHeaders(headers: readonly string[], others: readonly string[]): Map<string, string[]> {
  const known = new Set(['', ...others.map((header) => header.toLowerCase())])
  const found = new Map<string, string[]>()
  let previous = ''
  let run: string[] = []
  for (const header of [...headers, '']) {
    const key = header.toLowerCase()
    if (!known.has(key)) {
      run.push(header)
      continue
    }
    if (run.length) found.set(JSON.stringify([previous, key]), run)
    previous = key
    run = []
  }
  return found
}

export const newNameOf = (names: NewNames, column: PivotColumn): PivotColumn =>
  (typeof column === 'string' ? names.get(column.toLowerCase()) : undefined) ?? column

/** The table over its renamed columns. */
export function withNewNames(table: PivotTableRecord, names: NewNames): PivotTableRecord {
  const renamed = <Field extends { readonly sourceColumn: PivotColumn }>(field: Field): Field => ({
    ...field,
    sourceColumn: newNameOf(names, field.sourceColumn),
  })
  return {
    ...table,
    rowFields: table.rowFields.map(renamed),
    columnFields: table.columnFields.map(renamed),
    ...(table.pageFields && { pageFields: table.pageFields.map(renamed) }),
    valueFields: table.valueFields.map(({ name, ...field }) => {
      const usual = `${AGGREGATION_NAMES[field.aggregation]} of ${field.sourceColumn}`
      const isOwn =
        name !== undefined && (name !== usual || newNameOf(names, field.sourceColumn) === field.sourceColumn)
      return {
        ...renamed(field),
        ...(isOwn && { name }),
        ...(field.baseField !== undefined && { baseField: newNameOf(names, field.baseField) }),
      }
    }),
    ...(table.fields && {
      fields: table.fields.map((field) => ({
        ...renamed(field),
        ...(field.group?.base !== undefined && {
          group: { ...field.group, base: newNameOf(names, field.group.base) },
        }),
      })),
    }),
  }
}
