import type { VsdxShape, VsdxTextMargins } from './element'
import { roundLength } from '@/graphics/shapes'

export const VSDX_TEXT_MARGINS: Required<VsdxTextMargins> = { left: 10, right: 10, top: 7, bottom: 7 }

/**
 * Whether a text stands wholly beside its shape along one side, given its margins there. It then keeps its size and its
 * distance: the name over a line, the caption below a picture.
 */
export const isTextBeside = (side: number, before: number, behind: number): boolean =>
  side > 0 && (before >= side || behind >= side)

/**
 * Texts that stand in a part of their shape, or beside it, keep that place when the shape gets another size; along `kept`
 * also their distance from its beginning.
 */
export function vsdxTextMarginsIn(
  shape: Pick<VsdxShape, 'width' | 'height' | 'textMargins' | 'textRotation'>,
  { width, height }: { readonly width: number; readonly height: number },
  kept?: 'x' | 'y',
): VsdxTextMargins | undefined {
  if (!shape.textMargins || !shape.width || !shape.height) return shape.textMargins
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  const isPlain =
    !shape.textRotation &&
    Math.min(left, right, top, bottom) >= 0 &&
    Math.max(left, right) < shape.width / 4 &&
    Math.max(top, bottom) < shape.height / 4
  if (isPlain) return shape.textMargins
  const wide = kept === 'x' ? 1 : width / shape.width
  const high = kept === 'y' ? 1 : height / shape.height
  const isUpright = Math.round((shape.textRotation ?? 0) / 90) % 2 !== 0
  const blockWidth = (shape.width - left - right) * (isUpright ? high : wide)
  const blockHeight = (shape.height - top - bottom) * (isUpright ? wide : high)
  const middleX = ((shape.width + left - right) / 2) * wide
  const middleY = ((shape.height + top - bottom) / 2) * high
  const isTurned = Boolean(shape.textRotation)
  const across =
    !isTurned && isTextBeside(shape.width, left, right)
      ? moved(shape.width, width, left, right)
      : [middleX - blockWidth / 2, width - middleX - blockWidth / 2]
  const down =
    !isTurned && isTextBeside(shape.height, top, bottom)
      ? moved(shape.height, height, top, bottom)
      : [middleY - blockHeight / 2, height - middleY - blockHeight / 2]
  return {
    left: roundLength(across[0]!),
    right: roundLength(across[1]!),
    top: roundLength(down[0]!),
    bottom: roundLength(down[1]!),
  }
}

/** The margins of a text beside its shape when the side gets another length. */
const moved = (side: number, next: number, before: number, behind: number): readonly [number, number] =>
  before >= side ? [before + next - side, behind] : [before, behind + next - side]
