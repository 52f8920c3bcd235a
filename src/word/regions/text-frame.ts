/*
 * Sizes the box in which a shape's text is edited: the width is worked out once, without zoom,
 * while the style can be asked for again at another zoom.
 */
import type { WordDocument, WordDrawingElement } from '@/word/model'
import { sidesAroundText, textMarginsOf } from '@/word/layout'
import { shapeTextStyle, textRoomStyle } from '@/word/render'

const NONE = { top: 0, right: 0, bottom: 0, left: 0 }
const PLACES = { top: 'start', middle: 'center', bottom: 'end' }

/** The room in a shape for its text, while that is edited over it. */
export function textFrame(element: WordDrawingElement | undefined, styles: WordDocument['styles']) {
  const margins = textMarginsOf(element ?? {})
  const around = (element && sidesAroundText(element, styles)) ?? NONE
  // In the order of CSS padding, so index 1 is right and 3 is left. Room above and below stays
  // out; `textRoomStyle` carries it.
  const sides = [margins.top, margins.right + around.right, margins.bottom, margins.left + around.left]
  return {
    /** Without zoom. */
    widthPx: Math.max(24, (element?.width ?? 200) - sides[1]! - sides[3]!),
    style: (now: WordDrawingElement | undefined, zoom: number) => ({
      padding: sides.map((side) => `${side * zoom}px`).join(' '),
      ...textRoomStyle(around, zoom),
      ...shapeTextStyle(now ?? {}),
      justifyContent: PLACES[element?.verticalAlignment ?? 'top'],
    }),
  }
}
