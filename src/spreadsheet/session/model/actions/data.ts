/*
 * Declares the actions on filters, tables, defined names and comments, with the same define calls
 * as the cell actions and the sheet, range and address fields taken from there. Each group is a
 * tuple of its own, and the constants before it hold the fields that its actions share. Filters
 * are found by sheet and range, whereas tables and comments are found by an ID, which is why the
 * sheet is optional for most of their actions.
 */
import { choice, flag, internal, record, text, whole } from '@/schema'
import { TOTALS_FUNCTIONS, type TotalsFunction } from '../table-totals'
import { address, range, sheet } from './cells'
import { define } from './definition'
import { filterCriteria } from './records'

/**
 * Counted from the left edge of the filter: for a filter on C1:F20, 0 is column C and 3 is column
 * F. The total of a table has a column field of its own, which counts from the table instead.
 */
const column = whole('Zero-based column offset in the filtered range.', { minimum: 0 })
const table = text('Table ID or name.')
/**
 * Creating and updating share this, so an empty name fits neither.
 */
const tableName = text('Name of the table.', { minLength: 1 })
/**
 * The names stand only in the description; the schema takes other text as well.
 */
const styleName = text(
  'Table style: TableStyleLight1 to TableStyleLight21, TableStyleMedium1 to TableStyleMedium28 or TableStyleDark1 to TableStyleDark11.',
)
const headerRow = flag('Whether the table has a header row.')
/**
 * Used for updating alone. table.create describes its own flag, because there a totals row may be
 * added below the range.
 */
const totalsRow = flag('Whether the table has a totals row.')

/**
 * Passed under the name range, and optional: it is needed to tell filters apart when a sheet has
 * more than one.
 */
const filteredRange = text('Range of one of several filters.')

/**
 * Clearing and removing differ in what stays. filter.clear shows the rows again but keeps the
 * filter, for one column or, without column, for all; filter.remove takes the filter itself away.
 */
export const filterActions = [
  define(
    'filter.apply',
    'Filter range',
    'Turn the filter of a range on, or set the criteria of one of its columns.',
    {
      sheet,
      range,
      column,
      criteria: filterCriteria,
    },
    { hasHeader: flag('Whether the first row is a header; true by default.') },
  ),
  define(
    'filter.clear',
    'Clear filter',
    'Show all rows of a column’s filter, or of all columns.',
    { sheet },
    { column, range: filteredRange },
  ),
  define(
    'filter.remove',
    'Remove filter',
    'Remove the sheet’s filters, or one of them, and show its rows.',
    { sheet },
    { range: filteredRange },
  ),
] as const

/**
 * The choices for a total come from the keys of TOTALS_FUNCTIONS, so a function added there is
 * offered here without a change. Only 'none' is written out, as it stands for an empty cell.
 */
export const tableActions = [
  define(
    'table.create',
    'Create table',
    'Make a range a table.',
    { sheet, range },
    {
      options: record(
        'Settings of the table.',
        {},
        {
          name: tableName,
          headerRow,
          totalsRow: flag(
            'Whether the table has a totals row. It is added below, unless the last row sums up already.',
          ),
          style: styleName,
        },
      ),
    },
  ),
  define(
    'table.update',
    'Edit table',
    'Rename or resize a table, or switch its header and totals rows.',
    {
      table,
      patch: record(
        'Settings to change.',
        {},
        {
          name: tableName,
          range,
          headerRow,
          totalsRow,
          filterButtons: flag('Whether the headings have buttons for filters.'),
          total: record('What the totals row says of one column.', {
            column: whole('Zero-based column offset in the table.', { minimum: 0 }),
            function: choice('"none" empties the cell.', [
              'none',
              ...(Object.keys(TOTALS_FUNCTIONS) as TotalsFunction[]),
            ]),
          }),
        },
      ),
    },
    { sheet },
  ),
  define(
    'table.style.set',
    'Set table style',
    'Change the look of a table.',
    { table },
    {
      sheet,
      name: styleName,
      showRowStripes: flag('Banded rows.'),
      showColumnStripes: flag('Banded columns.'),
      showFirstColumn: flag('Emphasised first column.'),
      showLastColumn: flag('Emphasised last column.'),
    },
  ),
  define('table.delete', 'Delete table', 'Turn a table into plain cells.', { table }, { sheet }),
] as const

const definedName = text('The name.', { minLength: 1 })
/**
 * The same name can exist for the workbook and for a single sheet, so deleting needs the scope
 * that the name was defined with.
 */
const scopeSheetId = text('ID of the worksheet that alone knows the name; without it the whole workbook does.')

/**
 * Renaming goes through name.define: with previousName Rate and name TaxRate, formulas that used
 * Rate follow. Without previousName, the name is defined or redefined.
 */
export const nameActions = [
  define(
    'name.define',
    'Define name',
    'Define a name for a range, value or formula, or redefine it.',
    { name: definedName, formula: text('What the name stands for, such as =Sheet1!$A$1:$A$9.') },
    {
      scopeSheetId,
      previousName: text('The name that it had until now: formulas take the new one.'),
      // Whose cells are meant where the formula names no sheet; the active one, unless told otherwise.
      seenOn: internal(text()),
    },
  ),
  define('name.delete', 'Delete name', 'Delete a defined name.', { name: definedName }, { scopeSheetId }),
] as const

/**
 * Text, unlike the commentId of comment.add, which is a whole number. Its upper limit is 2 to the
 * power of 48, less 1, which a JavaScript number still holds exactly.
 */
const comment = text('Comment ID.')
const commentText = text('Text of the comment.')

/**
 * comment.add serves both cases: without parentId it starts a thread, with it the text becomes a
 * reply. The author needs an ID, but the name may be left out.
 */
export const commentActions = [
  define(
    'comment.add',
    'Add comment',
    'Start a comment thread at a cell, or reply to one.',
    {
      sheet,
      address,
      text: commentText,
      author: record('Who writes.', { id: text('Author ID.') }, { name: text('Author name.') }),
    },
    {
      parentId: text('Comment that is replied to.'),
      commentId: whole('Optional allocated native comment integer (1..281474976710655); required for collaboration.', {
        minimum: 1,
        maximum: 281474976710655,
      }),
    },
  ),
  define('comment.update', 'Edit comment', 'Change the text of a comment.', { comment, text: commentText }, { sheet }),
  define(
    'comment.resolve',
    'Resolve comment',
    'Mark a comment thread as done, or open it again.',
    { comment, resolved: flag('Whether the thread is done.') },
    { sheet },
  ),
  define(
    'comment.delete',
    'Delete comment',
    'Delete a comment; with a first comment go its replies.',
    { comment },
    { sheet },
  ),
] as const
