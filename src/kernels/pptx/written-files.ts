import { KernelFailure } from '@/kernels/frame'
import { changedEntries, createZipEntry, decodeBase64, encodeBase64, OpenXmlPackage, writeZip } from '@/ooxml'
import type {
  PptxDocument,
  PptxFileMutation,
  PptxOperation,
  PptxPackageFiles,
  PptxTransaction,
} from '@/presentation/model'
import type { PlanOptions } from './actions/plan'
import { patchBetween } from './edit/operations'
import { type OpenedPackage, openPresentation } from './open-package'
import { changeFiles } from './package-operations'

/*
 * Connected applications may write files of the package while the deck is being edited. What they write is laid over
 * the package as it would be saved, so that no edit is lost, and the deck is read from there. How that package differs
 * from the opened one stands in the deck itself: it is undone, shared and kept like all else.
 */

/** The opened package with other files in it. */
export function withFiles({ file, deck }: OpenedPackage, files: PptxPackageFiles): OpenedPackage {
  const entries = new Map(file.entries)
  for (const [path, content] of Object.entries(files)) {
    if (content === null) entries.delete(path)
    else entries.set(path, createZipEntry(path, decodeBase64(content), { modified: entries.get(path)?.modified }))
  }
  return openPresentation(writeZip(entries.values()), deck.id)
}

function filesBetween(before: OpenXmlPackage, after: OpenXmlPackage): PptxPackageFiles {
  return Object.fromEntries(
    changedEntries(before.entries, after.entries).map((path) => {
      const entry = after.entries.get(path)
      return [path, entry ? encodeBase64(entry.bytes()) : null]
    }),
  )
}

/** What makes the one deck the other. Slides that say the same are left alone. */
function operationsBetween(before: PptxDocument, after: PptxDocument): PptxOperation[] {
  const { slides: old, ...facts } = before
  const { slides, ...nextFacts } = after
  const ids = new Set(slides.map(({ id }) => id))
  const known = new Map(old.map((slide) => [slide.id, slide]))
  const operations = old.flatMap(({ id }): PptxOperation[] =>
    ids.has(id) ? [] : [{ type: 'removeSlide', slideId: id }],
  )
  const order = old.flatMap(({ id }) => (ids.has(id) ? [id] : []))
  for (const [index, slide] of slides.entries()) {
    const { id: slideId } = slide
    const former = known.get(slideId)
    if (!former) operations.push({ type: 'insertSlide', slideId, slide, index })
    else if (order[index] !== slideId) {
      operations.push({ type: 'moveSlide', slideId, index })
      order.splice(order.indexOf(slideId), 1)
    }
    if (order[index] !== slideId) order.splice(index, 0, slideId)
    const patch = former && patchBetween(former, slide)
    if (patch) operations.push({ type: 'updateSlide', slideId, patch })
  }
  const patch = patchBetween(facts, nextFacts)
  if (patch) operations.push({ type: 'updatePresentation', patch })
  return operations
}

/**
 * The step that writes files into the package. `saved` is the package with all edits so far. What no other program, or
 * only a part of the slides, could be read from afterwards is refused.
 */
export function planFiles(
  opened: OpenedPackage,
  deck: PptxDocument,
  saved: Uint8Array,
  mutations: readonly PptxFileMutation[],
  { id = 'package-files', actorId, timestamp }: PlanOptions = {},
): PptxTransaction {
  const next = openPresentation(changeFiles(new OpenXmlPackage(saved), mutations), deck.id)
  const unread = next.deck.slides.find(({ loadError }) => loadError !== undefined)
  if (unread && !deck.slides.some((slide) => slide.id === unread.id && slide.loadError !== undefined)) {
    throw new KernelFailure('InvalidRequest', `The slide "${unread.id}" could no longer be read: ${unread.loadError}`)
  }
  const packageFiles = filesBetween(opened.file, next.file)
  return {
    id,
    ...(actorId !== undefined && { actorId }),
    ...(timestamp !== undefined && { timestamp }),
    operations: operationsBetween(deck, { ...next.deck, packageFiles }),
  }
}
