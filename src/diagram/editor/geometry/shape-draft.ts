import { rotatePoint } from '@/graphics/shapes'
import {
  parsePathData,
  pathBounds,
  type PathSegment,
  type Point,
  presetOutline,
  type ShapeGeometry,
  type ShapePreset,
  transformPath,
  type VsdxElementChanges,
  type VsdxShape,
} from '../../model'

/** A shape whose outline is being edited: a preset that always has paths. */
export interface ShapeDraft extends ShapePreset {
  readonly geometry: ShapeGeometry
}

const atLeastOne = (length: number | undefined, otherwise: number): number => {
  const number = Number(length)
  return Number.isFinite(number) ? Math.max(1, number) : otherwise
}

/** The shape with the outline that it shows as paths. */
export function draftOf(preset: ShapePreset): ShapeDraft {
  const [width, height] = [atLeastOne(preset.width, 144), atLeastOne(preset.height, 72)]
  if (preset.geometry?.paths.length) return { ...preset, width, height, geometry: preset.geometry }
  const d = preset.path || presetOutline({ ...preset.look, shapeType: preset.shapeType, width, height })
  return { ...preset, width, height, geometry: { minX: 0, minY: 0, width, height, paths: [{ d }] } }
}

export function draftOfShape(shape: VsdxShape): ShapeDraft {
  const { id, name, text = '', shapeType, width, height, geometry, path, connectionPoints, strokeWidth, fill } = shape
  return draftOf({
    id,
    label: name || text || 'Shape',
    shapeType: shapeType || 'rect',
    defaultText: text,
    width,
    height,
    ...(geometry && { geometry }),
    path: path || presetOutline(shape),
    ...(connectionPoints && { connectionPoints }),
    ...(fill && { fill }),
    ...(strokeWidth !== undefined && { strokeWidth }),
  })
}

/** Nothing when the shape can't be used as it is: it needs a name. */
export function finishedDraft(draft: ShapeDraft): ShapeDraft | undefined {
  const [label, shapeType] = [draft.label.trim(), draft.shapeType.trim()]
  if (!label || !shapeType) return undefined
  const strokeWidth = Number(draft.strokeWidth)
  return {
    ...draft,
    label,
    shapeType,
    width: atLeastOne(draft.width, 144),
    height: atLeastOne(draft.height, 72),
    ...(draft.strokeWidth !== undefined && {
      strokeWidth: Number.isFinite(strokeWidth) ? Math.max(0, strokeWidth) : 0,
    }),
  }
}

/** The size of the shape, with that of its outline's box. */
export function resizedDraft(draft: ShapeDraft, side: 'width' | 'height', length: number): ShapeDraft {
  const value = Number.isFinite(length) ? Math.max(1, Math.round(length * 1000) / 1000) : 1
  return { ...draft, [side]: value, geometry: { ...draft.geometry, [side]: value } }
}

/**
 * The draft with a box around all of its outline. `shift` is how far the box's corner has gone, in pixels of the shape.
 */
export function fittedDraft(draft: ShapeDraft): { readonly draft: ShapeDraft; readonly shift: Point } {
  const { geometry, width, height } = draft
  const { minX = 0, minY = 0 } = geometry
  const found = geometry.paths.flatMap(({ d, transform }) => (transform ? [] : (pathBounds(parsePathData(d)) ?? [])))
  const left = Math.min(minX, ...found.map((one) => one.left))
  const top = Math.min(minY, ...found.map((one) => one.top))
  const across = Math.max(minX + geometry.width, ...found.map((one) => one.right)) - left
  const down = Math.max(minY + geometry.height, ...found.map((one) => one.bottom)) - top
  const [wide, high] = [width / (geometry.width || width), height / (geometry.height || height)]
  if (Math.max(across - geometry.width, down - geometry.height) < 0.5) return { draft, shift: { x: 0, y: 0 } }
  return {
    draft: {
      ...draft,
      width: across * wide,
      height: down * high,
      geometry: { ...geometry, minX: left, minY: top, width: across, height: down },
    },
    shift: { x: (left - minX) * wide, y: (top - minY) * high },
  }
}

/** What is drawn of it, in a box of 100 by 100. */
export function outlineOf({ geometry }: ShapeDraft): readonly PathSegment[] {
  const { minX = 0, minY = 0, width, height, paths } = geometry
  const [across, down] = [100 / (width || 1), 100 / (height || 1)]
  const segments = paths.flatMap(({ d, transform }) => (transform ? [] : parsePathData(d)))
  return transformPath(segments, [across, 0, 0, down, -minX * across, -minY * down])
}

/** Where a shape has to stand for its outline to stay in place when its box has become another one. */
export function placeAfterFitting(shape: VsdxShape, { width, height }: ShapeDraft, shift: Point): Point {
  const { x, y, rotation = 0 } = shape
  const middle = { x: x + shape.width / 2, y: y + shape.height / 2 }
  const next = rotatePoint({ x: x + shift.x + width / 2, y: y + shift.y + height / 2 }, middle, rotation)
  return { x: next.x - width / 2, y: next.y - height / 2 }
}

/** What makes a shape of the page look as the draft does. Only what was changed is written. */
export function changesFrom(draft: ShapeDraft, before: ShapeDraft): VsdxElementChanges {
  const { label, width, height, geometry, strokeWidth, defaultText } = draft
  return {
    ...(label !== before.label && { name: label }),
    ...(width !== before.width && { width }),
    ...(height !== before.height && { height }),
    ...(geometry !== before.geometry && { geometry, path: undefined, cornerRadius: undefined }),
    ...(strokeWidth !== before.strokeWidth && { strokeWidth }),
    ...(defaultText !== before.defaultText && { text: defaultText }),
  }
}
