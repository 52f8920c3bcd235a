/*
 * Describes the values that actions accept as schema fields, with their patterns, bounds and
 * choices, and ties most of them to the model's types through recordOf. Small fields are built
 * first and reused in larger ones: colours go into lines, lines into borders, borders into styles,
 * and styles into cells and conditional rules. These are constants evaluated from top to bottom,
 * so a field must stand above those that use it. A record lists its needed members first and its
 * optional ones second. Members wrapped in internal are for the editor itself and not for other
 * callers.
 */
import type { RenderChart } from '@/graphics/charts'
import { CHART_KINDS } from '@/graphics/charts'
import { type DrawingmlCustomGeometry, presetShapeNames } from '@/graphics/shapes'
import {
  anyOf,
  choice,
  type Field,
  flag,
  internal,
  list,
  map,
  number,
  record,
  recordOf,
  type SchemaRecord,
  text,
  whole,
} from '@/schema'
import type { LocaleSettings } from '@/text/numbers'
import type { CellHyperlink, CellRecord, CellValue, TextRun } from '../cell'
import type {
  CellBorder,
  CellBorders,
  CellFont,
  CellStyle,
  ColorSource,
  FillGradient,
  FillPattern,
} from '../cell-style'
import {
  FILL_PATTERNS,
  COMPARISON_OPERATORS,
  FILTER_OPERATORS,
  ICON_SETS,
  LINE_STYLES,
  NEWER_ICON_SETS,
  PIVOT_AGGREGATIONS,
} from '../format-values'
import type {
  ChartErrorBars,
  ChartRecord,
  ChartSeries,
  ChartTrendline,
  ConditionalFormat,
  DataValidation,
  DrawingRecord,
  DrawingStyle,
  FilterCondition,
  FilterCriteria,
  ForeignCriterion,
  ObjectAnchor,
  PivotColumn,
  PivotFieldSettings,
  PivotGroup,
  PivotPageField,
  PivotTableRecord,
  PivotValueField,
  ScalePoint,
  SlicerRecord,
} from '../sheet-objects'
import {
  type CalculationSettings,
  type HeaderFooter,
  type PageMargins,
  type PageSetup,
  type PrintOptions,
  type SolverConstraint,
  type SolverModel,
  THEME_COLOR_NAMES,
  type ThemeColorName,
  type WorkbookTheme,
} from '../workbook-state'

/** The records that actions carry, with every member that their types have. */

/** Where callers hold a name of the format as a plain text. */
const named = (description: string, values: readonly string[]): Field<string> => choice(description, values)

/** A record that only the editor hands over as it had it. */
const kept = <T>(): Field<T> => internal({ type: 'object' })

/**
 * Takes exactly six hexadecimal digits in either case: "#1D4ED8" passes, while "#FFF" and "red"
 * don't. The check stays in force where the description is empty. The title says in words what the
 * pattern demands.
 */
export const color = (description: string): Field<string> => ({
  ...text(description, { pattern: '^#[\\da-fA-F]{6}$' }),
  title: 'a colour such as "#1D4ED8"',
})
/**
 * One field for all places where a colour's origin travels beside its plain #RRGGBB value. The
 * schema only says that it is an object, so its members aren't described to callers.
 */
const source = kept<ColorSource>()

/**
 * The text "5" and the number 5 are both admitted, as different values. Null has no field function
 * of its own and is written as a choice with null as its single value.
 */
export const scalar: Field<CellValue> = anyOf(
  'Text, number, boolean or null.',
  text(),
  number(),
  flag(),
  choice('', [null]),
)

/**
 * recordOf is called twice because TypeScript can't take one type argument explicitly and infer
 * the others in the same call. With no needed members, { bold: true } is a complete font.
 * Underline mixes booleans with names, so code that reads it can't treat it as a mere flag.
 */
const font = recordOf<CellFont>()(
  'Letters.',
  {},
  {
    family: text('Font.'),
    size: number('Points.', { minimum: 1, maximum: 409 }),
    color: color('Colour as #RRGGBB.'),
    colorSource: source,
    bold: flag(),
    italic: flag(),
    strike: flag(),
    underline: choice('', [true, false, 'double', 'singleAccounting', 'doubleAccounting']),
    verticalAlign: choice('', ['superscript', 'subscript']),
    outline: flag(),
    shadow: flag(),
    scheme: internal(choice('', ['major', 'minor'])),
  },
)

