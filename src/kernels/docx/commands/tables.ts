/*
 * Carries out the commands that insert, delete, resize, format, fill and repair tables in a Word
 * document. Most handlers open the table as a draft, in which cells are places with a row, a
 * column and spans, change that draft, and then close it, which writes the table back into the
 * edit. Nothing of the table changes in the document until then, so a handler can still refuse
 * halfway. When changes are tracked, one mark is shared by the rows or cells that a command
 * touches. Handlers that switch tracking off do so before they build cells or write the result.
 * Row and column numbers count from zero, and grid widths are twentieths of a point.
 */
import { KernelFailure } from '@/kernels/frame'
import { isSymbolFontFamily, isWingdingsFamily } from '@/text/fonts'
import {
  collectTextSpans,
  type CellPlace,
  controlsWithin,
  coversColumn,
  coversRow,
  createParagraph,
  type DocxCommand,
  filledRowsEnd,
  fillMisfit,
  formFieldOf,
  findParagraph,
  firstFilledRow,
  inlineLength,
  isEmptyInlines,
  type MarkRevision,
  type ParagraphBlock,
  paragraphText,
  pointsText,
  resolveParagraphFormats,
  resolveTableStyle,
  shareOut,
  type TableBlock,
  type TableCell,
  TableDraft,
  type TableRow,
  type TextFormat,
  twipsOf,
  withDeletion,
  withSameReferences,
  type WordBlock,
} from '@/word/model'
import { isEqual } from '@/schema'
import { type DocumentEdit, typingFormat } from '../edit/document-edit'
import { patchFormat, patchTextFormat } from '../edit/inline-edit'
import { joinRowControls } from '../edit/row-controls'
import { textWidthAt } from '../edit/text-width'
import { changeGrid, trackedLooks } from '../track/properties'
import { copyBlocks } from './copy-blocks'
import type { CommandFamily } from './family'
import { leaveList } from './lists'
import { withWrittenFormats } from './paragraphs'

const refuse = (message: string): never => {
  throw new KernelFailure('InvalidArgument', message)
}

/**
 * Typed as never, so that an expression such as `draft.placeOf(id) ?? notFound('Cell', id)` keeps
 * the type of its left side.
 */
const notFound = (what: string, id: unknown): never => {
  throw new KernelFailure('NotFound', `${what} ${String(id)} not found.`)
}

/** A table to be changed. The whole of it counts as touched, so no locked control may lie in it. */
function open(edit: DocumentEdit, tableId: string): TableDraft {
  const table = edit.table(tableId)
  edit.checkBlocks([tableId])
  return new TableDraft(table, textWidthAt(edit, tableId))
}

/** Puts the changed table in its place. Rows without cells go, and so does a table. `revision` is a change that some got. */
function close(edit: DocumentEdit, tableId: string, draft: TableDraft, revision?: MarkRevision): void {
  // Counting down keeps the indexes of the rows still to be looked at right after one is taken
  // out. A row that is wholly covered by cells merged from above still has places in it, so it
  // stays.
  for (let at = draft.rows.length - 1; at >= 0; at--) if (draft.inRow(at).length === 0) draft.removeRow(at)
  if (draft.rows.length === 0 || draft.places.length === 0) return edit.removeBlocks([tableId])
  // Taken before the table is replaced: the result is compared with it, and the row controls are
  // joined by what it held.
  const before = edit.table(tableId)
  edit.replace(withSameReferences(before, draft.toTable()))
  joinRowControls(edit, before)
  if (revision) placeChange(edit, tableId, draft, revision.id)
}

/** The record of a change says which row or cell it is about, and the paragraph that it begins at. */
function placeChange(edit: DocumentEdit, tableId: string, draft: TableDraft, id: string): void {
  const rowOf = ({ row }: CellPlace) => draft.rows[row]!.row
  // A row's mark counts as much as a cell's, so the first place found may only lie in a changed
  // row. There may be none, as when deleteRows took out nothing but rows that the same author had
  // inserted.
  const first = draft.places.find((place) => rowOf(place).revision?.id === id || place.cell.revision?.id === id)
  if (!first) return
  const isCell = first.cell.revision?.id === id
  const blockId = firstParagraph(first.cell)?.id
  // The cell is named only if it bears the mark itself. For an inserted row the record gets the
  // table and the row; for an inserted column it gets the first new cell, too.
  const table = { tableId, rowId: rowOf(first).id, ...(isCell && { cellId: first.cell.id }) }
  edit.set(
    'revisions',
    edit.get('revisions').map((one) => (one.id === id ? { ...one, ...(blockId && { blockId }), table } : one)),
  )
}

/** Below a cell with a tick in a font of signs, people write words. */
function hasLetters({ fontSlots, fontFamily = '' }: TextFormat): boolean {
  const family = fontSlots?.ascii ?? fontFamily
  return !isWingdingsFamily(family) && !isSymbolFontFamily(family)
}

/**
 * The look of a paragraph's end, as far as its letters have it: nobody sees that the end is highlighted or in a font of
 * signs.
 */
function endLike(paragraph: ParagraphBlock): TextFormat | undefined {
  const { children, __paragraphMarkFormat: end } = paragraph
  // With no content there is nothing to hold the end against, so its format is taken over whole.
  if (!end || isEmptyInlines(children)) return end
  const letters = collectTextSpans(children).map(({ format }) => format)
  // The font is left out of the comparison below, since it is chosen by another rule.
  const { fontFamily: _, fontSlots: __, ...others } = end
  // A property of the end survives if at least one piece of text has the same value. If the end is
  // bold and highlighted and the text only bold, bold stays and the highlight goes.
  const isSeen = ([key, value]: [string, unknown]) =>
    letters.length === 0 || letters.some((one) => isEqual(one[key as keyof TextFormat], value))
  // The font at the paragraph's start comes first, then that of its end. If both are fonts of
  // signs, the result names no font at all.
  const font = [typingFormat(paragraph, 0), end].find(hasLetters)
  return {
    ...Object.fromEntries(Object.entries(others).filter(isSeen)),
    ...(font?.fontFamily !== undefined && { fontFamily: font.fontFamily }),
    ...(font?.fontSlots && { fontSlots: font.fontSlots }),
  }
}

/** What all letters have, such as the bold ones of a header, whose end may be plain. */
function lookOfLetters({ children }: ParagraphBlock): TextFormat {
  const [first = {}, ...others] = collectTextSpans(children).map(({ format }) => format)
  // A property on which the pieces differ is dropped: with one piece bold and the next bold and
  // italic, only bold is left.
  const keys = (['bold', 'italic'] as const).filter((key) => others.every((one) => isEqual(one[key], first[key])))
  // A property that is undefined throughout would pass the comparison, too. It is left out here,
  // so that spreading the result can't overwrite a format with undefined.
  return Object.fromEntries(keys.flatMap((key) => (first[key] === undefined ? [] : [[key, first[key]]])))
}

