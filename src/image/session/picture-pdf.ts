import { changePdf } from '@/core/kernels'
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
