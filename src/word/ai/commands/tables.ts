/*
 * Describes to an AI caller which commands can change tables in a document and what arguments each
 * takes. The schema fragments at the top are constants put together once when the module loads, so
 * a fragment has to stand above the ones built from it. The calls of `write` in `tableCommands`
 * combine them into commands; nothing here touches a document. Some commands depend on names that
 * others give: a form is found by its `clientKey`, its cells by `semanticField`, and a bound table
 * by the `key` of `table.bind`. Bounds and patterns sit in the schemas, while rules that span
 * several arguments are told in descriptions.
 */
import type { CellBorder, TableBlock, TableCell, TablePosition, TableStyleOptions } from '@/word/model'
import {
  borderPreset,
  cellAlignment,
  fieldsOf,
  flag,
  hexColor,
  listOf,
  MOST_POINTS,
  name,
  names,
  number,
  oneOf,
  position,
  record,
  semanticField,
  shading,
  shared,
  tableAlignment,
  text,
  whole,
} from '../schemas'
import { columnDefinition, stepList } from '../tables/steps'
import { newId, write } from './row'

/**
 * Passed or spread as a required group, so the commands that use it cannot be called without a
 * `tableId`. `table.setModel`, `form.applyValues` and `table.view.set` name their table in other
 * ways and leave it out.
 */
const table = { tableId: name('Table.') }
/**
 * Rows outside, cells inside: `[["a", "b"], ["c", "d"]]` is two rows of two cells.
 * `form.applyValues` has a `values` of its own, an object keyed by field name, which must not be
 * swapped for this one.
 */
const values = listOf(listOf({ type: 'string' }, 'Cells.', 0), 'Texts by row and column.')

/** How a table is read as typed data. */
export const bindingFields = {
  headerRows: whole('Rows at the top that are headers.', 0, 8),
  columns: listOf(columnDefinition('Column.'), 'One for each column of the grid, in order.'),
}
/**
 * Kept apart from `bindingFields` because `table.bind` spreads those into its required arguments
 * and this into its optional ones; joined, a flat table would have to send `parents` too. Each
 * entry points from child to parent by row id, not by index: `{ rowId: "r3", parentRowId: "r1" }`
 * puts r3 below r1.
 */
export const bindingParents = {
  parents: listOf(
    record({ rowId: name('Row.'), parentRowId: name('Row that it belongs to.') }, ['rowId', 'parentRowId']),
    'Which rows stand below others.',
  ),
}

/**
 * Reason shared by the two fields that `table.column.delete` leaves out because its list of
 * indexes already says which columns go and how many.
 */
const named = 'columnIndexes names them.'
/**
 * Both coordinates are required, since half a corner names no cell. The two corners are included
 * in the merge: from row 0, column 0 to row 1, column 2 covers two rows of three columns, six
 * cells. `table.cells.merge` offers the corners and `cellIds` all as optional, so its description
 * has to tell that they are two ways of saying the same.
 */
const corner = (description: string) =>
  record({ row: whole('Row.'), column: whole('Column.') }, ['row', 'column'], description)

/**
 * Only `style` is required, so `{ style: "none" }` is a complete border, and width and colour are
 * added where they matter. The empty second object says that no field of `CellBorder` is left out.
 */
const border = record(
  fieldsOf<CellBorder>()(
    {
      style: oneOf('Line.', 'none', 'single', 'double', 'dashed', 'dotted', 'thick'),
      widthPt: number('Width in points.', 0.25, 12),
      color: hexColor('Six hexadecimal digits.'),
    },
    {},
  ),
  ['style'],
)
/**
 * The four outer sides, shared by tables and cells. The table adds `insideH` and `insideV` where
 * it uses them; a key added here would be offered for single cells as well.
 */
