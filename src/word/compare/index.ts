export { type CombinedDocument, combineDocuments } from './combine-documents'
export { buildRedlineDocument, type RedlineDocument } from './redline-document'
export type { ComparisonOptions, ComparisonScope } from './scope'
export { alignZones, textSimilarity, type ZoneAlignment, type ZonePosition, type ZoneSpan } from './align-zones'
export { type DescribedDiff, describeDifferences } from './described-differences'
export { type CompareDiff, diffDocuments, type DocumentDiff, type TextStretch } from './document-diff'
export {
  applyMergeResolution,
  detectMergeConflicts,
  type MergeChoice,
  type MergeConflict,
  type ThreeWayMerge,
} from './three-way-merge'
