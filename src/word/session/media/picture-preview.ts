import { decodeTiffPage } from '@/core/kernels'
import { isMetafileMimeType } from '@/graphics/metafile'
import { decodeBase64, toDataUrl } from '@/ooxml'
import { isTiff } from './image-size'

/** A form of a picture that every web view shows. Nothing for formats that can't be read. */
export async function pictureToPng(data: Uint8Array<ArrayBuffer>, mimeType: string): Promise<Blob | undefined> {
  if (isTiff(data)) return (await decodeTiffPage(data)).blob
  if (!isMetafileMimeType(mimeType)) return undefined
  const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
  return (await renderMetafileBlobToPng(new Blob([data], { type: mimeType }), { errorMode: 'warn' }))?.blob
}

const EMBEDDED = /data:(image\/[\w.+-]+);base64,([\w+/]+=*)/g

/** A web page or Markdown text in which drawings and scans stand as pictures that browsers show. Those that can't be read stay. */
export async function withShownPictures(file: Blob): Promise<Blob> {
  const html = await file.text()
  const shown = new Map<string, string>()
  for (const [address, mimeType = '', content = ''] of html.matchAll(EMBEDDED)) {
    if (shown.has(address) || !(isMetafileMimeType(mimeType) || mimeType === 'image/tiff')) continue
    const preview = await pictureToPng(decodeBase64(content), mimeType).catch(() => undefined)
    if (preview) shown.set(address, toDataUrl(new Uint8Array(await preview.arrayBuffer()), preview.type))
  }
  if (shown.size === 0) return file
  return new Blob([html.replace(EMBEDDED, (address) => shown.get(address) ?? address)], { type: file.type })
}
