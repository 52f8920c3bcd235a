/*
 * Turns loosely typed locators and highlights into regions with checked page numbers and boxes.
 * The locator is strict: one bad region or rectangle in it makes the whole answer undefined.
 * Highlights are lenient: a bad one is skipped and the rest still count. Rectangles of the same
 * page are gathered in one region, the locator's first.
 */
import { normalizePdfBoundingBox, type PdfBox } from '../document/box'

export interface PdfRegion {
  readonly page: number
  readonly rects: readonly PdfBox[]
}

/** A passage within the part of a page where it stands. */
export interface PdfTextPlace {
  readonly pageNumber: number
  readonly bbox: PdfBox
  readonly text: string
  readonly start: number
}

export interface PdfLocation {
  /** At least one. */
  readonly regions: readonly PdfRegion[]
  readonly text?: PdfTextPlace
}

type Fields = Readonly<Record<string, unknown>>
/**
 * Anything but an object reads as one without fields, so the checks that follow reject it and
 * nothing throws.
 */
const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})

function readBox(value: unknown): PdfBox | undefined {
  const { x, y, width, height } = fieldsOf(value) as unknown as PdfBox
  const isWithin = [x, y, width, height].every((share) => Number.isFinite(share) && share >= 0 && share <= 1)
  // The sums may exceed 1 by a millionth, so that rounding doesn't reject a box that ends at the
  // page's edge. An x of 0.9 with a width of 0.3 gives 1.2 and is rejected.
  const isWhole = isWithin && width > 0 && height > 0 && x + width <= 1.000_001 && y + height <= 1.000_001
  return isWhole ? normalizePdfBoundingBox({ x, y, width, height }) : undefined
}

/** Undefined when any part of the region isn't in the document. */
function readRegion(value: unknown, pageCount: number): PdfRegion | undefined {
  // A region without rects means the page as a whole and is valid.
  const { page, rects = [] } = fieldsOf(value)
  if (!Number.isInteger(page) || (page as number) < 1 || (page as number) > pageCount || !Array.isArray(rects)) {
    return undefined
  }
  const boxes = rects.map(readBox)
  return boxes.includes(undefined) ? undefined : { page: page as number, rects: boxes as PdfBox[] }
}

const partsOf = (locator: unknown): readonly unknown[] => {
  const { regions } = fieldsOf(locator)
  // A locator without a list of regions is itself the only region. An empty list stays empty, and
  // the caller then finds nothing.
  return Array.isArray(regions) ? regions : [locator]
}

/** The places that an answer to a connected application speaks of. Nothing when one isn't in the document. */
export function readPdfLocation(
  { locator, highlights = [] }: { readonly locator: object; readonly highlights?: readonly unknown[] },
  pageCount: number,
): PdfLocation | undefined {
  const own = partsOf(locator).map((part) => readRegion(part, pageCount))
  if (own.length === 0 || own.includes(undefined)) return undefined
  const regions = new Map<number, PdfBox[]>()
  const add = ({ page, rects }: PdfRegion) => regions.set(page, [...(regions.get(page) ?? []), ...rects])
  for (const region of own) add(region!)

  let text: PdfTextPlace | undefined
  for (const highlight of highlights.map(fieldsOf)) {
    // Unlike those of the locator, bad places stay in this list as undefined, so each use below
    // has to check for them.
    const places = highlight.locator ? partsOf(highlight.locator).map((part) => readRegion(part, pageCount)) : []
    if (highlight.type === undefined) places.forEach((place) => place && add(place))
    else if (highlight.type === 'rect') {
      // A rectangle may leave out its page: that of its own locator counts then, or else the first
      // page of the main one.
      const page = highlight.page ?? places[0]?.page ?? own[0]!.page
      const place = readRegion({ page, rects: [highlight] }, pageCount)
      if (place) add(place)
    } else if (highlight.type === 'text' && typeof highlight.text === 'string' && highlight.text && !text) {
      const [place] = places
      // A passage needs exactly one place with exactly one box, since its start counts within that
      // box. The first passage that fits wins.
      if (places.length !== 1 || place?.rects.length !== 1) continue
      const start = Number.isInteger(highlight.start) ? (highlight.start as number) : 0
      text = { pageNumber: place.page, bbox: place.rects[0]!, text: highlight.text, start }
    }
  }
  return { regions: Array.from(regions, ([page, rects]) => ({ page, rects })), ...(text && { text }) }
}
