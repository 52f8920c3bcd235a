/*
 * Finds words in the texts of a drawing and replaces them, as a source for the editor's find tool.
 * A search walks the pages, the groups and the outline fields, and gives matches that carry their
 * place and the full text they were found in. Replacing gathers those matches by text, turns each
 * text into one update of its top element and runs the updates through the drawing. It relies on
 * the texts still being those of the search, since offsets and text come from the match.
 */
import { type Box, inReadingOrder } from '@/graphics/shapes'
import { patternOfWords } from '@/text/search'
import type { EditorFindSource, FindMatch } from '@/ui/tools'
import { boxOf, changesWithin, type VsdxAction, type VsdxElement } from '../model'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import { memberOf } from './element-text'
import { textAt, textChangesAt } from './typed-texts'

export interface DrawingMatch extends FindMatch {
  readonly pageId: number
  readonly pageName: string
  readonly elementId: string
  /** What says it inside of a group. */
  readonly memberId?: string
  /** The field of its outline that says it. */
  readonly slotId?: string
  /**
   * The whole text of the place; start and end count within it, with the end exclusive.
   */
  readonly text: string
  readonly start: number
  readonly end: number
}

/** Each place is compared with all others of its page. */
const MOST_ORDERED = 1000

/** Letters around a match in the list of results. */
const AROUND = 24

/**
 * An empty match is passed over, as there would be nothing to show or replace.
 */
function* hitsIn(text: string, query: string): Generator<readonly [start: number, end: number]> {
  const pattern = new RegExp(patternOfWords(query), 'giu')
  for (const match of text.matchAll(pattern)) if (match[0]) yield [match.index, match.index + match[0].length]
}

export function createDrawingFindSource(
  drawing: DrawingBinding,
  selection: DrawingSelection,
): EditorFindSource<DrawingMatch> {
  function search(query: string): DrawingMatch[] {
    if (!query) return []
    return drawing.pages.value.flatMap(({ id: pageId, name: pageName, elements }) => {
      /** In groups people read what the members say. */
      function* placesIn(
        element: VsdxElement,
        top: VsdxElement,
      ): Generator<Box & { readonly matches: DrawingMatch[] }> {
        const fields = element.kind === 'shape' ? (element.geometry?.textSlots ?? []) : []
        // The undefined entry stands for the element's own text, ahead of its fields.
        const matches = [undefined, ...fields.map(({ id }) => id)].flatMap((slotId) => {
          const text = textAt(element, slotId)
          return Array.from(hitsIn(text, query), ([start, end]): DrawingMatch => {
            // Made of the place and the offset, so the same match gets the same id when the search
            // is repeated.
            const id = [pageId, top.id, element.id, slotId, start].join(':')
            const place = { ...(element !== top && { memberId: element.id }), ...(slotId !== undefined && { slotId }) }
            return { id, pageId, pageName, elementId: top.id, ...place, text, start, end }
          })
        })
        if (matches.length) yield { ...boxOf(element), matches }
        if (element.kind === 'shape') for (const child of element.children ?? []) yield* placesIn(child, top)
      }
      const places = elements.flatMap((element) => (element.hidden ? [] : [...placesIn(element, element)]))
      return (places.length > MOST_ORDERED ? places : inReadingOrder(places)).flatMap(({ matches }) => matches)
    })
  }

  /** Several places in one text are replaced at once, and what a group's members say one after the other. */
  function replace(matches: readonly DrawingMatch[], by: string): number {
    // Matches of one text share a key and keep their order from the search, which the replacement
    // below needs.
    const places = new Map<string, DrawingMatch[]>()
    for (const match of matches) {
      const place = [match.pageId, match.elementId, match.memberId, match.slotId].join(':')
      places.set(place, [...(places.get(place) ?? []), match])
    }
    // Top elements as the updates so far leave them. Two members of one group give two updates of
    // the same element, and the second must build on the first or it would put the old children
    // back.
    const changed = new Map<string, VsdxElement>()
    const actions = Array.from(places.values(), (here): VsdxAction => {
      const { pageId, elementId, memberId, slotId, text } = here[0]!
      const place = `${pageId}:${elementId}`
      const known = drawing.pages.value.find(({ id }) => id === pageId)!.elements.find(({ id }) => id === elementId)!
      const element = changed.get(place) ?? known
      // Goes from the last match to the first, so that offsets further left still hold. In "Old
      // and old", changing 8 to 11 first leaves 0 to 3 where it was.
      const next = here.reduceRight((rest, { start, end }) => rest.slice(0, start) + by + rest.slice(end), text)
      const changes = changesWithin(element, memberId, textChangesAt(memberOf(element, memberId)!.member, next, slotId))
      changed.set(place, { ...element, ...changes } as VsdxElement)
      return { type: 'element.update', pageId, elementId, changes }
    })
    if (!drawing.session.value?.isShared) return drawing.run(actions) ? matches.length : 0
    // One by one, so that only those shapes are left out in which somebody else is writing.
    let count = 0
    // Actions and places have the same order, so the index pairs them. Once one update has gone
    // through, the following ones continue its step, and refused ones are not counted.
    for (const [index, here] of Array.from(places.values()).entries()) {
      if (drawing.run([actions[index]!], { continuesStep: count > 0 })) count += here.length
    }
    return count
  }

  return {
    async search(query, { limit }) {
      const matches = search(query)
      return { matches: matches.slice(0, limit), total: matches.length }
    },
    describe({ id, pageName, text, start, end }) {
      const from = Math.max(0, start - AROUND)
      const label = `${from > 0 ? '…' : ''}${text.slice(from, end + AROUND)}${text.length > end + AROUND ? '…' : ''}`
      // The leading ellipsis takes one letter. A match at 30 to 33 is shown from 6 on, so it
      // stands at 25 to 28 in the label.
      const first = start - from + (from > 0 ? 1 : 0)
      return { id, label, labelRange: [first, first + end - start], description: pageName, icon: 'shape' }
    },
    capability: () => ({ replace: true }),
    nearest(matches) {
      const places = new Map(drawing.pages.value.map(({ id }, index) => [id, index]))
      const shown = places.get(selection.page.value?.id ?? NaN) ?? 0
      // Matches come in page order, so this is the first one on the shown page or a later one, and
      // undefined when there is none from here on.
      return matches.find(({ pageId }) => places.get(pageId)! >= shown)
    },
    reveal({ pageId, elementId, memberId }) {
      // The page comes first, as the selection is meant for an element on it.
      if (selection.page.value?.id !== pageId) selection.openPage(pageId)
      selection.select([elementId], { single: true, ...(memberId !== undefined && { memberId }) })
    },
    replaceOne: (match, replacement) => replace([match], replacement),
    replaceAll: (query, replacement) => replace(search(query), replacement),
    revision: () => drawing.revision.value,
  }
}
