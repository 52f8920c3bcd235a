/*
 * Builds the read commands for objects on sheets, for pivot tables and for showing cells on
 * screen. Two tables describe the plain lists and single records, and the commands that need more
 * are written out after them. Their input goes to the session's view as a query nearly as it came,
 * with pivot tables measured first and picture bytes taken out of single records. Only
 * `view.reveal` goes elsewhere: it calls the function that the caller may hand in.
 */
import { type AiCommand, aiReadCommand, type AiSchema } from '@/core/ai'
import { SpreadsheetAiError } from '../errors'
import { parseRangeAddress } from '../model'
import type { XlsxKernelSession } from '../session'
import type { WorkbookModel } from '../workbook-model'
import type { SpreadsheetAiContext } from './context'

/** Shows cells to people, where an editor stands open. */
export type RevealCells = (place: {
  readonly sheetId: string
  readonly range: string
  /** Whether they are selected, too. */
  readonly highlight: boolean
}) => unknown

/** A pivot table over more source cells is too much for one call. */
const MOST_SOURCE_CELLS = 1_000_000

const text = (description: string): AiSchema => ({ type: 'string', minLength: 1, description })
const sheet = text('Worksheet ID or case-insensitive worksheet name.')
const paging = {
  from: { type: 'integer', minimum: 0, description: 'Zero-based item offset used to continue a paged read.' },
  limit: { type: 'integer', minimum: 1, description: 'Maximum items returned in this page.' },
} satisfies Record<string, AiSchema>

/**
 * A key is both the name of the command and the type of the query that answers it, so a new entry
 * works only if the view knows a query of that type.
 */
const LISTS: Readonly<Record<string, readonly [title: string, description: string]>> = {
  'comments.list': ['List comments', 'List the comment threads of one worksheet or of all.'],
  'charts.list': ['List charts', 'List the charts of one worksheet or of all.'],
  'drawings.list': ['List drawings', 'List the pictures and shapes of one worksheet or of all, without picture bytes.'],
  'tables.list': ['List tables', 'List the tables of one worksheet or of all.'],
  'conditionalFormats.list': [
    'List conditional formats',
    'List the conditional formats of one worksheet or of all, with their rule IDs.',
  ],
  'dataValidations.list': ['List data validations', 'List the rules for what cells accept.'],
  'pivots.list': ['List pivot tables', 'List the pivot tables with their sources and fields.'],
  'names.list': ['List defined names', 'List the names that formulas can use, or those of one worksheet alone.'],
}

/**
 * The third entry is the name of the required argument, which goes on to the query unchanged. It
 * isn't the same throughout: comments are asked for by `commentId`, the others by the name of
 * their kind.
 */
const RECORDS: Readonly<Record<string, readonly [title: string, description: string, member: string, of: string]>> = {
  'comment.get': [
    'Read comment',
    'Read one comment.',
    'commentId',
    'Stable threaded-comment ID returned by comments.list.',
  ],
  'chart.get': ['Read chart', 'Read the settings of a chart.', 'chart', 'Chart ID or name returned by charts.list.'],
  'drawing.get': [
    'Read drawing',
    'Read the settings of a picture or shape, without picture bytes.',
    'drawing',
    'Drawing ID returned by drawings.list.',
  ],
  'table.get': [
    'Read table',
    'Read the range, columns and options of a table.',
    'table',
    'Worksheet table ID or name.',
  ],
}

const pivotTable = text('PivotTable ID or name.')
const keyOf = (axis: string): AiSchema => ({
  type: 'array',
  items: { anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'boolean' }, { type: 'null' }] },
  description: `Ordered source values identifying the PivotTable ${axis} item.`,
})