/**
 * "none" is added in front of the format's own line names. The const assertion keeps the names as
 * literal types for importers, although named hands them on as plain strings.
 */
export const lineStyles = ['none', ...LINE_STYLES] as const

/**
 * Kept as loose members so that the diagonal can spread them next to up and down. By the
 * description a border without a style is removed, so a caller who only wants another colour has
 * to send the style along with it.
 */
const line = {
  style: named('Line; without one the border is removed.', lineStyles),
  color: color('Colour as #RRGGBB.'),
  colorSource: source,
}
const border = recordOf<CellBorder>()('', {}, line)
const borders = recordOf<CellBorders>()(
  'Lines at the edges.',
  {},
  {
    top: border,
    bottom: border,
    left: border,
    right: border,
    diagonal: record('', {}, { ...line, up: flag(), down: flag() }),
  },
)

/**
 * Adds "none" in the same way as lineStyles; plain strings are enough here, since named asks for
 * no literal types.
 */
const PATTERNS = ['none', ...FILL_PATTERNS]

const fillPattern = recordOf<FillPattern>()(
  '',
  { type: named('', PATTERNS) },
  { foreground: color(''), background: color(''), foregroundSource: source, backgroundSource: source },
)
/**
 * A fraction, not a percentage: half is 0.5, and 50 is refused. Gradient positions and opacities
 * use it.
 */
const share = (description = '') => number(description, { minimum: 0, maximum: 1 })
/**
 * Two stops are the least that make a gradient. In the spreadsheet format degree belongs to the
 * linear type, and the four sides place the centre of the path type; all five are optional here,
 * whichever type is chosen.
 */
const fillGradient = recordOf<FillGradient>()(
  '',
  {
    type: choice('', ['linear', 'path']),
    stops: list('', record('', { position: share(), color: color('') }, { colorSource: source }), { minItems: 2 }),
  },
  { degree: number(), left: number(), right: number(), top: number(), bottom: number() },
)

/**
 * In textRotation the range runs to 180 because the file format writes downward turns as 90 plus
 * the degrees, so 135 there means 45 degrees down. 255 lies outside the range and needs a member
 * of its own, while 200 matches neither and is refused. No member is needed, so a caller sends
 * just the fields that change.
 */
export const style = recordOf<CellStyle>()(
  'Cell style fields; fields left out keep their values.',
  {},
  {
    numberFormat: text('Format code, such as "0.00%" or "General".'),
    horizontalAlignment: choice('', [
      'general',
      'left',
      'center',
      'right',
      'fill',
      'justify',
      'centerContinuous',
      'distributed',
    ]),
    verticalAlignment: choice('', ['top', 'center', 'bottom', 'justify', 'distributed']),
    indent: whole('', { minimum: 0, maximum: 250 }),
    textRotation: anyOf(
      'Degrees from -90 to 90; 255 stacks the letters.',
      whole('', { minimum: -90, maximum: 180 }),
      choice('', [255]),
    ),
    wrapText: flag(),
    shrinkToFit: flag(),
    quotePrefix: internal(flag()),
    readingOrder: choice('', ['leftToRight', 'rightToLeft']),
    font,
    fill: color('Fill colour as #RRGGBB.'),
    fillSource: source,
    fillPattern,
    fillGradient,
    borders,
    protection: record('', {}, { locked: flag(), hidden: flag() }),
    namedStyle: internal(text()),
  },
)

/**
 * A link within the workbook gives location alone, such as Sheet1!A1, without a target.
 */
export const hyperlink = recordOf<CellHyperlink>()(
  'Link of the cell.',
  {},
  {
    target: text('Address outside the workbook.'),
    location: text('Place in the workbook, such as Sheet1!A1.'),
    tooltip: text(),
    display: text(),
  },
)

/**
 * The text is needed even when only the font matters, whereas a run without a font is complete.
 */
export const textRun = recordOf<TextRun>()('Text and font of one run.', { text: text() }, { font })

/** What an action may write into a cell: null removes a format, link or note, an absent one stays. */
export interface CellInput extends Omit<CellRecord, 'style' | 'hyperlink' | 'note'> {
  /**
   * Omit takes these three out of CellRecord before they are declared again, since an interface
   * may narrow an inherited member but can't widen it with null.
   */
  readonly style?: CellStyle | null
  readonly hyperlink?: CellHyperlink | null
  readonly note?: string | null
}

