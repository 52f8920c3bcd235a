export { loadLocalFontResolver, localFontAccessAvailable } from './local-fonts'
export { measureFontLineHeight } from './line-height'
export { BrowserFontRegistration, fontSourceKey, lendDocumentFonts } from './registration'
export { installInterfaceLetters, isDrawnAsBox } from './interface-letters'
export { fontKeys, openFontFaces } from './font-faces'
export {
  createOfficeFontResolver,
  createOpenFontResolver,
  fetchStylesAhead,
  installLettersOf,
  installOpenFonts,
} from './open-fonts'
