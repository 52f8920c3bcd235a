/*
 * Runs the legacy kernel on sample files and checks what comes out, with one entry in `documents`
 * for xls, jmp and rtf. An entry's `open` converts the bytes, and its check gets the result
 * together with the original. The xls and rtf checks let LibreOffice read both the old and the new
 * file and compare the texts, and pass without comparing when no second opinion is wanted. The jmp
 * check compares cells with a JSON file of expected values through `isExpected`. A check fails by
 * throwing, with the first differences in its message.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel as createWorkbookKernel, readRecords } from '@/kernels/xlsx'
import { type CellRecord, plainCellValue, formatCellAddress, type WorkbookState } from '@/spreadsheet/session/model'
import type { DocumentFile, DocumentKind } from '../../../tools/documents/kind'
import { allSheets, convertByLibreOffice, textByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import { createKernel } from './index'

interface Converted {
  readonly original: Uint8Array<ArrayBuffer>
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly workbook: WorkbookState
}

/**
 * The workbook is read back from the saved package rather than taken from the converter, so checks
 * on it cover writing as well as reading. Both kernels get copies, which leaves `original` and
 * `bytes` intact for the checks whatever a kernel does with its input.
 */
function convert(original: Uint8Array<ArrayBuffer>, { name }: DocumentFile): Converted {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'configure', fileName: name })
  if (!kernel.open(original.slice())) throw new Error('The file isn’t recognised')
  const bytes = kernel.save()
  const { model } = OfficeKernelInstance.from(createWorkbookKernel).open<{ model: WorkbookState }>(bytes.slice())
  return { original, bytes, workbook: model }
}

/** The sheets' texts by name. Older files' formulas are calculated anew by LibreOffice, and their truth values are shown as numbers. */
async function sheetsByLibreOffice(
  bytes: Uint8Array<ArrayBuffer>,
  extension: string,
): Promise<Map<string, string[][]>> {
  // One CSV file comes back for each sheet. Its name is cut down to the sheet's, so
  // `document-Costs.csv` becomes `Costs`, the key that the check looks up by `sheet.name`.
  const files: Map<string, Uint8Array> = await convertByLibreOffice(bytes, extension, allSheets)
  return new Map(
    [...files].map(([name, content]) => [
      name.replace(/^document-|\.csv$/g, ''),
      [...readRecords(new TextDecoder().decode(content), ',')],
    ]),
  )
}

type Expected = number | string | null

/** Dates are expected as texts: those of ISO 8601. */
function isExpected(value: Expected, cell: CellRecord | undefined): boolean {
  const own = plainCellValue(cell)
  // A missing value and an empty text are both expected as a cell without a value.
  if (value === null || value === '') return own === null
  // The tolerance is relative: for 2000 it is 2e-9, and for 0 nothing but 0 itself passes.
  if (typeof value === 'number') return typeof own === 'number' && Math.abs(own - value) <= Math.abs(value) * 1e-12
  // A date that the workbook holds as text isn't a number, so it is compared as text here. Only
  // numeric cells go on to the serial comparison.
  if (!/^\d{4}-\d\d-\d\d/.test(value) || typeof own !== 'number') return String(own) === value
  const hasTime = value.length > 10
  // Gives the day number that a sheet uses: 2020-01-01 is day 18262 from 1970, and 18262 + 25569 =
  // 43831. The Z is needed because a date with a time but no zone would be read in the machine's
  // own time zone, while a date alone is already read as UTC.
  const serial = Date.parse(hasTime ? `${value}Z` : value) / 86_400_000 + 25_569
  // Where the expected text has no time, a time of day in the cell is ignored. The 1e-8 days
  // allowed are a little under a millisecond.
  return Math.abs((hasTime ? own : Math.floor(own)) - serial) < 1e-8
}

