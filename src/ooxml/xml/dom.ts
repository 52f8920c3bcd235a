import {
  Document as XmldomDocument,
  DOMParser as XmldomParser,
  Element as XmldomElement,
  Node as XmldomNode,
  XMLSerializer as XmldomSerializer,
} from '@xmldom/xmldom'
import { withoutForbiddenCharacters } from './characters'
import { repairMissingNamespaceDeclarations } from './namespaces'
import { XmlScanner } from './scanner'

/**
 * A DOM document of the text, by the platform's parser where there is one. Missing declarations of customary prefixes
 * are repaired. A document type is refused, so that no entity is ever expanded.
 *
 * @param trimDeclaration leaves out a leading XML declaration, which must otherwise stand at the very start.
 */
export function parseXmlString(text: string, trimDeclaration = false): Document {
  const trimmed = trimDeclaration ? text.replace(/^\ufeff?\s*<\?xml(?:\s[^?]*)?\?>/, '') : text
  const xml = trimmed.startsWith('\ufeff') ? trimmed.slice(1) : trimmed
  refuseDocumentType(xml)
  return typeof DOMParser === 'undefined' ? parseByXmldom(xml) : parseByPlatform(xml)
}

function refuseDocumentType(xml: string): void {
  const scanner = new XmlScanner(xml)
  while (scanner.next() && scanner.kind !== 'start');
}

function parseByPlatform(xml: string): Document {
  const parse = (text: string) => {
    const document = new DOMParser().parseFromString(text, 'application/xml')
    const error = document.getElementsByTagName('parsererror')[0]
    return { document, error: error && (error.textContent || 'XML parse error') }
  }
  const first = parse(xml)
  if (!first.error) return first.document
  const repaired = repairMissingNamespaceDeclarations(xml)
  if (repaired !== xml) {
    const second = parse(repaired)
    if (!second.error) return second.document
  }
  // The platform's parser has a limit of depth, the other one has none.
  if (/excessive node nesting/i.test(first.error)) return createByXmldom(xml)
  throw new Error(first.error)
}

function parseByXmldom(xml: string): Document {
  try {
    return createByXmldom(xml)
  } catch (error) {
    const repaired = repairMissingNamespaceDeclarations(xml)
    if (repaired !== xml) {
      try {
        return createByXmldom(repaired)
      } catch {
        // The first failure speaks of the text as it is.
      }
    }
    throw new Error(`XML parse error: ${(error as Error).message}`, { cause: error })
  }
}

/** The parser warns of U+FFFD, which texts with a broken encoding are full of. It is a letter like others. */
function onError(level: string, message: string): void {
  if (!message.startsWith('Unicode replacement character')) throw new Error(message, { cause: level })
}

function createByXmldom(xml: string): Document {
  addFirstElementChild()
  const parser = new XmldomParser({ onError })
  return parser.parseFromString(xml, 'application/xml') as unknown as Document
}

/** Gives xmldom's nodes the one accessor that readers share with the platform's. */
function addFirstElementChild(): void {
  for (const { prototype } of [XmldomDocument, XmldomElement]) {
    if ('firstElementChild' in prototype) continue
    Object.defineProperty(prototype, 'firstElementChild', {
      configurable: true,
      get(this: Node) {
        let child = this.firstChild
        while (child && child.nodeType !== 1) child = child.nextSibling
        return child
      },
    })
  }
}

/** Without characters that XML forbids: nodes may hold them, and would make the whole part unreadable. */
export function serializeXmlString(node: Node): string {
  const serializer = node instanceof XmldomNode ? new XmldomSerializer() : new XMLSerializer()
  return withoutForbiddenCharacters((serializer as XMLSerializer).serializeToString(node))
}

/** Reads DOM elements by local names, whatever their prefixes. */
export class XmlParser {
  /** The child elements in document order. */
  elements(parent: Element | null | undefined): Element[] {
    const children: Element[] = []
    for (let child = parent?.firstChild; child; child = child.nextSibling) {
      if (child.nodeType === 1) children.push(child as Element)
    }
    return children
  }

  /** The first child element of that name. */
  element(parent: Element | null | undefined, localName: string): Element | undefined {
    return this.elements(parent).find((child) => child.localName === localName)
  }

  attr(element: Element | null | undefined, name: string): string | undefined {
    return element?.getAttribute(name) ?? undefined
  }

  /** An attribute of the first child element of that name. */
  elementAttr(parent: Element | null | undefined, localName: string, name: string): string | undefined {
    return this.attr(this.element(parent, localName), name)
  }
}
