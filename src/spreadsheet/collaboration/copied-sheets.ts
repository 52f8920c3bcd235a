import {
  countCells,
  type CopiedSheet,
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
