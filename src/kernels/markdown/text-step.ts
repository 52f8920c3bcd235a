import type { MarkdownSelection } from '@/markdown/model'
import { placeAfter as placeAfterChanges } from '@/text/differences'

/** A replacement that can be taken back: both texts, and where they begin. */
export interface TextStep {
  readonly start: number
  readonly deleted: string
  readonly inserted: string
}

/** What takes the edits back. */
export const inverted = (edits: readonly TextStep[]): readonly TextStep[] =>
  edits.toReversed().map(({ start, deleted, inserted }) => ({ start, deleted: inserted, inserted: deleted }))

/** Where a place is after edits. It stays with the letters before it. */
export const placeAfter = (place: number, edits: readonly TextStep[]): number =>
  edits.reduce(
    (at, { start, deleted, inserted }) =>
      placeAfterChanges(at, [{ start, end: start + deleted.length, text: inserted }]),
    place,
  )

export const selectionAfter = (selection: MarkdownSelection, edits: readonly TextStep[]): MarkdownSelection => ({
  ...selection,
  start: placeAfter(selection.start, edits),
  end: placeAfter(selection.end, edits),
})

/**
 * Edits that follow one another in the other order, with the same text in the end: the second ones, then the first.
 * Nothing when they touch: then the later ones may rest on the earlier.
 */
export function exchanged(
  first: readonly TextStep[],
  second: readonly TextStep[],
): readonly [second: readonly TextStep[], first: readonly TextStep[]] | undefined {
  const earlier: TextStep[] = []
  let later = first
  for (const edit of second) {
    const passed: TextStep[] = []
    let moved = edit
    for (const other of later.toReversed()) {
      const pair = exchangedPair(other, moved)
      if (!pair) return undefined
      moved = pair[0]
      passed.unshift(pair[1])
    }
    earlier.push(moved)
    later = passed
  }
  return [earlier, later]
}

function exchangedPair(first: TextStep, second: TextStep): readonly [TextStep, TextStep] | undefined {
  const gapBefore = first.start - (second.start + second.deleted.length)
  if (gapBefore > 0 || (gapBefore === 0 && areOnLinesOfTheirOwn(second, first))) {
    return [second, { ...first, start: first.start + growthOf(second) }]
  }
  const gapBehind = second.start - (first.start + first.inserted.length)
  if (gapBehind > 0 || (gapBehind === 0 && areOnLinesOfTheirOwn(first, second))) {
    return [{ ...second, start: second.start - growthOf(first) }, first]
  }
  return undefined
}

const growthOf = ({ deleted, inserted }: TextStep) => inserted.length - deleted.length

/** Edits that touch may still be a line and what was written below it. */
function areOnLinesOfTheirOwn(upper: TextStep, lower: TextStep): boolean {
  const textsOf = ({ deleted, inserted }: TextStep) => [deleted, inserted].filter((text) => text !== '')
  return textsOf(upper).every((text) => /[\r\n]$/.test(text)) || textsOf(lower).every((text) => /^[\r\n]/.test(text))
}
