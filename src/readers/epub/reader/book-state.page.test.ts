/*
 * Checks how marks survive a second window, a full loss of local storage and a deliberate
 * forgetting. Clearing `localStorage` plays the crash, as the copies in IndexedDB remain.
 */
import { afterEach, expect, test } from 'vitest'
import { bookKey, forgetBook, loadBookState, restoreBookState, saveBookState, withLaterMarks } from './book-state'

afterEach(() => localStorage.clear())

test('marks kept by another window stay, and marks that could not be stored do, too', () => {
  const mark = { id: 'one', index: 0, fraction: 0, excerpt: 'Once', createdAt: 1 }
  const here = loadBookState('fox')
  saveBookState('fox', { ...loadBookState('fox'), bookmarks: [mark] })
  expect(withLaterMarks('fox', here).bookmarks).toEqual([mark])

  // With nothing stored, the loaded time falls back to 0, which isn't later than that of `here`,
  // so the very same object comes back.
  localStorage.clear()
  const unstored = { ...here, bookmarks: [mark] }
  expect(withLaterMarks('fox', unstored)).toBe(unstored)
})

test('what local storage lost in a crash comes back, but not what was forgotten', async () => {
  const book = bookKey('hare', 4711)
  const older = saveBookState(book, loadBookState(book))
  const mark = { id: 'one', index: 0, fraction: 0, excerpt: 'Once', createdAt: 1 }
  await new Promise((done) => setTimeout(done, 5))
  saveBookState(book, { ...older, bookmarks: [mark] })
  localStorage.clear()
  await restoreBookState(book)
  expect(loadBookState(book).bookmarks).toEqual([mark])

  // The size alone picks the book: its key ends in `|4711`. The copy has to go as well, or the
  // next restore would bring the mark back.
  await forgetBook(4711)
  await restoreBookState(book)
  expect(loadBookState(book).bookmarks).toEqual([])
})
