/*
 * Decides what a reader may do with a selection, from a host's list of ranges over zones,
 * paragraphs or parts of a paragraph. An untyped policy is first validated and copied, then its
 * zones are turned into the paragraphs that they cover, and only then can a selection be judged.
 * After an edit the ranges are rebased, so that they keep to the same text. Policies are not
 * changed in place: each step returns a new one, or the one given when it has nothing to do.
 */
import type { WordBlock } from '../records/block'
import type { DocxCommand } from '../commands'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import type { TextRange } from '../records/position'
import { paragraphText } from '../text/text'
import { findParagraph, paragraphsOf } from '../text/walk'
import { canonicalZoneId } from './zone-id'

/** What a host lets somebody do with a part of a document; each level includes the ones before it. */
export type ReviewAccess = 'comment' | 'resolve' | 'suggest' | 'edit'

/**
 * The numbers matter only by their order; the keys also serve as the list of known levels in
 * validation.
 */
const RANKS: Readonly<Record<ReviewAccess, number>> = { comment: 0, resolve: 1, suggest: 2, edit: 3 }

export interface ReviewTextRange {
  readonly blockId: string
  readonly start: number
  readonly end: number
}

export interface ReviewRange {
  readonly id: string
  readonly access: ReviewAccess
  /** A zone of the document, in place of paragraphs. */
  readonly zoneId?: string
  readonly blockIds?: readonly string[]
  /** Part of the one paragraph that is named. */
  readonly textRange?: ReviewTextRange
}

/** Whatever no range covers may only be read. */
export interface ReviewPolicy {
  /**
   * Several ranges may name the same paragraph, and their rights are then taken together.
   */
  readonly ranges: readonly ReviewRange[]
  readonly commentDeletion: 'reject' | 'allow'
}

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null

/**
 * Reads a policy from unknown input and throws at the first error. The result holds only known
 * fields in fresh objects, so later changes to the input don't reach it.
 */
export function validateReviewPolicy(value: unknown): ReviewPolicy {
  if (!isRecord(value) || !Array.isArray(value.ranges)) throw invalid('A review policy requires a ranges array.')
  const known = new Set<string>()
  const ranges = value.ranges.map((range: unknown): ReviewRange => {
    if (!isRecord(range) || !isText(range.id)) throw invalid('Every review range requires an id.')
    if (known.has(range.id)) throw invalid(`Duplicate review range id: ${range.id}`)
    known.add(range.id)
    return readRange(range, range.id)
  })
  // The default stands in only for a missing value; null is refused below.
  const { commentDeletion = 'reject' } = value
  if (commentDeletion !== 'reject' && commentDeletion !== 'allow') {
    throw invalid(`Unknown commentDeletion policy: ${String(commentDeletion)}`)
  }
  return { ranges, commentDeletion }
}

function readRange(range: Readonly<Record<string, unknown>>, id: string): ReviewRange {
  const { access, zoneId, blockIds, textRange } = range
  // Only own keys count, so a name such as "toString", which objects inherit, isn't taken for a
  // level.
  if (typeof access !== 'string' || !Object.hasOwn(RANKS, access)) {
    throw invalid(`Review range ${id} has an unknown access: ${String(access)}`)
  }
  const common = { id, access: access as ReviewAccess }
  if (access === 'resolve' && textRange !== undefined) {
    throw invalid(`Review range ${id} resolves tracked changes; it takes no text range.`)
  }
  if (zoneId !== undefined) {
    if (blockIds !== undefined || textRange !== undefined) {
      throw invalid(`Review range ${id} names a zone; it takes no block ids or text range.`)
    }
    // The id is stored in canonical form, since zones are later looked up by that form.
    return { ...common, zoneId: canonicalZoneId(zoneId) }
  }
  // An empty list passes and covers nothing.
  if (!Array.isArray(blockIds) || !blockIds.every(isText)) {
    throw invalid(`Review range ${id} requires a zone id or paragraph block ids.`)
  }
  if (textRange === undefined) return { ...common, blockIds: [...blockIds] }
  // Anything but an object yields undefined fields, which the checks below refuse.
  const { blockId, start, end } = isRecord(textRange) ? textRange : {}
  // Start and end may be equal, which leaves room for a caret only. Whether the end lies within
  // the text isn't checked here, as no document is at hand.
  const isSound =
    blockIds.length === 1 &&
    blockIds[0] === blockId &&
    Number.isSafeInteger(start) &&
    Number.isSafeInteger(end) &&
    (start as number) >= 0 &&
    (start as number) <= (end as number)
  if (!isSound) throw invalid('A text range requires valid offsets in one paragraph.')
  return { ...common, blockIds: [...blockIds], textRange: { blockId, start, end } as ReviewTextRange }
}

