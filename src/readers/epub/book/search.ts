import { SLICE_MS, throwIfEditorTaskAborted, yieldToPage } from '@/core/artifacts'
import { searchFormatsText } from '@/core/kernels'
import { decodePoint, type EpubPoint } from '../renderer/points'
import type { BookSpineItem } from './archive'
import type { EpubBook } from './book'
import { loadChapterDocument, readChapterText } from './chapter'

export interface EpubSearchResult {
  readonly index: number
  /** Number of the match in its chapter, from 0. */
  readonly occurrence: number
  /** How much of its chapter's text stands before it, from 0 to 1. */
  readonly fraction: number
  readonly before: string
  readonly match: string
  readonly after: string
}

export interface SearchBookOptions {
  readonly limit?: number
  /** Where the search begins; what stands before it comes last. */
  readonly from?: Pick<EpubSearchResult, 'index' | 'fraction'>
  readonly signal?: AbortSignal
  /** After each chapter. */
  readonly onProgress?: (done: number, total: number) => void
}

const mostMatches = 10_000

/** The texts of chapters that were searched before: whoever types on searches them again with each letter. */
const readBefore = new WeakMap<EpubBook, Map<BookSpineItem, string>>()

function textOf(book: EpubBook, item: BookSpineItem): string {
  const texts = readBefore.get(book) ?? new Map<BookSpineItem, string>()
  readBefore.set(book, texts)
  const text = texts.get(item) ?? readChapterText(loadChapterDocument(book, item).body).text
  texts.set(item, text)
  return text
}

/** How much of a chapter's text stands before a place in it, from 0 to 1. */
export function textFractionAt(book: EpubBook, item: BookSpineItem, point: EpubPoint): number | undefined {
  const { body } = loadChapterDocument(book, item)
  const place = decodePoint(body, point)
  const { text, nodes } = readChapterText(body)
  const found = nodes.find(({ node }) => node === place?.node)
  return found && (found.start + place!.offset) / text.length
}

/** The matches in the whole book, chapter by chapter; the page stays responsive meanwhile. */
export async function* searchEpubBook(
  book: EpubBook,
  query: string,
  { limit = 500, from: start = { index: 0, fraction: 0 }, signal, onProgress }: SearchBookOptions = {},
): AsyncGenerator<EpubSearchResult, void> {
  if (!query.trim()) return
  let count = 0
  // The first one comes again, for what stands before the place in it.
  const chapters = [...book.spine.slice(start.index), ...book.spine.slice(0, start.index + 1)]
  let sliceEnd = performance.now() + SLICE_MS
  for (const [done, item] of chapters.entries()) {
    throwIfEditorTaskAborted(signal)
    const text = textOf(book, item)
    const matches = searchFormatsText(text, query, mostMatches)
    for (const [occurrence, { from, to }] of matches.entries()) {
      const isBehind = from / text.length >= start.fraction
      if (item.index === start.index && isBehind !== (done === 0)) continue
      yield {
        index: item.index,
        occurrence,
        fraction: from / text.length,
        before: text
          .slice(Math.max(0, from - 32), from)
          .replace(/\s+/g, ' ')
          .trimStart(),
        match: text.slice(from, to),
        after: text
          .slice(to, to + 48)
          .replace(/\s+/g, ' ')
          .trimEnd(),
      }
      if (++count >= limit) return
    }
    onProgress?.(done + 1, chapters.length)
    if (performance.now() < sliceEnd) continue
    await yieldToPage(signal)
    sliceEnd = performance.now() + SLICE_MS
  }
}

/** Where the match of that number stands below a node; it may reach over several elements. */
export function findTextOccurrence(root: Node, query: string, occurrence: number): Range | undefined {
  if (!query.trim()) return undefined
  const { text, nodes } = readChapterText(root)
  const match = searchFormatsText(text, query, Math.min(mostMatches, occurrence + 1))[occurrence]
  if (!match) return undefined
  const first = nodes.find(({ node, start }) => start + node.length > match.from)
  const last = nodes.find(({ node, start }) => start + node.length >= match.to)
  if (!first || !last) return undefined
  const range = root.ownerDocument!.createRange()
  range.setStart(first.node, Math.max(0, match.from - first.start))
  range.setEnd(last.node, match.to - last.start)
  return range
}
