/*
 * Inserts, deletes and moves rows, columns and blocks of cells, and makes whatever refers to them
 * follow. An operation first refuses what it may not cut, then rearranges the stored cells, then
 * lets arrays, tables and references follow through one change object. New lines finally take
 * looks, rules, outline levels and table formulas from their neighbours, so what depends on the
 * old layout is read before the cells move. Whole lines go through insert, remove and reorder,
 * partial blocks through changeCells, and cut and paste through moveCells. All of these are
 * generators that have to be run to their end, mostly by yield*.
 */
import type { ReferenceChange } from '../calculation'
import type { Steps } from '@/kernels/frame'
import type { SpreadsheetAction, SpreadsheetActionOf } from '@/spreadsheet/session/model'
import { numberKind } from '@/text/numbers'
import {
  type Area,
  type ArrayArea,
  type ColumnFormat,
  contains,
  encloses,
  intersection,
  LAST_COLUMN,
  LAST_ROW,
  mapColumns,
  mapRows,
  type RowFormat,
  type RowStretch,
  type Sheet,
  type SheetTable,
} from '../store'
import { type ActionContext, type ActionHandlers, areaOf, areaSize, cellOf } from './context'
import { closedUp, type Interval, intervalsOf, spreadOut } from '../intervals'
import { release } from '../formula'
import { areaName, cellName, parseArea } from '../package/references'
import { occupiedAreas } from '../pivots/built-pivot'
import { moved } from './copy'
import { inheritRules, inheritRulesInRows, takeRules } from './rules'
import { inheritSparklines, takeSparklines } from './sparklines'
import { noteFormulas } from './table-growth'
import { writeFormula, writeValue } from './cell-input'
import {
  type AxisChange,
  followArea,
  followChange,
  followSource,
  followStretch,
  growWithTable,
  reorderedIndex,
  withFormulas,
} from './follow-change'
import { type RearrangedMerge, rearrangedLines, rearrangeMerges, type Reorder } from './merges-in-order'
import { columnFormatAt, formatColumns, formatRows, joinColumns } from './row-column-formats'
import { changeLines, lineAt, losesSummary, renewSummary } from './rows-columns'
import { refusePivotPart } from './target-area'
import { refuseMixedItems, sparingPivots } from './whole-pivots'

type Axis = 'row' | 'column'
/**
 * An insertion or deletion carries intervals, a reorder doesn't. Positions under the former
 * convert with closedUp and spreadOut, under the latter with reorderedIndex.
 */
type ShapeChange = Extract<AxisChange, { intervals: unknown }>

export const structureHandlers: ActionHandlers = {
  'row.insert': ({ sheet, index, count }, context) => insert(context, sheet, 'row', index, count),
  'column.insert': ({ sheet, index, count }, context) => insert(context, sheet, 'column', index, count),
  'row.delete': ({ sheet, index, count }, context) => remove(context, sheet, 'row', [{ index, count }]),
  'column.delete': ({ sheet, index, count }, context) => remove(context, sheet, 'column', [{ index, count }]),
  'row.move': ({ sheet, index, count, destination }, context) =>
    reorder(context, sheet, 'row', index, count, destination),
  'column.move': ({ sheet, index, count, destination }, context) =>
    reorder(context, sheet, 'column', index, count, destination),

  *'range.insertCells'({ sheet: reference, range, shift }, context) {
    const area = areaOf(range)
    const axis = shift === 'down' ? 'row' : 'column'
    const { key } = context.edit(reference)
    const { top, bottom, left, right } = area
    // The list has to be recognised before the cells move, because listFrom compares the row above
    // with the two rows that still stand from `top` on. listNow weighs this finding after the
    // change.
    const found = axis === 'row' && top > 0 ? listFrom(context.workbook.sheet(key)!, top, area) : undefined
    const change = yield* changeCells(context, key, [area], axis, 'insert')
    const list = axis === 'row' ? listNow(context, change, top, bottom - top + 1, found, area) : undefined
    if (axis === 'row') {
      inheritLooksFromAbove(context, key, top, bottom - top + 1, list, area)
      inheritRulesInRows(context, context.edit(reference), area, !!list)
      inheritSparklines(context, key, area, !!list)
    } else inheritLooksFromLeft(context, key, left, right - left + 1, area)
    return areaSize(area)
  },

  *'range.deleteCells'({ sheet: reference, range, shift }, context) {
    const area = areaOf(range)
    const axis = shift === 'up' ? 'row' : 'column'
    const { key } = context.edit(reference)
    yield* changeCells(context, key, [area], axis, 'delete')
    return areaSize(area)
  },

  *'range.move'({ sourceSheet, sourceRange, targetSheet, targetAddress }, context) {
    const source = areaOf(sourceRange)
    const { row, column } = cellOf(targetAddress)
    const [from, to] = [context.edit(sourceSheet), context.edit(targetSheet)]
    const target = {
      top: row,
      left: column,
      bottom: row + source.bottom - source.top,
      right: column + source.right - source.left,
    }
    refusePivotPart(from, source)
    refusePivotPart(to, target, from.key === to.key ? source : undefined)
    yield* moveCells(context, from.key, source, to.key, row, column)
    return areaSize(source)
  },
}

export const insertRows = (context: ActionContext, reference: string, index: number, count: number): Steps<number> =>
  insert(context, reference, 'row', index, count)

/**
 * Makes room for whole rows or columns and returns their number. Refusals come first, then the
 * cells move, then references follow, and only then do the new lines take over looks, rules and
 * formulas, since these steps expect the old line `index` to stand at `index + count` already.
 */
function* insert(context: ActionContext, reference: string, axis: Axis, index: number, count: number): Steps<number> {
  const { key } = context.edit(reference)
  const sheet = context.workbook.sheet(key)!
  const { tables } = sheet
  const last = axis === 'row' ? LAST_ROW : LAST_COLUMN
  const used = sheet.cells.usedArea()
  // An empty sheet ends at -1, so only an index past the sheet's edge is refused there. Content
  // counts only if it stands at or behind the insertion: with cells down to row 9, rows inserted
  // at 10 push nothing, however many they are.
  const end = (axis === 'row' ? used?.bottom : used?.right) ?? -1
  if (index > last || (end >= index && end + count > last)) {
    throw new Error('Cells with content would be pushed off the sheet')
  }
  const change: ShapeChange = { type: 'insert', sheet: key, axis, intervals: intervalsOf([{ index, count }]) }
  refuseCutArrays(sheet, change)
  refuseMixedItems(context, change)
  // Both this and listFrom run while `index` still names the row that is about to be pushed down.
  // After the cells have moved, a new blank row stands there.
  if (axis === 'row') noteFormulas(context, context.edit(reference), index)
  const found = axis === 'row' && index > 0 ? listFrom(sheet, index) : undefined
  if (axis === 'row') {
    yield* context.workbook.replaceCellsInSteps(key, (cells, owner) => mapRows(cells, owner, spreadRows(index, count)))
  } else {
    // The callback names the old column for each new one, or -1 for a blank. With 2 columns at 3,
    // column 2 stays, 3 and 4 are blank, and 5 is filled from 3.
    context.workbook.replaceCells(key, (cells, owner) =>
      mapColumns(
        cells,
        owner,
        (column) => (column < index ? column : column < index + count ? -1 : column - count),
        end + count + 1,
      ),
    )
    const next = context.workbook.edit(key)
    // The existing formats move first, so that inheritColumnLooks finds the right-hand neighbour
    // at `index + count`.
    next.columns = moveColumnFormats(next.columns, change)
    inheritColumnLooks(context, key, index, count)
  }
  const sparing = sparingPivots(context.workbook, change)
  // The last argument leads from a present index back to the old one. With 2 rows inserted at 5,
  // present row 7 was row 5.
  yield* follow(context, key, sparing, (one) => closedUp(one, change.intervals))
  const list = axis === 'row' ? listNow(context, sparing, index, count, found) : undefined
  if (axis === 'row') {
    inheritRowLooks(context, key, index, count, list)
    // `tables` was taken before the insertion and still has the old positions, as followTables
    // gives the sheet a new array instead of changing this one. joinTables needs the row where the
    // totals used to be.
    joinTables(context, key, tables, index, count)
  }
  if (axis === 'row') {
    const rows = { ...ALL_COLUMNS, top: index, bottom: index + count - 1 }
    inheritRulesInRows(context, context.edit(reference), rows, !!list)
    inheritSparklines(context, key, rows, !!list)
  } else inheritRules(context, context.edit(reference), axis, index, count)
  if (axis === 'row') {
    if (list) joinGroupBelow(context, context.edit(reference), index, count)
    calculateNewRows(context, key, index, count)
  }
  const next = context.workbook.edit(key)
  if (axis === 'row') next.rowCount = Math.min(next.rowCount + count, LAST_ROW + 1)
  else next.columnCount = Math.min(next.columnCount + count, LAST_COLUMN + 1)
  return count
}

