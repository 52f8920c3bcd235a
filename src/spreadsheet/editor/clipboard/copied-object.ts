import type { CellPosition, ChartRecord, DrawingRecord, SpreadsheetAction, WorksheetState } from '../../session'

export const SHEET_OBJECT_MIME_TYPE = 'application/x-quarnel-sheet-object+json'

/** A chart, picture or shape that was copied, for its own workbook: a chart draws cells of it. */
export interface CopiedObject {
  readonly workbookId: string
  readonly kind: 'chart' | 'drawing'
  readonly record: ChartRecord | DrawingRecord
}

/** A copy beside its source is seen as one. */
const SHIFT = 24

/** Puts the copy at a cell, or a little beside its source. */
export function objectPasteAction(
  { kind, record }: CopiedObject,
  sheet: WorksheetState,
  cell: CellPosition | undefined,
): SpreadsheetAction {
  const { offsetX = 0, offsetY = 0, width, height } = record.anchor
  const anchor = cell
    ? { row: cell.row, column: cell.column, width, height }
    : { ...record.anchor, offsetX: offsetX + SHIFT, offsetY: offsetY + SHIFT }
  if (kind === 'chart') {
    const { id, type, name: _, ...options } = record as ChartRecord
    const { sourceRange: range = 'A1' } = options
    return { type: 'chart.create', sheet: sheet.id, range, options: { ...options, anchor }, copyOf: { id, type } }
  }
  const { id: _, name: __, groupId: ___, type, data = '', ...options } = record as DrawingRecord
  return type === 'image'
    ? { type: 'drawing.image.add', sheet: sheet.id, data, options: { ...options, anchor } }
    : { type: 'drawing.shape.add', sheet: sheet.id, options: { ...options, anchor } }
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
