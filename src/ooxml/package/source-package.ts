/*
 * Holds an opened package as a map of archive entries and replaces entries as parts are edited.
 * Single edits and prepared transactions both end in `put` or `remove`, which swap or delete
 * entries and leave the original map alone. What has changed is worked out on demand by comparing
 * the two maps, and `save` uses that to choose between the original bytes and a newly written
 * archive. The revision lets a transaction prepared earlier find out that the workspace has moved
 * on since.
 */
import type { PreparedSourceChange, SourceMutationFootprint } from '../transaction/footprint'
import type { MutationScopes, SourceWorkspace } from '../transaction/overlay'
import { decodeXmlBytes, encodeXmlTextLike } from '../xml/encoding'
import { createZipEntry, type ZipEntry } from '../zip/entry'
import { writeZip, writeZipChunks } from '../zip/writer'
import { openPackageArchive } from './open-package'
import { normalizePackagePartPath } from './part-paths'

export interface PackageSaveOptions {
  readonly type?: 'bytes' | 'blob'
  /** Of the blob; "application/zip" by default. */
  readonly mimeType?: string
}

/**
 * The same lists as in `MutationScopes`, but with properties that can be assigned and arrays that
 * can grow: `remove` replaces lists and a commit pushes to them.
 */
type ScopeLists = { -readonly [K in keyof MutationScopes]: MutationScopes[K][number][] }

/**
 * An opened office package through which all edits go. It remembers what changed: saved unchanged it gives the bytes
 * that it came from, and otherwise every part that nobody wrote is copied as it was packed. Paths may begin with "/".
 */
export class SourcePreservingPackage implements SourceWorkspace {
  private readonly originalBytes: Uint8Array
  /**
   * Its own map with the same entry objects as `entries`, so comparing by identity finds no change
   * until an entry is replaced.
   */
  private readonly originalEntries: ReadonlyMap<string, ZipEntry>
  /** A part has changed when its entry is another one than at first. */
  private readonly entries: Map<string, ZipEntry>
  /**
   * Counts edits, not differences: it only goes up, even when an edit undoes an earlier one.
   */
  private revision = 0
  private readonly scopes: ScopeLists = {
    xmlScopes: [],
    relationshipScopes: [],
    contentTypeScopes: [],
    partScopes: [],
    allocationScopes: [],
    referenceCheckScopes: [],
  }

  /** Takes the bytes over: nobody may change them from now on. */
  constructor(bytes: Uint8Array) {
    this.originalBytes = bytes
    this.entries = openPackageArchive(bytes)
    // The map must be copied; if both fields held the same map, edits would alter the original too
    // and no change would ever show.
    this.originalEntries = new Map(this.entries)
  }

  /** Opens a copy of the input. */
  static async load(input: Uint8Array | ArrayBuffer | Blob): Promise<SourcePreservingPackage> {
    return new SourcePreservingPackage(await copySourcePackageInputBytes(input))
  }

  /**
   * Looks at the net result: a part that was added and removed again is no change, while a part
   * rewritten with equal bytes is one.
   */
  hasChanges(): boolean {
    const { changedParts, removedParts } = this.getMutationSummary()
    return changedParts.length + removedParts.length > 0
  }

  hasPart(path: string): boolean {
    return this.findPart(normalizePackagePartPath(path)) !== undefined
  }

  /** Names as stored, in ascending order. */
  listParts(): string[] {
    // Sorted by UTF-16 code units, so "[Content_Types].xml" comes before "word/document.xml".
    // Saving follows the order of the map instead.
    return partNames(this.entries).sort()
  }

  readText(path: string): string {
    return decodeXmlBytes(this.requirePart(path).bytes())
  }

  readBytes(path: string): Uint8Array {
    // The caller gets an array of its own, so writing into it can't alter the stored part.
    return this.requirePart(path).bytes().slice()
  }

  /** Rewrites a part's text in the part's own encoding. False when the text stays as it is: then nothing changes. */
  mutateText(path: string, transform: (text: string) => string): boolean {
    const part = this.requirePart(path)
    const bytes = part.bytes()
    const text = decodeXmlBytes(bytes)
    const changed = transform(text)
    // Returning before `put` keeps the entry object, and with it the packed data and the unchanged
    // state.
    if (changed === text) return false
    // The old bytes serve as the model for the encoding, so they are read before the entry is
    // replaced.
    this.put(part.name, encodeXmlTextLike(changed, bytes))
    this.revision++
    return true
  }

  /** Writes a part as UTF-8. */
  writeText(path: string, text: string): void {
    // Unlike `mutateText`, this ignores the encoding that the part had and writes no byte order
    // mark of its own.
    this.writeBytes(path, new TextEncoder().encode(text))
  }

  writeBytes(path: string, bytes: Uint8Array): void {
    // Copied, so the caller may reuse its array. No comparison is made: writing equal bytes still
    // counts as a change and raises the revision.
    this.put(normalizePackagePartPath(path), bytes.slice())
    this.revision++
  }

  /** Removing a part that isn't there changes nothing. */
  removePart(path: string): void {
    const partPath = normalizePackagePartPath(path)
    // Folders aren't found either, so their entries stay.
    if (!this.findPart(partPath)) return
    this.remove(partPath)
    this.revision++
  }

  /**
   * Added parts are among the changed ones, because their original entry is undefined and so
   * differs from the present one.
   */
  getMutationSummary(): { readonly changedParts: string[]; readonly removedParts: string[] } {
    return {
      changedParts: this.listParts().filter((name) => this.entries.get(name) !== this.originalEntries.get(name)),
      removedParts: partNames(this.originalEntries)
        .filter((name) => !this.entries.has(name))
        .sort(),
    }
  }