/**
 * Deletes one or several stretches of whole rows or columns in a single pass and returns how many
 * lines went. What merged cells show, table formulas and lost summaries are looked up beforehand,
 * because their source is gone once the cells have moved.
 */
function* remove(
  context: ActionContext,
  reference: string,
  axis: Axis,
  stretches: readonly { readonly index: number; readonly count: number }[],
): Steps<number> {
  const { key } = context.edit(reference)
  const sheet = context.workbook.sheet(key)!
  const intervals = intervalsOf(stretches)
  const count = countOf(intervals)
  const change: ShapeChange = { type: 'delete', sheet: key, axis, intervals }
  refuseCutArrays(sheet, change)
  refuseMixedItems(context, change)
  keepMergedContent(context, key, change)
  if (axis === 'row') {
    // A table that loses all its rows still knows what its columns calculate.
    for (const { area, headerRows, totalsRows } of sheet.tables) {
      // `end` is the row after the table's own last one. For own rows 5 to 9, a deletion of rows 8
      // to 11 takes min(10, 12) - max(5, 8) = 2 of them. A stretch that misses the table gives
      // zero or less and is counted as 0.
      const [first, end] = [area.top + headerRows, area.bottom - totalsRows + 1]
      const gone = stretches.map((one) => Math.min(end, one.index + one.count) - Math.max(first, one.index))
      const left = gone.reduce((rows, rowsGone) => rows - Math.max(0, rowsGone), end - first)
      if (left <= 0) noteFormulas(context, context.edit(reference), first)
    }
  }
  // This has to be asked while the sheet still has the lines. The summaries are renewed only after
  // the cells have closed up.
  const orphans = intervals.filter((one) => losesSummary(context, sheet, axis, one))
  if (axis === 'row') {
    const rest = remainingRows(intervals)
    yield* context.workbook.replaceCellsInSteps(key, (cells, owner) => mapRows(cells, owner, rest))
  } else {
    const width = (sheet.cells.usedArea()?.right ?? -1) + 1
    // The callback leads from a present column to the old one that fills it: once columns 2 and 3
    // are gone, column 2 is filled from column 4.
    context.workbook.replaceCells(key, (cells, owner) =>
      mapColumns(cells, owner, (column) => spreadOut(column, intervals), width),
    )
    const next = context.workbook.edit(key)
    next.columns = moveColumnFormats(next.columns, change)
  }
  // `before` is the number of lines deleted further up or left, so the difference is where the gap
  // closed. A stretch at 8 with 3 lines gone before it closes at 5.
  for (const { index, before } of orphans) renewSummary(context, context.edit(reference), axis, index - before)
  yield* follow(context, key, sparingPivots(context.workbook, change), (one) => spreadOut(one, intervals))
  const next = context.workbook.edit(key)
  // The sheet never shrinks below 100 rows or 26 columns here, however much is deleted.
  if (axis === 'row') next.rowCount = Math.max(next.rowCount - count, 100)
  else next.columnCount = Math.max(next.columnCount - count, 26)
  return count
}

/**
 * Since `before` adds up the earlier intervals, the last one alone gives the total: before 3 and
 * count 2 make 5. No intervals make 0. This relies on ascending order.
 */
const countOf = (intervals: readonly Interval[]): number => {
  const last = intervals.at(-1)
  return last ? last.before + last.count : 0
}

/** The rows before and after new ones. */
const spreadRows = (index: number, count: number): RowStretch[] => [
  { from: 0, to: 0, count: index },
  { from: index, to: index + count, count: LAST_ROW + 1 - index - count },
]

/** The rows between and after those that go. */
function remainingRows(intervals: readonly Interval[]): RowStretch[] {
  // With rows 2 to 4 and row 8 deleted, rows 0 and 1 stay, rows 5 to 7 go to 2, and everything
  // from 9 goes to 5. The added interval past the last row closes the final stretch, and `index >
  // from` leaves out empty ones.
  const rest: RowStretch[] = []
  let from = 0
  for (const { index, count, before } of [
    ...intervals,
    { index: LAST_ROW + 1, count: 0, before: countOf(intervals) },
  ]) {
    if (index > from) rest.push({ from, to: from - before, count: index - from })
    from = index + count
  }
  return rest
}

export type Deletion = SpreadsheetActionOf<'row.delete' | 'range.deleteCells'>

/** Whether an action deletes rows, or cells of the same columns, above those that the one before it deletes. */
export function isDeletedAlong(deletion: SpreadsheetAction, next: unknown): next is Deletion {
  const other = next as Partial<Deletion> | undefined
  if (other?.type !== deletion.type || other.sheet !== deletion.sheet) return false
  if (deletion.type === 'row.delete') {
    const { index, count } = other as SpreadsheetActionOf<'row.delete'>
    // The stretches may adjoin but not overlap: 2 rows from 3 qualify above a deletion that starts
    // at 5, as 3 + 2 = 5.
    return index + count <= deletion.index
  }
  if (deletion.type !== 'range.deleteCells') return false
  const { range, shift } = other as SpreadsheetActionOf<'range.deleteCells'>
  if (shift !== 'up' || deletion.shift !== 'up') return false
  // An address that can't be read makes the answer false, so the deletions then run one by one.
  // The columns have to be the same because changeCells shifts one span of columns for all of its
  // blocks.
  const [area, below] = [parseArea(range), parseArea(deletion.range)]
  return !!area && !!below && area.left === below.left && area.right === below.right && area.bottom < below.top
}

/**
 * Carries out deletions of which each stands above the one before it. Together they cost what one does: whatever refers
 * to cells follows once.
 */
export function* deleteTogether(context: ActionContext, deletions: readonly Deletion[]): Steps<number[]> {
  // Expects at least one deletion, and all of one type and sheet, as isDeletedAlong checks pair by
  // pair. The counts come back in the order of the deletions, although the work is done in one
  // pass.
  const { sheet } = deletions[0]!
  const areas = deletions.flatMap((one) => (one.type === 'range.deleteCells' ? areaOf(one.range) : []))
  if (areas.length) {
    yield* changeCells(context, context.edit(sheet).key, areas, 'row', 'delete')
    return areas.map(areaSize)
  }
  const rows = deletions.flatMap((one) => (one.type === 'row.delete' ? one : []))
  yield* remove(context, sheet, 'row', rows)
  return rows.map(({ count }) => count)
}

/**
 * Moves a block of lines so that it starts at `destination` in the finished layout, not in the old
 * one. Moving 2 rows from 2 to 5 puts them at 5 and 6, while the old rows 4 to 6 go to 2 to 4.
 * Returns 0 if nothing moves.
 */
