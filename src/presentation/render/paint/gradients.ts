import type { PptxGradient } from '../../model'
import { createSvg, rounded } from '../nodes'

export interface Size {
  readonly width: number
  readonly height: number
}

const radians = (degrees: number) => (degrees / 180) * Math.PI

/** The direction in which a gradient runs over a box; a scaled one follows the box's proportions. */
function angleIn({ angle = 180, scaled }: PptxGradient, { width, height }: Size): number {
  if (!scaled || !(width > 0 && height > 0)) return radians(angle)
  // As on a square that is then stretched to the box.
  return Math.atan2(Math.sin(radians(angle)) / width, Math.cos(radians(angle)) / height)
}

const offsetOf = (stops: PptxGradient['stops'], index: number): number => {
  const { position = (index / Math.max(1, stops.length - 1)) * 100 } = stops[index]!
  return Math.max(0, Math.min(100, position))
}

const inOrder = ({ stops }: PptxGradient) =>
  stops.map((stop, i) => ({ color: stop.color, offset: offsetOf(stops, i) })).toSorted((a, b) => a.offset - b.offset)

/** Where the light of a path gradient sits, and how far it is to the farthest corner. */
function focusIn({ fillToRect = {} }: PptxGradient, { width, height }: Size) {
  const { left = 0, top = 0, right = 0, bottom = 0 } = fillToRect
  const x = ((left + 1 - right) / 2) * width
  const y = ((top + 1 - bottom) / 2) * height
  return { x, y, reach: Math.hypot(Math.max(x, width - x), Math.max(y, height - y)) }
}

/** The CSS form for a box of that size. */
export function gradientFillCss(gradient: PptxGradient, size: Size): string {
  const stops = inOrder(gradient)
    .map(({ color, offset }) => `${color} ${rounded(offset)}%`)
    .join(', ')
  if (gradient.type === 'path') {
    const { x, y, reach } = focusIn(gradient, size)
    return `radial-gradient(circle ${rounded(reach)}px at ${rounded(x)}px ${rounded(y)}px, ${stops})`
  }
  return `linear-gradient(${rounded((angleIn(gradient, size) * 180) / Math.PI)}deg, ${stops})`
}

/** A gradient for SVG shapes that lie in a box of that size. */
export function svgGradient(document: Document, id: string, gradient: PptxGradient, size: Size): SVGElement {
  const isPath = gradient.type === 'path'
  const node = createSvg(document, isPath ? 'radialGradient' : 'linearGradient', {
    id,
    gradientUnits: 'userSpaceOnUse',
    ...(isPath ? radialAttributes(gradient, size) : linearAttributes(gradient, size)),
  })
  for (const { color, offset } of inOrder(gradient)) {
    node.append(createSvg(document, 'stop', { offset: rounded(offset / 100), 'stop-color': color }))
  }
  return node
}

function radialAttributes(gradient: PptxGradient, size: Size) {
  const { x, y, reach } = focusIn(gradient, size)
  return { cx: rounded(x), cy: rounded(y), r: rounded(reach) }
}

function linearAttributes(gradient: PptxGradient, size: Size) {
  const { width, height } = size
  const angle = angleIn(gradient, size)
  const [dx, dy] = [Math.sin(angle), -Math.cos(angle)]
  const half = (Math.abs(dx) * width + Math.abs(dy) * height) / 2
  return {
    x1: rounded(width / 2 - dx * half),
    y1: rounded(height / 2 - dy * half),
    x2: rounded(width / 2 + dx * half),
    y2: rounded(height / 2 + dy * half),
  }
}
