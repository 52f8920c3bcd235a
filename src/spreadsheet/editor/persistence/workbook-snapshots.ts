import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { countCells, type SpreadsheetAction } from '../../session'
import type { EditorFiles } from '../editor-files'
import type { CellEditing } from '../grid/typing/cell-editing'
import type { WorkbookBinding } from '../workbook-binding'

const MOST_CELLS_WHILE_TYPING = 50_000

/** What was being typed, as plain values. */
interface TypedEntry {
  readonly entered: readonly SpreadsheetAction[]
  readonly text: string
}

const isTypedEntry = (kept: unknown): kept is TypedEntry =>
  typeof kept === 'object' && kept !== null && 'entered' in kept

interface SnapshotPorts {
  readonly workbook: WorkbookBinding
  readonly files: EditorFiles
  readonly editing: CellEditing
}

/** The workbook as it is kept while somebody works, with what is being typed. */
export function createWorkbookSnapshots({ workbook, files, editing }: SnapshotPorts) {
  /** What is being typed. It would have a large sheet written anew while somebody types, so there it waits for Enter. */
  const pendingActions = () => {
    const { worksheets } = workbook.snapshot.value.workbook
    const size = worksheets.reduce((sum, { cells }) => sum + countCells(cells), 0)
    return size > MOST_CELLS_WHILE_TYPING ? [] : editing.pendingActions()
  }

  return {
    /** For workspaces that keep drafts themselves, and beside them what documents don't hold. */
    typedEntries(): readonly TypedEntry[] {
      const entered = editing.pendingActions()
      return entered.length > 0 ? [{ entered, text: editing.text.value }] : []
    },
    /** Enters what was being typed, and gives back whatever else was kept. */
    enterTyped(kept: readonly unknown[]): readonly unknown[] {
      for (const { entered, text } of kept.filter(isTypedEntry)) {
        try {
          workbook.session.value?.apply({ actions: entered })
        } catch {
          // Half a formula is text, too.
          workbook.session.value?.apply({ actions: entered.flatMap((action) => asText(action, text)) })
        }
      }
      return kept.filter((one) => !isTypedEntry(one))
    },
    isDirty: () => files.isDirty.value || pendingActions().length > 0,
    async exportSnapshot({ signal }: { readonly signal?: AbortSignal } = {}): Promise<Blob> {
      await prepareExport(workbook, signal)
      const typed = pendingActions()
      if (!typed.length) return files.exportFile('xlsx', { ...(signal && { signal }) })
      try {
        return await files.exportFile('xlsx', { ...(signal && { signal }), pending: typed })
      } catch (error) {
        throwIfEditorTaskAborted(signal)
        // Half a formula can't be entered yet; it is kept as text.
        const pending = typed.flatMap((action) => asText(action, editing.text.value))
        if (!pending.length) throw error
        return files.exportFile('xlsx', { ...(signal && { signal }), pending })
      }
    },
  }
}

/** Keys and scrolling come first, unless nobody sees the page: then it may end at any time. */
const idle = () =>
  new Promise<void>((resolve) => {
    if (document.visibilityState === 'hidden') return resolve()
    const goOn = () => {
      document.removeEventListener('visibilitychange', goOn)
      resolve()
    }
    document.addEventListener('visibilitychange', goOn)
    if (typeof requestIdleCallback === 'function') requestIdleCallback(goOn, { timeout: 500 })
    else setTimeout(goOn, 30)
  })

/**
 * A large workbook is packed bit by bit, so that nobody notices. During long work the page is never idle, but nobody
 * types then either.
 */
async function prepareExport({ session, work }: WorkbookBinding, signal: AbortSignal | undefined): Promise<void> {
  while (session.value?.prepareExport() === false) {
    await (work.value ? new Promise((resolve) => setTimeout(resolve)) : idle())
    throwIfEditorTaskAborted(signal)
  }
}

function asText(action: SpreadsheetAction, text: string): readonly SpreadsheetAction[] {
  if (action.type !== 'cell.set') return []
  const { sheet, address } = action
  return [{ type: 'cell.set', sheet, address, cell: { value: text, style: { quotePrefix: true } } }]
}
