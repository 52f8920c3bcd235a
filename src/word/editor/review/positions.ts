import { paragraphsOf, type WordDocument, type WordPosition } from '@/word/model'

/** Below 0 when the first place comes first; places outside of the text come last. */
export function positionOrder(document: Pick<WordDocument, 'blocks'>) {
  const order = new Map(paragraphsOf(document).map(({ id }, index) => [id, index]))
  const indexOf = (place: WordPosition | undefined) => order.get(place?.blockId ?? '') ?? Number.MAX_SAFE_INTEGER
  return (a: WordPosition | undefined, b: WordPosition | undefined): number =>
    indexOf(a) - indexOf(b) || (a?.offset ?? 0) - (b?.offset ?? 0)
}