/** How letters in the place of others look. An answer doesn't look like the question that a control asks. */
function letterLook(edit: DocumentEdit, like: ParagraphBlock): TextFormat {
  const shown = typingFormat(like, 0)
  // Only a control that starts at offset 0 matters, because the format above is read at that same
  // offset.
  const [first] = controlsWithin(edit.document, like)
  const isQuestion = first?.start === 0 && first.control.importedShowingPlaceholder
  return isQuestion ? patchTextFormat(shown, { color: null, characterStyleId: null }) : shown
}

/** Text in a cell, with the looks of a paragraph that it stands for. */
function cellParagraph(edit: DocumentEdit, text: string, like?: ParagraphBlock): ParagraphBlock {
  // Without a paragraph to follow, the defaults give plain text with no style and no list.
  const { format = {}, styleId, listId, listLevel, numbering, lineHeightRule } = like ?? {}
  const end = like && endLike(like)
  return {
    ...createParagraph(edit.ids.paragraph()),
    format,
    ...(styleId !== undefined && { styleId }),
    // A checklist goes on with its marks.
    ...(listId !== undefined && { listId, listLevel, numbering }),
    ...(lineHeightRule && { lineHeightRule }),
    ...(end && { __paragraphMarkFormat: end }),
    children: text === '' ? [] : edit.textNodes(text, like ? letterLook(edit, like) : {}),
  }
}

/**
 * Only the cell's own blocks are searched, so paragraphs inside a nested table don't count. A cell
 * may yield none.
 */
const firstParagraph = (cell: TableCell): ParagraphBlock | undefined =>
  cell.blocks.find((block) => block.type === 'paragraph')

/**
 * The pair \r\n stands first in the pattern, so that it makes one break and not two. An empty text
 * still splits into one empty line, so the result has at least one paragraph, which callers rely
 * on when they read the first block.
 */
const cellBlocks = (edit: DocumentEdit, text: string, like?: ParagraphBlock): ParagraphBlock[] =>
  text.split(/\r\n|\r|\n/).map((line) => cellParagraph(edit, line, like))

/** An empty cell that looks like another. What is written beside words looks like them, too. */
function cellLike(edit: DocumentEdit, cell: TableCell, text = '', isBeside = false): TableCell {
  // The properties are picked by name, so that the id, the pending revision and the client key of
  // the model cell stay behind.
  const { width, style, borders, shading, verticalAlign, hideMark } = cell
  const like = firstParagraph(cell)
  const look = isBeside && like ? lookOfLetters(like) : {}
  /** One more number in each row would change those that follow. */
  const isCounted = isBeside && like?.numbering !== undefined && like.numbering.format !== 'bullet'
  const made = cellBlocks(edit, text, like)
  // The shared look goes only onto the paragraph ends, over what they had. The letters of a given
  // text got theirs in cellParagraph.
  const blocks = (isCounted ? made.map((paragraph) => leaveList(edit, paragraph)) : made).map((paragraph) =>
    isEqual(look, {})
      ? paragraph
      : { ...paragraph, __paragraphMarkFormat: { ...paragraph.__paragraphMarkFormat, ...look } },
  )
  // Among others, more cells may be made than at first: a count would name some of them like later ones.
  const id = `${blocks[0]!.id}-cell`
  edit.affected.add(id)
  return {
    id,
    type: 'tableCell',
    ...(width !== undefined && { width }),
    ...(style && { style }),
    ...(borders && { borders }),
    ...(shading !== undefined && { shading }),
    ...(verticalAlign !== undefined && { verticalAlign }),
    ...(hideMark && { hideMark }),
    blocks,
  }
}

/** A cell across columns whose width is a share of the table, as wide as one of them. */
function withShareOfColumn(cell: TableCell, columns: number): TableCell {
  // A cell of 60% across three columns becomes one of 20%. Widths in other units, and cells of one
  // column, are returned as they are.
  const share = columns > 1 && typeof cell.width === 'string' && /^([\d.]+)%$/.exec(cell.width)?.[1]
  return share ? { ...cell, width: `${Number(share) / columns}%` } : cell
}

/**
 * Registers one change for the whole command. The returned mark is put on each row or cell
 * concerned, and close later looks for its id to complete the record.
 */
function tableChange(edit: DocumentEdit, type: 'insert' | 'delete', tableId: string): MarkRevision {
  const { actor: author, date } = edit.settings
  return { id: edit.revisionId(type, { table: { tableId } }), type, author, date }
}

/**
 * Somebody's own pending insertion can be taken back outright, while content of others, or content
 * without a mark, has to be marked as deleted.
 */
const isOwnInsertion = (edit: DocumentEdit, revision: MarkRevision | undefined): boolean =>
  revision?.type === 'insert' && revision.author === edit.settings.actor