/**
 * Stands for removal in the style, hyperlink and note of a cell. It differs in meaning from the
 * null within scalar, which is a cell value like others.
 */
const none = choice('', [null])

/**
 * { value: 5, style: null } writes 5, removes the format and leaves link and note as they are. The
 * internal members carry what the editor already knows about a formula, such as its cached value
 * and its range, so other callers give just the formula text.
 */
export const cell = recordOf<CellInput>()(
  'Cell content: value, or formula (beginning with =), and optionally style, hyperlink and note. Days are formulas such as =DATE(2026,5,4), or day numbers with a date format.',
  {},
  {
    value: scalar,
    formula: text(),
    cachedValue: internal(scalar),
    formulaType: internal(choice('', ['array', 'shared', 'dataTable', 'spill'])),
    formulaRange: internal(text()),
    sharedFormulaIndex: internal(number()),
    dynamicArray: internal(flag()),
    style: anyOf('', style, none),
    richText: list('', textRun),
    hyperlink: anyOf('', hyperlink, none),
    note: anyOf('', text(), none),
    anchors: internal(map('', text())),
  },
)

/**
 * Validation and conditional rules share this list of comparisons, so a change to
 * COMPARISON_OPERATORS reaches both.
 */
const operator = choice('Comparison.', COMPARISON_OPERATORS)

/**
 * A rule holds neither its ID nor its cells; whatever carries it has to supply them.
 */
type Validation = Omit<DataValidation, 'id' | 'ranges'>

/**
 * Spread into every kind of validation. The operator is internal here because most of the kinds
 * compare nothing; the comparing kinds list the open operator after the spread, which replaces
 * this one. In the reverse order it would be hidden for them as well.
 */
const messages = {
  showInputMessage: flag(),
  // Other programs refuse workbooks with longer ones.
  promptTitle: text('', { maxLength: 32 }),
  prompt: text('Shown beside the selected cell.', { maxLength: 255 }),
  showErrorMessage: flag(),
  errorStyle: choice('', ['stop', 'warning', 'information']),
  errorTitle: text('', { maxLength: 32 }),
  error: text('Shown when the input is refused.', { maxLength: 255 }),
  allowBlank: flag(),
  showDropDown: flag('Whether a list is offered in the cell.'),
  operator: internal(operator),
}
/**
 * The quotes of a list are part of the text, which tells typed items such as "Yes,No" from a
 * reference such as =A1:A9. Every kind but "any" needs this member.
 */
const formula1 = text('Least or only value or formula; for a list its items in quotes, such as "Yes,No", or =A1:A9.')

/**
 * The type decides which alternative applies. Whole numbers from 1 to 10 are { type: "whole",
 * operator: "between", formula1: "1", formula2: "10" }; the bounds are texts because they may also
 * be formulas.
 */
export const validation: Field<Validation> = anyOf(
  'The rule.',
  record('Allows everything.', { type: choice('', ['any']) }, messages),
  record('', { type: choice('', ['list', 'custom']), formula1 }, messages),
  record(
    '',
    { type: choice('', ['whole', 'decimal', 'date', 'time', 'textLength']), formula1 },
    { ...messages, operator, formula2: text('Greatest value, with "between" and "notBetween".') },
  ),
)

/**
 * The value is optional since types such as "min" and "autoMax" find their point from the data,
 * whereas a percentile needs one, as in { type: "percentile", value: 50 }.
 */
const scalePoint = recordOf<ScalePoint>()(
  '',
  { type: named('', ['num', 'percent', 'max', 'min', 'formula', 'percentile', 'autoMin', 'autoMax']) },
  { value: anyOf('', text(), number()), gte: flag(), color: color('') },
)

/**
 * Priority is left out along with ID and ranges, so a rule doesn't say where it stands among the
 * others.
 */
type Rule = Omit<ConditionalFormat, 'id' | 'ranges' | 'priority'>

/**
 * Spread by rule into every kind, so a member added here becomes available to all of them.
 */
const ruleLook = {
  style,
  stopIfTrue: flag(),
  // A rule that is there already, for other cells.
  formulas: internal(list('', text())),
  x14: internal(flag()),
}
/**
 * Takes several types at once where kinds share the same members; the empty defaults let a kind
 * such as duplicateValues be given by its type alone. Optional members come after ruleLook and
 * would replace one of the same name. The return type is the general SchemaRecord, so the members
 * of a single kind are no longer known to the compiler.
 */
