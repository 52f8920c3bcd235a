import { sharedAssets } from '@/core/collaboration'
import { beginSession, beginSessionInSteps, type EditHook, KernelSession, readably } from '@/core/documents'
import { OfficeKernelError, type OfficeKernelInstance } from '@/core/kernels'
import {
  applyVsdxChanges,
  referencedVsdxAssets,
  validateVsdxAction,
  type VsdxAction,
  type VsdxChanges,
  type VsdxElement,
  type VsdxPage,
  type VsdxStencil,
  type VsdxTransactionResult,
  type VsdxTransactionSource,
  withUnsetFields,
  VSDX_STATE_CODEC,
} from '../model'
import type { DrawingReply, DrawingState, OpenedDrawing } from './kernel'
import { picturePreviews } from './picture-previews'

export interface VsdxSnapshot {
  readonly pages: readonly VsdxPage[]
  readonly revision: number
  readonly stateId: number
}

export interface VsdxSessionChange {
  readonly kind: 'transaction' | 'undo' | 'redo' | 'replace'
  readonly source?: VsdxTransactionSource
  readonly actorId?: string
  readonly result?: VsdxTransactionResult
}

export interface TransactionOptions {
  /** The revision that the actions were planned against; another one refuses them. */
  readonly baseRevision?: number
  readonly source?: VsdxTransactionSource
  readonly actorId?: string
  /** New ids come with the actions. */
  readonly identities?: 'carried'
  /** False for a change that can't be undone. */
  readonly history?: boolean
  /** Typing goes on after an application's change: one undo takes back all of it. */
  readonly continuesStep?: boolean
  /** A person is typing meanwhile: undoing takes that back first, if this changes other things. */
  readonly isBesideTyping?: boolean
  /** It had been taken out of a shared drawing: undoing takes back first what was done since. */
  readonly isLate?: boolean
}

export interface VsdxProbe {
  /** The pages that the actions would change, as they would be. */
  readonly pages: readonly VsdxPage[]
  readonly pageIds: readonly number[]
  readonly result: VsdxTransactionResult
}

/** For so long a save may hold up the page. */
const SLICE = 8

const randomNumber = () => 2 ** 40 + Math.floor(Math.random() * 2 ** 40)

export type TransactionNormalizer = (actions: readonly VsdxAction[]) => readonly VsdxAction[]

export interface VsdxEditHook extends EditHook {
  /** Throws when the edit is refused. */
  apply(actions: readonly VsdxAction[], options: TransactionOptions): VsdxTransactionResult
  canStep(direction: 'undo' | 'redo'): boolean
  step(direction: 'undo' | 'redo'): void
  /** One that nobody else gives to a new thing; nothing when there are none left. */
  takeNumber(kind: 'shapeId' | 'pageId' | 'commentId'): number | undefined
}

/** A changed entry of the package after a save. */
export interface VsdxPackageMutation {
  readonly path: string
  readonly kind: 'add' | 'replace' | 'remove'
  readonly bytes: number
}

type Heard = [snapshot: VsdxSnapshot, change: VsdxSessionChange | undefined]

/** An open drawing: its pages as plain records. Those that a change leaves alone stay the same objects. */
export class VsdxKernelEditorSession extends KernelSession<Heard, VsdxEditHook> {
  private pages: readonly VsdxPage[]
  private state: DrawingState
  private snapshot: VsdxSnapshot | undefined
  private normalizer: TransactionNormalizer | undefined
  private lowestShapeId: number
  /** The state that others can have, too: that of the file, or what was shared last. */
  private commonStateId: number
  private lastSave: Promise<void> | undefined

  constructor(kernel: OfficeKernelInstance, opened: OpenedDrawing) {
    super(kernel)
    this.pages = opened.model.pages
    this.state = opened.state
    this.commonStateId = opened.state.stateId
    this.lowestShapeId = -highestShapeId(opened.source.pages.map(({ shapes }) => shapes).flat())
    this.noteShapeIds(this.pages)
  }

