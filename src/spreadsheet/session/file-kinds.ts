import type { ConverterEndpoint } from '@/core/artifacts'

export const XLSX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
export const XLSM_MIME_TYPE = 'application/vnd.ms-excel.sheet.macroEnabled.12'
/** Templates are workbooks with another type; those with macros have one more. */
export const XLTX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.template'
export const XLTM_MIME_TYPE = 'application/vnd.ms-excel.template.macroEnabled.12'

export const XLSX_FILES: ConverterEndpoint = { format: 'xlsx', extensions: ['xlsx'], mimeTypes: [XLSX_MIME_TYPE] }
