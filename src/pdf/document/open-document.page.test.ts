/*
 * Checks an opened document from outside: drawing and text layers fail with an "AbortError" once
 * it is closed, positions hold on pages with a larger user unit, and Arabic text comes out in
 * reading order. Each test writes its own small PDF and opens it.
 */
import { PDFDocument, PDFName, PDFNumber } from '@cantoo/pdf-lib'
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
  // Not awaited, so that the drawing is still under way when the document closes. The second call
  // below starts after closing and must fail the same way.
  void pdf.destroy()
  await expect(drawing).rejects.toMatchObject({ name: 'AbortError' })
  await expect(draw(pdf)).rejects.toMatchObject({ name: 'AbortError' })
})

test('on a large plan, whose units are several points long, text is selected and found where it stands', async () => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([200, 100])
  // One unit is now two points, so the sheet of 200 units is 400 points wide. Shares of the width
  // don't change: the text at 50 of 200 still starts at 0.25.
  sheet.node.set(PDFName.of('UserUnit'), PDFNumber.of(2))
  sheet.drawText('Harbour', { x: 50, y: 50, size: 10 })
  const pdf = await openPdfDocument(await file.save())
  const layer = document.createElement('div')
  document.body.append(layer)
  await pdf.renderTextLayer(layer, 1)
  expect(layer.style.getPropertyValue('--total-scale-factor')).toBe('2')
  layer.remove()
  const { blocks, width } = await pdf.getPage(1)
  const letters = (await file.embedFont('Helvetica')).widthOfTextAtSize('Harbour', 10)
  expect(width).toBe(400)
  expect(blocks[0]!.bbox).toMatchObject({ x: 0.25, width: expect.closeTo(letters / 200, 3) })
  await pdf.destroy()
})

test.each([
  ['letters', '06440627', 'علات'],
  ['a vowel and its letter', '064F064A', 'عيُت'],
  ['a letter and its vowel', '064A064F', 'عيُت'],
])('Arabic words keep the order of %s that one sign stands for', async (_, sign, word) => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([200, 100])
  const { context } = file
  const map = `1 begincodespacerange <00> <FF> endcodespacerange
    3 beginbfchar <41> <0639> <42> <${sign}> <43> <062A> endbfchar`
  // Codes are 500 wide but for code 4, which is 100 and has no entry in the map. At size 20 that
  // puts a gap of 2 units inside the word.
  const font = {
    Type: 'Font',
    Subtype: 'TrueType',
    BaseFont: 'Harbour',
    FirstChar: 0,
    Widths: Array.from({ length: 0x44 }, (_, code) => (code === 4 ? 100 : 500)),
    ToUnicode: context.register(context.stream(map)),
  }
  sheet.node.setFontDictionary(PDFName.of('F'), context.register(context.obj(font)))
  // As it is seen, from the left. A sign that the font says nothing of lengthens the word.
  sheet.node.addContentStream(context.register(context.stream('BT /F 20 Tf 20 50 Td (CB\\004A) Tj ET')))
  const pdf = await openPdfDocument(await file.save())
  // The signs stand as C, B, code 4, A from the left, so the word is read A, B, C. The letters
  // behind B must not be turned round with them, and a vowel must follow its letter whichever of
  // the two the map lists first.
  expect((await pdf.getPage(1)).blocks[0]!.text).toBe(word)
  await pdf.destroy()
})
