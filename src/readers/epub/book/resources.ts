/*
 * Prepares a chapter for display by pointing its references at blob URLs made from the book's own
 * files, and by taking away those that lead outside or find no file. A chapter passes through in a
 * fixed order: frames first, then media, drawn images and linked sheets, and last the CSS within
 * it. Chapters and sheets share one lookup keyed by archive name, so a picture used in both gets
 * one URL. Documents already rewritten lose their addresses on disposal, so the instance has to
 * outlive them.
 */
import { toDataUrl } from '@/ooxml'
import type { EpubBook } from './book'
import { xhtmlNamespace } from './markup'
import { isExternalReference, resolveBookPath } from './paths'

const xlinkNamespace = 'http://www.w3.org/1999/xlink'

const references: readonly (readonly [element: string, attribute: string])[] = [
  ['img', 'src'],
  ['video', 'src'],
  ['video', 'poster'],
  ['audio', 'src'],
  ['source', 'src'],
  ['track', 'src'],
  ['input', 'src'],
]

const importRule = /@import\s+(?:url\(\s*)?(["']?)([^"')\s;]+)\1\s*\)?[^;]*;/gi
const urlFunction = /url\(\s*(["']?)([^"')]+)\1\s*\)/gi
/**
 * Such addresses count as external by their scheme, so callers that want to keep them must ask
 * this first.
 */
const carriesContent = (address: string): boolean => /^(?:data|blob):/i.test(address)

const copiedAttributes = ['id', 'class', 'style', 'width', 'height', 'title']

/**
 * Pages within pages would run their own code here, so they go. Pictures that are embedded as such pages become plain ones,
 * and other embedded files make way for what the chapter shows in their place.
 */
function replaceFrames(document: Document, mediaTypeOf: (path: string) => string): void {
  // The list is taken before anything moves, so a frame inside the fallback of an `object` still
  // gets its turn after it has moved up.
  for (const element of Array.from(document.querySelectorAll('*'))) {
    const { localName } = element
    if (!['iframe', 'frame', 'object', 'embed'].includes(localName)) continue
    const address = element.getAttribute(localName === 'object' ? 'data' : 'src')?.trim() ?? ''
    // For `data:image/png;base64,…` the type is `image/png`, read from the address itself. An
    // outside address gets an empty type and so is never kept as a picture.
    const type = /^data:([^;,]*)/i.exec(address)?.[1] ?? (isExternalReference(address) ? '' : mediaTypeOf(address))
    if (!type.startsWith('image/')) {
      // The children of an `object` are its fallback and take its place; the other kinds leave
      // nothing.
      element.replaceWith(...(localName === 'object' ? element.childNodes : []))
      continue
    }
    const image = document.createElementNS(xhtmlNamespace, 'img')
    for (const name of copiedAttributes) {
      const value = element.getAttribute(name)
      if (value !== null) image.setAttribute(name, value)
    }
    // The address is still as the chapter wrote it; the loop over `references` in `rewriteChapter`
    // resolves it afterwards.
    image.setAttribute('src', address)
    image.setAttribute('alt', element.textContent?.trim() ?? '')
    element.replaceWith(image)
  }
}

/** Addresses for the files of a book, made once and shared by all chapters on screen. Nothing is fetched from outside. */
export class EpubResourceUrls {
  private readonly urls = new Map<string, string>()
  private readonly styles = new Map<string, string>()

  constructor(readonly book: EpubBook) {}

  url(path: string): string | undefined {
    // References that resolve to the same archive name share one entry, and so one URL.
    const name = this.book.archive.resolve(path)
    if (name === undefined) return undefined
    const known = this.urls.get(name)
    if (known) return known
    const bytes = this.book.read(name)
    if (!bytes) return undefined
    const url = URL.createObjectURL(new Blob([bytes], { type: this.book.mediaType(name) }))
    this.urls.set(name, url)
    return url
  }

  /** An address that also serves where this book isn't open. */
  portableUrl(url: string): string | undefined {
    if (/^data:/i.test(url)) return url
    // Looks up the file behind a blob URL by its value. An address that wasn't made here has no
    // name and gives undefined.
    const name = [...this.urls].find(([, one]) => one === url)?.[0]
    const bytes = name === undefined ? undefined : this.book.read(name)
    return bytes && toDataUrl(bytes, this.book.mediaType(name!))
  }

  /** A style sheet with all that it imports. `open` holds the sheets around it: one that imports itself adds nothing. */
  stylesheet(path: string, open: ReadonlySet<string> = new Set()): string {
    const name = this.book.archive.resolve(path) ?? path
    const known = this.styles.get(name)
    // An empty string is a valid entry too: a sheet that can't be read is kept as empty and not
    // looked for again.
    if (known !== undefined) return known
    // If a.css imports b.css and that imports a.css again, the inner a.css ends here, as it is
    // open but not yet in `styles`.
    if (open.has(name)) return ''
    const text = this.book.readText(name)
    const style = text === undefined ? '' : this.rewriteCss(text, name, new Set([...open, name]))
    this.styles.set(name, style)
    return style
  }

  rewriteCss(css: string, basePath: string, open: ReadonlySet<string> = new Set()): string {
    // Imports go first, as the second step would otherwise replace the `url()` within them. Their
    // text comes back with its addresses already resolved against its own path; these are blob
    // URLs by now, which the second step leaves as they are.
    return css
      .replace(importRule, (_rule, _quote, target: string) =>
        isExternalReference(target) ? '' : this.stylesheet(resolveBookPath(target, basePath), open),
      )
      .replace(urlFunction, (whole, _quote, target: string) => {
        const address = target.trim()
        if (carriesContent(address)) return whole as string
        if (isExternalReference(address) || address.startsWith('#')) return 'none'
        const url = this.url(resolveBookPath(address, basePath))
        return url ? `url("${url}")` : 'none'
      })
  }

  /** Puts addresses into a chapter for all that it shows, and its style sheets into the chapter itself. */
  rewriteChapter(document: Document, basePath: string): void {
    // Has to come first: the pictures it creates still need their addresses from the loop below.
    replaceFrames(document, (path) => this.book.mediaType(resolveBookPath(path, basePath)))
    for (const [name, attribute] of references) {
      for (const element of document.getElementsByTagNameNS('*', name)) {
        const value = element.getAttribute(attribute)?.trim()
        if (!value || carriesContent(value)) continue
        const url = isExternalReference(value) ? undefined : this.url(resolveBookPath(value, basePath))
        if (url) element.setAttribute(attribute, url)
        else element.removeAttribute(attribute)
      }
    }
    // Browsers prefer a fitting candidate from `srcset` to `src`, and those addresses haven't been
    // resolved.
    for (const element of document.querySelectorAll('[srcset]')) element.removeAttribute('srcset')
    for (const name of ['image', 'feImage']) {
      for (const image of document.getElementsByTagNameNS('*', name)) this.rewriteDrawnImage(image, basePath)
    }
    // The collection is live and each link is removed or replaced, so looping over it directly
    // would skip some.
    for (const link of Array.from(document.getElementsByTagNameNS('*', 'link'))) this.inlineLink(link, basePath)
    for (const style of document.getElementsByTagNameNS('*', 'style')) {
      // Sheets that were just put in are finished.
      if (style.textContent && !style.hasAttribute('data-from-book')) {
        style.textContent = this.rewriteCss(style.textContent, basePath)
      }
    }
    for (const element of document.querySelectorAll('[style]')) {
      const style = element.getAttribute('style')!
      if (/url\(/i.test(style)) element.setAttribute('style', this.rewriteCss(style, basePath))
    }
  }

  private rewriteDrawnImage(image: Element, basePath: string): void {
    // The plain `href` wins over the older `xlink:href`, as in SVG 2. Both are removed before one
    // is set, so an image without a usable address keeps neither.
    const value = (image.getAttribute('href') ?? image.getAttributeNS(xlinkNamespace, 'href'))?.trim()
    image.removeAttributeNS(xlinkNamespace, 'href')
    image.removeAttribute('href')
    if (!value) return
    const isOutside = isExternalReference(value) && !carriesContent(value)
    const url = carriesContent(value) ? value : isOutside ? undefined : this.url(resolveBookPath(value, basePath))
    if (url) image.setAttribute('href', url)
  }

  private inlineLink(link: Element, basePath: string): void {
    const kinds = (link.getAttribute('rel') ?? '').toLowerCase().split(/\s+/)
    const href = link.getAttribute('href')
    // `rel="alternate stylesheet"` names a sheet that applies only when chosen, so it isn't put
    // in.
    const isUsed = kinds.includes('stylesheet') && !kinds.includes('alternate')
    if (!isUsed || !href || isExternalReference(href)) {
      link.remove()
      return
    }
    const style = link.ownerDocument.createElementNS(xhtmlNamespace, 'style')
    style.textContent = this.stylesheet(resolveBookPath(href, basePath))
    // Tells the later loop over `style` elements that this text was resolved against the path of
    // the sheet, not that of the chapter.
    style.setAttribute('data-from-book', '')
    const media = link.getAttribute('media')
    if (media) style.setAttribute('media', media)
    link.replaceWith(style)
  }

  dispose(): void {
    // The kept style texts contain these URLs, so they must be dropped together with them.
    for (const url of this.urls.values()) URL.revokeObjectURL(url)
    this.urls.clear()
    this.styles.clear()
  }
}
