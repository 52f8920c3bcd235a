export interface AddingPorts {
  /** To be told of changes, after they were made. Gives the function that ends it. */
  readonly subscribe: (listener: (isByOthers: boolean) => void) => () => void
  /** All that are there now. */
  readonly elementIds: () => readonly string[]
  /** Another text as soon as the person has gone on. */
  readonly place: () => string
  readonly select: (added: readonly string[]) => void
}

/** Pictures get into a shared document a moment after they were put there. Whoever goes on meanwhile keeps the selection. */
export function selectOnceAdded({ subscribe, elementIds, place, select }: AddingPorts): void {
  const [known, before] = [new Set(elementIds()), place()]
  const stop = subscribe((isByOthers) => {
    if (place() !== before) return stop()
    const added = elementIds().filter((id) => !known.has(id))
    if (isByOthers) for (const id of added) known.add(id)
    else if (added.length > 0) {
      stop()
      select(added)
    }
  })
}
