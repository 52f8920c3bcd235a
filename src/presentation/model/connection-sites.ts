import { connectionSites, nearestSite } from '@/graphics/shapes'
import type { PptxConnectorEnd, PptxElement } from './element'

/** The sides of an element, as connectors count them. */
export const SIDES = ['top', 'right', 'bottom', 'left'] as const

/** A place in an element's box: −1 to 1 along both axes, before it's turned. */
export type Place = readonly [u: number, v: number]

const MIDDLES: readonly Place[] = [
  [0, -1],
  [1, 0],
  [0, 1],
  [-1, 0],
]
/** The places where a connector can be glued, by the numbers that the file knows them by. */
function sitesOf(element: PptxElement): readonly Place[] {
  const { width, height } = element
  const shape = element.type === 'text' || element.type === 'shape' ? element : { width, height }
  return connectionSites(shape).map(({ x, y }): Place => [x * 2 - 1, y * 2 - 1])
}

const nearest = (places: readonly Place[], [u, v]: Place): number =>
  nearestSite(
    places.map(([x, y]) => ({ x, y })),
    { x: u, y: v },
  )

export const placeOfSite = (element: PptxElement, site: number): Place | undefined => sitesOf(element)[site]

/** The site that stands for a side, 0 to 3. */
export function siteOfSide(element: PptxElement, side: number): { readonly site: number; readonly place: Place } {
  const sites = sitesOf(element)
  const site = nearest(sites, MIDDLES[side % 4]!)
  return { site, place: sites[site]! }
}

/** Says at which side connectors hold on to elements: files only number the sites. */
export function withGluedSides(elements: PptxElement[]): PptxElement[] {
  if (!elements.some((element) => element.type === 'shape' && element.connector)) return elements
  const byId = new Map(elements.map((element) => [element.id, element]))
  const sided = (end: PptxConnectorEnd): PptxConnectorEnd => {
    const target = end.elementId === undefined ? undefined : byId.get(end.elementId)
    const place = target && placeOfSite(target, end.site ?? 0)
    if (!place) return end
    const connectionIndex = nearest(MIDDLES, place)
    return { ...end, connectionIndex, side: SIDES[connectionIndex]! }
  }
  return elements.map((element) => {
    if (element.type !== 'shape' || !element.connector) return element
    const { start, end } = element.connector
    return { ...element, connector: { ...element.connector, start: sided(start), end: sided(end) } }
  })
}
