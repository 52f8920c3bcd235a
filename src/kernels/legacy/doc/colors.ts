import type { Border } from '../document/borders'
import type { Colors } from '../document/look'
import { viewOf } from './file'

/** The sixteen colours that older files number, with red in the highest byte. */
const PALETTE = [
  0x000000, 0x0000ff, 0x00ffff, 0x00ff00, 0xff00ff, 0xff0000, 0xffff00, 0xffffff, 0x000080, 0x008080, 0x008000,
  0x800080, 0x800000, 0x808000, 0x808080, 0xc0c0c0,
]

/** Colours are numbers themselves. */
export const docColors: Colors = {
  hex: (number) => (number === undefined ? undefined : number.toString(16).padStart(6, '0').toUpperCase()),
}

export const paletteColor = (number: number): number | undefined => PALETTE[number - 1]

/** Four bytes: red, green, blue, and whether it is the automatic one. */
export function colorFrom(data: Uint8Array, at = 0): number | undefined {
  if (at + 4 > data.length || data[at + 3] === 0xff) return undefined
  return (data[at]! << 16) | (data[at + 1]! << 8) | data[at + 2]!
}

/** The background of a pattern: its main colour where the pattern covers all. */
export function shadeFrom(data: Uint8Array, at = 0): number | undefined {
  if (at + 10 > data.length) return undefined
  return data[at + 8] === 1 ? colorFrom(data, at) : colorFrom(data, at + 4)
}

export function oldShade(value: number): number | undefined {
  return paletteColor(value >> 10 === 1 ? value & 31 : (value >> 5) & 31)
}

const KINDS: Readonly<Record<number, string>> = {
  1: 'single',
  2: 'thick',
  3: 'double',
  5: 'single',
  6: 'dotted',
  7: 'dashed',
  8: 'dotDash',
  9: 'dotDotDash',
  10: 'triple',
  11: 'thinThickSmallGap',
  12: 'thickThinSmallGap',
  20: 'wave',
  21: 'doubleWave',
  22: 'dashSmallGap',
  24: 'threeDEmboss',
  25: 'threeDEngrave',
}

function borderOf(width: number, kind: number, color: number | undefined, space: number): Border {
  const name = kind === 0 || kind === 255 ? undefined : (KINDS[kind] ?? 'single')
  return {
    ...(name ? { kind: name } : {}),
    width: width * 2.5,
    ...(color === undefined ? {} : { color }),
    space: (space & 31) * 20,
  }
}

/** Older borders have four bytes, newer ones eight. Nothing where none is told. */
export function borderFrom(data: Uint8Array, at: number, size: 4 | 8): Border | undefined {
  if (at + size > data.length) return undefined
  const view = viewOf(data)
  if (size === 8) return borderOf(data[at + 4]!, data[at + 5]!, colorFrom(data, at), data[at + 6]!)
  if (view.getUint32(at, true) === 0xffff_ffff) return undefined
  return borderOf(data[at]!, data[at + 1]!, paletteColor(data[at + 2]!), data[at + 3]!)
}
