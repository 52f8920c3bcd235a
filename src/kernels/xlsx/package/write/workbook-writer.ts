/*
 * Saves a workbook by editing the package it was read from. Sheets that still match the file stay
 * as they are; each other sheet is rewritten from its old text, or from an empty skeleton when it
 * is new. Writing cells gives numbers to new formats and texts, so the shared strings, the styles
 * and at last the main workbook part follow after the sheets. The numbering and the row writer
 * outlive a save, which lets prepare() pack rows and texts in short steps beforehand. Within one
 * save, the editor, the paths, the relationships and the collected rule formats pass from step to
 * step.
 */
import { type DeflatedPiece, PackageEditor, writeCoreProperties } from '@/ooxml'
import type { AutoFilter, CellStyle } from '@/spreadsheet/session/model'
import type { CellPlace, FormulaEngine } from '../../calculation'
import { followMoves } from '../../cell-moves'
import {
  hasSameFormulaCells,
  hasSameSource,
  type Sheet,
  type SheetArea,
  type SheetTable,
  type Workbook,
  type WorkbookContent,
  once,
  removedTexts,
} from '../../store'
import { digitWidthOf, toFileWidth } from '../../styles/digit-width'
import { FormatNumbers } from '../../styles/format-numbers'
import { appendStyles, renameThemeFonts } from '../../styles/style-writer'
import { writePivots } from '../../pivots/write-pivots'
import { newCacheNames, withSlicerCaches, writeSheetSlicers, writeSlicerCaches } from '../../pivots/write-slicers'
import { readChartData } from '../../objects/chart-data'
import { pivotSourceOf } from '../../pivots/pivot-charts'
import { moveControls } from '../../objects/control-anchors'
import { followControlLinks, linkFollower } from '../../objects/control-links'
import { copyControls } from '../../objects/copied-controls'
import { writeDrawing } from '../../objects/drawing-writer'
import { writeComments } from './comments-writer'
import { sideText } from '../damaged-part'
import { writtenGeometry } from '../needed-heights'
import { FileIndices } from '../bytes/file-indices'
import { writeFilterColumns } from './filter-writer'
import { filterOfTable, ownFilter } from '../sheet-filters'
import { writeConditionalFormats, writeDataValidations, writeExtensionRules } from './rule-writer'
import { STYLES_TYPE } from './new-package'
import { SharedTextsWriter } from './shared-texts'
import { SheetDataWriter } from './sheet-data-writer'
import type { SheetSource } from '../read/sheet-reader'
import { writeSheetPart } from './sheet-writer'
import {
  addDynamicArrayEntry,
  countCellMetadata,
  dropCalculationChain,
  dropSignatures,
  writeExternalLinks,
  writeThemePart,
} from './side-parts'
import { TABLE_TYPE, writeTables } from './table-writer'
import { showsSheetAnew, writeWorkbookPart } from './workbook-part'
import type { SourcePackage } from '../read/workbook-reader'
import { childOf, childrenOf, MAIN_NAMESPACE, parseXmlTree } from '../xml-tree'

const SHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml'

