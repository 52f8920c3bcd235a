/**
 * Turns a line-end style, given as a name or as a number in text, into SVG path data. A name is
 * only an alias for a number: both `triangle` and `4` end at the same outline. The outlines are
 * listed once for each group of codes that share them, and a map from single code to path is built
 * from that list when the module loads. `none` stands for 0, which no group lists, so it comes out
 * as an empty path.
 */
const NAMED: Record<string, number> = { none: 0, open: 1, triangle: 4, stealth: 5, oval: 10, square: 11, diamond: 22 }

/**
 * Outer circle of radius 2.2 and inner one of 1.4, both round (3.2, 4). The inner one runs the
 * other way round, which keeps it a hole under SVG's nonzero fill rule.
 */
const RING = 'M 5.4 4 A 2.2 2.2 0 1 1 1 4 A 2.2 2.2 0 1 1 5.4 4 Z M 4.6 4 A 1.4 1.4 0 1 0 1.8 4 A 1.4 1.4 0 1 0 4.6 4 Z'
const DISC = 'M 5 4 A 2 2 0 1 1 1 4 A 2 2 0 1 1 5 4 Z'
const BAR = 'M 7.4 .5 H 8.2 V 7.5 H 7.4 Z'
const TWO_BARS = `M 6 .5 H 6.8 V 7.5 H 6 Z ${BAR}`
/**
 * Bars 0.8 wide with gaps of 0.6. The leftmost starts at 4.6, just where the hole of `RING` ends,
 * so the hole stays open when both are joined.
 */
const THREE_BARS = `M 4.6 .5 H 5.4 V 7.5 H 4.6 Z ${TWO_BARS}`

/** Path data by line-end style. The numbers are those of diagram files, 1 to 45. */
const OUTLINES: readonly (readonly [codes: readonly number[], path: string])[] = [
  [[1, 3, 12, 27, 43], 'M .5 1 L 1.2 .5 L 8 4 L 1.2 7.5 L .5 7 L 6.2 4 Z'],
  [[2, 4, 13], 'M 1 1 L 8 4 L 1 7 Z'],
  [[5, 8], 'M 1 1 L 8 4 L 1 7 L 3.5 4 Z'],
  [[6], 'M 1 1 L 8 4 L 1 7 Q -1 4 1 1 Z'],
  [[7], 'M .5 1 C 3 1 5.5 2.2 8 4 C 5.5 5.8 3 7 .5 7 L 1.2 6.1 C 3 5.7 4.6 5 6.1 4 C 4.6 3 3 2.3 1.2 1.9 Z'],
  [[9], 'M .5 4 L 8 .5 L 8 1.5 L 2.6 4 Z'],
  [[10, 42], 'M 8 4 A 3.5 3.25 0 1 1 1 4 A 3.5 3.25 0 1 1 8 4 Z'],
  [[11], 'M 1 1 H 8 V 7 H 1 Z'],
  [[14, 15, 16, 17, 18, 19], 'M 1 .75 L 8 4 L 1 7.25 Z M 1.8 2 V 6 L 6.1 4 Z'],
  [[20, 41], 'M 8 4 A 3.5 3.25 0 1 1 1 4 A 3.5 3.25 0 1 1 8 4 Z M 6.8 4 A 2.3 2.1 0 1 0 2.2 4 A 2.3 2.1 0 1 0 6.8 4 Z'],
  [[21], 'M 1 1 H 8 V 7 H 1 Z M 2 2 V 6 H 7 V 2 Z'],
  [[22], 'M .5 4 L 4.25 .75 L 8 4 L 4.25 7.25 Z M 2 4 L 4.25 5.9 L 6.5 4 L 4.25 2.1 Z'],
  [[23], 'M .5 4 L 7 .8 L 7 1.8 L 2.6 4 Z M 7.4 .5 H 8.2 V 7.5 H 7.4 Z'],
  [[24], 'M 7.2 .5 H 8.2 V 7.5 H 7.2 Z'],
  [[25], `M 5.7 .5 H 6.5 V 7.5 H 5.7 Z ${BAR}`],
  [[26], `M 4.2 .5 H 5 V 7.5 H 4.2 Z M 5.8 .5 H 6.6 V 7.5 H 5.8 Z ${BAR}`],
  [[28, 44], 'M .5 1 L 1.2 .5 L 6.8 4 L 1.2 7.5 L .5 7 L 5.2 4 Z M 7.3 .5 H 8.1 V 7.5 H 7.3 Z'],
  [
    [29],
    'M .5 1 L 1.2 .5 L 5.5 4 L 1.2 7.5 L .5 7 L 4 4 Z M 8 4 A 1.8 1.8 0 1 1 4.4 4 A 1.8 1.8 0 1 1 8 4 Z M 7.2 4 A 1 1 0 1 0 5.2 4 A 1 1 0 1 0 7.2 4 Z',
  ],
  [[30, 31], `${RING} ${BAR}`],
  [[32], `${RING} ${TWO_BARS}`],
  [[33], `${RING} ${THREE_BARS}`],
  [
    [34, 38],
    'M 4.6 4 A 1.8 1.8 0 1 1 1 4 A 1.8 1.8 0 1 1 4.6 4 Z M 3.9 4 A 1.1 1.1 0 1 0 1.7 4 A 1.1 1.1 0 1 0 3.9 4 Z M 4.4 4 L 6.2 2.2 L 8 4 L 6.2 5.8 Z',
  ],
  [[35], `${DISC} ${BAR}`],
  [[36], `${DISC} ${TWO_BARS}`],
  [[37], `${DISC} ${THREE_BARS}`],
  [[39], 'M .5 1 L 4.5 4 L .5 7 Z M 3.5 1 L 8 4 L 3.5 7 Z'],
  [[40], 'M .5 4 L 4.5 .8 V 1.8 L 2 4 L 4.5 6.2 V 7.2 Z M 3.5 4 L 8 .8 V 1.8 L 5 4 L 8 6.2 V 7.2 Z'],
  [[45], 'M .3 1 L 3.8 4 L .3 7 L 1.2 4 Z M 2.8 1 L 6.5 4 L 2.8 7 L 4 4 Z M 7.3 .5 H 8.1 V 7.5 H 7.3 Z'],
]

/**
 * One entry for each code. If two rows listed the same code, the later row would win.
 */
const PATHS = new Map(OUTLINES.flatMap(([codes, path]) => codes.map((code) => [code, path] as const)))

/** The names that people choose from; a diagram file's numbers 1 to 45 work as well. */
export const arrowheadNames: readonly string[] = Object.keys(NAMED)

/**
 * The outline of an arrowhead in a box of about 8 by 8 units that points to the right, its tip at (8, 4). Empty for
 * "none" and for anything that names no arrowhead.
 */
export function arrowheadPath(value: string | undefined): string {
  const text = (value ?? '').trim().toLowerCase()
  if (!text) return ''
  // Own keys only, so that a word like `constructor` does not pick up an inherited member. It
  // becomes NaN instead, which finds no path.
  const code = Object.hasOwn(NAMED, text) ? NAMED[text]! : Number(text)
  return PATHS.get(code) ?? ''
}
