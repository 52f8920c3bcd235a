/*
 * Works out which cell edges a choice of the border menu means, whether they are drawn, and what
 * borders the cells get. Everything rests on the places of cells in the table's grid: two cells
 * share a line when one ends right before the other starts and their rows or columns overlap. Both
 * exported functions go through the same test of edges, so the state shown for a choice and the
 * change it makes agree. Nothing is written here; the caller gets new border objects.
 */
import type { TableBorderId } from '@/ui/tools'
import type { CellBorder, CellBorders, TableBlock, TableGridEntry } from '@/word/model'

export type Edge = 'top' | 'right' | 'bottom' | 'left'
const EDGES: readonly Edge[] = ['top', 'right', 'bottom', 'left']
const OPPOSITE = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' } as const

/** How borders are drawn next. */
export interface BorderPen {
  readonly style: string
  readonly widthPt: number
  /** "#" and six digits. */
  readonly color: string
}

/**
 * Both ends are inclusive, so cells over columns 0 to 1 and 1 to 2 overlap, while 0 to 0 and 1 to
 * 1 don't.
 */
const overlap = (a: TableGridEntry, b: TableGridEntry) => a.columnStart <= b.columnEnd && b.columnStart <= a.columnEnd
const besideEachOther = (a: TableGridEntry, b: TableGridEntry) =>
  a.rowIndex <= b.rowEndIndex && b.rowIndex <= a.rowEndIndex

/** Whether another cell lies against this edge. */
function touches(cell: TableGridEntry, edge: Edge, other: TableGridEntry): boolean {
  // A cell ending in column 1 touches one starting in column 2, provided they share a row.
  if (edge === 'left') return other.columnEnd + 1 === cell.columnStart && besideEachOther(cell, other)
  if (edge === 'right') return cell.columnEnd + 1 === other.columnStart && besideEachOther(cell, other)
  if (edge === 'top') return other.rowEndIndex + 1 === cell.rowIndex && overlap(cell, other)
  return cell.rowEndIndex + 1 === other.rowIndex && overlap(cell, other)
}

/**
 * Inside means between two of the given cells. With only part of a table chosen, an edge in its
 * middle can therefore count as outside.
 */
const isInside = (cell: TableGridEntry, edge: Edge, cells: readonly TableGridEntry[]): boolean =>
  cells.some((other) => other !== cell && touches(cell, edge, other))

/** Whether a choice of the border menu means an edge. */
function covers(target: TableBorderId, edge: Edge, inside: boolean): boolean {
  const isLevel = edge === 'top' || edge === 'bottom'
  switch (target) {
    case 'all':
    case 'none':
      return true
    case 'outside':
      return !inside
    case 'inside':
      return inside
    case 'inside-horizontal':
      return inside && isLevel
    case 'inside-vertical':
      return inside && !isLevel
    default:
      // Here the target is the name of a single edge, and it means the rim of the chosen cells:
      // "top" leaves out the lines between their rows.
      return target === edge && !inside
  }
}

function isDrawn(table: TableBlock, { cell }: TableGridEntry, edge: Edge, inside: boolean): boolean {
  const own = cell.borders?.[edge]
  // The cell's own border decides first, even when it is "none", which hides a line that the table
  // would draw.
  if (own) return own.style !== 'none'
  const isLevel = edge === 'top' || edge === 'bottom'
  const shared = table.borders?.[inside ? (isLevel ? 'insideH' : 'insideV') : edge]
  if (shared) return shared.style !== 'none'
  const { borderPreset } = table
  // Asked last, when neither cell nor table sets this line. The preset "all" draws both kinds,
  // "inside" and "outside" one each.
  return borderPreset === 'all' || borderPreset === (inside ? 'inside' : 'outside')
}

/** Whether every edge that a choice means is drawn; for "none", whether none is. */
export function areBordersDrawn(table: TableBlock, cells: readonly TableGridEntry[], target: TableBorderId): boolean {
  const drawn = cells.flatMap((cell) =>
    EDGES.flatMap((edge) => {
      const inside = isInside(cell, edge, cells)
      return covers(target, edge, inside) ? [isDrawn(table, cell, edge, inside)] : []
    }),
  )
  // Without any edge that the choice means, the answer is no, even for "none"; a single cell has
  // no inside lines, for example.
  return drawn.length > 0 && drawn.every((one) => one === (target !== 'none'))
}

/**
 * The borders of each cell that a choice changes, whole. Without a pen they are taken away. A line between two cells
 * belongs to both: those of the table's others that only touch chosen cells get it, too.
 */
export function borderedCells(
  cells: readonly TableGridEntry[],
  others: readonly TableGridEntry[],
  target: TableBorderId,
  pen: BorderPen | undefined,
): readonly { readonly cellId: string; readonly borders: CellBorders }[] {
  // The model takes the colour without "#" and in capitals: "#ff8800" becomes "FF8800".
  const border: CellBorder =
    pen && target !== 'none'
      ? { style: pen.style, widthPt: pen.widthPt, color: pen.color.replace(/^#/, '').toUpperCase() }
      : { style: 'none' }
  const isChosen = (edge: Edge, cell: TableGridEntry) => covers(target, edge, isInside(cell, edge, cells))
  const edgesOf = (entry: TableGridEntry) => {
    if (cells.includes(entry)) return EDGES.filter((edge) => isChosen(edge, entry))
    return EDGES.filter((edge) => {
      const beside = [...cells, ...others].filter((other) => touches(entry, edge, other))
      // A neighbour's edge changes only if all cells against it are chosen and their facing edge
      // is meant. If a wide cell lies above two cells and only one of them is chosen, its bottom
      // edge stays, as it would also change over the other.
      return beside.length > 0 && beside.every((one) => cells.includes(one) && isChosen(OPPOSITE[edge], one))
    })
  }
  return [...cells, ...others].flatMap((entry) => {
    const edges = edgesOf(entry)
    if (!edges.length) return []
    const changed = Object.fromEntries(edges.map((edge) => [edge, border]))
    // Edges that aren't meant are copied from the cell, so writing the whole set doesn't lose
    // them.
    return [{ cellId: entry.cell.id, borders: { ...entry.cell.borders, ...changed } }]
  })
}
