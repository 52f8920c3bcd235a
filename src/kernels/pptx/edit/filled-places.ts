import type { PptxDocument, PptxElement, PptxRect, PptxSlide } from '@/presentation/model'
import { resizedDiagram } from '../smart-art/slide-diagram'
import { fittedTable } from './scaled'

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

/** The part of a picture that covers a frame. */
export function coveringCrop(width: number, height: number, imageWidth: number, imageHeight: number): PptxRect {
  const [frame, image] = [width / height, imageWidth / imageHeight]
  const side = frame > image ? (1 - image / frame) / 2 : (1 - frame / image) / 2
  if (side < 1e-6) return {}
  return frame > image ? { top: side, bottom: side } : { left: side, right: side }
}

/** A picture, table, chart or diagram as it stands in a place of a layout: pictures keep their proportions. */
export function inBox(element: PptxElement, place: Box, deck: PptxDocument, slide: PptxSlide): PptxElement {
  const { x, y, width } = place
  // Rows don't grow with the room that they have.
  const height = element.type === 'table' ? Math.min(place.height, element.height) : place.height
  const ratio = Math.min(width / (element.width || 1), height / (element.height || 1))
  const [w, h] = element.type === 'image' ? [element.width * ratio, element.height * ratio] : [width, height]
  const moved = { ...element, x: x + (width - w) / 2, y: y + (height - h) / 2, width: w, height: h }
  if (moved.type === 'table') return fittedTable(moved, element)
  return moved.type === 'diagram' && element.type === 'diagram' ? resizedDiagram(deck, slide, moved, element) : moved
}

/** A picture that fills another frame, with as much of it around the same middle as that can show. */
function covering(picture: PptxElement & { readonly crop?: PptxRect }, { x, y, width, height }: Box): PptxElement {
  const { crop: { left = 0, right = 0, top = 0, bottom = 0 } = {}, ...rest } = picture
  const [across, down] = [1 - left - right, 1 - top - bottom]
  const cut = coveringCrop(width, height, picture.width / across, picture.height / down)
  const zoom = Math.min(1, Math.max(across, down))
  const sides = (before: number, after: number, most: number) => {
    const seen = (1 - most * 2) * zoom
    const start = Math.min(1 - seen, Math.max(0, (before + 1 - after - seen) / 2))
    return [start, 1 - start - seen] as const
  }
  const [[l, r], [t, b]] = [sides(left, right, cut.left ?? 0), sides(top, bottom, cut.top ?? 0)]
  const isWhole = Math.max(l, r, t, b) < 1e-6
  const box = { x, y, width, height }
  return { ...rest, ...box, ...(!isWhole && { crop: { left: l, right: r, top: t, bottom: b } }) } as PptxElement
}

const isAt = (one: Box, other: Box) =>
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) < 1)

/** What stands in a place of its layout goes along when that gets another box; what was put elsewhere stays. */
export function followingPlace(
  element: PptxElement,
  [old, next]: readonly [Box, Box],
  deck: PptxDocument,
  slide: PptxSlide,
): PptxElement {
  if (element.type === 'image' && isAt(element, old)) return covering(element, next)
  // Tables are as high as their rows.
  const placeOf = (place: Box) => (element.type === 'table' ? { ...place, height: element.height } : place)
  if (!isAt(element, inBox(element, placeOf(old), deck, slide))) return element
  return inBox(element, placeOf(next), deck, slide)
}
