/*
 * Turns colour elements into red, green and blue, and shadings into stops or triangles of such
 * colours. Colours.plain is the way in: it picks the colour space, takes the value as written or
 * from a palette, and keeps each result for the next element that asks for the same. colourStops
 * and shadedTriangles call it for each segment or point and add only places. The channels may be
 * fractions until hex rounds them for the drawing.
 */
import { attribute, child, children, childText, numberOf, numbersOf, type OfdElement, ownText } from './markup'
import type { Resources } from './resources'

/** Red, green and blue from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

/**
 * What a converter is asked. The components are already divided by the largest value of their
 * bits, so the converter must not scale them again.
 */
export interface ColourRequest {
  /** From 0 to 1. */
  readonly components: readonly number[]
  readonly type: string
  readonly bitsPerComponent: number
  readonly profilePath?: string
}

export interface PlainColour {
  readonly rgb: Rgb
  /** From 0 to 1. */
  readonly alpha: number
}

/**
 * A type that isn't listed here never fits a number of values, so such colours are read by their
 * count alone.
 */
const channelsOf: Readonly<Record<string, number>> = { GRAY: 1, RGB: 3, CMYK: 4 }

/** Turns the colours of a document into those of the screen. */
export class Colours {
  /**
   * By the id of the space and the text of the value. Alpha stays out of the key, as it is worked
   * out anew for each element.
   */
  private readonly known = new Map<string, Rgb>()

  constructor(
    private readonly resources: Resources,
    private readonly defaultSpace: string | undefined,
    /** Answers for colour spaces with a profile; without it, plain formulas do. */
    private readonly convert?: (request: ColourRequest) => Rgb | undefined,
  ) {}

  /** For a page or a unit with resources of its own. */
  with(resources: Resources): Colours {
    // The same id may mean another space in other resources, so these get an instance with an
    // empty cache.
    return resources === this.resources ? this : new Colours(resources, this.defaultSpace, this.convert)
  }

  plain(element: OfdElement): PlainColour {
    // A missing Alpha is opaque, and values out of range are clamped: 51 gives 0.2 and 300 gives
    // 1.
    const alpha = Math.min(255, Math.max(0, numberOf(attribute(element, 'Alpha')) ?? 255)) / 255
    const id = attribute(element, 'ColorSpace') ?? this.defaultSpace
    const index = numberOf(attribute(element, 'Index'))
    // A written value wins over an index into the palette of the space.
    const value = attribute(element, 'Value') ?? (index === undefined ? '' : this.fromPalette(id, index))
    const key = `${id ?? ''} ${value}`
    const rgb = this.known.get(key) ?? this.read(id, value)
    this.known.set(key, rgb)
    return { rgb, alpha }
  }

  private fromPalette(id: string | undefined, index: number): string {
    return this.resources.palette(this.resources.colorSpace(id))[index] ?? ''
  }

