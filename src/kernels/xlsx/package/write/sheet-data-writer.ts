import { type DeflatedPiece, deflatePiece, escapeXml10Text } from '@/ooxml'
import type { FormulaEngine } from '../../calculation'
import {
  arrayAt,
  BOOLEAN,
  CellError,
  type CellPage,
  EMPTY,
  ERROR,
  isPopulatedIn,
  NUMBER,
  PAGE_ROWS,
  type RowBlock,
  type Sheet,
  TEXT,
  type Workbook,
} from '../../store'
import { ByteWriter } from '../bytes/byte-writer'
import { escapeCellText, textElement } from '../cell-text'
import type { FileIndices } from '../bytes/file-indices'
import { keepsUsualHeight, NeededHeights } from '../needed-heights'
import { areaName, columnName } from '../references'
import { writeRowFormat } from '../row-attributes'
import { writeRuns } from './shared-string-writer'

/** About so much text is deflated at once, and kept while its rows stay the same. */
const PIECE_BYTES = 1 << 17

interface PackedRows {
  readonly blocks: readonly (RowBlock | undefined)[]
  /** Copies of a sheet share its rows, but not the way in which its part names them. */
  readonly prefix: string
  readonly piece: DeflatedPiece
  /** The columns for which rows were measured, if any were. */
  readonly columns?: Sheet['columns']
}

/** Writes the rows of sheets, and keeps them packed for the next save. */
export class SheetDataWriter {
  /** By the first block of a stretch. */
  private readonly packed = new WeakMap<RowBlock, PackedRows>()
  /** Whether the entry for spilling formulas must stand in the metadata. */
  usesDynamicEntry = false
  private heights: NeededHeights | undefined

  constructor(
    private readonly workbook: Workbook,
    private readonly engine: FormulaEngine,
    private readonly styles: FileIndices,
    /** Undefined when the package has no part for shared texts: then cells hold theirs. */
    private readonly texts: FileIndices | undefined,
    /** Number of the metadata entry for formulas whose result spills. */
    private readonly dynamicEntry: number,
  ) {}

  /** The rows between `<sheetData>` and its end, deflated. `source` is the text of the part without them. */
  write(sheet: Sheet, prefix: string, source?: string): DeflatedPiece[] {
    return Array.from(this.pieces(sheet, prefix, source), ({ piece }) => piece)
  }

  /** The same one by one. New pieces take some milliseconds each; the others stand ready. */
  *pieces(
    sheet: Sheet,
    prefix: string,
    source?: string,
  ): Generator<{ readonly piece: DeflatedPiece; readonly isNew: boolean }, void> {
    const { blocks } = sheet.cells
    this.heights =
      source === undefined || keepsUsualHeight(source) ? new NeededHeights(this.workbook, sheet) : undefined
    const writer = new ByteWriter(PIECE_BYTES * 2)
    for (let first = 0; first < blocks.length;) {
      const block = blocks[first]
      if (!block) {
        first++
        continue
      }
      const known = this.packed.get(block)
      const isKnown =
        known?.prefix === prefix &&
        known.blocks.every((one, offset) => one === blocks[first + offset]) &&
        (!known.columns || known.columns === sheet.columns)
      if (known && isKnown) {
        yield { piece: known.piece, isNew: false }
        first += known.blocks.length
        continue
      }
      let next = first
      const measured = this.heights?.count
      while (next < blocks.length && writer.length < PIECE_BYTES) {
        if (blocks[next]) this.writeBlock(writer, sheet, blocks[next]!, next * PAGE_ROWS, prefix)
        next++
      }
      const piece = deflatePiece(writer.take())
      const { columns } = sheet
      this.packed.set(block, {
        blocks: blocks.slice(first, next),
        prefix,
        piece,
        ...(measured === this.heights?.count ? {} : { columns }),
      })
      yield { piece, isNew: true }
      first = next
    }
  }

  private writeBlock(writer: ByteWriter, sheet: Sheet, block: RowBlock, top: number, prefix: string): void {
    const columns: number[] = []
    block.pages.forEach((page, column) => {
      if (page) columns.push(column)
    })
    for (let index = 0; index < PAGE_ROWS; index++) {
      const format = block.rows?.[index] ?? 0
      let isOpen = false
      const open = () => {
        isOpen = true
        writer.text(`<${prefix}row r="`)
        writer.integer(top + index + 1)
        writer.text('"')
        const own = this.workbook.rowFormats.get(format)
        const height = own.height ?? this.heights?.height(block, index, top + index)
        if (format || height !== undefined) {
          const full = height === own.height ? own : { ...own, height }
          writer.text(writeRowFormat(full, (style) => this.styles.of(style)))
        }
      }
      for (const column of columns) {
        const page = block.pages[column]!
        if (!isPopulatedIn(page, index)) continue
        if (!isOpen) {
          open()
          writer.text('>')
        }
        this.writeCell(writer, sheet, page, top + index, column, prefix)
      }
      if (isOpen) writer.text(`</${prefix}row>`)
      else if (format) {
        open()
        writer.text('/>')
      }
    }
  }

