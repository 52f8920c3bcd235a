/** Effects that the preview knows, by class and preset number. */
const NAMES: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  appearing: {
    1: 'appear',
    2: 'fly',
    3: 'blinds',
    4: 'box',
    5: 'checkerboard',
    6: 'circle',
    7: 'crawl',
    8: 'diamond',
    9: 'dissolve',
    10: 'fade',
    12: 'peek',
    13: 'plus',
    14: 'randombar',
    15: 'spiral',
    16: 'split',
    17: 'stretch',
    18: 'strips',
    19: 'swivel',
    21: 'wheel',
    22: 'wipe',
    23: 'zoom',
    24: 'random',
    25: 'boomerang',
    26: 'bounce',
  },
  emph: { 6: 'growshrink', 8: 'spin', 26: 'pulse', 32: 'teeter' },
}

/**
 * Sides are single bits, top 1, right 2, bottom 4 and left 8, and their sums name what they join:
 * 9 is 8 + 1, so 'lu', and 5 is 4 + 1, so 'vertical'.
 */
const DIRECTIONS: Readonly<Record<number, string>> = {
  1: 'top',
  2: 'right',
  4: 'bottom',
  8: 'left',
  9: 'lu',
  3: 'ru',
  12: 'ld',
  6: 'rd',
  5: 'vertical',
  10: 'horizontal',
  16: 'in',
  32: 'out',
}

/** Such as "fly(left)"; nothing for effects that are drawn by their values. */
export function effectName(
  presetClass: string | undefined,
  presetId: number | undefined,
  subtype: number | undefined,
): string | undefined {
  const isAppearing = presetClass === 'entr' || presetClass === 'exit'
  // A missing id looks up -1, which no class lists, and a class without a table ends at `?.`; both
  // give undefined.
  const name = NAMES[isAppearing ? 'appearing' : (presetClass ?? '')]?.[presetId ?? -1]
  const direction = isAppearing ? DIRECTIONS[subtype ?? 0] : undefined
  // 'entr', 2 and 8 give "fly(left)", and without a known subtype plain "fly". 'emph' with 8 is
  // "spin", whatever its subtype.
  return name && direction ? `${name}(${direction})` : name
}
