/*
 * Offers hosts calls that read the open workbook, run commands on it, export it and move the
 * selection to a place in it. Commands, context and manifest need the command interface and throw
 * while there is none. The workbook and its collaboration state are read from the binding instead,
 * which answers null or undefined without a session.
 */
import { type SpreadsheetAi } from '../session'
import type { WorkbookEditor } from './editor-context'
import type { EditorFiles } from './editor-files'
import { resolveLocator, type WorkbookLocator } from './locator'

/** What hosts read of the open workbook, and where they take people in it. */
export function createWorkbookInterface(
  { selection, view, workbook }: Pick<WorkbookEditor, 'selection' | 'view' | 'workbook'>,
  files: Pick<EditorFiles, 'exportFile'>,
  ports: { readonly ai: () => SpreadsheetAi | undefined; readonly root: () => HTMLElement | undefined },
) {
  // Asks the port at every call, so an interface that has been replaced isn't kept here.
  const requireAi = () => {
    const api = ports.ai()
    if (!api) throw new Error('XlsxEditor is not ready')
    return api
  }
  const focusRange = (range: string, sheet?: string) => selection.focusRange(range, sheet)
  return {
    getContext: () => requireAi().getContext(),
    getManifest: () => requireAi().getCommandManifest(),
    executeCommands: (...values: Parameters<SpreadsheetAi['executeCommands']>) =>
      requireAi().executeCommands(...values),
    // The snapshot holds an empty default workbook before the first one is open, so the session
    // decides whether there is anything to give.
    getWorkbook: () => (workbook.session.value ? workbook.snapshot.value.workbook : null),
    exportCollaborationState: () => workbook.session.value?.exportCollaborationState(),
    focusCell: focusRange,
    focusRange,
    /** False when there is no such place. */
    scrollToLocator(locator: WorkbookLocator) {
      const place = resolveLocator(locator, workbook.snapshot.value.workbook)
      if (place) selection.focusRange(place.range, place.sheetId)
      return place !== undefined
    },
    /** The open sheet as it is seen where the workbook stands in another document. */
    async exportPicture() {
      // Without a root or a grid in it the answer is undefined.
      const grid = ports.root()?.querySelector<HTMLElement>('.qrn-kit-xlsx-grid')
      const { sheetPicture } = await import('./sheet-picture')
      return grid ? sheetPicture(grid) : undefined
    },
    exportXlsx: async () => (await files.exportFile()).arrayBuffer(),
    scrollElement: () => view.scroller.value,
  }
}
