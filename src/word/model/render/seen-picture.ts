import { croppedPlace, seenPart, turnedPicture } from '@/graphics/pictures'
import type { PictureNode } from '../records/inline'

/** The source of a picture for those that know no crop. */
export function croppedPicture(node: PictureNode): string {
  const { src = '', crop, widthPx: width = 0, heightPx: height = 0, flipH, flipV } = node
  const picture = croppedPlace(crop ?? {}, { width, height })
  if (!picture && !flipH && !flipV) return src
  const look = { ...(picture && { picture }), ...(flipH && { flipH }), ...(flipV && { flipV }) }
  return seenPart(src, { width, height, ...look }) ?? src
}

/** A picture for those that know neither crops nor turns. */
export function seenPicture(picture: PictureNode): Pick<PictureNode, 'src' | 'widthPx' | 'heightPx'> {
  const { widthPx, heightPx, rotation } = picture
  const src = croppedPicture(picture)
  if (!rotation || !widthPx || !heightPx) return { src, widthPx, heightPx }
  const turned = turnedPicture({ src, width: widthPx, height: heightPx }, rotation)
  return { src: turned.src, widthPx: turned.width, heightPx: turned.height }
}
