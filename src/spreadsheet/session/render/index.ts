export { type AxisLayout, createAxisLayout, indexAt, sizeOf, startOf, stepFrom, totalOf } from './axis-layout'
export { createAutomaticHeights } from './automatic-heights'
export { fontFamily, fontStack } from './cell-font'
export { CellPresentation, type CellView, type PresentationFrame, type RowView } from './cell-presentation'
export { iconRowStyle } from './condition-icons'
export {
  type Box,
  canvasSize,
  cellAtPoint,
  COLUMN_HEADER_HEIGHT,
  createGridGeometry,
  defaultRowPixels,
  type GridGeometry,
  keptOffset,
  layoutColumns,
  layoutRows,
  rangeBox,
  revealedOffset,
  type ViewSizes,
} from './grid-geometry'
export { charactersFor, neededWidth, textReach } from './fitted-width'
export { seenCells, withPlainFonts } from './seen-cells'
export { type Sparkline, sparklinesOf } from './sparklines'
export { forgetTextWidths, measuredFonts } from './text-measure'
