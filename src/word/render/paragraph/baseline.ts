import { expandFontFamilyStack } from '@/text/fonts'
import { currentFontEpoch, descentOf, measuringContext, reachOf, type SizedFont } from '../../layout'
import { PX_PER_PT } from '../declarations'

/** Points. */
export interface LineBox {
  readonly height: number
  /** Of a line set solid. */
  readonly single: number
  readonly rule?: 'exact' | 'atLeast'
}

const extents = new Map<string, { readonly ascent: number; readonly descent: number }>()
let epoch: unknown

/** How high and deep the page draws a font, in whole pixels. */
function drawnExtent({ family, size, bold, italic }: SizedFont) {
  if (epoch !== currentFontEpoch()) extents.clear()
  epoch = currentFontEpoch()
  const font = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size * PX_PER_PT}px ${expandFontFamilyStack(family)}`
  let extent = extents.get(font)
  const context = extent ? undefined : measuringContext()
  if (context) {
    context.font = font
    const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText('x')
    extents.set(font, (extent = { ascent: Math.round(ascent), descent: Math.round(descent) }))
  }
  return extent
}

/**
 * By how many points the letters of a line must move down from where the page puts them, which is the middle. Word sets
 * them at the top of wide lines, at the foot of lines with a least height, and at four fifths of exact ones.
 */
export function baselineShift(font: SizedFont, { height, single, rule }: LineBox): number {
  const extent = drawnExtent(font)
  if (!extent) return 0
  const ascent = extent.ascent / PX_PER_PT
  const descent = extent.descent / PX_PER_PT
  const drawnIn = (line: number) => (line - ascent - descent) / 2 + ascent
  const inSingle = reachOf(font.family) ? single - descentOf(font) : drawnIn(single)
  const wanted = rule === 'exact' ? 0.8 * height : rule === 'atLeast' ? inSingle + height - single : inSingle
  return wanted - drawnIn(height)
}

/** The height of a line without letters that gives an object standing on it the room of letters below. */
export function objectLineHeight(font: SizedFont): number {
  const extent = drawnExtent(font)
  return extent ? Math.max(0, 2 * descentOf(font) + (extent.ascent - extent.descent) / PX_PER_PT) : 0
}
