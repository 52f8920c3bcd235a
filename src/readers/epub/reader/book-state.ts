import { answerOf, BrowserDatabase } from '@/core/recovery'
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

const COPIES = 'books'

/** Browsers write their local storage to the disk minutes late: what a crash takes from there comes back from here. */
const copies = new BrowserDatabase({
  name: 'vornhall.books',
  version: 1,
  upgrade: (database) => void database.createObjectStore(COPIES),
})

/** Like a failing local storage, one that can't take copies stops nobody from reading. */
const withCopies = <T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => Promise<T>): Promise<T | undefined> =>
  copies.run(COPIES, mode, work).catch(() => undefined)

/** Removes what people have left in a book: their place, bookmarks and highlights, which hold words of it. */
export async function forgetBook(size: number): Promise<void> {
  const isOfBook = (key: string) => key.startsWith(PREFIX) && key.endsWith(bookKey('', size))
  for (const key of Object.keys(localStorage)) if (isOfBook(key)) localStorage.removeItem(key)
  await withCopies('readwrite', async (store) => {
    for (const key of await answerOf(store.getAllKeys())) if (isOfBook(String(key))) store.delete(key)
  })
}

/** Brings back what was left in a book shortly before the browser crashed. */
export async function restoreBookState(book: string): Promise<void> {
  const key = storageKey(book)
  const copy = await withCopies('readonly', (store) => answerOf<EpubBookState | undefined>(store.get(key)))
  if (copy && (copy.updatedAt ?? 0) > (loadBookState(book).updatedAt ?? 0)) store(key, copy)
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
  void withCopies('readwrite', (copied) => answerOf(copied.put(saved, storageKey(book))))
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
