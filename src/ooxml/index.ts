export { codePageDecoder, windows1252TextDecoder } from './compound/code-pages'
export { ConvertError } from './compound/convert-error'
export { isCompoundFile } from './compound/format'
export { CompoundFileReader } from './compound/reader'
export { type OfficeVbaProject } from './compound/vba-project'
export { writeCompoundFile } from './compound/writer'
export { decodeBase64, encodeBase64, parseDataUrl, toDataUrl } from './data-url'
export { sha256Hex } from './digest'
export { fullAddress } from './full-address'
export { changeProperties, lastSavedAt, setPropertyTexts, writeCoreProperties } from './package/document-properties'
export { type DownloadOptions, downloadToBlob } from './package/download'
export { assertOfficePackageIntegrity } from './package/integrity'
export {
  inspectOfficePackageMacros,
  inspectOfficeVbaProject,
  OFFICE_MACRO_ENABLED_MIME_TYPES,
  officeMacroEnabledExtensionForMimeType,
  type OfficeMacroInspection,
  officePackageBytesMimeType,
} from './package/macros'
export { mendAfter, openWithMending } from './package/mending'
export { createOfficePackage, createPackage, type NewPackagePart, type NewRelatedPart } from './package/new-package'
export { namedLinks } from './package/link-names'
export { OpenXmlPackage, type PackageRelationship } from './package/open-package'
export { type NewPart, PackageEditor } from './package/package-editor'
export { scanOfficePartXml } from './package/part-inspection'
export { canUnpack, isSoundPart, readableBytes } from './package/readable-part'
export { withRenamedParts } from './package/renamed-parts'
export {
  normalizePackagePartPath,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
} from './package/part-paths'
export { OFFICE_DOCUMENT_RELATIONSHIPS_NS, RelationshipTypes } from './package/relationship-types'
export { type ThemeFontInfo, writeTheme } from './theme'
export { EMU_PER_PIXEL, EMU_PER_POINT } from './units'
export {
  attributeText,
  decodeXmlEntities,
  escapeXml10Attribute,
  escapeXml10Text,
  escapeHtml,
  isValidXml10String,
  withoutForbiddenCharacters,
} from './xml/characters'
export { parseXmlString } from './xml/dom'
export { decodeXmlBytes, withoutOtherEncoding } from './xml/encoding'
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
export { type AttributeValues, attributesMarkup, tag } from './xml/markup'
export {
  declaredPrefixes,
  inStrictDialect,
  officeNamespace,
  repairMissingNamespaceDeclarations,
  scanOfficeXml,
} from './xml/namespaces'
export { mendXml } from './xml/mend'
export { XmlScanner } from './xml/scanner'
export { crc32 } from './zip/crc32'
export { deflatePiece, type DeflatedPiece } from './zip/deflate'
export { changedEntries, createZipEntry, type ZipEntry } from './zip/entry'
export { ZipError } from './zip/error'
export { readDirectory, type ZipRecord, type ZipSource } from './zip/directory'
export { readZip } from './zip/reader'
export { writeZip } from './zip/writer'
export { joinChunks } from './zip/deflate'
