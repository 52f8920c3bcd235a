/*
 * Turns the name of a preset pattern into a small SVG tile that shapes can be filled with. A
 * pattern is a yes-or-no question asked for a cell of an eight by eight grid. Simple patterns come
 * from small builders, irregular ones from drawn rows, and the rest are dithered by a percentage.
 * The cells that are set become one path in the foreground colour over a background rectangle.
 */
import { isDithered } from '@/graphics/colour'
import type { PptxFillPattern } from '../../model'
import { createSvg } from '../nodes'

type Pattern = (x: number, y: number) => boolean

/**
 * The remainder that is never negative for a positive divisor. On falling diagonals x - y goes
 * down to -7, and a plain % would keep the sign, so -7 would pass as less than the width; here it
 * becomes 1 for a distance of 8.
 */
const modulo = (value: number, by: number) => ((value % by) + by) % by
const down =
  (distance: number, width = 1): Pattern =>
  (x, y) =>
    modulo(x - y, distance) < width
const up =
  (distance: number, width = 1): Pattern =>
  (x, y) =>
    modulo(x + y, distance) < width
const across =
  (distance: number, width = 1): Pattern =>
  (_, y) =>
    y % distance < width
const upright =
  (distance: number, width = 1): Pattern =>
  (x) =>
    x % distance < width
const either =
  (a: Pattern, b: Pattern): Pattern =>
  (x, y) =>
    a(x, y) || b(x, y)
/**
 * With a size of 2 the cells 0 and 1 of a row share a square: x = 1, y = 0 adds up to 0 and is
 * set, x = 2 adds up to 1 and is not.
 */
const checks =
  (size: number): Pattern =>
  (x, y) =>
    (Math.floor(x / size) + Math.floor(y / size)) % 2 === 0
/** Eight rows of eight cells. */
const drawn =
  (...rows: readonly string[]): Pattern =>
  (x, y) =>
    rows[y]![x] === '#'

const PATTERNS: Readonly<Record<string, Pattern>> = {
  horz: across(8),
  ltHorz: across(4),
  narHorz: across(2),
  dkHorz: across(4, 2),
  vert: upright(8),
  ltVert: upright(4),
  narVert: upright(2),
  dkVert: upright(4, 2),
  dnDiag: down(8),
  ltDnDiag: down(4),
  dkDnDiag: down(4, 2),
  wdDnDiag: down(8, 3),
  upDiag: up(8),
  ltUpDiag: up(4),
  dkUpDiag: up(4, 2),
  wdUpDiag: up(8, 3),
  cross: either(across(8), upright(8)),
  smGrid: either(across(4), upright(4)),
  lgGrid: either(across(8), upright(8)),
  diagCross: either(down(8), up(8)),
  openDmnd: either(down(8), up(8)),
  // Row 0 and column 0 stay empty, which keeps the diamonds of neighbouring tiles apart.
  solidDmnd: (x, y) => Math.abs(x - 4) + Math.abs(y - 4) < 4,
  smCheck: checks(2),
  lgCheck: checks(4),
  dotGrid: (x, y) => (y === 0 && x % 2 === 0) || (x === 0 && y % 2 === 0),
  dotDmnd: (x, y) => x % 2 === 0 && (modulo(x - y, 8) === 0 || modulo(x + y, 8) === 0),
  dashHorz: (x, y) => (y === 0 && x < 4) || (y === 4 && x >= 4),
  dashVert: (x, y) => (x === 0 && y < 4) || (x === 4 && y >= 4),
  // Dashes go on across the tile's edge: x = 7 in row 3 is followed by x = 0 in row 4 of the next
  // tile.
  dashDnDiag: (x, y) => x % 4 === y % 4 && y >= 2 && y < 6,
  dashUpDiag: (x, y) => x % 4 === 3 - (y % 4) && y >= 2 && y < 6,
  // Even rows are full. Row 1 sets x = 0, 3, 4 and 7, row 3 sets 1, 2, 5 and 6, so the gaps
  // alternate.
  trellis: (x, y) => (y % 2 === 0 ? true : modulo(x + (y % 4 === 1 ? 1 : 3), 4) < 2),
  zigZag: drawn('#......#', '.#....#.', '..#..#..', '...##...', '#......#', '.#....#.', '..#..#..', '...##...'),
  wave: drawn('........', '...##...', '..#..#.#', '##......', '........', '...##...', '..#..#.#', '##......'),
  horzBrick: drawn('########', '#.......', '#.......', '#.......', '########', '....#...', '....#...', '....#...'),
  diagBrick: drawn('.......#', '......#.', '.....#..', '....#...', '...##...', '..#..#..', '.#....#.', '#......#'),
  weave: drawn('#...#...', '.#.#.#..', '..#...#.', '.#...#.#', '#...#...', '...#.#..', '..#...#.', '.#.#...#'),
  plaid: drawn('#.#.#.#.', '.#.#.#.#', '#.#.#.#.', '.#.#.#.#', '####....', '####....', '####....', '####....'),
  divot: drawn('........', '...#....', '....#...', '...#....', '........', '#.......', '.......#', '#.......'),
  shingle: drawn('......##', '#....#..', '.#..#...', '..##....', '....##..', '......#.', '.......#', '.......#'),
  sphere: drawn('.###.###', '#..##...', '#..##...', '#######.', '.###.###', '#...#..#', '#...#..#', '###.####'),
  smConfetti: drawn('#.......', '....#...', '.#......', '......#.', '...#....', '.......#', '..#.....', '.....#..'),
  lgConfetti: drawn('#.##...#', '..##....', '##...##.', '##...##.', '...##...', '...##.##', '##....##', '##......'),
}

function patternOf(preset: string): Pattern {
  // "pct20" gives 20. Names that are neither listed nor percentages end up as an even half.
  const percent = Number(/^pct(\d+)$/.exec(preset)?.[1] ?? 50)
  // The dither takes the row before the column.
  return PATTERNS[preset] ?? ((x, y) => isDithered(y, x, percent))
}

/** A pattern for SVG shapes, eight pixels wide. */
export function svgPattern(document: Document, id: string, fill: PptxFillPattern): SVGElement {
  const isSet = patternOf(fill.preset)
  let cells = ''
  for (let y = 0; y < 8; y += 1) {
    for (let x = 0; x < 8; x += 1) if (isSet(x, y)) cells += `M${x} ${y}h1v1h-1z`
  }
  // Copies are painted with it while the shape itself is hidden.
  const shown = { visibility: 'visible' }
  const pattern = createSvg(document, 'pattern', { id, width: 8, height: 8, patternUnits: 'userSpaceOnUse', ...shown })
  pattern.append(
    createSvg(document, 'rect', { width: 8, height: 8, fill: fill.background }),
    // Small slides show the mean of both colours: crisp edges would fill it all with the first.
    createSvg(document, 'path', { d: cells, fill: fill.foreground }),
  )
  return pattern
}
