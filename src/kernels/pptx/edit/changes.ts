import type { PptxChanges, PptxDocument } from '@/presentation/model'

type Fields = Readonly<Record<string, unknown>>

/** What a client that knows the one deck needs to have the other. */
export function changesBetween(before: PptxDocument, after: PptxDocument): PptxChanges {
  const set: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(after)) {
    if (field !== 'slides' && value !== (before as unknown as Fields)[field]) set[field] = value
  }
  const removed = Object.keys(before).filter((field) => (after as unknown as Fields)[field] === undefined)
  const known = new Set(before.slides)
  return {
    ...(Object.keys(set).length > 0 && { set }),
    ...(removed.length > 0 && { removed }),
    ...(after.slides !== before.slides && {
      slideIds: after.slides.map(({ id }) => id),
      slides: after.slides.filter((slide) => !known.has(slide)),
    }),
  }
}

/** The whole deck, for a client that may have lost its way. */
export function wholeDeck({ slides, ...set }: PptxDocument): PptxChanges {
  return { set, slideIds: slides.map(({ id }) => id), slides }
}
