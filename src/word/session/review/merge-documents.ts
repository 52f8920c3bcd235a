import { applyMergeResolution, detectMergeConflicts, type MergeChoice, type ThreeWayMerge } from '@/word/compare'
import { OpenXmlPackage } from '@/ooxml'
import { isEqual } from '@/schema'
import { paragraphsOf, paragraphText, throwIfAborted, type WordDocument, WordEditorError } from '@/word/model'
import { type AuxiliaryOptions, type AuxiliarySource, withAuxiliarySession } from '../insertion/auxiliary-document'
import { CarriedMedia } from '../insertion/carried-media'
import type { ExecuteCommand } from '../insertion/document-insertion'
import type { CompactWordSession } from '../kernel/compact-session'
import { compileCompactWordKernel } from '../kernel/kernel-module'
import { changedBlockIds, WordModelSession } from '../kernel/model-session'
import type { MediaLibrary } from '../media/media-library'
import { pictureToPng } from '../media/picture-preview'
import { type PictureReference, PictureSources } from '../media/picture-sources'
import type { WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import { bringIn } from './bring-in'
import { settledDocument } from './compare-documents'

export interface PreparedMerge extends Pick<ThreeWayMerge, 'conflicts' | 'takenCount'> {
  /** The other copy. */
  readonly remote: WordDocument
  /** Where a page finds the other copy's pictures, until `release`. */
  pictureUrl(picture: PictureReference, partPath?: string): string | undefined
  /** Tells when a picture has its address that had none yet. */
  onPicture(listener: () => void): void
  release(): void
  /** Makes it one step of the open document, which must not have changed since. Nothing when there is nothing to do. */
  apply(choices: ReadonlyMap<string, MergeChoice>): WordTransaction | undefined
}

const OPERATION = 'DOCX merge'
let merges = 0

/**
 * Finds out how another copy of the document goes together with it. `base` is what both copies began with. Pending changes
 * of the copy count as accepted.
 */
export async function prepareMerge(
  state: EditingState,
  library: MediaLibrary,
  execute: ExecuteCommand,
  copy: AuxiliarySource,
  base: AuxiliarySource | WordDocument,
  options: AuxiliaryOptions = {},
): Promise<PreparedMerge> {
  const { document: current } = state
  const assertCurrent = library.guard()
  requireKernel(state, 'merging documents')
  const other = await withAuxiliarySession(copy, options, (session, readable) => {
    const media = new CarriedMedia(session, () => library.newId())
    const document = settledOf(session)
    const sections = media.sections(document.sections)
    return { ...media.carry({ ...document, sections }), file: new OpenXmlPackage(readable) }
  })
  const started = isDocument(base) ? await settledCopy(base) : await withAuxiliarySession(base, options, settledOf)
  throwIfAborted(options.signal, OPERATION)
  assertCurrent()
  const settled = settledDocument(requireKernel(state, 'merging documents'))
  // Pending changes join these with the next paragraph: to take over another text would decide them.
  const textOf = new Map(paragraphsOf(current).map((paragraph) => [paragraph.id, paragraphText(paragraph)]))
  const joined = paragraphsOf(settled).filter((paragraph) => textOf.get(paragraph.id) !== paragraphText(paragraph))
  const merge = detectMergeConflicts(started, settled, other.document, new Set(joined.map(({ id }) => id)))
  let onReady = () => {}
  const pictures = new PictureSources({
    package: () => other.file,
    asset: (id) => other.assets.find((asset) => asset.id === id),
    fetchAsset() {},
    preview: pictureToPng,
    onReady: () => onReady(),
  })
  return {
    remote: other.document,
    pictureUrl: (picture, partPath) => pictures.url(picture, partPath),
    onPicture: (listener) => (onReady = listener),
    release: () => pictures.clear(),
    conflicts: merge.conflicts,
    takenCount: merge.takenCount,
    apply(choices) {
      if (state.document !== current) {
        throw new WordEditorError('RevisionConflict', 'The document changed while it was being merged.')
      }
      const name = `word-merge-${Date.now().toString(36)}-${++merges}`
      let number = 0
      const merged = applyMergeResolution(started, current, other.document, merge, choices, () => `${name}-${++number}`)
      const isSame =
        changedBlockIds(current, merged).length === 0 &&
        (['comments', 'sections', 'footnotes', 'endnotes'] as const).every((key) => isEqual(merged[key], current[key]))
      if (isSame) return undefined
      return bringIn(merged, current, library, other.assets, execute)
    },
  }
}

const settledOf = (session: CompactWordSession) => settledDocument(new WordModelSession(session))

/** The document as it would be with all its pending changes accepted, in a kernel of its own. */
async function settledCopy(document: WordDocument): Promise<WordDocument> {
  if (document.revisions.length === 0) return document
  const { session } = await WordModelSession.create(await compileCompactWordKernel(), document)
  try {
    return settledOf(session)
  } finally {
    session.close()
  }
}

const isDocument = (source: AuxiliarySource | WordDocument): source is WordDocument =>
  typeof source === 'object' && 'blocks' in source
