/*
 * Turns the review record of a document into reactive state, and turns changes to rounds, tasks,
 * checks and rules into one document command that writes the record back. Reads go from the
 * editor's snapshot through the parsed record to the chosen round, and from there to its blockers
 * and approval. Writes append an event and replace the record as a whole. Exported copies are made
 * in a second controller, so that their commands don't touch the open document, and are read back
 * from their file before delivery.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import { requestFileDelivery } from '@/core/host'
import { type DocxCommand, findParagraph, paragraphText, type WordDocument } from '@/word/model'
import { createWordEditorController, type WordEditorController } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { describeRevisions } from '../review/revision-texts'
import { hasCopyLoss, hasPendingChanges } from './checked-copy'
import { reviewFingerprint, WORKFLOW_PROPERTY } from './fingerprint'
import { type ReviewFinding, reviewFindings } from './findings'
import { restoreComments } from './kept-comments'
import { buildReviewReport, reviewReportCsv } from './report'
import {
  commentKey,
  type DocxReviewWorkflow,
  isApprovalCurrent,
  readReviewWorkflow,
  type ReviewCheck,
  type ReviewRound,
  type ReviewRules,
  type ReviewTask,
  type RoundBlocker,
  roundBlockers,
  STANDARD_CHECKS,
  taskParagraph,
} from './review-workflow'

export type CommentRetention = 'all' | 'unresolved' | 'none'

/**
 * The id has the form of a task's target: "document", or "paragraph:" or "comment:" followed by a
 * name.
 */
export interface TaskTarget {
  readonly id: string
  readonly label: string
}

export interface DocxReviewRounds {
  /** Nothing when the document's record is broken. */
  readonly reviewWorkflow: ComputedRef<DocxReviewWorkflow | undefined>
  readonly reviewRoundId: Ref<string>
  /** The chosen one, else the newest. */
  readonly reviewRound: ComputedRef<ReviewRound | undefined>
  readonly reviewBlockers: ComputedRef<readonly RoundBlocker[]>
  /** The approval holds for the document and its round as they are. */
  readonly isReviewApproved: ComputedRef<boolean>
  readonly reviewFindings: ComputedRef<readonly ReviewFinding[]>
  readonly reviewTargets: ComputedRef<readonly TaskTarget[]>
  /** These throw what is wrong, in the reader's words. */
  createReviewRound(name: string, owner?: string): void
  addReviewTask(owner: string, target: string, label: string): void
  updateReviewTask(task: ReviewTask): void
  updateReviewCheck(check: ReviewCheck): void
  saveReviewRules(rules: ReviewRules): void
  approveReview(reason: string): Promise<void>
  locateReviewTask(task: ReviewTask): void
  exportReviewReport(format: 'csv' | 'json'): Promise<void>
  /** A copy with all tracked changes accepted. */
  exportCleanCopy(comments: CommentRetention): Promise<void>
  /** A copy with its pending changes; without any, with everything that was changed since the document was opened. */
  exportRedlineCopy(): Promise<void>
  /** The commands of a gesture; in a review, decisions among them are noted in the document. */
  withReviewRecord(commands: readonly DocxCommand[]): readonly DocxCommand[]
}

/**
 * Every comment command counts, whatever it does to the comment, but of the revision commands only
 * accepting and rejecting.
 */
const isDecision = ({ type }: DocxCommand) =>
  type.startsWith('comment.') || type === 'revision.accept' || type === 'revision.reject'

/**
 * The record is one JSON string in a custom property, so a write always replaces all of it.
 * Whoever calls this has to pass on the rounds, rules and events that should stay.
 */
const writeOf = (workflow: DocxReviewWorkflow): DocxCommand => ({
  type: 'document.property.set',
  name: WORKFLOW_PROPERTY,
  value: JSON.stringify(workflow),
  category: 'custom',
  valueType: 'string',
})

