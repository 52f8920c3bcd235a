/** Where an element is painted: the stacking contexts around it, from the outermost, as z-index and place. */
export type Layer = readonly (readonly [z: number, order: number])[]

type Clip = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

export interface ElementFacts {
  readonly style: CSSStyleDeclaration
  /** With that of everything around it. */
  readonly opacity: number
  /** How many pixels of the screen one of the element's style takes. */
  readonly zoom: number
  /** What turns and mirrors the element on the page, without moving or growing it; absent for most. */
  readonly turn?: DOMMatrix
  /** On the screen. Nothing outside of it is seen. */
  readonly clip?: Clip
  readonly layer: Layer
  /** What stands in front of others within it competes with nothing outside. */
  readonly context: Layer
  /** Painted with the lines of text, after the backgrounds of all blocks. */
  readonly isInline: boolean
  /** The element whose lines the text stands in. */
  readonly block: Element
  /** The style of the element that draws a line above the text, under it, or through it. */
  readonly overlinedBy?: CSSStyleDeclaration
  readonly underlinedBy?: CSSStyleDeclaration
  readonly struckBy?: CSSStyleDeclaration
}

/** What an element's own style does to its coordinates, without moving them. */
function changeOf({ transform, rotate, scale, zoom }: CSSStyleDeclaration): DOMMatrix | undefined {
  const isPlain = (value: string | undefined, plain: string) => !value || value === plain
  if (transform === 'none' && isPlain(rotate, 'none') && isPlain(scale, 'none') && isPlain(zoom, '1')) return undefined
  const matrix = new DOMMatrix()
  if (!isPlain(zoom, '1')) matrix.scaleSelf(Number(zoom) || 1)
  if (!isPlain(rotate, 'none')) matrix.rotateSelf(parseFloat(rotate))
  if (!isPlain(scale, 'none')) {
    const [x = 1, y = x] = scale.split(' ').map(Number)
    matrix.scaleSelf(x, y)
  }
  if (transform !== 'none') matrix.multiplySelf(new DOMMatrix(transform))
  return new DOMMatrix([matrix.a, matrix.b, matrix.c, matrix.d, 0, 0])
}

/** A turn, and how much it grows. */
export function splitChange(change: DOMMatrix): Pick<ElementFacts, 'zoom' | 'turn'> {
  const { a, b, c, d } = change
  const isStraight = Math.abs(b) < 1e-6 && Math.abs(c) < 1e-6 && a > 0 && d > 0
  // Letters are as high as their line says, and are stretched to their width.
  if (isStraight) return { zoom: d }
  const zoom = Math.sqrt(Math.abs(a * d - b * c)) || 1
  return { zoom, turn: new DOMMatrix([a / zoom, b / zoom, c / zoom, d / zoom, 0, 0]) }
}

/** Before an element there is a page, whose pixels may be drawn larger than they are. */
export function pageFacts(page: HTMLElement): ElementFacts {
  const style = getComputedStyle(page)
  const zoom = page.getBoundingClientRect().width / (page.offsetWidth || 1) || 1
  return { style, opacity: Number(style.opacity), zoom, layer: [], context: [], isInline: false, block: page }
}

const MAKES_CONTEXT = /transform|opacity|filter/
const CONTAINS = /layout|paint|strict|content/

