import type { BaseVersion, ParticipantPresence } from '@/core/collaboration'
import type { DrawingCoauthoringSession, DrawingStatus } from './coauthoring-session'

/** A shared drawing, for the host that has shared it. */
export interface DrawingConnection {
  /** 1 with pictures inside the transactions, 2 with pictures in the asset channel. */
  readonly replayProtocol: 1 | 2
  /** Settles when no picture is being fetched. */
  assetsReady(): Promise<void>
  /** The last revision that the drawing contains. */
  revision(): number
  baseVersion(): BaseVersion | undefined
  /** Whether a stored version has all that the drawing has. */
  checkpointed(): boolean
  /** Everybody but this participant. */
  participants(): readonly ParticipantPresence[]
  /** The file, as the service has confirmed the drawing. */
  saveShadow(): Uint8Array<ArrayBuffer>
  /** Gives the function that ends it. */
  subscribe(listener: (status: DrawingStatus) => void): () => void
  /** Gives the pages back and ends with the reason "left". */
  leave(): Promise<void>
}

export const connectionOf = (session: DrawingCoauthoringSession): DrawingConnection => ({
  replayProtocol: session.replayProtocol,
  assetsReady: () => session.assetsReady(),
  revision: () => session.revision,
  baseVersion: () => session.baseVersion && { ...session.baseVersion },
  checkpointed: () => session.checkpointed,
  participants: () => structuredClone(session.participants),
  saveShadow: () => session.saveShadow(),
  subscribe: (listener) => session.subscribe(listener),
  leave: () => session.leave(),
})
