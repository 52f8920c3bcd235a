import { shallowRef, type ShallowRef } from 'vue'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'
import { layOutPages, type PrintLayout } from './print-pages'

/** A chart sheet fills a broad page. */
const CHART_PAPER: PrintLayout = {
  paper: { width: 1056, height: 816 },
  margins: { top: 72, bottom: 72, left: 67, right: 67, header: 29, footer: 29 },
  scale: 1,
  pages: [],
}

/** More would keep the page busy for minutes. */
const MOST_PAGES = 400

export interface WorkbookPrinting {
  /** What is being made for paper. */
  readonly layout: Readonly<ShallowRef<PrintLayout | undefined>>
  /** Opens the system's dialog for the active sheet, once all its pages are there. */
  print(): void
  finish(): void
}

export function useWorkbookPrinting(
  { sheet, session, chartSheet }: WorkbookBinding,
  view: GridView,
  refuse: (reason: 'nothingToPrint' | 'tooManyPages', pages: number) => void,
): WorkbookPrinting {
  const layout = shallowRef<PrintLayout>()
  return {
    layout,
    print() {
      if (layout.value || !session.value) return
      if (chartSheet.value) {
        layout.value = CHART_PAPER
        return
      }
      const { rows, columns } = view.geometry.value
      const made = layOutPages(sheet.value, rows, columns)
      const { length } = made.pages
      if (!length) refuse('nothingToPrint', 0)
      else if (length > MOST_PAGES) refuse('tooManyPages', length)
      else layout.value = made
    },
    finish: () => (layout.value = undefined),
  }
}
