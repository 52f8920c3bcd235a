/*
 * Turns the model of a deck into the plain record that rendering works from. Slides get the
 * background that takes effect, their own or the inherited one, while layouts and masters get just
 * their own. The list of slide references and the relationships come from the reader instead of
 * the model. Nothing is cached, so renderAnswer builds a new snapshot at every call and hands over
 * the model beside it.
 */
import type {
  PptxBackground,
  PptxDocument,
  PptxEffectiveBackground,
  PptxFill,
  PptxRenderAnswer,
  PptxRenderSnapshot,
  PptxSnapshotPart,
} from '@/presentation/model'
import type { DeckReader } from './read/deck'
import { childOf, childrenNamed } from './xml/element'

/**
 * A key is left out, not set to undefined, when there is nothing for it.
 */
const backgroundOf = (fill: PptxFill | undefined, background: string | undefined): PptxEffectiveBackground => ({
  ...(background !== undefined && { background }),
  ...(fill?.gradient && { backgroundGradient: fill.gradient }),
  ...(fill?.image && { backgroundImage: fill.image }),
  ...(fill && { backgroundFill: fill }),
})

const ownBackground = ({ background, backgroundFill }: PptxBackground) => backgroundOf(backgroundFill, background)

/** What the slide renderer walks. Slides have no elements here: those of the model count. */
export function createSnapshot(model: PptxDocument, reader: DeckReader): PptxRenderSnapshot {
  const { presentation, file } = reader
  // Keyed by path, or by id for a part without one. A model without such parts gives an empty
  // record.
  const byPath = (parts: PptxDocument['layouts'] | PptxDocument['masters']): Record<string, PptxSnapshotPart> =>
    Object.fromEntries((parts ?? []).map((part) => [part.path ?? part.id, { ...part, ...ownBackground(part) }]))
  return {
    slides: model.slides.map((slide) => {
      // The fill alone decides, for fill and colour together, so an own colour is never paired
      // with an inherited fill.
      const isOwn = slide.backgroundFill !== undefined
      const fill = isOwn ? slide.backgroundFill : slide.inheritedBackgroundFill
      // The slide's own background has to go too: when the inherited one counts, it could
      // otherwise remain beside it.
      const { elements: _, backgroundFill: __, background: ___, ...rest } = slide
      return {
        ...rest,
        ...backgroundOf(fill, isOwn ? slide.background : slide.inheritedBackground),
      } as PptxRenderSnapshot['slides'][number]
    }),
    slideSize: model.slideSize,
    layouts: byPath(model.layouts),
    masters: byPath(model.masters),
    notesMasters: byPath(model.notesMasters),
    handoutMasters: byPath(model.handoutMasters),
    slideRefs: childrenNamed(childOf(presentation.root, 'p:sldIdLst'), 'p:sldId').map(({ attributes }) => ({
      relId: attributes['r:id'] ?? '',
    })),
    ...(model.sections && { sections: model.sections }),
    ...(model.customShows && { customShows: model.customShows }),
    ...(model.commentAuthors && { commentAuthors: model.commentAuthors }),
    ...(model.properties && { properties: model.properties }),
    rels: file.loadRelationships(null).map(({ type, target, partPath }) => ({ type, target: partPath ?? target })),
  }
}

/** Shapes that repeat are the same objects already, so that nothing has to be sent by reference. */
export const renderAnswer = (model: PptxDocument, reader: DeckReader): PptxRenderAnswer => ({
  snapshot: createSnapshot(model, reader),
  model,
  previewShapes: [],
  previewGeometry: [],
})
