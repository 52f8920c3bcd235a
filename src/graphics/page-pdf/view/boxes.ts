/*
 * Turns the background, borders, outline and inset frame of an element into items of a page. The
 * style is read once, and then each box of the element is drawn as if it stood upright and its
 * items are turned back. Fills and borders are returned separately, so that a table can have the
 * borders of all cells above all fills. Sizes are pixels of the screen, with the zoom applied as
 * they are read from the style, until the page's space converts them.
 */
import type { LineItem, PageItem, PathItem, Rectangle } from '../plan'
import { captureBackgroundLayers } from './background-layers'
import { readColor } from './color'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { turnedBack, uprightBox } from './upright'

/**
 * The names are put into property names such as `borderTopWidth`, so their spelling matters, and
 * `as const` lets the compiler check these.
 */
const SIDES = ['Top', 'Right', 'Bottom', 'Left'] as const
type Side = (typeof SIDES)[number]

/** Dots and dashes as long as the line is thick. */
function dashesOf(style: string, thickness: number): readonly number[] | undefined {
  // For a thickness of 1.5, dots give 1.5 on and 1.5 off, dashes 4.5 on and 3 off. Any other style
  // gives undefined, which means an unbroken line.
  if (style === 'dotted') return [thickness, thickness]
  return style === 'dashed' ? [thickness * 3, thickness * 2] : undefined
}

export interface CapturedBox {
  readonly fills: readonly PageItem[]
  readonly borders: readonly PageItem[]
  /** Cells share their borders, which lie half in each of them and above all of their fills. */
  readonly isShared: boolean
}

/**
 * One object serves all elements that draw nothing, so nobody may add to its lists.
 */
const NOTHING: CapturedBox = { fills: [], borders: [], isShared: false }

/** The background and the borders of an element. One within a line has a box on each line that it stands on. */
export function captureBox(element: Element, facts: ElementFacts, rect: DOMRect, space: PageSpace): CapturedBox {
  const { style } = facts
  const isShared = style.borderCollapse === 'collapse' && /^T[DH]$/.test(element.tagName)
  // Computed styles write "transparent" as exactly this rgba(). A background clipped to the text
  // shows only through the letters and is no fill of the box.
  const hasFill =
    (style.backgroundColor !== 'rgba(0, 0, 0, 0)' || style.backgroundImage !== 'none') &&
    style.backgroundClip !== 'text'
  const lines = linesOf(style, facts.zoom)
  const outline = outlineOf(facts)
  if (!hasFill && lines.length === 0 && !outline && style.boxShadow === 'none') return NOTHING
  const boxes = style.display === 'inline' ? [...element.getClientRects()] : [rect]
  const captured = boxes.map((one) => {
    // Radius, fills and borders are all worked out on the upright box. Turning back needs the
    // measured one, so both are kept.
    const box = uprightBox(element, facts, one)
    const radius = radiusOf(style, box, facts.zoom)
    const back = (items: PageItem[]) => turnedBack(items, facts, one, space)
    const around = outline ? [outlineItem(box, outline, facts.opacity, space)] : []
    return {
      fills: back(hasFill ? fillsOf(box, radius, facts, space) : []),
      borders: back([
        ...borderItems(box, radius, lines, isShared, facts.opacity, space),
        ...frameWithin(box, facts, space),
        ...around,
      ]),
    }
  })
  return {
    fills: captured.flatMap(({ fills }) => fills),
    borders: captured.flatMap(({ borders }) => borders),
    isShared,
  }
}

interface BorderLine {
  readonly side: Side
  readonly style: string
  readonly width: number
  readonly color: string
  readonly alpha: number
}

function linesOf(style: CSSStyleDeclaration, zoom: number): BorderLine[] {
  return SIDES.flatMap((side) => {
    const width = parseFloat(style[`border${side}Width`]) * zoom
    // Also true for NaN, where no width could be read.
    if (!(width > 0)) return []
    const lineStyle = style[`border${side}Style`]
    const color = readColor(style[`border${side}Color`])
    if (lineStyle === 'none' || lineStyle === 'hidden' || !color) return []
    return [{ side, style: lineStyle, width, color: color.hex, alpha: color.alpha }]
  })
}

