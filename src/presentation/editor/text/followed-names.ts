import type { PptxDocument } from '../../model'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from './text-editing'
import type { DeckTextPlace, DeckTexts } from './typed-texts'

interface Followers {
  readonly selection: DeckSelection
  readonly text: Pick<TextEditing, 'relocate'>
  readonly typedTexts: Pick<DeckTexts, 'relocate'>
}

interface Named {
  readonly id: string
}

/** The one that stands for another after all were read anew: the same name, else the same place among as many. */
function nowOf<One extends Named>(id: string, before: readonly Named[], after: readonly One[]): One | undefined {
  const isRenamed = before.length === after.length && !before.every((one) => after.some((other) => other.id === one.id))
  return isRenamed ? after[before.findIndex((one) => one.id === id)] : after.find((one) => one.id === id)
}

/**
 * The deck was read anew from its package, where slides and elements have the names that files give them: a person goes on
 * with the text and the selection that they had. Gives what has to be called once that has happened.
 */
export function followNames(before: PptxDocument, { selection, text, typedTexts }: Followers) {
  const { slideId: shown, elementIds } = selection.record.value
  return (after: PptxDocument): void => {
    const slideNow = (slideId: string) => nowOf(slideId, before.slides, after.slides)
    const elementNow = (slideId: string, elementId: string) => {
      const elements = before.slides.find(({ id }) => id === slideId)?.elements ?? []
      return nowOf(elementId, elements, slideNow(slideId)?.elements ?? [])
    }
    function placeNow<Place extends DeckTextPlace>(place: Place): Place | undefined {
      const slide = slideNow(place.slideId)
      const element = 'elementId' in place ? elementNow(place.slideId, place.elementId) : undefined
      if (!slide || ('elementId' in place && !element)) return undefined
      return { ...place, slideId: slide.id, ...(element && { elementId: element.id }) }
    }
    const slide = shown === undefined ? undefined : slideNow(shown)
    if (slide && shown !== undefined) {
      const chosen = elementIds.flatMap((id) => elementNow(shown, id)?.id ?? [])
      if (slide.id !== selection.record.value.slideId) selection.selectSlide(slide.id)
      if (chosen.join() !== selection.elementIds.value.join()) selection.select(chosen, { single: true })
    }
    typedTexts.relocate(placeNow)
    text.relocate(placeNow)
  }
}
