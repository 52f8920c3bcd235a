import {
  type Box,
  type DrawingElement,
  type DrawingTextFormat,
  drawnBounds,
  scaleWithText,
  translateElements,
} from '@/graphics/shapes'
import { widthEstimate } from '@/text/fonts'
import { asSeenFromLeft } from './column-order'
import {
  OFFICE_DRAWING_VERSION,
  type OfficeDrawingPayload,
  type OfficeImagesPayload,
  type OfficeTableBorder,
  type OfficeTableCell,
  type OfficeTableCellFormat,
  type OfficeTablePayload,
} from './payload'

/** Between pictures that come together, in pixels. */
const GAP = 16

/** Pictures side by side, as large as where they were copied; nothing when that isn't known of each. */
export function drawingOfImages(payload: OfficeImagesPayload | undefined): OfficeDrawingPayload | undefined {
  if (!payload?.images.every(({ src, widthPx, heightPx }) => widthPx && heightPx && /^data:/i.test(src)))
    return undefined
  let x = 0
  const elements = payload.images.map(({ src, altText, widthPx, heightPx, rotation }, index): DrawingElement => {
    const [width, height] = [widthPx!, heightPx!]
    const box = { x, y: 0, width, height, ...(rotation && { rotation }) }
    const element = { id: `picture-${index + 1}`, kind: 'image', src, altText: altText ?? '', ...box }
    x += width + GAP
    return element as DrawingElement
  })
  // A place of its own has only what comes from a page of shapes.
  return { kind: 'office-drawing', version: OFFICE_DRAWING_VERSION, source: 'docx', elements }
}

/**
 * What a drawing becomes elsewhere, from the lowest part up. Its elements come in that order; diagrams and charts lie
 * among them (`elementsBelow`).
 */
export function stackedParts<Part>(
  elements: readonly Part[],
  objects: readonly { readonly elementsBelow?: number | undefined; readonly parts: readonly Part[] }[],
): Part[] {
  const places = objects.map(({ elementsBelow = elements.length }) => Math.min(elementsBelow, elements.length))
  const at = (place: number) => objects.flatMap(({ parts }, index) => (places[index] === place ? parts : []))
  return [...elements.flatMap((element, index) => [...at(index), element]), ...at(elements.length)]
}

/** A drawing in a part of a page: at its upper left corner, and smaller where it needs to be. */
export function drawingWithin(payload: OfficeDrawingPayload, box: Box): OfficeDrawingPayload {
  const { elements, diagrams = [], charts = [] } = payload
  const bounds = drawnBounds([...elements, ...diagrams, ...charts])
  if (!bounds) return payload
  const factor = Math.min(1, box.width / (bounds.width || 1), box.height / (bounds.height || 1))
  const placed = <One extends Box>(one: One): One => ({
    ...one,
    x: (one.x - bounds.x) * factor + box.x,
    y: (one.y - bounds.y) * factor + box.y,
    width: one.width * factor,
    height: one.height * factor,
  })
  const scaled = elements.map((element) => scaleWithText(element, factor, bounds))
  return {
    ...payload,
    // Objects of slides keep their places.
    source: 'pptx',
    elements: translateElements(scaled, box.x, box.y),
    diagrams: diagrams.map((diagram) => ({
      ...placed(diagram),
      // They count from the corner of their diagram.
      ...(diagram.shapes && { shapes: diagram.shapes.map((shape) => scaleWithText(shape, factor)) }),
    })),
    charts: charts.map(placed),
  }
}

const [COLUMN, ROW] = [96, 28]
/** About so high is a line, by the size of the font; and the room above and below, and beside the words of a box, in pixels. */
const [LINE, ROOM, SIDES] = [1.25, 10, 20]

const sizeOf = ({ format }: OfficeTableCell) => ((format?.fontSizePt ?? 11) * 4) / 3
const widthOf = (cell: OfficeTableCell, line: string) =>
  widthEstimate(line, cell.format?.fontFamily, cell.format?.bold) * sizeOf(cell)

/** On how many lines a text comes. */
function linesOf(cell: OfficeTableCell, text: string, width: number): number {
  let [lines, used] = [1, 0]
  for (const word of text.split(/(?<= )/)) {
    const needed = widthOf(cell, word.trimEnd())
    if (used > 0 && used + needed > width) [lines, used] = [lines + 1, 0]
    lines += Math.max(0, Math.ceil(needed / width) - 1)
    used = (used + widthOf(cell, word)) % width
  }
  return lines
}

/** Days of a plan stand in columns that are hardly wider than their words. */
const isTight = (cell: OfficeTableCell, width: number) =>
  cell.text.split(/\s+/).some((word) => widthOf(cell, word) + SIDES > width)
const TIGHT = 1

/** How high a cell needs to be for its words, as far as can be told without drawing them. */
function heightOfWords(cell: OfficeTableCell, width: number): number {
  const inside = Math.max(1, width - (isTight(cell, width) ? 2 * TIGHT : SIDES))
  const lines = cell.text.split('\n').reduce((sum, line) => sum + linesOf(cell, line, inside), 0)
  return lines * sizeOf(cell) * LINE + ROOM
}

