import { svgSource } from './svg-source'

/** The longest side of a drawing's pixels: as fine as screens and paper show it. */
const SIDE = 2048

/** A picture that every program shows: many have only an empty frame for a drawing without pixels. Others stay as they are. */
export async function picturePixels(picture: Blob): Promise<Blob> {
  if (!picture.type.startsWith('image/svg')) return picture
  const image = new Image()
  image.src = await svgSource(picture)
  try {
    await image.decode()
  } catch {
    return picture
  }
  const { naturalWidth: width, naturalHeight: height } = image
  const scale = SIDE / Math.max(width, height)
  if (!Number.isFinite(scale)) return picture
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)))
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.convertToBlob({ type: 'image/png' })
}
