/*
 * Lists and fetches the objects that sheets hold, and gives a chart's markup or data. `listOf` and
 * `recordOf` take the name of a list in the worksheet records and return a handler for
 * `objectReads`; both gather over the sheets that `sheetsOf` picks from `view.record()`. The chart
 * reads also need the live sheet, because `readChartData` works on the workbook and its engine.
 */
import type { ChartRecord, WorksheetState } from '@/spreadsheet/session/model'
import { readChartData } from '../objects/chart-data'
import { writeChart } from '../objects/chart-writer'
import type { Sheet } from '../store'
import { invalid, pageOf, type Paging, sheetOf, type WorkbookView } from './workbook-view'

type ObjectList =
  | 'threadedComments'
  | 'charts'
  | 'drawings'
  | 'conditionalFormatting'
  | 'tables'
  | 'pivotTables'
  | 'dataValidations'

interface ListRead extends Paging {
  readonly sheet?: string
}

function sheetsOf(view: WorkbookView, reference: string | undefined): readonly WorksheetState[] {
  const { worksheets } = view.record()
  if (reference === undefined) return worksheets
  // One pass tests both, so the first sheet that fits by id or by name wins. Ids must match
  // exactly.
  const found = worksheets.find(({ id, name }) => id === reference || name.toLowerCase() === reference.toLowerCase())
  if (!found) throw invalid(`Worksheet not found: ${reference}`)
  return [found]
}

/** Records with the id of their sheet; pictures without their bytes. */
const listOf = (list: ObjectList) => (view: WorkbookView, read: ListRead) =>
  pageOf(
    sheetsOf(view, read.sheet).flatMap((sheet) =>
      (sheet[list] as readonly object[]).map((record) => {
        const { data: _, ...shown } = record as { data?: unknown }
        return { ...shown, sheetId: sheet.id }
      }),
    ),
    read,
  )

/** One record, by id, then by name in any letter case. */
const recordOf =
  (list: ObjectList, member: string) => (view: WorkbookView, read: ListRead & Readonly<Record<string, unknown>>) => {
    const reference = String(read[member])
    // Unlike the lists, this keeps a record whole, including a `data` member.
    const all = sheetsOf(view, read.sheet).flatMap((sheet) =>
      (sheet[list] as readonly { readonly id: string; readonly name?: string }[]).map((record) => ({
        ...record,
        sheetId: sheet.id,
      })),
    )
    const found =
      all.find(({ id }) => id === reference) ?? all.find(({ name }) => name?.toLowerCase() === reference.toLowerCase())
    if (!found) throw invalid(`Not found: ${reference}`)
    return found
  }

interface ChartRead {
  readonly sheet: string
  readonly chart: string
}

/** By id, then by name in any letter case. */
function chartOf(view: WorkbookView, { sheet: reference, chart: id }: ChartRead) {
  const sheet = sheetOf(view, reference)
  // A sheet with key 3 has the id "sheet-3" in the records. `sheetsOf` throws when it finds none,
  // so the first entry exists.
  const record = sheetsOf(view, `sheet-${sheet.key}`)[0]!
  const chart =
    record.charts.find((one) => one.id === id) ??
    record.charts.find(({ name }) => name.toLowerCase() === id.toLowerCase()) ??
    view.record().chartSheets?.find((one) => one.chart.id === id)?.chart
  // Charts of chart sheets are tried last and by exact id only, since they lie outside the
  // worksheet's own list. The sheet returned with one is still the sheet that the read named.
  if (!chart) throw invalid(`Chart not found: ${id}`)
  return { sheet, chart }
}

/**
 * The cached values go in as a function, so they are looked up only if `readChartData` asks for
 * them.
 */
const dataOf = (view: WorkbookView, sheet: Sheet, chart: ChartRecord) =>
  readChartData(view.workbook, view.engine, sheet, chart, () => view.cachedChartData(chart))

export const objectReads = {
  'chart.markup'(view: WorkbookView, read: ChartRead) {
    const { sheet, chart } = chartOf(view, read)
    const data = dataOf(view, sheet, chart)
    const origin = view.chartOrigin(chart.id)
    return { markup: writeChart(chart, data, origin?.text, origin?.record) }
  },
  'chart.data'(view: WorkbookView, read: ChartRead) {
    const { sheet, chart } = chartOf(view, read)
    const data = dataOf(view, sheet, chart)
    // Missing data is an error here, whereas `chart.markup` hands it on to `writeChart`.
    if (!data) throw invalid(`The source of the chart "${chart.name}" can't be read`)
    return data
  },
  'comments.list': listOf('threadedComments'),
  'charts.list': listOf('charts'),
  'drawings.list': listOf('drawings'),
  'conditionalFormats.list': listOf('conditionalFormatting'),
  'tables.list': listOf('tables'),
  'pivots.list': listOf('pivotTables'),
  'dataValidations.list': listOf('dataValidations'),
  'names.list': (view: WorkbookView, read: ListRead) => {
    // The set matters only when a sheet is named: then names without a scope drop out, and those
    // of that sheet remain. Without a sheet, all defined names are listed.
    const sheets = new Set(sheetsOf(view, read.sheet).map(({ id }) => id))
    const names = view.record().definedNames
    return pageOf(
      read.sheet === undefined ? names : names.filter((name) => name.scopeSheetId && sheets.has(name.scopeSheetId)),
      read,
    )
  },
  'comment.get': recordOf('threadedComments', 'commentId'),
  'chart.get': recordOf('charts', 'chart'),
  'drawing.get': recordOf('drawings', 'drawing'),
  'table.get': recordOf('tables', 'table'),
}