function* reorder(
  context: ActionContext,
  reference: string,
  axis: Axis,
  index: number,
  count: number,
  destination: number,
): Steps<number> {
  if (destination === index) return 0
  const { key } = context.edit(reference)
  const sheet = context.workbook.sheet(key)!
  const change = { type: 'reorder', sheet: key, axis, index, count, destination } as const
  const end = Math.max(index, destination) + count
  if (end > (axis === 'row' ? LAST_ROW : LAST_COLUMN) + 1) throw new Error('The block doesn’t fit on the sheet')
  // A table may be torn by this measure as long as only its own rows or columns change places.
  // Arrays get no such exception, and merged cells are left to rearrangeMerges below.
  const isCut =
    sheet.tables.some((table) => isTorn(table.area, change) && !isWithin(table, change)) ||
    [...sheet.arrays.values()].some((area) => isTorn(area, change))
  if (isCut) throw new Error('This would tear merged cells, a table or an array')
  const { merges, rearranged } = rearrangeMerges(sheet, change)
  // keepMergedLook later reads styles out of `before`. Keeping the state first means that the
  // edits below go to another copy and leave that one as it was.
  if (rearranged.length) context.workbook.keep()
  const before = context.workbook.sheet(key)!
  if (axis === 'row') {
    const [low, high] = destination < index ? [destination, index + count] : [index, destination + count]
    // There are four stretches: what stands before both places, the block, the lines it passes
    // over, and the rest. Moving 2 rows from 2 to 5 gives low 2 and high 7: the block goes from 2
    // to 5, and the 3 rows from 4 go to 2.
    const stretches: RowStretch[] = [
      { from: 0, to: 0, count: low },
      { from: index, to: destination, count },
      destination < index
        ? { from: destination, to: destination + count, count: index - destination }
        : { from: index + count, to: index, count: destination - index },
      { from: high, to: high, count: LAST_ROW + 1 - high },
    ]
    yield* context.workbook.replaceCellsInSteps(key, (cells, owner) => mapRows(cells, owner, stretches))
  } else {
    // mapColumns asks for the old column behind a new one, while reorderedIndex answers the
    // opposite question, so the answers are turned round in `sources`. The width reaches at least
    // to `end`, or a block moved past the last used column would be lost.
    const width = Math.max((sheet.cells.usedArea()?.right ?? -1) + 1, end)
    const sources: number[] = []
    for (let column = 0; column < width; column++) sources[reorderedIndex(column, change)] = column
    context.workbook.replaceCells(key, (cells, owner) =>
      mapColumns(cells, owner, (column) => sources[column] ?? -1, width),
    )
    const next = context.workbook.edit(key)
    // A format may cover a long stretch of which only some columns move. It is split into single
    // columns up to `width`, the part beyond stays in one piece, and joinColumns puts equal
    // neighbours together again.
    next.columns = joinColumns(
      next.columns.flatMap(({ first, last, ...format }) =>
        Array.from({ length: Math.min(last, width - 1) - first + 1 }, (_, offset) => {
          const column = reorderedIndex(first + offset, change)
          return { ...format, first: column, last: column }
        }).concat(last >= width ? [{ ...format, first: Math.max(first, width), last }] : []),
      ),
    )
  }
  joinGroup(context, context.workbook.edit(key), change)
  // Only lines between the two places change their index, so only these are recorded, from new to
  // old. Any other index stands for itself.
  const former = new Map<number, number>()
  for (let one = Math.min(index, destination); one < end; one++) former.set(reorderedIndex(one, change), one)
  // The list is emptied until the end because moveCells refuses to cut merged cells, and
  // keepMergedLook moves single cells out of them. The rearranged merges are set once all have
  // been handled.
  if (rearranged.length) context.workbook.edit(key).merges = []
  yield* follow(context, key, change, (one) => former.get(one) ?? one)
  if (!rearranged.length) return count
  for (const merge of rearranged) yield* keepMergedLook(context, before, merge, change)
  context.workbook.edit(key).merges = merges
  return count
}

/** What merged cells show stands in their first one, and their edges are those of the outer ones: both stay there. */
function* keepMergedLook(context: ActionContext, from: Sheet, merge: RearrangedMerge, change: Reorder): Steps<void> {
  const { key } = from
  const isRow = change.axis === 'row'
  const { top, left, bottom, right } = merge.before
  const row = isRow ? reorderedIndex(top, change) : top
  const column = isRow ? left : reorderedIndex(left, change)
  const { after } = merge
  // The first cell may have ended up in the middle of the merged area. It is moved like a cut
  // cell, so that references to it follow as well.
  yield* moveCells(context, key, { top: row, left: column, bottom: row, right: column }, key, after.top, after.left)
  const { cells } = context.workbook.edit(key)
  // The styles come from the state before the reorder, line by line. Reading them from the present
  // cells would mix in lines that this loop has already painted.
  for (const [line, former] of rearrangedLines(merge, change)) {
    for (let across = isRow ? left : top; across <= (isRow ? right : bottom); across++) {
      if (isRow) cells.setStyle(line, across, from.cells.style(former, across))
      else cells.setStyle(across, line, from.cells.style(across, former))
    }
  }
}

/** Lets everything else follow after rows or columns have moved. `former` gives the old index of a present one. */
function* follow(
  context: ActionContext,
  key: number,
  change: AxisChange,
  former: (index: number) => number,
): Steps<void> {
  const sheet = context.workbook.edit(key)
  // Arrays and tables get their new areas before followChange runs, so the sheet that it works on
  // already has them in place.
  followArrays(context, sheet, change)
  followTables(context, sheet, change)
  const isRow = change.axis === 'row'
  yield* followChange(context, change, key, (row, column) => (isRow ? [former(row), column] : [row, former(column)]))
}

function followArrays({ workbook }: ActionContext, sheet: Sheet, change: AxisChange): void {
  if (!sheet.arrays.size) return
  const arrays = new Map<number, ArrayArea>()
  for (const [number, array] of sheet.arrays) {
    const area = followArea(array, change, sheet.key)
    // An array that has no area after the change is dropped. The others keep their number, since
    // their cells refer to it as a negative formula number.
    if (!area) continue
    arrays.set(number, area)
    // One that was cut, mixed up or lost its formula fills its cells anew, or frees them.
    const isWhole =
      area.bottom - area.top === array.bottom - array.top && area.right - area.left === array.right - array.left
    if (array.dynamic && (!isWhole || change.type === 'reorder')) workbook.dirty.add(sheet.key, area.top, area.left)
  }
  sheet.arrays = arrays
}

