import {
  numberNotes,
  numbersFootnotesByPage,
  type WordBlock,
  type WordDocument,
  type WordSection,
  type WordSettings,
} from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { drawnSettings } from '../drawn-settings'
import { currentFontEpoch } from '../measure/measurement-state'
import { withFontScale } from '../measure/run-measurer'
import type { LayoutPage, PaginationOptions } from '../page'
import { withFontLineMetrics, withHiddenText } from '../rules/line-metrics'
import { withLayoutSettings } from '../settings'
import { resolveTableGeometry } from '../tables/geometry'
import { restAfterChange } from '../tables/split-table'
import { layoutView } from './layout-view'
import { PageAssembler, pageId } from './page-assembler'
import { pageNumberStart } from './page-flow'
import { factsOf, type FlowStep, type PageStart, rememberFacts } from './page-start'
import { keepEqualBlocks, keepEqualPages, sameItems, samePiece, sameTable } from './same-page'

export interface AsyncPaginationOptions {
  readonly signal?: AbortSignal
  /** Hears of the pages that are ready so far, while the rest is being laid out. */
  readonly onProgress?: (pages: readonly LayoutPage[]) => void
  /** Begins at once instead of letting other work go first. */
  readonly immediate?: boolean
  /** Milliseconds before others get their turn for the first time. */
  readonly firstSlice?: number
}

/** What a run was made of: if one of these differs, nothing of it can be used again. */
type Basis = readonly unknown[]

interface Run {
  readonly basis: Basis
  readonly blocks: readonly WordBlock[]
  readonly pages: readonly LayoutPage[]
}

/** Milliseconds that layout may take before the page gets to do other things. */
const SLICE = 12
/** The same until a change can be seen: an input method may write beside it right afterwards, and holds the pages then. */
const CHANGED_PAGES = 100

/**
 * Turns one open document into pages, again and again as it changes. It tells by identity what changed: layout goes on from
 * the first page that a change can reach, ends where pages are as before, and gives what stayed the same as the same
 * objects.
 */
export class WordPaginator {
  private previous: Run | undefined
  private fontScale = 1

  /** Lays text out at another size, as if the page were zoomed. */
  setFontScale(scale: number): void {
    this.fontScale = Number.isFinite(scale) && scale > 0 ? scale : 1
  }

  /** Forgets the last run, so that the next one begins anew. */
  invalidate(): void {
    this.previous = undefined
  }

  dispose(): void {
    this.previous = undefined
  }

  paginate(document: WordDocument, options: PaginationOptions = {}): readonly LayoutPage[] {
    const job = this.begin(document, options)
    job.advance()
    return this.finish(job)
  }

  /** The first pages of a document that is only thought of: later runs go on from those before. */
  preview(document: WordDocument, options: PaginationOptions, pageCount: number): readonly LayoutPage[] {
    const job = this.begin(document, options)
    // Columns of the last page may still be laid out again.
    job.advance(() => job.assembler.pages.length > pageCount)
    return (job.assembler ?? job.known!).pages.slice(0, pageCount)
  }

  /** Lays out like `paginate`, in short slices. Fails with an "AbortError" when the signal is aborted. */
  async paginateAsync(
    document: WordDocument,
    options: PaginationOptions = {},
    { signal, onProgress, immediate, firstSlice = SLICE }: AsyncPaginationOptions = {},
  ): Promise<readonly LayoutPage[]> {
    throwIfAborted(signal)
    if (!immediate) await pause(signal)
    const job = this.begin(document, options)
    const pageCount = () => job.assembler?.pages.length ?? 0
    // The paragraph that changed may go on on the next page.
    const wanted = pageCount() + 2
    const latest = immediate ? performance.now() + CHANGED_PAGES : 0
    for (let slice = firstSlice; ; slice = SLICE) {
      const deadline = performance.now() + slice
      const isDone = job.advance(() => {
        const now = performance.now()
        return now >= deadline && (now >= latest || pageCount() >= wanted)
      })
      // The first pages take long to show, so layout and that are two tasks.
      if (slice > SLICE) await pause(signal)
      if (isDone) break
      onProgress?.(keepEqualBlocks(job.assembler.pages, job.known?.pages ?? []))
      await pause(signal)
    }
    const pages = this.finish(job)
    if (immediate) onProgress?.(pages)
    return pages
  }

