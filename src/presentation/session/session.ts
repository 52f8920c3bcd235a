import { keepingSlice, StateTrail } from '@/core/artifacts'
import { sharedAssets } from '@/core/collaboration'
import {
  beginSession,
  beginSessionInSteps,
  type EditHook,
  KernelSession,
  readably,
  readablyInSteps,
} from '@/core/documents'
import type { CarryOnOptions, OfficeKernelInstance } from '@/core/kernels'
import { decodeBase64 } from '@/ooxml'
import {
  type EditorAction,
  PPTX_STATE_CODEC,
  type PptxChangeAnswer,
  type PptxChangeOrigin,
  type PptxChanges,
  type PptxDocument,
  type PptxFileMutation,
  type PptxHistoryState,
  type PptxPictureSource,
  type PptxPlan,
  type PptxResource,
  type PptxSlide,
  type PptxTextElement,
  type PptxTransaction,
} from '../model'
import { measureActions, type TextMeasurement, type TextMeasurer } from './measuring'
import type { EditorSessionSnapshot } from './saved-session'

export interface PptxSessionChange {
  readonly document: PptxDocument
  readonly transaction: PptxTransaction
  readonly inverse: PptxTransaction
  readonly origin: PptxChangeOrigin
}

export interface PlanOptions {
  /** Names the step, such as "slides:delete". */
  readonly id?: string
  readonly actorId?: string
  readonly timestamp?: number
}

export interface ApplyOptions {
  readonly origin?: PptxChangeOrigin
  /** False for a change that can't be undone. */
  readonly trackUndo?: boolean
  /** Belongs to the step before: one undo takes back both. */
  readonly continuesStep?: boolean
  /** A person is typing meanwhile: undoing takes that back first, if this changes other things. */
  readonly isBesideTyping?: boolean
  /** Whom a new comment mentions. The service of a shared deck hears of it. */
  readonly mentions?: readonly object[]
}

/** A presentation as a file. */
export interface SavedPresentation {
  readonly bytes: Uint8Array<ArrayBuffer>
  /** What couldn't be written. */
  readonly diagnostics: readonly SaveDiagnostic[]
}

export interface SaveDiagnostic {
  readonly code: string
  readonly message: string
  readonly slideId?: string
  /** Where notes had no place, and why. */
  readonly notesPath?: string
  readonly reason?: string
}

/** Takes the edits of a shared deck. */
export interface PptxEditHook extends EditHook {
  /** Gives nothing when the edit takes place later; throws when it is refused at once. */
  apply(actions: readonly EditorAction[], options: ApplyOptions): PptxSessionChange | undefined
  /** Whether somebody else is at work on a slide. */
  isTaken(slideId: string): boolean
  /** Whether edits take place later, because an earlier one is still being made ready. */
  isPreparing(): boolean
  /** Whoever watches for edits that were taken out again hears of the latest at once. */
  tellRefused(): void
}

/** In the place of changes that have no step of their own. */
const NO_CHANGE: PptxTransaction = { id: 'shared', operations: [] }

interface OpenedDeck {
  readonly model: PptxDocument
  readonly state: PptxHistoryState
}

/** The deck after a change. Slides that the change left alone stay the same objects. */
function adoptChanges(deck: PptxDocument, { set, removed = [], slideIds, slides = [] }: PptxChanges): PptxDocument {
  const next: Record<string, unknown> = { ...deck, ...set }
  for (const field of removed) delete next[field]
  if (slideIds) {
    const known = new Map([...deck.slides, ...slides].map((slide) => [slide.id, slide]))
    next.slides = slideIds.map((id) => {
      const slide = known.get(id)
      if (!slide) throw new Error(`PPTX kernel reply lacks slide ${id}`)
      return slide
    })
  }
  return next as unknown as PptxDocument
}

/** An open presentation: its deck as plain records, which nobody changes. */
export class PptxKernelSession extends KernelSession<[change: PptxSessionChange], PptxEditHook> {
  private state: PptxHistoryState
  private deck: PptxDocument
  private revision = 0
  private readonly trail = new StateTrail()
  private measurer: TextMeasurer | undefined

