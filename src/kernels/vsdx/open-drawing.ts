/*
 * Keeps an opened drawing in memory as a list of pages that each change replaces rather than edits
 * in place. The bytes are parsed into read pages, which stay as the record of what the file held,
 * while the current pages start from them and move on. An edit is computed first against the
 * current pages, then adopted under a new revision and state number, and answered with the
 * difference between old and new pages. Undo, redo, checkpoints and wholesale replacement end in
 * the same adopting step. Saving first swaps given records for equal ones already held, then hands
 * the pages to the writer.
 */
import {
  applyVsdxChanges,
  assertUniqueVsdxIds,
  type VsdxChanges,
  vsdxChangesBetween,
  vsdxDeepEqual,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextFormat,
  type VsdxTransactionResult,
} from '@/diagram/model'
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { lastSavedAt } from '@/ooxml'
import { applyActions } from './edit/apply'
import { type Counters, countersOf } from './edit/draft'
import { History, type Moment, type StepFacts } from './edit/history'
import { withPagesNamed } from './edit/shown-fields'
import { followedBuses } from './read/control-glue'
import { withNumbersOf } from './read/copied-element'
import { withDates } from './read/dates'
import { DrawingFile } from './read/drawing'
import { withFittedTexts, withNamesFitted } from './read/fitted-text'
import { withGuardedColors } from './read/guarded-paint'
import { elementInFile, type ReadPage } from './read/page'
import { resizedByFormulas } from './read/resized-element'
import { ThemedPages } from './read/themed-pages'
import type { ShapeSheet } from './sheet/sheet'
import type { HighestIds, SharedState } from './state-bytes'
import { plainTextFormat } from './read/plain-text'
import { masterLookOf } from './stencil/master-look'
import { DrawingWriter, type PictureBytes, type SavedPackage } from './write/drawing-writer'

export interface DrawingState {
  /**
   * Goes up with every adopted change, undo and redo included, so it tells callers whether their
   * view is current.
   */
  readonly revision: number
  /** Names the content: undoing comes back to the number that it had. */
  readonly stateId: number
  readonly canUndo: boolean
  readonly canRedo: boolean
}

export interface ApplyRequest extends StepFacts {
  readonly actions: readonly unknown[]
  /**
   * When given, it must equal the present revision or the request is refused; left out, no check
   * is made.
   */
  readonly baseRevision?: number
  readonly identities?: 'carried'
  readonly history?: boolean
}

/** Pages as callers send them: all of them, or how they differ from the current ones. */
export interface GivenPages {
  /**
   * Wins over `changes` when both are given. With neither, the current pages are meant.
   */
  readonly pages?: readonly VsdxPage[]
  readonly changes?: VsdxChanges
}

export type Saving = Steps<SavedPackage>

interface Reply {
  readonly state: DrawingState
  readonly changes?: VsdxChanges
}

/** One open drawing: its pages, their history, and the file that they came from. */
export class OpenDrawing {
  private pages: readonly VsdxPage[]
  private revision = 0
  private stateId = 0
  /**
   * The highest state number handed out so far. It is apart from `stateId` because undo lowers
   * that one: after going back from state 3 to 2, the next edit becomes 4, so 3 still names only
   * the undone content.
   */
  private lastStateId = 0
  private counters: Counters
  /**
   * The history draws its numbers from the same counter, so they can't collide with those of
   * edits.
   */
  private readonly history = new History(() => ++this.lastStateId)
  private readonly writer: DrawingWriter
  private readonly themed: ThemedPages
  private readonly checkpoints = new Map<number, Moment & { readonly counters: Counters }>()
  private lastCheckpoint = 0
  /**
   * An entry may be undefined, which means that the look was sought and there is none.
   */
  private readonly looks = new Map<number, Partial<VsdxShape> | undefined>();

  static *open(bytes: Uint8Array, power: (base: number, exponent: number) => number): Steps<OpenDrawing> {
    const drawing = yield* DrawingFile.open(bytes, power)
    // The pages are read here because a constructor can't take part in the steps.
    return new OpenDrawing(drawing, bytes, yield* drawing.readPages())
  }

  private constructor(
    readonly drawing: DrawingFile,
    readonly bytes: Uint8Array,
    private readonly read: readonly ReadPage[],
  ) {
    const saved = lastSavedAt(drawing.file)
    // Both dates are settled once, at opening. Without a recorded save date the second stays
    // undefined.
    const dates = { 'NOW()': new Date(), 'DOCLASTSAVE()': saved ? new Date(saved) : undefined }
    this.pages = withDates(withPagesNamed(this.read.map(({ page }) => page)), dates)
    // Sheets are counted with the sheets nested in them. The leading 0 keeps the maximum from
    // being -Infinity for a file without pages.
    this.counters = countersOf(this.pages, Math.max(0, ...this.read.map(({ sheets }) => highestId(sheets))))
    this.themed = new ThemedPages(drawing, this.read)
    this.writer = new DrawingWriter(drawing, bytes, this.read, this.themed)
  }

