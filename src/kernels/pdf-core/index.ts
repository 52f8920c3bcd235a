export { type ArrangedPages, arrangePages } from './arrange-pages'
export { hexOf } from './bytes'
export {
  apply,
  combine,
  type ContentOperation,
  identity,
  invert,
  type Matrix,
  matrixOf,
  movedBox,
  openStates,
  readContent,
} from './content'
export { treeEntries } from './destinations'
export { PdfFile, type DecodedStream } from './file'
export { deflate } from './filters'
export { drawingNames, glyphDrawings, readFont, type ReadFont, type ShownGlyph } from './fonts'
export { imagePixels } from './image-colors'
export { checkJbig2Sizes, imageSamples, type ImageSamples } from './images'
export { joinRevisions } from './join-revisions'
export { leaveStructure } from './left-structure'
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
export { pageContent } from './page-content'
export { type Box, type NormalizedRect, PageGeometry, pageEntry, type PdfPage, readBox, readPages } from './pages'
export { noteChange } from './note-change'
export { addPicture, type EmbeddedPicture, uprightMatrix } from './picture'
export { assertAllowed, isAllowed } from './permissions'
export { dropSignatures } from './signatures'
export { dateString, isoDate, textOf, textString } from './strings'
export { knownCharacters } from './unicode-map'
export { usedResources } from './used-resources'
export { reachableObjects, writeRevision, writeValue, writeWhole } from './writer'
