import { xhtmlNamespace, parseEpubMarkup } from './markup'
import type { BookSpineItem } from './archive'
import type { EpubBook } from './book'
import type { EpubResourceUrls } from './resources'

const emptyPage = `<html xmlns="${xhtmlNamespace}"><head></head><body></body></html>`

/** A chapter that runs no code; with `resources` its pictures, styles and fonts come from the book. */
export function loadChapterDocument(book: EpubBook, item: BookSpineItem, resources?: EpubResourceUrls): Document {
  const document = pageOf(book, item)
  if (!document.body) document.documentElement.append(document.createElementNS(xhtmlNamespace, 'body'))
  sanitizeChapterDocument(document)
  chooseCases(document)
  resources?.rewriteChapter(document, item.href)
  return document
}

/** Books of pictures may have these themselves in their reading order, and others plain text. */
function pageOf(book: EpubBook, { href, mediaType }: BookSpineItem): Document {
  if (/^image\/(?!svg)/.test(mediaType)) {
    const page = parseEpubMarkup(emptyPage, 'application/xhtml+xml')
    const picture = page.createElementNS(xhtmlNamespace, 'img')
    picture.setAttribute('src', encodeURIComponent(href.split('/').at(-1)!))
    page.body.append(picture)
    return page
  }
  const text = book.readText(href) ?? ''
  if (mediaType === 'text/plain') {
    const page = parseEpubMarkup(emptyPage, 'application/xhtml+xml')
    const lines = page.createElementNS(xhtmlNamespace, 'pre')
    lines.textContent = text
    page.body.append(lines)
    return page
  }
  return mediaType.includes('svg') ? pageOfDrawing(text) : parsePage(text, mediaType)
}

function parsePage(text: string, mediaType: string): Document {
  return parseEpubMarkup(text, mediaType.includes('xml') ? 'application/xhtml+xml' : 'text/html')
}

function pageOfDrawing(text: string): Document {
  const page = parseEpubMarkup(emptyPage, 'application/xhtml+xml')
  page.body.append(page.importNode(parseEpubMarkup(text, 'image/svg+xml').documentElement, true))
  return page
}

const drawnNamespaces = ['http://www.w3.org/1998/Math/MathML', 'http://www.w3.org/2000/svg']

/** Books offer formulas twice, as such and as pictures for readers without them: the first that can be drawn stays. */
export function chooseCases(document: Document): void {
  for (const choice of Array.from(document.getElementsByTagNameNS('http://www.idpf.org/2007/ops', 'switch'))) {
    const chosen = Array.from(choice.children).find(
      (each) => each.localName === 'default' || drawnNamespaces.includes(each.getAttribute('required-namespace') ?? ''),
    )
    choice.replaceWith(...(chosen?.childNodes ?? []))
  }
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

/** What stands on lines of its own. */
const LINES =
  'address, article, aside, blockquote, body, caption, dd, div, dl, dt, figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6, header, li, main, nav, ol, p, pre, section, table, td, text, th, tr, ul'

export interface ChapterText {
  readonly text: string
  /** Where the letters of each node begin in the text. */
  readonly nodes: readonly { readonly node: Text; readonly start: number }[]
}

/** The text below a node, without styles and titles. Lines are set apart, though in the source they may touch. */
export function readChapterText(root: Node): ChapterText {
  const walker = root.ownerDocument!.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  const nodes: ChapterText['nodes'][number][] = []
  const parts: string[] = []
  let length = 0
  const add = (part: string) => {
    parts.push(part)
    length += part.length
  }
  let line: Element | null | undefined
  while (walker.nextNode()) {
    const { currentNode } = walker
    const { parentElement: parent } = currentNode
    if (currentNode.nodeType === Node.ELEMENT_NODE) {
      if (/^[bh]r$/.test((currentNode as Element).localName)) line = undefined
      continue
    }
    const node = currentNode as Text
    if (!node.length || parent?.localName === 'style' || parent?.localName === 'title') continue
    const own = parent?.closest(LINES) ?? null
    if (own !== line && /\S$/.test(parts.at(-1) ?? ' ') && /^\S/.test(node.data)) add(' ')
    line = own
    nodes.push({ node, start: length })
    add(node.data)
  }
  return { text: parts.join(''), nodes }
}
