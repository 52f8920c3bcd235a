import { shallowRef, type ShallowRef } from 'vue'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'
import { layOutPages, type PrintLayout } from './print-pages'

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
  { sheet, session }: WorkbookBinding,
  view: GridView,
  refuse: (reason: 'nothingToPrint' | 'tooManyPages', pages: number) => void,
): WorkbookPrinting {
  const layout = shallowRef<PrintLayout>()
  return {
    layout,
    print() {
      if (layout.value || !session.value) return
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
