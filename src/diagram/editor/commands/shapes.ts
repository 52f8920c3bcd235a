import type { Point, ShapePreset, VsdxPage, VsdxShape } from '../../model'
import type { DiagramEditor } from '../editor-context'

export interface ElementIdentity {
  readonly id: string
  readonly sourceShapeId: number
}

/** A shape keeps this far from the upper and left edge of the page; it may reach past the others. */
const EDGE = 20

/** The shape that a preset makes on the page, with its middle at the point or in the middle of the page. */
export function shapeFromPreset(
  preset: ShapePreset,
  page: VsdxPage,
  identity: ElementIdentity,
  { x = page.width / 2, y = page.height / 2 }: Partial<Point> = {},
): VsdxShape {
  const { label, shapeType, width, height, geometry, path, connectionPoints, textMargins, textRotation } = preset
  const { masterId, sourceStencilId, sourceMasterId, sourceMasterGuid } = preset
  const { fill = '#FFFFFF', stroke = '#000000', strokeWidth = 1 } = preset
  const text = preset.defaultText ?? label
  return {
    ...identity,
    kind: 'shape',
    shapeType,
    name: label || text || shapeType,
    x: Math.max(EDGE, x - width / 2),
    y: Math.max(EDGE, y - height / 2),
    width,
    height,
    fill,
    stroke,
    strokeWidth,
    ...(text && { text }),
    ...(geometry && { geometry }),
    ...(path && { path }),
    ...(connectionPoints && { connectionPoints: connectionPoints.map((point) => ({ ...point })) }),
    ...(textMargins && { textMargins }),
    ...(textRotation && { textRotation }),
    ...(masterId !== undefined && { masterId }),
    ...(sourceStencilId && { sourceStencilId }),
    ...(sourceMasterId !== undefined && { sourceMasterId }),
    ...(sourceMasterGuid && { sourceMasterGuid }),
    zIndex: page.elements.length,
  }
}

/** Adds the shape and selects it. */
export function insertShapePreset(editor: DiagramEditor, preset: ShapePreset, at?: Partial<Point>): void {
  const { value: page } = editor.page
  if (!page || editor.isReadOnly.value) return
  const element = shapeFromPreset(preset, page, editor.nextIdentity('shape'), at)
  const result = editor.run([{ type: 'element.add', pageId: page.id, element }])
  if (result && !result.noop) editor.selection.select(result.createdIds)
}

const SHAPE_DRAG_TYPE = 'application/x-qrn-kit-vsdx-shape'

/** A shape on its way from a panel to the page. */
export function startShapeDrag({ dataTransfer }: DragEvent, preset: ShapePreset): void {
  if (!dataTransfer) return
  dataTransfer.setData(SHAPE_DRAG_TYPE, JSON.stringify(preset))
  dataTransfer.effectAllowed = 'copy'
}

export const carriesShape = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes(SHAPE_DRAG_TYPE) === true

/** The shape that was dropped; nothing when the drag brings something else. */
export function droppedShape({ dataTransfer }: DragEvent): ShapePreset | undefined {
  const text = dataTransfer?.getData(SHAPE_DRAG_TYPE)
  if (!text) return undefined
  try {
    const { label, shapeType, width, height, ...rest } = JSON.parse(text) as ShapePreset
    const isSized = [width, height].every((length) => Number.isFinite(length) && length > 0)
    return label && shapeType && isSized ? { ...rest, label, shapeType, width, height } : undefined
  } catch {
    // Another page may write what it likes under this type.
    return undefined
  }
}
