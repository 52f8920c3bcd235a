import type { SavedOperation } from '@/core/artifacts'
import type { DocumentSourceRef } from '@/core/host'

/**
 * A document as the draft store keeps it; the recent list is made of these. Plain data: it is copied into the browser's
 * database.
 */
export interface DraftRecord {
  /** The document's `autosaveId`. */
  readonly id: string
  readonly format: string
  readonly fileName: string
  readonly blob: Blob
  /** Milliseconds since the epoch. */
  readonly savedAt: number
  /** A thumbnail as a data URL. */
  readonly preview?: string
  readonly sourceRef?: DocumentSourceRef
  /** The device file as it was opened, or last saved over. */
  readonly originalBlob?: Blob
  readonly originalName?: string
  readonly favorite: boolean
  /** The bytes here aren't those of the device file. */
  readonly isDraft: boolean
  /** A copy that was saved as a file holds the same. */
  readonly isInFile?: boolean
  /** The document's revision that was last written to its device file. */
  readonly sourceSavedRevision?: string
  /** How the last save, export, share or print ended, in words, and at which revision. */
  readonly deliveryStatus?: string
  readonly deliveryRevision?: string
  /** Milliseconds since the epoch. */
  readonly exportedAt?: number
  /** What connected applications did to get there. */
  readonly operations?: readonly SavedOperation[]
  /** What was written in comments and not sent. */
  readonly comments?: readonly unknown[]
}
