/*
 * Works out how zones look and where their bands end. The style starts from built-in colours and
 * sizes for the access and depth, lets the host's theme override them, and finally makes the
 * lengths usable. Separately, bands are grown by their padding and pulled apart where the padding
 * of two neighbours would meet.
 */
import type { HostZone, ZoneAccess, ZoneLook, ZoneTheme } from './zone-config'

/** A stretch behind paragraphs or letters, in pixels of what scrolls. */
export interface ZoneBand {
  readonly left: number
  readonly width: number
  readonly top: number
  readonly bottom: number
  readonly depth: number
}

interface Palette {
  readonly backgrounds: readonly string[]
  readonly borders: readonly string[]
  readonly text: string
}
const shades = (red: number, green: number, blue: number): Palette => {
  const shade = (alpha: number) => `rgb(${red} ${green} ${blue} / ${alpha}%)`
  return { backgrounds: [shade(6), shade(9), shade(12)], borders: [shade(35), shade(45), shade(55)], text: shade(18) }
}
const PALETTES: Readonly<Record<ZoneAccess, Palette>> = {
  edit: shades(22, 138, 99),
  suggest: shades(36, 99, 201),
  resolve: shades(124, 77, 190),
  comment: shades(191, 128, 0),
  readonly: shades(100, 116, 139),
}
const HATCH = 'repeating-linear-gradient(135deg, transparent 0 14px, rgba(100, 116, 139, .03) 14px 22px), '

const sound = (length: number | undefined) =>
  length !== undefined && Number.isFinite(length) && length > 0 ? length : 0

/**
 * Later spreads win: the built-in look, then the theme's base, its access, its nested entry, and
 * last what its resolver returns. A key that is present but undefined still overwrites the earlier
 * value; for lengths that ends as 0.
 */
export function zoneBandStyle(
  access: ZoneAccess,
  depth: number,
  isText: boolean,
  theme: ZoneTheme = {},
  zone?: HostZone,
): Required<ZoneLook> {
  const { backgrounds, borders, text } = PALETTES[access] ?? PALETTES.edit
  // Zones deeper than the third shade keep the last one.
  const index = Math.min(depth, backgrounds.length - 1)
  const background = isText ? text : `${access === 'readonly' ? HATCH : ''}linear-gradient(${backgrounds[index]} 0 0)`
  // Depth 0 takes no nested look. With two entries, depths 1, 2 and 3 take the first, the second
  // and the first again.
  const nested = depth > 0 && theme.nested?.length ? theme.nested[(depth - 1) % theme.nested.length] : undefined
  const look = {
    padding: isText ? 2 / (depth + 1) : Math.max(2, 18 - 8 * depth),
    background,
    borderColor: borders[index]!,
    borderWidth: !isText && depth > 0 ? 2 : 1,
    borderStyle: 'solid',
    borderRadius: isText ? 2 : 6,
    ...theme.base,
    ...theme.access?.[access],
    ...nested,
    ...(zone && theme.resolve?.({ zone, depth })),
  }
  return {
    ...look,
    padding: sound(look.padding),
    borderWidth: sound(look.borderWidth),
    borderRadius: sound(look.borderRadius),
  }
}

/** Grows bands by their padding, and keeps a gap between neighbours that would touch. */
export function separateZoneBands<Band extends Pick<ZoneBand, 'top' | 'bottom'> & { readonly padding: number }>(
  bands: readonly Band[],
): Band[] {
  // The result is in order of top, not in the order given, and the bands passed in stay unchanged.
  const sorted = bands.toSorted((a, b) => a.top - b.top)
  const grown = sorted.map((band) => ({ ...band, top: band.top - band.padding, bottom: band.bottom + band.padding }))
  for (let index = 1; index < sorted.length; index++) {
    const [upper, lower] = [sorted[index - 1]!, sorted[index]!]
    const [above, below] = [grown[index - 1]!, grown[index]!]
    // Bands that really overlap by more than half a pixel are left alone, as are those whose
    // padding doesn't meet.
    if (lower.top < upper.bottom - 0.5 || above.bottom < below.top) continue
    const middle = (upper.bottom + lower.top) / 2
    // The quarter of each height keeps thin bands from vanishing: two touching bands 4 pixels high
    // give up 1 pixel each, not 2.
    const gap = Math.min(2, (upper.bottom - upper.top) / 4, (lower.bottom - lower.top) / 4)
    above.bottom = Math.min(above.bottom, middle - gap)
    below.top = Math.max(below.top, middle + gap)
  }
  return grown
}
