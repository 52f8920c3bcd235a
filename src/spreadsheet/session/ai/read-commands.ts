/*
 * Builds the commands by which a caller can read a workbook without changing it. A table keyed by
 * command type holds the texts and argument schemas, and one mapping turns its rows into commands.
 * A row without a run of its own goes to the workbook model's query as it came, while the others
 * first adjust the page size. Selection and history are answered by the session, and the reads of
 * objects are appended at the end.
 */
import {
  aiReadCommand,
  EDITOR_FIND_DEFAULT_LIMIT,
  EDITOR_FIND_MAX_LIMIT,
  type AiCommand,
  type AiSchema,
} from '@/core/ai'
import { parseRangeAddress } from '../model'
import type { XlsxKernelSession } from '../session'
import type { WorkbookModel } from '../workbook-model'
import type { SpreadsheetAiContext } from './context'
import { type RevealCells, spreadsheetObjectReads } from './object-reads'

/**
 * minLength 1 leaves an empty string outside the schema, which sheet, range, address and the
 * search query all rely on.
 */
const text = (description: string): AiSchema => ({ type: 'string', minLength: 1, description })
const count = (description: string): AiSchema => ({ type: 'integer', minimum: 0, description })
const sheet = text('Worksheet ID or case-insensitive worksheet name.')
const range = text('A1-style worksheet range such as A1:D20.')
const address = text('A1-style address of one worksheet cell.')
/**
 * from starts at zero but limit at one, so a page of nothing can't be asked for. workbook.find
 * declares its own pair, because its limit has a maximum as well.
 */
const paging = {
  from: count('Zero-based item offset used to continue a paged read.'),
  limit: { type: 'integer', minimum: 1, description: 'Maximum items returned in this page.' } satisfies AiSchema,
}
const recursive: AiSchema = {
  type: 'boolean',
  description: 'Whether to follow dependencies beyond the directly connected cells.',
}

/** Cells that one answer holds at most, unless the caller asks for fewer rows. */
const MOST_CELLS = 5000

/**
 * One row of the table below, whose key is the command type. Everything but run is handed on to
 * aiReadCommand.
 */
interface ReadRow {
  readonly group: string
  readonly title: string
  readonly description: string
  readonly required?: Readonly<Record<string, AiSchema>>
  readonly optional?: Readonly<Record<string, AiSchema>>
  /** Reads that the workbook itself doesn't answer under the same name. */
  readonly run?: (model: WorkbookModel, command: Readonly<Record<string, unknown>>) => unknown
}

/**
 * A key serves twice: as the type that callers send and, where a row has no run, as the type that
 * the model's query receives. Renaming a key therefore changes both.
 */
