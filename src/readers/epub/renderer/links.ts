/*
 * Sorts a pressed link into an address outside the book, the text of a note, or a place in the
 * book, and answers undefined where there is nothing to follow. Paths are resolved against the
 * chapter that holds the link. A reference to a note whose text can't be found falls back to being
 * a plain place.
 */
import type { EpubBook } from '../book/book'
import { loadChapterDocument, readChapterText } from '../book/chapter'
import { isExternalReference, resolveBookPath, splitBookLink } from '../book/paths'
import type { EpubChapterView } from './chapter-view'
import type { EpubTarget } from './reading-order'

export type FollowedLink =
  | { readonly kind: 'external'; readonly url: string }
  | { readonly kind: 'footnote'; readonly text: string; readonly target: EpubTarget }
  | { readonly kind: 'place'; readonly target: EpubTarget }
  | undefined

const booksNamespace = 'http://www.idpf.org/2007/ops'

/** What a press on a link means. */
export function followLink(book: EpubBook, view: EpubChapterView, anchor: Element): FollowedLink {
  const href = anchor.getAttribute('href') ?? ''
  if (isExternalReference(href)) return /^(?:https?|mailto):/i.test(href) ? { kind: 'external', url: href } : undefined
  const { path, fragment } = splitBookLink(href)
  const chapter = book.spine[view.index]!.href
  const linked = book.spineIndex(path ? resolveBookPath(path, chapter) : chapter)
  // A path that isn't in the spine leaves the target at this chapter; the link is then followed as
  // a note or not at all.
  const target = { index: linked < 0 ? view.index : linked, ...(fragment && { fragment }) }
  const type = anchor.getAttributeNS(booksNamespace, 'type') ?? anchor.getAttribute('epub:type') ?? ''
  if (fragment && /\b(?:doc-)?noteref\b/.test(`${type} ${anchor.getAttribute('role') ?? ''}`)) {
    const text = footnoteText(book, view, linked, fragment)
    if (text) return { kind: 'footnote', text, target }
  }
  return linked < 0 ? undefined : { kind: 'place', target }
}

function footnoteText(book: EpubBook, view: EpubChapterView, index: number, id: string): string {
  const isHere = index === -1 || index === view.index
  const document = isHere ? view.document : loadChapterDocument(book, book.spine[index]!)
  const element = document.getElementById(id)
  if (!element) return ''
  // An id may stand on a small mark inside the note, so the nearest block around it is taken. The
  // copy lets links be removed without touching the page on screen.
  const note = (element.closest('aside, li, p, div, section, dd') ?? element).cloneNode(true) as Element
  for (const link of note.querySelectorAll('a')) {
    const text = link.textContent ?? ''
    // The way back to the text isn't part of the note.
    if (/^\s*[[(]?\d+[\])]?\s*$/.test(text) || text.includes('↩')) link.remove()
  }
  return readChapterText(note).text.replace(/\s+/g, ' ').trim()
}
