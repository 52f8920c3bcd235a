/*
 * Finds numeric citations that were typed as text and plans the commands that replace them with
 * citation fields. The scan expands each marker into its numbers and notes why a place can't be
 * changed. The planner takes either a map from numbers to sources, which it applies to the scanned
 * markers, or a list of places with their sources. Both ways end in the same list of links, which
 * becomes pairs of a deletion and an insertion; nothing is changed here.
 */
import { paragraphText, type WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'
import type { SectionSelector } from '../sections'
import { type SemanticPlanner, skippedFields, type SkippedPlace } from '../semantic-plan'
import type { TextFind } from '../writing/text-anchor'
import { scannedParagraphs } from './captions'
import { inlineSegmentMap, type SegmentReason, unsafeReason } from './inline-segments'
import { fromTheEnd, rangeOf, requireMatch } from './link-references'

/** A citation as people type it: "[1]", "[2, 5]" or "[3-6]". */
export interface CitationMarker {
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly text: string
  readonly numbers: readonly number[]
  /** It names more numbers than one citation may. */
  readonly tooLarge?: true
  readonly alreadyField?: true
  readonly unsafe?: SegmentReason
}

const MARKER =
  /\[\s*(\d{1,4}(?:\s*[-\u2010-\u2015]\s*\d{1,4})?(?:\s*[,;，；]\s*\d{1,4}(?:\s*[-\u2010-\u2015]\s*\d{1,4})?)*)\s*\]/g
const MOST_NUMBERS = 50

/**
 * Expands a list in the order written: "2, 5-7" gives 2, 5, 6, 7. A range that runs backwards,
 * such as "6-3", gives nothing.
 */
function numbersOf(list: string): { readonly numbers: number[]; readonly isCut: boolean } {
  const numbers: number[] = []
  for (const part of list.split(/[,;，；]/)) {
    const [first = 0, last = first] = part.split(/[-\u2010-\u2015]/).map(Number)
    for (let number = first; number <= last; number++) {
      // Checked before adding, so exactly 50 numbers are still whole and the 51st sets isCut. It
      // also ends a range like "1-9999" early.
      if (numbers.length === MOST_NUMBERS) return { numbers, isCut: true }
      numbers.push(number)
    }
  }
  return { numbers, isCut: false }
}

export function scanCitationMarkers(
  document: WordDocument,
  { within, includeResolved }: { readonly within?: SectionSelector; readonly includeResolved?: boolean } = {},
): CitationMarker[] {
  return scannedParagraphs(document, within).flatMap(({ paragraph }) => {
    const text = paragraphText(paragraph)
    // Spares paragraphs without a bracket the work of building the segment map.
    if (!text.includes('[')) return []
    const map = inlineSegmentMap(paragraph)
    return Array.from(text.matchAll(MARKER)).flatMap(({ 0: match, 1: list, index: start }): CitationMarker[] => {
      const end = start + match.length
      const reason = unsafeReason(map, start, end)
      const { numbers, isCut } = numbersOf(list!)
      // Markers already inside a field are reported only on request. One without numbers, as from
      // a backwards range, is no citation.
      if ((reason === 'field' && !includeResolved) || numbers.length === 0) return []
      return [
        {
          blockId: paragraph.id,
          start,
          end,
          text: match,
          numbers,
          ...(isCut && { tooLarge: true }),
          ...(reason && (reason === 'field' ? { alreadyField: true } : { unsafe: reason })),
        },
      ]
    })
  })
}

interface CitationLink {
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly sourceIds: readonly string[]
}

interface LinkCommand {
  readonly map?: readonly { readonly number: number; readonly sourceId: string }[]
  readonly items?: readonly { readonly find: TextFind; readonly sourceIds: readonly string[] }[]
  readonly within?: SectionSelector
}

/** Turns typed citations into ones that follow the document's sources and their style. */
export const planCitationLink: SemanticPlanner = (document, input) => {
  const { map, items, within } = input as unknown as LinkCommand
  // Both or neither would leave open which way to take.
  if ((map === undefined) === (items === undefined)) throw invalid('Give exactly one of map or items.')
  const known = new Set((document.citationLibrary?.sources ?? []).map(({ id }) => id))
  const named = map?.map(({ sourceId }) => sourceId) ?? items!.flatMap(({ sourceIds }) => sourceIds)
  // All sources are checked before any place is looked for, so one unknown id refuses the whole
  // command instead of linking a part.
  const missing = [...new Set(named)].filter((id) => !known.has(id))
  if (missing.length > 0) {
    const list = missing.slice(0, 5).join(', ')
    throw refusal('NotFound', `Citation source not found: ${list}. Add it with citation.source.upsert first.`)
  }
  const links: CitationLink[] = []
  const skipped: SkippedPlace[] = []
  if (map) {
    const sources = new Map<number, string>()
    for (const { number, sourceId } of map) {
      // A second entry would silently replace the first and cite another source.
      if (sources.has(number)) throw invalid(`Number ${number} is mapped twice.`)
      sources.set(number, sourceId)
    }
    for (const { blockId, start, end, text, numbers, tooLarge, unsafe } of scanCitationMarkers(
      document,
      within ? { within } : {},
    )) {
      // A marker is linked whole or not at all: "[1, 3]" with just 1 mapped is skipped as
      // unmapped, since linking it would drop the 3.
      const isMapped = numbers.every((number) => sources.has(number))
      // The size comes first because the numbers of such a marker are cut, and being mapped would
      // say nothing about the rest.
      const reason = tooLarge ? 'tooLarge' : (unsafe ?? (isMapped ? undefined : 'unmapped'))
      if (reason) skipped.push({ blockId, start, text, reason })
      else links.push({ blockId, start, end, sourceIds: numbers.map((number) => sources.get(number)!) })
    }
  } else {
    for (const { find, sourceIds } of items!) {
      const { paragraph, start, end } = requireMatch(document, find)
      // Ends are not included, so places from 4 to 7 and from 7 to 10 may touch. Overlapping ones
      // would delete text that the other item still counts on.
      const isTaken = links.some((one) => one.blockId === paragraph.id && one.start < end && one.end > start)
      if (isTaken) throw invalid('Two items target the same text.')
      links.push({ blockId: paragraph.id, start, end, sourceIds })
    }
  }
  // A marker from 10 to 13 is deleted and its citation inserted at 10, so each deletion must come
  // right before its insertion. Every edit shifts the offsets behind it in the paragraph, which is
  // why the order of the links matters.
  return {
    commands: fromTheEnd(links).flatMap(({ sourceIds, ...place }) => [
      { type: 'text.delete', range: rangeOf(place) } as const,
      {
        type: 'citation.insert',
        at: { blockId: place.blockId, offset: place.start },
        cluster: {
          id: `word-citation-cluster-${crypto.randomUUID()}`,
          items: sourceIds.map((sourceId) => ({ sourceId })),
        },
      } as const,
    ]),
    result: {
      linked: links.length,
      ...skippedFields(skipped),
      ...(links.length > 0 && {
        warnings: [
          'Numeric styles number citations by first appearance, so the markers shown may differ from the numbers written.',
        ],
      }),
    },
  }
}
