import type { DrawingRecord, SpreadsheetAction, WorksheetState } from '../../../session'

/** In pixels, from the corner of its group. */
export interface PlacedDrawing {
  readonly record: DrawingRecord
  readonly x: number
  readonly y: number
}

type Grouped = Pick<DrawingRecord, 'id' | 'groupId'>

/** A drawing with the others of its group, from the back. They are moved, copied and deleted together. */
export const groupOf = (drawings: readonly DrawingRecord[], one: Grouped): readonly DrawingRecord[] =>
  drawings.filter(({ id, groupId }) => id === one.id || (groupId !== undefined && groupId === one.groupId))

export const deletionOf = ({ id: sheet, drawings }: WorksheetState, one: Grouped): SpreadsheetAction[] =>
  groupOf(drawings, one).map(({ id }) => ({ type: 'drawing.delete', sheet, drawing: id }))
