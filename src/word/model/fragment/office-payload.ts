import { isChartMarkup, type NewChart, portableChartMarkup } from '@/graphics/charts'
import {
  cellDirections,
  cellItems,
  type OfficeTableItem,
  portableLink,
  sharedEmphasis,
  stackedParts,
} from '@/graphics/payloads'
import {
  type Box,
  type DrawingElement,
  drawnBounds,
  type Point,
  scaleWithText,
  selectionBounds,
  translateElements,
} from '@/graphics/shapes'
import {
  type DiagramData,
  type DrawingmlLayoutDefinition,
  portableSmartArt,
  type PortableSmartArt,
  portableSmartArtLayout,
} from '@/graphics/smartart'
import type { CellBorder, TableBlock, TableCell, WordBlock } from '../records/block'
import type { WordDrawingElement } from '../records/drawing'
import type { TextFormat } from '../records/format'
import { childrenOf, type DrawingNode, type InlineNode, type PictureNode } from '../records/inline'
import type { WordStyle, WordTableStyle } from '../records/style'
import { colorCss } from '../looks/colors'
import { resolveParagraphFormats } from '../looks/style-cascade'
import { mergeFormats } from '../looks/merge-formats'
import { resolveTableStyle, type StyledCell } from '../looks/table-style'
import { cellLines, cellStyled, linkTargetOf } from '../render/html'
import { croppedPicture } from '../render/seen-picture'
import { tableCellGrid, type TableGridEntry } from '../structure'
import { mapInlineNodes } from '../text/map-nodes'
import { blockPlainText, inlinePlainText, isEmptyInlines } from '../text/text'
import type { ClipboardFragment } from './fragment'
import { withHeldEnds } from './held-ends'
import { pastedElement } from './pasted-element'
import { markOf, portableElement } from './portable-element'
import { withWrittenScripts } from './written-notes'

/*
 * The portable records in which editors of the suite hand tables, pictures and drawings to each other. Each travels as
 * JSON; the clipboard's own readers check them.
 */

interface PayloadOf<Kind extends string> {
  readonly kind: Kind
  readonly version: 1
  readonly source?: string
}

export interface PortableBorder {
  readonly style: 'none' | 'solid' | 'dashed' | 'dotted' | 'double'
  readonly widthPt?: number
  readonly color?: string
}

interface PortableTextFormat {
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strike?: boolean
  readonly color?: string
}

interface PortableRun {
  readonly text: string
  readonly format?: PortableTextFormat
  readonly hyperlink?: string
}

export interface PortableCell {
  readonly text: string
  readonly rowSpan?: number
  readonly columnSpan?: number
  /** Lies under a merged cell. */
  readonly covered?: true
  readonly items?: readonly OfficeTableItem[]
  readonly rightToLeftLines?: readonly number[]
  /** Only where the letters differ. */
  readonly richText?: readonly PortableRun[]
  readonly format?: PortableTextFormat & {
    readonly fill?: string
    readonly horizontalAlign?: 'left' | 'center' | 'right' | 'justify'
    readonly verticalAlign?: 'top' | 'middle' | 'bottom'
    readonly borders?: Readonly<Partial<Record<Side, PortableBorder>>>
    readonly seenBorders?: Readonly<Partial<Record<Side, PortableBorder>>>
  }
}

export interface PortableTable extends PayloadOf<'office-table'> {
  readonly isRightToLeft?: true
  readonly rows: readonly (readonly PortableCell[])[]
  readonly columnWidthsPx: readonly number[]
  readonly rowHeightsPx: readonly number[]
}

export interface PortableImages extends PayloadOf<'office-images'> {
  readonly images: readonly (Pick<PictureNode, 'altText' | 'widthPx' | 'heightPx' | 'rotation'> & {
    readonly src: string
  })[]
}

