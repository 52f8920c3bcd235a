import type { Box } from '@/graphics/shapes'
import {
  connectorMiddle,
  isTouching,
  type Point,
  type VsdxConnector,
  type VsdxElement,
  widestLabel,
} from '@/diagram/model'
import { widthEstimate } from '@/text/fonts'

/** The room that the labels of lines take, and whether a line runs through it. */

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

export const spanned = (a: Point, b: Point, by = 0): Box => ({
  x: Math.min(a.x, b.x) - by,
  y: Math.min(a.y, b.y) - by,
  width: Math.abs(a.x - b.x) + 2 * by,
  height: Math.abs(a.y - b.y) + 2 * by,
})

/** Slanted pieces aren't looked at. */
export const isRunThrough = (box: Box, corners: readonly Point[]): boolean =>
  corners.slice(1).some((end, i) => {
    const span = spanned(corners[i]!, end)
    return Math.min(span.width, span.height) < 0.01 && isTouching(box, span)
  })