  /** Opens the bytes, with a shared state or other pages if some are given. A kernel that fails is closed. */
  static open(
    kernel: OfficeKernelInstance,
    bytes: Uint8Array,
    pages?: readonly VsdxPage[],
    state?: Uint8Array,
  ): { readonly session: VsdxKernelEditorSession; readonly opened: OpenedDrawing } {
    return beginSession(kernel, () => VsdxKernelEditorSession.begin(kernel, kernel.open(bytes), pages, state))
  }

  /** As `open`, in parts between which the page lives on. */
  static openInSteps(
    kernel: OfficeKernelInstance,
    bytes: Uint8Array,
    { pages, state, signal }: { pages?: readonly VsdxPage[]; state?: Uint8Array; signal?: AbortSignal } = {},
  ): Promise<{ readonly session: VsdxKernelEditorSession; readonly opened: OpenedDrawing }> {
    const begin = (opened: OpenedDrawing) => VsdxKernelEditorSession.begin(kernel, opened, pages, state)
    return beginSessionInSteps(kernel, () => kernel.open(bytes), begin, signal && { signal })
  }

  private static begin(
    kernel: OfficeKernelInstance,
    opened: OpenedDrawing,
    pages: readonly VsdxPage[] | undefined,
    state: Uint8Array | undefined,
  ) {
    const session = new VsdxKernelEditorSession(kernel, opened)
    if (state) session.restoreCollaborationState(state)
    if (pages) session.adopt(kernel.request({ op: 'replacePages', pages, baseline: true }))
    session.commonStateId = session.state.stateId
    return { session, opened }
  }

  /** What a shared drawing holds beyond its file, for those who open that file later. */
  exportCollaborationState(): Uint8Array<ArrayBuffer> {
    const comments = this.pages.flatMap(({ comments: own = [], elements }) => [
      ...own,
      ...elements.flatMap((element) => element.comments ?? []),
    ])
    const highestIds = {
      pageId: Math.max(0, ...this.pages.map(({ id }) => id)),
      shapeId: -this.lowestShapeId,
      commentId: Math.max(0, ...comments.map(({ id }) => Number(/^comment-(\d+)$/.exec(id)?.[1] ?? 0))),
    }
    this.request({ op: 'exportCollaborationState', codec: VSDX_STATE_CODEC, highestIds })
    return this.stagedBytes()
  }

  /** Lays the state over the drawing, whose file must be the one that it was made from. */
  private restoreCollaborationState(bytes: Uint8Array): void {
    this.request({ op: 'restoreCollaborationState', codec: VSDX_STATE_CODEC, byteLength: bytes.length })
    const { model, state } = this.live().open<Pick<OpenedDrawing, 'model' | 'state'>>(bytes)
    this.pages = model.pages
    this.state = state
    this.noteShapeIds(this.pages)
  }

  /** Read only. */
  peekPages(): readonly VsdxPage[] {
    return this.pages
  }

  getPage(id: number): VsdxPage | undefined {
    return this.pages.find((page) => page.id === id)
  }

  getRevision(): number {
    return this.state.revision
  }

  getStateId(): number {
    return this.state.stateId
  }

  getSnapshot(): VsdxSnapshot {
    const { revision, stateId } = this.state
    return (this.snapshot ??= { pages: this.pages, revision, stateId })
  }

  /** Every later transaction's actions pass through the function. */
  setTransactionNormalizer(normalizer: TransactionNormalizer | undefined): void {
    this.normalizer = normalizer
  }

  normalizeTransaction(actions: readonly VsdxAction[]): readonly VsdxAction[] {
    return this.normalizer ? this.normalizer(actions) : actions
  }

  execute(action: VsdxAction, options?: TransactionOptions): VsdxTransactionResult {
    return this.transact([action], options)
  }