/** Tables grow and shrink with their cells, and their columns change places; new columns get names of their own. */
function followTables(context: ActionContext, sheet: Sheet, change: AxisChange): void {
  const headings: [row: number, column: number, name: string][] = []
  // A table that doesn't change is returned as the same object. The comparison further down relies
  // on this to leave `sheet.tables` alone.
  const next = sheet.tables.flatMap((old) => {
    const area = followArea(old.area, change, sheet.key)
    if (!area) return []
    // Without its totals a table ends with a row like the others.
    const isTotalsGone = old.totalsRows > 0 && !followArea({ ...old.area, top: old.area.bottom }, change, sheet.key)
    // Nor do the cells below its headings name the columns once these are gone.
    const isHeaderGone = old.headerRows > 0 && !followArea({ ...old.area, bottom: old.area.top }, change, sheet.key)
    const headerRows = isHeaderGone ? 0 : old.headerRows
    const kept = isTotalsGone || isHeaderGone ? { ...old, headerRows, ...(isTotalsGone && { totalsRows: 0 }) } : old
    const table = withFormulas(kept, (formula, offset) => {
      const column = old.area.left + offset
      const cells = {
        top: old.area.top + old.headerRows,
        bottom: old.area.bottom - old.totalsRows,
        left: column,
        right: column,
      }
      const next = followArea(cells, change, sheet.key)
      if (!next) return formula
      // A column's formula is written for the first of the table's own rows. If 2 rows come in at
      // that row 5, the old cells follow to 7, yet the table's own rows still begin at 5, so the
      // formula is translated from 7 back to 5.
      const place = { sheet: sheet.key, row: next.top, column: next.left }
      // Rows that come in above the first are the table's own.
      const first = { ...place, row: area.top + headerRows }
      const source = followSource(context.engine, formula, sheet.key, [cells], change)
      return next.top === first.row ? source : context.engine.translate(source, place, first)
    })
    const width = area.right - area.left + 1
    if (change.type === 'reorder' && change.axis === 'column') {
      const columns = [...table.columns]
      // The definitions change places along with their cells. Where the order comes out the same,
      // the table is kept with its formulas untouched and only the area is renewed.
      table.columns.forEach((column, offset) => {
        columns[reorderedIndex(old.area.left + offset, change) - area.left] = column
      })
      return [
        columns.every((column, offset) => column === old.columns[offset])
          ? { ...old, area }
          : { ...table, area, columns },
      ]
    }
    if (change.axis === 'row' || width === table.columns.length) {
      return [table === old && area === old.area ? old : { ...table, area }]
    }
    const { type, intervals } = change as ShapeChange
    if (type === 'delete') {
      // Each remaining column is looked up by its old position. If a table begins at column 2 and
      // column 3 goes, present column 3 was column 4 and takes the definition at offset 2.
      const columns = Array.from(
        { length: width },
        (_, offset) => table.columns[spreadOut(area.left + offset, intervals) - old.area.left]!,
      )
      return [{ ...table, area, columns }]
    }
    // Names are compared in lower case, so an existing "COLUMN1" makes the first new column
    // "Column2". Each name given is added to the set, which keeps several new columns apart.
    const names = new Set(table.columns.map(({ name }) => name.toLowerCase()))
    const columns = Array.from({ length: width }, (_, offset) => {
      const column = area.left + offset
      const former = closedUp(column, intervals)
      // Converting to the old position and back tells old columns from new ones. With 2 columns at
      // 4, present column 6 goes to 4 and back to 6, so it is an old one; column 4 also goes to 4
      // but comes back as 6, so it is new.
      if (spreadOut(former, intervals) === column) return table.columns[former - old.area.left]!
      let number = 1
      while (names.has(`column${number}`)) number++
      names.add(`column${number}`)
      const name = `Column${number}`
      if (table.headerRows) headings.push([area.top, column, name])
      return { name }
    })
    return [{ ...table, area, columns }]
  })
  const isSame = next.length === sheet.tables.length && next.every((table, index) => table === sheet.tables[index])
  if (!isSame) sheet.tables = next
  for (const [row, column, name] of headings) writeValue(context, sheet, row, column, name)
}

/** Whether rows or columns only change places among a table's own: its headings and totals stay. */
function isWithin(
  { area, headerRows, totalsRows }: SheetTable,
  change: Extract<AxisChange, { type: 'reorder' }>,
): boolean {
  const { index, destination, count, axis } = change
  const [low, high] = [Math.min(index, destination), Math.max(index, destination) + count - 1]
  return axis === 'row'
    ? low >= area.top + headerRows && high <= area.bottom - totalsRows
    : low >= area.left && high <= area.right
}

/** What merged cells show stands in their first one: when that one goes, it moves into the first that stays. */
function keepMergedContent(context: ActionContext, key: number, { axis, intervals }: ShapeChange): void {
  const { engine, workbook } = context
  const isRow = axis === 'row'
  for (const { top, left, bottom, right } of workbook.sheet(key)!.merges) {
    const [first, last] = isRow ? [top, bottom] : [left, right]
    // This is the first line that stays, counted from the start of the merged cells. For rows 4 to
    // 8 with rows 3 to 5 deleted, 4 closes up to 3 and spreads out to 6. If it equals `first`,
    // nothing is lost; if it lies past `last`, the whole merge goes.
    const end = spreadOut(closedUp(first, intervals), intervals)
    if (end === first || end > last) continue
    workbook.keep()
    const from = workbook.sheet(key)!
    const to = workbook.edit(key)
    const [row, column] = isRow ? [end, left] : [top, end]
    putCell(from, top, left, to, row, column)
    const formula = from.cells.formula(top, left)
    // Zero means no formula, and a negative number stands for a cell of an array. A formula of its
    // own is registered again for the new place with its source as read at the old one, so it
    // keeps what it refers to.
    if (formula <= 0) continue
    const { kind } = workbook.formulas.get(formula)
    to.cells.setFormula(
      row,
      column,
      workbook.formulas.add({ source: engine.source(formula, top, left), row, column, kind }),
    )
  }
}

function moveColumnFormats(columns: readonly ColumnFormat[], change: AxisChange): ColumnFormat[] {
  return joinColumns(
    columns.flatMap(({ first, last, ...format }) => {
      // A format whose columns are all gone has no stretch left and is dropped.
      const stretch = followStretch(first, last, change)
      return stretch ? [{ ...format, first: stretch[0], last: stretch[1] }] : []
    }),
  )
}

/** New rows look like the row above, those that a list begins with now like the row below. */
function inheritRowLooks(
  context: ActionContext,
  key: number,
  index: number,
  count: number,
  list: Columns | undefined,
): void {
  if (index === 0) return
  const sheet = context.workbook.edit(key)
  const { cells, settings } = sheet
  const { rowFormats } = context.workbook
  // The cells have moved already, so the row after the new ones is the one that stood at `index`
  // before.
  const [above, below] = [index - 1, index + count].map((row) => rowFormats.get(cells.rowFormat(row)))
  const isBelowHeadings = sheet.tables.some(({ area, headerRows }) => headerRows && area.top + headerRows === index)
  const { style } = list ? below! : above!
  // Directly below a table's headings only the height comes from below; the row's style still
  // comes from above unless a list begins here. A height that wasn't set by hand isn't passed on.
  const { height, customHeight } = list || isBelowHeadings ? below! : above!
  const size = customHeight ? { height, customHeight } : {}
  const outline = inheritedOutline(above, below, settings.summaryBelow !== false)
  if (style || outline || customHeight)
    formatRows(context, sheet, index, index + count - 1, () => ({ style, outline, ...size }))
  inheritLooksFromAbove(context, key, index, count, list)
}

/** The cells of new rows, or those that came into some columns only. A `list` begins with them: see `listFrom`. */
function inheritLooksFromAbove(
  context: ActionContext,
  key: number,
  index: number,
  count: number,
  list: Columns | undefined,
  { left: first, right: last }: Columns = ALL_COLUMNS,
): void {
  if (index === 0) return
  const sheet = context.workbook.edit(key)
  const { cells } = sheet
  // Holds one style for each column that has one; the other columns aren't written at all. The
  // styles from above are settled first, then columns below table headings or in the list are
  // replaced by what the row after the new ones has.
  const looks = new Map<number, number>()
  const take = (from: number, left: number, right: number) =>
    cells.forEachIn({ top: from, bottom: from, left, right }, (row, column) => {
      const own = cells.style(row, column)
      if (own) looks.set(column, own)
    })
  take(index - 1, first, last)
  for (const column of looks.keys()) looks.set(column, lookFromAbove(context, sheet, column, index, count))
  const tables = sheet.tables.flatMap(({ area, headerRows }) =>
    headerRows && area.top + headerRows === index ? area : [],
  )
  for (const { left, right } of list ? [...tables, list] : tables) {
    // If only some columns received cells, a table or list may reach further than these. Clipping
    // keeps the styles within the inserted block.
    const [from, to] = [Math.max(left, first), Math.min(right, last)]
    for (let column = from; column <= to; column++) looks.delete(column)
    if (from <= to) take(index + count, from, to)
  }
  for (let row = index; row < index + count; row++) {
    for (const [column, own] of looks) cells.setStyle(row, column, own)
  }
}

