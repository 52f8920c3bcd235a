/*
 * Puts zlib data into a PDF of one object and checks what counts as damage: blocks that break off
 * or contradict themselves, but not a checksum or last block that is missing.
 */
import { zlibSync } from 'fflate'
import { expect, it } from 'vitest'
import { isDamagedPdf } from './damage'

const words = new TextEncoder().encode(
  Array.from({ length: 9000 }, (_, at) => `(${(at * 7919) % 10007}) Tj ET\n`).join(''),
)
const packed = zlibSync(words)
/**
 * The two header bytes stay, so the zeros read as a stored block whose length 0 lacks its
 * complement 0xffff.
 */
const withZeros = packed.slice().fill(0, 2, 3000)
const flushed = Uint8Array.of(0x78, 0x9c, 0, 0, 0, 255, 255)

function pdf(data: Uint8Array, length = String(data.length)): Uint8Array {
  const text = (part: string) => new TextEncoder().encode(part)
  const head = text(`%PDF-1.7\n4 0 obj\n<</Length ${length}/Filter[/FlateDecode]>>\nstream\r\n`)
  return Uint8Array.of(...head, ...data, ...text('\nendstream\nendobj\n'))
}

it.each([
  ['whole', packed, false],
  ['stored', zlibSync(words, { level: 0 }), false],
  ['with a wrong checksum', packed.with(-2, packed.at(-2)! ^ 1), false],
  ['without a checksum', packed.slice(0, -4), false],
  ['without the last block', flushed, false],
  ['empty', new Uint8Array(0), false],
  ['with changed bytes', packed.slice().fill(255, 20, 40), true],
  ['with a hole of zeros', withZeros, true],
  ['that ends too early', packed.slice(0, 9000), true],
])('data %s', async (_, data, isDamaged) => {
  expect(await isDamagedPdf(pdf(data))).toBe(isDamaged)
  // A reference gives no length, so the data is taken up to endstream, with the line break before
  // it.
  expect(await isDamagedPdf(pdf(data, '9 0 R'))).toBe(isDamaged)
})
