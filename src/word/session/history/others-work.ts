import { lettersBeside } from '@/text/differences'
import {
  type DocumentUnit,
  documentUnits,
  paragraphText,
  type RichTextParagraph,
  stableStringify,
  type WordBlock,
  type WordDocument,
  type WordNote,
} from '@/word/model'
import type { HistoryEntry } from '../model'
import { changedBlocks, contentOf } from './changed-blocks'
import { type Cell, emptied, hasWords, type Row, type Table, tableOfBoth } from './table-of-both'
import { textAfterStep } from './text-after-step'
import { joinedPieces, linesOfBoth, type NewId, type Piece, pieceKeys, piecesOf } from './text-of-both'

/*
 * A step back or forward restores whole blocks. Where others have written in the same ones since, it is made upon what
 * they have now, so that it changes only what it had changed before.
 */

type Paragraph = Extract<WordBlock, { readonly type: 'paragraph' }>

const isSame = (a: object, b: object) => a === b || contentOf(a) === contentOf(b)

/** What became of something that a step had brought from `opposite` to `target`; nothing when others changed it, too. */
function stepped<Part extends object>(target: Part, opposite: Part, current: Part): Part | undefined {
  if (isSame(target, opposite)) return current
  return isSame(current, opposite) ? target : undefined
}

