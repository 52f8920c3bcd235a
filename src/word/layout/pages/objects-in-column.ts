import {
  mapNodes,
  type ObjectPlacement,
  type ObjectPosition,
  type ParagraphBlock,
  type WordSection,
} from '@/word/model'
import { withObjectChanges } from '../blocks/paragraph-piece'
import { floatStart } from '../lines/exclusions'
import type { ColumnPlace } from '../page'
import type { LayoutPiece } from '../piece'
import { isBand, isWrapped } from '../rules/objects'

const SHARES: Readonly<Record<string, number>> = { center: 0.5, right: 1, outside: 1 }

/**
 * A paragraph whose objects tell their place from the edge of the column that it stands in, where they count it from
 * the page or its margins: the text around them knows only the column. Those that are pinned stand at a height of the
 * page.
 */
export function withObjectsInColumn(
  paragraph: LayoutPiece<ParagraphBlock>,
  column: ColumnPlace,
  section: WordSection,
  pinned: ReadonlyMap<string, number>,
): LayoutPiece<ParagraphBlock> {
  const changes = new Map<string, ObjectPlacement>()
  mapNodes(paragraph.children, (node) => {
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape'
    if (!isObject || !(isWrapped(node) || isBand(node))) return node
    const { widthPx = 240, horizontalPosition: position } = node
    const start = position && startIn(position, widthPx, column, section)
    const isElsewhere = start !== undefined && Math.abs(start - floatStart(node, widthPx, column.width)) >= 0.5
    const top = pinned.get(node.id)
    if (isElsewhere || top !== undefined) {
      changes.set(node.id, {
        ...(isElsewhere && { horizontalPosition: { relativeTo: 'column', offsetPx: start } }),
        ...(top !== undefined && { verticalPosition: { relativeTo: 'page', offsetPx: top } }),
      })
    }
    return node
  })
  return withObjectChanges(paragraph, changes)
}

/** From the left edge of the column. Nothing where the column itself or a letter gives the place. */
function startIn(
  { relativeTo = 'column', offsetPx = 0, align }: ObjectPosition,
  width: number,
  column: ColumnPlace,
  { pageSize, pageMargins }: WordSection,
): number | undefined {
  const page = pageSize?.width ?? 816
  const left = (pageMargins?.left ?? 96) + (pageMargins?.gutter ?? 0)
  const right = page - (pageMargins?.right ?? 96)
  const rooms: Readonly<Record<string, readonly [from: number, to: number]>> = {
    page: [0, page],
    margin: [left, right],
    leftMargin: [0, left],
    insideMargin: [0, left],
    rightMargin: [right, page],
    outsideMargin: [right, page],
  }
  const room = rooms[relativeTo]
  if (!room) return undefined
  const [from, to] = room
  const offset = align === undefined ? offsetPx : (SHARES[align] ?? 0) * (to - from - width)
  return from + offset - left - column.left
}
