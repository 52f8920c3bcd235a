/*
 * Tells what a write did to a deck by comparing its state before with its state after.
 * presentationScopeDigests flattens a deck into one map from ids to digests, and receiptOf takes
 * such a map of either side: an id on one side alone was created or deleted, one on both with
 * different digests was affected. Records that both sides share are shortened or left out first,
 * so that digests are mainly taken of what changed.
 */
import { aiManifestDigest, type AiWriteReceipt } from '@/core/ai'
import type { PptxDocument } from '../model'

/** What stands in a deck by its id, each with a digest that changes when it changes. */
export function presentationScopeDigests(deck: PptxDocument): ReadonlyMap<string, string> {
  const { id, slideSize, slideShow, customShows } = deck
  const digests = new Map([[`deck:${id}:slideSize`, aiManifestDigest(slideSize)]])
  for (const [name, value] of Object.entries({
    theme: deck.theme,
    sections: deck.sections,
    view: deck.view,
    metadata: deck.properties,
    slideShow: slideShow || customShows?.length ? { slideShow, customShows } : undefined,
  })) {
    if (value !== undefined) digests.set(`deck:${id}:${name}`, aiManifestDigest(value))
  }
  for (const master of deck.masters ?? []) digests.set(`master:${master.id}`, aiManifestDigest(master))
  for (const layout of deck.layouts ?? []) digests.set(`layout:${layout.id}`, aiManifestDigest(layout))
  for (const [position, slide] of deck.slides.entries()) {
    const { elements, comments = [], animations = [], ...own } = slide
    // A slide counts its elements by id only, so a new text tells the element and not the slide,
    // while adding or removing one tells the slide too. The position is included, so a slide that
    // moves is affected.
    digests.set(slide.id, aiManifestDigest({ ...own, position, elements: elements.map((element) => element.id) }))
    for (const entity of [...elements, ...comments, ...animations]) {
      if (entity.id !== undefined) digests.set(entity.id, aiManifestDigest(entity))
    }
  }
  return digests
}

/**
 * What commands created, touched and removed. Slides that are the same records are compared no further. Only a command
 * that came alone can be told what it did.
 */
export function receiptOf(
  before: PptxDocument,
  after: PptxDocument,
  revision: number,
  commands: readonly { readonly type: string }[],
): AiWriteReceipt {
  // Both sides must be shortened alike: a slide that is the same record at the same index becomes
  // the same stub in both, and its digests agree.
  const changed = (one: PptxDocument, other: PptxDocument): PptxDocument => ({
    ...one,
    slides: one.slides.map((slide, index) =>
      other.slides[index] === slide ? ({ id: slide.id, elements: [] } as unknown as typeof slide) : slide,
    ),
    masters: one.masters === other.masters ? [] : (one.masters ?? []),
    layouts: one.layouts === other.layouts ? [] : (one.layouts ?? []),
  })
  const old = presentationScopeDigests(changed(before, after))
  const next = presentationScopeDigests(changed(after, before))
  const createdIds = [...next.keys()].filter((id) => !old.has(id))
  const deletedIds = [...old.keys()].filter((id) => !next.has(id))
  const affectedIds = [...next].filter(([id, digest]) => old.has(id) && old.get(id) !== digest).map(([id]) => id)
  const count = createdIds.length + deletedIds.length + affectedIds.length
  const isNothing = count === 0
  const [{ type } = { type: '' }] = commands
  return {
    revision,
    noop: isNothing,
    ...(createdIds.length > 0 && { createdIds }),
    ...(affectedIds.length > 0 && { affectedIds }),
    ...(deletedIds.length > 0 && { deletedIds }),
    ...(commands.length === 1 && !isNothing && { effects: [{ commandIndex: 0, type, count }] }),
  }
}
