import { afterEach, expect, test } from 'vitest'
import { loadBookState, saveBookState, withLaterMarks } from './book-state'

afterEach(() => localStorage.clear())

test('marks kept by another window stay, and marks that could not be stored do, too', () => {
  const mark = { id: 'one', index: 0, fraction: 0, excerpt: 'Once', createdAt: 1 }
  const here = loadBookState('fox')
  saveBookState('fox', { ...loadBookState('fox'), bookmarks: [mark] })
  expect(withLaterMarks('fox', here).bookmarks).toEqual([mark])

  localStorage.clear()
  const unstored = { ...here, bookmarks: [mark] }
  expect(withLaterMarks('fox', unstored)).toBe(unstored)
})