function insertRows(edit: DocumentEdit, command: DocxCommand<'table.row.insert'>): void {
  const { tableId, afterRowId, beforeRowId, values = [], inheritFromRowId } = command
  // Values for three rows ask for three rows if no count is given, and neither of them asks for
  // one. A count above the number of values adds empty rows.
  const count = Math.max(1, command.count ?? values.length)
  if (values.length > count) refuse(`The values are those of ${values.length} rows, but count says ${count}.`)
  const draft = open(edit, tableId)
  const indexOf = (id: string): number => {
    const index = draft.rows.findIndex(({ row }) => row.id === id)
    return index < 0 ? notFound('Row', id) : index
  }
  const after = afterRowId === undefined ? undefined : indexOf(afterRowId)
  const before = beforeRowId === undefined ? undefined : indexOf(beforeRowId)
  // If both rows are named, the one above decides. If neither is, the new rows go to the end.
  const at = after !== undefined ? after + 1 : (before ?? draft.rows.length)
  const isHeaderAt = (index: number) => draft.rows[index]?.row.isHeader === true
  // The first row below a header looks like those that follow.
  const isFirst = after !== undefined && isHeaderAt(after) && at < draft.rows.length && !isHeaderAt(at)
  const neighbour = isFirst ? at : (after ?? before ?? draft.rows.length - 1)
  /** A text for each cell of a new row, or for each column where there are more: none when one would be lost. */
  const textsLike = (model: number, texts: readonly string[]): readonly string[] | undefined => {
    // Cells that reach across the place of insertion are left out: they just grow by the new rows
    // and take no text of their own.
    const columns = draft.inRow(model).flatMap(({ row, rows, column }) => (row < at && row + rows > at ? [] : [column]))
    if (texts.length <= columns.length) return texts
    // With more texts than cells, the texts are read by grid column. For cells that start at
    // columns 0 and 2, the texts a, nothing, b become a, b. With a word in the middle the answer
    // is undefined, because column 1 has no cell to hold it.
    return texts.every((text, column) => !text || columns.includes(column))
      ? columns.map((column) => texts[column] ?? '')
      : undefined
  }
  const holdsAll = (model: number) => values.every((texts) => textsLike(model, texts))
  // Header rows are models only for a place beside a header, and body rows only for a place beside
  // a body row.
  const others = draft.rows.flatMap((_, index) => (isHeaderAt(index) === isHeaderAt(neighbour) ? index : []))
  // The neighbour itself has distance 0 and so is tried first. Sorting is stable, so of two rows
  // equally far away the upper one wins.
  const near = others.toSorted((a, b) => Math.abs(a - neighbour) - Math.abs(b - neighbour)).find(holdsAll)
  // A row named by the caller is taken as it is, with no search for a better one. The check below
  // then refuses it if a text would be lost.
  const model = inheritFromRowId === undefined ? (near ?? neighbour) : indexOf(inheritFromRowId)
  if (!holdsAll(model)) {
    const most = Math.max(...values.map((texts) => texts.length))
    refuse(`A new row here has fewer cells than the ${most} values. Name a row with as many in inheritFromRowId.`)
  }
  const revision = edit.isTracked ? tableChange(edit, 'insert', tableId) : undefined
  const { id: _, revision: __, propertyRevision: ___, isHeader, clientKey: ____, ...like } = draft.rows[model]!.row
  // Header rows stay one unbroken run. A row put between two headers becomes one as well, while a
  // row put below the last header doesn't.
  const staysHeader = isHeader && at < draft.rows.length && draft.rows[at]!.row.isHeader
  const rows = Array.from({ length: count }, (): Omit<TableRow, 'cells'> => {
    const id = edit.ids.next('created')
    edit.affected.add(id)
    return {
      ...withoutSource(like),
      id,
      ...(staysHeader && { isHeader }),
      ...(revision && { revision }),
    }
  })
  // Fresh arrays, because the callback below takes the texts out one by one. The assertion holds
  // since holdsAll has passed for this model.
  const texts = values.map((row) => [...textsLike(model, row)!])
  /** What is pending for a column that is struck whole: new cells go with it. */
  const deletionOf = ({ cell, column }: CellPlace) => {
    // The column counts as struck only if all cells that cover it are marked as deleted. One cell
    // without that mark is enough to make new cells ordinary ones.
    const isStruck = draft.places.every(
      (place) => !coversColumn(place, column) || place.cell.revision?.type === 'delete',
    )
    // A deletion can carry the insertion that it struck. A new cell takes over the deletion alone,
    // since it wasn't part of that insertion.
    const { insertion: _, ...deletion } = cell.revision ?? {}
    return isStruck ? (deletion as MarkRevision) : undefined
  }
  // Worked out before the rows go in: new cells without a mark would otherwise count among those
  // of the column, and none would look struck any more.
  const struck = new Map(draft.inRow(model).map((place) => [place.cell, deletionOf(place)]))
  draft.insertRows(at, rows, model, ({ cell }, row) => {
    // Taking the next text each time relies on the cells of a row being made from left to right.
    // Rows beyond the given values get empty cells.
    const like = cellLike(edit, cell, texts[row]?.shift() ?? '')
    const made = revision ? edit.withInsertedText(like) : like
    const deletion = struck.get(cell)
    return deletion ? { ...made, revision: deletion } : made
  })
  close(edit, tableId, draft, revision)
  // The caret prefers a new cell that isn't struck along with its column, and makes do with
  // another cell of the row if there is none.
  const isOpen = ({ cell, row }: CellPlace) => row === at && cell.revision?.type !== 'delete'
  const first = (draft.places.find(isOpen) ?? draft.places.find(({ row }) => row === at))?.cell.blocks[0]
  if (first) edit.select(first.id, 0)
}

/** Where something was read from says nothing about its copy. */
function withoutSource<T extends object>(node: T): T {
  const { sourceId: _, sourcePath: __, sourceType: ___, sourceAnchors: ____, ...rest } = node as Record<string, unknown>
  return rest as T
}

/**
 * Gives undefined if the table is the last block of its list or if something other than a
 * paragraph follows.
 */
function paragraphBehind(edit: DocumentEdit, tableId: string): ParagraphBlock | undefined {
  const list = edit.listOf(tableId)
  const next = list[list.findIndex(({ id }) => id === tableId) + 1]
  return next?.type === 'paragraph' ? next : undefined
}

function deleteRows(edit: DocumentEdit, tableId: string, rowIds: readonly string[]): void {
  const draft = open(edit, tableId)
  // All ids are checked before the first row is touched, so an unknown one leaves the table as it
  // was.
  for (const id of rowIds) if (!draft.rows.some(({ row }) => row.id === id)) notFound('Row', id)
  const gone = new Set(rowIds)
  const revision = edit.isTracked ? tableChange(edit, 'delete', tableId) : undefined
  // From the bottom up, because removing a row shifts the indexes of those below it.
  for (let index = draft.rows.length - 1; index >= 0; index--) {
    const { row } = draft.rows[index]!
    if (!gone.has(row.id)) continue
    edit.affected.add(row.id)
    // Without tracking, or if the row is the author's own pending insertion, it really goes. Other
    // rows stay in the table and are marked, along with their text.
    if (revision && !isOwnInsertion(edit, row.revision)) {
      draft.rows[index]!.row = { ...row, revision: withDeletion(row.revision, revision) }
      // Only cells that begin in this row lose their text. A merged cell from above also belongs
      // to rows that may stay.
      for (const place of draft.places) if (place.row === index) place.cell = edit.withDeletedText(place.cell)
    } else draft.removeRow(index)
  }
  // Read from the edit, which still holds the old table, since the draft may have lost these rows
  // already.
  const at = edit.table(tableId).rows.findIndex(({ id }) => gone.has(id))
  // Has to be looked up before close, which may remove the table and with it the point to search
  // from.
  const behind = paragraphBehind(edit, tableId)
  close(edit, tableId, draft, revision)
  // The caret stands where the first of them was.
  const next = draft.inRow(at)[0]
  // After a real removal this index holds the row that followed; with tracking it holds the struck
  // row itself. If the last rows went, there is no such row, and the caret moves behind the table.
  const place = next ? firstParagraph(next.cell) : behind
  if (place && edit.blocks.find(place.id)) edit.select(place.id, 0)
}

/** How wide a table may get by itself. Shares of the page stay as they are. */
function roomFor(edit: DocumentEdit, { id, width, autoFit, style }: TableBlock): number {
  // Zero means that the table gets no room to grow.
  if (autoFit === 'window' || String(width).endsWith('%')) return 0
  // An indent takes its part of the text width: 9000 with an indent of 400 leaves 8600. A negative
  // indent adds nothing.
  return textWidthAt(edit, id) - Math.max(0, twipsOf(style?.['margin-inline-start']) ?? 0)
}

