import type { Box } from '@/graphics/shapes'
import {
  boxOf,
  isBareGroup,
  parsePathData,
  pathBounds,
  seenGroupBox,
  type ShapeGeometry,
  type VsdxElement,
} from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'

/** What people see of a shape, which may be less than its box, or stand beside that. */

const isDrawn = (element: VsdxElement): boolean =>
  element.kind !== 'shape' ||
  element.fill !== 'none' ||
  element.stroke !== 'none' ||
  Boolean(element.children?.some(isDrawn))

const pictures = new WeakMap<ShapeGeometry, Box | undefined>()

/** Where a picture is painted whose outlines have colours of their own, in shares of its shape's box. */
function pictureIn(geometry: ShapeGeometry): Box | undefined {
  if (pictures.has(geometry)) return pictures.get(geometry)
  const { width, height, minX = 0, minY = 0 } = geometry
  const isPainted = (color: string | undefined) => color !== undefined && !isNoPaint(color)
  const painted = geometry.paths.filter(({ fill, stroke }) => isPainted(fill) || isPainted(stroke))
  const bounds = painted.some(({ transform }) => transform)
    ? undefined
    : pathBounds(painted.flatMap(({ d }) => parsePathData(d)))
  const box = bounds && {
    x: (bounds.left - minX) / width,
    y: (bounds.top - minY) / height,
    width: (bounds.right - bounds.left) / width,
    height: (bounds.bottom - bounds.top) / height,
  }
  pictures.set(geometry, box)
  return box
}

/** Groups and pictures without an outline are held where they can be seen. */
export function heldPart(shape: VsdxElement): VsdxElement {
  if (shape.kind !== 'shape') return shape
  if (!isBareGroup(shape)) {
    const { x, y, width, height, geometry } = shape
    const picture = isNoPaint(shape.fill) && isNoPaint(shape.stroke) && geometry && pictureIn(geometry)
    if (!picture) return shape
    const place = { x: x + picture.x * width, y: y + picture.y * height }
    return { ...shape, ...place, width: picture.width * width, height: picture.height * height }
  }
  const drawn = shape.children!.filter(isDrawn).map(heldPart)
  if (!drawn.length) return shape
  return { ...shape, ...seenGroupBox(shape, drawn.map(boxOf)) }
}

/** What is seen of a shape, without the room that groups leave around it, as devices do. */
export function seenBox(element: VsdxElement): Box {
  let box = seenBoxes.get(element)
  if (!box) seenBoxes.set(element, (box = boxOf(element.rotation ? element : heldPart(element))))
  return box
}
const seenBoxes = new WeakMap<VsdxElement, Box>()