  private read(id: string | undefined, value: string): Rgb {
    const space = this.resources.colorSpace(id)
    const bits = numberOf(attribute(space, 'BitsPerComponent')) ?? 8
    // The largest value of a component: 255 for 8 bits, 65535 for 16.
    const most = 2 ** bits - 1
    // Numbers may be decimal or hexadecimal behind a #, also mixed: "#ff 128 0" gives 255, 128 and
    // 0.
    const values = (value.match(/#[\da-f]+|[-+]?(?:\d+\.?\d*|\.\d+)/gi) ?? []).map((text) =>
      text.startsWith('#') ? Number.parseInt(text.slice(1), 16) : Number(text),
    )
    const declared = attribute(space, 'Type')?.toUpperCase() ?? 'RGB'
    // Values that don't fit their colour space tell by their number what they are.
    const fits = !values.length || values.length === channelsOf[declared]
    // Four values in a space declared as RGB are taken as CMYK, and two as RGB whose third
    // component becomes 0. No values at all count as fitting and become zeros.
    const type = fits ? declared : values.length === 1 ? 'GRAY' : values.length === 4 ? 'CMYK' : 'RGB'
    const components = Array.from({ length: channelsOf[type] ?? 3 }, (_, index) =>
      Math.min(1, Math.max(0, (values[index] ?? 0) / most)),
    )
    // A profile describes the declared space, so values that were read as another type must not go
    // through it.
    const profilePath = fits && id !== undefined ? this.resources.profilePath(id) : undefined
    const converted = profilePath && this.convert?.({ components, type, bitsPerComponent: bits, profilePath })
    // The plain formulas also step in when the converter gives no answer.
    return converted || plainRgb(components)
  }
}

/**
 * A fourth component marks ink, where more means darker: cyan 1 with black 0.5 gives 0, 127.5 and
 * 127.5.
 */
function plainRgb([first = 0, second = 0, third = 0, black]: readonly number[]): Rgb {
  if (black === undefined) return [255 * first, 255 * second, 255 * third]
  return [first, second, third].map((ink) => 255 * (1 - ink) * (1 - black)) as unknown as Rgb
}

/**
 * Clamps before writing, so that each channel takes exactly two digits: 255, 127.5 and 0 give
 * #ff8000.
 */
export const hex = (rgb: Rgb): string =>
  `#${rgb
    .map((value) =>
      Math.round(Math.min(255, Math.max(0, value)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`

export interface ColourStop extends PlainColour {
  /** From 0 to 1 along the whole shading. */
  readonly at: number
}

/** The colours along a shading, repeated as it says, and nothing before and behind it unless it goes on there. */
export function colourStops(shading: OfdElement, colours: Colours, length: number): ColourStop[] {
  const segments = children(shading, 'Segment')
  // At least 1, as a lone segment would otherwise divide 0 by 0. Three segments without positions
  // stand at 0, 0.5 and 1.
  const last = Math.max(1, segments.length - 1)
  const own = segments.map((segment, index): ColourStop => {
    const at = numberOf(attribute(segment, 'Position')) ?? index / last
    return { at: Math.min(1, Math.max(0, at)), ...colours.plain(child(segment, 'Color') ?? segment) }
  })
  const map = attribute(shading, 'MapType') ?? 'Direct'
  const unit = (numberOf(attribute(shading, 'MapUnit')) ?? 0) / (length || 1)
  // A unit of 0.3 needs four turns, the last one cut off. The small subtraction keeps rounding
  // errors from adding a turn, and the limit of 200 bounds the number of stops.
  const repeats = map === 'Direct' || !(unit > 0) ? 1 : Math.min(200, Math.ceil(1 / unit - 1e-6))
  const stops = Array.from({ length: repeats }, (_, turn) => {
    // Odd turns run backwards. Both the order and the positions are mirrored, so the positions
    // still rise: a stop at 0.2 comes out at 0.8.
    const isBack = map === 'Reflect' && turn % 2 === 1
    const part = repeats === 1 && map === 'Direct' ? 1 : unit
    const along = isBack ? own.toReversed().map((stop) => ({ ...stop, at: 1 - stop.at })) : own
    // In the second turn with a unit of 0.25, a stop at 0.5 lands at (1 + 0.5) * 0.25 = 0.375.
    return along.map((stop) => ({ ...stop, at: Math.min(1, (turn + stop.at) * part) }))
  }).flat()
  // Bit 1 lets the shading go on before its start, bit 2 behind its end. For each bit that isn't
  // set, a transparent copy of the outermost stop is added at that end, so 3 adds none and 0 adds
  // both.
  const extend = numberOf(attribute(shading, 'Extend')) ?? 0
  const [first, end] = [stops[0], stops.at(-1)]
  if (!first || !end) return []
  return [
    ...(extend & 1 ? [] : [{ ...first, at: 0, alpha: 0 }]),
    ...stops,
    ...(extend & 2 ? [] : [{ ...end, at: 1, alpha: 0 }]),
  ]
}

export interface ShadedPoint extends PlainColour {
  readonly x: number
  readonly y: number
}

/** The triangles of a shading that gives its corners' colours. */
export function shadedTriangles(shading: OfdElement, colours: Colours): ShadedPoint[][] {
  const points = children(shading, 'Point').map((point) => ({
    x: numberOf(attribute(point, 'X')) ?? 0,
    y: numberOf(attribute(point, 'Y')) ?? 0,
    edge: numberOf(attribute(point, 'EdgeFlag')) ?? 0,
    ...colours.plain(child(point, 'Color') ?? point),
  }))
  const perRow = numberOf(attribute(shading, 'VerticesPerRow')) ?? 0
  const triangles: ShadedPoint[][] = []
  // The points form a grid, read row by row, and their edge flags play no part.
  if (perRow >= 2) {
    for (let index = 0; index + perRow + 1 < points.length; index++) {
      // The last point of a row has no right neighbour; without this, triangles would join it to
      // the start of the next row. Nine points in rows of three make four cells, from 0, 1, 3 and
      // 4, and so eight triangles.
      if (index % perRow === perRow - 1) continue
      const [a, b, c, d] = [points[index]!, points[index + 1]!, points[index + perRow]!, points[index + perRow + 1]!]
      triangles.push([a, b, c], [b, c, d])
    }
    return triangles
  }
  // The steps differ, so the body moves the index: one point continues a triangle, three begin a
  // new one.
  for (let index = 0; index < points.length;) {
    const previous = triangles.at(-1)
    const edge = points[index]!.edge
    if (previous && edge) {
      // Flag 1 shares the second and third corners of the previous triangle, other flags the first
      // and third.
      triangles.push([previous[edge === 1 ? 1 : 0]!, previous[2]!, points[index]!])
      index++
    } else {
      // Three points are used up whatever flags the later two carry, and an incomplete triangle at
      // the end is dropped.
      if (index + 2 < points.length) triangles.push(points.slice(index, index + 3))
      index += 3
    }
  }
  return triangles
}

/** A point written as an attribute or as a child. */
export function shadingPoint(shading: OfdElement, name: string): readonly [x: number, y: number] {
  const [x = 0, y = 0] = numbersOf(attribute(shading, name) ?? childText(shading, name) ?? ownText(shading))
  return [x, y]
}
