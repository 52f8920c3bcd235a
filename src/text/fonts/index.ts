export { setBoundedCacheEntry } from './bounded-cache'
export {
  findFontCatalogRow,
  type FontCatalogRow,
  type FontCompatibility,
  FontCompatibilityCatalog,
  type FontKind,
  SCRIPT_FALLBACK_FAMILIES,
} from './catalog'
export { normalizeFontFamilyKey } from './family-key'
export { fontLineHeightRatios } from './line-heights'
export { expandFontFamilyStack, officeFontCustomProperties, resolveRunFontsByScript, splitFamilyList } from './stacks'
export {
  isSymbolFontFamily,
  isWingdingsFamily,
  mapSymbolFontChar,
  mapSymbolFontText,
  mapWingdingsCodePoint,
  wingdingsFallbackFamily,
} from './symbol-fonts'
export { resolveThemeFontSlot, type ThemeFonts, type ThemeFontScheme } from './theme-slots'
