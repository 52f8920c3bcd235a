export type * from './plan'
export type { PdfBookmark } from './write/outline'
export type { PageDiagnostic } from './write/pdf-export'
export { type PdfExportOptions, type PdfExportResult, renderPagesToPdf } from './write/render-pages'
