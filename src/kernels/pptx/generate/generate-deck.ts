import { openPresentation } from '../open-package'
import type { Steps } from '@/kernels/frame'
import type { PptxDocument, PptxElement, PptxLayout, PptxSlide } from '@/presentation/model'
import { LAYOUT_TYPES } from '../actions/built-in-layouts'
import { roleOf } from '../edit/placeholders'
import { type SavedDeck, saveDeck, type SaveOptions } from '../write/save-deck'
import { blankPackage, type GeneratedProperties } from './blank-package'

/** Places in a package that isn't there lead nowhere. */
function withoutPlace(element: PptxElement): PptxElement {
  const { sourcePath: _, sourceElementId: __, ...rest } = element
  return rest as PptxElement
}

/** Elements that a built-in layout has placed become placeholders of that layout's part. */
function withPlaceholders(
  elements: readonly PptxElement[],
  layouts: readonly PptxLayout[] = [],
): readonly PptxElement[] {
  const name = elements.map(({ tags }) => tags?.slideLayout).find((one) => one !== undefined)
  const layout = name === undefined ? undefined : layouts.find(({ type }) => type === LAYOUT_TYPES[name])
  const places = [...(layout?.elements ?? [])]
  return elements.map((element) => {
    const { slideLayout, role } = element.tags ?? {}
    if (slideLayout !== name || !role || element.placeholder) return element
    const index = places.findIndex(({ placeholder }) => placeholder && roleOf(placeholder.type) === roleOf(role))
    const [place] = index < 0 ? [] : places.splice(index, 1)
    if (!place?.placeholder) return element
    const { hasCustomPrompt: _, ...placeholder } = place.placeholder
    return { ...element, placeholder }
  })
}

function detached(slide: PptxSlide): PptxSlide {
  const { path: _, copyOf: __, notesSlide, ...rest } = slide
  return {
    ...rest,
    elements: slide.elements.map(withoutPlace),
    ...(notesSlide && { notesSlide: { ...notesSlide, elements: notesSlide.elements.map(withoutPlace) } }),
  }
}

/** Writes a deck that has no package of its own: into a new one, with the same result for the same deck. */
export function generateDeck(
  deck: PptxDocument,
  properties: GeneratedProperties,
  options: SaveOptions,
): Steps<SavedDeck> {
  const blank = openPresentation(blankPackage(deck, properties), deck.id)
  const { theme, tableStyles } = blank.deck
  const isBare = !deck.masters?.length
  const next: PptxDocument = {
    ...deck,
    slides: deck.slides.map(detached).map((slide) => ({
      ...slide,
      elements: isBare ? withPlaceholders(slide.elements, blank.deck.layouts) : slide.elements,
    })),
    ...(isBare && { masters: blank.deck.masters!, layouts: blank.deck.layouts! }),
    // The colours are in the package already.
    ...(theme && { theme }),
    ...(tableStyles && { tableStyles }),
  }
  return saveDeck(blank, next, { ...options, isGenerated: true })
}
