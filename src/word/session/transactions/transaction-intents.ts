/*
 * Checks the intents of a transaction and works out what the kernel is told about each command.
 * `checkIntents` comes first and throws on bad payloads or recorded facts. `revisionGroups` then
 * names the text edits that are to form one tracked change, and `executionIntents` combines these
 * names with the policy and the recorded facts. The two are tied by command index, so both must
 * get the same commands in the same order.
 */
import { commandRow, type DocxCommand, WordEditorError } from '@/word/model'
import type { ExecuteMembers, RecordedOutcome, TransactionIntent, TransactionOptions } from '../model'
import { validateCommandPayload } from './command-payload'
import type { PreparedPolicy } from './transaction-policy'

const invalid = (message: string, details?: Readonly<Record<string, unknown>>) =>
  new WordEditorError('InvalidArgument', message, details)

/** Refuses intents whose texts or recorded facts nothing sound can come of. */
export function checkIntents(intents: readonly TransactionIntent[]): void {
  if (intents.length === 0) throw invalid('A transaction requires at least one command.')
  for (const { command } of intents) validateCommandPayload(command)
  // The types promise these shapes already, but recorded values are also tested at run time,
  // before the kernel works with them.
  for (const { tracked, idSequence, createdContentControlIds } of intents) {
    if (tracked !== undefined && typeof tracked !== 'boolean') {
      throw invalid('Recorded tracked metadata must be a boolean.')
    }
    if (idSequence !== undefined && !isIdSequence(idSequence)) {
      const message = 'A recorded idSequence needs a non-negative integer start and an optional string siteId.'
      throw invalid(message, { idSequence })
    }
    if (createdContentControlIds !== undefined && !areControlIds(createdContentControlIds)) {
      throw invalid('Invalid recorded content-control IDs.')
    }
  }
}

function isIdSequence(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  const { start, siteId } = value as { readonly start?: unknown; readonly siteId?: unknown }
  // A start of 0 passes, while -1, 1.5 and 2 ** 53 are refused.
  return Number.isSafeInteger(start) && (start as number) >= 0 && (siteId === undefined || typeof siteId === 'string')
}

/**
 * Accepts whole decimal numbers as strings, such as "-12" but not "+3" or "1.5". Duplicates fail
 * because the set is then smaller than the list; an empty list passes.
 */
const areControlIds = (ids: unknown): boolean =>
  Array.isArray(ids) &&
  new Set(ids).size === ids.length &&
  ids.every((id) => typeof id === 'string' && /^-?\d+$/.test(id))

const hasLineBreak = (text: string) => /[\r\n]/.test(text)

/** The paragraph whose text a command edits, when it stays within one. */
export function singleParagraphTextTarget(command: DocxCommand | undefined): string | undefined {
  switch (command?.type) {
    case 'text.delete': {
      const { anchor, focus } = command.range
      return anchor.blockId === focus.blockId ? anchor.blockId : undefined
    }
    case 'text.insert':
      return hasLineBreak(command.text) ? undefined : command.at.blockId
    case 'text.insertRich': {
      const [paragraph, ...others] = command.paragraphs
      // A line break in one run is enough to refuse, just as a second paragraph is.
      const isLine = others.length === 0 && !paragraph?.runs.some((run) => hasLineBreak(run.text))
      return paragraph && isLine ? command.at.blockId : undefined
    }
    default:
      return undefined
  }
}

/** By command, the name of the one tracked change that its group is to make. */
export function revisionGroups(
  commands: readonly DocxCommand[],
  { revisionGrouping }: TransactionOptions,
): ReadonlyMap<number, string> {
  const groups = new Map<number, string>()
  for (const indexes of revisionGrouping?.commandGroups ?? []) {
    const name = crypto.randomUUID()
    // An empty group looks up index -1 and finds no target, but its loop doesn't run either, so it
    // adds nothing and isn't an error.
    const target = singleParagraphTextTarget(commands[indexes[0] ?? -1])
    for (const index of indexes) {
      const fits = target !== undefined && singleParagraphTextTarget(commands[index]) === target
      // An index beyond the commands has no target and is refused here. With the groups [0, 1] and
      // [1, 2], the second 1 is refused, because a command can belong to one change only.
      if (!fits || !Number.isSafeInteger(index) || groups.has(index)) {
        throw invalid('A continuous word revision group must name distinct inline text edits in one paragraph.')
      }
      groups.set(index, name)
    }
  }
  return groups
}

export interface TrackingRules {
  readonly policy: PreparedPolicy
  readonly isRemote: boolean
  /** Whether the document tracks changes before the first command. */
  readonly isDocumentTracked: boolean
  /** Protection or review wants every change to be one that can still be refused. */
  readonly isRequired: boolean
  /** The person tracks their own changes, whatever the document does. */
  readonly isPersonal: boolean
  readonly provenance?: RecordedOutcome['revisionProvenance']
  /**
   * The keys are positions in the list of intents, not ids.
   */
  readonly groups: ReadonlyMap<number, string>
}

/** What the kernel is told about each command: what was recorded of it, and whether it becomes a tracked change. */
export function executionIntents(
  intents: readonly TransactionIntent[],
  { policy, isRemote, isDocumentTracked, isRequired, isPersonal, provenance, groups }: TrackingRules,
): NonNullable<ExecuteMembers['intents']> {
  // Follows the switch through the list, so the commands must be visited in order. In an untracked
  // document, insert, `tracking.set` on, insert gives false for the first insertion and true for
  // the second, if nothing else asks for tracking.
  let isOn = isDocumentTracked
  return intents.map((intent, index) => {
    const { command, idSequence, createdBlockIds, createdContentControlIds, nativeParaIds, transactionId } = intent
    if (command.type === 'tracking.set') isOn = command.enabled === true
    const recorded = {
      ...(idSequence && { idSequence }),
      ...(createdBlockIds && { createdBlockIds }),
      ...(createdContentControlIds && { createdContentControlIds }),
      ...(nativeParaIds && { nativeParaIds }),
      ...(transactionId !== undefined && { transactionId }),
    }
    // A switch gets no `tracked` value at all, so later checks for untracked outcomes pass over
    // it.
    if (commandRow(command).isSwitch) return recorded
    // What was recorded wins over all present settings, so a replay comes out as it did the first
    // time.
    const tracked: boolean = intent.tracked ?? (!policy.untracked && (isOn || isRequired || isPersonal))
    // Under a lock, `execute` passes `isRequired` for local commands and the policy is never
    // untracked, so only a recorded false leads here.
    if (!tracked && policy.isTrackingLocked && !isRemote) {
      throw new WordEditorError('ReadOnly', 'Locked tracking records every edit.')
    }
    // The session's provenance goes only to tracked changes made now. A recorded command without
    // provenance stays without it.
    const own = intent.revisionProvenance ?? (tracked && transactionId === undefined ? provenance : undefined)
    const continuousWordId = tracked ? groups.get(index) : undefined
    // The group's name replaces a recorded `continuousWordId`, and the other members of the
    // provenance stay.
    const revisionProvenance = continuousWordId ? { ...own, continuousWordId } : own
    return { ...recorded, tracked, ...(revisionProvenance && { revisionProvenance }) }
  })
}
