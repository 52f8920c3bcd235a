/*
 * Opens a workbook in a kernel with a fixed clock, changes and saves it, and holds the result
 * against the original bytes, a strict XML parser and LibreOffice. The checks work on the kernel
 * that `open` made, so what one applies stays there until it is undone: the edited text remains,
 * while the trial characters are taken back. A check fails by throwing. It returns early when the
 * workbook has nothing suitable or the file asks for no second opinion.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { cellAt, cellsIn, formatCellAddress, type WorkbookState } from '@/spreadsheet/session/model'
import { assertStrictXml, changedParts, EVERY_CHARACTER } from '../../../tools/documents/saved-package'
import { convertByLibreOffice, textByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'
import type { KernelReply } from './open-workbook'

/**
 * `bytes` stays as it was read, since the kernel gets a copy; the checks need it as the state
 * before any change.
 */
interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly bytes: Uint8Array
  readonly model: WorkbookState
}

/** The same at every opening, so that results can be compared. */
const NOW = Date.UTC(2026, 0, 1)

/**
 * Without tabs or line breaks, so that it stays within one line of the text that LibreOffice gives
 * back.
 */
const MARK = 'Changed by a check'
/** Names of sheets have room for a few of all characters. */
const SHORT = 'A\u0001\u001f<&">\'b\ud800\ufffe\uffff'

/** Parts that one edited cell may change, beside the cell's sheet. */
const MAY_CHANGE =
  /sharedStrings\.xml$|styles\.xml$|calcChain\.xml$|^docProps\/(?:core\.xml|thumbnail\.\w+)$|^_rels\/\.rels$|Content_Types/

/** Changes a text on which nothing depends, and gives its sheet and old value. */
function editText({ kernel, model }: Opened): { readonly sheet: string; readonly before: string } | undefined {
  for (const sheet of model.worksheets) {
    if (sheet.visibility !== 'visible') continue
    let tries = 20
    for (const { row, column, cell } of cellsIn(sheet.cells)) {
      if (typeof cell.value !== 'string' || cell.formulaType || cell.richText || cell.value.length > 200 || !tries--)
        continue
      const address = formatCellAddress({ row, column })
      const action = { type: 'cell.set', sheet: sheet.id, address, cell: { value: MARK } }
      const { changes } = kernel.request<KernelReply>({ op: 'apply', actions: [action], patches: true })
      // Patches tell whether anything depends on the text. If B1 holds =A1&"x", editing A1 brings
      // a second cell or another sheet's patch, and the edit is refused.
      const [patch, ...others] = changes?.worksheetPatches ?? []
      if (!others.length && patch && Object.keys(patch.cells).length === 1)
        return { sheet: sheet.id, before: cell.value }
      // A refused edit has to go before the next try, or the saved file would hold several. The
      // accepted one stays, because the caller saves it.
      kernel.request({ op: 'undo' })
    }
  }
  return undefined
}

/** All sheets as files of their own, with plain values instead of what cells show. */
const PLAIN_VALUES = 'csv:Text - txt - csv (StarCalc):9,34,76,1,,0,false,false,false,false,false,-1'
/** Formulas whose result is another one each time, or that LibreOffice doesn't know. */
const UNSETTLED = /\b(?:RAND|RANDBETWEEN|RANDARRAY|NOW|CELL|INFO|LAMBDA|LET)\(/i

/** Formula cells of a saved workbook that LibreOffice, which calculates them anew, gives another number. */
async function otherFigures(saved: Uint8Array): Promise<string[]> {
  // The saved bytes are read back in a new kernel, so the figures compared are those that reached
  // the file.
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'clock', now: NOW, localNow: NOW, randomSeed: 1 })
  const { model } = kernel.open<{ model: WorkbookState }>(saved.slice())
  const files = await convertByLibreOffice(saved, 'xlsx', PLAIN_VALUES)
  return model.worksheets.flatMap(({ name, cells }) => {
    const file = files.get(`document-${name}.csv`)
    if (!file) return []
    // Line and field numbers serve as zero-based row and column: C2 is row 1, column 2, so the
    // third field of the second line.
    const rows = new TextDecoder().decode(file).split('\n')
    const found: string[] = []
    for (const { row, column, cell } of cellsIn(cells)) {
      if (cell.formula === undefined || UNSETTLED.test(cell.formula)) continue
      const own = cellAt(cells, row, column)!.cachedValue
      // Number('') is 0, so an empty or absent field is made NaN first and skipped instead of
      // being compared as zero. A written "0" is a non-empty string and still counts.
      const other = Number(rows[row]?.split('\t')[column] || NaN)
      if (typeof own !== 'number' || Number.isNaN(other)) continue
      // The tolerance is relative above 1 and absolute below: 1,000,000 may differ by 0.001, but
      // 0.5 only by 0.000000001.
      if (Math.abs(own - other) > 1e-9 * Math.max(1, Math.abs(own)))
        found.push(`${name}!${formatCellAddress({ row, column })} ${own} not ${other}`)
    }
    return found
  })
}

