/*
 * Holds the working state of a transaction on a drawing and turns it into new pages with lists of
 * what was created, affected and deleted. `DrawingDraft` opens a `PageDraft` when a page is first
 * asked for, and changes go there while the original pages stay as they were. Its counters give
 * out new ids, so numbers already in use must be noted before new ones are made. `finish` compares
 * each opened page with its earlier record and reuses records that came out equal, which is also
 * how it recognises a transaction without effect.
 */
import {
  type VsdxComment,
  vsdxDeepEqual,
  type VsdxElement,
  type VsdxPage,
  type VsdxTransactionResult,
} from '@/diagram/model'
import { KernelFailure } from '@/kernels/frame'

/** Numbers that were ever given in a drawing, so that none is given twice. */
export interface Counters {
  /** Of shapes and groups. */
  readonly shape: number
  /**
   * Counted apart from shapes, so `comment-5` and `shape-5` can both exist.
   */
  readonly comment: number
}

/** A page while actions change it. */
export class PageDraft {
  /**
   * Replace the whole array through `reorder` only: assigning it directly leaves `places` pointing
   * into the old one.
   */
  elements: VsdxElement[]
  /** Connectors whose line came with the action, and stays as it is. */
  readonly drawn = new Set<string>()
  /**
   * Place of each element by id, built on first use and dropped when the order changes.
   */
  private places: Map<string, number> | undefined

  constructor(
    public fields: VsdxPage,
    /** As it was before; nothing for a new page. */
    readonly before: VsdxPage | undefined,
  ) {
    // The list is copied because `add` and `set` change it in place, and the original page must
    // keep its own.
    this.elements = [...fields.elements]
  }

  has(id: string): boolean {
    return this.index().has(id)
  }

  get(id: string): VsdxElement {
    // An unknown id gives place -1, where an array has nothing, so it ends in the error below.
    const element = this.elements[this.index().get(id) ?? -1]
    if (!element) {
      throw new KernelFailure('UnknownElement', `Unknown VSDX element ${id} on page ${this.fields.id}`)
    }
    return element
  }

  /** The named elements in the order of the page. */
  named(ids: readonly string[]): VsdxElement[] {
    // The set drops repeated ids, so an element named twice is returned, and changed by `update`,
    // once.
    const places = Array.from(new Set(ids), (id) => {
      this.get(id)
      return this.index().get(id)!
    })
    return places.sort((a, b) => a - b).map((place) => this.elements[place]!)
  }

  set(element: VsdxElement): void {
    // The id must be on the page already. Its place stays the same, so the index remains valid.
    this.elements[this.index().get(element.id)!] = element
  }

  update(ids: readonly string[], change: (element: VsdxElement) => VsdxElement): void {
    // `named` looks up the whole list first, so an unknown id throws before the first change is
    // made.
    for (const element of this.named(ids)) this.set(change(element))
  }

  add(element: VsdxElement): void {
    if (this.index().has(element.id)) {
      throw new KernelFailure('DuplicateId', `Duplicate VSDX element ID: ${element.id} on page ${this.fields.id}`)
    }
    // `push` returns the new length, so one less is the place of the new element, and the index
    // needn't be built again.
    this.index().set(element.id, this.elements.push(element) - 1)
  }

  remove(ids: ReadonlySet<string>): void {
    this.reorder(this.elements.filter(({ id }) => !ids.has(id)))
  }

  reorder(elements: VsdxElement[]): void {
    this.elements = elements
    this.places = undefined
  }

  private index(): Map<string, number> {
    return (this.places ??= new Map(this.elements.map(({ id }, place) => [id, place])))
  }
}

/** A drawing while a transaction changes it. Nothing of it is seen outside before it is finished. */
export class DrawingDraft {
  order: number[]
  /**
   * The last number given to a shape or group; the next one is a step higher.
   */
  shape: number
  comment: number
  private readonly drafts = new Map<number, PageDraft>()
  private readonly original: ReadonlyMap<number, VsdxPage>
  /**
   * Ids that `noteOrder` was told about, for `finishPage` to tell a deliberate move from a mere
   * shift.
   */
  private readonly moved = new Set<string>()
  /** For each copy, what it was made from: "page/element". */
  readonly copies = new Map<string, string>()

  constructor(
    private readonly pages: readonly VsdxPage[],
    counters: Counters,
    /** Whether new ids come with the actions. */
    readonly isCarried: boolean,
  ) {
    this.original = new Map(pages.map((page) => [page.id, page]))
    this.order = pages.map(({ id }) => id)
    this.shape = counters.shape
    this.comment = counters.comment
  }

