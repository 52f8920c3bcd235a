/*
 * Finds elements and values in a parsed chart part. Names without a prefix mean the charts' own
 * elements, and a missing parent gives an empty result, so lookups can be chained without checks.
 * On top of these lookups stand the readers of numbers and switches, and those that pick out the
 * plots, the axes and the legend's place.
 */
import { type XmlElement, xmlChild, xmlChildren } from '@/ooxml'
import { chartKind } from '../kinds'

export type LegendPosition = 'left' | 'right' | 'topRight' | 'top' | 'bottom'

/** "title" is an element of charts, "a:latin" one of drawings in general. */
const nameOf = (name: string): string => (name.includes(':') ? name : `c:${name}`)

export const childrenOf = (parent: XmlElement | undefined, name?: string): readonly XmlElement[] =>
  name === undefined ? (parent?.children ?? []) : xmlChildren(parent, nameOf(name))

export const childOf = (parent: XmlElement | undefined, name: string): XmlElement | undefined =>
  xmlChild(parent, nameOf(name))

/**
 * Matches come in the order of the document, without the parent itself; a match within another
 * match is listed too.
 */
export const descendantsOf = (parent: XmlElement | undefined, name: string): XmlElement[] =>
  childrenOf(parent).flatMap((child) => [
    ...(child.name === nameOf(name) ? [child] : []),
    ...descendantsOf(child, name),
  ])

/** The first element of that name, at any depth. */
export function findIn(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  // Goes down into each child before its next sibling, so a deep match in an earlier child wins
  // over a direct child that comes later.
  for (const child of childrenOf(parent)) {
    const found = child.name === nameOf(name) ? child : findIn(child, name)
    if (found) return found
  }
  return undefined
}

export function localName(element: XmlElement): string
export function localName(element: XmlElement | undefined): string | undefined
export function localName(element: XmlElement | undefined): string | undefined {
  // A name without a colon stays whole, since `indexOf` gives -1 and the cut then begins at 0.
  return element?.name.slice(element.name.indexOf(':') + 1)
}

export const attributeOf = (element: XmlElement | undefined, name: string): string | undefined =>
  element?.attributes[name]

/** The strict dialect writes shares with their sign: "150%". */
export const toNumber = (text: string | undefined): number | undefined => {
  // The sign is dropped and the number not divided: "150%" gives 150. Blank text has to be caught
  // first, because `Number` would turn it into 0.
  const value = text?.trim() ? Number(text.replace(/%$/, '')) : NaN
  return Number.isFinite(value) ? value : undefined
}

/** Switches of this format are on when they say nothing else. */
export const toFlag = (element: XmlElement | undefined): boolean | undefined =>
  element && !/^(?:0|false|off)$/i.test(attributeOf(element, 'val') ?? '1')

export const valueIn = (parent: XmlElement | undefined, name: string): string | undefined =>
  attributeOf(findIn(parent, name), 'val')
export const numberIn = (parent: XmlElement | undefined, name: string): number | undefined =>
  toNumber(valueIn(parent, name))

export interface ChartParts {
  readonly space: XmlElement
  readonly chart: XmlElement | undefined
  readonly plotArea: XmlElement | undefined
}

export function chartParts(root: XmlElement): ChartParts {
  const space = root.name === 'c:chartSpace' ? root : (findIn(root, 'chartSpace') ?? root)
  const chart = findIn(space, 'chart')
  return { space, chart, plotArea: findIn(chart, 'plotArea') }
}

export const plotsOf = (plotArea: XmlElement | undefined): XmlElement[] =>
  childrenOf(plotArea).filter(({ name }) => name.endsWith('Chart'))

/** The axes in the roles that people know. */
export function chartAxes(
  plotArea: XmlElement | undefined,
  plot: XmlElement | undefined,
): { category?: XmlElement; value?: XmlElement } {
  const category = childOf(plotArea, 'catAx') ?? childOf(plotArea, 'dateAx')
  const values = childrenOf(plotArea, 'valAx')
  // Kinds with a category axis take the first value axis; further ones, such as a secondary axis,
  // are left out. A role without an element has no key at all.
  if (chartKind(localName(plot))?.axes !== 'values') {
    return { ...(category && { category }), ...(values[0] && { value: values[0] }) }
  }
  const isAcross = (axis: XmlElement) => /^[bt]$/.test(valueIn(axis, 'axPos') ?? '')
  // With two value axes their sides decide, not their order: if the first stands at "l" and the
  // second at "b", the second becomes the category axis and the first the value axis. A lone value
  // axis fills the category role only.
  const x = values.find(isAcross) ?? values[0]
  const y = values.find((axis) => axis !== x && !isAcross(axis)) ?? values.find((axis) => axis !== x)
  const across = category ?? x
  return { ...(across && { category: across }), ...(y && { value: y }) }
}

/**
 * Read in both directions by the two functions below, which fall back to the right side for
 * whatever isn't listed.
 */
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
