/*
 * Checks that a box as high as `heightOfWriting` says holds its text without the letters being
 * drawn smaller. Each case adds a free text annotation to an empty page and reads the font size
 * back from the saved appearance.
 */
import { decodePDFRawStream, PDFDict, PDFDocument, PDFName, PDFRawStream } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { editPdfDocument } from '../editing/operations'
import { mobileGlyphFont } from './glyph-font'
import { heightOfWriting } from './writing'

const sentence = 'Thank you for the seeds, which have come up well in spite of the slugs.'
test.each([
  ['a short letter', ['Dear library,', '', sentence, '', 'Kind regards', 'Walburga'].join('\n')],
  ['a long paragraph', sentence.repeat(6)],
  ['Chinese', '谢谢你们的种子，它们长得很好。'.repeat(12)],
  ['Arabic', ['شكرا على البذور', 'نمت جيدا', 'مع التحية'].join('\n')],
  ['a word on a photographed form', 'Walburga', 1684, 24],
])('%s keeps the size of its letters', async (_name, text, height = 800, size = 12) => {
  const width = 200
  const file = await PDFDocument.create()
  file.addPage([400, height])
  // The annotation takes shares of the page: a width of 200 on 400 is 0.5.
  const rect = { x: 0.1, y: 0.1, width: width / 400, height: heightOfWriting(text, width, size) / height }
  // No letter size is given, so the one in the file is the editor's own choice.
  const annotations = [{ operation: 'add', type: 'FreeText', pageNumber: 1, contents: text, rect }] as const
  const written = await editPdfDocument(await file.save(), { annotations }, { fontResolver: mobileGlyphFont })
  const { node } = (await PDFDocument.load(await written.arrayBuffer())).getPage(0)
  const look = node.Annots()!.lookup(0, PDFDict).lookup(PDFName.of('AP'), PDFDict).lookup(PDFName.of('N'))
  const content = new TextDecoder('latin1').decode(decodePDFRawStream(look as PDFRawStream).decode())
  // The leading space keeps 112 from passing for 12.
  expect(content).toContain(` ${size} Tf`)
})
