/*
 * Runs a search through the book, collects its matches in a reactive state and moves from one
 * match to the next. Typing starts a search after a pause, and submitting starts one at once if
 * the words have changed. Each search aborts the one before it, so late news from an old run must
 * not touch the state. Matches are gathered from the place of reading onwards but shown in the
 * order of the book, and positions in that sorted list are what activation works with.
 */
import { computed, shallowReactive } from 'vue'
import type { EpubBook } from '../book/book'
import { searchEpubBook, textFractionAt, type EpubSearchResult } from '../book/search'
import type { EpubTarget } from '../renderer/reading-order'
import type { EpubLocation } from '../renderer/renderer'
import type { ReadPlace } from './headings'

/**
 * Book and location are functions, so each search sees what is open and read at that moment.
 */
export interface BookSearchPort {
  book(): EpubBook | undefined
  /** What is read. */
  location(): EpubLocation | undefined
  go(target: EpubTarget): void
  clearHit(): void
  /** Under which heading a place stands. */
  headingLabelAt(place: ReadPlace): string
  report(error: unknown): void
}

const limit = 300
const typingPause = 300

/** Searching the whole book: one search at a time, and its results as they come. */
export function useBookSearch({ book, location, go, clearHit, headingLabelAt, report }: BookSearchPort) {
  // Being shallow, this notices a new `results` array but no change within one, so the list is
  // replaced as a whole.
  const state = shallowReactive({
    query: '',
    results: [] as readonly EpubSearchResult[],
    running: false,
    done: 0,
    total: 0,
    limited: false,
    active: -1,
    /** What the results belong to. */
    ran: '',
  })
  let running: AbortController | undefined
  let pause: ReturnType<typeof setTimeout> | undefined

  // The promise of the latest search, which `submit` awaits before it picks a match.
  let searched = Promise.resolve()
  const search = (query = state.query): Promise<void> => (searched = find(query))
  async function find(query: string): Promise<void> {
    clearTimeout(pause)
    running?.abort()
    const run = new AbortController()
    running = run
    const words = query.trim()
    Object.assign(state, { query, results: [], active: -1, limited: false, ran: words, running: false })
    clearHit()
    const current = book()
    // Blank words end here, after the old search was aborted and its results were cleared.
    if (!words || !current) return
    Object.assign(state, { running: true, done: 0, total: current.spine.length })
    const found: EpubSearchResult[] = []
    const show = () => (state.results = found.toSorted((a, b) => a.index - b.index || a.occurrence - b.occurrence))
    const onProgress = (done: number, total: number) => {
      if (run.signal.aborted) return
      Object.assign(state, { done, total })
      show()
    }
    try {
      // Of very frequent words only some are found: those that come next.
      const options = { limit, from: readFrom(), signal: run.signal, onProgress }
      for await (const result of searchEpubBook(current, words, options)) found.push(result)
      // An aborted search may end quietly or with an error; neither way changes the results or is
      // reported.
      if (run.signal.aborted) return
      show()
      state.limited = found.length >= limit
    } catch (error) {
      if (!run.signal.aborted) report(error)
    } finally {
      // A newer search may have set the flag for itself, so an older one leaves it alone.
      if (running === run) state.running = false
    }
  }

  function readFrom() {
    const { index = 0, chapterFraction = 0, pages = 1, point } = location() ?? {}
    const current = book()
    const item = current?.spine[index]
    // Without a point in the text, the place is estimated two pages early: halfway through ten
    // pages gives 0.5 - 0.2 = 0.3.
    const fraction = item && point !== undefined ? textFractionAt(current!, item, point) : undefined
    // Letters aren't spread evenly over the pages of a chapter.
    return { index, fraction: fraction ?? Math.max(0, chapterFraction - 2 / pages) }
  }
  /** The match from which one goes on reading; after the last one, the first. */
  function nearest() {
    const place = readFrom()
    const isAhead = ({ index, fraction }: EpubSearchResult) =>
      index > place.index || (index === place.index && fraction >= place.fraction)
    // With no match ahead, findIndex gives -1, which becomes the first match.
    return Math.max(0, state.results.findIndex(isAhead))
  }

  function activate(position: number) {
    const result = state.results[position]
    if (!result) return
    state.active = position
    // Uses the words that the results belong to, as the field may already hold others.
    go({ index: result.index, search: { query: state.ran, occurrence: result.occurrence } })
  }

  return {
    state,
    search,
    activate,
    type(query: string) {
      state.query = query
      clearTimeout(pause)
      pause = setTimeout(() => search(), typingPause)
    },
    /** The next or previous match of what was typed, as soon as all are found. */
    async submit(step: 1 | -1) {
      if (state.ran !== state.query.trim()) void search()
      await searched
      const { results, active } = state
      if (results.length === 0) return
      // Without an active match, a step forward lands on the nearest one and a step back on the
      // one before it. Adding the length keeps the sum from being negative: with ten results, a
      // step back from 0 gives 9.
      const from = active < 0 ? nearest() - Number(step > 0) : active
      activate((from + step + results.length) % results.length)
    },
    stop() {
      clearTimeout(pause)
      running?.abort()
    },
    reset() {
      clearTimeout(pause)
      running?.abort()
      Object.assign(state, { query: '', results: [], running: false, active: -1, ran: '', limited: false })
    },
    /** Results that follow each other below one heading. */
    sections: computed(() => {
      const sections: {
        index: number
        heading: string
        results: { position: number; result: EpubSearchResult }[]
      }[] = []
      for (const [position, result] of state.results.entries()) {
        const { index } = result
        const heading = headingLabelAt(result)
        const last = sections.at(-1)
        // The chapter is compared too, so equal headings in two chapters stay apart. Each entry
        // keeps its position in the full list, which `activate` needs.
        if (last?.index === index && last.heading === heading) last.results.push({ position, result })
        else sections.push({ index, heading, results: [{ position, result }] })
      }
      return sections
    }),
  }
}

export type BookSearch = ReturnType<typeof useBookSearch>
