export interface FindOptions {
  readonly matchCase?: boolean
  readonly wholeWord?: boolean
  readonly useRegExp?: boolean
}

export interface TextMatch {
  readonly start: number
  readonly end: number
  /** The replacement for this match: patterns may refer to what they have found. */
  readonly replace: (replacement: string) => string
}

const WORD = /[\p{L}\p{N}_]/u

/** Where a text holds a query. An invalid pattern is found nowhere. */
export function findMatches(text: string, query: string, options: FindOptions = {}): TextMatch[] {
  const source = options.useRegExp ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  let pattern: RegExp
  try {
    pattern = new RegExp(source, options.matchCase ? 'gu' : 'giu')
  } catch {
    return []
  }
  return Array.from(text.matchAll(pattern), (match): TextMatch => {
    const start = match.index
    const single = new RegExp(source, options.matchCase ? 'u' : 'iu')
    const replace = (replacement: string) => (options.useRegExp ? match[0].replace(single, replacement) : replacement)
    return { start, end: start + match[0].length, replace }
  }).filter(({ start, end }) => {
    if (start === end) return false
    if (!options.wholeWord) return true
    return !WORD.test(text.charAt(start - 1)) && !WORD.test(text.charAt(end))
  })
}
