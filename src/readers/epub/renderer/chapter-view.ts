import type { EpubBook } from '../book/book'
import { loadChapterDocument } from '../book/chapter'
import type { EpubResourceUrls } from '../book/resources'
import { directionOfPages } from './direction'
import type { PageSize } from './settings'

/** A chapter on screen, in a page of its own. */
export interface EpubChapterView {
  readonly frame: HTMLIFrameElement
  readonly index: number
  readonly document: Document
  readonly window: Window
  readonly cleanup: (() => void)[]
  /** Where the annotations of the chapter stand, by their ids. */
  readonly ranges: Map<string, Range>
}

/** What a book brings is all in the page already; whatever else it asks for, or wants to run, the browser refuses. */
const policy = [
  "default-src 'none'",
  'img-src data: blob:',
  'media-src data: blob:',
  'font-src data: blob:',
  "style-src 'unsafe-inline' data: blob:",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ')
const emptyPage = `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"></head><body></body></html>`
const longestWait = 2500
const xmlNamespace = 'http://www.w3.org/XML/1998/namespace'
export const styleId = 'vornix-epub-reader-style'

/** Not visible yet: the caller lays it out first. */
export async function createChapterView(
  viewport: HTMLElement,
  { book, index }: { readonly book: EpubBook; readonly index: number },
  resources: EpubResourceUrls,
): Promise<EpubChapterView> {
  const chapter = loadChapterDocument(book, book.spine[index]!, resources)
  const frame = viewport.ownerDocument.createElement('iframe')
  frame.className = 'vornix-epub-frame'
  // Chapters bring no scripts; without this permission some web views wouldn't tell of clicks inside.
  frame.setAttribute('sandbox', 'allow-same-origin allow-scripts')
  frame.title = book.metadata.title
  frame.scrolling = 'no'
  frame.style.visibility = 'hidden'
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  frame.srcdoc = emptyPage
  viewport.append(frame)
  await loaded
  const document = frame.contentDocument!
  const view = { frame, index, document, window: frame.contentWindow!, cleanup: [], ranges: new Map() }
  fillPage(document, chapter, book)
  return view
}

function fillPage(page: Document, chapter: Document, book: EpubBook): void {
  const { language } = book.metadata
  const source = chapter.documentElement
  const root = page.documentElement
  for (const name of ['lang', 'dir', 'class']) {
    const value = source.getAttribute(name)
    if (value !== null) root.setAttribute(name, value)
  }
  if (!root.lang) root.lang = source.getAttribute('xml:lang') ?? source.getAttributeNS(xmlNamespace, 'lang') ?? language
  for (const element of chapter.head?.children ?? []) {
    const isViewport = element.localName === 'meta' && element.getAttribute('name') === 'viewport'
    if (element.localName === 'style' || isViewport) page.head.append(page.importNode(element, true))
  }
  page.body.replaceWith(page.importNode(chapter.body, true))
  // Pages follow each other as the body runs, which is the book's way. What stands in it keeps its own.
  const { direction } = page.defaultView!.getComputedStyle(page.body)
  if (direction === (directionOfPages(book) ?? direction)) return
  for (const element of page.body.querySelectorAll<HTMLElement>(':scope > :not([dir])')) element.dir = direction
}

/** The reader's own styles, after those of the book. */
export function applyReaderStyles({ document }: EpubChapterView, css: string): void {
  const style = document.getElementById(styleId) ?? document.createElement('style')
  // Else the browser would lay out the whole chapter anew.
  if (style.textContent === css) return
  style.id = styleId
  style.textContent = css
  document.head.append(style)
}

/** Waits for pictures and fonts, but not for ever. */
export async function settleChapter({ document }: EpubChapterView): Promise<void> {
  const pictures = [...document.images]
    .filter(({ complete }) => !complete)
    .map((image) => image.decode().catch(() => {}))
  const ready = Promise.all([...pictures, document.fonts.ready.catch(() => {})])
  await Promise.race([ready, new Promise((resolve) => setTimeout(resolve, longestWait))])
}

export function disposeChapterView({ frame, cleanup }: EpubChapterView): void {
  for (const undo of cleanup) undo()
  frame.remove()
}

/** The size that a page of a fixed layout was made for. */
export function fixedPageSize({ document }: Pick<EpubChapterView, 'document'>): PageSize {
  const content = document.querySelector('meta[name="viewport"]')?.getAttribute('content') ?? ''
  const number = (name: string) => Number(new RegExp(`${name}\\s*=\\s*([\\d.]+)`, 'i').exec(content)?.[1] ?? 0)
  const declared = { width: number('width'), height: number('height') }
  if (declared.width > 0 && declared.height > 0) return declared
  const box = document.body
    .querySelector('svg')
    ?.getAttribute('viewBox')
    ?.trim()
    .split(/[\s,]+/)
    .map(Number)
  if (box && box[2]! > 0 && box[3]! > 0) return { width: box[2]!, height: box[3]! }
  const image = [...document.images].find(({ naturalWidth, naturalHeight }) => naturalWidth > 0 && naturalHeight > 0)
  return image ? { width: image.naturalWidth, height: image.naturalHeight } : { width: 1000, height: 1414 }
}