  page(id: number): PageDraft {
    let draft = this.drafts.get(id)
    if (draft) return draft
    // `order` is asked first because `original` still knows pages that this transaction removed.
    const page = this.order.includes(id) ? this.original.get(id) : undefined
    if (!page) throw new KernelFailure('UnknownPage', `Unknown VSDX page: ${id}`)
    draft = new PageDraft(page, page)
    this.drafts.set(id, draft)
    return draft
  }

  addPage(page: VsdxPage, index: number): void {
    if (this.order.includes(page.id)) throw new KernelFailure('DuplicateId', `Duplicate VSDX page ID: ${page.id}`)
    this.order.splice(index, 0, page.id)
    // Without an earlier record the page counts as new, so `finish` doesn't list its elements one
    // by one.
    this.drafts.set(page.id, new PageDraft(page, undefined))
    for (const element of page.elements) this.noteNumbers(element)
  }

  /** Links to pages are stored by name, so a page that is called like another one gets a number. */
  freePageName({ id, name }: Pick<VsdxPage, 'id' | 'name'>): string {
    // The page's own name doesn't count as taken, so renaming it to what it is called already adds
    // no number. With "Plan" and "Plan 2" on other pages, "Plan" becomes "Plan 3"; an empty name
    // is returned as it is.
    const taken = new Set([...this.current()].flatMap((page) => (page.id === id ? [] : page.name)))
    let free = name
    for (let number = 2; name && taken.has(free); number++) free = `${name} ${number}`
    return free
  }

  removePage(id: number): void {
    // Called for its error if there is no such page.
    this.page(id)
    this.order = this.order.filter((one) => one !== id)
    this.drafts.delete(id)
  }

  /** Every page as it stands; those that are only read aren't copied. */
  *current(): Generator<VsdxPage, void> {
    for (const id of this.order) yield this.drafts.get(id)?.fields ?? this.original.get(id)!
  }

  /** The elements of a page as they stand. */
  elementsOf(id: number): readonly VsdxElement[] {
    return this.drafts.get(id)?.elements ?? this.original.get(id)!.elements
  }

  noteNumbers(element: VsdxElement): void {
    // Shapes and groups share one counter, so `shape-12` in group `group-15` raises it to 15. The
    // absolute value is taken below because new shapes carry negative source numbers.
    const numbers = [element.sourceShapeId, ...numbersIn(element.id, 'shape'), ...numbersIn(element.groupId, 'group')]
    for (const number of numbers) {
      if (Number.isSafeInteger(number)) this.shape = Math.max(this.shape, Math.abs(number))
    }
    for (const { id } of element.comments ?? []) this.noteComment(id)
    if (element.kind === 'shape') element.children?.forEach((child) => this.noteNumbers(child))
  }

  noteComment(id: string): void {
    for (const number of numbersIn(id, 'comment')) this.comment = Math.max(this.comment, number)
  }

  /** New elements of later actions may have got their numbers already. */
  noteTaken(action: unknown): void {
    const { element, image, textBox, identities } = (action ?? {}) as Partial<Record<string, unknown>>
    for (const one of [element, image, textBox, ...(Array.isArray(identities) ? identities : [])]) {
      // Actions are read as unknown data: a missing entry or a number that isn't a safe integer is
      // passed over.
      const { sourceShapeId: number } = (one ?? {}) as { readonly sourceShapeId?: unknown }
      if (Number.isSafeInteger(number)) this.shape = Math.max(this.shape, Math.abs(number as number))
    }
  }

  newIdentity(): { readonly id: string; readonly sourceShapeId: number } {
    // One number serves both names: after 7 come `shape-8` and -8. The minus sign keeps the number
    // apart from positive ones that came with a drawing.
    const number = ++this.shape
    return { id: `shape-${number}`, sourceShapeId: -number }
  }

  newGroup(): string {
    return `group-${++this.shape}`
  }

  newComment(comment: VsdxComment): VsdxComment {
    return { ...comment, id: `comment-${++this.comment}` }
  }

  /** The element's place in the order changed, which its record alone doesn't tell. */
  noteOrder(ids: readonly string[]): void {
    for (const id of ids) this.moved.add(id)
  }

  get touched(): IterableIterator<PageDraft> {
    return this.drafts.values()
  }

