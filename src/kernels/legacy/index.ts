/*
 * Recognises older office files and data tables by their bytes and turns them into xlsx or docx
 * packages. A request has to come before `open`: `configure` for a conversion, or
 * `spreadsheetImport` for a workbook model that `open` hands straight back. A conversion leaves a
 * function in `converted`, which `save` calls for the bytes. Sniffing, importing and unrecognised
 * files leave none, so `save` then fails with NotReady. What goes wrong in `open` passes through
 * `inWords`, which gives it a sentence for the reader.
 */
import { CompoundFileReader, ConvertError } from '@/ooxml'
import { packageOfWorkbook } from '@/kernels/xlsx'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { convertDoc } from './doc/reader'
import { readJmp } from './jmp/table'
import { rangeTable } from './range-table'
import { knownKind, type LegacyKind, recognise } from './recognise'
import { convertRtf } from './rtf/reader'
import { readSummary, withSummary } from './summary'
import { Warnings } from './warnings'
import { readXls, workbookStream } from './xls/workbook'

interface Configuration {
  readonly fileName: string
  /** Only asks whether the bytes are what the name's extension says. */
  readonly sniff?: boolean
  /** Gives only this range of a workbook. */
  readonly tableSource?: string
  /** Gives only this section of rich text, counted from 0. */
  readonly rtfUnitIndex?: number
  /** With the section's own pages, headers and footers. */
  readonly rtfSourceLayout?: boolean
}

interface SpreadsheetImport {
  readonly format: 'xls'
  readonly maxWorksheets?: number
  readonly sourceName?: string
}

const EXTENSIONS: Readonly<Record<LegacyKind, readonly string[]>> = {
  xls: ['xls', 'xlt'],
  jmp: ['jmp'],
  rtf: ['rtf'],
  doc: ['doc', 'dot'],
}

/**
 * Checked in `read`, before any parsing, and so for xls and jmp files only.
 */
const MOST_BYTES = 256 * 2 ** 20

/**
 * Takes off the last extension only: `a.b.xls` becomes `a.b`. A name that starts with its only
 * dot, such as `.xls`, stays whole, so the result isn't empty.
 */
const withoutExtension = (name: string) => name.replace(/(?<=.)\.[^.]*$/, '')