/** How round the corners are, in pixels of the screen. All four are alike nearly always. */
export function radiusOf(
  { borderTopLeftRadius }: CSSStyleDeclaration,
  { width, height }: DOMRect,
  zoom: number,
): number {
  const length = parseFloat(borderTopLeftRadius)
  if (!(length > 0)) return 0
  // A radius of 50% in a box of 40 by 20 is 10. One of 8px at a zoom of 2 would be 16, but is held
  // to 10, half the shorter side; beyond that the straight parts in `roundPath` would turn
  // negative.
  const least = Math.min(width, height)
  return Math.min(least / 2, borderTopLeftRadius.includes('%') ? (length / 100) * least : length * zoom)
}

/** A box with round corners as path data. */
export function roundPath({ x, top, width, height }: Rectangle, radius: number): string {
  // The path starts behind the top left corner and runs clockwise, each corner a quarter circle.
  // For 10 by 6 with a radius of 2, the straight parts are 6, 2, -6 and -2.
  const corner = (dx: number, dy: number) => `a${radius} ${radius} 0 0 1 ${dx} ${dy}`
  return (
    `M${x + radius} ${top}h${width - 2 * radius}${corner(radius, radius)}v${height - 2 * radius}${corner(-radius, radius)}` +
    `h${2 * radius - width}${corner(-radius, -radius)}v${2 * radius - height}${corner(radius, -radius)}Z`
  )
}

/**
 * Neither filled nor stroked unless `look` says so; it's spread last to replace these defaults.
 */
const pathItem = (path: string, look: Partial<PathItem>): PathItem => ({
  kind: 'path',
  path,
  transform: [1, 0, 0, 1, 0, 0],
  fillOpacity: 1,
  strokeWidth: 0,
  strokeOpacity: 1,
  ...look,
})

function fillsOf(box: DOMRect, radius: number, facts: ElementFacts, space: PageSpace): PageItem[] {
  const background = readColor(facts.style.backgroundColor)
  const place = space.rectangle(box)
  // Gathered before the colour is checked, as an element can have gradients without a colour
  // behind them.
  const layers = captureBackgroundLayers(box, facts, space)
  if (!background || !(box.width > 0 && box.height > 0)) return layers
  const opacity = facts.opacity * background.alpha
  if (radius === 0) return [{ kind: 'rectangle', ...place, fill: background.hex, opacity }, ...layers]
  const path = roundPath(place, radius * space.scale)
  const round = pathItem(path, { fill: background.hex, fillOpacity: opacity })
  // Gradients are rectangles by themselves, so the group cuts them to the same round outline as
  // the colour below.
  return [round, ...(layers.length > 0 ? [{ kind: 'group', outline: path, items: layers } as const] : [])]
}