function paragraphAfterStep(
  target: Paragraph,
  opposite: Paragraph,
  current: Paragraph,
  newId: NewId,
): Paragraph | undefined {
  const frame = (paragraph: Paragraph): Paragraph => ({ ...paragraph, children: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer) return undefined
  const [to, from, now] = [target, opposite, current].map(({ children }) => piecesOf(children))
  const keyOf = pieceKeys()
  // Letters are the same ones after others have given them another look. A step that gave them one itself is another thing.
  const textOf = (piece: Piece) => piece.letter ?? keyOf(piece)
  const isAboutLooks = () => lettersBeside(from!, to!, from!, textOf)?.map(keyOf).join() !== to!.map(keyOf).join()
  const pieces =
    lettersBeside(from!, to!, now!, keyOf) ?? (isAboutLooks() ? undefined : lettersBeside(from!, to!, now!, textOf))
  if (!pieces) return undefined
  // An empty paragraph may still say how its next letter looks.
  const children = pieces.length > 0 || to!.length > 0 ? joinedPieces(pieces, newId) : target.children
  return { ...outer, children }
}

/** Whether two paragraphs differ in their looks only. */
function saysTheSame(one: WordBlock, other: WordBlock): boolean {
  if (one.type !== 'paragraph' || other.type !== 'paragraph') return false
  const keyOf = pieceKeys()
  const wordsOf = ({ children }: Paragraph) => piecesOf(children).map((piece) => piece.letter ?? keyOf(piece))
  return wordsOf(one).join() === wordsOf(other).join()
}

/**
 * The same for a paragraph that a step parts, into itself and others `behind` it: words that somebody has written in it
 * since stay beside those where they stand.
 */
function partsAfterStep(
  target: Paragraph,
  behind: readonly Paragraph[],
  opposite: Paragraph,
  current: Paragraph,
  newId: NewId,
): readonly Paragraph[] | undefined {
  const frame = (paragraph: Paragraph): Paragraph => ({ ...paragraph, children: [] })
  // Where the last one had given the joined paragraph its look, it takes along what others have made of that.
  const [last, joined] = [behind.at(-1)!, frame(opposite)]
  const isOfLast = isSame({ ...frame(last), id: joined.id }, joined)
  const own = stepped(frame(target), joined, frame(current))
  const outer = own ?? (isOfLast ? frame(target) : undefined)
  const others = own ? behind : [...behind.slice(0, -1), { ...current, id: last.id, children: last.children }]
  const keyOf = pieceKeys()
  const [from, now] = [opposite, current].map(({ children }) => piecesOf(children))
  // Nothing stands for the end of a paragraph.
  const to = [target, ...behind].flatMap(({ children }, index) => [
    ...(index ? [undefined] : []),
    ...piecesOf(children),
  ])
  const pieces = outer && lettersBeside<Piece | undefined>(from!, to, now!, (piece) => (piece ? keyOf(piece) : 'end'))
  if (!pieces) return undefined
  const lines: Piece[][] = [[]]
  for (const piece of pieces) {
    if (piece) lines.at(-1)!.push(piece)
    else lines.push([])
  }
  const used = new Set<string>()
  return [outer, ...others].map((paragraph, index) => {
    // An empty paragraph may still say how its next letter looks.
    const line = lines[index]!
    return line.length > 0 ? { ...paragraph, children: joinedPieces(line, newId, used) } : paragraph
  })
}

/** The new paragraphs behind one that a step parts: the last words of `opposite` go to the last of them. */
function partsBehind(
  target: Paragraph,
  opposite: Paragraph,
  blocks: readonly WordBlock[],
  isNew: (block: WordBlock) => boolean,
): readonly Paragraph[] {
  const [head, text] = [target, opposite].map(paragraphText) as [string, string]
  let end = 0
  while (end < text.length && text[end] === head[end]) end++
  if (end === text.length) return []
  const behind: Paragraph[] = []
  let words = ''
  for (const block of blocks.slice(blocks.indexOf(target) + 1)) {
    if (block.type !== 'paragraph' || !isNew(block)) return []
    behind.push(block)
    words += paragraphText(block)
    if (words.endsWith(text.slice(end))) return behind
  }
  return []
}

/**
 * Others may have replaced some of what a step typed. The rest behind it, from the next word on, can still be taken back:
 * what the step had made, without that.
 */
export function withoutWordsBehindOthers(
  { before, after }: Pick<HistoryEntry, 'before' | 'after'>,
  current: WordDocument,
): WordDocument | undefined {
  const [id, ...more] = changedBlocks(before, after)
  const [old, typed, now] = [before, after, current].map(({ blocks }) => blocks.find((block) => block.id === id))
  if (more.length > 0 || old?.type !== 'paragraph' || typed?.type !== 'paragraph' || now?.type !== 'paragraph') {
    return undefined
  }
  const [was, is] = [old, typed].map(({ children }) => piecesOf(children)) as [readonly Piece[], readonly Piece[]]
  const keyOf = pieceKeys()
  const start = is.findIndex((piece, index) => !was[index] || keyOf(piece) !== keyOf(was[index]))
  const end = start + is.length - was.length
  const rest = (pieces: readonly Piece[], from: number) => pieces.slice(from).map(keyOf).join()
  if (start < 0 || end <= start || rest(is, end) !== rest(was, start)) return undefined
  for (let at = start + 1; at < end; at++) {
    if (/\S/.test(is[at - 1]!.letter ?? ' ') || is[at]!.letter === ' ') continue
    const children = joinedPieces([...is.slice(0, at), ...is.slice(end)], (of) => of)
    const middle = { ...typed, children }
    if (!paragraphAfterStep(middle, typed, now, (of) => of)) continue
    return { ...after, blocks: after.blocks.map((block) => (block.id === id ? middle : block)) }
  }
  return undefined
}

function cellAfterStep(target: Cell, opposite: Cell, current: Cell, newId: NewId): Cell | undefined {
  const whole = stepped(target, opposite, current)
  if (whole) return whole
  const ids = ({ blocks }: Cell) => blocks.map(({ id }) => id).join()
  const frame = (cell: Cell): Cell => ({ ...cell, blocks: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer || ids(target) !== ids(current) || ids(opposite) !== ids(current)) return undefined
  const blocks = current.blocks.map((block, b) => blockAfterStep(target.blocks[b]!, opposite.blocks[b]!, block, newId))
  return blocks.every((block) => block !== undefined) ? { ...outer, blocks } : undefined
}

function rowAfterStep(target: Row, opposite: Row, current: Row, newId: NewId): Row | undefined {
  const frame = (row: Row): Row => ({ ...row, cells: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  const cells = listAfterStep(target.cells, opposite.cells, current.cells, (next, old = emptied(next), present) =>
    cellAfterStep(next, old, present, newId),
  )
  return outer && cells && { ...outer, cells }
}

/** Whoever changes a table's columns gives all cells other widths: nobody has written in them by that. */
const hasSameWords = (one: Cell, other: Cell) => isSame({ ...one, width: undefined }, { ...other, width: undefined })

/** Rows that a step takes away, as they are now where others have changed nothing but columns. */
function withCellsNow(target: Table, opposite: Table, current: Table): readonly Row[] {
  const left = new Set(target.rows.map(({ id }) => id))
  return opposite.rows.map((row) => {
    const now = left.has(row.id) ? undefined : current.rows.find(({ id }) => id === row.id)
    const isAsItWas =
      now &&
      isSame({ ...row, cells: [] }, { ...now, cells: [] }) &&
      now.cells.every((cell) => {
        const old = row.cells.find(({ id }) => id === cell.id)
        return !hasWords(cell) || (old !== undefined && hasSameWords(old, cell))
      })
    return isAsItWas ? now : row
  })
}

const namesOf = (parts: readonly Named[]) => parts.map(({ id }) => id).join()

/** Whether rows that are in both tables have other cells in one of them, as after a new column. */
function haveOtherCells(one: Table, other: Table): boolean {
  const rows = new Map(other.rows.map((row) => [row.id, row]))
  return one.rows.some(({ id, cells }) => namesOf(cells) !== namesOf(rows.get(id)?.cells ?? cells))
}

/** The table as it is, but for what a step changed. Nothing when others changed the same. */
function tableAfterStep(target: Table, opposite: Table, current: Table, newId: NewId): Table | undefined {
  const haveOtherRows = (one: Table, other: Table) => namesOf(one.rows) !== namesOf(other.rows)
  // Rows and columns cross: whoever takes one away has to know all of the others.
  const [newCells, newRows] = [haveOtherCells(opposite, current), haveOtherRows(opposite, current)]
  const isCrossing = (newCells || newRows) && haveOtherCells(target, opposite)
  if (isCrossing || (newCells && haveOtherRows(target, opposite))) {
    return tableOfBoth(target, opposite, current, {
      frame: stepped,
      cell: (...cells) => cellAfterStep(...cells, newId),
      hasSameWords,
    })
  }
  const frame = (table: Table): Table => ({ ...table, rows: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  // Both may have brought a row back, each with words of their own.
  const without = (row: Row): Row => ({ ...row, cells: row.cells.map(emptied) })
  const before = withCellsNow(target, opposite, current)
  const rows = listAfterStep(target.rows, before, current.rows, (next, old = without(next), present) =>
    rowAfterStep(next, old, present, newId),
  )
  return outer && rows && { ...outer, rows }
}

function blockAfterStep(
  target: WordBlock,
  opposite: WordBlock,
  current: WordBlock,
  newId: NewId,
): WordBlock | undefined {
  const whole = stepped(target, opposite, current)
  if (whole) return whole
  if (target.type === 'paragraph' && opposite.type === 'paragraph' && current.type === 'paragraph') {
    return paragraphAfterStep(target, opposite, current, newId)
  }
  if (target.type !== 'table' || opposite.type !== 'table' || current.type !== 'table') return undefined
  return tableAfterStep(target, opposite, current, newId)
}

/** Comments as they are now where only their place has moved: that follows from the text. */
function withPlaces(document: WordDocument, current: WordDocument): WordDocument {
  const now = new Map(current.comments.map((comment) => [comment.id, comment]))
  const comments = document.comments.map((comment) => {
    const present = now.get(comment.id)
    if (!present || present === comment) return comment
    return isSame({ ...present, range: undefined }, { ...comment, range: undefined }) ? present : comment
  })
  return comments.some((comment, index) => comment !== document.comments[index]) ? { ...document, comments } : document
}

interface Named {
  readonly id: string
}

const textOfLines = (body: readonly RichTextParagraph[]) =>
  body.map(({ runs }) => runs.map((run) => (run.revision?.type === 'delete' ? '' : run.text)).join('')).join('\n')

/** A note with what a step did to its text, where others have written in it, too. */
function noteAfterStep(target: Named, opposite: Named | undefined, current: Named): Named | undefined {
  if (!opposite) return undefined
  const [to, from, now] = [target, opposite, current].map((one) => (one as Partial<WordNote>).body)
  const body = to && from && now && linesOfBoth(from, to, now, { isStrict: true })
  if (!body) return undefined
  const frame = (note: object) => ({ ...note, body: undefined, text: undefined })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  const next = outer && { ...outer, id: current.id, body, text: textOfLines(body) }
  return next
}

/**
 * A list such as that of the notes, or of a table's rows: a step changes its own ones. Nothing when others changed the same,
 * unless `bothOf` knows how the two go together.
 */
function listAfterStep<One extends Named>(
  target: readonly One[],
  opposite: readonly One[],
  current: readonly One[],
  /** There is no `opposite` of what both have brought. */
  bothOf: (target: One, opposite: One | undefined, current: One) => One | undefined,
): readonly One[] | undefined {
  const [to, from, now] = [target, opposite, current].map((list) => new Map(list.map((one) => [one.id, one])))
  const isEqual = (a?: One, b?: One) => a === b || (a !== undefined && b !== undefined && isSame(a, b))
  const mine = new Set([...to!.keys(), ...from!.keys()].filter((id) => !isEqual(to!.get(id), from!.get(id))))
  const left = new Map<string, One | undefined>()
  for (const id of mine) {
    const [next, old, present] = [to!.get(id), from!.get(id), now!.get(id)]
    // Others may have brought the same, such as the styles of notes.
    const isFree = isEqual(old, present) || isEqual(next, present)
    const both = isFree ? next : next && present && bothOf(next, old, present)
    if (!both && !isFree) return undefined
    left.set(id, both)
  }
  const list = current.flatMap((one) => (mine.has(one.id) ? (left.get(one.id) ?? []) : one))
  for (const [index, one] of target.entries()) {
    if (!mine.has(one.id) || now!.has(one.id)) continue
    const before = target.slice(0, index).findLast(({ id }) => list.some((other) => other.id === id))
    list.splice(before ? list.findIndex(({ id }) => id === before.id) + 1 : 0, 0, one)
  }
  return list
}

const isNamedList = (value: unknown): value is readonly Named[] =>
  Array.isArray(value) && value.every((one: unknown) => typeof (one as Partial<Named> | null)?.id === 'string')

const changes = new WeakMap<HistoryEntry, ReadonlySet<string>>()

/** Names of what a step changed: blocks of the body, records of lists, and all else by its kind. */
function changesOf(step: HistoryEntry): ReadonlySet<string> {
  const known = changes.get(step)
  if (known) return known
  const { before, after } = step
  const others = documentUnits.flatMap((key) => {
    const [from, to] = [before[key], after[key]]
    if (from === to) return []
    if (!isNamedList(from) || !isNamedList(to)) return stableStringify(from) === stableStringify(to) ? [] : [key]
    const old = new Set<Named>(from)
    const now = new Set<Named>(to)
    return [...from.filter((one) => !now.has(one)), ...to.filter((one) => !old.has(one))].map(
      ({ id }) => `${key} ${id}`,
    )
  })
  const changed = new Set([...changedBlocks(before, after), ...others])
  changes.set(step, changed)
  return changed
}

/** Whether one step can be taken back without the other, in any order. */
export function areApart(one: HistoryEntry, other: HistoryEntry): boolean {
  const changed = changesOf(one)
  return [...changesOf(other)].every((name) => !changed.has(name))
}

/**
 * Whether steps can be taken back before a later one, and that one afterwards. They may have written in the same
 * paragraphs and tables.
 */
export function canGoFirst(steps: readonly HistoryEntry[], later: HistoryEntry): boolean {
  const changed = new Set(steps.flatMap((step) => [...changesOf(step)]))
  const newId = (of: string) => of
  return [...changesOf(later)].every((name) => {
    if (!changed.has(name)) return true
    const find = ({ blocks }: WordDocument) => blocks.find(({ id }) => id === name)
    const back = ({ before, after }: HistoryEntry, block: WordBlock | undefined) => {
      const [target, opposite] = [find(before), find(after)]
      return target && opposite && block && blockAfterStep(target, opposite, block, newId)
    }
    const rest = steps.reduceRight((block, step) => back(step, block), find(later.after))
    return back(later, rest) !== undefined
  })
}

/** The lists of a document that both a step and others have changed, as the step leaves them. */
function listsAfterStep(target: WordDocument, opposite: WordDocument, current: WordDocument): Partial<WordDocument> {
  const lists: Partial<Record<DocumentUnit, readonly Named[]>> = {}
  for (const key of documentUnits) {
    const [to, from, now] = [target[key], opposite[key], current[key]]
    // Comments and tracked changes are compared one by one anyway.
    if (key === 'comments' || key === 'revisions' || to === from || from === now) continue
    if (!isNamedList(to) || !isNamedList(from) || !isNamedList(now) || isSame(to, from) || isSame(from, now)) continue
    const list = listAfterStep(to, from, now, noteAfterStep)
    if (list) lists[key] = list
  }
  return lists as Partial<WordDocument>
}

/** Records that texts name. */
const NAMED_BY_TEXTS = ['styles', 'tableStyles', 'numberingDefinitions'] as const

/** A step's target that keeps the styles and lists which the step had brought and others use by now. */
function withUsedRecords(target: WordDocument, opposite: WordDocument, current: WordDocument): WordDocument {
  const parts = ({ blocks, footnotes, endnotes, styles }: WordDocument) => [blocks, footnotes, endnotes, styles].flat()
  const othersParts = () => {
    const known = new Map(parts(opposite).map((part) => [part.id, part]))
    return parts(current).filter((part) => !known.has(part.id) || !isSame(known.get(part.id)!, part))
  }
  let texts: string | undefined
  const isUsed = ({ id }: Named) => {
    texts ??= othersParts().map(contentOf).join('\n')
    return texts.includes(`"${id}"`)
  }
  const kept = NAMED_BY_TEXTS.flatMap((key) => {
    const ids = new Set(target[key].map(({ id }) => id))
    const used = opposite[key].filter((one: Named) => !ids.has(one.id) && isUsed(one))
    return used.length > 0 ? [[key, [...target[key], ...used]] as const] : []
  })
  return kept.length > 0 ? { ...target, ...Object.fromEntries(kept) } : target
}

/** Whether others have changed blocks of a step that had other blocks before, or have taken some of its blocks away. */
function isAcrossBlocks(target: WordDocument, opposite: WordDocument, current: WordDocument): boolean {
  if (opposite.blocks === current.blocks) return false
  const [to, from, now] = [target, opposite, current].map(({ blocks }) => new Map(blocks.map((one) => [one.id, one])))
  const changed = changedBlocks(opposite, target)
  const isOthers = (id: string) => {
    const [old, present] = [from!.get(id), now!.get(id)]
    return old !== present && !(old && present && isSame(old, present))
  }
  const others = changed.filter(isOthers)
  return (
    others.some((id) => from!.has(id) && !now!.has(id)) ||
    (others.length > 0 && changed.some((id) => to!.has(id) !== from!.has(id)))
  )
}

/**
 * The states between which a step goes, with what others have written since in the same paragraphs, tables and lists of
 * notes and the like: the step leaves that alone.
 */
export function withOthersWork(
  back: WordDocument,
  opposite: WordDocument,
  current: WordDocument,
  newId: NewId,
): readonly [target: WordDocument, opposite: WordDocument] {
  const target = opposite.blocks === current.blocks ? back : withUsedRecords(back, opposite, current)
  const acrossBlocks = (): readonly [WordDocument, WordDocument] | undefined => {
    const blocks = textAfterStep(target, opposite, current, newId)
    if (!blocks) return undefined
    const lists = listsAfterStep(target, opposite, current)
    const present = Object.fromEntries(Object.keys(lists).map((key) => [key, current[key as keyof WordDocument]]))
    return [
      withPlaces({ ...target, blocks, ...lists }, current),
      withPlaces({ ...opposite, blocks: current.blocks, ...present }, current),
    ]
  }
  const whole = isAcrossBlocks(target, opposite, current) ? acrossBlocks() : undefined
  if (whole) return whole
  const byId = ({ blocks }: WordDocument) => new Map(blocks.map((block) => [block.id, block]))
  const [old, now] = [byId(opposite), byId(current)]
  const [targets, opposites] = [new Map<string, WordBlock>(), new Map<string, WordBlock>()]
  for (const block of target.blocks) {
    const [from, present] = [old.get(block.id), now.get(block.id)]
    if (!from || !present || from === block || from === present) continue
    if (isSame(from, block) || isSame(from, present)) continue
    const isNew = ({ id }: WordBlock) => !old.has(id) && !now.has(id)
    const areParagraphs = block.type === 'paragraph' && from.type === 'paragraph' && present.type === 'paragraph'
    const behind = areParagraphs ? partsBehind(block, from, target.blocks, isNew) : []
    const parts =
      areParagraphs && behind.length > 0
        ? partsAfterStep(block, behind, from, present, newId)
        : [blockAfterStep(block, from, present, newId)]
    if (!parts?.[0]) {
      // Its words may stand in another paragraph by now.
      const moved = areParagraphs ? acrossBlocks() : undefined
      if (moved) return moved
      continue
    }
    for (const part of parts) targets.set(part!.id, part!)
    opposites.set(block.id, present)
  }
  // What a step takes away goes in whatever look others have given it.
  const left = new Set(target.blocks.map(({ id }) => id))
  for (const block of opposite.blocks) {
    const present = left.has(block.id) ? undefined : now.get(block.id)
    if (present && present !== block && saysTheSame(block, present)) opposites.set(block.id, present)
  }
  const lists = listsAfterStep(target, opposite, current)
  const changed = Object.keys(lists) as (keyof WordDocument)[]
  if (opposites.size === 0 && changed.length === 0) return [target, opposite]
  const present = Object.fromEntries(changed.map((key) => [key, current[key]]))
  const exchange = (document: WordDocument, by: ReadonlyMap<string, WordBlock>) =>
    withPlaces({ ...document, blocks: document.blocks.map((block) => by.get(block.id) ?? block) }, current)
  return [
    { ...exchange(target, targets), ...lists },
    { ...exchange(opposite, opposites), ...present },
  ]
}