/** A sheet's part that is no longer selected: other programs change all selected sheets as one. */
const withoutSelection = (text: string): string =>
  text.replace(/(<(?:[\w.-]+:)?sheetView(?=\s)[^>]*?)\stabSelected\s*=\s*(["'])(?:1|true)\2/g, '$1')

export interface SaveOptions {
  /** Modification time of changed entries and of the document; undefined for saves that are equal on every machine. */
  readonly now: Date | undefined
  /**
   * Reaches the document only together with `now`: without a time the core properties stay
   * untouched, and so does the name of who changed it last.
   */
  readonly author?: string
}

/** Writes a workbook back into its package. Lives as long as the workbook, because it keeps packed what stays the same. */
export class WorkbookWriter {
  /**
   * Numbers of formats in the styles part. The row writer and writeStyles() share this object, so
   * that a number in a cell means the same format in the part that is written later.
   */
  private readonly styles: FileIndices
  /**
   * Undefined when the package has no shared strings part; packTexts() then ends at once.
   */
  private readonly texts: FileIndices | undefined
  /**
   * Kept between saves: what prepare() has packed here is there for the next save.
   */
  private readonly rows: SheetDataWriter
  private readonly sharedTexts: SharedTextsWriter | undefined
  /** The content as it was opened, with the results that were calculated then. */
  opened: WorkbookContent | undefined
  /** Bytes of pictures that records only refer to, by asset id. */
  readonly assets = new Map<string, Uint8Array>()
  private readonly stringsPart: string | undefined
  /**
   * Taken from the font of the workbook's first style; column widths in the file and positions of
   * rules are worked out with it.
   */
  private readonly digitWidth: number

  constructor(
    private readonly source: SourcePackage,
    private readonly workbook: Workbook,
    private readonly engine: FormulaEngine,
  ) {
    this.digitWidth = digitWidthOf(workbook.styles.get(0).font)
    // Comes before the fields below, which build on it: no part means no `texts`, and without
    // these no `sharedTexts`.
    this.stringsPart = source.file.relatedPart(source.path, 'sharedStrings')
    this.styles = new FileIndices(source.styles.formats.length, source.missingFormats)
    this.texts = this.stringsPart ? new FileIndices(source.texts, source.missingTexts) : undefined
    this.sharedTexts = this.texts && new SharedTextsWriter(workbook.texts, this.texts)
    // The metadata entry that cells with dynamic arrays point to. A file that has one keeps using
    // it; a file with 2 other cell entries and none for arrays gets 3. The number is fixed here,
    // while the entry itself is added in writeSideParts(), and just when a cell used it.
    const dynamicEntry = [...source.dynamicArrays][0] ?? countCellMetadata(source.file, source.path) + 1
    this.rows = new SheetDataWriter(workbook, engine, this.styles, this.texts, dynamicEntry)
  }

  /** The package of some content of the workbook. */
  save(content: WorkbookContent, options: SaveOptions): Uint8Array {
    const { source } = this
    const editor = new PackageEditor(source.file, options.now)
    // Fixed before any sheet is written, because the slicers on the sheets and the caches written
    // near the end must use the same names.
    const slicerNames = newCacheNames(editor, source.path, content, source.slicers)
    // Relationship ids by sheet key. createSheet() adds those of new sheets, and the workbook part
    // reads the map at the end. File sheets without a key are passed over.
    const relationships = new Map(
      source.sheets.flatMap(({ key, relationship }) => (key === undefined ? [] : [[key, relationship] as const])),
    )
    // One list for the whole save: the rules of each sheet refer to positions in it, so it must
    // reach writeStyles() in the same order.
    const patches: CellStyle[] = []
    // Deferred, because finding the volatile cells is needed just when a sheet is really compared.
    const volatile = once(() => this.engine.volatileCells())
    const paths = new Map([...source.sources].map(([key, { path }]) => [key, path]))
    const showsAnew = showsSheetAnew({ fileSheets: source.sheets, before: source.content, content })
    // Gives the text back unchanged unless another sheet is to be shown. Then each sheet but the
    // active one loses its selection, or several would be selected together.
    const deselected = (key: number | undefined, text: string) =>
      showsAnew && key !== content.activeSheet ? withoutSelection(text) : text
    for (const sheet of content.sheets) {
      const old = source.sources.get(sheet.key)
      if (old && this.isAsInFile(old.sheet, sheet, content, volatile)) {
        // An unchanged sheet may still have to give up its selection. Comparing the texts shows
        // whether it had one; if not, the part isn't written at all.
        const isLeft = deselected(sheet.key, old.text) !== old.text
        if (isLeft) editor.write(old.path, withoutSelection(editor.text(old.path)!))
        continue
      }
      // A new sheet comes with a blank one as its earlier state, so the steps below treat
      // everything on it as a change.
      const made = old ?? this.createSheet(editor, sheet, relationships)
      const { rowFormats } = this.workbook
      const geometry = writtenGeometry(this.workbook, sheet, made.text)
      const text = deselected(sheet.key, moveControls(editor, made, sheet, geometry))
      const sheetSource = { ...made, text }
      editor.noteNamed(made.path, text)
      paths.set(sheet.key, sheetSource.path)
      const { rows, styles, digitWidth } = this
      // Must run before the sheet part is written: it creates drawings, tables and comments, and
      // gives back the elements that refer to them.
      const elements = this.writeObjects(editor, sheet, sheetSource, patches, slicerNames)
      const writing = { editor, source: sheetSource, sheet, rowFormats, rows, styles, digitWidth, elements }
      editor.write(sheetSource.path, writeSheetPart(writing))
    }
    // Waits for the loop, since it reads the written text of each copied sheet from the editor.
    this.copyControls(editor, content, paths)
    followControlLinks(editor, source.sources, source.content, content)
    // Sheets that were deleted. This stands after copyControls(), as a copy that remains may take
    // its controls from a sheet that goes away here.
    for (const { key, relationship, path } of source.sheets) {
      if (key === undefined || content.sheets.some((sheet) => sheet.key === key)) continue
      editor.unrelate(source.path, relationship)
      if (path) editor.removeWhole(path)
    }
    for (const { key, path } of source.sheets) {
      // Sheets that are one chart.
      const text = key === undefined && path && showsAnew ? sideText(editor, path) : undefined
      if (text && deselected(key, text) !== text) editor.write(path!, deselected(key, text))
    }
    // Pivot tables ask for number formats first and writeStyles() then writes the ones that were
    // added, so both need this same object and this order.
    const formatNumbers = new FormatNumbers(source.styles)
    const pivots = writePivots({
      editor,
      workbook: this.workbook,
      content,
      before: source.content,
      mainPath: source.path,
      mainText: source.text,
      parts: source.pivots,
      slicers: source.slicers,
      formatNumbers,
      // Looks in the map that the loop has completed, so that pivot tables on new sheets find
      // their part too.
      sheetPath: (key) => paths.get(key),
    })
    // Texts and styles must follow the sheets: before that, it isn't known which ones the cells
    // added.
    this.writeTexts(editor, content)
    this.writeStyles(editor, content, patches, formatNumbers)
    const links = this.writeSideParts(editor, content, options)
    const slicers = writeSlicerCaches(editor, source.path, content, source.content, source.slicers, pivots, slicerNames)
    // Comes last because it lists what the steps before have settled: sheet relationships,
    // external links and pivot caches. The latter two are passed on just when they changed.
    const written = writeWorkbookPart({
      text: source.text,
      before: source.content,
      content,
      rowFormats: this.workbook.rowFormats,
      fileSheets: source.sheets,
      relationships,
      ...(links ? { links } : {}),
      ...(pivots.caches === undefined ? {} : { pivotCaches: pivots.caches }),
    })
    const text = slicers ? withSlicerCaches(written, slicers, editor.relationshipBase) : written
    // A main part that came out the same isn't written, so its entry stays as it was.
    if (text !== source.text) editor.write(source.path, text)
    return editor.finish()
  }

  /**
   * Packs for some milliseconds what the next save of this content needs; answers whether all of it stands ready. Who
   * saves a large workbook beside other work prepares it first.
   */
  prepare(content: WorkbookContent, milliseconds = 0): boolean {
    // With 0 milliseconds the first step that took work ends the call with false. Steps that were
    // ready don't count against the time, so repeated calls get further: each starts from the
    // beginning, but passes quickly over what is already packed.
    const end = Date.now() + milliseconds
    for (const isNew of this.preparing(content)) if (isNew && Date.now() >= end) return false
    return true
  }

  /** Answers for each step whether it took long. */
  private *preparing(content: WorkbookContent): Generator<boolean, void> {
    // Goes through the same choice of sheets as save(), so that nothing is packed for a sheet that
    // will be left as it is.
    const volatile = once(() => this.engine.volatileCells())
    for (const sheet of content.sheets) {
      const old = this.source.sources.get(sheet.key)
      if (old && this.isAsInFile(old.sheet, sheet, content, volatile)) continue
      const prefix = old?.prefix ?? ''
      for (const { isNew } of this.rows.pieces(sheet, prefix && `${prefix}:`, old?.text)) yield isNew
    }
    const { stringsPart: part } = this
    // Reads the strings from the file, as there is no editor yet. Each step without pieces counts
    // as work; the finished pieces don't.
    if (part) for (const pieces of this.packTexts(() => this.source.file.load(part)!, content)) yield !pieces
  }

  /**
   * Results that change by themselves are no reason to write a sheet: whoever opens the file calculates them anew. Where
   * people calculate by hand, nobody does.
   */
  private isAsInFile(
    source: Sheet,
    sheet: Sheet,
    { calculation }: WorkbookContent,
    volatile: () => (place: CellPlace) => boolean,
  ): boolean {
    // The very same object means that nothing was changed, which spares the comparison.
    if (source === sheet) return true
    const isManual = calculation.mode === 'manual'
    const wasManual = this.source.content.calculation.mode === 'manual'
    // Normally compares with the content as opened, whose results were already calculated, so that
    // this calculation alone doesn't count as a change. If the workbook has switched to manual
    // since the file was written, it compares with the file's own results instead: nobody would
    // bring them up to date later.
    const before = isManual && !wasManual ? source : this.opened?.sheets.find(({ key }) => key === sheet.key)
    // A sheet that wasn't there at opening counts as changed. Volatile places may differ, except
    // under manual calculation, where their results have to be written.
    return before !== undefined && hasSameSource(before, sheet, (place) => !isManual && volatile()(place))
  }

  /**
   * Writes what a sheet has in parts of its own, and gives the elements of the sheet that changed with it. Formats that
   * rules lay over cells are collected in `patches`.
   */
  private writeObjects(
    editor: PackageEditor,
    sheet: Sheet,
    { path, text, prefix, sheet: before }: SheetSource,
    patches: CellStyle[],
    slicerNames: ReadonlyMap<string, string>,
  ): Map<string, string> {
    const { source, workbook } = this
    const own = source.styles.patches.length
    // Numbers go on after the file's own patches, counted from 0. With 3 in the file, the first
    // push makes the length 1 and gives 3 + 1 - 1 = 3, the next one gives 4, and the following
    // sheet goes on at 5.
    const patchIndex = (style: CellStyle) => own + patches.push(style) - 1
    const tag = prefix && `${prefix}:`
    const elements = new Map<string, string>()
    // Undefined leaves no entry, which says that the element didn't change. An empty text does
    // make an entry, as for a filter that was taken away.
    const put = (name: string, xml: string | undefined) => {
      if (xml !== undefined) elements.set(name, xml)
    }
    const context = {
      text,
      root: parseXmlTree(text),
      prefix,
      sheet,
      before,
      rowFormats: workbook.rowFormats,
      digitWidth: this.digitWidth,
    }
    put('conditionalFormatting', writeConditionalFormats(context, patchIndex))
    put('dataValidations', writeDataValidations(context))
    // Comes before the slicers below, which share this element and build on what is put here.
    put('extLst', writeExtensionRules(context))

    const columnsOf = (filter: AutoFilter | undefined) =>
      filter ? writeFilterColumns(workbook, sheet, filter, tag, patchIndex) : ''
    const tableFilter = (table: SheetTable) => {
      // Filters are compared by identity. Undefined tells the table writer that the filter is the
      // same, while an empty text tells it that there is none any more.
      const filter = filterOfTable(sheet, table)
      const old = before.tables.find(({ id }) => id === table.id)
      return filter === (old && filterOfTable(before, old)) ? undefined : columnsOf(filter)
    }
    // The next id is handed over as a function, so that it is worked out when a table needs it and
    // counts those that were added earlier in this save.
    const tables = writeTables(
      editor,
      path,
      sheet,
      before,
      source.tables,
      () => this.nextTableId(editor),
      tableFilter,
      tag,
    )
    put('tableParts', tables)
    const filter = ownFilter(sheet)
    if (filter !== ownFilter(before)) {
      put('autoFilter', filter ? `<${tag}autoFilter ref="${filter.range}">${columnsOf(filter)}</${tag}autoFilter>` : '')
    }
    // Both geometries start from the same sheet text, one with the sheet as it is now and one as
    // it was, so that the two can be compared.
    const drawing = writeDrawing(editor, path, sheet, before, {
      geometry: writtenGeometry(workbook, sheet, text),
      before: writtenGeometry(workbook, before, text),
      chartData: (chart) => readChartData(workbook, this.engine, sheet, chart),
      pivotSource: (chart) => pivotSourceOf(workbook.content.sheets, chart),
      pivotSourceBefore: (chart) => pivotSourceOf(this.opened?.sheets ?? [], chart),
      origin: ({ id }) => this.originOf(id),
      asset: (id) => this.assets.get(id),
    })
    if (drawing) put('drawing', `<${tag}drawing xmlns:r="${editor.relationshipBase}" r:id="${drawing}"/>`)
    const list = childOf(context.root, 'extLst')
    // Slicers are laid over the extensions with the new rules if there are any, else over the list
    // as it stands in the sheet, else over nothing. Taking the old list each time would lose the
    // rules from above.
    const extensions = elements.get('extLst') ?? (list ? text.slice(list.start, list.end) : '')
    put('extLst', writeSheetSlicers(editor, path, sheet, before, source.slicers, extensions, prefix, slicerNames))
    const boxes = writeComments(editor, source.path, path, sheet, before)
    if (boxes) put('legacyDrawing', `<${tag}legacyDrawing xmlns:r="${editor.relationshipBase}" r:id="${boxes}"/>`)
    return elements
  }

  /**
   * For a copied chart, the file's chart that it came from: the text of its part and its record.
   * The search covers all sheets, since the copy may stand on another one. Undefined unless both
   * are found.
   */
  private originOf(id: string) {
    const { charts, file, content } = this.source
    const origin = this.workbook.chartOrigins.get(id)
    const text = origin && file.load(charts.get(origin) ?? '')
    const all = content.sheets.flatMap(({ settings }) => settings.charts)
    const record = all.find((chart) => chart.id === origin)
    return text && record ? { text, record } : undefined
  }

  /** Tables are numbered through the whole workbook. */
  private nextTableId(editor: PackageEditor): number {
    // Reads the parts in the editor, not those of the file, and so includes tables added during
    // this save. Ids 1 and 4 give 5; without tables the first id is 1. A part in which no id is
    // found counts as 0.
    let highest = 0
    for (const part of editor.paths(/\.xml$/i)) {
      if (editor.contentType(part) !== TABLE_TYPE) continue
      const id = /<[^>]*table\b[^>]*\sid\s*=\s*["'](\d+)/.exec(sideText(editor, part) ?? '')?.[1]
      highest = Math.max(highest, Number(id ?? 0))
    }
    return highest + 1
  }

  /** Parts that belong to the whole workbook. Gives the relationships of external links when they changed. */
  private writeSideParts(
    editor: PackageEditor,
    content: WorkbookContent,
    { now, author }: SaveOptions,
  ): string[] | undefined {
    const { path, content: before, text, dynamicArrays } = this.source
    // The chain lists the cells with formulas. It can be left out, as spreadsheet programs build
    // it again, but it must not name cells that have no formula now.
    if (!hasSameFormulaCells(before, content)) dropCalculationChain(editor, path)
    // Adds the entry whose number the constructor has foretold, if the file had none and some cell
    // points to it.
    if (this.rows.usesDynamicEntry && !dynamicArrays.size) addDynamicArrayEntry(editor, path)
    // New charts have the colours of the theme, which some files lack.
    const lacksTheme = !editor.relatedPart(path, 'theme') && countCharts(content) > countCharts(before)
    if (content.theme !== before.theme || lacksTheme) writeThemePart(editor, path, content.theme)
    // A digital signature holds for the exact content that was signed, so it can't outlast a save.
    dropSignatures(editor)
    if (now) {
      // The first 19 characters of the ISO text end with the seconds; the cut drops the
      // milliseconds and the "Z", which is then put back.
      const said = new Map([['dcterms:modified', `${now.toISOString().slice(0, 19)}Z`]])
      if (author) said.set('cp:lastModifiedBy', author)
      writeCoreProperties(editor, said, { creates: false })
    }
    if (content.externalLinks === before.externalLinks) return undefined
    const references = childrenOf(childOf(parseXmlTree(text), 'externalReferences'), 'externalReference')
    // A reference without an id gives an empty text instead of being skipped, so that the ids keep
    // the positions of the references.
    const ids = references.map(({ attributes }) => attributes['r:id'] ?? '')
    return writeExternalLinks(editor, path, content.externalLinks, before.externalLinks, ids)
  }

  /** Sheets that were copied have the form controls of the first one, which write to the cells that these have become. */
  private copyControls(editor: PackageEditor, content: WorkbookContent, paths: ReadonlyMap<number, string>): void {
    const { sources, content: before } = this.source
    for (const { key } of content.sheets) {
      /** From the first sheet to this one. */
      const copies: { readonly from: number; readonly to: number; readonly moves: WorkbookContent['moves'] }[] = []
      // Walks back from the sheet to one that the file has. If 7 was copied from 5, and 5 from 2
      // in the file, `first` ends as 2 and `copies` holds 2 to 5, then 5 to 7; unshift puts the
      // oldest copy in front.
      let first = key
      while (!sources.has(first)) {
        const origin = this.workbook.sheetOrigins.get(first)
        if (!origin) break
        copies.unshift({ from: origin.key, to: first, moves: origin.moves })
        first = origin.key
      }
      const [from, path] = [sources.get(first), paths.get(key)]
      // Leaves out sheets that come from the file themselves, those whose origin can't be traced
      // to it, and those whose first sheet has no controls.
      if (copies.length === 0 || !from || !path || !/<(?:[\w.-]+:)?control\b/.test(from.text)) continue
      const follow = linkFollower(first, key, before.sheets, content.sheets, (start) => {
        // Replays the history in order: the moves up to each copy, then the change to the copied
        // sheet, and at last the moves since then. A place that got lost on the way stays
        // undefined.
        let [place, moved]: [SheetArea | undefined, WorkbookContent['moves']] = [start, before.moves]
        for (const copy of copies) {
          place = place && followMoves(place, moved, copy.moves)
          // A link to the copied sheet itself goes over to the copy, step by step from 2 to 5 to
          // 7. A link to some other sheet keeps pointing there.
          if (place?.sheet === copy.from) place = { ...place, sheet: copy.to }
          moved = copy.moves
        }
        return place && followMoves(place, moved, content.moves)
      })
      // The text as written in this save, with the drawing and the other new elements; the
      // skeleton or the source would lack them.
      const text = editor.text(path)!
      const next = copyControls(editor, from.path, path, text, follow)
      if (next !== text) editor.write(path, next)
    }
  }

  private createSheet(editor: PackageEditor, sheet: Sheet, relationships: Map<number, string>): SheetSource {
    const path = editor.freePath('xl/worksheets/sheet%.xml')
    // Added empty to take the path, so that the next new sheet gets another one. The real content
    // is written at the end of the loop in save().
    editor.add({ path, contentType: SHEET_TYPE, content: '' })
    relationships.set(sheet.key, editor.relate(this.source.path, 'worksheet', path))
    // Files of the strict kind have a namespace of their own.
    const namespace = /["'](http[^"']*spreadsheetml[^"']*main)["']/.exec(this.source.text)?.[1] ?? MAIN_NAMESPACE
    const text =
      '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
      `<worksheet xmlns="${namespace}" ` +
      `xmlns:r="${editor.relationshipBase}"${this.extensionNamespaces()}><sheetFormatPr defaultColWidth="${toFileWidth(16, this.digitWidth)}" defaultRowHeight="21" customHeight="1"/>` +
      '<sheetData/></worksheet>'
    // Serves as the earlier state in comparisons: same key and name, but nothing on it.
    const blank = this.workbook.createSheet(sheet.key, sheet.name)
    return { path, text, prefix: '', sheet: blank, hyperlinks: new Map() }
  }

  /** Rows and cells of a copied sheet keep attributes of newer programs, whose namespaces its part must declare too. */
  private extensionNamespaces(): string {
    const declarations = new Map<string, string>()
    const ignorable = new Set<string>()
    for (const { text } of this.source.sources.values()) {
      const tag = /<(?:[\w.-]+:)?worksheet\b[^>]*>/.exec(text)?.[0] ?? ''
      for (const [all, prefix] of tag.matchAll(/\sxmlns:([\w.-]+)\s*=\s*(?:"[^"]*"|'[^']*')/g)) {
        // The first declaration of a prefix wins, since an attribute may stand only once in a tag.
        // `r` is left out because createSheet() declares it itself.
        if (prefix !== 'r' && !declarations.has(prefix!)) declarations.set(prefix!, all)
      }
      for (const prefix of /\smc:Ignorable\s*=\s*["']([^"']*)/.exec(tag)?.[1]!.split(/\s+/) ?? []) ignorable.add(prefix)
    }
    // A prefix may be called ignorable only where it is declared. The filter also drops the empty
    // pieces that split() leaves around spaces.
    const ignored = [...ignorable].filter((prefix) => declarations.has(prefix))
    return [...declarations.values()].join('') + (ignored.length ? ` mc:Ignorable="${ignored.join(' ')}"` : '')
  }

  private writeTexts(editor: PackageEditor, content: WorkbookContent): void {
    const { stringsPart: part } = this
    if (part)
      for (const pieces of this.packTexts(() => editor.text(part)!, content)) if (pieces) editor.write(part, pieces)
  }

  /** Stops with nothing on the way; what comes last is the content of the part, if it changes. */
  private *packTexts(
    load: () => string,
    content: WorkbookContent,
  ): Generator<readonly DeflatedPiece[] | undefined, void> {
    const { texts, sharedTexts } = this
    if (!texts || !sharedTexts) return
    const removed = removedTexts(this.source.content, content, texts.own)
    // Without new or removed texts the generator ends here, and the part keeps its content.
    if (!texts.hasAdded && !removed.size) return
    const steps = sharedTexts.write(load, content, removed)
    let step = steps.next()
    // Steps by hand because the pieces are the generator's return value, which a for...of loop
    // would throw away.
    for (; !step.done; step = steps.next()) yield undefined
    yield step.value
  }

  private writeStyles(
    editor: PackageEditor,
    content: WorkbookContent,
    patches: readonly CellStyle[],
    formatNumbers: FormatNumbers,
  ): void {
    const { styles, path, file } = this.source
    const part = file.relatedPart(path, 'styles')
    const { cellStyles, theme } = this.source.content
    // Added formats, rule formats, number formats or changed cell styles call for appending. If
    // just the theme fonts differ, the text of the file is taken as it is and the fonts are
    // renamed in it.
    const isChanged =
      this.styles.added().length || patches.length || formatNumbers.added().length || content.cellStyles !== cellStyles
    const hasOtherFonts = content.theme.majorFont !== theme.majorFont || content.theme.minorFont !== theme.minorFont
    if (!isChanged && !hasOtherFonts) return
    const text = isChanged
      ? appendStyles(styles, this.workbook.styles, this.styles, content.cellStyles, patches, formatNumbers)
      : styles.source
    // Renaming follows the appending, so that it works on the text with the new formats as well.
    const written = hasOtherFonts ? renameThemeFonts(text, content.theme) : text
    if (part) return editor.write(part, written)
    // A package without a styles part gets one, and the relationship by which the workbook finds
    // it.
    const next = editor.freePath('xl/styles%.xml')
    editor.add({ path: next, contentType: STYLES_TYPE, content: written })
    editor.relate(path, 'styles', next)
  }
}

/**
 * Sheets with 2 charts and 1 chart give 3. Against 2 in the file, that makes writeSideParts() add
 * a theme if the package has none.
 */
const countCharts = ({ sheets }: WorkbookContent): number =>
  sheets.reduce((sum, { settings }) => sum + settings.charts.length, 0)
