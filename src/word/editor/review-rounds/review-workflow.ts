import { paragraphsOf, paragraphText, type WordComment, type WordDocument } from '@/word/model'
import { reviewFingerprint, WORKFLOW_PROPERTY } from './fingerprint'

/** Rounds of review, kept in the document itself, so that everybody who works on it has them. */

export const TASK_STATUSES = ['pending', 'responded', 'confirmed', 'closed'] as const
export const CHECK_STATUSES = ['pending', 'passed', 'dismissed'] as const
/** What somebody has to confirm in each round, in this order. */
export const STANDARD_CHECKS = ['content', 'terminology', 'references', 'figures', 'formatting'] as const

interface Decided {
  readonly id: string
  readonly label: string
  readonly evidence: string
  readonly reason: string
  readonly updatedBy: string
  readonly updatedAt: string
}

export interface ReviewTask extends Decided {
  readonly owner: string
  /** "document", or "paragraph:" or "comment:" and the name of one. */
  readonly target: string
  /** The paragraph as it was then: its name in the file and its text find it again. */
  readonly paragraph?: { readonly paraId?: string; readonly text: string }
  readonly status: (typeof TASK_STATUSES)[number]
}

export interface ReviewCheck extends Decided {
  readonly status: (typeof CHECK_STATUSES)[number]
}

export interface ReviewApproval {
  readonly actor: string
  readonly time: string
  /** Of the document that was approved. */
  readonly fingerprint: string
  /** Of the same document read again from its file, where some things are said in other words. */
  readonly savedFingerprint?: string
  readonly reason: string
}

export interface ReviewRound {
  readonly id: string
  readonly name: string
  readonly owner: string
  readonly createdAt: string
  readonly tasks: readonly ReviewTask[]
  readonly checks: readonly ReviewCheck[]
  readonly approval?: ReviewApproval
}

/** Lists and lines of rules, as people write them. */
export interface ReviewRules {
  readonly placeholders: string
  readonly terminology: string
  readonly units: string
  readonly allowedAbbreviations: string
  readonly values: string
}

export interface ReviewEvent {
  readonly id: string
  readonly actor: string
  readonly time: string
  readonly action: string
  readonly details?: unknown
}

export interface DocxReviewWorkflow {
  readonly version: 1
  readonly rounds: readonly ReviewRound[]
  readonly rules: ReviewRules
  /** The oldest first. */
  readonly events: readonly ReviewEvent[]
}

const EMPTY: DocxReviewWorkflow = {
  version: 1,
  rounds: [],
  rules: { placeholders: 'xxx, TODO, TBD', terminology: '', units: '', allowedAbbreviations: '', values: '' },
  events: [],
}

type Loose = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Loose => typeof value === 'object' && value !== null
const hasTexts = (value: unknown, keys: readonly string[]): value is Loose =>
  isRecord(value) && keys.every((key) => typeof value[key] === 'string')
const DECIDED = ['id', 'label', 'evidence', 'reason', 'updatedBy', 'updatedAt']
const isOneOf = (values: readonly string[], value: unknown) => values.includes(value as string)

/** The record of a document, or an empty one. Fails when somebody has broken it. */
export function readReviewWorkflow({
  documentProperties,
}: Pick<WordDocument, 'documentProperties'>): DocxReviewWorkflow {
  const text = documentProperties?.[WORKFLOW_PROPERTY]
  if (text === undefined || text === '') return EMPTY
  const record: unknown = JSON.parse(String(text))
  const check = (isSound: boolean, what: string) => {
    if (!isSound) throw new Error(`Invalid review ${what}`)
  }
  const isWhole =
    isRecord(record) &&
    record.version === 1 &&
    Array.isArray(record.rounds) &&
    Array.isArray(record.events) &&
    isRecord(record.rules)
  check(isWhole, 'workflow data')
  const { rounds, events, rules } = record as { rounds: unknown[]; events: unknown[]; rules: unknown }
  check(hasTexts(rules, Object.keys(EMPTY.rules)), 'rules')
  for (const round of rounds) {
    const isRound =
      hasTexts(round, ['id', 'name', 'owner', 'createdAt']) && Array.isArray(round.tasks) && Array.isArray(round.checks)
    check(isRound, 'round')
    const { tasks, checks, approval } = round as { tasks: unknown[]; checks: unknown[]; approval?: unknown }
    for (const task of tasks) {
      check(hasTexts(task, [...DECIDED, 'owner', 'target']) && isOneOf(TASK_STATUSES, task.status), 'task')
    }
    for (const one of checks) check(hasTexts(one, DECIDED) && isOneOf(CHECK_STATUSES, one.status), 'check')
    check(!approval || hasTexts(approval, ['actor', 'time', 'fingerprint', 'reason']), 'approval')
  }
  for (const event of events) check(hasTexts(event, ['id', 'actor', 'time', 'action']), 'event')
  return record as unknown as DocxReviewWorkflow
}

export const commentKey = ({ durableId, id }: Pick<WordComment, 'durableId' | 'id'>) => durableId ?? id

/** The paragraph of a task. Files without names for their paragraphs count them, so there the text comes first. */
export function taskParagraph(document: WordDocument, { target, paragraph }: Pick<ReviewTask, 'target' | 'paragraph'>) {
  const all = paragraphsOf(document)
  const { paraId, text } = paragraph ?? {}
  if (paraId !== undefined) {
    const named = all.find(({ sourceParaId }) => sourceParaId === paraId)
    if (named) return named
  }
  const counted = all.find(({ id }) => id === target.slice('paragraph:'.length))
  if (text === undefined || (counted && paragraphText(counted) === text)) return counted
  return all.find((one) => paragraphText(one) === text) ?? counted
}

export type RoundBlocker = 'noRound' | 'pendingChanges' | 'openComments' | 'openTasks' | 'openChecks'

/** Why a round can't be approved yet. */
export function roundBlockers(document: WordDocument, { tasks, checks }: ReviewRound): RoundBlocker[] {
  const { comments, revisions } = document
  const isLost = (task: ReviewTask) =>
    task.target.startsWith('paragraph:')
      ? !taskParagraph(document, task)
      : task.target.startsWith('comment:') &&
        !comments.some((comment) => `comment:${commentKey(comment)}` === task.target)
  const isOpen = (task: ReviewTask) => task.status !== 'closed' && (task.status !== 'confirmed' || isLost(task))
  const hasAllChecks =
    checks.length === STANDARD_CHECKS.length && STANDARD_CHECKS.every((id) => checks.some((check) => check.id === id))
  const isUndecided = ({ status, evidence, reason }: ReviewCheck) =>
    status === 'pending' || !evidence.trim() || !reason.trim()
  const found: readonly (readonly [RoundBlocker, boolean])[] = [
    ['pendingChanges', revisions.some(({ status }) => status === 'pending')],
    ['openComments', comments.some(({ resolved, suggestion }) => !resolved || suggestion?.status === 'pending')],
    ['openTasks', tasks.some(isOpen)],
    ['openChecks', !hasAllChecks || checks.some(isUndecided)],
  ]
  return found.flatMap(([blocker, isThere]) => (isThere ? [blocker] : []))
}

export function isApprovalCurrent(document: WordDocument, { approval }: ReviewRound): boolean {
  if (!approval) return false
  const fingerprint = reviewFingerprint(document)
  return fingerprint === approval.fingerprint || fingerprint === approval.savedFingerprint
}