interface Framed {
  readonly id: string
  readonly name?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface PortableDiagram extends Framed, PortableSmartArt {
  /** So many of the drawing's elements lie under it; all of them when it isn't said. */
  readonly elementsBelow?: number
  /** What it looks like where it was copied, from the upper left corner of its frame on. */
  readonly shapes?: readonly WordDrawingElement[]
}

export interface PortableChart extends Framed {
  readonly altText?: string
  readonly markup: string
}

export interface PortableDrawing extends PayloadOf<'office-drawing'> {
  readonly canvasWidthPx?: number
  readonly canvasHeightPx?: number
  readonly elements: readonly WordDrawingElement[]
  readonly diagrams?: readonly PortableDiagram[]
  readonly charts?: readonly PortableChart[]
}

type Side = 'top' | 'right' | 'bottom' | 'left'
const SIDES: readonly Side[] = ['top', 'right', 'bottom', 'left']
const DEFAULT_COLUMN = 80
const DEFAULT_ROW = 24

/** The one table of a fragment; nothing when there is text beside it. */
export function fragmentAsOfficeTable({
  blocks,
  styles = [],
  tableStyles = [],
}: ClipboardFragment): PortableTable | undefined {
  const tables = withWrittenScripts(blocks).filter((block) => block.type === 'table')
  const hasText = blocks.some((block) => block.type !== 'table' && blockPlainText(block).trim())
  const [table] = tables
  if (tables.length !== 1 || !table || hasText || holdsPictures(table)) return undefined
  return {
    kind: 'office-table',
    version: 1,
    source: 'docx',
    ...(table.style?.direction === 'rtl' && { isRightToLeft: true }),
    rows: portableRows(table, styles, tableStyles),
    columnWidthsPx: (table.columns ?? []).map(({ width }) => lengthPx(width) ?? DEFAULT_COLUMN),
    rowHeightsPx: table.rows.map(({ height }) => lengthPx(height) ?? DEFAULT_ROW),
  }
}

/** They travel in the copied page alone. */
const holdsPictures = (table: TableBlock): boolean => {
  let isFound = false
  mapInlineNodes([table], (node) => {
    isFound ||= node.type === 'inlinePicture'
    return node
  })
  return isFound
}

/** A full grid: readers tell a cell's column by its place in the row. */
function portableRows(
  table: TableBlock,
  styles: readonly WordStyle[],
  tableStyles: readonly WordTableStyle[],
): PortableCell[][] {
  const look = resolveTableStyle(tableStyles, table.styleId)
  const grid = tableCellGrid(table)
  const width = Math.max(0, ...grid.map((entry) => entry.columnEnd + 1))
  const rows = table.rows.map(() => Array.from({ length: width }, (): PortableCell => ({ text: '' })))
  for (const place of grid) {
    const { cell, rowIndex, rowEndIndex, columnStart, columnEnd } = place
    for (const row of rows.slice(rowIndex, rowEndIndex + 1)) {
      row.fill({ text: '', covered: true }, columnStart, columnEnd + 1)
    }
    const { format, ...said } = portableCell(cell, styles, cellStyled(table, place, tableStyles))
    const borders = seenBorders(table, place, look)
    // Words begin at the top here, which is seen beside higher cells.
    const isUneven = table.rows[rowIndex]!.cells.some(({ blocks }) => blocks.length > 1)
    const verticalAlign = format?.verticalAlign ?? (isUneven ? 'top' : undefined)
    rows[rowIndex]![columnStart] = {
      ...said,
      format: { ...format, verticalAlign, ...(borders && { seenBorders: borders }) },
    }
  }
  return rows
}

function portableText(format: TextFormat): PortableTextFormat {
  const { fontFamily, fontSizePt, bold, italic, underline, strikethrough: strike } = format
  const isUnderlined = underline !== undefined && underline !== 'none'
  return { fontFamily, fontSizePt, bold, italic, underline: isUnderlined, strike, color: colorCss(format.color) }
}

const ALIGNMENTS = {
  center: 'center',
  right: 'right',
  end: 'right',
  justify: 'justify',
  both: 'justify',
} as const

/** The first letters of a node, which may stand in a link. */
const wordsOf = (node: InlineNode): Extract<InlineNode, { type: 'text' }> | undefined =>
  node.type === 'text' ? node : childrenOf(node)?.map(wordsOf).find(Boolean)

/** The text of a cell in pieces; nothing where it has one look. */
function portableRuns({ blocks }: TableCell, marks: readonly string[], styled: TextFormat): PortableCell['richText'] {
  const runs = blocks.flatMap((block, index) => [
    ...(index > 0 ? [{ text: '\n' }] : []),
    { text: marks[index]! },
    ...(block.type === 'paragraph'
      ? block.children.map((node) => ({
          text: inlinePlainText([node]),
          format: portableText(mergeFormats(styled, wordsOf(node)?.format)),
          ...(portableLink(linkTargetOf(node)) && { hyperlink: linkTargetOf(node)! }),
        }))
      : [{ text: blockPlainText(block) }]),
  ])
  const looks = runs.flatMap((run) => ('format' in run && run.text.trim() ? [JSON.stringify(run.format)] : []))
  const isLinked = runs.some((run) => 'hyperlink' in run)
  return new Set(looks).size > 1 || isLinked ? runs.filter(({ text }) => text !== '') : undefined
}

function portableCell(cell: TableCell, styles: readonly WordStyle[], styled: StyledCell): PortableCell {
  const paragraphs = cell.blocks.filter((block) => block.type === 'paragraph')
  const [first] = paragraphs
  const words = paragraphs.flatMap(({ children }) => children).find((node) => node.type === 'text')
  // A number alone looks like the end of its paragraph.
  const ofNumber = first?.numbering && [resolveParagraphFormats(styles, first).textFormat, first.__paragraphMarkFormat]
  const format = words?.format ?? mergeFormats(...(ofNumber ?? []))
  const verticalAlign = { top: 'top', center: 'middle', middle: 'middle', bottom: 'bottom' } as const
  const numbers: number[] = []
  const lines = cell.blocks.map((block) => {
    const format = block.type === 'paragraph' && resolveParagraphFormats(styles, block).paragraphFormat
    const list = block.type === 'paragraph' ? { ...format, ...block.format } : {}
    const own = blockPlainText(block)
    const before = markOf(list, numbers, block.type === 'paragraph' ? block.numbering?.marker : undefined)
    // A number without words is what the cell says.
    const mark = own.trim() || list.listType === 'bullet' ? before : ''
    return {
      text: (mark || before.trim()) + own,
      mark,
      level: list.listLevel ?? 0,
      isNumbered: list.listType !== 'bullet',
      isRightToLeft: 'rightToLeft' in list && list.rightToLeft === true,
    }
  })
  const marks = lines.map(({ text }, index) => text.slice(0, text.length - blockPlainText(cell.blocks[index]!).length))
  const richText = portableRuns(cell, marks, styled.format)
  const { alignment, rightToLeft } = first?.format ?? {}
  // Numbers alone don't tell others that they stand in Arabic text.
  const usualSide = rightToLeft && !alignment ? 'right' : undefined
  return {
    text: lines.map(({ text }) => text).join('\n'),
    ...cellItems(lines),
    ...cellDirections(lines),
    rowSpan: Math.max(1, cell.rowSpan ?? 1),
    columnSpan: Math.max(1, cell.columnSpan ?? 1),
    ...(richText && { richText }),
    format: {
      ...sharedEmphasis(portableText(mergeFormats(styled.format, format)), richText),
      fill: colorCss(cell.shading) ?? styled.ground,
      horizontalAlign: ALIGNMENTS[alignment as keyof typeof ALIGNMENTS] ?? usualSide,
      verticalAlign: verticalAlign[cell.verticalAlign as keyof typeof verticalAlign],
      borders: cell.borders && portableBorders(cell.borders),
    },
  }
}

function portableBorders(borders: NonNullable<TableCell['borders']>) {
  return Object.fromEntries(SIDES.flatMap((side) => (borders[side] ? [[side, portableBorder(borders[side])]] : [])))
}

/** A cell's own lines, else those of its table or the table's style. */
function seenBorders(table: TableBlock, place: TableGridEntry, look: WordTableStyle | undefined) {
  const lines = cellLines(table, place, look).flatMap(([name, line]) => {
    const [, width, style, color] = /^([\d.]+)pt (\w+) (#\w+)$/.exec(line ?? '') ?? []
    return style ? [[name.replace('border-', ''), portableBorder({ style, widthPt: Number(width), color })]] : []
  })
  const seen: Partial<Record<Side, PortableBorder>> = {
    ...Object.fromEntries(lines),
    ...portableBorders(place.cell.borders ?? {}),
  }
  return Object.keys(seen).length ? seen : undefined
}

function portableBorder({ style, widthPt, color }: CellBorder): PortableBorder {
  const kind = /^(?:none|nil)$/i.test(style)
    ? 'none'
    : /double/i.test(style)
      ? 'double'
      : /dot/i.test(style)
        ? 'dotted'
        : /dash/i.test(style)
          ? 'dashed'
          : 'solid'
  return { style: kind, widthPt, color: colorCss(color) }
}

const PX_PER_UNIT: Readonly<Record<string, number>> = {
  px: 1,
  pt: 96 / 72,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
  pc: 16,
}

/** A CSS length in pixels; nothing for percentages and whatever else depends on its place. */
function lengthPx(length: string | number | undefined): number | undefined {
  if (typeof length === 'number') return length
  const [, number, unit = 'px'] = /^\s*([\d.]+)\s*(px|pt|in|cm|mm|pc)?\s*$/i.exec(length ?? '') ?? []
  return number ? Number(number) * PX_PER_UNIT[unit.toLowerCase()]! : undefined
}

/** The pictures of a fragment that holds nothing else. */
export function fragmentAsOfficeImages(fragment: ClipboardFragment): PortableImages | undefined {
  const pictures = onlyObjects(fragment, (node) => (node.type === 'inlinePicture' && node.src ? node : undefined))
  if (!pictures) return undefined
  const images = pictures.map((picture) => {
    const { altText, widthPx, heightPx, rotation } = picture
    return { src: croppedPicture(picture), altText, widthPx, heightPx, ...(rotation && { rotation }) }
  })
  return { kind: 'office-images', version: 1, source: 'docx', images }
}

/** By the ids of their nodes, in pixels of the page that they share. */
type DrawingPlaces = ReadonlyMap<string, Point>

/** The drawings of a fragment that holds nothing else. */
export function fragmentAsOfficeDrawing(
  fragment: ClipboardFragment,
  places?: DrawingPlaces,
): PortableDrawing | undefined {
  const drawings = onlyObjects(fragment, (node) => (node.type === 'inlineDrawing' ? node : undefined))
  if (places && drawings?.every(({ id }) => places.has(id))) return drawingsAmongText(fragment, places)?.drawing
  return drawings && portableDrawing(drawings, fragment.styles)
}

/** Between objects that stood in different places of a text, in pixels. */
const GAP = 16

/** The drawings that stand among the text of a fragment, in their places or in rows, and the ids of their nodes. */
export function drawingsAmongText(
  { blocks, styles }: ClipboardFragment,
  places?: DrawingPlaces,
):
  | {
      readonly drawing: PortableDrawing
      readonly ids: readonly string[]
      /** Each by itself. */
      readonly parts: readonly (readonly [id: string, part: PortableDrawing])[]
    }
  | undefined {
  const found: {
    readonly id: string
    readonly height: number
    readonly part: PortableDrawing
    readonly bounds: Box
  }[] = []
  mapInlineNodes(blocks, (node) => {
    const part = node.type === 'inlineDrawing' ? portableDrawing([node], styles) : undefined
    const bounds = part && selectionBounds([...part.elements, ...(part.diagrams ?? []), ...(part.charts ?? [])])
    if (bounds && node.type === 'inlineDrawing') {
      const { id, __docxBehindDocument: isBehind, __docxStackHeight: height = 0 } = node
      found.push({ id, height: isBehind ? height - 2 ** 32 : height, part, bounds })
    }
    return node
  })
  if (found.length === 0) return undefined
  // What lies over others in the document does so elsewhere.
  if (places) found.sort((a, b) => a.height - b.height)
  const placed = found.flatMap(({ id, bounds }) => {
    const place = places?.get(id)
    return place ? [{ ...bounds, x: bounds.x + place.x, y: bounds.y + place.y }] : []
  })
  const inRow = Math.round(Math.sqrt(found.length - placed.length))
  const across = Math.max(...found.map(({ bounds }) => bounds.width)) + GAP
  // Below those that have places.
  const { x: left = 0, y = 0, height = -GAP } = selectionBounds(placed) ?? {}
  let [top, next, count] = [0, y + height + GAP, 0]
  const parts = found.map(({ id, part, bounds }) => {
    const rowPlace = () => {
      const column = count++ % inRow
      if (column === 0) top = next
      next = Math.max(next, top + bounds.height + GAP)
      return { x: left + column * across - bounds.x, y: top - bounds.y }
    }
    const { x: dx, y: dy } = places?.get(id) ?? rowPlace()
    const moved = <One extends Framed>(one: One): One => ({ ...one, x: one.x + dx, y: one.y + dy })
    return {
      elements: translateElements(part.elements as readonly DrawingElement[], dx, dy) as readonly WordDrawingElement[],
      diagrams: (part.diagrams ?? []).map(moved),
      charts: (part.charts ?? []).map(moved),
    }
  })
  const drawing: PortableDrawing = {
    kind: 'office-drawing',
    version: 1,
    source: 'docx',
    elements: parts.flatMap(({ elements }) => elements),
    diagrams: parts.flatMap(({ diagrams }) => diagrams),
    charts: parts.flatMap(({ charts }) => charts),
  }
  return { drawing, ids: found.map(({ id }) => id), parts: found.map(({ id, part }) => [id, part] as const) }
}

function portableDrawing(
  drawings: readonly DrawingNode[],
  styles: readonly WordStyle[] = [],
): PortableDrawing | undefined {
  const diagrams = drawings.flatMap((drawing): PortableDiagram[] => {
    const diagram = smartArtAsPortableDiagram(drawing)
    const shapes = drawing.elements.map((element) => portableElement(element, styles))
    return diagram ? [shapes.length > 0 ? { ...diagram, shapes } : diagram] : []
  })
  const charts = drawings.flatMap((drawing) => portableChart(drawing) ?? [])
  const whole = new Set([...diagrams, ...charts].map(({ id }) => id))
  const elements = drawings.flatMap(({ id, elements: own }) =>
    whole.has(id) ? [] : own.map((element) => portableElement(element, styles)),
  )
  if (elements.length + diagrams.length + charts.length === 0) return undefined
  return {
    kind: 'office-drawing',
    version: 1,
    source: 'docx',
    canvasWidthPx: Math.max(...drawings.map(({ widthPx = 0 }) => widthPx)),
    canvasHeightPx: Math.max(...drawings.map(({ heightPx = 0 }) => heightPx)),
    elements,
    diagrams,
    ...(charts.length > 0 && { charts }),
  }
}

/** Whether a fragment consists of pictures and drawings, as somebody copies them for another editor. */
export const holdsOnlyObjects = (fragment: ClipboardFragment): boolean =>
  onlyObjects(fragment, (node) =>
    node.type === 'inlinePicture' || node.type === 'inlineDrawing' ? node : undefined,
  ) !== undefined

/** What copied text boxes say, for programs that take only texts: lists and tables stay what they are. */
export function textsOfBoxes(fragment: ClipboardFragment): readonly WordBlock[] | undefined {
  const boxes = onlyObjects(fragment, (node) =>
    node.type === 'inlineDrawing' && !node.advancedObject && node.elements.every(({ textBlocks }) => textBlocks?.length)
      ? node
      : undefined,
  )
  // Empty lines at the end are nothing that they say.
  const said = (blocks: readonly WordBlock[]) =>
    blocks.slice(0, blocks.findLastIndex((block) => block.type !== 'paragraph' || !isEmptyInlines(block.children)) + 1)
  return boxes?.flatMap(({ elements }) => elements.flatMap(({ textBlocks = [] }) => said(textBlocks)))
}

/** All objects of one kind; nothing when there is none or something else beside them. White space doesn't count. */
function onlyObjects<Node>({ blocks }: ClipboardFragment, pick: (node: InlineNode) => Node | undefined) {
  const found: Node[] = []
  const isOnly = (nodes: readonly InlineNode[]): boolean =>
    nodes.every((node) => {
      const object = pick(node)
      if (object) return found.push(object) > 0
      const children = childrenOf(node)
      if (children) return isOnly(children)
      return node.type === 'text' ? !node.text.trim() : node.type === 'tab' || node.type === 'break'
    })
  const isAll = blocks.every((block) => block.type === 'paragraph' && isOnly(block.children))
  return isAll && found.length > 0 ? found : undefined
}

interface SmartArtObject {
  readonly data?: DiagramData
  readonly layout?: DrawingmlLayoutDefinition
  readonly appearance?: unknown
}

const frameOf = ({ id, name, widthPx: width = 0, heightPx: height = 0 }: DrawingNode): Framed => ({
  id,
  ...(name !== undefined && { name }),
  x: 0,
  y: 0,
  width,
  height,
})

/** Nothing for a drawing that is no SmartArt, or an empty one. */
export function smartArtAsPortableDiagram(drawing: DrawingNode): PortableDiagram | undefined {
  if (drawing.advancedObject?.kind !== 'smartArt') return undefined
  const { data = {}, layout, appearance } = drawing.advancedObject as SmartArtObject
  const content = portableSmartArt(data, layout, appearance)
  return content && { ...frameOf(drawing), ...content }
}

interface ChartObject {
  readonly markup?: string
  readonly data?: { readonly drawing?: NewChart }
}

function portableChart(drawing: DrawingNode): PortableChart | undefined {
  if (drawing.advancedObject?.kind !== 'chart') return undefined
  const { markup: own, data } = drawing.advancedObject as ChartObject
  const markup = portableChartMarkup(own, data?.drawing)
  const { altText } = drawing
  return markup === undefined ? undefined : { ...frameOf(drawing), ...(altText && { altText }), markup }
}

const farthest = (edges: readonly number[], least: number) => Math.max(least, ...edges)

/** The width of the text on most pages. */
const TEXT_WIDTH = 600

/** Slides and sheets are larger than what was copied from them, and than the text of a page. */
function drawnPart({ source, elements, canvasWidthPx, canvasHeightPx }: PortableDrawing, widest: number) {
  const bounds = drawnBounds(elements)
  const isSheet = source === 'pptx' || source === 'vsdx'
  const ends = (side: (one: WordDrawingElement) => number, least: number) => farthest(elements.map(side), least)
  const whole =
    isSheet && bounds
      ? bounds
      : {
          x: 0,
          y: 0,
          width: canvasWidthPx ?? ends(({ x, width }) => x + width, 80),
          height: canvasHeightPx ?? ends(({ y, height }) => y + height, 60),
        }
  const factor = Math.min(1, widest / (whole.width || 1))
  const isMoved = factor < 1 || whole === bounds
  return {
    widthPx: Math.max(1, whole.width * factor),
    heightPx: Math.max(1, whole.height * factor),
    elements: isMoved ? elements.map((element) => scaleWithText(element, factor, whole)) : elements,
  }
}

/** What a payload has for a drawing that is there already. */
export const officeDrawingElements = (payload: PortableDrawing): readonly WordDrawingElement[] =>
  withHeldEnds(drawnPart(payload, TEXT_WIDTH).elements.map(pastedElement))

const isTouching = (one: Box, other: Box) =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height

/** Diagrams come as shapes of the drawing where others lie on theirs: a frame goes on marking what it marked. */
function withMarkedDiagrams(payload: PortableDrawing): PortableDrawing {
  const { elements, diagrams = [] } = payload
  const boxes = elements.map((element) => selectionBounds([element])!)
  const marked = new Map(
    diagrams.flatMap((diagram) => {
      const { id, x, y, shapes = [], elementsBelow } = diagram
      const placed = translateElements(shapes as readonly DrawingElement[], x, y)
      const parts = placed.map((shape, index) => {
        const { fromElementId: _, toElementId: __, ...own } = shape
        return { ...own, id: `${id}-${index + 1}` } as WordDrawingElement
      })
      const isMarked = parts.some((part) => boxes.some((box) => isTouching(box, selectionBounds([part])!)))
      return isMarked ? [[diagram, { elementsBelow, parts }] as const] : []
    }),
  )
  if (marked.size === 0) return payload
  return {
    ...payload,
    elements: stackedParts(elements, [...marked.values()]).map((element, zIndex) => ({ ...element, zIndex })),
    diagrams: diagrams.filter((diagram) => !marked.has(diagram)),
  }
}

/** What stands above comes first, then what stands further left. */
const readingOrder = (one: Box, other: Box): number =>
  one.y + one.height <= other.y ? -1 : other.y + other.height <= one.y ? 1 : one.x - other.x

/**
 * What stands above a diagram or chart and what stands below it are drawings of their own: one around them all would
 * leave the room between them empty. Joined shapes stay together.
 */
function partsBetween(elements: PortableDrawing['elements'], framed: readonly Box[]) {
  const isJoined = elements.some(({ fromElementId, toElementId }) => fromElementId || toElementId)
  if (isJoined) return [elements]
  const isAbove = (one: Box, other: Box) => one.y + one.height <= other.y
  const places = elements.map((element) => {
    const box = selectionBounds([element])!
    return framed.filter((object) => isAbove(object, box)).length
  })
  return [...new Set(places)].map((place) => elements.filter((_, index) => places[index] === place))
}

/** A paragraph that holds the drawings of a payload, none wider than `widest` pixels. The time makes its ids. */
export function officeDrawingToFragment(
  payload: PortableDrawing,
  widest = TEXT_WIDTH,
  now = Date.now(),
): ClipboardFragment {
  const stamp = `portable-${now.toString(36)}`
  const arranged = withMarkedDiagrams(payload)
  const { elements, diagrams = [], charts = [] } = arranged
  // Pictures alone are pictures of the text, without a canvas around them.
  const arePictures =
    elements.length > 0 && elements.every(({ kind, src, rotation }) => kind === 'image' && src && !rotation)
  const pictures = (arePictures ? elements : []).map((element, i): InlineNode => {
    const { src, altText = '' } = element
    const { widthPx, heightPx } = inText(element, widest)
    return { id: `${stamp}-picture-${i + 1}`, type: 'inlinePicture', src, altText, widthPx, heightPx } as InlineNode
  })
  const parts = arePictures || elements.length === 0 ? [] : partsBetween(elements, [...diagrams, ...charts])
  const drawings = parts.map((part, i) => {
    const drawn = drawnPart({ ...arranged, elements: part }, widest)
    const node: DrawingNode = {
      id: `${stamp}-drawing${i > 0 ? `-${i + 1}` : ''}`,
      type: 'inlineDrawing',
      name: 'Pasted drawing',
      wrap: 'inline',
      ...drawn,
      // Slides and sheets say by their order alone what lies on what, such as labels on their lines.
      elements: withHeldEnds(drawn.elements.map((element, zIndex) => ({ zIndex, ...pastedElement(element) }))),
    }
    return { box: selectionBounds(part)!, node }
  })
  const smartArt = diagrams.map((diagram, i): DrawingNode => ({
    ...inText(diagram, widest),
    elements: shapesInText(diagram, widest),
    id: `${stamp}-diagram-${i + 1}`,
    name: diagram.name ?? 'Pasted SmartArt',
    advancedObject: smartArtFromDiagram(diagram),
  }))
  const drawnCharts = charts.flatMap((chart, i): { box: Box; node: DrawingNode }[] => {
    const { name = 'Pasted chart', altText, markup } = chart
    if (!isChartMarkup(markup)) return []
    // Its record is read from the markup, in the colours of the document.
    const advancedObject = { kind: 'chart' as const, editable: true, markup }
    const node = {
      ...inText(chart, widest),
      id: `${stamp}-chart-${i + 1}`,
      name,
      ...(altText && { altText }),
      advancedObject,
    }
    return [{ box: chart, node }]
  })
  const objects = [
    ...drawings,
    ...diagrams.map((box, index) => ({ box, node: smartArt[index]! })),
    ...drawnCharts,
  ].toSorted((one, other) => readingOrder(one.box, other.box))
  const nodes: readonly InlineNode[] = [...pictures, ...objects.map(({ node }) => node)]
  const width = nodes.reduce((sum, node) => sum + ((node as { widthPx?: number }).widthPx ?? 0), 0)
  const areStacked = parts.length > 1
  // Lines of one paragraph would keep together, and leave much of a page empty.
  const lines = width > widest || areStacked ? nodes.map((node) => [node]) : [nodes]
  const blocks = lines.map((children, index) => ({
    id: `${stamp}-paragraph${index > 0 ? `-${index + 1}` : ''}`,
    type: 'paragraph' as const,
    format: {},
    children,
  }))
  return { version: 1, blocks }
}

/** An object among the text, no wider than it. */
function inText({ width, height }: Pick<Framed, 'width' | 'height'>, widest: number) {
  const factor = Math.min(1, widest / (width || 1))
  const size = { widthPx: width * factor, heightPx: height * factor }
  return { type: 'inlineDrawing', ...size, wrap: 'inline', elements: [] } as const
}

/** The shapes of a diagram are painted as a whole, and each says one text. Without them it is drawn anew. */
const shapesInText = ({ shapes = [], width }: PortableDiagram, widest: number): readonly WordDrawingElement[] =>
  shapes.map((shape, zIndex) => {
    const scaled = scaleWithText(shape as DrawingElement, Math.min(1, widest / (width || 1))) as WordDrawingElement
    const { textBlocks: _, ...element } = pastedElement(scaled)
    return { ...element, zIndex }
  })

function smartArtFromDiagram(diagram: PortableDiagram) {
  const { id, nodes, connections, layout, layoutId, isReversed, appearance } = diagram
  const links = connections?.length
    ? connections
    : nodes.flatMap((node) => (node.parentId ? [{ sourceId: node.parentId, targetId: node.id }] : []))
  return {
    kind: 'smartArt' as const,
    relId: `portable-${id}-data`,
    layoutRelId: `portable-${id}-layout`,
    quickStyleRelId: `portable-${id}-style`,
    colorRelId: `portable-${id}-colors`,
    data: {
      points: nodes.map(({ text }) => text),
      nodes: nodes.map(({ id: nodeId, text, picture }) => ({
        id: nodeId,
        text,
        type: picture?.source ? 'pic' : 'node',
        pictureSource: picture?.source,
        presentationName: picture?.altText,
      })),
      connections: links.map((link, i) => ({ ...link, id: `${id}-connection-${i + 1}` })),
      ...(isReversed && { direction: 'rev' }),
    },
    layout: layoutId ? portableSmartArtLayout(diagram) : { hint: layout, title: layout, category: layout },
    appearance,
    editable: true,
    structureDirty: true,
    appearanceDirty: true,
    layoutDirty: true,
  }
}
