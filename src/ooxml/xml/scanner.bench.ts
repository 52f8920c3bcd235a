/*
 * Measures XmlScanner, on a text and on its bytes, against saxes on the same text. Two generated
 * documents serve as input, one of many small cells and one of nested runs of text. Each reader
 * adds up the lengths of what it reads, so that names, attribute values and texts are really asked
 * for.
 */
import { SaxesParser } from 'saxes'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { XmlScanner } from './scanner'

function worksheet(rowCount: number): string {
  const rows = Array.from({ length: rowCount }, (_, r) => {
    // Eight cells a row, so 12,500 rows make 100,000. Columns A, D and G, where c is 0, 3 and 6,
    // get the additional attribute `t`.
    const cells = Array.from(
      'ABCDEFGH',
      (column, c) => `<c r="${column}${r}" s="${c}"${c % 3 ? '' : ' t="s"'}><v>${r * c}</v></c>`,
    )
    return `<row r="${r}" spans="1:8" x14ac:dyDescent="0.25">${cells.join('')}</row>`
  })
  return `<worksheet xmlns="urn:sheet" xmlns:x14ac="urn:x14ac"><sheetData>${rows.join('')}</sheetData></worksheet>`
}

function wordText(paragraphCount: number): string {
  const paragraph =
    '<w:p w:rsidR="00A77B3E"><w:pPr><w:pStyle w:val="Body"/></w:pPr><w:r><w:rPr><w:b/><w:lang w:val="de-DE"/></w:rPr><w:t xml:space="preserve">Some words &amp; a sign, </w:t></w:r><w:r><w:t>and more words to read.</w:t></w:r></w:p>\n'
  return `<w:document xmlns:w="urn:word"><w:body>${paragraph.repeat(paragraphCount)}</w:body></w:document>`
}

/** Reads every name, attribute and text, as a kernel would. */
function readAll(source: string | Uint8Array): number {
  const xml = new XmlScanner(source)
  let length = 0
  while (xml.next()) {
    if (xml.kind === 'text') length += xml.characters.length
    else if (xml.kind === 'start') {
      length += xml.name.length
      for (let i = 0; i < xml.attributeCount; i++) length += xml.attributeValue(i).length
    }
  }
  return length
}

function readAllBySaxes(text: string): number {
  // With `xmlns` saxes resolves namespaces as well, and its attributes become objects, hence the
  // `{ value }` below.
  const parser = new SaxesParser({ xmlns: true })
  let length = 0
  parser.on('text', (characters) => (length += characters.length))
  parser.on('opentag', ({ name, attributes }) => {
    length += name.length
    for (const { value } of Object.values(attributes)) length += value.length
  })
  // The handlers run during `write`, so the sum is complete when it is returned.
  parser.write(text).close()
  return length
}

function compare(text: string) {
  // Encoded once, outside the functions that are compared: reading bytes includes decoding them
  // but not this.
  const bytes = new TextEncoder().encode(text)
  return {
    scanner: () => readAll(text),
    'scanner on bytes': () => readAll(bytes),
    saxes: () => readAllBySaxes(text),
  }
}

export const benchmarks: Benchmarks = {
  'read the XML of 100,000 cells': () => compare(worksheet(12_500)),
  'read the XML of 10,000 paragraphs': () => compare(wordText(10_000)),
}
