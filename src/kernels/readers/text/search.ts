import { patternOfWords } from '@/text/search'

export interface TextMatch {
  readonly from: number
  /** Exclusive. */
  readonly to: number
}

const blank = '[\\t-\\r \\u00a0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000]'
const invisible = '[\\u00ad\\u200b-\\u200d\\u2060\\ufeff]'

/**
 * Where the words stand, in text order and apart from each other. Case doesn't matter, a run of
 * blanks stands for any other, and characters that nobody sees are passed over.
 */
export function searchText(text: string, query: string, limit = 500): TextMatch[] {
  const pattern = searchPattern(query)
  if (!pattern) return []
  const matches: TextMatch[] = []
  for (let match = pattern.exec(text); match && matches.length < limit; match = pattern.exec(text)) {
    matches.push({ from: match.index, to: pattern.lastIndex })
  }
  return matches
}

function searchPattern(query: string): RegExp | undefined {
  const words = query
    .replace(new RegExp(invisible, 'gu'), '')
    .split(new RegExp(`${blank}+`, 'u'))
    .filter(Boolean)
  if (words.length === 0) return undefined
  const letters = words.map((word) => Array.from(word, (letter) => patternOfWords(letter)).join(`${invisible}*`))
  return new RegExp(letters.join(`${invisible}*${blank}(?:${blank}|${invisible})*`), 'giu')
}