function borderItems(
  box: DOMRect,
  radius: number,
  lines: readonly BorderLine[],
  isShared: boolean,
  opacity: number,
  space: PageSpace,
): PageItem[] {
  const [first] = lines
  // Only a frame with four equal sides can be stroked as one path that follows the round corners.
  // Otherwise each side is a straight line of its own.
  const isEven =
    lines.length === 4 && lines.every(({ width, color }) => width === first!.width && color === first!.color)
  if (first && radius > 0 && isEven) {
    // A stroke lies half on either side of its path, so the path is moved inwards by half the
    // width: a box 40 wide with a border of 2 and a radius of 6 gets a path 38 wide with a radius
    // of 5.
    const half = first.width / 2
    const inner = new DOMRect(box.left + half, box.top + half, box.width - first.width, box.height - first.width)
    const strokeWidth = first.width * space.scale
    const dashArray = dashesOf(first.style, strokeWidth)
    const look = {
      stroke: first.color,
      strokeWidth,
      strokeOpacity: opacity * first.alpha,
      ...(dashArray && { dashArray }),
    }
    return [pathItem(roundPath(space.rectangle(inner), Math.max(0, radius - half) * space.scale), look)]
  }
  return lines.flatMap((line) => {
    // A border of 2 at the top of a box at 10 has its middle at 11 and covers 10 to 12. A shared
    // one stays on the edge and covers 9 to 11, half of it in the neighbour.
    const inset = isShared ? 0 : line.width / 2
    const shape = {
      Top: [box.left, box.top + inset, box.right, box.top + inset],
      Right: [box.right - inset, box.top, box.right - inset, box.bottom],
      Bottom: [box.left, box.bottom - inset, box.right, box.bottom - inset],
      Left: [box.left + inset, box.top, box.left + inset, box.bottom],
    }[line.side] as [number, number, number, number]
    return borderLines(shape, line, space, opacity * line.alpha)
  })
}

function borderLines(
  [x1, top1, x2, top2]: readonly [number, number, number, number],
  { style, width, side, color }: BorderLine,
  space: PageSpace,
  opacity: number,
): LineItem[] {
  // Two lines and the gap between them need a pixel each, so a thinner double border is drawn as a
  // single line.
  const isDouble = style === 'double' && width >= 3
  const pixels = isDouble ? width / 3 : width
  const thickness = pixels * space.scale
  const dashArray = dashesOf(style, thickness)
  const isAcross = side === 'Top' || side === 'Bottom'
  // A double border of 6 becomes two lines of 2, moved by -2 and 2 from the middle, which leaves a
  // gap of 2.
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

/** Shadows that are no more than a line along the inside of a box. */
function frameWithin(box: DOMRect, { style, opacity, zoom }: ElementFacts, space: PageSpace): PageItem[] {
  // Matches only an inset shadow without shift or blur, in the computed form that puts the colour
  // first. Otherwise the width below becomes NaN and nothing is drawn.
  const [, value, spread] = /^(.*\)) 0px 0px 0px ([\d.]+)px inset$/.exec(style.boxShadow) ?? []
  const color = readColor(value ?? '')
  const width = parseFloat(spread ?? '') * zoom
  // The negative offset puts the line's outer side on the edge of the box.
  return color && width > 0
    ? [outlineItem(box, { color: color.hex, alpha: color.alpha, width, offset: -width }, opacity, space)]
    : []
}

interface Outline {
  readonly color: string
  readonly alpha: number
  readonly width: number
  /** From the edge of the box to the line's inner side. */
  readonly offset: number
}

function outlineOf({ style, zoom }: ElementFacts): Outline | undefined {
  // How `auto` looks is up to the browser, so there's no width or style to go by.
  if (style.outlineStyle === 'none' || style.outlineStyle === 'auto') return undefined
  const width = parseFloat(style.outlineWidth) * zoom
  const color = readColor(style.outlineColor)
  return color && width > 0
    ? { color: color.hex, alpha: color.alpha, width, offset: (parseFloat(style.outlineOffset) || 0) * zoom }
    : undefined
}

function outlineItem(
  box: DOMRect,
  { color, alpha, width, offset }: Outline,
  opacity: number,
  space: PageSpace,
): PageItem {
  // The middle of the line: an offset of 2 and a width of 4 give 4, and the line covers 2 to 6
  // outside the box. The frame within has an offset of -1 for a width of 1, which gives -0.5.
  const by = offset + width / 2
  const {
    x,
    top,
    width: across,
    height,
  } = space.rectangle(new DOMRect(box.left - by, box.top - by, box.width + 2 * by, box.height + 2 * by))
  const path = `M${x} ${top}h${across}v${height}h${-across}Z`
  return pathItem(path, { stroke: color, strokeWidth: width * space.scale, strokeOpacity: opacity * alpha })
}
