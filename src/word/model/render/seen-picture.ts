import { seenPart, turnedPicture } from '@/graphics/pictures'
import type { PictureNode } from '../records/inline'

/** The source of a picture for those that know no crop. */
export function croppedPicture(node: PictureNode): string {
  const { src = '', crop, widthPx: width = 0, heightPx: height = 0, flipH, flipV } = node
  const { top = 0, right = 0, bottom = 0, left = 0 } = crop ?? {}
  if (!top && !right && !bottom && !left && !flipH && !flipV) return src
  const across = width / Math.max(0.02, 1 - left - right)
  const down = height / Math.max(0.02, 1 - top - bottom)
  const picture = { x: -left * across, y: -top * down, width: across, height: down }
  return seenPart(src, { width, height, picture, ...(flipH && { flipH }), ...(flipV && { flipV }) }) ?? src
}

/** A picture for those that know neither crops nor turns. */
export function seenPicture(picture: PictureNode): Pick<PictureNode, 'src' | 'widthPx' | 'heightPx'> {
  const { widthPx, heightPx, rotation } = picture
  const src = croppedPicture(picture)
  if (!rotation || !widthPx || !heightPx) return { src, widthPx, heightPx }
  const turned = turnedPicture({ src, width: widthPx, height: heightPx }, rotation)
  return { src: turned.src, widthPx: turned.width, heightPx: turned.height }
}
