import { boxOf, isFloor, isInside, type VsdxConnector, type VsdxElement, type VsdxShape } from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'
import { isLabelled, placeOf, spanned } from './label-box'

/** The page's own colour. */
export const PAPER = '#ffffff'

const isSame = (a: string | undefined, b: string | undefined) => a?.toLowerCase() === b?.toLowerCase()

const isPainted = (element: VsdxElement): element is VsdxShape =>
  !element.hidden && element.kind === 'shape' && !isNoPaint(element.fill)

/** Lanes, frames, and boxes on which other shapes stand. */
const isGround = (shape: VsdxShape, elements: readonly VsdxElement[]): boolean =>
  isFloor(shape) ||
  elements.some((one) => one.kind !== 'connector' && one.zIndex > shape.zIndex && isInside(boxOf(one), boxOf(shape)))

/** The colour of what the line's label lies on: a lane, a box or the page. Nothing for one that shines through. */
function groundOf(
  line: VsdxConnector,
  painted: readonly VsdxShape[],
  elements: readonly VsdxElement[],
): string | undefined {
  const place = placeOf(line)
  const below = painted.filter((one) => one.zIndex < line.zIndex && isInside(spanned(place, place), one))
  const ground = below.toSorted((a, b) => b.zIndex - a.zIndex).find((one) => isGround(one, elements))
  if (!ground) return PAPER
  return (ground.fillOpacity ?? 1) < 1 ? undefined : ground.fill
}

/** Lines stop at their labels, which have the colour of what they stand on: those that had it get it again. */
export function labelsOnGround(
  elements: readonly VsdxElement[],
  before: readonly VsdxElement[],
  known: ReadonlyMap<string, VsdxElement>,
): readonly VsdxConnector[] {
  const [painted, old] = [elements.filter(isPainted), before.filter(isPainted)]
  if (!painted.length && !old.length) return []
  const isRepainted = painted.length !== old.length || painted.some((shape) => known.get(shape.id) !== shape)
  return elements.flatMap((line) => {
    const was = known.get(line.id)
    if (!isLabelled(line) || isNoPaint(line.textBackground ?? 'none') || (was === line && !isRepainted)) return []
    const { textBackground } = line
    const isPlain =
      was && isLabelled(was)
        ? isSame(textBackground, was.textBackground) && isSame(textBackground, groundOf(was, old, before))
        : isSame(textBackground, PAPER) ||
          painted.some((shape) => isSame(textBackground, shape.fill) && isGround(shape, elements))
    const ground = isPlain ? groundOf(line, painted, elements) : undefined
    return ground === undefined || isSame(ground, textBackground) ? [] : [{ ...line, textBackground: ground }]
  })
}