/** Turns older files into newer ones. Each instance is prepared once, opens once and perhaps saves. */
export const createKernel = defineKernel(() => {
  let configuration: Configuration | undefined
  let spreadsheet: SpreadsheetImport | undefined
  let converted: (() => Uint8Array) | undefined

  const read = (bytes: Uint8Array, kind: 'xls' | 'jmp', name: string, warnings: Warnings, maxWorksheets?: number) => {
    if (bytes.length > MOST_BYTES) throw ConvertError.resourceLimit('size', 'the file is larger than 256 MB')
    if (kind === 'jmp') return readJmp(bytes, { name, warnings })
    const stream = workbookStream(CompoundFileReader.open(bytes))
    if (!stream) throw ConvertError.malformed('the file holds no workbook')
    return readXls(stream, { name, warnings, ...(maxWorksheets === undefined ? {} : { maxWorksheets }) })
  }

  return {
    open: (bytes) =>
      inWords(() => {
        const warnings = new Warnings()
        // An import goes first, even if a conversion was configured too.
        if (spreadsheet) {
          const { sourceName = '', maxWorksheets } = spreadsheet
          if (knownKind(bytes) !== 'xls') throw new KernelFailure('unsupported', 'The file is no Excel workbook.')
          const model = read(bytes, 'xls', withoutExtension(sourceName), warnings, maxWorksheets)
          return { model, warnings: warnings.list() }
        }
        if (!configuration) throw new KernelFailure('InvalidState', 'The conversion is not configured.')
        const { fileName, sniff, tableSource, rtfUnitIndex, rtfSourceLayout = false } = configuration
        if (sniff) {
          const kind = recognise(bytes)
          // What follows the last dot, in small letters: `Plan.XLT` gives `xlt`, which belongs to
          // the kind xls. A name without a dot is taken whole.
          const extension = /[^.]*$/.exec(fileName)![0].toLowerCase()
          return { matches: kind !== undefined && EXTENSIONS[kind].includes(extension) }
        }
        const kind = knownKind(bytes)
        // Null tells the caller that the bytes are of no known kind; it is an answer, not a
        // failure.
        if (!kind) return null
        if (kind === 'rtf' || kind === 'doc') {
          // Only `convertRtf` gets the unit; a doc file is converted whole even if an index is
          // given.
          const unit = rtfUnitIndex === undefined ? undefined : { index: rtfUnitIndex, keepsLayout: rtfSourceLayout }
          const document =
            kind === 'rtf' ? convertRtf(bytes, warnings, unit) : convertDoc(CompoundFileReader.open(bytes), warnings)
          // Documents are finished here, so their failures appear in `open`. Workbooks are read
          // here too, but packed only when `save` calls the function.
          converted = () => document
          const sourceLayout = kind === 'rtf' && unit?.keepsLayout === true
          return { targetFormat: 'docx', sourceFormat: kind, sourceLayout, warnings: warnings.list() }
        }
        const workbook = read(bytes, kind, withoutExtension(fileName), warnings)
        // If no range is asked for, or `rangeTable` gives nothing, the whole workbook is converted
        // below.
        const table = tableSource === undefined ? undefined : rangeTable(workbook, tableSource)
        if (table) {
          converted = () => packageOfWorkbook(table)
          return { targetFormat: 'xlsx', sourceFormat: 'spreadsheet-table', warnings: warnings.list() }
        }
        // The summary is read from the compound file, which a jmp file isn't; its map stays empty.
        const summary = kind === 'xls' ? readSummary(CompoundFileReader.open(bytes)) : new Map<string, string>()
        converted = () => withSummary(packageOfWorkbook(workbook), summary)
        return { targetFormat: 'xlsx', sourceFormat: kind, warnings: warnings.list() }
      }),
    save() {
      if (!converted) throw new KernelFailure('NotReady', 'Nothing was converted.')
      return converted()
    },
    requests: {
      configure(request: Configuration) {
        configuration = request
      },
      spreadsheetImport(request: SpreadsheetImport) {
        spreadsheet = request
      },
    },
  }
})

/** The reasons are what the page says in its reader's language. */
const SENTENCES: Readonly<Record<string, readonly [sentence: string, reason: string]>> = {
  encrypted: ['The file is protected by a password and can’t be opened.', 'encrypted'],
  malformed: ['The file is damaged and can’t be opened', 'damaged'],
  unsupported: ['This kind of file can’t be opened', 'unsupported'],
  resourceLimit: ['The file is too large to be opened', 'limit'],
}

/** Failures as sentences for people. */
function inWords<Answer>(work: () => Answer): Answer {
  try {
    return work()
  } catch (error) {
    // These already carry their own code and text, such as InvalidState. Without this line the
    // last branch would report them as damage.
    if (error instanceof KernelFailure) throw error
    if (error instanceof ConvertError) {
      // A code without a sentence of its own borrows that of damage, but the failure thrown below
      // keeps the original code.
      const [sentence, reason] = SENTENCES[error.code] ?? SENTENCES.malformed!
      // The encrypted sentence ends with its own full stop; the others get the detail and a full
      // stop added.
      const message = error.code === 'encrypted' ? sentence : `${sentence}: ${error.detail ?? error.message}.`
      throw new KernelFailure(error.code, message, { reason }, { cause: error })
    }
    // Whatever else a hostile file makes fail is damage too.
    const [sentence, reason] = SENTENCES.malformed!
    const detail = error instanceof Error ? error.message : String(error)
    throw new KernelFailure('malformed', `${sentence}: ${detail}.`, { reason }, { cause: error })
  }
}