/** Refuses pivot tables whose source is too large. One that isn't there is refused by the read itself. */
function checkSource(model: WorkbookModel, name: unknown) {
  const { range } = model.getPivotTable(name as string)?.source ?? {}
  if (!range) return
  const { start, end } = parseRangeAddress(range)
  // Both ends belong to the range, hence the + 1: A1:D5 has 5 rows and 4 columns, so 20 cells,
  // with the heading row counted. Exactly 1,000,000 cells are still accepted.
  const count = (end.row - start.row + 1) * (end.column - start.column + 1)
  if (count <= MOST_SOURCE_CELLS) return
  const message = `PivotTable source contains ${count} cells; scan maximum is ${MOST_SOURCE_CELLS}`
  throw new SpreadsheetAiError('LimitExceeded', message)
}

/** Reads of charts, comments, tables and the like, and of what pivot tables hold. */
export function spreadsheetObjectReads(
  session: XlsxKernelSession,
  reveal: RevealCells | undefined,
): AiCommand<SpreadsheetAiContext>[] {
  // Taken from the function's own second parameter, so the rows below follow its type if that
  // changes.
  type Row = Parameters<typeof aiReadCommand<SpreadsheetAiContext>>[1]
  const read = (type: string, row: Row) => aiReadCommand<SpreadsheetAiContext>(type, row)
  // The view is looked up when a command runs, not when the commands are built, so a read answers
  // from what the session has at that moment.
  const query = (command: Readonly<Record<string, unknown>>) =>
    session.view.query<object>(command as Parameters<WorkbookModel['query']>[0])
  // In place of the bytes, `hasData` tells that there are some. Records without `data` come back
  // with their fields as they were, so comments, charts and tables can go the same way.
  const withoutBytes = ({ data, ...record }: { data?: unknown }) =>
    data === undefined ? record : { ...record, hasData: true }
  // The size is checked before the query runs, so a source that is too large is refused before it
  // is scanned.
  const queryPivot: Row['run'] = (command) => {
    checkSource(session.view, command.pivotTable)
    return query(command)
  }

  return [
    ...Object.entries(LISTS).map(([type, [title, description]]) =>
      read(type, { group: 'objects', title, description, optional: { sheet, ...paging }, run: query }),
    ),
    ...Object.entries(RECORDS).map(([type, [title, description, member, of]]) =>
      read(type, {
        group: 'objects',
        title,
        description,
        required: { [member]: text(of) },
        optional: { sheet },
        run: (command) => withoutBytes(query(command)),
      }),
    ),
    read('chart.data', {
      group: 'objects',
      title: 'Read chart values',
      description: 'Read the categories and values that a chart draws now.',
      required: { sheet, chart: text('Chart ID or name returned by charts.list.') },
      run: query,
    }),
    read('pivot.get', {
      group: 'pivots',
      title: 'Read pivot table',
      description: 'Read the items of a pivot table and the values where they cross.',
      required: { pivotTable },
      run: queryPivot,
    }),
    read('pivot.drillDown', {
      group: 'pivots',
      title: 'Read pivot source rows',
      description: 'Read the source rows behind one value of a pivot table, by the keys that pivot.get gives.',
      required: { pivotTable, rowKey: keyOf('row'), columnKey: keyOf('column') },
      optional: paging,
      run: queryPivot,
    }),
    read('view.reveal', {
      group: 'view',
      title: 'Show on screen',
      description: 'Bring a range into view, and select it unless highlight is false.',
      required: { sheet, range: text('A1-style worksheet range such as A1:D20.') },
      optional: {
        highlight: { type: 'boolean', description: 'Whether the mounted grid highlights the revealed range.' },
      },
      // Gives the reason why the command can't be used while no function for showing cells was
      // handed in. The `reveal!` below relies on this having been asked first.
      unavailable: () => (reveal ? undefined : 'No grid is open in which cells could be shown.'),
      async run({ sheet: reference, range, highlight = true }) {
        // Callers may give a name or an id. Looking the sheet up turns either into the id, which
        // the grid and the returned locator use.
        const { id: sheetId } = session.view.sheet(reference as string)
        // Waiting here means that `revealed` is reported after the grid is done, and that a
        // failure there reaches the caller instead.
        await reveal!({ sheetId, range: range as string, highlight: highlight as boolean })
        return { revealed: true, locator: { sheetId, range } }
      },
    }),
  ]
}
