/*
 * Redacts and annotates small PDFs made in memory, with a browser's canvas and without Node's
 * Buffer.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { mobileGlyphFont } from '../phone/glyph-font'
import { editPdfDocument, redactPdfSelfContained } from './operations'

test('a part of a photo is made unreadable on a page, too', async () => {
  const canvas = new OffscreenCanvas(64, 32)
  const context = canvas.getContext('2d')!
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, 64, 32)
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const pdf = await PDFDocument.create()
  // Drawn without options, the photo starts at the lower left corner in its own size, so it fills
  // the 64 by 32 page.
  pdf.addPage([64, 32]).drawImage(await pdf.embedJpg(await photo.arrayBuffer()))
  // Half the width at full height: the edge runs through the photo, whose right half stays.
  const rects = [{ x: 0, y: 0, width: 0.5, height: 1 }]
  const redacted = await redactPdfSelfContained(await pdf.save(), [
    { id: 'left', pageNumber: 1, rects, status: 'approved', source: 'manual' },
  ])
  // Reading its own work again, it would have refused a photo that still shows something.
  expect((await PDFDocument.load(await redacted.arrayBuffer())).getPageCount()).toBe(1)
  expect('Buffer' in globalThis).toBe(false)
})

test('a text from elsewhere keeps its unseen marks, and a sign that no font has is named', async () => {
  const pdf = await PDFDocument.create()
  pdf.addPage([200, 100])
  const bytes = await pdf.save()
  const write = (contents: string) => {
    const rect = { x: 0.1, y: 0.1, width: 0.8, height: 0.5 }
    const note = { operation: 'add', type: 'FreeText', pageNumber: 1, contents, rect } as const
    return editPdfDocument(bytes, { annotations: [note] }, { fontResolver: mobileGlyphFont })
  }
  // Unseen marks are filtered out before fonts are sought; otherwise one without a glyph would end
  // in the error below.
  expect((await write('\u202a+33\u202f6 12\u202c\tMarta\u2060')).size).toBeGreaterThan(bytes.length)
  // The letters drop out once a font shows them, which leaves the last sign as the first missing
  // one.
  await expect(write('Marta \ue123')).rejects.toMatchObject({
    code: 'MissingGlyphs',
    details: { character: '\ue123' },
  })
})