  private writeCell(
    writer: ByteWriter,
    sheet: Sheet,
    page: CellPage,
    row: number,
    column: number,
    prefix: string,
  ): void {
    const index = row & 255
    const kind = page.kinds[index]!
    const number = page.numbers[index]!
    const style = page.styles?.[index] ?? 0
    const formula = page.formulas?.[index] ?? 0
    const extras = page.extras?.get(index)
    writer.text(`<${prefix}c r="`)
    writer.text(columnName(column))
    writer.integer(row + 1)
    writer.text('"')
    if (style > 1) {
      writer.text(' s="')
      writer.integer(this.styles.of(style - 1))
      writer.text('"')
    }
    if (formula > 0 && !extras?.cellMetadata && this.workbook.formulas.get(formula).kind === 'dynamic') {
      writer.text(` cm="${this.dynamicEntry}"`)
      this.usesDynamicEntry = true
    }
    if (extras) {
      if (extras.cellMetadata) writer.text(` cm="${extras.cellMetadata}"`)
      if (extras.valueMetadata) writer.text(` vm="${extras.valueMetadata}"`)
      if (extras.attributes) writer.text(extras.attributes)
    }
    if (kind === EMPTY && formula <= 0) {
      writer.text('/>')
      return
    }
    if (kind === TEXT && this.texts) {
      writer.text(' t="s"')
    } else if (kind === TEXT) {
      writer.text(` t="inlineStr"><${prefix}is>${this.textContent(number, prefix)}</${prefix}is></${prefix}c>`)
      return
    } else if (kind === BOOLEAN) writer.text(' t="b"')
    else if (kind === ERROR) {
      if (fileError(number, formula) !== '0') writer.text(' t="e"')
    } else if (kind !== NUMBER && kind !== EMPTY) writer.text(' t="str"')
    writer.text('>')
    if (formula > 0) this.writeFormula(writer, sheet, formula, row, column, prefix)
    if (kind !== EMPTY) {
      writer.text(`<${prefix}v>`)
      if (kind === NUMBER) writer.text(String(number))
      else if (kind === TEXT) writer.integer(this.texts!.of(number))
      else if (kind === BOOLEAN) writer.text(number ? '1' : '0')
      else if (kind === ERROR) writer.text(fileError(number, formula))
      else writer.text(escapeCellText(page.texts![index]!))
      writer.text(`</${prefix}v>`)
    }
    writer.text(`</${prefix}c>`)
  }

  private writeFormula(
    writer: ByteWriter,
    sheet: Sheet,
    number: number,
    row: number,
    column: number,
    prefix: string,
  ): void {
    const formula = this.workbook.formulas.get(number)
    const { kind, attributes = '' } = formula
    if (kind === 'plain') {
      writer.text(attributes ? `<${prefix}f${attributes}>` : `<${prefix}f>`)
    } else {
      const area = arrayAt(sheet.arrays, row, column)?.[1] ?? { top: row, left: column, bottom: row, right: column }
      if (kind === 'dataTable') {
        writer.text(`<${prefix}f t="dataTable" ref="${areaName(area)}" ${formula.source}${attributes}/>`)
        return
      }
      writer.text(`<${prefix}f t="array" ref="${areaName(area)}"${attributes}>`)
    }
    const isOwn = formula.row === row && formula.column === column
    writer.text(escapeXml10Text(isOwn ? formula.source : this.engine.source(number, row, column)))
    writer.text(`</${prefix}f>`)
  }

  private textContent(number: number, prefix: string): string {
    const runs = this.workbook.texts.runsOf(number)
    return runs ? writeRuns(runs, prefix) : textElement(this.workbook.texts.get(number), prefix)
  }
}

/**
 * Files know others for these errors. Results that have no room are calculated anew at the next open. Other programs
 * give 0 for a formula that needs its own result; where its value alone was pasted, nobody would see that it is none.
 */
function fileError(code: number, formula: number): string {
  const { text } = CellError.fromCode(code)
  if (text === '#CYCLE!' && formula !== 0) return '0'
  return text === '#SPILL!' || text === '#CALC!' || text === '#CYCLE!' ? '#VALUE!' : text
}
