/*
 * Finds the zone to jump to from a place in the document. Zones are first turned into stops,
 * sorted by where they begin, with those that name no existing paragraph left out. If a stop holds
 * the place, its neighbour in that order is the answer; otherwise the place is compared with where
 * the stops begin or end.
 */
import { paragraphsOf, type WordDocument, type WordPosition } from '@/word/model'
import type { HostZone } from './zone-config'

/** Where a zone begins, and the paragraphs that it reaches to, by their number in the document. */
interface Stop {
  readonly zone: HostZone
  readonly place: WordPosition
  readonly start: number
  readonly end: number
}

function stopsOf(document: WordDocument, zones: readonly HostZone[]): Stop[] {
  const paragraphs = paragraphsOf(document)
  const numbers = new Map(paragraphs.map(({ id }, index) => [id, index]))
  const stops = zones.flatMap((zone): Stop[] => {
    const { textRange, blockIds = [] } = zone
    // Ids that the document no longer has drop out here. A text range counts by its own paragraph
    // alone, even if the zone lists blocks too.
    const found = (textRange ? [textRange.blockId] : blockIds).flatMap((id) => numbers.get(id) ?? [])
    if (found.length === 0) return []
    const [start, end] = [Math.min(...found), Math.max(...found)]
    return [{ zone, start, end, place: { blockId: paragraphs[start]!.id, offset: textRange?.start ?? 0 } }]
  })
  return stops.toSorted((a, b) => a.start - b.start || a.place.offset - b.place.offset)
}

function holds({ zone: { textRange, blockIds = [] } }: Stop, { blockId, offset }: WordPosition): boolean {
  if (!textRange) return blockIds.includes(blockId)
  // The end is exclusive: for a range from 2 to 5, offset 4 is inside and 5 is already behind it,
  // which agrees with the comparison in `isBefore`.
  return textRange.blockId === blockId && textRange.start <= offset && offset < textRange.end
}

/** The zone after or before a place; from nowhere, the first or the last one. There is none beyond the ends. */
export function nextZone(
  document: WordDocument,
  zones: readonly HostZone[],
  from: WordPosition | undefined,
  direction: 1 | -1,
): { readonly id: string; readonly place: WordPosition } | undefined {
  const stops = stopsOf(document, zones)
  const answer = (stop: Stop | undefined) => stop && { id: stop.zone.id, place: stop.place }
  if (!from) return answer(stops.at(direction === 1 ? 0 : -1))
  const held = stops.findIndex((stop) => holds(stop, from))
  if (held >= 0) return answer(held + direction < 0 ? undefined : stops[held + direction])
  // An unknown paragraph gives -1, so going forward finds the first stop and going back finds
  // none.
  const at = paragraphsOf(document).findIndex(({ id }) => id === from.blockId)
  if (direction === 1) {
    return answer(stops.find(({ start, place }) => start > at || (start === at && place.offset > from.offset)))
  }
  const isBefore = ({ end, zone }: Stop) =>
    end < at || (end === at && zone.textRange !== undefined && zone.textRange.end <= from.offset)
  return answer(stops.findLast(isBefore))
}
