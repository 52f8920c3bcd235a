import { type LocalChange, scopesOverlap, type Submission } from '@/core/collaboration'
import type { DocxCommand } from '@/word/model'
import type { RemoteTransaction } from '@/word/session'

/** What goes to the service as one transaction. */
export interface Parcel {
  /** Its intents say from which changes they are. It has the name of the first one. */
  readonly transaction: RemoteTransaction
  /** The changes in it. */
  readonly ids: ReadonlySet<string>
  /** What the service may have, once some of the changes are taken out of the document. */
  submission?: Submission<RemoteTransaction> | undefined
}

type Change = Pick<LocalChange<RemoteTransaction>, 'transaction' | 'details'> & {
  readonly hold?: object
  readonly isInFlight: boolean
  readonly parcel?: Parcel | undefined
}

const MOST_CHANGES = 200
const MINUTE = 60_000

const TYPING: ReadonlySet<string> = new Set(['text.insert', 'text.delete', 'paragraph.split', 'selection.set'])

/** Whether a command gives the letters that the one before it has written the look in which they were typed. */
export function isLookOf(command: DocxCommand, before: DocxCommand | undefined): boolean {
  if (command.type !== 'text.format' || before?.type !== 'text.insert') return false
  const { at, text } = before
  const { anchor, focus } = command.range
  return (
    anchor.blockId === at.blockId &&
    focus.blockId === at.blockId &&
    anchor.offset === at.offset &&
    focus.offset === at.offset + text.length
  )
}

const isTyping = ({ transaction: { intents } }: Change) =>
  intents.every(({ command }, index) => TYPING.has(command.type) || isLookOf(command, intents[index - 1]?.command))

/** Whether both would make the same tracked changes under one name and time. */
function hasLikeStamps(a: RemoteTransaction, b: RemoteTransaction): boolean {
  const minute = ({ timestamp = 0 }: RemoteTransaction) => Math.floor(timestamp / MINUTE)
  const isUntracked = ({ intents }: RemoteTransaction) => intents[0]?.untracked === true
  return (
    a.actorId === b.actorId &&
    a.actorName === b.actorName &&
    minute(a) === minute(b) &&
    isUntracked(a) === isUntracked(b)
  )
}

const insertOf = ({ transaction: { intents } }: Change) => {
  const [command, ...others] = intents
    .map((intent) => intent.command)
    .filter((one, index) => one.type !== 'selection.set' && !isLookOf(one, intents[index - 1]?.command))
  return command?.type === 'text.insert' && others.length === 0 ? command : undefined
}

/**
 * Whether a change leaves the same marks together with the one before it as alone. Each tracked change bears the time of
 * its transaction: only letters at the end of one that is there already make no new one.
 */
function keepsMarks(before: Change, next: Change): boolean {
  if (!next.transaction.intents.some(({ tracked }) => tracked)) return true
  const [last, letter] = [insertOf(before), insertOf(next)]
  return (
    last !== undefined &&
    letter?.at.blockId === last.at.blockId &&
    letter.at.offset === last.at.offset + last.text.length
  )
}

/** The first of these changes, with the typing that follows on it. */
export function parcelOf([first, ...others]: readonly Change[]): Parcel {
  const changes = [first!]
  if (isTyping(first!)) {
    for (const next of others) {
      const follows =
        next.hold &&
        !next.isInFlight &&
        !next.parcel &&
        changes.length < MOST_CHANGES &&
        isTyping(next) &&
        keepsMarks(changes.at(-1)!, next) &&
        changes.some(({ details }) => scopesOverlap(details, next.details)) &&
        hasLikeStamps(first!.transaction, next.transaction)
      if (!follows) break
      changes.push(next)
    }
  }
  return parcelWith(changes)
}

/** These changes as they are now. */
export function parcelWith(changes: readonly Change[]): Parcel {
  const transactions = changes.map(({ transaction }) => transaction)
  const [first] = transactions
  return {
    transaction:
      transactions.length > 1 ? { ...first!, intents: transactions.flatMap(({ intents }) => intents) } : first!,
    ids: new Set(transactions.map(({ id }) => id)),
  }
}

/** By whom and when a change was made that the service has recorded, perhaps with others. */
export function stampsOf(
  { actorId, actorName, timestamp, intents }: RemoteTransaction,
  transactionId: string,
): Pick<RemoteTransaction, 'actorId' | 'actorName' | 'timestamp'> {
  const [first] = intents
  const own = intents.find((intent) => intent.transactionId === transactionId)
  // The service knows better where it says something else than the participant did.
  const isAsSent = timestamp === undefined || timestamp === first?.timestamp
  return {
    ...(actorId !== undefined && { actorId }),
    ...(actorName !== undefined && { actorName }),
    ...((isAsSent ? own?.timestamp : timestamp) !== undefined && {
      timestamp: isAsSent ? own!.timestamp! : timestamp!,
    }),
  }
}
