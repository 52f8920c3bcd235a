export { readFontProgram, type FontProgram } from './font-program'
