import {
  type CellInput,
  type CellPosition,
  columnPixelsOf,
  estimateCellTextHeight,
  type SpreadsheetAction,
  type WorksheetState,
} from '../../session'
import { askedSize, shownSize } from '@/ui/canvas'
import { pictureSize } from '../commands/picture-commands'
import { type CopiedPicture, PICTURE } from './read-html-table'

/*
 * Pictures of copied pages. Those between paragraphs lie in rows that were left for them, those of cells on their cells.
 */

/** Between a picture and the sides of its cell, in pixels. */
const MARGIN = 2
/** Of the pictures of a cell, in pixels. */
const HIGHEST = 400

/** A copied page that says how large each of its pictures is, as the rows below depend on that. */
export async function withPictureSizes(html: string): Promise<string> {
  if (!/<img\b[^>]*\ssrc=["']?data:image\//i.test(html)) return html
  const page = new DOMParser().parseFromString(html, 'text/html')
  const measure = async (image: HTMLImageElement) => {
    const asked = askedSize(image)
    if (asked.width && asked.height) return
    const { width, height } = shownSize(asked, await pictureSize(await (await fetch(image.src)).blob()))
    Object.assign(image.style, { width: `${width}px`, height: `${height}px` })
  }
  await Promise.all(Array.from(page.querySelectorAll<HTMLImageElement>(PICTURE), measure))
  return page.documentElement.outerHTML
}

/** Pictures of cells are as large as they can be without covering the next words. */
export function pagePictureActions(
  pictures: readonly CopiedPicture[],
  cells: readonly (readonly CellInput[])[],
  sheet: WorksheetState,
  start: CellPosition,
): SpreadsheetAction[] {
  const heights = new Map<number, number>()
  const places = new Map<string, CopiedPicture[]>()
  for (const picture of pictures) {
    const { row, column } = picture
    const place = column === undefined ? `${places.size}` : `${row},${column}`
    places.set(place, [...(places.get(place) ?? []), picture])
  }
  const actions = [...places.values()].flatMap((together) => {
    const [{ row, column }] = together as [CopiedPicture]
    const isInCell = column !== undefined
    const factor = isInCell ? factorOf(together, roomOf(cells[row]!, column, sheet, start.column)) : 1
    let offsetX = MARGIN
    return together.map(({ src, altText, width, height }): SpreadsheetAction => {
      // Rules of newsletters are thinner than a pixel.
      const size = { width: Math.max(1, width * factor), height: Math.max(1, height * factor) }
      const place = { row: start.row + row, column: start.column + (column ?? 0), offsetX, offsetY: MARGIN }
      offsetX += size.width + MARGIN
      if (isInCell) heights.set(row, Math.max(heights.get(row) ?? 0, size.height + 2 * MARGIN))
      const options = { ...(altText && { altText }), anchor: { ...place, ...size } }
      return { type: 'drawing.image.add', sheet: sheet.id, data: src, options }
    })
  })
  const rows = Array.from(heights, ([row, height]): SpreadsheetAction => {
    const texts = cells[row]!.map(({ value, style }, column) => {
      const width = columnPixelsOf(sheet, start.column + column)
      const text = value ? estimateCellTextHeight(String(value), style ?? undefined, width) : 0
      // Words stand below the pictures of their own cell.
      return places.has(`${row},${column}`) ? text + height * 0.75 : text
    })
    const size = Math.min(409, Math.max(...texts, 16))
    return { type: 'row.height.set', sheet: sheet.id, index: start.row + row, count: 1, size }
  })
  return [...rows, ...actions]
}

function factorOf(together: readonly CopiedPicture[], room: number): number {
  const width = together.reduce((sum, one) => sum + one.width + MARGIN, MARGIN)
  return Math.min(1, room / width, HIGHEST / Math.max(...together.map(({ height }) => height)))
}

/** From a cell to the next one that says something, in pixels. */
function roomOf(row: readonly CellInput[], column: number, sheet: WorksheetState, first: number): number {
  const next = row.findIndex(({ value }, at) => at > column && value)
  if (next < 0) return Infinity
  return Array.from({ length: next - column }, (_, at) => columnPixelsOf(sheet, first + column + at)).reduce(
    (sum, width) => sum + width,
  )
}

/** The words of cells with pictures stand at the bottom. */
export const belowPictures = (
  cells: readonly (readonly CellInput[])[],
  pictures: readonly CopiedPicture[],
): readonly (readonly CellInput[])[] =>
  cells.map((row, at) =>
    row.map((cell, column) => {
      const hasPicture = cell.value && pictures.some((one) => one.row === at && one.column === column)
      return hasPicture ? { ...cell, style: { ...cell.style, verticalAlignment: 'bottom' } } : cell
    }),
  )
