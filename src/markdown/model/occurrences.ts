import { editorFindExpression } from '@/core/ai'
import type { SourceRange } from './source-range'

const LONG_DATA = /\bdata:[\w+./-]*(?:;[\w=.-]+)*,([\w+/=%-]{200,})/g

/** Pictures within the text: the letters behind the comma of their addresses, which say nothing to people. */
export function longData(text: string): SourceRange[] {
  return Array.from(text.matchAll(LONG_DATA), ({ 0: address, 1: letters, index }) => {
    const end = index + address.length
    return { start: end - letters!.length, end }
  })
}

/** Where a text holds a query, which is taken literally. What the letters of a picture happen to spell is no match. */
export function findRanges(text: string, query: string, options: { readonly matchCase?: boolean } = {}): SourceRange[] {
  const hidden = longData(text)
  const found: SourceRange[] = []
  let next = 0
  for (const { 0: words, index: start } of text.matchAll(editorFindExpression(query, options))) {
    const end = start + words.length
    while (next < hidden.length && hidden[next]!.end <= start) next++
    if (next === hidden.length || end <= hidden[next]!.start) found.push({ start, end })
  }
  return found
}
