/*
 * Goes through the visible sheets of a workbook and gathers one flat list of findings, in the
 * order of the sheets and, within a sheet, kind by kind. It changes nothing and keeps nothing
 * between calls, so a list is only as fresh as the state that it was made from. Each finding
 * carries the sheet and a range, so that it can be traced back to its place.
 */
import { filtersOf, formatCellAddress, parseRangeAddress, rangesIntersect, type WorkbookState } from '../../../session'

export type AccessibilityIssueKind = 'pictureText' | 'chartTitle' | 'mergedCells' | 'tableHeader' | 'sheetName'

export interface AccessibilityIssue {
  readonly kind: AccessibilityIssueKind
  readonly sheetId: string
  readonly sheetName: string
  /**
   * The whole range for tables and merged cells, the anchor cell for pictures and charts, and A1
   * for a sheet's name.
   */
  readonly range: string
  /** The object that it is about, where there is one. */
  readonly id?: string
  readonly name?: string
}

/** What keeps people who listen to the workbook, or walk through it by keyboard, from understanding it. */
export function findAccessibilityIssues({ worksheets }: Pick<WorkbookState, 'worksheets'>): AccessibilityIssue[] {
  return worksheets
    .filter(({ visibility }) => visibility === 'visible')
    .flatMap((sheet) => {
      const issue = (
        kind: AccessibilityIssueKind,
        range: string,
        object?: { readonly id: string; readonly name: string },
      ) => ({
        kind,
        sheetId: sheet.id,
        sheetName: sheet.name,
        range,
        ...(object ? { id: object.id, name: object.name } : {}),
      })
      // A merge is reported only where it meets a table or a filter: with a table at A3:D9, a
      // merge at A1:D1 passes and one at B4:C4 doesn't.
      const data = [...sheet.tables, ...filtersOf(sheet)].map(({ range }) => parseRangeAddress(range))
      // Names such as “Sheet1” or “工作表 2” count only beside other sheets, hidden ones included.
      // Pictures need a description of their own, while other drawings pass with text inside them.
      // Blanks alone count as nothing.
      return [
        ...(worksheets.length > 1 && /^(?:sheet|工作表)\s*\d+$/i.test(sheet.name) ? [issue('sheetName', 'A1')] : []),
        ...sheet.drawings
          .filter(
            ({ type, altText, text, hidden }) => !hidden && !altText?.trim() && (type === 'image' || !text?.trim()),
          )
          .map((drawing) => issue('pictureText', formatCellAddress(drawing.anchor), drawing)),
        ...sheet.charts
          .filter(({ title }) => !title?.trim())
          .map((chart) => issue('chartTitle', formatCellAddress(chart.anchor), chart)),
        ...sheet.tables.filter(({ headerRow }) => !headerRow).map((table) => issue('tableHeader', table.range, table)),
        // Merged titles do no harm; merged cells within data do.
        ...sheet.merges
          .filter((range) => data.some((area) => rangesIntersect(area, parseRangeAddress(range))))
          .map((range) => issue('mergedCells', range)),
      ]
    })
}