const rule = <const Types extends readonly string[]>(types: Types, required = {}, optional = {}): SchemaRecord =>
  record('', { type: choice('', types), ...required }, { ...ruleLook, ...optional })

/**
 * The cast at the end is needed because rule returns a general record. It also means that the
 * compiler doesn't compare these members with ConditionalFormat, so a change to that type must be
 * carried over by hand. For the lowest tenth of the values a caller sends { type: "top10", rank:
 * 10, percent: true, bottom: true }. Colour scales take two or three stops, icon sets three to
 * five thresholds.
 */
export const conditionalRule = anyOf(
  'The rule, and the style of the cells that it holds for.',
  rule(['cellIs'], { operator, formula1: text() }, { formula2: text('With "between" and "notBetween".') }),
  rule(['expression'], { formula: text('True for the cells that are formatted.') }),
  rule(['containsText', 'notContainsText', 'beginsWith', 'endsWith'], { text: text() }),
  rule(['top10'], {}, { rank: whole('', { minimum: 1, maximum: 1000 }), percent: flag(), bottom: flag() }),
  rule(['aboveAverage'], {}, { below: flag(), equalAverage: flag(), stdDev: whole('', { minimum: 0, maximum: 3 }) }),
  rule(['timePeriod'], {
    period: choice('', [
      'today',
      'yesterday',
      'tomorrow',
      'last7Days',
      'thisMonth',
      'lastMonth',
      'nextMonth',
      'thisWeek',
      'lastWeek',
      'nextWeek',
    ]),
  }),
  rule([
    'uniqueValues',
    'duplicateValues',
    'containsBlanks',
    'notContainsBlanks',
    'containsErrors',
    'notContainsErrors',
  ]),
  rule(['colorScale'], { stops: { ...list('', scalePoint, { minItems: 2, maxItems: 3 }) } }),
  rule(
    ['dataBar'],
    {},
    {
      color: color(''),
      negativeColor: color(''),
      min: scalePoint,
      max: scalePoint,
      showValue: flag(),
      barLook: internal(map('', text())),
    },
  ),
  rule(
    ['iconSet'],
    {
      name: choice('', [...ICON_SETS, ...NEWER_ICON_SETS]),
      thresholds: list('', scalePoint, { minItems: 3, maxItems: 5 }),
    },
    { reverse: flag(), showValue: flag() },
  ),
) as Field<Rule>

/**
 * The colour fields are generated from THEME_COLOR_NAMES, so a name added there is accepted here
 * without further change. Object.fromEntries forgets the single keys in its type, which the casts
 * put back. Each colour is optional, so one can be changed alone.
 */
export const theme = recordOf<Partial<WorkbookTheme>>()(
  'The theme.',
  {},
  {
    name: text(),
    majorFont: text('Font of headings.'),
    minorFont: text('Font of the body.'),
    colors: record(
      '',
      {},
      Object.fromEntries(THEME_COLOR_NAMES.map((name) => [name, color('')])) as Record<ThemeColorName, Field<string>>,
    ) as Field<WorkbookTheme['colors']>,
    fontScheme: kept(),
  },
)

/**
 * Both members are needed; a comparison with nothing states null, which scalar admits, instead of
 * leaving the value out.
 */
const condition = recordOf<FilterCondition>()(
  '',
  {
    operator: choice('', FILTER_OPERATORS),
    value: scalar,
  },
  {},
)

/**
 * The members are optional one by one, and the description tells which belong together. A span
 * such as 10 to 20 takes two conditions with the conjunction "and". In the colour pattern the
 * group makes both anchors hold for both alternatives; without it "#12345678" would pass, as its
 * first seven characters satisfy the first one.
 */
export const filterCriteria = recordOf<FilterCriteria>()(
  'Empty, or one of: values with includeBlanks; conditions with conjunction; top; color.',
  {},
  {
    values: list('Values that stay.', scalar),
    includeBlanks: flag(),
    conditions: list('', condition, { minItems: 1, maxItems: 2 }),
    conjunction: choice('', ['and', 'or']),
    top: record(
      '',
      { count: number('', { minimum: 1 }) },
      { percent: flag(), direction: choice('', ['top', 'bottom']) },
    ),
    color: record('', {
      target: choice('', ['fill', 'font']),
      value: { ...text('#RRGGBB, or "none".', { pattern: '^(?:#[\\da-fA-F]{6}|none)$' }), title: 'a colour or "none"' },
    }),
    foreign: kept<ForeignCriterion>(),
  },
)

