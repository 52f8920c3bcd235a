/*
 * Applies a batch of commands to a document snapshot and gives back a new snapshot, or the old one
 * with an error in the receipt when something fails. The commands share one DocumentEdit and one
 * IdSource and run in order, each leaving an intent from which it can be replayed. After the last,
 * what depends on the text is brought up to date: stacking, form sums, captions, note order, list
 * labels. The body is compared with the old one again after a step that changed it. The author's
 * name and the revision number come last.
 */
import { KernelFailure, kernelErrorRecord } from '@/kernels/frame'
import { isEqual } from '@/schema'
import {
  type DocxCommand,
  type ParagraphBlock,
  recordAuthorName,
  stableStringify,
  type WordBlock,
  type WordSelection,
  walkBlocks,
} from '@/word/model'
import type { ExecutedIntent, ExecuteMembers, ExecutionReceipt } from '@/word/session/model'
import { commandHandlers } from '../commands'
import { holdsBoxes, labelBlocks, ListSheet } from '../lists/labels'
import { labelSideTexts, type SideTexts } from '../lists/side-labels'
import type { ParagraphIds } from '../read/context'
import { noteAnswers } from './answered-prompts'
import type { Snapshot } from './block-list'
import type { BlockPlaces } from './block-store'
import { updateCaptionNumbers } from './caption-numbers'
import { type BodyDifference, compareBodies } from './difference'
import { DocumentEdit, type EditSettings } from './document-edit'
import { updateFormSums } from './form-sums'
import { IdSource } from './ids'
import { inOrderOfMarks, noteMarks } from './note-marks'
import { dropLostRecords } from './references'
import { setSections } from './section-breaks'
import { dropLostSideChanges } from './side-changes'
import { stackNewObjects } from './stacking'

/** What the instance remembers between transactions. */
export interface EditingState {
  readonly snapshot: Snapshot
  readonly places: BlockPlaces
  readonly paragraphIds: ParagraphIds
  /** The number last used for a new id. */
  readonly sequence: number
  /**
   * Used when the members of a transaction name no site of their own.
   */
  readonly siteId?: string
  readonly selection: WordSelection | null
  readonly mediaSize?: EditSettings['mediaSize']
  readonly readChunk?: EditSettings['readChunk']
  readonly readPart?: EditSettings['readPart']
}

export interface TransactionResult {
  readonly snapshot: Snapshot
  readonly body: BodyDifference
  readonly receipt: ExecutionReceipt
  /**
   * One for each command, and one more behind it for a command derived from it, so positions here
   * can run ahead of those in the list of commands. Empty after a refusal.
   */
  readonly intents: readonly ExecutedIntent[]
  readonly paragraphIds?: readonly string[]
  /**
   * To be carried into the next state, so that later ids go on from here. A refusal gives back the
   * number it started with.
   */
  readonly sequence: number
  readonly isRefused: boolean
}

