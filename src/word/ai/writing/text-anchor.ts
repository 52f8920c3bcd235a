/*
 * Finds literal text in paragraphs and turns it into offsets. Comment anchoring picks its scope
 * from a block or a section, drops sensitive paragraphs, searches the rest and accepts the result
 * only if there is a single match; otherwise it refuses with the candidates' places.
 */
import {
  findParagraph,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type TextRange,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import { sensitiveBlockIds } from '../reading/sensitive-blocks'
import { resolveSection, type SectionSelector } from '../sections'

/** Words in one paragraph or section, by which callers name a place without counting characters. */
export interface TextFind {
  readonly blockId?: string
  readonly within?: SectionSelector
  readonly text: string
}

/**
 * Offsets count UTF-16 units of the paragraph's text, and `end` is exclusive.
 */
export interface TextMatch {
  readonly paragraph: ParagraphBlock
  readonly start: number
  readonly end: number
}

/** Every occurrence, those that overlap the one before included. */
export function occurrences(paragraphs: readonly ParagraphBlock[], text: string): TextMatch[] {
  const found: TextMatch[] = []
  // An empty text has to be skipped: `indexOf('')` finds a match even past the end, so the inner
  // loop would never stop.
  for (const paragraph of text ? paragraphs : []) {
    const content = paragraphText(paragraph)
    // Going on from `start + 1` finds "aa" in "aaa" at 0 and at 1, which makes it ambiguous as an
    // anchor.
    for (let start = content.indexOf(text); start >= 0; start = content.indexOf(text, start + 1)) {
      found.push({ paragraph, start, end: start + text.length })
    }
  }
  return found
}

export function paragraphsWithin(
  document: WordDocument,
  within: SectionSelector | undefined,
): readonly ParagraphBlock[] {
  if (!within) return paragraphsOf(document)
  const { start, end } = resolveSection(document, within)
  // The block at `start` is searched too, whereas `updateSection` begins one below it.
  return paragraphsOf({ blocks: document.blocks.slice(start, end) })
}

/** The one place where a comment's words stand. */
export function matchCommentAnchor(document: WordDocument, { blockId, within, text }: TextFind): TextRange {
  // Equal answers mean that both scopes are given or both are missing.
  if ((blockId === undefined) === (within === undefined)) {
    const message =
      'Comment matching requires exactly one blockId or contentSection scope. Give either find.blockId or find.within.'
    throw invalid(message, { path: 'find' })
  }
  const single = blockId === undefined ? undefined : findParagraph(document, blockId)
  if (blockId !== undefined && !single) throw refusal('TargetNotFound', 'Comment paragraph was not found.')
  // Filtering comes before the search, so that a sensitive paragraph neither matches nor shows up
  // in the total or the candidates.
  const hidden = sensitiveBlockIds(document)
  const searched = (single ? [single] : paragraphsWithin(document, within)).filter(({ id }) => !hidden.has(id))
  const found = occurrences(searched, text)
  const [match] = found
  if (!match || found.length > 1) {
    throw refusal(
      match ? 'AmbiguousTarget' : 'TargetNotFound',
      'Comment anchor must match exactly once inside its scope.',
      {
        total: found.length,
        candidates: found.slice(0, 10).map(({ paragraph, start }) => ({ blockId: paragraph.id, offset: start })),
      },
    )
  }
  const { paragraph, start, end } = match
  return { anchor: { blockId: paragraph.id, offset: start }, focus: { blockId: paragraph.id, offset: end } }
}
