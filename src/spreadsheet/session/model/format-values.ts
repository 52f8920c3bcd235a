/** Values that workbooks know by name. Lines, patterns and icon sets stand as older files number them, from 1 or 0. */
export const LINE_STYLES = [
  'thin',
  'medium',
  'dashed',
  'dotted',
  'thick',
  'double',
  'hair',
  'mediumDashed',
  'dashDot',
  'mediumDashDot',
  'dashDotDot',
  'mediumDashDotDot',
  'slantDashDot',
] as const

export const FILL_PATTERNS = [
  'solid',
  'mediumGray',
  'darkGray',
  'lightGray',
  'darkHorizontal',
  'darkVertical',
  'darkDown',
  'darkUp',
  'darkGrid',
  'darkTrellis',
  'lightHorizontal',
  'lightVertical',
  'lightDown',
  'lightUp',
  'lightGrid',
  'lightTrellis',
  'gray125',
  'gray0625',
] as const

export const ICON_SETS = [
  '3Arrows',
  '3ArrowsGray',
  '3Flags',
  '3TrafficLights1',
  '3TrafficLights2',
  '3Signs',
  '3Symbols',
  '3Symbols2',
  '4Arrows',
  '4ArrowsGray',
  '4RedToBlack',
  '4Rating',
  '4TrafficLights',
  '5Arrows',
  '5ArrowsGray',
  '5Rating',
  '5Quarters',
] as const

/** Files keep these in an extension. */
export const NEWER_ICON_SETS = ['3Stars', '3Triangles', '5Boxes'] as const

/** How conditions and validations compare, in the order in which they are offered and old files number them. */
export const COMPARISON_OPERATORS = [
  'between',
  'notBetween',
  'equal',
  'notEqual',
  'greaterThan',
  'lessThan',
  'greaterThanOrEqual',
  'lessThanOrEqual',
] as const

export const FILTER_OPERATORS = [
  'equal',
  'notEqual',
  'greaterThan',
  'greaterThanOrEqual',
  'lessThan',
  'lessThanOrEqual',
  'contains',
  'notContains',
  'beginsWith',
  'endsWith',
] as const

export const PIVOT_AGGREGATIONS = [
  'sum',
  'count',
  'countNumbers',
  'average',
  'min',
  'max',
  'product',
  'standardDeviation',
  'standardDeviationPopulation',
  'variance',
  'variancePopulation',
] as const
