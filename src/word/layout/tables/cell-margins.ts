import {
  collectTextSpans,
  type CssDeclarations,
  type ParagraphBlock,
  type TableBlock,
  type TableCell,
} from '@/word/model'
import { lengthPx, pointsToPx } from '../rules/lengths'
import type { SideWidths } from './borders'

type Side = keyof SideWidths

/** What cells keep free where nothing says otherwise. */
const DEFAULTS: SideWidths = { top: 0, right: pointsToPx(5.4), bottom: 0, left: pointsToPx(5.4) }

type Projected = { readonly __layoutTableCellMargins?: CssDeclarations }

/**
 * How much deeper the open fonts draw the tails of Arabic letters than the fonts say that documents name, in ems. Between
 * lines there is room for them, but the line below a cell would go through them.
 */
const TAILS = 0.2
const USUAL_SIZE = 12
const tailRooms = new WeakMap<ParagraphBlock, number>()

function tailRoom({ blocks }: TableCell): number {
  const last = blocks.at(-1)
  if (last?.type !== 'paragraph') return 0
  let room = tailRooms.get(last)
  if (room === undefined) {
    const arabic = collectTextSpans(last.children).filter(({ text }) => /\p{Script=Arabic}/u.test(text))
    const sizes = arabic.map(({ format }) => format.fontSizePt ?? USUAL_SIZE)
    room = pointsToPx(TAILS * Math.max(0, ...sizes))
    tailRooms.set(last, room)
  }
  return room
}

/** Between a cell's edge and its text; without a cell, what the table gives to all of its cells. */
export function cellMarginPx(
  cell: TableCell | undefined,
  table: TableBlock,
  side: Side,
  fallback = DEFAULTS[side],
): number {
  const margin = namedMarginPx(cell, table, side, fallback)
  return cell && side === 'bottom' ? Math.max(margin, tailRoom(cell)) : margin
}

function namedMarginPx(cell: TableCell | undefined, table: TableBlock, side: Side, fallback: number): number {
  const name = `padding-${side}`
  const own = lengthPx(cell?.style?.[name])
  if (own !== undefined) return own
  const { cellPaddingPt: padding } = table
  const points = typeof padding === 'number' ? padding : padding?.[side]
  if (points !== undefined) return pointsToPx(points)
  const projected = (cell as Projected | undefined)?.__layoutTableCellMargins?.[name]
  return lengthPx(projected ?? (table as Projected).__layoutTableCellMargins?.[name]) ?? fallback
}

export const horizontalMargins = (cell: TableCell | undefined, table: TableBlock): number =>
  cellMarginPx(cell, table, 'left') + cellMarginPx(cell, table, 'right')

export const verticalMargins = (cell: TableCell | undefined, table: TableBlock): number =>
  cellMarginPx(cell, table, 'top') + cellMarginPx(cell, table, 'bottom')