  introduce() {
    return {
      source: this.drawing.describe(this.read),
      partPaths: [...this.drawing.file.entries.keys()].map((name) => name.replace(/^\//, '')),
      model: { pages: this.pages },
      state: this.state,
      damagedParts: this.drawing.damagedParts,
    }
  }

  get state(): DrawingState {
    const { revision, stateId, history } = this
    return { revision, stateId, canUndo: history.canUndo, canRedo: history.canRedo }
  }

  apply(request: ApplyRequest): Reply & { readonly result: VsdxTransactionResult } {
    const { pages, counters, result, copies } = this.compute(request)
    // Must be taken before `adopt` replaces the pages; the history and the reply both need the old
    // ones.
    const before = this.moment
    // A request that changes nothing leaves revision, counters and history as they were.
    if (result.noop) return { result, state: this.state }
    this.counters = counters
    // A copy of a copy is traced to the first source: if `1/7` is recorded as coming from `1/3`,
    // then `2/4` copied from `1/7` is stored with `1/3`. One lookup is enough because the entries
    // stored here are already resolved.
    for (const [copy, source] of copies) this.writer.copies.set(copy, this.writer.copies.get(source) ?? source)
    this.adopt(pages, ++this.lastStateId)
    if (request.history === false) this.history.pass(before.pages, pages)
    else this.history.record(before, pages, request)
    return { result, ...this.reply(before.pages) }
  }

  /**
   * Runs the same computation as `apply` but adopts nothing: the new pages and counters are
   * dropped once the difference is taken.
   */
  probe(request: ApplyRequest): { readonly result: VsdxTransactionResult; readonly changes?: VsdxChanges } {
    const { pages, result } = this.compute(request)
    const changes = vsdxChangesBetween(this.pages, pages)
    return { result, ...(changes && { changes }) }
  }

  /**
   * Checks the request, then gathers the callbacks through which the edit asks about the file. It
   * leaves pages, counters and revision alone, which is what lets `probe` share it; only the
   * caches of looks and plain text may fill.
   */
  private compute({ actions, baseRevision, identities }: ApplyRequest) {
    const { revision, counters } = this
    if (baseRevision !== undefined && baseRevision !== revision) {
      throw new KernelFailure('RevisionConflict', 'VSDX revision conflict', { baseRevision, revision })
    }
    if (!Array.isArray(actions)) throw new KernelFailure('InvalidAction', 'VSDX actions must be a list')
    if (actions.length > MOST_ACTIONS) {
      throw new KernelFailure('LimitExceeded', `${actions.length} actions; at most ${MOST_ACTIONS} go at once.`)
    }
    const isCarried = identities === 'carried'
    const { themed } = this
    const masterLook = (id: number) => this.masterLook(id)
    const plainText = () => (this.textFormat ??= plainTextFormat(this.drawing))
    const resized = (pageId: number, before: VsdxShape, after: VsdxShape) =>
      this.asInFile(pageId, before, after, (page, was, is) => resizedByFormulas(this.drawing, page, was, is))
    // An element with a source in the file is fitted there, under its source's numbers. One
    // without goes straight to `withNamesFitted`.
    const worded = (pageId: number, before: VsdxElement, after: VsdxElement) =>
      this.sourceOf(pageId, before)
        ? this.asInFile(pageId, before, after, withFittedTexts)
        : withNamesFitted(before, after)
    const guarded = (pageId: number, before: VsdxShape, given: VsdxShape, after: VsdxShape) => {
      const { page, element } = this.sourceOf(pageId, before) ?? {}
      // Cells are found by the source's `sourceShapeId`, not by the id of the edited shape, which
      // differs for a copy. Without cells the shape passes unchanged.
      const cells = element && page!.cells.get(element.sourceShapeId)
      return cells ? withGuardedColors(cells, [before, given, after], this.drawing.paints) : after
    }
    const buses = (pageId: number, before: readonly VsdxElement[], after: readonly VsdxElement[]) => {
      const page = this.read.find((one) => one.page.id === pageId)
      // A page added since opening has no read page, so no buses follow.
      return page ? followedBuses(this.drawing, page, before, after) : []
    }
    // These are the pages as read, not the current ones, which edits may have moved on.
    const file = this.read.map(({ page }) => page)
    const follow = { masterLook, plainText, themed, resized, worded, guarded, buses }
    return applyActions(this.pages, actions, { revision, counters, isCarried, file, ...follow })
  }

  /** An element as it stands in the file, for a copy its source. */
  private sourceOf(pageId: number, { id }: VsdxElement): { page: ReadPage; element: VsdxElement } | undefined {
    // An element that isn't a copy is its own source. Only the first slash divides page from
    // element, since an id may hold slashes itself: `2/5/7` means element `5/7` on page 2.
    const place = `${pageId}/${id}`
    const [sourcePage, ...rest] = (this.writer.copies.get(place) ?? place).split('/')
    const page = this.read.find((one) => one.page.id === Number(sourcePage))
    const element = page && elementInFile(page, rest.join('/'))
    return element && { page: page!, element }
  }

  /** What the file's formulas make of a changed element. They know a copy by the numbers of its source. */
  private asInFile<T extends VsdxElement>(
    pageId: number,
    before: T,
    after: T,
    follow: (page: ReadPage, before: T, after: T) => T,
  ): T {
    const { page, element } = this.sourceOf(pageId, before) ?? {}
    if (!element) return after
    // With equal ids there is nothing to renumber.
    if (element.id === before.id) return follow(page!, before, after)
    const [was, is] = [withNumbersOf(before, element), withNumbersOf(after, element)]
    // For a copy, both versions are put under the source's numbers, followed, and the outcome is
    // put back under the copy's own. If renumbering fails, or `follow` hands back the very object
    // it got, `after` itself is returned.
    const next = was && is && follow(page!, was, is)
    return !next || next === is ? after : (withNumbersOf(next, after) ?? after)
  }

  private textFormat: VsdxTextFormat | undefined

  private masterLook(id: number): Partial<VsdxShape> | undefined {
    // Asks `has` rather than testing the value, so that a missing look isn't searched for again.
    if (!this.looks.has(id)) this.looks.set(id, masterLookOf(this.drawing, id))
    return this.looks.get(id)
  }

  undo(): Reply & { readonly applied: boolean } {
    return this.step(this.history.undo(this.moment))
  }

  redo(): Reply & { readonly applied: boolean } {
    return this.step(this.history.redo(this.moment))
  }

  /**
   * Undo and redo leave the counters where they are, since a moment carries none; numbering
   * therefore doesn't fall back to ids used by undone edits.
   */
  private step(moment: Moment | undefined): Reply & { readonly applied: boolean } {
    if (!moment) return { applied: false, state: this.state }
    const before = this.pages
    this.adopt(moment.pages, moment.stateId)
    return { applied: true, ...this.reply(before) }
  }

  private get moment(): Moment {
    return { pages: this.pages, stateId: this.stateId }
  }

  /**
   * Content and number change together, and the revision rises even when the state number falls:
   * undoing from revision 5, state 3 may give revision 6, state 2.
   */
  private adopt(pages: readonly VsdxPage[], stateId: number): void {
    this.pages = pages
    this.stateId = stateId
    this.revision++
  }

  private reply(before: readonly VsdxPage[]): Reply {
    const changes = vsdxChangesBetween(before, this.pages)
    return { state: this.state, ...(changes && { changes }) }
  }

  /** Names the present state, which costs nothing. */
  checkpoint(): { readonly handle: number } {
    // Keeping references is enough, because later changes put a new list in place of this one.
    const { pages, stateId, counters } = this
    this.checkpoints.set(++this.lastCheckpoint, { pages, stateId, counters })
    return { handle: this.lastCheckpoint }
  }

  /** Returns to a state. What could be undone is forgotten. */
  restoreCheckpoint(handle: number): Reply {
    const saved = this.checkpoints.get(handle)
    if (!saved) throw new KernelFailure('NotFound', `There is no checkpoint ${handle}.`)
    const before = this.pages
    this.history.clear()
    // Unlike undo, this also takes the counters back. The checkpoint itself stays and can be
    // restored again until it is dropped.
    this.counters = saved.counters
    this.adopt(saved.pages, saved.stateId)
    return this.reply(before)
  }

  dropCheckpoint(handle: number): void {
    this.checkpoints.delete(handle)
  }

  /** With `isBaseline` the drawing begins with these pages, as if it had been opened with them. */
  replacePages(given: GivenPages, isBaseline: boolean): Reply {
    const before = this.pages
    // Comes before the history is cleared, so pages that are refused leave the drawing untouched.
    const pages = this.adoptable(given)
    this.history.clear()
    if (pages === before) return { state: this.state }
    const { shape, comment } = countersOf(pages)
    // Counters never fall here: with the shape counter at 40 and new pages that reach only 12, it
    // stays at 40.
    this.counters = {
      shape: Math.max(shape, this.counters.shape),
      comment: Math.max(comment, this.counters.comment),
    }
    this.adopt(pages, ++this.lastStateId)
    // Has to follow `adopt`, which has just raised the revision.
    if (isBaseline) this.revision = 0
    return this.reply(before)
  }

  /** Given pages with the records that the drawing holds already, wherever they say the same. */
  private adoptable({ pages, changes }: GivenPages): readonly VsdxPage[] {
    if (!pages && !changes) return this.pages
    const given = pages ?? applyVsdxChanges(this.pages, changes!)
    try {
      assertUniqueVsdxIds(given)
    } catch (cause) {
      throw new KernelFailure('DuplicateId', (cause as Error).message, undefined, { cause })
    }
    if (!given.length) throw new KernelFailure('InvalidArgument', 'A drawing needs a page.')
    // A page id can have two known versions, the current one first and then the one read from the
    // file. Pages set back to their file content thus regain the file's records, while the current
    // ones are preferred where both match.
    const known = new Map<number, VsdxPage[]>()
    for (const page of [...this.pages, ...this.read.map((one) => one.page)]) {
      known.set(page.id, [...(known.get(page.id) ?? []), page])
    }
    const next = given.map((page) => knownPage(page, known.get(page.id) ?? []))
    // Handing back the current list itself lets `replacePages` detect "no change" by identity.
    const isSame = next.length === this.pages.length && next.every((page, i) => page === this.pages[i])
    return isSame ? this.pages : next
  }

  save(given: GivenPages = {}, pictures: PictureBytes = {}, now?: Date): SavedPackage {
    return finish(this.saving(given, pictures, now))
  }

  /** The drawing as it stands now, written step by step. It may change meanwhile. */
  saving(given: GivenPages = {}, pictures: PictureBytes = {}, now?: Date): Saving {
    // This is no generator, so the pages are settled, and bad ones refused, at the call and not at
    // the first step.
    return this.writer.saving(this.adoptable(given), pictures, now)
  }

  share(highestIds: HighestIds): SharedState {
    const { pages, counters, writer } = this
    // Maps are spread into arrays of pairs, which `restore` turns back into map entries.
    return {
      pages,
      highestIds,
      counters,
      numbers: Array.from(writer.numbers, ([pageId, numbers]) => [pageId, [...numbers]]),
      copies: [...writer.copies],
    }
  }

  /** Lays a shared state over the drawing that it was made from. */
  restore({ pages, highestIds, counters, numbers, copies }: SharedState) {
    // Goes first because it only ever raises the counters; the shared ones then replace them
    // exactly.
    this.replacePages({ pages }, true)
    this.counters = counters
    for (const [pageId, list] of numbers) this.writer.numbers.set(pageId, new Map(list))
    for (const [copy, source] of copies) this.writer.copies.set(copy, source)
    return { model: { pages: this.pages }, highestIds, state: this.state }
  }
}

/**
 * A list of exactly this length is still accepted.
 */
const MOST_ACTIONS = 50_000

/**
 * Looks through nested sheets as well: a sheet 4 that holds a sheet 9 gives 9. An empty list gives
 * 0, which ends the recursion.
 */
function highestId(sheets: readonly ShapeSheet[]): number {
  return sheets.reduce((highest, { id, shapes }) => Math.max(highest, id, highestId(shapes)), 0)
}

function knownPage(page: VsdxPage, known: readonly VsdxPage[]): VsdxPage {
  if (known.includes(page)) return page
  const elements = new Map<string, VsdxElement[]>()
  for (const one of known) {
    for (const element of one.elements) elements.set(element.id, [...(elements.get(element.id) ?? []), element])
  }
  const next = {
    ...page,
    elements: page.elements.map((element) => {
      const candidates = elements.get(element.id) ?? []
      // The same object is taken first, then an equal one, and only a truly different element
      // stays as given.
      return candidates.includes(element) ? element : (candidates.find((one) => vsdxDeepEqual(one, element)) ?? element)
    }),
  }
  // Equal elements have been swapped for known ones by now, which is why `isSamePage` can compare
  // them by identity.
  return known.find((one) => isSamePage(one, next)) ?? next
}

function isSamePage(a: VsdxPage, b: VsdxPage): boolean {
  if (a.elements.length !== b.elements.length || a.elements.some((element, i) => element !== b.elements[i]))
    return false
  // The elements are blanked on both sides because they were matched above, which spares a deep
  // comparison of them.
  return vsdxDeepEqual({ ...a, elements: undefined }, { ...b, elements: undefined })
}