export const documents: DocumentKind<Opened> = {
  extensions: ['xlsx', 'xlsm'],
  open(bytes) {
    const kernel = OfficeKernelInstance.from(createKernel)
    // The clock is set before the workbook is opened, so that nothing calculated from then on
    // depends on the real time.
    kernel.request({ op: 'clock', now: NOW, localNow: NOW, randomSeed: 1 })
    return { kernel, bytes, ...kernel.open<{ model: WorkbookState }>(bytes.slice()) }
  },
  describe: ({ model }) => model,
  save: ({ kernel }) => kernel.save(),
  checks: {
    'one edited text changes one part': async (opened, file) => {
      const edit = editText(opened)
      if (!edit) return
      const saved = new Uint8Array(opened.kernel.save())
      const changed = changedParts(opened.bytes, saved)
      const others = changed.filter((name) => !MAY_CHANGE.test(name) && !/worksheets\/[^/]*\.xml$/.test(name))
      const sheets = changed.filter((name) => /worksheets\/[^/]*\.xml$/.test(name))
      // Exactly one sheet must differ. One sheet with sharedStrings.xml passes; a second sheet or
      // workbook.xml fails, and so does no changed sheet, as the edit then never reached the file.
      if (others.length || sheets.length !== 1) throw new Error(`changed too: ${changed.join(', ')}`)
      if (!file.secondOpinion) return
      const extension = file.name.slice(file.name.lastIndexOf('.') + 1)
      // LibreOffice reads the original too, so its own way of showing things is the same on both
      // sides and only the edit should differ.
      const old = await textByLibreOffice(opened.bytes, extension)
      const next = await textByLibreOffice(saved, extension)
      const lines = next.split('\n')
      const oldLines = old.split('\n')
      // Random numbers never agree.
      const different = lines.filter((line, index) => line !== oldLines[index] && !/\bRAND/.test(line))
      // Lines are compared by position, so an added or lost line would shift all that follow;
      // hence the counts must agree first. One differing line is allowed if it holds the mark, and
      // none at all passes as well.
      if (lines.length !== oldLines.length || different.length > 1 || (different[0] && !different[0].includes(MARK))) {
        throw new Error(
          `LibreOffice reads ${different.length} other lines: ${different.slice(0, 3).join(' | ').slice(0, 300)}`,
        )
      }
    },
    'a strict parser reads what is saved after every character was put in': ({ kernel, bytes, model }) => {
      const sheet = model.worksheets[0]?.id
      if (sheet === undefined) return
      const text = EVERY_CHARACTER
      // These go to the kernel as one request, which the single undo after saving answers.
      const actions = [
        // A cell holds half of it.
        { type: 'cell.set', sheet, address: 'A1', cell: { value: text.slice(0, 0x7fff) } },
        { type: 'cell.set', sheet, address: 'A2', cell: { value: text.slice(-0x7fff) } },
        {
          type: 'hyperlink.set',
          sheet,
          address: 'A1',
          hyperlink: { target: `https://example.org/${SHORT}${text.slice(0, 2000)}`, tooltip: text, display: text },
        },
        {
          type: 'dataValidation.set',
          sheet,
          ranges: ['A1:A2'],
          validation: { type: 'any', promptTitle: text, prompt: text, errorTitle: text, error: text },
        },
        { type: 'comment.add', sheet, address: 'A1', text, author: { id: text, name: text } },
        { type: 'drawing.shape.add', sheet, options: { shapeType: 'rectangle', text, name: text, altText: text } },
        { type: 'sheet.rename', sheet, name: SHORT },
        // A formula has at most 8,192 characters.
        {
          type: 'name.define',
          name: 'Every',
          formula: `="${(text.slice(0, 999) + text.slice(-3000)).replaceAll('"', '')}"`,
        },
        {
          type: 'chart.create',
          sheet,
          range: 'A1:B2',
          options: { title: text, name: text, series: [{ id: 'every', name: text, valuesSource: 'A1:A2' }] },
        },
      ]
      kernel.request({ op: 'apply', actions })
      assertStrictXml(bytes, new Uint8Array(kernel.save()))
      kernel.request({ op: 'undo' })
    },
    // The last one: calculating everything anew marks sheets as changed.
    'LibreOffice calculates the same figures': async ({ kernel }, file) => {
      if (!file.secondOpinion) return
      // Puts the kernel's own results in place of those the file came with; otherwise the
      // comparison could test the figures of the program that wrote it.
      kernel.request({ op: 'recalculate', now: NOW, localNow: NOW })
      const different = await otherFigures(new Uint8Array(kernel.save()))
      if (different.length) throw new Error(`${different.length} others: ${different.slice(0, 5).join(' | ')}`)
    },
  },
}
