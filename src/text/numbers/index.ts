export { type CellValue, formatCellValue, type FormattedValue, formatSpreadsheetValue } from './format'
export { type DateSystem, DEFAULT_LOCALE_SETTINGS, type LocaleSettings, normalizeLocaleSettings } from './locale'
