import { Inflate } from 'fflate'
import { createZipEntry, readZip, writeZip, ZipError, type ZipEntry } from '@/ooxml'
import { KernelFailure } from '../../frame'
import { type OfdElement, parseMarkup } from './markup'

export interface OfdLimits {
  readonly maxSourceBytes: number
  readonly maxExpandedBytes: number
  readonly maxEntries: number
  readonly maxPages: number
  readonly maxObjects: number
  readonly maxSvgBytes: number
}

export const usualLimits: OfdLimits = {
  maxSourceBytes: 64 * 2 ** 20,
  maxExpandedBytes: 512 * 2 ** 20,
  maxEntries: 20_000,
  maxPages: 5_000,
  maxObjects: 2_000_000,
  maxSvgBytes: 32 * 2 ** 20,
}

export function beyondLimit(what: string, limit: number, amount?: number): KernelFailure {
  const found = amount === undefined ? '' : ` This one has ${amount}.`
  return new KernelFailure('LimitExceeded', `An OFD document may have at most ${limit} ${what}.${found}`)
}

/** Enough for what stands before the content of most pages. */
const headBytes = 2048
/** From here on unpacking the beginning alone is quicker. */
const largePage = 2 ** 17
const deflated = 8
const tagEnd = 0x3e

const normalized = (name: string) => name.replace(/^\/+/, '')

/** The files of a document. Those laid over them count only while pages are drawn. */
export class OfdPackage {
  private readonly parsed = new Map<string, OfdElement>()
  private readonly heads = new Map<string, OfdElement | undefined>()
  private readonly overlaid = new Map<string, Uint8Array>()
  private folded: ReadonlyMap<string, string> | undefined
  private changes = 0

  private constructor(private readonly entries: Map<string, ZipEntry>) {}

  static create(): OfdPackage {
    return new OfdPackage(new Map())
  }

  static open(bytes: Uint8Array, limits: OfdLimits): OfdPackage {
    if (bytes.length > limits.maxSourceBytes) throw beyondLimit('bytes', limits.maxSourceBytes, bytes.length)
    try {
      const found = readZip(bytes, {
        isForgiving: true,
        nameEncoding: 'gb18030',
        limits: { entries: limits.maxEntries, totalBytes: limits.maxExpandedBytes },
      })
      return new OfdPackage(new Map([...found].map(([name, entry]) => [normalized(name), entry])))
    } catch (cause) {
      if (!(cause instanceof ZipError)) throw cause
      if (cause.code === 'encrypted') {
        throw new KernelFailure('Encrypted', 'This OFD document is encrypted.', undefined, { cause })
      }
      if (cause.code === 'limit') throw new KernelFailure('LimitExceeded', `${cause.message}.`, undefined, { cause })
      throw new KernelFailure('InvalidPackage', 'The file is not an OFD package.', undefined, { cause })
    }
  }

  /** Changes with every part that is stored, removed or laid over another. */
  get revision(): number {
    return this.changes
  }

  isDirty = false

  /** Parts were lost, and what named the others was put together again. */
  isIncomplete = false

  get paths(): string[] {
    return [...this.entries].filter(([, { isDirectory }]) => !isDirectory).map(([path]) => path)
  }

  has(path: string): boolean {
    return this.overlaid.has(path) || this.resolve(path) !== undefined
  }

  /** Nothing for a part that isn't there, or is too damaged to be unpacked. */
  find(path: string): Uint8Array | undefined {
    const over = this.overlaid.get(path)
    if (over) return over
    const name = this.resolve(path)
    try {
      return name === undefined ? undefined : this.entries.get(name)!.bytes()
    } catch {
      return undefined
    }
  }

  read(path: string): Uint8Array {
    const bytes = this.find(path)
    if (!bytes) throw new KernelFailure('NotFound', `The package has no entry ${path}.`)
    return bytes
  }

  /** The root element of a part that is needed again and again; nothing where there is no readable one. */
  findElement(path: string): OfdElement | undefined {
    const element = this.parsed.get(path) ?? this.readElement(path)
    if (element) this.parsed.set(path, element)
    return element
  }

  /** The same, for pages: all of them would take too much memory. */
  readElement(path: string): OfdElement | undefined {
    const bytes = this.find(path)
    try {
      return bytes && parseMarkup(bytes)
    } catch {
      return undefined
    }
  }

  /** What stands before a page's content. Documents may have thousands of pages, so they aren't unpacked for it. */
  findHead(path: string): OfdElement | undefined {
    if (!this.heads.has(path)) this.heads.set(path, this.readHead(path) ?? this.readElement(path))
    return this.heads.get(path)
  }

  private readHead(path: string): OfdElement | undefined {
    try {
      const start = this.start(path)
      return start && parseMarkup(start.subarray(0, start.lastIndexOf(tagEnd) + 1), 'Content')
    } catch {
      // The content begins later, or the page is damaged.
      return undefined
    }
  }

  private start(path: string): Uint8Array | undefined {
    const name = this.overlaid.has(path) ? undefined : this.resolve(path)
    const entry = name === undefined ? undefined : this.entries.get(name)
    const packed = entry && entry.size > largePage ? entry.pack() : undefined
    if (packed?.method !== deflated) return this.find(path)?.subarray(0, headBytes)
    let start: Uint8Array | undefined
    new Inflate((piece) => (start = piece)).push(packed.chunks[0]!.subarray(0, headBytes))
    return start
  }

  store(path: string, bytes: Uint8Array): void {
    const before = this.entries.get(path)
    const old = before && this.find(path)
    if (old?.length === bytes.length && old.every((byte, index) => byte === bytes[index])) return
    this.entries.set(path, createZipEntry(before?.name ?? path, bytes))
    this.changed()
  }

  /** Puts a part in the place of one that was lost. That is no change of the document. */
  mend(path: string, bytes: Uint8Array): void {
    this.store(path, bytes)
    this.isDirty = false
    this.isIncomplete = true
  }

  remove(path: string): void {
    const name = this.resolve(path)
    if (name === undefined) throw new KernelFailure('NotFound', `The package has no entry ${path}.`)
    this.entries.delete(name)
    this.changed()
  }

  overlay(path: string, bytes: Uint8Array): void {
    this.overlaid.set(path, bytes)
    this.heads.delete(path)
    this.changes++
  }

  dropOverlays(): void {
    if (this.overlaid.size) this.changes++
    for (const path of this.overlaid.keys()) this.heads.delete(path)
    this.overlaid.clear()
  }

  write(): Uint8Array {
    return writeZip(this.entries.values())
  }

  private changed(): void {
    this.isDirty = true
    this.changes++
    this.folded = undefined
    this.parsed.clear()
    this.heads.clear()
  }

  /** Producers don't always take letters' case seriously. */
  private resolve(path: string): string | undefined {
    if (this.entries.get(path)?.isDirectory === false) return path
    this.folded ??= new Map(this.paths.map((name) => [name.toLowerCase(), name]))
    return this.folded.get(path.toLowerCase())
  }
}

/** The part that a reference names, seen from the part in which it stands. */
export function resolvePath(from: string, reference: string): string {
  const isAbsolute = reference.startsWith('/')
  const segments = isAbsolute ? [] : from.split('/').slice(0, -1)
  for (const segment of reference.replaceAll('\\', '/').split('/')) {
    if (segment === '..') {
      if (!segments.length) throw new KernelFailure('InvalidPackage', `The reference ${reference} leaves the package.`)
      segments.pop()
    } else if (segment && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}
