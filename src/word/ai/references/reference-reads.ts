/*
 * Answers read-only questions about captions, mentions, citation markers and the overall state of
 * references. Each reader scans the document afresh, trims the records to plain data and returns
 * them with the document's revision. The three list readers share one paging helper, while the
 * audit returns totals with a few samples instead. Mentions are gathered and resolved in one
 * function, so the list and the audit judge them alike.
 */
import { collectBookmarkTargets, type FieldIssue, type WordDocument } from '@/word/model'
import type { SectionSelector } from '../sections'
import { captionNumberWarnings, type CaptionRecord, readLabels, scanCaptions } from './captions'
import { scanCitationMarkers } from './citation-markers'
import {
  headingNumbers,
  type MentionRecord,
  type Resolution,
  resolveCaptionMention,
  resolveHeadingMention,
  scanCaptionMentions,
  scanHeadingMentions,
} from './mentions'

type Fields = Readonly<Record<string, unknown>>

export interface ReferenceRequest {
  readonly labels?: readonly string[]
  readonly headingLabels?: readonly string[]
  readonly within?: SectionSelector
  readonly includeResolved?: boolean
  readonly from?: number
  readonly limit?: number
}

function pageOf(items: readonly unknown[], { from = 0, limit = 50 }: ReferenceRequest) {
  const shown = items.slice(from, from + limit)
  // With 120 items, `from` 50 and `limit` 50, the next page begins at 100 and `nextFrom` says so.
  // On the last page, or when `from` lies past the end, `nextFrom` is absent, which tells the
  // caller to stop.
  const next = from + shown.length
  return {
    total: items.length,
    from,
    returned: shown.length,
    ...(next < items.length && { nextFrom: next }),
    items: shown,
  }
}

function recordOf(caption: CaptionRecord): Fields {
  // The paragraph node is dropped, so that a reader gets the caption's data without the document
  // content behind it.
  const { paragraph: _, ...record } = caption
  return record
}

export function readCaptions(document: WordDocument, request: ReferenceRequest): Fields {
  const labels = readLabels(document, request.labels)
  const captions = scanCaptions(document, labels, request.within)
  const count = (list: readonly CaptionRecord[], kind: CaptionRecord['kind']) =>
    list.filter((one) => one.kind === kind).length
  return {
    revision: document.revision,
    labels: labels.map((label) => {
      // These figures cover all captions found in the scope, not just those on the page returned.
      const own = captions.filter((one) => one.label === label)
      const [sequence, plainText] = [count(own, 'sequence'), count(own, 'plainText')]
      return { label, total: own.length, sequence, plainText, warnings: captionNumberWarnings(own) }
    }),
    ...pageOf(captions.map(recordOf), request),
  }
}

type MentionItem = Fields &
  Pick<MentionRecord, 'compound' | 'unsafe'> & { readonly resolution: { readonly status: string } }

function describeMention(
  mention: MentionRecord,
  resolution: Resolution<{ readonly blockId: string; readonly kind: string }>,
): MentionItem {
  // Removes fields that serve only scanning and linking. What stays are the place, text, label,
  // number and kind, together with the flags that a reader can act on.
  const { numberStart: _, insideCaption: __, ofTypedNumber: ___, ...item } = mention
  if (resolution.status === 'resolved') {
    // The target is cut down to its id and kind, as captions and headings carry different further
    // fields. The cast is needed because the item type promises no more than a status.
    const { blockId, kind } = resolution.target
    return { ...item, resolution: { status: 'resolved', target: { blockId, kind } } as MentionItem['resolution'] }
  }
  if (resolution.status === 'unresolved') return { ...item, resolution }
  // At most five candidates are named, by block id alone.
  const candidates = resolution.candidates.slice(0, 5).map(({ blockId }) => blockId)
  return { ...item, resolution: { status: 'ambiguous', candidates } as MentionItem['resolution'] }
}

