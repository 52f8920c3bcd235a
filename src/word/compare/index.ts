export { buildRedlineDocument, type RedlineDocument } from './redline-document'
export type { ComparisonOptions, ComparisonScope } from './scope'
export { alignZones, type ZoneAlignment, type ZonePosition, type ZoneSpan } from './align-zones'
