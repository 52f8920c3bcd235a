/*
 * Turns what was asked for and what the kernel decided into the record of a transaction.
 * ranIntents first lines the given intents up with those that ran, since buildTransaction pairs
 * intents and outcomes by index. Each committed intent then repeats the transaction's id, source,
 * actor and time, so it can be read by itself.
 */
import { type DocxCommand, commandFacts, resolveWriteCapabilities, type WordSelection } from '@/word/model'
import type {
  CommittedIntent,
  ExecutedIntent,
  RecordedOutcome,
  TransactionIntent,
  TransactionOptions,
  WordTransaction,
} from '../model'
import type { PreparedPolicy } from './transaction-policy'

/** The intents that really ran: the kernel adds one where an insertion brings its own comment. */
export function ranIntents(
  intents: readonly TransactionIntent[],
  executed: readonly ExecutedIntent[],
): readonly TransactionIntent[] {
  if (!executed.some((one) => one.derivedFromParagraphInsert)) return intents
  const given = intents.values()
  // The iterator advances only for intents that were given. With A and B given and A, a derived C,
  // then B executed, the result is A, C with resolved capabilities, B. The given intents must
  // therefore come in the order in which they ran.
  return executed.map(({ derivedFromParagraphInsert, command }) =>
    derivedFromParagraphInsert && command ? resolveWriteCapabilities(command) : given.next().value!,
  )
}

const marksFields = ({ type }: DocxCommand) => commandFacts[type].payloadKeys.includes('markDirty')

/** A recorded update never leaves open whether it marks fields as stale. */
function storedCommand({ command, idSequence }: TransactionIntent): DocxCommand {
  // The key's presence decides, not its value: even an undefined markDirty leaves the command as
  // it is. So does an idSequence on the intent.
  if (idSequence || !marksFields(command) || 'markDirty' in command) return command
  return { ...command, markDirty: null } as unknown as DocxCommand
}

export interface TransactionPlan {
  readonly id: string
  readonly participantId?: string
  readonly intents: readonly TransactionIntent[]
  /** For each intent, what the kernel decided. */
  readonly outcomes: readonly (RecordedOutcome | undefined)[]
  readonly policy: Omit<PreparedPolicy, 'isTrackingLocked'>
  readonly options: TransactionOptions
  readonly baseRevision: number
  /**
   * May equal baseRevision, as it does when paragraph ids are assigned.
   */
  readonly revision: number
  readonly beforeSelection: WordSelection | null
  readonly afterSelection: WordSelection | null
  readonly affectedNodeIds: readonly string[]
  readonly blockIds?: readonly string[]
  readonly commentLifecycle?: WordTransaction['commentLifecycle']
  readonly review?: WordTransaction['review']
}

export function buildTransaction(plan: TransactionPlan): WordTransaction {
  const { id, participantId, policy, options, outcomes, commentLifecycle, review, blockIds } = plan
  const { source, actorId, actorName, timestamp, untracked } = policy
  // Optional fields are spread in only when they have something to say, so their keys are absent
  // otherwise. `tracked` is compared with undefined because false is an answer to be kept, while a
  // false `untracked` and empty id lists are left out. transactionIdGenerated looks at the
  // options, not at the plan: an id that a caller filled in by default still counts as generated.
  const intents = plan.intents.map((intent, index): CommittedIntent => {
    const { capabilityIds, nativeParaIds } = intent
    // An intent without an outcome is still recorded, just without the kernel's fields.
    const { idSequence, tracked, revisionProvenance, createdContentControlIds, createdBlockIds } = outcomes[index] ?? {}
    return {
      capabilityIds,
      command: storedCommand(intent),
      ...(nativeParaIds && { nativeParaIds }),
      ...(idSequence && { idSequence }),
      ...(tracked !== undefined && { tracked }),
      ...(revisionProvenance && { revisionProvenance }),
      transactionId: id,
      ...(participantId !== undefined && { participantId }),
      transactionIdGenerated: options.id === undefined || options.id === null,
      transactionSource: source,
      actorId,
      ...(actorName !== undefined && { actorName }),
      timestamp,
      ...(untracked && { untracked }),
      ...(createdContentControlIds?.length && { createdContentControlIds }),
      ...(createdBlockIds?.length && { createdBlockIds }),
    }
  })
  // Here actorId appears only if the options named one, whereas each intent carries the policy's.
  // The commands are taken from the committed intents, so they include a filled-in markDirty.
  return {
    id,
    ...(participantId !== undefined && { participantId }),
    source,
    ...(options.actorId !== undefined && { actorId: options.actorId }),
    ...(actorName !== undefined && { actorName }),
    timestamp,
    baseRevision: plan.baseRevision,
    revision: plan.revision,
    commands: intents.map((intent) => intent.command),
    intents,
    beforeSelection: plan.beforeSelection,
    afterSelection: plan.afterSelection,
    affectedNodeIds: plan.affectedNodeIds,
    dryRun: options.dryRun === true,
    ...(commentLifecycle?.length && { commentLifecycle }),
    ...(review && { review }),
    ...(blockIds?.length && { blockIds }),
  }
}
