import { pictureTones } from '@/graphics/pictures'
import {
  isElementHidden,
  isInheritedProjection,
  isPainted,
  type PptxDocument,
  type PptxElement,
  type PptxFill,
  type PptxForeignSlide,
  type PptxLayout,
} from '../../model'
import type { PptxKernelSession } from '../../session'

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

/** What a layout paints on its slides, from back to front. */
export function paintedBy(
  layout: PptxLayout | undefined,
  masters: PptxDocument['masters'] = [],
): readonly PptxElement[] {
  const master = layout?.showMasterShapes === false ? undefined : masters.find(({ id }) => id === layout?.masterId)
  return [...(master?.elements ?? []), ...(layout?.elements ?? [])].filter(
    (one) => !one.placeholder && !isElementHidden(one) && isPainted(one),
  )
}

/** Whether there are edges in a part of the picture behind slides, such as those of a band or a logo. */
function hasEdges(
  { image }: PptxFill,
  { x, y, width, height }: Box,
  { slideSize }: PptxDocument,
  session: PptxKernelSession,
): boolean {
  const bytes = image && session.readPart(image)
  const tones = bytes && pictureTones(bytes)
  if (!tones) return false
  const { columns, rows, fields } = tones
  const [left, right] = [x, x + width].map((at) => Math.floor((at / slideSize.width) * columns)) as [number, number]
  const [top, bottom] = [y, y + height].map((at) => Math.floor((at / slideSize.height) * rows)) as [number, number]
  const light = (column: number, row: number) => fields[(row * columns + column) * 4 + 1]!
  for (let row = Math.max(0, top); row <= Math.min(bottom, rows - 1); row++) {
    for (let column = Math.max(0, left); column <= Math.min(right, columns - 1); column++) {
      const beside = [light(Math.max(0, column - 1), row), light(column, Math.max(0, row - 1))]
      if (beside.some((one) => Math.abs(one - light(column, row)) > 40)) return true
    }
  }
  return false
}

/** Any smaller, and what a slide shows is hard to read. */
const LEAST_SCALE = 0.6

/**
 * Slides without a title may begin at their top, where the master here has a band or a logo. All that stands on them goes
 * below it together, smaller if it must, so that it stays as somebody arranged it.
 */
export function belowMasterArt(
  slide: PptxForeignSlide,
  layout: PptxLayout | undefined,
  deck: PptxDocument,
  session: PptxKernelSession,
): PptxForeignSlide {
  const { masters = [], slideSize } = deck
  const { width, height } = slideSize
  const master = masters.find(({ id }) => id === layout?.masterId)
  const place = master?.elements.find(({ placeholder }) => placeholder?.type === 'body')
  const own = slide.elements.filter(
    (one) => !isInheritedProjection(one) && !/^(?:dt|ftr|sldNum)$/.test(one.placeholder?.type ?? ''),
  )
  const isPlaced = ({ placeholder, sourceTransform }: PptxElement) =>
    /^(?:title|ctrTitle)$/.test(placeholder?.type ?? '') || sourceTransform?.inherited
  // What reaches across the top hides what is there.
  const isBand = (one: PptxElement) => isPainted(one) && one.y < 1 && one.width > 0.95 * width
  const high = own.filter((one) => place && one.y < place.y)
  if (!place || high.length === 0 || own.some((one) => isPlaced(one) || isBand(one))) return slide
  const art = paintedBy(layout, masters).filter((one) => one.y + one.height / 2 < place.y)
  const fill = layout?.backgroundFill ?? master?.backgroundFill
  const isOnArt = (one: PptxElement) =>
    art.some(({ x, y, ...size }) => one.y < y + size.height && one.x < x + size.width && one.x + one.width > x) ||
    (fill?.type === 'image' &&
      slide.background === undefined &&
      !slide.backgroundFill &&
      hasEdges(fill, { ...one, height: Math.min(one.height, place.y - one.y) }, deck, session))
  const top = Math.min(...own.map(({ y }) => y))
  const bottom = Math.max(...own.map((one) => one.y + one.height))
  const end = Math.max(place.y + place.height, Math.min(bottom, height))
  const scale = Math.min(1, (end - place.y) / (bottom - top))
  if (scale < LEAST_SCALE || !high.some(isOnArt)) return slide
  const [small, down] = [{ width: width * scale, height: height * scale }, place.y - top * scale]
  const made: PptxDocument = { id: 'placed', version: 1, slideSize, slides: [{ ...slide, elements: own }] }
  const { document } = session.planActionsOnDocument(made, [
    { type: 'updateSlideSize', ...small },
    { type: 'updateSlideSize', width, height: small.height + 2 * down, contentMode: 'none' },
  ])
  const moved = new Map(document.slides[0]!.elements.map((element) => [element.id, element]))
  return { ...slide, elements: slide.elements.map((element) => moved.get(element.id) ?? element) }
}
