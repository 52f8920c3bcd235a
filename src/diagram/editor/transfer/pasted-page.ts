/*
 * Turns copied HTML into elements and tables for a page. Text, pictures and tables have separate
 * readers, each parsing the HTML anew, and the one for tables also hands back what stands around
 * them. Pictures and text boxes start at 0, 0. Lists of elements can then be shrunk to the room of
 * a page and stacked, which moves them and renumbers them so that lines still find their boxes.
 */
import { OFFICE_TABLE_VERSION, type OfficeTableCell, type OfficeTablePayload } from '@/graphics/payloads'
import { type DrawingElement, formatPathData, parsePathData, scaleWithText, transformPath } from '@/graphics/shapes'
import { toDataUrl } from '@/ooxml'
import { normalizeHexColor } from '@/ui/base'
import {
  colorOfWords,
  convertMetafileImages,
  darkenLetters,
  takePicturesOut,
  writeCellStyles,
  writeOutPage,
} from '@/ui/canvas'
import {
  seenBoundsOf,
  shiftElement,
  VSDX_TEXT_MARGINS,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
  type VsdxShape,
} from '../../model'
import { heightForText, TEXT_BOX, withLetterSizes } from '../new-elements'
import { emphasizedText, isBoldWeight } from './pasted-text'

/*
 * Copied pages on the stage of a drawing: their text in a box, below it their tables as boxes and their pictures.
 */

/** Text as people would read it, whatever stood around it. */
export function textOfHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // The body's textContent would include the code inside scripts and styles.
  for (const element of Array.from(body.querySelectorAll('script, style, iframe, object, embed, svg, math, form'))) {
    element.remove()
  }
  return body.textContent
}

/** New pictures are no higher. */
const PICTURE_ROOM = 240

