import { type EditorAction, isInheritedProjection, type PptxSlide } from '../../model'
import type { PptxKernelSession } from '../../session'

/** What has texts fit the places that they got on these slides, where the deck wants that. */
export function fittingPlaces(slides: readonly PptxSlide[]): readonly EditorAction[] {
  return slides.flatMap(({ id: slideId, elements }): EditorAction[] => {
    const elementIds = elements.flatMap((element) =>
      element.type === 'text' &&
      element.placeholder &&
      element.autoFit?.type === 'normal' &&
      !isInheritedProjection(element) &&
      element.paragraphs.some(({ runs }) => runs.length > 0)
        ? element.id
        : [],
    )
    return elementIds.length > 0 ? [{ type: 'autoFitTextToBox', slideId, elementIds }] : []
  })
}

/** The actions that give these slides other places, with what has their texts fit those. */
export function withFittedPlaces(
  actions: readonly EditorAction[],
  slideIds: ReadonlySet<string>,
  session: PptxKernelSession,
): readonly EditorAction[] {
  const { slides } = session.planActionsOnDocument(session.peekDocument(), actions).document
  return [...actions, ...fittingPlaces(slides.filter(({ id }) => slideIds.has(id)))]
}
