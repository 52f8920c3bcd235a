/*
 * Carries out the actions on rows and columns: visibility, size, autofit and outline groups.
 * Visibility and sizes go straight to the format functions, while outlines read each line through
 * lineAt and write through changeLines, so that one algorithm serves both axes. A group is not
 * stored as such: it is a run of neighbouring lines with at least a certain outline level, and its
 * summary is the line right after or right before the run, depending on the sheet's settings. The
 * "collapsed" mark stands on the summary and "hidden" on the members, and the functions here keep
 * the two in step.
 */
import type { SpreadsheetActionOf } from '@/spreadsheet/session/model'
import { fileWidthFromCharacters } from '../package/read/sheet-settings'
import type { Interval } from '../intervals'
import { LAST_COLUMN, type Sheet } from '../store'
import { fitColumns, fitRows } from './autofit'
import type { ActionContext, ActionHandlers } from './context'
import { columnFormatAt, formatColumns, formatRows, formatRowsAlike } from './row-column-formats'

type Axis = 'row' | 'column'

export const rowColumnHandlers: ActionHandlers = {
  'row.visibility.set'({ sheet, index, count, hidden }, context) {
    formatRowsAlike(context, context.edit(sheet), index, index + count - 1, (format) => ({ ...format, hidden }))
    return count
  },
  'column.visibility.set'({ sheet, index, count, hidden }, context) {
    formatColumns(context, context.edit(sheet), index, index + count - 1, (format) => ({ ...format, hidden }))
    return count
  },

  'row.height.set'({ sheet, index, count, size }, context) {
    // The test is negated so that NaN fails too. A size that is undefined passes and takes the
    // row's own height back.
    if (size !== undefined && !(size >= 0 && size <= 409)) throw new Error('A row height lies between 0 and 409 points')
    formatRowsAlike(context, context.edit(sheet), index, index + count - 1, (format) => ({
      ...format,
      height: size,
      customHeight: size !== undefined,
    }))
    return count
  },
  'column.width.set'({ sheet, index, count, size }, context) {
    if (size !== undefined && !(size >= 0 && size <= 255)) {
      throw new Error('A column width lies between 0 and 255 characters')
    }
    // Without a size both width and customWidth leave the format, since members that are undefined
    // or false are dropped on writing.
    const width = size === undefined ? undefined : fileWidthFromCharacters(size)
    formatColumns(context, context.edit(sheet), index, index + count - 1, (format) => ({
      ...format,
      width,
      customWidth: width !== undefined,
    }))
    return count
  },

  'row.autofit': fitRows,
  'column.autofit': fitColumns,

  'row.outline.group': (action, context) => regroup(context, action, 'row', 1),
  'row.outline.ungroup': (action, context) => regroup(context, action, 'row', -1),
  'column.outline.group': (action, context) => regroup(context, action, 'column', 1),
  'column.outline.ungroup': (action, context) => regroup(context, action, 'column', -1),
  'row.outline.collapse': ({ sheet, index, collapsed }, context) => collapse(context, sheet, 'row', index, collapsed),
  'column.outline.collapse': ({ sheet, index, collapsed }, context) =>
    collapse(context, sheet, 'column', index, collapsed),
  'row.outline.showLevel': ({ sheet, level }, context) => showLevel(context, sheet, 'row', level),
  'column.outline.showLevel': ({ sheet, level }, context) => showLevel(context, sheet, 'column', level),
  'row.outline.clear': ({ sheet }, context) => clearOutline(context, sheet, 'row'),
  'column.outline.clear': ({ sheet }, context) => clearOutline(context, sheet, 'column'),
}

interface Line {
  readonly outline?: number
  readonly hidden?: boolean
  readonly collapsed?: boolean
}

/**
 * A line without a format of its own gives an object without these members, so callers read a
 * missing outline as level 0.
 */
export function lineAt(context: ActionContext, sheet: Sheet, axis: Axis, index: number): Line {
  if (axis === 'column') return columnFormatAt(sheet, index) ?? {}
  return context.workbook.rowFormats.get(sheet.cells.rowFormat(index))
}

