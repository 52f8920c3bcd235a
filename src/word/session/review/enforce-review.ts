/*
 * Decides whether a change stays within a review policy by comparing the document before and after
 * it, and throws on the first breach. Members of the document are compared first, then the body,
 * then the comments. The commands say only what kind of change it is, such as deciding on
 * revisions or deleting comments; where it took place is read from the two documents. Parts with
 * the same reference on both sides count as unchanged, so a document edited in place would pass
 * unseen.
 */
import {
  collectCommentAnchors,
  type DocxCommand,
  grantsAccess,
  type InlineNode,
  isZoneBookmarkName,
  paragraphText,
  type ParagraphBlock,
  paragraphsOf,
  rebaseReviewRanges,
  resolveReviewZones,
  reviewAccessForRange,
  type ReviewAccess,
  type ReviewPolicy,
  type ReviewRange,
  stableStringify,
  type TableBlock,
  walkBlocks,
  type WordComment,
  type WordDocument,
  WordEditorError,
} from '@/word/model'

export interface ReviewedChange {
  readonly before: WordDocument
  readonly after: WordDocument
  readonly commands: readonly DocxCommand[]
  /** Some of it isn't recorded as a tracked change. */
  readonly untracked: boolean
  /** A step of undoing or redoing, which only brings back what was allowed before. */
  readonly isHistory?: boolean
}

/** What a change may make different at all. Styles, sections, settings and the like belong to nobody's range. */
const FREE: ReadonlySet<string> = new Set([
  'blocks',
  'comments',
  'commentPeople',
  'revisions',
  'revision',
  'trackChanges',
  'metadata',
  'contentControls',
  'zones',
  'authorIdentities',
])

/**
 * Only builds the error, so callers must throw it themselves.
 */
const refuse = (message: string, details: Readonly<Record<string, unknown>>) =>
  new WordEditorError('PermissionDenied', message, { reason: 'reviewPolicy', ...details })

const isSame = (a: unknown, b: unknown) => a === b || stableStringify(a) === stableStringify(b)

/** Only the hidden bookmarks that tell where zones are. */
export const areZoneMarks = (commands: readonly DocxCommand[]): boolean =>
  commands.every(
    (command) =>
      (command.type === 'bookmark.add' || command.type === 'bookmark.delete') && isZoneBookmarkName(command.name),
  )

/** Refuses a change that goes beyond what the policy grants. Gives what the transaction keeps of the check. */
export function enforceReviewPolicy(policy: ReviewPolicy, change: ReviewedChange): Readonly<Record<string, unknown>> {
  const { before, after } = change
  // Keys come from both sides, so a member that was added or dropped is compared with undefined
  // and noticed too.
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof WordDocument>) {
    if (FREE.has(key) || isSame(before[key], after[key])) continue
    throw refuse('Controlled review allows no change of the document as a whole.', { member: key })
  }
  // Zones are resolved in the document before the change, so a change can't widen the ranges that
  // it is judged by.
  const resolved = resolveReviewZones(policy, before)
  const { ranges } = resolved
  checkBody(ranges, change)
  checkComments(resolved, change)
  return { ranges: ranges.length }
}

/** Accepting and rejecting take the mark away from text that somebody else has written. */
const decides = (commands: readonly DocxCommand[]) =>
  commands.some(({ type }) => type === 'revision.accept' || type === 'revision.reject')

