import { uprightPicture } from '@/graphics/pictures/view'
import { transformImage } from '@/ui/tools'
import { applyDrawingmlSmartArtOperation } from '../edit/operation'
import type { DrawingmlSmartArt } from '../edit/smart-art'
import { drawingmlSmartArtShapes } from '../placement/shapes'

/** The longer side of a photo, in pixels: shapes are small, and a diagram has many. */
const LONGEST = 3000

/** The room that a shape has for a picture in a diagram of that size, in pixels. */
function pictureFrame(smartArt: DrawingmlSmartArt, nodeId: string, width: number, height: number) {
  const operation = { type: 'node.picture', nodeId, source: 'data:,' } as const
  const { data, layout, appearance } = applyDrawingmlSmartArtOperation('frame', smartArt, operation)
  const { shapes } = drawingmlSmartArtShapes(data, layout, appearance, width, height)
  return shapes.find((shape) => shape.isPicture && (shape.pictureId ?? shape.nodeId) === nodeId)
}

/**
 * A photo for a shape of a diagram, which is `width` by `height` large: upright, and cut to the shape's proportions, since
 * diagrams squeeze pictures into their shapes.
 */
export async function nodePicture(
  file: Blob,
  smartArt: DrawingmlSmartArt,
  nodeId: string,
  { width, height }: { readonly width: number; readonly height: number },
): Promise<Blob> {
  const picture = await uprightPicture(file)
  const frame = pictureFrame(smartArt, nodeId, width, height)
  if (!frame || /svg|[ew]mf/.test(picture.type)) return picture
  const crop = { aspectRatio: frame.width / frame.height }
  // What can't be cut stays as it is.
  const cut = transformImage(picture, { crop, maxDimension: LONGEST, maxSourcePixels: Infinity })
  return (await cut.catch(() => undefined))?.blob ?? picture
}
