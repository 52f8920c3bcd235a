/*
 * Turns the text settings of drawing elements into style objects for Vue. Runs, paragraphs, the
 * text of a whole shape and the slots of a geometry each have a function of their own; these share
 * no changing state and can be called in any order. The shape and slot functions centre text
 * unless told otherwise and take their sides from the same table.
 */
import type { CSSProperties } from 'vue'
import { expandFontFamilyStack } from '@/text/fonts'
import type {
  DrawingElement,
  DrawingTextFormat,
  DrawingTextRun,
  GeometryTextSlot,
  RunParagraph,
  TextDecoration,
} from '@/graphics/shapes'

/* How the texts of a drawing look: style records that hold only what an element sets, so that the rest is inherited. */

export const TEXT_COLOR = '#1f1f1f'

export const fontFamily = (family: string | undefined) => (family ? expandFontFamilyStack(family) : undefined)
export const points = (size: number | undefined) => (size === undefined ? undefined : `${size}pt`)

/**
 * A string counts as a line unless it says "none" or "no", in capitals or not and with spaces
 * around it ignored. Other values count when they are truthy.
 */
const isDecorated = (value: TextDecoration | undefined): boolean =>
  typeof value === 'string' ? !/^(?:|none|no)$/i.test(value.trim()) : !!value

/** Lines of a format together, in the style that the first one names. */
export function textDecoration({ underline, strikethrough, overline }: DrawingTextFormat): string {
  const lines = [
    [underline, 'underline'],
    [strikethrough, 'line-through'],
    [overline, 'overline'],
  ] as const
  const drawn = lines.filter(([value]) => isDecorated(value))
  if (!drawn.length) return 'none'
  // The values of all drawn lines go into one name, because the result carries a single style for
  // them together: a plain underline with a "double" strikethrough gives "underline line-through
  // double".
  const name = drawn.map(([value]) => String(value)).join(' ')
  // The order of the tests decides where a name fits several: "wavyDouble" becomes double and
  // "dotDash" dotted. A value of true reads "true", fits none and leaves the line solid.
  const style = /double/i.test(name)
    ? ' double'
    : /wav/i.test(name)
      ? ' wavy'
      : /dot/i.test(name)
        ? ' dotted'
        : /dash/i.test(name)
          ? ' dashed'
          : ''
  return drawn.map(([, line]) => line).join(' ') + style
}

export function textRunStyle({ format }: Pick<DrawingTextRun, 'format'>): CSSProperties {
  if (!format) return {}
  // What is undefined is left out and inherited, while false is written out: bold false gives 400
  // and so overrides a bold parent. Only textDecoration is there for each format, as "none" when
  // no line is drawn.
  return {
    ...(format.highlight && { backgroundColor: format.highlight }),
    ...(format.fontFamily && { fontFamily: fontFamily(format.fontFamily) }),
    ...(format.fontSizePt !== undefined && { fontSize: points(format.fontSizePt) }),
    ...(format.bold !== undefined && { fontWeight: format.bold ? 700 : 400 }),
    ...(format.italic !== undefined && { fontStyle: format.italic ? 'italic' : 'normal' }),
    textDecoration: textDecoration(format),
    ...(format.smallCaps !== undefined && { fontVariantCaps: format.smallCaps ? 'small-caps' : 'normal' }),
    ...(format.color !== undefined && { color: format.color || TEXT_COLOR }),
    ...(format.opacity !== undefined && { opacity: format.opacity }),
  }
}

const pixels = (length: number | undefined) => (length === undefined ? undefined : `${length}px`)

export function paragraphStyle({
  format = {},
  textAlignment,
}: Pick<RunParagraph, 'format' | 'textAlignment'>): CSSProperties {
  // Comparing with undefined keeps an indent of 0, which has to be written to override an
  // inherited text-indent.
  return {
    ...(format.indentLeftPx !== undefined && { paddingLeft: pixels(format.indentLeftPx) }),
    ...(format.indentRightPx !== undefined && { paddingRight: pixels(format.indentRightPx) }),
    ...(format.indentFirstPx !== undefined && { textIndent: pixels(format.indentFirstPx) }),
    ...(textAlignment && { textAlign: textAlignment }),
  }
}

/**
 * Used for justify-items beside text-align, so that a text box narrower than its place goes to the
 * same side as its lines.
 */
const PLACES = { left: 'start', center: 'center', right: 'end' } as const

/** Turns vertical text; "vertical270" reads from below. */
export function writingStyle(direction: string | undefined): { readonly style: CSSProperties; readonly turn: number } {
  if (!direction || direction === 'horizontal') return { style: {}, turn: 0 }
  // Any direction but "horizontal" is set in vertical-rl, whose lines run downwards; half a turn
  // makes them run upwards.
  return {
    style: { writingMode: 'vertical-rl', textOrientation: 'mixed' },
    turn: direction === 'vertical270' ? 180 : 0,
  }
}

export function shapeTextLayoutStyle(element: DrawingElement): CSSProperties {
  const { textAlignment = 'center', textDirection, verticalAlignment, defaultTabStopPx, textFormat } = element
  const { style, turn } = writingStyle(textDirection)
  // The lines of vertical text stand beside one another: its top is at the right, or turned at the left.
  const edges = turn ? { top: 'start', bottom: 'end' } : { top: 'end', bottom: 'start' }
  // For "vertical270" with "top" this gives "start", for other vertical text "end". An alignment
  // that is neither top nor bottom is centred.
  const place = verticalAlignment === 'top' || verticalAlignment === 'bottom' ? edges[verticalAlignment] : 'center'
  // The place takes effect only with a writing mode; for horizontal text the vertical alignment
  // changes nothing in this style.
  return {
    ...style,
    ...(style.writingMode && { justifySelf: place }),
    ...(turn && { transform: `rotate(${turn}deg)` }),
    textAlign: textAlignment,
    justifyItems: PLACES[textAlignment],
    ...(defaultTabStopPx !== undefined && { tabSize: pixels(defaultTabStopPx) }),
    ...(textFormat?.opacity !== undefined && { opacity: textFormat.opacity }),
  }
}

/** Where a text slot lies in its shape; nothing for a shape without a geometry of its own. */
export function geometryTextSlotStyle(element: DrawingElement, slot: GeometryTextSlot): CSSProperties {
  const { geometry, textAlignment = 'center', verticalAlignment } = element
  if (!geometry) return {}
  // At least 1, so that a flat geometry, a mere line say, doesn't lead to a division by zero.
  const width = Math.max(1, geometry.width)
  const height = Math.max(1, geometry.height)
  const percent = (length: number, whole: number) => `${(length / whole) * 100}%`
  // Brings the slot's height from units of the geometry to those of the element and takes 28% of
  // it: an element 80 high with a slot of 50 in a geometry of 100 gives 40 * 0.28 = 11.2. The
  // limits below keep the result between 8 and 14 pixels.
  const size = ((element.height * slot.height) / height) * 0.28
  // Slots are placed from the geometry's own origin: with minX 10 and width 200, a slot at x 30
  // starts at 10%.
  return {
    left: percent(slot.x - (geometry.minX ?? 0), width),
    top: percent(slot.y - (geometry.minY ?? 0), height),
    width: percent(slot.width, width),
    height: percent(slot.height, height),
    fontSize: `${Math.min(14, Math.max(8, size))}px`,
    textAlign: textAlignment,
    justifyItems: PLACES[textAlignment],
    alignContent: verticalAlignment === 'top' ? 'start' : verticalAlignment === 'bottom' ? 'end' : 'center',
  }
}
