import { readableBytes, readZip, ZipError, type ZipEntry } from '@/ooxml'
import { decodeLeniently, decodeText } from '@/text/encodings'
import { KernelFailure } from '../../frame'
import type { FormatDocument } from '../format'
import { readHiding, revealFont, type Hiding } from './encryption'
import { readBook, type BookRecord } from './package-document'
import type { BookFiles } from './book-files'

export interface BookConfiguration {
  readonly maxSourceBytes?: number
  readonly maxExpandedBytes?: number
  readonly maxEntries?: number
}

interface ResourceRequest {
  readonly path: string
  readonly deobfuscate?: boolean
}

const usual = { maxSourceBytes: 512 * 2 ** 20, maxExpandedBytes: 2 ** 31, maxEntries: 20_000 }

/** A book that is read: what it holds, and its files one by one. */
export function epubFormat(configuration: BookConfiguration): FormatDocument {
  const limits = { ...usual, ...configuration }
  let entries: ReadonlyMap<string, ZipEntry> = new Map()
  let folded: ReadonlyMap<string, string> = new Map()
  let hiding: ReadonlyMap<string, Hiding> = new Map()
  let book: BookRecord | undefined

  const resolve = (path: string) => (entries.has(path) ? path : folded.get(path.toLowerCase()))
  const find = (path: string): ZipEntry | undefined => {
    const name = resolve(path)
    return name === undefined || hiding.get(name) === 'locked' ? undefined : entries.get(name)
  }
  const read = ({ path, deobfuscate }: ResourceRequest): Uint8Array | undefined => {
    const entry = find(path)
    if (!entry) return undefined
    const hidden = hiding.get(resolve(path)!)
    let bytes: Uint8Array
    try {
      bytes = entry.bytes()
    } catch {
      // One damaged file doesn't take the others with it.
      return undefined
    }
    return hidden && hidden !== 'locked' && deobfuscate
      ? revealFont(bytes, hidden, book?.metadata.identifier ?? '')
      : bytes
  }
  const readText = (request: ResourceRequest): string | undefined => {
    const bytes = read(request)
    return bytes && decodeMarkup(bytes)
  }

  const document: FormatDocument = {
    open(bytes) {
      if (bytes.length > limits.maxSourceBytes) {
        throw new KernelFailure('LimitExceeded', `A book may have at most ${limits.maxSourceBytes} bytes.`)
      }
      entries = readEntries(bytes, limits)
      folded = new Map([...entries.keys()].map((name) => [name.toLowerCase(), name]))
      hiding = readHiding(readText({ path: 'META-INF/encryption.xml' }))
      const files: BookFiles = {
        names: [...entries.keys()],
        resolve,
        text: (path) => readText({ path }),
        size: (name) => entries.get(name)?.size ?? 0,
      }
      book = readBook(files)
      if (book.spine.some(({ href }) => hiding.get(href) === 'locked')) {
        throw new KernelFailure('Encrypted', "This book is protected against copying and can't be opened here.")
      }
      return { entries: [...entries.values()].map(({ name, size }) => ({ name, size })), ...book }
    },
    requests: {
      resource(request: ResourceRequest) {
        const { path } = request
        // Of a damaged picture the beginning can be shown.
        const entry = /\.(?:jpe?g|png|gif|webp)$/i.test(path) ? find(path) : undefined
        document.prepared = read(request) ?? (entry && readableBytes(entry))
        return { found: !!document.prepared }
      },
      resourceText(request: ResourceRequest) {
        const text = readText(request)
        if (text !== undefined) return { text }
        const entry = find(request.path)
        return entry ? { text: readableMarkup(entry), isDamaged: true } : {}
      },
    },
  }
  return document
}

function readEntries(bytes: Uint8Array, { maxExpandedBytes, maxEntries }: Required<BookConfiguration>) {
  try {
    const limits = { entries: maxEntries, totalBytes: maxExpandedBytes }
    const found = readZip(bytes, { isForgiving: true, nameEncoding: 'gb18030', limits })
    return new Map(
      [...found.values()]
        .filter(({ isDirectory }) => !isDirectory)
        .map((entry) => [entry.name.replace(/^\/+/, ''), entry]),
    )
  } catch (cause) {
    if (!(cause instanceof ZipError)) throw cause
    const codes = { encrypted: 'Encrypted', limit: 'LimitExceeded' } as const
    const code = cause.code in codes ? codes[cause.code as keyof typeof codes] : 'InvalidPackage'
    throw new KernelFailure(code, `The file is not a readable EPUB book: ${cause.message}.`, undefined, { cause })
  }
}

const BROKEN_TAG = /<(?!\/?[\w:.-]+(?:\s+[\w:.-]+(?:\s*=\s*(?:"[^"<]*"|'[^'<]*'))?)*\s*\/?>|!|\?)/

/** What can be read of a damaged text. Where bytes were lost, all that follows only looks like one. */
function readableMarkup(entry: ZipEntry): string {
  const bytes = readableBytes(entry)
  const text = decodeMarkup(bytes)
  const end = bytes.length === entry.size ? -1 : text.search(BROKEN_TAG)
  return end < 0 ? text : text.slice(0, end)
}

/** By its byte order mark, else by what it says of itself, else by its content. */
function decodeMarkup(bytes: Uint8Array): string {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 1024))
  const named = /<\?xml[^>]*\bencoding\s*=\s*["']([\w.:-]+)|<meta[^>]*\bcharset\s*=\s*["']?([\w.:-]+)/i.exec(start)
  const label = named?.[1] ?? named?.[2]
  const isMarked = (bytes[0] === 0xef && bytes[1] === 0xbb) || (bytes[0]! >= 0xfe && bytes[1]! >= 0xfe)
  if (label && !isMarked && !/^utf-?8$/i.test(label)) {
    try {
      return new TextDecoder(label).decode(bytes)
    } catch {
      // An encoding that nobody knows.
    }
  }
  try {
    return decodeText(bytes).text
  } catch {
    // A stray byte doesn't take the chapter with it.
    return decodeLeniently(bytes, 'utf-8')
  }
}
