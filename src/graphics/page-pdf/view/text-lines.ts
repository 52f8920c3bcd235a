import type { PageItem, Rectangle } from '../plan'
import { readColor } from './color'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { boxOfText, rangeOf } from './ranges'
import { faceOf } from './text'

/** Where letters reach through the line under them, as shares of their width. */
const DEEP: Readonly<Record<string, readonly [from: number, to: number]>> = {
  g: [0, 1],
  j: [0, 0.8],
  p: [0.05, 0.35],
  q: [0.65, 0.95],
  y: [0.1, 0.7],
  Q: [0.5, 1],
  ',': [0.1, 0.8],
  ';': [0.1, 0.8],
  '(': [0.2, 1],
  ')': [0, 0.8],
  '[': [0.2, 1],
  ']': [0, 0.8],
}
const ANY_DEEP = /[gjpqyQ,;()[\]]/g

interface Stretch {
  readonly left: number
  readonly width: number
}

/** What is left of a line where it keeps clear of the letters, by about its own thickness. */
function clearOfLetters(node: Text, line: DOMRect, thickness: number): Stretch[] {
  const clear: Stretch[] = []
  let { left } = line
  for (const { 0: letter, index } of node.data.matchAll(ANY_DEEP)) {
    const box = boxOfText(node, index, index + 1)
    if (Math.abs(box.top - line.top) > line.height / 2 || box.width === 0) continue
    const [from, to] = DEEP[letter]!
    const start = box.left + from * box.width - thickness
    if (start > left + thickness) clear.push({ left, width: start - left })
    left = Math.max(left, box.left + to * box.width + thickness)
  }
  if (left + thickness < line.right) clear.push({ left, width: line.right - left })
  return clear
}

/** Lines above, under and through a text as the page draws them, one for each line that it stands on. */
export const captureTextLines = (node: Text, facts: ElementFacts, space: PageSpace): PageItem[] =>
  captureLines(node, [...rangeOf(node).getClientRects()], facts, space)

/** The same in a box that holds nothing but room, such as a tab. */
export const captureSpaceLines = (box: DOMRect, facts: ElementFacts, space: PageSpace): PageItem[] =>
  captureLines(undefined, [box], facts, space)

function captureLines(
  node: Text | undefined,
  boxes: readonly DOMRect[],
  facts: ElementFacts,
  space: PageSpace,
): PageItem[] {
  const { style, opacity, turn, zoom, overlinedBy, underlinedBy, struckBy } = facts
  if (turn || !(overlinedBy || underlinedBy || struckBy) || style.writingMode.startsWith('vertical')) return []
  const face = faceOf(style, false)
  if (!face.alpha) return []
  const { scale } = space
  const size = face.size * zoom * scale
  const places = [
    [overlinedBy, undefined],
    [underlinedBy, 0.12],
    [struckBy, -0.28],
  ] as const
  const skips = style.textDecorationSkipInk !== 'none' && style.direction === 'ltr'
  // A box of its own may be lower than letters are.
  const footOf = ({ top, height }: DOMRect) =>
    top + (node ? height * face.ascent : height / 2 + face.belowMiddle * zoom)
  return boxes.flatMap((rect) =>
    places.flatMap(([drawnBy, offset]) => {
      if (!drawnBy || rect.width <= 0) return []
      // Browsers draw whole pixels.
      const usual = Math.max(1, Math.floor(face.size / 10))
      const pixels = (parseFloat(drawnBy.textDecorationThickness) || usual) * zoom
      const thickness = pixels * scale
      // One above stands at the top of the text's own box.
      const middle = offset === undefined ? space.y(rect.top) + thickness / 2 : space.y(footOf(rect)) + size * offset
      const color = readColor(drawnBy.textDecorationColor) ?? { hex: face.color, alpha: face.alpha }
      const stretches = node && skips && offset && offset > 0 ? clearOfLetters(node, rect, pixels) : [rect]
      return stretches.flatMap(({ left, width }) => {
        const line = { x: space.x(left), top: middle - thickness / 2, width: width * scale, height: thickness }
        return lineItems(drawnBy.textDecorationStyle, line, color.hex, opacity * color.alpha, zoom * scale)
      })
    }),
  )
}

function lineItems(style: string, line: Rectangle, color: string, opacity: number, pixel: number): PageItem[] {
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
      // As browsers draw them, in pixels of the style: waves of thin lines are nearly as high as those of thick ones.
      const thick = thickness / pixel
      const wave = (1 + 2 * Math.round(2 * thick + 0.5)) * pixel
      const reach = 1.5 * (0.5 + Math.round(3 * thick + 0.5)) * pixel
      const count = Math.max(1, Math.round(width / wave))
      const [half, whole] = [width / count / 2, width / count]
      const path = `M0 0${`c${half} ${reach} ${half} ${-reach} ${whole} 0`.repeat(count)}`
      const transform = [1, 0, 0, 1, x, top + thickness + 1.5 * pixel] as const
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