function collectMentions(
  document: WordDocument,
  labels: readonly string[],
  { headingLabels = [], within, includeResolved }: ReferenceRequest,
): MentionItem[] {
  const scope = { ...(within && { within }), ...(includeResolved && { includeResolved }) }
  // Captions are scanned without `within`, so a mention inside the scope can resolve to a caption
  // outside it.
  const captions = scanCaptions(document, labels)
  const inText = scanCaptionMentions(document, labels, new Set(captions.map(({ blockId }) => blockId)), scope)
  const ofHeadings = scanHeadingMentions(document, headingLabels, scope)
  // Heading numbers are collected only when there is a mention to compare them with.
  const headings = ofHeadings.length > 0 ? headingNumbers(document) : []
  // Caption mentions come first and heading mentions after them, so the list is not in document
  // order as a whole. Page offsets count through this joined list.
  return [
    ...inText
      .filter(({ insideCaption }) => !insideCaption)
      .map((mention) => describeMention(mention, resolveCaptionMention(mention, captions))),
    ...ofHeadings.map((mention) => describeMention(mention, resolveHeadingMention(mention, headings))),
  ]
}

export function readMentions(document: WordDocument, request: ReferenceRequest): Fields {
  const labels = readLabels(document, request.labels)
  const { headingLabels } = request
  return {
    revision: document.revision,
    labels,
    ...(headingLabels?.length && { headingLabels }),
    ...pageOf(collectMentions(document, labels, request), request),
  }
}

export function readCitationMarkers(document: WordDocument, request: ReferenceRequest): Fields {
  // A document without a citation library reports 0 sources and no style.
  const { citationLibrary: library } = document
  return {
    revision: document.revision,
    library: { sources: library?.sources.length ?? 0, ...(library?.styleId && { styleId: library.styleId }) },
    ...pageOf(scanCitationMarkers(document, request), request),
  }
}

function countBy(names: readonly string[]): Readonly<Record<string, number>> {
  const counts: Record<string, number> = {}
  for (const name of names) counts[name] = (counts[name] ?? 0) + 1
  return counts
}

const SAMPLES = 10
const LONGEST_SAMPLE = 80

/** How sound the document's references are, in figures and examples. */
export function auditReferences(
  document: WordDocument,
  request: ReferenceRequest,
  fieldIssues: readonly FieldIssue[],
): Fields {
  const labels = readLabels(document, request.labels)
  // The caption figures respect `within`, whereas mentions in the same scope are still resolved
  // against captions everywhere.
  const captions = scanCaptions(document, labels, request.within)
  // Dropping this flag keeps mentions that are fields already out of the audit, so the figures
  // describe typed mentions only.
  const { includeResolved: _, ...scope } = request
  const mentions = collectMentions(document, labels, scope)
  const withStatus = (status: string) => mentions.filter(({ resolution }) => resolution.status === status).length
  // Bookmarks beginning with `_Ref` are the kind that Word creates for cross-references. One with
  // no dependencies has nothing left pointing to it. This looks at the whole document, whatever
  // `within` says.
  const orphans = collectBookmarkTargets(document)
    .filter(({ name, dependencies }) => name.startsWith('_Ref') && dependencies.length === 0)
    .map(({ name }) => name)
  // Totals count everything found, while samples stop at ten entries. Unresolved mentions are
  // counted but appear among the samples only if they are compound. Field issues come from the
  // caller as they are and aren't narrowed by `within` here.
  return {
    revision: document.revision,
    labels,
    fields: {
      issues: fieldIssues.length,
      byKind: countBy(fieldIssues.map(({ kind }) => kind)),
      samples: fieldIssues
        .slice(0, SAMPLES)
        .map(({ fieldId, blockId, fieldType, kind, currentText, expectedText }) => ({
          fieldId,
          blockId,
          fieldType,
          kind,
          currentText: currentText.slice(0, LONGEST_SAMPLE),
          ...(expectedText !== undefined && { expectedText: expectedText.slice(0, LONGEST_SAMPLE) }),
        })),
    },
    captions: {
      total: captions.length,
      plainText: captions.filter(({ kind }) => kind === 'plainText').length,
      byIssue: countBy(captions.flatMap(({ issues }) => issues)),
      warnings: labels.flatMap((label) => captionNumberWarnings(captions.filter((one) => one.label === label))),
    },
    mentions: {
      total: mentions.length,
      resolved: withStatus('resolved'),
      ambiguous: withStatus('ambiguous'),
      unresolved: withStatus('unresolved'),
      compound: mentions.filter(({ compound }) => compound).length,
      unsafe: mentions.filter(({ unsafe }) => unsafe).length,
      samples: mentions
        .filter(({ resolution, compound }) => resolution.status !== 'unresolved' || compound)
        .slice(0, SAMPLES),
    },
    orphanBookmarks: { total: orphans.length, names: orphans.slice(0, SAMPLES) },
  }
}
