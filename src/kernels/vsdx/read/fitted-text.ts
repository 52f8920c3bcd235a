import {
  roundLength,
  shiftElement,
  VSDX_TEXT_MARGINS,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxShape,
} from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'
import type { ShapeCells } from '../sheet/shape-cells'
import { type Frame, placeShape } from './frame'
import { elementInFile, type ReadPage } from './page'
import { layoutOf } from './shape'
import { growthOf, isMadeFor, isSameSize, shareOf, textSizeIn } from './text-size'

/** Names of devices and people stand in boxes that the file fits to their text. */

/**
 * The cells of a shape, `sized` as it is now, with the box for its text fitted to that; nothing where no formula asks
 * for it, or where the text is that of the file.
 */
export const cellsWithText = (sized: ShapeCells, read: VsdxShape, now: VsdxShape): ShapeCells | undefined =>
  isSameSize(read, now) ? undefined : sized.withTextSize(textSizeIn(sized, now, read))

/**
 * Titles whose shape the file makes as large as their text, held at the shape's own point of reference. `read` is how it
 * stands in the file, measured by the program that wrote it.
 */
function sizedToText(cells: ShapeCells, read: VsdxShape, before: VsdxShape, after: VsdxShape): VsdxShape {
  if (after.rotation || !cells.isSizedToText('Width')) return after
  const growth = growthOf(read, after)
  const { left, right } = { ...VSDX_TEXT_MARGINS, ...read.textMargins }
  const width = roundLength((read.width - left - right) * growth.width + left + right)
  const height = roundLength(cells.isSizedToText('Height') ? read.height * growth.height : before.height)
  const share = (side: 'Width' | 'Height', pin: string) => (cells.number(pin) ?? 0) / (cells.number(side) || 1)
  return {
    ...after,
    width,
    height,
    x: roundLength(before.x - (width - before.width) * share('Width', 'LocPinX')),
    y: roundLength(before.y - (height - before.height) * (1 - share('Height', 'LocPinY'))),
  }
}

/** The members with those moved that the file places at the ends of titles, whose widths have changed. */
function besideTexts(
  group: ShapeCells,
  { scaleX }: Frame,
  before: readonly VsdxElement[],
  after: readonly VsdxElement[],
): readonly VsdxElement[] {
  if (after.every((one, i) => one.width === before[i]!.width)) return after
  const { shapes } = group.context
  const placesIn = (members: readonly VsdxElement[]) => {
    const titles = members.filter(({ sourceShapeId: id }) => shapes.get(id)?.isSizedToText('Width'))
    return group.placesByWidths(new Map(titles.map((one) => [one.sourceShapeId, one.width / Math.abs(scaleX)])))
  }
  const [was, is] = [placesIn(before), placesIn(after)]
  return after.map((one) => {
    const way = ((is.get(one.sourceShapeId) ?? 0) - (was.get(one.sourceShapeId) ?? 0)) * scaleX
    return Math.abs(way) < 0.01 ? one : shiftElement(one, way, 0)
  })
}

/** A shape and its members after texts in them changed, `read` being how they stand in the file. */
function fitted(page: ReadPage, frame: Frame, read: VsdxElement, before: VsdxElement, after: VsdxElement): VsdxElement {
  const cells = page.cells.get(read.sourceShapeId)
  if (!cells || before === after) return after
  if (read.kind !== 'shape' || before.kind !== 'shape' || after.kind !== 'shape') return after
  let next = after
  const [own, old] = [read.children ?? [], before.children ?? []]
  if (after.children && after.children !== before.children && old.length === own.length) {
    const { inner } = placeShape(cells, frame)
    const isKnown = after.children.every(
      ({ sourceShapeId }, i) => own[i]?.sourceShapeId === sourceShapeId && old[i]!.sourceShapeId === sourceShapeId,
    )
    const worded = isKnown ? after.children.map((one, i) => fitted(page, inner, own[i]!, old[i]!, one)) : after.children
    const placed = isKnown ? besideTexts(cells, inner, old, worded) : worded
    const isPlaced = placed.some((one, i) => one !== worded[i])
    // No formula holds ornaments that came from a stencil or another drawing.
    const children = isKnown && !isPlaced ? besideTitles(old, worded) : placed
    if (children.some((child, i) => child !== after.children![i])) next = { ...next, children }
  }
  const isSameBox = ['width', 'height', 'textMargins', 'textRotation'].every(
    (name) => before[name as keyof VsdxShape] === after[name as keyof VsdxShape],
  )
  if (!isSameBox || isSameSize(before, after)) return next
  next = sizedToText(cells, read, before, next)
  const scale = Math.abs(frame.scaleX)
  const isResized = read.width !== after.width || read.height !== after.height
  const sized = isResized ? cells.resized(after.width / scale, after.height / scale) : cells
  const now = isSameSize(read, after) ? sized : cellsWithText(sized, read, after)
  const marginsIn = (one: ShapeCells) => layoutOf(one, frame).textMargins
  // A box that somebody placed otherwise stays.
  const isLawful =
    now && vsdxLooksEqual(marginsIn(cellsWithText(sized, read, before) ?? sized), before.textMargins, 0.5)
  return isLawful ? { ...next, textMargins: marginsIn(now) } : next
}

