/** A rectangle of cells, both corners inside, counted from 0. */
export interface Area {
  readonly top: number
  readonly left: number
  readonly bottom: number
  readonly right: number
}

/** The last row and column that a sheet can have. */
export const LAST_ROW = 1_048_575
export const LAST_COLUMN = 16_383

export function contains(area: Area, row: number, column: number): boolean {
  return row >= area.top && row <= area.bottom && column >= area.left && column <= area.right
}

export function intersection(one: Area, other: Area): Area | undefined {
  const top = Math.max(one.top, other.top)
  const left = Math.max(one.left, other.left)
  const bottom = Math.min(one.bottom, other.bottom)
  const right = Math.min(one.right, other.right)
  return top <= bottom && left <= right ? { top, left, bottom, right } : undefined
}
