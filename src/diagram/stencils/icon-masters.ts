import { formatPathData, parsePathData, pathBounds, transformPath } from '../model'
import { connectionPointsOf, type Master } from './master-text'
import { outlinePath } from './outlines'

/** A picture with its English and Chinese name: drawn in a box of 24 by 24, or an outline as other masters have it. */
export type IconRow = readonly [name: string, chinese: string, outline: string]

export type IconTables = Readonly<Record<string, readonly IconRow[]>>

/** How large a whole picture is on a page, in pixels. */
const SIZE = 72
/** Pictures leave a margin in their box. */
const DRAWN = 20

/** "2 5-9/2" as 2, 5, 7 and 9. */
function numbersOf(text: string): number[] {
  return text.split(' ').flatMap((part) => {
    const [first, last = first, step = 1] = part.split(/[-/]/).map(Number)
    return Array.from({ length: Math.floor((last! - first!) / step) + 1 }, (_, index) => first! + index * step)
  })
}

/** Pictures have one colour and no lines; each is as large as what is drawn of it. */
export function iconMasters(numbers: string, rows: readonly IconRow[]): Master[] {
  const ids = numbersOf(numbers)
  return rows.map(([name, , outline], index) => {
    const isLine = outline.startsWith('~')
    const isOwn = isLine || outline.includes('(')
    const segments = parsePathData(isOwn ? outlinePath(outline.replace('~', '')) : outline)
    const { left, top, right, bottom } = pathBounds(segments)!
    const scale = SIZE / (isOwn ? 100 : DRAWN)
    const [width, height] = [(right - left) * scale, (bottom - top) * scale]
    const inBox = (across: number, down: number) =>
      transformPath(segments, [across, 0, 0, down, -left * across, -top * down])
    return {
      id: ids[index]!,
      name,
      width,
      height,
      geometry: {
        width,
        height,
        paths: [{ d: formatPathData(inBox(scale, scale)), ...(isLine ? { noFill: true } : { noLine: true }) }],
      },
      connectionPoints: connectionPointsOf(inBox(100 / (right - left), 100 / (bottom - top))),
    }
  })
}
