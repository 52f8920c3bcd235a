export { loadLocalFontResolver, localFontAccessAvailable } from './local-fonts'
export { BrowserFontRegistration, fontSourceKey } from './registration'
export { createOpenFontResolver, installOpenFonts } from './open-fonts'
