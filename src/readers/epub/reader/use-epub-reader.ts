/*
 * Opens an EPUB book and holds its reading state in shallow refs. `open` fetches or takes the
 * bytes, restores the saved state, then builds the renderer. The renderer's events flow back into
 * `location`, `selection` and the menus, and a move also schedules a save. Jumps go through `go`,
 * which remembers a way back, while marks and positions are written through `change`. `open` and
 * `close` both raise a counter, by which an older opening notices after each wait that it must
 * stop. Components below share the one controller through `provideReader` and `useReader`.
 */
import { computed, inject, nextTick, provide, shallowRef, watch, type InjectionKey } from 'vue'
import { failureText, useEditorI18n } from '@/ui/base'
import { writeSystemClipboard } from '@/ui/canvas'
import type { BookContentsEntry } from '../book/archive'
import { loadEpubBook, type EpubBook } from '../book/book'
import { EpubRenderer, type EpubLocation, type EpubRendererEvents, type EpubSelection } from '../renderer/renderer'
import type { Box } from '../renderer/frame-input'
import type { EpubTarget } from '../renderer/reading-order'
import type { AnnotationColor } from '../renderer/settings'
import { epubFailures, type EpubTexts } from '../texts'
import {
  bookKey,
  loadBookState,
  newId,
  restoreBookState,
  saveBookState,
  sortBookmarks,
  sortHighlights,
  withLaterMarks,
  type EpubBookState,
  type EpubHighlight,
} from './book-state'
import {
  readerThemes,
  rendererSettings,
  savePreferences,
  sharedPreferences,
  type EpubReaderPreferences,
} from './preferences'
import { BookHeadings, flattenContents, type ReadPlace } from './headings'
import { useBookSearch } from './use-book-search'

/**
 * A string is an address to fetch; the other kinds go to the loader as they are.
 */
export type EpubSource = Blob | ArrayBuffer | Uint8Array | string

/**
 * The values come as functions so that they are asked for when needed: `host` only after the book
 * has rendered, the others again whenever a computed value that reads them is worked out anew.
 */
export interface ReaderOptions {
  readonly text: () => EpubTexts
  readonly host: () => HTMLElement | null
  readonly prefersDark: () => boolean
  readonly prefersStillness: () => boolean
  readonly insets: () => { readonly insetTop: number; readonly insetBottom: number }
  readonly events: Pick<EpubRendererEvents, 'tap' | 'turn' | 'key'>
  opened(): void
  failed(error: unknown): void
}

export interface PlacedHighlight {
  readonly id: string
  readonly rect: Box
}

interface Footnote {
  readonly text: string
  readonly rect: Box
  readonly target: EpubTarget
}

interface EditedNote {
  readonly id: string
  readonly quote: string
  readonly text: string
}

/** After so many pages one reads where a jump led, and doesn't only look something up. */
const pagesToStay = 3

/** How long a message stays, in milliseconds. */
const messageTime = 6000

