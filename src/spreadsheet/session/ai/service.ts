/*
 * Sets up the service through which connected applications read and change a workbook, and carries
 * out its batches of writes. The general command service deals with limits, permission and
 * dispatch, and is given this editor's commands, messages and error wording. A batch of writes is
 * prepared, interpreted and checked against the cell in which a person is typing before the
 * session applies it. Afterwards the service looks at the changed workbook and adds notes on
 * results that the caller may not expect.
 */
import {
  AiCommandService,
  type AiErrorFactory,
  aiErrorFactoryOf,
  type AiCommandInput,
  type AiContentTransferStore,
  type AiExecuteOptions,
  type AiResourceOptions,
  type AiTransferAdapter,
  type AiWriteReceipt,
  personWritingConflict,
} from '@/core/ai'
import { SpreadsheetAiError, toSpreadsheetAiError } from '../errors'
import { formatCellAddress, parseRangeAddress, type SpreadsheetAction } from '../model'
import type { XlsxKernelSession } from '../session'
import { buildSpreadsheetAiContext, type SpreadsheetAiContext } from './context'
import { type CellOfSheet, type FilledColumns, takesCell } from './taken-cell'
import { asMeant } from './meant-values'
import type { RevealCells } from './object-reads'
import { spreadsheetReadCommands } from './read-commands'
import {
  notesOnCoveredCells,
  notesOnEmptyFilters,
  notesOnEmptyLinks,
  notesOnEmptyCharts,
  notesOnFilteredSorts,
  notesOnRepeatedFormulas,
} from './surprises'
import {
  type AiActor,
  assertTableStyles,
  notesBelowTables,
  notesOnFormulas,
  notesOnMerges,
  notesOnTexts,
  prepareAiWriteAction,
  type ResourceResolver,
  spreadsheetAiDefinitions,
  spreadsheetWriteCommands,
} from './write-commands'

export type SpreadsheetAi = AiCommandService<SpreadsheetAiContext>

export interface SpreadsheetAiOptions {
  /** "jmp" for a data table, of which only reads are offered. */
  readonly format?: string
  /**
   * A function and not a value, so the answer may change while the service lives.
   */
  readonly isReadOnly: () => boolean
  /** Who writes when the host names nobody in the call. */
  readonly actor?: AiActor
  /** `resolveResource` in it gives what stands behind the host's paths. */
  readonly resourceOptions?: AiResourceOptions
  /** Asked for each change before any is made. */
  readonly permission?: (command: AiCommandInput, context: SpreadsheetAiContext) => boolean | Promise<boolean>
  /** The cell into which a person is typing, whose entry the workbook doesn't have yet. */
  readonly typedCell?: () => CellOfSheet | undefined
  /** The columns that they fill row by row, as long as they do. */
  readonly filledColumns?: () => FilledColumns | undefined
  /** Gives columns the widths that their texts have on the screen; the kernel can only estimate them. */
  readonly fittedColumns?: (sheet: string, columns: { index: number; count: number }) => readonly SpreadsheetAction[]
  /** For sessions that stand open in an editor. */
  readonly reveal?: RevealCells
  /**
   * Without it the service gets no transfer settings at all.
   */
  readonly transfer?: {
    readonly store: AiContentTransferStore
    readonly adapter: AiTransferAdapter<AiCommandInput>
  }
}

const READING_STRATEGY =
  'Start with context.get: it reports the sheets, their used ranges and the current selection. Read cells with range.get over an explicit A1 range you chose from that used range, and use range.describe first when you are not sure what a region holds; a used range is often much larger than the data in it. sheet.get gives one sheet’s settings and structure rather than its cells. Commands marked paged answer one page at a time: when an answer reports truncated, continue from the from offset it returns instead of assuming you have read the whole range. formula.explain, formula.precedents.get and formula.dependents.get answer questions about a formula without you having to reconstruct the sheet.'