/** So many rows people may have made one by one before they fill them. */
const MOST_BLANK = 20

/**
 * The look of the cell above new ones. Its number format stays away where it stands alone and the next number is another
 * kind of thing, such as a share below a date.
 */
function lookFromAbove(context: ActionContext, { cells }: Sheet, column: number, index: number, count: number): number {
  const look = cells.style(index - 1, column)
  const kindAt = (row: number) => {
    const style = typeof cells.value(row, column) === 'number' ? cells.style(row, column) : undefined
    // A style number is one more than its place in the style table, and 0 falls back to the first
    // entry. Cells without a number have no kind, which makes the caller keep the look unchanged.
    return style === undefined ? style : numberKind(context.workbook.styles.get(style ? style - 1 : 0).numberFormat)
  }
  // Rows that were made just before are still blank.
  let below = index + count
  // The search gives up after MOST_BLANK blank rows. The cell found then is blank as well and has
  // no kind, so the look from above stays complete.
  while (below < index + count + MOST_BLANK && cells.value(below, column) === null) below++
  const [kind, next] = [kindAt(index - 1), kindAt(below)]
  // The number format is dropped only for a lone cell: if the cell two rows up is of the same
  // kind, this is a run of dates or shares that the new row continues.
  if (!look || !kind || !next || kind === next || (index > 1 && kindAt(index - 2) === kind)) return look
  return context.styleIndex({ ...context.looks.full(look - 1), numberFormat: 'General' }, look)
}

type Columns = Pick<Area, 'left' | 'right'>

const ALL_COLUMNS: Columns = { left: 0, right: LAST_COLUMN }

/**
 * The columns of a list that begins at a row, below its headings or another list's sum: these are words over numbers, or a
 * single row that looks different in each column, while the list goes on as it begins.
 */
function listFrom({ cells }: Sheet, first: number, within: Columns = ALL_COLUMNS): Columns | undefined {
  // The flags with &&= have to hold for every filled cell of the row above, those with ||= for at
  // least one. An empty row leaves `isFilled` false, so no list is reported and the starting
  // bounds never get out.
  let [left, right] = [Infinity, -1]
  let [isOther, isAlone, isPlain, isOverNumbers, goesOn, isFilled] = [true, true, false, false, true, false]
  cells.forEachIn({ top: first - 1, bottom: first - 1, left: within.left, right: within.right }, (row, column) => {
    const head = cells.value(row, column)
    if (head === null) return
    left = Math.min(left, column)
    // Takes the column visited last, which is the rightmost one only as long as the cells of a row
    // are visited from left to right.
    right = column
    const [own, look] = [cells.style(row, column), cells.style(first, column)]
    isOther &&= own !== look
    isAlone &&= row === 0 || cells.style(row - 1, column) !== own
    isPlain ||= typeof head === 'number' && !cells.formula(row, column)
    isOverNumbers ||= typeof head === 'string' && typeof cells.value(first, column) === 'number'
    goesOn &&= cells.style(first + 1, column) === look
    isFilled ||= cells.value(first, column) !== null && cells.value(first + 1, column) !== null
  })
  // A row that looks different from the one below is a heading if it also differs from the row
  // above it or has no typed numbers. One that looks the same must have words over numbers: "Name"
  // and "Amount" over "Tea" and 3 qualify, while "Tea" and 3 over "Milk" and 4 don't.
  const isHead = isOther ? isAlone || !isPlain : isOverNumbers && !isPlain
  return goesOn && isFilled && isHead ? { left, right } : undefined
}

/**
 * The columns of a list that begins with new rows now, also where only its sum tells so. The heading of a section stands over
 * the first ones only.
 */
function listNow(
  { workbook, engine }: ActionContext,
  change: ShapeChange,
  index: number,
  count: number,
  found: Columns | undefined,
  { left: first, right: last }: Columns = ALL_COLUMNS,
): Columns | undefined {
  // A list above that has taken them in ends with them, whatever it looks like.
  if (!engine.hasListFrom(change) && (!found || engine.hasListTo(change))) return undefined
  const { cells } = workbook.sheet(change.sheet)!
  const [above, below] = [index - 1, index + count]
  // Without an earlier finding, when only the engine tells of a list, the filled cells of the row
  // above give the first bounds.
  let { left, right } = found ?? { left: Infinity, right: -1 }
  if (!found) {
    cells.forEachIn({ top: above, bottom: above, left: first, right: last }, (row, column) => {
      if (cells.value(row, column) !== null) [left, right] = [Math.min(left, column), column]
    })
  }
  // One of the two rows below is enough, so a single gap in a column doesn't end the list. The
  // bounds then widen column by column until both rows are blank or the given columns end.
  const isFilled = (column: number) => [below, below + 1].some((row) => cells.value(row, column) !== null)
  const headed = right
  while (left > first && isFilled(left - 1)) left--
  while (right >= 0 && right < last && isFilled(right + 1)) right++
  // The heading may be painted further than the list goes.
  while (right > headed && right < last && cells.style(above, right + 1) > 0) right++
  return { left, right }
}

/**
 * The group of new rows or columns: the one around them, or the one that ends at the summary beside them. They stay in
 * sight while it is closed.
 */
function inheritedOutline(before: RowFormat = {}, after: RowFormat = {}, isSummaryAfter: boolean): number | undefined {
  // With the summary after its details, a new row right above it has a detail row before it and
  // takes that one's level. A level of 0 becomes undefined, so it counts as no group.
  return (isSummaryAfter ? before : after).outline || undefined
}

/** New rows that a list begins with now are in its group. */
function joinGroupBelow(context: ActionContext, sheet: Sheet, index: number, count: number): void {
  // The level is only ever raised. inheritRowLooks has to come first, because the level that it
  // gave the new rows is what is compared here.
  const { outline = 0 } = lineAt(context, sheet, 'row', index + count)
  if (outline <= (lineAt(context, sheet, 'row', index).outline ?? 0)) return
  changeLines(context, sheet, 'row', index, index + count - 1, () => ({ outline }))
}

/** Moved rows or columns leave the group that they were among, and join the one that they are in now. Whole groups stay. */
function joinGroup(
  context: ActionContext,
  sheet: Sheet,
  { axis, index, count, destination }: Extract<AxisChange, { type: 'reorder' }>,
): void {
  const at = (one: number) => (one < 0 ? {} : lineAt(context, sheet, axis, one))
  const levelAt = (one: number) => at(one).outline ?? 0
  const level = levelAt(destination)
  const end = destination + count
  // A block with differing levels brings a structure of its own and is left as it is.
  for (let one = destination; one < end; one++) if (levelAt(one) !== level) return
  // This is the line after the seam that the block left behind, in the finished layout. After 2
  // rows went from 5 up to 2, the seam lies between 6 and 7; after they went from 2 down to 5, it
  // lies between 1 and 2.
  const gap = destination < index ? index + count : index
  // If both sides of the seam have a lower level, nothing of the group stayed behind, so the block
  // was the whole group. `staysMember` covers a block that lands next to lines of at least its own
  // level. In both cases the level is right already.
  const isWhole = level > 0 && Math.max(levelAt(gap - 1), levelAt(gap)) < level
  const staysMember = level > 0 && Math.max(levelAt(destination - 1), levelAt(end)) >= level
  if (isWhole || staysMember) return
  const { summaryBelow, summaryRight } = sheet.settings
  const isAfter = (axis === 'row' ? summaryBelow : summaryRight) !== false
  const outline = inheritedOutline(at(destination - 1), at(end), isAfter)
  if ((outline ?? 0) !== level) changeLines(context, sheet, axis, destination, end - 1, () => ({ outline }))
}