  private begin(document: WordDocument, options: PaginationOptions): Job {
    const inside = <Result>(step: () => Result) => this.inContext(document, options, step)
    const previous = this.previous
    return inside(() => {
      const view = layoutView(document, options.revisions ?? 'final')
      const basis = this.basisOf(view, drawnSettings(document), options)
      const known = previous && sameList(previous.basis, basis) ? previous : undefined
      const assembler = makeAssembler(view, options, known)
      return {
        assembler,
        advance: (mustPause) => !assembler || inside(() => assembler.advance(mustPause)),
        run: { basis, blocks: view.blocks },
        known,
        began: previous,
      } as Job
    })
  }

  private finish({ assembler, known, run, began }: Job): readonly LayoutPage[] {
    const pages = assembler ? keepEqualPages(assembler.pages, known?.pages ?? []) : known!.pages
    // Somebody had all forgotten meanwhile, or a later run was faster.
    if (this.previous === began) this.previous = { ...run, pages }
    return pages
  }

  private inContext<Result>(document: WordDocument, options: PaginationOptions, step: () => Result): Result {
    const { tableStyles } = document
    const settings = drawnSettings(document)
    const facts = { ...this.labelsOf(document), tableStyles }
    return withFontScale(this.fontScale, () =>
      withFontLineMetrics(options.fontLineMetrics, () =>
        withHiddenText(options.showHiddenText === true, () => withLayoutSettings(settings, step, facts)),
      ),
    )
  }

  private endnoteLabels: ReadonlyMap<string, string> = new Map()
  private footnoteLabels = new Map<string, string>()
  /** The same maps as long as no label changes, since measurements are kept by them. */
  private labelsOf(document: WordDocument) {
    const { endnote, footnote } = numberNotes(document)
    const known = this.endnoteLabels
    const isSame = endnote.size === known.size && [...endnote].every(([id, label]) => known.get(id) === label)
    if (!isSame) this.endnoteLabels = endnote
    // Digits are equally wide: a new note changes those behind it only where they get another digit.
    const isByPage = numbersFootnotesByPage(document)
    const widths = [...footnote].map(([id, label]) => [id, label.replace(isByPage ? /\d+/g : /\d/g, '0')] as const)
    if (widths.some(([id, label]) => (this.footnoteLabels.get(id) ?? label) !== label)) this.footnoteLabels = new Map()
    for (const [id, label] of widths) this.footnoteLabels.set(id, label)
    return { endnoteLabels: this.endnoteLabels, footnoteLabels: this.footnoteLabels }
  }

  private basisOf(document: WordDocument, settings: WordSettings, options: PaginationOptions): Basis {
    const { sections, styles, tableStyles, footnotes } = document
    const { view = 'print', revisions = 'final', showHiddenText = false, fontLineMetrics, continuation } = options
    const { head, notice, noticePages } = continuation ?? {}
    const facts = [view, revisions, showHiddenText, fontLineMetrics, this.fontScale, currentFontEpoch()]
    const labels = [this.endnoteLabels, this.footnoteLabels]
    return [sections, styles, tableStyles, footnotes, settings, ...labels, ...facts, head, notice, noticePages]
  }
}

interface Job {
  /** Nothing when all pages stay as they are. */
  readonly assembler: PageAssembler
  readonly advance: (mustPause?: () => boolean) => boolean
  readonly run: Omit<Run, 'pages'>
  readonly known: Run | undefined
  readonly began: Run | undefined
}

const sameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((one, index) => one === b[index])

function makeAssembler(
  document: WordDocument,
  { revisions: view = 'final', continuation }: PaginationOptions,
  known: Run | undefined,
): PageAssembler | undefined {
  const context: FlowContext = { styles: document.styles, view }
  const shared = { document, context, ...(continuation && { continuation }) }
  const { blocks } = document
  const section: WordSection = document.sections[0] ?? { id: 'word-section-0' }
  const first: PageStart = {
    index: 0,
    rest: [],
    section,
    isFirstOfSection: true,
    isAfterBreak: true,
    carry: [],
    pageNumber: pageNumberStart(section) ?? 1,
  }
  if (!known) return new PageAssembler({ ...shared, start: first, prefix: [] })

  const [changed, unchanged] = difference(known.blocks, blocks)
  if (changed === blocks.length && blocks.length === known.blocks.length) return undefined
  const reached = known.pages.findIndex((page) => factsOf(page).lastSeen >= changed)
  const inside = startInsideTable(known, document, changed)
  const from = inside?.page ?? (reached < 0 ? known.pages.length - 1 : reached)
  const start = inside?.start ?? (known.pages[from] ? factsOf(known.pages[from]).start : first)
  return new PageAssembler({
    ...shared,
    start,
    prefix: known.pages.slice(0, from),
    findRest: restFinder(known, document, unchanged),
  })
}

