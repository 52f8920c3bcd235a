import { CONTENT_TYPES_NAMESPACE_URI, RELATIONSHIPS_NAMESPACE_URI } from '../xml/namespaces'
import { CompoundFileReader } from '../compound/reader'
import { isCompoundFile } from '../compound/format'
import { withCustomaryPrefixes } from '../xml/customary-prefixes'
import { decodeXmlBytes, withoutOtherEncoding } from '../xml/encoding'
import { XmlScanner } from '../xml/scanner'
import type { ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import { readZip, type ZipReadOptions } from '../zip/reader'
import { opcPartKeyLenient, relationshipPartPathForSourcePart, resolveInternalRelationshipTarget } from './part-paths'
import { mendPart } from './readable-part'
import { relationshipKind } from './relationship-types'

/** A relationship as readers need it. */
export interface PackageRelationship {
  readonly id: string
  readonly type: string
  /** The last word of the type, such as "worksheet", which both dialects of the standard share. */
  readonly kind: string
  /** As written. */
  readonly target: string
  readonly isExternal: boolean
  /** The part that is meant, as the package lists it; undefined for an external or missing target. */
  readonly partPath?: string
}

/**
 * An office package opened for reading. Parts are found in any letter case, with escapes or backslashes, as office
 * programs find them, and stay packed until they are asked for.
 */
export class OpenXmlPackage {
  /** By name, in the order of the archive. `writeZip` takes them as they are. */
  readonly entries: ReadonlyMap<string, ZipEntry>
  private readonly byKey = new Map<string, ZipEntry>()
  private readonly relationshipLists = new Map<string | null, readonly PackageRelationship[]>()
  private contentTypeLists?: ContentTypeLists

  /**
   * The bytes must not change while the package is in use. Fails with a `ZipError` for what is no office package. An
   * archive that was read already may be given by its entries.
   */
  constructor(archive: Uint8Array | ReadonlyMap<string, ZipEntry>, options?: ZipReadOptions) {
    this.entries = archive instanceof Uint8Array ? openPackageArchive(archive, options) : archive
    for (const entry of this.entries.values()) {
      if (!entry.isDirectory) this.byKey.set(keyOf(entry.name), entry)
    }
  }

  get(path: string): ZipEntry | undefined {
    return this.entries.get(path) ?? this.byKey.get(keyOf(path))
  }

  /**
   * A part's text in whatever encoding it is stored; undefined when there is no such part. Parts of text documents come
   * under the customary prefixes.
   */
  load(path: string): string | undefined {
    const entry = this.get(path)
    return entry && withCustomaryPrefixes(withoutOtherEncoding(decodeXmlBytes(entry.bytes())))
  }

  /** The relationships of a part, or of the package itself: none when it has no relationships part. */
  loadRelationships(source: string | null): readonly PackageRelationship[] {
    let list = this.relationshipLists.get(source)
    if (!list) {
      const entry = this.get(relationshipPartPathForSourcePart(source))
      list = entry ? this.readRelationships(source, entry) : []
      this.relationshipLists.set(source, list)
    }
    return list
  }

  /** The first part that a source is tied to by relationships of this kind, such as "officeDocument". */
  relatedPart(source: string | null, kind: string): string | undefined {
    return this.loadRelationships(source).find((one) => one.kind === kind && one.partPath !== undefined)?.partPath
  }

  /** The part that the document begins with; diagrams name theirs in their own way. */
  get mainPart(): string | undefined {
    return this.relatedPart(null, 'officeDocument') ?? this.relatedPart(null, 'document')
  }

  /** Empty when the package doesn't say. */
  contentType(path: string): string {
    const { overrides, defaults } = (this.contentTypeLists ??= this.readContentTypes())
    const name = this.get(path)?.name ?? path
    return overrides.get(keyOf(name)) ?? defaults.get(/[^./]*$/.exec(name)![0].toLowerCase()) ?? ''
  }

  private readRelationships(source: string | null, entry: ZipEntry): PackageRelationship[] {
    const list: PackageRelationship[] = []
    for (const xml of elementsOf(entry, RELATIONSHIPS_NAMESPACE_URI, 'Relationship')) {
      const type = xml.attribute('Type') ?? ''
      const target = xml.attribute('Target') ?? ''
      const isExternal = xml.attribute('TargetMode') === 'External'
      const partPath = isExternal ? undefined : this.resolveTarget(source, target)
      list.push({ id: xml.attribute('Id') ?? '', type, kind: relationshipKind(type), target, isExternal, partPath })
    }
    return list
  }

  private resolveTarget(source: string | null, target: string): string | undefined {
    try {
      return this.get(resolveInternalRelationshipTarget(source, target))?.name
    } catch {
      // A target outside the package is a missing one.
      return undefined
    }
  }

  private readContentTypes(): ContentTypeLists {
    const overrides = new Map<string, string>()
    const defaults = new Map<string, string>()
    const entry = this.get('[Content_Types].xml')
    if (!entry) return { overrides, defaults }
    for (const xml of elementsOf(entry, CONTENT_TYPES_NAMESPACE_URI, 'Default', 'Override')) {
      const contentType = xml.attribute('ContentType') ?? ''
      if (xml.name === 'Default') defaults.set((xml.attribute('Extension') ?? '').toLowerCase(), contentType)
      else overrides.set(keyOf(xml.attribute('PartName') ?? ''), contentType)
    }
    return { overrides, defaults }
  }
}

interface ContentTypeLists {
  readonly overrides: ReadonlyMap<string, string>
  readonly defaults: ReadonlyMap<string, string>
}

/** Steps through the elements of these names; the scanner stands at their start. Of a damaged list the rest still counts. */
function* elementsOf(entry: ZipEntry, namespace: string, ...names: readonly string[]): Generator<XmlScanner, void> {
  const scan = function* (source: Iterable<Uint8Array> | string) {
    const xml = new XmlScanner(source, { prefixes: { [namespace]: '' } })
    while (xml.next()) if (xml.kind === 'start' && xml.namespace === namespace && names.includes(xml.name)) yield xml
  }
  let done = 0
  try {
    for (const xml of scan(entry.pieces())) {
      yield xml
      done++
    }
  } catch (cause) {
    const mended = mendPart(entry)
    if (mended === undefined) throw new ZipError('damaged', `"${entry.name}" is damaged`, { cause })
    for (const xml of scan(mended)) if (done-- <= 0) yield xml
  }
}

/** Some programs store names with a leading slash. */
function keyOf(name: string): string {
  return opcPartKeyLenient(name).replace(/^\/+/, '')
}

/** Opens the archive of an office package, and says so where the file is an encrypted or older document instead. */
export function openPackageArchive(bytes: Uint8Array, options?: ZipReadOptions): Map<string, ZipEntry> {
  if (!isCompoundFile(bytes)) return readZip(bytes, options)
  if (CompoundFileReader.open(bytes).exists('EncryptedPackage')) {
    throw new ZipError('encrypted', 'The document is protected by a password')
  }
  throw new ZipError('foreign', 'The document is in an older binary format')
}
