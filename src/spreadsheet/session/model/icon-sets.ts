/** The symbols of each icon set, lowest level first. */
const SYMBOLS: readonly [RegExp, readonly string[]][] = [
  [/^3Arrows/, ['↓', '→', '↑']],
  [/^4Arrows/, ['↓', '↘', '↗', '↑']],
  [/^5Arrows/, ['↓', '↘', '→', '↗', '↑']],
  [/^3Triangles/, ['▼', '▬', '▲']],
  [/^3(?:TrafficLights|Signs|Flags)/, ['🔴', '🟡', '🟢']],
  [/^4(?:TrafficLights|RedToBlack)/, ['⚫', '🔴', '🟡', '🟢']],
  [/^3Symbols/, ['✖', '❗', '✔']],
  [/^3Stars/, ['☆', '⯪', '★']],
  [/^5Quarters/, ['○', '◔', '◑', '◕', '●']],
  [/^4Rating/, ['▁', '▃', '▅', '▇']],
  [/^5(?:Rating|Boxes)/, ['▁', '▃', '▅', '▇', '█']],
]

/**
 * Only the start of the name is matched, so `3Arrows` with any suffix finds its row; a name
 * without a row gets the three circles.
 */
export const iconSymbols = (set: string): readonly string[] =>
  SYMBOLS.find(([name]) => name.test(set))?.[1] ?? ['🔴', '🟡', '🟢']

export function iconSymbol(set: string, level: number, levels: number): string {
  const symbols = iconSymbols(set)
  // `level` counts from 0. Level 4 of 5 in an unknown set gives min(4, 4, 2) = 2, the green
  // circle.
  return symbols[Math.min(level, levels - 1, symbols.length - 1)]!
}
