import {
  chosenXmlBranch,
  readXmlElement,
  xmlChild,
  xmlChildren,
  type XmlElement,
  xmlNumber,
  XmlScanner,
  xmlShare,
} from '@/ooxml'

export type { XmlElement }
export { xmlChild as childOf, xmlChildren as childrenNamed, xmlNumber as numberOf, xmlShare as shareOf }

const OFFICE = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

/** Namespaces that both dialects of the standard have, by the prefix that we know them by. */
const DIALECTS: Readonly<Record<string, readonly [transitional: string, strict: string]>> = {
  p: [`${OFFICE}/presentationml/2006/main`, `${STRICT}/presentationml/main`],
  a: [`${OFFICE}/drawingml/2006/main`, `${STRICT}/drawingml/main`],
  r: [`${OFFICE}/officeDocument/2006/relationships`, `${STRICT}/officeDocument/relationships`],
  m: [`${OFFICE}/officeDocument/2006/math`, `${STRICT}/officeDocument/math`],
  c: [`${OFFICE}/drawingml/2006/chart`, `${STRICT}/drawingml/chart`],
  dgm: [`${OFFICE}/drawingml/2006/diagram`, `${STRICT}/drawingml/diagram`],
  ep: [`${OFFICE}/officeDocument/2006/extended-properties`, `${STRICT}/officeDocument/extendedProperties`],
  cp: [`${OFFICE}/officeDocument/2006/custom-properties`, `${STRICT}/officeDocument/customProperties`],
  vt: [`${OFFICE}/officeDocument/2006/docPropsVTypes`, `${STRICT}/officeDocument/docPropsVTypes`],
}

const SINGLE: Readonly<Record<string, string>> = {
  mc: `${OFFICE}/markup-compatibility/2006`,
  p14: `${MICROSOFT}/powerpoint/2010/main`,
  p15: `${MICROSOFT}/powerpoint/2012/main`,
  p159: `${MICROSOFT}/powerpoint/2015/09/main`,
  p188: `${MICROSOFT}/powerpoint/2018/8/main`,
  a14: `${MICROSOFT}/drawing/2010/main`,
  a16: `${MICROSOFT}/drawing/2014/main`,
  adec: `${MICROSOFT}/drawing/2017/decorative`,
  ahyp: `${MICROSOFT}/drawing/2018/hyperlinkcolor`,
  asvg: `${MICROSOFT}/drawing/2016/SVG/main`,
  dsp: `${MICROSOFT}/drawing/2008/diagram`,
  cx: `${MICROSOFT}/drawing/2014/chartex`,
  dc: 'http://purl.org/dc/elements/1.1/',
  dcterms: 'http://purl.org/dc/terms/',
  core: `${OFFICE}/package/2006/metadata/core-properties`,
}

const PREFIXES: Readonly<Record<string, string>> = Object.fromEntries([
  ...Object.entries(DIALECTS).flatMap(([prefix, names]) => names.map((name) => [name, prefix])),
  ...Object.entries(SINGLE).map(([prefix, name]) => [name, prefix]),
])

/** The namespace that one of our prefixes stands for in a document's dialect. */
export const namespaceOf = (prefix: string, isStrict: boolean): string | undefined =>
  DIALECTS[prefix]?.[isStrict ? 1 : 0] ?? SINGLE[prefix]

/** Nesting beyond this is an attack, not a presentation. */
const MAX_DEPTH = 1024

export function parseElement(source: string): XmlElement {
  const xml = new XmlScanner(source, { prefixes: PREFIXES, maxDepth: MAX_DEPTH })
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

/** The first element of a name, however deep. */
export function descendant(element: Maybe, name: string): XmlElement | undefined {
  for (const child of element?.children ?? []) {
    const found = child.name === name ? child : descendant(child, name)
    if (found) return found
  }
  return undefined
}

/** A child by its local name: shapes have the same parts in several namespaces. */
export function childNamed(element: Maybe, local: string): XmlElement | undefined {
  if (!element) return undefined
  for (const child of element.children) {
    const { name } = child
    if (name.length > local.length && name.endsWith(local) && name.charCodeAt(name.length - local.length - 1) === 58) {
      return child
    }
  }
  return undefined
}

/** The content of an extension by the name of its element. */
export function extensionOf(element: Maybe, name: string): XmlElement | undefined {
  const list = childNamed(element, 'extLst')
  for (const extension of list?.children ?? []) {
    const found = xmlChild(extension, name)
    if (found) return found
  }
  return undefined
}

export const isOn = (value: string | undefined): boolean => value === '1' || value === 'true' || value === 'on'

/** A flag that may be absent. */
export const flagOf = (value: string | undefined): boolean | undefined =>
  value === undefined ? undefined : isOn(value)

export const emuToPixels = (value: number): number => value / 9525

const LENGTH = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*(mm|cm|in|pt|pc|pi)?\s*$/
const EMU_BY_UNIT: Readonly<Record<string, number>> = {
  mm: 36_000,
  cm: 360_000,
  in: 914_400,
  pt: 12_700,
  pc: 152_400,
  pi: 152_400,
}

/** English metric units, or a number with its unit, as pixels. */
export function pixelsOf(text: string | undefined): number | undefined {
  if (text === undefined) return undefined
  const plain = Number(text)
  if (Number.isFinite(plain) && text !== '') return plain / 9525
  const match = LENGTH.exec(text)
  return match ? (Number(match[1]) * (EMU_BY_UNIT[match[2] ?? ''] ?? 1)) / 9525 : undefined
}

/** What we can show of the newer markup; models in three dimensions are shown by their picture. */
const UNDERSTOOD = new Set(
  'p14 p15 p16 p159 p188 a14 a16 asvg ahyp cx cx1 cx2 cx4 c14 c16r2 c16r3 aink iact'.split(' '),
)

export const chosenBranch = (element: XmlElement): XmlElement | undefined => chosenXmlBranch(element, UNDERSTOOD)

/** The children, with the chosen branch in the place of each choice. */
export function contentOf(element: Maybe): readonly XmlElement[] {
  if (!element) return []
  if (!element.children.some((child) => child.name === 'mc:AlternateContent')) return element.children
  return element.children.flatMap((child) =>
    child.name === 'mc:AlternateContent' ? contentOf(chosenBranch(child)) : [child],
  )
}

/** The record without members that say nothing. */
export function defined<T extends object>(record: T): T {
  for (const key in record) {
    if (record[key as keyof T] === undefined) {
      const kept: Record<string, unknown> = {}
      for (const name in record) if (record[name] !== undefined) kept[name] = record[name]
      return kept as T
    }
  }
  return record
}
