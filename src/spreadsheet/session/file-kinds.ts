import type { ConverterEndpoint } from '@/core/artifacts'

export const XLSX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
export const XLSM_MIME_TYPE = 'application/vnd.ms-excel.sheet.macroEnabled.12'

export const XLSX_FILES: ConverterEndpoint = { format: 'xlsx', extensions: ['xlsx'], mimeTypes: [XLSX_MIME_TYPE] }
