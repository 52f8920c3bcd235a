interface Named {
  readonly id: string
}

/**
 * The items in the order that they had before, new ones at the end. An element that moves in the page loses the keyboard:
 * whoever types in one of a list keeps them all in place until they are done.
 */
export function inOrderOf<Item extends Named>(before: readonly Named[], items: readonly Item[]): readonly Item[] {
  const places = new Map(before.map(({ id }, index) => [id, index]))
  const placeOf = ({ id }: Item) => places.get(id) ?? before.length
  return items.toSorted((one, other) => placeOf(one) - placeOf(other))
}
