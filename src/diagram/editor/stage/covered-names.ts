import { boxOf, isInside, ownBand, type VsdxAction, type VsdxPage, type VsdxShape } from '../../model'
import { hiddenVsdxWords } from '../../render'

/** When more elements come at once they aren't looked at: each is compared with the whole page. */
const MOST = 200
/** The share of a name from which on it can't be read. */
const UNREADABLE = 0.3

/** What brings names to the top of their boxes that could be read until the change put something onto these. */
export function coveredNameActions(before: VsdxPage, after: VsdxPage): VsdxAction[] {
  const known = new Set(before.elements)
  const added = after.elements.filter((element) => !known.has(element) && element.kind !== 'connector')
  if (!added.length || added.length > MOST) return []
  const isPutOn = (box: VsdxShape) => added.some((one) => one.zIndex > box.zIndex && isInside(boxOf(one), boxOf(box)))
  return after.elements.flatMap((box) => {
    if (box.kind !== 'shape' || !box.text || box.locked || !known.has(box) || !isPutOn(box)) return []
    // What hangs over the band of a lane is soon moved down: the name would stay aside.
    if (ownBand(box)) return []
    const [old, now] = [before, after].map(({ elements }) => hiddenVsdxWords(elements, box.id))
    if (old! >= UNREADABLE || now! < UNREADABLE) return []
    const changes = { verticalAlignment: 'top' } as const
    const tried = after.elements.map((one) => (one === box ? { ...box, ...changes } : one))
    if (hiddenVsdxWords(tried, box.id) > 0) return []
    return { type: 'element.update', pageId: after.id, elementId: box.id, changes }
  })
}
