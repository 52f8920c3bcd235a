import type { ChartData, ChartRecord, WorkbookState } from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'
import { findSheet } from '../actions/context'
import type { FormulaEngine } from '../calculation'
import { parseArea } from '../package/references'
import type { StyleRecords } from '../records/style-records'
import type { Area, Sheet, Workbook } from '../store'

/** What reads look at: the live workbook, or one that stands at a checkpoint. */
export interface WorkbookView {
  readonly workbook: Workbook
  readonly engine: FormulaEngine
  readonly looks: StyleRecords
  /** The record of all, as the application has it. */
  record(): WorkbookState
  /** The values that the file keeps for a chart, whose sources may lie in another workbook. */
  cachedChartData(chart: ChartRecord): ChartData | undefined
  /** The chart of the file that one began as: its part, and what was read from it. */
  chartOrigin(id: string): { readonly text: string; readonly record: ChartRecord } | undefined
}

export function invalid(message: string): KernelFailure {
  return new KernelFailure('InvalidArgument', message)
}

export function sheetOf({ workbook }: WorkbookView, reference: string | number): Sheet {
  const sheet = findSheet(workbook, reference)
  if (!sheet) throw invalid(`Worksheet not found: ${reference}`)
  return sheet
}

export function rangeOf(text: string): Area {
  const area = parseArea(String(text).trim())
  if (!area) throw invalid(`Invalid range address: ${text}`)
  return area
}

export function cellOf(text: string): { readonly row: number; readonly column: number } {
  const { top, left, bottom, right } = rangeOf(text)
  if (top !== bottom || left !== right) throw invalid(`Invalid cell address: ${text}`)
  return { row: top, column: left }
}

export interface Paging {
  readonly from?: number
  readonly limit?: number
}

/** One page of a list. `total` counts all items. */
export function pageOf<T>(items: readonly T[], { from = 0, limit = Infinity }: Paging) {
  const end = Math.min(from + limit, items.length)
  return {
    items: items.slice(from, end),
    total: items.length,
    ...(end < items.length ? { truncated: true, nextFrom: end } : { truncated: false }),
  }
}