export const documents: DocumentKind[] = [
  {
    extensions: ['xls'],
    open: convert,
    checks: {
      async 'LibreOffice reads the same cells'({ original, bytes, workbook }, { secondOpinion }) {
        if (!secondOpinion) return
        const [before, after] = [await sheetsByLibreOffice(original, 'xls'), await sheetsByLibreOffice(bytes, 'xlsx')]
        const different = workbook.worksheets.flatMap((sheet) => {
          const [old, next] = [before.get(sheet.name), after.get(sheet.name)]
          if (!old || !next) return [`${sheet.name} is missing`]
          return old.flatMap((line, row) =>
            line.flatMap((text, column) => {
              const address = formatCellAddress({ row, column })
              const { formula, value } = sheet.cells[address] ?? {}
              // LibreOffice calculates formulas itself and shows truth values differently, so a
              // difference in these cells says nothing about the conversion.
              const isCalculated = formula !== undefined || typeof value === 'boolean'
              if (isCalculated || text === next[row]?.[column]) return []
              return [`${sheet.name} ${address}: ${text} -> ${next[row]?.[column]}`]
            }),
          )
        })
        if (different.length) throw new Error(`${different.length} cells differ:\n${different.slice(0, 8).join('\n')}`)
      },
    },
  } satisfies DocumentKind<Converted>,
  {
    extensions: ['jmp'],
    open: convert,
    checks: {
      async 'columns hold the expected values'({ workbook }, { name, read, expected }) {
        // Without a file of expected values there is nothing to compare, and the check passes.
        if (!expected[0]) return
        const all = JSON.parse(new TextDecoder().decode(await read(expected[0]))) as Record<
          string,
          { columns?: Record<string, Expected[]>; 'column names'?: string[] }
        >
        const { cells } = workbook.worksheets[0]!
        const { columns = {}, 'column names': names = [] } = all[name.replace(/^.*\//, '')]!
        // Maps each heading in row 1 to its address. The pattern takes `A1` and `AB1` but not
        // `A11`, since the 1 must follow the letters directly and end the address.
        const letters = new Map(
          Object.entries(cells).flatMap(([address, cell]) =>
            /^[A-Z]+1$/.test(address) ? [[cell.value, address]] : [],
          ),
        )
        for (const one of names) if (!letters.has(one)) throw new Error(`The column ${one.slice(0, 40)}… is missing`)
        for (const [column, values] of Object.entries(columns)) {
          const plain = column.replace(/ \(seconds\)$/, '')
          const letter = letters.get(plain)?.slice(0, -1)
          if (!letter) throw new Error(`The column ${column} is missing`)
          // Row 1 holds the headings, so the expected value at index 0 belongs to row 2 of the
          // sheet. The message counts data rows from 1 instead.
          values.forEach((value, row) => {
            const cell = cells[letter + (row + 2)]
            // Columns marked with seconds are expected in seconds, while the workbook holds days:
            // 43200 becomes 0.5.
            const wanted = plain === column || typeof value !== 'number' ? value : value / 86_400
            if (!isExpected(wanted, cell)) {
              throw new Error(`${column} ${row + 1}: ${JSON.stringify(plainCellValue(cell))} instead of ${value}`)
            }
          })
        }
      },
    },
  } satisfies DocumentKind<Converted>,
  {
    extensions: ['rtf'],
    // Unlike `convert`, this reads no workbook back, as the result is a docx package.
    open(original: Uint8Array<ArrayBuffer>, { name }: DocumentFile) {
      const kernel = OfficeKernelInstance.from(createKernel)
      kernel.request({ op: 'configure', fileName: name })
      if (!kernel.open(original.slice())) throw new Error('The file isn’t recognised')
      return { original, bytes: kernel.save() }
    },
    checks: {
      async 'LibreOffice reads the same text'({ original, bytes }, { secondOpinion }) {
        if (!secondOpinion) return
        // Double spaces may become others there.
        const linesOf = async (file: Uint8Array<ArrayBuffer>, extension: string) =>
          (await textByLibreOffice(file, extension)).split('\n').map((line) => line.replaceAll(/\s+/g, ' '))
        const [before, after] = [await linesOf(original, 'rtf'), await linesOf(bytes, 'docx')]
        // Lines are compared by position, so one line added or lost shifts all that follow and
        // makes them differ too.
        const different = before.flatMap((line, row) => (line === after[row] ? [] : [`${line} -> ${after[row]}`]))
        if (different.length) throw new Error(`${different.length} lines differ:\n${different.slice(0, 8).join('\n')}`)
      },
    },
  } satisfies DocumentKind<Pick<Converted, 'original' | 'bytes'>>,
]
