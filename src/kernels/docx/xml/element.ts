import {
  EMU_PER_PIXEL,
  chosenXmlBranch,
  parseXmlElement,
  readXmlElement,
  scanOfficeXml,
  xmlChild,
  xmlChildren,
  type XmlElement,
  xmlNumber,
  xmlShare,
  type XmlScanner,
} from '@/ooxml'

export type { XmlElement }
export {
  readXmlElement as readElement,
  xmlChild as childOf,
  xmlChildren as childrenNamed,
  xmlNumber as numberOf,
  xmlShare as shareOf,
}

/** Nesting beyond this is an attack, not a document. */
const MAX_DEPTH = 256

export const scanXml = (source: string): XmlScanner => scanOfficeXml(source, MAX_DEPTH)
export const parseElement = (source: string): XmlElement => parseXmlElement(source, MAX_DEPTH)

type Maybe = XmlElement | undefined

/** Follows a path of child names. */
export function findIn(element: Maybe, ...names: readonly string[]): XmlElement | undefined {
  let at = element
  for (const name of names) at = xmlChild(at, name)
  return at
}

/** All elements of a name, however deep. */
export function descendants(element: Maybe, name: string, found: XmlElement[] = []): XmlElement[] {
  for (const child of element?.children ?? []) {
    if (child.name === name) found.push(child)
    descendants(child, name, found)
  }
  return found
}

/** The `w:val` of a child, of which most settings consist. */
export function valueOf(element: Maybe, name: string): string | undefined {
  return xmlChild(element, name)?.attributes['w:val']
}

export function isOn(value: string | undefined): boolean {
  return value === undefined || !(value === '0' || value === 'false' || value === 'off' || value === 'none')
}

/** `<w:b/>` is true, `<w:b w:val="0"/>` false, none at all undefined. */
export function switchOf(element: Maybe, name: string): boolean | undefined {
  const child = xmlChild(element, name)
  return child && isOn(child.attributes['w:val'])
}

const UNITS: Readonly<Record<string, number>> = { pt: 1, in: 72, cm: 72 / 2.54, mm: 7.2 / 2.54, pc: 12, pi: 12 }

/** A length in points. A bare number counts `perPoint` to the point: 20 in most places, 2 for font sizes. */
export function pointsOf(text: string | undefined, perPoint = 20): number | undefined {
  if (text === undefined) return undefined
  const match = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*(pt|in|cm|mm|pc|pi)?\s*$/.exec(text)
  if (!match) return undefined
  const value = match[2] ? Number(match[1]) * UNITS[match[2]]! : Number(match[1]) / perPoint
  return Math.round(value * 1e4) / 1e4
}

/** English metric units as CSS pixels. */
export function pixelsOfEmu(text: string | undefined): number | undefined {
  const value = xmlNumber(text)
  return value === undefined ? undefined : Math.round((value / EMU_PER_PIXEL) * 1000) / 1000
}

/** Without `wp14`: it states places in shares of the page, and the other branch has them worked out. */
const UNDERSTOOD = new Set(['v', 'wps', 'wpg', 'wpc', 'w14', 'w15', 'a14', 'c14', 'cx', 'cx1', 'cx2', 'cx4', 'am3d'])

/** The branch of a choice that is meant for us. */
export const chosenBranch = (element: XmlElement): XmlElement | undefined => chosenXmlBranch(element, UNDERSTOOD)

/** The children, with the chosen branch in the place of each choice. */
export function contentOf(element: Maybe): readonly XmlElement[] {
  if (!element) return []
  if (!element.children.some((child) => child.name === 'mc:AlternateContent')) return element.children
  return element.children.flatMap((child) =>
    child.name === 'mc:AlternateContent' ? contentOf(chosenBranch(child)) : [child],
  )
}
