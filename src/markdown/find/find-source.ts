import { editorFindSnippet } from '@/core/ai'
import type { EditorFindSource } from '@/ui/tools'
import { findRanges, type MarkdownSnapshot, type SourceRange } from '../model'

export interface MarkdownMatch {
  readonly id: string
  /** In the source. */
  readonly anchor: SourceRange
}

export interface MarkdownFindPorts {
  document(): MarkdownSnapshot
  /** Whether people see the source, not only the text as it reads. */
  showsSource(): boolean
  replace(ranges: readonly SourceRange[], text: string): void
  /** In the source, where what is seen begins. */
  readFrom(): number
  reveal(match: MarkdownMatch): unknown
  highlight(matches: readonly MarkdownMatch[], activeId: string): void
}

const MARK = /(?:\*{1,3}|_{1,3}|~~|`{1,2})$/

/** Words with the marks that are about them alone, such as those of bold ones: without words, these would be seen. */
export function withMarks(content: string, { start, end }: SourceRange): SourceRange {
  const [{ length }] = MARK.exec(content.slice(Math.max(0, start - 3), start)) ?? ['']
  const isAround = length > 0 && content.startsWith(content.slice(start - length, start), end)
  return isAround ? { start: start - length, end: end + length } : { start, end }
}

/** The source text as the find box searches it. */
export function createMarkdownFindSource(ports: MarkdownFindPorts): EditorFindSource<MarkdownMatch> {
  const { document, showsSource, replace, readFrom, reveal, highlight } = ports
  const rangesOf = (query: string) => findRanges(document().content, query, { asRead: !showsSource() })
  let searched = ''
  return {
    async search(query, { limit }) {
      searched = document().content
      const ranges = rangesOf(query)
      const matches = ranges.slice(0, limit).map((anchor, index) => ({ id: `match-${index}`, anchor }))
      return { matches, total: ranges.length }
    },
    describe({ id, anchor }) {
      const { snippet, snippetRange } = editorFindSnippet(searched, anchor.start, anchor.end)
      return { id, label: snippet.replaceAll(/[\r\n]/g, ' '), labelRange: [snippetRange.start, snippetRange.end] }
    },
    capability: () => ({ replace: true }),
    nearest(matches) {
      const start = readFrom()
      return matches.find(({ anchor }) => anchor.start >= start)
    },
    reveal,
    highlight,
    replaceOne(match, text) {
      replace([match.anchor], text)
      return 1
    },
    replaceAll(query, text) {
      const ranges = rangesOf(query)
      if (ranges.length) replace(ranges, text)
      return ranges.length
    },
    revision: () => `${document().revision} ${showsSource()}`,
  }
}
