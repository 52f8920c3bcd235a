import { drawingPixels } from './drawing-pixels'
import { svgSource } from './svg-source'

/** The longest side of a drawing's pixels: as fine as screens and paper show it. */
const SIDE = 2048

/** A picture that every program shows: many have only an empty frame for a drawing without pixels. Others stay as they are. */
export async function picturePixels(picture: Blob): Promise<Blob> {
  if (!picture.type.startsWith('image/svg')) return picture
  const source = await svgSource(picture)
  return drawingPixels(source, ({ width, height }) => {
    const scale = SIDE / Math.max(width, height)
    return { width: width * scale, height: height * scale }
  }).catch(() => picture)
}
