import {
  cellAt,
  type CellInput,
  countCells,
  type CopiedSheet,
  filledRange,
  type FollowCells,
  formatRangeAddress,
  type SpreadsheetAction,
  type WorkbookState,
  type WorksheetState,
} from '../session'

/** Copies of larger sheets would take too long to travel: they have what stands on the sheet by then. */
const MOST_CELLS = 20_000

const isLarge = ({ cells }: WorksheetState) => countCells(cells, MOST_CELLS) > MOST_CELLS

/** As others get it. */
const written = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** The text of a sheet, whatever it is called. */
const contentOf = (sheet: WorksheetState) => JSON.stringify({ ...sheet, name: '' })

/**
 * A copy of a sheet has what stood there when it was made, also when others have changed the sheet since, or deleted it.
 * `before` and `after` are the workbook around that step.
 */
export function withSheetCopied(
  actions: readonly SpreadsheetAction[],
  before: WorkbookState,
  after: WorkbookState,
  now: WorkbookState,
): readonly SpreadsheetAction[] {
  const [action, ...others] = actions
  // What else the same step does to the copy isn't to be done twice.
  if (action?.type !== 'sheet.duplicate' || others.length > 0 || action.copied) return actions
  const sheetIn = (workbook: WorkbookState, sheetId: string) => workbook.worksheets.find(({ id }) => id === sheetId)
  const [original, present] = [before, now].map((workbook) => sheetIn(workbook, action.sheet))
  const copy = sheetIn(after, `sheet-${action.sheetId}`)
  if (!original || !copy || original === present) return actions
  if (present && (isLarge(copy) || contentOf(original) === contentOf(present))) return actions
  const place = before.worksheets.indexOf(original)
  const neighbour = before.worksheets.slice(0, place + 1).findLast(({ id }) => sheetIn(now, id))
  const copied: CopiedSheet = {
    sheet: copy,
    names: after.definedNames.filter(({ scopeSheetId }) => scopeSheetId === copy.id),
    charts: Object.fromEntries(copy.charts.map(({ id }, index) => [id, original.charts[index]?.id ?? id])),
  }
  return [{ ...action, sheet: (neighbour ?? now.worksheets[0]!).id, copied: written(copied) }]
}

/** As many rows of a copy are written out. */
const MOST_ROWS = 100

/** Copied cells have what stood in them, also when others have deleted the originals since. `after` is the workbook with the copy. */
export function withCellsCopied(
  actions: readonly SpreadsheetAction[],
  follow: FollowCells,
  after: WorkbookState,
): readonly SpreadsheetAction[] {
  const [action, ...others] = actions
  if (action?.type !== 'range.copy' || others.length > 0) return actions
  const { type: _, sourceSheet, sourceRange, targetSheet, targetRange, mode = 'all', ...how } = action
  const isPlain = mode === 'all' && Object.values(how).every((value) => !value)
  const sheet = after.worksheets.find(({ id }) => id === targetSheet)
  if (!isPlain || !sheet || follow({ sheetId: sourceSheet, range: sourceRange }, { isSorted: true })) return actions
  const { start, end } = filledRange(action, targetRange)
  if (end.row - start.row >= MOST_ROWS) return actions
  const cells = Array.from({ length: end.row - start.row + 1 }, (_row, row) =>
    Array.from({ length: end.column - start.column + 1 }, (_column, column): CellInput => {
      const {
        value = null,
        formula,
        style,
        richText,
        hyperlink,
        note,
      } = cellAt(sheet.cells, start.row + row, start.column + column) ?? {}
      return { ...(formula === undefined ? { value } : { formula }), style, richText, hyperlink, note }
    }),
  )
  return written([{ type: 'range.setCells', sheet: targetSheet, range: formatRangeAddress({ start, end }), cells }])
}
