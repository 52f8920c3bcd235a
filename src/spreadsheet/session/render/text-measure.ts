const widths = new Map<string, number>()
const MOST_WIDTHS = 20_000

/** Fonts that texts of this page were measured in, as shorthands. */
export const measuredFonts = new Set<string>()

let surface: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D | null | undefined
let surfaceFont = ''

function surfaceOf() {
  if (surface !== undefined) return surface
  if (typeof OffscreenCanvas !== 'undefined') surface = new OffscreenCanvas(1, 1).getContext('2d')
  else if (typeof document !== 'undefined') surface = document.createElement('canvas').getContext('2d')
  else surface = null
  return surface
}

/** Pixels that a text takes on one line. `font` is a font shorthand with its size in points. */
export function measureCellText(text: string, font: string): number {
  const key = `${font}\0${text}`
  const known = widths.get(key)
  if (known !== undefined) return known
  const width = measure(text, font)
  measuredFonts.add(font)
  if (widths.size > MOST_WIDTHS) widths.clear()
  widths.set(key, width)
  return width
}

/** Fonts that arrived late have other widths than those that stood in for them. */
export function forgetTextWidths(): void {
  widths.clear()
}

function measure(text: string, font: string): number {
  const context = surfaceOf()
  if (context) {
    if (surfaceFont !== font) context.font = surfaceFont = font
    return context.measureText(text).width
  }
  const size = (Number(/([\d.]+)pt/.exec(font)?.[1] ?? 11) * 4) / 3
  let units = 0
  for (const character of text) units += character.codePointAt(0)! >= 0x2e80 ? 1 : 0.55
  return units * size
}