  getMutationFootprint(): SourceMutationFootprint {
    const { changedParts, removedParts } = this.getMutationSummary()
    const written = new Set(changedParts)
    const touched = new Set([...changedParts, ...removedParts])
    // Scopes are kept only where they still fit the net change: XML, relationship and content type
    // scopes need a part that is written, part scopes one that is written or removed. A part added
    // by one commit and removed by another is in neither list, so its scopes fall out. Allocation
    // and reference check scopes pass unfiltered. The clone keeps callers from reaching the
    // recorded lists.
    return structuredClone({
      addedParts: changedParts.filter((name) => !this.originalEntries.has(name)),
      modifiedParts: changedParts.filter((name) => this.originalEntries.has(name)),
      removedParts,
      ...this.scopes,
      xmlScopes: this.scopes.xmlScopes.filter(({ partPath }) => written.has(partPath)),
      relationshipScopes: this.scopes.relationshipScopes.filter(({ partPath }) => written.has(partPath)),
      contentTypeScopes: this.scopes.contentTypeScopes.filter(({ partPath }) => written.has(partPath)),
      partScopes: this.scopes.partScopes.filter(({ partPath }) => touched.has(partPath)),
    })
  }

  getMutationRevision(): number {
    return this.revision
  }

  commitPreparedTransaction(
    expectedRevision: number,
    changes: readonly PreparedSourceChange[],
    footprint: SourceMutationFootprint,
  ): void {
    // The caller passes the revision that its changes were prepared against; any edit counted
    // since then makes them stale.
    if (expectedRevision !== this.revision) {
      throw new Error('OOXML source workspace changed after mutation preflight')
    }
    // Paths are normalized and the footprint is cloned before the first change, so that an error
    // in either leaves the workspace as it was.
    const paths = changes.map(({ partPath }) => normalizePackagePartPath(partPath))
    const added = structuredClone(footprint)
    // Null content removes the part, whereas an empty array is truthy and writes an empty part.
    // This must come before the scopes are recorded, because `remove` would throw away the scopes
    // that this transaction brings for a removed part.
    changes.forEach(({ content }, i) => (content ? this.put(paths[i]!, content.slice()) : this.remove(paths[i]!)))
    this.scopes.xmlScopes.push(...added.xmlScopes)
    this.scopes.relationshipScopes.push(...added.relationshipScopes)
    this.scopes.contentTypeScopes.push(...added.contentTypeScopes)
    this.scopes.partScopes.push(...added.partScopes)
    this.scopes.allocationScopes.push(...added.allocationScopes)
    this.scopes.referenceCheckScopes.push(...added.referenceCheckScopes)
    // One step for the whole transaction, however many parts it changes.
    if (changes.length) this.revision++
  }

  save(options?: PackageSaveOptions & { readonly type?: 'bytes' }): Uint8Array<ArrayBuffer>
  save(options: PackageSaveOptions & { readonly type: 'blob' }): Blob
  save({ type = 'bytes', mimeType = 'application/zip' }: PackageSaveOptions = {}): Uint8Array | Blob {
    const isChanged = this.hasChanges()
    // A copy, as the caller could otherwise alter the bytes that later unchanged saves give out.
    // Saving resets neither the changes nor the revision.
    if (type === 'bytes') return isChanged ? writeZip(this.entries.values()) : this.originalBytes.slice()
    // No copy is needed here, since a `Blob` takes its own copy of the bytes.
    const chunks = isChanged ? writeZipChunks(this.entries.values()) : [this.originalBytes]
    return new Blob(chunks as Uint8Array<ArrayBuffer>[], { type: mimeType })
  }

  /**
   * Expects a normalized name and treats a folder as absent.
   */
  private findPart(name: string): ZipEntry | undefined {
    const entry = this.entries.get(name)
    return entry?.isDirectory ? undefined : entry
  }

  private requirePart(path: string): ZipEntry {
    const name = normalizePackagePartPath(path)
    const entry = this.findPart(name)
    if (!entry) throw new Error(`OOXML package part does not exist: ${name}`)
    return entry
  }

  /** A rewritten part keeps its date. */
  private put(name: string, bytes: Uint8Array): void {
    // Setting a key that exists keeps its place in the map, and so in the saved archive. After a
    // removal both place and date are lost: the part goes to the end, without a date passed on.
    this.entries.set(name, createZipEntry(name, bytes, { modified: this.entries.get(name)?.modified }))
  }

  private remove(name: string): void {
    this.entries.delete(name)
    const { scopes } = this
    // Scopes go with the part; otherwise they would show up again in the footprint if the part
    // were written anew. Allocation and reference check scopes are left as they are.
    scopes.xmlScopes = scopes.xmlScopes.filter(({ partPath }) => partPath !== name)
    scopes.relationshipScopes = scopes.relationshipScopes.filter(({ partPath }) => partPath !== name)
    scopes.contentTypeScopes = scopes.contentTypeScopes.filter(({ partPath }) => partPath !== name)
    scopes.partScopes = scopes.partScopes.filter(({ partPath }) => partPath !== name)
  }
}

export async function copySourcePackageInputBytes(
  input: Uint8Array | ArrayBuffer | Blob,
): Promise<Uint8Array<ArrayBuffer>> {
  if (input instanceof Blob) return new Uint8Array(await input.arrayBuffer())
  // A `Uint8Array` is copied by its content, which may be just a section of its buffer. A bare
  // `ArrayBuffer` must be sliced first, because an array made from it would be a view on the
  // caller's memory.
  return input instanceof Uint8Array ? new Uint8Array(input) : new Uint8Array(input.slice(0))
}

function partNames(entries: ReadonlyMap<string, ZipEntry>): string[] {
  return [...entries.values()].filter((entry) => !entry.isDirectory).map(({ name }) => name)
}
