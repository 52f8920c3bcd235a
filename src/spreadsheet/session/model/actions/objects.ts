/*
 * Declares, as plain data, the actions that create, change and delete charts, drawings,
 * PivotTables, slicers, scenarios and solver models; nothing here carries them out. A define call
 * takes the dotted name, the title, the description, then the arguments an action needs and after
 * them those that may be left out. The settings come from records.ts, so the create and update
 * actions of one object describe them alike. The lists are exported as const, which keeps them
 * tuples in which the type of every single action stays known to importing code.
 */
import { type Field, flag, internal, list, map, number, record, text } from '@/schema'
import { address, sheet } from './cells'
import { define } from './definition'
import {
  chartFields,
  type DrawingFields,
  drawingFields,
  newChartFields,
  pivotColumn,
  pivotFields,
  scalar,
  slicerFields,
  solverModel,
} from './records'

/**
 * Update and delete share this field. chart.create has no such argument, and an ID reaches it only
 * as an internal member of its options.
 */
const chart = text('Chart ID.')
/**
 * chart.create takes the range as an argument, so its options are newChartFields, where
 * sourceRange is internal. chart.update has no range argument and uses chartFields instead: a
 * chart grows from A1:D9 to A1:D12 through the patch { sourceRange: "A1:D12" }.
 */
export const chartActions = [
  define(
    'chart.create',
    'Create chart',
    'Draw the values of a range as a chart.',
    {
      sheet,
      range: text(
        'A1-style range, also of another worksheet, such as Costs!A1:D9; also several, such as A1:A9,D1:D9, with the same rows or columns.',
      ),
    },
    {
      options: newChartFields,
      keepFree: internal(text('Cell that stays in sight when the chart finds its own place.')),
      copyOf: internal(
        record('The chart whose copy it is, also of a kind that has no editor. The settings are all others of it.', {
          id: text(),
          type: text(),
        }),
      ),
    },
  ),
  define('chart.update', 'Edit chart', 'Change a chart.', {
    sheet,
    chart,
    patch: chartFields,
  }),
  define('chart.delete', 'Delete chart', 'Delete a chart.', { sheet, chart }),
] as const

const drawing = text('Drawing ID.')
/**
 * Needed when a picture is added but optional in the patch of drawing.update, so a patch can carry
 * new settings without sending the picture again.
 */
const pictureData = text('The picture as a data URL, or a reference to its bytes.')

/**
 * DrawingFields leaves data out, which is why the update patch adds it in both the schema and the
 * cast. The casts replace the inferred types, so a member of drawingFields that departs from
 * DrawingRecord may go unreported here; change both together. Grouping takes at least two IDs.
 */
export const drawingActions = [
  define(
    'drawing.image.add',
    'Add picture',
    'Put a picture on a worksheet.',
    { sheet, data: pictureData },
    {
      options: record('Settings of the picture.', {}, drawingFields) as Field<DrawingFields>,
    },
  ),
  define(
    'drawing.shape.add',
    'Add shape',
    'Put a shape on a worksheet.',
    { sheet },
    { options: record('Settings of the shape.', {}, drawingFields) as Field<DrawingFields> },
  ),
  define('drawing.update', 'Edit drawing', 'Change a picture or shape.', {
    sheet,
    drawing,
    patch: record('Fields to change.', {}, { ...drawingFields, data: pictureData }) as Field<
      DrawingFields & { readonly data?: string }
    >,
  }),
  define('drawing.delete', 'Delete drawing', 'Delete a picture or shape.', { sheet, drawing }),
  define('drawing.group', 'Group drawings', 'Make drawings move and resize together.', {
    sheet,
    drawings: list('Drawing IDs.', text('Drawing ID.'), { minItems: 2 }),
  }),
  define('drawing.ungroup', 'Ungroup drawings', 'Separate grouped drawings.', { sheet, group: text('Group ID.') }),
] as const

