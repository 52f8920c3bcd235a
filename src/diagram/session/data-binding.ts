import type { ShapeDataValue, VsdxAction, VsdxPage } from '../model'

export interface DataTable {
  readonly columns: readonly string[]
  /** Values by column. */
  readonly rows: readonly Readonly<Record<string, ShapeDataValue | undefined>>[]
}

export interface DataBindingOptions {
  /** The first column by default. */
  readonly keyColumn?: string
  /** What of a shape is compared with the key; its name by default. */
  readonly match?: 'name' | 'id' | 'text'
}

/** What names a row or shape, also where it stands in several lines there. */
export const dataKeyOf = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .replaceAll(/\s+/g, ' ')
    .toLowerCase()

/** The actions that write a table's rows into the data of the shapes that they belong to. */
export function createVsdxDataBindingActions(
  pages: readonly VsdxPage[],
  { columns, rows }: DataTable,
  { keyColumn = columns[0], match = 'name' }: DataBindingOptions = {},
): VsdxAction[] {
  if (keyColumn === undefined) return []
  const byKey = new Map(rows.map((row) => [dataKeyOf(row[keyColumn]), row]))
  return pages.flatMap((page) =>
    page.elements.flatMap((element) => {
      const row = element.kind === 'shape' ? byKey.get(dataKeyOf(element[match])) : undefined
      if (!row) return []
      return columns.slice(1).map((label): VsdxAction => {
        const value = row[label] ?? ''
        const type = typeof value === 'number' || typeof value === 'boolean' ? typeof value : 'string'
        const field = { name: dataFieldName(label), label, type: type as 'string' | 'number' | 'boolean', value }
        return { type: 'shape-data.set', pageId: page.id, elementId: element.id, field }
      })
    }),
  )
}

/** Letters, digits and underscores, as other programs demand them. */
export function dataFieldName(label: string): string {
  const name = label
    .trim()
    .replaceAll(/[^\p{L}\p{N}]+/gu, '_')
    .replaceAll(/^_+|_+$/g, '')
    .slice(0, 127)
  return name ? (/^\d/.test(name) ? `_${name}` : name) : 'Field'
}
