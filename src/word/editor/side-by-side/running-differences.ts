/*
 * Finds what differs in headers and footers and turns it into marks and places on the pages.
 * `runningDifferences` pairs the texts of both documents and keeps stretches in the offsets of the
 * text itself. The other two functions take one side of that result and translate it for each
 * page, as fields such as a page number shift what follows them.
 */
import type { LaidOutDocument, TextHighlight } from '@/word/canvas'
import { diffDocuments, type TextStretch } from '@/word/compare'
import { paragraphsOf, paragraphText, type TextRange, type WordDocument } from '@/word/model'
import { runningTexts, type TextBeside } from '@/word/regions'
import { pagesWith } from '../navigation/running-pages'

type Side = 'removed' | 'inserted'

/** What a header or footer of one document says and that of the other doesn't. */
interface RunningDifference {
  readonly text: TextBeside
  readonly stretches: readonly TextStretch[]
}

/**
 * Stands in for a comparison where the other document has no such header or footer: all its text
 * counts as different.
 */
const allOf = (document: WordDocument): readonly TextStretch[] =>
  paragraphsOf(document).map((one) => ({ blockId: one.id, start: 0, end: paragraphText(one).length }))

/** Headers and footers belong together by the place of their section and the pages that show them. */
function byPlace(document: WordDocument): ReadonlyMap<string, TextBeside> {
  const placeOf = ({ region }: TextBeside) => {
    // The key holds the index of the section and not its id, so two files match even if they name
    // their sections differently.
    const index = document.sections.findIndex(({ id }) => id === region?.sectionId)
    return `${index} ${region?.kind} ${region?.variant}`
  }
  return new Map(runningTexts(document).map((text) => [placeOf(text), text]))
}

export function runningDifferences(
  original: WordDocument,
  current: WordDocument,
): Readonly<Record<Side, readonly RunningDifference[]>> {
  const [before, after] = [byPlace(original), byPlace(current)]
  const found: Record<Side, RunningDifference[]> = { removed: [], inserted: [] }
  for (const place of new Set([...before.keys(), ...after.keys()])) {
    const [old, now] = [before.get(place), after.get(place)]
    // Undefined unless both documents have a text at this place; `add` then takes the whole text
    // of the one that is there.
    const differences = old && now && diffDocuments(old.document, now.document).differences
    const add = (side: Side, text: TextBeside | undefined) => {
      if (!text) return
      const stretches = differences ? differences.flatMap((one) => one[side]) : allOf(text.document)
      // Empty lists are left out, which lets `firstRunningDifference` rely on a first stretch.
      if (stretches.length > 0) found[side].push({ text, stretches })
    }
    add('removed', old)
    add('inserted', now)
  }
  return found
}

type FieldTexts = Parameters<typeof pagesWith>[2]
type ShownPage = ReturnType<typeof pagesWith>[number]

function drawnRange(text: TextBeside, { blockId, start, end }: TextStretch, page: ShownPage): TextRange {
  // Both ends are translated for this very page and can't be reused for another one.
  return { anchor: text.drawnAt({ blockId, offset: start }, page), focus: text.drawnAt({ blockId, offset: end }, page) }
}

/** The same on all pages that show them. */
export function runningHighlights(
  differences: readonly RunningDifference[],
  layout: LaidOutDocument,
  texts: FieldTexts,
  kind: string,
): readonly TextHighlight[] {
  return differences.flatMap(({ text, stretches }) =>
    pagesWith(text, layout, texts).flatMap((page) =>
      stretches.map((stretch): TextHighlight => {
        const { anchor, focus } = drawnRange(text, stretch, page)
        return { blockId: anchor.blockId, start: anchor.offset, end: focus.offset, kind }
      }),
    ),
  )
}

/** Where the first of them is seen, and the block that its page begins with. */
export function firstRunningDifference(
  differences: readonly RunningDifference[],
  layout: LaidOutDocument,
  texts: FieldTexts,
): { readonly range: TextRange; readonly blockId: string } | undefined {
  for (const { text, stretches } of differences) {
    // Tries only the first page of each text; if that has no block to scroll to, the next
    // difference gets its turn.
    const page = pagesWith(text, layout, texts)[0]
    if (page?.blockId !== undefined) return { range: drawnRange(text, stretches[0]!, page), blockId: page.blockId }
  }
  return undefined
}