/** Runs commands in order on a document, all or none. The document itself isn't changed. */
export function runTransaction(
  state: EditingState,
  members: ExecuteMembers,
  /** Leaves the labels of lists for later. */
  defersLabels = false,
): TransactionResult {
  const { snapshot: before, places, paragraphIds } = state
  const { timestamp = Date.now() } = members
  // Starts from the larger of the two numbers, so 12 in the state and 9 in the members go on from
  // 12. The callback reads `edit`, which is declared only afterwards, so the source must not call
  // it while it is being constructed.
  const ids = new IdSource(
    Math.max(state.sequence, members.sequence ?? 0),
    members.siteId ?? state.siteId,
    paragraphIds,
    members.paragraphIds,
    (id) => edit.get('contentControls').some((control) => control.id === id),
  )
  const edit = new DocumentEdit(before, places, ids, {
    actor: members.actor ?? 'Editor User',
    ...(members.actorName !== undefined && { actorName: members.actorName }),
    ...(members.initials !== undefined && { initials: members.initials }),
    timestamp,
    date: members.date ?? new Date(timestamp).toISOString(),
    ...(state.mediaSize && { mediaSize: state.mediaSize }),
    ...(state.readChunk && { readChunk: state.readChunk }),
    ...(state.readPart && { readPart: state.readPart }),
    respectsLocks: !members.remote && !members.acceptedReplay && !members.loadTime && !members.ignoreContentLocks,
  })
  edit.selection = members.selection ?? null
  const intents: ExecutedIntent[] = []
  try {
    // Inside the try, so that a forbidden assignment comes back as a refusal like a failing
    // command, and before the loop, so that no command has run by then.
    checkAssignment(members)
    for (const [index, command] of members.commands.entries()) {
      intents.push(...runCommand(edit, command, members, index))
    }
    const body = finish(edit, before, defersLabels)
    // Has to follow the commands and the finishing steps, because it tells by the snapshot whether
    // anything changed at all.
    nameActor(edit, before, members)
    const { rekeyed } = edit
    // When ids were exchanged, the revision stays at its base even though the snapshot is a new
    // one.
    const snapshot = withRevision(edit.snapshot, before, rekeyed ? { ...members, keepRevision: true } : members)
    const receipt: ExecutionReceipt = {
      selection: edit.selection,
      affectedIds: [...edit.affected],
      blockIds: body.blocks.map((block) => block.id),
      ...(rekeyed && { rekeyed: Object.fromEntries(rekeyed) }),
    }
    return { snapshot, body, receipt, intents, ...left(ids), sequence: ids.counter, isRefused: false }
  } catch (error) {
    const receipt: ExecutionReceipt = {
      error: kernelErrorRecord(error),
      selection: members.selection ?? null,
      affectedIds: [],
    }
    // Comparing the old blocks with themselves gives a refusal a difference of the same shape as a
    // success has, with nothing in it.
    const body = compareBodies(before.blocks, before.blocks)
    return { snapshot: before, body, receipt, intents: [], sequence: state.sequence, isRefused: true }
  }
}

/** Changes and comments bear their author's id. What people read is the name that the document keeps beside it. */
function nameActor(edit: DocumentEdit, before: Snapshot, { actor, actorName, timestamp, loadTime }: ExecuteMembers) {
  // Without a change nothing is recorded, as the name alone would otherwise make a new snapshot
  // and raise the revision.
  if (!actor || !actorName || loadTime || edit.snapshot === before) return
  const identities = edit.get('authorIdentities') ?? []
  edit.set('authorIdentities', recordAuthorName(identities, actor, actorName, timestamp))
}

/** Other identifiers come from the service that all participants share, never together with an edit. */
function checkAssignment({ commands, remote }: ExecuteMembers): void {
  if (!commands.some((command) => command.type === 'paragraph.assignParaIds')) return
  // The assignment must be the only command: together with a text edit it is refused, even when it
  // comes from another participant.
  if (remote && commands.length === 1) return
  throw new KernelFailure('InvalidArgument', 'Only another participant can assign identifiers, by a single command.')
}

const left = (ids: IdSource) => (ids.unused ? { paragraphIds: ids.unused } : {})

/**
 * Runs one command through its handler and gives its intent. A handler may return a further
 * command, which then runs at once and adds a second intent.
 */
function runCommand(
  edit: DocumentEdit,
  command: DocxCommand,
  members: ExecuteMembers,
  index: number,
): ExecutedIntent[] {
  const handler = commandHandlers[command.type]
  if (!handler) throw new KernelFailure('NotSupported', `Unsupported command type: ${command.type}`)
  // Intents are matched to commands by position. On a replay this one supplies the ids and the
  // tracking of the first run; for a new command it is undefined.
  const recorded = members.intents?.[index]
  edit.ids.begin(recorded)
  // The recorded choice comes before the document's present setting, so a replay is tracked as the
  // first run was, even if tracking has been switched since. While loading, nothing is tracked.
  const isTracked = !members.loadTime && (recorded?.tracked ?? edit.get('trackChanges'))
  edit.begin(isTracked, recorded?.revisionProvenance)
  const derived = (handler as (edit: DocumentEdit, command: DocxCommand) => DocxCommand | void)(edit, command)
  const provenance = recorded?.revisionProvenance
  const intent: ExecutedIntent = {
    ...edit.ids.finish(),
    tracked: edit.isTracked,
    ...(provenance && { revisionProvenance: provenance }),
  }
  // Replaying an insertion with a comment runs the comment's own record after it.
  if (!derived || recorded?.idSequence) return [intent]
  // The derived command gets members of its own, with tracking off whatever the document says and
  // with no recorded ids, so it draws new ones.
  const [followed] = runCommand(edit, derived, { commands: [derived], intents: [{ tracked: false }] }, 0)
  return [intent, { ...followed, derivedFromParagraphInsert: true, command: derived }]
}

