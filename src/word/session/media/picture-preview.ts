import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'
import { isMetafileMimeType } from '@/graphics/metafile'
import { isTiff } from './image-size'

/** A form of a picture that every web view shows. Nothing for formats that can't be read. */
export async function pictureToPng(data: Uint8Array<ArrayBuffer>, mimeType: string): Promise<Blob | undefined> {
  if (isTiff(data)) return tiffToPng(data)
  if (!isMetafileMimeType(mimeType)) return undefined
  const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
  return (await renderMetafileBlobToPng(new Blob([data], { type: mimeType }), { errorMode: 'warn' }))?.blob
}

/** The first page, by a kernel instance of its own. */
async function tiffToPng(data: Uint8Array): Promise<Blob> {
  await loadFormatsKernel()
  const file = new FormatsKernelDocument('ofd')
  try {
    file.request({ op: 'initParts' })
    file.setPart('image', data.slice())
    file.request({ op: 'decodeTiffPage', path: 'image', page: 0 })
    return new Blob([file.save()], { type: 'image/png' })
  } finally {
    file.close()
  }
}
