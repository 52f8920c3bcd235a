/*
 * Searches the text of a document and tells where each match stands. `searchedTexts` yields pieces
 * of text one at a time, each with the place that a caller needs to address it: body first, then
 * headers and footers by section, then notes. `findForAi` runs the compiled query over them,
 * counts every match and lists the first ones. Text that is hidden as sensitive is left out before
 * matching, so it adds nothing to the total either.
 */
import {
  compileFindQuery,
  type FindOptions,
  type HeaderFooterVariant,
  paragraphsOf,
  paragraphText,
  resolveHeaderFooterVariant,
  type WordDocument,
} from '@/word/model'
import { drawings } from './context-fields'
import { redacted, repeatsHiddenText, sensitiveBlockIds } from './sensitive-blocks'

export const findScopes = ['body', 'header', 'footer', 'footnote', 'endnote'] as const
export type FindScope = (typeof findScopes)[number]

export const headerFooterVariants = ['default', 'first', 'even'] as const

/** Names a header or footer, and a paragraph of it, so that a command can find it again. */
export interface RunningPart {
  readonly sectionId: string
  readonly kind: 'header' | 'footer'
  readonly variant: HeaderFooterVariant
  readonly paragraphIndex: number
}

interface Piece {
  readonly text: string
  readonly place: Readonly<Record<string, unknown>>
  readonly paraId?: string
}

/**
 * A generator, so each piece is matched before the next one is built. `place` is spread into the
 * match as it is.
 */
function* searchedTexts(document: WordDocument, scopes: ReadonlySet<FindScope>): Generator<Piece> {
  if (scopes.has('body')) {
    const hidden = sensitiveBlockIds(document)
    for (const paragraph of paragraphsOf(document)) {
      if (hidden.has(paragraph.id)) continue
      const { id: blockId, sourceParaId: paraId } = paragraph
      yield { text: paragraphText(paragraph), place: { scope: 'body', blockId }, ...(paraId && { paraId }) }
    }
  }
  for (const [index, { id: sectionId }] of document.sections.entries()) {
    for (const kind of ['header', 'footer'] as const) {
      if (!scopes.has(kind)) continue
      for (const variant of headerFooterVariants) {
        const { text = '', content } = resolveHeaderFooterVariant(document.sections, index, kind, variant)
        if (repeatsHiddenText(document, content)) continue
        // The index counts lines of the resolved text: in a header of `A`, line break, `B`, a
        // match in `B` has `paragraphIndex` 1.
        for (const [paragraphIndex, line] of text.split('\n').entries()) {
          const part: RunningPart = { sectionId, kind, variant, paragraphIndex }
          yield { text: line, place: { scope: kind, part } }
        }
      }
    }
  }
  for (const kind of ['footnote', 'endnote'] as const) {
    if (!scopes.has(kind)) continue
    // The plural names the document's list and the singular the key, as in `footnotes` and
    // `footnoteId`. Notes whose text equals the redaction mark are skipped.
    for (const { id, text } of document[`${kind}s`]) {
      if (text !== redacted) yield { text, place: { scope: kind, [`${kind}Id`]: id } }
    }
  }
}

const [BEFORE, AFTER] = [32, 48]

export interface FindRequest extends FindOptions {
  readonly query: string
  readonly limit?: number
  readonly scopes?: readonly FindScope[]
  readonly preview?: boolean
}

/** Matches in reading order. All are counted; only the first ones are listed. */
export function findForAi(document: WordDocument, { query, limit = 50, preview, scopes, ...options }: FindRequest) {
  const expression = compileFindQuery(query, options)
  // An empty list of scopes means all of them, just like none. The set also drops duplicates.
  const searched = new Set(scopes?.length ? scopes : findScopes)
  // A limit of zero, a negative or a fractional one lifts the limit instead of failing.
  const most = Number.isInteger(limit) && limit > 0 ? limit : Infinity
  const matches: Readonly<Record<string, unknown>>[] = []
  let total = 0
  for (const { text, place, paraId } of searchedTexts(document, searched)) {
    // `matchAll` needs a global expression and works on a copy of it, so no position carries over
    // from one text to the next.
    for (const { index: start, 0: found } of text.matchAll(expression)) {
      total++
      // Goes on instead of breaking off, because `total` has to count the matches that are not
      // listed.
      if (matches.length >= most) continue
      const end = start + found.length
      const locator = { paraId }
      // `end` is exclusive: four characters found at 10 give 10 to 14. The preview then runs from
      // 0 to 62, or to the end of a shorter text.
      matches.push({
        ...place,
        start,
        end,
        text: found,
        ...(paraId && { location: { locator, highlights: [{ locator, type: 'position', start, end }] } }),
        ...(preview && { preview: text.slice(Math.max(0, start - BEFORE), end + AFTER) }),
      })
    }
  }
  const truncated = total > matches.length
  // A function, so that the drawings are gathered only when nothing was found. It looks at shapes
  // whatever scopes were asked for.
  const isInShape = () =>
    drawings({ document, hidden: sensitiveBlockIds(document) }).some(({ elements }) =>
      elements.some(({ text }) => typeof text === 'string' && text.search(expression) >= 0),
    )
  const hint = truncated
    ? 'Narrow the query or raise `limit`; `total` counts every match in the document.'
    : total === 0 && isInShape()
      ? 'It stands in a shape or text box only: context.get with include: ["drawings"] gives their texts, drawing.element.update changes them.'
      : undefined
  return { total, truncated, scopes: [...searched], matches, ...(hint && { hint }) }
}