/** The commands by which connected applications read and change a workbook. */
export function createSpreadsheetAi(session: XlsxKernelSession, options: SpreadsheetAiOptions): SpreadsheetAi {
  const { actor, resourceOptions, transfer, typedCell, filledColumns, fittedColumns } = options
  // format in the options wins over the one in resourceOptions. Every value other than "jmp", a
  // missing one included, counts as xlsx.
  const format = (options.format ?? resourceOptions?.format) === 'jmp' ? 'jmp' : 'xlsx'
  // A data table is read-only whatever the host answers.
  const isReadOnly = () => format === 'jmp' || options.isReadOnly()
  const permission = options.permission ?? (resourceOptions?.permission as SpreadsheetAiOptions['permission'])
  const text = (description: string) => ({ type: 'string' as const, description })
  // Spreading false adds nothing, so defs, permission and the other conditional settings are
  // absent rather than undefined when they don't apply.
  return new AiCommandService<SpreadsheetAiContext>({
    version: 3,
    label: 'spreadsheet',
    editorKind: format,
    readingStrategy: READING_STRATEGY,
    ...(format === 'xlsx' && { defs: spreadsheetAiDefinitions }),
    commands: [
      ...spreadsheetReadCommands(session, options.reveal),
      ...(format === 'xlsx' ? spreadsheetWriteCommands<SpreadsheetAiContext>() : []),
    ],
    limits: { maxCommands: 100, maxWriteCommands: 50, maxRequestBytes: 2 ** 20 },
    error: spreadsheetError,
    namesFields: true,
    facts: { format },
    unknownCode: 'NotSupported',
    failureCode: 'InvalidArgument',
    readReceipt: { createdIds: [], affectedIds: [], deletedIds: [], effects: [] },
    // Words the refusal when a manifest is asked for by type. A code means that the command exists
    // but isn't offered now, as cell.set in a read-only session; without one the type is unknown.
    // For a data table both cases become NotSupported.
    refuseAsked: ([type], code) => {
      const name = format.toUpperCase()
      return code
        ? spreadsheetError(
            format === 'jmp' ? 'NotSupported' : code,
            `${name} command is unavailable in this session: ${type}`,
          )
        : spreadsheetError('NotSupported', `Unsupported ${name} AI command type: ${type}`)
    },
    texts: {
      empty: 'AI command batch cannot be empty',
      tooMany: (limit, received) => `AI command batch contains ${received} commands; maximum is ${limit}`,
      tooLarge: (limit, received) => `Spreadsheet AI request is ${received} bytes; maximum is ${limit}`,
      tooManyWrites: (limit, received) => `Transaction contains ${received} writes; maximum is ${limit}`,
      refusedWrite: (type) => `Cannot execute ${type} in a read-only spreadsheet session`,
      denied: (type) => `Host denied spreadsheet action ${type}`,
      unknown: (type) => `Unsupported ${format === 'jmp' ? 'JMP' : 'spreadsheet'} AI command: ${type}.`,
      separateCalls: 'Spreadsheet read and write commands must be executed in separate calls.',
    },
    ...(permission && { permission }),
    isReadOnly,
    getRevision: () => session.getRevision(),
    getContext: () => buildSpreadsheetAiContext(session, isReadOnly(), format),
    // The identity given with the call comes before the actor from the options. With neither, the
    // write is refused before anything is prepared, since changes and comments need an author.
    write: (commands, options) => {
      const writer = options.executionIdentity ? { id: options.executionIdentity.actorId } : actor
      if (!writer) {
        throw spreadsheetError(
          'PermissionDenied',
          'The Host must provide an authenticated actor for spreadsheet AI writes',
        )
      }
      const resolve = resourceOptions?.resolveResource as ResourceResolver | undefined
      return applyCommands(session, commands, options, writer, resolve, { typedCell, filledColumns, fittedColumns })
    },
    ...(resourceOptions && { resourceOptions }),
    ...(transfer && {
      transfer: {
        ...transfer,
        captures:
          'Captures the active selection as a portable table, HTML and text so it can be inserted into any editor.',
        insertFields: {
          sheet: text('Worksheet to insert into. Defaults to the active sheet.'),
          anchor: text('Top-left cell of the insertion, such as `B4`. Defaults to the active selection.'),
        },
      },
    }),
  })
}

const plainError = aiErrorFactoryOf(SpreadsheetAiError)

/** Conflicts are told in the words by which the editor knows them, too. */
const spreadsheetError: AiErrorFactory = (code, message, options = {}) => {
  // The command service reports a stale revision as baseRevision and revision, which are renamed
  // below to expectedRevision and currentRevision.
  const { baseRevision, revision } = (options.details ?? {}) as { baseRevision?: number; revision?: number }
  // The path ends this way when author is a field of the command itself, as in "[0].author", not
  // of an object within it.
  if (code === 'InvalidArgument' && options.path?.endsWith('].author')) {
    return plainError(code, 'comment.add.author is Host-owned and is not allowed in an AI action', options)
  }
  // Compared with undefined because 0 is a valid revision, that of a new session. A conflict
  // without a baseRevision, such as one about a person who is writing, keeps its own words.
  if (code !== 'RevisionConflict' || baseRevision === undefined) return plainError(code, message, options)
  const conflict = `Spreadsheet revision conflict: expected ${baseRevision}, current ${revision}`
  return plainError(code, conflict, {
    ...options,
    details: { expectedRevision: baseRevision, currentRevision: revision },
  })
}

