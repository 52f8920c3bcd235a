import {
  CoauthoringClient,
  type CoauthoredDocument,
  type CoauthoringOptions,
  CoauthoringRefusedError,
  type CollaborationAdapter,
  type Holder,
  type IdSegment,
  type Rejection,
  expandAssetReferences,
  refusalOf,
  extractInlineMedia,
  hasInlineMedia,
  listAssetReferences,
  referToAssets,
  scopeId,
  type ReplayTransaction,
  type SharedEdit,
} from '@/core/collaboration'
import {
  referencedVsdxAssets,
  type VsdxAction,
  type VsdxPage,
  type VsdxTransactionResult,
  withUnsetFields,
} from '../model'
import type { TransactionOptions, VsdxKernelEditorSession, VsdxProbe } from '../session'
import { withElementsCopied } from './copied-elements'
import { movedMembers } from './moved-members'
import { joinedActions, letterChange, movedTexts } from './moved-texts'
import { areSamePages, diffVsdxPages, type HistoryEntry, historyEntryOf, withLinesJoinedSince } from './page-diff'
import { GivenNumbers, type IdSpace, idsInUse, type Renamed, SharedNames, type TakeId } from './shared-names'
import { changedDetails, computeVsdxWriteScopes, hasGrown, PAGE_ORDER_SCOPE } from './write-scopes'

export type DrawingTransaction = ReplayTransaction<VsdxAction>

export interface DrawingCoauthoringOptions extends CoauthoringOptions<VsdxTransactionResult> {
  /** `leaseIdleMs` as hosts of drawings call it; for ever with Infinity. */
  readonly idleReleaseMs?: number
  readonly clock?: () => number
  readonly onStatus?: (status: DrawingStatus) => void
  /** Told of edits that were refused after they had been made. */
  readonly onRefused?: (error: CoauthoringRefusedError) => void
}

/** What happens to a shared drawing, for hosts that show it. */
export type DrawingStatus =
  | {
      readonly type: 'refused'
      readonly reason: string
      readonly holder?: Holder
      /** Edits that were in the drawing and were taken out again. */
      readonly droppedIds?: readonly string[]
    }
  /** An edit was made; its new elements and pages are called as `remap` says. */
  | { readonly type: 'remapped'; readonly remap: Renamed }
  | { readonly type: 'presence' }
  | { readonly type: 'assets-resolved'; readonly assetIds: readonly string[] }
  | { readonly type: 'asset-error'; readonly reason: string; readonly assetIds: readonly string[] }
  | { readonly type: 'error'; readonly reason: string }
  | { readonly type: 'ended'; readonly reason: string }

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
const refusedStatus = (reason: string, { holder }: Rejection) =>
  ({ type: 'refused', reason, ...(holder && { holder: { ...holder } }) }) as const

/** Why an edit isn't made at all, as hosts know it. */
function reasonOfRefusal({ reason, refusal = reason, holder, space }: Rejection): string {
  if (reason === 'ended') return 'VSDX collaboration is unavailable'
  if (reason === 'ids-exhausted') return `Id segment exhausted: ${space}`
  return reason === 'contested' && holder ? `Edit held by ${holder.displayName ?? holder.participantId}` : refusal
}

/** Why an edit was taken out again. */
function reasonOfDrop({ reason, refusal }: Rejection): string {
  if (reason === 'intent-not-applicable') return 'dependent-edit'
  if (reason !== 'refused' || refusal === 'asset-upload-failed') return refusal ?? reason
  return 'submission-rejected'
}

const ID_SPACES: readonly IdSpace[] = ['shapeId', 'commentId', 'pageId']

const carried = { identities: 'carried' } as const

/** All pages as the probed actions would leave them. */
function pagesAfter(session: VsdxKernelEditorSession, { pages, pageIds }: VsdxProbe): readonly VsdxPage[] {
  const changed = new Map(pages.map((page) => [page.id, page]))
  return pageIds.map((id) => changed.get(id) ?? session.getPage(id)!)
}

