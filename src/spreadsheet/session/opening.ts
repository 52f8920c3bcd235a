/*
 * Turns what a grid is given into an open kernel session. openWorkbookSource picks the way: a
 * session is handed back, CSV and TSV blobs are decoded as text, other bytes go to
 * openWorkbookSession, and workbook records go straight to the kernel. The byte path tells JMP
 * tables and older workbooks by their content; a table is first converted to a package and then
 * opened like one. A session that fails the checks after opening is disposed of before the error
 * leaves.
 */
import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { openWithMending } from '@/ooxml'
import { decodeText } from '@/text/encodings'
import { type KernelChoice, openAbortableKernel } from './kernel-module'
import { countCells, type WorkbookState } from './model'
import { isJmpTable, isOlderWorkbook, JMP_TO_XLSX_CONVERTER, readOlderWorkbook } from './older-files'
import { type DelimitedOptions, type ReadingOptions, XlsxKernelSession } from './session'

/** How much of a file is read. */
export interface ImportBudgets {
  /**
   * An absent budget means no limit; a file of exactly this size still opens.
   */
  readonly maxSourceBytes?: number
  readonly maxWorksheets?: number
  readonly maxCells?: number
}

export type WorkbookBytes = Blob | ArrayBuffer | Uint8Array

/** What the grid can show: an open session, a workbook record, delimited text or a package. */
export type WorkbookSource = XlsxKernelSession | WorkbookState | { toJSON(): WorkbookState } | WorkbookBytes

/** The file is larger than a workbook that can be worked with. */
class ImportBudgetError extends RangeError {
  readonly code = 'LimitExceeded'
}

export interface OpenWorkbookOptions extends KernelChoice, Omit<ReadingOptions, 'sourceName'> {
  readonly import?: ImportBudgets
}

/**
 * openWorkbookSource applies these; openWorkbookSession called directly has no limits unless it is
 * given some.
 */
export const GRID_BUDGETS: Required<ImportBudgets> = {
  maxSourceBytes: 256 * 2 ** 20,
  maxWorksheets: 1024,
  maxCells: 5_000_000,
}

/** Opens a package, an older workbook or a data table. Protected and damaged files are refused with a sentence. */
export async function openWorkbookSession(
  source: WorkbookBytes,
  options: OpenWorkbookOptions = {},
): Promise<XlsxKernelSession> {
  const { signal, import: budgets = {}, textAnchorAttributes, collaboration = false, collaborationState } = options
  if (collaborationState && !collaboration) throw new TypeError('collaborationState requires collaboration: true')
  throwIfEditorTaskAborted(signal)
  const size = source instanceof Blob ? source.size : source.byteLength
  // The size is known without reading, so a file that is too large is refused before its bytes are
  // loaded.
  if (size > (budgets.maxSourceBytes ?? Infinity)) {
    throw new ImportBudgetError(`The workbook is larger than ${Math.floor(budgets.maxSourceBytes! / 2 ** 20)} MB`)
  }
  const bytes = await withEditorTaskAbort(readSourceBytes(source), signal)
  // Plain blobs and buffers have no name. An empty one is left out of the reading options, and a
  // table is then called import.jmp.
  const sourceName = source instanceof File ? source.name.trim() : ''
  const isJmp = isJmpTable(bytes)
  const isOlder = isOlderWorkbook(bytes)
  if (collaborationState && (isJmp || isOlder)) {
    throw new TypeError('collaborationState requires an XLSX lineage root')
  }

  const { maxWorksheets, maxCells } = budgets
  // Gathers the ways of opening in one promise, so that a single catch below can reword their
  // errors.
  const open = async () => {
    if (isOlder) {
      const limit = maxWorksheets === undefined ? {} : { maxWorksheets }
      const workbook = await readOlderWorkbook(bytes, { sourceName, ...limit, ...(signal ? { signal } : {}) })
      const kernel = await openAbortableKernel(options)
      return XlsxKernelSession.fromWorkbook(kernel, workbook, { collaboration, trustsResults: true })
    }
    const damage: string[] = []
    let hasEmptyColumns = false
    // Sorts the converter's losses by their wording: those that mention damage are listed with the
    // mended parts, any other sets the flag. A change of those messages has to be matched here.
    const onLoss = (loss: string) => {
      if (/damaged/i.test(loss)) damage.push(loss)
      else hasEmptyColumns = true
    }
    const packed = isJmp ? await packageOfTable(bytes, sourceName || 'import.jmp', signal, onLoss) : bytes
    const reading = {
      ...(sourceName ? { sourceName } : {}),
      ...(textAnchorAttributes ? { textAnchorAttributes } : {}),
      ...(maxCells === undefined ? {} : { maxCells }),
      locale: readersRegion(),
      collaboration,
    }
    // With shared state the package is opened as it stands: it doesn't pass through
    // openWithMending, and the two loss fields aren't set here.
    if (collaborationState) {
      return XlsxKernelSession.open(await openAbortableKernel(options), packed, { ...reading, collaborationState })
    }
    const { opened, mendedParts } = await openWithMending(
      packed,
      async (readable) => XlsxKernelSession.openInSteps(await openAbortableKernel(options), readable, reading, signal),
      { lacksContent: ({ doubtfulParts }) => doubtfulParts.length > 0, close: (session) => session.dispose() },
    )
    opened.mendedParts = [...damage, ...mendedParts]
    opened.hasEmptyColumns = hasEmptyColumns
    return opened
  }
  const tooManyCells = () =>
    new ImportBudgetError(`${isJmp ? 'JMP table' : 'XLSX workbook'} exceeds the ${maxCells}-cell import budget`)
  // A limit hit while reading gets the budget's own message, but only when a cell budget was set;
  // other errors pass unchanged.
  const session = await open().catch((error: unknown) => {
    throw maxCells !== undefined && (error as { code?: unknown }).code === 'LimitExceeded' ? tooManyCells() : error
  })
  // From here on a session is open that the caller doesn't have yet, so each failure has to
  // dispose of it.
  try {
    throwIfEditorTaskAborted(signal)
    const { worksheets } = session.getSnapshot().workbook
    if (worksheets.length > (maxWorksheets ?? Infinity)) {
      throw new ImportBudgetError(`XLSX workbook exceeds the ${maxWorksheets}-worksheet import budget`)
    }
    // The cells of packages are counted while they are read.
    const cells = isOlder ? worksheets.reduce((sum, sheet) => sum + countCells(sheet.cells), 0) : 0
    // For packages the sum is 0 here, so this concerns older workbooks.
    if (cells > (maxCells ?? Infinity)) throw tooManyCells()
    return session
  } catch (error) {
    session.dispose()
    throw error
  }
}

