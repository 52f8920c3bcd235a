export {
  bookmarkOffsets,
  bookmarkRangeNames,
  bookmarkTexts,
  collectBookmarkTargets,
  type BookmarkDependency,
  type BookmarkListing,
  collapseSpace,
  rangeMarkerOf,
  REFERENCE_FIELD_TYPES,
  walkDocumentBookmarks,
} from './bookmark'
export { boxedCaptionHost, boxedCaptionsOf, captionBoxOf, withBoxedCaptions } from './boxed-captions'
export { captionParts, type CaptionParts, type OffsetRange } from './caption'
export { type CutLines, cutLinesOf, withLinesBack } from './cut-lines'
export { type FieldResult, FieldResults, numberAlone } from './field-results'
export { linkAt, type LinkHere } from './link'
export * from './note-numbers'
export * from './reference-code'
export * from './reference-target'
export {
  type CellIndexes,
  cellIndexesOf,
  holdsFormulas,
  namesBookmarks,
  withMovedFormulas,
  withSameReferences,
} from './table-formulas'
