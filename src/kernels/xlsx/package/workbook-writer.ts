/*
 * Turns the content of a workbook into the bytes of a package, starting each save from the package
 * as it was read. A sheet that is still the same object as the one read is not written again.
 * Changed and new sheets are written first, because they are handed the index lists whose
 * additions decide whether the shared texts and the styles are written after them. The workbook
 * part follows last, since it needs the relationships that new sheets got on the way. The index
 * lists and the row writer outlive a save, while the package editor is made anew for each.
 */
import type { FormulaEngine } from '../calculation'
import { type Sheet, TEXT, type Workbook, type WorkbookContent } from '../store'
import { appendStyles } from '../styles/style-writer'
import { FileIndices } from './file-indices'
import { PackageEditor } from './package-editor'
import { appendSharedStrings } from './shared-string-writer'
import { SheetDataWriter } from './sheet-data-writer'
import type { SheetSource } from './sheet-reader'
import { writeSheetPart } from './sheet-writer'
import { writeWorkbookPart } from './workbook-part'
import type { SourcePackage } from './workbook-reader'

const SHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml'

export interface SaveOptions {
  /** Modification time of changed entries and of the document; undefined for saves that are equal on every machine. */
  readonly now: Date | undefined
  readonly author?: string
}

/** Writes a workbook back into its package. Lives as long as the workbook, because it keeps packed what stays the same. */
export class WorkbookWriter {
  private readonly styles: FileIndices
  private readonly texts: FileIndices | undefined
  private readonly rows: SheetDataWriter
  private readonly stringsPart: string | undefined

  constructor(
    private readonly source: SourcePackage,
    private readonly workbook: Workbook,
    engine: FormulaEngine,
  ) {
    this.stringsPart = source.file.relatedPart(source.path, 'sharedStrings')
    // Without styles in the file, one format still counts as the file's own, so added ones are
    // numbered from there.
    this.styles = new FileIndices(source.styles?.formats.length ?? 1)
    // Stays undefined when the package has no shared texts part; `writeTexts` then has nothing to
    // do.
    this.texts = this.stringsPart ? new FileIndices(source.texts) : undefined
    // Gets the same index objects as the fields, so what it adds to them is seen by `writeTexts`
    // and `writeStyles`.
    this.rows = new SheetDataWriter(workbook, engine, this.styles, this.texts)
  }

  /** The package of some content of the workbook. */
  save(content: WorkbookContent, options: SaveOptions): Uint8Array {
    const { source } = this
    const editor = new PackageEditor(source.file, options.now)
    // Maps sheet keys to relationship ids. Entries of the file without a key are left out here and
    // in the removal below, so they stay in the package. `createSheet` adds the new sheets.
    const relationships = new Map(
      source.sheets.flatMap(({ key, relationship }) => (key === undefined ? [] : [[key, relationship] as const])),
    )
    for (const sheet of content.sheets) {
      const old = source.sources.get(sheet.key)
      // Identity decides, so an edit has to replace the sheet object; a sheet changed in place
      // would be left as the file has it.
      if (old?.sheet === sheet) continue
      const sheetSource = old ?? this.createSheet(editor, sheet, relationships)
      const elements = new Map<string, string>()
      const isActive = content.activeSheet === sheet.key
      const { rows, styles } = this
      editor.write(
        sheetSource.path,
        writeSheetPart({ editor, source: sheetSource, sheet, isActive, rows, styles, elements }),
      )
    }
    // Sheets of the file that the content no longer has lose their relationship, and their part
    // too if a path is known.
    for (const { key, relationship, path } of source.sheets) {
      if (key === undefined || content.sheets.some((sheet) => sheet.key === key)) continue
      editor.unrelate(source.path, relationship)
      if (path) editor.remove(path)
    }
    this.writeTexts(editor, content)
    this.writeStyles(editor, content)
    const text = writeWorkbookPart({
      text: source.text,
      before: source.content,
      content,
      fileSheets: source.sheets,
      relationships,
    })
    // An unchanged workbook part is not written again.
    if (text !== source.text) editor.write(source.path, text)
    return editor.finish()
  }

  private createSheet(editor: PackageEditor, sheet: Sheet, relationships: Map<number, string>): SheetSource {
    const path = editor.freePath('xl/worksheets/sheet%.xml')
    // The entry is added empty, which gives the relationship a part to point to; `save` writes the
    // real text to the same path right afterwards.
    editor.add({ path, contentType: SHEET_TYPE, content: '' })
    relationships.set(sheet.key, editor.relate(this.source.path, 'worksheet', path))
    const text =
      '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
      '<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" ' +
      `xmlns:r="${editor.relationshipBase}"><sheetData/></worksheet>`
    // An empty sheet of the same key and name stands in as the state before, so that all content
    // of the new sheet counts as different from it.
    const blank = this.workbook.createSheet(sheet.key, sheet.name)
    return { path, text, prefix: '', sheet: blank, hyperlinks: new Map() }
  }

  private writeTexts(editor: PackageEditor, content: WorkbookContent): void {
    if (!this.texts?.added().length) return
    const used = new Set<number>()
    // Collected over all sheets of the content, including unchanged ones, since the list of texts
    // is common to them.
    for (const sheet of content.sheets) collectTexts(sheet, this.texts.own, used)
    const part = this.stringsPart!
    editor.write(
      part,
      appendSharedStrings(editor.text(part)!, this.workbook.texts, this.texts, (number) => used.has(number)),
    )
  }

  private writeStyles(editor: PackageEditor, content: WorkbookContent): void {
    const { styles, path, file } = this.source
    const part = file.relatedPart(path, 'styles')
    // The cell styles are compared by identity, so a new object counts as a change even when no
    // format was added.
    const isChanged = this.styles.added().length || content.cellStyles !== this.source.content.cellStyles
    if (!styles || !part || !isChanged) return
    editor.write(part, appendStyles(styles, this.workbook.styles, this.styles, content.cellStyles, []))
  }
}

/** Texts that were added by edits and stand in cells. */
function collectTexts(sheet: Sheet, from: number, used: Set<number>): void {
  // Blocks and pages may have gaps. With `from` at 10, a text cell holding 9 refers to a text of
  // the file and is passed over, while one holding 12 is collected. The kind is checked first
  // because the numbers of other cells are no text indices.
  for (const block of sheet.cells.blocks) {
    for (const page of block?.pages ?? []) {
      if (!page) continue
      for (let index = 0; index < page.kinds.length; index++) {
        if (page.kinds[index] === TEXT && page.numbers[index]! >= from) used.add(page.numbers[index]!)
      }
    }
  }
}
