import { PDFArray, PDFDict, type PDFDocument, PDFName, PDFRawStream, PDFString } from '@cantoo/pdf-lib'

/** Finishes a file for archives: all colours and data that it needs lie within it. */
export async function applyPdfA2b(document: PDFDocument): Promise<void> {
  // Fonts and pictures are written late.
  await document.flush()
  const { context, catalog } = document
  for (const [, object] of context.enumerateIndirectObjects()) {
    if (object instanceof PDFRawStream && object.dict.get(PDFName.of('ColorSpace')) === PDFName.of('DeviceCMYK')) {
      throw new Error('PDF/A-2b export requires RGB images. Convert the CMYK image to sRGB first.')
    }
  }
  document.convertToPDFA({ conformance: '2B' })
  const intent = catalog.lookup(PDFName.of('OutputIntents'), PDFArray).lookup(0, PDFDict)
  intent.set(PDFName.of('RegistryName'), PDFString.of('http://www.color.org'))
  intent.set(PDFName.of('Info'), PDFString.of('sRGB IEC61966-2.1'))
  const profile = intent.get(PDFName.of('DestOutputProfile'))!
  // What shines through is mixed in the same colours.
  for (const { node } of document.getPages()) {
    node.set(PDFName.of('Group'), context.obj({ Type: 'Group', S: 'Transparency', CS: ['ICCBased', profile], I: true }))
  }
}
