/*
 * Adapts an open presentation session to what co-authoring asks of a document. A transaction is
 * first planned against the present deck, which yields the parts it needs and sets, and changes
 * the session only once the plan's carryOut runs. One that was made upon an earlier checkpoint is
 * rewritten for the present deck, with the help of the deck and the table line names kept for that
 * checkpoint. Those line names live beside the session, so applying and restoring have to change
 * both together.
 */
import {
  type CoauthoredDocument,
  DOCUMENT_SCOPE,
  expandAssetReferences,
  extractInlineMedia,
  hasInlineMedia,
  listAssetReferences,
  namePlacesMoved,
  type PlannedChange,
  referToAssets,
  type ReplayTransaction,
  scopeId,
} from '@/core/collaboration'
import { OfficeKernelError } from '@/core/kernels'
import { type CellNow, type EditorAction, isEditorActionType, type PptxDocument } from '../model'
import type { PptxKernelSession, PptxSessionChange } from '../session'
import {
  cellDetailsNow,
  changeDetails,
  chartDetails,
  computeWriteScopes,
  diagramDetails,
  lookDetails,
  SLIDE_LIST_SCOPE,
  slideScope,
  tableDetails,
} from './change-scopes'
import {
  checkCreatedIds,
  type ChooseCommentAuthor,
  type GivenNames,
  type IdSpace,
  idsInUse,
  prepareActions,
  type TakeId,
} from './created-ids'
import { joinedActions, letterChange, movedTexts } from './moved-texts'
import { withOriginals, withSlidePlace, withSlidesMoved } from './slide-places'
import { followActions, followCells, isLineAction, linesAfter, type TableLines } from './table-lines'

export type DeckTransaction = ReplayTransaction<EditorAction>

/** Whether any text within the intents begins like this. */
function carries(value: unknown, beginning: string): boolean {
  if (typeof value === 'string') return value.startsWith(beginning)
  return typeof value === 'object' && value !== null && Object.values(value).some((one) => carries(one, beginning))
}

function checkIntents({ intents, replayProtocol }: DeckTransaction): void {
  if (!Array.isArray(intents) || intents.length === 0) throw new Error('A transaction carries at least one intent')
  // Only protocol 2 refuses inline media; under protocol 1 it passes this check.
  if (replayProtocol === 2 && hasInlineMedia(intents)) {
    throw new Error(`Replay protocol ${replayProtocol} carries binaries by assetRef`)
  }
  for (const [index, intent] of intents.entries()) {
    if (!isEditorActionType(intent?.type)) {
      throw new Error(`Intent ${index} has unsupported command type ${String(intent?.type)}`)
    }
    if (carries(intent, 'blob:')) {
      throw new Error(`Intent ${index} carries a blob: URL; media must travel as a data URL`)
    }
  }
}

/** Letters need no ids. */
const takeNothing: TakeId = (space) => {
  // Throwing keeps a rewritten transaction from getting ids that the one it came from didn't have.
  throw new Error(`No ${space} is needed here`)
}

export interface SharedDeck extends CoauthoredDocument<EditorAction, PptxSessionChange> {
  /** Where the cells of tables have come by the last changes that were taken in together; nothing when all stayed. */
  readonly cellsMoved: CellNow | undefined
}

