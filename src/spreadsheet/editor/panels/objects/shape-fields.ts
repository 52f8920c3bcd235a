/*
 * Converts a drawing, or the defaults for a new one, into flat form values, and form values back
 * into actions for the session. The two directions mirror each other: positions shift by one, and
 * opacity is scaled by 100. An update runs the old and the new form values through the same
 * conversion and sends the differences, so what the form doesn't hold is left out of the patch.
 */
import { isEqual } from '@/schema'
import { type CellPosition, type DrawingRecord, isLineShape, type SpreadsheetAction } from '../../../session'

/** Rows and columns as people count them, from 1; opacity in percent; "none" for no colour. */
export function readShapeFields(
  drawing: DrawingRecord | undefined,
  name: string,
  kind: string,
  { row, column }: CellPosition,
) {
  const { style = {}, anchor } = drawing ?? {}
  const isShape = drawing?.type !== 'image'
  // Without a drawing, the place is two columns to the right of the given cell: for row 0 and
  // column 0 the form shows row 1 and column 3.
  return {
    name: drawing?.name ?? name,
    shapeType: drawing?.shapeType ?? kind,
    text: drawing?.text ?? '',
    altText: drawing?.altText ?? '',
    fill: isShape && style.fillEnabled !== false ? (style.fill ?? '#E2F0D9') : 'none',
    lineColor: style.lineEnabled === false || (!isShape && !style.lineColor) ? 'none' : (style.lineColor ?? '#4EA72E'),
    lineWidth: style.lineWidth ?? 1.5,
    textColor: style.textColor ?? '#242424',
    fontSize: style.fontSize ?? 14,
    bold: style.bold ?? false,
    opacity: Math.round((style.opacity ?? 1) * 100),
    rotation: style.rotation ?? 0,
    row: (anchor?.row ?? row) + 1,
    column: (anchor?.column ?? column + 2) + 1,
    width: anchor?.width ?? 240,
    // New lines are level.
    height: anchor?.height ?? (isLineShape(kind) ? 1 : 120),
  }
}
export type ShapeFields = ReturnType<typeof readShapeFields>

function recordOf(fields: ShapeFields, isPicture: boolean) {
  const { fill, lineColor, lineWidth, textColor, fontSize, bold, opacity, rotation } = fields
  // 3 becomes index 2; empty text, zero and negative numbers end at index 0.
  const index = (value: number) => Math.max(0, Math.round(Number(value) || 1) - 1)
  const isLine = isLineShape(fields.shapeType)
  // A box with width 10 gets 40 and one with an empty width gets 240, while a line may go down to
  // 1.
  const side = (length: number, least: number, usual: number) =>
    Math.max(isLine ? 1 : least, Number(length) || (isLine ? 1 : usual))
  // "none" leaves the colour out, so an update switches the line off without sending a colour.
  const line = lineColor === 'none' ? { lineEnabled: false } : { lineColor, lineEnabled: true }
  return {
    ...(fields.name.trim() ? { name: fields.name.trim() } : {}),
    altText: fields.altText,
    ...(isPicture ? {} : { shapeType: fields.shapeType, text: fields.text }),
    anchor: {
      row: index(fields.row),
      column: index(fields.column),
      width: side(fields.width, 40, 240),
      height: side(fields.height, 20, 120),
    },
    style: {
      ...line,
      lineWidth: Math.max(0, Number(lineWidth) || 0),
      opacity: Math.min(1, Math.max(0, Number(opacity) / 100 || 0)),
      rotation: Number(rotation) || 0,
      ...(isPicture
        ? {}
        : {
            ...(fill === 'none' ? { fillEnabled: false } : { fill, fillEnabled: true }),
            textColor,
            fontSize: Math.max(6, Number(fontSize) || 14),
            bold,
          }),
    },
  }
}

export const createShapeAction = (sheet: string, fields: ShapeFields): SpreadsheetAction => ({
  type: 'drawing.shape.add',
  sheet,
  options: recordOf(fields, false),
})

/** Only what was changed: a drawing of a file says more than these fields can. */
export function updateShapeActions(
  sheet: string,
  drawing: DrawingRecord,
  before: ShapeFields,
  fields: ShapeFields,
): SpreadsheetAction[] {
  const isPicture = drawing.type === 'image'
  // Walks the keys of `next`, so a key that is gone, such as a name that was blanked, is not
  // reported as a change.
  const changes = <T extends object>(old: T, next: T) =>
    Object.fromEntries(Object.entries(next).filter(([key, value]) => !isEqual(old[key as keyof T], value)))
  // Limits apply to both sides: a stored width of 10 becomes 40 twice and causes no change by
  // itself.
  const [old, next] = [recordOf(before, isPicture), recordOf(fields, isPicture)]
  // The style is compared key by key below, so its difference as a whole is dropped here. The
  // anchor goes whole as soon as one of its numbers differs.
  const { style: _, ...patch } = changes(old, next) as Partial<DrawingRecord>
  const style = changes(old.style, next.style)
  const hasStyle = Object.keys(style).length > 0
  return hasStyle || Object.keys(patch).length
    ? [{ type: 'drawing.update', sheet, drawing: drawing.id, patch: { ...patch, ...(hasStyle ? { style } : {}) } }]
    : []
}
