import type { TableBlock } from '../records/block'
import { mapNodes, mapParagraphs } from '../text/map-nodes'
import { walkInlineNodes } from '../text/walk'
import {
  type CellIndexes,
  cellsByRow,
  countsCell,
  holdsFormulas,
  isFormula,
  placesOf,
  renamedIn,
  renamedReference,
  withReferences,
  withSameReferences,
} from './table-formulas'

/** What cut rows or columns take along, so that the formulas of their table find them where they come back. */
export interface CutLines {
  readonly tableId: string
  /** The ids of the table's cells before, row by row. */
  readonly cells: readonly (readonly string[])[]
  /** Its formulas before, by their fields' ids. */
  readonly formulas: readonly (readonly [fieldId: string, instruction: string])[]
}

/** `isThere` says that they stay in the table, as a tracked deletion. */
export function cutLinesOf(table: TableBlock, isThere: boolean): CutLines | undefined {
  if (!holdsFormulas([table])) return undefined
  const formulas: [string, string][] = []
  if (!isThere) walkInlineNodes([table], (node) => isFormula(node) && formulas.push([node.id, node.instruction]))
  return { tableId: table.id, cells: cellsByRow(table), formulas }
}

/**
 * A table that has got back what was cut from it, at whatever place. Its formulas name the same cells as before the cut.
 * `place` is that of the first of the cells then.
 */
export function withLinesBack(
  before: TableBlock,
  after: TableBlock,
  lines: TableBlock,
  { place, cut }: { readonly place: CellIndexes; readonly cut: CutLines },
): TableBlock {
  const came = cellsByRow(lines)
  const cells = cut.cells.map((ids, row) =>
    ids.map((id, column) => came[row - place.row]?.[column - place.column] ?? id),
  )
  const [left, now] = [placesOf(cellsByRow(before)), placesOf(cellsByRow(after))]
  const nameNow = (reference: string) => renamedReference(reference, cells, now)
  const formulas = new Map(cut.formulas)
  const restored = new Map<string, string>()
  for (const cell of before.rows.flatMap((row) => row.cells))
    walkInlineNodes(cell.blocks, (node) => {
      const old = isFormula(node) && formulas.get(node.id)
      // Others have changed since, or count the cells that came back first.
      if (!old || node.instruction !== withReferences(old, (name) => renamedReference(name, cut.cells, left))) return
      const instruction = withReferences(old, nameNow)
      if (!countsCell(instruction, now.get(cell.id)!)) restored.set(node.id, instruction)
    })
  const own = new Set(lines.rows.flatMap((row) => row.cells.flatMap(({ blocks }) => blocks.map(({ id }) => id))))
  const [table] = mapParagraphs([withSameReferences(before, after)], (paragraph) => {
    if (own.has(paragraph.id)) return renamedIn(paragraph, nameNow)
    const children = mapNodes(paragraph.children, (node) =>
      isFormula(node) && restored.has(node.id) ? { ...node, instruction: restored.get(node.id)! } : node,
    )
    return children === paragraph.children ? paragraph : { ...paragraph, children }
  })
  return table as TableBlock
}
