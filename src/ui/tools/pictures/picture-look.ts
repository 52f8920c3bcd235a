import type { CropInsets } from './transform-image'

/** How an editor shows a picture of its document: cut, then seen in a mirror, then turned clockwise by degrees. */
export interface PictureLook {
  readonly crop?: Partial<CropInsets> | undefined
  readonly rotation?: number | undefined
  readonly flipH?: boolean | undefined
  readonly flipV?: boolean | undefined
}

/** Clockwise; a picture that is turned a little counts as upright. */
const quarterTurns = ({ rotation = 0 }: PictureLook): number => ((Math.round(rotation / 90) % 4) + 4) % 4

/** Whether what people see as its width is the picture's height. */
export const liesOnSide = (look: PictureLook): boolean => quarterTurns(look) % 2 === 1

/** What makes pixels look so, but for the crop; nothing for a picture that is shown as it is. */
export function turnFor(look: PictureLook) {
  const [rotation, flipHorizontal, flipVertical] = [quarterTurns(look) * 90, !!look.flipH, !!look.flipV]
  if (!rotation && !flipHorizontal && !flipVertical) return undefined
  // Pixels are turned first, and what is mirrored afterwards turns the other way.
  return { rotation: flipHorizontal === flipVertical ? rotation : -rotation, flipHorizontal, flipVertical }
}

/** Where in the picture itself something is that people see at a place; both in fractions of it. */
export function placeInPicture(look: PictureLook, x: number, y: number): readonly [x: number, y: number] {
  let [across, down] = [x - 0.5, y - 0.5]
  for (let turns = quarterTurns(look); turns > 0; turns--) [across, down] = [down, -across]
  return [0.5 + (look.flipH ? -across : across), 0.5 + (look.flipV ? -down : down)]
}
