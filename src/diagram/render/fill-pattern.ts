import type { VsdxDashPattern } from '../model'

/** Hatch lines across a square tile. */
export interface FillPattern {
  /** Directions in degrees, against the clock from a level line. */
  readonly angles: readonly number[]
  /** The tile's side, and the distance between lines. */
  readonly spacing: number
  readonly lineWidth: number
}

const SIX = [0, 60, 120]
const FINE: readonly (readonly number[])[] = [[0], [90], [135], [45], SIX, SIX, [0], [90], [135], [45], [0, 90], SIX]
const COARSE: readonly (readonly number[])[] = [[45], [0, 90], [45, 135], [135], [0], [90]]

/** The hatching that a file's fill pattern number 2 to 24 stands for. */
export function vsdxFillPattern(code: number | undefined): FillPattern | undefined {
  if (code === undefined || !Number.isInteger(code) || code < 2 || code > 24) return undefined
  if (code < 8) return { angles: COARSE[code - 2]!, spacing: 10, lineWidth: 1 }
  if (code < 13) return { angles: SIX, spacing: [14, 11, 8, 6, 4][code - 8]!, lineWidth: 1 }
  return { angles: FINE[code - 13]!, spacing: code === 18 ? 3 : 5, lineWidth: code < 19 ? 1 : 1.5 }
}

/** Lengths of lines and gaps, in line widths, by the file's line pattern number. */
const DASHES: Readonly<Record<number, readonly number[]>> = {
  2: [6, 3],
  3: [1, 3],
  4: [6, 3, 1, 3],
  5: [6, 3, 1, 3, 1, 3],
  6: [6, 3, 6, 3, 1, 3],
  7: [14, 2],
  8: [10, 4],
  9: [5, 2],
  10: [1, 2],
  11: [10, 2, 2, 2],
  12: [10, 2, 2, 2, 2, 2],
  13: [14, 2, 6, 2],
  14: [14, 6],
  15: [14, 6, 6, 6],
  16: [3, 3],
  17: [1, 1.5],
  18: [3, 2, 1, 2],
  19: [3, 2, 1, 2, 1, 2],
  20: [6, 2, 3, 2, 3, 2],
  21: [18, 6],
  22: [18, 6, 9, 6],
  23: [2, 2],
}

const NAMED: Readonly<Record<VsdxDashPattern, readonly number[]>> = {
  solid: [],
  dash: DASHES[2]!,
  dot: DASHES[3]!,
  dashDot: DASHES[4]!,
}

/** Empty for a solid line. Dashes grow with the line, and thin lines don't shrink them to nothing. */
export function dashArray(pattern: VsdxDashPattern | undefined, code: number | undefined, width: number): number[] {
  if (!pattern || pattern === 'solid') return []
  const lengths = (code !== undefined && DASHES[code]) || NAMED[pattern]
  const unit = Math.max(1, width)
  return lengths.map((length) => length * unit)
}