/** An edit that exchanges a picture tells its size, too. */
const withPictureSizes = (session: VsdxKernelEditorSession, intents: readonly VsdxAction[]): readonly VsdxAction[] =>
  intents.map((action) => {
    if (action.type !== 'element.update' || !hasInlineMedia(action.changes)) return action
    const page = session.getPage(action.pageId)
    const { width, height } = page?.elements.find(({ id }) => id === action.elementId) ?? {}
    return { ...action, changes: { ...(width !== undefined && { width, height }), ...action.changes } }
  })

/** Two people may have added pages of one name at the same moment: the later one gets the next that is free. */
function withFreePageNames(intents: readonly VsdxAction[], pages: readonly VsdxPage[]): readonly VsdxAction[] {
  if (!intents.some(({ type }) => type === 'page.add')) return intents
  const taken = new Set(pages.map(({ name }) => name))
  return intents.map((action) => {
    if (action.type !== 'page.add') return action
    let { name } = action.page
    while (taken.has(name)) {
      const [, begin, number] = /^(.*?)(\d{1,9})?$/s.exec(name)!
      name = number === undefined ? `${begin} 2` : `${begin}${Number(number) + 1}`
    }
    taken.add(name)
    return name === action.page.name ? action : { ...action, page: { ...action.page, name } }
  })
}

