/** Where an element is painted: the stacking contexts around it, from the outermost, as z-index and place. */
export type Layer = readonly (readonly [z: number, order: number])[]

export interface ElementFacts {
  readonly style: CSSStyleDeclaration
  /** With that of everything around it. */
  readonly opacity: number
  /** What turns and mirrors the element on the page, without moving it; absent for most. */
  readonly turn?: DOMMatrix
  /** On the screen. Nothing outside of it is seen. */
  readonly clip?: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>
  readonly layer: Layer
  /** The style of the element that draws a line under the text, or through it. */
  readonly underlinedBy?: CSSStyleDeclaration
  readonly struckBy?: CSSStyleDeclaration
}

function turnOf({ transform, rotate, scale }: CSSStyleDeclaration): DOMMatrix | undefined {
  const matrix = new DOMMatrix(transform === 'none' ? '' : transform)
  if (rotate && rotate !== 'none') matrix.rotateSelf(parseFloat(rotate))
  if (scale && scale !== 'none') {
    const [x = 1, y = x] = scale.split(' ').map(Number)
    matrix.scaleSelf(x, y)
  }
  const { a, b, c, d } = matrix
  const isStraight = Math.abs(b) < 1e-6 && Math.abs(c) < 1e-6 && a > 0 && d > 0
  return isStraight ? undefined : new DOMMatrix([a, b, c, d, 0, 0])
}

/** What an element adds to that of its parent. `order` counts elements in document order. */
export function factsOf(element: Element, around: ElementFacts | undefined, order: number): ElementFacts {
  const style = getComputedStyle(element)
  const opacity = Number(style.opacity)
  const turn = turnOf(style)
  const isLayer = style.position !== 'static' || turn !== undefined || opacity < 1
  const clips = around !== undefined && style.overflowX !== 'visible' && style.display !== 'inline'
  const hidden = around && insetClip(element, style)
  const edge = clips ? element.getBoundingClientRect() : hidden
  const clip = edge ? intersection(edge, around?.clip) : around?.clip
  const lines = style.textDecorationLine
  // Lines are drawn through everything in a line, but not into a box of its own.
  const inherits = around !== undefined && !style.display.startsWith('inline-') && style.position !== 'absolute'
  const underlinedBy = lines.includes('underline') ? style : inherits ? around.underlinedBy : undefined
  const struckBy = lines.includes('line-through') ? style : inherits ? around.struckBy : undefined
  const wholeTurn = turn && around?.turn ? around.turn.multiply(turn) : (turn ?? around?.turn)
  return {
    style,
    opacity: opacity * (around?.opacity ?? 1),
    ...(wholeTurn && { turn: wholeTurn }),
    ...(clip && { clip }),
    layer: isLayer ? [...(around?.layer ?? []), [Number(style.zIndex) || 0, order]] : (around?.layer ?? []),
    ...(underlinedBy && { underlinedBy }),
    ...(struckBy && { struckBy }),
  }
}

/** What an element shows of itself that has "clip-path: inset(…)". */
function insetClip(element: Element, { clipPath }: CSSStyleDeclaration): ElementFacts['clip'] {
  const [, lengths] = /^inset\(([^()]*?)(?: round .*)?\)$/.exec(clipPath) ?? []
  if (!lengths) return undefined
  const { left, top, right, bottom, width, height } = element.getBoundingClientRect()
  const given = lengths.split(' ')
  const [up, after = up, down = up, before = after] = given
  const inset = (length: string | undefined, room: number) =>
    length?.endsWith('%') ? (parseFloat(length) / 100) * room : parseFloat(length ?? '') || 0
  return {
    left: left + inset(before, width),
    top: top + inset(up, height),
    right: right - inset(after, width),
    bottom: bottom - inset(down, height),
  }
}

function intersection(
  one: NonNullable<ElementFacts['clip']>,
  other: ElementFacts['clip'],
): NonNullable<ElementFacts['clip']> {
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
