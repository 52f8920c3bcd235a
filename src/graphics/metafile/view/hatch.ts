/*
 * Decides pixel by pixel whether a hatch shows its foreground. isHatchPixelSet folds the place
 * into an 8 by 8 tile, then asks either the dither or a function from PATTERNS; a style found in
 * neither gets diagonals 6 apart.
 */
import { isDithered } from '@/graphics/colour'
import { positiveModulo } from './pixels'

/**
 * Indexed by style - 6, so style 6 gives 5 percent and style 17 gives 90.
 */
const PERCENTAGES = [5, 10, 20, 25, 30, 40, 50, 60, 70, 75, 80, 90]

type Pattern = (x: number, y: number) => boolean

const diagonal =
  (modulus: number, most = 0): Pattern =>
  (x, y) =>
    positiveModulo(x + y, modulus) <= most

/**
 * x - y can be negative: at (0, 3) it is -3, which positiveModulo(…, 4) makes 1.
 */
const backDiagonal =
  (modulus: number, most = 0): Pattern =>
  (x, y) =>
    positiveModulo(x - y, modulus) <= most

/**
 * Counts within the tile: a modulus of 3 sets columns 0, 3 and 6, then 8 in the next tile.
 */
const vertical =
  (modulus: number): Pattern =>
  (x) =>
    x % modulus === 0

const horizontal =
  (modulus: number): Pattern =>
  (_, y) =>
    y % modulus === 0

const checks =
  (size: number): Pattern =>
  (x, y) =>
    (Math.floor(x / size) + Math.floor(y / size)) % 2 === 0

const PATTERNS: Readonly<Record<number, Pattern>> = {
  0: (_, y) => y === 4,
  1: (x) => x === 4,
  2: (x, y) => (x + y) % 4 === 3,
  3: backDiagonal(4),
  4: (x, y) => x === 4 || y === 4,
  5: (x, y) => (x + y) % 8 === 7 || x === y,
  18: diagonal(8),
  19: backDiagonal(8),
  20: diagonal(4),
  21: backDiagonal(4),
  22: diagonal(8, 1),
  23: backDiagonal(8, 1),
  24: vertical(8),
  25: horizontal(8),
  26: vertical(4),
  27: horizontal(4),
  28: vertical(3),
  29: horizontal(3),
  30: (x, y) => diagonal(6)(x, y) && (x + y) % 4 !== 3,
  31: (x, y) => backDiagonal(6)(x, y) && (x + y) % 4 !== 3,
  32: (x, y) => y % 4 === 0 && x % 4 !== 3,
  33: (x, y) => x % 4 === 0 && y % 4 !== 3,
  43: (x, y) => (x % 4 === 0 && y % 4 === 0) || x === 0 || y === 0,
  48: (x, y) => x % 4 === 0 || y % 4 === 0,
  49: checks(2),
  50: checks(4),
  51: (x, y) => diagonal(4)(x, y) || backDiagonal(4)(x, y),
  // A diamond round the tile's middle. (1, 3) gives 2.5 + 0.5 and is set; (0, 3) gives 4 and
  // isn't, so the outermost rows and columns stay clear.
  52: (x, y) => Math.abs(x - 3.5) + Math.abs(y - 3.5) <= 3.5,
}

/** Whether a hatch paints a pixel in its foreground colour. The pattern repeats after 8 pixels. */
export function isHatchPixelSet(style: number, x: number, y: number): boolean {
  const column = positiveModulo(x, 8)
  const row = positiveModulo(y, 8)
  const percentage = PERCENTAGES[style - 6]
  if (percentage !== undefined) return isDithered(column, row, percentage)
  return (PATTERNS[style] ?? diagonal(6))(column, row)
}
