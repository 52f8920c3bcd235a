export { formatListNumber, readOtherLetter, romanNumeral } from './list-number'