/** A function that works out each answer once. */
function once<Value>(work: (key: number) => Value): (key: number) => Value {
  const known = new Map<number, Value>()
  return (key) => {
    // Asking for the key rather than the value means that an undefined answer is also worked out
    // just once.
    if (!known.has(key)) known.set(key, work(key))
    return known.get(key)!
  }
}

/**
 * New columns look like the column to the left. How a list shows its dates, times, shares or texts stays away, unless the
 * next column shows the same: what is entered between them is another thing.
 */
function inheritColumnLooks(context: ActionContext, key: number, index: number, count: number): void {
  if (index === 0) return
  const sheet = context.workbook.edit(key)
  const { kindOf, withoutKind } = kindsOfLooks(context)
  const [before, after] = [columnFormatAt(sheet, index - 1), columnFormatAt(sheet, index + count)]
  const outline = inheritedOutline(before, after, sheet.settings.summaryRight !== false)
  if (before || outline) {
    const { width, customWidth, style: look } = before ?? {}
    // Dates, shares and texts belong to their own column, plain numbers don't. A date column
    // followed by an amount column passes on its look without the date format; between two date
    // columns the format stays.
    const isOwn = look && kindOf(look) !== 'number' && kindOf(look) !== kindOf(after?.style ?? 0)
    const style = isOwn ? withoutKind(look) : look
    formatColumns(context, sheet, index, index + count - 1, () => ({ width, customWidth, style, outline }))
  }
  inheritLooksFromLeft(context, key, index, count)
}

/** What a look's number format is for, and the look without it. */
function kindsOfLooks(context: ActionContext) {
  return {
    kindOf: once((style: number) => {
      const { numberFormat } = context.workbook.styles.get(style ? style - 1 : 0)
      return numberFormat === '@' ? 'text' : numberKind(numberFormat)
    }),
    withoutKind: once((look: number) =>
      context.styleIndex({ ...context.looks.full(look - 1), numberFormat: 'General' }, look),
    ),
  }
}

/** The cells of new columns, or those that came into some rows, look like the ones on their left. */
function inheritLooksFromLeft(
  context: ActionContext,
  key: number,
  index: number,
  count: number,
  { top, bottom }: Pick<Area, 'top' | 'bottom'> = { top: 0, bottom: LAST_ROW },
): void {
  if (index === 0) return
  const { cells } = context.workbook.edit(key)
  const { kindOf, withoutKind } = kindsOfLooks(context)
  const kindAt = (row: number, column: number) => (row < 0 ? undefined : kindOf(cells.style(row, column)))
  const isFilled = (row: number) => row >= 0 && cells.value(row, index - 1) !== null
  cells.forEachIn({ top, bottom, left: index - 1, right: index - 1 }, (row) => {
    const own = cells.style(row, index - 1)
    if (!own) return
    const kind = kindOf(own)
    // The neighbours above and below in the left-hand column tell whether the cell is part of a
    // list running down. kindAt and isFilled both accept row -1, which occurs for the first row.
    const beside = [row - 1, row + 1]
    // Months above a plan go on to the right.
    const isSeries =
      index > 2 &&
      [index - 2, index - 3].every((column) => kindAt(row, column) === kind) &&
      beside.every((next) => kindAt(next, index - 1) !== kind)
    const isOfList =
      kind !== 'number' && !isSeries && beside.some((next) => isFilled(next) || kindAt(next, index - 1) === kind)
    const look = isOfList && kindAt(row, index + count) !== kind ? withoutKind(own) : own
    for (let column = index; column < index + count; column++) cells.setStyle(row, column, look)
  })
}

/** Fixed arrays change only as a whole. */
function refuseCutArrays(sheet: Sheet, { type, axis, intervals }: ShapeChange): void {
  for (const array of sheet.arrays.values()) {
    if (array.dynamic) continue
    const [first, last] = axis === 'row' ? [array.top, array.bottom] : [array.left, array.right]
    // This counts the lines that the array would cover afterwards. For rows 3 to 5, inserting 2
    // rows at 4 gives 7 - 3 + 1 = 5 and is refused, while inserting them at 3 gives 7 - 5 + 1 = 3
    // and only moves the array. A deletion that leaves 0 takes the whole array and is allowed.
    const left =
      type === 'insert'
        ? spreadOut(last, intervals) - spreadOut(first, intervals) + 1
        : closedUp(last + 1, intervals) - closedUp(first, intervals)
    if (left > 0 && left !== last - first + 1) throw new Error(`The cells ${areaName(array)} are filled together`)
  }
}

function isTorn(area: Area, change: Extract<AxisChange, { type: 'reorder' }>): boolean {
  // The two ends must stay as far apart as they were. If row 6 of an area from 3 to 6 moves to 8,
  // the distance grows from 3 to 5, so the area counts as torn.
  const [first, last] = change.axis === 'row' ? [area.top, area.bottom] : [area.left, area.right]
  return reorderedIndex(last, change) - reorderedIndex(first, change) !== last - first
}

/**
 * Inserts or deletes blocks of cells; those behind them in their rows or columns move. Several blocks, of which none
 * touches another, are deleted rows of the same columns.
 */
export function* changeCells(
  context: ActionContext,
  key: number,
  areas: readonly Area[],
  axis: Axis,
  type: 'insert' | 'delete',
  { isTotal = false } = {},
): Steps<ShapeChange> {
  const sheet = context.workbook.sheet(key)!
  const isRow = axis === 'row'
  const intervals = intervalsOf(
    areas.map(({ top, left, bottom, right }) =>
      isRow ? { index: top, count: bottom - top + 1 } : { index: left, count: right - left + 1 },
    ),
  )
  // Everything behind the first interval moves, so `area` and `behind` are built from it. The
  // first of `areas` can't serve for that, as deleteTogether passes the lowest block first; it
  // only gives the columns, which are the same for all.
  const [{ index, count }] = intervals as [Interval]
  for (const area of areas) refuseCutBlocks(sheet, area, axis, type)
  // Each block alone may leave a table one of its rows and pass the check above, while all of them
  // together take every one.
  if (areas.length > 1 && sheet.tables.some((table) => isEmptied(table, areas[0]!, intervals))) refuseCut()
  const area: Area = isRow ? { ...areas[0]!, top: index, bottom: index + count - 1 } : areas[0]!
  const behind: Area = isRow ? { ...area, bottom: LAST_ROW } : { ...area, right: LAST_COLUMN }
  const used = sheet.cells.usedArea()
  if (type === 'insert' && used) {
    // The used area is a quick test for the whole sheet. Only when it reaches too far are the last
    // `count` lines of the affected rows or columns searched, since content elsewhere isn't
    // pushed.
    const end = isRow ? used.bottom : used.right
    if (end >= index && end + count > (isRow ? LAST_ROW : LAST_COLUMN)) {
      let isPushed = false
      const edge = isRow ? { ...behind, top: LAST_ROW + 1 - count } : { ...behind, left: LAST_COLUMN + 1 - count }
      sheet.cells.forEachIn(edge, () => (isPushed = true))
      if (isPushed) throw new Error('Cells with content would be pushed off the sheet')
    }
  }
  const change: ShapeChange = {
    type,
    sheet: key,
    axis,
    intervals,
    ...(isRow ? { from: area.left, to: area.right } : { from: area.top, to: area.bottom }),
    isTotal,
  }
  refuseMixedItems(context, change)
  if (isRow && type === 'insert') noteFormulas(context, context.workbook.edit(key), index)
  if (isRow) {
    const stretches = type === 'insert' ? spreadRows(index, count) : remainingRows(intervals)
    yield* context.workbook.replaceCellsInSteps(key, (cells, owner) =>
      mapRows(cells, owner, stretches, area.left, area.right),
    )
  } else shiftAcross(context, key, area, type)
  const former = (one: number) => (type === 'delete' ? spreadOut(one, intervals) : closedUp(one, intervals))
  // Cells outside the shifted part keep their index, and so do newly inserted ones, which have no
  // former place. After a deletion everything from the first gap on has moved up or left.
  const isMoved = (row: number, column: number) =>
    contains(behind, row, column) && (type === 'delete' || (isRow ? row : column) >= index + count)
  const next = context.workbook.edit(key)
  followArrays(context, next, change)
  followTables(context, next, change)
  const sparing = sparingPivots(context.workbook, change)
  yield* followChange(context, sparing, key, (row, column) =>
    isMoved(row, column) ? (isRow ? [former(row), column] : [row, former(column)]) : [row, column],
  )
  if (isRow && type === 'insert') calculateNewRows(context, key, index, count)
  // The caller gets the change as sparingPivots returned it, which insertCells passes on to
  // listNow.
  return sparing
}

