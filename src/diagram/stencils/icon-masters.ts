import { formatPathData, parsePathData, pathBounds, transformPath } from '../model'
import type { Art } from './art'
import { connectionPointsOf, type Master } from './master-text'
import { outlinePath } from './outlines'

/**
 * A picture with its English and Chinese name: drawn in a box of 24 by 24, an outline as other masters have it, or art.
 */
export type IconRow = readonly [name: string, chinese: string, outline: string | Art]

export type IconTables = Readonly<Record<string, readonly IconRow[]>>

/** How large a whole picture is on a page, in pixels, and several pictures together at most. */
const SIZE = 72
const LARGEST = 144
/** Pictures leave a margin in their box, so that this much of it is drawn. */
const DRAWN = 20
const ART_DRAWN = 28

/** "2 5-9/2" as 2, 5, 7 and 9. */
function numbersOf(text: string): number[] {
  return text.split(' ').flatMap((part) => {
    const [first, last = first, step = 1] = part.split(/[-/]/).map(Number)
    return Array.from({ length: Math.floor((last! - first!) / step) + 1 }, (_, index) => first! + index * step)
  })
}

interface Drawn {
  readonly parts: readonly string[]
  /** How much of its box a whole picture takes. */
  readonly drawn: number
  readonly isLine?: boolean
}

function drawnOf(outline: string | Art): Drawn {
  if (typeof outline !== 'string') return { parts: outline, drawn: ART_DRAWN }
  const isLine = outline.startsWith('~')
  if (!isLine && !outline.includes('(')) return { parts: [outline], drawn: DRAWN }
  return { parts: [outlinePath(outline.replace('~', ''))], drawn: 100, isLine }
}

/** Pictures have one colour and no lines; each is as large as what is drawn of it. */
export function iconMasters(numbers: string, rows: readonly IconRow[]): Master[] {
  const ids = numbersOf(numbers)
  return rows.map(([name, , outline], index) => {
    const { parts, drawn, isLine } = drawnOf(outline)
    const sections = parts.map((d) => parsePathData(d))
    const { left, top, right, bottom } = pathBounds(sections.flat())!
    const scale = Math.min(SIZE / drawn, LARGEST / Math.max(right - left, bottom - top))
    const [width, height] = [(right - left) * scale, (bottom - top) * scale]
    const inBox = (across: number, down: number) => [across, 0, 0, down, -left * across, -top * down] as const
    return {
      id: ids[index]!,
      name,
      width,
      height,
      geometry: {
        width,
        height,
        paths: sections.map((segments) => ({
          d: formatPathData(transformPath(segments, inBox(scale, scale))),
          ...(isLine ? { noFill: true } : { noLine: true }),
        })),
      },
      connectionPoints: connectionPointsOf(
        transformPath(sections.flat(), inBox(100 / (right - left), 100 / (bottom - top))),
      ),
    }
  })
}
