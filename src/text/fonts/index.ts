export { FontArrivals, namesAnyOf } from './arrivals'
export { setBoundedCacheEntry } from './bounded-cache'
export {
  eastAsianFontFamily,
  entryOfFont,
  isEastAsianFamily,
  symbolFontFamily,
  findFontCatalogRow,
  type FontCatalogRow,
  type FontCompatibility,
  FontCompatibilityCatalog,
  type FontKind,
  SCRIPT_FALLBACK_FAMILIES,
} from './catalog'
export { normalizeFontFamilyKey } from './family-key'
export { fixedLetterSize } from './fixed-size'
export { fontLineHeightRatios } from './line-heights'
export {
  expandFontFamilyStack,
  FURTHER_LETTERS,
  helpingFamilies,
  learnFontKinds,
  officeFontCustomProperties,
  quotedFamily,
  resolveRunFontsByScript,
  sharedFontFamily,
  splitFamilyList,
} from './stacks'
export {
  isSymbolFontFamily,
  isWingdingsFamily,
  mapSymbolFontChar,
  mapSymbolFontText,
  mapWingdingsCodePoint,
  readableSymbol,
  wingdingsFallbackFamily,
  writtenSymbols,
} from './symbol-fonts'
export { usualFonts } from './usual-fonts'
export { widthEstimate } from './width-estimate'
export { resolveThemeFontSlot, type ThemeFonts, type ThemeFontScheme } from './theme-slots'
export { type GlyphCoverage, readSfntCmapCoverage, withoutMapLanguages } from './coverage'
export {
  createLocalFontResolver,
  fontWeightFromStyleName,
  type LocalFontFace,
  localFontEmbeddingPermission,
} from './local-fonts'
export { readFontLineHeight } from './line-box'
export { OfficeFontResolver, type OfficeFontResolverOptions, type ResolvedText } from './office-resolver'
export {
  createDeckEmbeddedFontResolver,
  createEmbeddedFontResolver,
  type EmbeddedFont,
  type EmbeddedFontFace,
  type PresentationFontSource,
} from './presentation-fonts'
export { collectFontRequirements, type FontRequirement, type FontRequirementOptions } from './requirements'
export {
  fontFaceKey,
  type FontResolution,
  type FontResolver,
  type FontResolveRequest,
  type FontSource,
  isSameFontFace,
  normalizeFontResolution,
  throwIfFontResolutionAborted,
} from './resolution'
export { chainFontResolvers } from './resolver-chain'
export {
  EditorFontSession,
  type EditorFontSessionOptions,
  type FontDiagnostic,
  type FontRegistrationHandle,
  type FontRegistry,
} from './session'
export { mergeFontSlices } from './slices'
export { fitFont, type StandIn, standInFor } from './stand-ins'
export { type CodePointRange, isInRanges, parseUnicodeRange, rangeWithout, unicodeRangeOf } from './unicode-range'
export { woffToSfnt } from './woff'

/** Fonts in PDF files. They need the PDF library and a font parser, so they load when an export starts. */
export const loadPdfFonts = () => import('./pdf')
export type * from './pdf'
