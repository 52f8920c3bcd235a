/*
 * Highlights given pieces of text inside the drawn cells of the sheet that is shown. The painter's
 * callback gathers the marks by cell and text, finds each text in the elements of its cell, and
 * splits the ranges between the ordinary and the current highlight. A watcher schedules the
 * painter when the marks, the sheet, or the rows and columns of the view change, and the end of
 * the scope disposes it.
 */
import { onScopeDispose, watch } from 'vue'
import { createHighlightPainter, findTextRanges, HIGHLIGHT_MARK, HIGHLIGHT_MARK_CURRENT } from '@/ui/tools'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'

/** A piece of a cell's text that somebody points at. */
export interface TextMark {
  readonly sheetId: string
  readonly address: string
  readonly text: string
  /** Orders marks of the same text in one cell. */
  readonly startOffset: number
  readonly active?: boolean
}

const escapeExpression = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)

/** Paints the marks of the shown sheet over the texts of its cells. */
export function useTextMarks(workbook: WorkbookBinding, view: GridView, marks: () => readonly TextMark[]): void {
  const painter = createHighlightPainter([HIGHLIGHT_MARK, HIGHLIGHT_MARK_CURRENT], () => {
    const groups = new Map<string, TextMark[]>()
    for (const mark of marks()) {
      // An empty text would make an expression that matches at every position.
      if (mark.sheetId !== workbook.sheet.value.id || !mark.text) continue
      const key = `${mark.address} ${mark.text}`
      groups.set(key, [...(groups.get(key) ?? []), mark])
    }
    const rest: Range[] = []
    const current: Range[] = []
    for (const group of groups.values()) {
      const { address, text } = group[0]!
      // Frozen panes draw their cells once more.
      const cells = view.scroller.value?.querySelectorAll(`[data-address="${address}"]`) ?? []
      // The rank of the active mark picks the occurrence: with marks at 0 and 8 and the second one
      // active, the match with index 1 is current. Without an active mark this is -1, which no
      // match has.
      const active = group
        .toSorted((one, other) => one.startOffset - other.startOffset)
        .findIndex((mark) => mark.active === true)
      for (const cell of cells) {
        const ranges = findTextRanges(cell, new RegExp(escapeExpression(text), 'g'))
        ranges.forEach((range, index) => (index === active ? current : rest).push(range))
      }
    }
    return new Map([
      [HIGHLIGHT_MARK, rest],
      [HIGHLIGHT_MARK_CURRENT, current],
    ])
  })
  let wasMarked = false
  watch(
    [marks, () => workbook.sheet.value.id, view.rows, view.columns],
    () => {
      // Runs once more after the last mark is gone, so that the old highlight is cleared.
      if (wasMarked || marks().length) painter.schedule()
      wasMarked = marks().length > 0
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => painter.dispose())
}
