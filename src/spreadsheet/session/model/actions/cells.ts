/*
 * Declares the actions on cell contents, ranges, links, notes and input rules as data; nothing
 * here carries them out. Each call of define joins a type name and its texts to the required
 * fields and, in a last argument, the optional ones. From that come both the schema that describes
 * the action and, through ActionOf, the TypeScript type of its record. The field constants at the
 * top are shared between definitions, and the data and format actions import some of them, so a
 * changed text or limit reaches all the actions that use it.
 */
import { choice, flag, internal, list, map, record, text, whole } from '@/schema'
import { define } from './definition'
import { cell, hyperlink, textRun, validation } from './records'

/**
 * Mostly passed in shorthand, so the name of this constant is also the name of the field in the
 * action's record. Renaming it would change the records that callers have to send.
 */
export const sheet = text('Worksheet ID.')
/**
 * For actions that concern a single cell, such as its rich text, link or note. The A1 form is told
 * in the description; no limit is set on the text here.
 */
export const address = text('A1-style address of one cell.')
/**
 * One cell counts as a range too, so B2 will do where B2:B2 is meant. Most range actions require
 * it, but workbook.replace takes it among its options, to narrow the search.
 */
export const range = text('A1-style range such as A1:D20, or one cell.')
/**
 * For rules that cover several separate areas at once, as input rules and conditional formats do.
 * At least one range is needed, so an empty list doesn't fit the schema.
 */
export const ranges = list('A1-style ranges.', text('A1-style range.'), { minItems: 1 })
/**
 * Optional wherever it is used: in sorting, in removing duplicates and in replacing text.
 */
const matchCase = flag('Whether text matching distinguishes uppercase from lowercase.')
/**
 * Sorting and removing duplicates move cells between rows. With a table in A1:D9 and a range of
 * A1:B9, columns A and B would move while C and D stayed, and the records would fall apart; this
 * flag has such a range refused.
 */
const keepsRecords = internal(flag('Whether a range that holds only some columns of a table is refused.'))
/**
 * Source and target name their worksheets separately, so that range.copy and range.move can go
 * from one sheet to another. range.fill stays on one sheet and takes the plain sheet field
 * instead.
 */
const sourceSheet = text('Worksheet ID of the source cells.')
const sourceRange = text('A1-style range of the source cells.')
/**
 * Required even when the target lies on the source's own worksheet; there is no fallback to
 * sourceSheet.
 */
const targetSheet = text('Worksheet ID of the target cells.')

/**
 * The const assertion keeps a readonly tuple, in which each entry has its own type name and
 * fields. Required fields stand in the first object and optional ones in the second, and moving a
 * field between them changes what callers must send. A matrix of 2 by 2 cells fits the range A1:D4
 * four times and is repeated there, while A1:C3 is no whole multiple of it. Column offsets count
 * from the range and not from the sheet: in C1:F9, offset 1 is column D.
 */
