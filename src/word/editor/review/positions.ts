import { paragraphsOf, type WordDocument, type WordPosition } from '@/word/model'

/** By each paragraph's id, its place in the text. */
export const paragraphOrder = (document: Pick<WordDocument, 'blocks'>): ReadonlyMap<string, number> =>
  new Map(paragraphsOf(document).map(({ id }, index) => [id, index]))

/** Below 0 when the first place comes first; places outside of the text come last. */
export function positionOrder(order: ReadonlyMap<string, number>) {
  const indexOf = (place: WordPosition | undefined) => order.get(place?.blockId ?? '') ?? Number.MAX_SAFE_INTEGER
  return (a: WordPosition | undefined, b: WordPosition | undefined): number =>
    indexOf(a) - indexOf(b) || (a?.offset ?? 0) - (b?.offset ?? 0)
}
