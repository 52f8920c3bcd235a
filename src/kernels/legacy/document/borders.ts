/*
 * Writes one border as an element, with defaults for what it doesn't say.
 */
import type { Colors } from './look'

export interface Border {
  kind?: string
  /** In twentieths of a point. */
  width?: number
  color?: number
  space?: number
}

export function borderElement(side: string, { kind = 'nil', width = 10, color, space }: Border, colors: Colors) {
  // Sizes are in eighths of a point, from 2 to 96: a width of 10 twentieths gives 4.
  const size = Math.min(96, Math.max(2, Math.round((width * 8) / 20)))
  const distance = space === undefined ? '' : ` w:space="${Math.min(31, Math.round(space / 20))}"`
  return `<w:${side} w:val="${kind}" w:sz="${size}"${distance} w:color="${colors.hex(color) ?? 'auto'}"/>`
}
