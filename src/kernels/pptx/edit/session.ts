/*
 * Holds a deck, its transaction log, its gesture log and its undo and redo stacks in one immutable
 * state, and replaces that state as a whole on each change. A new transaction is run by
 * `applyOperations`, which gives the next deck and the inverse operations; both sides form a step
 * that `withStep` puts on the stacks. Undo and redo run one side of the top step against the
 * present deck and move the step to the other stack. They also append to the transaction log, so
 * that log grows even when something is taken back. Changing methods answer with the differences
 * from the deck before, while `restore` sends the whole deck.
 */
import { KernelFailure } from '@/kernels/frame'
import type {
  PptxApplied,
  PptxChangeAnswer,
  PptxDocument,
  PptxHistoryState,
  PptxTransaction,
  PptxTransactionLog,
  SemanticEffect,
  SemanticGesture,
  SemanticIntentLog,
} from '@/presentation/model'
import { changesBetween, wholeDeck } from './changes'
import { applyOperations } from './operations'
import { areApart } from './apart'
import { exchanged } from './beside'

export interface ApplyOptions {
  /**
   * Only 'ai' makes a difference here: such a step counts as an application's and follows other
   * rules on the stacks.
   */
  readonly origin?: 'local' | 'remote' | 'ai'
  /**
   * True when left out. With false the transaction still changes the deck and enters the log, but
   * both stacks stay as they are, so undo passes over it.
   */
  readonly trackUndo?: boolean
  /** Belongs to the step before, if that is a person's too: one undo takes back both. */
  readonly continuesStep?: boolean
  /** A person is typing meanwhile: undoing takes that back first, unless this changes the same words. */
  readonly isBesideTyping?: boolean
  readonly semanticGestures?: readonly SemanticGesture[]
  readonly semanticEffect?: SemanticEffect
}

/**
 * One entry of a stack. It carries both directions, so it can move between the stacks without
 * looking at older decks.
 */
interface Step {
  readonly transaction: PptxTransaction
  readonly inverse: PptxTransaction
  readonly gestures: readonly SemanticGesture[]
  /** An application's. */
  readonly isOthers: boolean
}

interface State {
  readonly deck: PptxDocument
  readonly transactions: readonly PptxTransaction[]
  readonly gestures: readonly SemanticGesture[]
  /**
   * The last entry of either stack is its top: the next to redo here, the next to undo in `done`.
   */
  readonly undone: readonly Step[]
  readonly done: readonly Step[]
}

/** A deck with its history. Every state is a value, so that going back is taking an older one. */
export class EditSession {
  private state: State
  /**
   * Saving a state is keeping a reference. This holds only as long as states are replaced and
   * never changed in place.
   */
  private readonly checkpoints = new Map<number, State>()
  private lastCheckpoint = 0

  constructor(
    /** The deck as it was opened. */
    readonly base: PptxDocument,
  ) {
    this.state = { deck: base, transactions: [], gestures: [], undone: [], done: [] }
  }

  get deck(): PptxDocument {
    return this.state.deck
  }

  get history(): PptxHistoryState {
    return { canUndo: this.state.done.length > 0, canRedo: this.state.undone.length > 0 }
  }

  get log(): PptxTransactionLog {
    return { baseDocumentId: this.base.id, transactions: this.state.transactions }
  }

  get semanticLog(): SemanticIntentLog {
    return {
      format: 'semantic-intent-log',
      version: 1,
      baseDocumentId: this.base.id,
      gestures: this.state.gestures,
    }
  }

  /** Goes on with a deck that grew from the base in another session. */
  restore(deck: PptxDocument, log?: PptxTransactionLog, semanticLog?: SemanticIntentLog): PptxChangeAnswer {
    // Both stacks start empty, so nothing that led to this deck can be undone here. `base` stays
    // the one given to the constructor, and the logs go on naming its id.
    this.state = {
      deck,
      transactions: log?.transactions ?? [],
      gestures: semanticLog?.gestures ?? [],
      undone: [],
      done: [],
    }
    return this.whole()
  }

  apply(transaction: PptxTransaction, options: ApplyOptions = {}): PptxChangeAnswer {
    const { trackUndo = true, semanticGestures = [], semanticEffect = 'append' } = options
    const before = this.state
    const { deck, inverse } = applyOperations(before.deck, transaction.operations)
    // The inverse keeps the transaction's other facts and differs only in its operations.
    const step: Step = {
      transaction,
      inverse: { ...transaction, operations: inverse },
      gestures: semanticGestures,
      isOthers: options.origin === 'ai',
    }
    // Untracked changes take the stacks from the state before, which has no `place`, so the answer
    // has none either.
    const { place, done, undone }: Stacks = trackUndo ? withStep(before, step, deck, options) : before
    this.state = {
      deck,
      transactions: [...before.transactions, transaction],
      gestures: changedGestures(before.gestures, semanticGestures, semanticEffect),
      undone,
      done,
    }
    return this.answer(before.deck, {
      transaction,
      inverse: step.inverse,
      semanticGestures,
      semanticEffect,
      ...(place && { place }),
    })
  }

  undo(actorId?: string): PptxChangeAnswer {
    const step = this.state.done.at(-1)
    // With nothing to undo the state stays untouched, and the answer has no changes and no
    // `applied`.
    if (!step) return { changes: {}, state: this.history }
    return this.step(step, step.inverse, 'remove', actorId)
  }

  redo(actorId?: string): PptxChangeAnswer {
    const step = this.state.undone.at(-1)
    if (!step) return { changes: {}, state: this.history }
    return this.step(step, step.transaction, 'append', actorId)
  }

