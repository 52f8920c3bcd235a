import { createZipEntry, type ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import { readZipByHeaders } from '../zip/reader'
import { writeZip } from '../zip/writer'
import { OpenXmlPackage, openPackageArchive } from './open-package'
import { forgetLostEntries } from './lost-entries'
import { beginListAnew, findLostPages, listLostContents, missingList } from './lost-contents'
import { replaceLostLayouts, replaceLostMaster } from './lost-layouts'
import { lostLinks } from './lost-links'
import { lostTypes } from './lost-types'
import { PackageEditor } from './package-editor'
import { sourcePartPathForRelationshipPart } from './part-paths'
import { rightlyNamed } from './wrong-names'
import { canUnpack, hasSoundDeclaration, isSoundPart, mendPart, readableBytes, unpacking } from './readable-part'

export interface MendedPackage {
  readonly bytes: Uint8Array<ArrayBuffer>
  /** Parts of which something was lost; "/" where the package itself was cut off. */
  readonly parts: readonly string[]
}

const ROOT_LINKS = '_rels/.rels'
const TYPES = '[Content_Types].xml'
const SLICE_MS = 12

const isXml = (name: string) => /\.(?:xml|rels)$/i.test(name)

/** Of a picture or film that is cut off the beginning can be shown. */
const withReadableBytes = (entry: ZipEntry) =>
  createZipEntry(entry.name, readableBytes(entry), { modified: entry.modified })

/**
 * Puts the readable content of damaged parts in their place, and leaves out those that hold none or are missing. Sound
 * parts stay as they are packed. Nothing when no part is damaged.
 */
export function mendPackage(bytes: Uint8Array): MendedPackage | undefined {
  const { entries, isWhole, parts } = readableEntries(bytes)
  let lost: readonly string[] = []
  let byHeaders: ReadonlyMap<string, ZipEntry> | undefined
  /** What only the archive's list is wrong about. */
  const wholeEntry = (name: string) => {
    const entry = (byHeaders ??= entriesByHeaders(bytes)).get(name)
    return entry && canUnpack(entry) ? entry : undefined
  }
  for (const [name, listed] of entries) {
    if (listed.isDirectory) continue
    const entry = (isWhole && !canUnpack(listed) && wholeEntry(name)) || listed
    if (entry !== listed) {
      entries.set(name, entry)
      parts.push(name)
    }
    if (!isXml(name)) {
      if (canUnpack(entry)) continue
      parts.push(name)
      entries.set(name, withReadableBytes(entry))
      continue
    }
    if (isSoundPart(entry)) continue
    parts.push(name)
    const text = mendPart(entry)
    if (text === undefined) lost = [...lost, name]
    // What was left out is written as an empty part first, so that it can be found and removed.
    entries.set(name, createZipEntry(name, new TextEncoder().encode(text ?? ''), { modified: entry.modified }))
  }
  // Of a damaged list that doesn't know the main part, nothing is to be believed.
  if (parts.includes(TYPES) && !knowsMainPart(new OpenXmlPackage(entries))) entries.delete(TYPES)
  const list = missingList(new OpenXmlPackage(entries), lost)
  if (list) {
    entries.set(list.path, createZipEntry(list.path, new TextEncoder().encode(list.text)))
    parts.push(list.path)
  }
  lost = lost.filter((name) => name !== TYPES && name !== list?.path)
  const untyped = new OpenXmlPackage(entries)
  if (!untyped.get(TYPES)) {
    entries.set(TYPES, createZipEntry(TYPES, new TextEncoder().encode(lostTypes(untyped))))
    parts.push(TYPES)
  }
  const file = new OpenXmlPackage(entries)
  const editor = new PackageEditor(file, undefined)
  for (const name of lost) {
    if (beginListAnew(editor, name)) continue
    for (const list of editor.paths(/\.rels$/i)) {
      const source = sourcePartPathForRelationshipPart(list) || null
      for (const [id, part] of editor.relationshipsOf(source)) if (part === name) editor.unrelate(source, id)
    }
    editor.remove(name)
  }
  const main = parts.includes(ROOT_LINKS) || file.mainPart === undefined ? mainPartByType(file) : undefined
  if (main && file.mainPart !== main[1]) {
    // What a wrong letter leads to isn't where the document begins.
    for (const { id, kind } of editor.relationships(null))
      if (kind === main[0].split('/').pop()) editor.unrelate(null, id)
    editor.relate(null, ...main)
    parts.push(ROOT_LINKS)
  }
  const found = new OpenXmlPackage(editor.finish())
  const links = lostLinks(found)
  if (links) {
    editor.write(links.path, links.text)
    parts.push(links.path)
  }
  if (found.mainPart !== undefined) {
    if (replaceLostMaster(editor, found.mainPart)) parts.push(found.mainPart)
    const pages = findLostPages(editor, found.mainPart)
    if (pages !== undefined) parts.push(pages)
  }
  listLostContents(editor, found, parts)
  const missing = forgetMissingParts(editor)
  parts.push(...(isWhole ? missing : ['/']))
  if (parts.length === 0) return undefined
  replaceLostLayouts(editor)
  forgetLostEntries(editor)
  return { bytes: editor.finish() as Uint8Array<ArrayBuffer>, parts: [...new Set(parts)] }
}

/** All entries that can be found, also where the list of them is broken or cut off; `parts` had a wrong name there. */
function readableEntries(bytes: Uint8Array) {
  try {
    const entries = new Map(openPackageArchive(bytes))
    const named = rightlyNamed(bytes, entries)
    return { entries: named?.entries ?? entries, isWhole: true, parts: named?.names ?? [] }
  } catch (error) {
    if (!(error instanceof ZipError) || error.code !== 'damaged') throw error
    return { entries: new Map(openPackageArchive(bytes, { isForgiving: true })), isWhole: false, parts: [] as string[] }
  }
}

function entriesByHeaders(bytes: Uint8Array): ReadonlyMap<string, ZipEntry> {
  try {
    return readZipByHeaders(bytes)
  } catch (error) {
    if (error instanceof ZipError) return new Map()
    throw error
  }
}

/** Nothing may lead to parts that are missing: other programs would refuse the package. Gives their paths. */
function forgetMissingParts(editor: PackageEditor): readonly string[] {
  const missing: string[] = []
  for (const list of editor.paths(/\.rels$/i)) {
    const source = sourcePartPathForRelationshipPart(list) ?? null
    if (source !== null && !editor.has(source)) {
      editor.remove(source)
      continue
    }
    for (const { id, isExternal, partPath, target } of editor.relationships(source)) {
      if (isExternal || partPath !== undefined) continue
      missing.push(target)
      editor.unrelate(source, id)
    }
  }
  const types = editor.text(TYPES) ?? ''
  for (const [, path] of types.matchAll(/\sPartName\s*=\s*["']\/([^"']*)["']/g))
    if (!editor.has(path!)) editor.remove(path!)
  return missing
}

const MAIN_TYPE = /^application\/vnd\.(?:openxmlformats-officedocument\.|ms-)(?:[a-z]+\.)+main\+xml$/i
const knowsMainPart = (file: OpenXmlPackage): boolean =>
  [...file.entries.keys()].some((path) => MAIN_TYPE.test(file.contentType(path)))

/** What the package should begin with, where its relationships don't tell. */
function mainPartByType(file: OpenXmlPackage): [kind: string, path: string] | undefined {
  for (const path of file.entries.keys()) {
    const type = file.contentType(path)
    if (!/[./]main\+xml$/.test(type)) continue
    return [
      type.includes('visio') ? 'http://schemas.microsoft.com/visio/2010/relationships/document' : 'officeDocument',
      path,
    ]
  }
  return undefined
}

/** Parts that may be very long. Those who read them look at each letter themselves. */
const LONG = /(?:^|\/)(?:sharedStrings|pivotCacheRecords\d*|sheet\d*)\.xml$/i
/** Only others read these, and have put there what they like. */
const isForOthers = (name: string) => /^customXml\//i.test(name)

/**
 * Looks at what no reader fails without: pictures, films, themes, comments and the like. Nobody would hear of the
 * damage, and it would be saved again. What can be read of damaged media takes their place.
 */
async function mendUnmissed(bytes: Uint8Array): Promise<MendedPackage> {
  const parts: string[] = []
  const letOthersRun = pauses()
  try {
    const entries = new Map(openPackageArchive(bytes))
    if (rightlyNamed(bytes, entries)) return mendPackage(bytes)!
    for (const [name, entry] of entries) {
      if (entry.isDirectory) continue
      if (isXml(name)) {
        const isSound = LONG.test(name) || (isForOthers(name) && canUnpack(entry)) ? hasSoundDeclaration : isSoundPart
        if (!isSound(entry)) return mendPackage(bytes) ?? { bytes: bytes as Uint8Array<ArrayBuffer>, parts: [] }
        await letOthersRun()
        continue
      }
      const reading = unpacking(entry)
      let state = reading.next()
      for (; !state.done; state = reading.next()) await letOthersRun()
      if (state.value) continue
      parts.push(name)
      entries.set(name, withReadableBytes(entry))
    }
    if (parts.length > 0) return { bytes: writeZip(entries.values()), parts }
  } catch (error) {
    // Whoever opens it says what is wrong.
    if (!(error instanceof ZipError)) throw error
  }
  return { bytes: bytes as Uint8Array<ArrayBuffer>, parts: [] }
}

/** Long films are read in slices of some milliseconds, and the page lives on between them. */
function pauses(): () => Promise<void> | undefined {
  let end = performance.now() + SLICE_MS
  return () => {
    if (performance.now() < end) return undefined
    return new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => {
        port1.close()
        end = performance.now() + SLICE_MS
        resolve()
      }
      port2.postMessage(undefined)
    })
  }
}

