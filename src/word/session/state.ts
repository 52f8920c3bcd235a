import {
  type ParaIdSource,
  type ReviewPolicy,
  type RevisionProvenance,
  type SelectionSnapshot,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import type { UnconfirmedTransaction, WriteGuard } from './collaboration/write-guard'
import type { SavedComments } from './comments/comment-threads'
import type { WordModelSession } from './kernel/model-session'
import type { CommittedLogEntry, HistoryEntry, ImportRepair } from './model'

/**
 * What an open document consists of while it is edited. The controller owns it and lends it to the services that work on
 * it, so that there is one truth. Documents, entries and logs are replaced, never changed in place.
 */
export interface EditingState {
  document: WordDocument
  selection: SelectionSnapshot | null
  mode: 'edit' | 'readonly'
  /** Holds the same document. Absent until the controller is ready. */
  kernel: WordModelSession | undefined
  repairs: readonly ImportRepair[]
  savedComments: SavedComments
  isDisposed: boolean

  undoStack: HistoryEntry[]
  redoStack: HistoryEntry[]
  /**
   * Steps back and forward go by plans that restore what a step changed, since the kernel's own history holds other
   * changes too.
   */
  isHistoryScoped: boolean
  /** One entry for each transaction since the last save or load. */
  log: readonly CommittedLogEntry[]
  /** The step that was on top of the undo stack at the last save. */
  savedEntryKey: string
  /** The steps that existed at the last save. */
  savedEntryKeys: ReadonlySet<string>
  /** There are changes that no undoing takes back, such as repairs. */
  hasOtherChanges: boolean

  /** The co-authoring site that new ids name. */
  siteId: string | undefined
  participantId: string | undefined
  /** The number last used for a new id. */
  sequence: number
  /** Where new paragraphs get their package ids from, when not from the kernel. */
  paraIdSource: ParaIdSource | undefined

  actorId: string
  actorName: string | undefined
  actorInitials: string | undefined
  /** Stamped on tracked changes that are made for a review. */
  provenance: RevisionProvenance | undefined
  /** What may be changed at all, when not everything. */
  reviewPolicy: ReviewPolicy | undefined

  writeGuard: WriteGuard | undefined
  unconfirmed: ReadonlyMap<string, UnconfirmedTransaction>
  /** Steps back and forward that the service hasn't confirmed, by the ids of their transactions. */
  readonly openSteps: Map<string, { readonly entry: HistoryEntry; readonly isUndo: boolean }>
  /** What the service recorded of a local change didn't fit into the history. */
  isHistoryUnreconciled: boolean
  /** Accepted transactions are being replayed, and no others may run. */
  isReplaying: boolean

  /** "user": each person decides whether their own changes are tracked. */
  trackChangesScope: 'document' | 'user'
  isPersonalTrackingOn: boolean
}

export const DEFAULT_ACTOR = 'Editor User'

export function createEditingState(document: WordDocument): EditingState {
  return {
    document,
    selection: null,
    mode: 'edit',
    kernel: undefined,
    repairs: [],
    savedComments: new Map(),
    isDisposed: false,
    undoStack: [],
    redoStack: [],
    isHistoryScoped: false,
    log: [],
    savedEntryKey: '',
    savedEntryKeys: new Set(),
    hasOtherChanges: false,
    siteId: undefined,
    participantId: undefined,
    sequence: 0,
    paraIdSource: undefined,
    actorId: DEFAULT_ACTOR,
    actorName: undefined,
    actorInitials: undefined,
    provenance: undefined,
    reviewPolicy: undefined,
    writeGuard: undefined,
    unconfirmed: new Map(),
    openSteps: new Map(),
    isHistoryUnreconciled: false,
    isReplaying: false,
    trackChangesScope: 'document',
    isPersonalTrackingOn: false,
  }
}

/** The next id that nobody else in a co-authoring session gives. */
export function nextIdToken(state: EditingState): string {
  state.sequence++
  return state.siteId === undefined ? String(state.sequence) : `${state.siteId}-${state.sequence}`
}

export function requireKernel(state: EditingState, purpose: string): WordModelSession {
  if (state.kernel?.active) return state.kernel
  // What still went on while the document was closed has not failed.
  if (state.isDisposed) throw new DOMException('The document was closed.', 'AbortError')
  throw new WordEditorError('NotReady', `Call await controller.ready() before ${purpose}.`)
}
