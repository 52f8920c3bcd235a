/*
 * Finds the places where text names a caption or heading by label and number, and matches them to
 * what they name. The scanners build patterns from the given labels, check each hit against the
 * paragraph's inline segments and return records with offsets into the paragraph text. The
 * resolvers then compare a record with captions or heading numbers that the caller has collected.
 * One match resolves it, several make it ambiguous and none leaves it unresolved.
 */
import {
  collectReferenceTargets,
  findParagraph,
  headingLevelOf,
  paragraphsOf,
  paragraphText,
  type WordDocument,
} from '@/word/model'
import type { SectionSelector } from '../sections'
import { type CaptionRecord, CONTINUED_NUMBER, labelledNumber, scannedParagraphs } from './captions'
import { inlineSegmentMap, type SegmentReason, unsafeReason } from './inline-segments'

/** A place in the text that names a caption or heading by its number. */
export interface MentionRecord {
  readonly blockId: string
  readonly start: number
  readonly end: number
  readonly text: string
  readonly label: string
  readonly number: string
  readonly kind: 'caption' | 'heading'
  /**
   * Where the number itself begins: for "Figure 12" at offset 4, `start` is 4, `numberStart` 11
   * and `end` 13.
   */
  readonly numberStart: number
  /** It is a field already. */
  readonly alreadyField?: true
  /** Why it can't be rewritten. */
  readonly unsafe?: SegmentReason
  /** Further numbers follow, as in "Figures 3 and 4". */
  readonly compound?: true
  /**
   * The mention stands in a caption paragraph, where it is usually the caption's own label and
   * number. Callers drop these.
   */
  readonly insideCaption?: true
  /** The heading that it names has its number typed, so there is none that a field could show. */
  readonly ofTypedNumber?: true
}

export interface HeadingNumber {
  readonly blockId: string
  readonly number: string
  readonly kind: 'heading' | 'numberedItem'
  readonly text: string
}

interface MentionScan {
  readonly within?: SectionSelector
  /**
   * Keeps mentions that are fields already, marked with `alreadyField`; otherwise the scanners
   * leave them out.
   */
  readonly includeResolved?: boolean
}

/**
 * Tested against the text right after a mention. A separator has to be followed by a digit, so "
 * and 4", ", 5" and "-6" match, while " and the table" doesn't.
 */
const FURTHER_NUMBER = /^\s*(?:,\s*(?:and|or)?|and|or|to|through|&|[-\u2010-\u2015~]|[、和与及至到])\s*\d/i

export function scanCaptionMentions(
  document: WordDocument,
  labels: readonly string[],
  captionIds: ReadonlySet<string>,
  { within, includeResolved }: MentionScan = {},
): MentionRecord[] {
  return scannedParagraphs(document, within).flatMap(({ paragraph }) => {
    const text = paragraphText(paragraph)
    // Offsets in this map and in the paragraph text have to agree, since matches found in the text
    // are checked against the map.
    const map = text === '' ? undefined : inlineSegmentMap(paragraph)
    const found = !map
      ? []
      : labels.flatMap((label) =>
          Array.from(
            text.matchAll(new RegExp(`(?<![\\p{L}\\p{N}_])${labelledNumber(label)}(?![\\p{L}\\p{N}_])`, 'gu')),
          ).flatMap(({ 0: match, 1: number, index: start }): MentionRecord[] => {
            const end = start + match.length
            const rest = text.slice(end)
            const reason = unsafeReason(map, start, end)
            // If the number carries on behind the match, the whole mention is dropped rather than
            // recorded with a shortened number.
            if (CONTINUED_NUMBER.test(rest) || (reason === 'field' && !includeResolved)) return []
            return [
              {
                blockId: paragraph.id,
                start,
                end,
                text: match,
                label,
                number: number!,
                kind: 'caption',
                numberStart: end - number!.length,
                ...(reason && (reason === 'field' ? { alreadyField: true } : { unsafe: reason })),
                ...(FURTHER_NUMBER.test(rest) && { compound: true }),
                ...(captionIds.has(paragraph.id) && { insideCaption: true }),
              },
            ]
          }),
        )
    // Hits arrive grouped by label, so they are put back into reading order.
    return found.sort((a, b) => a.start - b.start)
  })
}

/** A label with the number of a heading behind it. */
const labelledHeading = (label: string) => `${labelledNumber(label, '\\d+(?:\\.\\d+)*')}(?![\\p{L}\\p{N}_])`

