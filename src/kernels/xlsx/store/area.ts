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

export const WHOLE_SHEET: Area = { top: 0, left: 0, bottom: LAST_ROW, right: LAST_COLUMN }

/** Rows that are worked off in some milliseconds, whatever is done to their cells. */
const BAND_ROWS = 4096

/** An area from the top down in parts of some thousand rows, as far as `last`, with the share that is done before each. */
export function* bandsOf(area: Area, last = area.bottom): Generator<readonly [band: Area, done: number]> {
  const bottom = Math.min(area.bottom, last)
  for (let top = area.top; top <= bottom; top = top - (top % BAND_ROWS) + BAND_ROWS) {
    const end = top - (top % BAND_ROWS) + BAND_ROWS - 1
    yield [{ ...area, top, bottom: Math.min(end, bottom) }, (top - area.top) / (bottom - area.top + 1)]
  }
}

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

export function encloses(outer: Area, inner: Area): boolean {
  return (
    inner.top >= outer.top && inner.bottom <= outer.bottom && inner.left >= outer.left && inner.right <= outer.right
  )
}

/** What is left of an area without another one, in up to four pieces. */
export function withoutArea(area: Area, hole: Area): Area[] {
  const cut = intersection(area, hole)
  if (!cut) return [area]
  const pieces: Area[] = []
  if (cut.top > area.top) pieces.push({ ...area, bottom: cut.top - 1 })
  if (cut.left > area.left) pieces.push({ ...cut, left: area.left, right: cut.left - 1 })
  if (cut.right < area.right) pieces.push({ ...cut, left: cut.right + 1, right: area.right })
  if (cut.bottom < area.bottom) pieces.push({ ...area, top: cut.bottom + 1 })
  return pieces
}
