/*
 * Places a table that carries a position and works out the area that text must keep clear of.
 * Distances become pixels from the column's left edge in startIn, which both exported functions
 * share. floatingTable then compares the room left and right of the table: with enough of it, the
 * result has an exclusion; otherwise shiftedTable just moves the table and no exclusion is given.
 */
import type { TableBlock, WordSection } from '@/word/model'
import { rememberPiece } from '../blocks/paragraph-piece'
import { LEAST_BESIDE } from '../lines/exclusions'
import type { Exclusion, LayoutPiece } from '../piece'
import { cssLengthPx } from '../rules/lengths'

/**
 * Part of the free room that goes before the table; names not listed here count as 0 and start at
 * the left.
 */
const SHARES: Readonly<Record<string, number>> = { center: 0.5, right: 1, outside: 1 }

export interface FloatingTable {
  readonly piece: LayoutPiece<TableBlock>
  /** Room above the table. */
  readonly clearance: number
  /** What the text flows around, from where the table would begin; nothing when text has no room beside it. */
  readonly exclusion?: Exclusion
}

/** Where a table stands that has a place of its own, and on which side of it text goes on. */
export function floatingTable(
  table: LayoutPiece<TableBlock>,
  size: { readonly width: number; readonly height: number },
  column: { readonly left: number; readonly width: number },
  section: WordSection,
  hasBothSides = true,
): FloatingTable | undefined {
  const { position } = table
  if (!position || table.__layoutContinuation) return undefined
  // With another anchor or a ySpec, y adds no room above, and a negative y counts as 0.
  const isOfText = position.verticalAnchor === 'text' && !position.ySpec
  const clearance = isOfText ? Math.max(0, cssLengthPx(position.y)) : 0
  const start = startIn(table, size.width, column, section)
  const after = column.width - start - size.width
  const [left, right] = [cssLengthPx(position.leftFromText), cssLengthPx(position.rightFromText)]
  // The wider side decides, and a tie counts as left. In a 600 wide column, a 200 wide table at
  // 100 has 300 after it, so text goes on at its right.
  const isLeft = start <= after
  const beside = isLeft ? after - right : start - left
  const key = { ...(clearance > 0 && { __layoutPageTableClearancePx: clearance }) }
  if (beside < LEAST_BESIDE) {
    const shifted = shiftedTable(table, size.width, column, section)
    const piece = clearance > 0 ? rememberPiece(shifted, `below ${clearance}`, () => ({ ...shifted, ...key })) : shifted
    return { piece, clearance }
  }
  const isMiddle = hasBothSides && Math.min(start - left, after - right) >= LEAST_BESIDE
  const side = isMiddle ? 'middle' : isLeft ? 'left' : 'right'
  // A table on the right is measured from the column's right edge, the others from its left.
  const offset = side === 'right' ? after : start
  const piece = rememberPiece(table, `float ${side} ${offset.toFixed(2)} ${clearance}`, () => ({
    ...table,
    ...key,
    __layoutPageTableFloatSide: side,
    __layoutPageTableFloatOffsetPx: offset,
  }))
  const bottom = clearance + size.height + cssLengthPx(position.bottomFromText)
  if (isMiddle) {
    const top = Math.max(0, clearance - cssLengthPx(position.topFromText))
    // A middle area has its own left edge; the side areas below start at the column's edge and so
    // need a width alone.
    const reach = { left: start - left, width: left + size.width + right }
    return { piece, clearance, exclusion: { side, top, bottom, ...reach } }
  }
  const width = isLeft ? start + size.width + right : after + size.width + left
  return { piece, clearance, exclusion: { side, top: 0, bottom, width } }
}

/** A table that text has no room beside, at its place in the column. */
export function shiftedTable(
  table: LayoutPiece<TableBlock>,
  width: number,
  column: { readonly left: number; readonly width: number },
  section: WordSection,
): LayoutPiece<TableBlock> {
  if (table.__layoutContinuation) return table
  const start = startIn(table, width, column, section)
  if (start === 0) return table
  return rememberPiece(table, `at ${start.toFixed(2)}`, () => ({ ...table, __layoutPageTableFloatOffsetPx: start }))
}

/** From the left edge of the column. */
function startIn(
  { position = {} }: TableBlock,
  width: number,
  column: { readonly left: number; readonly width: number },
  { pageSize, pageMargins }: WordSection,
): number {
  const { horizontalAnchor, x, xSpec } = position
  const margin = (pageMargins?.left ?? 96) + (pageMargins?.gutter ?? 0)
  // Pairs of start and width, counted from the left text margin, which is why the page starts
  // below zero.
  const room = {
    page: [-margin, pageSize?.width ?? 816],
    margin: [0, (pageSize?.width ?? 816) - margin - (pageMargins?.right ?? 96)],
  }
  const [from, available] =
    horizontalAnchor === 'page' || horizontalAnchor === 'margin' ? room[horizontalAnchor] : [column.left, column.width]
  // An xSpec wins over x: centring 200 in 600 gives 0.5 * 400 = 200.
  const offset = xSpec ? (SHARES[xSpec] ?? 0) * (available! - width) : cssLengthPx(x)
  return from! + offset - column.left
}
