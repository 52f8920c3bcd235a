/*
 * Shows chapters in frames inside one viewport and keeps the place of the reader while pages,
 * sizes and settings change. `display` loads what isn't shown yet, lays it out, goes to the target
 * and reports; turning a page within a chapter just shifts its frame, while `step` reaches the
 * next chapter through `display`. `place` is where a new layout leads back to, `generation` lets a
 * later call overtake an earlier one, and `awaited` keeps a target while the host has no width.
 * Positions are worked out from `page`, `pages` and `size`, so they hold for the latest layout
 * alone.
 */
import { copiedPage } from '@/ui/canvas'
import type { EpubBook } from '../book/book'
import { readChapterText } from '../book/chapter'
import { EpubResourceUrls } from '../book/resources'
import { findTextOccurrence } from '../book/search'
import { damagedChapter } from '../book/markup'
import { drawAnnotations, type EpubAnnotation } from './annotations'
import {
  applyReaderStyles,
  createChapterView,
  disposeChapterView,
  fixedPageSize,
  settleChapter,
  type EpubChapterView,
} from './chapter-view'
import { directionOfPages } from './direction'
import { settleFloats } from './floats'
import { attachFrameInput, attachMarginInput, type Box, type FrameInputPort } from './frame-input'
import { freeLetterSizes } from './letter-sizes'
import { followLink } from './links'
import {
  characterRect,
  decodePoint,
  decodeRange,
  elementNamed,
  encodePoint,
  type EpubPoint,
  type EpubRange,
} from './points'
import { ReadingOrder, type EpubTarget } from './reading-order'
import {
  mergeSettings,
  pageMetrics,
  showsTwoPages,
  type EpubRendererSettings,
  type EpubSettingsChange,
  type PageSize,
} from './settings'
import { fixedPageStyles, flowingStyles } from './styles'
import { settleFormulas, settleTables } from './tables'

/** What of the book is on screen. */
export interface EpubLocation {
  /**
   * Of the first page on screen, where two are shown side by side.
   */
  readonly index: number
  readonly page: number
  readonly pages: number
  /** Up to the end of what is visible. */
  readonly chapterFraction: number
  /**
   * Counted from the last page on screen, so that two pages side by side both count as read.
   */
  readonly totalFraction: number
  /** Of the first visible text, or of what was read before the pages had another size. */
  readonly point?: EpubPoint
  readonly atStart: boolean
  readonly atEnd: boolean
  readonly fixed: boolean
}

export interface EpubSelection extends EpubRange {
  readonly index: number
  readonly text: string
  /**
   * In the coordinates of the host, around the part of the selection that is on screen, or around
   * all of it if none is.
   */
  readonly rect: Box
}

export interface EpubRendererEvents {
  relocate?(location: EpubLocation): void
  loading?(isLoading: boolean): void
  error?(error: unknown): void
  tap?(where: 'prev' | 'next' | 'menu', isTouch: boolean): void
  /** A finger turns the page, or scrolls on. */
  turn?(): void
  /**
   * Gets null when the selection is gone, and also with each turn of a page within a chapter.
   */
  selection?(selection: EpubSelection | null): void
  annotation?(id: string, rect: Box): void
  footnote?(text: string, rect: Box, target: EpubTarget): void
  external?(url: string): void
  /** A link to another place in the book. */
  place?(target: EpubTarget): void
  key?(event: KeyboardEvent): void
}

const pageTurn = 'transform 300ms cubic-bezier(0.22, 0.8, 0.24, 1)'
/** Between two wheel events of one movement, in milliseconds at most. */
const flickGap = 200
const within = (value: number, most: number) => Math.min(most, Math.max(0, value))

/** Shows a book inside an element that the reader gives it: as pages, as long chapters, or as pages made for one size. */
export class EpubRenderer {
  readonly order: ReadingOrder
  private readonly viewport: HTMLElement
  private readonly resources: EpubResourceUrls
  private readonly observer: ResizeObserver
  private readonly input: FrameInputPort
  private currentSettings: EpubRendererSettings
  /**
   * One chapter of flowing text, or up to two pages of a fixed layout in reading order. It is
   * empty until a first load succeeds, and again after `destroy`.
   */
  private current: readonly EpubChapterView[] = []
  /**
   * The host as it was last measured. Zero stands for a layout that is out of date: `refresh` then
   * finds a difference and lays out anew.
   */
  private size: PageSize = { width: 0, height: 0 }
  /**
   * Counted from 0 within the chapter. Long chapters and fixed layouts stay at page 0 of 1.
   */
  private page = 0
  private pages = 1
  /** Where the reader was last brought by hand: other sizes of the page lead back there. */
  private place: EpubPoint | undefined
  /** What is to be shown once the page has a width. Behind another tab it has none. */
  private awaited: EpubTarget | undefined
  /** Pages follow each other to the left, as the text does. */
  private isLeftward = false
  private annotations: readonly EpubAnnotation[] = []
  /**
   * Lies in the document of the chapter on screen, so `load` drops it together with that chapter.
   */
  private searchHit: Range | undefined
  /**
   * Goes up with each `display` and with `destroy`. Work that still holds an older number gives up
   * after its next wait.
   */
  private generation = 0
  /** The chapter before or after this one is on its way. */
  private isLeaving = false
  /** The damaged chapter that couldn't be shown last: one reads on beyond it. */
  private unshown: number | undefined
  private isDestroyed = false
  private refreshTimer: ReturnType<typeof setTimeout> | undefined
  private selectionTimer: ReturnType<typeof setTimeout> | undefined
  /**
   * Wheel movement that hasn't turned a page yet; its sign is the direction.
   */
  private wheelSum = 0
  private wheelLockedUntil = 0
  private lastWheel: { readonly time: number; readonly size: number; readonly hasTurned: boolean } | undefined