/**
 * Losses are reported during the conversion; the caller reads what it gathered after this has
 * resolved.
 */
async function packageOfTable(
  bytes: Uint8Array,
  fileName: string,
  signal: AbortSignal | undefined,
  onLoss: (loss: string) => void,
): Promise<Uint8Array> {
  const input = { kind: 'bytes', blob: new Blob([bytes as BlobPart]), fileName } as const
  return readSourceBytes(await JMP_TO_XLSX_CONVERTER.convert(input, { onLoss, ...(signal && { signal }) }))
}

/**
 * Takes nothing but the kernel choice, so budgets and collaboration options passed to
 * openWorkbookSource have no effect on a record.
 */
export async function openWorkbookSessionFromState(
  workbook: WorkbookState,
  choice: KernelChoice = {},
): Promise<XlsxKernelSession> {
  return XlsxKernelSession.fromWorkbook(await openAbortableKernel(choice), workbook)
}

/** Opens comma- or tab-separated text in whatever encoding it is. */
export async function openDelimitedWorkbookSession(
  source: Blob,
  options: DelimitedOptions,
  choice: KernelChoice = {},
): Promise<XlsxKernelSession> {
  // The kernel and the bytes are awaited together, as neither needs the other.
  const [kernel, bytes] = await Promise.all([
    openAbortableKernel(choice),
    withEditorTaskAbort(readSourceBytes(source), choice.signal),
  ])
  return XlsxKernelSession.fromDelimited(kernel, decodeText(bytes).text, options, choice.signal)
}

/** Turns whatever the grid is given into a session. */
export async function openWorkbookSource(
  source: WorkbookSource,
  options: OpenWorkbookOptions = {},
): Promise<XlsxKernelSession> {
  // The same object comes back and the options are ignored, so disposing of the result disposes of
  // the caller's session.
  if (source instanceof XlsxKernelSession) return source
  // Only blobs carry a name or type to tell delimited text by; the same text in a bare buffer goes
  // the way of workbook bytes.
  if (source instanceof Blob) {
    const delimited = delimitedOptionsOf(source)
    if (delimited) return openDelimitedWorkbookSession(source, delimited, options)
  }
  if (source instanceof Blob || source instanceof ArrayBuffer || source instanceof Uint8Array) {
    // The caller's `import` replaces the grid's budgets as a whole: with { maxCells: 10 }, size
    // and worksheets have no limit.
    return openWorkbookSession(source, { import: GRID_BUDGETS, ...options })
  }
  const state = 'toJSON' in source ? source.toJSON() : source
  // Hosts may hand over anything.
  if (!Array.isArray(state.worksheets)) {
    throw Object.assign(new TypeError('The source is no workbook.'), { code: 'InvalidDocument' })
  }
  return openWorkbookSessionFromState(state, options)
}

/** Language tag of the region for which the reader's device is set. */
export const readersRegion = (): string => new Intl.NumberFormat().resolvedOptions().locale

/** How a blob of delimited text is read; nothing for other files. */
function delimitedOptionsOf(source: Blob): DelimitedOptions | undefined {
  const name = source instanceof File ? source.name : ''
  // Either the extension or the type is enough. The type is compared from its start, so
  // "text/csv;charset=utf-8" counts too.
  if (!/\.(csv|tsv)$/i.test(name) && !/^text\/(csv|tab-separated-values)/.test(source.type)) return undefined
  // Only the .tsv extension fixes the tab; a nameless blob of tab-separated type has its delimiter
  // detected. "Q1/Q2.csv" gives the sheet "Q1 Q2", and a blob without a name gives "Sheet1".
  return {
    delimiter: /\.tsv$/i.test(name) ? '\t' : 'auto',
    inferTypes: true,
    allowFormulas: false,
    locale: readersRegion(),
    sheetName: sheetNameOf(name.replace(/\.(csv|tsv)$/i, '')) || 'Sheet1',
  }
}

/** A file's name as the name of a sheet; it may be empty. "History" is a name that other programs refuse. */
export const sheetNameOf = (name: string): string =>
  name
    .replace(/[\\/?*:[\]]/g, ' ')
    .replace(/^[\s']+/, '')
    .slice(0, 31)
    .replace(/[\s']+$/, '')
    .replace(/^history$/i, '$& 1')
