import { joinChunks } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import type { PdfFile } from './file'
import { type PdfDict, PdfStream, type PdfValue } from './objects'

const mostContent = 128 * 2 ** 20

/** A page's content, whose pieces count as one with a blank between them. */
export function pageContent(file: PdfFile, page: PdfDict): Uint8Array {
  const value = file.get(page.raw('Contents'))
  const parts = Array.isArray(value) ? (value as readonly PdfValue[]).map((entry) => file.get(entry)) : [value]
  const chunks = parts.flatMap((part) => {
    if (!(part instanceof PdfStream)) return []
    const { data, filter } = file.decode(part)
    // What is packed as a picture says nothing as content.
    return filter === undefined ? [data, Uint8Array.of(10)] : []
  })
  const size = chunks.reduce((sum, { length }) => sum + length, 0)
  if (size > mostContent) {
    throw new KernelFailure('LimitExceeded', `A page's content has ${size} bytes; ${mostContent} are possible.`)
  }
  return joinChunks(chunks)
}