/**
 * At least one pixel, so an object can't be given a width or height of zero.
 */
const size = number('Pixels.', { minimum: 1 })
/**
 * Positions count from 0, unlike A1 addresses: cell C5 is row 4, column 2. The limits are the last
 * indexes of a sheet with 1,048,576 rows and 16,384 columns. The offsets have no bounds.
 */
const place = {
  row: whole('Row of the top-left cell, from 0.', { minimum: 0, maximum: 1_048_575 }),
  column: whole('Column of the top-left cell, from 0.', { minimum: 0, maximum: 16_383 }),
  offsetX: number(),
  offsetY: number(),
  width: size,
  height: size,
}
/**
 * Charts, drawings and slicers share it. { width: 400 } is valid by itself, so code that reads an
 * anchor from an action must be ready for missing members.
 */
export const anchor = record('Place and size; what is left out stays or is chosen.', {}, place) as Field<ObjectAnchor>

/**
 * The order concerns the polynomial type and the period the moving average. Both are optional
 * because the other types use neither.
 */
const trendline = recordOf<ChartTrendline>()(
  '',
  { type: choice('', ['linear', 'exponential', 'logarithmic', 'polynomial', 'power', 'movingAverage']) },
  {
    order: whole('', { minimum: 2, maximum: 6 }),
    period: whole('', { minimum: 2 }),
    displayEquation: flag(),
    displayRSquared: flag(),
  },
)
/**
 * The value is optional because the standard error is calculated from the data. It can't be
 * negative; the side of the bar is given by direction.
 */
const errorBars = recordOf<ChartErrorBars>()(
  '',
  { type: choice('', ['fixedValue', 'percentage', 'standardDeviation', 'standardError']) },
  { value: number('', { minimum: 0 }), direction: choice('', ['both', 'plus', 'minus']) },
)
/**
 * A series needs its ID and the source of its values, and the rest refines it. Sources are texts,
 * not the values themselves. pointColors is a map, so a single point can be coloured without
 * listing those before it.
 */
const series = recordOf<ChartSeries>()(
  '',
  { id: text(), valuesSource: text() },
  {
    name: text(),
    nameSource: text(),
    categoriesSource: text(),
    xValuesSource: text(),
    bubbleSizesSource: text(),
    color: color(''),
    pointColors: map('By position.', color('')),
    axis: choice('', ['primary', 'secondary']),
    trendline,
    errorBars,
  },
)

/**
 * flatMap filters and maps in one pass: a kind without settings yields an empty list and
 * disappears. "combo" is added by hand. A copy of a chart whose kind is missing here names it
 * through copyOf in chart.create, where the type is a plain text.
 */
export const chartType = named('Kind of chart.', [
  ...CHART_KINDS.flatMap(({ settings, name }) => (settings ? [name] : [])),
  'combo',
])

/**
 * All members are optional, so the same record serves as a patch and, through newChartFields, as
 * the options of a new chart. Nested records have needs of their own: moving the legend takes {
 * visible: true, position: "top" }, since visible can't be left out.
 */
export const chartFields = recordOf<Partial<ChartRecord>>()(
  'Settings.',
  {},
  {
    id: internal(text()),
    name: text(),
    type: chartType,
    sourceRange: text('A1-style range.'),
    seriesIn: choice('', ['columns', 'rows']),
    firstRowAsHeaders: flag(),
    firstColumnAsCategories: flag(),
    title: text(),
    categoryAxisTitle: text(),
    valueAxisTitle: text(),
    legend: record('', { visible: flag() }, { position: choice('', ['left', 'right', 'topRight', 'top', 'bottom']) }),
    showDataLabels: flag(),
    stacked: flag(),
    smooth: flag(),
    style: record(
      '',
      {},
      { background: color(''), plotBackground: color(''), textColor: color(''), palette: list('', color('')) },
    ),
    anchor,
    layer: internal(whole()),
    pivotTable: internal(text()),
    series: list('', series),
    look: kept<RenderChart>(),
  },
)

