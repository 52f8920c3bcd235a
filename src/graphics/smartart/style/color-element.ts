import { drawingColorOf, hexOfChannels } from '@/graphics/colour'
import { xmlChild, type XmlElement, xmlShare } from '@/ooxml'
import { attributeOf } from '../model/diagram-xml'

/** The theme that a diagram's colours and fonts refer to. */
export interface DrawingmlColorOptions {
  /** Slots such as "accent1" and "dk1" to six hexadecimal digits. */
  readonly schemeColors?: Readonly<Record<string, string>>
  readonly majorFontFamily?: string
  readonly minorFontFamily?: string
  /** In pixels, for the line styles from 1. */
  readonly lineStyleWidths?: readonly number[]
}

const DEFAULT_COLORS: Readonly<Record<string, string>> = {
  dk1: '000000',
  lt1: 'FFFFFF',
  dk2: '44546A',
  lt2: 'E7E6E6',
  accent1: '4472C4',
  accent2: 'ED7D31',
  accent3: 'A5A5A5',
  accent4: 'FFC000',
  accent5: '5B9BD5',
  accent6: '70AD47',
  hlink: '0563C1',
  folhlink: '954F72',
}

const ALIASES: Readonly<Record<string, string>> = { bg1: 'lt1', bg2: 'lt2', tx1: 'dk1', tx2: 'dk2' }

/** Six hexadecimal digits in upper case, whether or not a "#" stands before them. */
export function normalizeDiagramColor(value: unknown): string | undefined {
  const digits = typeof value === 'string' ? value.trim().replace(/^#/, '').toUpperCase() : ''
  return /^[\dA-F]{6}$/.test(digits) ? digits : undefined
}

/** What a colour such as `a:schemeClr` looks like, with its changes applied in their order. */
export function resolveDrawingmlColorElement(
  element: XmlElement | undefined,
  { schemeColors = {} }: DrawingmlColorOptions = {},
): string | undefined {
  if (!element) return undefined
  const color = drawingColorOf(element, (name) => {
    const slot = name.toLowerCase()
    const alias = ALIASES[slot] ?? slot
    return normalizeDiagramColor(schemeColors[slot] ?? schemeColors[alias] ?? DEFAULT_COLORS[alias])
  })
  return color && hexOfChannels(color)
}

/** So much of the first colour, the rest of the other. */
export function mixDiagramColors(color: string, other: string, share: number): string {
  const channels = [0, 2, 4].map((at) => {
    const [one, two] = [color, other].map((digits) => parseInt(digits.slice(at, at + 2), 16))
    return Math.round(one! * share + two! * (1 - share))
      .toString(16)
      .padStart(2, '0')
  })
  return channels.join('').toUpperCase()
}

/** How opaque the first of the colours with an `alpha` makes things, as a share of transparency. */
export function transparencyOf(elements: readonly XmlElement[]): number | undefined {
  for (const element of elements) {
    const amount = xmlShare(attributeOf(xmlChild(element, 'a:alpha'), 'val'))
    if (amount !== undefined) return Math.min(1, Math.max(0, 1 - amount))
  }
  return undefined
}