export const cellActions = [
  define(
    'cell.set',
    'Set cell',
    'Write the value or formula of one cell. The given style is merged into the cell’s style.',
    { sheet, address, cell },
    { validateInput: flag('Whether the cell’s data validation applies, as to typed input.') },
  ),
  define(
    'cell.richText.set',
    'Set rich text',
    'Write text with character formats into one cell. Empty runs clear it.',
    {
      sheet,
      address,
      runs: list('Runs of equally formatted text.', textRun),
    },
  ),
  define(
    'range.setCells',
    'Set cells',
    'Write a matrix of cells into a range. It repeats when the range is a whole multiple of it, with the same formulas in each place: range.fill continues them.',
    {
      sheet,
      range,
      cells: list('Rows of cells.', list('Cells of one row.', cell), { minItems: 1 }),
    },
    {
      options: record(
        'How the cells are written.',
        {},
        {
          sourceStart: text('Address that the first cell was copied from.'),
          translateFormulas: flag(
            'True writes whole cells and moves relative references from sourceStart; false writes content as it is.',
          ),
        },
      ),
    },
  ),
  define(
    'range.clear',
    'Clear range',
    'Clear what the cells of a range hold.',
    {
      sheet,
      range,
      applyTo: choice('What to clear. "contents" keeps formats, notes and links.', [
        'contents',
        'all',
        'formats',
        'fill',
        'comments',
        'hyperlinks',
      ]),
    },
    { onlyShown: flag('Whether rows that a filter hides stay as they are.') },
  ),
  define(
    'range.copy',
    'Copy range',
    'Copy cells to another place, whole or only their values, formulas or formats.',
    { sourceSheet, sourceRange, targetSheet, targetRange: text('Target range, or its top-left cell.') },
    {
      mode: choice('What to copy; "all" by default.', [
        'all',
        'values',
        'formulas',
        'formats',
        'comments',
        'validation',
        'columnWidths',
      ]),
      operation: choice('Combines the copied numbers with those in the target cells.', [
        'add',
        'subtract',
        'multiply',
        'divide',
      ]),
      skipBlanks: flag('Whether empty source cells leave the target cells alone.'),
      transpose: flag('Whether rows become columns.'),
      onlyShown: flag('Whether rows that a filter hides are left out, so that the others close up.'),
    },
  ),
  define('range.move', 'Move range', 'Move cells to another place. References to them follow.', {
    sourceSheet,
    sourceRange,
    targetSheet,
    targetAddress: text('Top-left cell of the target.'),
  }),
  define(
    'range.fill',
    'Fill range',
    'Continue the source cells over the target range.',
    {
      sheet,
      sourceRange,
      targetRange: text('A1-style range to fill; it goes on from the source, in its rows or columns.'),
    },
    {
      options: record(
        'How to fill.',
        {},
        {
          mode: choice('"auto" recognises series; "copy" repeats; "series" continues numbers.', [
            'auto',
            'copy',
            'series',
          ]),
        },
      ),
    },
  ),
  define('range.insertCells', 'Insert cells', 'Insert empty cells and push the present ones aside.', {
    sheet,
    range,
    shift: choice('Where the present cells go.', ['right', 'down']),
  }),
  define('range.deleteCells', 'Delete cells', 'Delete cells and close the gap.', {
    sheet,
    range,
    shift: choice('From where cells close the gap.', ['left', 'up']),
  }),
  define(
    'range.sort',
    'Sort range',
    'Sort the rows of a range by one or more columns.',
    {
      sheet,
      range,
      keys: list(
        'Sort keys, the most important first.',
        record('One sort key.', {
          column: whole('Zero-based column offset in the range.', { minimum: 0 }),
          direction: choice('Order.', ['ascending', 'descending']),
        }),
        { minItems: 1 },
      ),
    },
    { hasHeader: flag('Whether the first row is a header that stays.'), matchCase, keepsRecords },
  ),
  define(
    'range.removeDuplicates',
    'Remove duplicates',
    'Keep the first of rows that are equal in the given columns and close the gaps.',
    {
      sheet,
      range,
      columns: list('Zero-based column offsets to compare.', whole('Column offset.', { minimum: 0 }), { minItems: 1 }),
    },
    {
      hasHeader: flag('Whether the first row is a header that stays.'),
      matchCase,
      onlyShown: flag('Whether rows that a filter hides stay, and are compared with no other.'),
      keepsRecords,
    },
  ),
  define(
    'workbook.replace',
    'Replace text',
    'Replace text in cell values and formulas.',
    { query: text('Text or regular expression to find.'), replacement: text('Text to put in its place.') },
    {
      options: record(
        'Where and how to search.',
        {},
        {
          sheet,
          range,
          searchIn: choice('Whether to search cell values, formulas, or both.', ['all', 'values', 'formulas']),
          matchCase,
          wholeCell: flag('Whether the query must match the complete cell text.'),
          useRegExp: flag('Whether the query is a regular expression.'),
          locale: internal(text('Language by whose rules numbers are written, unless the workbook names one.')),
          maxResults: whole('Most cells to change.', { minimum: 1 }),
        },
      ),
      onlyShown: flag('Whether rows that a filter hides stay as they are.'),
      found: internal(map('The only cells that may change, by the IDs of their worksheets.', list('Cells.', address))),
    },
  ),
  define(
    'hyperlink.set',
    'Set link',
    'Set the link of a cell, or remove it when no link is given.',
    { sheet, address },
    { hyperlink },
  ),
  define(
    'note.set',
    'Set note',
    'Set the note of a cell, or remove it when no note is given.',
    { sheet, address },
    { note: text('Text of the note.') },
  ),
] as const

/**
 * Setting and removing are two actions because validation is required in the first. Links and
 * notes do it otherwise: there one action serves both, and leaving out the optional value removes
 * what the cell had.
 */
export const validationActions = [
  define('dataValidation.set', 'Set data validation', 'Set the input rule of ranges in place of their present one.', {
    sheet,
    ranges,
    validation,
  }),
  define('dataValidation.remove', 'Remove data validation', 'Remove the input rules of ranges.', { sheet, ranges }),
] as const
