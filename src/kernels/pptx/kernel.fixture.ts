/*
 * Drives a kernel through its requests, so that tests edit, save and reopen a presentation without
 * touching its insides. `run` plans actions and applies the transaction that comes out, `model`
 * asks for the present state, and `saved` goes through bytes into a fresh kernel. The deck holds
 * no state besides its kernel.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { readZip } from '@/ooxml'
import type { EditorAction, PptxChangeAnswer, PptxDocument, PptxElement, PptxPlan } from '@/presentation/model'
import { createKernel } from './index'

/** A presentation that is edited and saved as an application does it. */
export class Deck {
  private constructor(readonly kernel: OfficeKernelInstance) {}

  /** Two slides: a title with a subtitle, and an empty one. */
  static create(): Deck {
    const kernel = OfficeKernelInstance.from(createKernel)
    const slideSize = { width: 960, height: 540 }
    kernel.request({
      op: 'openModel',
      document: { id: 'new', version: 1, slideSize, slides: [] },
      generatedDocument: true,
    })
    const deck = new Deck(kernel)
    deck.run(
      { type: 'createSlide' },
      { type: 'createSlide' },
      { type: 'applySlideLayout', slideId: '256', layout: 'title' },
    )
    return deck
  }

  static open(bytes: Uint8Array): Deck {
    const kernel = OfficeKernelInstance.from(createKernel)
    kernel.request({ op: 'configure', id: 'deck' })
    // The kernel gets a copy, so the caller can open the same bytes again.
    kernel.open(bytes.slice())
    return new Deck(kernel)
  }

  plan(...actions: EditorAction[]): PptxPlan {
    // The fixed timestamp keeps plans alike from run to run.
    return this.kernel.request<{ plan: PptxPlan }>({ op: 'planActions', actions, options: { timestamp: 0 } }).plan
  }

  run(...actions: EditorAction[]): PptxChangeAnswer {
    // The actions of one call become one transaction.
    return this.kernel.request({ op: 'apply', transaction: this.plan(...actions).transaction })
  }

  undo(): void {
    this.kernel.request({ op: 'undo' })
  }

  get model(): PptxDocument {
    // Each read sends a request and builds a new object; the slides come apart from the other
    // fields and are put back here.
    const { changes } = this.kernel.request<PptxChangeAnswer>({ op: 'state' })
    return { ...changes.set, slides: changes.slides } as unknown as PptxDocument
  }

  /** The element of a slide with this name or of this type. */
  element<Type extends PptxElement['type']>(type: Type, slide = 0): Extract<PptxElement, { readonly type: Type }> {
    // The last match is taken, so an element just added on top is found before older ones.
    const found = this.model.slides[slide]!.elements.findLast((one) => one.type === type)
    if (!found) throw new Error(`Slide ${slide} has no ${type}`)
    return found as Extract<PptxElement, { readonly type: Type }>
  }

  saved(): Deck {
    return Deck.open(this.kernel.save())
  }

  /** Saved and opened with other markup in some of its parts, as another program may have written it. */
  rewritten(changes: Readonly<Record<string, (markup: string) => string>>): Deck {
    const bytes = this.kernel.save()
    const parts = readZip(bytes)
    const kernel = OfficeKernelInstance.from(createKernel)
    const mutations = Object.entries(changes).map(([path, change]) => {
      // A path that isn't in the package gives the empty string, so `change` can also write a new
      // part.
      const markup = change(new TextDecoder().decode(parts.get(path)?.bytes()))
      return { kind: 'upsert', path, bytes: [...new TextEncoder().encode(markup)] }
    })
    // The changes have to be set before `open`, which applies them and answers with the new bytes.
    // This kernel serves for that alone.
    kernel.request({ op: 'configurePackageWorkspace', operation: 'packageOverlay', mutations })
    return Deck.open(kernel.open<{ bytes: Uint8Array }>(bytes.slice()).bytes)
  }
}
