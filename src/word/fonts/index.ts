export { createWordEmbeddedFontResolver, type EmbeddedFontPackage } from './embedded-fonts'
export { installFirstLetters } from './first-letters'
export { collectWordFontUsage } from './font-usage'
export { type DocxFonts, type DocxFontsOptions, useDocxFonts } from './use-docx-fonts'