function checkBody(ranges: readonly ReviewRange[], { before, after, commands, untracked, isHistory }: ReviewedChange) {
  if (before.blocks === after.blocks) return
  // One accept or reject among the commands makes the whole change need 'resolve', even if the
  // rest is tracked. Undo and redo need no more than 'suggest', though they record nothing as
  // tracked.
  const needed: ReviewAccess = decides(commands) ? 'resolve' : untracked && !isHistory ? 'edit' : 'suggest'
  const grants = (range: ReviewRange) =>
    // Whoever may only resolve can't write, and whoever only suggests decides nothing.
    needed === 'resolve' ? range.access === 'resolve' || range.access === 'edit' : grantsAccess(range.access, needed)
  const fail = (blockIds: readonly string[]) =>
    refuse('Controlled review doesn’t allow this change here.', { blockIds, access: needed })

  const [old, now] = [paragraphsOf(before), paragraphsOf(after)]
  const [oldById, nowById] = [byId(old), byId(now)]
  // True only if a single range both names the paragraph without limiting it to a stretch of text
  // and grants the needed access.
  const wholeFor = (id: string) =>
    ranges.some((range) => range.blockIds?.includes(id) && !range.textRange && grants(range))
  for (const paragraph of old) {
    const next = nowById.get(paragraph.id)
    if (next === paragraph) continue
    // A range over part of the text is not enough to remove a paragraph.
    if (!next) {
      if (!wholeFor(paragraph.id)) throw fail([paragraph.id])
      continue
    }
    if (contentSignature(paragraph) === contentSignature(next) || wholeFor(paragraph.id)) continue
    const part = changedSpan(paragraphText(paragraph), paragraphText(next))
    // The span is measured in the old text, as the ranges are, and must fit into one range: two
    // adjoining ranges don't add up. Paragraph properties belong to no stretch of text, so they
    // must stay as they were.
    const isInside = ranges.some(
      ({ textRange, ...range }) =>
        textRange?.blockId === paragraph.id &&
        grants(range) &&
        textRange.start <= part.start &&
        part.end <= textRange.end &&
        propertiesOf(paragraph) === propertiesOf(next),
    )
    if (!isInside) throw fail([paragraph.id])
  }
  for (const [index, paragraph] of now.entries()) {
    if (oldById.has(paragraph.id)) continue
    // New paragraphs belong to those that they come from.
    const neighbours = [
      now.slice(0, index).findLast(({ id }) => oldById.has(id)),
      now.slice(index).find(({ id }) => oldById.has(id)),
    ]
    // One neighbour is enough. If no old paragraph is left on either side, the new one is refused.
    if (!neighbours.some((one) => one && wholeFor(one.id))) throw fail([paragraph.id])
  }
  const kept = now.filter(({ id }) => oldById.has(id)).map(({ id }) => id)
  const order = old.filter(({ id }) => nowById.has(id)).map(({ id }) => id)
  // Both lists hold just the surviving paragraphs, so additions and removals don't shift them.
  // Going from A B C to B A C leaves A and B at other positions, and both must be wholly granted.
  const moved = kept.filter((id, index) => id !== order[index])
  if (moved.some((id) => !wholeFor(id))) throw fail(moved)
  checkTables(before, after, wholeFor, fail)
}

const byId = (paragraphs: readonly ParagraphBlock[]) => new Map(paragraphs.map((one) => [one.id, one]))

/** A table's own set-up is for whoever may write in all of it. */
function checkTables(
  before: WordDocument,
  after: WordDocument,
  wholeFor: (id: string) => boolean,
  fail: (blockIds: readonly string[]) => WordEditorError,
): void {
  const tablesOf = ({ blocks }: WordDocument) => {
    const tables = new Map<string, TableBlock>()
    walkBlocks(blocks, (block) => void (block.type === 'table' && tables.set(block.id, block)))
    return tables
  }
  const [old, now] = [tablesOf(before), tablesOf(after)]
  for (const [id, table] of old) {
    const next = now.get(id)
    // A table that is gone counts as changed, and access is then asked for the paragraphs that it
    // held before.
    if (next === table || (next && tableSignature(next) === tableSignature(table))) continue
    if (!paragraphsOf({ blocks: [table] }).every((paragraph) => wholeFor(paragraph.id))) throw fail([id])
  }
}

/**
 * Each cell's content is reduced to its number of blocks. Rewording a cell leaves the signature
 * alone, but splitting its one paragraph into two changes it.
 */
const tableSignature = (table: TableBlock): string =>
  stableStringify({
    ...table,
    rows: table.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.length })),
    })),
  })

