/*
 * Measures opening, editing, saving and reading on a large workbook, with the xlsx library as a
 * comparison for opening. Each entry prepares its data first and returns the function to run, so
 * that the preparation stays outside it.
 */
import * as XLSX from 'xlsx'
import { OfficeKernelInstance } from '@/core/kernels'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { createKernel } from './index'
import { largeWorkbook } from './large-workbook.fixture'

function openLarge(bytes = largeWorkbook()): OfficeKernelInstance {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.open(bytes)
  return kernel
}

function editor(kernel: OfficeKernelInstance): () => void {
  // Counts up so that each run writes a value the cell doesn't hold yet.
  let value = 0
  return () => {
    const action = { type: 'cell.set', sheet: 'sheet-1', address: 'D5', cell: { value: ++value } }
    kernel.request({ op: 'apply', actions: [action], patches: true })
  }
}

export const benchmarks: Benchmarks = {
  'open 250,000 rows of 8 cells': () => {
    const bytes = largeWorkbook()
    // Each run of ours opens a fresh copy, so nothing done to the array can reach the next run or
    // the other library.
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