/** The same for a new chart: the range that it draws is no setting but an argument of its own. */
export const newChartFields: typeof chartFields = {
  ...chartFields,
  properties: { ...chartFields.properties, sourceRange: internal(text()) },
}

/**
 * Colours of the shadow and of gradient stops are plain texts and so aren't held to #RRGGBB,
 * unlike the fill, line and text colours. Opacities run from 0 to 1, whereas line width and font
 * size are in points.
 */
const drawingStyle = recordOf<DrawingStyle>()(
  'Look.',
  {},
  {
    opacity: share('From 0, invisible, to 1.'),
    rotation: number('Degrees.'),
    crop: internal(record('', {}, { left: number(), top: number(), right: number(), bottom: number() })),
    flipH: internal(flag()),
    flipV: internal(flag()),
    shadow: record('', { offsetX: number(), offsetY: number(), blur: number(), color: text() }),
    fillEnabled: flag(),
    fill: color(''),
    fillGradient: record(
      '',
      { stops: list('', record('', { position: share(), color: text() }), { minItems: 2 }) },
      { type: choice('', ['linear', 'path']), degree: number() },
    ),
    lineEnabled: flag(),
    lineColor: color(''),
    lineOpacity: share(),
    lineWidth: number('Points.', { minimum: 0, maximum: 1584 }),
    lineCap: named('', ['flat', 'round', 'square']),
    lineJoin: named('', ['miter', 'round', 'bevel']),
    lineDash: choice('', ['dot', 'dash', 'dashDot']),
    startArrow: internal(text()),
    endArrow: internal(text()),
    textColor: color(''),
    fontSize: number('Points.', { minimum: 1, maximum: 4000 }),
    fontFamily: text(),
    bold: flag(),
    textAlign: choice('', ['left', 'center', 'right']),
    verticalAlign: choice('', ['top', 'middle', 'bottom']),
  },
)

/**
 * Offered ahead of the preset names. A name that occurs in both lists appears once, because
 * shapeType passes them through a Set.
 */
const OWN_SHAPES = ['rectangle', 'roundedRectangle', 'ellipse', 'line', 'arrow', 'connector']
/**
 * A plain object and not a record, since the drawing actions wrap it under different descriptions
 * and drawing.update adds data to it. Pictures and shapes share it, so shapeType and contentType
 * are accepted for either.
 */
export const drawingFields = {
  name: text(),
  altText: text('Description for people who can’t see it.'),
  anchor,
  style: drawingStyle,
  // Copies of what files hold know the format's other names, too.
  shapeType: anyOf('Outline.', named('', [...new Set([...OWN_SHAPES, ...presetShapeNames])]), internal(text())),
  text: text('Text inside.'),
  contentType: text('Media type such as image/png.'),
  layer: internal(whole()),
  groupId: internal(text()),
  hidden: internal(flag()),
  customGeometry: kept<DrawingmlCustomGeometry>(),
}
/**
 * The type of a drawing follows from the action that adds it, and data is an argument or patch
 * member of its own, so neither is a setting.
 */
export type DrawingFields = Partial<Omit<DrawingRecord, 'id' | 'type' | 'data'>>

/**
 * The kind of value decides: the text "2" is a header, the number 2 the third column. Position 0
 * is the first column, so code must test for a missing column and not for a falsy one.
 */
export const pivotColumn: Field<PivotColumn> = anyOf(
  'Header of a source column, or its zero-based position.',
  text(),
  number(),
)
/**
 * The record form says the same as the bare column, so readers have to accept both and bring them
 * to one shape.
 */
type PivotFieldInput = PivotColumn | { readonly sourceColumn: PivotColumn }
/** Fields of a new pivot table. Rows and columns may be named by their headers alone. */
export type PivotInput = Partial<Omit<PivotTableRecord, 'id' | 'rowFields' | 'columnFields' | 'valueFields'>> & {
  readonly rowFields?: readonly PivotFieldInput[]
  readonly columnFields?: readonly PivotFieldInput[]
  /**
   * A bare column leaves the aggregation open, while the record form must name it.
   */
  readonly valueFields?: readonly (PivotColumn | PivotValueField)[]
}

/**
 * The same column may serve several values, for instance as a sum and as an average, and name then
 * tells them apart. baseField matters to views that run along a field, such as running totals and
 * ranks.
 */