/** Rows that come right before the totals of a table are its last ones: who reads all of its rows reads them, too. */
function joinTables(
  context: ActionContext,
  key: number,
  tables: readonly SheetTable[],
  index: number,
  count: number,
): void {
  for (const { area, headerRows, totalsRows } of tables) {
    // Here `index` is where the totals stood before the insertion. For a table from 0 with totals
    // at row 6 and 2 new rows, the range from 0 to 5 grows to 7. A table without rows of its own
    // is left out.
    if (!totalsRows || area.bottom !== index || area.top + headerRows === index) continue
    const rows = { ...area, bottom: index - 1, sheet: key }
    growWithTable(context, { type: 'growTable', area: rows, headerRows, bottom: index - 1 + count })
  }
}

function refuseCutBlocks(sheet: Sheet, area: Area, axis: Axis, type: 'insert' | 'delete'): void {
  const behind: Area = axis === 'row' ? { ...area, bottom: LAST_ROW } : { ...area, right: LAST_COLUMN }
  // A table grows and shrinks with rows or columns that go through all of it.
  const tables = sheet.tables.filter((table) => !isThrough(table, area, axis, type))
  const solid = [...sheet.merges, ...tables.map((table) => table.area), ...sheet.arrays.values()]
  // What moves as a whole or stays as a whole is fine, so only a partial overlap counts. A
  // deletion is also checked against the block itself, because something enclosed by the moving
  // part could still lose some of its cells.
  const isCut = (by: Area) => solid.some((one) => intersection(one, by) && !encloses(by, one))
  if (isCut(behind) || (type === 'delete' && isCut(area))) refuseCut()
  // Pivot tables stay whole only where cells come or go over all of their width or height.
  const isThroughAll = ({ top, left, bottom, right }: Area) =>
    axis === 'row' ? left >= area.left && right <= area.right : top >= area.top && bottom <= area.bottom
  const torn = sheet.settings.pivotTables.find((table) =>
    occupiedAreas(table).some((one) => intersection(one, behind) && !isThroughAll(one)),
  )
  if (torn) throw new Error(`The cells belong to the pivot table "${torn.name}"`)
}

function refuseCut(): never {
  throw new Error('This would cut merged cells, a table or an array')
}

/** Whether none of a table's own rows is left when several blocks of them go. */
function isEmptied({ area, headerRows, totalsRows }: SheetTable, block: Area, intervals: readonly Interval[]): boolean {
  // `end` is the row after the table's own last one. When no own row is left, both bounds close up
  // to the same index: with rows 5 to 9 gone, 5 and 10 both become 5.
  const [first, end] = [area.top + headerRows, area.bottom - totalsRows + 1]
  const isWide = block.left <= area.left && block.right >= area.right
  return isWide && closedUp(first, intervals) === closedUp(end, intervals)
}

/** Whether inserted or deleted cells are whole rows or columns of a table's own, beside its headings and totals. */
function isThrough(
  { area, headerRows, totalsRows }: SheetTable,
  cells: Area,
  axis: Axis,
  type: 'insert' | 'delete',
): boolean {
  const [first, last] = [area.top + headerRows, area.bottom - totalsRows]
  const isDeleted = type === 'delete'
  if (axis === 'row') {
    const isWide = cells.left <= area.left && cells.right >= area.right
    // A deletion has to leave at least one of the table's own rows: with `first` 5 and `last` 9
    // there are five, and at most four may go. An insertion only has to start within them.
    const length = cells.bottom - cells.top + 1
    return (
      isWide && cells.top >= first && (isDeleted ? cells.bottom <= last && length <= last - first : cells.top <= last)
    )
  }
  const isHigh = cells.top <= area.top && cells.bottom >= area.bottom
  const isInside = cells.left >= area.left && (isDeleted ? cells.right : cells.left) <= area.right
  // Deleting all columns doesn't count as going through the table, so refuseCutBlocks then treats
  // it like any solid area.
  return isHigh && isInside && !(isDeleted && cells.left === area.left && cells.right === area.right)
}

/** New rows of a table calculate as its others do. */
function calculateNewRows(context: ActionContext, key: number, index: number, count: number): void {
  const { engine, workbook } = context
  for (const { area, headerRows, totalsRows, columns } of workbook.sheet(key)!.tables) {
    const first = area.top + headerRows
    // The areas have followed the change by now and include the new rows. Clipping keeps formulas
    // out of headings, totals and rows beside the table; where nothing overlaps, the loop doesn't
    // run.
    const end = Math.min(index + count - 1, area.bottom - totalsRows)
    for (const [offset, { calculatedFormula }] of columns.entries()) {
      if (calculatedFormula === undefined) continue
      const place = { sheet: key, row: first, column: area.left + offset }
      for (let row = Math.max(index, first); row <= end; row++) {
        // The calculated formula is written for the first of the table's own rows, so each new row
        // gets it with its relative references shifted by the distance.
        const source = engine.translate(calculatedFormula, place, { ...place, row })
        writeFormula(context, workbook.edit(key), row, place.column, engine.textOf(source))
      }
    }
  }
}

/** Moves the cells right of an area, row by row. */
function shiftAcross(context: ActionContext, key: number, area: Area, type: 'insert' | 'delete'): void {
  // Cells are read from the kept state and written to another copy. In a single copy, clearing the
  // rows first would wipe out what is still to be moved.
  context.workbook.keep()
  const from = context.workbook.sheet(key)!
  const to = context.workbook.edit(key)
  const count = area.right - area.left + 1
  const behind = { ...area, left: type === 'insert' ? area.left : area.right + 1, right: LAST_COLUMN }
  from.cells.forEachIn({ ...area, right: LAST_COLUMN }, (row, column) => clearCell(to, row, column))
  from.cells.forEachIn(behind, (row, column) => {
    const next = type === 'insert' ? column + count : column - count
    putCell(from, row, column, to, row, next)
  })
}

function clearCell(sheet: Sheet, row: number, column: number): void {
  // All four parts have to go, because putCell later writes only where there was a cell before.
  // Anything left here would show in the gap.
  sheet.cells.setFormula(row, column, 0)
  sheet.cells.setValue(row, column, null)
  sheet.cells.setStyle(row, column, 0)
  sheet.cells.setExtras(row, column, undefined)
}

