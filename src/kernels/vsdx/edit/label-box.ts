import { type Box, outerBox } from '@/graphics/shapes'
import {
  boxOf,
  connectorMiddle,
  isContainer,
  isFloor,
  isInside,
  isTextBeside,
  isTouching,
  type Point,
  type VsdxConnector,
  type VsdxElement,
  type VsdxShape,
  VSDX_TEXT_MARGINS,
  widestLabel,
} from '@/diagram/model'
import { widthEstimate } from '@/text/fonts'
import { seenBox } from './seen-part'

/** The room that the labels of lines and the names of devices take, and whether a line runs through it. */

const [BESIDE, ABOVE] = [10, 4]

export const isLabelled = (element: VsdxElement): element is VsdxConnector =>
  element.kind === 'connector' &&
  !element.hidden &&
  Boolean(element.text && element.path) &&
  element.connectorType !== 'curved' &&
  !element.textBox?.rotation

export const placeOf = (line: VsdxConnector): Point => line.textBox ?? connectorMiddle(line)

/** The room that a label takes there, by estimated widths. Words stay whole. */
export function labelBox(line: VsdxConnector, { x, y }: Point): Box {
  const { text = '', textFormat, textBox } = line
  const letter = ((textFormat?.fontSizePt ?? 12) * 4) / 3
  const widthOf = (part: string) => widthEstimate(part, textFormat?.fontFamily) * letter + BESIDE
  const room = textBox?.width ?? widestLabel({ ...line, textBox: { ...textBox, x, y } })
  const most = Math.max(room, ...text.split(/\s+/).map(widthOf))
  const widths = text.split('\n').map(widthOf)
  const width = Math.min(most, Math.max(...widths))
  const rows = widths.reduce((sum, one) => sum + Math.max(1, Math.ceil(one / most)), 0)
  const height = textBox?.height ?? rows * letter * 1.2 + ABOVE
  return { x: x - width / 2, y: y - height / 2, width, height }
}

/** Above or beneath which side a shape's name stands, as with people and devices. */
export function namedSide(shape: VsdxElement): 0 | 2 | undefined {
  const { top = 0, bottom = 0 } = (shape.kind === 'shape' && shape.text && shape.textMargins) || {}
  if (!isTextBeside(shape.height, top, bottom)) return undefined
  // Some devices are drawn above their box: words beside that stand on them.
  const seen = seenBox(shape)
  const middle = shape.y + (top + shape.height - bottom) / 2
  if (middle > seen.y && middle < seen.y + seen.height) return undefined
  return top > bottom ? 2 : 0
}

interface Words {
  /** What they take from side to side, in the whole height of their room, and as far as they reach out of that. */
  readonly box: Box
  /** The height of one of their rows. */
  readonly row: number
  readonly rows: number
}

function wordsBox({ x, y, width, height, text = '', ...look }: VsdxShape): Words {
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...look.textMargins }
  const letter = ((look.textFormat?.fontSizePt ?? 12) * 4) / 3
  const widths = text.split('\n').map((part) => widthEstimate(part, look.textFormat?.fontFamily) * letter)
  const room = width - left - right
  const taken = Math.min(room, Math.max(...widths))
  const before = { left: 0, right: 1 }[look.textAlignment as string] ?? 1 / 2
  const above = { top: 0, middle: 1 / 2, bottom: 1 }[look.verticalAlignment ?? 'middle']
  const row = letter * 1.2
  const rows = widths.reduce((sum, one) => sum + Math.max(1, Math.ceil(one / room)), 0)
  const out = Math.max(0, row * rows - (height - top - bottom))
  const box = {
    x: x + left + (room - taken) * before,
    y: y + top - out * above,
    width: taken,
    height: height - top - bottom + out,
  }
  return { box, row, rows }
}

const names = new WeakMap<VsdxElement, readonly Box[]>()

/** Where the names above and beneath a shape and its members stand. */
export function nameBoxes(element: VsdxElement): readonly Box[] {
  if (element.kind !== 'shape' || element.hidden || element.rotation) return []
  let boxes = names.get(element)
  if (!boxes) {
    const { children = [] } = element
    boxes = [...(namedSide(element) === undefined ? [] : [wordsBox(element).box]), ...children.flatMap(nameBoxes)]
    names.set(element, boxes)
  }
  return boxes
}

/** Where the names of lanes and frames stand, which may be members of theirs. */
function namesOn(element: VsdxElement): readonly Box[] {
  if (element.kind !== 'shape' || element.hidden || element.rotation) return []
  const members = (element.children ?? []).flatMap(namesOn)
  if (!element.text?.trim()) return members
  const { box, row, rows } = wordsBox(element)
  const { verticalAlignment = 'middle', textRotation = 0 } = element
  const height = Math.min(box.height, row * rows)
  const y = box.y + (box.height - height) * { top: 0, middle: 1 / 2, bottom: 1 }[verticalAlignment]
  return [outerBox({ ...box, y, height, rotation: textRotation }), ...members]
}

/** Where a lane or frame has its name, and a box at its top, beneath which it holds other shapes. */
export function titlesOn(element: VsdxElement, elements: readonly VsdxElement[]): readonly Box[] {
  if (isFloor(element)) return namesOn(element)
  if (element.kind !== 'shape' || !element.text?.trim() || element.verticalAlignment !== 'top') return []
  if (element.hidden || element.rotation || isContainer(element)) return []
  const [{ box, row }, area] = [wordsBox(element), boxOf(element)]
  const isHeld = (one: VsdxElement) => one.id !== element.id && one.kind !== 'connector' && isInside(boxOf(one), area)
  return box.height > row && elements.some(isHeld) ? [{ ...box, height: row }] : []
}

export const spanned = (a: Point, b: Point, by = 0): Box => ({
  x: Math.min(a.x, b.x) - by,
  y: Math.min(a.y, b.y) - by,
  width: Math.abs(a.x - b.x) + 2 * by,
  height: Math.abs(a.y - b.y) + 2 * by,
})

/** In pixels, how much a piece leans at most for it to be seen as level or upright: shapes seldom stand exactly in line. */
const LEANING = 1

export const isLevel = (a: Point, b: Point): boolean => Math.abs(a.y - b.y) < LEANING
export const isUpright = (a: Point, b: Point): boolean => Math.abs(a.x - b.x) < LEANING

/** Slanted pieces aren't looked at. */
export const isRunThrough = (box: Box, corners: readonly Point[]): boolean =>
  corners.slice(1).some((end, i) => {
    const start = corners[i]!
    return (isLevel(start, end) || isUpright(start, end)) && isTouching(box, spanned(start, end))
  })
