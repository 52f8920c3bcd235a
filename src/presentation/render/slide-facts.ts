/*
 * Flattens a slide's record into one set of facts for its node. `RenderedSlide.update` empties the
 * node's dataset just before, so that nothing of the former state lingers, and adds error messages
 * afterwards.
 */
import { paragraphText, type PptxSlide } from '../model'
import { setFacts } from './nodes'

/** What others read from a slide's node. */
export function applySlideDataset(node: HTMLElement, slide: PptxSlide, index: number, sourceIndex = index): void {
  const { notes = [], notesSlide, comments, transition, headerFooter, animations } = slide
  // Empty paragraphs are left out of the text but still counted: "A", "" and "B" give "A\nB" and a
  // `notesCount` of 3.
  const notesTexts = notes.map(paragraphText).filter((text) => text !== '')
  // Counts of 0 become undefined, as if the list were missing. The source index is given only
  // where it differs: shown at 2 but 4 in the deck gives 4, 2 and 2 gives undefined.
  setFacts(node, {
    slideIndex: index,
    sourceSlideIndex: sourceIndex === index ? undefined : sourceIndex,
    slideId: slide.id,
    slideName: slide.name,
    slideLoadError: slide.loadError ? true : undefined,
    slidePartMissing: slide.partMissing,
    slideCreationId: slide.creationId,
    layoutPath: slide.layoutPath,
    masterPath: slide.masterPath,
    tags: slide.tags,
    hidden: slide.hidden,
    notesCount: notes.length || undefined,
    notesPlainText: notesTexts.join('\n') || undefined,
    notesSlidePath: notesSlide?.path,
    commentCount: comments?.length || undefined,
    showMasterShapes: slide.showMasterShapes,
    headerFooter,
    transitionType: transition?.type,
    transitionSpeed: transition?.speed,
    transitionDurationMs: transition?.durationMs,
    transitionDirection: transition?.direction,
    advanceOnClick: transition?.advanceOnClick,
    advanceAfterMs: transition?.advanceAfterMs,
    animationCount: animations?.length || undefined,
  })
}
