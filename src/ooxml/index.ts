export { codePageDecoder, windows1252TextDecoder } from './compound/code-pages'
export { ConvertError, type ConvertErrorCode } from './compound/convert-error'
export { isCompoundFile } from './compound/format'
export { type CompoundFileEntry, CompoundFileReader } from './compound/reader'
export {
  decompressVbaContainer,
  type OfficeVbaModule,
  type OfficeVbaProject,
  OfficeVbaProjectError,
  readOfficeVbaProject,
} from './compound/vba-project'
export { type CompoundFileContent, writeCompoundFile } from './compound/writer'
export { decodeBase64, encodeBase64, parseDataUrl, toDataUrl } from './data-url'
export { changeProperties, parseCoreProps, setPropertyTexts, writeCoreProperties } from './package/document-properties'
export { type DownloadOptions, downloadToBlob } from './package/download'
export { assertOfficePackageIntegrity } from './package/integrity'
export {
  inspectOfficePackageMacros,
  inspectOfficeVbaProject,
  OFFICE_MACRO_ENABLED_MIME_TYPES,
  officeMacroEnabledExtension,
  officeMacroEnabledExtensionForMimeType,
  type OfficeMacroInspection,
  officePackageBytesMimeType,
  officePackageMimeType,
} from './package/macros'
export { mendAfter, type MendedPackage, mendPackage, openWithMending } from './package/mending'
export { createOfficePackage, type NewPackagePart, type NewRelatedPart } from './package/new-package'
export { openPackageArchive, OpenXmlPackage, type PackageRelationship } from './package/open-package'
export { type NewPart, PackageEditor } from './package/package-editor'
export { scanOfficePartXml } from './package/part-inspection'
export { isSoundPart } from './package/readable-part'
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
export { buildOpcReferenceGraph, OpcReferenceGraph, type PackageReader } from './package/reference-graph'
export { OFFICE_DOCUMENT_RELATIONSHIPS_NS, relationshipKind, RelationshipTypes } from './package/relationship-types'
export { copySourcePackageInputBytes, type PackageSaveOptions, SourcePreservingPackage } from './package/source-package'
export { runWorkerRequest } from './package/worker-request'
export {
  appendXmlElementChild,
  ensureXmlElementChild,
  insertXmlElementSibling,
  removeXmlAttribute,
  removeXmlElement,
  replaceXmlElementChildRange,
  replaceXmlElementInner,
  setXmlAttribute,
  setXmlElementChoice,
  unwrapXmlElement,
  upsertXmlElementChild,
  upsertXmlElementChildOrdered,
} from './source/edits'
export { setXmlElementText, spliceXmlElementText } from './source/element-text'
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
export { createLogicalXmlAnchor, type LogicalXmlAnchor } from './source/logical-anchor'
export {
  createSourcePartRef,
  createXmlElementSourceRef,
  type ResolvedXmlElement,
  resolveXmlElementSourceRef,
  type SourcePartRef,
  type XmlElementSourceRef,
} from './source/reference'
export { formatXmlTextStream } from './source/run-formatting'
export { type ElementPath, matchesXmlSelector, resolveXmlSelector, type XmlSelector } from './source/selector'
export { replaceXmlTextStream } from './source/text-stream'
export { type DmlTheme, firstSupplementalTypeface, parseTheme, type ThemeFontInfo, writeTheme } from './theme'
export { partNameAllocation, relationshipIdAllocation, sourceAllocationReference } from './transaction/allocation'
export type { SourceMutationFootprint } from './transaction/footprint'
export { SourceMutationJournal, type SourceMutationJournalSnapshot } from './transaction/journal'
export { type SourceMutation, type SourcePrecondition, tempXmlAnchor } from './transaction/mutation'
export type { SourceWorkspace } from './transaction/overlay'
export type { SourceMutationOptions } from './transaction/removal-hook'
export { type PreparedSourceMutationTransaction, prepareSourceMutationTransaction } from './transaction/transaction'
export { applySourceXmlMutationSequence } from './transaction/xml-mutation'
export { EMU_PER_PIXEL, EMU_PER_POINT } from './units'
export {
  assertValidXml10String,
  attributeText,
  decodeXmlEntities,
  escapeXml10Attribute,
  escapeXml10Text,
  escapeHtml,
  isValidXml10String,
  isXml10CodePoint,
  withoutForbiddenCharacters,
} from './xml/characters'
export { parseXmlString, serializeXmlString, XmlParser } from './xml/dom'
export {
  decodeSourceXmlPart,
  decodeXmlBytes,
  detectXmlEncoding,
  encodeXmlTextLike,
  type XmlEncoding,
  type XmlEncodingDetection,
} from './xml/encoding'
export {
  chosenXmlBranch,
  parseXmlElement,
  parsingXmlElement,
  readXmlElement,
  xmlChild,
  xmlChildren,
  type XmlElement,
  xmlNumber,
  xmlShare,
} from './xml/element-tree'
export { editableElement, editableFragment, EditableElement, EditablePart, newEditableElement } from './xml/editable'
export { createSourceFingerprint, type SourceFingerprint } from './xml/fingerprint'
export { type AttributeValues, attributesMarkup, tag } from './xml/markup'
export { declaredPrefixes, officeNamespace, scanOfficeXml } from './xml/namespaces'
export { type XmlScannerOptions, type XmlTokenKind, XmlScanner } from './xml/scanner'
export { deflatePiece, type DeflatedPiece } from './zip/deflate'
export { changedEntries, createZipEntry, type ZipEntry } from './zip/entry'
export { ZipError, type ZipErrorCode } from './zip/error'
export { readDirectory, type ZipRecord, type ZipSource } from './zip/directory'
export { readZip, type ZipLimits, type ZipReadOptions } from './zip/reader'
export { writeZip, writeZipChunks } from './zip/writer'
export { joinChunks } from './zip/deflate'
