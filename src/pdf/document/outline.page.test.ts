/*
 * Writes a PDF with a bookmark and another one below it, then follows both by their ids, "1" and
 * "1.1", to a page and a height on it.
 */
import { PDFDocument, PDFName } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument } from './open-document'

test('a bookmark leads to its heading, wherever that stands on the page', async () => {
  const file = await PDFDocument.create()
  const [first, second] = [file.addPage([200, 400]), file.addPage([200, 400])]
  const { context } = file
  // The entries point at each other, so their references are reserved before the objects exist.
  const [outline, part, chapter] = [context.nextRef(), context.nextRef(), context.nextRef()]
  const place = (...numbers: (number | null)[]) => [second.ref, 'XYZ', ...numbers]
  context.assign(outline, context.obj({ Type: 'Outlines', First: part, Last: part, Count: 2 }))
  const children = { First: chapter, Last: chapter, Count: 1 }
  context.assign(part, context.obj({ Title: 'Part', Parent: outline, Dest: [first.ref, 'Fit'], ...children }))
  // PDF heights count from the bottom: 100 on a page of 400 lies 300 below the top, hence 0.75.
  // "Fit" gives no height and leads to the top.
  context.assign(chapter, context.obj({ Title: 'Chapter', Parent: part, Dest: place(20, 100, null) }))
  file.catalog.set(PDFName.of('Outlines'), outline)

  const pdf = await openPdfDocument(await file.save())
  const entries = await pdf.getOutline()
  expect(await Promise.all(entries.map(({ id }) => pdf.placeOfEntry(id)))).toEqual([
    { pageNumber: 1, top: 0 },
    { pageNumber: 2, top: 0.75 },
  ])
  await pdf.destroy()
})
