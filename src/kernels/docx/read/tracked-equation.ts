import type { XmlElement } from '../xml/element'

const ADDED = /^w:(?:ins|moveTo)$/
const REMOVED = /^w:(?:del|moveFrom)$/
const PROPERTIES = /^(?:w:rPr|m:ctrlPr|m:\w+Pr)$/

/** Parts of a fraction, root and so on, which can't stand alone. */
const SLOT = /^m:(?:e|num|den|sub|sup|deg|fName|lim|mr)$/

const has = (element: XmlElement, name: RegExp): boolean =>
  element.children.some((child) => name.test(child.name) || has(child, name))

/** What the changes inside an equation make of it, and what it was before. Texts are empty where nothing is left. */
export interface TrackedEquation {
  readonly before: string
  readonly after: string
  /** The first of its changes, for whose it is. */
  readonly change: XmlElement
}

/**
 * Equations may have changes of single signs inside them. Nothing when there are none, or when they only repeat those
 * around the equation.
 */
export function readTrackedEquation(source: string, element: XmlElement): TrackedEquation | undefined {
  const change = firstChange(element)
  if (!change) return undefined
  const textOf = (gone: RegExp) => {
    const xml = without(source, element, gone)
    return /<m:t[\s>]/.test(xml) ? xml : ''
  }
  return { before: textOf(ADDED), after: textOf(REMOVED), change }
}

function firstChange({ children }: XmlElement): XmlElement | undefined {
  for (const child of children) {
    const found = ADDED.test(child.name) || REMOVED.test(child.name) ? child : firstChange(child)
    if (found) return found
  }
  return undefined
}

/** The markup of an element without what one kind of change has touched, and without marks of the other. */
function without(source: string, element: XmlElement, gone: RegExp): string {
  const { name, start, end, children } = element
  if (gone.test(name)) return ''
  const inside = () => children.map((child) => without(source, child, gone)).join('')
  if (ADDED.test(name) || REMOVED.test(name)) return inside()
  if (name === 'w:rPrChange') return ''
  const isGone = !SLOT.test(name) && children.some((child) => PROPERTIES.test(child.name) && has(child, gone))
  // A run goes with its text; a fraction or root leaves what stands in it.
  if (isGone)
    return name === 'm:r'
      ? ''
      : partsOf(element)
          .map((part) => without(source, part, gone))
          .join('')
  if (children.length === 0) return source.slice(start, end)
  return source.slice(start, children[0]!.start) + inside() + source.slice(children.at(-1)!.end, end)
}

/** What stands in a fraction, root or matrix. */
const partsOf = ({ children }: XmlElement): readonly XmlElement[] =>
  children.flatMap((child) => {
    if (PROPERTIES.test(child.name)) return []
    return SLOT.test(child.name) ? partsOf(child) : [child]
  })