/** What headings such as "Section 2: Scope" are called in the text, by the paragraph. */
function typedHeadings(document: WordDocument, labels: readonly string[]): ReadonlyMap<string, string> {
  const beginnings = labels.map((label) => new RegExp(`^\\s*${labelledHeading(label)}`, 'u'))
  return new Map(
    paragraphsOf(document).flatMap((paragraph) => {
      // A paragraph counts only if it both begins with a label and number and has a heading level.
      // "Section 2: Scope" is then stored as "Section 2", the form in which mentions are looked up
      // later.
      const text = paragraphText(paragraph)
      const label = beginnings.findIndex((one) => one.test(text))
      if (label < 0 || headingLevelOf(document, paragraph) === undefined) return []
      return [[paragraph.id, `${labels[label]} ${beginnings[label]!.exec(text)![1]}`]]
    }),
  )
}

export function scanHeadingMentions(
  document: WordDocument,
  labels: readonly string[],
  { within, includeResolved }: MentionScan = {},
): MentionRecord[] {
  // Without labels there is nothing to look for, which also spares the walk over all paragraphs.
  if (labels.length === 0) return []
  const typed = typedHeadings(document, labels)
  // Typed headings are gathered from the whole document, so a mention inside `within` is still
  // recognised when its heading stands outside.
  const typedNames = new Set(typed.values())
  return scannedParagraphs(document, within).flatMap(({ paragraph }) => {
    const text = paragraphText(paragraph)
    const map = inlineSegmentMap(paragraph)
    const found = labels.flatMap((label) =>
      Array.from(text.matchAll(new RegExp(`(?<![\\p{L}\\p{N}_])${labelledHeading(label)}`, 'gu'))).flatMap(
        ({ 0: match, 1: number, index: start }): MentionRecord[] => {
          // The label at the beginning of a typed heading is the heading's own name, not a
          // mention. Mentions further on in the same heading still count.
          if (typed.has(paragraph.id) && text.slice(0, start).trim() === '') return []
          const end = start + match.length
          const numberStart = end - number!.length
          // Only the number is checked, not the label as well, because linking a heading mention
          // replaces just the number.
          const reason = unsafeReason(map, numberStart, end)
          if (reason === 'field' && !includeResolved) return []
          return [
            {
              blockId: paragraph.id,
              start,
              end,
              text: match,
              label,
              number: number!,
              kind: 'heading',
              numberStart,
              ...(reason && (reason === 'field' ? { alreadyField: true } : { unsafe: reason })),
              ...(typedNames.has(`${label} ${number}`) && { ofTypedNumber: true }),
            },
          ]
        },
      ),
    )
    return found.sort((a, b) => a.start - b.start)
  })
}

/** Headings and list items that show a number of their own. */
export function headingNumbers(document: WordDocument): HeadingNumber[] {
  return collectReferenceTargets(document).flatMap(({ type: kind, blockId }) => {
    if (kind !== 'heading' && kind !== 'numberedItem') return []
    const paragraph = findParagraph(document, blockId)
    // One closing dot or bracket is removed, so "2.1." gives "2.1" and "3)" gives "3". Markers
    // that aren't plain digits and dots, such as "IV" or "(a)", are left out, since the heading
    // scan only reads numbers of that form.
    const number = (paragraph?.numbering?.marker ?? '').trim().replace(/[.)]$/, '').trim()
    if (!paragraph || !/^\d+(?:\.\d+)*$/.test(number)) return []
    return [{ blockId, number, kind, text: paragraphText(paragraph).slice(0, 120) }]
  })
}

export type Resolution<Target> =
  | { readonly status: 'resolved'; readonly target: Target }
  | { readonly status: 'ambiguous'; readonly candidates: readonly Target[] }
  | { readonly status: 'unresolved' }

function resolutionOf<Target>(candidates: readonly Target[]): Resolution<Target> {
  if (candidates.length > 1) return { status: 'ambiguous', candidates }
  // The index is in range here because the length was just compared with 1.
  return candidates.length === 1 ? { status: 'resolved', target: candidates[0]! } : { status: 'unresolved' }
}

export const resolveCaptionMention = ({ label, number }: MentionRecord, captions: readonly CaptionRecord[]) =>
  resolutionOf(captions.filter((one) => one.label === label && one.currentNumber === number))

/**
 * A typed number leaves the mention unresolved even if some list item shows the same number, which
 * would otherwise be linked by mistake.
 */
export const resolveHeadingMention = ({ number, ofTypedNumber }: MentionRecord, headings: readonly HeadingNumber[]) =>
  resolutionOf(ofTypedNumber ? [] : headings.filter((one) => one.number === number))
