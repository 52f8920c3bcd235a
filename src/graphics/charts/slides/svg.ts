/** What every part of the drawing needs. Works with any DOM, also outside of a page. */
export interface ChartContext {
  readonly document: Document
  /** A number that no other drawing of the page has. */
  readonly nextSerial?: () => number
}

export interface ChartBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** What the parts of a chart are drawn on. */
export interface ChartPaper {
  readonly context: ChartContext
  readonly svg: Element
  readonly plot: ChartBox
  /** Of the classes. */
  readonly prefix: string
}

type Attributes = Readonly<Record<string, string | number | boolean | undefined>>

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'

export const rounded = (value: number): number => Math.round(value * 100) / 100 || 0
export const clamped = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value))

export function setAttributes(element: Element, attributes: Attributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, String(value))
  }
}

export function appendSvg(
  { document }: ChartContext,
  parent: Element,
  name: string,
  attributes: Attributes,
  text?: string,
): Element {
  const element = document.createElementNS(SVG_NAMESPACE, name)
  setAttributes(element, attributes)
  if (text !== undefined) element.textContent = text
  // Names among Arabic words would stand at their other side. The anchor stays as it is.
  if (name === 'text') element.setAttribute('unicode-bidi', 'plaintext')
  parent.appendChild(element)
  return element
}

const attributeName = (name: string): string =>
  `data-${name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`

/** Facts about a chart that its parts read back, such as `chartLegendPosition`. Empty texts are left out. */
export function setFacts(svg: Element, facts: Attributes): void {
  for (const [name, value] of Object.entries(facts)) {
    if (value !== undefined && value !== '') svg.setAttribute(attributeName(name), String(value))
  }
}
export const removeFact = (svg: Element, name: string): void => svg.removeAttribute(attributeName(name))
export const factOf = (svg: Element, name: string): string | undefined =>
  svg.getAttribute(attributeName(name)) || undefined
export function numberFact(svg: Element, name: string): number | undefined {
  const value = Number(factOf(svg, name) ?? NaN)
  return Number.isFinite(value) ? value : undefined
}

/** Classes of the drawing, "qrn-kit-pptx-chart-series" for "chart-series". */
export const classes = (prefix: string, ...names: string[]): string =>
  names.map((name) => (prefix ? `${prefix}-${name}` : name)).join(' ')

/** The units of the drawing. */
export function chartSize(svg: Element): { width: number; height: number } {
  const [, , width, height] = (svg.getAttribute('viewBox') ?? '').split(/\s+/).map(Number)
  return { width: width || 100, height: height || 60 }
}