function insertColumns(edit: DocumentEdit, command: DocxCommand<'table.column.insert'>): void {
  const { tableId, columnIndex, afterColumn, values = [] } = command
  // The values are listed by row, so the longest list tells how many columns they need.
  const most = Math.max(1, ...values.map((texts) => texts.length))
  const count = Math.max(1, command.count ?? most)
  const draft = open(edit, tableId)
  if (most > count || values.length > draft.rows.length) {
    const room = `${count} new ${count === 1 ? 'column' : 'columns'} of ${draft.rows.length} rows`
    refuse(`The values have ${values.length} rows and ${most} columns, and there will be ${room}.`)
  }
  // A columnIndex wins over afterColumn, and without either the columns go to the right end. The
  // index may equal the number of columns, which means behind the last one.
  const at = columnIndex ?? (afterColumn === undefined ? draft.columnCount : afterColumn + 1)
  if (!Number.isInteger(at) || at < 0 || at > draft.columnCount) notFound('Column', at)
  const revision = edit.isTracked ? tableChange(edit, 'insert', tableId) : undefined
  const before = sumOf(draft.widths)
  const table = edit.table(tableId)
  // A rejected column leaves a table as wide as it was.
  const room = revision ? 0 : roomFor(edit, table)
  // Collects the rows that really get a new cell. Where a merged cell spans the place it grows
  // instead, and the check below must find texts meant for such rows.
  const written = new Set<number>()
  draft.insertColumns(
    at,
    count,
    ({ cell, row, columns }, index) => {
      written.add(row)
      const made = cellLike(edit, withShareOfColumn(cell, columns), values[row]?.[index] ?? '', true)
      // Both the text and the cell carry the change, because the format has no mark for a column
      // as a whole.
      return revision ? { ...edit.withInsertedText(made), revision } : made
    },
    room,
  )
  // Empty texts may get lost without harm. The refusal comes before close, so the document's table
  // still has its old columns.
  const lost = values.findIndex((texts, row) => !written.has(row) && texts.some(Boolean))
  if (lost >= 0)
    refuse(`Row ${lost} gets no new cell for ${JSON.stringify(values[lost])}: a merged cell spans the place.`)
  close(edit, tableId, draft, revision)
  // The stated width follows the columns only if their sum changed. It starts from the width read
  // before close.
  if (sumOf(draft.widths) !== before)
    edit.replace({ ...edit.table(tableId), width: widthAfter(table.width, draft.widths, before) })
  const first = draft.places.find((place) => place.column === at)?.cell.blocks[0]
  if (first) edit.select(first.id, 0)
}

function deleteColumns(edit: DocumentEdit, command: DocxCommand<'table.column.delete'>): void {
  const { tableId, columnIndexes, afterColumn, count = 1 } = command
  const draft = open(edit, tableId)
  const first = afterColumn === undefined ? 0 : afterColumn + 1
  const columns = columnIndexes ?? Array.from({ length: count }, (_, index) => first + index)
  // Written as a negated range, so that NaN is refused as well.
  for (const column of columns) if (!(column >= 0 && column < draft.columnCount)) notFound('Column', column)
  // A cell goes only if as many of its columns are removed as it covers. A cell across columns 1
  // and 2 outlives the removal of column 1 and becomes narrower.
  const isGone = (place: CellPlace) => columns.filter((column) => coversColumn(place, column)).length === place.columns
  const touched = draft.places.filter((place) => columns.some((column) => coversColumn(place, column)))
  // The format has no mark for a cell that only becomes narrower.
  if (edit.isTracked && touched.every(isGone)) {
    const revision = tableChange(edit, 'delete', tableId)
    // An insertion may be marked on the cell, as for a new column, or on its row, as for a new
    // row. Either makes the cell one's own.
    const own = touched.filter(({ cell, row }) =>
      [cell.revision, draft.rows[row]!.row.revision].some((one) => isOwnInsertion(edit, one)),
    )
    // As soon as one cell isn't the author's own insertion, all touched cells are marked and the
    // columns stay. If all are one's own, the code goes on to remove the columns for real.
    if (own.length < touched.length) {
      for (const place of touched) {
        place.cell = { ...edit.withDeletedText(place.cell), revision: withDeletion(place.cell.revision, revision) }
      }
      return close(edit, tableId, draft, revision)
    }
  } else edit.isTracked = false
  // The others had made room for one's own new one.
  draft.removeColumns(columns, edit.isTracked)
  close(edit, tableId, draft)
  // The cell that moved into the first gap gets the caret, or the last cell of the row if the
  // removed columns were at the right end.
  const next = draft.inRow(0).find((place) => coversColumn(place, Math.min(...columns))) ?? draft.inRow(0).at(-1)
  const place = next && firstParagraph(next.cell)
  if (place) edit.select(place.id, 0)
}

/** A corner of a range of cells: a cell's id, or its row and column. */
function cornerOf(draft: TableDraft, corner: unknown): CellPlace {
  // A corner is either a cell id or a position. A position inside a merged cell finds that cell,
  // and a missing number becomes -1, which ends in NotFound.
  if (typeof corner === 'string') return draft.placeOf(corner) ?? notFound('Cell', corner)
  const { row = -1, column = -1 } = (corner ?? {}) as { readonly row?: number; readonly column?: number }
  return (
    draft.places.find((place) => coversRow(place, row) && coversColumn(place, column)) ??
    notFound('Cell', `${row}, ${column}`)
  )
}

const isEmptyBlock = (block: WordBlock): boolean => block.type === 'paragraph' && isEmptyInlines(block.children)

function mergeCells(edit: DocumentEdit, { tableId, cellIds, from, to }: DocxCommand<'table.cells.merge'>): void {
  edit.isTracked = false
  const draft = open(edit, tableId)
  const named = cellIds ? cellIds.map((id) => cornerOf(draft, id)) : [cornerOf(draft, from), cornerOf(draft, to)]
  if (named.length === 0) refuse('Name the cells to merge.')
  const cells = draft.rectangleAround(named)
  // Cells named by id must fill the rectangle around them: two cells in a diagonal of a two by two
  // block span four, so they are refused. Two corners given by from and to just take all that lies
  // between.
  if (cellIds && cells.length !== new Set(named).size) refuse('The cells to merge must form a rectangle.')
  const [first] = cells as [CellPlace]
  if (cells.length === 1) return
  // These are exclusive ends. Cells in rows 1 and 2 of one row each give a bottom of 3, so a first
  // cell in row 1 gets 3 - 1 = 2 rows.
  const bottom = Math.max(...cells.map(({ row, rows }) => row + rows))
  const right = Math.max(...cells.map(({ column, columns }) => column + columns))
  const blocks = cells.flatMap(({ cell }) => cell.blocks).filter((block) => !isEmptyBlock(block))
  // In the file format a cell has to end with a paragraph. If all cells were empty or a table
  // comes last, an empty paragraph of the first cell is used again, or a new one is made. So there
  // is also a block for the caret below.
  if (blocks.at(-1)?.type !== 'paragraph') blocks.push(first.cell.blocks.find(isEmptyBlock) ?? cellParagraph(edit, ''))
  first.cell = { ...first.cell, blocks }
  first.rows = bottom - first.row
  first.columns = right - first.column
  draft.places = draft.places.filter((place) => place === first || !cells.includes(place))
  // The cells that were absorbed count as touched, too, although they are no longer in the table.
  for (const { cell } of cells) edit.affected.add(cell.id)
  close(edit, tableId, draft)
  edit.select(blocks[0]!.id, 0)
}

