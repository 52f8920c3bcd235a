import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'

export interface TiffPagePicture {
  readonly width: number
  readonly height: number
  /** Number of pages in the file. */
  readonly pages: number
  readonly blob: Blob
}

/** One page of a TIFF file as a PNG. */
export async function decodeTiffPage(source: Uint8Array, page = 0): Promise<TiffPagePicture> {
  const bytes = source.slice()
  await loadFormatsKernel()
  const document = new FormatsKernelDocument('ofd')
  try {
    document.request({ op: 'initParts' })
    document.setPart('image', bytes)
    const answer = document.request<Omit<TiffPagePicture, 'blob'>>({ op: 'decodeTiffPage', path: 'image', page })
    return { ...answer, blob: new Blob([document.save()], { type: 'image/png' }) }
  } finally {
    document.close()
  }
}
