/*
 * Turns a gradient that a shape's fill refers to into coordinates, stops and a matrix for the page
 * plan. The reference is looked up first, then the gradients it inherits from are gathered, and
 * each attribute is taken from the nearest one that has it. Where the result is undefined, the
 * caller has to paint the shape some other way. The lookup of references also serves other things
 * than gradients.
 */
import type { GradientPaint, GradientStop, Matrix } from '../plan'
import { readColor } from './color'

/** What a fill such as "url(#id)" stands for. */
export function referenced(element: SVGElement, value: string): Element | undefined {
  // Whatever stands before the "#" is dropped: url("page.html#a") gives "a", looked up in this
  // document.
  const id = /^url\(["']?[^#"')]*#([^"')]+)["']?\)/.exec(value)?.[1]
  if (id === undefined) return undefined
  const selector = `#${CSS.escape(id)}`
  // The element's own drawing goes first, as several drawings in a page may use the same id.
  return element.ownerSVGElement?.querySelector(selector) ?? element.ownerDocument.querySelector(selector) ?? undefined
}

/** A gradient and those that it takes over from, the nearest first. */
function chainOf(element: Element): Element[] {
  const chain = [element]
  // The limit of ten also ends chains that lead back to themselves.
  for (let next: Element | undefined = element; next && chain.length < 10;) {
    const href: string | null = next.getAttribute('href') ?? next.getAttribute('xlink:href')
    next = href ? referenced(next as SVGElement, `url(${href})`) : undefined
    if (next) chain.push(next)
  }
  return chain
}

function stopsOf(chain: readonly Element[]): GradientStop[] {
  // Stops aren't mixed: the nearest gradient that has any gives all of them.
  const owner = chain.find((one) => one.querySelector('stop'))
  let before = 0
  return [...(owner?.querySelectorAll('stop') ?? [])].map((stop) => {
    const { stopColor, stopOpacity } = getComputedStyle(stop)
    const text = stop.getAttribute('offset') ?? '0'
    const offset = (parseFloat(text) || 0) / (text.trim().endsWith('%') ? 100 : 1)
    // Offsets stay within 0 and 1 and never fall: 0.5 followed by 0.3 becomes 0.5 and 0.5.
    before = Math.min(1, Math.max(before, offset))
    const color = readColor(stopColor)
    return { offset: before, color: color?.hex ?? '#000000', opacity: (color?.alpha ?? 0) * Number(stopOpacity) }
  })
}

/** The gradient that fills a shape. Nothing for other fills, and for gradients that repeat. */
export function gradientOf(element: SVGGraphicsElement, value: string): GradientPaint | undefined {
  const found = referenced(element, value)
  if (found?.tagName !== 'linearGradient' && found?.tagName !== 'radialGradient') return undefined
  const chain = chainOf(found)
  const attribute = (name: string) => chain.find((one) => one.hasAttribute(name))?.getAttribute(name)
  const isUserSpace = attribute('gradientUnits') === 'userSpaceOnUse'
  if ((attribute('spreadMethod') ?? 'pad') !== 'pad') return undefined
  let isKnown = true
  const length = (name: string, otherwise: string): number => {
    const text = attribute(name) ?? otherwise
    const isShare = text.trim().endsWith('%')
    // Shares of the whole drawing aren't worth their trouble.
    if (isShare && isUserSpace && attribute(name) !== undefined) isKnown = false
    return (parseFloat(text) || 0) / (isShare ? 100 : 1)
  }
  const kind = found.tagName === 'linearGradient' ? 'linear' : 'radial'
  let coordinates: number[]
  if (kind === 'linear') {
    coordinates = [length('x1', '0%'), length('y1', '0%'), length('x2', '100%'), length('y2', '0%')]
  } else {
    const [cx, cy, r] = [length('cx', '50%'), length('cy', '50%'), length('r', '50%')]
    // The focus falls back to the centre, which is already a plain number: "50%" became 0.5, and
    // "0.5" isn't divided by 100 again.
    const inner = [length('fx', String(cx)), length('fy', String(cy)), length('fr', '0')]
    coordinates = [...inner, cx, cy, Math.max(r, 0.0001)]
  }
  const stops = stopsOf(chain)
  if (!isKnown || stops.length === 0) return undefined

  const matrix = new DOMMatrix()
  if (!isUserSpace) {
    const { x, y, width, height } = element.getBBox()
    // Shares of a box without an area, such as that of a level line, have no meaning.
    if (!(width > 0) || !(height > 0)) return undefined
    // Brings the unit square onto the shape's box, so (0.5, 0.5) lands in its middle. The
    // gradient's own transform is multiplied in later and therefore acts on the coordinates first.
    matrix.multiplySelf(new DOMMatrix([width, 0, 0, height, x, y]))
  }
  const own = chain.find((one) => one.hasAttribute('gradientTransform')) as SVGGradientElement | undefined
  for (const { matrix: step } of own?.gradientTransform.baseVal ?? []) {
    matrix.multiplySelf(new DOMMatrix([step.a, step.b, step.c, step.d, step.e, step.f]))
  }
  const { a, b, c, d, e, f } = matrix
  const transform: Matrix = [a, b, c, d, e, f]
  return { kind, coordinates, transform, stops }
}
