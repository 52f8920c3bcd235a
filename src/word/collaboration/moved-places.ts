import { changesBetween, wordChangesBetween } from '@/text/differences'
import {
  blockIdOfParaId,
  changesOfMark,
  commandRow,
  contentControlText,
  type DocxCommand,
  findBlock,
  findParagraph,
  findTable,
  inlineText,
  paraIdOfBlockId,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  resolveWriteCapabilities,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  type TableRow,
  type TextRange,
  walkNodes,
  type WordBlock,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import type { RemoteTransaction } from '@/word/session'
import { CutWords, type Letter, textOf } from './cut-words'
import { isWrittenBeside, withBothTexts } from './side-texts'

/*
 * Places in a text are counted from its beginning. When somebody else writes before them, the changes that are still on
 * their way have to go where their letters are by then.
 */

/** The letters of paragraphs, by the ids of these. */
type Version = Map<string, Letter[]>

type Intent = RemoteTransaction['intents'][number]

/** Changes of words, and of what is said about places in them. They go together with any other change. */
const TEXTUAL: ReadonlySet<string> = new Set([
  'text.insert',
  'text.delete',
  'text.format',
  'text.clearFormatting',
  'text.replaceAll',
  'paragraph.split',
  'paragraph.merge',
  'paragraph.format',
  'paragraph.list',
  'comment.add',
  'selection.set',
])

/** What puts whole paragraphs or tables between the others, and changes none of them. */
const ADDS_TEXT: ReadonlySet<string> = new Set(['fragment.insert', 'paragraph.insert', 'table.insert'])

const ADDS_NOTE: ReadonlySet<string> = new Set(['footnote.add', 'endnote.add'])

/** Changes of tables that name rows, columns and cells: these stay theirs, whatever is written in them meanwhile. */
const OF_TABLES: ReadonlySet<string> = new Set([
  'table.insert',
  'table.delete',
  'table.row.insert',
  'table.row.delete',
  'table.row.resize',
  'table.column.insert',
  'table.column.delete',
  'table.column.resize',
  'table.cells.merge',
  'table.cell.split',
  'table.cell.format',
  'table.format',
])

/** What others do to a table while the cells that it keeps stay, each in its row and column. */
const KEEPS_CELLS: ReadonlySet<string> = new Set([
  'table.row.insert',
  'table.row.delete',
  'table.row.resize',
  'table.column.insert',
  'table.column.delete',
  'table.column.resize',
  'table.cell.format',
  'table.format',
])

/** Whether a change of a table is about the same cells after one of somebody else. */
const findsCells = ({ command }: Intent) => command.type !== 'table.cells.merge' || command.cellIds !== undefined

type Decision = DocxCommand<'revision.accept'> | DocxCommand<'revision.reject'>

const isDecision = (command: DocxCommand): command is Decision =>
  command.type === 'revision.accept' || command.type === 'revision.reject'

/** Somebody accepts or rejects tracked changes one by one. */
const decidesSome = ({ command }: Intent) => isDecision(command) && command.revisionIds !== undefined

/** Changes of words, and what is put among them or said about them: both are found again by the letters around them. */
function isAmongWords({ command }: Intent): boolean {
  if (TEXTUAL.has(command.type) || ADDS_TEXT.has(command.type) || ADDS_NOTE.has(command.type)) return true
  const { at, range } = placesOf(command)
  return (at ?? range) !== undefined && commandRow(command).reach === 'named'
}

/** What a change answers in a form: one field, which others don't touch by answering the next. */
const fieldOf = ({ command }: Intent): string | undefined =>
  command.type === 'contentControl.data.set'
    ? command.id
    : command.type === 'checkBox.update'
      ? (command.target.id ?? command.target.fieldId)
      : undefined

/** A step back or forward. It restores what it is about, whatever that is called by now. */
export const isStep = ({ intents }: Pick<RemoteTransaction, 'intents'>) =>
  intents.length === 1 && intents[0]!.command.type === 'document.restore'

/** Whether a change can be made after somebody else's of the same paragraphs, unless that took away what it is about. */
export function canFollow(mine: RemoteTransaction, theirs: RemoteTransaction): boolean {
  if (mine.intents.every(isAmongWords) || isStep(mine)) return true
  const fields = new Set(mine.intents.map(fieldOf))
  const isFilling = mine.intents.every((intent) => fieldOf(intent) !== undefined || TEXTUAL.has(intent.command.type))
  // Whoever steps back elsewhere, or answers other fields, leaves an answer alone.
  if (isFilling) return theirs.intents.every((intent) => fieldOf(intent) === undefined || !fields.has(fieldOf(intent)))
  const isAboutWords = (intent: Intent) => TEXTUAL.has(intent.command.type) || decidesSome(intent)
  if (mine.intents.some(decidesSome)) {
    const leavesChanges = (intent: Intent) =>
      isAboutWords(intent) || isAmongWords(intent) || KEEPS_CELLS.has(intent.command.type)
    return mine.intents.every(isAboutWords) && theirs.intents.every(leavesChanges)
  }
  // What restores paragraphs has to know all of them.
  const isNear = ({ command }: Intent) =>
    OF_TABLES.has(command.type) ||
    TEXTUAL.has(command.type) ||
    isWrittenBeside(command) ||
    (command.type !== 'document.restore' && commandRow(command).reach === 'named')
  const isOfTables = mine.intents.every(({ command }) => OF_TABLES.has(command.type) || TEXTUAL.has(command.type))
  const isBeside = mine.intents.every(({ command }) => isWrittenBeside(command) || TEXTUAL.has(command.type))
  const leavesMine = (intent: Intent) => {
    const { command } = intent
    if (isAmongWords(intent) || isWrittenBeside(command)) return true
    // What is written in a note or the like is compared with what that holds after a step.
    if (command.type === 'document.restore' && isBeside) return true
    if (fieldOf(intent) !== undefined) return true
    // A table that somebody else's step has restored has the same rows and cells, as far as they are still there, and so
    // has one whose tracked changes somebody has accepted or rejected.
    const keepsCells =
      KEEPS_CELLS.has(command.type) || isDecision(command) || (command.type === 'document.restore' && isOfTables)
    return keepsCells && mine.intents.every(findsCells)
  }
  return theirs.intents.every(leavesMine) && mine.intents.every(isNear)
}

const lettersOf = (text: string): Letter[] => text.split('').map((sign) => ({ sign }))

/** The places that a command names. */
function placesOf(command: DocxCommand) {
  const { at, range, selection, scope } = command as {
    readonly at?: WordPosition
    readonly range?: TextRange
    readonly selection?: TextRange | null
    /** Where words are replaced, unless that is everywhere. */
    readonly scope?: { readonly range?: TextRange }
  }
  return { at, range: range ?? scope?.range, selection }
}

function paragraphsNamed({ command }: Intent): readonly string[] {
  const { at, range, selection } = placesOf(command)
  const { firstBlockId, secondBlockId } = command as Partial<DocxCommand<'paragraph.merge'>>
  const places = [at, range?.anchor, range?.focus, selection?.anchor, selection?.focus]
  return [...places.map((place) => place?.blockId), firstBlockId, secondBlockId].filter((id) => id !== undefined)
}

/** The paragraphs in whose text a change has a place. */
export const paragraphsIn = ({ intents }: RemoteTransaction): readonly string[] => [
  ...new Set(intents.flatMap(paragraphsNamed)),
]

/** The letters of a text, taken from those that are known already as far as they are the same. */
function lettersAlike(text: string, known: readonly Letter[]): Letter[] {
  const letters = [...known]
  for (const { start, end, text: other } of changesBetween(textOf(known), text).toReversed()) {
    letters.splice(start, end - start, ...lettersOf(other))
  }
  return letters
}

/**
 * The letters have to be what the document has: a command may do more than is told here, such as paste. Gives the letters
 * that came, for the other version that has them by the same command.
 */
function match(version: Version, id: string, document: WordDocument, known: readonly Letter[] = []): readonly Letter[] {
  const paragraph = findParagraph(document, id)
  const letters = version.get(id)
  if (!paragraph) version.delete(id)
  else if (!letters) version.set(id, lettersOf(paragraphText(paragraph)))
  else {
    const came: Letter[] = []
    const changes = wordChangesBetween(textOf(letters), paragraphText(paragraph)).map(({ start, end, text }) => {
      const left = known.filter((letter) => !came.includes(letter))
      const added = lettersAlike(text, left)
      came.push(...added)
      return [start, end - start, ...added] as const
    })
    for (const change of changes.toReversed()) letters.splice(...change)
    return came
  }
  return []
}

/** Ends a paragraph among letters. */
const END = '\r'

/**
 * Does to the letters what a step back or forward has done, which restores whole paragraphs: words that stand in another one
 * then are still the same. `known` and what it gives are as for `match`.
 */
function restore(
  version: Version,
  before: WordDocument,
  after: WordDocument,
  known: readonly Letter[] = [],
): readonly Letter[] {
  const [old, now] = [paragraphsOf(before), paragraphsOf(after)]
  const [was, is] = [new Set(old), new Set(now)]
  const [gone, brought] = [old.filter((one) => !is.has(one)), now.filter((one) => !was.has(one))]
  const letters = gone.flatMap((paragraph, index) => {
    match(version, paragraph.id, before)
    return [...(index > 0 ? lettersOf(END) : []), ...version.get(paragraph.id)!]
  })
  const came: Letter[] = []
  const changes = wordChangesBetween(textOf(letters), brought.map(paragraphText).join(END))
  for (const { start, end, text } of changes.toReversed()) {
    const added = lettersAlike(text, known)
    letters.splice(start, end - start, ...added)
    came.unshift(...added)
  }
  for (const { id } of gone) version.delete(id)
  let start = 0
  for (const paragraph of brought) {
    const end = start + paragraphText(paragraph).length
    version.set(paragraph.id, letters.slice(start, end))
    start = end + 1
  }
  return came
}

/** Whether words are deleted, which may be pasted elsewhere afterwards. */
const isCut = (intent: Intent): intent is Intent & { readonly command: DocxCommand<'text.delete'> } =>
  intent.command.type === 'text.delete' && !intent.tracked

/** The paragraphs in which a range begins and ends, and all between them. */
function paragraphsBetween({ anchor, focus }: TextRange, document: WordDocument): readonly string[] {
  if (anchor.blockId === focus.blockId) return [anchor.blockId]
  const ids = paragraphsOf(document).map(({ id }) => id)
  const [first, last] = [anchor, focus].map(({ blockId }) => ids.indexOf(blockId)).toSorted((a, b) => a - b)
  return ids.slice(first, last! + 1)
}

/** The letters that go with it; none with another change. */
function lettersCut(version: Version, intent: Intent, document: WordDocument): readonly Letter[] {
  if (!isCut(intent)) return []
  const { range } = intent.command
  const [start, end] = runsForward(range, document) ? [range.anchor, range.focus] : [range.focus, range.anchor]
  return paragraphsBetween(range, document).flatMap((id) => {
    const letters = version.get(id) ?? []
    return letters.slice(id === start.blockId ? start.offset : 0, id === end.blockId ? end.offset : undefined)
  })
}

/** The text of a single paragraph that a command puts among the letters of another. */
function textPutIn(command: DocxCommand): string | undefined {
  if (command.type === 'text.insert') return command.text
  if (command.type !== 'fragment.insert') return undefined
  const [block, ...more] = command.fragment.blocks
  return block?.type === 'paragraph' && more.length === 0 ? paragraphText(block) : undefined
}

/**
 * Does to the letters what a command has done that put several paragraphs or a table into a text: what stood behind the
 * place stands in the last one. `written` are the letters that it brought, if they are known. Gives these.
 */
function putIn(
  version: Version,
  { command }: Intent,
  [before, after]: readonly [WordDocument, WordDocument],
  written: readonly Letter[] = [],
): readonly Letter[] {
  const { at } = placesOf(command)
  const letters = at && version.get(at.blockId)
  if (!letters) return []
  const known = new Set(paragraphsOf(before).map(({ id }) => id))
  const pieces = paragraphsOf(after).filter(({ id }) => id === at.blockId || !known.has(id))
  const [first, last] = [pieces[0], pieces.at(-1)]
  const [head, tail] = [letters.slice(0, at.offset), letters.slice(at.offset)]
  const isAsExpected =
    first !== last &&
    paragraphText(first!).startsWith(textOf(head)) &&
    paragraphText(last!).endsWith(textOf(tail)) &&
    (head.length === 0 || first!.id === at.blockId)
  if (!isAsExpected) return []
  const came: Letter[] = []
  for (const piece of pieces) {
    const text = paragraphText(piece)
    const [start, end] = [piece === first ? head.length : 0, text.length - (piece === last ? tail.length : 0)]
    const own = lettersOf(text.slice(start, end)).map((letter, index) => {
      const same = written[came.length + index]
      return same?.sign === letter.sign ? same : letter
    })
    came.push(...own)
    version.set(piece.id, [...(piece === first ? head : []), ...own, ...(piece === last ? tail : [])])
  }
  return came
}

/** Whether a command may put paragraphs of its own into a text. */
const putsParagraphs = ({ command, createdBlockIds = [] }: Intent) =>
  command.type !== 'paragraph.split' && textPutIn(command) === undefined && createdBlockIds.length > 0

/** Does to the letters what a command does. `written` are those that it brings. */
function carryOut(
  version: Version,
  { command, createdBlockIds = [], tracked }: Intent,
  written: readonly Letter[],
): void {
  const join = (firstId: string, end: number, lastId: string, start: number) => {
    const [first, last] = [version.get(firstId), version.get(lastId)]
    if (!first || !last) return
    version.set(firstId, [...first.slice(0, end), ...last.slice(start)])
    if (firstId !== lastId) version.delete(lastId)
  }
  if (textPutIn(command) !== undefined) {
    const { blockId, offset } = placesOf(command).at!
    version.get(blockId)?.splice(offset, 0, ...written)
  } else if (command.type === 'paragraph.insert' && !command.text) for (const id of createdBlockIds) version.set(id, [])
  else if (command.type === 'paragraph.split') {
    const rest = version.get(command.at.blockId)?.splice(command.at.offset) ?? []
    if (createdBlockIds[0] !== undefined) version.set(createdBlockIds[0], rest)
  } else if (command.type === 'paragraph.merge' && !tracked) {
    join(command.firstBlockId, Infinity, command.secondBlockId, 0)
  } else if (command.type === 'text.delete' && !tracked) {
    const { anchor, focus } = command.range
    const isForward = anchor.blockId !== focus.blockId || anchor.offset <= focus.offset
    const [start, end] = isForward ? [anchor, focus] : [focus, anchor]
    join(start.blockId, start.offset, end.blockId, end.offset)
  }
}

/** Columns that are named by their places, as they are counted by now. Nothing when one of them is gone. */
function withColumnsNow(command: DocxCommand, madeUpon: WordDocument, document: WordDocument): DocxCommand | undefined {
  if (command.type !== 'table.column.delete' && command.type !== 'table.column.resize') return command
  const [before, after] = [madeUpon, document].map((one) => {
    const table = findTable(one, command.tableId)
    return table ? tableCellGrid(table) : []
  })
  const columnNow = (column: number) => {
    const ids = before!.flatMap(({ columnStart, cell }) => (columnStart === column ? [cell.blocks[0]?.id] : []))
    return after!.find(({ cell }) => ids.includes(cell.blocks[0]?.id))?.columnStart
  }
  if (command.type === 'table.column.resize') {
    const columnIndex = columnNow(command.columnIndex)
    if (columnIndex === undefined) return undefined
    return columnIndex === command.columnIndex ? command : { ...command, columnIndex }
  }
  const columns = columnsOf(command)
  const columnIndexes = columns.flatMap((column) => columnNow(column) ?? [])
  if (columnIndexes.length < columns.length) return undefined
  return columnIndexes.join() === columns.join() ? command : { ...command, columnIndexes }
}

const columnsOf = ({ columnIndexes, afterColumn = -1, count = 1 }: DocxCommand<'table.column.delete'>) =>
  columnIndexes ?? Array.from({ length: count }, (_, index) => afterColumn + 1 + index)

/** An empty cell, such as one of a new row or column, takes nothing away. */
const wordsIn = (cells: readonly Pick<TableCell, 'blocks'>[]): string =>
  cells
    .map((cell) => paragraphsOf(cell).map(paragraphText).join('\r'))
    .filter(Boolean)
    .join('\r')

/** The cells whose contents pasted ones take the place of. */
function cellsFilled({ at, fragment }: DocxCommand<'fragment.insert'>, document: WordDocument): readonly TableCell[] {
  const piece = fragment.part === 'cells' ? fragment.blocks.find((block) => block.type === 'table') : undefined
  const given = piece ? tableCellGrid(piece) : []
  const table = given.length > 1 ? tableAround(document.blocks, at.blockId) : undefined
  const grid = table ? tableCellGrid(table) : []
  const first = grid.find(({ cell }) => cell.blocks.some(({ id }) => id === at.blockId))
  if (!first) return []
  const lastRow = first.rowIndex + Math.max(...given.map(({ rowIndex }) => rowIndex))
  const lastColumn = first.columnStart + Math.max(...given.map(({ columnEnd }) => columnEnd))
  const isFilled = ({ rowIndex, rowEndIndex, columnStart, columnEnd }: (typeof grid)[number]) =>
    rowIndex <= lastRow && rowEndIndex >= first.rowIndex && columnStart <= lastColumn && columnEnd >= first.columnStart
  return grid.filter(isFilled).map(({ cell }) => cell)
}

/** The innermost table in which a block stands. */
function tableAround(blocks: readonly WordBlock[], id: string): TableBlock | undefined {
  for (const table of blocks) {
    if (table.type !== 'table') continue
    for (const cell of table.rows.flatMap(({ cells }) => cells)) {
      if (cell.blocks.some((block) => block.id === id)) return table
      const inner = tableAround(cell.blocks, id)
      if (inner) return inner
    }
  }
  return undefined
}

/**
 * The text that goes with the blocks, rows or columns that a command deletes, with the cells that it fills anew, or with a
 * field's present answer.
 */
function textGone(command: DocxCommand, document: WordDocument): string | undefined {
  let blocks: readonly WordBlock[]
  if (command.type === 'fragment.insert') return wordsIn(cellsFilled(command, document))
  if (command.type === 'contentControl.data.set') {
    const field = document.contentControls.find(({ id }) => id === command.id)
    return field && contentControlText(document, field)
  }
  if (command.type === 'paragraph.delete') blocks = command.blockIds.flatMap((id) => findBlock(document, id) ?? [])
  else if (command.type === 'table.row.delete') {
    const rows = findTable(document, command.tableId)?.rows.filter(({ id }) => command.rowIds.includes(id)) ?? []
    return wordsIn(rows.flatMap(({ cells }) => cells))
  } else if (command.type === 'table.delete') blocks = [findTable(document, command.tableId) ?? []].flat()
  else if (command.type === 'table.column.delete') {
    const table = findTable(document, command.tableId)
    const columns = columnsOf(command)
    const cells = table ? tableCellGrid(table).filter(({ columnStart }) => columns.includes(columnStart)) : []
    return wordsIn(cells.map(({ cell }) => cell))
  } else return undefined
  return paragraphsOf({ blocks }).map(paragraphText).join('\r')
}

/**
 * What stands in tracked changes, and in the rows and cells that come or go by them: nobody decides about words that they
 * haven't seen.
 */
function textDecided({ revisionIds = [] }: Decision, document: WordDocument): string {
  const textsOf = (cells: readonly TableCell[]) => cells.flatMap(paragraphsOf).map(paragraphText).filter(Boolean)
  const texts = new Map(document.revisions.map(({ id }) => [id, [] as string[]]))
  const addPart = ({ revision }: Pick<TableRow, 'revision'>, cells: readonly TableCell[]) => {
    for (const { id } of changesOfMark(revision)) if (revisionIds.includes(id)) texts.get(id)?.push(...textsOf(cells))
  }
  const tables = new Set(
    document.revisions.flatMap(({ id, table }) => (table && revisionIds.includes(id) ? [table.tableId] : [])),
  )
  for (const tableId of tables) {
    for (const row of findTable(document, tableId)?.rows ?? []) {
      addPart(row, row.cells)
      for (const cell of row.cells) addPart(cell, [cell])
    }
  }
  for (const { children } of paragraphsOf(document)) {
    walkNodes(children, (node) => {
      if (node.type === 'revision') texts.get(node.revisionId)?.push(inlineText(node.children))
    })
  }
  // Those that are gone stand for nothing.
  return JSON.stringify(revisionIds.map((id) => texts.get(id)))
}

const cellsOf = (row: TableRow | undefined) => row?.cells.map(({ blocks }) => blocks[0]?.id) ?? []

/**
 * A row or column that is inserted has more cells when others have inserted a column or row meanwhile, and fewer when they
 * have taken one back. What was written in its own ones stays there.
 */
function withAllCells(
  intent: Intent,
  madeUpon: WordDocument,
  document: WordDocument,
  takeParaId: () => string,
): Intent | undefined {
  const { command, createdBlockIds = [] } = intent
  if (command.type !== 'table.row.insert' && command.type !== 'table.column.insert') return intent
  const [before, after] = [madeUpon, document].map((one) => findTable(one, command.tableId)?.rows ?? [])
  const isOfRow = command.type === 'table.row.insert'
  let placed: typeof command = command
  const nextTo = isOfRow ? (command.afterRowId ?? command.beforeRowId) : undefined
  // A row at the end names none beside it.
  let nextNow = nextTo ?? before!.findLast(({ id }) => after!.some((row) => row.id === id))?.id
  if (isOfRow && nextTo !== undefined && !after!.some(({ id }) => id === nextTo)) {
    const { afterRowId: _, beforeRowId: __, ...rest } = command
    const place = before!.findIndex(({ id }) => id === nextTo)
    const left = before!.slice(0, place).findLast(({ id }) => after!.some((row) => row.id === id))
    nextNow = left?.id ?? after![0]?.id
    if (nextNow === undefined) return undefined
    placed = { ...rest, ...(left ? { afterRowId: nextNow } : { beforeRowId: nextNow }) }
  } else if (!isOfRow) {
    const { columnIndex, afterColumn, ...rest } = command
    const index = columnIndex ?? (afterColumn === undefined ? undefined : afterColumn + 1)
    const [columns, columnsNow] = [cellsOf(before![0]), cellsOf(after![0])]
    if (index && columns.join() !== columnsNow.join()) {
      const left = columns.slice(0, index).findLast((column) => columnsNow.includes(column))
      placed = { ...rest, columnIndex: columnsNow.indexOf(left) + 1 }
    }
  }
  const [old, now] = [before!, after!].map((rows) =>
    isOfRow ? cellsOf(rows.find(({ id }) => id === nextNow)) : rows.map(({ id }) => id),
  ) as [string[], string[]]
  if (old.join() === now.join()) return placed === command ? intent : { ...intent, command: placed }
  if (createdBlockIds.length !== old.length || now.length === 0) return undefined
  const ids = now.map((line) => createdBlockIds[old.indexOf(line)] ?? blockIdOfParaId(takeParaId()))
  const nativeParaIds = ids.flatMap((id) => paraIdOfBlockId(id) ?? [])
  return { ...intent, command: placed, createdBlockIds: ids, nativeParaIds }
}

/**
 * The document that somebody has written in, without the row or column of their words, which is gone from the present
 * document. Nothing when that isn't what has become of them.
 */
export function withoutLostLine(
  transaction: RemoteTransaction,
  written: WordDocument,
  document: WordDocument,
): WordDocument | undefined {
  if (!transaction.intents.every(({ command }) => command.type === 'text.insert' || command.type === 'selection.set')) {
    return undefined
  }
  const gone = new Set(paragraphsIn(transaction).filter((id) => !findParagraph(document, id)))
  const holds = ({ blocks }: Pick<WordDocument, 'blocks'>) => paragraphsOf({ blocks }).some(({ id }) => gone.has(id))
  const table = written.blocks.find((block) => block.type === 'table' && holds({ blocks: [block] }))
  const present = table && document.blocks.find(({ id }) => id === table.id)
  if (table?.type !== 'table' || present?.type !== 'table') return undefined
  const rows = new Map(present.rows.map((row) => [row.id, row]))
  const column = table.rows.find((row) => rows.has(row.id) && row.cells.some(holds))?.cells.findIndex(holds)
  const left = table.rows.flatMap((row): readonly TableRow[] => {
    const now = rows.get(row.id)
    if (!now) return row.cells.some(holds) ? [] : [row]
    const cells = row.cells.flatMap((cell, index) => {
      const frame = now.cells.find(({ id }) => id === cell.id)
      if (!frame) return index === column ? [] : [cell]
      return [{ ...frame, blocks: cell.blocks }]
    })
    return [{ ...now, cells }]
  })
  // They went with other text of their cell.
  if (left.some(({ cells }) => cells.some(holds))) return undefined
  const blocks = written.blocks.map((block) => (block === table ? { ...present, rows: left } : block))
  return { ...written, blocks }
}

/** The blocks among which one stands. */
function siblingsOf(blocks: readonly WordBlock[], id: string): readonly WordBlock[] {
  if (blocks.some((block) => block.id === id)) return blocks
  const cells = blocks.flatMap((block) => (block.type === 'table' ? block.rows.flatMap((row) => row.cells) : []))
  for (const cell of cells) {
    const found = siblingsOf(cell.blocks, id)
    if (found.length > 0) return found
  }
  return []
}

/** Whether words are only deleted because others are typed in their place: these stay, whatever becomes of the former. */
function isWrittenOver(intents: readonly Intent[], index: number): boolean {
  const next = intents.slice(index + 1)
  const isWriting = ({ command }: Intent) => command.type === 'text.insert' || command.type === 'selection.set'
  return intents[index]!.command.type === 'text.delete' && next.length > 0 && next.every(isWriting)
}

/** Follows the places that changes name through a change of somebody else, which was made before them after all. */
export class MovedPlaces {
  /** As the changes know the text, and as it is now. A letter is the same in both. */
  private readonly old: Version = new Map()
  private readonly now: Version = new Map()
  /** The new paragraphs for those that the other has removed while something was written in them. */
  private readonly standIns = new Map<string, string>()
  /** The paragraphs that the latest change puts into a text, which the present document doesn't have before it is made. */
  private put: { readonly intent: Intent; readonly upon: WordDocument; readonly written: readonly Letter[] } | undefined
  /** The latest change was a step back or forward. */
  private step: { readonly upon: WordDocument; readonly written: readonly Letter[] } | undefined
  /** Each stands for all letters of a paragraph that is the same in two documents. */
  private readonly wholes = new Map<string, Letter>()
  /** For letters that the other had cut: those that stand for them where they were pasted. */
  private readonly pasted = new Map<Letter, Letter>()
  private readonly hasCut: boolean

  constructor(
    private readonly before: WordDocument,
    { intents, participantId }: Pick<RemoteTransaction, 'intents'> & Partial<RemoteTransaction>,
    private readonly after: WordDocument,
    /** For what a change makes beyond what it made at first. */
    private readonly takeParaId: () => string,
    private readonly cuts = new CutWords(),
  ) {
    for (const id of intents.flatMap(paragraphsNamed)) this.take(id)
    this.hasCut = intents.some(isCut)
    for (const intent of intents.filter(isCut)) {
      for (const id of paragraphsBetween(intent.command.range, before)) this.take(id)
    }
    if (isStep({ intents })) {
      const left = new Set(paragraphsOf(after))
      for (const one of paragraphsOf(before)) if (!left.has(one)) this.take(one.id)
      this.notePasted(participantId, restore(this.now, before, after))
    }
    for (const intent of intents) {
      cuts.note(participantId, lettersCut(this.now, intent, before))
      const written = lettersOf(textPutIn(intent.command) ?? '')
      carryOut(this.now, intent, written)
      const came = putsParagraphs(intent) ? putIn(this.now, intent, [before, after]) : written
      if (intent.command.type === 'fragment.insert') this.notePasted(participantId, came)
    }
    for (const id of this.now.keys()) match(this.now, id, after)
  }

  private readonly whole = (id: string): Letter => {
    const letter = this.wholes.get(id) ?? { sign: '' }
    this.wholes.set(id, letter)
    return letter
  }

  /** Has the letters of a paragraph as they are in both documents. */
  private know(id: string, madeUpon: WordDocument, document: WordDocument): void {
    if (this.take(id)) match(this.now, id, this.after)
    const came = match(this.old, id, madeUpon)
    // It has come back with all that was written in it.
    const letters = this.old.get(id)
    if (letters && !this.now.has(id)) this.now.set(id, [...letters])
    match(this.now, id, document, came)
  }

  /** Follows a step back or forward that led from the document `madeUpon` to `madeTo`, and will be made upon `document`. */
  restored(madeUpon: WordDocument, madeTo: WordDocument, document: WordDocument): void {
    this.settle(document)
    const left = new Set(paragraphsOf(madeTo))
    for (const one of paragraphsOf(madeUpon)) if (!left.has(one)) this.know(one.id, madeUpon, document)
    this.step = { upon: document, written: restore(this.old, madeUpon, madeTo) }
  }

  private settle(document: WordDocument): void {
    const { step } = this
    this.step = undefined
    if (step) restore(this.now, step.upon, document, step.written)
    const { put } = this
    this.put = undefined
    if (put) putIn(this.now, put.intent, [put.upon, document], put.written)
  }

  private take(id: string): boolean {
    const paragraph = this.old.has(id) ? undefined : findParagraph(this.before, id)
    if (!paragraph) return false
    const letters = lettersOf(paragraphText(paragraph))
    this.old.set(id, letters)
    this.now.set(id, [...letters])
    return true
  }

  /**
   * The next of these changes as it is to be made now. It led from the document `madeUpon` to `madeTo`, and will be made
   * upon `document`. Nothing when its place is gone, or when it would take away what the other has written.
   * `writesOn` says that it goes on behind letters of the same person.
   */
  follow(
    transaction: RemoteTransaction,
    madeUpon: WordDocument,
    madeTo: WordDocument,
    document: WordDocument,
    writesOn = true,
  ): RemoteTransaction | undefined {
    this.settle(document)
    const created = new Set(transaction.intents.flatMap(({ createdBlockIds = [] }) => createdBlockIds))
    for (const id of paragraphsIn(transaction)) if (!created.has(id)) this.know(id, madeUpon, document)
    const intents: Intent[] = []
    for (const [index, intent] of transaction.intents.entries()) {
      this.noteCut(intent, madeUpon, document)
      for (const piece of this.movedAgain(intent, document)) {
        carryOut(this.now, piece, [])
        intents.push(piece)
      }
      const opening = this.paragraphFor(intent, madeUpon, document, !writesOn && intents.length === 0)
      if (opening) {
        for (const id of opening.createdBlockIds!) this.now.set(id, [])
        intents.push(opening)
        if (opening.createdBlockIds === intent.createdBlockIds) {
          carryOut(this.old, intent, [])
          continue
        }
      }
      const isFirst = !writesOn && intents.length === 0
      const counted = withColumnsNow(intent.command, madeUpon, document)
      const placed = counted && this.commandNow(counted, intent.command, madeUpon, document, isFirst)
      const around = placed ? undefined : this.cutAround(intent, madeUpon, document)
      if (around) {
        for (const id of around.flatMap(paragraphsNamed)) if (!this.now.has(id)) this.know(id, madeUpon, document)
        carryOut(this.old, intent, [])
        for (const piece of around) carryOut(this.now, piece, [])
        intents.push(...around)
        continue
      }
      const command = placed && withBothTexts(placed, madeUpon, madeTo, document)
      const whole = command && withAllCells(intent, madeUpon, document, this.takeParaId)
      if (!whole && isWrittenOver(transaction.intents, index)) {
        this.carryOutOld(intent, madeUpon, madeTo)
        continue
      }
      if (!whole) {
        // Those that were made after it still count upon it.
        for (const left of transaction.intents.slice(index)) this.carryOutOld(left, madeUpon, madeTo)
        return undefined
      }
      const isSameKind = command.type === intent.command.type
      const moved =
        command === intent.command
          ? whole
          : { ...whole, ...(isSameKind ? { command } : resolveWriteCapabilities<DocxCommand>(command)) }
      const written = this.carryOutOld(intent, madeUpon, madeTo)
      carryOut(this.now, moved, written)
      if (putsParagraphs(intent)) this.put = { intent: moved, upon: document, written }
      intents.push(moved)
    }
    // Everything that was to be cut is the other's by now.
    if (intents.length === 0) return undefined
    const isSame = intents.length === transaction.intents.length
    return isSame && intents.every((intent, index) => intent === transaction.intents[index])
      ? transaction
      : { ...transaction, intents }
  }

  /** Words that the other has cut are in the document again, by a paste or a step back. */
  private notePasted(participantId: string | undefined, came: readonly Letter[]): void {
    for (const [index, letter] of this.cuts.pastedBy(participantId, textOf(came)).entries()) {
      this.pasted.set(letter, came[index]!)
    }
  }

  /** Remembers what is cut here, if somebody else may have cut the same. */
  private noteCut(intent: Intent, madeUpon: WordDocument, document: WordDocument): void {
    if (!this.hasCut || !isCut(intent)) return
    for (const id of paragraphsBetween(intent.command.range, madeUpon)) this.know(id, madeUpon, document)
    this.cuts.note(undefined, lettersCut(this.old, intent, madeUpon))
  }

  /**
   * Words that two people have cut stand only where they were pasted last. Gives the deletions where the other has pasted
   * them, the last one first.
   */
  private movedAgain(intent: Intent, document: WordDocument): readonly Intent[] {
    const { command, tracked, createdBlockIds: _, nativeParaIds: __, createdContentControlIds: ___, ...others } = intent
    if (command.type !== 'fragment.insert' || this.pasted.size === 0 || tracked) return []
    const text = paragraphsOf(command.fragment).map(paragraphText).join('')
    const twice = new Set(this.cuts.pastedBy(undefined, text).map((letter) => this.pasted.get(letter)))
    const ranges: TextRange[] = []
    let isWithin = false
    for (const paragraph of paragraphsOf(document)) {
      const letters = this.now.get(paragraph.id) ?? []
      if (textOf(letters) !== paragraphText(paragraph)) continue
      for (const [offset, letter] of letters.entries()) {
        const [anchor, focus] = [offset, offset + 1].map((place) => ({ blockId: paragraph.id, offset: place }))
        // Lines that were pasted go with the ends between them.
        if (twice.has(letter)) ranges.push({ anchor: isWithin ? ranges.pop()!.anchor : anchor!, focus: focus! })
        isWithin = twice.has(letter)
      }
    }
    const { idSequence: ____, ...recorded } = others
    return ranges
      .toReversed()
      .map((range) => ({ ...recorded, ...resolveWriteCapabilities<DocxCommand>({ type: 'text.delete', range }) }))
  }

  /** Does to the letters what a change has done where it was made. Gives those that it brought. */
  private carryOutOld(intent: Intent, madeUpon: WordDocument, madeTo: WordDocument): readonly Letter[] {
    const written = lettersOf(textPutIn(intent.command) ?? '')
    carryOut(this.old, intent, written)
    return putsParagraphs(intent) ? putIn(this.old, intent, [madeUpon, madeTo]) : written
  }

  /** Whether a paragraph went with all of its letters and its end, so that its place leads into the next text. */
  private isRemoved(blockId: string): boolean {
    const letters = this.old.get(blockId)
    if (!letters || this.standIns.has(blockId)) return false
    if (letters.some((letter) => this.find(letter, blockId))) return false
    const isOfOther = (letter: Letter) => [...this.old].some(([id, old]) => id !== blockId && old.includes(letter))
    return this.now.get(blockId)?.some(isOfOther) !== false
  }

  /** Whether somebody else has begun to write in a paragraph that was empty. */
  private isTaken(blockId: string): boolean {
    if (this.old.get(blockId)?.length !== 0 || !this.now.get(blockId)?.length) return false
    const { blocks, contentControls } = this.before
    // A cell or field is there for one answer.
    if (contentControls.some(({ blockIds }) => blockIds?.includes(blockId))) return false
    const paragraph = blocks.find((block): block is ParagraphBlock => block.id === blockId)
    return paragraph?.children.every(({ type }) => type === 'text') === true
  }

  /** The last of the paragraphs that the other has written behind this one. */
  private lastWritten(blockId: string): string {
    const siblings = siblingsOf(this.after.blocks, blockId)
    const next = siblings.slice(siblings.findIndex(({ id }) => id === blockId) + 1)
    const isOld = ({ id, type }: WordBlock) => type !== 'paragraph' || findParagraph(this.before, id) !== undefined
    const end = next.findIndex(isOld)
    return next.slice(0, end < 0 ? undefined : end).at(-1)?.id ?? blockId
  }

  /**
   * What is written in a paragraph that somebody has removed with its end gets one of its own, instead of running into
   * the next text, and so does what two people begin in the same empty line. Gives the change that makes it; a new
   * paragraph begun there is one already.
   */
  private paragraphFor(
    intent: Intent,
    madeUpon: WordDocument,
    document: WordDocument,
    isFirst: boolean,
  ): Intent | undefined {
    const { command } = intent
    if (isFirst && command.type === 'text.insert' && this.isTaken(command.at.blockId)) {
      const last = findParagraph(document, this.lastWritten(command.at.blockId))
      if (last) return this.opened(intent, command.at.blockId, endOf(last))
    }
    const beside = command.type === 'paragraph.insert' ? (command.before ?? command.after) : undefined
    const blockId = beside ?? placesOf(command).at?.blockId
    if (blockId === undefined) return undefined
    if (beside === undefined ? !this.isRemoved(blockId) : findBlock(document, beside)) return undefined
    const known = siblingsOf(this.before.blocks, blockId)
    // The paragraph may be one that was made here.
    const siblings = known.length > 0 ? known : siblingsOf(madeUpon.blocks, blockId)
    const place = siblings.findIndex(({ id }) => id === blockId)
    const start = siblings.slice(0, place).findLastIndex(({ type }) => type !== 'paragraph') + 1
    const isThere = ({ id }: WordBlock) => findParagraph(document, id) !== undefined
    /** It may hold by now what stood behind the removed text. */
    const keepsText = ({ id }: WordBlock) => {
      if (this.take(id)) match(this.now, id, this.after)
      match(this.now, id, document, match(this.old, id, madeUpon))
      const now = this.now.get(id) ?? []
      return now.length === 0 || this.old.get(id)?.some((letter) => now.includes(letter))
    }
    const next = siblings.slice(start).find(isThere)
    const previous =
      siblings.slice(start, place).findLast((block) => isThere(block) && keepsText(block)) ??
      // The table before it may be gone as well.
      (next ? undefined : siblings.slice(0, start).findLast(isThere))
    if (!previous && !next) return undefined
    if (command.type === 'paragraph.insert') {
      const { before: _, after: __, ...rest } = command
      return { ...intent, command: { ...rest, ...(previous ? { after: previous.id } : { before: next!.id }) } }
    }
    const end = previous && {
      ...endOf(findParagraph(document, previous.id)!),
      ...(this.now.has(previous.id) && { offset: this.now.get(previous.id)!.length }),
    }
    return this.opened(intent, blockId, end ?? next!.id)
  }

  /** Makes a paragraph behind a place or before another paragraph, for what was written in a third one. */
  private opened(intent: Intent, blockId: string, place: WordPosition | string): Intent {
    const opening = resolveWriteCapabilities<DocxCommand>(
      typeof place === 'string'
        ? { type: 'paragraph.insert', before: place, text: '' }
        : { type: 'paragraph.split', at: place },
    )
    if (intent.command.type === 'paragraph.split') return { ...intent, ...opening }
    const nativeParaId = this.takeParaId()
    const id = blockIdOfParaId(nativeParaId)
    this.standIns.set(blockId, id)
    const { createdContentControlIds: _, ...recorded } = intent
    // A tracked change that it makes has one name everywhere, and no other has that.
    const idSequence = { start: 0, siteId: nativeParaId }
    return { ...recorded, ...opening, idSequence, createdBlockIds: [id], nativeParaIds: [nativeParaId] }
  }

  /** Where a caret is after all of these changes, if it stands where the other has written or they have. */
  caret(place: WordPosition, before: WordDocument, after: WordDocument, writesOn: boolean): WordPosition | undefined {
    if (!this.old.has(place.blockId)) return undefined
    this.settle(after)
    match(this.now, place.blockId, after, match(this.old, place.blockId, before))
    return writesOn ? this.placeOfNew(place) : this.placeBehindOther(place)
  }

  /** Who begins to write at a paragraph's end, or where the other is still writing a word, comes behind the other. */
  private placeBehindOther(position: WordPosition, isNewLine = false): WordPosition | undefined {
    const place = this.placeOfNew(position)
    const letters = place && this.now.get(place.blockId)
    if (!letters) return place
    const old = this.old.get(position.blockId) ?? []
    const isNew = (letter: Letter | undefined) => letter !== undefined && !old.includes(letter)
    const isInWord = (letter: Letter | undefined) => letter !== undefined && /\S/.test(letter.sign)
    let { offset } = place
    const isAtEnd = position.offset >= old.length
    if (!isAtEnd && !(isInWord(letters[offset - 1]) && isInWord(letters[offset]))) return place
    while (isNew(letters[offset])) offset++
    // A new line comes behind all that the other has begun there.
    const last = isNewLine && isAtEnd && offset === letters.length ? this.lastWritten(place.blockId) : place.blockId
    if (last !== place.blockId) return endOf(findParagraph(this.after, last)!)
    return offset === place.offset ? place : { ...place, offset }
  }

  /** Where the letters before it are gone, it is behind those that the other has written there, not among them. */
  private placeOfNew(position: WordPosition): WordPosition | undefined {
    const place = this.place(position)
    const old = this.old.get(position.blockId)
    const before = old?.[Math.min(position.offset, old.length) - 1]
    if (!place || !before || this.find(before, position.blockId)) return place
    const letters = this.now.get(place.blockId) ?? []
    const known = this.oldLetters()
    let { offset } = place
    while (offset < letters.length && !known.has(letters[offset]!)) offset++
    return offset === place.offset ? place : { ...place, offset }
  }

  /** Where a paragraph ends, behind what the other has written there. */
  private placeOfMark(position: WordPosition): WordPosition | undefined {
    const place = this.place(position)
    const letters = place && this.now.get(place.blockId)
    if (!letters || letters.length === place.offset) return place
    const known = this.oldLetters()
    return letters.slice(place.offset).some((letter) => known.has(letter))
      ? place
      : { ...place, offset: letters.length }
  }

  private oldLetters(): ReadonlySet<Letter> {
    return new Set([...this.old.values()].flat())
  }

  /** Behind the same letter as before. Nothing when the paragraph is gone with all that stood in it. */
  private place(position: WordPosition): WordPosition | undefined {
    const { blockId, offset } = position
    const letters = this.old.get(blockId)
    if (!letters) return position
    const at = (id: string, place: number) =>
      id === blockId && place === offset ? position : { ...position, blockId: id, offset: place }
    for (let index = Math.min(offset, letters.length) - 1; index >= 0; index--) {
      const found = this.find(letters[index]!, blockId)
      if (found) return at(found.id, found.index + 1)
    }
    // What stood at a paragraph's beginning may begin another one by now.
    const first = offset === 0 && letters[0] ? this.find(letters[0], blockId) : undefined
    if (first?.index === 0) return at(first.id, 0)
    const standIn = this.standIns.get(blockId)
    if (standIn !== undefined && this.now.has(standIn)) return at(standIn, 0)
    if (this.now.has(blockId)) return at(blockId, 0)
    for (const letter of letters.slice(offset)) {
      const found = this.find(letter, blockId)
      if (found) return at(found.id, found.index)
    }
    return undefined
  }

  private find(letter: Letter, nearId: string): { readonly id: string; readonly index: number } | undefined {
    const near = this.now.get(nearId)?.indexOf(letter) ?? -1
    if (near >= 0) return { id: nearId, index: near }
    for (const [id, letters] of this.now) {
      const index = letters.indexOf(letter)
      if (index >= 0) return { id, index }
    }
    return undefined
  }

  private commandNow(
    command: DocxCommand,
    before: DocxCommand,
    madeUpon: WordDocument,
    document: WordDocument,
    isFirst: boolean,
  ): DocxCommand | undefined {
    if (textGone(before, madeUpon) !== textGone(command, document)) return undefined
    if (isDecision(command)) {
      return textDecided(command, madeUpon) === textDecided(command, document) ? command : undefined
    }
    const { at, range, selection } = placesOf(command)
    if (at) {
      const begins = isFirst && (command.type === 'text.insert' || command.type === 'paragraph.split')
      const isNewLine = begins && command.type === 'paragraph.split'
      const found = begins ? this.placeBehindOther(at, isNewLine) : this.placeOfNew(at)
      const isThere = found && (this.now.has(found.blockId) || findParagraph(document, found.blockId))
      // What was pasted may have been cut before: it stands nowhere else.
      const place = command.type === 'fragment.insert' && !isThere ? placeNear(at, madeUpon, document) : found
      return place && (place === at ? command : ({ ...command, at: place } as DocxCommand))
    }
    if (selection) {
      const next = this.rangeNow(selection)
      return next && (next === selection ? command : ({ ...command, selection: next } as DocxCommand))
    }
    if (command.type === 'paragraph.merge') return this.mergeNow(command, madeUpon, document)
    if (!range) return command
    const isDeletion = command.type === 'text.delete'
    const next = this.rangeNow(range) ?? (isDeletion ? this.restOf(range, madeUpon, document) : undefined)
    if (!next) {
      const nothing = isDeletion ? nothingNear(range.anchor, madeUpon, document) : undefined
      return nothing && ({ ...command, range: nothing } as DocxCommand)
    }
    if (isDeletion) {
      const old = lettersIn(this.old, range, madeUpon, document, this.whole)
      const left = lettersIn(this.now, next, document, madeUpon, this.whole)
      const isEmpty = next.anchor.blockId === next.focus.blockId && next.anchor.offset === next.focus.offset
      // The other has deleted the same.
      if (old?.length && isEmpty) return { ...command, range: next } as DocxCommand
      // Nothing but the marks between paragraphs may be left.
      if (!old || !left?.every((letter) => old.includes(letter))) return undefined
    }
    if (next === range) return command
    return {
      ...command,
      ...(command.type === 'text.replaceAll'
        ? { scope: { ...(command.scope as object), range: next } }
        : { range: next }),
    } as DocxCommand
  }

  /**
   * What is cut goes to another place, so it can't stay here as well: only the letters stay that the other has written
   * among it, as paragraphs of their own. Gives the deletions around them, the last one first.
   */
  private cutAround(intent: Intent, madeUpon: WordDocument, document: WordDocument): readonly Intent[] | undefined {
    const { command, tracked, idSequence: _, ...recorded } = intent
    if (command.type !== 'text.delete' || !command.carriedNodeIds || tracked) return undefined
    const old = lettersIn(this.old, command.range, madeUpon, document, this.whole)
    const range = this.rangeNow(command.range) ?? this.restOf(command.range, madeUpon, document)
    // With its end before its beginning by now, something else stands between them.
    if (!old || !range || runsForward(command.range, madeUpon) !== runsForward(range, document)) return undefined
    const { anchor, focus } = range
    const siblings = siblingsOf(document.blocks, anchor.blockId)
    const places = [anchor, focus].map(({ blockId }) => siblings.findIndex(({ id }) => id === blockId))
    if (places.includes(-1)) return undefined
    const [start, end] = runsForward(range, document) ? [anchor, focus] : [focus, anchor]
    const blocks = siblings.slice(Math.min(...places), Math.max(...places) + 1)
    const ranges: TextRange[] = []
    const remove = (from: WordPosition, to: WordPosition) => {
      if (from.blockId !== to.blockId || from.offset < to.offset) ranges.push({ anchor: from, focus: to })
    }
    let from: WordPosition | undefined = start
    for (const [index, block] of blocks.entries()) {
      const isSame = (one: ParagraphBlock) => {
        const before = findParagraph(madeUpon, one.id)
        const isAtEnd = one.id === command.range.anchor.blockId || one.id === command.range.focus.blockId
        const wasIn = isAtEnd || old.includes(this.whole(one.id))
        return wasIn && before !== undefined && paragraphText(before) === paragraphText(one)
      }
      if (paragraphsOf({ blocks: [block] }).every(isSame)) continue
      const letters = this.now.get(block.id)
      if (!letters) return undefined
      const [first, last] = [index === 0 ? start.offset : 0, block.id === end.blockId ? end.offset : letters.length]
      const own = letters.slice(first, last).map((letter) => old.includes(letter))
      if (!own.includes(false)) continue
      const at = (offset: number) => ({ blockId: block.id, offset })
      if (index > 0 && from) {
        // The beginning of a paragraph that was cut in two keeps its end.
        const isPart = from.blockId === start.blockId && start.offset > 0
        if (isPart) {
          remove(from, { ...from, offset: paragraphText(findParagraph(document, from.blockId)!).length })
          from = { blockId: blocks[1]!.id, offset: 0 }
        }
        remove(from, at(0))
      }
      for (let place = 0; place < own.length;) {
        const next = own.indexOf(!own[place], place)
        const behind = next < 0 ? own.length : next
        if (own[place]) remove(at(first + place), at(first + behind))
        place = behind
      }
      const following = blocks[index + 1]
      from = following && { blockId: following.id, offset: 0 }
    }
    if (from) remove(from, end)
    // A table has no place for a caret before it.
    if (ranges.some((one) => !findParagraph(document, one.anchor.blockId))) return undefined
    return ranges.toReversed().map((one) => ({ ...recorded, command: { ...command, range: one } }))
  }

  /** The paragraph is joined to the one that stands before it by now, such as the rest of a paragraph that was split. */
  private mergeNow(
    command: DocxCommand<'paragraph.merge'>,
    madeUpon: WordDocument,
    document: WordDocument,
  ): DocxCommand | undefined {
    const ids = paragraphsOf(document).map(({ id }) => id)
    const place = ids.indexOf(command.secondBlockId)
    const firstBlockId = ids[place - 1]
    if (firstBlockId === command.firstBlockId) return command
    // The other has joined them, too.
    if (place < 0) {
      const range = nothingNear({ blockId: command.firstBlockId, offset: 0 }, madeUpon, document)
      return range && { type: 'text.delete', range }
    }
    return firstBlockId !== undefined && this.now.has(firstBlockId) ? { ...command, firstBlockId } : undefined
  }

  /** What is left of a text at whose beginning or end others have taken paragraphs away. */
  private restOf(range: TextRange, madeUpon: WordDocument, document: WordDocument): TextRange | undefined {
    const [start, end] = runsForward(range, madeUpon) ? [range.anchor, range.focus] : [range.focus, range.anchor]
    const ids = paragraphsOf(madeUpon).map(({ id }) => id)
    const letters = ids.slice(ids.indexOf(start.blockId), ids.indexOf(end.blockId) + 1).flatMap((id) => {
      if (!this.old.has(id)) this.know(id, madeUpon, document)
      const all = this.old.get(id) ?? []
      return all.slice(id === start.blockId ? start.offset : 0, id === end.blockId ? end.offset : undefined)
    })
    const places = new Map<Letter, WordPosition>()
    for (const [blockId, now] of this.now)
      for (const [offset, letter] of now.entries()) places.set(letter, { blockId, offset })
    const isThere = (letter: Letter) => places.has(letter)
    const first = places.get(letters.find(isThere)!)
    const behind = places.get(letters.findLast(isThere)!)
    const last = behind && { ...behind, offset: behind.offset + 1 }
    return first && last && { ...range, anchor: first, focus: last }
  }

  /** From its first letter to its last one. */
  private rangeNow(range: TextRange): TextRange | undefined {
    const { anchor, focus } = range
    const isBackward = anchor.blockId === focus.blockId && anchor.offset > focus.offset
    const [start, end] = isBackward ? [focus, anchor] : [anchor, focus]
    const isEmpty = anchor.blockId === focus.blockId && anchor.offset === focus.offset
    const first = isEmpty ? undefined : this.old.get(start.blockId)?.[start.offset]
    const found = first && this.find(first, start.blockId)
    const isThere = found?.id === start.blockId && found.index === start.offset
    const isMark = !isEmpty && start.offset === this.old.get(start.blockId)?.length
    const from =
      found && !isThere
        ? { ...start, blockId: found.id, offset: found.index }
        : isThere
          ? start
          : isMark
            ? this.placeOfMark(start)
            : this.place(start)
    const to = this.place(end)
    if (!from || !to) return undefined
    if (from === start && to === end) return range
    return { ...range, anchor: isBackward ? to : from, focus: isBackward ? from : to }
  }
}

const endOf = (paragraph: ParagraphBlock): WordPosition => ({
  blockId: paragraph.id,
  offset: paragraphText(paragraph).length,
})

/** Behind what stood before a paragraph that is gone, or else before what followed it. */
function placeNear({ blockId }: WordPosition, before: WordDocument, document: WordDocument): WordPosition | undefined {
  const ids = paragraphsOf(before).map(({ id }) => id)
  const place = ids.indexOf(blockId)
  const previous = ids.slice(0, place + 1).findLast((id) => findParagraph(document, id))
  if (previous !== undefined) return endOf(findParagraph(document, previous)!)
  const next = ids.slice(place + 1).find((id) => findParagraph(document, id))
  return next === undefined ? undefined : { blockId: next, offset: 0 }
}

/** For a change that others have made, too: it stays, and does nothing more. */
function nothingNear(place: WordPosition, before: WordDocument, document: WordDocument): TextRange | undefined {
  const near = placeNear(place, before, document)
  return near && { anchor: near, focus: near }
}

function runsForward({ anchor, focus }: TextRange, document: WordDocument): boolean {
  if (anchor.blockId === focus.blockId) return anchor.offset <= focus.offset
  const ids = paragraphsOf(document).map(({ id }) => id)
  return ids.indexOf(anchor.blockId) < ids.indexOf(focus.blockId)
}

function lettersIn(
  version: Version,
  { anchor, focus }: TextRange,
  document: WordDocument,
  other: WordDocument,
  whole: (id: string) => Letter,
): readonly Letter[] | undefined {
  if (anchor.blockId === focus.blockId) {
    const [start, end] = [anchor.offset, focus.offset].toSorted((a, b) => a - b)
    return version.get(anchor.blockId)?.slice(start, end)
  }
  const paragraphs = paragraphsOf(document)
  const indexOf = ({ blockId }: WordPosition) => paragraphs.findIndex(({ id }) => id === blockId)
  const [first, last] = [anchor, focus].toSorted((a, b) => indexOf(a) - indexOf(b))
  const [head, tail] = [version.get(first!.blockId), version.get(last!.blockId)]
  if (!head || !tail) return undefined
  const between: Letter[] = []
  for (const paragraph of paragraphs.slice(indexOf(first!) + 1, indexOf(last!))) {
    const text = paragraphText(paragraph)
    const known = findParagraph(other, paragraph.id)
    if (known && paragraphText(known) === text) between.push(whole(paragraph.id))
    else between.push(...(version.get(paragraph.id) ?? lettersOf(text)))
  }
  return [...head.slice(first!.offset), ...between, ...tail.slice(0, last!.offset)]
}
