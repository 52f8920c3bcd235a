import type { PptxTransaction } from '../model'
import type { EditorSyncPresence } from './saved-session'
import type { PptxKernelSession } from './session'

interface Envelope {
  readonly documentId: string
  readonly senderId?: string
}

/** What editors of one presentation in one browser tell each other. */
export type EditorSyncMessage = Envelope &
  (
    | { readonly type: 'transaction'; readonly transaction: PptxTransaction }
    | { readonly type: 'presence'; readonly presence: EditorSyncPresence }
    | { readonly type: 'presence-remove'; readonly actorId: string }
  )

/** How messages travel: a broadcast channel, or anything like it. */
export interface EditorSyncPort {
  readonly send: (message: EditorSyncMessage) => void
  /** Gives the function that stops listening. */
  readonly subscribe: (handler: (message: unknown) => void) => () => void
}

export interface EditorSyncOptions {
  /** Only editors of the same document hear each other; the deck's own id unless given. */
  readonly documentId?: string
  readonly actorId?: string
  readonly onError?: (report: {
    readonly error: unknown
    readonly message: unknown
    readonly phase: 'send' | 'receive'
  }) => void
  readonly onPresence?: (presences: readonly EditorSyncPresence[]) => void
}

type Unknown = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Unknown =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isName = (value: unknown) => typeof value === 'string' && value !== ''
const isTextOrAbsent = (value: unknown) => value === undefined || typeof value === 'string'
function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message)
}

export function checkPresence(presence: unknown): asserts presence is EditorSyncPresence {
  check(isRecord(presence), 'Editor sync presence must be an object')
  const { actorId, selection, updatedAt, color, name } = presence
  check(isName(actorId), 'Editor sync presence actorId must be a string')
  check(isRecord(selection), 'Editor sync presence selection must be an object')
  const { elementIds, slideId, editingElementId } = selection
  check(Array.isArray(elementIds), 'Editor sync presence selection.elementIds must be an array')
  check(isTextOrAbsent(slideId), 'Editor sync presence selection.slideId must be a string')
  check(isTextOrAbsent(editingElementId), 'Editor sync presence selection.editingElementId must be a string')
  check(typeof updatedAt === 'number', 'Editor sync presence updatedAt must be a number')
  check(isTextOrAbsent(color), 'Editor sync presence color must be a string')
  check(isTextOrAbsent(name), 'Editor sync presence name must be a string')
}

function checkMessage(message: unknown): asserts message is EditorSyncMessage {
  check(isRecord(message), 'Editor sync message must be an object')
  const { type, documentId, senderId, transaction, presence, actorId } = message
  check(typeof type === 'string', 'Editor sync message type must be a string')
  check(isName(documentId), 'Editor sync message documentId must be a string')
  check(isTextOrAbsent(senderId), 'Editor sync message senderId must be a string')
  if (type === 'transaction') {
    check(isRecord(transaction), 'Editor sync transaction must be an object')
    check(isTextOrAbsent(transaction.id), 'Editor sync transaction id must be a string')
    check(isTextOrAbsent(transaction.actorId), 'Editor sync transaction actorId must be a string')
    check(Array.isArray(transaction.operations), 'Editor sync transaction operations must be an array')
  } else if (type === 'presence') checkPresence(presence)
  else if (type === 'presence-remove') check(isName(actorId), 'Editor sync presence-remove actorId must be a string')
  else throw new Error(`Unsupported editor sync message type: ${type}`)
}

/**
 * Keeps a presentation in step with the other editors of it in this browser: changes go out, and those of others come in
 * without a step to undo. Connected from the beginning.
 */
export class EditorSyncLink {
  private readonly documentId: string
  private readonly seen = new Set<string>()
  private readonly presences = new Map<string, EditorSyncPresence>()
  private readonly counts = {
    sentMessageCount: 0,
    receivedMessageCount: 0,
    remoteTransactionCount: 0,
    duplicateTransactionCount: 0,
    ignoredMessageCount: 0,
    errorCount: 0,
  }
  private stops: readonly (() => void)[] = []

  constructor(
    private readonly session: PptxKernelSession,
    private readonly port: EditorSyncPort,
    private readonly options: EditorSyncOptions = {},
  ) {
    this.documentId = options.documentId ?? session.peekDocument().id
    const stopSession = session.subscribe(({ transaction, origin }) => {
      if (origin !== 'remote') this.tell(transaction)
    })
    try {
      this.stops = [stopSession, port.subscribe((message) => this.receive(message))]
    } catch (error) {
      stopSession()
      throw error
    }
  }

  getState() {
    const { documentId, counts, seen, presences, options } = this
    return {
      documentId,
      actorId: options.actorId,
      connected: this.stops.length > 0,
      seenTransactionCount: seen.size,
      presenceCount: presences.size,
      ...counts,
    }
  }

  broadcastPresence(presence: EditorSyncPresence): void {
    this.send({ type: 'presence', presence })
  }

  removePresence(actorId: string): void {
    this.send({ type: 'presence-remove', actorId })
  }

  disconnect(): void {
    const { stops } = this
    this.stops = []
    for (const stop of stops) stop()
  }

  private tell(transaction: PptxTransaction): void {
    // Steps that are undone or done again come with the name of the step that they take back.
    const isRepeated = transaction.uid === undefined || this.seen.has(transaction.uid)
    const uid = isRepeated ? crypto.randomUUID() : transaction.uid!
    this.seen.add(uid)
    this.send({ type: 'transaction', transaction: { ...transaction, uid } })
  }

  private send(
    content: EditorSyncMessage extends infer Message
      ? Message extends Envelope
        ? Omit<Message, keyof Envelope>
        : never
      : never,
  ): void {
    if (this.stops.length === 0) return
    const { actorId: senderId } = this.options
    const message = { ...content, documentId: this.documentId, ...(senderId && { senderId }) } as EditorSyncMessage
    try {
      this.port.send(message)
      this.counts.sentMessageCount++
    } catch (error) {
      this.fail(error, message, 'send')
    }
  }

  private fail(error: unknown, message: unknown, phase: 'send' | 'receive'): void {
    this.counts.errorCount++
    this.options.onError?.({ error, message, phase })
  }

  private receive(message: unknown): void {
    if (this.stops.length === 0) return
    this.counts.receivedMessageCount++
    try {
      checkMessage(message)
      const { actorId } = this.options
      if (message.documentId !== this.documentId || (actorId !== undefined && message.senderId === actorId)) {
        this.counts.ignoredMessageCount++
      } else if (message.type === 'transaction') this.adopt(message.transaction)
      else {
        if (message.type === 'presence') this.presences.set(message.presence.actorId, message.presence)
        else this.presences.delete(message.actorId)
        this.options.onPresence?.([...this.presences.values()])
      }
    } catch (error) {
      this.fail(error, message, 'receive')
    }
  }

  private adopt(transaction: PptxTransaction): void {
    const { uid } = transaction
    if (uid !== undefined && this.seen.has(uid)) {
      this.counts.duplicateTransactionCount++
      return
    }
    if (uid !== undefined) this.seen.add(uid)
    this.session.apply(transaction, { origin: 'remote', trackUndo: false })
    this.counts.remoteTransactionCount++
  }
}
