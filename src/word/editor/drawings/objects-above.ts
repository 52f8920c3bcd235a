import { wordClasses, wordProperties } from '@/word/render'

/** An outline in the window. */
export interface SeenOutline {
  readonly path: string
  /** From the path's own units to pixels of the window. */
  readonly matrix: Pick<DOMMatrix, 'a' | 'b' | 'c' | 'd' | 'e' | 'f'>
}

const OBJECTS = [wordClasses.pictureFrame, wordClasses.drawing, wordClasses.shape].map((name) => `.${name}`).join(',')

/** Objects in a line lie between those behind the text and those before it. */
function stackHeight(object: Element): number {
  const style = getComputedStyle(object)
  return Number(style.getPropertyValue(wordProperties.stackHeight) || style.zIndex) || 0
}

/** The box of an element that may be turned round its middle. */
function boxOutline(element: HTMLElement): SeenOutline {
  const { x, y, width, height } = element.getBoundingClientRect()
  const { a, b, c, d } = new DOMMatrix(getComputedStyle(element).transform)
  const [across, down] = [element.offsetWidth, element.offsetHeight]
  const scale = width / (Math.abs(a) * across + Math.abs(c) * down)
  const [halfWidth, halfHeight] = [(across * scale) / 2, (down * scale) / 2]
  return {
    path: `M${-halfWidth} ${-halfHeight}H${halfWidth}V${halfHeight}H${-halfWidth}Z`,
    matrix: { a, b, c, d, e: x + width / 2, f: y + height / 2 },
  }
}

/** What an object covers: pictures and charts their box, shapes their ground, without one their words. */
function coveredBy(object: HTMLElement): readonly SeenOutline[] {
  const shapes = [...object.querySelectorAll('[data-ui-drawing-element-id]')]
  if (shapes.length === 0) return [boxOutline(object)]
  return shapes.flatMap((shape) => {
    const grounds = [...shape.querySelectorAll<SVGPathElement>('[data-ui-drawing-outline]:not([fill="none"])')]
    if (grounds.length > 0) {
      return grounds.map((one) => ({ path: one.getAttribute('d')!, matrix: one.getScreenCTM()! }))
    }
    return [...shape.querySelectorAll<HTMLElement>(`img, .${wordClasses.textBox}`)].map(boxOutline)
  })
}

/** The outlines of all that lies over an object on its page, where it lies over it. */
export function outlinesAbove(object: Element): readonly SeenOutline[] {
  const [own, height] = [object.getBoundingClientRect(), stackHeight(object)]
  const others = [...(object.closest(`.${wordClasses.page}`)?.querySelectorAll<HTMLElement>(OBJECTS) ?? [])]
  const index = others.indexOf(object as HTMLElement)
  return others
    .filter((other, at) => {
      const above = stackHeight(other) - height
      if (other === object || object.contains(other) || !(above > 0 || (above === 0 && at > index))) return false
      const { left, right, top, bottom } = other.getBoundingClientRect()
      return left < own.right && right > own.left && top < own.bottom && bottom > own.top
    })
    .flatMap(coveredBy)
}