/** The last page that begins in a long table before the first of its rows that changed. */
function startInsideTable(
  known: Run,
  { blocks, styles }: WordDocument,
  index: number,
): { readonly page: number; readonly start: PageStart } | undefined {
  const [before, after] = [known.blocks[index], blocks[index]]
  if (before?.type !== 'table' || after?.type !== 'table' || !sameTable(before, after)) return undefined
  let row = 0
  while (before.rows[row] !== undefined && before.rows[row] === after.rows[row]) row++
  for (let page = known.pages.length - 1; page > 0; page--) {
    const { start } = factsOf(known.pages[page]!)
    const [rest, ...others] = start.rest
    if (start.index < index + 1) return undefined
    if (start.index > index + 1 || typeof rest === 'string' || rest?.type !== 'table') continue
    const next = restAfterChange(rest, after, row)
    if (!next) continue
    // Other widths would break lines anew in all rows.
    const { columnWidth } = known.pages[page]!.geometry
    const widths = [before, after].map((table) => resolveTableGeometry(table, columnWidth, styles).columnWidths)
    if (String(widths[0]) !== String(widths[1])) return undefined
    return { page, start: { ...start, rest: [next, ...others] } }
  }
  return undefined
}

/** The first block that differs between two lists, and how many at their ends are the same. */
function difference(before: readonly WordBlock[], after: readonly WordBlock[]): [first: number, last: number] {
  const shorter = Math.min(before.length, after.length)
  let first = 0
  while (first < shorter && before[first] === after[first]) first++
  let last = 0
  while (last < shorter - first && before.at(-1 - last) === after.at(-1 - last)) last++
  return [first, last]
}

/** Finds the pages of an earlier run that begin just like a new one, with nothing changed from there on. */
function restFinder(known: Run, { blocks, sections }: WordDocument, unchanged: number) {
  const shift = blocks.length - known.blocks.length
  const facesMatter = sections.some(tellsFacingPages)
  const byIndex = new Map<number, LayoutPage[]>()
  for (const page of known.pages) {
    const { index } = factsOf(page).start
    const same = byIndex.get(index)
    if (same) same.push(page)
    else byIndex.set(index, [page])
  }
  return (start: PageStart, pageIndex: number): readonly LayoutPage[] | undefined => {
    if (start.index < blocks.length - unchanged) return undefined
    const isSame = (old: PageStart) =>
      sameStart(old, start) && (!facesMatter || (old.pageNumber - start.pageNumber) % 2 === 0)
    const page = byIndex.get(start.index - shift)?.find((one) => isSame(factsOf(one).start))
    if (!page) return undefined
    const pageShift = pageIndex - page.index
    const rest = known.pages.slice(page.index)
    return pageShift === 0 && shift === 0 ? rest : rest.map((one) => movedPage(one, pageShift, shift))
  }
}

/** Whether pages at the left differ from those at the right. */
const tellsFacingPages = ({ header, footer, sectionType }: WordSection): boolean =>
  !!header?.differentOddEven || !!footer?.differentOddEven || sectionType === 'evenPage' || sectionType === 'oddPage'

const sameStep = (a: FlowStep, b: FlowStep): boolean =>
  typeof a !== 'string' && typeof b !== 'string' && samePiece(a, b)

const sameStart = (a: PageStart, b: PageStart): boolean =>
  a.section === b.section &&
  a.isFirstOfSection === b.isFirstOfSection &&
  a.isAfterBreak === b.isAfterBreak &&
  sameItems(a.rest, b.rest, sameStep) &&
  JSON.stringify(a.carry) === JSON.stringify(b.carry)

function movedPage(page: LayoutPage, pages: number, blocks: number): LayoutPage {
  const { start, lastSeen } = factsOf(page)
  const moved: LayoutPage = {
    ...page,
    index: page.index + pages,
    id: pageId(page.index + pages),
    sourceStartIndex: page.sourceStartIndex + blocks,
    sourceEndIndex: page.sourceEndIndex + blocks,
  }
  return rememberFacts(moved, { start: { ...start, index: start.index + blocks }, lastSeen: lastSeen + blocks })
}

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new DOMException('The layout was given up.', 'AbortError')
}

/** Lets the page do other things. */
async function pause(signal: AbortSignal | undefined): Promise<void> {
  await new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(undefined)
  })
  throwIfAborted(signal)
}
