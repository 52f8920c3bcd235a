import type { LineItem, PageItem } from '../plan'
import { captureBackgroundLayers } from './background-layers'
import { readColor } from './color'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'

const SIDES = ['Top', 'Right', 'Bottom', 'Left'] as const

/** Dots and dashes as long as the line is thick. */
function dashesOf(style: string, thickness: number): readonly number[] | undefined {
  if (style === 'dotted') return [thickness, thickness]
  return style === 'dashed' ? [thickness * 3, thickness * 2] : undefined
}

/** The background and the borders of an element. One within a line has a box on each line that it stands on. */
export function captureBox(element: Element, facts: ElementFacts, space: PageSpace): PageItem[] {
  const boxes = facts.style.display === 'inline' ? [...element.getClientRects()] : [element.getBoundingClientRect()]
  return boxes.flatMap((box) => captureOneBox(element, box, facts, space))
}

function captureOneBox(
  element: Element,
  rect: DOMRect,
  { style, opacity }: ElementFacts,
  space: PageSpace,
): PageItem[] {
  const items: PageItem[] = []
  const background = style.backgroundClip === 'text' ? undefined : readColor(style.backgroundColor)
  if (background && rect.width > 0 && rect.height > 0) {
    const fill = { fill: background.hex, opacity: opacity * background.alpha }
    items.push({ kind: 'rectangle', ...space.rectangle(rect), ...fill })
  }
  items.push(...captureBackgroundLayers(rect, style, opacity, space))
  // Cells share their borders, which lie half in each of them.
  const isShared = style.borderCollapse === 'collapse' && /^T[DH]$/.test(element.tagName)
  for (const side of SIDES) {
    const lineStyle = style[`border${side}Style`]
    const width = parseFloat(style[`border${side}Width`])
    const color = readColor(style[`border${side}Color`])
    if (lineStyle === 'none' || lineStyle === 'hidden' || !(width > 0) || !color) continue
    const inset = isShared ? 0 : width / 2
    const shape = {
      Top: [rect.left, rect.top + inset, rect.right, rect.top + inset],
      Right: [rect.right - inset, rect.top, rect.right - inset, rect.bottom],
      Bottom: [rect.left, rect.bottom - inset, rect.right, rect.bottom - inset],
      Left: [rect.left + inset, rect.top, rect.left + inset, rect.bottom],
    }[side] as [number, number, number, number]
    items.push(...borderLines(shape, lineStyle, width, side, space, color.hex, opacity * color.alpha))
  }
  return items
}

function borderLines(
  [x1, top1, x2, top2]: readonly [number, number, number, number],
  lineStyle: string,
  width: number,
  side: (typeof SIDES)[number],
  space: PageSpace,
  color: string,
  opacity: number,
): LineItem[] {
  const isDouble = lineStyle === 'double' && width >= 3
  const pixels = isDouble ? width / 3 : width
  const thickness = pixels * space.scale
  const dashArray = dashesOf(lineStyle, thickness)
  const isAcross = side === 'Top' || side === 'Bottom'
  return (isDouble ? [-pixels, pixels] : [0]).map((offset) => {
    const [dx, dy] = isAcross ? [0, offset] : [offset, 0]
    return {
      kind: 'line',
      x1: space.x(x1 + dx),
      top1: space.y(top1 + dy),
      x2: space.x(x2 + dx),
      top2: space.y(top2 + dy),
      thickness,
      color,
      opacity,
      ...(dashArray && { dashArray }),
    }
  })
}
