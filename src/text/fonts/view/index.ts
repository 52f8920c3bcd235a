export { loadLocalFontResolver, localFontAccessAvailable } from './local-fonts'
export { BrowserFontRegistration, fontSourceKey } from './registration'
export { fontKeys, openFontFaces } from './font-faces'
export { createOpenFontResolver, installOpenFonts } from './open-fonts'
