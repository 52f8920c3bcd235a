import { splitLines } from './line-breaks'
import type { SourceRange } from './source-range'

/** The settings at the top of a document, between a line of "---" and one of "---" or "...". */
export interface FrontMatter {
  readonly closing: '---' | '...'
  /** The text between the delimiter lines. */
  readonly content: string
  /** The text after the closing line. */
  readonly body: string
  /** From the first delimiter line to the end of the closing one, with its line break. */
  readonly range: SourceRange
  readonly contentRange: SourceRange
}

export interface FrontMatterEntry {
  readonly key: string
  /** Its lines joined by line feeds. */
  readonly value: string
  /** Whether the value stood on one line. */
  readonly simple: boolean
}

export function splitFrontMatter(text: string): FrontMatter | undefined {
  const start = text.startsWith('\uFEFF') ? 1 : 0
  const opening = lineAt(text, start)
  if (text.slice(start, opening.end).trim() !== '---' || opening.next >= text.length) return undefined
  for (let line = lineAt(text, opening.next); ; line = lineAt(text, line.next)) {
    const closing = text.slice(line.start, line.end).trim()
    if (closing === '---' || closing === '...') {
      const contentEnd = Math.max(opening.next, line.start - lineBreakLength(text, line.start))
      return {
        closing,
        content: text.slice(opening.next, contentEnd),
        body: text.slice(line.next),
        range: { start, end: line.next },
        contentRange: { start: opening.next, end: contentEnd },
      }
    }
    if (line.next >= text.length) return undefined
  }
}

/** Of the line break before an offset. */
function lineBreakLength(text: string, offset: number): number {
  if (text[offset - 1] !== '\n') return 0
  return text[offset - 2] === '\r' ? 2 : 1
}

function lineAt(text: string, start: number) {
  let end = start
  while (end < text.length && text[end] !== '\n' && text[end] !== '\r') end++
  const next = text.startsWith('\r\n', end) ? end + 2 : Math.min(end + 1, text.length)
  return { start, end, next }
}

const entryPattern = /^([\p{L}_][\p{L}\p{N}_.-]*)[ \t]*:[ \t]*(.*)$/u

/** The keys and values of simple settings; nothing when they are more than a list of keys. */
export function parseFrontMatterEntries({ content }: FrontMatter): FrontMatterEntry[] | undefined {
  const found: { readonly key: string; readonly value: string; readonly more: string[] }[] = []
  for (const line of splitLines(content)) {
    const match = entryPattern.exec(line)
    const last = found.at(-1)
    if (match) found.push({ key: match[1]!, value: match[2]!, more: [] })
    else if (last && (/^[ \t]/.test(line) || !line.trim())) last.more.push(line)
    else if (line.trim()) return undefined
  }
  return found.map(({ key, value, more }) => ({
    key,
    value: [...(value ? [value] : []), ...withoutIndentation(more)].join('\n'),
    simple: more.length === 0,
  }))
}

function withoutIndentation(lines: readonly string[]): string[] {
  const indents = lines.filter((line) => line.trim()).map((line) => /^[ \t]*/.exec(line)![0].length)
  const common = indents.length ? Math.min(...indents) : 0
  return lines.map((line) => line.slice(common))
}

/** The document's title as its settings give it; empty when they give none. */
export function frontMatterTitle(frontMatter: FrontMatter | undefined): string {
  const match = frontMatter && /^title[ \t]*:[ \t]*(.*)$/im.exec(frontMatter.content)
  const value = match?.[1]!.trim() ?? ''
  if (value.length < 2) return value
  if (value.startsWith("'") && value.endsWith("'")) return value.slice(1, -1).replaceAll("''", "'")
  if (!value.startsWith('"') || !value.endsWith('"')) return value
  try {
    return String(JSON.parse(value))
  } catch {
    return value.slice(1, -1)
  }
}
