import { shallowRef, type ShallowRef } from 'vue'
import type { PageSource, TextCopy } from '@/graphics/page-pdf/view'
import type { FontResolver } from '@/text/fonts'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import type { ChartRecord } from '../../session'
import type { GridView } from '../grid/grid-view'
import type { WorkbookBinding } from '../workbook-binding'
import { preparePrintedSheet, printedChart, type PrintedSheet } from './printed-sheet'
import type { DistinctCells } from './repeated-cells'

/** More would keep the page busy for minutes. Paper needs all pages at once, a file a few at a time. */
const MOST_PAGES = { paper: 400, file: 2000 }

const loadPagePdf = fetchedAhead(() => import('@/graphics/page-pdf/view'))
/** What draws the pages of a job. */
export const loadPrintLayer = () => import('./PrintLayer.vue')

export type PrintRefusal = 'nothingToPrint' | 'tooManyPages'

/** What is being made for paper or a file. */
export interface PrintJob {
  readonly sheets: readonly PrintedSheet[]
  readonly charts: readonly ChartRecord[]
  /** A file is made of what is drawn beside the window; printing needs nothing of it on the screen. */
  readonly isCaptured: boolean
  /** Takes the pages. For paper, everything on them is drawn already. */
  finish(pages: PageSource): Promise<void>
}

/** What in a cell's style only says where it is. */
const PLACE = /(?:^|(?<=;))(?:left|top|width|height):[^;]*;/g
/** Cells differ by their own classes and styles only, and there are hundreds on a page. */
function lookOf(element: Element): string | undefined {
  const { className, parentElement } = element
  if (className === 'qrn-kit-xlsx-cell-value') {
    return `${lookOf(parentElement!)} ${element.getAttribute('style')}`
  }
  return /^qrn-kit-xlsx-(?:row|cell)\b/.test(className)
    ? `${className} ${element.getAttribute('style')?.replace(PLACE, '')}`
    : undefined
}

/** Printed parts of a sheet know which of their cells are drawn after others. */
const distinctAround = (element: Element): DistinctCells | undefined =>
  (element.closest('.qrn-kit-xlsx-printed-part') as { readonly distinct?: DistinctCells } | null)?.distinct
const copiesIn = (element: Element): readonly (readonly TextCopy[])[] | undefined =>
  element instanceof HTMLElement && element.classList.contains('qrn-kit-xlsx-row')
    ? // Styles have six digits only.
      distinctAround(element)?.copies.get(element.offsetTop)
    : undefined
function modelName(element: Element): string | undefined {
  const { address } = element.className === 'qrn-kit-xlsx-cell' ? (element as HTMLElement).dataset : {}
  return address === undefined ? undefined : distinctAround(element)?.models.get(address)
}

export interface WorkbookPrinting {
  readonly job: Readonly<ShallowRef<PrintJob | undefined>>
  /** Opens the system's dialog for the active sheet, or for all that are shown. */
  print(scope?: 'sheet' | 'workbook'): Promise<void>
  /** The active sheet as a file, or all that are shown. */
  exportPdf(options?: ExportOptions, scope?: 'sheet' | 'workbook'): Promise<Blob>
}

export interface PrintingOptions {
  readonly title: () => string
  readonly fontResolver: () => FontResolver | undefined
  readonly describe: (reason: PrintRefusal, pages: number) => string
  readonly refuse: (message: string) => void
}

export function useWorkbookPrinting(
  workbook: WorkbookBinding,
  view: GridView,
  { title, fontResolver, describe, refuse }: PrintingOptions,
): WorkbookPrinting {
  const job = shallowRef<PrintJob>()

  /** What to print, or why not. */
  function prepare(
    scope: 'sheet' | 'workbook',
    target: keyof typeof MOST_PAGES,
  ): Pick<PrintJob, 'sheets' | 'charts'> | string {
    const { chartSheet, sheet, visibleSheets, snapshot } = workbook
    if (scope === 'sheet' && chartSheet.value) return { sheets: [], charts: [printedChart(chartSheet.value)] }
    const wanted = scope === 'sheet' ? [sheet.value] : visibleSheets.value
    const sheets = wanted
      .map((one) => preparePrintedSheet(workbook, view, one))
      .filter(({ layout }) => layout.pages.length > 0)
    const charts = scope === 'sheet' ? [] : (snapshot.value.workbook.chartSheets ?? []).map(printedChart)
    const pages = sheets.reduce((sum, { layout }) => sum + layout.pages.length, charts.length)
    if (!pages) return describe('nothingToPrint', 0)
    return pages > MOST_PAGES[target] ? describe('tooManyPages', pages) : { sheets, charts }
  }

  async function writeFile(pages: PageSource, options: ExportOptions): Promise<Blob> {
    const [{ exportPages }, { createOfficeFontResolver }] = await Promise.all([
      loadPagePdf(),
      import('@/text/fonts/view'),
    ])
    const fonts = { fontResolver: createOfficeFontResolver(fontResolver()) }
    return (await exportPages(pages, { ...options, ...fonts, lookOf, modelName, copiesIn, title: title() })).blob
  }

  return {
    job,
    async print(scope = 'sheet') {
      await loadPrintLayer()
      if (job.value || !workbook.session.value) return
      const made = prepare(scope, 'paper')
      if (typeof made === 'string') return refuse(made)
      job.value = {
        ...made,
        isCaptured: false,
        async finish() {
          window.print()
          job.value = undefined
        },
      }
    },
    async exportPdf(options = {}, scope = 'sheet') {
      await loadPrintLayer()
      if (job.value || !workbook.session.value) throw new Error(describe('nothingToPrint', 0))
      const made = prepare(scope, 'file')
      if (typeof made === 'string') throw new Error(made)
      try {
        const pages = await new Promise<PageSource>((resolve, fail) => {
          job.value = { ...made, isCaptured: true, finish: async (drawn) => resolve(drawn) }
          options.signal?.addEventListener('abort', () => fail(options.signal!.reason))
        })
        return await writeFile(pages, options)
      } finally {
        job.value = undefined
      }
    },
  }
}
