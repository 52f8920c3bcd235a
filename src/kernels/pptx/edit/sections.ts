import type { PptxDocument, PptxSection } from '@/presentation/model'
import type { DeckEdit } from './deck-edit'

/** The sections in which a new slide stands with the one before it. */
export function sectionsWith(
  deck: PptxDocument,
  slideIds: readonly string[],
  index: number,
): readonly PptxSection[] | undefined {
  const { sections } = deck
  if (!sections?.length) return sections
  const before = deck.slides[index - 1]?.id
  const at = Math.max(0, before === undefined ? 0 : sections.findIndex((one) => one.slideIds.includes(before)))
  const section = sections[at]!
  const place = before === undefined ? 0 : section.slideIds.indexOf(before) + 1
  return sections.with(at, { ...section, slideIds: section.slideIds.toSpliced(place, 0, ...slideIds) })
}

/** Sections that cover all slides in their order, whatever happened to the slides. */
export function coveringSections(deck: PptxDocument, sections: readonly PptxSection[]): readonly PptxSection[] {
  if (sections.length === 0) return sections
  const owner = new Map(sections.flatMap((section, index) => section.slideIds.map((id) => [id, index] as const)))
  const lists: string[][] = sections.map(() => [])
  let last = 0
  for (const { id } of deck.slides) {
    last = owner.get(id) ?? last
    lists[last]!.push(id)
  }
  return sections.map((section, index) => {
    const slideIds = lists[index]!
    const isSame =
      slideIds.length === section.slideIds.length && slideIds.every((id, at) => id === section.slideIds[at])
    return isSame ? section : { ...section, slideIds }
  })
}

/** Removes a slide from the deck's lists. Links to it lead nowhere in the file, unless it is pasted again. */
export function removeSlide(edit: DeckEdit, slideId: string): void {
  edit.run({ type: 'removeSlide', slideId })
  const { sections, customShows } = edit.deck
  const without = <T extends { readonly slideIds: readonly string[] }>(list: readonly T[]) =>
    list.map((one) =>
      one.slideIds.includes(slideId) ? { ...one, slideIds: one.slideIds.filter((id) => id !== slideId) } : one,
    )
  if (sections?.some(({ slideIds }) => slideIds.includes(slideId))) edit.updateDeck({ sections: without(sections) })
  if (customShows?.some(({ slideIds }) => slideIds.includes(slideId))) {
    const shows = without(customShows).map((show) => {
      const { slideRelIds: _, ...rest } = show
      return rest
    })
    edit.updateDeck({ customShows: shows })
  }
}
