import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument, type PdfViewerDocument } from './open-document'

const canvas = () => document.createElement('canvas')

test.each<[string, (pdf: PdfViewerDocument) => Promise<unknown>]>([
  ['a page', async (pdf) => (await pdf.renderPage(canvas(), 2)).promise],
  ['a page without its form', async (pdf) => (await pdf.renderPage(canvas(), 2, 1, { withoutForms: true })).promise],
  ['its text', (pdf) => pdf.renderTextLayer(document.createElement('div'), 2)],
])('who draws %s of a document that is closed meanwhile hears of it', async (_, draw) => {
  const file = await PDFDocument.create()
  for (let page = 0; page < 2; page++) file.addPage([200, 100]).drawText('Fair winds')
  const pdf = await openPdfDocument(await file.save())
  const drawing = draw(pdf)
  void pdf.destroy()
  await expect(drawing).rejects.toMatchObject({ name: 'AbortError' })
  await expect(draw(pdf)).rejects.toMatchObject({ name: 'AbortError' })
})