  /** Carries out all actions or none, as one step that can be undone. */
  transact(actions: readonly VsdxAction[], options: TransactionOptions = {}): VsdxTransactionResult {
    const { baseRevision } = options
    if (!this.coauthoring) return this.carryOut(actions, options)
    if (baseRevision !== undefined && baseRevision !== this.getRevision()) {
      throw new OfficeKernelError('RevisionConflict', 'VSDX revision conflict', { baseRevision })
    }
    return this.coauthoring.apply(this.normalizeTransaction(actions), options)
  }

  /** The same without asking co-authoring, which uses it itself. */
  carryOut(actions: readonly VsdxAction[], options: TransactionOptions = {}): VsdxTransactionResult {
    const { actorId, isLate: _, ...request } = options
    const { source } = options
    const reply = this.request<DrawingReply & { result: VsdxTransactionResult }>({
      op: 'apply',
      actions: this.checked(this.normalizeTransaction(actions)),
      ...request,
    })
    const result = { ...reply.result, ...(source && { source }), ...(actorId && { actorId }) }
    this.adopt(reply)
    if (!result.noop) this.tell({ kind: 'transaction', source, actorId, result })
    return result
  }

  /** What the actions would do, without doing it. */
  probe(actions: readonly VsdxAction[], options: Pick<TransactionOptions, 'identities'> = {}): VsdxProbe {
    const { changes, result } = this.request<{ changes?: VsdxChanges; result: VsdxTransactionResult }>({
      op: 'probe',
      actions: this.checked(actions),
      ...options,
    })
    const pages = changes ? applyVsdxChanges(this.pages, changes) : this.pages
    return { pages: pages.filter((page) => !this.pages.includes(page)), pageIds: pages.map(({ id }) => id), result }
  }

  private checked(actions: readonly VsdxAction[]): VsdxAction[] {
    return actions.map((action) => {
      validateVsdxAction(action)
      return withUnsetFields(action)
    })
  }

  /** Several people work on the drawing. */
  get isShared(): boolean {
    return this.coauthoring !== undefined
  }

  /** Undoing and the numbers of new shapes go to co-authoring too. */
  override attachCollaboration(hook: VsdxEditHook): () => void {
    const end = super.attachCollaboration(hook)
    return () => {
      if (this.coauthoring === hook) this.commonStateId = this.state.stateId
      end()
    }
  }

  /** Whether it was changed since it was opened or shared last. */
  get hasOwnEdits(): boolean {
    return this.state.stateId !== this.commonStateId
  }

  restoreCheckpoint(handle: number): void {
    this.adopt(this.request<DrawingReply>({ op: 'restoreCheckpoint', handle }))
    this.tell({ kind: 'replace' })
  }

  get canUndo(): boolean {
    return this.coauthoring ? this.coauthoring.canStep('undo') : this.state.canUndo
  }

  get canRedo(): boolean {
    return this.coauthoring ? this.coauthoring.canStep('redo') : this.state.canRedo
  }

  undo(): VsdxSnapshot {
    return this.step('undo')
  }

  redo(): VsdxSnapshot {
    return this.step('redo')
  }

  private step(kind: 'undo' | 'redo'): VsdxSnapshot {
    if (this.coauthoring) {
      this.coauthoring.step(kind)
      return this.getSnapshot()
    }
    const reply = this.request<DrawingReply & { applied: boolean }>({ op: kind })
    this.adopt(reply)
    if (reply.applied) this.tell({ kind })
    return this.getSnapshot()
  }

  /** Puts other pages in the place of all. What can be undone is forgotten. */
  replacePages(pages: readonly VsdxPage[]): void {
    const reply = this.request<DrawingReply>({ op: 'replacePages', pages })
    this.adopt(reply)
    if (reply.changes) this.tell({ kind: 'replace' })
  }

  /** A `sourceShapeId` for a new element that nothing in the drawing has, nor the given set. */
  nextSourceShapeId(taken: ReadonlySet<number> = new Set()): number {
    // Shapes can do with a large number that nobody else is likely to hit upon, pages can't.
    if (this.isShared) return -(this.coauthoring?.takeNumber('shapeId') ?? randomNumber())
    let id = this.lowestShapeId - 1
    while (taken.has(id)) id--
    return id
  }

