/*
 * Keeps a notebook with its undo and redo states as documents that share unchanged pages and
 * elements by identity. An edit enters through replace or replacePage, is validated, gets its
 * unchanged parts swapped for the old records by withKnownRecords, and ends in install, which
 * pushes the current document onto the past, trims it and clears the future. Undo and redo only
 * move documents between the two lists. Weights, dirtiness and the test for an empty step all
 * compare by identity, so a record must be replaced and not mutated.
 */
import type { FindBrush } from './brushes/brush'
import { getBrushPlugin } from './brushes/registry'
import { NotebookFailure } from './failure'
import { bytesOfElement, elementsEqual, elementText } from './page-facts'
import { type NotebookDocument, type NotebookElement, NOTEBOOK_LIMITS, type NotebookPage } from './records'
import { checkPage, validateNotebook } from './validate'

export const HISTORY_STEPS = 200

/** Most bytes of elements that only undo states use. */
const UNDO_BYTES = 32 * 2 ** 20

/** States before the current one, the oldest first, and undone ones, the next redo last. */
export interface StoredHistory {
  readonly past: readonly NotebookDocument[]
  readonly future: readonly NotebookDocument[]
}

interface State {
  readonly document: NotebookDocument
  /** Bytes of the elements that its neighbour towards the present lacks: they live for this state alone. */
  readonly weight: number
}

const elementsOf = (page: NotebookPage): NotebookElement[] => [
  ...(page.background ? [page.background] : []),
  ...page.layers.flatMap(({ elements }) => elements),
]

/**
 * Pages that both documents hold as the same object are skipped, and so is an element that a
 * changed page of the neighbour still holds. Adding a stroke thus leaves the earlier state at 0,
 * as its elements live on in the next one, while erasing a stroke of 300 bytes gives it 300.
 */
function weightBeside(document: NotebookDocument, neighbour: NotebookDocument): number {
  const shared = new Set(neighbour.pages)
  const changed = document.pages.filter((page) => !shared.has(page))
  if (!changed.length) return 0
  const own = new Set(document.pages)
  const there = new Set(neighbour.pages.filter((page) => !own.has(page)).flatMap(elementsOf))
  let weight = 0
  for (const page of changed)
    for (const element of elementsOf(page)) if (!there.has(element)) weight += bytesOfElement(element)
  return weight
}

/** The same page, with the old records wherever they say the same; the old page itself when all of it does. */
function withKnownRecords(page: NotebookPage, old: NotebookPage): NotebookPage {
  if (page === old) return old
  const known = new Set(elementsOf(old))
  let byId: Map<string, NotebookElement> | undefined
  // Looks through the whole page by id, background included, so an element moved to another layer
  // keeps its old record. Equality is that of JSON text: the same values in another key order
  // count as a change.
  const settle = <Element extends NotebookElement>(element: Element): Element => {
    if (known.has(element)) return element
    byId ??= new Map([...known].map((candidate) => [candidate.id, candidate]))
    const same = byId.get(element.id)
    return same && elementsEqual(same, element) ? (same as Element) : element
  }
  const layers = page.layers.map((layer) => ({ ...layer, elements: layer.elements.map(settle) }))
  const settled = { ...page, layers, ...(page.background && { background: settle(page.background) }) }
  return isSamePage(settled, old) ? old : settled
}

/**
 * Expects the elements of a to be settled against b, since it compares them by identity. The
 * element counts in the frame are needed because every() visits only the indexes of a and would
 * miss further elements in b.
 */
function isSamePage(a: NotebookPage, b: NotebookPage): boolean {
  const frame = ({ layers, background, ...own }: NotebookPage) =>
    JSON.stringify([own, layers.map(({ elements, ...layer }) => [layer, elements.length])]) +
    (background ? elementText(background) : '')
  const [one, other] = [a.layers, b.layers]
  return (
    one.length === other.length &&
    frame(a) === frame(b) &&
    one.every(({ elements }, layer) => elements.every((element, index) => element === other[layer]!.elements[index]))
  )
}

const bytesOf = (document: NotebookDocument, findBrush: FindBrush) =>
  document.pages.reduce((sum, page) => sum + checkPage(page, findBrush).bytes + 1, 100 + document.title.length)

/** A notebook with its undo and redo states. States share every record that they have in common. */
export class NotebookHistory {
  document: NotebookDocument
  isReadonly = false
  revision = 0
  private past: readonly State[]
  private future: readonly State[]
  private saved: readonly NotebookDocument[]

