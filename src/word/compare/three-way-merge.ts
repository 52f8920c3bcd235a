import {
  blockPlainText,
  childrenOf,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  paragraphText,
  type TableBlock,
  type TableCell,
  walkBlocks,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { beginComparison } from './begin-comparison'
import type { BlockComparison } from './block-redline'
import { withReferredBookmarks } from './carry-comments'
import { refuseMarks } from './change-marks'
import { diffDocuments, type DocumentDiff, tableLook } from './document-diff'
import { redlineInlines } from './inline-redline'
import { mergeComments } from './merge-comments'
import {
  likenessOf,
  type MergeChoice,
  type MergedSurroundings,
  mergeSurroundings,
  type SurroundingPlace,
  withSurroundings,
} from './merge-surroundings'
import { wholeScope } from './scope'
import { objectsOf } from './seen-objects'
import { goesOn } from './section-order'

/** A block that both have changed, or lines beside the text. */
export interface MergeConflict {
  readonly id: string
  /** Absent where it was deleted. */
  readonly local?: WordBlock
  readonly remote?: WordBlock
  readonly beside?: SurroundingPlace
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
      readonly local: TableBlock
      readonly cells: readonly MergedList[]
    }

interface MergedList {
  readonly pieces: readonly MergePiece[]
  /** Which blocks of the open document took part. Those that others have deleted, undecided yet, didn't. */
  readonly localIds: ReadonlySet<string>
}

export interface ThreeWayMerge extends MergedList {
  readonly conflicts: readonly MergeConflict[]
  /** What comes over from the other copy without a question. */
  readonly takenCount: number
  /** By each block of the other copy, the same one of the open document. */
  readonly places: ReadonlyMap<string, string>
  readonly surroundings: MergedSurroundings
}

/** The blocks of the body of which something differs, by the names that they have in the base. */
function changedBlocks(
  base: WordDocument,
  { differences, currentOf }: DocumentDiff,
  current: WordDocument,
): ReadonlySet<string> {
  const top = new Map<string, string>()
  for (const block of base.blocks) walkBlocks([block], ({ id }) => top.set(id, block.id))
  const changed = new Set<string>()
  const baseOf = new Map([...currentOf].map(([before, after]) => [after, before]))
  for (const { kind, originalBlockId, currentBlockId = '' } of differences) {
    if (kind === 'style' || kind === 'page' || kind === 'note') continue
    // What is new inside of a table changes the table.
    const id = originalBlockId ?? baseOf.get(currentBlockId)
    const owner = id === undefined ? undefined : top.get(id)
    if (owner !== undefined) changed.add(owner)
  }
  const after = byId(current.blocks)
  for (const block of base.blocks) {
    const now = after.get(currentOf.get(block.id) ?? '')
    if (now && objectsOf(now) !== objectsOf(block)) changed.add(block.id)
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

/**
 * Puts together what became of one document in two copies. None of them has pending changes. `heldIds` names blocks of the
 * open document that are never changed without a question.
 */
export function detectMergeConflicts(
  base: WordDocument,
  local: WordDocument,
  remote: WordDocument,
  heldIds: ReadonlySet<string> = new Set(),
): ThreeWayMerge {
  const [toLocal, toRemote] = [diffDocuments(base, local), diffDocuments(base, remote)]
  const changedLocally = withNewContent(changedBlocks(base, toLocal, local), toLocal, local)
  const changedRemotely = withNewContent(changedBlocks(base, toRemote, remote), toRemote, remote)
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
      footnotes: [],
      endnotes: [],
    })
    const cells = mine!.map((cell, at) => {
      const merge = detectMergeConflicts(
        inCell(base, old![at]!),
        inCell(local, cell),
        inCell(remote, theirs![at]!),
        heldIds,
      )
      conflicts.push(...merge.conflicts)
      takenCount += merge.takenCount
      return merge
    })
    return { kind: 'table', side, table: side === 'local' ? block : other, local: block, cells }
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
  let place = START
  /** New blocks of the open document, by the block of the base that they follow. */
  const news = new Map<string, WordBlock[]>()
  for (const block of local.blocks) {
    const baseId = toLocal.originalOf.get(block.id)
    if (baseId === undefined) news.set(place, [...(news.get(place) ?? []), block])
    else place = block.id
    const own: MergePiece = { kind: 'local', block }
    let piece: MergePiece | undefined = own
    if (baseId !== undefined && block.type !== 'sectionBreak') {
      const theirs = remotes.get(toRemote.currentOf.get(baseId) ?? '')
      const isMine = changedLocally.has(baseId) || heldIds.has(block.id)
      if (!theirs) {
        if (isMine) piece = conflict(baseId, block)
        else {
          piece = undefined
          takenCount++
        }
      } else if (changedRemotely.has(baseId)) {
        const isSame =
          isMine &&
          textOf(block) === textOf(theirs) &&
          objectsOf(block) === objectsOf(theirs) &&
          !diffBlocks(local, block, remote, theirs)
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

  place = START
  const insertedTexts = new Set([...news.values()].flat().map((block) => `${block.type} ${textOf(block)}`))
  /** The same new paragraph here, which one of the two has changed since the other got it. */
  const takeSameNew = (block: WordBlock) => {
    const here = block.type === 'paragraph' ? (news.get(place) ?? []) : []
    const index = here.findIndex((one) => one.type === block.type && likenessOf(textOf(one), textOf(block)) > 0.5)
    return index < 0 ? undefined : here.splice(index, 1)[0]
  }
  /** Behind what is new here in the same place, if only this goes on with the section above. */
  const placeOfNew = (index: number) => {
    const own = news.get(place) ?? []
    const from = remote.blocks.findLastIndex(({ id }, at) => at < index && toRemote.originalOf.has(id)) + 1
    const to = remote.blocks.findIndex(({ id }, at) => at > index && toRemote.originalOf.has(id))
    const others = remote.blocks.slice(from, to < 0 ? undefined : to)
    return own.length > 0 && goesOn(local, others, own) ? own.at(-1)!.id : place
  }
  for (const [at, block] of remote.blocks.entries()) {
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
      const mine = takeSameNew(block)
      if (mine) {
        after.set(mine.id, [conflict(`new-${mine.id}`, mine, block)])
        continue
      }
      after.get(placeOfNew(at))!.push({ kind: 'remote', block })
      takenCount++
    }
  }
  const places = new Map<string, string>()
  for (const [id, baseId] of toRemote.originalOf) {
    const localId = toLocal.currentOf.get(baseId)
    if (localId !== undefined) places.set(id, localId)
  }
  const surroundings = mergeSurroundings(base, local, remote)
  takenCount += surroundings.takenCount
  conflicts.push(...surroundings.conflicts)
  const pieces = [...after.values()].flat()
  return { pieces, localIds: new Set(locals.keys()), conflicts, takenCount, places, surroundings }
}

/** Whether two blocks that say the same look different. */
function diffBlocks(mine: WordDocument, a: WordBlock, theirs: WordDocument, b: WordBlock): boolean {
  const alone = (document: WordDocument, block: WordBlock): WordDocument => ({ ...document, blocks: [block] })
  const { differences } = diffDocuments(alone(mine, a), alone({ ...theirs, sections: mine.sections }, b))
  return differences.some(({ kind }) => kind !== 'style' && kind !== 'note')
}

/**
 * The merged document. Conflicts without a choice stay as they are in the open document. `local` is that document with its
 * pending changes, which stay.
 */
export function applyMergeResolution(
  base: WordDocument,
  local: WordDocument,
  remote: WordDocument,
  merge: ThreeWayMerge,
  choices: ReadonlyMap<string, MergeChoice>,
  nextId?: () => string,
): WordDocument {
  const { comparison, marks, originals: theirs } = beginComparison(remote, local, wholeScope, {}, nextId)
  const places = new Map(merge.places)
  const locals = new Map<string, WordBlock>()
  walkBlocks(local.blocks, (block) => void locals.set(block.id, block))
  const own = <Block extends WordBlock>(block: Block) => (locals.get(block.id) ?? block) as Block
  /** Paragraphs that the other copy has as one with the next, which a pending change makes of them here. */
  const joined = new Set<string>()
  const taken = (block: WordBlock, mine?: WordBlock): WordBlock => {
    if (block.type === 'paragraph' && mine?.type === 'paragraph') {
      const pending = own(mine)
      const isJoined = paragraphText(pending) !== paragraphText(mine)
      const merged = isJoined ? undefined : overwrite(comparison, block, pending)
      // Words that are still pending here would stay beside those that the other copy has in their place.
      if (merged && paragraphText(merged) === paragraphText(block) && objectsOf(merged) === objectsOf(block))
        return merged
      if (isJoined) joined.add(mine.id)
      const whole = overwrite(comparison, block, mine)
      if (objectsOf(whole) === objectsOf(block) || ![pending, block].every((one) => isPlain(one.children))) return whole
      // Between the same words, other links, breaks and pictures can't be told from those that stood there.
      return { ...theirs.block(block), id: mine.id }
    }
    const copy = theirs.block(block)
    const ids: string[] = []
    walkBlocks([copy], ({ id }) => void ids.push(id))
    walkBlocks([block], ({ id }) => void places.set(id, ids.shift()!))
    return copy
  }
  const settle = (piece: MergePiece): readonly WordBlock[] => {
    if (piece.kind === 'local') return [own(piece.block)]
    if (piece.kind === 'remote') return [taken(piece.block, piece.local)]
    if (piece.kind === 'table') return [settleTable(piece)]
    const { id, local: mine, remote: other } = piece.conflict
    const choice = choices.get(id) ?? 'local'
    if (choice === 'remote') return other ? [taken(other, mine)] : []
    return [...(mine ? [own(mine)] : []), ...(other && choice === 'both' ? [taken(other)] : [])]
  }
  /** `blocks` are those of the open document. */
  const settleList = ({ pieces, localIds }: MergedList, blocks: readonly WordBlock[]): readonly WordBlock[] => {
    const after = new Map<string, WordBlock[]>([['', []]])
    let last = ''
    for (const piece of pieces) {
      const block = localOf(piece)
      if (block) after.set((last = block.id), [])
      after.get(last)!.push(...settle(piece))
    }
    let isJoined = false
    const merged = blocks.flatMap((block) => {
      if (!localIds.has(block.id)) return isJoined ? [] : [block]
      isJoined = joined.has(block.id)
      return after.get(block.id) ?? []
    })
    return [...after.get('')!, ...merged]
  }
  const settleTable = ({ side, table, local: mine, cells }: MergePiece & { readonly kind: 'table' }): TableBlock => {
    const merged = new Map(cellsOf(mine).map((cell, at) => [cell.id, cells[at]!]))
    const pending = own(mine)
    const frame = side === 'local' ? pending : (theirs.block(emptyTable(table)) as TableBlock)
    const blocksOf = ({ id, blocks }: TableCell) => {
      const list = merged.get(id)
      if (!list) return blocks
      const inside = settleList(list, blocks)
      return inside.length > 0 ? inside : [createParagraph(marks.freeId(`${id}-text`))]
    }
    const sources =
      side === 'local' ? cellsOf(pending) : cellsOf(mine).map((cell) => ({ ...cell, blocks: cell.blocks.map(own) }))
    let at = 0
    const rows = frame.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: blocksOf(sources[at++]!) })),
    }))
    return { ...frame, rows }
  }
  const blocks = settleList(merge, local.blocks)
  const last = local.blocks.at(-1)
  const around = withSurroundings(comparison, local, merge.surroundings, choices)
  const merged = theirs.controls.addTo({ ...around, blocks: blocks.length > 0 || !last ? blocks : [last] })
  return withReferredBookmarks(remote, mergeComments(base, local, remote, merged, places), places)
}

/** Whether a paragraph holds nothing that only its own document knows. */
const isPlain = (nodes: readonly InlineNode[]): boolean =>
  nodes.every(
    (node) =>
      /^(?:text|tab|break|hyperlink|inlinePicture|inlineDrawing)$/.test(node.type) &&
      !('extendedChart' in node || 'advancedObject' in node) &&
      isPlain(childrenOf(node) ?? []),
  )

/** What stands in the open document where a piece comes. */
function localOf(piece: MergePiece): WordBlock | undefined {
  if (piece.kind === 'conflict') return piece.conflict.local
  return piece.kind === 'local' ? piece.block : piece.local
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
    children: comparison.originals.controls.refill(
      refuseMarks(marked, new Set(comparison.marks.records.map(({ id }) => id))),
    ),
  }
}
