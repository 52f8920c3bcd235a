import type { PageItem, Rectangle } from '../plan'
import { readColor } from './color'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { faceOf } from './text'

/** Lines under and through a text as the page draws them, one for each line that it stands on. */
export function captureTextLines(node: Text, facts: ElementFacts, space: PageSpace): PageItem[] {
  const { style, opacity, turn, underlinedBy, struckBy } = facts
  if (turn || !(underlinedBy || struckBy) || style.writingMode.startsWith('vertical')) return []
  const face = faceOf(style, false)
  if (!face.alpha) return []
  const range = document.createRange()
  range.selectNodeContents(node)
  const { scale } = space
  const size = face.size * scale
  const places = [
    [underlinedBy, 0.12],
    [struckBy, -0.28],
  ] as const
  return [...range.getClientRects()].flatMap(({ left, top, width, height }) =>
    places.flatMap(([drawnBy, offset]) => {
      if (!drawnBy || width <= 0) return []
      const thickness = Math.max(0.45, (parseFloat(drawnBy.textDecorationThickness) || face.size / 18) * scale)
      const middle = space.y(top + height * face.ascent) + size * offset
      const color = readColor(drawnBy.textDecorationColor) ?? { hex: face.color, alpha: face.alpha }
      const line = { x: space.x(left), top: middle - thickness / 2, width: width * scale, height: thickness }
      return lineItems(drawnBy.textDecorationStyle, line, color.hex, opacity * color.alpha)
    }),
  )
}

function lineItems(style: string, line: Rectangle, color: string, opacity: number): PageItem[] {
  const { x, top, width, height: thickness } = line
  const solid = { kind: 'rectangle', ...line, fill: color, opacity } as const
  switch (style) {
    case 'double':
      return [solid, { ...solid, top: top + 2 * thickness }]
    case 'dotted':
    case 'dashed': {
      const middle = top + thickness / 2
      const dashArray = style === 'dotted' ? [thickness, thickness] : [3 * thickness, 2 * thickness]
      return [{ kind: 'line', x1: x, top1: middle, x2: x + width, top2: middle, thickness, color, opacity, dashArray }]
    }
    case 'wavy': {
      const halves = Math.max(1, Math.round(width / (3 * thickness)))
      const half = width / halves
      const path = `M0 0q${half / 2} ${-3 * thickness} ${half} 0${`t${half} 0`.repeat(halves - 1)}`
      const transform = [1, 0, 0, 1, x, top + 1.5 * thickness] as const
      return [
        {
          kind: 'path',
          path,
          transform,
          fillOpacity: 0,
          stroke: color,
          strokeWidth: thickness,
          strokeOpacity: opacity,
        },
      ]
    }
    default:
      return [solid]
  }
}
