import {
  ownBand,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextFormat,
} from '../../model'
import { heightForText } from '../new-elements'

/** Points below which nobody reads a name. */
const SMALLEST = 8

/** Points that names have in new lanes. */
const USUAL = 12

const sizeOf = ({ textFormat, textRuns }: VsdxShape): number =>
  textFormat?.fontSizePt ?? textRuns?.[0]?.format?.fontSizePt ?? USUAL

/** Whether the lane's name stays in its band with letters of this size. */
const fits = (lane: VsdxShape, fontSizePt: number): boolean => {
  const textFormat = { ...lane.textRuns?.[0]?.format, ...lane.textFormat, fontSizePt }
  return heightForText({ ...lane, textRuns: undefined, textFormat }) <= lane.height
}

/**
 * The letters of a lane's new name, which get smaller where its band has no room for them, and as large as those of other
 * lanes again for a shorter one. Nothing where they stay as they are. `before` is the lane with its old name.
 */
export function laneNameFormat(
  { elements }: Pick<VsdxPage, 'elements'>,
  lane: VsdxShape,
  before: VsdxShape | undefined,
): VsdxTextFormat | undefined {
  const band = ownBand(lane)
  if (!band || (lane.textRuns?.length ?? 0) > 1) return undefined
  const own = sizeOf(lane)
  const others = elements.filter((one) => one.id !== lane.id && ownBand(one)?.axis === band.axis) as VsdxShape[]
  const wasMadeSmaller = before?.text && !fits(before, own + 1)
  let size = wasMadeSmaller ? Math.max(own, ...(others.length ? others.map(sizeOf) : [USUAL])) : own
  while (size > SMALLEST && !fits(lane, size)) size = Math.max(SMALLEST, size - 1)
  return size === own ? undefined : { ...lane.textFormat, fontSizePt: size }
}

/** The same for lanes that get another size, given as they are then. Names that stood out of their band stay as they are. */
export function resizedNameActions(page: VsdxPage, resized: readonly VsdxElement[]): readonly VsdxAction[] {
  const before = new Map(page.elements.map((one) => [one.id, one]))
  return resized.flatMap((lane) => {
    const old = before.get(lane.id)
    if (lane.kind !== 'shape' || old?.kind !== 'shape' || !lane.text || !fits(old, sizeOf(old))) return []
    const textFormat = laneNameFormat(page, lane, old)
    return textFormat ? [{ type: 'element.update', pageId: page.id, elementId: lane.id, changes: { textFormat } }] : []
  })
}
