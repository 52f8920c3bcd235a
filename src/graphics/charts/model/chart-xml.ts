import { officeNamespace } from '@/ooxml'
export type LegendPosition = 'left' | 'right' | 'topRight' | 'top' | 'bottom'

export const DRAWINGML_CHART_NS = officeNamespace('c')
export const DRAWINGML_CHART_MAIN_NS = officeNamespace('a')
export const DRAWINGML_CHART_REL_NS = officeNamespace('r')

/** The standard's strict dialect has names of its own. */
const STRICT: Readonly<Record<string, string>> = {
  [DRAWINGML_CHART_NS]: 'http://purl.oclc.org/ooxml/drawingml/chart',
  [DRAWINGML_CHART_MAIN_NS]: 'http://purl.oclc.org/ooxml/drawingml/main',
}

/** "title" is an element of charts, "a:latin" one of drawings in general. */
export function isNamed(element: Element, name: string): boolean {
  const isMain = name.startsWith('a:')
  const namespace = isMain ? DRAWINGML_CHART_MAIN_NS : DRAWINGML_CHART_NS
  if (element.localName !== (isMain ? name.slice(2) : name)) return false
  return element.namespaceURI === namespace || element.namespaceURI === STRICT[namespace]
}

export function childrenOf(parent: Node | undefined, name?: string): Element[] {
  const children: Element[] = []
  for (let child = parent?.firstChild; child; child = child.nextSibling) {
    if (child.nodeType === 1 && (!name || isNamed(child as Element, name))) children.push(child as Element)
  }
  return children
}

export const childOf = (parent: Node | undefined, name: string): Element | undefined => childrenOf(parent, name)[0]

export function descendantsOf(parent: Node | undefined, name: string): Element[] {
  return childrenOf(parent).flatMap((child) => [
    ...(isNamed(child, name) ? [child] : []),
    ...descendantsOf(child, name),
  ])
}

/** The first element of that name, at any depth. */
export function findIn(parent: Node | undefined, name: string): Element | undefined {
  for (const child of childrenOf(parent)) {
    const found = isNamed(child, name) ? child : findIn(child, name)
    if (found) return found
  }
  return undefined
}

export const attributeOf = (element: Element | undefined, name: string): string | undefined =>
  element?.getAttribute(name) ?? undefined

export const toNumber = (text: string | undefined): number | undefined => {
  const value = text?.trim() ? Number(text) : NaN
  return Number.isFinite(value) ? value : undefined
}

/** Switches of this format are on when they say nothing else. */
export const toFlag = (element: Element | undefined): boolean | undefined =>
  element && !/^(?:0|false|off)$/i.test(attributeOf(element, 'val') ?? '1')

export const valueIn = (parent: Element | undefined, name: string): string | undefined =>
  attributeOf(findIn(parent, name), 'val')
export const numberIn = (parent: Element | undefined, name: string): number | undefined =>
  toNumber(valueIn(parent, name))

export interface ChartParts {
  readonly space: Node
  readonly chart: Element | undefined
  readonly plotArea: Element | undefined
}

export function chartParts(root: Node): ChartParts {
  const space =
    root.nodeType === 1 && isNamed(root as Element, 'chartSpace') ? root : (findIn(root, 'chartSpace') ?? root)
  const chart = findIn(space, 'chart')
  return { space, chart, plotArea: findIn(chart, 'plotArea') }
}

export const plotsOf = (plotArea: Element | undefined): Element[] =>
  childrenOf(plotArea).filter(({ localName }) => localName.endsWith('Chart'))

/** The axes in the roles that people know. */
export function chartAxes(
  plotArea: Element | undefined,
  plot: Element | undefined,
): { category?: Element; value?: Element } {
  const category = childOf(plotArea, 'catAx') ?? childOf(plotArea, 'dateAx')
  const values = childrenOf(plotArea, 'valAx')
  if (plot?.localName !== 'scatterChart') {
    return { ...(category && { category }), ...(values[0] && { value: values[0] }) }
  }
  const isAcross = (axis: Element) => /^[bt]$/.test(valueIn(axis, 'axPos') ?? '')
  const x = values.find(isAcross) ?? values[0]
  const y = values.find((axis) => axis !== x && !isAcross(axis)) ?? values.find((axis) => axis !== x)
  const across = category ?? x
  return { ...(across && { category: across }), ...(y && { value: y }) }
}

const LEGEND_POSITIONS: readonly (readonly [code: string, position: LegendPosition])[] = [
  ['b', 'bottom'],
  ['l', 'left'],
  ['r', 'right'],
  ['t', 'top'],
  ['tr', 'topRight'],
]

export const drawingmlChartLegendPositionFromOoxml = (code: string | undefined): LegendPosition =>
  LEGEND_POSITIONS.find(([known]) => known === code)?.[1] ?? 'right'
export const drawingmlChartLegendPositionToOoxml = (position: LegendPosition): string =>
  LEGEND_POSITIONS.find(([, known]) => known === position)?.[0] ?? 'r'
