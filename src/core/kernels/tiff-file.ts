/*
 * Decodes one page of a TIFF file into a PNG with the formats kernel. The file goes in as a part,
 * a request decodes the page and answers with its measures, and only then does saving yield the
 * picture.
 */
import { evaluateKernelModule } from './evaluate'
import { FormatsKernelDocument } from './formats-document'
import type { KernelModule } from './module'

export interface TiffFile {
  readonly module: KernelModule
  readonly bytes: Uint8Array
  readonly page: number
}

interface TiffPage {
  readonly width: number
  readonly height: number
  /** Number of pages in the file. */
  readonly pages: number
  readonly png: Uint8Array<ArrayBuffer>
}

export async function readTiffPage({ module, bytes, page }: TiffFile): Promise<TiffPage> {
  const document = new FormatsKernelDocument('ofd', 'utf-8', {}, await evaluateKernelModule(module))
  try {
    document.request({ op: 'initParts' })
    // Hands over a copy, so the caller's bytes stay untouched.
    document.setPart('image', bytes.slice())
    const answer = document.request<Omit<TiffPage, 'png'>>({ op: 'decodeTiffPage', path: 'image', page })
    return { ...answer, png: document.save() }
  } finally {
    document.close()
  }
}
