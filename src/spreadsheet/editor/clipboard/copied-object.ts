import type { CellPosition, ChartRecord, DrawingRecord, SpreadsheetAction, WorksheetState } from '../../session'
import type { PlacedDrawing } from '../grid/objects/object-group'

export const SHEET_OBJECT_MIME_TYPE = 'application/x-quarnel-sheet-object+json'

/** A chart, picture or shape that was copied, for its own workbook: a chart draws cells of it. */
export interface CopiedObject {
  readonly workbookId: string
  readonly kind: 'chart' | 'drawing'
  readonly record: ChartRecord | DrawingRecord
  /** The group of a picture or shape, with itself. */
  readonly members?: readonly PlacedDrawing[]
}

/** A copy beside its source is seen as one. */
const SHIFT = 24

/** Puts the copy at a cell, or a little beside its source. */
export function objectPasteActions(
  { kind, record: copied, members = [] }: CopiedObject,
  sheet: WorksheetState,
  cell: CellPosition | undefined,
): SpreadsheetAction[] {
  const anchorOf = ({ anchor }: ChartRecord | DrawingRecord, x = 0, y = 0) => {
    const { offsetX = 0, offsetY = 0, width, height } = anchor
    return cell
      ? { row: cell.row, column: cell.column, offsetX: Math.round(x), offsetY: Math.round(y), width, height }
      : { ...anchor, offsetX: offsetX + SHIFT, offsetY: offsetY + SHIFT }
  }
  if (kind === 'chart') {
    const { id, type, name: _, ...options } = copied as ChartRecord
    const { sourceRange: range = 'A1' } = options
    const copyOf = { id, type }
    return [{ type: 'chart.create', sheet: sheet.id, range, options: { ...options, anchor: anchorOf(copied) }, copyOf }]
  }
  const group = members.length > 1 ? { groupId: `pasted-${crypto.randomUUID()}` } : {}
  return members.map(({ record, x, y }) => {
    const { id: _, name: __, groupId: ___, type, data = '', ...own } = record
    const options = { ...own, ...group, anchor: anchorOf(record, x, y) }
    return type === 'image'
      ? { type: 'drawing.image.add', sheet: sheet.id, data, options }
      : { type: 'drawing.shape.add', sheet: sheet.id, options }
  })
}

/** Nothing unless it is an object of this workbook. */
export function readCopiedObject(text: string | undefined, workbookId: string): CopiedObject | undefined {
  if (!text) return undefined
  try {
    const object = JSON.parse(text) as Partial<CopiedObject> | null
    const isOwn = object?.workbookId === workbookId && object.record?.anchor !== undefined
    return isOwn && (object.kind === 'chart' || object.kind === 'drawing') ? (object as CopiedObject) : undefined
  } catch {
    return undefined
  }
}