/** Boxes have wider margins than cells of sheets, whose words would break where they just fitted. */
function widthsForWords(rows: OfficeTablePayload['rows'], widths: readonly number[]): readonly number[] {
  return widths.map((width, column) => {
    const needed = rows.map(({ [column]: cell }) =>
      !cell || cell.covered || (cell.columnSpan ?? 1) > 1 || cell.format?.wrapText
        ? 0
        : widthOf(cell, cell.text) * 1.05 + SIDES,
    )
    return Math.max(width, ...needed.filter((one) => one < width * 1.25))
  })
}

const GREY = '#808080'
const isDrawn = (line: OfficeTableBorder | undefined) => line !== undefined && line.style !== 'none'

function lettersOf(format: OfficeTableCellFormat): DrawingTextFormat {
  const { fontFamily, fontSizePt, bold, italic, underline, color } = format
  return {
    ...(fontFamily && { fontFamily }),
    ...(fontSizePt && { fontSizePt }),
    ...(bold && { bold }),
    ...(italic && { italic }),
    ...(underline && { underline: 'single' }),
    ...(color && { color }),
  }
}

function boxOf(
  { text, valueType, format = {}, richText = [] }: OfficeTableCell,
  plainLine: string,
  isSheet: boolean,
): Partial<DrawingElement> {
  const { fill, horizontalAlign, verticalAlign } = format
  const line = format.borders?.bottom ?? format.borders?.top
  // Only sheets put numbers on the right without saying so.
  const isNumber = isSheet && valueType !== 'string' && /^[\s\d.,+\-−%()$€£¥]+$/.test(text) && /\d/.test(text)
  const hyperlink = richText.find((run) => run.hyperlink)?.hyperlink
  return {
    text,
    ...(hyperlink && { hyperlink }),
    ...(richText.length > 1 && {
      textRuns: richText.map((run) => ({ text: run.text, format: lettersOf({ ...format, ...run.format }) })),
    }),
    textFormat: lettersOf(format),
    textAlignment: horizontalAlign === 'justify' ? 'left' : (horizontalAlign ?? (isNumber ? 'right' : 'left')),
    verticalAlignment: verticalAlign ?? 'middle',
    fill: fill ?? '#ffffff',
    stroke: isDrawn(line) ? (line?.color ?? GREY) : plainLine,
    strokeWidth: 1,
  }
}

/** A table as a group of boxes, one for each cell. */
export function drawingOfTable(table: OfficeTablePayload): OfficeDrawingPayload {
  const { source, rows, columnWidthsPx = [], rowHeightsPx = [] } = asSeenFromLeft(table)
  const starts = (count: number, sizes: readonly number[], usual: number) => {
    const edges = [0]
    for (let index = 0; index < count; index++) edges.push(edges.at(-1)! + (sizes[index] || usual))
    return edges
  }
  const isSheet = source === 'xlsx'
  const widths = isSheet ? widthsForWords(rows, columnWidthsPx) : columnWidthsPx
  const across = starts(Math.max(...rows.map(({ length }) => length)), widths, COLUMN)
  const edge = (edges: readonly number[], index: number) => edges[Math.min(index, edges.length - 1)]!
  const heights = rows.map((cells, row) => {
    const given = rowHeightsPx[row] || ROW
    // Rows of slides are as high as they are drawn there.
    if (source === 'pptx') return given
    const needed = cells.map((cell, column) => {
      if (cell.covered || (cell.rowSpan ?? 1) > 1) return 0
      return heightOfWords(cell, edge(across, column + (cell.columnSpan ?? 1)) - across[column]!)
    })
    // A line by itself fits into a row that was made for it.
    return Math.max(given, ...needed.filter((height) => height > given * 1.5))
  })
  const down = starts(rows.length, heights, ROW)
  // Cells without lines keep none beside those that have some.
  const hasLines = rows.some((cells) => cells.some(({ format }) => Object.values(format?.borders ?? {}).some(isDrawn)))
  const plainLine = hasLines ? 'none' : GREY
  const elements = rows.flatMap((cells, row) =>
    cells.flatMap((cell, column): DrawingElement[] => {
      if (cell.covered) return []
      const [x, y] = [across[column]!, down[row]!]
      const width = edge(across, column + (cell.columnSpan ?? 1)) - x
      const height = edge(down, row + (cell.rowSpan ?? 1)) - y
      const place = { id: `cell-${row + 1}-${column + 1}`, x, y, width, height, groupId: 'table' }
      const margins = isTight(cell, width) && { textMargins: { left: TIGHT, right: TIGHT } }
      return [
        {
          ...place,
          kind: 'shape',
          shapeType: 'rect',
          ...boxOf(cell, plainLine, isSheet),
          ...margins,
        } as DrawingElement,
      ]
    }),
  )
  return { kind: 'office-drawing', version: OFFICE_DRAWING_VERSION, source: 'docx', elements }
}
