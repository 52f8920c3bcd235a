import * as XLSX from 'xlsx'
import { OfficeKernelInstance } from '@/core/kernels'
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { createKernel } from './index'
import { createPackage } from './package/new-package'

const ROWS = 250_000

/** A workbook of 250,000 rows with numbers, texts, dates, booleans and a column of formulas. */
function largeWorkbook(): Uint8Array<ArrayBuffer> {
  const entries = readZip(createPackage())
  const texts = Array.from({ length: 20_000 }, (_, index) => `Customer ${index}`)
  const rows: string[] = []
  let seed = 1
  const random = () => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647
  for (let row = 1; row <= ROWS; row++) {
    rows.push(
      `<row r="${row}"><c r="A${row}"><v>${row}</v></c>` +
        `<c r="B${row}" t="s"><v>${Math.floor(random() * texts.length)}</v></c>` +
        `<c r="C${row}"><v>${40_000 + (row % 5000)}</v></c><c r="D${row}"><v>${(random() * 1e4).toFixed(2)}</v></c>` +
        `<c r="E${row}"><v>${random()}</v></c><c r="F${row}" t="s"><v>${row % 4}</v></c>` +
        `<c r="G${row}" t="b"><v>${row % 2}</v></c><c r="H${row}"><f>A${row}*D${row}</f><v>${row * 1.5}</v></c></row>`,
    )
  }
  const encoder = new TextEncoder()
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

function openLarge(bytes = largeWorkbook()): OfficeKernelInstance {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.open(bytes)
  return kernel
}

function editor(kernel: OfficeKernelInstance): () => void {
  let value = 0
  return () => {
    const action = { type: 'cell.set', sheet: 'sheet-1', address: 'D5', cell: { value: ++value } }
    kernel.request({ op: 'apply', actions: [action], patches: true })
  }
}

export const benchmarks: Benchmarks = {
  'open 250,000 rows of 8 cells': () => {
    const bytes = largeWorkbook()
    return { ours: () => openLarge(bytes.slice()), xlsx: () => XLSX.read(bytes, { dense: true }) }
  },
  'edit a cell of 2,000,000': () => editor(openLarge()),
  'save after an edit, with 2,000,000 cells': () => {
    const kernel = openLarge()
    const edit = editor(kernel)
    return () => {
      edit()
      return kernel.save()
    }
  },
  'read and style 1,000 cells': () => {
    const kernel = openLarge()
    return () => {
      for (let row = 1; row <= 1000; row++) {
        kernel.request({ op: 'evaluateCell', sheet: 'sheet-1', address: `H${row}` })
        kernel.request({ op: 'conditionalCellVisual', sheet: 'sheet-1', address: `H${row}` })
      }
    }
  },
}
