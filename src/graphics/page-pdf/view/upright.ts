import type { GroupItem, Matrix, PageItem } from '../plan'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'

const lengths = (style: CSSStyleDeclaration, names: readonly string[]) =>
  names.reduce((sum, name) => sum + (parseFloat(style.getPropertyValue(name)) || 0), 0)

/** How large an element's box is by its own style; the screen only tells what lies around a turned one. */
function sizeOf(element: Element, { style, zoom, turn }: ElementFacts, rect: DOMRect) {
  const [width, height] = [parseFloat(style.width), parseFloat(style.height)]
  if (Number.isFinite(width + height) && style.display !== 'inline') {
    const isWhole = style.boxSizing === 'border-box'
    const around = (sides: readonly string[]) =>
      isWhole
        ? 0
        : lengths(
            style,
            sides.flatMap((side) => [`padding-${side}`, `border-${side}-width`]),
          )
    return { width: (width + around(['left', 'right'])) * zoom, height: (height + around(['top', 'bottom'])) * zoom }
  }
  const [across, down] = [Math.abs(turn!.a), Math.abs(turn!.b)]
  const share = across * across - down * down
  if (Math.abs(share) < 0.1) return { width: rect.width, height: (element as HTMLElement).offsetHeight || rect.height }
  return {
    width: (rect.width * across - rect.height * down) / share,
    height: (rect.height * across - rect.width * down) / share,
  }
}

/** The box of a turned element as it would stand without the turn, around the same middle. */
export function uprightBox(element: Element, facts: ElementFacts, rect: DOMRect): DOMRect {
  if (!facts.turn) return rect
  const { width, height } = sizeOf(element, facts, rect)
  return new DOMRect(rect.left + (rect.width - width) / 2, rect.top + (rect.height - height) / 2, width, height)
}

/** What stands upright around a point of the page, turned as on the screen. */
export function turnedAbout(
  items: readonly PageItem[],
  middleX: number,
  middleY: number,
  [a, b, c, d]: readonly [number, number, number, number],
): GroupItem {
  const transform: Matrix = [a, b, c, d, middleX - a * middleX - c * middleY, middleY - b * middleX - d * middleY]
  return { kind: 'group', transform, items }
}

/** The same for what was drawn in the upright box of an element. */
export function turnedBack(items: PageItem[], { turn }: ElementFacts, rect: DOMRect, space: PageSpace): PageItem[] {
  if (!turn || items.length === 0) return items
  const [x, y] = [space.x(rect.left + rect.width / 2), space.y(rect.top + rect.height / 2)]
  return [turnedAbout(items, x, y, [turn.a, turn.b, turn.c, turn.d])]
}

/** From an element's own pixels, counted from the corner of its box, to the page. */
export function boxMatrix(box: DOMRect, { zoom, turn }: ElementFacts, { scale, x, y }: PageSpace): Matrix {
  const [a, b, c, d] = turn ? [turn.a, turn.b, turn.c, turn.d] : [1, 0, 0, 1]
  const factor = zoom * scale
  const [halfWidth, halfHeight] = [box.width / 2, box.height / 2]
  return [
    a * factor,
    b * factor,
    c * factor,
    d * factor,
    x(box.left + halfWidth) - (a * halfWidth + c * halfHeight) * scale,
    y(box.top + halfHeight) - (b * halfWidth + d * halfHeight) * scale,
  ]
}
