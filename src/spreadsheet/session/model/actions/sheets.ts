/*
 * Declares what can be done to worksheets, rows and columns as data: nothing here changes a
 * workbook. Each `define` call takes an action type, a title, a description, the required fields
 * and, where there are any, the optional ones. The three lists go to `table.ts`, which builds the
 * action types, the schemas and the write descriptors from them. Fields that several actions use
 * are constants, so a change to one reaches each action that lists it.
 */
import { choice, type Field, flag, internal, number, record, text, whole } from '@/schema'
import type { DefinedName, WorksheetState } from '../workbook-state'
import { sheet } from './cells'
import { define } from './definition'
import { color } from './records'

/**
 * The maximum is 2^32 - 1, the largest unsigned 32-bit integer, and 0 is outside the range. Both
 * `sheet.add` and `sheet.duplicate` take it as an optional field, so the schema alone does not
 * enforce what the description requires for collaboration.
 */
const sheetId = whole(
  'Optional allocated native sheet integer (1..4294967295); required for collaboration sheet creation.',
  { minimum: 1, maximum: 4294967295 },
)
/**
 * 31 characters is the longest sheet name that Excel takes.
 */
const name = text('Name of the sheet.', { minLength: 1, maxLength: 31 })

/** A copy of a sheet as it was made, for co-authors whose sheet holds something else by now, or is gone. */
export interface CopiedSheet {
  /**
   * The whole state of the copy, whereas `sheet` in the actions below is only a string that names
   * a worksheet.
   */
  readonly sheet: WorksheetState
  /** Those that the copy alone knows. */
  readonly names: readonly DefinedName[]
  /** The charts of the sheet, by the ids of their copies. */
  readonly charts: Readonly<Record<string, string>>
}

/**
 * Lists no properties, so the shape `CopiedSheet` is known to the compiler but not spelled out in
 * the field. It is wrapped in `internal` where `sheet.duplicate` uses it.
 */
const copied: Field<CopiedSheet> = { type: 'object', description: 'The copy, to be put behind the sheet.' }

/**
 * Leaving out an optional field has a meaning of its own: without `color` the tab loses its
 * colour. The position in `sheet.reorder` has no maximum, because a fixed schema cannot know how
 * many sheets a workbook has. Frozen panes need both numbers, so freezing two rows alone takes
 * `rows: 2, columns: 0`; their maxima are one less than the size of a full sheet, which leaves at
 * least one row and column to scroll. `as const` keeps each definition's own type for the unions
 * in `table.ts`.
 */
export const sheetActions = [
  define('sheet.add', 'Add sheet', 'Add an empty worksheet after the last one.', {}, { sheetId }),
  define('sheet.delete', 'Delete sheet', 'Delete a worksheet.', { sheet }),
  define(
    'sheet.duplicate',
    'Duplicate sheet',
    'Copy a worksheet and put the copy after it.',
    { sheet },
    { sheetId, copied: internal(copied) },
  ),
  define('sheet.rename', 'Rename sheet', 'Rename a worksheet.', { sheet, name }),
  define('sheet.reorder', 'Move sheet', 'Move a worksheet to another place among the tabs.', {
    sheet,
    index: whole('Zero-based position among the sheets.', { minimum: 0 }),
  }),
  define(
    'sheet.activate',
    'Activate sheet',
    'Choose the worksheet at which the file opens. What people see at the moment stays.',
    { sheet },
  ),
  define('sheet.visibility.set', 'Hide or show sheet', 'Hide a worksheet, or show it again.', {
    sheet,
    visibility: choice('Whether the tab is shown.', ['visible', 'hidden', 'veryHidden']),
  }),
  define('sheet.freezePanes.set', 'Freeze panes', 'Keep the first rows and columns in view; 0 and 0 unfreeze.', {
    sheet,
    rows: whole('Number of frozen rows.', { minimum: 0, maximum: 1_048_575 }),
    columns: whole('Number of frozen columns.', { minimum: 0, maximum: 16_383 }),
  }),
  define(
    'sheet.tabColor.set',
    'Set tab colour',
    'Colour a worksheet’s tab, or remove the colour when none is given.',
    { sheet },
    { color: color('Colour as #RRGGBB.') },
  ),
  define('sheet.view.set', 'Set sheet view', 'Show or hide grid lines and headings.', {
    sheet,
    view: record(
      'What to show.',
      {},
      { showGridLines: flag('Grid lines.'), showRowColHeaders: flag('Row and column headings.') },
    ),
  }),
] as const

/**
 * Shared by rows and columns, hence no maximum: the two have different limits.
 */
