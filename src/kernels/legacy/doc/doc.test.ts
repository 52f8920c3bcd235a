/*
 * Builds tiny binary documents byte by byte and checks what the converter makes of them.
 * `documentOf` lays out the least that `DocFile` needs: a head, a text stored in one piece, and
 * one page of letter properties. The form field test builds its records in the same way and calls
 * their reader directly.
 */
import { expect, test } from 'vitest'
import { CompoundFileReader, OpenXmlPackage, writeCompoundFile } from '@/ooxml'
import { Warnings } from '../warnings'
import { readFormField } from './form-fields'
import { convertDoc } from './reader'

const TEXT = 512
const PAGE = 1024

/** A document whose letters from one place to another are bold. */
function documentOf(text: string, [from, to]: readonly [number, number], flags = 0): CompoundFileReader {
  const main = new Uint8Array(PAGE + 512)
  const view = new DataView(main.buffer)
  const table = new Uint8Array(64)
  const tableView = new DataView(table.buffer)
  view.setUint16(0, 0xa5ec, true)
  view.setUint16(2, 0xc1, true)
  view.setUint16(10, flags, true)
  view.setUint32(0x4c, text.length, true)
  view.setUint16(0x98, 40, true)
  main.set(new TextEncoder().encode(text), TEXT)
  // Writes start and length of a numbered table where `DocFile.part` looks for them.
  const place = (number: number, start: number, length: number) => {
    view.setUint32(0x9a + number * 8, start, true)
    view.setUint32(0x9a + number * 8 + 4, length, true)
  }
  // One piece of text, with a byte for each letter.
  place(33, 0, 21)
  // The mark of the piece table. Its size of 16 covers two places and one item of 8 bytes, 21 with
  // the 5 bytes before it.
  table[0] = 2
  tableView.setUint32(1, 16, true)
  tableView.setUint32(9, text.length, true)
  // The high bit says one byte for each letter, and the offset is then stored doubled.
  tableView.setUint32(15, 0x4000_0000 + TEXT * 2, true)
  // One page of looks: plain, bold, plain.
  place(12, 32, 12)
  // Behind the first place at 32, which stays 0. The item at 40 is the page's number, 1024 / 512 =
  // 2.
  tableView.setUint32(36, 10_000, true)
  tableView.setUint32(40, PAGE / 512, true)
  ;[TEXT, TEXT + from, TEXT + to, TEXT + text.length].forEach((at, index) => view.setUint32(PAGE + index * 4, at, true))
  // Three stretches have four places, so this starts at 16. The 100 counts pairs of bytes and
  // leads to 200; 0 means no properties.
  main.set([0, 100, 0], PAGE + 16)
  // Three bytes follow: the property 0x0835, lowest byte first, and its value 1 for bold.
  main.set([3, 0x35, 0x08, 1], PAGE + 200)
  main[PAGE + 511] = 3
  return CompoundFileReader.open(
    writeCompoundFile({
      streams: [
        { name: 'WordDocument', bytes: main },
        { name: '0Table', bytes: table },
      ],
    }),
  )
}

test('an older document keeps its text and looks', () => {
  const file = new OpenXmlPackage(convertDoc(documentOf('One two\rTab\there\r', [4, 7]), new Warnings()))
  // Takes out what every run carries, so that the expectations show only text and bold.
  const body = file
    .load('word/document.xml')!
    .replaceAll(/ xml:space="preserve"|<w:sz w:val="20"\/>|<w:rPr><\/w:rPr>/g, '')
  expect(body).toContain('<w:t>One </w:t></w:r><w:r><w:rPr><w:b/></w:rPr><w:t>two</w:t></w:r></w:p>')
  expect(body).toContain('<w:t>Tab</w:t><w:tab/><w:t>here</w:t>')
})

test('a locked one is refused', () => {
  // 0x100 is the flag that `DocFile` checks before it reads any text.
  expect(() => convertDoc(documentOf('x\r', [0, 1], 0x100), new Warnings())).toThrow('encrypted')
})

test('fields of an old form keep what was chosen, and what can be', () => {
  const text = (letters: string) => [letters.length, ...Array.from(letters, (one) => one.charCodeAt(0)), 0]
  const list = (letters: string) => text(letters).slice(0, -1)
  const field = (kind: number, result: number, rest: readonly number[]) => {
    // The result stands above the two bits of the kind: kind 2 with result 1 gives 6.
    const numbers = [0xffff, 0xffff, kind | (result << 2), 0, 0, ...text('Kind'), ...rest]
    // The record begins at 10 rather than 0, so a reader that ignores its offset would fail. Its
    // head of 68 bytes puts the numbers at 78.
    const data = new Uint8Array(10 + 68 + numbers.length * 2)
    const view = new DataView(data.buffer)
    view.setUint32(10, data.length - 10, true)
    view.setUint16(14, 68, true)
    numbers.forEach((value, index) => view.setUint16(78 + index * 2, value, true))
    return readFormField(data, 10)
  }
  const others = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0]
  const entries = [0xffff, 2, 0, ...list('Birth'), ...list('Death')]
  expect(field(2, 1, [0, ...others, ...entries])).toMatchObject({
    name: 'Kind',
    result: 1,
    entries: ['Birth', 'Death'],
  })
  expect(field(1, 25, [1, ...others])).toMatchObject({ kind: 'check', usual: 1 })
  expect(field(0, 0, [...text('LB-'), ...others])).toMatchObject({ kind: 'text', text: 'LB-' })
  // All zeros, so the record has no length.
  expect(readFormField(new Uint8Array(20), 0)).toBeUndefined()
})