/** One transaction: the kernel checks protection inside it, and a failure of any command changes nothing. */
async function applyCommands(
  session: XlsxKernelSession,
  commands: readonly AiCommandInput[],
  { baseRevision, summary, diagnostics }: AiExecuteOptions,
  actor: AiActor,
  resolveResource: ResourceResolver | undefined,
  {
    typedCell,
    filledColumns,
    fittedColumns,
  }: Pick<SpreadsheetAiOptions, 'typedCell' | 'filledColumns' | 'fittedColumns'>,
): Promise<AiWriteReceipt> {
  try {
    // The only wait in this function. One command that fails here rejects the batch while the
    // session is still untouched. Everything below runs without a pause, so the selection, the
    // typed cell and the workbook can't change between the checks and the apply.
    const given = await Promise.all(
      commands.map((command, index) => prepareAiWriteAction(command, index, actor, resolveResource)),
    )
    // The whole batch is passed along, so that a command can be read in the light of others, such
    // as a rule that uses a name defined in the same batch.
    const actions = given.map((action, index) => asMeant(action, index, given, session.view))
    const { selection, workbook } = session.getSnapshot()
    assertTableStyles(
      actions,
      workbook.worksheets.flatMap(({ tables }) => tables),
    )
    // People see what they type next.
    const { sheetId, range } = selection
    // Of a selection of several cells, the top left one counts as the place of the next entry.
    const { start: next } = parseRangeAddress(range)
    const keepFree = formatCellAddress(next)
    const placed = actions.map((action) => {
      // People may have added columns since the range was read.
      if (action.type === 'range.sort' || action.type === 'range.removeDuplicates') {
        // Makes the session refuse a range that covers only some columns of a table, such as A1:B4
        // of a table in A1:C4, which would part its records.
        return { ...action, keepsRecords: true }
      }
      // Only a chart on the sheet that is selected can cover the cell. The IDs are compared
      // because the action may name its sheet either way.
      return action.type === 'chart.create' && session.view.getWorksheet(action.sheet)?.id === sheetId
        ? { ...action, keepFree }
        : action
    })
    // Between two entries the next one counts, too.
    const open = typedCell?.()
    // Three cases: an open cell counts as it is; with none open, the selected cell counts while
    // the session says that a person is writing; without typedCell there is no editor to ask, and
    // nothing is held back.
    const typed = open ?? (typedCell && session.isPersonWriting() ? { sheet: sheetId, ...next } : undefined)
    if (typed && takesCell(actions, typed, (name) => session.view.getWorksheet(name), filledColumns?.()))
      throw personWritingConflict(plainError, { isOpen: open !== undefined })
    // Has to be called before the apply, because merging empties the very cells that the note
    // counts. The function it returns gives the notes afterwards.
    const tellMerges = notesOnMerges(commands, (sheet) => session.view.getWorksheet(sheet)?.cells)
    const about = { actor, ...(summary === undefined ? {} : { summary }) }
    // isOthers marks the change as not coming from the person at the editor. Should any action
    // fail, this throws, and none of the batch is kept.
    const applied = session.apply(
      { actions: placed, ...about },
      { baseRevision: baseRevision as number, isOthers: true },
    )
    // Widths are asked for only after the batch is applied, so they can take account of texts that
    // it has just written. Without fittedColumns the list stays empty and the kernel's estimate
    // stands.
    const widths = placed.flatMap((action) =>
      action.type === 'column.autofit' ? (fittedColumns?.(action.sheet, action) ?? []) : [],
    )
    // Sent without a baseRevision, as the apply above has already moved the revision on.
    // continuesStep ties the widths to the change before them.
    const fitted =
      widths.length > 0 && session.apply({ actions: widths, ...about }, { isOthers: true, continuesStep: true })
    // The caller needs the later revision for its next write; with the one from the first apply it
    // would run into a conflict.
    const result = fitted ? { ...applied, revision: fitted.revision } : applied
    const { view } = session
    // A sheet can be gone by now, for instance through sheet.delete in the same batch, so each of
    // these lookups asks for the sheet first.
    const valueOf = (sheet: string, address: string) => view.getWorksheet(sheet) && view.getCellValue(sheet, address)
    const filteredOut = (sheet: string) => (view.getWorksheet(sheet) ? view.getFilteredOutRows(sheet) : [])
    const cellsNow = (sheet: string) => view.getWorksheet(sheet)?.cells ?? {}
    // The notes are drawn from the commands as they were sent, not from the interpreted actions,
    // so they quote the caller's own words and indexes. The values come from the view after all
    // changes.
    const notes = [
      ...notesOnTexts(commands),
      ...notesOnFormulas(commands, valueOf),
      ...tellMerges(),
      ...notesBelowTables(commands, (sheet) => view.getWorksheet(sheet)?.tables ?? []),
      ...notesOnCoveredCells(commands, (sheet) => view.getWorksheet(sheet)?.merges ?? []),
      ...notesOnRepeatedFormulas(commands),
      ...notesOnEmptyLinks(commands, valueOf),
      ...notesOnFilteredSorts(commands, filteredOut),
      ...notesOnEmptyFilters(commands, filteredOut, cellsNow),
      ...notesOnEmptyCharts(commands, cellsNow),
    ]
    // notes is left out when there are none, so its presence alone tells a caller that there is
    // something to read. Formula errors are listed only on request, 50 at most.
    return {
      ...result,
      ...(notes.length > 0 && { notes }),
      ...(diagnostics === true && {
        diagnostics: { formulaErrors: session.view.query({ type: 'formula.errors.get', limit: 50 }) },
      }),
    }
  } catch (failure) {
    // Whatever fails above, in the preparation, a check or the kernel, leaves here as the
    // spreadsheet's own kind of error.
    throw toSpreadsheetAiError(failure)
  }
}