function splitCell(edit: DocumentEdit, { tableId, cellId, columns = 2 }: DocxCommand<'table.cell.split'>): void {
  edit.isTracked = false
  const draft = open(edit, tableId)
  const place = cornerOf(draft, cellId)
  // One column means undoing a merge downwards: each further row gets an empty cell of its own,
  // and the content stays in the top one. A cell of a single row comes out as it was.
  if (columns === 1) {
    for (let row = place.row + 1; row < place.row + place.rows; row++) {
      draft.places.push({ ...place, cell: cellLike(edit, place.cell), row, rows: 1 })
    }
    place.rows = 1
    return close(edit, tableId, draft)
  }
  if (!Number.isInteger(columns) || columns < 1 || columns > 63) refuse('A cell can be split into 1 to 63 columns.')
  // How many grid columns the pieces need beyond those that the cell covers. A cell across 2
  // columns cut into 4 lacks 2, so its last column is divided into 3.
  const missing = columns - place.columns
  if (missing > 0) {
    // The cell's last column is cut up; cells above and below cover all of its pieces.
    const last = place.column + place.columns - 1
    // The split cell is in this loop as well, so afterwards it covers as many grid columns as
    // there are pieces.
    for (const other of draft.places) {
      if (other.column > last) other.column += missing
      else if (coversColumn(other, last)) other.columns += missing
    }
    // Rows can leave out columns at their start and end. A gap that takes in the divided column
    // has to grow like a cell. The test for the right end counts from the old number of columns,
    // so it comes ahead of divideColumn.
    for (const row of draft.rows) {
      if (row.before > last) row.before += missing
      if (row.after > 0 && draft.columnCount - row.after <= last) row.after += missing
    }
    draft.divideColumn(last, missing + 1)
    // True only if the cell covered a single column: then all pieces come from it and can be
    // equally wide. Otherwise its other columns keep their widths, since cells above and below
    // depend on them.
    if (missing + 1 === columns) shareEvenly(draft, place)
  }
  const spans = shareOut(place.columns, columns)
  let { column } = place
  // The first piece stays the old cell with its content. The others are empty likenesses that
  // cover the same rows.
  spans.forEach((span, index) => {
    if (index > 0) draft.places.push({ ...place, cell: cellLike(edit, place.cell), column, columns: span })
    column += span
  })
  place.columns = spans[0]!
  edit.affected.add(cellId)
  close(edit, tableId, draft)
}

/**
 * Spreads the width that the cell has now over its columns, which leaves other columns alone.
 */
function shareEvenly(draft: TableDraft, place: CellPlace): void {
  const parts = shareOut(draft.widthOf(place), place.columns)
  parts.forEach((width, index) => (draft.widths[place.column + index] = width))
}

const SINGLE = { style: 'single', widthPt: 0.5, color: '000000' }

/** Visible lines, unless the document's tables have them by themselves. */
function gridBorders(edit: DocumentEdit): Pick<TableBlock, 'borders'> {
  const css = resolveTableStyle(edit.get('tableStyles'))?.cellCss ?? {}
  // An empty object adds nothing when it is spread into the table, so the lines of the style show.
  if (Object.keys(css).some((name) => name.startsWith('border'))) return {}
  return {
    borders: { top: SINGLE, right: SINGLE, bottom: SINGLE, left: SINGLE, insideH: SINGLE, insideV: SINGLE },
  }
}

/** Documents of some programs have no table style that keeps letters off the lines. */
function letterRoom(edit: DocumentEdit): Pick<TableBlock, 'cellPaddingPt'> {
  const { styleId } = usualStyle(edit)
  const room = resolveTableStyle(edit.get('tableStyles'), styleId)?.cellCss?.['padding-left'] ?? '0pt'
  // Padding is stated only if there is no grid style to rely on and the default style gives no
  // left padding either.
  return styleId === undefined && room === '0pt' ? { cellPaddingPt: { left: 5.4, right: 5.4 } } : {}
}

/** It keeps the space between paragraphs out of the cells. */
function usualStyle(edit: DocumentEdit): Pick<TableBlock, 'styleId'> {
  const grid = edit.get('tableStyles').find(({ name }) => name.toLowerCase() === 'table grid')
  return grid ? { styleId: grid.id } : {}
}

const runsRightToLeft = (edit: DocumentEdit, paragraph: ParagraphBlock): boolean =>
  resolveParagraphFormats(edit.get('styles'), paragraph).paragraphFormat.rightToLeft === true

/** Whether the text at a place runs from right to left, so that a table does, too. */
function isTurned(edit: DocumentEdit, blockId: string | undefined): boolean {
  const paragraph = blockId === undefined ? undefined : findParagraph(edit.document, blockId)
  return !!paragraph && runsRightToLeft(edit, paragraph)
}

/**
 * The row and the column are those of the span's upper left cell. A missing span counts as 1.
 */
interface CellSpan {
  readonly row: number
  readonly column: number
  readonly rowSpan?: number
  readonly columnSpan?: number
}

const spansOf = (spans: unknown): readonly CellSpan[] => (Array.isArray(spans) ? (spans as CellSpan[]) : [])