  /** Applies one side of a step that stands on a stack, and puts it on the other. */
  private step(
    step: Step,
    { operations, ...facts }: PptxTransaction,
    semanticEffect: SemanticEffect,
    actorId: string | undefined,
  ): PptxChangeAnswer {
    const before = this.state
    const isUndo = semanticEffect === 'remove'
    // The transaction that goes into the log names whoever undoes or redoes, if given; the step on
    // the stack keeps its own actor.
    const transaction = { ...facts, ...(actorId !== undefined && { actorId }), operations }
    // Somebody else may have deleted what the step was about.
    const { deck, inverse } = applyOperations(before.deck, operations, true)
    // The way back is the inverse of this very run, not the stored one, because the deck may have
    // changed since the step was made.
    const opposite = { ...(isUndo ? step.transaction : step.inverse), operations: inverse }
    const next: Step = isUndo ? { ...step, transaction: opposite } : { ...step, inverse: opposite }
    this.state = {
      deck,
      transactions: [...before.transactions, transaction],
      gestures: changedGestures(before.gestures, step.gestures, semanticEffect),
      undone: isUndo ? [...before.undone, next] : before.undone.slice(0, -1),
      done: isUndo ? before.done.slice(0, -1) : [...before.done, next],
    }
    return this.answer(before.deck, {
      transaction,
      inverse: opposite,
      semanticGestures: step.gestures,
      semanticEffect,
    })
  }

  /** Names the present state, which costs nothing. */
  checkpoint(): { readonly handle: number } {
    // Handles count up from 1 and are not given out again, even after one is dropped.
    this.checkpoints.set(++this.lastCheckpoint, this.state)
    return { handle: this.lastCheckpoint }
  }

  /** Returns to the given state, or the latest that was named. */
  restoreCheckpoint(handle = this.lastCheckpoint): PptxChangeAnswer {
    // The deck is kept before the state is replaced, as the answer compares the two. Logs and
    // stacks go back along with the deck, and the checkpoint stays, so one can return to it again.
    const before = this.state.deck
    const saved = this.checkpoints.get(handle)
    // This also happens without an argument, when nothing was named yet or the latest checkpoint
    // was dropped.
    if (!saved) throw new KernelFailure('NotFound', `There is no checkpoint ${handle}.`)
    this.state = saved
    return this.answer(before)
  }

  dropCheckpoint(handle: number): void {
    this.checkpoints.delete(handle)
  }

  whole(): PptxChangeAnswer {
    return { changes: wholeDeck(this.deck), state: this.history }
  }

  private answer(before: PptxDocument, applied?: PptxApplied): PptxChangeAnswer {
    return { changes: changesBetween(before, this.deck), state: this.history, ...(applied && { applied }) }
  }
}

interface Stacks extends Pick<State, 'done' | 'undone'> {
  readonly place?: PptxApplied['place']
}

/** The steps with a new one, which led to `deck`. */
function withStep(
  { done, undone }: Stacks,
  step: Step,
  deck: PptxDocument,
  { continuesStep, isBesideTyping }: ApplyOptions,
): Stacks {
  const last = done.at(-1)
  // Only a person's step may be joined or exchanged with the new one; an application's on top
  // prevents both.
  const typed = last?.isOthers ? undefined : last
  if (step.isOthers) {
    // What an application left alone can still be done again.
    const kept = undone.slice(undone.findLastIndex((one) => !areApart(one.transaction, step.transaction)) + 1)
    // When an exchange is possible, the resulting steps replace the last one, and 'below' tells
    // the caller that the new step is not on top. Otherwise it goes on top like any other.
    const both = isBesideTyping && typed && exchanged(typed, step, deck)
    if (!both) return { done: [...done, step], undone: kept }
    return { done: [...done.slice(0, -1), ...both], undone: kept, place: 'below' }
  }
  // A person's new step empties the redo stack. After an undo it also stands alone, since the step
  // now on top is not the one that was made just before.
  if (!continuesStep || !typed || undone.length > 0) return { done: [...done, step], undone: [] }
  return { done: done.with(-1, joined(typed, step)), undone: [], place: 'joined' }
}

/**
 * Undoing must run backwards. If the first step turns A into B and the second B into C, the joined
 * inverse goes from C to B and then from B to A.
 */
const joined = (first: Step, second: Step): Step => ({
  ...first,
  transaction: {
    ...first.transaction,
    operations: [...first.transaction.operations, ...second.transaction.operations],
  },
  inverse: { ...first.inverse, operations: [...second.inverse.operations, ...first.inverse.operations] },
  gestures: [...first.gestures, ...second.gestures],
})

/**
 * Gives the same list when no gestures come with the change, and otherwise a new one, so that
 * older states keep theirs.
 */
function changedGestures(
  gestures: readonly SemanticGesture[],
  changed: readonly SemanticGesture[],
  effect: SemanticEffect,
): readonly SemanticGesture[] {
  if (changed.length === 0) return gestures
  if (effect === 'append') return [...gestures, ...changed]
  const left = [...gestures]
  for (const gesture of changed.toReversed()) {
    // The latest match goes, by identity or by id: taking `a` from `[a, b, a]` leaves `[a, b]`. A
    // gesture that is not found is passed over.
    const index = left.findLastIndex((one) => one === gesture || (one.id !== undefined && one.id === gesture.id))
    if (index >= 0) left.splice(index, 1)
  }
  return left
}
