import type { Holder, ParticipantPresence } from '@/core/collaboration'
import {
  type ParaIdSegment,
  ParaIdSegmentAllocator,
  type ParaIdSegmentOptions,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import {
  type Acknowledgement,
  createEditLeaseGate,
  type EditLeaseGate,
  type EditLeaseOptions,
  type MediaAssetSource,
  type ReadyTransaction,
  type RemoteTransaction,
  type WordEditorController,
  type WordTransaction,
} from '@/word/session'
import { type BlockHold, blockHoldOf } from './block-scopes'

/** What somebody else holds. */
export interface RemoteHold extends BlockHold {
  readonly holder: Holder
}

/** An editor's part in a shared document, for hosts with a co-authoring client of their own. */
export interface DocxSessionBinding {
  /** Every change here needs the whole document. */
  readonly exclusiveSession: boolean
  readonly hasPendingTransactions: boolean
  /** Whether the undo history no longer matches what the service has recorded. */
  readonly historyUnreconciled: boolean
  readonly heldBlockIds: readonly string[]
  /** Fetches the documents that a transaction inserts by reference. Await it before the transaction is applied. */
  prepareDocumentAssets(remote: RemoteTransaction): Promise<void>
  applyRemoteTransaction(remote: RemoteTransaction): WordTransaction
  /** Who takes part, and what they hold. */
  setPresence(participants: readonly ParticipantPresence[]): void
  setRemoteHolds(holds: readonly RemoteHold[]): void
  /** The service has accepted a transaction, under its own stamps. */
  acknowledge(transactionId: string, stamps?: Omit<Acknowledgement, 'transactionId'>): void
  reject(transactionId: string, refusal?: Parameters<EditLeaseGate['reject']>[1]): void
  endHistory(): void
  grantParaIds(segment: ParaIdSegment): void
  /** Who holds the paragraph that an id names or lies in; nothing when it can be changed. */
  holderOf(id: string): unknown
  canEdit(id: string): boolean
  leaseLost(leaseId: string): void
  /** After a break: the leases that are left, if known. Everything that wasn't acknowledged comes once more. */
  reconnected(leaseIds?: readonly string[]): void
  /** Gives the leases back. */
  leave(): Promise<void>
  /** Drops the leases, and takes back what the service hasn't acknowledged. */
  abandon(): Promise<void>
}

interface BindingPorts {
  readonly controller: WordEditorController
  readonly gate: EditLeaseGate
  readonly paraIds: ParaIdSegmentAllocator
  readonly participantId: string
  readonly ended: () => boolean
  readonly end: (way: 'leave' | 'abandon') => Promise<void>
  readonly onParticipants: (participants: readonly ParticipantPresence[]) => void
}

/** The paragraphs in which these people have their carets; nothing when it isn't known of all. */
function placesOf(people: readonly ParticipantPresence[]): readonly string[] | undefined {
  const ids: string[] = []
  for (const { selection, connected } of people) {
    if (connected === false) continue
    const { anchor, focus } = (selection ?? {}) as Partial<Record<'anchor' | 'focus', Partial<WordPosition>>>
    if (typeof anchor?.blockId !== 'string' || typeof focus?.blockId !== 'string') return undefined
    ids.push(anchor.blockId, focus.blockId)
  }
  return ids
}

/** The binding over what makes it up. */
export function bindingOf(ports: BindingPorts): DocxSessionBinding {
  const { controller, gate, paraIds, participantId, ended, end } = ports
  const { collaboration } = controller
  /** Fails when the session has ended. */
  const live = <Arguments extends unknown[], Answer>(run: (...given: Arguments) => Answer) => {
    return (...given: Arguments): Answer => {
      if (ended()) throw new WordEditorError('InvalidArgument', 'The co-authoring session has ended.')
      return run(...given)
    }
  }
  return {
    get exclusiveSession() {
      return live(() => gate.exclusiveSession)()
    },
    get hasPendingTransactions() {
      return gate.hasPendingTransactions
    },
    get historyUnreconciled() {
      return collaboration.isHistoryUnreconciled
    },
    get heldBlockIds() {
      return gate.heldBlockIds
    },
    prepareDocumentAssets: live((remote) => collaboration.prepareDocumentAssets(remote)),
    applyRemoteTransaction: live((remote) => collaboration.applyRemoteTransaction(remote)),
    setPresence: live((participants) => {
      const known = participants.map((one) => ({ ...one, ...blockHoldOf({ ...one, scopes: one.heldScopes }) }))
      const others = known.filter((one) => one.participantId !== participantId)
      gate.setRemoteHolds(
        others.flatMap(({ accountId, displayName, blockIds, exclusive, ...one }) => {
          if (blockIds.length === 0 && !exclusive) return []
          const names = { ...(accountId && { accountId }), ...(displayName && { displayName }) }
          return [{ holder: { participantId: one.participantId, ...names }, blockIds, exclusive }]
        }),
      )
      gate.setVisited(placesOf(others))
      ports.onParticipants(known.map(({ blockIds, ...one }) => ({ ...one, heldBlockIds: blockIds })))
    }),
    setRemoteHolds: live((holds) => {
      gate.setRemoteHolds(holds)
      ports.onParticipants(
        holds.map(({ holder, blockIds, exclusive }) => ({
          ...holder,
          heldBlockIds: blockIds,
          ...(exclusive && { exclusive }),
        })),
      )
    }),
    acknowledge: live((transactionId, stamps) => gate.acknowledge(transactionId, stamps)),
    reject: live((transactionId, refusal) => gate.reject(transactionId, refusal)),
    endHistory: live(() => collaboration.clearHistory()),
    grantParaIds: live((segment) => paraIds.grant(segment)),
    holderOf: (id) => gate.holderOf(id),
    canEdit: (id) => !ended() && gate.canEdit(id),
    leaseLost: live((leaseId) => void gate.leaseLost(leaseId)),
    reconnected: live((leaseIds) => {
      if (leaseIds) gate.reconcile(leaseIds)
      gate.resubmit()
    }),
    leave: () => end('leave'),
    abandon: () => end('abandon'),
  }
}

export interface DocxJoinOptions {
  /** Names this editor in the ids of everything new. */
  readonly siteId: string
  readonly participantId: string
  readonly paraIds?: Omit<ParaIdSegmentOptions, 'fallbackSeed'>
  readonly leases: Omit<EditLeaseOptions, 'onCommitted' | 'onTransactionReady'> & {
    /** A transaction for the service, as others can apply it. Media that they may lack stand in its commands. */
    readonly onTransactionReady: (
      ready: Omit<ReadyTransaction, 'transaction'> & { readonly transaction: RemoteTransaction },
    ) => void
  }
  /** Where media are found that transactions only name. */
  readonly assets?: MediaAssetSource
  readonly onLeave?: () => void
}

/** Puts an open document into a shared session whose messages somebody else carries. */
export function joinDocxSession(
  controller: WordEditorController,
  { siteId, participantId, paraIds: idOptions, leases, assets, onLeave }: DocxJoinOptions,
  onParticipants: BindingPorts['onParticipants'],
): DocxSessionBinding {
  const { collaboration } = controller
  const paraIds = new ParaIdSegmentAllocator({ ...idOptions, fallbackSeed: siteId })
  const take = (isJoined: boolean) => {
    collaboration.setSiteId(isJoined ? siteId : undefined)
    collaboration.setParticipantId(isJoined ? participantId : undefined)
    collaboration.setParaIdSource(isJoined ? paraIds : undefined)
    collaboration.setMediaAssetSource(isJoined ? assets : undefined)
  }
  take(true)
  let ending: Promise<void> | undefined
  try {
    const gate = createEditLeaseGate(controller, {
      ...leases,
      onTransactionReady: ({ transaction, ...ready }) =>
        leases.onTransactionReady({ ...ready, transaction: collaboration.portableTransaction(transaction) }),
    })
    const finish = async (way: 'leave' | 'abandon') => {
      stopWatching()
      const released = way === 'leave' ? gate.dispose() : gate.abandon()
      take(false)
      onLeave?.()
      await released
    }
    const end = (way: 'leave' | 'abandon') => (ending ??= finish(way))
    // Another document has come in the place of the shared one.
    const stopWatching = controller.subscribeView(({ type }) => void (type === 'loaded' && end('leave')))
    return bindingOf({
      controller,
      gate,
      paraIds,
      participantId,
      ended: () => ending !== undefined,
      end,
      onParticipants,
    })
  } catch (error) {
    take(false)
    throw error
  }
}