export function changeLines(
  context: ActionContext,
  sheet: Sheet,
  axis: Axis,
  first: number,
  last: number,
  change: (line: Line, index: number) => Line,
): void {
  if (last < first) return
  // The answer of the change is laid over the old format: members that it doesn't name stay, and
  // those that it gives as undefined or false go.
  if (axis === 'row')
    formatRows(context, sheet, first, last, (format, index) => ({ ...format, ...change(format, index) }))
  else formatColumns(context, sheet, first, last, (format, index) => ({ ...format, ...change(format, index) }))
}

/** One more than the last row or column that may have a format of its own. */
function lengthOf(sheet: Sheet, axis: Axis): number {
  // Rows are counted in whole blocks of 256, so the result can lie beyond the last formatted row:
  // 3 blocks give 768.
  if (axis === 'row') return sheet.cells.blocks.length * 256
  // The last span is also the rightmost one, because joinColumns sorts them. Without spans the
  // length is 0.
  return Math.min((sheet.columns.at(-1)?.last ?? -1) + 1, LAST_COLUMN + 1)
}

function regroup(
  context: ActionContext,
  {
    sheet: reference,
    index,
    count,
  }:
    | SpreadsheetActionOf<'row.outline.group'>
    | SpreadsheetActionOf<'row.outline.ungroup'>
    | SpreadsheetActionOf<'column.outline.group'>
    | SpreadsheetActionOf<'column.outline.ungroup'>,
  axis: Axis,
  step: number,
): number {
  // Levels stay within 0 to 7, so grouping at 7 and ungrouping at 0 change nothing. Level 0
  // becomes undefined, which removes the member.
  changeLines(context, context.edit(reference), axis, index, index + count - 1, ({ outline = 0 }) => ({
    outline: Math.min(Math.max(outline + step, 0), 7) || undefined,
  }))
  return count
}

/** Hides or shows the members of the group that a summary stands for; closed groups inside stay closed. */
function collapse(context: ActionContext, reference: string, axis: Axis, index: number, collapsed: boolean): number {
  const sheet = context.edit(reference)
  // A setting that is missing counts as a summary after the group; only an explicit false puts it
  // before.
  const isAfter = (axis === 'row' ? sheet.settings.summaryBelow : sheet.settings.summaryRight) !== false
  // Places before the first line have level 0, which ends the search for the start of a group at
  // the edge of the sheet.
  const levelAt = (one: number) => (one < 0 ? 0 : (lineAt(context, sheet, axis, one).outline ?? 0))
  const own = levelAt(index)
  const inside = isAfter ? index - 1 : index + 1
  // A group without a summary is named by its first member.
  const isSummary = levelAt(inside) > own
  const start = isSummary ? inside : index
  const level = isSummary ? own + 1 : own
  if (level === 0) throw new Error('There is no group at this place')
  let first = start
  let last = start
  // Deeper lines belong to the group too, so the run goes on until a line has a lower level.
  while (levelAt(first - 1) >= level) first--
  while (levelAt(last + 1) >= level) last++
  const summary = isAfter ? last + 1 : first - 1
  // The groups inside that were closed by themselves. They matter only on opening, since closing
  // hides every member anyway.
  const closed: { first: number; last: number }[] = []
  if (!collapsed) {
    for (let one = first; one <= last; one++) {
      const line = lineAt(context, sheet, axis, one)
      if (!line.collapsed) continue
      // The members of an inner group lie at least one level deeper than its summary.
      const inner = (line.outline ?? 0) + 1
      let from = isAfter ? one - 1 : one + 1
      const to = from
      // Walks away from the inner summary until a line is too shallow or the outer group ends.
      // With rows 1 to 4 at levels 1, 2, 2, 1 and row 4 collapsed, the walk starts at 3 and stops
      // at 1, so 2 to 3 stay hidden.
      while (levelAt(from) >= inner && from >= first && from <= last) from += isAfter ? -1 : 1
      closed.push(isAfter ? { first: from + 1, last: to } : { first: to, last: from - 1 })
    }
  }
  changeLines(context, sheet, axis, first, last, (_, one) => ({
    hidden: collapsed || closed.some((group) => one >= group.first && one <= group.last),
  }))
  // A group that begins at index 0 with its summary before it has no line for the mark, so its
  // summary would be -1.
  if (summary >= 0) changeLines(context, sheet, axis, summary, summary, () => ({ collapsed }))
  return last - first + 1
}