/** The policy with the paragraphs that its zones cover now. */
export function resolveReviewZones(policy: ReviewPolicy, { zones = [] }: Pick<WordDocument, 'zones'>): ReviewPolicy {
  if (policy.ranges.every(({ zoneId }) => zoneId === undefined)) return policy
  const byId = new Map(zones.map((zone) => [canonicalZoneId(zone.id), zone]))
  // A zone that the document lacks covers no paragraphs, so its range grants nothing. `zoneId`
  // stays, so the policy can be resolved again when zones change.
  const ranges = policy.ranges.map((range) =>
    range.zoneId === undefined ? range : { ...range, blockIds: byId.get(range.zoneId)?.blockIds ?? [] },
  )
  return { ...policy, ranges }
}

export interface ReviewSelectionAccess {
  readonly edit: boolean
  /** Accept and reject tracked changes. */
  readonly resolve: boolean
  readonly comment: boolean
  /**
   * The selected paragraphs that stand in the way of a comment, or the ends of a selection that
   * couldn't be placed.
   */
  readonly commentDeniedBlockIds: readonly string[]
}

const denied = (...blockIds: readonly string[]): ReviewSelectionAccess => ({
  edit: false,
  resolve: false,
  comment: false,
  commentDeniedBlockIds: [...new Set(blockIds)],
})

/** What a policy with resolved zones allows for a selection. */
export function reviewAccessForRange(
  blocks: readonly WordBlock[],
  { anchor, focus }: TextRange,
  { ranges }: ReviewPolicy,
): ReviewSelectionAccess {
  // Paragraphs in one flat list, so that the index of each can be compared as its place.
  const paragraphs = paragraphsOf({ blocks })
  const placeOf = (blockId: string) => paragraphs.findIndex((paragraph) => paragraph.id === blockId)
  const ends = [anchor, focus].map((position) => ({ place: placeOf(position.blockId), offset: position.offset }))
  if (ends.some(({ place }) => place < 0)) return denied(anchor.blockId, focus.blockId)
  // A selection made backwards has its focus first; sorting by place and then by offset makes both
  // directions alike.
  const [start, end] = ends.sort((a, b) => a.place - b.place || a.offset - b.offset) as [
    (typeof ends)[0],
    (typeof ends)[0],
  ]
  // An offset outside the text denies everything for its paragraph instead of being clamped.
  for (const { place, offset } of [start, end]) {
    const paragraph = paragraphs[place]!
    if (Number.isSafeInteger(offset) && offset >= 0 && offset <= paragraphText(paragraph).length) continue
    return denied(paragraph.id)
  }
  const isSingle = start.place === end.place
  // Each paragraph is judged for its own part of the selection. From offset 4 in the first to
  // offset 2 in the third, the parts are 4 to the end, the whole second one, and 0 to 2.
  const selected = paragraphs.slice(start.place, end.place + 1).map((paragraph, index) => {
    const from = index === 0 ? start.offset : 0
    const to = start.place + index === end.place ? end.offset : paragraphText(paragraph).length
    const own = ranges.filter(({ blockIds }) => blockIds?.includes(paragraph.id))
    const whole = (...levels: readonly ReviewAccess[]) =>
      own.some(({ access, textRange }) => levels.includes(access) && !textRange)
    const covers = ({ textRange }: ReviewRange) => textRange && textRange.start <= from && to <= textRange.end
    // Part of a paragraph is enough only if the selection stays within that paragraph and one
    // single range holds it all. A longer selection includes ends of paragraphs, which need ranges
    // without a text range.
    const writable = (...levels: readonly ReviewAccess[]) =>
      whole(...levels) || (isSingle && own.some((range) => levels.includes(range.access) && covers(range)))
    // A paragraph with a resolve range and no edit or suggest range takes no comments, even if a
    // comment range names it too.
    const onlyResolves = whole('resolve') && !own.some(({ access }) => access === 'edit' || access === 'suggest')
    return {
      id: paragraph.id,
      edit: writable('edit', 'suggest'),
      onlySuggests: whole('suggest') && !own.some(({ access }) => access === 'edit'),
      resolve: writable('edit') || whole('resolve', 'edit'),
      comment: !onlyResolves && (own.some(({ textRange }) => !textRange) || isCovered(own, from, to)),
    }
  })
  const commentDeniedBlockIds = selected.filter(({ comment }) => !comment).map(({ id }) => id)
  // One paragraph that refuses is enough to refuse the whole selection. A suggest range over a
  // whole paragraph without any edit range also rules out resolving, even beside a resolve range.
  return {
    edit: selected.every(({ edit }) => edit),
    resolve: selected.every(({ resolve, onlySuggests }) => resolve && !onlySuggests),
    comment: commentDeniedBlockIds.length === 0,
    commentDeniedBlockIds,
  }
}

/** Whether text ranges cover a span together, without a gap. */
function isCovered(ranges: readonly ReviewRange[], from: number, to: number): boolean {
  // Sorted by start, the ranges can be joined in one pass. For the span 2 to 7, the ranges 0–4 and
  // 4–9 reach 4 and then 9, which covers it; with 5–9 as the second one, the gap after 4 ends the
  // search.
  const parts = ranges.flatMap(({ textRange }) => (textRange ? [textRange] : [])).sort((a, b) => a.start - b.start)
  let reached: number | undefined
  for (const { start, end } of parts) {
    const at: number = reached ?? from
    if (end < at) continue
    if (start > at) break
    reached = Math.max(at, end)
    if (reached >= to) return true
  }
  return false
}

