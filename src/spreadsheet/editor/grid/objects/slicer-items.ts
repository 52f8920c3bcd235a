import type { CellValue } from '../../../session'

/** The number 1 and the text "1" are different items. */
const isSame = (one: CellValue, other: CellValue) => typeof one === typeof other && String(one) === String(other)

export const isSlicerItemPressed = (item: CellValue, selected: readonly CellValue[]): boolean =>
  selected.length === 0 || selected.some((one) => isSame(one, item))

/** The selection after a click on an item. Nothing selected lets everything through. */
export function toggleSlicerItem(
  item: CellValue,
  selected: readonly CellValue[],
  items: readonly CellValue[],
): readonly CellValue[] {
  const from = selected.length ? selected : items
  const rest = from.filter((one) => !isSame(one, item))
  const next = rest.length < from.length ? rest : [...from, item]
  return next.length === items.length ? [] : next
}

/** A choice among the items that were `known`, with those that have come into the data since. */
export const withNewItems = (
  chosen: readonly CellValue[],
  known: readonly CellValue[],
  items: readonly CellValue[],
): readonly CellValue[] => [...chosen, ...items.filter((item) => !known.some((one) => isSame(one, item)))]
