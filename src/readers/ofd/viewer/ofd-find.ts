/*
 * Finds a query in the text runs of pages and gives each match as rectangles on its page with a
 * short excerpt. The runs of a page are joined into one string, and matches found there are traced
 * back to the runs they touch, so one match may span several runs. The search source walks the
 * pages in order, keeps their runs until the port's revision changes, and pauses now and then so
 * that a newer search can overtake it.
 */
import { searchFormatsText } from '@/core/kernels'
import type { EditorFindSource } from '@/ui/tools'
import type { OfdTextRun } from '../render/document'

/** In millimetres of the page. */
export interface PageMark {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface OfdFindMatch {
  readonly id: string
  /** From 0. */
  readonly page: number
  readonly marks: readonly PageMark[]
  /** The text around it, and where it stands there. */
  readonly line: string
  readonly start: number
  readonly end: number
}

export interface OfdFindPort {
  pageCount(): number
  pageText(page: number): { readonly runs: readonly OfdTextRun[] }
  /** Changes with the document. */
  revision(): unknown
  reveal(match: OfdFindMatch): void
  highlight(matches: readonly OfdFindMatch[], activeId: string): void
  pageLabel(page: number): string
  nearest(matches: readonly OfdFindMatch[]): OfdFindMatch | undefined
}

/** Chinese characters are twice as wide as letters. */
const widthOf = (text: string) => Array.from(text).reduce((sum, letter) => sum + (letter > '\u2e80' ? 2 : 1), 0)

/** Where a stretch of a run stands. */
function markOf({ text, x, y, end, size }: OfdTextRun, from: number, to: number): PageMark {
  // Widths are estimated as shares of the run: "a中" over 9 mm has 3 units of 3 mm, so "中" starts 3
  // mm in and is 6 mm wide. An empty text would divide by 0 without the 1.
  const unit = (end - x) / (widthOf(text) || 1)
  const left = x + unit * widthOf(text.slice(0, from))
  // The box reaches from 0.88 of the size above the baseline to 0.24 below it: size 10 at y 50
  // covers 41.2 to 52.4.
  return { x: left, y: y - size * 0.88, width: unit * widthOf(text.slice(from, to)), height: size * 1.12 }
}

/** Chinese text goes on in the next line without a blank. */
const isNext = (before: OfdTextRun, run: OfdTextRun) =>
  Math.abs(before.y - run.y) < run.size / 2
    ? run.x - before.end < run.size / 3
    : before.text.at(-1)! > '\u2e80' && run.text[0]! > '\u2e80'

export function findOnPage(runs: readonly OfdTextRun[], query: string): Omit<OfdFindMatch, 'id' | 'page'>[] {
  let text = ''
  const starts = runs.map((run, index) => {
    const before = runs[index - 1]
    // The blank belongs to no run, so it must be added before the start is taken.
    if (before && !isNext(before, run)) text += ' '
    const start = text.length
    text += run.text
    return start
  })
  return searchFormatsText(text, query).map(({ from, to }) => {
    const before = Math.max(0, from - 24)
    const marks = runs.flatMap((run, index) => {
      const start = starts[index]!
      // Cuts the match to this run, in offsets of the run: a match from 2 to 6 and a run of 5
      // letters at 4 give 0 to 2. Runs it doesn't touch give an empty stretch.
      const [first, last] = [Math.max(from, start) - start, Math.min(to, start + run.text.length) - start]
      return last > first ? [markOf(run, first, last)] : []
    })
    const lead = before ? '…' : ''
    // The ellipsis shifts the match by one: for a match at 30 the excerpt begins at 6, and the
    // start is 1 + 30 - 6 = 25.
    const start = lead.length + from - before
    return { marks, line: lead + text.slice(before, to + 40), start, end: start + to - from }
  })
}

/** Searches the text of all pages, a few at a time. */
export function createOfdFindSource(port: OfdFindPort): EditorFindSource<OfdFindMatch> {
  const texts = new Map<number, readonly OfdTextRun[]>()
  let latest = 0
  let document: unknown
  return {
    async search(query, { limit }) {
      const run = ++latest
      const matches: OfdFindMatch[] = []
      let total = 0
      let breath = performance.now()
      if (document !== port.revision()) texts.clear()
      document = port.revision()
      for (let page = 0; page < port.pageCount(); page++) {
        if (performance.now() - breath > 12) {
          await new Promise((resolve) => setTimeout(resolve))
          // Overtaken searches end here with the matches they have so far.
          if (run !== latest || document !== port.revision()) break
          breath = performance.now()
        }
        const runs = texts.get(page) ?? port.pageText(page).runs
        texts.set(page, runs)
        for (const match of findOnPage(runs, query)) {
          // Matches beyond the limit are still counted, so the total can exceed the list. The
          // running total also keeps ids apart.
          if (matches.length < limit) matches.push({ ...match, id: `${page}-${total}`, page })
          total++
        }
      }
      return { matches, total }
    },
    describe: ({ id, line, start, end, page }) => ({
      id,
      label: line,
      labelRange: [start, end],
      description: port.pageLabel(page),
    }),
    capability: () => ({ replace: false }),
    nearest: port.nearest,
    reveal: port.reveal,
    highlight: port.highlight,
    revision: port.revision,
  }
}
