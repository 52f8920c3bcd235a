import type { EditorFindSource } from '@/ui/tools'
import { findMarkdownText, type MarkdownFindMatch, type MarkdownSnapshot, type SourceRange } from '../model'

export interface MarkdownMatch {
  readonly id: string
  /** In the source. */
  readonly anchor: SourceRange
  readonly preview?: MarkdownFindMatch['preview']
}

export interface MarkdownFindPorts {
  document(): MarkdownSnapshot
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
  const { document, replace, readFrom, reveal, highlight } = ports
  return {
    async search(query, options) {
      const { matches, total } = findMarkdownText(document().content, query, options)
      return {
        matches: matches.map(({ start, end, preview }, index) => ({
          id: `match-${index}`,
          anchor: { start, end },
          preview,
        })),
        total,
      }
    },
    describe: ({ id, preview }) => ({
      id,
      label: preview?.text.replaceAll(/[\r\n]/g, ' ') ?? '',
      ...(preview && { labelRange: [preview.range.start, preview.range.end] as const }),
    }),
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
      // Every match, also those that the list leaves out.
      const ranges: SourceRange[] = []
      for (let from: number | undefined = 0; from !== undefined;) {
        const page = findMarkdownText(document().content, query, { from })
        ranges.push(...page.matches)
        from = page.nextFrom
      }
      if (ranges.length) replace(ranges, text)
      return ranges.length
    },
    revision: () => document().revision,
  }
}