function insertTable(edit: DocumentEdit, command: DocxCommand<'table.insert'>): void {
  const { id, at, before, rows, columns, values = [], clientKey, rowKeys = [], columnKeys = [] } = command
  const { headerStyleId, bodyStyleId, firstColumnStyleId } = command
  // Negated like this, the check also refuses numbers that are NaN.
  if (!(rows >= 1 && columns >= 1 && columns <= 63)) refuse('A table has at least one row and 1 to 63 columns.')
  if (id !== undefined && edit.blocks.find(id)) refuse(`A block with the id ${id} exists already.`)
  const near = before ?? at?.blockId
  if (near !== undefined) {
    edit.block(near)
    // These are the same two cases in which placeTable puts the table outside the control around
    // the place, so a lock there doesn't matter.
    if (!command.outsideContentControl && !edit.isValue(near)) edit.checkBlocks([near])
  }
  // The leading 0 covers an empty list of values, for which Math.max would give -Infinity.
  const widest = Math.max(0, ...values.map((row) => row.length))
  if (values.length > rows || widest > columns)
    refuse(`The values have ${values.length} rows and ${widest} columns, but the table only ${rows} and ${columns}.`)
  const width = textWidthAt(edit, near)
  const widths = shareOut(width, columns)
  // The header style wins in the top left cell, which lies in both the first row and the first
  // column.
  const styleOf = (row: number, column: number) =>
    (row === 0 ? headerStyleId : undefined) ?? (column === 0 ? firstColumnStyleId : undefined) ?? bodyStyleId
  const rightToLeft = isTurned(edit, near)
  /** A cell's text runs like the table, also where the document's usually runs the other way. */
  const likeOf = (styleId: string | undefined): ParagraphBlock | undefined => {
    const like = { ...createParagraph(''), ...(styleId !== undefined && { styleId }), format: {} }
    if (runsRightToLeft(edit, like) !== rightToLeft) return { ...like, format: { rightToLeft } }
    return styleId === undefined ? undefined : like
  }
  // The undefined entry serves cells for which no style was given. The set also drops repeated
  // styles, so each is resolved once and not for each cell.
  const styleIds = new Set([undefined, headerStyleId, firstColumnStyleId, bodyStyleId])
  const likes = new Map(Array.from(styleIds, (styleId) => [styleId, likeOf(styleId)]))
  const table: TableBlock = {
    id: edit.ids.block('created', id),
    type: 'table',
    columns: widths.map((each) => ({ width: pointsText(each) })),
    width: '100%',
    autoFit: 'window',
    ...usualStyle(edit),
    ...gridBorders(edit),
    ...letterRoom(edit),
    ...(rightToLeft && { style: { direction: 'rtl' } }),
    ...(clientKey !== undefined && { clientKey }),
    rows: Array.from({ length: rows }, (_, row) => ({
      id: edit.ids.next('created'),
      type: 'tableRow' as const,
      ...(rowKeys[row] !== undefined && { clientKey: rowKeys[row] }),
      cells: widths.map((each, column) => ({
        id: edit.ids.next('created'),
        type: 'tableCell' as const,
        width: pointsText(each),
        ...(columnKeys[column] !== undefined && { clientKey: columnKeys[column] }),
        blocks: cellBlocks(edit, values[row]?.[column] ?? '', likes.get(styleOf(row, column))),
      })),
    })),
  }
  const merged = withSpans(table, width, spansOf(command.spans))
  placeTable(edit, merged, command)
  const first = merged.rows[0]!.cells[0]!.blocks[0]!
  edit.select(first.id, 0)
}

function withSpans(table: TableBlock, width: number, spans: readonly CellSpan[]): TableBlock {
  if (spans.length === 0) return table
  const draft = new TableDraft(table, width)
  for (const { row, column, rowSpan = 1, columnSpan = 1 } of spans) {
    // A span counts only if a cell still starts exactly there. One that begins inside an area
    // merged by an earlier span is skipped.
    const place = draft.places.find((each) => each.row === row && each.column === column)
    if (!place) continue
    // Spans are cut off at the table's edge: a rowSpan of 5 from row 2 of three rows becomes 1.
    place.rows = Math.min(rowSpan, draft.rows.length - row)
    place.columns = Math.min(columnSpan, draft.columnCount - column)
    draft.places = draft.places.filter(
      (other) =>
        other === place ||
        other.row >= row + place.rows ||
        other.row < row ||
        other.column >= column + place.columns ||
        other.column < column,
    )
  }
  return draft.toTable()
}

/** At a place, which parts its paragraph, before a block, or at the end. A paragraph always follows. */
function placeTable(
  edit: DocumentEdit,
  table: TableBlock,
  { at, before, outsideContentControl, trailingParagraph = true }: Partial<DocxCommand<'table.insert'>>,
): void {
  const isOutside = outsideContentControl || edit.isValue(before ?? at?.blockId)
  if (before !== undefined) {
    // Two tables in a row would be one.
    const list = edit.listOf(before)
    const place = list.findIndex(({ id }) => id === before)
    // A spacer is needed on a side only if a table stands there. Before the first block there is
    // nothing, so the lookup gives undefined and no spacer.
    const [above, below] = [list[place - 1], list[place]].map((one) =>
      one?.type === 'table' ? [createParagraph(edit.ids.paragraph())] : [],
    )
    return edit.insertBlocks(before, 'before', [...above!, table, ...below!], isOutside)
  }
  if (!at) {
    // A document without blocks gets the table alone, even if a trailing paragraph was asked for.
    const last = edit.blocks.at(edit.blocks.length - 1)
    edit.appendBlocks(trailingParagraph && last ? [table, createParagraph(edit.ids.paragraph())] : [table])
    return
  }
  const paragraph = edit.paragraph(at.blockId)
  // The empty paragraph itself becomes the one that follows the table, so no other has to be made.
  if (isEmptyInlines(paragraph.children)) {
    return edit.insertBlocks(paragraph.id, 'before', [table], isOutside)
  }
  const isValue = edit.isValue(paragraph.id)
  const around = edit.listOf(paragraph.id)
  // Directly behind another table, the new one may not go in front of this paragraph, which is all
  // that keeps the two apart. It goes behind the paragraph instead, even for offset 0.
  const isBehindTable = around[around.findIndex((block) => block.id === paragraph.id) - 1]?.type === 'table'
  if (at.offset === 0 && !isValue && !isBehindTable) {
    return edit.insertBlocks(paragraph.id, 'before', [table], isOutside)
  }
  const isWithin = at.offset > 0 && at.offset < inlineLength(paragraph.children)
  if (isWithin && !isValue) edit.splitParagraph(at)
  // Read again, because splitting the paragraph may just have put its second half into the list.
  // That half then follows the table.
  const list = edit.listOf(paragraph.id)
  const next = list[list.findIndex((block) => block.id === paragraph.id) + 1]
  // Nobody sees a line that only holds a section's end.
  const isLine = next?.type === 'paragraph' && !next.sectionBreakCarrier
  const follows = isLine ? [] : [createParagraph(edit.ids.paragraph())]
  edit.insertBlocks(paragraph.id, 'after', [table, ...(trailingParagraph ? follows : [])], isOutside)
}

/** Replaces a cell's text and keeps how it looks. */
function setCellText(edit: DocumentEdit, place: CellPlace, text: string, keepsStyles = true): void {
  const like = firstParagraph(place.cell)
  // If the text is the same, the cell keeps its paragraph with its id and any mixed formats inside
  // it, which a rebuilt one would lose.
  const isSame = place.cell.blocks.length === 1 && like !== undefined && paragraphText(like) === text
  if (isSame) return
  place.cell = { ...place.cell, blocks: cellBlocks(edit, text, keepsStyles ? like : undefined) }
  edit.affected.add(place.cell.id)
}

