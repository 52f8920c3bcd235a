/*
 * Builds a new PDF out of chosen pages of an open one. It checks the lock, the permission and the
 * page numbers first, then opens the same bytes a second time, so that the caller's own source
 * isn't the one being rewritten. The pages are arranged there, a fresh catalog is made from a
 * fixed list of entries, and the result is written out. The trailer has to name the new catalog
 * before the structure step, whose fallback stores a catalog under that same reference.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  arrangePages,
  assertAllowed,
  dropSignatures,
  leaveStructure,
  noteChange,
  PdfDict,
  type PdfValue,
  writeWhole,
} from '@/kernels/pdf-core'
import { PdfSource } from './source'

/** What a page keeps; threads and private data stay behind. */
const pageKeys = [
  'Type',
  'Resources',
  'MediaBox',
  'CropBox',
  'BleedBox',
  'TrimBox',
  'ArtBox',
  'Rotate',
  'Contents',
  'Group',
  'Annots',
  'UserUnit',
  'Tabs',
  'StructParents',
  'Trans',
  'Dur',
  'BoxColorInfo',
  'LastModified',
  'Metadata',
]
/**
 * An entry that isn't listed here reaches the new file only if arrangePages returns it.
 */
const catalogKeys = [
  'Type',
  'Version',
  'Extensions',
  'ViewerPreferences',
  'PageLayout',
  'Lang',
  'MarkInfo',
  'StructTreeRoot',
  'Metadata',
  'OCProperties',
  'OutputIntents',
]

/** A new file of some pages, in the order given. */
export function extractPages(source: PdfSource, numbers: readonly number[], now: number): Uint8Array<ArrayBuffer> {
  source.assertUnlocked()
  assertAllowed(source.file, 'extracting pages')
  // Numbers count from 1, so 0, 1.5 or one past the last page finds no page and is refused, as is
  // an empty list.
  if (!Array.isArray(numbers) || !numbers.length || !numbers.every((number) => source.pages[number - 1])) {
    throw new KernelFailure('InvalidArgument', `Choose pages from 1 to ${source.pageCount}.`, { path: 'pages' })
  }
  const changed = new PdfSource(source.file.bytes, source.password, source.characterMaps)
  const { file, pages } = changed
  const { Dests, ...arranged } = arrangePages(file, pages, numbers, pageKeys)
  const catalog = new PdfDict()
  for (const key of catalogKeys) if (file.catalog.has(key)) catalog.entries.set(key, file.catalog.raw(key))
  const own: Record<string, PdfValue> = { ...arranged, Names: Dests && PdfDict.of({ Dests }) }
  const root = file.add(catalog.copy(own))
  file.trailer.entries.set('Root', root)
  // Screen readers still know what the pages show.
  if (!leaveStructure(file)) file.set(root, file.catalog.copy({ StructTreeRoot: null, MarkInfo: null }))
  dropSignatures(file)
  noteChange(file, now)
  return writeWhole(file, now)
}
