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
    const wanted = {
      left: left + shape.x - frame.x - room.left,
      top: top + shape.y - frame.y - room.top,
      right: right + frame.x + frame.width - shape.x - shape.width - room.right,
      bottom: bottom + frame.y + frame.height - shape.y - shape.height - room.bottom,
    }
    const padding = Object.fromEntries(Object.entries(wanted).map(([side, length]) => [side, Math.max(0, length)]))
    // Where they had more room than the outline gives, single words would break.
    const isTight = Math.min(wanted.left, wanted.right) < 0
    const isWord = shape.paragraphs.every(({ runs }) => !/\s/.test(runs.map(({ text }) => text).join('')))
    if (isOnShape) all.pop()
    all.push({ ...shape, ...frame, type: 'text', padding, ...(isTight && isWord && { wrap: 'none' }) } as PptxElement)
  }
  return all
}
