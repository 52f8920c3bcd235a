import { nextTick, onBeforeUnmount } from 'vue'
import type { WorkbookSelection, WorkbookState } from '../../session'
import { createPaneScrollSync } from './pane-scroll-sync'

/** What the comparison needs of each of its two workbooks. */
export interface ComparedPane {
  getWorkbook(): WorkbookState | null
  focusRange(range: string, sheet?: string): void
  scrollElement(): HTMLElement | undefined
}

export interface ComparePanes {
  /** Once a pane has opened its workbook. */
  connect(): Promise<void>
  /** Selects the same cells in the other workbook. */
  mirror(from: 'source' | 'target', selection: WorkbookSelection): void
}

/** Keeps two workbooks side by side at the same cells. Sheets belong together by their number in the file. */
export function useComparePanes(
  source: () => ComparedPane | undefined,
  target: () => ComparedPane | undefined,
  scrollsTogether: () => boolean,
): ComparePanes {
  let isMirroring = false
  const sync = createPaneScrollSync({
    project: ({ scrollTop, scrollLeft }) => ({ top: scrollTop, left: scrollLeft }),
    enabled: () => scrollsTogether() && !isMirroring,
  })
  onBeforeUnmount(() => sync.detach())
  const numberOf = (pane: ComparedPane, id: string) =>
    pane.getWorkbook()?.worksheets.find((sheet) => sheet.id === id)?.sourceSheetId

  return {
    async connect() {
      await nextTick()
      const [one, other] = [source()?.scrollElement(), target()?.scrollElement()]
      if (one && other) sync.attach(one, other)
    },
    mirror(from, { sheetId, range }) {
      const [own, other] = from === 'source' ? [source(), target()] : [target(), source()]
      if (!own || !other || isMirroring) return
      const number = numberOf(own, sheetId)
      const sheet = number && other.getWorkbook()?.worksheets.find(({ sourceSheetId }) => sourceSheetId === number)
      if (!sheet) return
      isMirroring = true
      requestAnimationFrame(() => (isMirroring = false))
      other.focusRange(range, sheet.id)
    },
  }
}
