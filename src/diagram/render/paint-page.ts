/*
 * Turns the elements of a page into calls on a PageSurface, whose order decides what covers what.
 * paintPage sorts the elements, paintElement picks a painter by kind, and shapes and connectors
 * come back to paintElement for their children inside their own group, so that children turn with
 * a turned shape. Texts of shapes, slots and connectors meet in paintLines, which lays them out
 * and hands over the pieces. Nothing is kept between calls.
 */
import {
  connectorLine,
  connectorMiddle,
  rotationAbout,
  VSDX_TEXT_MARGINS,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextContent,
} from '../model'
import { connectorArrowheads } from './connector-line'
import { DATA_LETTERS, dataGraphicParts } from './data-graphic'
import { lineStroke, paints, shapeOutline } from './shape-outline'
import type { PageSurface } from './surface'
import { LABEL_MARGINS, LABEL_SIZE, labelRoom } from './text-bounds'
import { type TextArea, layOutText, layOutVerticalText } from './text-layout'
import { type TextMeasurer, textStyle } from './text-style'

export interface PaintOptions {
  readonly measurer: TextMeasurer
  /** Also stands behind the texts of connectors that have no colour of their own there. */
  readonly background: string
  /** Pixels of the screen for a unit: texts that nobody could read are left out then. */
  readonly scale?: number
}

/** Pixels. */
const SMALLEST_LETTERS = 2

const marksOf = (element: VsdxElement) => ({ 'qrn-kit-vsdx-shape-id': String(element.sourceShapeId) })

/**
 * Turns about the middle of the box. Without a rotation there is no matrix, and callers can do
 * without a transform.
 */
const turnOf = ({ x, y, width, height, rotation = 0 }: VsdxElement) =>
  rotation ? rotationAbout(rotation, x + width / 2, y + height / 2) : undefined

/** Draws all that is visible, lowest first. */
export function paintPage(surface: PageSurface, page: VsdxPage, options: PaintOptions): void {
  // Sorting works in place, so a copy keeps the page's own order untouched. Elements of equal
  // zIndex stay in that order; children aren't sorted at all.
  const ordered = [...page.elements].sort((a, b) => a.zIndex - b.zIndex)
  for (const element of ordered) paintElement(surface, element, options)
}

export function paintElement(surface: PageSurface, element: VsdxElement, options: PaintOptions): void {
  // Leaves out the children of a hidden element as well, since they are reached only through its
  // painter.
  if (element.hidden) return
  if (element.kind === 'connector') paintConnector(surface, element, options)
  else if (element.kind === 'image') paintImage(surface, element)
  else paintShape(surface, element, options)
}

function paintShape(surface: PageSurface, shape: VsdxShape, options: PaintOptions): void {
  // Within the group the order is outline, children, text, slots, data graphic: the shape's text
  // stays readable above its children.
  surface.group({ matrix: turnOf(shape), marks: marksOf(shape) }, () => {
    for (const { d, place, paint } of shapeOutline(shape)) {
      if (paint.fill || paint.stroke) surface.path(d, { ...paint, shadow: shape.shadow }, place)
    }
    for (const child of shape.children ?? []) paintElement(surface, child, options)
    if (shape.text || shape.textRuns?.length) paintText(surface, shape, options)
    const { geometry } = shape
    if (geometry?.textSlots) {
      // Slots are given in the units of the outline. With an outline 100 wide from minX 10 and a
      // shape 200 wide, a slot at 30 starts (30 - 10) * 2 = 40 right of the shape's edge.
      const [scaleX, scaleY] = [shape.width / (geometry.width || 1), shape.height / (geometry.height || 1)]
      for (const slot of geometry.textSlots) {
        const area = {
          x: shape.x + (slot.x - (geometry.minX ?? 0)) * scaleX,
          y: shape.y + (slot.y - (geometry.minY ?? 0)) * scaleY,
          width: slot.width * scaleX,
          height: slot.height * scaleY,
        }
        // Only the format is handed on: the shape's runs, text direction and text background don't
        // apply to its slots.
        if (slot.text) paintLines(surface, { textFormat: shape.textFormat, text: slot.text }, area, options)
      }
    }
    paintDataGraphic(surface, shape, options)
  })
}

