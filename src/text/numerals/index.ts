export { formatListNumber, readOtherLetter, romanNumeral } from './list-number'
export { romanValue, withoutTypedMarks } from './typed-marks'
