import { childOf, childrenOf, type XmlNode } from '../package/xml-tree'
import type { PivotCache } from './pivot-cache-reader'
import { itemKey, itemValue } from './pivot-source'

/** Where fields, their items and values stand now. */
export interface PivotPlaces {
  readonly fieldNames: readonly string[]
  /** Keys of the items of each field. */
  readonly items: ReadonlyMap<number, readonly string[]>
  readonly valueNames: readonly string[]
  /** The fields that the values are of. */
  readonly valueFields: readonly number[]
  /** Fields of rows, columns and filters. */
  readonly axes: readonly (readonly number[])[]
}

const VALUES = 4_294_967_294

/** Where the field now stands that a file knows by its old place; one with another name is at the same place. */
export function fieldPlace(fields: PivotCache['fields'], old: number, names: readonly string[]): number | undefined {
  const place = names.indexOf(fields[old]?.name ?? '')
  if (place >= 0) return place
  const name = names[old]
  const isRenamed = old < fields.length && names.length === fields.length && fields.every((one) => one.name !== name)
  return isRenamed ? old : undefined
}

/**
 * Looks that people gave parts of a pivot table or of its charts, as a new list: other programs draw them anew after each
 * refresh. Those of items that are gone leave.
 */
export function keptFormats(
  list: string,
  text: string,
  root: XmlNode,
  { fields }: PivotCache,
  places: PivotPlaces,
): string {
  const placeIn = (all: readonly string[], one: string) => {
    const place = all.indexOf(one)
    return place < 0 ? undefined : place
  }
  const fieldAt = (old: number) => (old < 0 ? old : fieldPlace(fields, old, places.fieldNames))
  const axes = [
    ['rowFields', 'x'],
    ['colFields', 'x'],
    ['pageFields', 'fld'],
  ].map(
    ([name, key]) => childOf(root, name!)?.children.map(({ attributes }) => fieldAt(Number(attributes[key!]))) ?? [],
  )
  // Areas also count the fields of their side.
  if (JSON.stringify(axes) !== JSON.stringify(places.axes)) return ''

  const listed = childrenOf(childOf(root, 'pivotFields'), 'pivotField').map((field) =>
    childrenOf(childOf(field, 'items'), 'item'),
  )
  const values = childrenOf(childOf(root, 'dataFields'), 'dataField').map(({ attributes }) => attributes)
  const valueAt = (old: number) => {
    const { name = '', fld } = values[old] ?? {}
    const place = placeIn(places.valueNames, name)
    const isRenamed =
      values.length === places.valueNames.length &&
      fieldAt(Number(fld)) === places.valueFields[old] &&
      values.every((one) => one.name !== places.valueNames[old])
    return place ?? (isRenamed ? old : undefined)
  }
  const itemAt = (old: number, item: number) => {
    if (old === VALUES) return valueAt(item)
    const value = fields[old]?.items[Number(listed[old]?.[item]?.attributes.x ?? -1)]
    return value === undefined
      ? undefined
      : placeIn(places.items.get(fieldAt(old) ?? -1) ?? [], itemKey(itemValue(value)))
  }

  const formats = (childOf(root, list)?.children ?? []).flatMap(({ start, end }) => {
    let isGone = false
    const moved = (_: string, before: string, old: string) => {
      const field = Number(old) === VALUES ? VALUES : fieldAt(Number(old))
      isGone ||= field === undefined
      return `${before}${field}`
    }
    const format = text
      .slice(start, end)
      .replaceAll(/(<pivotArea\s[^>]*?\bfield=["'])(\d+)/g, moved)
      .replaceAll(/<reference\s[^>]*\/>|<reference\s.*?<\/reference>/gs, (reference) => {
        const old = Number(/\sfield=["'](\d+)/.exec(reference)?.[1])
        const items = [...reference.matchAll(/<x(?:\s+v=["'](\d+)["'])?\s*\/>/g)]
        const kept = items.flatMap(([, item = '0']) => itemAt(old, Number(item)) ?? [])
        isGone ||= items.length > 0 && kept.length === 0
        const [head] = /^<reference\s[^>]*>/.exec(reference)!
        const start = head.replace(/(\sfield=["'])(\d+)/, moved)
        if (items.length === 0) return start + reference.slice(head.length)
        const all = kept.map((item) => `<x v="${item}"/>`).join('')
        return `${start.replace(/(\scount=["'])\d+/, `$1${kept.length}`)}${all}</reference>`
      })
    return isGone ? [] : [format]
  })
  return formats.length ? `<${list} count="${formats.length}">${formats.join('')}</${list}>` : ''
}
