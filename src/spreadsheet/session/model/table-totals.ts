/** What the totals row of a table can say of a column, by the names that files use, with the number for SUBTOTAL. */
export const TOTALS_FUNCTIONS = {
  sum: 109,
  average: 101,
  count: 103,
  countNums: 102,
  max: 104,
  min: 105,
  stdDev: 107,
  var: 110,
} as const
export type TotalsFunction = keyof typeof TOTALS_FUNCTIONS
