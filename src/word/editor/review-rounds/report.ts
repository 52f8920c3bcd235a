/*
 * Collects the state of a review in one object and lays it out as a table for spreadsheets.
 * `buildReviewReport` needs the document: it joins comments to the text they stand on, judges
 * approvals and runs the rules. `reviewReportCsv` works from that object alone, plus a lookup for
 * names, so whatever a row needs from the document has to be put into the report first.
 */
import { collectCommentAnchors, type TextRange, type WordDocument } from '@/word/model'
import { reviewFingerprint } from './fingerprint'
import { type ReviewFinding, reviewFindings, reviewParagraphs } from './findings'
import { commentKey, type DocxReviewWorkflow, isApprovalCurrent, readReviewWorkflow } from './review-workflow'

type Comment = WordDocument['comments'][number]
type Revision = WordDocument['revisions'][number]

export interface ReviewReport {
  readonly version: 1
  readonly documentName: string
  readonly exportedAt: string
  readonly fingerprint: string
  readonly workflow: DocxReviewWorkflow
  /** By the id of a round. */
  readonly approvalCurrent: Readonly<Record<string, boolean>>
  readonly comments: readonly (Comment & { readonly originalText: string })[]
  readonly revisions: readonly (Revision & { readonly text: string })[]
  readonly findings: readonly ReviewFinding[]
  /** What was done since the document was last saved. */
  readonly semanticLog: readonly unknown[]
}

/** The text of a range; empty when its paragraphs are gone. */
export function reviewRangeText(document: WordDocument, { anchor, focus }: TextRange): string {
  const paragraphs = reviewParagraphs(document)
  const placeOf = ({ blockId, offset }: TextRange['anchor']) =>
    [paragraphs.findIndex(({ id }) => id === blockId), offset] as const
  const [a, b] = [placeOf(anchor), placeOf(focus)]
  if (a[0] < 0 || b[0] < 0) return ''
  // A range may run backwards, with its focus before its anchor. Both ends are put in document
  // order first, by paragraph and then by offset.
  const [[first, start], [last, end]] = a[0] < b[0] || (a[0] === b[0] && a[1] <= b[1]) ? [a, b] : [b, a]
  // The start cuts only the first paragraph and the end only the last; within a single paragraph
  // both apply. Offsets 7 to 13 of "Second clause" give "clause".
  return paragraphs
    .slice(first, last + 1)
    .map(({ text }, index) => text.slice(index === 0 ? start : 0, first + index === last ? end : undefined))
    .join('\n')
}

/** Everything that was said and decided about a document. `revisionTexts` tells what each tracked change did. */
export function buildReviewReport(
  document: WordDocument,
  revisionTexts: ReadonlyMap<string, string>,
  semanticLog: readonly unknown[] = [],
): ReviewReport {
  // Throws when the stored record is broken, so no report is made that would pass for one without
  // rounds.
  const workflow = readReviewWorkflow(document)
  const anchors = collectCommentAnchors(document.blocks)
  return {
    version: 1,
    documentName: document.metadata.documentName ?? '',
    exportedAt: new Date().toISOString(),
    fingerprint: reviewFingerprint(document),
    workflow,
    approvalCurrent: Object.fromEntries(workflow.rounds.map((round) => [round.id, isApprovalCurrent(document, round)])),
    comments: document.comments.map((comment) => {
      // The range comes from the anchors in the text, not from the comment itself. A comment
      // without an anchor there stays in the report with an empty text.
      const range = anchors.get(comment.id)?.range
      return { ...comment, originalText: range ? reviewRangeText(document, range) : '' }
    }),
    revisions: document.revisions.map((revision) => ({ ...revision, text: revisionTexts.get(revision.id) ?? '' })),
    findings: reviewFindings(document, workflow.rules),
    semanticLog,
  }
}

/**
 * Rows are filled by position, so a column added or moved here must be added or moved in each
 * `push` below.
 */
const COLUMNS = [
  'Kind',
  'ID',
  'Original text',
  'Proposal',
  'Decision/status',
  'Owner/author',
  'Time',
  'Evidence',
  'Reason/discussion',
  'Owner/author ID',
]

/** Texts that a spreadsheet would take for formulas become plain ones. */
const cell = (value: unknown) => {
  const text = value === undefined || value === null ? '' : String(value)
  // The apostrophe goes in even when spaces precede the sign, and also before a plain negative
  // number: -5 becomes '-5. Quotes inside are doubled, and every cell is quoted, so commas and
  // line breaks in a text don't split it.
  return `"${(/^\s*[=+\-@]/.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`
}
const timeOf = (createdAt: number | undefined) => (createdAt === undefined ? '' : new Date(createdAt).toISOString())

export function reviewReportCsv(report: ReviewReport, authorName: (id: string) => string): string {
  // Falls back on the id when no name is known. The last column holds the bare id anyway, as two
  // people may share a name.
  const nameOf = (id = '') => authorName(id) || id
  const { comments, revisions, workflow, approvalCurrent } = report
  const rows: unknown[][] = [COLUMNS]
  for (const comment of comments) {
    const { suggestion, resolved, author, createdAt, originalText, text, replies = [] } = comment
    // The decision on a suggestion outranks the resolved flag, which is used only for comments
    // without such a status.
    const status = suggestion?.status ?? (resolved ? 'resolved' : 'open')
    const proposal = JSON.stringify(suggestion?.operations ?? [])
    const row = ['comment', commentKey(comment), originalText, proposal, status, nameOf(author), timeOf(createdAt)]
    rows.push([...row, ' ', text, author])
    // Replies come right after their comment, as no column is set aside to name it.
    for (const reply of replies) {
      const state = reply.resolved ? 'resolved' : 'open'
      const said = ['reply', commentKey(reply), '', '', state, nameOf(reply.author), timeOf(reply.createdAt)]
      rows.push([...said, '', reply.text, reply.author])
    }
  }
  for (const { id, text, type, status, author, date } of revisions) {
    rows.push(['revision', id, text, type, status, nameOf(author), date, '', '', author])
  }
  for (const { id, name, tasks, checks, approval } of workflow.rounds) {
    // People in the workflow's records are written as stored, without `nameOf`, so both owner
    // columns hold the same value.
    for (const one of tasks) {
      rows.push([
        'task',
        one.id,
        one.label,
        '',
        one.status,
        one.owner,
        one.updatedAt,
        one.evidence,
        one.reason,
        one.owner,
      ])
    }
    for (const one of checks) {
      // A check has no owner; whoever updated it last stands in both columns.
      const { updatedBy } = one
      rows.push([
        'check',
        one.id,
        one.label,
        '',
        one.status,
        updatedBy,
        one.updatedAt,
        one.evidence,
        one.reason,
        updatedBy,
      ])
    }
    // An outdated approval is kept and marked as stale, so the table still shows who approved and
    // when.
    if (approval) {
      const { actor, time, reason } = approval
      rows.push(['approval', id, name, '', approvalCurrent[id] ? 'current' : 'stale', actor, time, '', reason, actor])
    }
  }
  for (const { id, details, action, actor, time } of workflow.events) {
    rows.push(['decision', id, JSON.stringify(details), '', action, actor, time, '', '', actor])
  }
  // The byte order mark lets spreadsheet programs recognise UTF-8; without it, some misread
  // letters outside ASCII.
  return `\uFEFF${rows.map((row) => row.map(cell).join(',')).join('\r\n')}`
}
