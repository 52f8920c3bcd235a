import { KernelFailure } from '@/kernels/frame'
import type { PptxDocument, PptxTransaction } from '@/presentation/model'
import { applyOperations } from './edit/operations'

const KEPT = 4

/** A deck that a request brings along or names. */
export interface DeckRequest {
  readonly document?: PptxDocument
  /** "current", or what an earlier evaluation answered. */
  readonly documentRef?: string
}

/** Decks beside the session's own, for planning what others do. */
export class DetachedDecks {
  private readonly kept = new Map<string, PptxDocument>()
  private count = 0

  deckOf({ document, documentRef }: DeckRequest, current: PptxDocument | undefined): PptxDocument {
    const deck = document ?? (documentRef === 'current' ? current : this.kept.get(documentRef ?? ''))
    if (!deck) throw new KernelFailure('NotFound', `The presentation "${documentRef ?? ''}" is no longer at hand.`)
    return deck
  }

  evaluate(deck: PptxDocument, transaction: PptxTransaction, keep: boolean) {
    const document = applyOperations(deck, transaction.operations).deck
    if (!keep) return { document }
    const ref = `deck-${++this.count}`
    this.kept.set(ref, document)
    if (this.kept.size > KEPT) this.kept.delete(this.kept.keys().next().value!)
    return { document, ref }
  }
}