/** Brings what follows from the text into agreement with it, and tells what has changed. */
function finish(edit: DocumentEdit, before: Snapshot, defersLabels: boolean): BodyDifference {
  // The steps below depend on their order. Each works on the blocks that the one before left, and
  // `body` must be compared anew whenever one reports a change, or the next would look at outdated
  // blocks. Those that make up new values are skipped while restoring, since the blocks that come
  // back already hold theirs.
  edit.takeBackLines()
  let body = compareBodies(before.blocks, edit.blocks.list)
  if (!edit.isRestoring && stackNewObjects(edit.blocks, body)) body = compareBodies(before.blocks, edit.blocks.list)
  dropLostRecords(edit, body, before.units)
  dropLostSideChanges(edit, before.units)
  if (!edit.isRestoring && noteAnswers(edit, body, before.units.contentControls)) {
    body = compareBodies(before.blocks, edit.blocks.list)
  }
  if (!edit.isRestoring && updateFormSums(edit, body)) body = compareBodies(before.blocks, edit.blocks.list)
  if (!edit.isRestoring && updateCaptionNumbers(edit, before, body)) {
    body = compareBodies(before.blocks, edit.blocks.list)
  }
  // Comes before the side texts are labelled, so that lists in the notes are counted in the notes'
  // new order.
  orderNotes(edit, before, body)
  if (labelBesideText(edit, before)) body = compareBodies(before.blocks, edit.blocks.list)
  // Labels of the body come last because the steps above may still replace blocks. Deferring them
  // leaves out only this part; side texts have been counted by now.
  if (defersLabels || !needsNewLabels(edit, before, body)) return body
  const { blocks } = edit.blocks
  const labelled = labelBlocks(blocks, edit.get('numberingDefinitions'), edit.get('styles'))
  // The same array back means that no label changed, so the blocks aren't replaced and the
  // difference found above still holds.
  if (labelled === blocks) return body
  edit.blocks.replaceAll(labelled)
  return compareBodies(before.blocks, edit.blocks.list)
}

/** Notes follow the order of their marks, as other programs write them. Those of opened files wait for a change of it. */
function orderNotes(edit: DocumentEdit, before: Snapshot, { blocks, before: old, hasNewOrder }: BodyDifference): void {
  const kinds = (['footnotes', 'endnotes'] as const).filter((kind) => edit.get(kind).length > 1)
  const order = (some: readonly WordBlock[]) => noteMarks(some).map(({ noteId }) => noteId)
  // Looks at the changed blocks first, which is cheap. Typing in a paragraph with the marks of
  // notes 3 and 4 gives the same two ids before and after, and the notes stay as they are.
  if (kinds.length === 0 || (!hasNewOrder && isEqual(order(old), order(blocks)))) return
  const marks = noteMarks(edit.blocks.blocks)
  // Blocks may have moved without any mark passing another, so the order in the whole body
  // decides. If it is the same, even notes that were out of order in an opened file stay so.
  const isSame = isEqual(order(before.blocks.flat), order(edit.blocks.blocks))
  if (!isSame) for (const kind of kinds) edit.set(kind, inOrderOfMarks(edit.get(kind), marks))
}

