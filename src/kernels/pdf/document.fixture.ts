/*
 * Writes small PDF files as text and opens them in a kernel. samplePdf hands its objects to pdfOf,
 * which numbers them and adds the table of their offsets; openPdf copies such bytes into the
 * kernel's memory and returns functions for further requests and for saving. Objects refer to each
 * other by their place in the array, so one inserted in the middle shifts the numbers of those
 * behind it.
 */
import { createKernel } from '.'

/**
 * The length in characters is also the length in bytes, because pdfOf writes the text as latin1.
 */
export const streamOf = (text: string, entries = '') => `<<${entries}/Length ${text.length}>>stream\n${text}\nendstream`

/** A file of these objects, numbered from 1; the first is its catalog. `broken` leads its references astray. */
export function pdfOf(
  objects: readonly string[],
  { broken = false, trailer = '' }: { broken?: boolean; trailer?: string } = {},
): Uint8Array {
  let text = '%PDF-1.4\n'
  const offsets = objects.map((object, index) => {
    const offset = text.length
    text += `${index + 1} 0 obj\n${object}\nendobj\n`
    return offset
  })
  const start = text.length
  // A row must have exactly 20 bytes, so the space before the line break has to stay. The first
  // object starts at 9, behind the header; a broken file says 16, which is just after its "1 0
  // obj".
  const rows = offsets.map((offset) => `${String(offset + (broken ? 7 : 0)).padStart(10, '0')} 00000 n \n`)
  text += `xref\n0 ${rows.length + 1}\n0000000000 65535 f \n${rows.join('')}`
  text += `trailer\n<</Size ${rows.length + 1}/Root 1 0 R${trailer}>>\nstartxref\n${broken ? 3 : start}\n%%EOF\n`
  return Buffer.from(text, 'latin1')
}

/** A small file with a form, a link, an outline and words to hide. */
export function samplePdf({ broken = false }: { broken?: boolean } = {}): Uint8Array {
  const page = (extra: string) => `<</Type/Page/Parent 2 0 R/Resources<</Font<</F1 5 0 R>>>>${extra}>>`
  // The field "size" is object 15, and its widget is object 12 on the second page, which is turned
  // by 90. The other two fields are their own widgets on the first page.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R/AcroForm 8 0 R/Outlines 13 0 R>>',
    '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]>>',
    page('/Contents 6 0 R/Annots[9 0 R 10 0 R 11 0 R]'),
    page('/Contents 7 0 R/Rotate 90/Annots[12 0 R]'),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>',
    streamOf('BT /F1 10 Tf 10 80 Td (Name: Ada Secret) Tj 0 -20 Td [(Open )-100(words)] TJ ET 10 10 180 20 re f'),
    streamOf('BT /F1 10 Tf 10 80 Td (Second page) Tj ET'),
    '<</Fields[9 0 R 10 0 R 15 0 R]/DA(/F1 0 Tf 0 g)/DR<</Font<</F1 5 0 R>>>>>>',
    '<</Type/Annot/Subtype/Widget/FT/Tx/T(city)/V(Rome)/MaxLen 12/Rect[100 50 180 65]>>',
    '<</Type/Annot/Subtype/Widget/FT/Btn/T(agree)/Rect[100 30 110 40]/MK<</CA(4)>>>>',
    '<</Type/Annot/Subtype/Link/Rect[10 50 60 60]/Dest[4 0 R/Fit]>>',
    '<</Type/Annot/Subtype/Widget/Parent 15 0 R/Rect[100 50 180 65]>>',
    '<</First 14 0 R/Last 14 0 R/Count 1>>',
    '<</Title(To the second)/Parent 13 0 R/Dest[4 0 R/Fit]>>',
    '<</FT/Ch/Ff 131072/T(size)/Opt[(S)(M)[(x)(Large)]]/Kids[12 0 R]>>',
  ]
  return pdfOf(objects, { broken })
}

type Exports = Record<string, (...values: unknown[]) => unknown> & { memory: { buffer: ArrayBuffer } }

/** A kernel with a file open; failures are thrown. */
export function openPdf(bytes: Uint8Array, password?: string) {
  const kernel = createKernel() as unknown as Exports
  // The same call fetches the result and the error, so the value is read before the status decides
  // whether it is returned or thrown.
  const answer = (status: unknown) => {
    const value = kernel['office_output_value']!()
    if (status) throw value as Error
    return value
  }
  // oxlint-disable-next-line typescript/no-explicit-any -- each request has its own answer
  const ask = (op: string, request: object = {}): any => answer(kernel['office_request_value']!({ op, ...request }))
  // Comes before opening, so that the password is there when the file is read. An empty one is
  // sent too.
  if (password !== undefined) ask('configure', { password })
  const offset = kernel['office_alloc']!(bytes.length) as number
  // The view is made after the allocation, so that it is on the buffer as it is once the room is
  // reserved.
  new Uint8Array(kernel.memory.buffer, offset, bytes.length).set(bytes)
  const opened = answer(kernel['office_open_owned']!(offset, bytes.length)) as Record<string, unknown>
  return { opened, ask, save: () => answer(kernel['office_save']!()) as Uint8Array }
}