/** Pictures whose bytes stand in the copied text itself. */
export async function picturesOfHtml(html: string): Promise<readonly VsdxImage[]> {
  if (!/<img\b/i.test(html)) return []
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const found = Array.from(body.querySelectorAll('img')).filter(({ src }) => /^data:image\//i.test(src))
  const pictures = await Promise.all(
    found.map(async (image, index): Promise<readonly VsdxImage[]> => {
      const [file] = await convertMetafileImages([await (await fetch(image.src)).blob()])
      // A picture that can't be decoded is left out; the others keep their order and numbers.
      const drawn = file && (await createImageBitmap(file).catch(() => undefined))
      if (!drawn) return []
      const size = (name: 'width' | 'height') =>
        Number.parseFloat(image.style[name] || (image.getAttribute(name) ?? '')) || 0
      const width = size('width') || drawn.width
      // A given height counts only together with a width; otherwise the proportions decide. A
      // bitmap of 800 by 600 with width 400 alone becomes 300 high, and the factor 240 / 300 then
      // makes it 320 by 240.
      const height = size('width') && size('height') ? size('height') : (width * drawn.height) / drawn.width
      const factor = Math.min(1, PICTURE_ROOM / height)
      const src = toDataUrl(new Uint8Array(await file.arrayBuffer()), file.type)
      const place = { x: 0, y: 0, width: width * factor, height: height * factor }
      const identity = { id: `picture-${index + 1}`, sourceShapeId: -1, zIndex: index }
      return [{ ...identity, ...place, kind: 'image', src, altText: image.alt } as VsdxImage]
    }),
  )
  return pictures.flat()
}

export interface CopiedTables {
  readonly tables: readonly OfficeTablePayload[]
  /** What stands around them. */
  readonly around: string
}

/** The tables of copied HTML. */
export function tablesOfHtml(html: string): CopiedTables {
  if (!/<table\b/i.test(html)) return { tables: [], around: html }
  const page = new DOMParser().parseFromString(html, 'text/html')
  const { body } = page
  // These passes change the page in place and come before tableOf, which reads colours, weights
  // and alignment from the cells' inline styles.
  writeCellStyles(page)
  writeOutPage(body)
  darkenLetters(body, () => false)
  takePicturesOut(body)
  // A table inside a cell is no table of its own here; its words count as text of the outer cell.
  const found = [...body.querySelectorAll('table')].filter((table) => !table.parentElement?.closest('table'))
  const tables = found.map(tableOf).filter(({ rows }) => rows.some(({ length }) => length > 0))
  // Tables without cells go too, though they are not among those returned.
  for (const table of found) table.remove()
  return { tables, around: body.innerHTML }
}

/** The height of a line in letters of the usual size, and the room beside and below them. */
const [LINE, BESIDE, BELOW] = [20, 24, 12]

const SIDES = ['left', 'center', 'right', 'justify'] as const

function tableOf(table: HTMLTableElement): OfficeTablePayload {
  const pen = document.createElement('canvas').getContext('2d')
  const widthOf = (line: string, { bold }: OfficeTableCell['format'] & object = {}) => {
    if (!pen) return line.length * 8
    pen.font = `${bold ? 'bold ' : ''}16px Arial, sans-serif`
    return pen.measureText(line).width
  }
  const textOf = (node: Node) => node.textContent!.replaceAll(/\s+/g, ' ').trim()
  // All rows exist from the start, because a cell with a rowSpan writes into the rows below.
  const rows = Array.from(table.rows, () => [] as OfficeTableCell[])
  const columnWidthsPx: number[] = []
  for (const [row, { cells }] of Array.from(table.rows).entries()) {
    let column = 0
    for (const cell of cells) {
      // Places taken by earlier spans are passed over: under a first cell with rowSpan 2, the next
      // row begins at column 1. This is also what moves on after each cell, as column is not
      // raised elsewhere.
      while (rows[row]![column]) column++
      const { rowSpan, colSpan: columnSpan } = cell
      for (const line of rows.slice(row, row + rowSpan)) {
        // The cell's own place is marked as well and gets its real content further down. Rows past
        // the end of the table are cut off by slice.
        for (let under = 0; under < columnSpan; under++) line[column + under] = { text: '', covered: true }
      }
      const text =
        emphasizedText(cell.innerHTML, true)
          ?.map((run) => run.text)
          .join('')
          .trim() ?? textOf(cell)
      const boldParts = [...cell.querySelectorAll<HTMLElement>('b, strong, [style*="font-weight"]')]
      // A cell is bold only if one bold element holds all its words, so a bold "Total" before a
      // plain "5" doesn't count. Failing that, the cell's own weight decides, then whether it is a
      // heading cell.
      const isBold =
        boldParts.some((one) => (isBoldWeight(one.style.fontWeight) ?? true) && textOf(one) === textOf(cell)) ||
        (isBoldWeight(cell.style.fontWeight) ?? cell.localName === 'th')
      const { backgroundColor } = cell.style
      // No fill for a fully transparent colour. The ending alone won't do: rgb(255, 0, 0) also
      // ends in a zero but is plain red.
      const fill = /,\s*0\)$/.test(backgroundColor) && backgroundColor.startsWith('rgba') ? '' : backgroundColor
      const color = normalizeHexColor(colorOfWords(cell))
      const horizontalAlign = SIDES.find((side) => side === cell.style.textAlign)
      const format = {
        ...(isBold && { bold: true }),
        ...(horizontalAlign && { horizontalAlign }),
        ...(fill && { fill: normalizeHexColor(fill) }),
        ...(color && { color }),
      }
      rows[row]![column] = { text, rowSpan, columnSpan, format }
      const longest = Math.max(...text.split('\n').map((line) => widthOf(line, format)))
      const width = columnSpan > 1 ? 0 : Math.min(240, Math.ceil(longest) + BESIDE)
      columnWidthsPx[column] = Math.max(columnWidthsPx[column] ?? 64, width)
    }
  }
  // Array.from also visits holes in a row, which map would leave as they are.
  const filled = rows.map((row) => Array.from(row, (cell): OfficeTableCell => cell ?? { text: '' }))
  const rowHeightsPx = filled.map((row) => {
    const lines = row.map(({ text, format, columnSpan = 1, rowSpan = 1 }, column) => {
      const width = columnWidthsPx.slice(column, column + columnSpan).reduce((sum, one = 64) => sum + one, 0)
      const room = (width || 96) - BESIDE / 2
      const needed = text.split('\n').map((line) => Math.max(1, Math.ceil(widthOf(line, format) / room)))
      // A cell shares its lines among its rows: 5 lines over 2 rows ask for 3 in each.
      return Math.ceil(needed.reduce((sum, one) => sum + one, 0) / rowSpan)
    })
    return Math.max(1, ...lines) * LINE + BELOW
  })
  return {
    kind: 'office-table',
    version: OFFICE_TABLE_VERSION,
    rows: filled,
    columnWidthsPx: Array.from(columnWidthsPx, (width) => width ?? 64),
    rowHeightsPx,
  }
}

