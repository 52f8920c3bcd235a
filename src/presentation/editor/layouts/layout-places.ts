import type { PptxElement, PptxLayout, PptxLayoutPlaceholder } from '../../model'

/** The kinds of places that people add to layouts. */
export const PLACE_KINDS = ['body', 'title', 'pic', 'tbl', 'chart', 'media', 'ftr', 'dt', 'sldNum'] as const
export type PlaceKind = (typeof PLACE_KINDS)[number]

/** A place as the layout has it now, with the text that asks people to fill it. */
export interface LayoutPlace extends PptxLayoutPlaceholder {
  readonly elementId: string
}

const promptOf = (element: PptxElement) =>
  element.type === 'text' && element.placeholder?.hasCustomPrompt
    ? element.paragraphs.map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n')
    : undefined

export const layoutPlaces = ({ elements }: PptxLayout): readonly LayoutPlace[] =>
  elements.flatMap((element) => {
    const { id, placeholder, name, x, y, width, height } = element
    if (!placeholder) return []
    const prompt = promptOf(element)
    return [
      {
        elementId: id,
        phType: placeholder.type,
        ...(placeholder.idx !== undefined && { idx: placeholder.idx }),
        ...(name !== undefined && { name }),
        x,
        y,
        width,
        height,
        ...(prompt !== undefined && { prompt }),
      },
    ]
  })

/** What an edit of the layout sends for its places. */
export const placeRecords = (places: readonly LayoutPlace[]): PptxLayoutPlaceholder[] =>
  places.map((place) => {
    const { elementId: _, ...record } = place
    return record
  })

/** A place of its own in the middle of the slide. Slides find their texts again by its number. */
export function newPlace(
  places: readonly LayoutPlace[],
  phType: PlaceKind,
  name: string,
  slide: { readonly width: number; readonly height: number },
): LayoutPlace {
  const idx = Math.max(9, ...places.map((place) => place.idx ?? 0)) + 1
  const width = Math.max(96, slide.width - 192)
  const height = Math.max(72, slide.height - 192)
  return { elementId: '', phType, idx, name, x: 96, y: 96, width, height }
}