function propertiesOf(paragraph: ParagraphBlock): string {
  const { id: _, children: __, ...properties } = paragraph
  return stableStringify(properties)
}

/** What a paragraph says, however its text is split into runs and whatever comments and ends of moves stand in it. */
function contentSignature(paragraph: ParagraphBlock): string {
  const tokens: (string | { text: string; readonly format: string })[] = []
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const isPlace = node.type === 'inlineGroup' && node.sourceType === 'moveRange'
      // Visiting the children without adding a token lets text on both sides of such a wrapper
      // join up as one run.
      if (node.type === 'commentAnchor' || isPlace) visit(node.children)
      else if (node.type === 'text') {
        const format = stableStringify(node.format)
        const last = tokens.at(-1)
        // Neighbouring runs of equal format become one token, so "ab" and "c" give the same as
        // "abc". Empty runs leave no token.
        if (typeof last === 'object' && last.format === format) last.text += node.text
        else if (node.text) tokens.push({ text: node.text, format })
      } else {
        const { id: _, children, ...own } = node as InlineNode & { readonly children?: readonly InlineNode[] }
        const token = stableStringify(own)
        if (!children) tokens.push(token)
        else {
          // A container that directly follows one with the same properties continues it: dropping
          // the closing token turns two groups holding "a" and "b" into one holding "ab".
          if (tokens.at(-1) === `/${token}`) tokens.pop()
          else tokens.push(token)
          visit(children)
          tokens.push(`/${token}`)
        }
      }
    }
  }
  visit(paragraph.children)
  return stableStringify([propertiesOf(paragraph), tokens])
}

function changedSpan(from: string, to: string): { readonly start: number; readonly end: number } {
  let start = 0
  while (start < from.length && start < to.length && from[start] === to[start]) start++
  let tail = 0
  // Keeps the common end from overlapping the common start. From "ab" to "aab" the start is 1 and
  // the tail stops at 1, giving the empty span 1 to 1; without the limit the tail would reach 2
  // and the span would end before it starts.
  const most = Math.min(from.length, to.length) - start
  while (tail < most && from[from.length - 1 - tail] === to[to.length - 1 - tail]) tail++
  return { start, end: from.length - tail }
}

/** Comments may be made, answered and changed where a range covers all of their text. */
function checkComments(policy: ReviewPolicy, { before, after, commands, isHistory }: ReviewedChange): void {
  if (before.comments === after.comments) return
  const checkIn = (document: WordDocument, inForce: ReviewPolicy) => {
    const places = collectCommentAnchors(document.blocks)
    return ({ id }: WordComment) => {
      // A comment with no place in the text is refused, since no range can cover it.
      const range = places.get(id)?.range
      const { comment, commentDeniedBlockIds: blockIds } = range
        ? reviewAccessForRange(document.blocks, range, inForce)
        : { comment: false, commentDeniedBlockIds: [] }
      if (!comment) throw refuse('Controlled review doesn’t allow comments here.', { blockIds, commentId: id })
    }
  }
  const checkKnown = checkIn(before, policy)
  const now = new Map(after.comments.map((thread) => [thread.id, thread]))
  const deletes = commands.some(({ type }) => type === 'comment.delete' || type === 'comment.deleteAll')
  const known = new Set<string>()
  for (const thread of before.comments) {
    known.add(thread.id)
    const next = now.get(thread.id)
    if (!next && deletes && !isHistory) {
      // This setting wins over the ranges: not even someone who may comment on the text can delete
      // the thread.
      if (policy.commentDeletion === 'reject') {
        throw refuse('Controlled review keeps all comments.', { commentId: thread.id })
      }
      checkKnown(thread)
    }
    if (next && !isSame(next, thread)) checkKnown(thread)
  }
  const added = after.comments.filter(({ id }) => !known.has(id))
  // New comments stand in the new text, where offsets may have shifted, so the ranges are carried
  // over to it before the check.
  if (added.length > 0) added.forEach(checkIn(after, rebaseReviewRanges(before, after, policy, commands)))
}
