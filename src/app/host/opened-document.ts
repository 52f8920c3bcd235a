import { type DocumentSourceRef, nativeHost, readSlices } from '@/core/host'
import { AppFailure } from '../failure'

const sources = new WeakMap<Blob, DocumentSourceRef>()

/** The device file behind a file that the host passed in; nothing for files of any other origin. */
export function sourceRefOf(file: Blob | undefined): DocumentSourceRef | undefined {
  return file && sources.get(file)
}

/**
 * Reads a document that the system passes in, from the host's message about it.
 * Gives null when the message is about something else.
 */
export async function receiveOpenDocument(message: string): Promise<File | null> {
  const opened = parseMessage(message)
  if (!opened) return null
  const { id, fileName, mimeType, size, source } = opened
  const host = nativeHost()
  if (!host?.readOpenDocumentChunk || !host.finishOpenDocument) throw new AppFailure('host.cannotReadDocument')
  try {
    const slices = await readSlices(size, (offset, length) => host.readOpenDocumentChunk!(id, offset, length))
    if (!slices) throw new AppFailure('host.documentIncomplete')
    const file = new File(slices, fileName, { type: mimeType || 'application/octet-stream' })
    if (source) sources.set(file, source)
    return file
  } finally {
    host.finishOpenDocument(id)
  }
}

interface OpenDocumentMessage {
  /** The host's handle of the document. */
  readonly id: string
  readonly fileName: string
  readonly mimeType: string
  readonly size: number
  readonly source?: DocumentSourceRef
}

function parseMessage(message: string): OpenDocumentMessage | undefined {
  let value: Readonly<Record<string, unknown>> | null
  try {
    value = JSON.parse(message) as typeof value
  } catch {
    return undefined
  }
  if (value?.type !== 'open-document') return undefined
  const { id, fileName, mimeType, size, source } = value
  if (typeof id !== 'string' || typeof fileName !== 'string' || typeof size !== 'number') return undefined
  return {
    id,
    fileName,
    mimeType: typeof mimeType === 'string' ? mimeType : '',
    size: Math.max(0, size),
    ...(typeof source === 'object' && source && { source: source as DocumentSourceRef }),
  }
}
