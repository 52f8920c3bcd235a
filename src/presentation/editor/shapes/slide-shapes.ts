import type { PptxElement } from '../../model'
import { outlineOf } from '../../render'

const isWithin = (inner: PptxElement, outer: PptxElement) =>
  inner.x >= outer.x - 1 &&
  inner.y >= outer.y - 1 &&
  inner.x + inner.width <= outer.x + outer.width + 1 &&
  inner.y + inner.height <= outer.y + outer.height + 1

/**
 * Shapes of a diagram as a slide has them: words that lie on a shape are its own, so that they move with it, and the room
 * that its outline takes from them is no padding.
 */
export function slideShapes(shapes: readonly PptxElement[]): readonly PptxElement[] {
  const all: PptxElement[] = []
  for (const shape of shapes) {
    const behind = all.at(-1)
    if (shape.type !== 'text' || !shape.padding || shape.textRotation) {
      all.push(shape)
      continue
    }
    const isOnShape =
      behind?.type === 'shape' &&
      behind.shapeType !== 'line' &&
      !shape.fill &&
      !shape.line &&
      (shape.rotation ?? 0) === (behind.rotation ?? 0) &&
      isWithin(shape, behind)
    const frame = isOnShape ? behind : shape
    const { left = 0, top = 0, right = 0, bottom = 0 } = shape.padding
    const room = { left: 0, top: 0, right: 0, bottom: 0, ...outlineOf(frame).textInsets }
    const padding = {
      left: Math.max(0, left + shape.x - frame.x - room.left),
      top: Math.max(0, top + shape.y - frame.y - room.top),
      right: Math.max(0, right + frame.x + frame.width - shape.x - shape.width - room.right),
      bottom: Math.max(0, bottom + frame.y + frame.height - shape.y - shape.height - room.bottom),
    }
    if (isOnShape) all.pop()
    all.push({ ...shape, ...frame, type: 'text', padding } as PptxElement)
  }
  return all
}
