export { type FillPattern, vsdxFillPattern } from './fill-pattern'
export { type PageCanvasOptions, type PageRectangle, renderVsdxPageCanvas } from './page-canvas'
export {
  exportVsdxPageImage,
  type PageImageOptions,
  type PageSvgOptions,
  renderVsdxPageSvg,
  resolveVsdxPageImageExportPage,
  vsdxPageImageExportSize,
} from './page-image'
export { DATA_LETTERS, dataGraphicParts } from './data-graphic'
export { type TextBounds, vsdxTextBounds } from './text-bounds'
export { hiddenVsdxWords, vsdxElementAt, type VsdxHit, vsdxMemberWithText, vsdxOutlinePoint } from './hit'
export { drawnSource } from './pictures'
export { PagePainter, type PaintPlace } from './page-painter'
export { vsdxPaintBounds } from './paint-bounds'