const index = whole('Zero-based index of the first row or column.', { minimum: 0 })
/**
 * Together with `index` it names the block from `index` to `index + count - 1`: 4 and 3 mean the
 * indexes 4, 5 and 6. No field checks that the sum stays inside the sheet.
 */
const count = whole('How many rows or columns.', { minimum: 1 })
/**
 * Counted in the order after the move, not before it: two rows moved from 0 to destination 3 end
 * up at 3 and 4.
 */
const destination = whole('Zero-based index at which the moved block starts afterwards.', { minimum: 0 })
/**
 * Required, since one action does both: false shows the lines again.
 */
const hidden = flag('Whether to hide them.')
/**
 * States the wanted result rather than a toggle, so the sender need not know whether the group is
 * open.
 */
const collapsed = flag('Whether the group is closed.')
/**
 * Excel nests groups at most seven deep; with the ungrouped lines as the first level that makes
 * eight.
 */
const level = whole('Outline level to show, 1 to 8.', { minimum: 1, maximum: 8 })
/**
 * Stands in for `index` in the collapse actions, which take no `count`: one line is enough to
 * point at a group.
 */
const groupIndex = whole('Zero-based index of the group’s summary, or of its first member.', { minimum: 0 })

/**
 * A height of 0 is a value within the range and not a reset; only a missing `size` resets. 409
 * points is Excel's greatest row height.
 */
export const rowActions = [
  define('row.insert', 'Insert rows', 'Insert empty rows before an index.', { sheet, index, count }),
  define('row.delete', 'Delete rows', 'Delete rows.', { sheet, index, count }),
  define('row.move', 'Move rows', 'Move rows to another place.', { sheet, index, count, destination }),
  define('row.visibility.set', 'Hide or show rows', 'Hide rows, or show them again.', { sheet, index, count, hidden }),
  define(
    'row.height.set',
    'Set row height',
    'Set the height of rows in points, or reset it when no size is given.',
    { sheet, index, count },
    {
      size: number(
        'Row height in typographic points, from 0 to 409 inclusive. Omit size to reset to the default height.',
        { minimum: 0, maximum: 409 },
      ),
    },
  ),
  define('row.autofit', 'Fit row height', 'Fit the height of rows to their content.', { sheet, index, count }),
  define('row.outline.group', 'Group rows', 'Put rows one outline level deeper.', { sheet, index, count }),
  define('row.outline.ungroup', 'Ungroup rows', 'Take rows one outline level back.', { sheet, index, count }),
  define('row.outline.collapse', 'Close or open row group', 'Close or open an outline group of rows.', {
    sheet,
    index: groupIndex,
    collapsed,
  }),
  define('row.outline.showLevel', 'Show row level', 'Show the rows of the outline levels above the given one.', {
    sheet,
    level,
  }),
  define('row.outline.clear', 'Clear row outline', 'Remove all outline groups of rows.', { sheet }),
] as const

/**
 * Mirrors `rowActions` with the same shared fields, so an action added to one list usually needs
 * its twin in the other. Sizes differ: widths count characters up to 255, heights count points up
 * to 409.
 */
export const columnActions = [
  define('column.insert', 'Insert columns', 'Insert empty columns before an index.', { sheet, index, count }),
  define('column.delete', 'Delete columns', 'Delete columns.', { sheet, index, count }),
  define('column.move', 'Move columns', 'Move columns to another place.', { sheet, index, count, destination }),
  define('column.visibility.set', 'Hide or show columns', 'Hide columns, or show them again.', {
    sheet,
    index,
    count,
    hidden,
  }),
  define(
    'column.width.set',
    'Set column width',
    'Set the width of columns in characters, or reset it when no size is given.',
    { sheet, index, count },
    {
      size: number(
        'Column width in Excel character units, from 0 to 255 inclusive (not pixels). Omit size to reset to the default width.',
        { minimum: 0, maximum: 255 },
      ),
    },
  ),
  define('column.autofit', 'Fit column width', 'Fit the width of columns to their content.', { sheet, index, count }),
  define('column.outline.group', 'Group columns', 'Put columns one outline level deeper.', { sheet, index, count }),
  define('column.outline.ungroup', 'Ungroup columns', 'Take columns one outline level back.', { sheet, index, count }),
  define('column.outline.collapse', 'Close or open column group', 'Close or open an outline group of columns.', {
    sheet,
    index: groupIndex,
    collapsed,
  }),
  define(
    'column.outline.showLevel',
    'Show column level',
    'Show the columns of the outline levels above the given one.',
    {
      sheet,
      level,
    },
  ),
  define('column.outline.clear', 'Clear column outline', 'Remove all outline groups of columns.', { sheet }),
] as const
