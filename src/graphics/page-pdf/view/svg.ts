/*
 * Turns the shapes of a drawing into path items for the page. An outline is first written as path
 * data, whatever element it comes from. Then the fill is settled as a gradient or a plain colour,
 * the line as a colour, and both are put together with the matrix that the caller gives. Lines
 * that keep their width need the outline stretched beforehand, and a gradient fill must then be
 * adjusted to match. Shapes that would paint nothing give undefined.
 */
import type { GradientPaint, Matrix, PathItem } from '../plan'
import { scalePath } from '../scale-path'
import { type Color, readColor } from './color'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { gradientOf, referenced } from './svg-gradients'

const NOT_DRAWN = 'defs, clipPath, mask, pattern, marker, symbol'

/** Whether it stands in the drawing itself, not in a definition. */
export const isDrawn = (element: SVGElement): boolean => !element.closest(NOT_DRAWN)

/** From an element's own coordinates to the page. */
export function svgMatrix(element: SVGGraphicsElement, space: PageSpace): Matrix | undefined {
  const matrix = element.getScreenCTM()
  if (!matrix) return undefined
  const { a, b, c, d, e, f } = matrix
  const { scale } = space
  // The four factors only need scaling from screen pixels to page units; the origin goes through
  // the page's own conversion.
  return [a * scale, b * scale, c * scale, d * scale, space.x(e), space.y(f)]
}

/** An outline as path data. */
export function pathOf(element: SVGElement): string | undefined {
  const number = (name: string) => (element as unknown as Record<string, SVGAnimatedLength>)[name]?.baseVal.value ?? 0
  switch (element.tagName) {
    case 'path':
      // What the page sets by style sheet wins.
      return (
        /^path\("(.*)"\)$/.exec(getComputedStyle(element).getPropertyValue('d'))?.[1] ??
        element.getAttribute('d') ??
        undefined
      )
    case 'line':
      return `M${number('x1')} ${number('y1')}L${number('x2')} ${number('y2')}`
    case 'polyline':
    case 'polygon': {
      const points = element.getAttribute('points')?.trim()
      // Further pairs after an M count as lines, so "0,0 10,0 10,10" needs no more than the letter
      // in front, and a Z for a polygon.
      return points ? `M${points}${element.tagName === 'polygon' ? 'Z' : ''}` : undefined
    }
    case 'circle':
    case 'ellipse': {
      const [x, y] = [number('cx'), number('cy')]
      const [rx, ry] = element.tagName === 'circle' ? [number('r'), number('r')] : [number('rx'), number('ry')]
      // Two half arcs, because a single arc that ends where it starts draws nothing.
      return rx > 0 && ry > 0
        ? `M${x - rx} ${y}A${rx} ${ry} 0 1 1 ${x + rx} ${y}A${rx} ${ry} 0 1 1 ${x - rx} ${y}Z`
        : undefined
    }
    case 'rect': {
      const [x, y, width, height] = [number('x'), number('y'), number('width'), number('height')]
      // One radius stands in for the other if that is missing or zero, and neither goes beyond
      // half the side: 8 on a width of 10 becomes 5.
      const rx = Math.min(number('rx') || number('ry'), width / 2)
      const ry = Math.min(number('ry') || number('rx'), height / 2)
      if (!(rx > 0) || !(ry > 0)) return `M${x} ${y}h${width}v${height}h${-width}Z`
      const corner = (dx: number, dy: number) => `a${rx} ${ry} 0 0 1 ${dx} ${dy}`
      // Runs clockwise from the end of the top left corner. With a width of 10 and a radius of 2
      // the straight parts are 6 and -6 long.
      return `M${x + rx} ${y}h${width - 2 * rx}${corner(rx, ry)}v${height - 2 * ry}${corner(-rx, ry)}h${2 * rx - width}${corner(-rx, -ry)}v${2 * ry - height}${corner(rx, -ry)}Z`
    }
    default:
      return undefined
  }
}

/** Lines, and gradients that can't be written, are painted in the colour of the gradient's middle. */
function colorOf(element: SVGElement, value: string): Color | undefined {
  if (!value.startsWith('url(')) return readColor(value)
  const stops = referenced(element, value)?.querySelectorAll('stop')
  // The lower middle for an even number: the second of four stops, the first of two.
  const middle = stops?.[Math.floor((stops.length - 1) / 2)]
  if (!middle) return undefined
  const { stopColor, stopOpacity } = getComputedStyle(middle)
  const color = readColor(stopColor)
  return color && { hex: color.hex, alpha: color.alpha * Number(stopOpacity) }
}

