export * from './payload'
export { portableLink } from './portable-link'
export {
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  serializeOfficeDrawingPayload,
  serializeOfficeImagesPayload,
  serializeOfficeTablePayload,
} from './read-payload'
export { drawingOfImages, drawingOfTable, drawingWithin, stackedParts } from './as-drawing'
export { cellDirections, cellItems, cellLines, sharedEmphasis } from './cell-lines'
export { asSeenFromLeft } from './column-order'
export { wayOntoPage } from './way-onto-page'
export { linesHtml, officeTableToHtml } from './table-html'
export { parseTabSeparatedText, tabSeparatedField } from './tab-separated'
export {
  COPY_TOKEN,
  type CopiedParagraph,
  cssStyleAttribute,
  LIST_FACT,
  type ListNumerals,
  readClipboardHtmlToken,
  safeCssColor,
  withLists,
  wrapClipboardHtml,
  wrapClipboardHtmlWithToken,
} from './clipboard-html'
