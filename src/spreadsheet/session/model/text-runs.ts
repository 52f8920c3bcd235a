import { isEqual } from '@/schema'
import { likePlace, typedChanges } from '@/text/differences'
import type { TextRun } from './cell'
import type { CellFont } from './cell-style'

const isSame = (one: CellFont = {}, other: CellFont = {}) => isEqual(one, other)

/** Neighbours of equal look as one; empty ones are left out. */
export function joinRuns(runs: readonly TextRun[]): TextRun[] {
  const joined: TextRun[] = []
  for (const run of runs) {
    const last = joined.at(-1)
    if (!run.text) continue
    if (last && isSame(last.font, run.font)) joined[joined.length - 1] = { ...last, text: last.text + run.text }
    else joined.push(run)
  }
  return joined
}

/** The runs of a part of the text. */
export function sliceRuns(runs: readonly TextRun[], from: number, to = Infinity): TextRun[] {
  let start = 0
  return runs.flatMap((run) => {
    const text = run.text.slice(Math.max(0, from - start), Math.max(0, to - start))
    start += run.text.length
    return text ? [{ ...run, text }] : []
  })
}

/** Changes the look of a part of the text. */
export function formatRuns(runs: readonly TextRun[], from: number, to: number, font: CellFont): TextRun[] {
  const changed = sliceRuns(runs, from, to).map((run) => ({ ...run, font: { ...run.font, ...font } }))
  return joinRuns([...sliceRuns(runs, 0, from), ...changed, ...sliceRuns(runs, to)])
}

/** In files, a part with a look of its own takes nothing from its cell. */
export const withWholeFonts = (runs: readonly TextRun[], own: CellFont): TextRun[] =>
  runs.map(({ text, font }) => (font && Object.keys(font).length ? { text, font: { ...own, ...font } } : { text }))

/**
 * The text after an edit. What is new looks like what it replaces, or else like what stands before it. In a text that comes
 * when it `isFinished`, letters that make a longer word of the next one have replaced that.
 */
export function typeIntoRuns(runs: readonly TextRun[], text: string, isFinished = false): TextRun[] {
  const before = runs.map((run) => run.text).join('')
  const parts: TextRun[] = []
  let place = 0
  for (const change of typedChanges(before, text)) {
    const { start, end, text: added } = change
    const isWordBegun =
      isFinished &&
      /\p{L}$/u.test(added) &&
      /^\p{L}/u.test(before.slice(start)) &&
      !/\p{L}$/u.test(before.slice(0, start))
    const like = sliceRuns(runs, isWordBegun ? start : likePlace(change))[0] ?? runs[0]
    parts.push(...sliceRuns(runs, place, start), { text: added, ...(like?.font ? { font: like.font } : {}) })
    place = end
  }
  return joinRuns([...parts, ...sliceRuns(runs, place)])
}
