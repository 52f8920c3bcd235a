import { SaxesParser } from 'saxes'
import { assertValidXml10String } from '../xml/characters'
import { OFFICE_DOCUMENT_RELATIONSHIPS_NS, STRICT_RELATIONSHIPS_NS } from './relationship-types'

export interface ScannedElement {
  readonly localName: string
  readonly namespaceURI?: string
  /** As written, with its prefix. */
  readonly tagName: string
}

export interface ScannedAttribute {
  readonly name: string
  readonly localName: string
  readonly namespaceURI?: string
  readonly value: string
}

export type PartXmlVisitor = (
  element: ScannedElement,
  parent: ScannedElement | undefined,
  attributes: readonly ScannedAttribute[],
) => void

/** What checks of a package need to know of a part. */
export interface PartXmlSummary {
  readonly root: ScannedElement
  /** The children of the root, for content types and relationships only. Attributes go by their written names. */
  readonly entries: readonly (ScannedElement & { readonly attributes: ReadonlyMap<string, string> })[]
  /** Attributes that name a relationship, each with its value once. */
  readonly references: readonly { readonly name: string; readonly value: string }[]
}

const NOTHING: ScannedElement = { localName: '', tagName: '' }

/** The parser's words for what callers know by another name. */
const MESSAGES: Readonly<Record<string, string>> = {
  'documents may contain only one root.': 'multiple document elements',
  'document must contain a root element.': 'missing root element',
}

/**
 * Reads a part as strictly as office programs do, and reports each fault with the part's path; the report may end the
 * reading by failing. A character that XML can't hold fails at once. Gives the document element.
 */
export function scanOfficePartXml(
  text: string,
  partPath: string,
  report: (message: string) => void,
  visit?: PartXmlVisitor,
): ScannedElement {
  assertValidXml10String(text, partPath)
  const parser = new SaxesParser({ xmlns: true, position: false })
  const open: ScannedElement[] = []
  let root = NOTHING
  let hasUnboundPrefix = false
  parser.on('error', ({ message }) => {
    // Reported with the name that has the prefix, once the tag is complete.
    if (message.startsWith('unbound namespace prefix')) hasUnboundPrefix = true
    else if (
      message === 'malformed character entity.' &&
      /&#(?:x[\da-f]+|\d+);$/i.test(text.slice(0, parser.position))
    ) {
      throw new Error(`${partPath} contains a character forbidden by XML 1.0`)
    } else report(`${partPath}: ${MESSAGES[message] ?? message}`)
  })
  parser.on('doctype', () => report(`${partPath}: document types are not supported in Office parts`))
  parser.on('opentag', (tag) => {
    const attributes = Object.values(tag.attributes)
    if (hasUnboundPrefix) {
      // The parser leaves such a prefix in the place of its namespace.
      for (const { name, prefix, uri } of [tag, ...attributes]) {
        if (prefix && uri === prefix) report(`${partPath}: invalid namespace for ${name}`)
      }
      hasUnboundPrefix = false
    }
    const element = { localName: tag.local, namespaceURI: tag.uri || undefined, tagName: tag.name }
    if (root === NOTHING) root = element
    visit?.(
      element,
      open.at(-1),
      attributes.map(({ name, local, uri, value }) => ({
        name,
        localName: local,
        namespaceURI: uri || undefined,
        value,
      })),
    )
    open.push(element)
  })
  parser.on('closetag', () => open.pop())
  parser.write(text).close()
  return root
}

const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const MATH = 'http://schemas.openxmlformats.org/officeDocument/2006/math'
const DRAWINGS = ['http://schemas.openxmlformats.org/drawingml/2006/main', 'http://purl.oclc.org/ooxml/drawingml/main']
const RELATIONSHIP_IDS = [OFFICE_DOCUMENT_RELATIONSHIPS_NS, STRICT_RELATIONSHIPS_NS]

/** Scans a part, reports what office programs would repair, and gathers what ties the part to others. */
export function inspectOfficePartXml(
  text: string,
  partPath: string,
  report: (message: string) => void,
): PartXmlSummary {
  const entries: PartXmlSummary['entries'][number][] = []
  const references = new Map<string, PartXmlSummary['references'][number]>()
  const hasEntries = partPath === '[Content_Types].xml' || partPath.endsWith('.rels')
  let root: ScannedElement | undefined
  const visit: PartXmlVisitor = (element, parent, attributes) => {
    const { localName, namespaceURI } = element
    root ??= element
    if (hasEntries && parent && parent === root) {
      entries.push({ ...element, attributes: new Map(attributes.map(({ name, value }) => [name, value])) })
    }
    if (localName === 'oMathPara' && namespaceURI === MATH && parent?.localName === 'body') {
      if (parent.namespaceURI === WORD) report(`${partPath}: display math needs a Word paragraph container`)
    }
    if (localName === 'srgbClr' && DRAWINGS.includes(namespaceURI!)) {
      const color = attributes.find(({ name }) => name === 'val')?.value ?? ''
      if (!/^[\da-f]{6}$/i.test(color)) {
        report(`${partPath}: ${element.tagName}/@val must be a six-digit RGB hex color`)
      }
    }
    for (const { name, localName: attributeName, namespaceURI: uri, value } of attributes) {
      // An empty id stands for none: links that only trigger an action have one.
      if (!value || !RELATIONSHIP_IDS.includes(uri!) || !['id', 'embed', 'link'].includes(attributeName)) continue
      references.set(`${name} ${value}`, { name, value })
    }
  }
  return { root: scanOfficePartXml(text, partPath, report, visit), entries, references: [...references.values()] }
}
