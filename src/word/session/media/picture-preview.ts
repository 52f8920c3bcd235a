import { isMetafileMimeType } from '@/graphics/metafile'

/** A form of a picture that every web view shows. Nothing for formats that can't be read. */
export async function pictureToPng(data: Uint8Array<ArrayBuffer>, mimeType: string): Promise<Blob | undefined> {
  if (!isMetafileMimeType(mimeType)) return undefined
  const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
  return (await renderMetafileBlobToPng(new Blob([data], { type: mimeType })))?.blob
}
