import { type Color, type PDFDocument, type PDFFont, type PDFRef, rgb } from '@cantoo/pdf-lib'
import type { ImageItem, TextItem } from '../plan'

/** What looks otherwise in the file than on the screen. */
export interface PageDiagnostic {
  readonly kind: 'font' | 'text' | 'image'
  readonly message: string
  readonly fontFamily?: string
  readonly severity?: string
}

/** What the pages of one export share. */
export interface PdfExport {
  readonly document: PDFDocument
  readonly diagnostics: PageDiagnostic[]
  /** Pages whose drawing is still being packed. The file is complete after them. */
  readonly packing: Promise<void>[]
  readonly signal?: AbortSignal
  /** Whether the export rather fails than replaces or leaves out letters. */
  readonly isStrict: boolean
  readonly requireOriginalFonts: boolean
  /** What has been said once isn't said again. */
  readonly notices: Set<string>
  resolveFont(item: TextItem): Promise<PDFFont>
  /** A picture of a text whose letters no font here has. */
  drawText?(item: TextItem): Promise<ImageItem | undefined>
  /** Nothing for a picture that can't be read. */
  resolveImage(item: ImageItem): Promise<PDFRef | undefined>
}

export function colorOf(hex: string): Color {
  const [red, green, blue] = [1, 3, 5].map((start) => parseInt(hex.slice(start, start + 2), 16) / 255)
  return rgb(red!, green!, blue!)
}
