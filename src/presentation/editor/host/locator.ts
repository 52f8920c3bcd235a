import type { PptxDeckSelection, PptxDocument, PptxElement } from '../../model'
import { findText } from '../../session'
import type { DeckSelection } from '../deck-selection'

/** A place in a presentation, as connected applications name it. */
export interface DeckLocator {
  readonly slideId?: string
  /** An element, by its id here or in the file. */
  readonly shapeId?: string
  /** Of a table, from 0. */
  readonly cell?: { readonly row: number; readonly column: number }
}

export interface LocatorHighlight {
  readonly locator?: DeckLocator
  /** The place itself unless given. */
  readonly type?: 'element' | 'text'
  readonly ids?: readonly string[]
  readonly text?: string
  readonly matchCase?: boolean
  /** Which of the places where the text stands, from 0. */
  readonly occurrence?: number
}

/** What to select so that people see the place; nothing when the presentation has no such slide. */
export function locatorSelection(
  deck: PptxDocument,
  locator: DeckLocator,
  highlights: readonly LocatorHighlight[] = [],
): PptxDeckSelection | undefined {
  const slideOf = (id: string | undefined) =>
    id === undefined ? undefined : deck.slides.find((one) => one.id === id || one.sourceId === id)
  const slide = slideOf(locator.slideId)
  if (!slide) return undefined
  const elementOf = (id: string | undefined): PptxElement | undefined =>
    id === undefined ? undefined : slide.elements.find((one) => one.id === id || one.sourceElementId === id)
  const found = highlights.flatMap((highlight): readonly (string | undefined)[] => {
    const { locator: place, type, ids = [], text, matchCase = false, occurrence = 0 } = highlight
    if (place && slideOf(place.slideId) !== slide) return []
    if (type === 'element') return ids.map((id) => elementOf(id)?.id)
    if (type !== 'text') return [elementOf(place?.shapeId)?.id]
    if (!text) return []
    const shape = elementOf(place?.shapeId)
    const hits = findText({ ...deck, slides: [slide] }, text, { matchCase })
    return [hits.filter((hit) => !shape || hit.elementId === shape.id)[occurrence]?.elementId]
  })
  const wanted = highlights.length > 0 ? found : [elementOf(locator.shapeId)?.id]
  const elementIds = [...new Set(wanted.filter((id) => id !== undefined))]
  const [only, another] = elementIds
  const isTable = only !== undefined && !another && elementOf(only)?.type === 'table'
  const { cell } = locator
  return {
    slideId: slide.id,
    elementIds,
    ...(cell &&
      isTable &&
      highlights.length === 0 && {
        tableCellSelection: {
          elementId: only,
          anchorRow: cell.row,
          anchorColumn: cell.column,
          focusRow: cell.row,
          focusColumn: cell.column,
        },
      }),
  }
}

/** Selects the place; false when there is none. */
export function showLocator(
  deck: PptxDocument | undefined,
  selection: DeckSelection,
  locator: DeckLocator,
  highlights?: readonly LocatorHighlight[],
): boolean {
  const found = deck && locatorSelection(deck, locator, highlights)
  if (!found?.slideId) return false
  if (found.slideId !== selection.slide.value?.id) selection.selectSlide(found.slideId)
  const { tableCellSelection: cell } = found
  if (cell) selection.selectCells(cell.elementId, cell.anchorRow, cell.anchorColumn)
  else selection.select(found.elementIds, { single: true })
  return true
}
