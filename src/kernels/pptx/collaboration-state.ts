/*
 * Packs the deck, its log and its semantic log as JSON into a zip with one entry, and reads them
 * back. Slides shared with the root are written as their ids alone, so readState needs a root that
 * holds those slides. Neither function checks the format; checkCodec is a step of its own.
 */
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  PPTX_STATE_CODEC,
  type PptxDocument,
  type PptxSlide,
  type PptxTransactionLog,
  type SemanticIntentLog,
} from '@/presentation/model'

const ENTRY = 'state.json'

export interface CollaborationState {
  readonly deck: PptxDocument
  readonly log: PptxTransactionLog
  readonly semanticLog: SemanticIntentLog
}

/** A slide that is as the root package has it. */
interface SourceSlide {
  readonly sourceSlide: string
}

export function checkCodec(codec: unknown): void {
  if (codec === PPTX_STATE_CODEC) return
  throw new KernelFailure(
    'UnsupportedCodec',
    `The state format "${String(codec)}" is not supported. Use "${PPTX_STATE_CODEC}".`,
  )
}

/** The state of a shared deck, to be put over the package that everybody began with. Equal states give equal bytes. */
export function writeState({ deck, log, semanticLog }: CollaborationState, root: PptxDocument): Uint8Array {
  // Slides are compared as objects, not by content: one that was rebuilt with equal values is
  // written in full.
  const known = new Set(root.slides)
  const slides = deck.slides.map((slide): PptxSlide | SourceSlide =>
    known.has(slide) ? { sourceSlide: slide.id } : slide,
  )
  const text = JSON.stringify({ deck: { ...deck, slides }, log, semanticLog })
  return writeZip([createZipEntry(ENTRY, new TextEncoder().encode(text))])
}

export function readState(bytes: Uint8Array, root: PptxDocument): CollaborationState {
  const entry = readZip(bytes).get(ENTRY)
  if (!entry) throw new KernelFailure('InvalidPackage', 'The shared state is damaged: it holds no deck.')
  const state = JSON.parse(new TextDecoder().decode(entry.bytes())) as CollaborationState
  // The root's own slide objects are put back, so that writing the state again over the same root
  // finds them in the set and shortens them once more.
  const known = new Map(root.slides.map((slide) => [slide.id, slide]))
  const slides = state.deck.slides.map((slide) => {
    const { sourceSlide } = slide as unknown as Partial<SourceSlide>
    if (sourceSlide === undefined) return slide
    const found = known.get(sourceSlide)
    if (!found) throw new KernelFailure('SnapshotMismatch', 'The shared state belongs to another presentation.')
    return found
  })
  return { ...state, deck: { ...state.deck, slides } }
}