function paintText(surface: PageSurface, shape: VsdxShape, options: PaintOptions): void {
  const { left, right, top, bottom } = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  // The height may become negative, which keeps the middle in place: a shape 0 high with margins
  // of 4 above and below gets a height of -8 from 4 below its top, and the text still turns about
  // the shape's own line.
  const area = {
    x: shape.x + left,
    y: shape.y + top,
    width: Math.max(0, shape.width - left - right),
    height: shape.height - top - bottom,
  }
  const matrix = shape.textRotation
    ? rotationAbout(shape.textRotation, area.x + area.width / 2, area.y + area.height / 2)
    : undefined
  if (matrix) surface.group({ matrix }, () => paintLines(surface, shape, area, options))
  else paintLines(surface, shape, area, options)
}

function paintLines(
  surface: PageSurface,
  content: VsdxTextContent,
  area: TextArea,
  { measurer, scale }: PaintOptions,
  fallbackSize?: number,
): void {
  const { fontSizePt = 10 } = content.textRuns?.[0]?.format ?? content.textFormat ?? {}
  // A point is 4/3 pixels: 10 pt at a scale of 0.1 gives 1.3 and is left out, at 0.2 it gives 2.7
  // and is drawn. The first run decides for the whole text.
  if (scale !== undefined && fontSizePt * (4 / 3) * scale < SMALLEST_LETTERS) return
  const layOut = content.textDirection === 'vertical' ? layOutVerticalText : layOutText
  const { pieces, box } = layOut(content, area, measurer, fallbackSize)
  // The background follows the laid out text, not the area, so it has to wait for the layout, yet
  // go out before the pieces to lie beneath them.
  if (paints(content.textBackground) && pieces.length) {
    const { textBackground: fill, textBackgroundOpacity: fillOpacity } = content
    surface.path(rectangle(box.x - 2, box.y, box.width + 4, box.height), { fill, fillOpacity })
  }
  for (const piece of pieces) surface.text(piece)
}

export const rectangle = (x: number, y: number, width: number, height: number): string =>
  `M ${x} ${y} H ${x + width} V ${y + height} H ${x} Z`

function paintImage(surface: PageSurface, image: VsdxImage): void {
  const { src, x, y, width, height, imageFit = 'fill', opacity = 1, shadow } = image
  if (!src) return
  const draw = (marks?: Readonly<Record<string, string>>) =>
    surface.image({ src, x, y, width, height, fit: imageFit, opacity, shadow, marks })
  const matrix = turnOf(image)
  // The marks are written once: on the group when there is one, as group calls draw without
  // arguments, otherwise on the picture itself.
  if (matrix) surface.group({ matrix, marks: marksOf(image) }, draw)
  else draw(marksOf(image))
}

function paintConnector(surface: PageSurface, connector: VsdxConnector, options: PaintOptions): void {
  const stroke = lineStroke(connector, connector.lineJoin)
  surface.group({ marks: marksOf(connector) }, () => {
    // Without a stroke the heads go as well as the line, but text and children are still painted.
    if (stroke) {
      const line = connectorLine(connector)
      surface.path(line, { stroke, shadow: connector.shadow })
      for (const { d, place } of connectorArrowheads(connector, line)) {
        // The line isn't seen through hollow heads.
        const parts = d.split(/(?<=Z) (?=M)/)
        // A head of several closed parts is split after each Z that an M follows. Every part is
        // first filled with the background, so that the openings which the whole path leaves show
        // that colour and not the line.
        if (parts.length > 1) for (const part of parts) surface.path(part, { fill: options.background }, place)
        surface.path(d, { fill: stroke.color, fillOpacity: stroke.opacity }, place)
      }
    }
    if (connector.text) paintLabel(surface, connector, options)
    for (const child of connector.children ?? []) paintElement(surface, child, options)
  })
}

