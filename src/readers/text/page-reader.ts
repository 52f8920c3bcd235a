import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'

/** How much of a large file is read at a time. */
export const DEFAULT_PAGE_BYTES = 64 << 10

const smallestPage = 8
const largestPage = 1 << 20

/** A stretch of a file as text; both ends in bytes. */
export interface TextPage {
  readonly start: number
  readonly end: number
  readonly text: string
  /** In which it was read. */
  readonly encoding: string
}

export interface PageOptions {
  readonly pageBytes?: number
  /** Found out from the file unless named. */
  readonly encoding?: string
  readonly signal?: AbortSignal
}

/** Decodes the page that begins at or just after a byte position. Only its bytes are read. */
export async function readTextPage(
  file: Blob,
  position = 0,
  { pageBytes = DEFAULT_PAGE_BYTES, encoding, signal }: PageOptions = {},
): Promise<TextPage> {
  if (!Number.isInteger(pageBytes) || pageBytes < smallestPage || pageBytes > largestPage) {
    throw new RangeError(`pageBytes must be between ${smallestPage} and ${largestPage}.`)
  }
  if (!Number.isSafeInteger(position) || position < 0 || position > file.size) {
    throw new RangeError('Invalid file position.')
  }
  throwIfEditorTaskAborted(signal)
  const readStart = position - (position % 2)
  const [head, bytes] = await Promise.all([
    readBytes(file, 0, 4),
    readBytes(file, readStart, readStart + pageBytes + 4),
    loadFormatsKernel(),
  ])
  throwIfEditorTaskAborted(signal)
  const place = { head: [...head], readStart, offset: position, size: file.size, budget: pageBytes }
  const document = new FormatsKernelDocument('text', encoding, { decodeOnly: true, paged: true, ...place })
  try {
    return document.open<TextPage>(bytes)
  } finally {
    document.close()
  }
}

async function readBytes(file: Blob, from: number, to: number): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await file.slice(from, to).arrayBuffer())
}
