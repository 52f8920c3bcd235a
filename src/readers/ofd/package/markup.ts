import { parseXmlString } from '@/ooxml'
import { OfdFailure } from './failure'

/** An element as the kernel gives it: in parameters of actions, and in bookmarks. */
export interface XmlElementRecord {
  readonly name: string
  readonly namespace: string | null
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly (XmlElementRecord | string)[]
}

/** The first child element of that name, whatever its prefix. */
export const childRecord = (record: XmlElementRecord, name: string): XmlElementRecord | undefined =>
  record.children.find(
    (child): child is XmlElementRecord => typeof child !== 'string' && localName(child.name) === name,
  )

const localName = (name: string) => name.slice(name.lastIndexOf(':') + 1)

/** The root element of a part. Document types are refused, so that nothing can be expanded. */
export function parseSafeXml(text: string): Element {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text))
    throw new OfdFailure('InvalidPackage', 'DTD and entity declarations are not supported.')
  let root: Element | null
  try {
    root = parseXmlString(text, true).documentElement
  } catch (cause) {
    throw new OfdFailure('InvalidPackage', `Invalid XML: ${(cause as Error).message}`)
  }
  if (!root) throw new OfdFailure('InvalidPackage', 'Missing XML document element.')
  return root
}

const booleans = new Set(
  (
    'Fill Stroke Visible Italic Bold Serif FixedWidth Current Expanded Print NoZoom NoRotate ReadOnly NewWindow Repeat ' +
    'Synchronous HideToolbar HideMenubar HideWindowUI'
  ).split(' '),
)

/** An attribute by its name without prefix. Yes and no are "true" and "false", however they were written. */
export function readOfdAttribute(element: Element, name: string, fallback = ''): string {
  const value = Array.from(element.attributes).find((attribute) => attribute.localName === name)?.value
  if (value === undefined) return fallback
  return booleans.has(name) && (value === '0' || value === '1') ? String(value === '1') : value
}

export const descendants = (element: Element, name: string): Element[] =>
  Array.from(element.getElementsByTagNameNS('*', name))

export const children = (element: Element, name: string): Element[] =>
  Array.from(element.childNodes).filter(
    (node): node is Element => node.nodeType === 1 && (node as Element).localName === name,
  )

export const firstText = (element: Element, name: string): string =>
  descendants(element, name)[0]?.textContent?.trim() ?? ''

/** The path of what a part refers to. A reference can't leave the package. */
export function resolveArchivePath(from: string, reference: string): string {
  // oxlint-disable-next-line no-control-regex -- they have no place in a path
  if (!reference || /[\\\u0000-\u001f]|^[a-z][\w+.-]*:/i.test(reference)) {
    throw new OfdFailure('InvalidPackage', 'Invalid archive resource path.')
  }
  const segments = reference.startsWith('/') ? [] : from.split('/').slice(0, -1)
  for (const segment of reference.split('/')) {
    if (segment === '..') {
      if (!segments.length) throw new OfdFailure('InvalidPackage', 'Archive resource escapes its root.')
      segments.pop()
    } else if (segment && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}
