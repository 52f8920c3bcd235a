import { ownBand, type VsdxPage, type VsdxShape, type VsdxTextFormat } from '../../model'
import { heightForText } from '../new-elements'

/** Points below which nobody reads a name. */
const SMALLEST = 8

const sizeOf = ({ textFormat, textRuns }: VsdxShape): number =>
  textFormat?.fontSizePt ?? textRuns?.[0]?.format?.fontSizePt ?? 12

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
  let size = wasMadeSmaller ? Math.max(own, ...others.map(sizeOf)) : own
  while (size > SMALLEST && !fits(lane, size)) size = Math.max(SMALLEST, size - 1)
  return size === own ? undefined : { ...lane.textFormat, fontSizePt: size }
}
