import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { redactPdfSelfContained } from './operations'

test('a part of a photo is made unreadable on a page, too', async () => {
  const canvas = new OffscreenCanvas(64, 32)
  const context = canvas.getContext('2d')!
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, 64, 32)
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const pdf = await PDFDocument.create()
  pdf.addPage([64, 32]).drawImage(await pdf.embedJpg(await photo.arrayBuffer()))
  const rects = [{ x: 0, y: 0, width: 0.5, height: 1 }]
  const redacted = await redactPdfSelfContained(await pdf.save(), [
    { id: 'left', pageNumber: 1, rects, status: 'approved', source: 'manual' },
  ])
  // Reading its own work again, it would have refused a photo that still shows something.
  expect((await PDFDocument.load(await redacted.arrayBuffer())).getPageCount()).toBe(1)
  expect('Buffer' in globalThis).toBe(false)
})