/**
 * Opens a package, and where a damaged part stands in the way, once more with what can be read of its parts. The first
 * failure counts when there is nothing to mend, or when mending doesn't help.
 *
 * `lacksContent` is for readers that leave out damaged parts themselves: more may be read of a mended file. What was
 * opened in vain goes to `close`.
 */
export async function openWithMending<T>(
  bytes: Uint8Array,
  open: (bytes: Uint8Array) => T | Promise<T>,
  options: MendingOptions<T> = {},
): Promise<OpenedPackage<T>> {
  const unmissed = await mendUnmissed(bytes)
  const { opened, mendedParts } = await openMended(unmissed.bytes, open, options)
  return { opened, mendedParts: [...unmissed.parts, ...mendedParts] }
}

interface MendingOptions<T> {
  lacksContent?(opened: T): boolean
  close?(opened: T): void
}

interface OpenedPackage<T> {
  readonly opened: T
  readonly mendedParts: readonly string[]
}

async function openMended<T>(
  bytes: Uint8Array,
  open: (bytes: Uint8Array) => T | Promise<T>,
  { lacksContent, close }: MendingOptions<T>,
): Promise<OpenedPackage<T>> {
  let first: T
  try {
    const loss = lossOf(bytes)
    if (loss) throw loss
    first = await open(bytes)
    if (!lacksContent?.(first)) return { opened: first, mendedParts: [] }
  } catch (error) {
    const mended = mendAfter(error, bytes)
    try {
      return { opened: await open(mended.bytes), mendedParts: mended.parts }
    } catch {
      throw error
    }
  }
  const mended = tryMending(bytes)
  if (!mended) return { opened: first, mendedParts: [] }
  try {
    const opened = await open(mended.bytes)
    close?.(first)
    return { opened, mendedParts: mended.parts }
  } catch (error) {
    if ((error as Error).name !== 'AbortError') return { opened: first, mendedParts: [] }
    close?.(first)
    throw error
  }
}

