/** The order in which the cells of a dithered pattern are set, by row and column. */
const ORDER = [
  [0, 32, 8, 40, 2, 34, 10, 42],
  [48, 16, 56, 24, 50, 18, 58, 26],
  [12, 44, 4, 36, 14, 46, 6, 38],
  [60, 28, 52, 20, 62, 30, 54, 22],
  [3, 35, 11, 43, 1, 33, 9, 41],
  [51, 19, 59, 27, 49, 17, 57, 25],
  [15, 47, 7, 39, 13, 45, 5, 37],
  [63, 31, 55, 23, 61, 29, 53, 21],
]

/** Whether a cell of a pattern of 8 × 8 cells is set, when `percent` of them are. */
export const isDithered = (row: number, column: number, percent: number): boolean =>
  ORDER[row]![column]! < 0.64 * percent