/**
 * The two ends that a command works on: a caret counts as both, and a command with neither field
 * gives undefined.
 */
const places = ({ at, range }: { readonly at?: TextRange['anchor']; readonly range?: TextRange }) =>
  at ? [at, at] : range ? [range.anchor, range.focus] : undefined

/** The policy after an edit: parts of paragraphs move with the text, and new paragraphs belong to the ones before them. */
export function rebaseReviewRanges(
  before: WordDocument,
  after: WordDocument,
  policy: ReviewPolicy,
  commands: readonly DocxCommand[] = [],
): ReviewPolicy {
  // The same array of blocks means that no text has changed.
  if (before.blocks === after.blocks) return policy
  const added = newParagraphs(before, after)
  const ranges = policy.ranges.map((range) => {
    const { textRange, blockIds } = range
    if (!textRange && blockIds) {
      const own = new Set(blockIds)
      // New paragraphs take over the rights of the older one before them, so splitting a paragraph
      // doesn't leave its second half read-only.
      const more = added.filter(({ from }) => own.has(from)).map(({ id }) => id)
      return more.length > 0 ? { ...range, blockIds: [...blockIds, ...more] } : range
    }
    const blockId = textRange?.blockId ?? ''
    const [old, now] = [findParagraph(before, blockId), findParagraph(after, blockId)]
    const [from, to] = [old && paragraphText(old), now && paragraphText(now)]
    // A range whose paragraph is gone, or whose text is the same, stays as it is.
    if (!textRange || from === undefined || to === undefined || from === to) return range
    const { start, end, growth } = changedPart(from, to, blockId, commands)
    // The first writable range that holds the start of the change takes in the new text. Both
    // borders count, so typing at the very end of a range extends it.
    const edited = policy.ranges.find(
      (one) =>
        (one.access === 'edit' || one.access === 'suggest') &&
        one.textRange?.blockId === blockId &&
        one.textRange.start <= start &&
        start <= one.textRange.end,
    )
    // Ranges behind the change move by the growth. If three characters are typed at 6, an edit
    // range 2–6 becomes 2–9 and a range 6–10 becomes 9–13.
    const follows = end <= textRange.start || start === textRange.start
    if (edited !== range && !follows) return range
    const moved = edited === range ? textRange.start : textRange.start + growth
    // The end can't fall before the start: an edit range 2–4 that loses the text from 2 to 7
    // becomes the empty range 2–2.
    return {
      ...range,
      textRange: { ...textRange, start: moved, end: Math.max(moved, textRange.end + growth) },
    }
  })
  return { ...policy, ranges }
}

/** Paragraphs that weren't there, each with the older one before it. */
function newParagraphs(before: WordDocument, after: WordDocument) {
  const known = new Set(paragraphsOf(before).map(({ id }) => id))
  const added: { readonly id: string; readonly from: string }[] = []
  let from: string | undefined
  for (const { id } of paragraphsOf(after)) {
    // New paragraphs in a row all refer to the same older one; those before the first older one
    // belong to nobody and are left out.
    if (known.has(id)) from = id
    else if (from !== undefined) added.push({ id, from })
  }
  return added
}

/** The part of the old text that an edit replaced. A command on the same paragraph says it best. */
function changedPart(from: string, to: string, blockId: string, commands: readonly DocxCommand[]) {
  const growth = to.length - from.length
  // The texts alone can't tell where in "aa" another "a" was typed, but the position in the
  // command can.
  const command = commands.find((one) => one.type.startsWith('text.') && places(one as never)?.[0]!.blockId === blockId)
  if (command) {
    const offsets = places(command as never)!.map(({ offset }) => offset)
    const start = Math.min(...offsets)
    // At least as much old text was replaced as the paragraph has shrunk by. A caret at 5 with a
    // growth of -2 gives 5 to 7, whereas a selection 2–5 replaced by one character keeps its own
    // end of 5.
    return { start, end: Math.max(start - growth, ...offsets), growth }
  }
  let start = 0
  while (start < from.length && start < to.length && from[start] === to[start]) start++
  let tail = 0
  // Without this limit the common start and the common end could overlap. From "aa" to "aaa" the
  // start is 2 and nothing is left for the tail, so the change is an insertion at 2.
  const most = Math.min(from.length, to.length) - start
  while (tail < most && from[from.length - 1 - tail] === to[to.length - 1 - tail]) tail++
  // From "abcd" to "aXd" this gives 1 to 3 with a growth of -1.
  return { start, end: from.length - tail, growth }
}

/** Whether an access level is enough for another one. */
export const grantsAccess = (access: ReviewAccess, needed: ReviewAccess): boolean => RANKS[access] >= RANKS[needed]
