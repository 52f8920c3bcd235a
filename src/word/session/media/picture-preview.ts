import { decodeTiffPage } from '@/core/kernels'
import { isMetafileMimeType } from '@/graphics/metafile'
import { isTiff } from './image-size'

/** A form of a picture that every web view shows. Nothing for formats that can't be read. */
export async function pictureToPng(data: Uint8Array<ArrayBuffer>, mimeType: string): Promise<Blob | undefined> {
  if (isTiff(data)) return (await decodeTiffPage(data)).blob
  if (!isMetafileMimeType(mimeType)) return undefined
  const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
  return (await renderMetafileBlobToPng(new Blob([data], { type: mimeType }), { errorMode: 'warn' }))?.blob
}