  private constructor(kernel: OfficeKernelInstance, { model, state }: OpenedDeck) {
    super(kernel)
    this.deck = model
    this.state = state
  }

  /** Opens a package, with what a shared presentation holds beyond it if that is given. */
  static open(kernel: OfficeKernelInstance, bytes: Uint8Array, id: string, state?: Uint8Array): PptxKernelSession {
    return beginSession(kernel, () => {
      kernel.request({ op: 'configure', id })
      return PptxKernelSession.begin(kernel, kernel.open<OpenedDeck>(bytes), state)
    })
  }

  /** As `open`, in parts between which the page lives on. */
  static async openInSteps(
    kernel: OfficeKernelInstance,
    bytes: Uint8Array,
    id: string,
    { state, ...options }: CarryOnOptions & { readonly state?: Uint8Array } = {},
  ): Promise<PptxKernelSession> {
    beginSession(kernel, () => kernel.request({ op: 'configure', id }))
    const begin = (opened: OpenedDeck) => PptxKernelSession.begin(kernel, opened, state)
    return beginSessionInSteps(kernel, () => kernel.open(bytes), begin, options)
  }

  private static begin(kernel: OfficeKernelInstance, opened: OpenedDeck, state?: Uint8Array): PptxKernelSession {
    if (!state) return new PptxKernelSession(kernel, opened)
    kernel.request({ op: 'restoreCollaborationState', codec: PPTX_STATE_CODEC, byteLength: state.length })
    return new PptxKernelSession(kernel, kernel.open<OpenedDeck>(state))
  }

  /** What a shared presentation holds beyond its file, for those who open that file later. */
  exportCollaborationState(): Uint8Array<ArrayBuffer> {
    this.request({ op: 'exportCollaborationState', codec: PPTX_STATE_CODEC })
    return this.live().save()
  }

  /** The current deck, read only. */
  peekDocument(): PptxDocument {
    return this.deck
  }

  getRevision(): number {
    return this.revision
  }

  getStateId(): number {
    return this.trail.stateId
  }

  get canUndo(): boolean {
    return this.state.canUndo && !this.coauthoring
  }

  get canRedo(): boolean {
    return this.state.canRedo && !this.coauthoring
  }

  /** Without a measurer, texts don't fit themselves to their boxes. */
  setTextMeasurer(measurer: TextMeasurer | undefined): void {
    this.measurer = measurer
  }

  /** How much room a text would take on a slide, if there is a measurer. */
  measureText(deck: PptxDocument, slide: PptxSlide, text: PptxTextElement): TextMeasurement | undefined {
    return this.measurer?.(deck, slide, text)
  }

  /** What the actions would do, each seeing those before it. Nothing changes. */
  planEditorActions(actions: readonly EditorAction[], options: PlanOptions = {}): PptxPlan {
    const measurements = this.measure(this.deck, actions, options)
    return this.request<{ plan: PptxPlan }>({
      op: 'planActions',
      actions,
      options: { timestamp: Date.now(), ...options, measurements },
    }).plan
  }

  /** The same for another state of the deck. */
  planActionsOnDocument(
    document: PptxDocument,
    actions: readonly EditorAction[],
    options: PlanOptions = {},
  ): { readonly transaction: PptxTransaction; readonly document: PptxDocument } {
    const measurements = this.measure(document, actions, options)
    const { transaction } = this.planDetached(document, actions, { ...options, measurements })
    return { transaction, document: this.applyTransactionToDocument(document, transaction) }
  }

  private measure(deck: PptxDocument, actions: readonly EditorAction[], options: PlanOptions): readonly unknown[] {
    return measureActions(deck, actions, this.measurer, (document, action, measurement) =>
      this.applyTransactionToDocument(
        document,
        this.planDetached(document, [action], { ...options, measurements: [measurement] }).transaction,
      ),
    )
  }

  private planDetached(document: PptxDocument, actions: readonly EditorAction[], options: object): PptxPlan {
    return this.request<{ plan: PptxPlan }>({ op: 'planDetachedActions', document, actions, options }).plan
  }