/** An open presentation as co-authoring sees it. */
export function sharedDeck(session: PptxKernelSession, commentAuthor: ChooseCommentAuthor): SharedDeck {
  // Shared by all calls of prepare for as long as this deck is open.
  const names: GivenNames = new Map()
  let lines: TableLines = new Map()
  let cellsMoved: CellNow | undefined
  /** The deck at each checkpoint. */
  const states = new Map<number, { readonly deck: PptxDocument; readonly lines: TableLines }>()
  const prepare = (actions: readonly EditorAction[], take: TakeId) =>
    referToAssets(prepareActions(session, actions, take, commentAuthor, names))
  return {
    format: 'pptx',
    negotiation: { supported: [1, 2], failure: (message) => new OfficeKernelError('NotSupported', message) },
    idSpaces: ['slideId', 'shapeId', 'commentId'] satisfies IdSpace[],
    idsInUse: (space) => idsInUse(session.peekDocument(), space as IdSpace),
    prepare,
    plan(transaction): PlannedChange<PptxSessionChange> {
      // The transaction is checked as it came, while its asset references are still unexpanded;
      // afterwards the inline check would look at other intents than those that were sent.
      checkIntents(transaction)
      const { id, actorId, timestamp } = transaction
      const intents = expandAssetReferences(transaction.intents)
      const before = session.peekDocument()
      const planned = session.planEditorActions(intents, { id, actorId, timestamp })
      // A clash of ids throws here, before anything has been applied, so a refused transaction
      // leaves the deck and the line names as they were.
      const failure = checkCreatedIds(before, documentAfter(session, planned.transaction), intents)
      if (failure) throw new Error(failure)
      const onLetters = letterChange(intents)
      const every = changeDetails(before, planned.transaction, intents)
      // The second list runs parallel to the intents: the moved elements for each nudge, undefined
      // for other actions, so its order and length must stay those of the intents.
      const all =
        lookDetails(intents, every) ??
        namePlacesMoved(
          every,
          intents.map((action) => (action.type === 'nudgeSelection' ? action.elementIds : undefined)),
        )
      // The first of these that has an answer decides; without one, the change needs just what it
      // sets.
      const { needs, sets } = tableDetails(intents, all, before) ??
        diagramDetails(intents) ??
        chartDetails(intents) ?? { needs: all, sets: all }
      // Formats go together with what others type and format, but not with another text.
      const within = (details: readonly string[], part?: string) =>
        part ? details.map((detail) => `${detail}/${part}`) : details
      // For a detail d, typing needs and sets d/typing, while formatting needs d/format but sets
      // d/look. Changes that aren't purely on letters keep the plain d.
      return {
        scopes: computeWriteScopes(planned.transaction),
        details: within(needs, onLetters),
        sets: within(sets, onLetters === 'format' ? 'look' : onLetters),
        isNoop: planned.transaction.operations.length === 0,
        carryOut(origin) {
          const result = session.apply(planned.transaction, { origin, trackUndo: false })
          // This takes the deck from before the change, because a table without names yet gets
          // them from its old rows and columns. With three rows 0, 1, 2, inserting one at index 1
          // as the first intent of transaction t gives 0, "t 0 0", 1, 2. It runs after apply, so
          // that a failure there leaves the names alone.
          lines = linesAfter(lines, before, { id, intents })
          return result
        },
      }
    },
    moved(transaction, madeUpon) {
      const before = states.get(madeUpon)
      // Without a kept state there is nothing to compare with, and the transaction stays as it is.
      if (!before) return transaction
      const deck = session.peekDocument()
      const followLines = followActions(before.lines, lines)
      // What the same edit did before to the original isn't in that deck.
      const onlyCopies = transaction.intents.every(({ type }) => /^duplicate(?:Slide|Elements)$/.test(type))
      const copied = (action: EditorAction) => (onlyCopies ? withOriginals(action, before.deck, deck) : action)
      // The order matters: a duplicated slide may first become a paste with an index of the old
      // deck, which withSlidePlace then carries over. A copy of the slide at index 2 gets index 3,
      // and 4 if somebody has put a slide in front meanwhile. Table lines come last.
      const follow = (action: EditorAction) => followLines(withSlidePlace(copied(action), before.deck, deck))
      const followed = movedTexts(transaction.intents, before.deck, deck, follow)
      const intents = followed && withSlidesMoved(followed, before.deck, deck)
      // The helpers hand back the same array when nothing had to change, so identity is enough to
      // skip preparing again. They give undefined when the target is gone, and then moved does
      // too.
      if (intents === transaction.intents) return transaction
      return intents && { ...transaction, intents: prepare(intents, takeNothing) }
    },
    remainder(transaction, { intents: others }) {
      const removed = new Set(
        others.flatMap((action) =>
          action.type === 'deleteSelection' ? action.elementIds.map((id) => elementScope(action.slideId, id)) : [],
        ),
      )
      const intents = movesWithout(transaction.intents, removed)
      // The removed list has everything that the others deleted, including elements that this
      // transaction never moved.
      return intents && { transaction: { ...transaction, intents }, removed: [...removed] }
    },
    movesParts: ({ intents }) => intents.some(isLineAction),
    partsNow(parts, since) {
      // An unknown checkpoint falls back to the present names, which leaves the parts unchanged.
      const before = states.get(since)?.lines ?? lines
      return before === lines ? parts : cellDetailsNow(parts, followCells(before, lines))
    },
    joined: joinedActions,
    // Duplicating a slide depends on the content of its source, although it doesn't write there.
    partsRead: (actions) =>
      actions.flatMap((action) => (action.type === 'duplicateSlide' ? [slideScope(action.slideId)] : [])),
    commentsOf: (actions) =>
      actions.flatMap((action) => {
        // A comment that has no id yet is left out, since nothing could refer to it.
        if (action.type !== 'addSlideComment' || action.id === undefined) return []
        const { id, parentId, text } = action
        return [{ id, text, ...(parentId !== undefined && { parentId }) }]
      }),
    isHeldBriefly: (scope) => scope === SLIDE_LIST_SCOPE || scope === DOCUMENT_SCOPE,
    checkpoint() {
      const checkpoint = session.checkpoint()
      // Deck and names are kept as a pair: moved reads old row and column numbers against exactly
      // this deck.
      states.set(checkpoint, { deck: session.peekDocument(), lines })
      return checkpoint
    },
    restore(checkpoint) {
      // The checkpoint must have been made here and not dropped since, as its names are read
      // without a check. If they weren't put back, later edits would be led to the wrong rows and
      // columns.
      session.restoreCheckpoint(checkpoint)
      ;({ lines } = states.get(checkpoint)!)
    },
    dropCheckpoint(checkpoint) {
      // From here on, transactions made upon this checkpoint are no longer rewritten by moved.
      states.delete(checkpoint)
      session.dropCheckpoint(checkpoint)
    },
    batch(change) {
      const before = lines
      session.batchChanges(change)
      // Identity tells whether any row or column was inserted or deleted, as linesAfter makes a
      // new map only then. The value covers the whole batch and is replaced by the next one.
      cellsMoved = lines === before ? undefined : followCells(before, lines)
    },
    // A getter, because the variable is assigned anew with each batch; a plain property would stay
    // at its first value.
    get cellsMoved() {
      return cellsMoved
    },
    media: {
      references: listAssetReferences,
      hasInline: hasInlineMedia,
      extract: extractInlineMedia,
      inDocument: () => listAssetReferences(session.peekDocument()),
      hold: (assetId, mediaType, bytes) => session.holdAsset(assetId, mediaType, bytes),
      held: (assetId) => session.heldAsset(assetId),
    },
  }
}

