import type { EpubAnnotation } from '../renderer/annotations'
import type { EpubPoint } from '../renderer/points'
import { readStored, store } from './preferences'

export interface EpubBookmark {
  readonly id: string
  readonly index: number
  readonly point?: EpubPoint
  /** Share of the chapter before the visible page. */
  readonly fraction: number
  readonly excerpt: string
  readonly createdAt: number
}

export interface EpubHighlight extends EpubAnnotation {
  readonly text: string
  readonly createdAt: number
}

/** What a person has left in a book. It stays on the device. */
export interface EpubBookState {
  readonly position?: { readonly index: number; readonly point?: EpubPoint; readonly fraction: number }
  readonly bookmarks: readonly EpubBookmark[]
  readonly highlights: readonly EpubHighlight[]
  readonly updatedAt?: number
}

const PREFIX = 'vornix.epub.book.v1:'
const storageKey = (book: string) => PREFIX + book

/** What the marks in a book are kept under. `size` is that of the file, in bytes. */
export const bookKey = (name: string, size: number): string => `${name}|${size}`

/** Removes what people have left in a book: their place, bookmarks and highlights, which hold words of it. */
export function forgetBook(size: number): void {
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(PREFIX) && key.endsWith(bookKey('', size))) localStorage.removeItem(key)
  }
}

export function loadBookState(book: string): EpubBookState {
  const stored = readStored(storageKey(book)) as Partial<EpubBookState>
  const list = <Item>(items: readonly Item[] | undefined) => (Array.isArray(items) ? (items as readonly Item[]) : [])
  return { ...stored, bookmarks: list(stored.bookmarks), highlights: list(stored.highlights) }
}

/** Answers what was saved. */
export function saveBookState(book: string, state: EpubBookState): EpubBookState {
  const saved = { ...state, updatedAt: Date.now() }
  store(storageKey(book), saved)
  return saved
}

/** The state with the marks that another window has kept in the same book since it was last loaded or saved. */
export function withLaterMarks(book: string, state: EpubBookState): EpubBookState {
  const { bookmarks, highlights, updatedAt = 0 } = loadBookState(book)
  return updatedAt > (state.updatedAt ?? 0) ? { ...state, bookmarks, highlights, updatedAt } : state
}

export const sortBookmarks = (bookmarks: readonly EpubBookmark[]): EpubBookmark[] =>
  bookmarks.toSorted((a, b) => a.index - b.index || a.fraction - b.fraction)

export const sortHighlights = (highlights: readonly EpubHighlight[]): EpubHighlight[] =>
  highlights.toSorted((a, b) => a.index - b.index || a.createdAt - b.createdAt)

/** `randomUUID` is missing on pages that weren't served securely. */
export function newId(): string {
  return globalThis.crypto?.randomUUID?.() ?? `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`
}
