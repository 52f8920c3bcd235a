import { changePdf, imagesToPdf } from '@/core/kernels'
import { pictureTypeOf } from '@/graphics/pictures'
import { detectImageMimeType } from '../model'

/**
 * A PDF with a page that shows the picture. `exportPicture` writes it in a format, or in its own. Photos keep that: as PNG
 * they would take ten times the room.
 */
export async function pictureAsPdf(fileName: string, exportPicture: (format?: 'png') => Promise<Blob>): Promise<Blob> {
  const read = async (format?: 'png') => new Uint8Array(await (await exportPicture(format)).arrayBuffer())
  const own = detectImageMimeType('', fileName) === 'image/jpeg' ? await read() : undefined
  // Clouds hand over photos of phones under this ending, too.
  const isPhoto = own && pictureTypeOf(own) === 'image/jpeg'
  const [bytes, imageMime] = isPhoto ? [own, 'image/jpeg'] : [await read('png'), 'image/png']
  return new Blob([await changePdf({ bytes, configuration: { imageMime } })], { type: 'application/pdf' })
}

/** The longer side of A4, in points. */
const longestPage = 842

/** A PDF of all pages of a scan, which `drawPage` gives as PNG, from 0. */
export async function scanAsPdf(pageCount: number, drawPage: (page: number) => Promise<Blob>): Promise<Blob> {
  const pages = []
  for (let page = 0; page < pageCount; page++) {
    const picture = await drawPage(page)
    const bitmap = await createImageBitmap(picture)
    const scale = Math.min(0.75, longestPage / Math.max(bitmap.width, bitmap.height))
    const size = { width: bitmap.width * scale, height: bitmap.height * scale }
    bitmap.close()
    pages.push({ bytes: new Uint8Array(await picture.arrayBuffer()), ...size })
  }
  return new Blob([await imagesToPdf(pages)], { type: 'application/pdf' })
}
