import { isFloor, isInside, type Point, type VsdxConnector, type VsdxElement } from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'
import { isLabelled, placeOf, spanned } from './label-box'

/** The page's own colour. */
export const PAPER = '#ffffff'

const isSame = (a: string | undefined, b: string | undefined) => a?.toLowerCase() === b?.toLowerCase()

const isPainted = (element: VsdxElement): boolean =>
  isFloor(element) && !element.hidden && element.kind === 'shape' && !isNoPaint(element.fill)

/** The colour of what a place lies on: a lane, a frame or the page. Nothing for one that shines through. */
function groundAt(floors: readonly VsdxElement[], { x, y }: Point): string | undefined {
  const place = spanned({ x, y }, { x, y })
  const [floor] = floors.filter((one) => isInside(place, one)).toSorted((a, b) => b.zIndex - a.zIndex)
  if (floor?.kind !== 'shape') return PAPER
  return (floor.fillOpacity ?? 1) < 1 ? undefined : floor.fill
}

/** Lines stop at their labels, which have the colour of what they stand on: those that had it get it again. */
export function labelsOnGround(
  elements: readonly VsdxElement[],
  before: readonly VsdxElement[],
  known: ReadonlyMap<string, VsdxElement>,
): readonly VsdxConnector[] {
  const [floors, old] = [elements.filter(isPainted), before.filter(isPainted)]
  if (!floors.length && !old.length) return []
  const isRepainted = floors.length !== old.length || floors.some((floor) => known.get(floor.id) !== floor)
  return elements.flatMap((line) => {
    const was = known.get(line.id)
    if (!isLabelled(line) || isNoPaint(line.textBackground ?? 'none') || (was === line && !isRepainted)) return []
    const { textBackground } = line
    const isPlain =
      was && isLabelled(was)
        ? isSame(textBackground, was.textBackground) && isSame(textBackground, groundAt(old, placeOf(was)))
        : isSame(textBackground, PAPER) ||
          floors.some((floor) => floor.kind === 'shape' && isSame(textBackground, floor.fill))
    const ground = isPlain ? groundAt(floors, placeOf(line)) : undefined
    return ground === undefined || isSame(ground, textBackground) ? [] : [{ ...line, textBackground: ground }]
  })
}
