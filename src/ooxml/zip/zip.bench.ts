/*
 * Measures reading, unpacking and writing ZIP archives on a package of many parts and on one large
 * sheet. Each outer function builds its input, and the functions it returns do the measured work,
 * so building stays apart from them. The functions of the package share one set of entries, in
 * which saving replaces a slide.
 */
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { createZipEntry } from './entry'
import { readZip } from './reader'
import { writeZip, writeZipChunks } from './writer'

/** A presentation of 100 MB: 100 pictures of 1 MB, and 1000 slides of 20 KB. */
function largePackage(): Uint8Array {
  const slide = new TextEncoder().encode(
    '<p:sp><p:txBody><a:t>Some text on a slide</a:t></p:txBody></p:sp>'.repeat(300),
  )
  const pictures = Array.from({ length: 100 }, (_, i) => {
    const picture = new Uint8Array(2 ** 20).fill(i)
    // The PNG signature makes the entry count as compressed already, so pictures are stored
    // instead of deflated.
    picture.set([0x89, 0x50, 0x4e, 0x47])
    return createZipEntry(`ppt/media/image${i}.png`, picture)
  })
  const slides = Array.from({ length: 1000 }, (_, i) => createZipEntry(`ppt/slides/slide${i}.xml`, slide))
  return writeZip([...slides, ...pictures])
}

export const benchmarks: Benchmarks = {
  'package of 100 MB': () => {
    const bytes = largePackage()
    const entries = readZip(bytes)
    const name = 'ppt/slides/slide500.xml'
    const content = entries.get(name)!.bytes().slice()
    const change = () => entries.set(name, createZipEntry(name, content))
    return {
      'list the parts': () => readZip(bytes).size,
      'unpack a slide': () => readZip(bytes).get(name)!.bytes(),
      'save with a changed slide': () => writeZip(change().values()),
      'save it as a blob': () => new Blob(writeZipChunks(change().values()) as Uint8Array<ArrayBuffer>[]),
    }
  },
  'sheet of 25 MB': () => {
    // Values jump about, so the sheet isn't one row repeated: cell 13 gets style 6 and the value
    // 2944, since 13 * 7919 = 102947 wraps at 100003.
    const cells = Array.from(
      { length: 600_000 },
      (_, i) => `<c r="A${i}" s="${i % 7}"><v>${(i * 7919) % 100_003}</v></c>`,
    )
    const content = new TextEncoder().encode(cells.join(''))
    const packed = writeZip([createZipEntry('sheet.xml', content)])
    return {
      'unpack whole': () => readZip(packed).get('sheet.xml')!.bytes(),
      'unpack in pieces': () => {
        let length = 0
        for (const piece of readZip(packed).get('sheet.xml')!.pieces()) length += piece.length
        return length
      },
      pack: () => createZipEntry('sheet.xml', content).pack(),
    }
  },
}
