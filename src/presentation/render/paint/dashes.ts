/** Lengths of strokes and gaps in widths of the line. */
const DASHES: Readonly<Record<string, readonly number[]>> = {
  dot: [1, 3],
  dash: [4, 3],
  lgDash: [8, 3],
  dashDot: [4, 3, 1, 3],
  lgDashDot: [8, 3, 1, 3],
  lgDashDotDot: [8, 3, 1, 3, 1, 3],
  sysDash: [3, 1],
  sysDot: [1, 1],
  sysDashDot: [3, 1, 1, 1],
  sysDashDotDot: [3, 1, 1, 1, 1, 1],
}

/** The dash pattern of an SVG line; none for solid ones. */
export function dashArray(dash: string | undefined, width: number, cap?: string): string | undefined {
  const lengths = dash && Object.hasOwn(DASHES, dash) ? DASHES[dash] : undefined
  // Caps reach beyond the strokes by half a width on either side.
  const grown = cap === 'rnd' || cap === 'sq' ? 0.999 : 0
  return lengths
    ?.map((length, i) => Math.max(0.001, i % 2 === 0 ? length - grown : length + grown) * Math.max(1, width))
    .map((length) => Math.round(length * 1000) / 1000)
    .join(' ')
}

export function cssBorderStyle(dash: string | undefined): string {
  if (!dash || dash === 'solid') return 'solid'
  return /^(?:sysDot|dot)$/.test(dash) ? 'dotted' : 'dashed'
}
