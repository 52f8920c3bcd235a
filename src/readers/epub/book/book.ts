/*
 * Opens an EPUB archive, or takes one that is already open, and adds lookups by path to what the
 * kernel told of the book. Reads go on to the archive, so the book works only until that is
 * closed.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { EpubArchive, type BookManifestItem, type BookProjection } from './archive'
import { mediaTypeOfPath } from './paths'

export interface EpubBook extends Omit<BookProjection, 'manifest'> {
  readonly archive: EpubArchive
  readonly manifest: ReadonlyMap<string, BookManifestItem>
  read(path: string): Uint8Array<ArrayBuffer> | undefined
  readText(path: string): string | undefined
  mediaType(path: string): string
  /** Place in the reading order of the chapter at that path; -1 when it has none. */
  spineIndex(path: string): number
}

export interface LoadBookOptions {
  readonly signal?: AbortSignal
}

export async function loadEpubBook(
  source: EpubArchive | Blob | ArrayBuffer | Uint8Array,
  { signal }: LoadBookOptions = {},
): Promise<EpubBook> {
  throwIfEditorTaskAborted(signal)
  const archive = source instanceof EpubArchive ? source : await EpubArchive.from(source)
  // An abort during opening must close the archive made here, or nobody could. One passed in stays
  // open, as it belongs to the caller.
  if (signal?.aborted && archive !== source) archive.close()
  throwIfEditorTaskAborted(signal)
  const projection = withoutNulls(archive.bookProjection)
  const items = new Map(projection.manifest.map((item) => [item.href, item]))
  const chapters = new Map(projection.spine.map(({ href, index }) => [href, index]))
  return {
    ...projection,
    archive,
    manifest: new Map(projection.manifest.map((item) => [item.id, item])),
    read: (path) => archive.read(path, true),
    readText: (path) => archive.readText(path, true),
    // Lookups go by the archive's own spelling of a name, since paths in books may differ in case.
    mediaType: (path) => items.get(archive.resolve(path) ?? path)?.mediaType ?? mediaTypeOfPath(path),
    spineIndex: (path) => chapters.get(archive.resolve(path) ?? path) ?? -1,
  }
}

/**
 * Drops members that are null at every depth, so optional fields are absent instead. Nulls inside
 * arrays stay, which keeps positions.
 */
function withoutNulls<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(withoutNulls) as Value
  if (typeof value !== 'object' || value === null) return value
  const kept = Object.entries(value).filter(([, member]) => member !== null)
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutNulls(member)])) as Value
}