/** Counts the lists of headers, footers and notes anew. True when breaks in the body have other sections now. */
function labelBesideText(edit: DocumentEdit, { units }: Snapshot): boolean {
  const keys = ['sections', 'footnotes', 'endnotes', 'numberingDefinitions', 'styles'] as const
  // Compared by identity: a unit that was not set anew is still the same object, and then the
  // lists beside the text need no counting.
  if (keys.every((key) => edit.get(key) === units[key])) return false
  const texts: SideTexts = {
    sections: edit.get('sections'),
    footnotes: edit.get('footnotes'),
    endnotes: edit.get('endnotes'),
  }
  const lists = new ListSheet(edit.get('numberingDefinitions'), edit.get('styles'))
  const { sections, footnotes, endnotes } = labelSideTexts(texts, lists)
  if (footnotes !== texts.footnotes) edit.set('footnotes', footnotes)
  if (endnotes !== texts.endnotes) edit.set('endnotes', endnotes)
  // New sections have to be written into the body's breaks too, which is why only this case asks
  // the caller to compare the body again.
  if (sections === texts.sections) return false
  setSections(edit, sections)
  return true
}

/**
 * Tells whether counting the whole body again can change a label, so that plain typing doesn't pay
 * for it. New definitions or styles can affect paragraphs outside the difference, so they settle
 * it at once.
 */
function needsNewLabels(edit: DocumentEdit, before: Snapshot, body: BodyDifference): boolean {
  const definitions = edit.get('numberingDefinitions')
  const styles = edit.get('styles')
  if (definitions !== before.units.numberingDefinitions || styles !== before.units.styles) return true
  if (body.blocks.length === 0 && !body.hasNewOrder) return false
  const lists = new ListSheet(definitions, styles)
  // Blocks that only changed places count anew, too.
  const compared = body.hasNewOrder ? body.span : [body.before, body.blocks]
  const [old, next] = compared.map((blocks) => listBindings(lists, blocks)) as [string[], string[]]
  // Blocks that come back have the labels of another time.
  if (edit.isRestoring && next.length > 0) return true
  // The order counts as well: with the bindings a, b before and b, a after, the lengths agree but
  // the first pair differs.
  return old.length !== next.length || old.some((binding, index) => binding !== next[index])
}

/** What counts for lists: which paragraphs belong to one, in order. */
function listBindings(lists: ListSheet, blocks: readonly WordBlock[]): string[] {
  const bindings: string[] = []
  const visit = (block: WordBlock) => {
    if (block.type === 'paragraph') {
      for (const node of block.children) {
        // Paragraphs in text boxes can belong to lists too. They are noted before the paragraph
        // that holds the box, in the old blocks as in the new.
        if (holdsBoxes(node)) for (const { textBlocks = [] } of node.elements) walkBlocks(textBlocks, visit)
      }
    }
    const binding = block.type === 'paragraph' ? lists.binding(block) : undefined
    if (binding) {
      const { definition, level } = binding
      const { numbering, __paragraphMarkFormat: format } = block as ParagraphBlock
      // A refused change of an opened document gives a paragraph back without its label.
      const label = numbering ? 'labelled' : ''
      // Whatever can alter a label or its look must be in this string. Moving a paragraph from
      // level 0 to 1 changes it, whereas typing in the paragraph does not. The format is written
      // with stable keys, so that their order makes no difference.
      bindings.push(`${block.id} ${definition.id} ${level.level} ${label} ${stableStringify(format)}`)
    }
    // Has a label but no list any more. Noting it makes the lists differ when a paragraph has just
    // left its list, so that the old label is looked at again.
    if (!binding && block.type === 'paragraph' && block.numbering) bindings.push(block.id)
  }
  walkBlocks(blocks, visit)
  return bindings
}

function withRevision(snapshot: Snapshot, before: Snapshot, members: ExecuteMembers): Snapshot {
  // With a base of 7, a change gives 8, while a load, a kept revision or an unchanged snapshot
  // gives 7. A base in the members replaces the document's own number in either case.
  const base = members.baseRevision ?? before.units.revision
  const isChanged = snapshot !== before && !members.keepRevision && !members.loadTime
  return snapshot.withRevision(isChanged ? base + 1 : base)
}
