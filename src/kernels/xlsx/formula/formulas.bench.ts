/*
 * Sets up large generated sheets and hands back, for each named case, a function that does the
 * work to be measured. Calling a case builds its cells; calling what it returns then either makes
 * a workbook from them or changes one cell of a workbook that already exists. The cells come from
 * row numbers alone, so a case has the same data on every run.
 */
import type { Benchmarks } from '../../../../tools/bench/benchmark'
import { type Cells, change, workbookOf } from '../workbook.fixture'

/** Cells of one column, by their row. */
const column = (letter: string, count: number, cell: (row: number) => Cells[string]): Cells =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${letter}${index + 1}`, cell(index + 1)]))

/** Writes another number into a cell, so that all that depends on it is calculated. */
function edit(cells: Cells, address: string): () => unknown {
  // The workbook is built once and kept by the returned function, so repeated calls change the
  // same workbook. The counter rises before each write, giving 1, 2, 3, so two calls in a row
  // never write the same number.
  const workbook = workbookOf(cells)
  let value = 0
  return () => change(workbook, { type: 'cell.set', sheet: 'sheet-1', address, cell: { value: ++value } })
}

/**
 * Multiplying by 7919 modulo the size scatters values without chance. In the look-ups, row 1 asks
 * for 7920*3 = 23760, which stands in A7920, and no two rows ask for the same key.
 */
export const benchmarks: Benchmarks = {
  'read 100,000 formulas that come as records': () => {
    // Built outside the returned function, so that a call covers only workbookOf.
    const cells = column('B', 100_000, (row) => `=IF(A${row}>5,SUM(A$1:A$3),ROUND(A${row}/3,2))`)
    return () => workbookOf(cells)
  },
  'calculate a chain of 100,000 formulas': () =>
    edit(
      column('A', 100_000, (row) => (row === 1 ? 1 : `=A${row - 1}+1`)),
      'A1',
    ),
  'calculate 50,000 exact look-ups over 50,000 rows': () =>
    edit(
      {
        ...column('A', 50_000, (row) => row * 3),
        ...column('B', 50_000, (row) => row),
        ...column('C', 50_000, (row) => `=VLOOKUP(${((row * 7919) % 50_000) + 1}*3,A$1:B$50000,2,FALSE)`),
      },
      'A1',
    ),
  'calculate 100,000 running totals': () =>
    edit({ ...column('A', 100_000, (row) => row), ...column('B', 100_000, (row) => `=SUM(A$1:A${row})`) }, 'A1'),
  'sum and count by condition in each of 30,000 rows': () =>
    edit(
      {
        ...column('A', 30_000, (row) => (row * 7919) % 10_000),
        ...column('B', 30_000, (row) => `=SUMIF(A$1:A$30000,">"&A${row})+COUNTIF(A$1:A$30000,A${row})`),
        ...column('C', 30_000, (row) => `=COUNTIF(A$1:A${row},A${row})`),
      },
      'A1',
    ),
  'count rows by two conditions at once in each of 100 formulas over 30,000 rows': () =>
    edit(
      {
        ...column('A', 30_000, (row) => `V${(row * 7919) % 9000}`),
        ...column('B', 30_000, (row) => row % 13),
        ...column('C', 100, (row) => `=SUMPRODUCT((A$1:A$30000=A${row})*(B$1:B$30000>5))`),
      },
      'B1',
    ),
  'calculate running totals by group in 15,000 rows with SUMPRODUCT': () =>
    edit(
      {
        ...column('A', 15_000, (row) => `V${(row * 7919) % 5}`),
        ...column('B', 15_000, (row) => (row * 7907) % 700),
        ...column('C', 15_000, (row) => `=SUMPRODUCT((A$1:A$15000=A${row})*(B$1:B$15000<=B${row})*B$1:B$15000)`),
        ...column('D', 15_000, (row) => `=SUMPRODUCT((A$1:A${row}=A${row})*B$1:B${row})`),
      },
      'B1',
    ),
  'edit a cell under a total of 500,000 cells': () =>
    edit({ ...column('A', 500_000, (row) => row), B1: '=SUM(A1:A500000)' }, 'A9'),
}