/** Writes a cell exactly as it stands elsewhere. */
function putCell(from: Sheet, row: number, column: number, to: Sheet, toRow: number, toColumn: number): void {
  // A page holds 256 rows, so row 300 is entry 44. A cell of kind 2 passes its stored number
  // straight to setText, while the others are copied through their value.
  const page = from.cells.pageAt(row, column)
  if (page?.kinds[row & 255] === 2) to.cells.setText(toRow, toColumn, page.numbers[row & 255]!)
  else to.cells.setResult(toRow, toColumn, from.cells.value(row, column))
  to.cells.setFormula(toRow, toColumn, from.cells.formula(row, column))
  to.cells.setStyle(toRow, toColumn, from.cells.style(row, column))
  to.cells.setExtras(toRow, toColumn, from.cells.extras(row, column))
}

/** Cut and paste: the cells keep what they refer to, and references elsewhere follow them. */
export function* moveCells(
  context: ActionContext,
  sourceKey: number,
  source: Area,
  targetKey: number,
  row: number,
  column: number,
): Steps<void> {
  const { workbook } = context
  const target = moved(source, row - source.top, column - source.left)
  if (target.bottom > LAST_ROW || target.right > LAST_COLUMN) throw new Error('The cells don’t fit on the sheet')
  if (sourceKey === targetKey && row === source.top && column === source.left) return
  const sheet = workbook.sheet(sourceKey)!
  // Arrays that reach out of the source are accepted only if they are dynamic and their first cell
  // moves along, because they can fill their cells again from there. All refusals come before the
  // first edit, so a refused move changes nothing here.
  const cut = [...sheet.arrays].filter(([, array]) => intersection(array, source) && !encloses(source, array))
  const isLeading = ({ dynamic, top, left }: ArrayArea) => dynamic && contains(source, top, left)
  const isMergeCut = sheet.merges.some((merge) => intersection(merge, source) && !encloses(source, merge))
  if (isMergeCut || !cut.every(([, array]) => isLeading(array))) {
    throw new Error('This would cut merged cells or an array')
  }
  const covered = workbook.sheet(targetKey)!
  const isCut = (array: ArrayArea) => !array.dynamic && intersection(array, target) && !encloses(target, array)
  // An array inside the source leaves its place anyway, so it may overlap the target on the same
  // sheet. `stays` makes the same exception for tables.
  const isTaken = (array: ArrayArea) => sourceKey === targetKey && encloses(source, array)
  if ([...covered.arrays.values()].some((array) => isCut(array) && !isTaken(array)))
    throw new Error('You can’t change part of an array')
  const stays = (area: Area) => sourceKey !== targetKey || !encloses(source, area)
  const other = covered.tables.find(({ area }) => intersection(area, target) && stays(area))
  if (other && sheet.tables.some(({ area }) => encloses(source, area)))
    throw new Error(`The range overlaps the table "${other.name}"`)
  workbook.keep()
  // Formulas that fill as many cells as they need do so again where they go.
  for (const [number, array] of cut) {
    const own = workbook.edit(sourceKey)
    release(own, number, array)
    own.arrays = new Map([...own.arrays].filter(([other]) => other !== number))
    workbook.dirty.addArea(sourceKey, array)
  }
  // Releasing the arrays has edited the sheet. Keeping the state once more makes `from` the
  // version without them, separate from the copy that is emptied next.
  if (cut.length) workbook.keep()
  const from = workbook.sheet(sourceKey)!
  const emptied = workbook.edit(sourceKey)
  const arrays = [...from.arrays].filter(([, array]) => encloses(source, array))
  emptied.arrays = new Map([...from.arrays].filter(([, array]) => !encloses(source, array)))
  const merges = from.merges.filter((merge) => encloses(source, merge))
  emptied.merges = from.merges.filter((merge) => !merges.includes(merge))
  from.cells.forEachIn(source, (y, x) => clearCell(emptied, y, x))
  const to = workbook.edit(targetKey)
  // Source and target may overlap on one sheet. Moving rows 2 to 4 down by one clears 2 to 4 and
  // then 3 to 5, and still copies correctly because `from` isn't touched.
  to.cells.forEachIn(target, (y, x) => clearCell(to, y, x))
  const rows = row - source.top
  const columns = column - source.left
  from.cells.forEachIn(source, (y, x) => putCell(from, y, x, to, y + rows, x + columns))
  for (const [number, array] of arrays) {
    // Numbers of arrays are unique only within a sheet, so a moved one gets the next free number
    // of the target sheet, or 1 if there is none.
    const next = Math.max(0, ...to.arrays.keys()) + 1
    to.arrays = new Map(to.arrays).set(next, { ...array, ...moved(array, rows, columns) })
    for (let y = array.top; y <= array.bottom; y++) {
      for (let x = array.left; x <= array.right; x++) {
        // The copied cells still carry the old number with a minus sign. Only those that belong to
        // this array are pointed to the new one.
        if (to.cells.formula(y + rows, x + columns) === -number) to.cells.setFormula(y + rows, x + columns, -next)
      }
    }
  }
  // Merged cells that the target touches are dissolved, even if they reach beyond it. On the same
  // sheet the moved ones were taken out through `emptied` before.
  to.merges = [
    ...to.merges.filter((merge) => !intersection(merge, target)),
    ...merges.map((merge) => moved(merge, rows, columns)),
  ]
  // A table goes along only if the source holds all of it. If just a part is moved, the table
  // stays where it is and only cells move.
  const tables = from.tables.filter(({ area }) => encloses(source, area))
  if (tables.length) {
    emptied.tables = from.tables.filter((table) => !tables.includes(table))
    to.tables = [
      ...to.tables.filter((table) => !tables.includes(table)),
      ...tables.map((table) => ({ ...table, area: moved(table.area, rows, columns) })),
    ]
  }
  workbook.dirty.addArea(sourceKey, source)
  workbook.dirty.addArea(targetKey, target)
  const change: ReferenceChange = {
    type: 'move',
    source: { sheet: sourceKey, ...source },
    target: { sheet: targetKey, row, column },
  }
  // Rules and sparklines are taken up before references follow, and set down by the returned
  // functions afterwards. The calls have to stay on both sides of followChange.
  const bringRules = takeRules(context, from, source, to.key, target, change)
  const bringSparklines = takeSparklines(context, from, source, to.key, target, change)
  const comments = sourceKey === targetKey ? [] : takeComments(context, from, source, rows, columns)
  // For a cell of the target the former place includes the source sheet, as it may have come from
  // another one. Cells outside the target are where they were.
  yield* followChange(context, change, targetKey, (y, x) =>
    contains(target, y, x) ? [y - rows, x - columns, sourceKey] : [y, x],
  )
  bringRules()
  bringSparklines()
  // The settings are read again here, because followChange may have renewed the sheet since `to`
  // was taken.
  if (comments.length) {
    const { threadedComments } = workbook.sheet(targetKey)!.settings
    context.set(workbook.sheet(targetKey)!, { threadedComments: [...threadedComments, ...comments] })
  }
}

/** Comments that go to another sheet with their cells, at their new addresses. */
function takeComments(context: ActionContext, from: Sheet, source: Area, rows: number, columns: number) {
  const { threadedComments } = from.settings
  const placed = threadedComments.map((comment) => ({ comment, ...cellOf(comment.address) }))
  const taken = placed.filter(({ row, column }) => contains(source, row, column))
  if (!taken.length) return []
  // Comments outside the source keep their order and address. If none is inside, the function has
  // returned already, without writing the settings.
  const left = placed.filter((one) => !taken.includes(one)).map(({ comment }) => comment)
  context.set(context.workbook.sheet(from.key)!, { threadedComments: left })
  return taken.map(({ comment, row, column }) => ({ ...comment, address: cellName(row + rows, column + columns) }))
}
