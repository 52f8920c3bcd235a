/*
 * Writes PDFs with pictureAsPdf and scanAsPdf, then reads them back to measure their pages. The
 * pictures are drawn on canvases of known size, so the expected points follow from the pixels:
 * 0.75 points each, until the longer side reaches 842.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test, vi } from 'vitest'
import { pictureAsPdf, scanAsPdf } from './picture-pdf'

test.each([
  ['a photo keeps its bytes', 'quay.JPG', 'image/jpeg', [undefined]],
  ['a PNG under the name of a photo is one', 'quay.jpg', 'image/png', [undefined, 'png']],
  ['other pictures are written as PNG', 'quay.emf', 'image/png', ['png']],
])('%s in a PDF', async (_, name, type, asked) => {
  const canvas = new OffscreenCanvas(40, 20)
  canvas.getContext('2d')!.fillRect(0, 0, 20, 20)
  const picture = await canvas.convertToBlob({ type })
  const exportPicture = vi.fn(async (_format?: 'png') => picture)
  const file = await pictureAsPdf(name, exportPicture)
  // The second case asks twice: the name promises a JPEG, the bytes turn out to be none, so PNG is
  // asked for.
  expect(exportPicture.mock.calls.map(([format]) => format)).toEqual(asked)
  const pdf = await PDFDocument.load(await file.arrayBuffer())
  expect(pdf.getPages().map((page) => page.getSize())).toEqual([{ width: 30, height: 15 }])
  // DCTDecode is the PDF filter for JPEG data, so only the photo may show it.
  expect(String(pdf.context.enumerateIndirectObjects()).includes('/DCTDecode')).toBe(type === 'image/jpeg')
})

test('a large photo comes on a sheet that can be printed', async () => {
  const canvas = new OffscreenCanvas(4000, 2000)
  canvas.getContext('2d')
  const photo = await canvas.convertToBlob({ type: 'image/jpeg' })
  const pdf = await PDFDocument.load(await (await pictureAsPdf('quay.jpg', async () => photo)).arrayBuffer())
  // 842 / 4000 is less than 0.75, so it sets the scale: 2000 pixels become 421 points.
  expect(pdf.getPage(0).getSize()).toEqual({ width: 842, height: 421 })
})

test('a scan keeps all its pages', async () => {
  const file = await scanAsPdf(3, async (page) => {
    const canvas = new OffscreenCanvas(20 + 20 * page, 20)
    canvas.getContext('2d')
    return canvas.convertToBlob()
  })
  const pdf = await PDFDocument.load(await file.arrayBuffer())
  // The pages are 20, 40 and 60 pixels wide, times 0.75; the order shows, too.
  expect(pdf.getPages().map((page) => page.getWidth())).toEqual([15, 30, 45])
})