/** Pages that have grown stay as large when somebody else's edit lets them grow, too. */
function withRoomOf(
  intents: readonly VsdxAction[],
  before: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxAction[] {
  const moved = intents.map((action) => {
    if (action.type !== 'page.update') return action
    const [old, page] = [before, now].map((pages) => pages.find(({ id }) => id === action.pageId))
    if (!old || !page) return action
    const given = { width: old.width, height: old.height, ...action.changes }
    const [width, height] = [Math.max(given.width, page.width), Math.max(given.height, page.height)]
    const isSame = width === given.width && height === given.height
    return isSame || !hasGrown(old, given) || !('width' in action.changes || 'height' in action.changes)
      ? action
      : { ...action, changes: { ...action.changes, width, height } }
  })
  return moved.every((action, index) => action === intents[index]) ? intents : moved
}

type ElementPlace = readonly [pageId: number, elementId: string]

const elementScope = ([pageId, id]: ElementPlace) => scopeId(['page', pageId], ['element', id])

const removedElements = (actions: readonly VsdxAction[]): readonly ElementPlace[] =>
  actions.flatMap((action) =>
    action.type === 'elements.delete' ? action.elementIds.map((id) => [action.pageId, id] as const) : [],
  )

/** A move of several shapes without some of them; nothing when it has none of these, or no others. */
function withoutElements(
  actions: readonly VsdxAction[],
  removed: readonly ElementPlace[],
): readonly VsdxAction[] | undefined {
  const isRemoved = (pageId: number, id: string) => removed.some(([page, one]) => page === pageId && one === id)
  const left = actions.map((action) => {
    if (action.type !== 'elements.move') return action
    const elementIds = action.elementIds.filter((id) => !isRemoved(action.pageId, id))
    return elementIds.length === action.elementIds.length ? action : { ...action, elementIds }
  })
  const isChanged = left.some((action, index) => action !== actions[index])
  return isChanged && left.every((action) => action.type !== 'elements.move' || action.elementIds.length > 0)
    ? left
    : undefined
}

/** Edits in `settled` name everything as it shall be called. */
function sharedDrawing(
  session: VsdxKernelEditorSession,
  given: GivenNumbers,
  settled: WeakSet<readonly VsdxAction[]>,
  onNamed: (renamed: Renamed) => void,
): CoauthoredDocument<VsdxAction, VsdxTransactionResult> {
  /** The pages at each checkpoint. */
  const states = new Map<number, readonly VsdxPage[]>()
  return {
    format: 'vsdx',
    // Whatever else is granted, pictures travel inside the transactions.
    negotiation: { kind: 'pictures' },
    namesScopes: true,
    knowsItsVersion: true,
    idSpaces: ID_SPACES,
    idsInUse: (space) => idsInUse(session.peekPages(), space as IdSpace),
    prepare(actions, take: TakeId) {
      if (settled.has(actions)) return actions
      const names = new SharedNames(take, given, session.peekPages())
      const done: VsdxAction[] = []
      const pageNow = (pageId: number) => {
        const page = done.length > 0 && session.probe(done, carried).pages.find(({ id }) => id === pageId)
        return page || session.getPage(pageId)
      }
      for (const action of actions.map((one) => names.identified(one))) done.push(...names.referring(action, pageNow))
      names.settle()
      onNamed(names.renamed)
      return referToAssets(done.map(withUnsetFields))
    },
    plan(transaction) {
      const { actorId, source } = transaction
      const before = session.peekPages()
      const intents = withFreePageNames(expandAssetReferences(transaction.intents), before)
      const probe = session.probe(intents, carried)
      const after = pagesAfter(session, probe)
      const onLetters = letterChange(intents)
      const details = changedDetails(before, after, intents)
      return {
        scopes: computeVsdxWriteScopes(before, after),
        // Formats go together with what others type and format, but not with another text.
        details: onLetters ? details.map((detail) => `${detail}/${onLetters}`) : details,
        ...(onLetters === 'format' && { sets: details.map((detail) => `${detail}/look`) }),
        isNoop: probe.result.noop,
        carryOut: (origin) =>
          session.carryOut(intents, {
            ...carried,
            history: false,
            actorId,
            source: origin === 'local' ? source : 'collaboration',
          }),
      }
    },
    moved(transaction, madeUpon, madeTo) {
      const [before, after] = [madeUpon, madeTo].map((checkpoint) => states.get(checkpoint))
      const now = session.peekPages()
      const copied =
        before && after
          ? referToAssets(withElementsCopied(transaction.intents, before, after, now))
          : transaction.intents
      const texts = before ? movedTexts(copied, before, now) : copied
      const intents = before ? withRoomOf(movedMembers(texts, before, now), before, now) : texts
      return intents === transaction.intents ? transaction : { ...transaction, intents }
    },
    remainder(transaction, remover) {
      const removed = removedElements(remover.intents)
      const intents = withoutElements(transaction.intents, removed)
      return intents && { transaction: { ...transaction, intents }, removed: removed.map(elementScope) }
    },
    joined: joinedActions,
    isHeldBriefly: (scope) => scope === PAGE_ORDER_SCOPE,
    checkpoint() {
      const checkpoint = session.checkpoint()
      states.set(checkpoint, session.peekPages())
      return checkpoint
    },
    restore: (checkpoint) => session.restoreCheckpoint(checkpoint),
    dropCheckpoint(checkpoint) {
      states.delete(checkpoint)
      session.dropCheckpoint(checkpoint)
    },
    batch: (change) => session.batchChanges(change),
    media: {
      references: listAssetReferences,
      hasInline: hasInlineMedia,
      extract: (intents) => extractInlineMedia(withPictureSizes(session, intents)),
      inDocument: () => referencedVsdxAssets(session.peekPages()),
      hold: (assetId, mediaType, bytes) => session.holdAsset(assetId, mediaType, bytes),
      held: (assetId) => session.heldAsset(assetId),
    },
  }
}

/** A service that gives the same numbers twice would have different things called the same. */
function checkSegments(segments: readonly IdSegment[]): void {
  for (const [index, { space, start, count }] of segments.entries()) {
    const isKnown = ID_SPACES.some((one) => one === space)
    if (!isKnown || !(start > 0 && count > 0) || ![start, count, start + count].every(Number.isSafeInteger)) {
      throw new Error('Invalid VSDX id segment')
    }
    const isSame = (one: IdSegment) => one.space === space && one.start < start + count && start < one.start + one.count
    if (segments.slice(0, index).some(isSame)) throw new Error('Overlapping VSDX id segments')
  }
}

type Direction = 'undo' | 'redo'

/** An open drawing that several people work on. People take back their own steps, as long as nobody else has changed the same things. */
export class DrawingCoauthoringSession extends CoauthoringClient<VsdxAction, VsdxTransactionResult> {
  private readonly settled: WeakSet<readonly VsdxAction[]>
  private readonly listeners: Set<(status: DrawingStatus) => void>
  private readonly tell: (status: DrawingStatus) => void
  /** By the edit that is being made. */
  private renamed: Renamed | undefined
  /** As the service had confirmed it at the end. */
  private last: readonly VsdxPage[] | undefined
  private readonly history: Record<Direction, HistoryEntry[]> = { undo: [], redo: [] }
  /** Those that go together with the one before them. */
  private readonly continuing = new WeakSet<HistoryEntry>()
  /** Where the first step stood that was refused last. */
  private gap = Infinity

  constructor(
    private readonly drawing: VsdxKernelEditorSession,
    adapter: CollaborationAdapter<DrawingTransaction>,
    private readonly events: DrawingCoauthoringOptions = {},
  ) {
    if (adapter.format !== undefined && adapter.format !== 'vsdx') {
      throw new Error('Expected a VSDX collaboration adapter')
    }
    const { clock = events.now, idleReleaseMs = events.leaseIdleMs, onStatus } = events
    if (idleReleaseMs !== undefined && !(idleReleaseMs >= 0)) {
      throw new Error('VSDX idleReleaseMs must be non-negative or Infinity')
    }
    checkSegments(adapter.idSegments ?? [])
    if (drawing.isShared) throw new Error('VSDX collaboration is already connected')
    if (drawing.hasOwnEdits) throw new Error('Connect collaboration before editing the loaded base document')
    let detach = () => {}
    const given = new GivenNumbers()
    const settled = new WeakSet<readonly VsdxAction[]>()
    const listeners = new Set<(status: DrawingStatus) => void>(onStatus && [onStatus])
    const tell = (status: DrawingStatus) => {
      for (const listener of Array.from(listeners)) {
        try {
          listener(structuredClone(status))
        } catch (error) {
          events.onError?.(error)
        }
      }
    }
    super(
      sharedDrawing(drawing, given, settled, (renamed) => (this.renamed = renamed)),
      adapter,
      {
        ...events,
        ...(idleReleaseMs !== undefined && { leaseIdleMs: idleReleaseMs }),
        // More are wanted when that many are left, not only when there are fewer.
        idLowWatermark: (events.idLowWatermark ?? 16) + 1,
        renewMarginMs: events.renewMarginMs ?? ((left) => 0.4 * left),
        ...(clock && { now: clock }),
        onRollback(transactionId, outcome) {
          tell({ ...refusedStatus(reasonOfDrop(outcome), outcome), droppedIds: [transactionId] })
          events.onRollback?.(transactionId, outcome)
        },
        onParticipants(participants, own) {
          tell({ type: 'presence' })
          events.onParticipants?.(participants, own)
        },
        onAssetsResolved(assetIds) {
          tell({ type: 'assets-resolved', assetIds: [...assetIds] })
          events.onAssetsResolved?.(assetIds)
        },
        onAssetError(error, assetId) {
          tell({ type: 'asset-error', reason: textOf(error), assetIds: [assetId] })
          events.onAssetError?.(error, assetId)
        },
        onError(error, message) {
          tell({ type: 'error', reason: textOf(error) })
          events.onError?.(error, message)
        },
        onEnded: (reason) => {
          this.last = drawing.peekPages()
          detach()
          tell({ type: 'ended', reason })
          events.onEnded?.(reason)
        },
      },
    )
    this.settled = settled
    this.listeners = listeners
    this.tell = tell
    detach = drawing.attachCollaboration({
      apply: (actions, options) => this.write(actions, options),
      canStep: (direction) => {
        const pages = drawing.peekPages()
        return this.history[direction].findLast((entry) => entry[direction](pages)) !== undefined
      },
      step: (direction) => this.step(direction),
      takeNumber: (kind) => {
        if (this.idsLeft(kind) === 0) return undefined
        const number = this.takeId(kind)
        given.add(kind, number)
        return number
      },
      dispose: () => void this.leave(),
    })
  }

  /** Gives the function that ends it. */
  subscribe(listener: (status: DrawingStatus) => void): () => void {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  /** The drawing as the service has confirmed it, also after the end. */
  saveShadow(): Uint8Array<ArrayBuffer> {
    return this.drawing.saveBytes(this.last ?? this.atConfirmed(() => this.drawing.peekPages()))
  }

  private write(
    actions: readonly VsdxAction[],
    { history = true, source, actorId, isLate = false, continuesStep = false }: TransactionOptions,
  ): VsdxTransactionResult {
    const by = source === 'ai' || source === 'system' ? source : 'user'
    const noting = () => {
      const before = this.drawing.peekPages()
      return () => {
        if (this.renamed) this.tell({ type: 'remapped', remap: this.renamed })
        if (!history) return
        const { undo } = this.history
        const entry = historyEntryOf(before, this.drawing.peekPages())
        const place = isLate ? Math.min(this.gap, undo.length) : undo.length
        if (entry && continuesStep && place > 0) this.continuing.add(entry)
        if (entry) undo.splice(place, 0, entry)
        if (isLate) this.gap = Infinity
        else this.history.redo = []
        void edit.done.then(({ status }) => {
          const index = entry && status === 'rejected' ? undo.indexOf(entry) : -1
          if (index < 0) return
          undo.splice(index, 1)
          // What went on from it is the beginning now.
          if (undo[index] && !this.continuing.has(entry!)) this.continuing.delete(undo[index])
          this.gap = Math.min(this.gap, index)
        })
      }
    }
    const noteApplied = noting()
    // Pictures get into the drawing a moment later.
    const edit = this.edit(actions, { source: by, ...(actorId !== undefined && { actorId }) }, noting)
    if (edit.applied) noteApplied()
    return this.resultOf(edit)
  }

  private resultOf({ result, rejection, done }: SharedEdit<VsdxTransactionResult>): VsdxTransactionResult {
    if (rejection) {
      if (!rejection.cause) this.tell(refusedStatus(reasonOfRefusal(rejection), rejection))
      throw refusalOf(rejection)
    }
    void done.then((outcome) => {
      if (outcome.status === 'rejected') this.events.onRefused?.(new CoauthoringRefusedError(outcome))
    })
    const nothing = { noop: true, createdIds: [], affectedIds: [], deletedIds: [] }
    return result ?? { revision: this.drawing.getRevision(), ...nothing }
  }

  /** All that belongs together: on both ways, it is the last one of those to redo that tells whether to go on. */
  private step(direction: Direction): void {
    let isMade = this.stepOnce(direction)
    while (isMade && this.continuing.has(this.history.redo.at(-1)!)) isMade = this.stepOnce(direction)
  }

  private stepOnce(direction: Direction): boolean {
    const entry = this.history[direction].at(-1)
    if (!entry) return false
    const wanted = entry[direction](this.drawing.peekPages())
    const intents = wanted && this.actionsTo(wanted)
    if (!intents) {
      // What others have changed, or can't be taken back exactly, isn't taken back. The next step is the one before it.
      this.history[direction].pop()
      throw new CoauthoringRefusedError({ status: 'rejected', reason: 'refused', refusal: 'history-conflict' })
    }
    this.settled.add(intents)
    this.resultOf(this.edit(intents))
    this.history[direction].pop()
    this.history[direction === 'undo' ? 'redo' : 'undo'].push(entry)
    return true
  }

  /** What makes exactly these pages of those that are there; nothing when no actions do. */
  private actionsTo(planned: readonly VsdxPage[]): readonly VsdxAction[] | undefined {
    const pagesWith = (actions: readonly VsdxAction[]) => pagesAfter(this.drawing, this.drawing.probe(actions, carried))
    const now = this.drawing.peekPages()
    const actions = diffVsdxPages(now, planned)
    if (!actions) return undefined
    const pages = pagesWith(actions)
    const wanted = withLinesJoinedSince(planned, now, pages)
    if (areSamePages(pages, wanted)) return actions
    // Shapes that are added get what they lack, such as a font, and lines that they hold find a way of their own.
    const corrected = diffVsdxPages(pages, wanted)?.filter(({ type }) => type === 'element.update')
    const all = [...actions, ...(corrected ?? [])]
    return areSamePages(pagesWith(all), wanted) ? all : undefined
  }
}
