export { selectCollectionFace } from './collection'
export { fontOutlineKind } from '../sfnt'
export { embedFontProgram, type PdfFontDiagnostic } from './embed'
export {
  createPreviewAlternateFontResolver,
  type ExportFontOptions,
  type ExportTextRun,
  loadExportFontBytes,
  OriginalPdfFontError,
  resolveExportFont,
} from './export-fonts'
export { assessFontFace, checkEmbeddingPermission, type FaceAssessment, type FontRun } from './face'
export { type GlyphPlace, glyphPlaces, kerningOf } from './glyph-places'
export { grownSign } from './grown-signs'
export { codeOfLetters } from './letter-codes'
export { embeddedSymbolTextOf, simulatedEmphasisOf, type SimulatedEmphasis } from './font-records'
export {
  collectExportFontSamples,
  encodeTextRuns,
  type ExportPlanItem,
  exportFontCacheKey,
  type PdfTextPiece,
  substituteUnencodableText,
} from './text-runs'
export { stripAatTables } from './program'