/**
 * Removed and moved elements are matched by this string, so both sides have to build it here.
 */
const elementScope = (slideId: string, id: string) => scopeId(['slide', slideId], ['element', id])

/** A move of several things without those that are removed; nothing when it has none of them, or no others. */
function movesWithout(
  actions: readonly EditorAction[],
  removed: ReadonlySet<string>,
): readonly EditorAction[] | undefined {
  if (removed.size === 0 || !actions.every(({ type }) => type === 'nudgeSelection')) return undefined
  const moves = actions as readonly Extract<EditorAction, { readonly type: 'nudgeSelection' }>[]
  const left = moves.map((action) => ({
    ...action,
    elementIds: action.elementIds.filter((id) => !removed.has(elementScope(action.slideId, id))),
  }))
  const isChanged = left.some(({ elementIds }, index) => elementIds.length < moves[index]!.elementIds.length)
  // Moving a and b while b is deleted leaves a move of a. If any one of several moves would end up
  // empty, there is no remainder at all.
  return isChanged && left.every(({ elementIds }) => elementIds.length > 0) ? left : undefined
}

/**
 * These are types of the planned operations, not of the intents. For others, documentAfter returns
 * the present deck itself and saves applying the transaction a second time.
 */
const CREATING: ReadonlySet<string> = new Set(['insertSlide', 'addElement', 'updateSlide'])

function documentAfter(
  session: PptxKernelSession,
  transaction: Parameters<PptxKernelSession['applyTransactionToDocument']>[1],
): PptxDocument {
  const document = session.peekDocument()
  // Most edits make nothing new.
  if (!transaction.operations.some(({ type }) => CREATING.has(type))) return document
  return session.applyTransactionToDocument(document, transaction)
}
