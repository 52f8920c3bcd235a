/*
 * Tests a snapshot by making its steps once more. It first compares ids and looks for slides
 * without content, then replays the gestures of the log on the base. The deck that results is
 * dropped, because only a failure on the way matters.
 */
import { KernelFailure } from '@/kernels/frame'
import type { PptxDocument, SemanticIntentLog } from '@/presentation/model'
import { planActions } from './actions/plan'
import { applyOperations } from './edit/operations'

export interface SnapshotRequest {
  readonly base: PptxDocument
  readonly current: PptxDocument
  readonly semanticLog: SemanticIntentLog
  /** One for each gesture. */
  readonly measurements?: readonly unknown[]
}

/** Refuses a deck that doesn't belong to its base, or whose steps can't be made any more. */
export function checkSnapshot(
  { base, current, semanticLog, measurements = [] }: SnapshotRequest,
  loadPart?: (path: string) => string | undefined,
): void {
  if (semanticLog.baseDocumentId !== base.id) {
    const message = `The steps belong to "${semanticLog.baseDocumentId}", not to "${base.id}".`
    throw new KernelFailure('SnapshotMismatch', message)
  }
  // A slide that failed to load is accepted when the base has one with the same id.
  const missing = current.slides.find(
    ({ loadError, id }) => loadError !== undefined && !base.slides.some((slide) => slide.id === id),
  )
  if (missing) {
    throw new KernelFailure('SnapshotMismatch', `The slide "${missing.id}" has no content that could be saved.`)
  }
  let deck = base
  // Each gesture is planned on the deck that the ones before it left, so their order counts. Its
  // measurement is found by index and may be undefined.
  for (const [index, { action, timestamp }] of semanticLog.gestures.entries()) {
    const options = { measurements: [measurements[index]], ...(timestamp !== undefined && { timestamp }) }
    const { transaction } = planActions(deck, [action], options, loadPart)
    deck = applyOperations(deck, transaction.operations).deck
  }
}