  /** A deck as the transaction leaves it; the session's own stays. */
  applyTransactionToDocument(document: PptxDocument, transaction: PptxTransaction): PptxDocument {
    return this.request<{ document: PptxDocument }>({ op: 'evaluateTransaction', document, transaction }).document
  }

  apply(planned: PptxTransaction, given: ApplyOptions = {}): PptxSessionChange {
    const { origin = 'local', trackUndo = true, continuesStep = false, isBesideTyping = false } = given
    const options = { origin, trackUndo, continuesStep, isBesideTyping }
    const transaction = { uid: crypto.randomUUID(), ...planned }
    const answer = this.request<PptxChangeAnswer>({ op: 'apply', transaction, options })
    const step = { joined: 'joined', below: 'changedBelow' } as const
    const place = answer.applied?.place
    return this.adopt(answer, origin, !trackUndo ? 'replaced' : place ? step[place] : 'changed')!
  }

  /**
   * Writes files into the package as one step that can be undone. The edits so far are kept: the files are laid over
   * what would be saved now, and the deck is read from there.
   */
  changeFiles(mutations: readonly PptxFileMutation[], { actorId, ...options }: PlanOptions & ApplyOptions = {}): void {
    if (this.coauthoring) {
      throw Object.assign(new Error('Writing package files is not available while co-authoring.'), {
        code: 'NotSupported',
        reason: 'coauthoring',
      })
    }
    const { transaction } = this.withAssets(() =>
      this.request<{ transaction: PptxTransaction }>({
        op: 'planPackageFiles',
        mutations,
        options: { timestamp: Date.now(), ...(actorId !== undefined && { actorId }) },
      }),
    )
    this.apply(transaction, options)
  }

  /** Nothing when there was nothing to undo. */
  undo(actorId?: string): PptxSessionChange | undefined {
    if (this.coauthoring) return undefined
    return this.adopt(this.request({ op: 'undo', ...(actorId && { actorId }) }), 'local', 'undone')
  }

  redo(actorId?: string): PptxSessionChange | undefined {
    if (this.coauthoring) return undefined
    return this.adopt(this.request({ op: 'redo', ...(actorId && { actorId }) }), 'local', 'redone')
  }

  /** The session as plain data, from which it can go on over the same file. */
  snapshot(): EditorSessionSnapshot {
    const { baseDocument, log, semanticLog } = this.request<
      Omit<EditorSessionSnapshot, 'document' | 'persistenceDomain'>
    >({ op: 'logs' })
    return {
      baseDocument,
      document: this.deck,
      log,
      ...(semanticLog && { semanticLog }),
      persistenceDomain: 'imported-source',
    }
  }

  /** Goes on from what an earlier session over the same file has kept. Its steps can't be undone any more. */
  restore({ document, log, semanticLog }: EditorSessionSnapshot): void {
    const { changes, state } = this.request<PptxChangeAnswer>({
      op: 'restore',
      document,
      log,
      ...(semanticLog && { semanticLog }),
    })
    this.replace(changes, state)
  }

  restoreCheckpoint(handle: number): void {
    const { changes, state } = this.request<PptxChangeAnswer>({ op: 'restoreCheckpoint', handle })
    this.replace(changes, state)
  }

  /** Another state takes the place of this one. */
  private replace(changes: PptxChanges, state: PptxHistoryState): void {
    this.state = state
    this.deck = adoptChanges(this.deck, changes)
    this.revision++
    this.trail.replaced()
    this.notify(this.changeOfOthers())
  }

  private changeOfOthers(): PptxSessionChange {
    return { document: this.deck, transaction: NO_CHANGE, inverse: NO_CHANGE, origin: 'remote' }
  }

  protected override afterBatch(): [PptxSessionChange] {
    return [this.changeOfOthers()]
  }

  /** A part of the package, such as a picture; nothing when it is missing. */
  readResource(request: { readonly path: string } | { readonly sourcePath: string; readonly relId: string }) {
    return this.request<PptxResource | null>({ op: 'readResource', ...request })
  }

