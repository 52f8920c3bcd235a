import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'
import { readSourceBytes } from '@/core/host'

export interface BookEntry {
  readonly name: string
  readonly size: number
}

export interface BookManifestItem {
  readonly id: string
  readonly href: string
  readonly mediaType: string
}

export interface BookSpineItem {
  /** Its place in the reading order. */
  readonly index: number
  readonly href: string
  readonly mediaType: string
  /** False for what stands beside the reading order, such as notes. */
  readonly linear: boolean
  /** Its weight in the progress through the book. */
  readonly size: number
}

export interface BookContentsEntry {
  readonly id: string
  readonly label: string
  readonly href?: string
  readonly index?: number
  readonly fragment?: string
  readonly children: readonly BookContentsEntry[]
}

/** What the kernel tells of a book when it opens it. */
export interface BookProjection {
  readonly entries: readonly BookEntry[]
  readonly manifest: readonly BookManifestItem[]
  readonly spine: readonly BookSpineItem[]
  readonly metadata: Readonly<Record<'identifier' | 'title' | 'language' | 'author', string>>
  readonly toc: readonly BookContentsEntry[]
  readonly coverHref?: string
  readonly layout?: string
  readonly direction?: string
  readonly isIncomplete: boolean
}

const cachedBytes = 256 * 1024
const cachedEntries = 128

/** The files of a book. Whoever opens it closes it. */
export class EpubArchive {
  readonly bytes: Uint8Array
  readonly bookProjection: BookProjection
  readonly entries: ReadonlyMap<string, BookEntry>
  private readonly kernel: FormatsKernelDocument
  private readonly folded: ReadonlyMap<string, string>
  /** Texts that were read and have lost something. */
  private readonly damaged = new Set<string>()
  private readonly cache = new Map<string, Uint8Array<ArrayBuffer>>()

  static async from(source: Blob | ArrayBuffer | Uint8Array): Promise<EpubArchive> {
    await loadFormatsKernel()
    return new EpubArchive(await readSourceBytes(source))
  }

  /** The formats kernel must be loaded. */
  constructor(bytes: Uint8Array) {
    this.bytes = bytes
    this.kernel = new FormatsKernelDocument('epub')
    try {
      this.bookProjection = this.kernel.open<BookProjection>(bytes)
    } catch (error) {
      this.kernel.close()
      throw error
    }
    const { entries } = this.bookProjection
    this.entries = new Map(entries.map((entry) => [entry.name, entry]))
    this.folded = new Map(entries.map(({ name }) => [name.toLowerCase(), name]))
  }

  get byteLength(): number {
    return this.bytes.length
  }

  /** The real name of a file, whose letters may differ in case. */
  resolve(path: string): string | undefined {
    return this.entries.has(path) ? path : this.folded.get(path.toLowerCase())
  }

  has(path: string): boolean {
    return this.resolve(path) !== undefined
  }

  size(path: string): number {
    const name = this.resolve(path)
    return (name !== undefined && this.entries.get(name)?.size) || 0
  }

  /** The caller owns the bytes. Fonts come as they are stored unless they are to be made usable. */
  read(path: string, deobfuscate = false): Uint8Array<ArrayBuffer> | undefined {
    const name = this.resolve(path)
    if (name === undefined) return undefined
    const key = `${deobfuscate ? 'decoded' : 'raw'}:${name}`
    const cached = this.cache.get(key)
    if (cached) return cached.slice()
    const { found } = this.kernel.request<{ found: boolean }>({ op: 'resource', path: name, deobfuscate })
    if (!found) return undefined
    const bytes = this.kernel.save()
    if (bytes.length < cachedBytes && this.cache.size < cachedEntries) this.cache.set(key, bytes.slice())
    return bytes
  }

  readText(path: string, deobfuscate = false): string | undefined {
    const read = this.kernel.request<{ text?: string; isDamaged?: boolean }>({ op: 'resourceText', path, deobfuscate })
    if (read.isDamaged) this.damaged.add(path)
    return read.text
  }

  /** Whether a text that was read is only what was left of it. */
  isDamaged(path: string): boolean {
    return this.damaged.has(path)
  }

  close(): void {
    this.cache.clear()
    this.kernel.close()
  }
}
