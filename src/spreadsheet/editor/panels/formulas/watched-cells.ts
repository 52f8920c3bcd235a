import { shallowRef, type ShallowRef } from 'vue'

export interface WatchedCell {
  readonly sheetId: string
  readonly address: string
}

/** Cells whose values somebody wants to keep an eye on, as long as the editor is open. */
export interface WatchedCells {
  readonly cells: Readonly<ShallowRef<readonly WatchedCell[]>>
  add(cell: WatchedCell): void
  remove(cell: WatchedCell): void
}

export function useWatchedCells(): WatchedCells {
  const cells = shallowRef<readonly WatchedCell[]>([])
  const without = ({ sheetId, address }: WatchedCell) =>
    cells.value.filter((one) => one.sheetId !== sheetId || one.address !== address)
  return {
    cells,
    add: (cell) => (cells.value = [...without(cell), cell]),
    remove: (cell) => (cells.value = without(cell)),
  }
}