export function withFittedTexts(page: ReadPage, before: VsdxElement, after: VsdxElement): VsdxElement {
  const read = elementInFile(page, before.id)
  return read ? fitted(page, page.frame, read, before, after) : after
}

/**
 * Whether a name beside its shape stands in a box that was made for it, as with devices of other programs. Our own
 * symbols leave more room instead.
 */
export function isFittedName(shape: VsdxShape): boolean {
  if (!shape.text || !shape.textMargins || shape.sourceStencilId !== undefined) return false
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  return Math.min(left, right, top, bottom) < 0 && isMadeFor(shareOf((shape.width - left - right) / 96, shape))
}

/** Whether a member is nothing but one line of words in a box that was made for it, as titles are. */
function isFittedTitle({ text, textMargins, textFormat, width, height, fill, stroke, ...shape }: VsdxShape): boolean {
  if (!text || shape.textRotation || !isNoPaint(fill) || !isNoPaint(stroke)) return false
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...textMargins }
  const line = ((textFormat?.fontSizePt ?? 12) * 4) / 3
  const content = { text, textFormat, textRuns: shape.textRuns }
  return height - top - bottom < 2 * line && isMadeFor(shareOf((width - left - right) / 96, content))
}

/** Whether a text that outgrows its shape does so to the right only, as titles do. */
export function goesOn({ width, textMargins, textAlignment }: VsdxShape): boolean {
  const { left, top, bottom } = { ...VSDX_TEXT_MARGINS, ...textMargins }
  return textAlignment !== 'right' && Math.min(left, top, bottom) >= 0 && left < width
}

/** Where the words of a shape end on the page. */
const endOfWords = ({ x, width, textMargins }: VsdxShape): number =>
  x + width - (textMargins?.right ?? VSDX_TEXT_MARGINS.right)

/** Ornaments around the end of a title, about as high as its words, stay there. */
function besideTitles(before: readonly VsdxElement[], after: readonly VsdxElement[]): readonly VsdxElement[] {
  const place = after.findIndex((one, i) => {
    const was = before[i]
    return one !== was && one.kind === 'shape' && was?.kind === 'shape' && one.id === was.id && isFittedTitle(was)
  })
  const [old, title] = [before[place], after[place]]
  if (old?.kind !== 'shape' || title?.kind !== 'shape') return after
  const [end, way] = [endOfWords(old), endOfWords(title) - endOfWords(old)]
  const isOrnament = (one: VsdxElement) => {
    const [across, down] = [one.x + one.width / 2, one.y + one.height / 2]
    return (
      one.kind === 'shape' &&
      !one.text &&
      one.height > 1 &&
      one.height < 3 * old.height &&
      across > (old.x + end) / 2 &&
      across < end + one.width / 2 + old.height &&
      down > old.y - old.height &&
      down < old.y + 2 * old.height
    )
  }
  return way ? after.map((one) => (isOrnament(one) ? shiftElement(one, way, 0) : one)) : after
}

/**
 * Shapes from other drawings, and those with members from stencils, come without the formulas that fit the boxes of
 * their names and titles: these grow here.
 */
export function withNamesFitted(before: VsdxElement, after: VsdxElement, isMember = false): VsdxElement {
  if (before === after || before.kind !== 'shape' || after.kind !== 'shape') return after
  const old = new Map(before.children?.map((child) => [child.id, child]))
  const own = after.children?.map((child) => withNamesFitted(old.get(child.id) ?? child, child, true))
  const children = own && besideTitles(before.children ?? [], own)
  const next = children?.some((child, i) => child !== after.children![i]) ? { ...after, children } : after
  const isSameBox = before.width === after.width && vsdxLooksEqual(before.textMargins, after.textMargins)
  const isFitted = isFittedName(before) || (isMember && isFittedTitle(before))
  if (!isSameBox || isSameSize(before, after) || !isFitted) return next
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...after.textMargins }
  const [wide, high] = [after.width - left - right, after.height - top - bottom]
  const wider = (wide * Math.max(1, shareOf(wide / 96, before))) / shareOf(wide / 96, after) - wide
  const higher = high * growthOf(before, after).height - high
  const isTurned = Boolean(after.textRotation)
  const { textAlignment = 'center', verticalAlignment = 'middle' } = after
  const toLeft = isTurned ? 0.5 : goesOn(after) ? 0 : { left: 0, center: 0.5, right: 1 }[textAlignment]
  const toTop = isTurned ? 0.5 : { top: 0, middle: 0.5, bottom: 1 }[verticalAlignment]
  const textMargins = {
    left: roundLength(left - wider * toLeft),
    right: roundLength(right - wider * (1 - toLeft)),
    top: roundLength(top - higher * toTop),
    bottom: roundLength(bottom - higher * (1 - toTop)),
  }
  return { ...next, textMargins }
}
