/*
 * Finds where zones of an earlier document version belong in the present one. alignedZones passes
 * on the alignment's single answer per zone, while matchReferenceZone adds ranges built from
 * paragraphs that resemble the zone's first and last ones. Spans count paragraphs by index, and
 * targetOf turns them into the block ids and offsets that a zone request takes.
 */
import { paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import { alignZones, textSimilarity, type ZoneAlignment, type ZonePosition, type ZoneSpan } from '../../compare'
import { invalid } from '../errors'

/** A zone of an earlier version of the document. */
export interface ReferenceZone extends ZoneSpan {
  readonly id: string
}

/**
 * The span must count paragraphs of this same document; indexes from the earlier version would
 * name the wrong blocks or none.
 */
const targetOf = (document: WordDocument, { start, end }: ZoneSpan) => {
  const idOf = ({ paragraph }: ZonePosition) => paragraphsOf(document)[paragraph]!.id
  return {
    startBlockId: idOf(start),
    startOffset: start.offset,
    endBlockId: idOf(end),
    endOffset: end.offset,
  }
}

/** An earlier version's zones with the places that they have now. */
export const alignedZones = (previous: WordDocument, zones: readonly ReferenceZone[], document: WordDocument) =>
  alignZones(previous, zones, document).map(({ span, ...zone }: ZoneAlignment) => ({
    ...zone,
    ...(span && { suggestion: targetOf(document, span) }),
  }))

const LEAST_ALIKE = 0.4
/**
 * Applies to beginnings and ends separately, so up to 3 × 3 = 9 pairs are tried besides the
 * alignment's own proposal.
 */
const MOST_EACH = 3
const LONGEST_PREVIEW = 200
const rounded = (score: number) => Math.round(score * 1000) / 1000

/** Places that could be an earlier zone's, the likeliest first. */
export function matchReferenceZone(previous: WordDocument, zone: ReferenceZone, document: WordDocument, limit = 5) {
  const textsOf = (source: WordDocument) => paragraphsOf(source).map(paragraphText)
  const [olds, news] = [textsOf(previous), textsOf(document)]
  const { start, end } = zone
  const covered = olds.slice(start.paragraph, end.paragraph + 1)
  const [first, last] = [olds[start.paragraph], olds[end.paragraph]]
  if (first === undefined || last === undefined) throw invalid('The reference zone is outside its version.')
  const [aligned] = alignZones(previous, [zone], document)
  const previousText = aligned!.previousText
  // Keyed by target. The alignment is added first, so a pair that gives the same range doesn't
  // replace its score and source.
  const candidates = new Map<
    string,
    { target: ReturnType<typeof targetOf>; score: number; source: string; text: string }
  >()
  const add = (span: ZoneSpan, score: number, source: string, text: string) => {
    const target = targetOf(document, span)
    const key = JSON.stringify(target)
    if (!candidates.has(key)) {
      candidates.set(key, { target, score: rounded(score), source, text: text.slice(0, LONGEST_PREVIEW) })
    }
  }
  if (aligned!.span) add(aligned!.span, aligned!.similarity, 'alignment', aligned!.text ?? '')
  const alike = (text: string) =>
    news
      .map((other, index) => ({ index, score: textSimilarity(text, other) }))
      .filter(({ score }) => score >= LEAST_ALIKE)
      .sort((a, b) => b.score - a.score || a.index - b.index)
      .slice(0, MOST_EACH)
  // Lets a zone grow, but not without bound: the last paragraph may lie at most 10 behind the
  // first for a zone of one paragraph, and 3 × 3 + 10 = 19 for a zone of four.
  const longest = 3 * (covered.length - 1) + 10
  const ends = alike(last)
  for (const { index: from } of alike(first)) {
    for (const { index: to } of ends) {
      if (to < from || to - from > longest) continue
      const text = news.slice(from, to + 1).join('\n')
      // Covers whole paragraphs, even if the earlier zone began or ended inside one.
      const span = { start: { paragraph: from, offset: 0 }, end: { paragraph: to, offset: news[to]!.length } }
      // The score compares the whole text between the ends, as two similar edge paragraphs say
      // little about what lies between them.
      add(span, textSimilarity(previousText, text), 'similarText', text)
    }
  }
  // The sort is stable, so the alignment leads among equal scores. A limit of 0 or less still
  // yields one place if there is any.
  return [...candidates.values()].sort((a, b) => b.score - a.score).slice(0, Math.max(1, limit))
}
