/*
 * Builds a big workbook package in memory: rows and shared strings are made as plain markup,
 * spliced into two parts of a fresh package by text replacement, and the entries are zipped again.
 * The cell values depend on the row count alone.
 */
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import { createPackage } from './package/write/new-package'

/** A workbook of so many rows with numbers, texts, dates, booleans and a column of formulas. */
export function largeWorkbook(count = 250_000): Uint8Array<ArrayBuffer> {
  const entries = readZip(createPackage())
  const texts = Array.from({ length: 20_000 }, (_, index) => `Customer ${index}`)
  const rows: string[] = []
  let seed = 1
  // The seed starts at 1 in each call, so repeated runs give the same cells. The product stays
  // below 2^53 and is therefore exact; the first result is 16807 / 2147483647, about 0.0000078.
  const random = () => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647
  for (let row = 1; row <= count; row++) {
    rows.push(
      `<row r="${row}"><c r="A${row}"><v>${row}</v></c>` +
        `<c r="B${row}" t="s"><v>${Math.floor(random() * texts.length)}</v></c>` +
        `<c r="C${row}"><v>${40_000 + (row % 5000)}</v></c><c r="D${row}"><v>${(random() * 1e4).toFixed(2)}</v></c>` +
        `<c r="E${row}"><v>${random()}</v></c><c r="F${row}" t="s"><v>${row % 4}</v></c>` +
        `<c r="G${row}" t="b"><v>${row % 2}</v></c><c r="H${row}"><f>A${row}*D${row}</f><v>${row * 1.5}</v></c></row>`,
    )
  }
  const encoder = new TextEncoder()
  // The part must already be in the package; its entry is replaced under the same name.
  const put = (name: string, change: (text: string) => string) => {
    const text = new TextDecoder().decode(entries.get(name)!.bytes())
    entries.set(name, createZipEntry(name, encoder.encode(change(text))))
  }
  put('xl/worksheets/sheet1.xml', (text) =>
    text.replace('<sheetData/>', () => `<sheetData>${rows.join('')}</sheetData>`),
  )
  put('xl/sharedStrings.xml', (text) =>
    text.replace('</sst>', `${texts.map((one) => `<si><t>${one}</t></si>`).join('')}</sst>`),
  )
  return writeZip(entries.values())
}