/** What an element adds to that of its parent. `order` counts elements in document order, `rect` lies on the screen. */
export function factsOf(
  element: Element,
  style: CSSStyleDeclaration,
  rect: DOMRect,
  around: ElementFacts,
  order: number,
): ElementFacts {
  const opacity = Number(style.opacity)
  // A drawing paints its parts one after the other, whatever their style says; it tells their places by itself.
  if (element instanceof SVGElement && element.ownerSVGElement) return partOfDrawing(element, style, opacity, around)
  const change = changeOf(style)
  const { zoom, turn } = change ? splitChange(wholeChange(around).multiply(change)) : around
  const { position, display, zIndex } = style
  // Letters and tabs that are only moved within their line, as raised ones are, are read where they stand.
  const isInLine = position === 'relative' && display.startsWith('inline') && zIndex === 'auto'
  const isPositioned = position !== 'static' && !isInLine
  const isContext =
    change !== undefined ||
    opacity < 1 ||
    style.filter !== 'none' ||
    style.mixBlendMode !== 'normal' ||
    (isPositioned && zIndex !== 'auto') ||
    style.isolation === 'isolate' ||
    CONTAINS.test(style.contain) ||
    MAKES_CONTEXT.test(style.willChange)
  const isLayer = isPositioned || isContext
  const layer: Layer = isLayer ? [...around.context, [Number(zIndex) || 0, order]] : around.layer
  // What stands aslant is cut along its own sides, not along those of the room around it.
  const edge = isAslant(turn) ? undefined : edgeOf(rect, style, zoom)
  const clip = edge ? intersection(edge, around.clip) : around.clip
  const lines = style.textDecorationLine
  // Lines are drawn through everything in a line, but not into a box of its own.
  const inherits = !display.startsWith('inline-') && position !== 'absolute'
  const overlinedBy = lines.includes('overline') ? style : inherits ? around.overlinedBy : undefined
  const underlinedBy = lines.includes('underline') ? style : inherits ? around.underlinedBy : undefined
  const struckBy = lines.includes('line-through') ? style : inherits ? around.struckBy : undefined
  return {
    style,
    opacity: opacity * around.opacity,
    zoom,
    ...(turn && { turn }),
    ...(clip && { clip }),
    layer,
    context: isContext ? layer : around.context,
    isInline: display.startsWith('inline') || style.float !== 'none' || (!isLayer && around.isInline),
    block: display === 'inline' ? around.block : element,
    ...(overlinedBy && { overlinedBy }),
    ...(underlinedBy && { underlinedBy }),
    ...(struckBy && { struckBy }),
  }
}

const wholeChange = ({ zoom, turn = new DOMMatrix() }: ElementFacts): DOMMatrix => turn.scale(zoom)

function partOfDrawing(
  element: SVGElement,
  style: CSSStyleDeclaration,
  opacity: number,
  around: ElementFacts,
): ElementFacts {
  const { overlinedBy: _over, underlinedBy: _, struckBy: __, ...rest } = around
  const facts = { ...rest, style, opacity: opacity * around.opacity, isInline: true, block: element }
  if (!(element instanceof SVGForeignObjectElement)) return facts
  // Boxes within a drawing are measured as those of the page are.
  const { turn: ___, ...outside } = facts
  const matrix = element.getScreenCTM()
  return matrix ? { ...outside, ...splitChange(new DOMMatrix([matrix.a, matrix.b, matrix.c, matrix.d, 0, 0])) } : facts
}

export const isAslant = (turn: DOMMatrix | undefined): boolean => turn !== undefined && Math.abs(turn.a * turn.b) > 1e-6

/** Where an element cuts off what it holds, by the box that it would have if nothing turned it. */
export function edgeOf(box: DOMRect, style: CSSStyleDeclaration, zoom: number): Clip | undefined {
  if (style.overflowX === 'visible' || style.display === 'inline') return insetClip(box, style, zoom)
  // Some cut off at their sides only.
  return style.overflowY === 'visible' ? { left: box.left, right: box.right, top: -Infinity, bottom: Infinity } : box
}

/** What an element shows of itself that has "clip-path: inset(…)". */
function insetClip(rect: DOMRect, { clipPath }: CSSStyleDeclaration, zoom: number): Clip | undefined {
  if (clipPath === 'none') return undefined
  const [, lengths] = /^inset\(([^()]*?)(?: round .*)?\)$/.exec(clipPath) ?? []
  if (!lengths) return undefined
  const { left, top, right, bottom, width, height } = rect
  const given = lengths.split(' ')
  const [up, after = up, down = up, before = after] = given
  const inset = (length: string | undefined, room: number) =>
    length?.endsWith('%') ? (parseFloat(length) / 100) * room : (parseFloat(length ?? '') || 0) * zoom
  return {
    left: left + inset(before, width),
    top: top + inset(up, height),
    right: right - inset(after, width),
    bottom: bottom - inset(down, height),
  }
}

function intersection(one: Clip, other: Clip | undefined): Clip {
  if (!other) return one
  return {
    left: Math.max(one.left, other.left),
    top: Math.max(one.top, other.top),
    right: Math.min(one.right, other.right),
    bottom: Math.min(one.bottom, other.bottom),
  }
}

/** Negative for the one that is painted first. */
export function compareLayers(one: Layer, other: Layer): number {
  for (let depth = 0; depth < Math.max(one.length, other.length); depth++) {
    const [z, order] = one[depth] ?? [0, -1]
    const [otherZ, otherOrder] = other[depth] ?? [0, -1]
    if (z !== otherZ || order !== otherOrder) return z - otherZ || order - otherOrder
  }
  return 0
}
