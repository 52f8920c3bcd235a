import type { ParagraphBlock, TableCell, TableRow, WordBlock } from '../records/block'
import { childrenOf, type InlineNode } from '../records/inline'

/** Maps a list; the same list when every item stays as it is. */
export function mapShared<Item>(items: readonly Item[], map: (item: Item) => Item): readonly Item[] {
  let isChanged = false
  const mapped = items.map((item) => {
    const next = map(item)
    isChanged ||= next !== item
    return next
  })
  return isChanged ? mapped : items
}

/** Nodes with each one mapped, a container after its children. What doesn't change is shared. */
export function mapNodes(nodes: readonly InlineNode[], map: (node: InlineNode) => InlineNode): readonly InlineNode[] {
  return mapShared(nodes, (node) => {
    const children = childrenOf(node)
    const next = children && mapNodes(children, map)
    return map(next === children ? node : ({ ...node, children: next } as InlineNode))
  })
}

/** Blocks with every paragraph mapped, those in tables included. What doesn't change is shared. */
export function mapParagraphs(
  blocks: readonly WordBlock[],
  map: (paragraph: ParagraphBlock) => ParagraphBlock,
): readonly WordBlock[] {
  const mapCell = (cell: TableCell): TableCell => {
    const inner = mapParagraphs(cell.blocks, map)
    return inner === cell.blocks ? cell : { ...cell, blocks: inner }
  }
  const mapRow = (row: TableRow): TableRow => {
    const cells = mapShared(row.cells, mapCell)
    return cells === row.cells ? row : { ...row, cells }
  }
  return mapShared(blocks, (block) => {
    if (block.type === 'paragraph') return map(block)
    if (block.type !== 'table') return block
    const rows = mapShared(block.rows, mapRow)
    return rows === block.rows ? block : { ...block, rows }
  })
}

/** Blocks with every inline node in them mapped, those in tables included. */
export const mapInlineNodes = (
  blocks: readonly WordBlock[],
  map: (node: InlineNode) => InlineNode,
): readonly WordBlock[] =>
  mapParagraphs(blocks, (paragraph) => {
    const children = mapNodes(paragraph.children, map)
    return children === paragraph.children ? paragraph : { ...paragraph, children }
  })
