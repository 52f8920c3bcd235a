import type { BookContentsEntry } from '../book/archive'
import type { EpubBook } from '../book/book'
import { loadChapterDocument, readChapterText } from '../book/chapter'
import { elementNamed, encodePoint, isAtOrBefore, type EpubPoint } from '../renderer/points'

export interface ContentsRow {
  readonly entry: BookContentsEntry
  readonly depth: number
}

/** A spot in a chapter, exactly or as a share of its text. */
export interface ReadPlace {
  readonly index: number
  readonly point?: EpubPoint
  readonly fraction?: number
}

/** The contents as they are listed: each entry before those below it. */
export function flattenContents(entries: readonly BookContentsEntry[], depth = 0): ContentsRow[] {
  return entries.flatMap((entry) => [{ entry, depth }, ...flattenContents(entry.children, depth + 1)])
}

/** Under which headings of the contents the text of a book stands. `shown` gives a chapter that is on screen. */
export class BookHeadings {
  private readonly entries: readonly BookContentsEntry[]
  private readonly starts = new Map<number, ReadonlyMap<string, Required<Omit<ReadPlace, 'index'>>>>()

  constructor(
    private readonly book: EpubBook,
    private readonly shown: (index: number) => Document | undefined,
  ) {
    this.entries = flattenContents(book.toc).flatMap(({ entry }) => (entry.label ? [entry] : []))
  }

  /** The last heading that matches. */
  findLast(matches: (entry: BookContentsEntry) => boolean): BookContentsEntry | undefined {
    return this.entries.findLast(matches)
  }

  /** The heading above a place; above the first one of its chapter, that one. */
  above({ index, point, fraction }: ReadPlace): BookContentsEntry | undefined {
    const isAbove = ({ fragment }: BookContentsEntry): boolean => {
      if (!fragment) return true
      const start = this.startsIn(index).get(fragment)
      if (!start) return false
      return point ? isAtOrBefore(start.point, point) : fraction !== undefined && start.fraction <= fraction
    }
    return (
      this.entries.findLast((entry) => entry.index === index && isAbove(entry)) ??
      this.entries.find((entry) => entry.index === index) ??
      this.entries.findLast((entry) => entry.index !== undefined && entry.index < index)
    )
  }

  private startsIn(index: number) {
    const known = this.starts.get(index)
    if (known) return known
    const document = this.shown(index) ?? loadChapterDocument(this.book, this.book.spine[index]!)
    const { body } = document
    const { text, nodes } = readChapterText(body)
    const named = this.entries.flatMap(({ index: chapter, fragment }) => {
      const element = chapter === index && fragment ? elementNamed(document, fragment) : undefined
      const point = element && encodePoint(body, element, 0)
      return point ? [{ fragment: fragment!, element, point }] : []
    })
    const isAhead = (element: Element, node: Node) =>
      (element.compareDocumentPosition(node) & Node.DOCUMENT_POSITION_FOLLOWING) > 0
    let next = 0
    const starts = named
      .toSorted((a, b) => (isAhead(a.element, b.element) ? -1 : 1))
      .map(({ fragment, element, point }) => {
        while (nodes[next] && !isAhead(element, nodes[next]!.node)) next++
        return [fragment, { point, fraction: (nodes[next]?.start ?? text.length) / text.length }] as const
      })
    const kept = new Map(starts)
    this.starts.set(index, kept)
    return kept
  }
}
