/*
 * Carries a call of AI write commands from decoded ids to a receipt. Resource and zone commands
 * leave early on paths of their own; the others are planned or expanded, stamped with identities,
 * checked by the guards and committed through a single `transact`. Planning, blame for failures
 * and the look at people's writing places all use dry transactions, which need the same actor and
 * base revision as the real one. `origins` runs beside the expanded commands throughout, so that
 * an error can be traced to the caller's command.
 */
import { type AiCommandInput, type AiExecuteOptions, type AiWriteReceipt, personWritingConflict } from '@/core/ai'
import { isEqual } from '@/schema'
import {
  type DocxCommand,
  findInlineNode,
  paragraphsOf,
  paragraphText,
  type WordBlock,
  type WordDocument,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import { canWriteOn, type TransactionOptions, type WordEditorController, type WordTransaction } from '../../session'
import { invalid, placeError, refusal, wordAiError } from '../errors'
import type { IdCodec } from '../handles/id-handles'
import type { HostResourceCommands } from '../host/resource-commands'
import type { SemanticPlan, SemanticPlanner } from '../semantic-plan'
import type { ContentControlIdentities } from '../identities/identity-policy'
import type { ZoneCommandService } from '../zones/zone-service'
import { validateEquationInput } from './equation-input'
import { expandSemanticWrites, type PlanDocument } from './expand-commands'
import { guardGeneratedListsAndDrawings, guardLockedControls } from './guards'
import { guardHiddenText, guardHistoryStep, maskHiddenText, withoutHiddenText } from './hidden-text'
import { assertNamesAreKnown, assertStylesAreKnown, withDocumentColors } from './known-names'
import { receiptOf } from './receipt'

export interface WritePorts {
  readonly controller: WordEditorController
  readonly handles: IdCodec
  readonly planners: Readonly<Record<string, SemanticPlanner>>
  readonly resources: HostResourceCommands
  readonly zones: ZoneCommandService
  readonly identities: ContentControlIdentities
  /** Writes page numbers into the generated lists that a call made anew, and names them. */
  readonly renewLists: (before: WordDocument, commands: readonly AiCommandInput[]) => Promise<readonly string[]>
  /** Where a person is writing now. */
  readonly personWrites: () => WordPosition | undefined
  /** Likewise the others in a shared document. */
  readonly othersWrite: () => readonly WordPosition[]
  /** What a state of the document says where a person has a text open beside the body. */
  readonly personHolds: (document: WordDocument) => unknown
  /** UTF-16 units that one call may bring. */
  readonly maxInsertedTextLength: number
  /** Hears of the transaction that the commands make, or would make. */
  readonly onTransaction: (transaction: WordTransaction) => void
}

type Fields = Readonly<Record<string, unknown>>

const USUAL_ACTOR = 'ai.assistant'
/** By which people see who has commented and changed. */
const USUAL_NAME = 'AI Assistant'

/**
 * A bound identity decides the actor, and `actorId` may then only repeat it. Without one, an empty
 * or non-string `actorId` falls back to the usual actor instead of failing.
 */
export function executionActorId({ executionIdentity, actorId }: AiExecuteOptions): string {
  if (!executionIdentity) return typeof actorId === 'string' && actorId ? actorId : USUAL_ACTOR
  const own: unknown = executionIdentity.actorId
  if (typeof own !== 'string' || own.trim() === '') {
    throw invalid('executionIdentity.actorId must be a non-empty string.')
  }
  if (actorId !== undefined && actorId !== own) throw invalid('actorId conflicts with the bound executionIdentity.')
  return own
}

const lengthOf = (blocks: readonly WordBlock[]) =>
  paragraphsOf({ blocks }).reduce((sum, paragraph) => sum + paragraphText(paragraph).length, 0)

/**
 * Measures commands after their expansion. For models it counts the text of their paragraphs, not
 * the size of their structure.
 */
function insertedLength(command: DocxCommand): number {
  if (command.type === 'text.insert' || command.type === 'comment.replaceAnchoredContent') return command.text.length
  if (command.type === 'table.setModel') return lengthOf([command.model])
  if (command.type === 'page.setModel' || command.type === 'template.instantiate') {
    return lengthOf((command.model as Pick<WordDocument, 'blocks'>).blocks)
  }
  if (command.type !== 'text.insertRich') return 0
  return command.paragraphs.flatMap(({ runs }) => runs).reduce((sum, { text }) => sum + text.length, 0)
}

/** Equations that hold foreign markup would lose it. */
function assertEquationIsOpen(document: WordDocument, command: DocxCommand): void {
  // Passes when the equation isn't found, leaving that failure to the transaction.
  if (command.type !== 'math.replace' && command.type !== 'math.edit') return
  const node = findInlineNode(document, command.mathId)?.node
  if (node?.type !== 'math' || node.compatibility?.level !== 'opaque') return
  const message =
    'AI cannot modify an equation containing opaque Office Math. Replace it manually after reviewing the compatibility warning.'
  throw refusal('PermissionDenied', message)
}

/** What an inserted document lost on its way, such as a picture that its file doesn't hold. */
const missingContent = ({ commands }: WordTransaction): readonly string[] =>
  commands.flatMap((command) =>
    command.type === 'document.insert' ? (command.document?.metadata.importWarnings ?? []) : [],
  )

/**
 * Runs the write commands of one call as one transaction, or none of them. A failure names the command that it came
 * from.
 */
export async function executeWrites(
  ports: WritePorts,
  input: readonly AiCommandInput[],
  options: AiExecuteOptions,
): Promise<AiWriteReceipt> {
  const { controller, handles, planners, resources, identities } = ports
  // Collected from the raw input, because decoding needs to know which ids the caller made up.
  const authored = handles.collectAuthoredIds(input)
  const commands = withDocumentColors(handles.decode(input, authored))
  const [first] = commands as readonly [AiCommandInput]
  // The state that everything is measured against: the plan, the guards, the revision check and
  // the receipt.
  const before = controller.getDocument()
  const actorId = executionActorId(options)
  // The display name goes only with the usual actor; any other id is passed without one.
  const transaction: TransactionOptions = {
    source: 'ai',
    actorId,
    ...(actorId === USUAL_ACTOR && { actorName: USUAL_NAME }),
    baseRevision: options.baseRevision as number,
  }
  const isDryRun = options['dryRun'] === true
  // Ids the caller made up are reserved only on the way out, so a call that throws reserves none
  // of them. The receipt and the extras are encoded here, which turns document ids back into the
  // caller's handles.
  const finish = (receipt: AiWriteReceipt, more: Fields = {}) => {
    for (const id of authored) handles.reserveAuthoredId(id)
    return { ...handles.encode(receipt), ...handles.encode(more) }
  }

  const effectsOf = (done: WordTransaction | undefined, insertedIds: ReadonlySet<string> = new Set()) => {
    const resourceEffects = identities.resourceEffects(before, done, insertedIds, transaction)
    return resourceEffects ? { resourceEffects } : {}
  }

  if (resources.isResourceCommand(first.type)) {
    if (isDryRun) {
      const message =
        'Host-resolved resource commands do not support preview because resolving them can perform external I/O.'
      throw refusal('NotSupported', message)
    }
    // Falls back to the command itself when no stored tag comes back, whereas `prepare` drops such
    // a command.
    const { commands: stamped, insertedIds } = identities.stampContentControlIdentities([
      identities.withStoredTag(first) ?? first,
    ])
    const done = await resources.run(stamped[0]!, transaction)
    if (done) ports.onTransaction(done)
    const warnings = missingContent(done)
    return finish(receiptOf(before, controller.getDocument(), done), {
      ...effectsOf(done, insertedIds),
      ...(warnings.length > 0 && { warnings }),
    })
  }
  if (first.type === 'zones.set') {
    const { done, zoneConfiguration } = await ports.zones.set(first, transaction)
    const receipt = done ? receiptOf(before, controller.getDocument(), done) : { revision: before.revision, noop: true }
    return finish(receipt, { zoneConfiguration })
  }
  if (commands.length > 1 && commands.some(({ type }) => type === 'history.undo' || type === 'history.redo')) {
    throw invalid('Undo and redo must be executed as single-action transactions.')
  }
  assertStylesAreKnown(before, commands)
  const planner = planners[first.type]
  // Runs up to twice, on the masked copy and on the real document, so it must depend only on its
  // arguments and change nothing. A planner's commands all stem from the first command, hence
  // origin 0; expansion gives an origin for each, such as [0, 0, 1] when the first of two commands
  // becomes two.
  const prepare = async (document: WordDocument, planOn: PlanDocument) => {
    const plan: SemanticPlan | undefined = planner && (await planner(document, first))
    const { flags, notes, ...expanded } = plan
      ? { commands: plan.commands, origins: plan.commands.map(() => 0), flags: [], notes: [] }
      : expandSemanticWrites(document, commands, planOn)
    const resolved = expanded.commands.flatMap((command, index) => {
      const origin = expanded.origins[index]!
      try {
        const complete = identities.withStoredTag(command)
        // A dropped command takes its origin with it, which keeps the two aligned.
        return complete ? [{ command: complete, origin }] : []
      } catch (error) {
        throw placeError(error, origin)
      }
    })
    return { plan, flags, notes, resolved }
  }
  if (first.type === 'history.undo' || first.type === 'history.redo') {
    guardHistoryStep(controller, first.type === 'history.undo' ? 'undo' : 'redo', transaction)
  }
  const masked = maskHiddenText(before)
  // Comes first, so that failures can't quote what is hidden.
  const rehearsed =
    masked &&
    (await prepare(masked, (planned) => controller.rehearse(masked, planned, transaction)).catch((error: unknown) => {
      throw withoutHiddenText(error)
    }))
  const { plan, flags, notes, resolved } = await prepare(before, (planned, from) =>
    planDocument(controller, planned, from, transaction),
  )
  // Planning awaits, so the document may have moved on meanwhile. From here to `transact` nothing
  // awaits, and it has to stay that way, or the guards would judge a state that is no longer
  // current.
  if (controller.getRevision() !== before.revision) {
    throw refusal('RevisionConflict', 'The document changed while the write was planned. Re-read it and retry.')
  }
  const origins = resolved.map(({ origin }) => origin)
  // Stamping has to return one command for each it gets, in the same order, because `origins` is
  // matched to `actions` by index from here on.
  const { commands: actions, insertedIds } = identities.stampContentControlIdentities(
    resolved.map(({ command }) => command),
  )
  const semantic = plan && { type: first.type, actionCount: actions.length, ...plan.result }
  // Nothing to do is a success: the receipt names the unchanged revision, and no transaction is
  // made.
  if (actions.length === 0) {
    return finish({ revision: before.revision, noop: true }, { ...effectsOf(undefined), ...(semantic && { semantic }) })
  }
  guardGeneratedListsAndDrawings(before, actions, origins)
  guardLockedControls(before, actions, origins)
  assertNamesAreKnown(controller, actions, origins)
  for (const [index, action] of actions.entries()) {
    try {
      validateEquationInput(action)
      assertEquationIsOpen(before, action)
    } catch (error) {
      throw placeError(error, origins[index])
    }
  }
  // The limit holds for the call as a whole: two insertions of 600 units fail a limit of 1000
  // together, though each would pass alone.
  const length = actions.reduce((sum, action) => sum + insertedLength(action), 0)
  if (length > ports.maxInsertedTextLength) {
    const details = { limit: ports.maxInsertedTextLength, received: length }
    throw refusal('LimitExceeded', 'AI inserted text exceeds the configured transaction limit.', details)
  }
  // Gives the guard two outcomes to work with, the real commands on the real document and the
  // rehearsed ones on the masked copy. Both are functions, so neither transaction runs until the
  // guard asks. History steps have had a check of their own above.
  if (masked && !first.type.startsWith('history.')) {
    const tried = rehearsed!.resolved.map(({ command }) => command)
    guardHiddenText(
      before,
      () => planDocument(controller, actions, origins, transaction),
      () => (tried.length > 0 ? controller.rehearse(masked, tried, transaction) : masked),
    )
  }
  // A dry run writes nothing and can't disturb anyone, so it leaves these at undefined or empty
  // and skips the check.
  const place = isDryRun ? undefined : ports.personWrites()
  const held = isDryRun ? undefined : ports.personHolds(before)
  const places = isDryRun ? [] : [...(place ? [place] : []), ...ports.othersWrite()]
  // The extra planning is paid for only while somebody is writing. It yields the document as it
  // would become, which is compared with `before` at each writing place and, for a text held open,
  // by value.
  if (places.length > 0 || held) {
    const planned = planDocument(controller, actions, origins, transaction)
    if (places.some((one) => !canWriteOn(one, before, planned))) throw personWritingConflict(wordAiError)
    if (held && !isEqual(held, ports.personHolds(planned))) throw personWritingConflict(wordAiError, { isOpen: true })
  }
  let done
  try {
    // `isBesideTyping` is set only for the person's own place; the places of others count for the
    // conflict check alone.
    done = controller.transact(actions, {
      ...transaction,
      ...(isDryRun && { dryRun: true }),
      ...(place && { isBesideTyping: true }),
    })
  } catch (error) {
    throw placeError(error, failedCommand(controller, actions, origins, transaction, error))
  }
  if (done) ports.onTransaction(done)
  // Whatever it would have changed, a dry run reports the old revision and a noop; its transaction
  // has reached the caller through `onTransaction`.
  if (isDryRun) return { revision: before.revision, noop: true }
  // Read before the lists are renewed, as that can change the document again. The receipt gets
  // both states, and `finalize` sees the later one, its fields replacing those of `plan.result`.
  const written = controller.getDocument()
  const listIds = await ports.renewLists(before, commands)
  const after = controller.getDocument()
  return finish(receiptOf(before, after, done, { written, listIds }), {
    ...(semantic && { semantic: { ...semantic, ...plan.finalize?.(after) } }),
    ...(flags.length > 0 && { normalised: flags }),
    ...(notes.length > 0 && { notes }),
    ...effectsOf(done, insertedIds),
  })
}

/**
 * Shows what the document would become without changing it. The dry transaction hands its result
 * to `onPlanned`; if that isn't called, the current document stands in.
 */
function planDocument(
  controller: WordEditorController,
  actions: readonly DocxCommand[],
  origins: readonly number[],
  transaction: TransactionOptions,
): WordDocument {
  let planned: WordDocument | undefined
  const onPlanned = (document: WordDocument) => {
    planned = document
  }
  try {
    controller.transact(actions, { ...transaction, dryRun: true, onPlanned })
  } catch (error) {
    throw placeError(error, failedCommand(controller, actions, origins, transaction, error))
  }
  return planned ?? controller.getDocument()
}

/** Which command of the caller's a refused transaction failed at: the last one of the shortest beginning that fails. */
function failedCommand(
  controller: WordEditorController,
  actions: readonly DocxCommand[],
  origins: readonly number[],
  transaction: TransactionOptions,
  error: unknown,
): number | undefined {
  // With one origin there is nothing to search for, and no further dry transactions are needed.
  if (new Set(origins).size === 1) return origins[0]
  const { code } = error as WordEditorError
  // These failures concern the document or the session as a whole, so no command is named.
  if (!(error instanceof WordEditorError) || code === 'RevisionConflict' || code === 'ReadOnly') return undefined
  const fails = (count: number) => {
    try {
      controller.transact(actions.slice(0, count), { ...transaction, dryRun: true })
      return false
    } catch {
      return true
    }
  }
  // Halves the gap while the first `sound` actions pass and the first `failing` ones fail; the
  // full list has just failed, so both hold at the start. With eight actions and a fault in the
  // sixth, 4 passes, 6 fails and 5 passes, which leaves `origins[5]`. This relies on a failing
  // beginning still failing when more actions follow.
  let [sound, failing] = [0, actions.length]
  while (failing - sound > 1) {
    const middle = (sound + failing) >> 1
    if (fails(middle)) failing = middle
    else sound = middle
  }
  return origins[failing - 1]
}
