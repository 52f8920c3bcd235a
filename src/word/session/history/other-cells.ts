import type { WordBlock, WordDocument } from '@/word/model'
import { contentOf } from './changed-blocks'

type Table = Extract<WordBlock, { readonly type: 'table' }>

const isSame = (a: object, b: object) => a === b || contentOf(a) === contentOf(b)

const idsOf = ({ rows }: Table) => rows.map(({ id, cells }) => [id, ...cells.map((cell) => cell.id)].join()).join(';')

/** What became of something that a step had brought from `opposite` to `target`; nothing when others changed it, too. */
function stepped<Part extends object>(target: Part, opposite: Part, current: Part): Part | undefined {
  if (isSame(target, opposite)) return current
  return isSame(current, opposite) ? target : undefined
}

/** The table as it is, but for the cells that a step changed. Nothing when others changed the same ones, or its rows. */
function tableAfterStep(target: Table, opposite: Table, current: Table): Table | undefined {
  const ids = idsOf(current)
  if (idsOf(target) !== ids || idsOf(opposite) !== ids) return undefined
  const frame = ({ rows, ...own }: Table) => ({ own, rows: rows.map((row) => ({ ...row, cells: [] })) })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer) return undefined
  const rows = current.rows.map((row, r) => {
    const cells = row.cells.map((cell, c) => stepped(target.rows[r]!.cells[c]!, opposite.rows[r]!.cells[c]!, cell))
    return cells.every((cell) => cell !== undefined) ? { ...outer.rows[r]!, cells } : undefined
  })
  return rows.every((row) => row !== undefined) ? ({ ...outer.own, rows } as Table) : undefined
}

/**
 * The states between which a step goes, with what others have written since in other cells of the same tables: the step
 * leaves that alone.
 */
export function withOtherCells(
  target: WordDocument,
  opposite: WordDocument,
  current: WordDocument,
): readonly [target: WordDocument, opposite: WordDocument] {
  const tables = ({ blocks }: WordDocument) =>
    new Map(blocks.flatMap((block) => (block.type === 'table' ? [[block.id, block] as const] : [])))
  const [old, now] = [tables(opposite), tables(current)]
  const [targets, opposites] = [new Map<string, Table>(), new Map<string, Table>()]
  for (const [id, table] of tables(target)) {
    const [from, present] = [old.get(id), now.get(id)]
    if (!from || !present || from === table || from === present) continue
    const next = tableAfterStep(table, from, present)
    if (!next) continue
    targets.set(id, next)
    opposites.set(id, present)
  }
  if (targets.size === 0) return [target, opposite]
  const exchange = (document: WordDocument, by: ReadonlyMap<string, Table>) => ({
    ...document,
    blocks: document.blocks.map((block) => by.get(block.id) ?? block),
  })
  return [exchange(target, targets), exchange(opposite, opposites)]
}