const sides = { top: border, right: border, bottom: border, left: border }
/**
 * The anchors matter, because a JSON Schema pattern otherwise matches anywhere in the string.
 * "200pt", "12.5px" and "50%" pass; "200" lacks a unit, "-5pt" has a sign and ".5pt" has no digit
 * before the point, so they fail.
 */
const width = text('Width, such as "200pt" or "50%".', { pattern: '^\\d+(?:\\.\\d+)?(?:pt|px|%)$' })
/**
 * Both limits are included, so 0 is a valid padding. One schema serves the single number and each
 * of the four sides in `cellPaddingPt`, which keeps their limits equal. It has no description, as
 * the field around it explains both forms.
 */
const padding = { type: 'number', minimum: 0, maximum: MOST_POINTS } as const
/**
 * Differs from `width` in two ways: a leading minus is allowed, so "-12pt" passes, and percentages
 * are not, so "50%" fails.
 */
const distance = text('Length, such as "12pt".', { pattern: '^-?\\d+(?:\\.\\d+)?(?:pt|px)$' })

/**
 * Reason for model fields that a caller cannot set because they result from other values. It
 * stands in the second object of both `tableFields` and `cellFields`.
 */
const notWritten = 'Follows from the rest.'
/**
 * What `table.format` can change about a table as a whole. `rows` is omitted from the type because
 * contents go through `table.fill`, `table.setModel` and the row commands. The first object holds
 * the offered fields, the second pairs each withheld one with the reason or with the command that
 * sets it. A `rowBandSize` of 2 makes the look alternate after every two rows. `cellPaddingPt`
 * takes 6 for all sides or an object with a number for each side.
 */
const tableFields = fieldsOf<Omit<TableBlock, 'rows'>>()(
  {
    styleId: name('Table style; context.get lists them.'),
    styleOptions: record(
      fieldsOf<TableStyleOptions>()(
        {
          headerRow: flag('The first row looks like a header.'),
          totalRow: flag('The last row looks like a sum.'),
          firstColumn: flag('The first column stands out.'),
          lastColumn: flag('The last column stands out.'),
          bandedRows: flag('Rows alternate.'),
          bandedColumns: flag('Columns alternate.'),
        },
        {},
      ),
      [],
      'Which parts of the style show; all of them at once.',
    ),
    rowBandSize: whole('Rows of one band.', 1, 1000),
    columnBandSize: whole('Columns of one band.', 1, 63),
    alignment: tableAlignment,
    width,
    autoFit: oneOf('How columns find their widths.', 'content', 'window', 'fixed'),
    borderPreset,
    borders: record(
      { ...sides, insideH: border, insideV: border },
      [],
      'Lines round the table, between rows and between columns, in the place of those that it has.',
    ),
    shading,
    cellPaddingPt: {
      anyOf: [padding, record({ top: padding, right: padding, bottom: padding, left: padding })],
      description: 'Room round the text of cells in points, one for all sides or one for each.',
    },
    position: record(
      fieldsOf<TablePosition>()(
        {
          x: distance,
          y: distance,
          xSpec: oneOf('In the place of x.', 'left', 'center', 'right', 'inside', 'outside'),
          ySpec: oneOf('In the place of y.', 'top', 'center', 'bottom', 'inside', 'outside', 'inline'),
          horizontalAnchor: oneOf('What x counts from.', 'text', 'margin', 'page'),
          verticalAnchor: oneOf('What y counts from.', 'text', 'margin', 'page'),
          leftFromText: distance,
          rightFromText: distance,
          topFromText: distance,
          bottomFromText: distance,
        },
        {},
      ),
      [],
      'Lets text run round the table.',
    ),
    overlap: flag('Other tables that text runs round may cover it.'),
    clientKey: name('A key of your own, by which form.applyValues finds the table.'),
  },
  {
    columns: 'table.column.resize sets them.',
    style: notWritten,
    generatedListEnd: notWritten,
    viewState: 'table.view.set works it out.',
    viewMetadataError: notWritten,
  },
)
/**
 * What `table.cell.format` can change; `blocks` is omitted because it is content, and widths and
 * spans belong to commands that work on the grid. `semanticField` prepares a cell for
 * `form.applyValues`: with `clientKey` "order" on the table and a cell whose field is named
 * "total", the call `{ tableKey: "order", values: { total: 12 } }` fills that cell.
 */