const pivotValue = recordOf<PivotValueField>()(
  '',
  { sourceColumn: pivotColumn, aggregation: choice('', PIVOT_AGGREGATIONS) },
  {
    showValuesAs: choice('', [
      'normal',
      'percentOfGrandTotal',
      'percentOfRowTotal',
      'percentOfColumnTotal',
      'runningTotal',
      'rankLargest',
      'rankSmallest',
    ]),
    baseField: pivotColumn,
    name: text(),
    numberFormat: text(),
  },
)
/**
 * One list may mix the forms, as in ["Region", 2, { sourceColumn: "Year" }]. The cast gives it the
 * type that PivotInput expects.
 */
const pivotAxis = list('', anyOf('', text(), number(), record('', { sourceColumn: pivotColumn }))) as Field<
  readonly PivotFieldInput[]
>
/**
 * Which members matter depends on by: "range" goes with start, end and interval, such as 0, 100
 * and 10, while "items" goes with groups, whose items are listed by hand. The schema leaves them
 * all optional.
 */
const pivotGroup = recordOf<PivotGroup>()(
  '',
  { by: choice('', ['items', 'range', 'seconds', 'minutes', 'hours', 'days', 'months', 'quarters', 'years']) },
  {
    base: pivotColumn,
    start: number(),
    end: number(),
    interval: number(),
    groups: list('', record('', { name: scalar, items: list('', scalar) })),
  },
)
const items = list('', scalar)
/**
 * Used twice in pivotFields: for the whole table, and within fields for a single column that
 * departs from it.
 */
const layout = choice('', ['compact', 'outline', 'tabular'])

/**
 * Source and destination are members here as well as arguments of pivot.create, so a patch can
 * change them. A source may be a range on a sheet or a name, hence no member of it is needed, but
 * a destination takes both sheet and address. Entries of fields find their column by sourceColumn
 * and not by their place in the list. sortBy and valueField are whole numbers from 0, so a header
 * isn't accepted there.
 */
export const pivotFields = recordOf<PivotInput>()(
  'Settings.',
  {},
  {
    name: text(),
    source: record('', {}, { sheetId: text(), range: text(), name: text() }),
    destination: record('', { sheetId: text(), address: text() }),
    rowFields: pivotAxis,
    columnFields: pivotAxis,
    valueFields: list('', anyOf('', text(), number(), pivotValue)) as Field<readonly (PivotColumn | PivotValueField)[]>,
    pageFields: list(
      '',
      recordOf<PivotPageField>()('', { sourceColumn: pivotColumn, items }, { allowsSeveral: flag() }),
    ),
    fields: list(
      'How columns take part, where that isn’t the usual way.',
      recordOf<PivotFieldSettings>()(
        '',
        { sourceColumn: pivotColumn },
        {
          caption: text(),
          sort: choice('', ['ascending', 'descending', 'manual']),
          sortBy: whole('', { minimum: 0 }),
          items,
          shownItems: items,
          collapsedItems: items,
          captions: list('', record('', { item: scalar, caption: text() })),
          subtotals: list('', choice('', PIVOT_AGGREGATIONS)),
          subtotalsBelow: flag(),
          layout,
          repeatsLabels: flag(),
          hasBlankLines: flag(),
          numberFormat: text(),
          group: pivotGroup,
          top: record('', {
            count: number('', { minimum: 1 }),
            direction: choice('', ['top', 'bottom']),
            valueField: whole('', { minimum: 0 }),
          }),
        },
      ),
    ),
    layout,
    showRowGrandTotals: flag(),
    showColumnGrandTotals: flag(),
    captions: record('', {}, { rows: text(), columns: text(), total: text() }),
    hidesHeaders: flag(),
    style: text('Name of the style.'),
    outputRange: internal(text()),
    unsupported: internal(text()),
  },
)

/**
 * An empty selectedItems lets every item through, so it resets the slicer and doesn't hide all
 * rows. The table and the column are internal because slicer.create takes them as arguments;
 * callers of slicer.update can't move a slicer to another column.
 */
export const slicerFields = recordOf<Partial<SlicerRecord>>()(
  'Settings.',
  {},
  {
    id: internal(text()),
    name: text(),
    title: text(),
    pivotTable: internal(text()),
    otherPivotTables: internal(list('', text())),
    sourceColumn: internal(pivotColumn),
    columns: whole('', { minimum: 1 }),
    selectedItems: list('Items that stay; none for all.', scalar),
    anchor,
  },
)

