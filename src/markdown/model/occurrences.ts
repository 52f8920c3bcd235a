import { editorFindExpression } from '@/core/ai'
import type { SourceRange } from './source-range'

/** `{200,}` would remember a way back for each letter, and run out of memory with a photo. */
const LONG_DATA = /\bdata:[\w+./-]*(?:;[\w=.-]+)*,([\w+/=%-]{200}[\w+/=%-]*)/g

/** Pictures within the text: the letters behind the comma of their addresses, which say nothing to people. */
export function longData(text: string): SourceRange[] {
  return Array.from(text.matchAll(LONG_DATA), ({ 0: address, 1: letters, index }) => {
    const end = index + address.length
    return { start: end - letters!.length, end }
  })
}

/** Code, where addresses are only text, or the address of a link or picture. */
const ADDRESS =
  /^ {0,3}(`{3,}|~{3,})[\s\S]*?(?:\n {0,3}\1|(?![\s\S]))|(?<!`)(`+)(?!`).*?(?<!`)\2(?!`)|(?:\]\(\s*|^ {0,3}\[[^\]\n]+\]:\s*)(<[^<>\n]*>|[^\s()]*(?:\([^\s()]*\)[^\s()]*)*)/gm

/** Addresses of links and pictures, which only the source shows. */
function addresses(text: string): SourceRange[] {
  return Array.from(text.matchAll(ADDRESS), ({ 0: found, 3: address = '', index }) => {
    const end = index + found.length
    return { start: end - address.length, end }
  }).filter(({ start, end }) => start < end)
}

/**
 * Where a text holds a query, which is taken literally. What the letters of a picture happen to spell is no match, nor are
 * addresses while the text is shown as it reads.
 */
export function findRanges(
  text: string,
  query: string,
  options: { readonly matchCase?: boolean; readonly asRead?: boolean } = {},
): SourceRange[] {
  const hidden = options.asRead ? addresses(text) : longData(text)
  const found: SourceRange[] = []
  let next = 0
  for (const { 0: words, index: start } of text.matchAll(editorFindExpression(query, options))) {
    const end = start + words.length
    while (next < hidden.length && hidden[next]!.end <= start) next++
    if (next === hidden.length || end <= hidden[next]!.start) found.push({ start, end })
  }
  return found
}
