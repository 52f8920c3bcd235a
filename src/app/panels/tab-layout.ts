export interface TabSlot {
  readonly id: string
  /** Horizontal centre. */
  readonly center: number
}

export interface TabDropTarget {
  readonly targetId: string
  readonly position: 'before' | 'after'
}

const ACTIVE = 224
const WIDEST = 208
const NARROWEST = 96

/** Inactive tabs are equally wide; the active one keeps its width until the strip is full. */
export function tabWidths(room: number, count: number, hasActive: boolean): { inactive: number; active: number } {
  const others = count - (hasActive ? 1 : 0)
  const shared = others > 0 ? Math.floor((room - (hasActive ? ACTIVE : 0)) / others) : WIDEST
  const inactive = Math.min(WIDEST, Math.max(NARROWEST, shared))
  return { inactive, active: Math.max(NARROWEST, Math.min(ACTIVE, room)) }
}

/**
 * Which names begin alike as far as tabs of a width show them. Those of photos do, and differ at their ends. A letter
 * takes 8 pixels, all else in a tab 72.
 */
export function namesAlike(names: readonly string[], width: number): ReadonlySet<string> {
  const letters = Math.max(1, Math.floor((width - 72) / 8))
  const beginnings = names.map((name) => name.slice(0, letters))
  return new Set(
    names.filter((_, at) => beginnings.indexOf(beginnings[at]!) !== beginnings.lastIndexOf(beginnings[at]!)),
  )
}

/** Where a tab held at `x` would go among the others: before the first slot whose centre lies to the right. */
export function dropTargetAt(slots: readonly TabSlot[], x: number): TabDropTarget | undefined {
  const next = slots.find(({ center }) => x < center)
  if (next) return { targetId: next.id, position: 'before' }
  const last = slots.at(-1)
  return last && { targetId: last.id, position: 'after' }
}

/** The list with one element moved next to another. */
export function reorder<T extends { readonly id: string }>(
  list: readonly T[],
  draggedId: string,
  { targetId, position }: TabDropTarget,
): readonly T[] {
  const dragged = list.find(({ id }) => id === draggedId)
  const others = list.filter(({ id }) => id !== draggedId)
  const target = others.findIndex(({ id }) => id === targetId)
  if (!dragged || target < 0) return list
  return others.toSpliced(position === 'before' ? target : target + 1, 0, dragged)
}
