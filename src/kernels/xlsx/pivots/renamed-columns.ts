import type { PivotColumn, PivotTableRecord } from '@/spreadsheet/session/model'
import type { PivotSource } from '../store'
import { itemKey, itemValue } from './pivot-source'
import { AGGREGATION_NAMES } from './totals'

/** New headers by the old ones, in lower case. */
export type NewNames = ReadonlyMap<string, string>

/**
 * Headers that say something else now: they stand between the same ones as before. Where columns came or went beside
 * them, their values tell which they are.
 */
export function renamedColumns(before: PivotSource, now: PivotSource): NewNames {
  const gone = unknownHeaders(before.headers, now.headers)
  const names = new Map<string, string>()
  for (const [place, fresh] of unknownHeaders(now.headers, before.headers)) {
    const old = gone.get(place)
    if (old?.length === fresh.length) old.forEach((header, index) => names.set(header.toLowerCase(), fresh[index]!))
    else {
      const left = new Set(fresh)
      for (const header of old ?? []) {
        const items = itemsOf(before, header)
        const same = [...left].find((one) => haveMostInCommon(items, itemsOf(now, one)))
        if (same === undefined) continue
        names.set(header.toLowerCase(), same)
        left.delete(same)
      }
    }
  }
  return names
}

const itemsOf = (source: PivotSource, header: string): string[] =>
  (source.columns[source.position(header) ?? -1] ?? []).flatMap((value) =>
    value === null ? [] : itemKey(itemValue(value)),
  )

/** Whether most of the items are among the others, in any order. */
function haveMostInCommon(items: readonly string[], others: readonly string[]): boolean {
  const counts = new Map<string, number>()
  for (const item of others) counts.set(item, (counts.get(item) ?? 0) + 1)
  let common = 0
  for (const item of items) {
    const count = counts.get(item) ?? 0
    if (!count) continue
    common++
    counts.set(item, count - 1)
  }
  return common > items.length / 2
}

/** Headers that the `others` don't have, by the ones around them that both have. New columns have none at first. */
function unknownHeaders(headers: readonly string[], others: readonly string[]): Map<string, string[]> {
  const known = new Set(['', ...others.map((header) => header.toLowerCase())])
  const found = new Map<string, string[]>()
  let previous = ''
  let run: string[] = []
  for (const header of [...headers.filter(Boolean), '']) {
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
