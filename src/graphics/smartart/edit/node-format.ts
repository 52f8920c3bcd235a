/*
 * Checks a patch for the look of a single node and returns it in one normal form. Each property
 * goes through `check`, which returns the value to keep or throws, so one bad value refuses the
 * whole patch.
 */
import { normalizeDiagramColor } from '../style/color-element'
import type { DrawingmlDiagramNode } from '../model/diagram-data'

/** What one node looks like, beyond the style of the diagram. Sizes are in pixels. */
export type DrawingmlSmartArtNodeFormat = {
  /**
   * Derived from the list of keys, so that the two can't drift apart; only `readonly` is taken
   * off.
   */
  -readonly [Key in (typeof NODE_FORMAT_KEYS)[number]]?: DrawingmlDiagramNode[Key]
}

/**
 * A key added here needs its own branch in `check`, which otherwise refuses it as unknown.
 */
export const NODE_FORMAT_KEYS = [
  'fillColor',
  'lineColor',
  'lineWidth',
  'textColor',
  'fontFamily',
  'fontSize',
  'bold',
] as const

/**
 * Both ends are allowed: a line may be 0 wide, but letters can't have the size 0.
 */
const RANGES = { lineWidth: [0, 2112], fontSize: [1, 2184] } as const

function check(name: string, value: unknown): unknown {
  if (name === 'fillColor' || name === 'lineColor' || name === 'textColor') {
    // Fills and lines can be left out, while text needs a colour.
    const allowsNone = name !== 'textColor'
    if (allowsNone && value === 'transparent') return value
    const color = normalizeDiagramColor(value)
    if (color) return color
    throw new Error(`SmartArt ${name} must be a six-digit RGB value${allowsNone ? ' or "transparent"' : ''}.`)
  }
  if (name === 'lineWidth' || name === 'fontSize') {
    const [low, high] = RANGES[name]
    // NaN fails both comparisons, and numbers written as text fail the first test.
    if (typeof value === 'number' && value >= low && value <= high) return value
    throw new Error(`SmartArt ${name} must be a number of CSS pixels from ${low} to ${high}.`)
  }
  if (name === 'fontFamily') {
    if (typeof value === 'string' && value.trim()) return value.trim()
    throw new Error('SmartArt fontFamily must name a font.')
  }
  // Has to come after the other names, since it refuses whatever is left except `bold`.
  if (name !== 'bold') throw new Error(`Unknown SmartArt node format property: ${name}.`)
  if (typeof value === 'boolean') return value
  throw new Error('SmartArt bold must be true or false.')
}

/** The format that a patch asks for, with colours in one spelling. Fails on what can't be shown. */
export function drawingmlSmartArtNodeFormat(patch: object = {}): DrawingmlSmartArtNodeFormat {
  // Undefined means not given, but null stays and fails its check.
  const given = Object.entries(patch).filter(([, value]) => value !== undefined)
  if (given.length === 0) throw new Error('SmartArt node format sets no property.')
  return Object.fromEntries(given.map(([name, value]) => [name, check(name, value)]))
}
