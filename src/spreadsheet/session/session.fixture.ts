import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/xlsx'
import {
  type CellRecord,
  type CellValue,
  createDefaultWorkbookState,
  createWorksheetState,
  type WorksheetState,
} from './model'
import { XlsxKernelSession } from './session'

export const newKernel = () => OfficeKernelInstance.from(createKernel)

/** Cells by address: a text with "=" is a formula, a record a whole cell, anything else a value. */
export type Cells = Readonly<Record<string, CellValue | CellRecord>>

/** A session over a workbook with these cells on its first sheet, "sheet-1", and further sheets by name. */
export function sessionOf(
  cells: Cells,
  settings: Partial<WorksheetState> = {},
  others: Readonly<Record<string, Cells>> = {},
): XlsxKernelSession {
  const state = createDefaultWorkbookState('Test')
  const first = { ...state.worksheets[0]!, ...settings, cells: cellRecords(cells) }
  const sheets = Object.entries(others).map(([name, content], index) => ({
    ...createWorksheetState(name),
    id: `sheet-${index + 2}`,
    cells: cellRecords(content),
  }))
  return XlsxKernelSession.fromWorkbook(newKernel(), { ...state, worksheets: [first, ...sheets] })
}

export const cellRecords = (cells: Cells): Record<string, CellRecord> =>
  Object.fromEntries(
    Object.entries(cells).map(([address, cell]) => {
      if (typeof cell === 'object' && cell !== null) return [address, cell]
      return [address, typeof cell === 'string' && cell.startsWith('=') ? { formula: cell } : { value: cell }]
    }),
  )