const cellFields = fieldsOf<Omit<TableCell, 'blocks'>>()(
  {
    borders: record(sides, [], 'Lines of the cell; the other sides have those of the table.'),
    shading,
    verticalAlign: cellAlignment,
    hideMark: flag('An empty cell is no higher than its row needs.'),
    clientKey: name('A key of your own.'),
    semanticField,
  },
  {
    width: 'table.column.resize sets it.',
    columnSpan: 'table.cells.merge and table.cell.split set it.',
    rowSpan: 'table.cells.merge and table.cell.split set it.',
    style: notWritten,
    verticalMerge: notWritten,
    pendingMerge: notWritten,
  },
)

/**
 * A position with its own wording, because a table cannot stand inside a line of text and so
 * divides the paragraph it lands in. `table.insert` and `table.setModel` use it as an optional
 * argument.
 */
const place = position('Before a paragraph at its beginning, behind it at its end; in between it is split.')

/**
 * The arguments of `write` go by position: group, type, description, required, optional, options.
 * That is why `table.column.delete` passes an empty object before its `without`. The reasons in
 * `without` satisfy the type check and go no further, since `write` reads just `batchable` from
 * the options. The description also yields the title, cut at the first colon, semicolon, opening
 * bracket or sentence end: "Merge cells: those named" gives "Merge cells". Columns count from 0,
 * so `afterColumn` -1 with `count` 2 puts the new ones at 0 and 1. `table.bind` has to precede
 * `table.view.set`, which finds the table by its key.
 */