function fillTable(edit: DocumentEdit, command: DocxCommand<'table.fill'>): void {
  const { tableId, values, keepStyles = true } = command
  edit.isTracked = false
  const draft = open(edit, tableId)
  const table = edit.table(tableId)
  const misfit = fillMisfit(table, command)
  if (misfit) refuse(misfit)
  const start = firstFilledRow(table, command)
  const { before, after } = filledRowsEnd(table, command)
  // Surplus rows go from the bottom up, so the remaining indexes stay right.
  for (let row = before - 1; row >= after; row--) draft.removeRow(row)
  if (after > before) {
    // New rows copy the last filled one. If none was filled yet, they copy the row at the place,
    // or the one above where no row follows. With start 1, before 3 and after 5, two rows like row
    // 2 are added at index 3.
    const model = before > start || before === draft.rows.length ? before - 1 : before
    const { id: _, isHeader: __, clientKey: ___, revision: ____, ...like } = draft.rows[model]!.row
    const rows = Array.from({ length: after - before }, () => ({
      ...withoutSource(like),
      id: edit.ids.next('created'),
    }))
    draft.insertRows(before, rows, model, ({ cell }) => cellLike(edit, cell))
  }
  values.forEach((row, index) => {
    // Cells that reach in from the row above are left out, so that values count only cells that
    // begin here. A cell without a value is emptied.
    const cells = draft.inRow(start + index).filter((place) => place.row === start + index)
    cells.forEach((place, column) => setCellText(edit, place, row[column] ?? '', keepStyles))
  })
  close(edit, tableId, draft)
}

/** Every node of a table under an id of this document. */
function adoptTable(edit: DocumentEdit, model: TableBlock, id: string | undefined): TableBlock {
  const [copy] = copyBlocks(edit, [model])
  if (copy?.type !== 'table' || copy.rows.length === 0 || copy.rows.some((row) => row.cells.length === 0)) {
    return refuse('The model holds no table with cells.')
  }
  const [table] = withWrittenFormats(edit, [copy]) as [TableBlock]
  // A table that takes another's place must bear its id, because it is written back under that id.
  return id === undefined ? table : { ...table, id }
}

/** Missing cells of a row take over the width of the one above that's as wide as the rest. */
function repairTable(edit: DocumentEdit, tableId: string): void {
  edit.isTracked = false
  const draft = open(edit, tableId)
  // Compared at the end, so that a table without gaps isn't written again.
  const { length } = draft.places
  draft.rows.forEach((row, index) => {
    const covered = draft.inRow(index)
    // Columns that a row leaves out on purpose at its start or end are no gaps.
    for (let column = row.before; column < draft.columnCount - row.after; column++) {
      if (covered.some((place) => coversColumn(place, column))) continue
      // Looked up for each gap anew, so a cell just added to the row above can serve as a model
      // here. Gaps across several rows are thus filled from top to bottom.
      const above = index > 0 ? draft.inRow(index - 1).find((place) => coversColumn(place, column)) : undefined
      const like = above ?? covered.at(-1)
      if (!like) continue
      let columns = 1
      const isFree = (at: number) => !covered.some((place) => coversColumn(place, at))
      // The new cell grows while the cell above goes on and the columns are free. With a cell
      // above across columns 1 to 3 and only column 3 taken, it covers columns 1 and 2.
      while (above && column + columns < above.column + above.columns && isFree(column + columns)) columns++
      draft.places.push({ cell: cellLike(edit, like.cell), row: index, rows: 1, column, columns })
      column += columns - 1
    }
  })
  if (draft.places.length > length) close(edit, tableId, draft)
}

/** Where nothing asks for a width, the texts would go on making the columns as wide as they need. */
function stateWidths({ autoFit, width = 'auto', rows }: TableBlock, draft: TableDraft): void {
  const isAsked = (one: string | number | undefined) => one !== undefined && one !== 'auto'
  if (autoFit === 'fixed' || isAsked(width) || rows.some(({ cells }) => cells.some((cell) => isAsked(cell.width))))
    return
  // Here no width is stated anywhere, so each cell states the one that it has in the draft.
  for (const place of draft.places) place.cell = { ...place.cell, width: pointsText(draft.widthOf(place)) }
}

/** Widths and cells that a table written by somebody else lacks. */
export function completeTable(edit: DocumentEdit, tableId: string): void {
  // Read before the repair, which may rewrite the table, since the choices below depend on what it
  // stated at first.
  const { width, autoFit, columns } = edit.table(tableId)
  repairTable(edit, tableId)
  const draft = open(edit, tableId)
  for (const place of draft.places) {
    // Only missing widths are filled in; a stated one stays even if it differs from the grid.
    place.cell = { ...place.cell, width: place.cell.width ?? pointsText(draft.widthOf(place)) }
  }
  const total = sumOf(draft.widths)
  draft.hasWidths = true
  edit.replace({
    ...draft.toTable(),
    width: width ?? pointsText(total),
    // Columns that nobody gave a width are as wide together as the text.
    ...(!columns?.length && autoFit === undefined && { autoFit: 'window' }),
  })
}

/** All cells with the keys of a table, by the names that a form gives its values. */
function applyValues(edit: DocumentEdit, { tableKey, values }: DocxCommand<'form.applyValues'>): void {
  const table = edit.blocks.blocks.find((block) => block.type === 'table' && block.clientKey === tableKey)
  if (!table) return notFound('Table', tableKey)
  edit.isTracked = false
  const draft = open(edit, table.id)
  for (const place of draft.places) {
    const field = formFieldOf(place.cell)
    // A key that has no value leaves its cell alone, while null empties it.
    const value = field === undefined ? undefined : values[field]
    if (value !== undefined) setCellText(edit, place, value === null ? '' : String(value))
  }
  close(edit, table.id, draft)
}

const sumOf = (widths: readonly number[]): number => widths.reduce((sum, each) => sum + each, 0)

/** The width of a table that was `before` wide: a share of the page stays one, and grows alike. */
function widthAfter(stated: TableBlock['width'], widths: readonly number[], before: number): TableBlock['width'] {
  const total = sumOf(widths)
  // Fixed widths become the new sum. Others that aren't shares, such as auto, are kept as they
  // stand.
  if (twipsOf(stated) !== undefined) return pointsText(total)
  if (!String(stated).endsWith('%')) return stated
  // A table of 50% that grows from 9000 to 10800 becomes one of 60%. The result is rounded to
  // steps of 0.02.
  const share = (parseFloat(String(stated)) * total) / before
  return `${Math.round(share * 50) / 50}%`
}

/** The rows that belong to the first one: merged cells reach from one into the next. */
function rowsOfFirst({ rows }: TableBlock): number {
  let end = 1
  // The end moves while the loop runs. With a span of 2 in row 0 and one of 3 in row 1, it goes
  // from 1 to 2 and then to 4.
  for (let index = 0; index < end; index++) {
    for (const { rowSpan = 1 } of rows[index]?.cells ?? []) end = Math.max(end, index + rowSpan)
  }
  return end
}

