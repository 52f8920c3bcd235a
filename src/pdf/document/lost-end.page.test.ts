/*
 * Cuts a small PDF off after a number of its parts and checks that the pages left can be opened
 * and the file counts as damaged, or that it is refused.
 */
import { expect, test } from 'vitest'
import { openPdfDocument } from './open-document'

const file = [
  '%PDF-1.7',
  '1 0 obj\n<</Type/Page/MediaBox[0 0 200 100]/Parent 8 0 R>>\nendobj',
  '2 0 obj\n<</Type /Page /MediaBox [0 0 300 100] /Parent 8 0 R>>\nendobj',
  '8 0 obj\n<</Type/Pages/Kids[1 0 R 2 0 R]/Count 2>>\nendobj',
  '9 0 obj\n<</Type/Catalog/Pages 8 0 R>>\nendobj',
  'xref\n0 10\n0000000000 65535 f',
]
/**
 * Marks the file as encrypted. The pages, their tree and the catalogue all stand before it, so the
 * refusal is due to this object.
 */
const key = '7 0 obj\n<</Filter/Standard/V 2/R 3>>\nendobj'
const open = (parts: readonly string[]) => openPdfDocument(new TextEncoder().encode(parts.join('\n')))

test.each([
  ['in its list of objects', 6, 2],
  ['behind its tree of pages', 4, 2],
  ['behind its pages', 3, 2],
  ['between its pages', 2, 1],
])('a PDF that was cut off %s opens with the pages that are left, as a damaged one', async (_, length, pageCount) => {
  const pdf = await open(file.slice(0, length))
  expect([pdf.pageCount, await pdf.isDamaged()]).toEqual([pageCount, true])
  // The widths differ, so this also shows that the pages keep their order.
  expect((await pdf.getPage(pageCount)).width).toBe(pageCount === 2 ? 300 : 200)
  await pdf.destroy()
})

test.each([
  ['no page', file.slice(0, 1)],
  ['pages whose key is lost', [...file.slice(0, 5), key]],
])('one with %s left is refused', async (_, parts) => {
  await expect(open(parts)).rejects.toMatchObject({ name: 'InvalidPDFException' })
})
