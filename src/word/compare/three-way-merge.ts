import {
  blockPlainText,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  type TableBlock,
  type TableCell,
  walkBlocks,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { beginComparison } from './begin-comparison'
import type { BlockComparison } from './block-redline'
import { diffDocuments, type DocumentDiff, tableLook } from './document-diff'
import { redlineInlines } from './inline-redline'
import { mergeComments } from './merge-comments'
import { wholeScope } from './scope'

/** "local" is the open document, "remote" the other copy. */
export type MergeChoice = 'local' | 'remote' | 'both'

/** A block that both have changed. */
export interface MergeConflict {
  readonly id: string
  /** Absent where it was deleted. */
  readonly local?: WordBlock
  readonly remote?: WordBlock
  readonly baseText: string
  readonly localText: string
  readonly remoteText: string
}

/** One place of the merged document. */
type MergePiece =
  | { readonly kind: 'local'; readonly block: WordBlock }
  /** `local` is what the open document has in its place. */
  | { readonly kind: 'remote'; readonly block: WordBlock; readonly local?: WordBlock }
  | { readonly kind: 'conflict'; readonly conflict: MergeConflict }
  /** Both have changed it, which is settled cell by cell, in the order of its cells. */
  | {
      readonly kind: 'table'
      readonly side: 'local' | 'remote'
      readonly table: TableBlock
      readonly cells: readonly (readonly MergePiece[])[]
    }

export interface ThreeWayMerge {
  readonly pieces: readonly MergePiece[]
  readonly conflicts: readonly MergeConflict[]
  /** What comes over from the other copy without a question. */
  readonly takenCount: number
  /** By each block of the other copy, the same one of the open document. */
  readonly places: ReadonlyMap<string, string>
}

/** The blocks of the body of which something differs, by the names that they have in the base. */
function changedBlocks(base: WordDocument, { differences, currentOf }: DocumentDiff): ReadonlySet<string> {
  const top = new Map<string, string>()
  for (const block of base.blocks) walkBlocks([block], ({ id }) => top.set(id, block.id))
  const changed = new Set<string>()
  const baseOf = new Map([...currentOf].map(([before, after]) => [after, before]))
  for (const { kind, originalBlockId, currentBlockId = '' } of differences) {
    if (kind === 'style' || kind === 'page') continue
    // What is new inside of a table changes the table.
    const id = originalBlockId ?? baseOf.get(currentBlockId)
    const owner = id === undefined ? undefined : top.get(id)
    if (owner !== undefined) changed.add(owner)
  }
  return changed
}

/** Tables with something new in them, which has no counterpart to tell it by. */
function withNewContent(
  changed: ReadonlySet<string>,
  { differences, originalOf }: DocumentDiff,
  current: WordDocument,
): ReadonlySet<string> {
  const isNew = new Set(
    differences.flatMap(({ change, currentBlockId: id }) => (change === 'insert' && id ? [id] : [])),
  )
  const all = new Set(changed)
  for (const block of current.blocks) {
    const before = originalOf.get(block.id)
    if (block.type !== 'table' || before === undefined) continue
    walkBlocks([block], ({ id }) => void (isNew.has(id) && all.add(before)))
  }
  return all
}

const cellsOf = ({ rows }: TableBlock): readonly TableCell[] => rows.flatMap(({ cells }) => cells)

const emptyTable = ({ rows, ...table }: TableBlock): TableBlock => ({
  ...table,
  rows: rows.map((row) => ({ ...row, cells: row.cells.map((cell) => ({ ...cell, blocks: [] })) })),
})

/** Whose table the merged one is but for what stands in its cells. Nothing when the cells aren't the same ones. */
function frameOf(base: TableBlock, local: TableBlock, remote: TableBlock): 'local' | 'remote' | undefined {
  const shapeOf = ({ rows }: TableBlock) => rows.map(({ cells }) => cells.length).join()
  if (shapeOf(local) !== shapeOf(base) || shapeOf(remote) !== shapeOf(base)) return undefined
  const [before, mine, theirs] = [base, local, remote].map(tableLook)
  if (theirs === before || theirs === mine) return 'local'
  return mine === before ? 'remote' : undefined
}

const byId = (blocks: readonly WordBlock[]) => new Map(blocks.map((block) => [block.id, block]))
const textOf = (block: WordBlock | undefined) => (block ? blockPlainText(block) : '')

/** Puts together what became of one document in two copies. */
export function detectMergeConflicts(base: WordDocument, local: WordDocument, remote: WordDocument): ThreeWayMerge {
  const [toLocal, toRemote] = [diffDocuments(base, local), diffDocuments(base, remote)]
  const changedLocally = withNewContent(changedBlocks(base, toLocal), toLocal, local)
  const changedRemotely = withNewContent(changedBlocks(base, toRemote), toRemote, remote)
  const [bases, locals, remotes] = [base, local, remote].map(({ blocks }) => byId(blocks)) as [
    Map<string, WordBlock>,
    Map<string, WordBlock>,
    Map<string, WordBlock>,
  ]
  const conflicts: MergeConflict[] = []
  let takenCount = 0
  const mergeTable = (before: WordBlock | undefined, block: WordBlock, other: WordBlock): MergePiece | undefined => {
    if (before?.type !== 'table' || block.type !== 'table' || other.type !== 'table') return undefined
    const side = frameOf(before, block, other)
    if (!side) return undefined
    const [old, mine, theirs] = [before, block, other].map(cellsOf)
    const inCell = (document: WordDocument, { blocks }: TableCell): WordDocument => ({
      ...document,
      blocks,
      styles: [],
      sections: [],
    })
    const cells = mine!.map((cell, at) => {
      const merge = detectMergeConflicts(inCell(base, old![at]!), inCell(local, cell), inCell(remote, theirs![at]!))
      conflicts.push(...merge.conflicts)
      takenCount += merge.takenCount
      return merge.pieces
    })
    return { kind: 'table', side, table: side === 'local' ? block : other, cells }
  }
  const conflict = (baseId: string, mine?: WordBlock, theirs?: WordBlock): MergePiece => {
    const made: MergeConflict = {
      id: `conflict-${baseId}`,
      ...(mine && { local: mine }),
      ...(theirs && { remote: theirs }),
      baseText: textOf(bases.get(baseId)),
      localText: textOf(mine),
      remoteText: textOf(theirs),
    }
    conflicts.push(made)
    return { kind: 'conflict', conflict: made }
  }

  /** Pieces after each block of the open document, and before all of them. */
  const START = ''
  const after = new Map<string, MergePiece[]>([[START, []]])
  for (const block of local.blocks) {
    const baseId = toLocal.originalOf.get(block.id)
    const own: MergePiece = { kind: 'local', block }
    let piece: MergePiece | undefined = own
    if (baseId !== undefined && block.type !== 'sectionBreak') {
      const theirs = remotes.get(toRemote.currentOf.get(baseId) ?? '')
      const isMine = changedLocally.has(baseId)
      if (!theirs) {
        if (isMine) piece = conflict(baseId, block)
        else {
          piece = undefined
          takenCount++
        }
      } else if (changedRemotely.has(baseId)) {
        const isSame = isMine && textOf(block) === textOf(theirs) && !diffBlocks(local, block, remote, theirs)
        const table = isSame ? undefined : mergeTable(bases.get(baseId), block, theirs)
        if (table) piece = table
        else if (isMine && !isSame) piece = conflict(baseId, block, theirs)
        else if (!isMine) {
          piece = { kind: 'remote', block: theirs, local: block }
          takenCount++
        }
      }
    }
    after.set(block.id, piece ? [piece] : [])
  }

  let place = START
  const insertedTexts = new Set(
    local.blocks.filter(({ id }) => !toLocal.originalOf.has(id)).map((block) => `${block.type} ${textOf(block)}`),
  )
  for (const block of remote.blocks) {
    const baseId = toRemote.originalOf.get(block.id)
    const localId = baseId === undefined ? undefined : toLocal.currentOf.get(baseId)
    if (localId !== undefined && locals.has(localId)) {
      place = localId
      continue
    }
    if (block.type === 'sectionBreak') continue
    if (baseId !== undefined) {
      // Gone here, and there either changed or left alone.
      if (changedRemotely.has(baseId)) after.get(place)!.push(conflict(baseId, undefined, block))
    } else if (!insertedTexts.has(`${block.type} ${textOf(block)}`)) {
      after.get(place)!.push({ kind: 'remote', block })
      takenCount++
    }
  }
  const places = new Map<string, string>()
  for (const [id, baseId] of toRemote.originalOf) {
    const localId = toLocal.currentOf.get(baseId)
    if (localId !== undefined) places.set(id, localId)
  }
  return { pieces: [...after.values()].flat(), conflicts, takenCount, places }
}

/** Whether two blocks that say the same look different. */
function diffBlocks(mine: WordDocument, a: WordBlock, theirs: WordDocument, b: WordBlock): boolean {
  const alone = (document: WordDocument, block: WordBlock): WordDocument => ({ ...document, blocks: [block] })
  const { differences } = diffDocuments(alone(mine, a), alone({ ...theirs, sections: mine.sections }, b))
  return differences.some(({ kind }) => kind !== 'style')
}

/** The merged document. Conflicts without a choice stay as they are in the open document. */
export function applyMergeResolution(
  base: WordDocument,
  local: WordDocument,
  remote: WordDocument,
  { pieces, places: known }: ThreeWayMerge,
  choices: ReadonlyMap<string, MergeChoice>,
  nextId?: () => string,
): WordDocument {
  const { comparison, marks, originals: theirs } = beginComparison(remote, local, wholeScope, {}, nextId)
  const places = new Map(known)
  const taken = (block: WordBlock, mine?: WordBlock): WordBlock => {
    if (block.type === 'paragraph' && mine?.type === 'paragraph') return overwrite(comparison, block, mine)
    const copy = theirs.block(block)
    const ids: string[] = []
    walkBlocks([copy], ({ id }) => void ids.push(id))
    walkBlocks([block], ({ id }) => void places.set(id, ids.shift()!))
    return copy
  }
  const settle = (piece: MergePiece): readonly WordBlock[] => {
    if (piece.kind === 'local') return [piece.block]
    if (piece.kind === 'remote') return [taken(piece.block, piece.local)]
    if (piece.kind === 'table') {
      const table = piece.side === 'local' ? piece.table : (theirs.block(emptyTable(piece.table)) as TableBlock)
      let at = 0
      const settled = (cell: TableCell): TableCell => {
        const inside = piece.cells[at++]!.flatMap(settle)
        return { ...cell, blocks: inside.length > 0 ? inside : [createParagraph(marks.freeId(`${cell.id}-text`))] }
      }
      const rows = table.rows.map((row) => ({ ...row, cells: row.cells.map(settled) }))
      return [{ ...table, rows }]
    }
    const { id, local: mine, remote: other } = piece.conflict
    const choice = choices.get(id) ?? 'local'
    if (choice === 'remote') return other ? [taken(other, mine)] : []
    return [...(mine ? [mine] : []), ...(other && choice === 'both' ? [taken(other)] : [])]
  }
  const blocks = pieces.flatMap(settle)
  const last = local.blocks.at(-1)
  const merged = { ...theirs.document, blocks: blocks.length > 0 || !last ? blocks : [last] }
  return mergeComments(base, local, remote, merged, places)
}

/** A paragraph that says what the other copy does, with the comments, bookmarks and controls of the open document. */
function overwrite(comparison: BlockComparison, other: ParagraphBlock, mine: ParagraphBlock): ParagraphBlock {
  const look = comparison.originals.block({ ...other, children: [] }) as ParagraphBlock
  const { styleId: _, listId: __, listLevel: ___, numbering: ____, ...own } = mine
  const marked = redlineInlines(comparison, other.children, mine.children, { blockId: mine.id })
  return {
    ...own,
    format: look.format,
    ...(look.styleId !== undefined && { styleId: look.styleId }),
    ...(look.listId !== undefined && { listId: look.listId }),
    ...(look.listLevel !== undefined && { listLevel: look.listLevel }),
    ...(look.numbering && { numbering: look.numbering }),
    children: refuse(marked, new Set(comparison.marks.records.map(({ id }) => id))),
  }
}

/** Content as it is when changes are refused. */
const refuse = (nodes: readonly InlineNode[], changes: ReadonlySet<string>): readonly InlineNode[] =>
  nodes.flatMap((node): readonly InlineNode[] => {
    if (node.type === 'revision' && changes.has(node.revisionId)) {
      if (node.changeType === 'insert') return []
      return node.previousChildren ?? node.children
    }
    return 'children' in node ? [{ ...node, children: refuse(node.children, changes) } as InlineNode] : [node]
  })
