import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { PersistenceArtifact } from '@/core/recovery'
import { countCells, openWorkbookSource, type SpreadsheetAction } from '../../session'
import type { EditorFiles } from '../editor-files'
import type { CellEditing } from '../grid/cell-editing'
import type { WorkbookBinding } from '../workbook-binding'

const MOST_CELLS_WHILE_TYPING = 50_000

export interface XlsxArtifactPorts {
  readonly workbook: WorkbookBinding
  readonly files: EditorFiles
  readonly editing: CellEditing
  readonly documentId: () => string | undefined
  readonly fileName: () => string
  readonly openOptions: () => { readonly kernelModuleUrl?: string }
}

/** The workbook as recovery and versions see it. A snapshot that is opened arrives as unsaved changes. */
export interface XlsxArtifact extends PersistenceArtifact {
  /** A snapshot is being loaded: the workbook has changes from the start. */
  readonly isOpeningSnapshot: boolean
}

export function createXlsxArtifact(ports: XlsxArtifactPorts): XlsxArtifact {
  const { workbook, files, editing } = ports
  let isOpeningSnapshot = false
  /** What is being typed. It would have a large sheet written anew while somebody types, so there it waits for Enter. */
  const pendingActions = () => {
    const { worksheets } = workbook.snapshot.value.workbook
    const size = worksheets.reduce((sum, { cells }) => sum + countCells(cells), 0)
    return size > MOST_CELLS_WHILE_TYPING ? [] : editing.pendingActions()
  }

  return {
    format: 'xlsx',
    get documentId() {
      return ports.documentId()?.trim() || ports.fileName().trim() || 'workbook.xlsx'
    },
    get revision() {
      return workbook.snapshot.value.revision
    },
    get dirty() {
      return files.isDirty.value || pendingActions().length > 0
    },
    get isOpeningSnapshot() {
      return isOpeningSnapshot
    },
    async exportSnapshot({ signal } = {}) {
      await prepareExport(workbook, signal)
      const typed = pendingActions()
      if (!typed.length) return files.exportFile('xlsx', { signal })
      try {
        return await files.exportFile('xlsx', { signal, pending: typed })
      } catch (error) {
        throwIfEditorTaskAborted(signal)
        // Half a formula can't be entered yet; it is kept as text.
        const pending = typed.flatMap((action) => asText(action, editing.text.value))
        if (!pending.length) throw error
        return files.exportFile('xlsx', { signal, pending })
      }
    },
    async openSnapshot(file, { signal } = {}) {
      const before = workbook.session.value
      // Opened beside the workbook, which stays when that fails.
      const opened = await openWorkbookSource(new File([file], ports.fileName(), { type: file.type }), {
        ...ports.openOptions(),
        ...(signal ? { signal } : {}),
      })
      if (signal?.aborted || workbook.session.value !== before) {
        opened.dispose()
        return
      }
      isOpeningSnapshot = true
      try {
        await workbook.open(opened, signal ? { signal } : {})
      } finally {
        isOpeningSnapshot = false
      }
      if (workbook.session.value !== opened) throw new Error('The snapshot could not be opened')
    },
  }
}

/** Keys and scrolling come first. */
const idle = () =>
  new Promise<unknown>((resolve) => {
    if (typeof requestIdleCallback === 'function') requestIdleCallback(resolve, { timeout: 500 })
    else setTimeout(resolve, 30)
  })

/** A large workbook is packed bit by bit, so that nobody notices. */
async function prepareExport({ session }: WorkbookBinding, signal: AbortSignal | undefined): Promise<void> {
  while (session.value?.prepareExport() === false) {
    await idle()
    throwIfEditorTaskAborted(signal)
  }
}

function asText(action: SpreadsheetAction, text: string): readonly SpreadsheetAction[] {
  if (action.type !== 'cell.set') return []
  const { sheet, address } = action
  return [{ type: 'cell.set', sheet, address, cell: { value: text, style: { quotePrefix: true } } }]
}
