/*
 * Reads the two XML parts that a file keeps for a pivot table's source. The definition comes
 * first: it gives the fields, their listed values and the reason, if there is one, why the source
 * can't be read again. The records need those fields, since they mostly name a value by its number
 * in a field's list, and become the columns of a PivotSource.
 */
import type { CellValue } from '@/spreadsheet/session/model'
import type { DateSystem } from '@/text/numbers'
import { dateSerialFromIso } from '../package/iso-date'
import { childOf, childrenOf, isOn, numberOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { CellError, type Scalar } from '../store'
import { itemValue, PivotSource } from './pivot-source'

/** A column of what a file keeps of a pivot table's source, or a group of such a column's values. */
export interface CacheField {
  readonly name: string
  readonly numberFormat: number
  /** Items by the numbers that the file gives them. */
  readonly items: readonly Scalar[]
  /** What records name by number: the single values, also where they are grouped. */
  readonly shared: readonly Scalar[]
  /** Whether it is a column of the source. */
  readonly isColumn: boolean
  /**
   * True as soon as the field has a formula, and then the whole cache counts as unsupported.
   */
  readonly isCalculated: boolean
  readonly group?: XmlNode
}

export interface PivotCache {
  readonly fields: readonly CacheField[]
  readonly range?: string
  readonly sheet?: string
  readonly name?: string
  /** Why it can't be read anew. */
  readonly unsupported?: string
}

export function readPivotCache(text: string, system: DateSystem): PivotCache {
  const root = parseXmlTree(text)
  const source = childOf(root, 'cacheSource')
  const { ref, sheet, name, 'r:id': link } = childOf(source, 'worksheetSource')?.attributes ?? {}
  const fields = childrenOf(childOf(root, 'cacheFields'), 'cacheField').map((node): CacheField => {
    const { attributes } = node
    const group = childOf(node, 'fieldGroup')
    // A grouped field has two lists: tables number their items by the groups, records by the
    // single values. Mixing them up would give wrong values without any error.
    const grouped = childOf(group, 'groupItems')
    const itemsOf = (list: XmlNode | undefined) => list?.children.map((item) => readItem(item, system)) ?? []
    const shared = itemsOf(childOf(node, 'sharedItems'))
    // Names hold some characters as codes: _x000A_ becomes a line break.
    return {
      name: (attributes.name ?? '').replace(/_x([0-9a-fA-F]{4})_/g, (_, code: string) =>
        String.fromCharCode(Number.parseInt(code, 16)),
      ),
      numberFormat: numberOf(attributes.numFmtId) ?? 0,
      items: grouped ? itemsOf(grouped) : shared,
      shared,
      isColumn: isOn(attributes.databaseField, true),
      isCalculated: attributes.formula !== undefined,
      ...(group ? { group } : {}),
    }
  })
  // The first reason that applies wins. A source without a type also counts as outside the
  // workbook.
  const unsupported = link
    ? 'Its source lies in another workbook.'
    : source?.attributes.type !== 'worksheet'
      ? 'Its source lies outside the workbook.'
      : childOf(root, 'calculatedItems') || fields.some(({ isCalculated }) => isCalculated)
        ? 'It has calculated fields or items.'
        : undefined
  return {
    fields,
    ...(ref ? { range: ref } : {}),
    ...(sheet ? { sheet } : {}),
    ...(name ? { name } : {}),
    ...(unsupported ? { unsupported } : {}),
  }
}

/** The records that a file keeps, as the source stood when it was read last. */
export function readPivotRecords(
  text: string,
  { fields }: PivotCache,
  formatOf: (numberFormat: number) => string | undefined,
  system: DateSystem,
): PivotSource {
  // Records hold no entry for fields that aren't columns of the source, such as added groups.
  // Those must go before entries are matched by position.
  const own = fields.filter(({ isColumn }) => isColumn)
  const columns: Scalar[][] = own.map(() => [])
  for (const record of childrenOf(parseXmlTree(text), 'r')) {
    own.forEach((field, index) => {
      const item = record.children[index]
      const isShared = item?.name === 'x'
      // A missing entry and a number beyond the list both give null, so that all columns stay
      // equally long and rows stay aligned.
      const value = !item ? null : isShared ? field.shared[Number(item.attributes.v)] : readItem(item, system)
      columns[index]!.push(value ?? null)
    })
  }
  const formats = own.map(({ numberFormat }) => formatOf(numberFormat))
  return new PivotSource(
    own.map(({ name }) => name),
    columns,
    formats,
  )
}

function readItem({ name, attributes }: XmlNode, system: DateSystem): Scalar {
  const { v = '' } = attributes
  switch (name) {
    case 'n':
      return Number(v)
    case 'b':
      return isOn(v)
    case 'd':
      return dateSerialFromIso(v, system)
    case 'e':
      // An error that CellError doesn't know stays as its text.
      return CellError.of(v) ?? v
    case 's':
      return v.replace(/_x([0-9a-fA-F]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    // Blank items, written as m, end here, as do unknown kinds.
    default:
      return null
  }
}

/**
 * A missing field or a number beyond its items is treated as a blank.
 */
export const cacheItem = (field: CacheField | undefined, index: number): CellValue =>
  itemValue(field?.items[index] ?? null)