  constructor(
    document: NotebookDocument,
    { past, future }: StoredHistory = { past: [], future: [] },
    private readonly findBrush: FindBrush = getBrushPlugin,
  ) {
    this.document = validateNotebook(document, findBrush)
    // Both lists end beside the present, so the last state of each is weighed against the current
    // document.
    const weigh = (states: readonly NotebookDocument[]) =>
      states.map((state, index) => ({
        document: state,
        weight: weightBeside(state, states[index + 1] ?? document),
      }))
    this.past = weigh(past)
    this.future = weigh(future)
    this.saved = this.states()
  }

  get canUndo(): boolean {
    return this.past.length > 0
  }

  get canRedo(): boolean {
    return this.future.length > 0
  }

  /**
   * Undo followed by redo is clean again, although the revision has grown by 2, because the same
   * documents are back in the same places.
   */
  get isDirty(): boolean {
    const states = this.states()
    return states.length !== this.saved.length || states.some((state, index) => state !== this.saved[index])
  }

  /** The states as they are stored with the notebook. */
  stored(): StoredHistory {
    const documents = (states: readonly State[]) => states.map(({ document }) => document)
    return { past: documents(this.past), future: documents(this.future) }
  }

  /** Whether anything changed; a notebook that says the same is no step. */
  replace(next: NotebookDocument): boolean {
    this.refuseWhenReadonly()
    // Pages are matched by id, so one that changed places keeps its records; the comparison below
    // goes by index, so the new order is still a step.
    const known = new Map(this.document.pages.map((page) => [page.id, page]))
    validateNotebook(next, this.findBrush)
    const pages = next.pages.map((page) => {
      const old = known.get(page.id)
      return old ? withKnownRecords(page, old) : page
    })
    const { title, pages: oldPages } = this.document
    const isSame =
      title === next.title && pages.length === oldPages.length && pages.every((page, i) => page === oldPages[i])
    return !isSame && this.install({ ...next, pages })
  }

  /** What was done up to now can't be undone any more. */
  forgetSteps(): void {
    this.past = []
    this.future = []
  }

  replacePage(pageId: string, next: NotebookPage): boolean {
    this.refuseWhenReadonly()
    const { pages } = this.document
    const index = pages.findIndex(({ id }) => id === pageId)
    const old = pages[index]
    // An unknown id gives index -1; without this throw, with() would take that as the last page.
    if (!old) throw new NotebookFailure('NotFound', 'Notebook page was removed.')
    checkPage(next, this.findBrush)
    const page = withKnownRecords(next, old)
    if (page === old) return false
    return this.install(validateNotebook({ ...this.document, pages: pages.with(index, page) }, this.findBrush))
  }

  undo(): void {
    const state = this.past.at(-1)
    if (this.isReadonly || !state) return
    this.past = this.past.slice(0, -1)
    // The document that becomes current is now the neighbour towards the present, so the weight is
    // taken against it.
    this.future = [...this.future, { document: this.document, weight: weightBeside(this.document, state.document) }]
    this.document = state.document
    this.revision++
  }

  redo(): void {
    const state = this.future.at(-1)
    if (this.isReadonly || !state) return
    this.future = this.future.slice(0, -1)
    this.past = [...this.past, { document: this.document, weight: weightBeside(this.document, state.document) }]
    this.document = state.document
    this.revision++
  }

  /** An older revision than the current one changes nothing: somebody has drawn on meanwhile. */
  markSaved(revision: number): void {
    if (revision === this.revision) this.saved = this.states()
  }

  /**
   * With A before B, standing at B gives A, B, B, and standing at A after an undo gives A, A, B.
   * With the current document listed once, both would be A, B.
   */
  private states(): readonly NotebookDocument[] {
    const { past, future } = this.stored()
    // The length of the past tells two equal lists with another current document apart.
    return [...past, this.document, this.document, ...future]
  }

  private refuseWhenReadonly(): void {
    if (this.isReadonly) throw new NotebookFailure('ReadOnly', 'This notebook is read-only.')
  }

  private install(next: NotebookDocument): boolean {
    const { document, findBrush } = this
    const bytes = bytesOf(next, findBrush)
    // A notebook that is over the limit already can still be edited as long as it doesn't grow.
    // The throw comes before any field is set, so a refused edit leaves the history as it was.
    if (bytes > NOTEBOOK_LIMITS.bytes && bytes > bytesOf(document, findBrush)) {
      throw new NotebookFailure('TooLarge', 'Notebook exceeds the 64 MB editing limit.')
    }
    const past = [...this.past, { document, weight: weightBeside(document, next) }]
    let weight = past.reduce((sum, state) => sum + state.weight, 0)
    // Dropping the oldest state leaves the other weights valid, as each is measured towards the
    // present. The newest past state stays even when it alone exceeds the bytes, so the edit just
    // made can be undone.
    while (past.length > 1 && (past.length > HISTORY_STEPS || weight > UNDO_BYTES)) weight -= past.shift()!.weight
    this.past = past
    this.future = []
    this.document = next
    this.revision++
    return true
  }
}