  /** The pages after the transaction; what came out as it was is the same record as before. */
  finish(revision: number): { readonly pages: readonly VsdxPage[]; readonly result: VsdxTransactionResult } {
    const createdIds: string[] = []
    const affectedIds: string[] = []
    const deletedIds: string[] = []
    const finished = new Map<number, VsdxPage>()
    for (const [id, draft] of this.drafts)
      finished.set(id, this.finishPage(draft, { createdIds, affectedIds, deletedIds }))
    const pages = this.order.map((id) => finished.get(id) ?? this.original.get(id)!)
    // Pages appear in the lists as `page-<id>`, beside the plain ids of elements.
    for (const { id } of pages) if (!this.original.has(id)) createdIds.push(`page-${id}`)
    const kept = new Set(this.order)
    for (const id of this.original.keys()) if (!kept.has(id)) deletedIds.push(`page-${id}`)
    const isSameOrder = pages.length === this.pages.length && pages.every(({ id }, i) => id === this.pages[i]!.id)
    if (!isSameOrder) {
      // Only pages present before and after are compared, place by place, so a page that merely
      // moved up after a removal isn't affected. From 1, 2, 3 to 3, 1, 2 all three are; with 1
      // removed, neither 2 nor 3 is.
      const remaining = this.pages.filter(({ id }) => kept.has(id))
      const stayed = pages.filter(({ id }) => this.original.has(id))
      stayed.forEach(({ id }, i) => {
        if (remaining[i]!.id !== id && !affectedIds.includes(`page-${id}`)) affectedIds.push(`page-${id}`)
      })
    }
    // Comparing by identity is enough because `finishPage` returns the earlier record of a page
    // that came out equal. The revision then stays as it is.
    const noop = isSameOrder && pages.every((page, i) => page === this.pages[i])
    return {
      pages: noop ? this.pages : pages,
      result: noop
        ? { revision, noop, createdIds: [], affectedIds: [], deletedIds: [] }
        : { revision: revision + 1, noop, createdIds, affectedIds, deletedIds },
    }
  }

  private finishPage(
    { fields, before, elements }: PageDraft,
    lists: { createdIds: string[]; affectedIds: string[]; deletedIds: string[] },
  ): VsdxPage {
    const known = new Map(before?.elements.map((element) => [element.id, element]))
    const isPlaced = elements.every(({ zIndex }, i) => i === 0 || zIndex >= elements[i - 1]!.zIndex)
    // The sort is stable and makes a new array, so elements with the same `zIndex`, such as
    // several fresh copies, keep the order in which they were added.
    const ordered = isPlaced ? elements : elements.toSorted((a, b) => a.zIndex - b.zIndex)
    const next = ordered.map((element, zIndex) => {
      const old = known.get(element.id)
      // `zIndex` becomes the place in the list, so 0, 1, 2 and a copy with the highest number end
      // as 0 to 3.
      const placed = element.zIndex === zIndex ? element : { ...element, zIndex }
      if (old === placed) return old
      const isSame = old !== undefined && vsdxDeepEqual(old, placed)
      if (!old) {
        // On a new page nothing is listed here; the page's own id stands for its contents.
        if (before) lists.createdIds.push(element.id)
      } else if (!isSame && (this.moved.has(element.id) || !vsdxDeepEqual({ ...old, zIndex }, placed))) {
        lists.affectedIds.push(element.id)
      }
      return isSame ? old : placed
    })
    // What is left in `known` afterwards was on the page before and no longer is.
    for (const { id } of next) known.delete(id)
    lists.deletedIds.push(...known.keys())
    const sameElements =
      before && before.elements.length === next.length && next.every((one, i) => one === before.elements[i])
    const page = { ...fields, elements: sameElements ? before.elements : next }
    if (!before) return page
    // Elements have been compared above, so the page itself counts as affected only if one of its
    // other fields differs.
    const { elements: _old, ...oldFields } = before
    const { elements: _new, ...newFields } = page
    const isSamePage = vsdxDeepEqual(oldFields, newFields)
    if (!isSamePage) lists.affectedIds.push(`page-${page.id}`)
    return isSamePage && sameElements ? before : page
  }
}

function numbersIn(id: string | undefined, prefix: string): number[] {
  // At most 15 digits are accepted, which a JavaScript number holds exactly. `shape-12` gives 12;
  // `shape-12a`, another prefix or no id gives nothing.
  const digits = id?.startsWith(`${prefix}-`) ? id.slice(prefix.length + 1) : ''
  return /^\d{1,15}$/.test(digits) ? [Number(digits)] : []
}

/** The highest numbers that a drawing uses; `used` are those of shapes that its pages leave out. */
export function countersOf(pages: readonly VsdxPage[], used = 0): Counters {
  // An empty draft serves as a mere counter, so numbers are read here by the same rules as during
  // a transaction.
  const draft = new DrawingDraft([], { shape: used, comment: 0 }, false)
  for (const page of pages) {
    for (const element of page.elements) draft.noteNumbers(element)
    for (const { id } of page.comments ?? []) draft.noteComment(id)
  }
  return { shape: draft.shape, comment: draft.comment }
}
