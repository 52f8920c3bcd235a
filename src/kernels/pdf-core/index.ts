export { hexOf } from './bytes'
export { PdfFile, type DecodedStream } from './file'
export { deflate } from './filters'
export { isBlank, PdfKeyword, PdfLexer } from './lexer'
export {
  dictOf,
  isDict,
  isList,
  isName,
  latin1,
  latin1Bytes,
  PdfDict,
  PdfName,
  PdfRef,
  PdfStream,
  PdfString,
  type PdfValue,
} from './objects'
export { type Box, type NormalizedRect, PageGeometry, pageEntry, type PdfPage, readBox, readPages } from './pages'
export { dateString, isoDate, textOf, textString } from './strings'
export { reachableObjects, writeRevision, writeValue, writeWhole } from './writer'
