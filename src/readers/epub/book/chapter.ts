import { xhtmlNamespace, parseEpubMarkup } from './markup'
import type { BookSpineItem } from './archive'
import type { EpubBook } from './book'
import type { EpubResourceUrls } from './resources'

const emptyPage = `<html xmlns="${xhtmlNamespace}"><head></head><body></body></html>`

/** A chapter that runs no code; with `resources` its pictures, styles and fonts come from the book. */
export function loadChapterDocument(book: EpubBook, item: BookSpineItem, resources?: EpubResourceUrls): Document {
  const text = book.readText(item.href) ?? ''
  const document = item.mediaType.includes('svg') ? pageOfDrawing(text) : parsePage(text, item.mediaType)
  if (!document.body) document.documentElement.append(document.createElementNS(xhtmlNamespace, 'body'))
  sanitizeChapterDocument(document)
  resources?.rewriteChapter(document, item.href)
  return document
}

function parsePage(text: string, mediaType: string): Document {
  return parseEpubMarkup(text, mediaType.includes('xml') ? 'application/xhtml+xml' : 'text/html')
}

function pageOfDrawing(text: string): Document {
  const page = parseEpubMarkup(emptyPage, 'application/xhtml+xml')
  page.body.append(page.importNode(parseEpubMarkup(text, 'image/svg+xml').documentElement, true))
  return page
}

const isScriptAddress = (value: string): boolean =>
  // Browsers ignore white space and control characters inside the scheme.
  // oxlint-disable-next-line no-control-regex -- exactly those
  /^(?:javascript|vbscript):/i.test(value.replace(/[\0-\x20]+/g, ''))

/** Takes out what could run code, lead the page elsewhere or change how it is read. */
export function sanitizeChapterDocument(document: Document): void {
  for (const element of document.querySelectorAll('*')) {
    const { localName } = element
    const isActive =
      localName === 'script' ||
      localName === 'base' ||
      (localName === 'meta' && element.hasAttribute('http-equiv')) ||
      // Animations may give a link another address.
      (/^(?:animate|set)$/i.test(localName) && /href$/i.test(element.getAttribute('attributeName')?.trim() ?? '')) ||
      (localName === 'button' && element.closest('form') && (element.getAttribute('type') ?? 'submit') === 'submit')
    if (isActive) element.remove()
  }
  for (const element of [document.documentElement, ...document.querySelectorAll('*')]) {
    for (const { name, value } of Array.from(element.attributes)) {
      if (/^on/i.test(name) || name === 'srcdoc' || isScriptAddress(value)) element.removeAttribute(name)
    }
  }
}

/** The text of a chapter, node by node, without styles and titles. */
export function collectTextNodes(root: Node): Text[] {
  const walker = root.ownerDocument!.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) {
    const parent = walker.currentNode.parentElement?.localName
    if (parent !== 'style' && parent !== 'title') nodes.push(walker.currentNode as Text)
  }
  return nodes
}
