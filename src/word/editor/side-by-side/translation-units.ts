/*
 * Turns units, which tie blocks of a text to blocks of its translation, into lookup maps shaped
 * like a document diff and into reactive highlights. The shared state is two refs, the hovered and
 * the selected unit id, which callers write. One computed picks the unit to show from them, and
 * the marks of either side derive from it.
 */
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { TextHighlight } from '@/word/canvas'
import type { DocumentDiff } from '@/word/compare'
import { findParagraph, paragraphText, type WordDocument } from '@/word/model'

/** Text of one document and what it has become in another language. */
export interface TranslationUnit {
  readonly id: string
  readonly sourceBlockIds: readonly string[]
  readonly targetBlockIds: readonly string[]
  readonly status?: string
}

export type TranslationSide = 'original' | 'current'

export const blocksOf = (unit: TranslationUnit, side: TranslationSide): readonly string[] =>
  side === 'original' ? unit.sourceBlockIds : unit.targetBlockIds

/** The two documents as one that was changed: which block belongs to which. */
export function pairUnits(units: readonly TranslationUnit[]): DocumentDiff {
  const [currentOf, originalOf] = [new Map<string, string>(), new Map<string, string>()]
  for (const { sourceBlockIds, targetBlockIds } of units) {
    const [source, target] = [sourceBlockIds[0], targetBlockIds[0]]
    // A unit with an empty side has nothing to point to, so its blocks stay out of both maps.
    if (source === undefined || target === undefined) continue
    // Each block leads to the first block of the other side: a and b against x and y give a→x,
    // b→x, x→a and y→a. A block listed in two paired units keeps the entry of the later one.
    for (const id of sourceBlockIds) currentOf.set(id, target)
    for (const id of targetBlockIds) originalOf.set(id, source)
  }
  return { differences: [], currentOf, originalOf }
}

export interface TranslationUnits {
  readonly hoveredUnitId: Ref<string>
  readonly selectedUnitId: Ref<string>
  /** The unit that a block belongs to. */
  unitAt(side: TranslationSide, blockIds: ReadonlySet<string>): TranslationUnit | undefined
  highlightsOf(side: TranslationSide, document: () => WordDocument | undefined): ComputedRef<readonly TextHighlight[]>
}

export function useTranslationUnits(units: () => readonly TranslationUnit[]): TranslationUnits {
  const [hoveredUnitId, selectedUnitId] = [ref(''), ref('')]
  const shown = computed(() => {
    // An empty id stands for no unit, so clearing the hover brings the selected unit back. A
    // hovered id that matches no unit shows nothing rather than the selection.
    const wanted = hoveredUnitId.value || selectedUnitId.value
    return wanted ? units().find(({ id }) => id === wanted) : undefined
  })
  return {
    hoveredUnitId,
    selectedUnitId,
    unitAt: (side, blockIds) => units().find((unit) => blocksOf(unit, side).some((id) => blockIds.has(id))),
    highlightsOf: (side, document) =>
      computed(() => {
        const [unit, known] = [shown.value, document()]
        if (!unit || !known) return []
        return blocksOf(unit, side).flatMap((blockId) => {
          const paragraph = findParagraph(known, blockId)
          // A block that is missing or has no text gets length 0 and so no mark.
          const end = paragraph ? paragraphText(paragraph).length : 0
          return end > 0
            ? [{ blockId, start: 0, end, kind: 'translation', active: unit.id === selectedUnitId.value }]
            : []
        })
      }),
  }
}
