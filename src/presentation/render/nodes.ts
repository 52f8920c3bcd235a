/** Classes and attributes of the slides in the page. Editors find everything by them. */
const PREFIX = 'qrn-kit-pptx'
const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'

export const classOf = (...names: readonly string[]): string => names.map((name) => `${PREFIX}-${name}`).join(' ')

let serial = 0
/** A number that nothing else on the page has; ids within drawings are made of it. */
export const nextSerial = (): number => (serial += 1)

type Styles = Readonly<Record<string, string | number | undefined>>

export function setStyles(node: Element, styles: Styles): void {
  const { style } = node as HTMLElement
  for (const [name, value] of Object.entries(styles)) {
    if (value !== undefined) style.setProperty(name, String(value))
  }
}

export function createNode<K extends keyof HTMLElementTagNameMap>(
  document: Document,
  tag: K,
  className = '',
  styles: Styles = {},
): HTMLElementTagNameMap[K] {
  const node = document.createElement(tag)
  if (className) node.className = classOf(className)
  setStyles(node, styles)
  return node
}

type Attributes = Readonly<Record<string, string | number | undefined>>

export function createSvg(document: Document, name: string, attributes: Attributes = {}): SVGElement {
  const node = document.createElementNS(SVG_NAMESPACE, name)
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) node.setAttribute(key, String(value))
  }
  return node
}

/**
 * Writes facts of the records as data attributes, `slideName` as `data-slide-name`. Lists of words are joined by
 * blanks, other records are written as JSON, and what is absent or empty is left out.
 */
export function setFacts(node: Element, facts: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(facts)) {
    const text = factText(value)
    if (text) node.setAttribute(`data-${name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`, text)
  }
}

function factText(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'object') return String(value)
  if (Array.isArray(value) && value.length === 0) return undefined
  const isWords = Array.isArray(value) && value.every((one) => typeof one === 'string')
  return isWords ? value.join(' ') : JSON.stringify(value)
}

export const px = (value: number): string => `${rounded(value)}px`
export const rounded = (value: number): number => Math.round(value * 1000) / 1000 || 0
export const clamped = (low: number, value: number, high: number): number => Math.max(low, Math.min(high, value))
