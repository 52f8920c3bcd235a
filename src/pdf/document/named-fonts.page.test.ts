/*
 * Builds a one-page PDF whose Japanese font has no font data inside, draws two different letters
 * from it and expects two different pictures. A letter that no font covers is drawn as a box, so
 * without fetched letters both canvases would match.
 */
import { PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument } from './open-document'

/** Japanese letters in a font that the file only names. */
async function namingOnly(hex: string): Promise<Uint8Array> {
  const file = await PDFDocument.create()
  const { context } = file
  const page = file.addPage([200, 100])
  const inner = context.obj({
    Type: 'Font',
    Subtype: 'CIDFontType2',
    BaseFont: 'MS-Gothic',
    CIDSystemInfo: { Registry: PDFString.of('Adobe'), Ordering: PDFString.of('Japan1'), Supplement: 2 },
    FontDescriptor: { Type: 'FontDescriptor', FontName: 'MS-Gothic', Flags: 4 },
  })
  const font = context.obj({
    Type: 'Font',
    Subtype: 'Type0',
    BaseFont: 'MS-Gothic',
    Encoding: 'UniJIS-UCS2-H',
    DescendantFonts: [context.register(inner)],
  })
  page.node.set(PDFName.of('Resources'), context.obj({ Font: { F: context.register(font) } }))
  // The encoding reads two bytes as one UCS-2 code, so the hex is the letter's own code point:
  // 3057 is U+3057. The name F must match the key in the page's font resources.
  page.node.set(PDFName.of('Contents'), context.register(context.stream(`BT /F 80 Tf 10 20 Td <${hex}> Tj ET`)))
  return file.save()
}

test('letters of fonts that a file only names are shown where the device lacks them', async () => {
  // Japanese "shi" and "ku" are lines; boxes are alike.
  const [first, second] = await Promise.all(
    ['3057', '304f'].map(async (hex) => {
      const pdf = await openPdfDocument(await namingOnly(hex))
      const canvas = document.createElement('canvas')
      await (
        await pdf.renderPage(canvas, 1)
      ).promise
      // The picture must be taken before the document is destroyed and after the drawing's
      // promise, which also covers a second pass with fetched letters.
      const picture = canvas.toDataURL()
      await pdf.destroy()
      return picture
    }),
  )
  expect(first).not.toBe(second)
})
