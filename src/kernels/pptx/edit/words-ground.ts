import { type PictureTones } from '@/graphics/pictures'
import {
  boxOfWords,
  isElementHidden,
  isInheritedProjection,
  isUnder,
  middleOfWords,
  type PptxDocument,
  type PptxElement,
  type PptxPictureSource,
  type PptxRect,
  type PptxSlide,
  type PptxTableElement,
  themeColorDigits,
} from '@/presentation/model'
import { cssOfChannels } from '@/graphics/colour'
import { colorsIn, type Ground, groundOf, groundOfFill, lightness } from './legible'

/** What a picture looks like from afar; nothing for those that can't be read here. */
export type TonesOf = (picture: PptxPictureSource) => PictureTones | undefined

type Box = Pick<PptxElement, 'x' | 'y' | 'width' | 'height'>

interface ShownPicture extends PptxPictureSource {
  readonly crop?: PptxRect
  readonly fillRect?: PptxRect
  readonly tile?: boolean
}

/** A picture that nobody can read here. */
const UNKNOWN = 'unknown'

/** The part of a picture that is seen in a part of the box that it fills, as fractions from one side to the other. */
function seenSpan(start: number, size: number, [from, to]: readonly [number, number], ends: readonly number[]) {
  const [fillStart = 0, fillEnd = 0, cropStart = 0, cropEnd = 0] = ends
  const [left, whole] = [start + fillStart * size, size * (1 - fillStart - fillEnd) || size]
  return [from, to].map((at) => {
    const share = Math.min(1, Math.max(0, (at - left) / whole))
    return cropStart + share * (1 - cropStart - cropEnd)
  }) as [number, number]
}

/**
 * The colours that a picture has below some words, from dark to light, but for spots that hide no word. Nothing where it
 * lets through what is below it.
 */
function colorsBelow(picture: ShownPicture, box: Box, words: Box, tonesOf: TonesOf): Ground | undefined {
  const tones = tonesOf(picture)
  if (!tones) return UNKNOWN
  const { columns, rows, fields } = tones
  const { crop = {}, fillRect = {}, tile } = picture
  const sides = [fillRect.left, fillRect.right, crop.left, crop.right].map((one) => one ?? 0)
  const ends = [fillRect.top, fillRect.bottom, crop.top, crop.bottom].map((one) => one ?? 0)
  const across = tile ? [0, 1] : seenSpan(box.x, box.width, [words.x, words.x + words.width], sides)
  const down = tile ? [0, 1] : seenSpan(box.y, box.height, [words.y, words.y + words.height], ends)
  const fieldsFrom = ([from, to]: readonly number[], count: number) => {
    const first = Math.min(count - 1, Math.floor(from! * count))
    return Array.from({ length: Math.max(1, Math.ceil(to! * count) - first) }, (_, index) => first + index)
  }
  const seen = fieldsFrom(down, rows).flatMap((row) =>
    fieldsFrom(across, columns).map((column) => fields.subarray((row * columns + column) * 4).subarray(0, 4)),
  )
  const covering = seen.filter(([, , , alpha]) => alpha! > 128)
  if (covering.length < seen.length / 2) return undefined
  const colors = covering
    .map(([red, green, blue]) => cssOfChannels({ rgb: [red!, green!, blue!], alpha: 1 }))
    .toSorted((one, other) => lightness(one)! - lightness(other)!)
  return [0.2, 0.5, 0.8].map((share) => colors[Math.floor(share * colors.length)]!)
}

/** Which of some sizes, one after the other, reaches so far. */
function indexAt(sizes: readonly number[], far: number): number {
  let end = 0
  return sizes.findIndex((size) => (end += size) >= far)
}

/** The cell of a table at a point of the slide. */
function cellAt({ x, y, rows, colWidths }: PptxTableElement, [across, down]: readonly [number, number]) {
  const heights = rows.map(({ height }) => height)
  const { cells = [] } = rows[indexAt(heights, down - y)] ?? {}
  return cells.slice(0, indexAt(colWidths, across - x) + 1).findLast(({ merged }) => !merged)
}

/** What an element paints the place of some words with; nothing where the ground shows through. */
function paintOf(element: PptxElement, words: PptxElement, tonesOf: TonesOf): Ground | undefined {
  if (element.type === 'text' || element.type === 'shape') {
    const { fillImage, fillGradient, fillPattern } = element
    if (fillImage) return colorsBelow(fillImage, element, boxOfWords(words), tonesOf)
    // Words at one end of a gradient may stand on another colour than those in its middle.
    return fillGradient && !fillPattern ? colorsIn(fillGradient, element, boxOfWords(words)) : groundOfFill(element)
  }
  if (element.type === 'chart') return element.chart?.chartFill
  if (element.type === 'image') return colorsBelow(element, element, boxOfWords(words), tonesOf)
  if (element.type === 'diagram') {
    // Its shapes have their places within it.
    const within = { ...words, x: words.x - element.x, y: words.y - element.y }
    const under = element.diagramDrawingElements?.filter((one) => isUnder(one, within)) ?? []
    return under.map((one) => paintOf(one, within, tonesOf)).findLast((one) => one !== undefined)
  }
  return element.type === 'table' ? groundOfFill(cellAt(element, middleOfWords(words)) ?? {}) : undefined
}

/** The ground of a slide behind an element. */
function groundBehind(
  { masters, theme, slideSize }: PptxDocument,
  slide: PptxSlide,
  element: PptxElement,
  tonesOf: TonesOf,
): Ground | undefined {
  // Decks that were never written have no master yet, whose ground will be the theme's.
  const { background, backgroundFill, inheritedBackgroundFill } = slide
  if (!masters && background === undefined && !backgroundFill) return `#${themeColorDigits(theme, 'bg1')}`
  const { gradient, image, type } =
    backgroundFill ?? (background === undefined ? inheritedBackgroundFill : undefined) ?? {}
  const whole = { x: 0, y: 0, ...slideSize }
  if (type === 'image') return colorsBelow(image ?? {}, whole, boxOfWords(element), tonesOf) ?? '#FFFFFF'
  return gradient ? colorsIn(gradient, whole, element) : groundOf(slide)
}

/**
 * What the letters of an element stand on: its own fill, something below it, or the slide. Nothing for pictures that can't
 * be read here.
 */
export function groundUnder(
  deck: PptxDocument,
  slide: PptxSlide,
  element: PptxElement,
  tonesOf: TonesOf = () => undefined,
): Ground | undefined {
  const below = slide.elements.slice(
    0,
    slide.elements.findIndex(({ id }) => id === element.id),
  )
  const own = element.type === 'table' || element.type === 'diagram' ? undefined : paintOf(element, element, tonesOf)
  const painted = below
    .filter((one) => own === undefined && !isElementHidden(one) && isUnder(one, element))
    .map((one) => paintOf(one, element, tonesOf))
  const found = own ?? painted.findLast((one) => one !== undefined) ?? groundBehind(deck, slide, element, tonesOf)
  return found === UNKNOWN ? undefined : found
}

/**
 * The one colour that something new will stand on: that of a panel or band of the layout, else the slide's. What else lies
 * there may go away from below it.
 */
export function groundAt(deck: PptxDocument, slide: PptxSlide, { x, y, width, height }: Box): string | undefined {
  const probe: PptxElement = { id: '', type: 'shape', x, y, width, height }
  const elements = [...slide.elements.filter(isInheritedProjection), probe]
  const ground = groundUnder(deck, { ...slide, elements }, probe)
  return typeof ground === 'string' ? ground : groundOf(slide)
}