export const tableCommands = [
  write(
    'tables',
    'table.insert',
    'Insert a table.',
    { rows: whole('Rows.', 1, 1000), columns: whole('Columns.', 1, 63) },
    {
      id: newId,
      at: place,
      before: name('Block before which it goes.'),
      values,
      headerStyleId: name('Paragraph style of the first row.'),
      firstColumnStyleId: name('Paragraph style of the first column.'),
      bodyStyleId: name('Paragraph style of the other cells.'),
    },
    {
      without: {
        clientKey: 'table.setModel takes keys.',
        rowKeys: 'table.setModel takes keys.',
        columnKeys: 'table.setModel takes keys.',
        spans: 'table.setModel takes spans.',
        trailingParagraph: 'The document keeps tables apart.',
      },
    },
  ),
  write(
    'tables',
    'table.setModel',
    'Write a whole table: in the place of another, or as a new one. Taking the place of another is never marked as a tracked change: table.fill and the commands for rows and columns are.',
    { model: shared('table', 'The table.') },
    { target: name('Table that it replaces.'), at: place },
  ),
  write(
    'tables',
    'form.applyValues',
    'Fill the cells of a form by the names of their values. This is never marked as a tracked change.',
    {
      tableKey: name('The clientKey of the table.'),
      values: {
        type: 'object',
        additionalProperties: { type: ['string', 'number', 'boolean', 'null'] },
        description: 'Values by the names that cells have as semanticField.',
      },
    },
  ),
  write('tables', 'table.delete', 'Delete a table.', table),
  write(
    'tables',
    'table.fill',
    'Fill a table with texts, all cells of each row.',
    { ...table, values },
    {
      mode: oneOf('Whether rows are replaced or added.', 'replace', 'append'),
      headerRows: whole('Rows at the top that stay.'),
      keepStyles: flag('Keeps how the cells look.'),
    },
    {
      without: {
        id: 'tableId names the table.',
        columns: 'Columns are inserted and deleted by their own commands.',
        spans: 'table.cells.merge merges.',
      },
    },
  ),
  write(
    'tables',
    'table.row.insert',
    'Insert rows.',
    table,
    {
      afterRowId: name('Row above.'),
      beforeRowId: name('Row below.'),
      count: whole('How many.', 1, 1000),
      values,
      inheritFromRowId: name('Row whose looks they take.'),
    },
    { without: { mergeCells: 'table.cells.merge does it.' } },
  ),
  write('tables', 'table.row.delete', 'Delete rows.', { ...table, rowIds: names('Rows.') }),
  write('tables', 'table.row.resize', 'Change the height of a row.', {
    ...table,
    rowId: name('Row.'),
    heightPt: number('Least height in points.', 0, 1584),
  }),
  write(
    'tables',
    'table.column.insert',
    'Insert columns.',
    table,
    {
      afterColumn: whole('Column on the left, from 0; -1 for the beginning.', -1),
      count: whole('How many.', 1, 63),
      values,
    },
    { without: { columnIndex: 'afterColumn says where.' } },
  ),
  write(
    'tables',
    'table.column.delete',
    'Delete columns.',
    {
      ...table,
      columnIndexes: listOf({ type: 'integer', minimum: 0 }, 'Columns from 0.'),
    },
    {},
    { without: { afterColumn: named, count: named, values: 'Nothing is written.' } },
  ),
  write('tables', 'table.column.resize', 'Change the width of a column.', {
    ...table,
    columnIndex: whole('Column from 0.'),
    widthPt: number('Width in points.', 1, 1584),
  }),
  write('tables', 'table.cells.merge', 'Merge cells: those named, or all from one corner to the other.', table, {
    cellIds: names('Cells that form a rectangle.'),
    from: corner('First row and column, counted from 0.'),
    to: corner('Last row and column.'),
  }),
  write(
    'tables',
    'table.cell.split',
    'Split a cell.',
    { ...table, cellId: name('Cell.') },
    { columns: whole('Parts.', 2, 63) },
  ),
  write('tables', 'table.repair', 'Fill in the cells that short rows of a table lack.', table),
  write('tables', 'table.reconcileGrid', 'Make cells as wide as the columns that they cover.', table, {
    borders: flag('Draws all lines of the grid.'),
  }),
  write('tables', 'table.format', 'Format a table.', {
    ...table,
    format: record(
      { ...tableFields, repeatHeaderRow: flag('Repeats the first row on each page.') },
      [],
      'Only what is named changes.',
    ),
  }),
  write('tables', 'table.cell.format', 'Format cells.', {
    ...table,
    cellIds: names('Cells.'),
    format: record(cellFields, [], 'Only what is named changes.'),
  }),
  write(
    'tables',
    'table.bind',
    'Bind a table to typed data under a key, so that plans can filter, sort or calculate with it.',
    { ...table, key: name('Key.'), ...bindingFields },
    { ...bindingParents, rebind: flag('Replaces the binding that it has.') },
    { batchable: false },
  ),
  write(
    'tables',
    'table.view.set',
    'Give a bound table a plan. Plans always begin with the table as it was bound.',
    { key: name('Key of the table.'), steps: stepList },
    {
      sources: listOf(
        {
          anyOf: [
            record(
              {
                name: name('Name by which steps call it.'),
                tableId: name('Another bound table.'),
                expectedHash: name('Its hash, as table.inspect gives it.'),
              },
              ['name', 'tableId', 'expectedHash'],
            ),
            record(
              {
                name: name('Name by which steps call it.'),
                handle: name('Handle ← table.source.capture.'),
                datasetHash: name('Its datasetHash.'),
              },
              ['name', 'handle', 'datasetHash'],
            ),
          ],
        },
        'Other data that steps join or append; those of the plan before stay without it.',
        0,
      ),
      expectedHash: name('Hash of the table, to be sure that nobody has changed it.'),
    },
    { batchable: false },
  ),
]