  constructor(
    readonly host: HTMLElement,
    readonly book: EpubBook,
    readonly events: EpubRendererEvents,
    settings: EpubSettingsChange = {},
  ) {
    this.currentSettings = mergeSettings(settings)
    this.order = new ReadingOrder(book.spine, this.isFixed)
    this.resources = new EpubResourceUrls(book)
    this.viewport = host.ownerDocument.createElement('div')
    this.viewport.className = 'vornix-epub-viewport'
    this.viewport.dataset.flow = this.currentSettings.flow
    host.append(this.viewport)
    // A window that is being resized reports many sizes in a row. The layout waits until none has
    // come for 120 ms.
    this.observer = new ResizeObserver(() => {
      clearTimeout(this.refreshTimer)
      this.refreshTimer = setTimeout(() => this.refresh(), 120)
    })
    this.observer.observe(host)
    this.viewport.addEventListener('scroll', this.scrolled, { passive: true })
    // The handler calls `preventDefault`, which the browser ignores in a passive listener.
    this.viewport.addEventListener('wheel', this.wheel, { passive: false })
    // The same port serves all frames and the margins. The flow can change with the settings, so
    // it is asked anew at each event, while the layout of a book stays the same and is kept as a
    // plain value.
    this.input = {
      isPaged: () => this.isPaged,
      isFixed: this.isFixed,
      isRightToLeft: () => this.isRightToLeft,
      hostWidth: () => host.clientWidth,
      toHost: (view, box) => this.toHost(view, box),
      link: (view, anchor) => this.follow(view, anchor),
      annotation: (id, box) => events.annotation?.(id, box),
      tap: (where, isTouch) => events.tap?.(where, isTouch),
      key: (event) => events.key?.(event),
      wheel: this.wheel,
      selectionChanged: (view) => {
        // Dragging over text changes the selection many times; it is reported once it has rested
        // for 280 ms.
        clearTimeout(this.selectionTimer)
        this.selectionTimer = setTimeout(() => this.reportSelection(view), 280)
      },
      copy: (event) => {
        const copied = this.copiedSelection()
        // Without a selection in a chapter the browser copies in its own way, as `preventDefault`
        // isn't reached.
        if (!copied || !event.clipboardData) return
        event.preventDefault()
        event.clipboardData.setData('text/plain', copied.plainText)
        event.clipboardData.setData('text/html', copied.html)
      },
      contentArrived: (view) => this.contentArrived(view),
      drag: (distance) => {
        if (distance === undefined) return this.placePage(true)
        // In text that runs to the right, a pull to the right goes back; in leftward text it goes
        // on. Past the first or last page the page gives way by about a third: a pull of 100
        // pixels moves it by 35.
        const isBack = distance > 0 !== this.isLeftward
        const isBeyond = isBack ? this.page === 0 : this.page === this.pages - 1
        this.placePage(false, isBeyond ? distance * 0.35 : distance)
      },
      scroll: () => events.turn?.(),
      turn: (direction) => {
        events.turn?.()
        void (direction > 0 ? this.next() : this.prev())
      },
    }
    if (this.isFixed) attachMarginInput(this.viewport, this.input)
  }

  get settings(): EpubRendererSettings {
    return this.currentSettings
  }

  /** Whether the next page lies to the left. */
  get isRightToLeft(): boolean {
    if (this.isFixed) return this.book.direction === 'rtl'
    // With several pages the computed direction of the chapter decides. A single page or a long
    // chapter takes the direction of the book, since `isLeftward` is set just for pages and may
    // stem from an earlier layout.
    return this.pages > 1 ? this.isLeftward : directionOfPages(this.book) === 'rtl'
  }

  get isFixed(): boolean {
    return this.book.layout === 'pre-paginated'
  }

  private get isHidden(): boolean {
    return this.host.clientWidth === 0
  }

  private get isPaged(): boolean {
    return this.isFixed || this.currentSettings.flow === 'paginated'
  }

  /** Beside the text, in pixels. */
  get margin(): number {
    return pageMetrics(this.currentSettings, this.size).side
  }

  private get first(): EpubChapterView | undefined {
    return this.current[0]
  }

  /** The latest call wins: one that it overtakes shows and reports nothing. */
  async display(target: EpubTarget): Promise<void> {
    const index = within(target.index, this.book.spine.length - 1)
    // The number goes up before the check for a hidden host, so a target that has to wait also
    // overtakes a load that is still running.
    const generation = ++this.generation
    const isLatest = () => generation === this.generation && !this.isDestroyed
    this.awaited = this.isHidden ? target : undefined
    if (this.awaited) return
    this.events.loading?.(true)
    try {
      const wanted = this.isFixed ? this.order.spread(index, this.isSpread()) : [index]
      const shown = this.current.map((view) => view.index)
      // Chapters that are on screen already aren't loaded again; the lists are compared as text,
      // such as "3,4".
      if (wanted.join() !== shown.join() && !(await this.load(wanted, isLatest))) return
      if (!isLatest()) return
      // The host can lose its width while the chapter loads. No page can be found then, so the
      // target waits for `refresh`.
      if (this.isHidden) {
        this.awaited = target
        return
      }
      this.unshown = undefined
      if (!this.isFixed) this.goTo({ ...target, index })
      this.drawAnnotations()
      // The wanted point is kept as the place of the reader if it really is on screen. Otherwise
      // the first visible text takes its part.
      this.report(this.isVisible(index, target.point) ? target.point : undefined)
    } catch (error) {
      // A call that was overtaken keeps its failure to itself, since another chapter is wanted by
      // now.
      if (!isLatest()) return
      this.unshown = index
      this.events.error?.(error)
    } finally {
      if (isLatest()) this.events.loading?.(false)
    }
  }

