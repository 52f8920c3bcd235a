import type { EditorAdapter, SavedOperation } from '@/core/artifacts'
import type { DocumentSourceRef } from '@/core/host'
import type { AppFormat } from './formats/format-table'

/**
 * An open document, as the workspace knows it. The document itself lives in its editor; `editor` is the way to it.
 * Revisions are kept as text, so that they compare whatever an editor counts in.
 */
export interface DocumentTab {
  /** Also the id of its session; never used again on this page. */
  readonly id: string
  /** The id of its draft record. */
  autosaveId: string
  fileName: string
  readonly format: AppFormat
  readonly extension: string
  /** The bytes it was opened from; nothing for a new document. Editors may replace them. */
  source?: Blob
  /** Its file on the device, as the native host names it. */
  sourceRef?: DocumentSourceRef
  /** That file as it was opened, or last saved over. */
  originalBlob?: Blob
  originalName?: string
  favorite: boolean
  /** It exists only here: new, converted, or changed since it was last saved to its file. */
  isDraft: boolean
  /** Its source was made here and is in no file: it opens as unsaved work. */
  readonly isUnsaved?: boolean
  /** The revision that equals its device file. */
  sourceSavedRevision?: string
  /** The revision that was last written to a file, here or as a copy. */
  savedRevision?: string
  /** How the last save, export, share or print ended, in words, and at which revision. */
  deliveryStatus?: string
  deliveryRevision?: string
  /** Milliseconds since the epoch. */
  exportedAt?: number
  /** Of the last known bytes. */
  sizeBytes?: number
  /** What the editor's contribution made of the source; the editor keeps it current. */
  modelValue?: unknown
  /** A thumbnail as a data URL, the revision it shows, and whether one is being taken or wanted again. */
  preview?: string
  previewRevision?: string
  previewPending?: boolean
  previewStale?: boolean
  /** Nothing until its editor is mounted. */
  editor?: EditorAdapter
  /** Its editor has reported ready. */
  loaded?: boolean
  /** The editor's state, followed as it changes. */
  dirty?: boolean
  revision?: string
  autosaveStatus: 'idle' | 'saving' | 'saved' | 'error'
  /** The revision that the last draft holds. */
  autosaveRevision?: string
  /** Milliseconds since the epoch. */
  autosavedAt?: number
  /** Under the phone layout a document opens for reading first. */
  mobileMode: 'reading' | 'editing'
  /** Put the caret in as soon as the editor is there. */
  mobileAutofocusPending: boolean
}

type SeededFields =
  | 'sourceRef'
  | 'originalBlob'
  | 'originalName'
  | 'favorite'
  | 'isDraft'
  | 'isUnsaved'
  | 'sourceSavedRevision'
  | 'deliveryStatus'
  | 'deliveryRevision'
  | 'exportedAt'
  | 'autosavedAt'
  | 'mobileMode'

/** How a document is opened, and what is known of it already. */
export interface OpenOptions extends Partial<Pick<DocumentTab, SeededFields>> {
  /** The draft that it comes from. */
  readonly autosaveId?: string
  /** What connected applications did in it before. */
  readonly operations?: readonly SavedOperation[]
  /** What was written in its comments and not sent. */
  readonly comments?: readonly unknown[]
  /** False opens the document behind the active one. A function is asked when the document is there. */
  readonly activate?: boolean | (() => boolean)
  /** Opens it on this page, also where documents get windows of their own. */
  readonly nativeLocal?: boolean
}
