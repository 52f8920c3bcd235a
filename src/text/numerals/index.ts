export { formatListNumber, romanNumeral } from './list-number'