/**
 * "int" and "bin" restrict the cell by themselves and need no value; the comparisons do, as in {
 * cell: "B2", operator: "<=", value: 100 }.
 */
const constraint = recordOf<SolverConstraint>()(
  '',
  { cell: text('Address.'), operator: choice('', ['<=', '>=', '=', 'int', 'bin']) },
  { value: anyOf('', number(), text()) },
)

/**
 * The ID is taken out of SolverModel and added again as optional, so a model can be sent without
 * one. The constraints must be given but may be an empty list, while a list of changing cells
 * needs at least one address. targetValue has a meaning only with the objective "value".
 */
export const solverModel = recordOf<Omit<SolverModel, 'id'> & { readonly id?: string }>()(
  'The model.',
  {
    sheet: text('Worksheet ID.'),
    objectiveCell: text('Address of the formula.'),
    objective: choice('', ['max', 'min', 'value']),
    changingCells: anyOf('Addresses of the cells that change.', text(), list('', text(), { minItems: 1 })),
    constraints: list('', constraint),
  },
  { id: text(), name: text(), targetValue: number('With the objective "value".'), nonNegative: flag() },
)

/**
 * fitToWidth 1 with fitToHeight 0 prints one page across and as many down as the rows need.
 */
export const pageSetup = recordOf<PageSetup>()(
  'Fields to change.',
  {},
  {
    orientation: choice('', ['portrait', 'landscape']),
    paperSize: whole('Code of the paper: 1 Letter, 9 A4.', { minimum: 1, maximum: 118 }),
    scale: whole('Percent.', { minimum: 10, maximum: 400 }),
    fitToWidth: whole('Pages; 0 leaves it free.', { minimum: 0, maximum: 32_767 }),
    fitToHeight: whole('Pages; 0 leaves it free.', { minimum: 0, maximum: 32_767 }),
  },
)

const inches = number('Inches.', { minimum: 0, maximum: 49 })
export const pageMargins = recordOf<PageMargins>()(
  'Fields to change.',
  {},
  { top: inches, bottom: inches, left: inches, right: inches, header: inches, footer: inches },
)

/**
 * In the example &L, &C and &R begin the left, centre and right parts, &D is the date and &P the
 * page number, so page 3 shows "Page 3" on the right. The codes count towards the 255 characters.
 */
const running = text('Text with codes, such as "&L&D&CReport&RPage &P".', { maxLength: 255 })
/**
 * In the spreadsheet format the odd texts serve all pages unless the flags say otherwise: the even
 * ones need differentOddEven and the first ones differentFirst. A caller who sets firstHeader
 * should send its flag too.
 */
export const headerFooter = recordOf<HeaderFooter>()(
  'Fields to change.',
  {},
  {
    oddHeader: running,
    oddFooter: running,
    evenHeader: running,
    evenFooter: running,
    firstHeader: running,
    firstFooter: running,
    differentOddEven: flag(),
    differentFirst: flag(),
    scaleWithDoc: flag(),
    alignWithMargins: flag(),
  },
)

export const printOptions = recordOf<PrintOptions>()(
  'Fields to change.',
  {},
  { printGridLines: flag(), printHeadings: flag(), horizontalCentered: flag(), verticalCentered: flag() },
)

/**
 * The date system changes what stored day numbers mean: 1 January 1904 is day 1462 when counting
 * begins in 1900 and day 0 when it begins in 1904.
 */
export const localeSettings = recordOf<Partial<LocaleSettings>>()(
  'Fields to change.',
  {},
  {
    locale: text('Language tag such as en-US.'),
    currency: text('ISO code such as EUR.'),
    timeZone: text(),
    dateSystem: choice('Year in which dates begin.', [1900, 1904]),
    formulaArgumentSeparator: text(),
  },
)

/**
 * maxIterations and maxChange matter only while iterate is on, where circular formulas are
 * repeated until either limit is reached.
 */
export const calculationSettings = recordOf<Partial<CalculationSettings>>()(
  'Fields to change.',
  {},
  {
    mode: choice('', ['automatic', 'automaticExceptTables', 'manual']),
    iterate: flag(),
    maxIterations: whole('', { minimum: 1, maximum: 32_767 }),
    maxChange: number('', { minimum: 0 }),
  },
)
