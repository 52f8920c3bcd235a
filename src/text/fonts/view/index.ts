export { loadLocalFontResolver, localFontAccessAvailable } from './local-fonts'
export { BrowserFontRegistration, fontSourceKey } from './registration'
