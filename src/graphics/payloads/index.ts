export * from './payload'
export {
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  serializeOfficeDrawingPayload,
  serializeOfficeImagesPayload,
  serializeOfficeTablePayload,
} from './read-payload'
export { officeTableToHtml } from './table-html'
export { parseTabSeparatedText, tabSeparatedField } from './tab-separated'
export {
  cssStyleAttribute,
  readClipboardHtmlToken,
  safeCssColor,
  wrapClipboardHtml,
  wrapClipboardHtmlWithToken,
} from './clipboard-html'