const rows: Readonly<Record<string, ReadRow>> = {
  'range.get': {
    group: 'cells',
    title: 'Read cells',
    description: `Read the cells of a range, row by row. At most ${MOST_CELLS} cells come in one answer: go on with from.`,
    required: { sheet, range },
    optional: {
      fields: {
        type: 'array',
        items: { enum: ['address', 'value', 'displayValue', 'text', 'formula', 'style', 'editability'] },
        description: 'Cell fields to project; omitted fields are excluded from each returned cell.',
      },
      ...paging,
    },
    // Caps the rows of one answer by the width of the range. A1:D20 is 4 columns wide, so 5000 / 4
    // allows 1250 rows: a caller's limit of 10 stays 10, and one of 9000 becomes 1250.
    run(model, command) {
      const { start, end } = parseRangeAddress(command.range as string)
      const { columnCount } = model.sheet(command.sheet as string)
      // Columns past the last one of the sheet don't count, so that a range of whole rows isn't
      // charged for cells that don't exist. A range that starts beyond the last column would come
      // to zero or less, which the outer max turns into 1 before it is used as a divisor.
      const width = Math.max(1, Math.min(end.column, columnCount - 1) - start.column + 1)
      // With more than 5000 columns the quotient rounds down to 0. One row is still allowed then,
      // so that paging can move on.
      const most = Math.max(1, Math.floor(MOST_CELLS / width))
      const limit = Math.min((command.limit as number | undefined) ?? most, most)
      // limit stands after the spread, so the capped value replaces what the caller sent.
      return model.query({ ...command, type: 'range.get', limit })
    },
  },
  'range.describe': {
    group: 'cells',
    title: 'Describe range',
    description: 'Count and sum up what a range holds, without its cells.',
    required: { sheet, range },
  },
  'range.duplicates.get': {
    group: 'cells',
    title: 'Find duplicate rows',
    description: 'Find rows that are equal in the given columns.',
    required: { sheet, range },
    optional: {
      options: {
        type: 'object',
        description: 'Columns, header handling and case rules used to determine duplicate rows.',
        additionalProperties: false,
        properties: {
          columns: {
            type: 'array',
            items: { type: 'integer', minimum: 0 },
            description: 'Zero-based relative column indexes included in the analysis.',
          },
          hasHeader: {
            type: 'boolean',
            description: 'Whether the first row is a header excluded from data comparison.',
          },
          matchCase: { type: 'boolean', description: 'Whether text matching distinguishes uppercase from lowercase.' },
        },
      },
    },
  },
  'sheet.get': {
    group: 'sheets',
    title: 'Read sheet settings',
    description:
      'Read the settings and structure of a worksheet rather than its cells. Neighbouring rows and columns of the same size, or hidden together, stand under one zero-based span such as "2-40".',
    required: { sheet },
  },
  'workbook.find': {
    group: 'cells',
    title: 'Find in workbook',
    description: 'Find text in cell values and formulas, page by page.',
    required: { query: text('Text or regular expression to find in workbook cells.') },
    optional: {
      options: {
        type: 'object',
        description:
          'Search scope and matching rules, including sheet/range, formulas, case and regular-expression behavior.',
        additionalProperties: false,
        properties: {
          sheet,
          range,
          searchIn: {
            enum: ['all', 'values', 'formulas'],
            description: 'Whether to search cell values, formulas, or both.',
          },
          matchCase: { type: 'boolean', description: 'Whether text matching distinguishes uppercase from lowercase.' },
          wholeCell: { type: 'boolean', description: 'Whether the query must match the complete cell text.' },
          useRegExp: { type: 'boolean', description: 'Whether the query is a regular expression.' },
        },
      },
      from: count('Zero-based match offset used to continue a workbook search.'),
      limit: {
        type: 'integer',
        minimum: 1,
        maximum: EDITOR_FIND_MAX_LIMIT,
        description: 'Maximum workbook matches returned in this page.',
      },
    },
    // The default stands before the spread, the other way round from range.get: a limit in the
    // command wins over it.
    run: (model, command) => model.query({ limit: EDITOR_FIND_DEFAULT_LIMIT, ...command, type: 'workbook.find' }),
  },
  'formula.evaluate': {
    group: 'formulas',
    title: 'Evaluate formula',
    description: 'Show the steps in which a formula is calculated.',
    required: { sheet, address },
  },
  'formula.explain': {
    group: 'formulas',
    title: 'Explain formula',
    description: 'Name the functions and references of a formula.',
    required: { sheet, address },
  },
  'formula.precedents.get': {
    group: 'formulas',
    title: 'Get precedents',
    description: 'Find the cells that a formula reads.',
    required: { sheet, address },
    optional: { recursive },
  },
  'formula.dependents.get': {
    group: 'formulas',
    title: 'Get dependents',
    description: 'Find the formulas that read a cell.',
    required: { sheet, address },
    optional: { recursive },
  },
  'formula.errors.get': {
    group: 'formulas',
    title: 'Find formula errors',
    description: 'Find formulas whose result is an error.',
    optional: { sheet, ...paging },
  },
}

/** What a caller can ask about a workbook. */
export function spreadsheetReadCommands(
  session: XlsxKernelSession,
  reveal?: RevealCells,
): AiCommand<SpreadsheetAiContext>[] {
  return [
    aiReadCommand('selection.get', {
      group: 'selection',
      title: 'Get selection',
      description: 'Read which cells are selected.',
      run: () => session.getSelection(),
    }),
    aiReadCommand('history.get', {
      group: 'selection',
      title: 'Get history',
      description: 'Read whether a change can be undone or redone.',
      run: () => session.getSnapshot().history,
    }),
    ...Object.entries(rows).map(([type, { run, ...row }]) =>
      aiReadCommand<SpreadsheetAiContext>(type, {
        ...row,
        // run was taken out of the row above, so it doesn't end up in the definition itself.
        // session.view is looked up when the command runs, not when the list is built, so a list
        // that is kept for long still answers from the current workbook.
        run: (command) => (run ? run(session.view, command) : session.view.query(command)),
      }),
    ),
    ...spreadsheetObjectReads(session, reveal),
  ]
}