export const tableCommands = {
  'table.insert': insertTable,
  'table.delete'(edit, { tableId }) {
    edit.table(tableId)
    edit.checkBlocks([tableId])
    edit.deleteBlocks([tableId])
    // What is written or pasted next would go with a table that is only struck.
    const behind = edit.blocks.find(tableId) && paragraphBehind(edit, tableId)
    if (behind) edit.select(behind.id, 0)
  },
  'table.row.insert': insertRows,
  'table.row.delete': (edit, { tableId, rowIds }) => deleteRows(edit, tableId, rowIds),
  'table.column.insert': insertColumns,
  'table.column.delete': deleteColumns,

  'table.column.resize'(edit, { tableId, columnIndex, widthPt }) {
    const draft = open(edit, tableId)
    const width = draft.widths[columnIndex]
    if (width === undefined || !(widthPt > 0)) return notFound('Column', columnIndex)
    const next = draft.widths[columnIndex + 1]
    // Taken before the widths change, to tell afterwards whether the neighbour could make up for
    // the difference.
    const before = sumOf(draft.widths)
    draft.hasWidths = true
    // With two columns of 2000, a width of 120pt gives 2400 and leaves 1600 for the neighbour, so
    // the table stays as wide. At 195pt the first gets 3900, the neighbour stops at 200, and the
    // table grows by 100.
    draft.widths[columnIndex] = Math.max(200, Math.round(widthPt * 20))
    // The neighbour gives way, down to the least that a cell needs. Then the table grows.
    if (next !== undefined) draft.widths[columnIndex + 1] = Math.max(200, width + next - draft.widths[columnIndex]!)
    stateWidths(edit.table(tableId), draft)
    const table = draft.toTable()
    const isSameWidth = sumOf(draft.widths) === before
    changeGrid(edit, isSameWidth ? table : { ...table, width: widthAfter(table.width, draft.widths, before) })
  },

  'table.row.resize'(edit, { tableId, rowId, heightPt }) {
    const table = edit.table(tableId)
    edit.checkBlocks([tableId])
    if (!table.rows.some((row) => row.id === rowId)) return notFound('Row', rowId)
    edit.affected.add(rowId)
    edit.replace({
      ...table,
      rows: table.rows.map((row) => {
        if (row.id !== rowId) return row
        // Rounded to twentieths of a point, so 12.34 becomes 12.35pt. The height is a minimum, and
        // longer text can still make the row taller.
        const next: TableRow = { ...row, height: `${Math.round(heightPt * 20) / 20}pt`, heightRule: 'atLeast' }
        return trackedLooks(edit, row, next, { tableId, rowId })
      }),
    })
  },

  'table.cells.merge': mergeCells,
  'table.cell.split': splitCell,
  'table.repair': (edit, { tableId }) => repairTable(edit, tableId),

  'table.reconcileGrid'(edit, { tableId, borders }) {
    const draft = open(edit, tableId)
    const table = draft.toTable()
    // A cell without a width of its own is as wide as its columns anyway.
    const fitted = (cell: TableCell): TableCell => {
      const width = draft.widthOf(draft.placeOf(cell.id)!)
      return cell.width === undefined || twipsOf(cell.width) === width ? cell : { ...cell, width: pointsText(width) }
    }
    const rows = table.rows.map((row) => ({ ...row, cells: row.cells.map(fitted) }))
    const next = { ...table, rows, ...(borders && gridBorders(edit)) }
    // Without a difference nothing is written, so no change of the grid is recorded for a table
    // that already fits.
    if (!isEqual(next, edit.table(tableId))) changeGrid(edit, next)
  },

  'table.format'(edit, { tableId, format }) {
    const table = edit.table(tableId)
    edit.checkBlocks([tableId])
    // Whether the header repeats is a matter of rows, so it is kept out of the patch for the
    // table.
    const { repeatHeaderRow, ...patch } = format
    const next = trackedLooks(edit, table, patchFormat<TableBlock>(table, patch), { tableId })
    if (repeatHeaderRow === undefined) return edit.replace(next)
    const headers = rowsOfFirst(next)
    const rows = next.rows.map((row, index) => {
      const { isHeader, ...rest } = row
      // Switching on marks all rows tied to the first by merged cells and leaves those below
      // alone. Switching off clears the first row and any other that has the mark.
      const isKept = repeatHeaderRow ? index >= headers : index > 0 && !isHeader
      if (isKept) return row
      const changed = repeatHeaderRow ? { ...row, isHeader: true } : rest
      return trackedLooks<TableRow>(edit, row, changed, { tableId, rowId: row.id })
    })
    edit.replace({ ...next, rows })
  },

  'table.cell.format'(edit, { tableId, cellIds, format }) {
    const table = edit.table(tableId)
    edit.checkBlocks([tableId])
    const left = new Set(cellIds)
    const rows = table.rows.map((row) => {
      if (!row.cells.some((cell) => left.has(cell.id))) return row
      const cells = row.cells.map((cell) => {
        // Deleting from the set both tells whether the cell was asked for and ticks it off, so
        // that ids that were not found are what remains.
        if (!left.delete(cell.id)) return cell
        edit.affected.add(cell.id)
        const place = { tableId, rowId: row.id, cellId: cell.id }
        return trackedLooks(edit, cell, patchFormat<TableCell>(cell, format), place)
      })
      return { ...row, cells }
    })
    // Comes before the table is replaced, so one unknown id keeps the formats of all the others
    // from being written.
    if (left.size > 0) notFound('Cell', [...left][0])
    edit.replace({ ...table, rows })
  },

  'table.fill': fillTable,

  'table.setModel'(edit, { target, at, model }) {
    // The target may be an id or an object with either key, where tableId wins. Without one a new
    // table is made.
    const { id, tableId = id } = (typeof target === 'string' ? { id: target } : (target ?? {})) as {
      readonly id?: string
      readonly tableId?: string
    }
    // A new table is marked like other content; no tracked change can say that one took the place of another.
    const isTracked = edit.isTracked && tableId === undefined
    // Tracking is off while the model is copied and on again only for placing a new table. When a
    // table is replaced, it stays off.
    edit.isTracked = false
    const table = adoptTable(edit, model, tableId)
    edit.isTracked = isTracked
    if (tableId === undefined) placeTable(edit, table, { ...(at && { at }) })
    else {
      edit.table(tableId)
      edit.checkBlocks([tableId])
      edit.replace(table)
    }
    // The repair within switches tracking off, so the flag has to be set once more afterwards.
    completeTable(edit, table.id)
    edit.isTracked = isTracked
  },

  'form.applyValues': applyValues,
} satisfies CommandFamily