  /** The bytes of a picture or another medium as it is in the file. */
  readPart({ relId, sourcePath, mediaPath }: PptxPictureSource): Uint8Array | undefined {
    const request = mediaPath ? { path: mediaPath } : relId && sourcePath ? { sourcePath, relId } : undefined
    const { bytes, base64 } = (request && this.readResource(request)) ?? {}
    return bytes ? Uint8Array.from(bytes) : base64 === undefined ? undefined : decodeBase64(base64)
  }

  /** The presentation as it is now. */
  saveBytes(): SavedPresentation {
    return this.withAssets(() => readably(() => this.withDiagnostics(this.live().save())))
  }

  /** The same in parts, between which the page lives on. Edits made meanwhile aren't in the file. */
  async saveInSteps(signal?: AbortSignal): Promise<SavedPresentation> {
    const kernel = this.live()
    const options = { slice: keepingSlice, ...(signal && { signal }) }
    // The kernel begins at once, and keeps the media that it has then.
    const writing = this.withAssets(() =>
      readablyInSteps(() => kernel.inSteps<Uint8Array>(() => kernel.save(), options)),
    )
    return this.withDiagnostics(new Uint8Array(await writing))
  }

  private withDiagnostics(bytes: Uint8Array<ArrayBuffer>): SavedPresentation {
    const { diagnostics = [] } = this.request<{ diagnostics?: readonly SaveDiagnostic[] }>({ op: 'saveDiagnostics' })
    return { bytes, diagnostics }
  }

  /** The kernel has the bytes of all media at hand while it makes a file. */
  private withAssets<Result>(save: () => Result): Result {
    const keepsNames = this.coauthoring !== undefined
    this.request({ op: 'setSaveTime', modified: new Date().toISOString(), keepsNames })
    const held = this.heldAssetIds.map((id) => [id, sharedAssets.held(id)])
    if (held.length > 0) this.request({ op: 'stageAssets', assets: Object.fromEntries(held) })
    try {
      return save()
    } finally {
      if (held.length > 0 && this.isOpen) this.request({ op: 'clearAssets' })
    }
  }

  private adopt(
    { changes, state, applied }: PptxChangeAnswer,
    origin: PptxChangeOrigin,
    step: 'changed' | 'changedBelow' | 'joined' | 'replaced' | 'undone' | 'redone',
  ): PptxSessionChange | undefined {
    this.state = state
    if (!applied) return undefined
    this.trail[step]()
    this.deck = adoptChanges(this.deck, changes)
    this.revision++
    const { transaction, inverse } = applied
    const change = { document: this.deck, transaction, inverse, origin }
    this.notify(change)
    return change
  }
}

const takesSlidesAway = ({ type }: EditorAction) => type === 'deleteSlide' || type === 'deleteSection'

/** There is always a slide to work on. */
function checkSlidesLeft({ slides }: PptxDocument, { operations }: PptxTransaction): void {
  let count = slides.length
  for (const { type } of operations) {
    if (type === 'insertSlide') count++
    else if (type === 'removeSlide') count--
  }
  if (count === 0) throw new Error('A presentation keeps at least one slide.')
}

/** Plans the actions and carries them out as one step. Nothing when a shared deck takes them later. */
export function applyEditorActions(
  session: PptxKernelSession,
  actions: readonly EditorAction[],
  { id, actorId, timestamp, ...options }: PlanOptions & ApplyOptions = {},
): PptxSessionChange | undefined {
  const facts = { ...(id && { id }), ...(actorId && { actorId }), ...(timestamp !== undefined && { timestamp }) }
  const plan = () => session.planEditorActions(actions, facts).transaction
  const checked = actions.some(takesSlidesAway) ? plan() : undefined
  if (checked) checkSlidesLeft(session.peekDocument(), checked)
  if (session.coauthoring) return session.coauthoring.apply(actions, options)
  const transaction = checked ?? plan()
  // What changes nothing is no step that people could undo.
  return transaction.operations.length > 0 ? session.apply(transaction, options) : undefined
}
