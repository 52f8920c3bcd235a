import {
  EMU_PER_PIXEL,
  chosenXmlBranch,
  readXmlElement,
  xmlChild,
  xmlChildren,
  type XmlElement,
  xmlNumber,
  xmlShare,
  XmlScanner,
} from '@/ooxml'

export type { XmlElement }
export {
  readXmlElement as readElement,
  xmlChild as childOf,
  xmlChildren as childrenNamed,
  xmlNumber as numberOf,
  xmlShare as shareOf,
}

const OFFICE = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

const both = (path: string, strict: string, prefix: string) => ({
  [`${OFFICE}/${path}`]: prefix,
  [`${STRICT}/${strict}`]: prefix,
})

/** Both dialects of the standard by one set of prefixes. */
export const PREFIXES: Readonly<Record<string, string>> = {
  ...both('wordprocessingml/2006/main', 'wordprocessingml/main', 'w'),
  ...both('officeDocument/2006/relationships', 'officeDocument/relationships', 'r'),
  ...both('officeDocument/2006/math', 'officeDocument/math', 'm'),
  ...both('officeDocument/2006/bibliography', 'officeDocument/bibliography', 'b'),
  ...both('officeDocument/2006/customXml', 'officeDocument/customXml', 'ds'),
  ...both('officeDocument/2006/extended-properties', 'officeDocument/extendedProperties', 'ep'),
  ...both('officeDocument/2006/custom-properties', 'officeDocument/customProperties', 'cp'),
  ...both('officeDocument/2006/docPropsVTypes', 'officeDocument/docPropsVTypes', 'vt'),
  ...both('drawingml/2006/main', 'drawingml/main', 'a'),
  ...both('drawingml/2006/wordprocessingDrawing', 'drawingml/wordprocessingDrawing', 'wp'),
  ...both('drawingml/2006/picture', 'drawingml/picture', 'pic'),
  ...both('drawingml/2006/chart', 'drawingml/chart', 'c'),
  ...both('drawingml/2006/diagram', 'drawingml/diagram', 'dgm'),
  [`${OFFICE}/markup-compatibility/2006`]: 'mc',
  [`${MICROSOFT}/word/2010/wordprocessingShape`]: 'wps',
  [`${MICROSOFT}/word/2010/wordprocessingGroup`]: 'wpg',
  [`${MICROSOFT}/word/2010/wordprocessingCanvas`]: 'wpc',
  [`${MICROSOFT}/word/2010/wordprocessingDrawing`]: 'wp14',
  [`${MICROSOFT}/word/2010/wordml`]: 'w14',
  [`${MICROSOFT}/word/2012/wordml`]: 'w15',
  [`${MICROSOFT}/word/2016/wordml/cid`]: 'w16cid',
  [`${MICROSOFT}/word/2018/wordml/cex`]: 'w16cex',
  [`${MICROSOFT}/drawing/2008/diagram`]: 'dsp',
  [`${MICROSOFT}/drawing/2014/chartex`]: 'cx',
  [`${MICROSOFT}/drawing/2016/SVG/main`]: 'asvg',
  'urn:schemas-microsoft-com:vml': 'v',
  'urn:schemas-microsoft-com:office:office': 'o',
  'urn:schemas-microsoft-com:office:word': 'w10',
  'http://purl.org/dc/elements/1.1/': 'dc',
  'http://purl.org/dc/terms/': 'dcterms',
  'http://schemas.openxmlformats.org/package/2006/metadata/core-properties': 'core',
  'http://schemas.openxmlformats.org/package/2006/relationships': '',
  'http://schemas.openxmlformats.org/package/2006/content-types': '',
}

/** Nesting beyond this is an attack, not a document. */
export const MAX_DEPTH = 256

export function scanXml(source: string): XmlScanner {
  return new XmlScanner(source, { prefixes: PREFIXES, maxDepth: MAX_DEPTH })
}

export function parseElement(source: string): XmlElement {
  const xml = scanXml(source)
  while (xml.next()) if (xml.kind === 'start') return readXmlElement(xml)
  throw new Error('The XML part is empty')
}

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

const UNDERSTOOD = new Set(['wps', 'wpg', 'wpc', 'wp14', 'w14', 'w15', 'a14', 'c14', 'cx', 'cx1', 'cx2', 'cx4', 'am3d'])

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