  /** The id of a new element, where the session gives it: shared drawings call elements after their numbers. */
  sharedElementId(sourceShapeId: number): string | undefined {
    return this.isShared ? `shape-${-sourceShapeId}` : undefined
  }

  /** The id of a new comment, where the session gives it. */
  sharedCommentId(): string | undefined {
    const number = this.coauthoring?.takeNumber('commentId')
    return number === undefined ? undefined : `comment-${number}`
  }

  /** An id for a new page. */
  nextPageId(): number {
    return this.coauthoring?.takeNumber('pageId') ?? Math.max(-1, ...this.pages.map(({ id }) => id)) + 1
  }

  /** The drawing's bytes, of other pages if some are given. `preparePictures` comes first. */
  saveBytes(pages?: readonly VsdxPage[]): Uint8Array<ArrayBuffer> {
    this.request({ op: 'stageSave', ...this.saveRequest(pages) })
    return this.stagedBytes()
  }

  /** The same without stopping the page: `pause` is awaited every few milliseconds. Edits made meanwhile aren't in it. */
  async saveInSteps(pages: readonly VsdxPage[], pause: () => Promise<void>): Promise<Uint8Array<ArrayBuffer>> {
    const before = this.lastSave
    let done = () => {}
    const mine = new Promise<void>((resolve) => (done = resolve))
    this.lastSave = mine
    try {
      if (before) await before
      this.request({ op: 'beginSave', ...this.saveRequest(pages) })
      while (!this.request<{ isReady: boolean }>({ op: 'continueSave', milliseconds: SLICE }).isReady) await pause()
      return this.stagedBytes()
    } finally {
      if (this.lastSave === mine) this.lastSave = undefined
      done()
    }
  }

  private saveRequest(pages: readonly VsdxPage[] | undefined) {
    const fallbacks = picturePreviews(pages ?? this.pages)
    const named = [...referencedVsdxAssets(pages ?? this.pages).keys()]
    const held = named.flatMap((id) => {
      const base64 = sharedAssets.held(id)
      return base64 === undefined ? [] : [[id, base64] as const]
    })
    return {
      modified: new Date().toISOString(),
      ...(pages && pages !== this.pages && { pages }),
      ...(fallbacks && { fallbacks }),
      ...(held.length && { assets: Object.fromEntries(held) }),
    }
  }

  private stagedBytes(): Uint8Array<ArrayBuffer> {
    return readably(() => this.live().save())
  }

  saveMutations(): readonly VsdxPackageMutation[] {
    return this.request<{ mutations: readonly VsdxPackageMutation[] }>({ op: 'saveMutations' }).mutations
  }

  /** The drawing's own masters as shapes to place. */
  async documentStencil(): Promise<VsdxStencil> {
    const kernel = this.live()
    const read = () => kernel.request({ op: 'documentStencil' })
    return (await kernel.inSteps<{ stencil: VsdxStencil }>(read)).stencil
  }

  private adopt({ state, changes }: DrawingReply): void {
    this.state = state
    this.snapshot = undefined
    if (!changes) return
    const before = this.pages
    this.pages = applyVsdxChanges(before, changes)
    this.noteShapeIds(this.pages.filter((page) => !before.includes(page)))
  }

  private noteShapeIds(pages: readonly VsdxPage[]): void {
    const visit = (element: VsdxElement) => {
      this.lowestShapeId = Math.min(this.lowestShapeId, -Math.abs(element.sourceShapeId || 0))
      if (element.kind === 'shape') element.children?.forEach(visit)
    }
    for (const { elements } of pages) elements.forEach(visit)
  }

  private tell(change: VsdxSessionChange): void {
    this.notify(this.getSnapshot(), change)
  }
}

interface SourceShape {
  readonly id: number
  readonly children?: readonly SourceShape[]
}

function highestShapeId(shapes: readonly SourceShape[]): number {
  return shapes.reduce((highest, { id, children = [] }) => Math.max(highest, id, highestShapeId(children)), 0)
}
