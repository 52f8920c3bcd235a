export {
  contentTypeOverridePartName,
  isOpcPartName,
  normalizePackagePartPath,
  opcPartKey,
  opcPartKeyLenient,
  partNameExtension,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveCanonicalRelationshipTarget,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
  sourcePartPathForRelationshipPartIgnoringCase,
} from './package/part-paths'
export {
  assertValidXml10String,
  decodeXmlEntities,
  escapeXml10Attribute,
  escapeXml10Text,
  isValidXml10String,
  isXml10CodePoint,
} from './xml/characters'
export {
  decodeSourceXmlPart,
  decodeXmlBytes,
  detectXmlEncoding,
  encodeXmlTextLike,
  type XmlEncoding,
  type XmlEncodingDetection,
} from './xml/encoding'
export { createSourceFingerprint, type SourceFingerprint } from './xml/fingerprint'
export { type XmlScannerOptions, type XmlTokenKind, XmlScanner } from './xml/scanner'
export {
  CONTENT_TYPES_NAMESPACE_URI,
  expandedNameOf,
  MARKUP_COMPATIBILITY_NAMESPACE_URI,
  matchesXmlName,
  parseSourceXmlRanges,
  RELATIONSHIPS_NAMESPACE_URI,
  resolveNamespacePrefix,
  type SourceXmlAttribute,
  type SourceXmlElement,
  type XmlExpandedName,
  type XmlName,
} from './source/elements'