/** A connector's text covers the line beneath it, so that it can be read. */
function paintLabel(surface: PageSurface, connector: VsdxConnector, options: PaintOptions): void {
  const { textBox } = connector
  const anchor = textBox ?? connectorMiddle(connector)
  const { left, right, top, bottom } = { ...LABEL_MARGINS, ...connector.textMargins }
  // The label paints its background itself below; left in the content, paintLines would paint it a
  // second time.
  const content = { ...connector, textBackground: undefined }
  const widthOfText = () => {
    const most = { x: 0, y: 0, width: Math.max(1, labelRoom(connector, options.measurer) - left - right), height: 0 }
    // Rounded up, so that the layout at the final width has no less room than this one used.
    return Math.ceil(layOutText(content, most, options.measurer, LABEL_SIZE).box.width) + left + right
  }
  const width = textBox?.width ?? widthOfText()
  // The label is laid out around 0, 0. A width of 100 with margins of 4 gives an area from -46
  // that is 92 wide. The height follows from the lines that fit this width, unless the text box
  // sets it.
  const probe = { x: -width / 2 + left, y: 0, width: Math.max(1, width - left - right), height: 0 }
  const height = textBox?.height ?? layOutText(content, probe, options.measurer, LABEL_SIZE).box.height + top + bottom
  const area = { ...probe, y: -height / 2 + top, height: Math.max(0, height - top - bottom) }
  const matrix = rotationAbout(textBox?.rotation ?? 0, 0, 0)
  // Takes the turn from the matrix and puts the anchor in place of its offset, so that 0, 0, the
  // label's middle, lands on the anchor.
  const place = [matrix[0], matrix[1], matrix[2], matrix[3], anchor.x, anchor.y] as const
  surface.group({ matrix: place, marks: { 'qrn-kit-vsdx-connector-text': 'true' } }, () => {
    // The connector's own colour goes first, then that of its text box, then the page's. A colour
    // of none or an opacity of 0 leaves the line visible beneath the text.
    const fill = connector.textBackground ?? textBox?.background ?? options.background
    const fillOpacity = connector.textBackgroundOpacity ?? textBox?.backgroundOpacity
    if (paints(fill) && fillOpacity !== 0) {
      const { box } = layOutText(content, area, options.measurer, LABEL_SIZE)
      const marks = { 'qrn-kit-vsdx-text-background': 'true' }
      surface.path(rectangle(box.x - 2, box.y, box.width + 4, box.height), { fill, fillOpacity, marks })
    }
    paintLines(surface, content, area, options, LABEL_SIZE)
  })
}

/** A field of the shape's data, shown beside it. */
function paintDataGraphic(surface: PageSurface, shape: VsdxShape, { measurer }: PaintOptions): void {
  const parts = dataGraphicParts(shape, measurer)
  if (!parts.length) return
  const { type } = shape.dataGraphic!
  surface.group({ marks: { 'vsdx-data-graphic': ['text', 'bar'].includes(type) ? type : 'icon' } }, () => {
    for (const { x, y, width, height, isRound, fill, fillOpacity, stroke, lines = [] } of parts) {
      const line = stroke && ({ color: stroke, width: 1, opacity: 1, dash: [], cap: 'butt', join: 'miter' } as const)
      const [radius, middle] = [width / 2, y + height / 2]
      // Two half circles, because an arc that ends where it starts draws nothing. The radius comes
      // from the width alone.
      const circle = `M ${x} ${middle} A ${radius} ${radius} 0 1 1 ${x + width} ${middle} A ${radius} ${radius} 0 1 1 ${x} ${middle} Z`
      const outline = isRound ? circle : rectangle(x, y, width, height)
      surface.path(outline, {
        ...(fill && { fill }),
        ...(fillOpacity !== undefined && { fillOpacity }),
        ...(line && { stroke: line }),
      })
      for (const [index, { text, color }] of lines.entries()) {
        const style = textStyle({ ...DATA_LETTERS, color, bold: isRound }, 10)
        // In a box the baselines lie 12 apart, the first at y + 12 and the second at y + 24; in a
        // circle the text is centred, with the baseline 3.5 below the middle.
        surface.text({
          text,
          x: isRound ? x + radius : x + 6,
          baseline: isRound ? middle + 3.5 : y + 12 * (index + 1),
          anchor: isRound ? 'middle' : 'start',
          width: measurer.width(text, style),
          style,
        })
      }
    }
  })
}