/** An open book with everything that a person does in it; the components around it only show it. */
export function useEpubReader(options: ReaderOptions) {
  const { text, host, events } = options
  const book = shallowRef<EpubBook>()
  const cover = shallowRef<{ readonly blob: Blob; readonly url: string }>()
  const renderer = shallowRef<EpubRenderer>()
  const location = shallowRef<EpubLocation>()
  const opening = shallowRef(true)
  const busy = shallowRef(false)
  // A failure to open stays until the next `open`; `message` clears itself after a while.
  const failure = shallowRef('')
  const message = shallowRef('')
  const preferences = sharedPreferences()
  const state = shallowRef<EpubBookState>({ bookmarks: [], highlights: [] })
  const selection = shallowRef<EpubSelection>()
  const openHighlight = shallowRef<PlacedHighlight>()
  const footnote = shallowRef<Footnote>()
  const note = shallowRef<EditedNote>()
  /** Where one read before jumping, however many jumps followed. */
  const returnPlace = shallowRef<{ readonly heading: string; readonly target: EpubTarget }>()
  /** Pages are counted anew with each size, so it follows what is on screen. */
  const returnLabel = computed(() => {
    const { heading: title = '', target } = returnPlace.value ?? {}
    const { pages = 1 } = location.value ?? {}
    // Pages count from 0 here and from 1 for people, so page 4 is shown as 5. Where the renderer
    // can't tell the page, the heading saved with the place stands alone.
    const page = target && renderer.value?.pageOf(target.index, target.point)
    return page === undefined ? title : text()('pageOf', { page: page + 1, pages })
  })
  /** The page that was read last since a jump, and how many there were. */
  let lastRead: EpubTarget | undefined
  let pagesRead = 0
  /** Where the last jump led. */
  const goal = shallowRef<EpubTarget>()
  // Raised by each `open` and `close`. An opening keeps the number it got and gives up when the
  // two differ.
  let openings = 0
  // Changes only together with `state`, after the new book's state has been restored, so that one
  // book's marks aren't saved under another's key.
  let key = ''

  const theme = computed(() => {
    const { theme: name } = preferences.value
    return readerThemes[name === 'auto' ? (options.prefersDark() ? 'dark' : 'light') : name]
  })
  const settings = computed(() => ({
    ...rendererSettings(preferences.value, theme.value),
    ...options.insets(),
    animate: preferences.value.animate && !options.prefersStillness(),
  }))
  watch(settings, (next) => renderer.value?.updateSettings(next))
  let silence: ReturnType<typeof setTimeout> | undefined
  function say(words: string) {
    // Without this, a message that comes 5 seconds after another would vanish after 1 second, with
    // the timer of the first.
    clearTimeout(silence)
    message.value = words
    silence = setTimeout(() => (message.value = ''), messageTime)
  }
  const i18n = useEditorI18n(epubFailures)
  const report = (error: unknown) => say(failureText(i18n.value, error, 'epub'))

  function closeMenus() {
    selection.value = openHighlight.value = footnote.value = undefined
  }

  // Steps without anything to free are skipped, so this may run with no book open. `state` and
  // `key` stay, so an unsaved position has to be saved before the next book replaces them.
  function release() {
    renderer.value?.destroy()
    book.value?.archive.close()
    if (cover.value) URL.revokeObjectURL(cover.value.url)
    book.value = renderer.value = location.value = cover.value = returnPlace.value = goal.value = undefined
  }

  async function open(source: EpubSource): Promise<void> {
    const current = ++openings
    keepPosition()
    release()
    opening.value = true
    failure.value = message.value = ''
    closeMenus()
    search.reset()
    try {
      const bytes = typeof source === 'string' ? await (await fetch(source)).arrayBuffer() : source
      if (current !== openings) return
      const loaded = await loadEpubBook(bytes)
      // This archive isn't in `book` yet, so `release` wouldn't find it and it has to be closed
      // here.
      if (current !== openings) return loaded.archive.close()
      const { identifier, title } = loaded.metadata
      const nextKey = bookKey(identifier || title, loaded.archive.byteLength)
      await restoreBookState(nextKey)
      if (current !== openings) return loaded.archive.close()
      key = nextKey
      state.value = loadBookState(key)
      // From here on `release` closes the archive, so the later checks may simply return.
      book.value = loaded
      const picture = loaded.coverHref && loaded.read(loaded.coverHref)
      if (picture) {
        const blob = new Blob([picture], { type: loaded.mediaType(loaded.coverHref!) })
        cover.value = { blob, url: URL.createObjectURL(blob) }
      }
      // Lets the components render with the book, so that `host` can give the element they made.
      await nextTick()
      const element = host()
      if (current !== openings || !element) return
      renderer.value = new EpubRenderer(element, loaded, rendererEvents(), settings.value)
      renderer.value.setAnnotations(state.value.highlights)
      const { position } = state.value
      // A saved position counts only if the spine still has its index. Otherwise reading begins at
      // the first linear item, or at the very first if none is linear.
      const isKnown = position && loaded.spine[position.index]
      const first = loaded.spine.find(({ linear }) => linear) ?? loaded.spine[0]!
      await renderer.value.display(isKnown ? position : { index: first.index })
      // Instead of a damaged beginning, what can be read.
      if (current === openings && !renderer.value.location) await renderer.value.next()
      if (current !== openings) return
      if (loaded.isIncomplete) say(text()('incomplete'))
      options.opened()
    } catch (error) {
      if (current !== openings) return
      failure.value = failureText(i18n.value, error, 'epub')
      options.failed(error)
    } finally {
      // An overtaken opening leaves the flag to the one that followed it.
      if (current === openings) opening.value = false
    }
  }

  function rendererEvents(): EpubRendererEvents {
    return {
      ...events,
      relocate(place) {
        location.value = place
        readOn(place)
        state.value = { ...state.value, position: positionOf(place) }
        // Each move starts the wait anew, so ten quick page turns are saved once, 400 ms after the
        // last.
        clearTimeout(saving)
        saving = setTimeout(keepPosition, 400)
      },
      selection(selected) {
        selection.value = selected ?? undefined
        if (selected) openHighlight.value = footnote.value = undefined
      },
      annotation(id, rect) {
        // Has to come first, since it also clears the ref that is set next.
        closeMenus()
        openHighlight.value = { id, rect }
      },
      footnote(note, rect, target) {
        closeMenus()
        footnote.value = { text: note, rect, target }
      },
      place: (target) => void go(target),
      external: (url) => void window.open(url, '_blank', 'noopener,noreferrer'),
      loading: (isLoading) => (busy.value = isLoading),
      error: report,
    }
  }

  /** What leads back to the beginning of what is on screen. */
  function positionOf({ index, point, page, pages, chapterFraction, fixed }: EpubLocation) {
    // Scrolled text uses the fraction of the chapter; pages use their number, so page 3 of 12
    // gives 0.25. `Math.max` prevents a division by zero before there are pages.
    const isScrolled = preferences.value.flow === 'scrolled' && !fixed
    return { index, fraction: isScrolled ? chapterFraction : page / Math.max(1, pages), ...(point && { point }) }
  }
  let saving: ReturnType<typeof setTimeout> | undefined
  /** Saves a place that isn't saved yet. */
  function keepPosition() {
    // The handle stays set when the timer fires, so the call from the timer passes this test as
    // well; `change` then clears it.
    if (saving !== undefined) change()
  }
  /** Saves the book's state, with a change of its marks. */
  function change(marks?: (kept: EpubBookState) => Partial<EpubBookState>) {
    clearTimeout(saving)
    saving = undefined
    const { highlights } = state.value
    // The change gets the marks that `withLaterMarks` returns, not those in `state`, so it has to
    // build on its argument. The renderer draws again only if the array of highlights is a
    // different one afterwards.
    const kept = withLaterMarks(key, state.value)
    state.value = saveBookState(key, { ...kept, ...marks?.(kept) })
    if (state.value.highlights !== highlights) renderer.value?.setAnnotations(state.value.highlights)
  }

  const flatContents = computed(() => flattenContents(book.value?.toc ?? []))
  // The renderer is looked up at each call, because the book is set before its renderer exists.
  const headings = computed(
    () => book.value && new BookHeadings(book.value, (index) => renderer.value?.documentOf(index)),
  )
  const labelOf = (entry: BookContentsEntry | undefined) => entry?.label ?? text()('untitledChapter')
  /** Under which heading a place stands. */
  const headingLabelAt = (place: ReadPlace) => labelOf(headings.value?.above(place))
  /** The heading of the first text on screen, or the one on screen that a person went to. */
  const heading = computed(() => {
    const { index, point } = location.value ?? {}
    if (index === undefined) return undefined
    const { index: wantedIndex, fragment: wanted } = goal.value ?? {}
    // With two headings on one screen, the upper one would win even if a person chose the lower.
    // The chosen one counts as long as it is visible.
    const isWanted = index === wantedIndex && wanted !== undefined && renderer.value?.isElementVisible(wanted) === true
    return (
      (isWanted && headings.value?.findLast((entry) => entry.index === index && entry.fragment === wanted)) ||
      headings.value?.above({ index, ...(point && { point }) })
    )
  })
  const headingLabel = computed(() => labelOf(heading.value))

  const bookmark = computed(() => {
    const place = location.value
    if (!place) return undefined
    // Reading `location` above makes this run again after each move; any bookmark on screen will
    // do, not just one at its beginning.
    return state.value.bookmarks.find(({ index, point }) => renderer.value?.isVisible(index, point))
  })

  const isShown = (target: EpubTarget | undefined) =>
    target !== undefined && renderer.value?.isVisible(target.index, target.point) === true
  /** Whoever is back, or reads on elsewhere, needs no way back. */
  function readOn(place: EpubLocation) {
    // While the beginning of the last page counted is still on screen, as after a small change of
    // size, this is no new page. The fourth new page after a jump drops the way back.
    if (!returnPlace.value || isShown(lastRead)) return
    lastRead = place
    pagesRead++
    if (pagesRead > pagesToStay || isShown(returnPlace.value.target)) returnPlace.value = undefined
  }

  async function go(target: EpubTarget, isJump = true) {
    const place = location.value
    // Only the first of several jumps sets the place. It is taken before `goal` changes, because
    // the heading's label depends on `goal`.
    if (isJump && place && !returnPlace.value) {
      returnPlace.value = { heading: headingLabel.value, target: positionOf(place) }
    }
    closeMenus()
    goal.value = target
    pagesRead = 0
    await renderer.value?.display(target)
    // Displaying the target may itself report moves, which `readOn` counts. So the count starts
    // again here, from the place that was reached.
    lastRead = location.value
    pagesRead = 0
    if (isShown(returnPlace.value?.target)) returnPlace.value = undefined
  }
  /** Of a book that is one long file, the chapters are its headings. */
  const headingsOfOneFile = computed(() => {
    // Entries that all have index 0 are returned; with indexes 0 and 1 the list is empty, and
    // chapters are then the files of the spine.
    const entries = flatContents.value.flatMap(({ entry }) => (entry.index === undefined ? [] : [entry]))
    return new Set(entries.map(({ index }) => index)).size === 1 ? entries : []
  })
  async function goToChapter(direction: 1 | -1) {
    const { index, fixed, chapterFraction } = location.value ?? {}
    if (index === undefined || !renderer.value) return
    const position = headingsOfOneFile.value.findIndex((entry) => entry === heading.value)
    const entry = position >= 0 ? headingsOfOneFile.value[position + direction] : undefined
    // The next heading counts if it is in the same file; past the first or last one, the neighbour
    // in the reading order does.
    const next = entry?.index === index ? index : renderer.value.order.neighbour(index, direction)
    if (fixed || next === undefined) {
      return direction > 0 ? renderer.value.nextChapter() : renderer.value.prevChapter()
    }
    // Going on from the end of a chapter is plain reading, so it leaves no way back.
    const isReadThrough = direction > 0 && chapterFraction! >= 0.999
    await go({ index: next, ...(next === index && entry?.fragment && { fragment: entry.fragment }) }, !isReadThrough)
  }
  const search = useBookSearch({
    book: () => book.value,
    location: () => location.value,
    go: (target) => void go(target),
    clearHit: () => renderer.value?.setSearchHit(),
    headingLabelAt,
    report,
  })

  // Merges `next` into the highlight, or removes it if `next` is undefined. An unknown id changes
  // no highlight.
  function changeHighlight(id: string, next: Partial<EpubHighlight> | undefined) {
    change(({ highlights }) => ({
      highlights: highlights.flatMap((highlight) => {
        if (highlight.id !== id) return [highlight]
        return next ? [{ ...highlight, ...next }] : []
      }),
    }))
  }
  function removeBookmark(id: string) {
    change(({ bookmarks }) => ({ bookmarks: bookmarks.filter((each) => each.id !== id) }))
  }
  function editNote(id: string) {
    const highlight = state.value.highlights.find((each) => each.id === id)
    closeMenus()
    if (highlight) note.value = { id, quote: highlight.text, text: highlight.note ?? '' }
  }

  return {
    book,
    cover,
    renderer,
    location,
    opening,
    busy,
    failure,
    message,
    preferences,
    theme,
    state,
    search,
    selection,
    openHighlight,
    footnote,
    note,
    returnPlace,
    returnLabel,
    flatContents,
    bookmark,
    heading,
    headingLabel,
    headingLabelAt,
    open,
    keepPosition,
    go,
    goToChapter,
    closeMenus,
    changeHighlight,
    editNote,
    text,
    setPreferences(next: Partial<EpubReaderPreferences>) {
      savePreferences({ ...preferences.value, ...next })
    },
    goBack() {
      const place = returnPlace.value
      // Cleared first, and `go` is told that this is no jump, else it would record the place being
      // left as a new way back.
      returnPlace.value = undefined
      if (place) void go(place.target, false)
    },
    toggleBookmark() {
      const place = location.value
      if (!place || !renderer.value) return
      const present = bookmark.value
      if (present) return removeBookmark(present.id)
      const excerpt = renderer.value.excerpt(place.point)
      const added = { id: newId(), ...positionOf(place), excerpt, createdAt: Date.now() }
      change(({ bookmarks }) => ({ bookmarks: sortBookmarks([...bookmarks, added]) }))
    },
    removeBookmark,
    /** Marks what is selected; with a note, its editor opens. */
    highlight(color: AnnotationColor, withNote = false) {
      const selected = selection.value
      if (!selected) return
      const { index, start, end, text: words } = selected
      const added = { id: newId(), index, start, end, text: words, color, createdAt: Date.now() }
      change(({ highlights }) => ({ highlights: sortHighlights([...highlights, added]) }))
      closeMenus()
      renderer.value?.clearSelection()
      // Works only after `change`, since `editNote` looks the highlight up in `state`.
      if (withNote) editNote(added.id)
    },
    saveNote(words: string) {
      const edited = note.value
      note.value = undefined
      // A note of nothing but spaces becomes undefined, which removes the note and keeps the
      // highlight.
      if (edited) changeHighlight(edited.id, { note: words.trim() || undefined })
    },
    async copy(words: string) {
      // Taken before the menus close and before any wait; the given words serve if the renderer
      // has no selection to copy.
      const copied = renderer.value?.copiedSelection() ?? { plainText: words }
      closeMenus()
      const isCopied = await writeSystemClipboard(copied)
      say(text()(isCopied ? 'copied' : 'copyDenied'))
    },
    close() {
      // Stops an opening that is still waiting. The position is then saved before `release` takes
      // the book away.
      openings++
      search.stop()
      clearTimeout(silence)
      keepPosition()
      release()
    },
  }
}

export type EpubReaderController = ReturnType<typeof useEpubReader>

const readerKey: InjectionKey<EpubReaderController> = Symbol('EpubReader')
export const provideReader = (reader: EpubReaderController): void => provide(readerKey, reader)

export function useReader(component: string): EpubReaderController {
  // The explicit default keeps Vue from warning, as the error below already names the component.
  const reader = inject(readerKey, undefined)
  if (!reader) throw new Error(`${component} must stand inside an EPUB reader.`)
  return reader
}