  /**
   * New chapters are prepared while the old ones stay on screen, and the exchange comes when all
   * are ready. The answer is false for an overtaken load, and a failed one throws; either way the
   * new views are disposed and `current` is left as it was.
   */
  private async load(indexes: readonly number[], isLatest: () => boolean): Promise<boolean> {
    const loading = indexes.map(async (index) => {
      const view = await createChapterView(this.viewport, { book: this.book, index }, this.resources)
      // What is still shown keeps the size that it was laid out for.
      if (!this.first) this.measure()
      // The sizes in the book are made relative before the styles of the reader are applied and
      // the chapter settles, so what settles has its final letters.
      if (!this.isFixed) freeLetterSizes(view.document)
      applyReaderStyles(view, this.styles())
      attachFrameInput(view, this.input)
      await settleChapter(view)
      return view
    })
    // Waits for all pages even if one fails. `Promise.all` would give up at the first failure, and
    // the view of a page that came later would be left without anyone to dispose it.
    const results = await Promise.allSettled(loading)
    const views = results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []))
    const failure = results.find((result) => result.status === 'rejected')
    if (failure || !isLatest()) {
      views.forEach(disposeChapterView)
      if (failure) throw failure.reason
      return false
    }
    const previous = this.current
    this.current = views
    this.page = 0
    this.viewport.scrollTop = 0
    this.searchHit = undefined
    // Comes before the frames are made visible, so the chapter doesn't appear in a half-finished
    // layout.
    this.layOut()
    for (const { frame } of views) {
      frame.style.visibility = 'visible'
      if (this.currentSettings.animate && previous.length > 0) {
        frame.animate([{ opacity: 0 }, { opacity: 1 }], { duration: 160, easing: 'ease-out' })
      }
    }
    // With its frame the keys would be lost, and with them the place of who reads by ear.
    const { activeElement } = this.host.ownerDocument
    if (previous.some(({ frame }) => frame === activeElement)) this.focus()
    previous.forEach(disposeChapterView)
    // The chapter is on screen all the same: this reports and doesn't throw, so `display` goes on
    // to the target.
    if (indexes.some((index) => this.book.archive.isDamaged(this.book.spine[index]!.href)))
      this.events.error?.(damagedChapter('Parts of the chapter are lost.'))
    return true
  }

  private styles(): string {
    return this.isFixed
      ? fixedPageStyles()
      : flowingStyles(this.currentSettings, this.size, directionOfPages(this.book))
  }

  private measure(): void {
    this.size = { width: Math.floor(this.host.clientWidth), height: Math.floor(this.host.clientHeight) }
  }

  /**
   * Measures as a side effect, because the answer has to fit the host as it is now and not as it
   * was at the last layout.
   */
  private isSpread(): boolean {
    this.measure()
    return showsTwoPages(this.currentSettings.spread, this.size)
  }

  /**
   * The order matters: styles come first, floats, tables and formulas are then fitted to the
   * styled text, and the frame is measured last. Counted earlier, pages or height would belong to
   * a text that still changes.
   */
  private layOut(): void {
    this.measure()
    // Columns are made for one size and one choice of letters, which may have changed while a chapter was on its way.
    for (const view of this.current) {
      applyReaderStyles(view, this.styles())
      if (!this.isFixed) {
        settleFloats(view.document, this.currentSettings, this.size)
        settleTables(view.document, this.currentSettings, this.size)
        settleFormulas(view.document, this.currentSettings, this.size)
      }
    }
    if (this.isFixed) this.layOutFixed()
    else this.layOutFlowing()
  }

  private layOutFlowing(): void {
    const view = this.first
    if (!view) return
    const { width, height } = this.size
    const { frame, document } = view
    // Back to the width of one page before counting. Left at the full width of the earlier layout,
    // the frame would be at least that wide in `scrollWidth`, and a chapter that became shorter
    // would keep its old number of pages.
    frame.style.width = `${width}px`
    if (this.currentSettings.flow === 'scrolled') {
      // On its way from the page that was turned to last, it would leave nothing to scroll.
      frame.style.transition = 'none'
      frame.style.transform = ''
      this.pages = 1
      this.page = 0
      // Without its height the chapter would scroll back to its beginning.
      const { scrollTop } = this.viewport
      // `scrollHeight` isn't less than the height of the frame itself, so at its old height a
      // shortened chapter would stay as long as before. At 0 it gives the height of the content.
      frame.style.height = '0'
      frame.style.height = `${Math.max(height, document.documentElement.scrollHeight)}px`
      this.viewport.scrollTop = scrollTop
      return
    }
    frame.style.height = `${height}px`
    this.isLeftward = view.window.getComputedStyle(document.documentElement).direction === 'rtl'
    // Two pixels of overhang don't make a page: at a width of 400, a `scrollWidth` of 1202 gives 3
    // pages and 1203 gives 4.
    this.pages = Math.max(1, Math.ceil((document.documentElement.scrollWidth - 2) / Math.max(1, width)))
    // The frame now spans all pages side by side. Boxes in its document are thus in chapter
    // coordinates, whichever page is shown, and a shift of the frame brings a page into view.
    frame.style.width = `${this.pages * width}px`
    // The new layout may have fewer pages than the one before.
    this.page = within(this.page, this.pages - 1)
    this.placePage()
  }

  /** One page, or two side by side, as large as fits. */
  private layOutFixed(): void {
    const { width, height } = this.size
    const pages = this.current.map((view) => ({ view, size: fixedPageSize(view) }))
    // The earlier page lies on the right here. `pages` is a new array, so turning it around leaves
    // `current` in reading order.
    if (this.book.direction === 'rtl') pages.reverse()
    const spreadWidth = Math.max(
      1,
      pages.reduce((sum, { size }) => sum + size.width, 0),
    )
    const spreadHeight = Math.max(1, ...pages.map(({ size }) => size.height))
    // At least 12 pixels stay free on each side. Two pages of 600 by 800 in a host of 1024 by 824
    // give min(1000 / 1200, 800 / 800), about 0.83, and the left page begins at 12.
    const scale = Math.min((width - 24) / spreadWidth, (height - 24) / spreadHeight)
    let left = (width - spreadWidth * scale) / 2
    for (const { view, size } of pages) {
      const top = (height - size.height * scale) / 2
      // Scaling starts from the top left corner, so the shift alone says where that corner lands.
      // The frame keeps its own size inside, and the page is laid out as it was made.
      Object.assign(view.frame.style, {
        width: `${size.width}px`,
        height: `${size.height}px`,
        transformOrigin: '0 0',
        transition: 'none',
        transform: `translate(${left}px, ${top}px) scale(${scale})`,
      })
      left += size.width * scale
    }
    this.pages = 1
    this.page = 0
  }

  /** Where a page begins in the chapter's own coordinates. */
  private leftOf(page: number): number {
    // In leftward text page 0 lies furthest to the right: of 5 pages 400 wide it begins at 1600,
    // and page 4 begins at 0.
    return (this.isLeftward ? this.pages - 1 - page : page) * this.size.width
  }

  /**
   * `offset` is how far a finger has pulled the page from its place. A long chapter is left alone,
   * because a shift would push its text aside.
   */
  private placePage(isAnimated = false, offset = 0): void {
    const style = this.first?.frame.style
    if (!style || this.isFixed || this.currentSettings.flow !== 'paginated') return
    style.transition = isAnimated && this.currentSettings.animate ? pageTurn : 'none'
    style.transform = `translateX(${offset - this.leftOf(this.page)}px)`
  }

  /**
   * The page is set and placed first, since the report and the captured point both look at the
   * page that is current. The lost selection is told at once and needn't wait for the delayed
   * event from the frame.
   */
  private turnTo(page: number): void {
    this.page = within(page, this.pages - 1)
    this.placePage(true)
    this.clearSelection()
    this.events.selection?.(null)
    this.report()
    // Screen readers and Tab go on from the top of the page that is shown.
    const point = this.capturePoint()
    const { document } = this.first!
    const place = point && decodePoint(document.body, point)
    // A collapsed selection is just a caret: it isn't reported as selected text, and presses go on
    // turning pages.
    if (place) document.getSelection()?.collapse(place.node, place.offset)
  }

  private goTo(target: EpubTarget): void {
    const view = this.first
    if (!view) return
    const { top } = pageMetrics(this.currentSettings, this.size)
    // A place that is found goes before `atEnd`, and that before `fraction`. If it isn't found and
    // neither is given, the chapter opens at its beginning.
    const box = this.boxOf(view, target)
    const { fraction = 0, atEnd } = target
    if (this.currentSettings.flow === 'scrolled') {
      const end = this.viewport.scrollHeight - this.viewport.clientHeight
      // The upper margin of the page is left free above the place, so it doesn't stick to the
      // edge.
      this.viewport.scrollTop = Math.max(0, box ? box.top - top : atEnd ? end : fraction * end)
      return
    }
    // The small addend makes up for rounding: 0.3 - 0.1 of 10 pages comes to just under 2 and
    // would otherwise land on page 1.
    const byShare = atEnd ? this.pages - 1 : Math.floor(fraction * this.pages + 0.000001)
    this.page = within(box ? this.pageAt(box) : byShare, this.pages - 1)
    this.placePage()
  }

  private pageAt({ left, right }: Box): number {
    // The added pixel keeps a box that begins slightly before the edge on its page: at a width of
    // 400, a left of 799.5 gives column 2. Leftward lines begin on the right, so that edge counts:
    // of 5 pages, a right of 2000 gives column 4, which is page 0.
    const column = Math.floor(((this.isLeftward ? right - 2 : left) + 1) / this.size.width)
    return this.isLeftward ? this.pages - 1 - column : column
  }

  /** On which page of the chapter that is open a place stands now, from 0. A long chapter has no pages. */
  pageOf(index: number, point: EpubPoint | undefined): number | undefined {
    const view = this.first
    if (!view || view.index !== index || !point || this.isFixed || this.pages === 1) return undefined
    const place = decodePoint(view.document.body, point)
    const box = place && characterRect(place.node, place.offset)
    return box && this.pageAt(box)
  }

  /** In the coordinates of the chapter. */
  private boxOf(view: EpubChapterView, target: EpubTarget): DOMRect | undefined {
    const { document } = view
    // The first kind that is given decides, in the order search, range, point, fragment. If it
    // leads nowhere, the others aren't tried. A search also sets `searchHit`, which later layouts
    // keep in sight.
    if (target.search) {
      this.searchHit = findTextOccurrence(document.body, target.search.query, target.search.occurrence)
      return this.searchHit && firstBox(this.searchHit)
    }
    if (target.range) {
      const range = decodeRange(document.body, target.range)
      return range && firstBox(range)
    }
    if (target.point) {
      const place = decodePoint(document.body, target.point)
      return place && characterRect(place.node, place.offset)
    }
    return target.fragment ? elementNamed(document, target.fragment)?.getBoundingClientRect() : undefined
  }

  async next(): Promise<void> {
    this.refresh()
    // Nothing is on screen after a first chapter that failed; `step` can still go on from that
    // one.
    if (!this.first) return this.step(1)
    const { scrollTop, clientHeight, scrollHeight } = this.viewport
    if (!this.isFixed && this.currentSettings.flow === 'scrolled') {
      // A tenth of the old view stays visible to read on from. Within 2 pixels of the bottom the
      // chapter counts as finished, since scroll positions may be fractions.
      if (scrollTop + clientHeight < scrollHeight - 2) return this.scrollBy(0.9 * clientHeight)
    } else if (!this.isFixed && this.page < this.pages - 1) return this.turnTo(this.page + 1)
    await this.step(1)
  }

  async prev(): Promise<void> {
    this.refresh()
    if (!this.first) return this.step(-1, !this.isFixed)
    const { scrollTop, clientHeight } = this.viewport
    if (!this.isFixed && this.currentSettings.flow === 'scrolled') {
      if (scrollTop > 1) return this.scrollBy(-0.9 * clientHeight)
    } else if (!this.isFixed && this.page > 0) return this.turnTo(this.page - 1)
    // Going back enters the chapter before at its end, where reading backwards continues. A page
    // of a fixed layout has no end to go to.
    await this.step(-1, !this.isFixed)
  }

  nextChapter(): Promise<void> {
    return this.step(1)
  }

  /**
   * Unlike `prev`, this opens the chapter at its beginning.
   */
  prevChapter(): Promise<void> {
    return this.step(-1)
  }

  private scrollBy(top: number): void {
    this.viewport.scrollBy({ top, behavior: this.currentSettings.animate ? 'smooth' : 'auto' })
  }

  private async step(direction: 1 | -1, atEnd = false): Promise<void> {
    const indexes = this.current.map(({ index }) => index)
    // Of two pages side by side, going on starts from the later and going back from the earlier.
    // Without any chapter the result is infinite, which the next lines allow for.
    const shown = direction > 0 ? Math.max(...indexes) : Math.min(...indexes)
    // The chapter that failed counts when it lies in the direction of reading. With 3 on screen
    // and 4 failed, forward starts from 4 and leads to 5, while back starts from 3 and leads to 2.
    // With nothing on screen, both directions start from 4.
    const isBeyond = this.unshown !== undefined && !((this.unshown - shown) * direction < 0)
    const from = isBeyond ? this.unshown! : shown
    if (!Number.isFinite(from)) return
    const index = this.order.neighbour(from, direction)
    if (index === undefined) return this.bounce(direction)
    // A key that is held, or pressed once more, would only begin to open it again.
    if (this.isLeaving) return
    this.isLeaving = true
    // `display` catches a failed load itself, so the flag is lowered afterwards in that case too.
    await this.display({ index, ...(atEnd && { atEnd }) })
    this.isLeaving = false
  }

  /** Shows that the book ends here. */
  private bounce(direction: 1 | -1): void {
    const style = this.first?.frame.style
    if (!style || !this.currentSettings.animate || !this.isPaged || this.isFixed) return
    const left = -this.leftOf(this.page)
    style.transition = 'transform 120ms ease-out'
    // The page is pushed 24 pixels the way a turn would go, then brought back once the 120 ms of
    // the push are over.
    style.transform = `translateX(${left - 24 * (this.isLeftward ? -direction : direction)}px)`
    setTimeout(() => (style.transform = `translateX(${left}px)`), 120)
  }

  /** Keeps the place that is being read. */
  updateSettings(change: EpubSettingsChange): void {
    // Pages and a long chapter lie differently: what is on screen is asked of the look that is still there.
    const found = this.shownSearchHit
    this.currentSettings = mergeSettings(change, this.currentSettings)
    this.viewport.dataset.flow = this.currentSettings.flow
    // Nothing can be measured now. With its size forgotten, the page is laid out with the new
    // settings when it is shown again.
    if (this.isHidden) return this.forgetSize()
    this.layOutAgain(found)
    if (!this.isFixed) this.drawAnnotations()
  }

  /** Also before a page is turned: counted in pages of the size before, the next one can lie on the same page. */
  refresh(): void {
    const { clientWidth, clientHeight } = this.host
    const isSame = Math.floor(clientWidth) === this.size.width && Math.floor(clientHeight) === this.size.height
    if (this.isDestroyed || clientWidth === 0) return
    const awaited = this.awaited
    // With a target waiting, the old place isn't reported: `display` is about to report the new
    // one.
    if (!isSame && this.first) this.layOutAgain(this.shownSearchHit, !awaited)
    if (awaited) void this.display(awaited)
  }

  /** `found` are the words that a search has led to, while they are on screen. */
  private layOutAgain(found: Range | undefined, isReported = true): void {
    const view = this.first
    if (!view) return
    // A resized host may have room for two pages, or no longer for two. Other chapters are needed
    // then, so `display` takes over the layout and the report.
    const spread = this.isFixed && this.order.spread(view.index, this.isSpread())
    if (spread && spread.join() !== this.current.map(({ index }) => index).join()) {
      void this.display({ index: view.index })
      return
    }
    // Has to be read before `layOut`, while the old pages still stand. `place` goes before the
    // text now on screen, so that a row of size changes doesn't drift further from it each time.
    const point = this.place ?? this.capturePoint()
    const { chapterFraction = 0 } = this.location ?? {}
    this.layOut()
    if (!this.isFixed) {
      // Used where no point is found, as in a chapter of pictures. `chapterFraction` counts to the
      // end of the page, so one page is taken off: the third of 10 pages has 0.3, and 0.3 - 0.1
      // leads back to it if there are still 10.
      const fraction = Math.max(0, chapterFraction - 1 / this.pages)
      this.goTo({ index: view.index, fraction, ...(point && { point }) })
    }
    const place = this.keepInSight(found) ?? point
    if (isReported) this.report(place)
  }

  /** Found words, while they are on screen. */
  private get shownSearchHit(): Range | undefined {
    const box = !this.isFixed && this.searchHit && firstBox(this.searchHit)
    return box && this.isOnScreen(box) ? this.searchHit : undefined
  }

  /** Who looks at found words still sees them when they now stand on the next page; answers that place. */
  private keepInSight(found: Range | undefined): EpubPoint | undefined {
    const view = this.first
    // Words that are still on screen need no move, and undefined leaves the earlier point in
    // force.
    if (!view || !found || this.isOnScreen(firstBox(found))) return undefined
    const point = encodePoint(view.document.body, found.startContainer, found.startOffset)
    if (point) this.goTo({ index: view.index, point })
    return point
  }

  get location(): EpubLocation | undefined {
    const [first, last] = [this.first, this.current.at(-1)]
    if (!first || !last) return undefined
    const { scrollTop, scrollHeight, clientHeight } = this.viewport
    const isScrolled = !this.isFixed && this.currentSettings.flow === 'scrolled'
    const room = scrollHeight - clientHeight
    // A chapter that fits the view can't scroll and counts as read to its end; this also avoids
    // dividing by zero.
    const scrolled = room <= 1 ? 1 : Math.min(1, scrollTop / room)
    const chapterFraction = this.isFixed ? 1 : isScrolled ? scrolled : (this.page + 1) / this.pages
    const { linear } = this.order
    const point = this.capturePoint()
    const isAtTop = this.isFixed || isScrolled ? scrollTop <= 1 : this.page === 0
    // The end counts as reached from 0.999 on, because a scroll position can stop a fraction short
    // of the bottom.
    return {
      index: first.index,
      page: this.isFixed ? 0 : this.page,
      pages: this.isFixed ? 1 : this.pages,
      chapterFraction,
      totalFraction: this.order.totalFraction(last.index, chapterFraction),
      ...(point && { point }),
      atStart: linear.indexOf(first.index) <= 0 && isAtTop,
      atEnd: last.index === linear.at(-1) && chapterFraction >= 0.999,
      fixed: this.isFixed,
    }
  }

  /** `place` is where the reader still is, though other text is the first on screen now. */
  private report(place?: EpubPoint): void {
    const { location } = this
    // Without a given place, the first text on screen becomes the one that later layouts lead back
    // to. Scrolling and turning pages thus move it along, while a new size hands in the old one.
    this.place = place ?? location?.point
    if (location) this.events.relocate?.({ ...location, ...(place && { point: place }) })
  }

  /** The place of the first text on screen. */
  capturePoint(): EpubPoint | undefined {
    const view = this.first
    if (!view || this.isFixed) return undefined
    const { document } = view
    const { side, top, contentHeight } = pageMetrics(this.currentSettings, this.size)
    const isPaged = this.currentSettings.flow === 'paginated'
    const x = (isPaged ? this.leftOf(this.page) : 0) + side
    const y = isPaged ? top : this.viewport.scrollTop + top
    // Tries points from the upper corner of the text downwards, three in each row. A picture, an
    // indent or a gap at the corner holds no text, so one point wouldn't do.
    for (let down = 2; down < contentHeight; down += 18) {
      for (const across of [2, 24, 80]) {
        const caret = caretAt(document, x + across, y + down)
        if (caret?.node.nodeType !== Node.TEXT_NODE || !document.body.contains(caret.node)) continue
        const box = characterRect(caret.node, caret.offset)
        // For a point in empty space the browser may answer with text nearby, even on another
        // page. Such an answer is passed over.
        if (!box || this.isOnScreen(box)) return encodePoint(document.body, caret.node, caret.offset)
      }
    }
    // If no point hits text, the first text node that reaches into the view is taken. Its
    // beginning is used, which can lie on an earlier page.
    const text = readChapterText(document.body).nodes.find(({ node }) => {
      if (!node.data.trim()) return false
      const range = document.createRange()
      range.selectNodeContents(node)
      return this.isOnScreen(range.getBoundingClientRect())
    })
    return text && encodePoint(document.body, text.node, 0)
  }

  private isOnScreen({ left, right, top, bottom }: Box): boolean {
    if (this.currentSettings.flow === 'scrolled') {
      const { scrollTop } = this.viewport
      return bottom > scrollTop && top < scrollTop + this.size.height
    }
    // A box that overlaps the page in part is on it, one that merely touches its edge isn't. At a
    // width of 400, a box from 700 to 900 is on pages 1 and 2.
    const start = this.leftOf(this.page)
    return right > start && left < start + this.size.width
  }

  isVisible(index: number, point?: EpubPoint): boolean {
    const view = this.current.find((each) => each.index === index)
    // Without a point, or in a fixed layout, it is enough that the chapter is shown.
    if (!view || this.isFixed || !point) return !!view
    const place = decodePoint(view.document.body, point)
    const box = place && characterRect(place.node, place.offset)
    return !!box && this.isOnScreen(box)
  }

  /** A chapter while it is on screen. */
  documentOf(index: number): Document | undefined {
    return this.current.find((view) => view.index === index)?.document
  }

  isElementVisible(fragment: string): boolean {
    const element = this.first && elementNamed(this.first.document, fragment)
    return !!element && this.isOnScreen(element.getBoundingClientRect())
  }

  /** Text from a place on, for a bookmark. */
  excerpt(point = this.capturePoint(), length = 60): string {
    const view = this.first
    if (!view) return ''
    const { text, nodes } = readChapterText(view.document.body)
    const place = point ? decodePoint(view.document.body, point) : undefined
    const first = nodes.find(({ node }) => node === place?.node)
    // A point that doesn't stand in one of the text nodes read here gives the beginning of the
    // chapter.
    const start = first ? first.start + place!.offset : 0
    // White space is joined before the length is counted, so line breaks in the source don't use
    // it up.
    const shown = text.slice(start).replace(/\s+/g, ' ').trim()
    return shown.length > length ? `${shown.slice(0, length)}…` : shown
  }

  setAnnotations(annotations: readonly EpubAnnotation[]): void {
    // A copy: later changes to the list of the caller don't show until it is set again.
    this.annotations = [...annotations]
    this.drawAnnotations()
  }

  /**
   * The range has to lie in the chapter on screen, as its box is compared with the page there.
   * Without a range the mark is taken away.
   */
  setSearchHit(range?: Range): void {
    this.searchHit = range
    this.drawAnnotations()
  }

  private drawAnnotations(): void {
    for (const view of this.current) drawAnnotations(view, this.annotations, this.searchHit)
  }

  /** What is selected, for the clipboard. */
  copiedSelection(): ReturnType<typeof copiedPage> {
    const view = this.current.find(({ document }) => document.getSelection()?.isCollapsed === false)
    // A selection that isn't collapsed has a range, so `getRangeAt` doesn't throw here.
    const range = view?.document.getSelection()!.getRangeAt(0)
    return range && copiedPage(view!.document.body, range, (address) => this.resources.portableUrl(address))
  }

  clearSelection(): void {
    for (const { document } of this.current) document.getSelection()?.removeAllRanges()
  }

  /**
   * Goes to the window of the frame, because key presses are listened for in its document.
   */
  focus(): void {
    this.first?.window.focus()
  }

  /**
   * As a field this is one and the same function with a fixed `this`, so `destroy` can remove what
   * the constructor added.
   */
  private readonly scrolled = () => {
    if (!this.isFixed && this.currentSettings.flow === 'scrolled') this.report()
  }

  private readonly wheel = (event: WheelEvent) => {
    // A wheel with Ctrl is left to the browser for zooming, and a long chapter scrolls by itself.
    if (event.ctrlKey || !this.isPaged) return
    event.preventDefault()
    const now = performance.now()
    const delta = Math.abs(event.deltaY) > Math.abs(event.deltaX) ? event.deltaY : event.deltaX
    const size = Math.abs(delta)
    const { time = 0, size: before = 0, hasTurned = false } = this.lastWheel ?? {}
    const goesOn = now - time < flickGap
    // Noted before the lock is checked, so the events that come during it still carry the movement
    // on, and its tail is known when the lock ends.
    this.lastWheel = { time: now, size, hasTurned: goesOn && hasTurned }
    if (now < this.wheelLockedUntil) return
    // A flick on a touch pad runs out for up to a second; a wheel that is turned on sends steps of one size.
    if (goesOn && hasTurned && size < before) {
      this.wheelSum = 0
      return
    }
    this.wheelSum += delta
    // Touch pads send many small steps, which add up: 15, 30 and then 45 turns the page at the
    // third.
    if (Math.abs(this.wheelSum) < 40) return
    const isForward = this.wheelSum > 0
    this.wheelSum = 0
    // For 280 ms further events are swallowed, or one strong push would turn several pages.
    this.wheelLockedUntil = now + 280
    this.lastWheel = { time: now, size, hasTurned: true }
    void (isForward ? this.next() : this.prev())
  }

  /** The wheel does over buttons that lie on the pages what it does beside them. */
  wheelAbove(event: WheelEvent): void {
    if (this.isPaged) this.wheel(event)
    else if (!event.ctrlKey) this.viewport.scrollBy({ top: event.deltaY })
  }

  private toHost({ frame }: EpubChapterView, { left, top, right, bottom }: Box): Box {
    const [inner, outer] = [frame.getBoundingClientRect(), this.host.getBoundingClientRect()]
    // The rectangle includes the transform and `offsetWidth` doesn't: a page 600 wide shown at 300
    // gives 0.5. A frame without width gives no usable number, and 1 stands in.
    const scale = inner.width / frame.offsetWidth || 1
    // The rectangle of the frame already holds the shift of the page and the scrolling: on page 2
    // at a width of 400, a frame left of -800 turns 850 into 50.
    return {
      left: inner.left - outer.left + left * scale,
      top: inner.top - outer.top + top * scale,
      right: inner.left - outer.left + right * scale,
      bottom: inner.top - outer.top + bottom * scale,
    }
  }

  private follow(view: EpubChapterView, anchor: Element): void {
    // This doesn't move by itself: the event hands over the target, and whoever listens decides
    // whether to display it. An undefined answer does nothing.
    const link = followLink(this.book, view, anchor)
    if (link?.kind === 'external') this.events.external?.(link.url)
    else if (link?.kind === 'place') this.events.place?.(link.target)
    else if (link) this.events.footnote?.(link.text, this.toHost(view, anchor.getBoundingClientRect()), link.target)
  }

  /** Shown again, the page is laid out anew, also where a busy browser has never drawn it hidden. */
  private forgetSize(): void {
    this.size = { width: 0, height: 0 }
    // An observer reports an element anew when it begins to observe it, even if the size is the
    // one it last reported.
    this.observer.unobserve(this.host)
    this.observer.observe(this.host)
  }

  private contentArrived(view: EpubChapterView): void {
    // A chapter that is still loading is laid out by `load`, and pages of a fixed layout have
    // their size whatever arrives.
    if (this.isFixed || view !== this.first) return
    if (this.isHidden) return this.forgetSize()
    const point = this.place ?? this.capturePoint()
    const found = this.shownSearchHit
    // The width of the frame stands for the number of pages, its height for the length of a long
    // chapter. If both stay the same, the reader isn't moved and nothing is reported.
    const extent = () => `${view.frame.style.width} ${view.frame.style.height}`
    const before = extent()
    this.layOut()
    if (before === extent()) return
    if (point) this.goTo({ index: view.index, point })
    this.report(this.keepInSight(found) ?? point)
  }

  private reportSelection(view: EpubChapterView): void {
    // The report comes after a delay, and the chapter may have been replaced by then.
    if (!this.current.includes(view)) return
    const { document, index } = view
    const selection = document.getSelection()
    const text = selection?.toString().trim()
    if (!selection || selection.isCollapsed || !text || selection.rangeCount === 0) {
      this.events.selection?.(null)
      return
    }
    const range = selection.getRangeAt(0)
    const { startContainer, startOffset, endContainer, endOffset } = range
    if (!document.body.contains(range.commonAncestorContainer)) return
    const start = encodePoint(document.body, startContainer, startOffset)
    const end = encodePoint(document.body, endContainer, endOffset)
    const boxes = [...range.getClientRects()].filter(({ width, height }) => width > 0 && height > 0)
    // A selection can run over several pages. The part on screen gives the box, so that it lies
    // where the reader is looking.
    const visible = boxes.filter((box) => this.isFixed || this.isOnScreen(box))
    const shown = visible.length > 0 ? visible : boxes
    if (!start || !end || shown.length === 0) return
    const rect = {
      left: Math.min(...shown.map(({ left }) => left)),
      top: Math.min(...shown.map(({ top }) => top)),
      right: Math.max(...shown.map(({ right }) => right)),
      bottom: Math.max(...shown.map(({ bottom }) => bottom)),
    }
    this.events.selection?.({ index, text, start, end, rect: this.toHost(view, rect) })
  }

  destroy(): void {
    this.isDestroyed = true
    // A `display` that is still waiting gives up by this, and `load` then disposes the views it
    // has just made.
    this.generation++
    clearTimeout(this.refreshTimer)
    clearTimeout(this.selectionTimer)
    this.observer.disconnect()
    this.viewport.removeEventListener('scroll', this.scrolled)
    this.viewport.removeEventListener('wheel', this.wheel)
    this.current.forEach(disposeChapterView)
    this.current = []
    this.viewport.remove()
    // Comes after the frames are gone, since their chapters were made with these resources.
    this.resources.dispose()
  }
}

function firstBox(range: Range): DOMRect {
  // Some boxes of a range can be empty, so the first with any extent is taken. The bounds stand in
  // where there is none, and may be all zero.
  return [...range.getClientRects()].find(({ width, height }) => width || height) ?? range.getBoundingClientRect()
}

function caretAt(
  document: Document,
  x: number,
  y: number,
): { readonly node: Node; readonly offset: number } | undefined {
  // Browsers offer this under two names with different answers, which are brought to one form.
  // Where neither exists the answer is undefined, and `capturePoint` searches the text nodes.
  if (document.caretPositionFromPoint) {
    const position = document.caretPositionFromPoint(x, y)
    return position ? { node: position.offsetNode, offset: position.offset } : undefined
  }
  const range = document.caretRangeFromPoint?.(x, y)
  return range ? { node: range.startContainer, offset: range.startOffset } : undefined
}
