export { completeFormatCode } from './complete-code'
export { type CalendarDate, dateFromSerial, ENGLISH_MONTHS, serialFromDate } from './dates'
export { stepFormatDecimals, withTwoDecimals } from './decimal-places'
export { fillDigitPlaceholders, fixedDecimals, typedDecimal, withUsualDigits } from './digits'
export { type CellValue, formatCellValue, type FormattedValue, formatSpreadsheetValue } from './format'
export { formatGeneralNumber } from './general'
export {
  currencyOf,
  type DateSystem,
  DEFAULT_LOCALE_SETTINGS,
  type LocaleSettings,
  MONEY_SIGN,
  normalizeLocaleSettings,
  regionalSettings,
  usesLetterPaper,
} from './locale'
export { type Region, regionOf } from './region'
export { neutralFormatCode } from './regional-code'
export {
  hidesPenceOf,
  isDateFormat,
  isMoneyFormat,
  isRoundedFormOf,
  numberKind,
  type NumberFormatSection,
  type NumberFormatToken,
  setsThousandsApart,
  splitNumberFormatSections,
  tokenizeNumberFormatSection,
} from './sections'
