/*
 * Reads a second document, whether a package or a web page, in a kernel session that lives only as
 * long as the reading. The source is turned into bytes and held to a size limit while the kernel
 * module compiles; then a session is opened, a package by way of the mending helper and a page by
 * HTML conversion. A callback works on the open session, which is closed however that ends.
 */
import { type DownloadOptions, downloadToBlob, openWithMending } from '@/ooxml'
import { createBlankDocument, throwIfAborted, type WordDocument, WordEditorError } from '@/word/model'
import { CompactWordSession, errorOf } from '../kernel/compact-session'
import { compileCompactWordKernel } from '../kernel/kernel-module'

/** Another document: its file, or where that can be fetched. */
export type AuxiliarySource = Blob | Uint8Array | ArrayBuffer | string

export interface AuxiliaryOptions extends Pick<DownloadOptions, 'onProgress' | 'signal'> {
  readonly documentName?: string
  readonly maxFileSizeBytes?: number
  /** A web page is to come into another text, and to look like that. */
  readonly isPart?: boolean
}

const MIB = 2 ** 20
const USUAL_LIMIT = 200 * MIB
const OPERATION = 'DOCX auxiliary import'

async function bytesOf(source: AuxiliarySource, options: AuxiliaryOptions): Promise<Uint8Array> {
  const { maxFileSizeBytes: limit = USUAL_LIMIT, signal, onProgress } = options
  const download = { ...(signal && { signal }), ...(onProgress && { onProgress }) }
  const file = typeof source === 'string' ? await downloadToBlob(source, download) : source
  // A Blob tells its size without being read, so one over the limit is refused before its bytes
  // are copied. A file of exactly the limit passes.
  const size = file instanceof Blob ? file.size : file.byteLength
  if (size > limit) {
    throw new WordEditorError('LimitExceeded', `DOCX files are limited to ${Math.round(limit / MIB)} MB.`)
  }
  return file instanceof Blob ? new Uint8Array(await file.arrayBuffer()) : new Uint8Array(file)
}

/**
 * Judged by the Blob's type alone, and by its beginning, since a charset may follow. Bytes,
 * buffers and addresses count as packages.
 */
export const isHtml = (source: AuxiliarySource) => source instanceof Blob && source.type.startsWith('text/html')

/** Reads another document in a kernel instance of its own, which is closed afterwards. `read` gets its bytes as they were mended. */
export async function withAuxiliarySession<Result>(
  source: AuxiliarySource,
  options: AuxiliaryOptions,
  read: (session: CompactWordSession, readable: Uint8Array) => Result | Promise<Result>,
): Promise<Result> {
  const { signal, documentName, isPart = false } = options
  throwIfAborted(signal, OPERATION)
  const [bytes, module] = await Promise.all([bytesOf(source, options), compileCompactWordKernel()])
  throwIfAborted(signal, OPERATION)
  const openSession = async (open: (session: CompactWordSession) => void) => {
    const session = await CompactWordSession.create(module)
    try {
      throwIfAborted(signal, OPERATION)
      open(session)
      return session
    } catch (error) {
      // The caller never gets a session that failed to open, so it has to be closed here.
      session.close()
      throw error
    }
  }
  // Follows each attempt to open a package; for a page it stays the bytes as they came.
  let readable = bytes
  const openBytes = (mended: Uint8Array) => {
    readable = mended
    return openSession((session) => session.open(mended, documentName === undefined ? {} : { documentName }))
  }
  const session = isHtml(source)
    ? await openSession((one) => openHtml(one, new TextDecoder().decode(bytes), isPart))
    : (await openWithMending(bytes, openBytes)).opened
  try {
    // The await keeps the session open until an asynchronous `read` is done; returning the bare
    // promise would close it first.
    return await read(session, readable)
  } finally {
    session.close()
  }
}

/** A page becomes a document as an embedded chunk of HTML does. */
function openHtml(session: CompactWordSession, html: string, isPart: boolean): void {
  const chunk = { id: 'word-html-chunk', type: 'opaque', textFallback: '', altChunk: { html, isPart } } as const
  session.request<'openModelPackage'>({
    op: 'openModelPackage',
    model: { ...createBlankDocument(''), blocks: [chunk] },
  })
  const { receipt } = session.request<'execute'>({
    op: 'execute',
    commands: [{ type: 'altChunk.convert', blockId: chunk.id }],
    intents: [{ tracked: false }],
  })
  // A refused command does not make `request` throw, as its error stands in the receipt.
  if (receipt.error) throw errorOf(receipt.error)
}

/** A package's document. */
export const readAuxiliaryDocument = (source: AuxiliarySource, options: AuxiliaryOptions = {}): Promise<WordDocument> =>
  withAuxiliarySession(source, options, (session) => session.document)
