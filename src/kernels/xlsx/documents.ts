import { OfficeKernelInstance } from '@/core/kernels'
import { readZip } from '@/ooxml'
import { cellsIn, formatCellAddress, type WorkbookState } from '@/spreadsheet/session/model'
import { textByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'
import type { KernelReply } from './open-workbook'

interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly bytes: Uint8Array
  readonly model: WorkbookState
}

/** The same at every opening, so that results can be compared. */
const NOW = Date.UTC(2026, 0, 1)

const MARK = 'Changed by a check'

/** Parts that one edited cell may change, beside the cell's sheet. */
const MAY_CHANGE = /sharedStrings\.xml$|styles\.xml$|calcChain\.xml$|^docProps\/core\.xml$/

/** Changes a text on which nothing depends, and gives its sheet and old value. */
function editText({ kernel, model }: Opened): { readonly sheet: string; readonly before: string } | undefined {
  for (const sheet of model.worksheets) {
    if (sheet.visibility !== 'visible') continue
    let tries = 20
    for (const { row, column, cell } of cellsIn(sheet.cells)) {
      if (typeof cell.value !== 'string' || cell.formulaType || cell.richText || cell.value.length > 200 || !tries--)
        continue
      const address = formatCellAddress({ row, column })
      const action = { type: 'cell.set', sheet: sheet.id, address, cell: { value: MARK } }
      const { changes } = kernel.request<KernelReply>({ op: 'apply', actions: [action], patches: true })
      const [patch, ...others] = changes?.worksheetPatches ?? []
      if (!others.length && patch && Object.keys(patch.cells).length === 1)
        return { sheet: sheet.id, before: cell.value }
      kernel.request({ op: 'undo' })
    }
  }
  return undefined
}

export const documents: DocumentKind<Opened> = {
  extensions: ['xlsx', 'xlsm'],
  open(bytes) {
    const kernel = OfficeKernelInstance.from(createKernel)
    kernel.request({ op: 'clock', now: NOW, localNow: NOW, randomSeed: 1 })
    return { kernel, bytes, ...kernel.open<{ model: WorkbookState }>(bytes.slice()) }
  },
  describe: ({ model }) => model,
  save: ({ kernel }) => kernel.save(),
  checks: {
    'one edited text changes one part': async (opened, file) => {
      const edit = editText(opened)
      if (!edit) return
      const saved = new Uint8Array(opened.kernel.save())
      const before = readZip(opened.bytes)
      const after = readZip(saved)
      const changed = [...new Set([...before.keys(), ...after.keys()])].filter((name) => {
        const [one, other] = [before.get(name)?.bytes(), after.get(name)?.bytes()]
        return !one || !other || one.length !== other.length || one.some((byte, index) => byte !== other[index])
      })
      const others = changed.filter((name) => !MAY_CHANGE.test(name) && !/worksheets\/[^/]*\.xml$/.test(name))
      const sheets = changed.filter((name) => /worksheets\/[^/]*\.xml$/.test(name))
      if (others.length || sheets.length !== 1) throw new Error(`changed too: ${changed.join(', ')}`)
      if (!file.secondOpinion) return
      const extension = file.name.slice(file.name.lastIndexOf('.') + 1)
      const old = await textByLibreOffice(opened.bytes, extension)
      const next = await textByLibreOffice(saved, extension)
      const lines = next.split('\n')
      const oldLines = old.split('\n')
      const different = lines.filter((line, index) => line !== oldLines[index])
      if (lines.length !== oldLines.length || different.length > 1 || (different[0] && !different[0].includes(MARK))) {
        throw new Error(
          `LibreOffice reads ${different.length} other lines: ${different.slice(0, 3).join(' | ').slice(0, 300)}`,
        )
      }
    },
  },
}
