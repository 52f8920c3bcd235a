import { normalizeFontFamilyKey, expandFontFamilyStack } from '@/text/fonts'
import { currentFontEpoch, firstFontFamily, measuringContext } from '../../layout'
import { PX_PER_PT } from '../declarations'

/** How far below the line Word lets the letters of a font reach, in ems: by the font's own file, not by a replacement. */
const DESCENTS: Readonly<Record<string, number>> = {
  arial: 0.2119,
  'arial black': 0.3096,
  calibri: 0.2686,
  'calibri light': 0.2686,
  cambria: 0.2222,
  consolas: 0.251,
  'courier new': 0.3003,
  georgia: 0.2192,
  'segoe ui': 0.251,
  tahoma: 0.2065,
  'times new roman': 0.2163,
  times: 0.2163,
  'trebuchet ms': 0.2222,
  verdana: 0.21,
}

export interface LineFont {
  readonly family: string
  readonly sizePt: number
  readonly bold?: boolean
  readonly italic?: boolean
}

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
function drawnExtent({ family, sizePt, bold, italic }: LineFont) {
  if (epoch !== currentFontEpoch()) extents.clear()
  epoch = currentFontEpoch()
  const font = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${sizePt * PX_PER_PT}px ${expandFontFamilyStack(family)}`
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
export function baselineShift(font: LineFont, { height, single, rule }: LineBox): number {
  const extent = drawnExtent(font)
  if (!extent) return 0
  const ascent = extent.ascent / PX_PER_PT
  const descent = extent.descent / PX_PER_PT
  const drawnIn = (line: number) => (line - ascent - descent) / 2 + ascent
  const known = DESCENTS[normalizeFontFamilyKey(firstFontFamily(font.family) ?? '')]
  const inSingle = known === undefined ? drawnIn(single) : single - known * font.sizePt
  const wanted = rule === 'exact' ? 0.8 * height : rule === 'atLeast' ? inSingle + height - single : inSingle
  return wanted - drawnIn(height)
}