/** Lines that keep their width while the shape is stretched: the outline is stretched before the line is drawn. */
function stretched(path: string, [a, b, c, d, e, f]: Matrix, scale: number): { path: string; transform: Matrix } {
  const scaleX = Math.hypot(a, b)
  // The area factor divided by the width factor. It is negative for mirrored shapes, which keeps
  // the mirroring in the outline.
  const scaleY = (a * d - b * c) / scaleX
  // Brings the outline to screen pixels, the unit in which such a line's width is meant. With
  // [1.5, 0, 0, 3, 0, 0] and a scale of 0.75 it grows by 2 and 4, and the matrix left over scales
  // by 0.75 both ways.
  const scaled = scaleX > 0 ? scalePath(path, scaleX / scale, scaleY / scale) : undefined
  if (scaled === undefined) return { path, transform: [a, b, c, d, e, f] }
  const [cos, sin] = [(a / scaleX) * scale, (b / scaleX) * scale]
  return { path: scaled, transform: [cos, sin, -sin, cos, e, f] }
}

/** The gradient of a shape whose outline was stretched before: it must reach as far as it did. */
function onPath(gradient: GradientPaint, from: Matrix, to: Matrix): GradientPaint {
  // The same array comes back where nothing was stretched, so comparing identity is enough to skip
  // the work.
  if (from === to) return gradient
  // Undoes the new matrix after applying the old one, so that the gradient lands on the page where
  // it would have without stretching.
  const { a, b, c, d, e, f } = new DOMMatrix([...to])
    .inverse()
    .multiply(new DOMMatrix([...from]))
    .multiply(new DOMMatrix([...gradient.transform]))
  return { ...gradient, transform: [a, b, c, d, e, f] }
}

/** How a shape of a drawing is painted, its coordinates brought to the page by `transform`. */
export function shapeItem(
  element: SVGGraphicsElement,
  { style, opacity }: Pick<ElementFacts, 'style' | 'opacity'>,
  transform: Matrix,
  space: PageSpace,
  lineColor?: string,
): PathItem | undefined {
  const path = pathOf(element)
  if (!path) return undefined
  const placed =
    style.getPropertyValue('vector-effect') === 'non-scaling-stroke'
      ? stretched(path, transform, space.scale)
      : { path, transform }
  const gradient = gradientOf(element, style.fill)
  // Only callers that pass a line colour, as markers do, give "context-stroke" a meaning.
  const paint = (value: string) => (value === 'context-stroke' && lineColor ? lineColor : value)
  const color = gradient ? undefined : colorOf(element, paint(style.fill))
  const fill = gradient ? onPath(gradient, transform, placed.transform) : color?.hex
  const stroke = colorOf(element, paint(style.stroke))
  const strokeWidth = parseFloat(style.strokeWidth) || 0
  // A line without width doesn't count, so a shape without a fill either is left out.
  if (!fill && !(stroke && strokeWidth > 0)) return undefined
  // "5px, 3px" gives [5, 3]; "none" has no digits and leaves the dashes out.
  const dashArray = style.strokeDasharray.match(/[\d.]+/g)?.map(Number)
  const { strokeLinecap: lineCap, strokeLinejoin: lineJoin } = style
  // The alpha of a plain colour goes into the opacity. With a gradient it counts as 1 here,
  // because each stop has its own.
  return {
    kind: 'path',
    ...placed,
    ...(fill && { fill }),
    ...(style.fillRule === 'evenodd' && { isEvenOdd: true }),
    fillOpacity: opacity * Number(style.fillOpacity) * (color?.alpha ?? 1),
    ...(stroke && strokeWidth > 0 && { stroke: stroke.hex }),
    strokeWidth,
    strokeOpacity: opacity * Number(style.strokeOpacity) * (stroke?.alpha ?? 1),
    ...(dashArray && { dashArray }),
    ...((lineCap === 'round' || lineCap === 'square') && { lineCap }),
    ...((lineJoin === 'round' || lineJoin === 'bevel') && { lineJoin }),
  }
}