const pivotTable = text('PivotTable ID.')
/**
 * Source and destination each name their worksheet, so a PivotTable can stand on another sheet
 * than its data. Later actions find it by its ID alone and take no sheet. slicer.create receives
 * the table and the column as arguments, which is why slicerFields holds both as internal only.
 */
export const pivotActions = [
  define(
    'pivot.create',
    'Create PivotTable',
    'Summarise the rows of a range.',
    {
      sourceSheet: text('Worksheet ID of the source cells.'),
      sourceRange: text('A1-style range of the source cells, headers first.'),
      destinationSheet: text('Worksheet ID of the PivotTable.'),
      destinationAddress: text('Top-left cell of the PivotTable.'),
    },
    { options: pivotFields },
  ),
  define('pivot.update', 'Edit PivotTable', 'Change a PivotTable and build it anew.', {
    pivotTable,
    patch: pivotFields,
  }),
  define(
    'pivot.delete',
    'Delete PivotTable',
    'Delete a PivotTable.',
    { pivotTable },
    { clearOutput: flag('Whether its cells are cleared too.') },
  ),
  define('pivot.refresh', 'Refresh PivotTable', 'Read the source of a PivotTable anew.', { pivotTable }),
  define(
    'pivot.chart.create',
    'Create PivotChart',
    'Draw a PivotTable as a chart.',
    { pivotTable },
    { options: newChartFields },
  ),
  define(
    'slicer.create',
    'Create slicer',
    'Add buttons that filter a PivotTable by one column.',
    { pivotTable, sourceColumn: pivotColumn },
    { options: slicerFields },
  ),
  define('slicer.update', 'Edit slicer', 'Choose the items that a slicer lets through.', {
    slicer: text('Slicer ID.'),
    patch: slicerFields,
  }),
] as const

/**
 * scenario.create takes just a name, so accepting names here lets a caller apply or delete a
 * scenario without first asking for its ID.
 */
const scenario = text('Scenario ID or name.')
const inputValues = list('Values to try, numbers or texts.', scalar)
/** What an earlier search found, so that it isn't repeated. */
const solution = internal(map('Values found for the changing cells, by address.', scalar))

/**
 * Solving takes two steps: solver.model.set saves a model, and solver.solve refers to it by ID.
 * For whatIf.dataTable.create the row pair and the column pair are optional, since a table may
 * vary one input or two; a single series down the first column gives columnInputCell and
 * columnValues and omits the row members.
 */
export const analysisActions = [
  define(
    'whatIf.goalSeek',
    'Seek goal',
    'Find the value of one cell for which a formula gives the wanted result.',
    {
      options: record('The search.', {
        sheet,
        setCell: text('Address of the formula.'),
        targetValue: number('Wanted result.'),
        changingCell: text('Address of the cell to change.'),
      }),
    },
    { solution },
  ),
  define('whatIf.scenario.create', 'Save scenario', 'Save values of cells under a name.', {
    sheet,
    name: text('Name of the scenario.', { minLength: 1 }),
    values: map('Values by address.', scalar),
  }),
  define('whatIf.scenario.apply', 'Apply scenario', 'Write the values of a scenario into their cells.', {
    sheet,
    scenario,
  }),
  define('whatIf.scenario.delete', 'Delete scenario', 'Delete a scenario.', { sheet, scenario }),
  define('whatIf.dataTable.create', 'Create data table', 'Calculate a formula for one or two series of values.', {
    options: record(
      'The table.',
      { sheet, formulaCell: address, destination: text('Top-left cell of the table.') },
      {
        rowInputCell: text('Cell that takes the values of the first row.'),
        rowValues: inputValues,
        columnInputCell: text('Cell that takes the values of the first column.'),
        columnValues: inputValues,
      },
    ),
  }),
  define('solver.model.set', 'Save solver model', 'Save a model for the solver.', {
    model: solverModel,
  }),
  define(
    'solver.solve',
    'Solve model',
    'Find the values of the changing cells that serve the objective best.',
    { model: text('Model ID.') },
    { solution },
  ),
] as const
