import { DOMParser as XmldomParser } from '@xmldom/xmldom'
import { XmlScanner } from './scanner'

/**
 * A DOM document, by the platform's parser where there is one, for formats such as SVG: parts of office documents are
 * read as `XmlElement`. A document type is refused, so that no entity is ever expanded.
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
  const document = new DOMParser().parseFromString(xml, 'application/xml')
  const error = document.getElementsByTagName('parsererror')[0]
  if (!error) return document
  const message = error.textContent || 'XML parse error'
  // The platform's parser has a limit of depth, the other one has none.
  if (/excessive node nesting/i.test(message)) return parseByXmldom(xml)
  throw new Error(message)
}

/** The parser warns of U+FFFD, which texts with a broken encoding are full of. It is a letter like others. */
function onError(level: string, message: string): void {
  if (!message.startsWith('Unicode replacement character')) throw new Error(message, { cause: level })
}

function parseByXmldom(xml: string): Document {
  try {
    return new XmldomParser({ onError }).parseFromString(xml, 'application/xml') as unknown as Document
  } catch (error) {
    throw new Error(`XML parse error: ${(error as Error).message}`, { cause: error })
  }
}