export function useDocxReviewRounds(editor: DocxEditorController): DocxReviewRounds {
  const t = (key: TextIn<'docx.reviewWorkflow'>, values?: Readonly<Record<string, unknown>>) =>
    editor.tr(`docx.reviewWorkflow.${key}`, values)
  const current = () => editor.snapshot.value.document
  const actor = () => editor.reviewUser.value.name
  const now = () => new Date().toISOString()
  // Throws the translated text, so whatever a method checks with it has to come before its first
  // write.
  const refuse = (key: TextIn<'docx.reviewWorkflow'>, values?: Readonly<Record<string, unknown>>): never => {
    throw new Error(t(key, values))
  }
  const newEvent = (action: string, details: unknown) => ({
    id: crypto.randomUUID(),
    actor: actor(),
    time: now(),
    action,
    details,
  })

  // A record that can't be parsed or fails its checks becomes undefined here instead of an error.
  // The round is then undefined too, the blockers are "noRound" and the findings are empty.
  const reviewWorkflow = computed(() => {
    const { documentProperties } = editor.snapshot.value.document
    try {
      return readReviewWorkflow({ ...(documentProperties && { documentProperties }) })
    } catch {
      return undefined
    }
  })
  const reviewRoundId = ref('')
  // New rounds are appended, so the last one is the newest. An id that no round has falls back to
  // it, and without rounds the result is undefined.
  const roundOf = ({ rounds }: Pick<DocxReviewWorkflow, 'rounds'>) =>
    rounds.find(({ id }) => id === reviewRoundId.value) ?? rounds.at(-1)
  const reviewRound = computed(() => reviewWorkflow.value && roundOf(reviewWorkflow.value))

  // The one way by which the methods here change the record, apart from the notes that
  // withReviewRecord adds to a gesture.
  function write(
    action: string,
    details: unknown,
    change: (workflow: DocxReviewWorkflow) => Partial<DocxReviewWorkflow>,
  ) {
    // Read anew rather than taken from the computed value, so that a broken record throws here and
    // isn't overwritten by an empty one.
    const workflow = readReviewWorkflow(current())
    const events = [...workflow.events, newEvent(action, details)]
    // The order of the spreads matters: the change replaces only the parts it returns, and events
    // come last, so that no change can drop the history.
    editor.applyChanges([writeOf({ ...workflow, ...change(workflow), events })])
  }
  // Changes the chosen round and leaves the others as they are. Without a round it does nothing
  // and tells nobody.
  function changeRound(action: string, details: object, change: (round: ReviewRound) => ReviewRound) {
    const roundId = reviewRound.value?.id
    if (roundId === undefined) return
    // The round's id goes into the event beside the details, whose own id, where they have one, is
    // that of a task or a check.
    write(action, { roundId, ...details }, ({ rounds }) => ({
      rounds: rounds.map((round) => (round.id === roundId ? change(round) : round)),
    }))
  }
  // Called at the moment of the change, so that the name and time are those of whoever makes it,
  // not those in the object handed in.
  const decided = () => ({ updatedBy: actor(), updatedAt: now() })
  // Both texts must hold more than white space. roundBlockers asks the same of every check, so a
  // check decided without them would keep its round from being approved.
  const needEvidence = ({ evidence, reason }: Pick<ReviewTask, 'evidence' | 'reason'>) =>
    (evidence.trim() && reason.trim()) || refuse('evidenceRequired')

  const deliver = (blob: Blob, suffix: string, extension: string, intent: 'open' | 'export') => {
    // Only the last extension goes: "plan.v2.docx" with the suffix "clean" becomes
    // "plan.v2-clean.docx".
    const name = editor.editorFileName.value.replace(/\.[^.]+$/, '')
    const fileName = `${name}-${suffix}.${extension}`
    return requestFileDelivery({ blob, fileName, intent, isUnsaved: true }).then(() => {})
  }
  /** The document as its file would be read. */
  async function withCopy<Result>(
    work: (copy: WordEditorController, document: WordDocument) => Result | Promise<Result>,
  ): Promise<Result> {
    const documentName = editor.editorFileName.value
    // A controller of its own, filled from a preview of the open document. The work may change it
    // freely, and it is disposed of even when loading or the work fails.
    const copy = createWordEditorController({ documentName })
    copy.setDefaultActor(editor.reviewUser.value)
    try {
      const { document } = await copy.loadView(await editor.controller.preview(), { documentName })
      await copy.ready()
      // The await is needed: without it the copy would be disposed of while asynchronous work
      // still uses it.
      return await work(copy, document)
    } finally {
      copy.dispose()
    }
  }
  // Nothing is loaded or delivered when the confirmation is declined.
  const exportCopy = async (work: Parameters<typeof withCopy<void>>[0]) => {
    if (await editor.confirmOutput('export')) await withCopy(work)
  }
  /** It leaves the house, so it is read again first. */
  async function deliverCopy(copy: WordEditorController, kind: 'clean' | 'redline') {
    // Taken before the file is loaded into the same controller below, since it is what the file is
    // compared with.
    const { document } = copy.getSnapshot()
    const file = await copy.save()
    const { document: written } = await copy.loadView(file, { documentName: editor.editorFileName.value })
    // Has to come before the delivery: a copy that lost something is refused, and no file goes
    // out.
    if (hasCopyLoss(written, document)) refuse('copyLoss')
    await deliver(file, kind, 'docx', 'open')
    const { comments, revisions } = written
    const [threads, replies, changes] = [
      comments.length,
      comments.reduce((count, thread) => count + (thread.replies?.length ?? 0), 0),
      revisions.filter(({ status }) => status === 'pending').length,
    ].map((count) => editor.i18n.value.number(count))
    // The numbers come from the file as it was read again. Two threads with one and three replies
    // give 2 comments and 4 replies; of the revisions only pending ones count.
    editor.showClipboardStatus(t('integrityPassed', { comments: threads, replies, revisions: changes }))
  }

  return {
    reviewWorkflow,
    reviewRoundId,
    reviewRound,
    reviewBlockers: computed(() =>
      reviewRound.value ? roundBlockers(editor.analyzedDocument.value, reviewRound.value) : ['noRound'],
    ),
    isReviewApproved: computed(
      () =>
        reviewRound.value !== undefined &&
        roundBlockers(editor.analyzedDocument.value, reviewRound.value).length === 0 &&
        isApprovalCurrent(editor.analyzedDocument.value, reviewRound.value),
    ),
    reviewFindings: computed(() =>
      reviewWorkflow.value ? reviewFindings(editor.analyzedDocument.value, reviewWorkflow.value.rules) : [],
    ),
    reviewTargets: computed(() => {
      const { document, selection } = editor.snapshot.value
      const paragraph = selection && findParagraph(document, selection.anchor.blockId)
      // Labels stay on one line: runs of white space become one space, and the text is cut to 90
      // characters.
      const short = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, 90)
      return [
        { id: 'document', label: t('wholeDocument') },
        ...(paragraph && paragraphText(paragraph).trim()
          ? [{ id: `paragraph:${paragraph.id}`, label: `${t('thisParagraph')}: ${short(paragraphText(paragraph))}` }]
          : []),
        ...document.comments.map((comment) => ({
          id: `comment:${commentKey(comment)}`,
          label: `${editor.tr('docx.review.comments')}: ${short(comment.text)}`,
        })),
      ]
    }),
    // The default owner is the present user, but only when none is given; an owner of mere spaces
    // is refused.
    createReviewRound(name, owner = actor()) {
      if (!name.trim() || !owner.trim()) refuse('required')
      // Every round starts with all the standard checks, since roundBlockers wants exactly these.
      // The label is translated once and stored, so it stays in the language of whoever created
      // the round.
      const checks = STANDARD_CHECKS.map((id): ReviewCheck => {
        const empty = { evidence: '', reason: '', updatedBy: '', updatedAt: '' }
        return { id, label: t(`check.${id}`), status: 'pending', ...empty }
      })
      const round = {
        id: crypto.randomUUID(),
        name: name.trim(),
        owner: owner.trim(),
        createdAt: now(),
        tasks: [],
        checks,
      }
      write('round.created', { id: round.id, name, owner: round.owner }, ({ rounds }) => ({
        rounds: [...rounds, round],
      }))
      // Chosen only after the write, so that a failed one leaves the former choice. Without this
      // an older round that was chosen before would stay in view.
      reviewRoundId.value = round.id
    },
    addReviewTask(owner, target, label) {
      if (!owner.trim() || !label.trim() || !target) refuse('required')
      // For a paragraph its text, and its name in the file if it has one, are stored with the
      // task. taskParagraph needs them once the counted id no longer points to the same paragraph.
      const id = target.startsWith('paragraph:') ? target.slice('paragraph:'.length) : undefined
      const paragraph = id === undefined ? undefined : findParagraph(current(), id)
      const { sourceParaId: paraId } = paragraph ?? {}
      const task: ReviewTask = {
        id: crypto.randomUUID(),
        owner: owner.trim(),
        target,
        label: label.trim(),
        status: 'pending',
        evidence: '',
        reason: '',
        ...decided(),
        ...(paragraph && { paragraph: { text: paragraphText(paragraph), ...(paraId !== undefined && { paraId }) } }),
      }
      const { owner: by, label: what } = task
      changeRound('task.assigned', { owner: by, target, label: what }, (round) => ({
        ...round,
        tasks: [...round.tasks, task],
      }))
    },
    // Refusals come first and the write last. Responding needs no evidence; confirming and closing
    // do, and confirming is left to the task's owner.
    updateReviewTask(task) {
      const { id, status, evidence, reason, owner, target } = task
      if (status === 'confirmed' || status === 'closed') needEvidence(task)
      if (status === 'confirmed' && owner !== actor()) refuse('assigneeOnly', { owner })
      const comment = current().comments.find((one) => `comment:${commentKey(one)}` === target)
      // A task on a comment can't be closed while that comment is open. If the comment no longer
      // exists, this doesn't stand in the way.
      if (status === 'closed' && comment && !comment.resolved) refuse('resolveFirst')
      // Only status, evidence and reason are taken from the given task. The stored owner, target,
      // label and paragraph stay, and an id that the round doesn't have changes no task.
      changeRound('task.updated', { id, status, evidence, reason }, (round) => ({
        ...round,
        tasks: round.tasks.map((one) => (one.id === id ? { ...one, status, evidence, reason, ...decided() } : one)),
      }))
    },
    updateReviewCheck(check) {
      const { id, status, evidence, reason } = check
      // Setting a check back to pending needs no evidence, while passing and dismissing it both
      // do.
      if (status !== 'pending') needEvidence(check)
      changeRound('check.updated', { id, status, evidence, reason }, (round) => ({
        ...round,
        checks: round.checks.map((one) => (one.id === id ? { ...one, status, evidence, reason, ...decided() } : one)),
      }))
    },
    saveReviewRules: (rules) =>
      write('rules.updated', rules, ({ rounds }) => ({
        rules,
        // What was checked by other rules has to be checked again, and approved again.
        rounds: rounds.map((given): ReviewRound => {
          // This goes through all rounds, not only the chosen one. Evidence and reasons stay, so a
          // passed check becomes pending with its old texts still there to start from.
          const { approval: _, ...round } = given
          return { ...round, checks: round.checks.map((check) => ({ ...check, status: 'pending' })) }
        }),
      })),
    async approveReview(reason) {
      const { value: round } = reviewRound
      if (!round) return
      if (round.owner !== actor()) refuse('ownerOnly', { owner: round.owner })
      // Only the first blocker is told, in the order of roundBlockers: with pending changes and
      // open tasks the message is about the changes.
      const [blocker] = roundBlockers(current(), round)
      if (blocker) refuse(`blocker.${blocker}`)
      if (!reason.trim()) refuse('required')
      const document = current()
      const fingerprint = reviewFingerprint(document)
      // The file may word some things differently, so the document is fingerprinted a second time
      // after a trip through it. isApprovalCurrent accepts either one, and the approval can still
      // hold after the file is opened again.
      const saved = await withCopy((_, written) => reviewFingerprint(written))
      // Making the copy takes time in which somebody may edit. The fingerprints are of the
      // document from before, so an approval is refused if another one has taken its place.
      if (current() !== document) refuse('changedMeanwhile')
      const approval = { actor: actor(), time: now(), fingerprint, savedFingerprint: saved, reason }
      changeRound('round.confirmed', { reason, fingerprint }, (one) => ({ ...one, approval }))
    },
    locateReviewTask(task) {
      // A task on the whole document has no place to go to, so nothing happens for it.
      const { target } = task
      if (target.startsWith('comment:')) {
        const comment = current().comments.find((one) => `comment:${commentKey(one)}` === target)
        // The else is needed for the types: refuse is a constant without a declared type, so
        // TypeScript doesn't see that the code ends with this call.
        if (!comment) refuse('targetMissing')
        else editor.selectComment(comment)
      } else if (target.startsWith('paragraph:')) {
        // Looks by stored name and text too, so the paragraph is found even where its counted id
        // has moved on.
        const paragraph = taskParagraph(current(), task)
        if (!paragraph) refuse('targetMissing')
        else void editor.revealText(paragraph.id, 0, paragraphText(paragraph).length)
      }
    },
    async exportReviewReport(format) {
      const report = buildReviewReport(
        current(),
        describeRevisions(current(), editor.tr),
        editor.snapshot.value.semanticLog,
      )
      const [text, type] =
        format === 'csv'
          ? [reviewReportCsv(report, editor.reviewerName), 'text/csv;charset=utf-8']
          : [JSON.stringify(report, null, 2), 'application/json']
      await deliver(new Blob([text], { type }), 'review', format, 'export')
    },
    exportCleanCopy: (retention) =>
      exportCopy(async (copy, document) => {
        // Chosen from the document before any command runs, as are the comments to keep.
        const gone = goneComments(document, retention)
        const commands: DocxCommand[] = [
          ...gone.map((commentId) => ({ type: 'comment.delete', commentId }) as const),
          ...(hasPendingChanges(document) ? [{ type: 'revision.accept' } as const] : []),
          ...(document.trackChanges ? [{ type: 'tracking.set', enabled: false } as const] : []),
          ...withoutRecord(document),
        ]
        if (commands.length > 0) copy.transact(commands)
        const kept = document.comments.filter(({ id }) => !gone.includes(id))
        // Compares the kept comments with the copy after the commands above, so it has to run
        // after them and before the copy is saved.
        const restoring = restoreComments(kept, document, copy.getDocument())
        if (restoring) copy.execute(restoring)
        await deliverCopy(copy, 'clean')
      }),
    exportRedlineCopy: () =>
      exportCopy(async (copy, document) => {
        // Pending changes already make the copy a redline, and it goes out as it is. Otherwise it
        // is compared with the opened file, and the marks bear the present user's name.
        if (!hasPendingChanges(document)) {
          const { openedFile } = editor.controller
          const author = actor()
          const by = { originalAuthor: author, revisedAuthor: author, marksLocked: true }
          const compared = openedFile && (await copy.compareWith(openedFile, by))
          // Also reached when there is no opened file to compare with: a message appears and
          // nothing is delivered.
          if (!compared?.transaction) return editor.showClipboardStatus(t('nothingChanged'))
          copy.execute({ type: 'tracking.set', enabled: true })
        }
        await deliverCopy(copy, 'redline')
      }),
    // Gives the commands back unchanged when there is no decision among them or no record may be
    // written. Otherwise the record's write is put at their end, to be carried out with them.
    withReviewRecord(commands) {
      const decisions = commands.filter(isDecision)
      if (decisions.length === 0) return commands
      // The document from before the commands, so that a comment about to be deleted can still be
      // quoted.
      const document = current()
      const { value: workflow } = reviewWorkflow
      const isProtected = document.documentProtection?.enforcement === true
      // Under a host's rules nobody changes the document as a whole, to which the record belongs.
      if (!workflow || isProtected || editor.reviewPolicyInForce.value) return commands
      // Even without a round decisions are noted, but only their types, ids, authors and comment
      // keys, with no text.
      const isRunning = workflow.rounds.length > 0
      // The record belongs to the whole document, which others couldn't edit meanwhile.
      if (!isRunning && editor.controller.collaboration.isShared) return commands
      // A command that names a comment counts for that one, any other for the revisions it lists.
      const named = new Set(
        decisions.flatMap((command) => {
          const { commentId, revisionIds = [] } = command as { commentId?: string; revisionIds?: readonly string[] }
          return commentId === undefined ? revisionIds : [commentId]
        }),
      )
      const texts = isRunning ? describeRevisions(document, editor.tr) : new Map<string, string>()
      // Without a review nobody expects that the file keeps what they have deleted.
      const quoted = (text: string) => (isRunning ? { text } : {})
      // A decision about a reply notes the thread it belongs to, since only threads are listed in
      // the document's comments.
      const details = {
        commands: isRunning ? decisions : decisions.map(({ type }) => ({ type })),
        comments: document.comments
          .filter(({ id, replies = [] }) => named.has(id) || replies.some((reply) => named.has(reply.id)))
          .map((comment) => ({ key: commentKey(comment), author: comment.author, ...quoted(comment.text) })),
        revisions: document.revisions
          .filter(({ id }) => named.has(id))
          .map(({ id, type, author }) => ({ id, type, author, ...quoted(texts.get(id) ?? '') })),
      }
      // Deleting a comment and accepting a change in one gesture gives "comment.delete,
      // revision.accept".
      const action = decisions.map(({ type }) => type).join(', ')
      return [...commands, writeOf({ ...workflow, events: [...workflow.events, newEvent(action, details)] })]
    },
  }
}

/** The record of decisions quotes comments and changes, which the copy is to be clean of. */
function withoutRecord(document: WordDocument): readonly DocxCommand[] {
  if (!document.documentProperties?.[WORKFLOW_PROPERTY]) return []
  // Throws on a broken record, which stops the clean copy before anything is delivered.
  const workflow = readReviewWorkflow(document)
  // With rounds the record stays and only its events are emptied; without any the whole property
  // goes, rules included.
  if (workflow.rounds.length > 0) return [writeOf({ ...workflow, events: [] })]
  return [{ type: 'document.property.delete', name: WORKFLOW_PROPERTY }]
}

/**
 * The retention says what stays, this gives what goes: "all" gives no ids, "unresolved" those of
 * resolved comments, "none" every id.
 */
const goneComments = ({ comments }: WordDocument, retention: CommentRetention): string[] =>
  comments
    .filter(({ resolved }) => retention === 'none' || (retention === 'unresolved' && resolved))
    .map(({ id }) => id)
