import { replayProtocolVersion } from '@/core/kernels'

/** Who takes part, as far as others learn of it with a lease. */
export interface Holder {
  readonly participantId: string
  readonly accountId?: string
  readonly displayName?: string
}

/** Where a participant works in a presentation. */
export interface PresenceSelection {
  readonly slideId: string
  readonly elementIds: readonly string[]
  /** Set while the participant edits the text of an element. */
  readonly text?: { readonly elementId: string; readonly anchor?: number; readonly focus?: number }
}

export interface ParticipantPresence extends Partial<Holder> {
  readonly participantId: string
  readonly color?: string
  readonly avatarUrl?: string
  readonly username?: string
  readonly email?: string
  /** "agent" for a connected application. */
  readonly kind?: string
  readonly connected?: boolean
  /** Number of the participant's colour. */
  readonly slot?: number
  readonly heldScopes?: readonly string[]
  /** Word documents; taken from `heldScopes` unless given. */
  readonly heldBlockIds?: readonly string[]
  readonly exclusive?: boolean
  /** Its form depends on the document. */
  readonly selection?: unknown
}

export interface LeaseRequest {
  readonly scopes: readonly string[]
  /** Word documents only. */
  readonly blockIds: readonly string[]
  /** The whole Word document. */
  readonly exclusive: boolean
}

export interface LeaseGrant {
  readonly granted: true
  readonly leaseId: string
  /** Milliseconds since the epoch. */
  readonly expiresAt: number
  /** What was asked for unless given. */
  readonly scopes?: readonly string[]
  readonly blockIds?: readonly string[]
  readonly exclusive?: boolean
  /** Changes up to this revision were made before the lease began. */
  readonly headRevision?: number
}

export interface LeaseDenial {
  readonly granted: false
  readonly holder?: Holder
  readonly scopes?: readonly string[]
  readonly blockIds?: readonly string[]
}

/** Parts of a document that only one participant may change. */
export interface LeasePort {
  acquire(request: LeaseRequest): Promise<LeaseGrant | LeaseDenial>
  /** Nothing when the lease is gone. */
  renew(leaseId: string): Promise<LeaseGrant | null | undefined>
  release(leaseId: string): Promise<unknown>
  /** What the service still holds for this participant. */
  held?(): Promise<readonly LeaseGrant[]>
}

/** Keeps pictures and other media outside the transactions that use them. Ids are digests of the bytes. */
export interface AssetPort {
  upload(media: Blob, mediaType: string, fileName: string): Promise<string>
  resolve(assetId: string): Promise<Blob>
}

/** What every format's transactions have. */
export interface SharedTransaction {
  readonly id: string
  readonly actorId?: string
  readonly actorName?: string
  /** Milliseconds since the epoch. */
  readonly timestamp?: number
}

export interface Submission<Transaction extends SharedTransaction = SharedTransaction> {
  readonly transaction: Transaction & { readonly baseRevision: number }
  readonly transactionId: string
  readonly scopes: readonly string[]
  readonly blockIds: readonly string[]
  readonly exclusive: boolean
  /** The last revision that the sender knew. */
  readonly baseRevision: number
  /** Comments and answers that the transaction adds, so that the service can tell people of them. */
  readonly commentSubmissions?: readonly AddedComment[]
}

export interface AddedComment {
  readonly documentId: string
  readonly format: string
  readonly kind: 'thread' | 'reply'
  readonly threadId: string
  readonly messageId: string
  readonly transactionId: string
  readonly revision: number
  readonly text: string
  readonly mentions: readonly object[]
  readonly source: string
  readonly actor: { readonly id: string; readonly name: string }
}

export interface AcceptedReply extends Omit<SharedTransaction, 'id'> {
  readonly acknowledged: true
  readonly revision: number
}

export interface RefusedReply {
  readonly acknowledged: false
  /** "lease-conflict" unless given. */
  readonly refusal?: string
  readonly holder?: Holder
  readonly scopes?: readonly string[]
  readonly blockIds?: readonly string[]
  /** With "unknown-asset": what the service lacks. */
  readonly assetIds?: readonly string[]
}

export type SubmissionReply = AcceptedReply | RefusedReply

export interface BaseVersionMessage {
  readonly versionId: string
  readonly throughRevision: number
  /** Nothing before this version can be undone. */
  readonly historyBoundary?: boolean
}

export type ServiceMessage<Transaction extends SharedTransaction = SharedTransaction> =
  | {
      readonly type: 'transaction'
      readonly transaction: {
        readonly revision: number
        /** The author, whom the service has checked. */
        readonly participantId: string
        readonly transaction: Transaction
      }
    }
  | { readonly type: 'presence'; readonly participants: readonly ParticipantPresence[] }
  | { readonly type: 'lease-lost'; readonly leaseId: string; readonly scopes?: readonly string[] }
  | ({ readonly type: 'base-version-advanced' } & BaseVersionMessage)
  | { readonly type: 'reconnected' | 'rejoin-required' | 'terminated' }

export type EndReason = 'left' | 'terminated' | 'rejoin-required'

/** A run of numbers that nobody else gives to anything new. */
export interface IdSegment {
  readonly space?: string
  readonly start: number
  readonly count: number
}

/**
 * The co-authoring service of a host, as one participant of one document sees it. Accepted transactions get revisions
 * that rise by one, and every participant receives each of them, its author included.
 */
export interface CollaborationAdapter<Transaction extends SharedTransaction = SharedTransaction> {
  readonly format?: string
  readonly participantId: string
  readonly documentId?: string
  /** The revision that the opened document contains; 0 unless given. */
  readonly baseRevision?: number
  readonly baseVersionId?: string
  /** Such as "docx-replay:6". */
  readonly capabilities?: readonly string[]
  readonly assets?: AssetPort
  readonly leases: LeasePort
  submit(submission: Submission<Transaction>): Promise<SubmissionReply>
  submitBatch?(submissions: readonly Submission<Transaction>[]): Promise<readonly SubmissionReply[]>
  subscribe(listener: (message: ServiceMessage<Transaction>) => void): () => void
  close?(reason: EndReason): unknown
  readonly idSegments?: readonly IdSegment[]
  requestIdSegment?(space?: string): Promise<IdSegment | null | undefined>
}

export interface ReplayNegotiation {
  readonly capabilities: readonly string[] | undefined
  readonly format: string
  /** The protocol from which media travel through the asset port. */
  readonly assetProtocol: number
  readonly assets: AssetPort | undefined
  /** What travels there, for the message. */
  readonly kind: string
  readonly supported?: readonly number[]
  readonly failure?: (message: string) => Error
}

/** How transactions carry their media, as the service has granted it; nothing when it granted none. */
export function negotiateReplayProtocol(negotiation: ReplayNegotiation): number | undefined {
  const { capabilities, format, assetProtocol, assets, kind, supported } = negotiation
  const { failure = (message) => new Error(message) } = negotiation
  const granted = replayProtocolVersion(capabilities, format)
  if (granted === undefined) return undefined
  const grant = `The join granted ${format}-replay:${granted}, which`
  if (supported && !supported.includes(granted)) throw failure(`${grant} this editor does not speak.`)
  if (granted === assetProtocol && !assets) {
    throw failure(`${grant} sends ${kind} through the asset channel, but the host supplied no asset port.`)
  }
  return granted
}
