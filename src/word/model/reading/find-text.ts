import { patternOfWords } from '@/text/search'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import { paragraphText } from '../text/text'
import { paragraphsOf } from '../text/walk'

export interface FindOptions {
  readonly matchCase?: boolean
  readonly wholeWord?: boolean
  readonly useRegExp?: boolean
}

/** The expression that finds a query. */
export function compileFindQuery(query: string, { matchCase, wholeWord, useRegExp }: FindOptions = {}): RegExp {
  if (!query) throw new WordEditorError('InvalidArgument', 'Find query cannot be empty.')
  const pattern = useRegExp ? query : patternOfWords(query, matchCase)
  const source = wholeWord ? `(?<![\\p{L}\\p{N}_])(?:${pattern})(?![\\p{L}\\p{N}_])` : pattern
  try {
    return new RegExp(source, matchCase ? 'gu' : 'giu')
  } catch (cause) {
    throw new WordEditorError('InvalidArgument', 'Invalid find expression.', { cause: String(cause) }, { cause })
  }
}

export interface FindMatch {
  readonly id: string
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly text: string
  /** The match with some of the text around it. */
  readonly preview: string
}

export interface FindResult {
  readonly matches: readonly FindMatch[]
  /** All there are, also those beyond the limit. */
  readonly total: number
  readonly truncated: boolean
}

const [BEFORE, AFTER] = [32, 48]
/** Where a match begins in its preview, in which the same words may stand before it. */
export const placeInPreview = ({ start }: FindMatch): number => Math.min(start, BEFORE)

/** Matches in reading order, tables included. A limit that is no whole number above 0 is none. */
export function findMatches(document: WordDocument, query: string, options?: FindOptions, limit?: number): FindResult {
  const expression = compileFindQuery(query, options)
  const most = limit !== undefined && Number.isInteger(limit) && limit > 0 ? limit : Infinity
  const matches: FindMatch[] = []
  let total = 0
  for (const paragraph of paragraphsOf(document)) {
    const text = paragraphText(paragraph)
    for (const found of text.matchAll(expression)) {
      total++
      if (matches.length >= most) continue
      const { id: blockId } = paragraph
      const [start, end] = [found.index, found.index + found[0].length]
      const preview = text.slice(Math.max(0, start - BEFORE), end + AFTER)
      matches.push({ id: `word-find-${blockId}-${start}-${end}`, blockId, start, end, text: found[0], preview })
    }
  }
  return { matches, total, truncated: total > matches.length }
}
