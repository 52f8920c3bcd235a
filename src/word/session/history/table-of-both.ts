import type { ParagraphBlock, WordBlock } from '@/word/model'

/*
 * A step back or forward may take away or bring back rows while others have changed the columns, or the other way round.
 * Both go together where every row has a cell in each column.
 */

export type Table = Extract<WordBlock, { readonly type: 'table' }>
export type Row = Table['rows'][number]
export type Cell = Row['cells'][number]

const isPlain = ({ columnSpan = 1, rowSpan = 1, verticalMerge, pendingMerge }: Cell) =>
  columnSpan === 1 && rowSpan === 1 && !verticalMerge && !pendingMerge

/** Names the columns of several states of a table, each the same in all; nothing where merged cells leave that open. */
function namedColumns(tables: readonly Table[]): readonly (readonly string[])[] | undefined {
  const names = new Map<string, string>()
  const named: (readonly string[])[] = []
  for (const { rows } of tables) {
    const width = rows[0]?.cells.length ?? 0
    const isGrid = rows.every(
      ({ cells, gridBefore, gridAfter }) =>
        cells.length === width && !gridBefore && !gridAfter && cells.every((cell) => isPlain(cell)),
    )
    if (!isGrid) return undefined
    const columns: string[] = []
    for (let index = 0; index < width; index++) {
      const ids = rows.map(({ cells }) => cells[index]!.id)
      const [name = ids[0]!, ...others] = new Set(ids.flatMap((id) => names.get(id) ?? []))
      if (others.length > 0 || columns.includes(name)) return undefined
      for (const id of ids) names.set(id, name)
      columns.push(name)
    }
    named.push(columns)
  }
  return named
}

/** Rows or columns as they are now, but for those that a step takes away or brings back. */
function linesAfterStep(target: readonly string[], opposite: readonly string[], current: readonly string[]) {
  const lines = current.filter((one) => target.includes(one) || !opposite.includes(one))
  for (const [index, one] of target.entries()) {
    if (opposite.includes(one) || lines.includes(one)) continue
    const left = target.slice(0, index).findLast((other) => lines.includes(other))
    lines.splice(left === undefined ? 0 : lines.indexOf(left) + 1, 0, one)
  }
  return lines
}

/** A cell without words that looks like another one. The same place always gives the same. */
function emptyCell(like: Cell, row: Row): Cell {
  const { blocks, revision: _, propertyRevision: __, clientKey: ___, ...look } = like
  const id = `${look.id}-${row.id}`
  const model = blocks.find((block): block is ParagraphBlock => block.type === 'paragraph')
  const { format = {}, styleId } = model ?? {}
  const paragraph: ParagraphBlock = {
    id: `${id}-text`,
    type: 'paragraph',
    children: [],
    format,
    ...(styleId !== undefined && { styleId }),
  }
  return { ...look, id, blocks: [paragraph] }
}

/** The same cell before anybody wrote in it. */
export const emptied = (cell: Cell): Cell => ({
  ...cell,
  blocks: cell.blocks.map((block) => (block.type === 'paragraph' ? { ...block, children: [] } : block)),
})

export const hasWords = ({ blocks }: Cell) =>
  blocks.length > 1 || blocks.some((one) => !('children' in one) || one.children.length > 0)

interface Steps {
  /** What became of records that a step had changed; nothing when others changed them, too. */
  frame<Part extends object>(target: Part, opposite: Part, current: Part): Part | undefined
  cell(target: Cell, opposite: Cell, current: Cell): Cell | undefined
  hasSameWords(one: Cell, other: Cell): boolean
}

/** The table after a step, with the rows and columns of others. Nothing when that would take away what they wrote. */
export function tableOfBoth(target: Table, opposite: Table, current: Table, steps: Steps): Table | undefined {
  const columns = namedColumns([current, opposite, target])?.toReversed()
  if (!columns) return undefined
  const names = linesAfterStep(columns[0]!, columns[1]!, columns[2]!)
  const linesOf = ({ rows }: Table, names: readonly string[]): Lines =>
    new Map(rows.map((row) => [row.id, { row, cells: new Map(row.cells.map((cell, index) => [names[index]!, cell])) }]))
  const [to, from, now] = [linesOf(target, columns[0]!), linesOf(opposite, columns[1]!), linesOf(current, columns[2]!)]
  const ids = linesAfterStep([...to.keys()], [...from.keys()], [...now.keys()])
  if (ids.length === 0 || names.length === 0) return undefined
  /** Whether all that one has written beside the other is in rows and columns that stay. */
  const keeps = (lines: Lines) =>
    [...lines].every(([id, { cells }]) =>
      [...cells].every(([name, cell]) => {
        const old = from.get(id)?.cells.get(name)
        return (
          (ids.includes(id) && names.includes(name)) ||
          !hasWords(cell) ||
          (old !== undefined && steps.hasSameWords(old, cell))
        )
      }),
    )
  if (!keeps(now) || !keeps(to)) return undefined
  const widthIn = (lines: Lines, name: string) =>
    [...lines.values()].find(({ cells }) => cells.has(name))?.cells.get(name)?.width
  const rows: Row[] = []
  for (const id of ids) {
    const [next, old, present] = [to, from, now].map((lines) => lines.get(id))
    const { row } = (present ?? next)!
    const bare = (one: Row): Row => ({ ...one, cells: [] })
    const frame = next && old && present ? steps.frame(bare(next.row), bare(old.row), bare(present.row)) : row
    const cells = names.map((name): Cell | undefined => {
      const [cell, before, here] = [next, old, present].map((line) => line?.cells.get(name))
      // Both may have brought it back, each with words of their own.
      if (cell && here) return steps.cell(cell, before ?? emptied(cell), here)
      // Rows that others have added keep to the widths of the columns.
      const width = here && !old && here.width === widthIn(from, name) ? widthIn(to, name) : undefined
      if (here ?? cell) return width === undefined ? (here ?? cell) : { ...here!, width }
      const like = [...now.values(), ...to.values()].find((line) => line.cells.has(name))!
      return emptyCell(like.cells.get(name)!, row)
    })
    if (!frame || !cells.every((cell) => cell !== undefined)) return undefined
    rows.push({ ...frame, cells })
  }
  const bare = (table: Table): Table => ({ ...table, rows: [], columns: [], width: '' })
  const frame = steps.frame(bare(target), bare(opposite), bare(current))
  if (!frame) return undefined
  const { columns: _, width: __, ...rest } = frame
  const isWider = columns[2]!.length !== columns[1]!.length
  const { width } = isWider ? current : target
  const grid = names.flatMap((name) => {
    const [then, today] = [target, current].map((table, index) => table.columns?.[columns[index * 2]!.indexOf(name)])
    return (isWider ? (today ?? then) : (then ?? today)) ?? []
  })
  return {
    ...rest,
    ...(width !== undefined && { width }),
    ...(grid.length === names.length && { columns: grid }),
    rows,
  }
}

type Lines = ReadonlyMap<string, { readonly row: Row; readonly cells: ReadonlyMap<string, Cell> }>