/** The part that a document begins with is missing, so there is nothing to show. */
class MainPartMissing extends Error {
  readonly code = 'mainPartMissing'
  readonly details: { readonly part: string }

  constructor(part: string) {
    super(`The document has lost its content: "${part}" is missing.`)
    this.details = { part }
  }
}

/** Parts without which much would open, but empty or without its looks. */
const SHOWN =
  /^(?:styles|numbering|header|footer|footnotes|endnotes|comments|theme|sharedStrings|worksheet|slideMaster|slideLayout|masters|pages?|image|chart)$/

/** What a package has lost that readers don't miss, but people do. */
function lossOf(bytes: Uint8Array): Error | undefined {
  try {
    const file = new OpenXmlPackage(bytes)
    const types = file.get(TYPES)
    if (!types || !isSoundPart(types)) return new ZipError('damaged', 'The document has lost the list of its types')
    const main = file.loadRelationships(null).find(({ kind }) => kind === 'officeDocument' || kind === 'document')
    if (!main) return new ZipError('damaged', 'The document has lost its beginning')
    if (main.partPath === undefined) return new MainPartMissing(main.target.replace(/^\//, ''))
    if (lostLinks(file)) return new ZipError('damaged', 'The document has lost the way to its parts')
    const lists = [...file.entries.keys()].filter((name) => /\.rels$/i.test(name))
    const lost = lists
      .flatMap((list) => file.loadRelationships(sourcePartPathForRelationshipPart(list) ?? null))
      .find(({ kind, isExternal, partPath }) => SHOWN.test(kind) && !isExternal && partPath === undefined)
    return lost && new ZipError('damaged', `The document has lost "${lost.target}"`)
  } catch {
    // Whoever opens it says what is wrong.
    return undefined
  }
}

/** The mended package, where a damaged part may have been the reason of a failure. Otherwise that failure is thrown. */
export function mendAfter(error: unknown, bytes: Uint8Array): MendedPackage {
  const mended = isBeyondMending(error) ? undefined : tryMending(bytes)
  if (!mended) throw error
  return mended
}

function tryMending(bytes: Uint8Array): MendedPackage | undefined {
  try {
    return mendPackage(bytes)
  } catch (error) {
    if (error instanceof ZipError) return undefined
    throw error
  }
}

/** Files that are locked, too large or something else aren't damaged. */
function isBeyondMending(error: unknown): boolean {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof ZipError && cause.code !== 'damaged') return true
    const { name, code } = cause as Error & { readonly code?: unknown }
    if (name === 'AbortError' || /Limit|Encrypted|Aborted/.test(String(code))) return true
  }
  return false
}
