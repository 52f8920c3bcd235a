import type {
  ChartRecord,
  DrawingRecord,
  ObjectAnchor,
  PivotColumn,
  PivotTableRecord,
  PivotValueField,
  SlicerRecord,
} from '../sheet-objects'
import type { SolverModel } from '../workbook-state'
import { address, cellValue, range, sheet } from './cells'
import { define } from './definition'
import { anyOf, type Field, flag, hiddenFromAi, list, map, members, number, record, scalar, text } from './fields'

const chart = text('Chart ID.')
const chartFields =
  'name, type (column, bar, line, pie, doughnut or scatter), seriesIn, firstRowAsHeaders, firstColumnAsCategories, ' +
  'title, categoryAxisTitle, valueAxisTitle, anchor, legend, showDataLabels, stacked, smooth, style'

export const chartActions = [
  define(
    'chart.create',
    'Create chart',
    'Draw the values of a range as a chart.',
    { sheet, range },
    { options: record<Partial<ChartRecord>>(`Settings: ${chartFields}.`) },
  ),
  define('chart.update', 'Edit chart', 'Change a chart.', {
    sheet,
    chart,
    patch: record<Partial<ChartRecord>>(`Fields to change: ${chartFields}, sourceRange, series.`),
  }),
  define('chart.delete', 'Delete chart', 'Delete a chart.', { sheet, chart }),
] as const

const anchor = record<ObjectAnchor>(
  'Place: zero-based row and column of the top-left cell; width and height in pixels.',
)
const drawing = text('Drawing ID.')
const pictureData = text('The picture as a data URL, or a reference to its bytes.')

export const drawingActions = [
  define(
    'drawing.image.add',
    'Add picture',
    'Put a picture on a worksheet.',
    { sheet, data: pictureData },
    {
      options: members(
        'Settings of the picture.',
        {},
        {
          name: text('Name of the picture.'),
          contentType: text('Media type such as image/png.'),
          altText: text('Description for people who can’t see the picture.'),
          anchor,
          style: record<NonNullable<DrawingRecord['style']>>('Look: opacity, rotation, outline, shadow.'),
        },
      ),
    },
  ),
  define(
    'drawing.shape.add',
    'Add shape',
    'Put a shape on a worksheet.',
    { sheet },
    { options: record<Partial<DrawingRecord>>('Settings: shapeType, text, name, altText, anchor, style.') },
  ),
  define('drawing.update', 'Edit drawing', 'Change a picture or shape.', {
    sheet,
    drawing,
    patch: record<Partial<DrawingRecord>>('Fields to change: name, altText, anchor, style, shapeType, text.', {
      data: pictureData,
    }),
  }),
  define('drawing.delete', 'Delete drawing', 'Delete a picture or shape.', { sheet, drawing }),
  define('drawing.group', 'Group drawings', 'Make drawings move and resize together.', {
    sheet,
    drawings: list('Drawing IDs.', text('Drawing ID.'), { minItems: 2 }),
  }),
  define('drawing.ungroup', 'Ungroup drawings', 'Separate grouped drawings.', { sheet, group: text('Group ID.') }),
] as const

const pivotTable = text('PivotTable ID.')
const pivotColumn = anyOf<PivotColumn>(
  'Header of a source column, or its zero-based position.',
  { type: 'string' } as Field<PivotColumn>,
  { type: 'number' } as Field<PivotColumn>,
)
type PivotFieldInput = PivotColumn | { readonly sourceColumn: PivotColumn }
/** Fields of a new pivot table. Rows and columns may be named by their headers alone. */
export type PivotInput = Partial<Omit<PivotTableRecord, 'id' | 'rowFields' | 'columnFields' | 'valueFields'>> & {
  readonly rowFields?: readonly PivotFieldInput[]
  readonly columnFields?: readonly PivotFieldInput[]
  readonly valueFields?: readonly (PivotColumn | PivotValueField)[]
}
const pivotFields =
  'name, rowFields, columnFields, valueFields (sourceColumn, aggregation, showValuesAs), layout, ' +
  'showRowGrandTotals, showColumnGrandTotals'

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
    { options: record<PivotInput>(`Settings: ${pivotFields}.`) },
  ),
  define('pivot.update', 'Edit PivotTable', 'Change a PivotTable and build it anew.', {
    pivotTable,
    patch: record<PivotInput>(`Fields to change: ${pivotFields}, source, destination.`),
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
    { options: record<Partial<ChartRecord>>('Settings: type, title.') },
  ),
  define(
    'slicer.create',
    'Create slicer',
    'Add buttons that filter a PivotTable by one column.',
    { pivotTable, sourceColumn: pivotColumn },
    { options: record<Partial<SlicerRecord>>('Settings: title, columns, anchor.') },
  ),
  define('slicer.update', 'Edit slicer', 'Choose the items that a slicer lets through.', {
    slicer: text('Slicer ID.'),
    patch: record<Partial<SlicerRecord>>('Fields to change: selectedItems, title, columns, anchor.'),
  }),
] as const

const scenario = text('Scenario ID or name.')
const inputValues = list('Values to try, numbers or texts.', scalar)
/** What an earlier search found, so that it isn't repeated. */
const solution = hiddenFromAi(map('Values found for the changing cells, by address.', cellValue))

export const analysisActions = [
  define(
    'whatIf.goalSeek',
    'Seek goal',
    'Find the value of one cell for which a formula gives the wanted result.',
    {
      options: members('The search.', {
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
    values: map('Values by address.', cellValue),
  }),
  define('whatIf.scenario.apply', 'Apply scenario', 'Write the values of a scenario into their cells.', {
    sheet,
    scenario,
  }),
  define('whatIf.scenario.delete', 'Delete scenario', 'Delete a scenario.', { sheet, scenario }),
  define('whatIf.dataTable.create', 'Create data table', 'Calculate a formula for one or two series of values.', {
    options: members(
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
    model: record<Omit<SolverModel, 'id'> & { readonly id?: string }>(
      'The model: id, sheet, name, objectiveCell, objective, changingCells, constraints.',
    ),
  }),
  define(
    'solver.solve',
    'Solve model',
    'Find the values of the changing cells that serve the objective best.',
    { model: text('Model ID.') },
    { solution },
  ),
] as const
