import type { VsdxShape, VsdxTextMargins } from './element'
import { roundLength } from '@/graphics/shapes'

export const VSDX_TEXT_MARGINS: Required<VsdxTextMargins> = { left: 10, right: 10, top: 7, bottom: 7 }

/** Texts that stand in a part of their shape, or beside it, keep that place when the shape gets another size. */
export function vsdxTextMarginsIn(
  shape: Pick<VsdxShape, 'width' | 'height' | 'textMargins' | 'textRotation'>,
  { width, height }: { readonly width: number; readonly height: number },
): VsdxTextMargins | undefined {
  if (!shape.textMargins || !shape.width || !shape.height) return shape.textMargins
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  const isPlain =
    !shape.textRotation &&
    Math.min(left, right, top, bottom) >= 0 &&
    Math.max(left, right) < shape.width / 4 &&
    Math.max(top, bottom) < shape.height / 4
  if (isPlain) return shape.textMargins
  const [wide, high] = [width / shape.width, height / shape.height]
  const isUpright = Math.round((shape.textRotation ?? 0) / 90) % 2 !== 0
  const blockWidth = (shape.width - left - right) * (isUpright ? high : wide)
  const blockHeight = (shape.height - top - bottom) * (isUpright ? wide : high)
  const middleX = ((shape.width + left - right) / 2) * wide
  const middleY = ((shape.height + top - bottom) / 2) * high
  return {
    left: roundLength(middleX - blockWidth / 2),
    right: roundLength(width - middleX - blockWidth / 2),
    top: roundLength(middleY - blockHeight / 2),
    bottom: roundLength(height - middleY - blockHeight / 2),
  }
}
