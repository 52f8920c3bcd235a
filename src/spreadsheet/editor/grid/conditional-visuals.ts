import { ref } from 'vue'
import type { ConditionalVisual, WorkbookState } from '../../session'

/** How long the rules of a sheet may hold up a frame. */
const MOST_MILLISECONDS = 40

/**
 * What conditional formats add to the cells in view. Thousands of rules take longer than a frame may: then the other
 * cells keep their last look, and get the new one in the frames that follow.
 */
export function useConditionalVisuals(read: (address: string) => ConditionalVisual | undefined) {
  const drawnAgain = ref(0)
  const shown = new Map<string, ConditionalVisual>()
  /** Cells whose look is that of the workbook now: later frames go on behind them, however slow the machine is. */
  const current = new Set<string>()
  let shownSheet = ''
  let shownWorkbook: WorkbookState | undefined
  let deadline = 0
  let isWaiting = false

  return {
    /** Comes before the rows of a sheet are drawn. */
    begin(sheet: string, workbook: WorkbookState) {
      void drawnAgain.value
      if (sheet !== shownSheet) shown.clear()
      if (sheet !== shownSheet || workbook !== shownWorkbook) current.clear()
      shownSheet = sheet
      shownWorkbook = workbook
      deadline = performance.now() + MOST_MILLISECONDS
    },
    visual(address: string): ConditionalVisual {
      if (current.has(address)) return shown.get(address)!
      if (performance.now() < deadline) {
        const visual = read(address) ?? {}
        shown.set(address, visual)
        current.add(address)
        return visual
      }
      if (!isWaiting) {
        isWaiting = true
        requestAnimationFrame(() => {
          isWaiting = false
          drawnAgain.value++
        })
      }
      return shown.get(address) ?? {}
    },
  }
}