/** Whether a closed group stays while its summary is among lines that go. */
export function losesSummary(
  context: ActionContext,
  sheet: Sheet,
  axis: Axis,
  { index, count }: Pick<Interval, 'index' | 'count'>,
): boolean {
  const isAfter = (axis === 'row' ? sheet.settings.summaryBelow : sheet.settings.summaryRight) !== false
  // With summaries after, the first line that goes can close the group that ends just above it;
  // with summaries before, the last line that goes can head the group that starts right behind it.
  const [member, summary] = isAfter ? [index - 1, index] : [index + count, index + count - 1]
  if (member < 0 || !lineAt(context, sheet, axis, summary).collapsed) return false
  return Boolean(lineAt(context, sheet, axis, member).outline)
}

/** Opens the closed group that ends at a gap from the line that stands there now, unless that belongs to a group itself. */
export function renewSummary(context: ActionContext, sheet: Sheet, axis: Axis, gap: number): void {
  const isAfter = (axis === 'row' ? sheet.settings.summaryBelow : sheet.settings.summaryRight) !== false
  const summary = isAfter ? gap : gap - 1
  // A line with an outline level is left alone, because it is a member of a group and not the
  // plain summary that is looked for here.
  if (summary < 0 || lineAt(context, sheet, axis, summary).outline) return
  changeLines(context, sheet, axis, summary, summary, () => ({ collapsed: true }))
}

function showLevel(context: ActionContext, reference: string, axis: Axis, level: number): number {
  const sheet = context.edit(reference)
  const isAfter = (axis === 'row' ? sheet.settings.summaryBelow : sheet.settings.summaryRight) !== false
  const length = lengthOf(sheet, axis)
  // One place more than the length, because the summary of a group that ends at the last formatted
  // line stands right behind it.
  const levels = Array.from({ length: length + 1 }, (_, index) => lineAt(context, sheet, axis, index).outline ?? 0)
  let count = 0
  for (let index = 0; index <= length; index++) {
    const inner = levels[isAfter ? index - 1 : index + 1] ?? 0
    // A summary is closed if the group beside it is hidden at this level. With levels 1, 2, 2, 1,
    // 0, summaries after and level 2, indexes 1 and 2 are hidden and index 3 is collapsed, while
    // index 4 stays open because its group has only level 1.
    const collapsed = inner > levels[index]! && inner >= level
    const hidden = levels[index]! >= level
    const line = lineAt(context, sheet, axis, index)
    // Lines outside any group that neither have nor need the mark are skipped, so those hidden by
    // hand stay hidden.
    if (!levels[index] && !line.collapsed && !collapsed) continue
    changeLines(context, sheet, axis, index, index, () => ({ hidden, collapsed }))
    count++
  }
  return count
}

function clearOutline(context: ActionContext, reference: string, axis: Axis): number {
  const sheet = context.edit(reference)
  let count = 0
  for (let index = 0; index < lengthOf(sheet, axis); index++) {
    const { outline, collapsed, hidden } = lineAt(context, sheet, axis, index)
    if (!outline && !collapsed) continue
    // Only lines that were in a group are shown again. A summary outside a group loses its mark
    // but keeps its own visibility.
    changeLines(context, sheet, axis, index, index, () => ({
      outline: undefined,
      collapsed: false,
      hidden: outline ? false : hidden,
    }))
    count++
  }
  return count
}