/** As high as its text. */
export function textBoxOf(text: string, textRuns: VsdxShape['textRuns'], width: number): VsdxShape {
  const box: VsdxShape = {
    id: 'text',
    sourceShapeId: -1,
    ...TEXT_BOX,
    x: 0,
    y: 0,
    width,
    height: 28,
    text,
    ...(textRuns && { textRuns }),
    zIndex: 0,
  }
  // The height of 28 only fills the field until the text is measured.
  return { ...box, height: heightForText(box) }
}

const GAP = 16
/** What stays free beside things on a page. */
export const EDGE = 20

export type PageSize = Pick<VsdxPage, 'width' | 'height'>

/** Slides are wider than most pages: what comes from them is made as small as the page asks, with its letters. */
export function fittedOn({ width, height }: PageSize, elements: readonly VsdxElement[]): readonly VsdxElement[] {
  const bounds = seenBoundsOf(elements)
  if (!bounds) return elements
  // Never enlarges. On a page of 800 by 600, things 1520 by 500 get 760 / 1520 = 0.5, the smaller
  // of the two ratios.
  const factor = Math.min(1, (width - 2 * EDGE) / bounds.width, (height - 2 * EDGE) / bounds.height)
  if (factor >= 1) return elements
  return elements.map((element) => {
    // The room around words shrinks with them, also where it is the usual one.
    const hasWords = element.kind === 'shape' && element.text
    // The usual margins come first, so those the element has itself win.
    const whole = hasWords
      ? { ...withLetterSizes(element), textMargins: { ...VSDX_TEXT_MARGINS, ...element.textMargins } }
      : element
    const scaled = scaleWithText(whole as DrawingElement, factor) as VsdxElement
    // A line that goes straight has its way along.
    return scaled.kind === 'connector' && scaled.path
      ? { ...scaled, path: formatPathData(transformPath(parsePathData(scaled.path), [factor, 0, 0, factor, 0, 0])) }
      : scaled
  })
}

/** The parts of a page in its order. Each counts its elements from -1 down. */
export function belowOneAnother(parts: readonly (readonly VsdxElement[])[]): VsdxElement[] {
  // Where the next part starts, and how many elements came before it. After three elements, number
  // -1 of the next part becomes -1 - 3 = -4.
  let [top, before] = [0, 0]
  return parts.flatMap((elements, part) => {
    const bounds = seenBoundsOf(elements)
    // An empty part takes up no gap.
    if (!bounds) return []
    // Parts don't know one another's names and numbers, by which lines hold on to their boxes.
    const counted = (name: 'sourceShapeId' | 'fromShapeId' | 'toShapeId', element: VsdxElement) => {
      const number = (element as Partial<VsdxConnector>)[name]
      return number === undefined ? {} : { [name]: number - before }
    }
    const moved = elements.map((element) => ({
      ...shiftElement(element, -bounds.x, top - bounds.y),
      id: `${part}-${element.id}`,
      ...counted('sourceShapeId', element),
      ...counted('fromShapeId', element),
      ...counted('toShapeId', element),
      ...(element.groupId && { groupId: `${part}-${element.groupId}` }),
    }))
    top += bounds.height + GAP
    // Raised only after the part is renumbered, since counted reads it.
    before += elements.length
    return moved as VsdxElement[]
  })
}
