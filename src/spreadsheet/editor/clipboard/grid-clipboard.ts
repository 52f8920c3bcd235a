import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import {
  chartRowsHtml,
  portableChartMarkup,
  rowsOfChartMarkup,
  withFormatsOfCells,
  withGroundOfTheme,
  withOwnValues,
  withoutHiddenSeries,
} from '@/graphics/charts'
import {
  asSeenFromLeft,
  drawingOfImages,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_DRAWING_VERSION,
  OFFICE_IMAGES_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  type OfficeDrawingPayload,
  type OfficeTablePayload,
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  serializeOfficeDrawingPayload,
  serializeOfficeTablePayload,
  parseTabSeparatedText,
  tabSeparatedField,
  TEXT_OBJECTS_MIME_TYPE,
  wrapClipboardHtmlWithToken,
} from '@/graphics/payloads'
import { picturePixels, uprightPicture } from '@/graphics/pictures/view'
import { toDataUrl } from '@/ooxml'
import { isEqual } from '@/schema'
import type { DateSystem } from '@/text/numbers'
import { withHandsHeld } from '@/ui/base'
import {
  type ClipboardAdapter,
  type ClipboardContent,
  type ClipboardReadResult,
  collectOfficeImages,
  convertMetafileImages,
  createClipboardRegistry,
  hasPasteableContent,
  hasVectorPictures,
  offerPictures,
  textWithObjects,
  withDrawnPictures,
  withLostFormats,
  withSeenPictures,
  writeClipboardContentToTransfer,
  writeSystemClipboard,
} from '@/ui/canvas'
import {
  type Axis,
  cellAt,
  cellsIn,
  type CellInput,
  type CellPosition,
  type CellRange,
  type CellRecord,
  type CellStyle,
  type ChartData,
  type ChartRecord,
  columnPixelsOf,
  estimateCellTextHeight,
  formatCellAddress,
  formatRangeAddress,
  type ObjectAnchor,
  parseRangeAddress,
  plainCellValue,
  rangesIntersect,
  sheetPrefixText,
  type SpreadsheetAction,
  type SpreadsheetActionOf,
  type WorkbookState,
  type WorksheetState,
} from '../../session'
import { defaultRowPixels, seenCells, withPlainFonts } from '../../session/render'
import { type ParsedCellInput, pastedInputReader } from '../formula/cell-input'
import { withCodes } from '../formula/codes'
import { type GridSelection } from '../grid/grid-selection'
import { lastUsedCell } from '../grid/sheet-areas'
import type { SelectedObjects } from '../grid/objects/selected-object'
import { buildMoveActions, countOf, withoutRows } from '../grid/headers/dimension-ranges'
import { pictureSize } from '../commands/picture-commands'
import type { StepOptions, WorkbookBinding } from '../workbook-binding'
import { type CopiedObject, objectPasteActions, readCopiedObject, SHEET_OBJECT_MIME_TYPE } from './copied-object'
import {
  cellsFromOfficeTable,
  createOfficeTable,
  rowsWithTexts,
  valuesFromOfficeTable,
  withBreaksWithin,
} from './office-table'
import { pastedDrawingActions } from './pasted-drawing'
import { asRead, objectHtml, portableObject } from './portable-object'
import { writeCellHtml, writeSpreadsheetHtml } from './range-html'
import { pasteTarget, type PasteTarget } from './paste-target'
import { belowPictures, pagePictureActions, withPictureSizes } from './page-pictures'
import { readSpreadsheetHtmlTable, readSpreadsheetHtmlText } from './read-html-table'
import {
  type CopiedMerge,
  cellMatrix,
  cellsForOtherSheet,
  cellsForOtherWorkbook,
  inDateSystem,
  type CopiedMark,
  marksWithin,
  createSpreadsheetPayload,
  joinedPart,
  type JoinedPart,
  readSpreadsheetPayload,
  type RuledStyles,
  shownPart,
  SPREADSHEET_MIME_TYPE,
  type SpreadsheetPayload,
} from './spreadsheet-payload'

const hasObjects = ({ custom, html, images }: ClipboardReadResult): boolean =>
  images.length > 0 || OFFICE_DRAWING_MIME_TYPE in custom || OFFICE_IMAGES_MIME_TYPE in custom || /<img\b/i.test(html)

/** A range that waits to be pasted, with the outline that moves around it. */
export interface ClipboardSource {
  readonly sheetId: string
  readonly range: string
  readonly isCut: boolean
  /** The workbook's record of the sheet as it was: after a change of it the range may mean other cells. */
  readonly sheet: WorksheetState
  /** Whoever has typed something since sees no outline any more. */
  readonly isQuiet?: boolean
}

/** Whether a cell holds what it held and looks so; the references of formulas follow cells that moved. */
function isSameCell(was: CellRecord | undefined, is: CellRecord | undefined, hasMoved: boolean): boolean {
  if (!isEqual(was?.style, is?.style)) return false
  if (was?.formula && is?.formula) return hasMoved || was.formula === is.formula
  return !was?.formula && !is?.formula && plainCellValue(was) === plainCellValue(is)
}

/** Whether the range still means what was marked; other sheets may have changed. */
export const isFresh = (source: ClipboardSource | undefined, { worksheets }: WorkbookState): boolean =>
  !!source && worksheets.includes(source.sheet)

export type PasteOptions = Omit<
  SpreadsheetActionOf<'range.copy'>,
  'type' | 'sourceSheet' | 'sourceRange' | 'targetSheet' | 'targetRange'
>

export type ClipboardNotice =
  | 'clipboardWriteFailed'
  | 'clipboardFailed'
  | 'clipboardDenied'
  | 'clipboardUnavailable'
  | 'clipboardEmpty'
  | 'clipboardFiltered'
  | 'clipboardOneArea'
  | 'clipboardResults'

export interface GridClipboard {
  readonly source: ShallowRef<ClipboardSource | undefined>
  onCopy(event: ClipboardEvent): void
  onCut(event: ClipboardEvent): void
  /** With `onlyValues`, formulas and looks are left out. */
  onPaste(event: ClipboardEvent, onlyValues?: boolean): Promise<void>
  /** For menus and buttons, which have no clipboard event. */
  run(command: 'copy' | 'cut' | 'paste'): Promise<void>
  /** Pastes the values alone, or everything with rows and columns exchanged, wherever it was copied. */
  pasteAs(form: 'values' | 'transposed'): Promise<void>
  /** What was copied last, in parts or combined with what is there; false when it has no such parts. */
  pasteSpecial(options: PasteOptions): Promise<boolean>
  /** Formulas that show what was copied here last; false when nothing was copied. */
  pasteLinks(options?: Pick<PasteOptions, 'transpose'>): Promise<boolean>
  /** Whether whole rows or columns wait to be pasted. */
  waitingAxis(): Axis | undefined
  /** Puts them between the others, before the selected ones. */
  insertWaiting(): Promise<void>
  /** Moves or copies a range of the sheet without the clipboard; false when it was refused. */
  drop(range: string, target: CellPosition, isCopied: boolean): Promise<boolean>
  /** What a copy of the selection puts on the clipboard. */
  content(): ClipboardContent
  paste(content: ClipboardReadResult): Promise<boolean>
}

/** Up to so many cells travel with everything they hold; larger ranges as text alone. */
const MOST_CELLS = 100_000
/** Of more cells only texts and HTML are written at once; what only our editors read follows when one of them asks. */
const MOST_AT_ONCE = 10_000
/** Of so many marked cells each change of others is compared with them. */
const MOST_COMPARED = 10_000
/** Shown rows are read together when no more hidden ones than these lie between them. */
const MOST_BETWEEN = 20
/** Rows that are written at once before the page gets its turn. */
const ROWS_AT_ONCE = 5000

const tabSeparated = (texts: readonly (readonly string[])[]) =>
  texts.map((row) => row.map(tabSeparatedField).join('\t')).join('\n')

const identities = new WeakMap<object, string>()

/** The last copy of this page that had too many cells to travel, with its sheet as it was, until its workbook closes. */
let largeCopy:
  | {
      readonly workbook: WorkbookBinding
      readonly payload: SpreadsheetPayload
      readonly sheet: WorksheetState
      readonly hidden: readonly number[]
      /** Absent until the system has it. */
      readonly text?: string
    }
  | undefined

/** The workbook of this page in which cells were cut last, until it closes. */
let lastCut:
  | {
      readonly workbook: WorkbookBinding
      /** Once another workbook has them, they leave their own in a step of its own. */
      readonly takeAway: (payload: SpreadsheetPayload) => Promise<unknown>
    }
  | undefined

/** Where the workbook that copied or cut last marks its cells: what others have marked is in no clipboard any more. */
let lastMark: ShallowRef<ClipboardSource | undefined> | undefined

/** Systems have line ends of their own. */
const isSameText = (one: string, other: string) =>
  one === other || one.replaceAll('\r\n', '\n') === other.replaceAll('\r\n', '\n')

/** The copied cells, also of a large copy that was made in this page. */
function cellsOf(payload: SpreadsheetPayload): SpreadsheetPayload['cells'] {
  const { workbookId, sheetId, range, revision } = payload
  if (payload.cells || !largeCopy) return payload.cells
  const { payload: kept, sheet, hidden } = largeCopy
  const isSame = kept.workbookId === workbookId && kept.revision === revision
  if (!isSame || kept.sheetId !== sheetId || kept.range !== range) return undefined
  const shown = shownPart(sheet, parseRangeAddress(range), hidden)
  return cellMatrix(shown.sheet, shown.range)
}

/** Tells open workbooks apart, also those of one file. */
function identityOf(opened: object | undefined): string {
  if (!opened) return ''
  const known = identities.get(opened) ?? crypto.randomUUID()
  identities.set(opened, known)
  return known
}

export function useGridClipboard(
  workbook: WorkbookBinding,
  selection: GridSelection,
  /** Without a notice: something new begins, what was said of the last is over. */
  notify: (notice?: ClipboardNotice) => void,
  adapters: readonly ClipboardAdapter[] = [],
  objects?: SelectedObjects,
): GridClipboard {
  const { session, snapshot, sheet } = workbook
  const source = shallowRef<ClipboardSource>()
  const workbookId = () => identityOf(session.value)
  const registry = createClipboardRegistry(adapters)
  const formats = [
    SHEET_OBJECT_MIME_TYPE,
    SPREADSHEET_MIME_TYPE,
    OFFICE_DRAWING_MIME_TYPE,
    OFFICE_TABLE_MIME_TYPE,
    OFFICE_IMAGES_MIME_TYPE,
    TEXT_OBJECTS_MIME_TYPE,
  ]
  /** The last copy of this grid, for clipboards that keep texts alone. */
  let stored:
    | {
        readonly text: string
        readonly payload: SpreadsheetPayload
        readonly object?: CopiedObject
        /** Stands in the HTML of the copy. */
        readonly token: string
      }
    | undefined
  /** A step that waited is over when another one has begun. */
  let operation = 0
  /** Until many cells are on the clipboard, which still has what was copied before. */
  let copying: Promise<void> | undefined
  onScopeDispose(() => {
    if (largeCopy?.workbook === workbook) largeCopy = undefined
    if (lastCut?.workbook === workbook) lastCut = undefined
    if (lastMark === source) lastMark = undefined
  })

  /** The selected area; whole rows and columns, and very large areas, only as far as the sheet is used. */
  function copiedRange({ start, end }: CellRange = selection.range.value): CellRange {
    const { rowCount, columnCount } = sheet.value
    const isLarge = (end.row - start.row + 1) * (end.column - start.column + 1) > MOST_CELLS
    const hasAllRows = start.row === 0 && end.row >= rowCount - 1
    const hasAllColumns = start.column === 0 && end.column >= columnCount - 1
    if (!isLarge && !hasAllRows && !hasAllColumns) return { start, end }
    const last = lastUsedCell(sheet.value)
    return {
      start,
      end: {
        row: isLarge || hasAllRows ? Math.max(start.row, Math.min(end.row, last.row)) : end.row,
        column: isLarge || hasAllColumns ? Math.max(start.column, Math.min(end.column, last.column)) : end.column,
      },
    }
  }

  /** Cells that one sees: those that a filter hides aren't copied. */
  function shownSize({ start, end }: CellRange): number {
    const hidden = session.value!.view.getFilteredOutRows(sheet.value.id)
    const rows = end.row - start.row + 1 - hidden.filter((row) => row >= start.row && row <= end.row).length
    return rows * (end.column - start.column + 1)
  }

  /** Several areas that can be copied as one. Of others the last one travels, and alone. */
  function joinedAreas(isCut = false): JoinedPart | undefined {
    if (selection.ranges.value.length < 2) return undefined
    const areas = selection.ranges.value.map((area) => copiedRange(area))
    const isSmall = areas.reduce((sum, area) => sum + shownSize(area), 0) <= MOST_CELLS
    const hidden = session.value!.view.getFilteredOutRows(sheet.value.id)
    const joined = isCut || !isSmall ? undefined : joinedPart(sheet.value, areas, hidden)
    if (!joined) notify('clipboardOneArea')
    return joined
  }

  function shownTexts(range: CellRange, sheetId = sheet.value.id): readonly (readonly string[])[] {
    const { cells } = session.value!.view.query<{ cells: readonly (readonly { displayValue: string }[])[] }>({
      type: 'range.get',
      sheet: sheetId,
      range: formatRangeAddress(range),
      fields: ['displayValue'],
    })
    // Beyond the end of what the sheet holds nothing is told.
    const { start, end } = range
    return Array.from({ length: end.row - start.row + 1 }, (_, row) =>
      Array.from({ length: end.column - start.column + 1 }, (__, column) => cells[row]?.[column]?.displayValue ?? ''),
    )
  }

  /** The same of some rows, which may be far apart. */
  function textsOfRows({ start, end }: CellRange, rows: readonly number[]): readonly (readonly string[])[] {
    const texts: (readonly string[])[] = []
    for (let index = 0; index < rows.length;) {
      const first = rows[index]!
      let last = index
      while (last + 1 < rows.length && rows[last + 1]! - rows[last]! <= MOST_BETWEEN) last++
      const read = shownTexts({ start: { ...start, row: first }, end: { ...end, row: rows[last]! } })
      for (; index <= last; index++) texts.push(read[rows[index]! - first]!)
    }
    return texts
  }

  function payloadOf(part: WorksheetState, range: CellRange, withCells: boolean): SpreadsheetPayload {
    return createSpreadsheetPayload(snapshot.value, workbookId(), part, range, formatRangeAddress(range), withCells)
  }

  function textsOfJoined({ rows, columns }: JoinedPart): readonly (readonly string[])[] {
    const [first, last] = [rows[0]!, rows.at(-1)!]
    const texts = columns.map((column) =>
      textsOfRows({ start: { row: first, column }, end: { row: last, column } }, rows),
    )
    return rows.map((_, index) => texts.map((column) => column[index]![0]!))
  }

  /** What is copied, with the looks that one sees. `rows` and `columns` are where its cells stand in the sheet. */
  function seenPart(
    part: WorksheetState,
    { start }: CellRange,
    rows: readonly number[],
    columns: readonly number[],
    hidden: readonly number[],
  ): WorksheetState {
    const { id } = sheet.value
    const { workbook: book } = snapshot.value
    const { view } = session.value!
    const seenAt = seenCells(book, sheet.value, hidden, (address) => view.getConditionalCellVisual(id, address))
    const seen = withPlainFonts(
      rows.map((row) => columns.map((column) => seenAt(row, column))),
      book,
    )
    const cells: Record<string, CellRecord> = {}
    for (const [down, row] of seen.entries()) {
      for (const [right, cell] of row.entries()) {
        if (cell) cells[formatCellAddress({ row: start.row + down, column: start.column + right })] = cell
      }
    }
    return { ...part, cells }
  }

  /** `rows` and `columns` are where the copied cells stand in the sheet. */
  function ruledStyles(rows: readonly number[], columns: readonly number[]): RuledStyles {
    const { id, conditionalFormatting } = sheet.value
    const areas = conditionalFormatting.flatMap(({ ranges }) => ranges.map(parseRangeAddress))
    const isRuled = (row: number, column: number) =>
      areas.some(({ start, end }) => {
        return row >= start.row && row <= end.row && column >= start.column && column <= end.column
      })
    return Object.fromEntries(
      rows.flatMap((row, down) =>
        columns.flatMap((column, right): [string, CellStyle][] => {
          if (!isRuled(row, column)) return []
          const { style } = session.value!.view.getConditionalCellVisual(id, formatCellAddress({ row, column }))
          return style ? [[`${down},${right}`, style]] : []
        }),
      ),
    )
  }

  /** Of a filtered list, the rows that one sees. */
  function content(joined?: JoinedPart): ClipboardContent {
    const whole = copiedRange()
    const hidden = session.value!.view.getFilteredOutRows(sheet.value.id)
    const { sheet: part, range, rows } = joined ?? shownPart(sheet.value, whole, hidden)
    const texts = joined ? textsOfJoined(joined) : textsOfRows(whole, rows)
    const { start, end } = range
    const columns =
      joined?.columns ?? Array.from({ length: end.column - start.column + 1 }, (_, at) => start.column + at)
    const seen = seenPart(part, range, rows, columns, hidden)
    const areColumns = areWholeColumns(sheet.value, selection.range.value)
    const payload = {
      ...payloadOf(part, range, true),
      ruledStyles: ruledStyles(rows, columns),
      marks: marksWithin(sheet.value, rows, columns),
      ...(areColumns && { columnWidths: columns.map((column) => sheet.value.columnWidths[column] ?? null) }),
    }
    const told = areColumns ? texts.slice(0, rowsWithTexts(texts, payload.merges)) : texts
    const toldRange = { start, end: { ...end, row: start.row + told.length - 1 } }
    const plainText = tabSeparated(told)
    const token = crypto.randomUUID()
    stored = { text: plainText, payload, token }
    const [height, width] = [rows.length, columns.length]
    const isOneCell =
      height * width === 1 || payload.merges.some((one) => one.rowSpan === height && one.columnSpan === width)
    const writeTable = () => serializeOfficeTablePayload(createOfficeTable(seen, toldRange, told))
    const formats = [
      { mime: SPREADSHEET_MIME_TYPE, write: () => JSON.stringify(payload) },
      ...(isOneCell ? [] : [{ mime: OFFICE_TABLE_MIME_TYPE, write: writeTable }]),
    ]
    return registry.copy(
      { editorKind: 'xlsx', operation: 'copy', selection: selection.selection.value, data: payload },
      {
        plainText,
        html: isOneCell
          ? writeCellHtml(cellMatrix(part, range)[0]![0]!, texts[0]![0]!, token)
          : writeSpreadsheetHtml(seen, toldRange, told, token),
        ...(height * width > MOST_AT_ONCE
          ? { laterFormats: formats }
          : { customFormats: formats.map(({ mime, write }) => ({ mime, payload: write() })) }),
      },
    )
  }

  function drawnSeries(chartId: string): ChartData['series'] {
    try {
      return session.value!.view.getChartData(sheet.value.id, chartId).series
    } catch {
      return [] // Its cells lie in a workbook that isn't here; the markup has what is known of them.
    }
  }

  /** The chart as other editors take it. */
  function portableChart({ id, name, series, anchor }: ChartRecord): OfficeDrawingPayload | undefined {
    const { width, height } = anchor
    const { view } = session.value!
    const own = portableChartMarkup(view.getChartMarkup(sheet.value.id, id), undefined)
    const shown = own !== undefined && series.length > 0 ? drawnSeries(id) : []
    const written = own && withOwnValues(withFormatsOfCells(own, shown), shown)
    const markup = written && withGroundOfTheme(withoutHiddenSeries(written, shown))
    const { light1: lt1, dark1: dk1, light2: lt2, dark2: dk2, ...rest } = workbook.snapshot.value.workbook.theme.colors
    const themeColors = { lt1, dk1, lt2, dk2, ...rest }
    return markup === undefined
      ? undefined
      : {
          kind: 'office-drawing',
          version: OFFICE_DRAWING_VERSION,
          source: 'xlsx',
          elements: [],
          charts: [{ id, name, x: 0, y: 0, width, height, markup, themeColors }],
        }
  }

  function chartContent({ charts: [chart] = [] }: Partial<OfficeDrawingPayload> = {}): ClipboardContent {
    if (!chart) return content()
    const rows = rowsOfChartMarkup(chart.markup)
    return { plainText: rows.map((row) => row.map(tabSeparatedField).join('\t')).join('\n'), html: chartRowsHtml(rows) }
  }

  /** The clicked chart, picture or shape, or a chart that fills its sheet. Others get the numbers that a chart draws. */
  function objectContent(): ClipboardContent | undefined {
    const { chart } = workbook.chartSheet.value ?? {}
    const clicked = chart ? ({ kind: 'chart', record: chart } as const) : objects?.clicked.value
    if (!clicked) return undefined
    const members = clicked.kind === 'drawing' ? objects!.membersOf(clicked.record) : undefined
    const object: CopiedObject = { workbookId: workbookId(), ...clicked, ...(members && { members }) }
    const drawing = clicked.kind === 'chart' ? portableChart(clicked.record) : portableObject(members!)
    const read = members && asRead(members)
    const texts = read?.flatMap(({ record }) => record.text || [])
    const cells: ClipboardContent = read
      ? { plainText: texts!.join('\n') || clicked.record.name, html: objectHtml(read) }
      : chartContent(drawing)
    const payload = stored?.payload ?? payloadOf(sheet.value, selection.range.value, false)
    const token = crypto.randomUUID()
    stored = { text: cells.plainText, payload, object, token }
    const own = { mime: SHEET_OBJECT_MIME_TYPE, payload: JSON.stringify(object) }
    source.value = undefined
    // By the token the page knows its own copy again, where the system keeps only its texts and its picture.
    const html = wrapClipboardHtmlWithToken(cells.html ?? '', token)
    const portable = drawing
      ? [{ mime: OFFICE_DRAWING_MIME_TYPE, payload: serializeOfficeDrawingPayload(drawing) }]
      : (cells.customFormats ?? [])
    return { plainText: cells.plainText, html, customFormats: [own, ...portable] }
  }

  function pasteObject(object: CopiedObject): boolean {
    const isBeside = objects?.clicked.value?.record.id === object.record.id
    const actions = objectPasteActions(object, sheet.value, isBeside ? undefined : selection.active.value)
    const created = workbook.apply(actions)?.createdIds[0]
    if (created) choose(created)
    return true
  }

  /** What was pasted may have found its place far below. */
  function choose(id: string): void {
    objects?.select(id)
    const { record } = objects?.clicked.value ?? {}
    if (record) objects!.reveal(record.anchor)
  }

  /** Areas that were joined are no range that can be copied anew. */
  const mark = (isCut: boolean, joined?: JoinedPart) => {
    const { range } = selection.selection.value
    const at = { sheetId: sheet.value.id }
    if (lastMark && lastMark !== source) lastMark.value = undefined
    lastMark = source
    source.value = joined ? undefined : { ...at, range, isCut, sheet: sheetOf(at) }
    if (isCut) lastCut = { workbook, takeAway }
  }

  async function takeAway(payload: SpreadsheetPayload) {
    const cut = freshSource()
    if (!cut?.isCut || payload.workbookId !== workbookId() || !isStored(payload)) return
    source.value = undefined
    const from = { sheet: cut.sheetId, range: cut.range, onlyShown: true }
    // Comments and rules stay: they didn't go along.
    await workbook.run([
      { type: 'range.clear', ...from, applyTo: 'contents' },
      { type: 'range.clear', ...from, applyTo: 'formats' },
      { type: 'range.clear', ...from, applyTo: 'hyperlinks' },
    ])
  }

  function copyLargeRange(range: CellRange, isCut: boolean): Promise<void> {
    const own = writeLargeRange(range, isCut).finally(() => {
      if (copying === own) copying = undefined
    })
    copying = own
    return own
  }

  /** Writes a range of many cells bit by bit, so that the page goes on. */
  async function writeLargeRange(range: CellRange, isCut: boolean) {
    const current = ++operation
    const { view } = session.value!
    const sheetId = sheet.value.id
    const payload = payloadOf(sheet.value, range, false)
    const copied = { workbook, payload, sheet: sheet.value, hidden: view.getFilteredOutRows(sheetId) }
    largeCopy = copied
    mark(isCut)
    const pieces: string[] = []
    for (let row = range.start.row; row <= range.end.row; row += ROWS_AT_ONCE) {
      const last = Math.min(range.end.row, row + ROWS_AT_ONCE - 1)
      const part = { start: { ...range.start, row }, end: { ...range.end, row: last } }
      pieces.push(view.toDelimited(sheetId, { delimiter: '\t', range: formatRangeAddress(part), onlyShown: true }))
      await new Promise((resolve) => setTimeout(resolve))
      if (operation !== current) return
    }
    const plainText = pieces.join('')
    largeCopy = { ...copied, text: plainText }
    stored = { text: plainText, payload, token: crypto.randomUUID() }
    const customFormats = [{ mime: SPREADSHEET_MIME_TYPE, payload: JSON.stringify(payload) }]
    if (!(await writeSystemClipboard({ plainText, customFormats }))) notify('clipboardWriteFailed')
  }

  function copyTo(event: ClipboardEvent, isCut: boolean) {
    event.preventDefault()
    // The workbook is still opening.
    if (!session.value) return
    const object = objectContent()
    if (object) {
      operation++
      if (writeClipboardContentToTransfer(event.clipboardData, object)) void offerPictures(object)
      if (isCut) objects?.deleteClicked()
      return
    }
    const joined = joinedAreas(isCut)
    const range = copiedRange()
    if (!joined && shownSize(range) > MOST_CELLS) {
      void copyLargeRange(range, isCut)
      return
    }
    operation++
    writeClipboardContentToTransfer(event.clipboardData, content(joined))
    mark(isCut, joined)
  }

  // What is changed meanwhile leaves the marked cells marked, wherever they go.
  let rangeBefore: string | undefined
  workbook.onCellsMoved((follow) => {
    const { value: marked } = source
    if (!marked) return
    const place = follow({ sheetId: marked.sheetId, range: marked.range }, { isSorted: true })
    rangeBefore = marked.range
    source.value = place && { ...marked, ...place }
  })
  workbook.onChange((before, isOwn) => {
    const { value: marked } = source
    const from = rangeBefore
    rangeBefore = undefined
    if (!marked || !isFresh(marked, before) || isFresh(marked, snapshot.value.workbook)) return
    const isSame = isOwn ? holdsTheSame(marked, from) : saysTheSame(marked)
    const isQuiet = marked.isQuiet || (isOwn && from === undefined)
    source.value = isSame ? { ...marked, sheet: sheetOf(marked), isQuiet } : undefined
  })

  /** Whether marked cells, which stood at `from` when others have moved, hold what they held; of many it isn't known. */
  function holdsTheSame({ sheetId, range, sheet: before }: ClipboardSource, from?: string): boolean {
    const after = snapshot.value.workbook.worksheets.find(({ id }) => id === sheetId)
    const [{ start, end }, old] = [parseRangeAddress(range), parseRangeAddress(from ?? range)]
    const [rows, columns] = [end.row - start.row + 1, end.column - start.column + 1]
    const isWhole = old.end.row - old.start.row + 1 === rows && old.end.column - old.start.column + 1 === columns
    if (!after || !isWhole || rows * columns > MOST_COMPARED) return false
    for (let row = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) {
        const was = cellAt(before.cells, old.start.row + row, old.start.column + column)
        const is = cellAt(after.cells, start.row + row, start.column + column)
        if (was !== is && !isSameCell(was, is, from !== undefined)) return false
      }
    }
    return true
  }

  /** Whether nobody has changed the texts of marked cells; of many it isn't known. */
  function saysTheSame({ sheetId, range }: ClipboardSource): boolean {
    const { start, end } = parseRangeAddress(range)
    const isSmall = (end.row - start.row + 1) * (end.column - start.column + 1) <= MOST_COMPARED
    const isThere = snapshot.value.workbook.worksheets.some(({ id }) => id === sheetId)
    return isSmall && isThere && tabSeparated(shownTexts({ start, end }, sheetId)) === stored?.text
  }

  /** A paste leaves what was copied where it is, so that it can be pasted again. */
  async function applyKeepingSource(actions: readonly SpreadsheetAction[], select: () => void): Promise<boolean> {
    const copied = freshSource()
    if (!(await workbook.run(actions, select))) return false
    if (copied && !copied.isCut) source.value = { ...copied, sheet: sheetOf(copied) }
    return true
  }

  /** The marked range, unless the workbook changed since, or a filter hides all of it: then the clipboard still has it. */
  function freshSource(): ClipboardSource | undefined {
    if (!isWaiting(source.value)) source.value = undefined
    return source.value
  }

  function isWaiting(marked: ClipboardSource | undefined): marked is ClipboardSource {
    if (!marked || !isFresh(marked, snapshot.value.workbook)) return false
    const { start, end } = parseRangeAddress(marked.range)
    return hiddenCount(marked.sheetId, start.row, end.row) <= end.row - start.row
  }

  /** How many of some rows a filter hides. */
  const hiddenCount = (sheetId: string, first: number, last: number): number =>
    session.value!.view.getFilteredOutRows(sheetId).filter((row) => row >= first && row <= last).length

  /** Whether it is what was copied here last: of a filtered list its range is shorter than the marked one. */
  const isStored = ({ sheetId, range }: SpreadsheetPayload) =>
    stored?.payload.sheetId === sheetId && stored.payload.range === range

  async function moveCut(): Promise<boolean> {
    const cut = freshSource()
    if (!cut?.isCut) return false
    source.value = undefined
    const { sheetId: sourceSheet, range: sourceRange } = cut
    const from = parseRangeAddress(sourceRange)
    // However much is selected there, what is moved is there once.
    selection.moveTo(selection.range.value.start)
    const [height, width] = shownExtent(sourceSheet, from)
    const [{ range: target, stretches }] = targetsOf(height, width)
    const isFiltered = stretches !== undefined || height <= from.end.row - from.start.row
    if (isFiltered && sourceSheet === sheet.value.id && rangesIntersect(from, target)) {
      notify('clipboardFiltered')
      return true
    }
    // The rows that a filter hides stay, so that what refers to the cells can't follow.
    if (isFiltered) {
      return copyRange(sourceSheet, sourceRange, {}, [
        { type: 'range.clear', sheet: sourceSheet, range: sourceRange, applyTo: 'all', onlyShown: true },
      ])
    }
    const targetAddress = formatCellAddress(target.start)
    const move: SpreadsheetAction = {
      type: 'range.move',
      sourceSheet,
      sourceRange,
      targetSheet: sheet.value.id,
      targetAddress,
    }
    return (await workbook.run([move], () => selectBlock(target.start, from))) !== undefined
  }

  /** How many rows, without those that a filter hides, and columns. */
  function shownExtent(sheetId: string, { start, end }: CellRange): readonly [rows: number, columns: number] {
    const left = hiddenCount(sheetId, start.row, end.row)
    return [Math.max(1, end.row - start.row + 1 - left), end.column - start.column + 1]
  }

  /** Leaves a selection that was filled as it is. */
  function selectPasted({ range: { start, end } }: PasteTarget) {
    const { end: last } = selection.range.value
    if (end.row !== last.row || end.column !== last.column) selectBlock(start, { start, end })
  }

  function selectBlock(start: CellPosition, { start: first, end }: CellRange) {
    const last = { row: start.row + end.row - first.row, column: start.column + end.column - first.column }
    selection.selectRanges([formatRangeAddress({ start, end: last })], start)
  }

  /** Where so many copied rows and columns go: into the selection, and when it has several ranges, into each of them. */
  function targetsOf(rows: number, columns: number): readonly [main: PasteTarget, ...others: PasteTarget[]] {
    const hidden = session.value!.view.getFilteredOutRows(sheet.value.id)
    const { value: range } = selection.range
    const main = formatRangeAddress(range)
    const others = selection.ranges.value.filter((other) => formatRangeAddress(other) !== main)
    const targetOf = (area: CellRange) => pasteTarget(rows, columns, area, hidden)
    return [targetOf(range), ...others.map(targetOf)]
  }

  /**
   * A table takes in what is pasted right below it or over its end, as it does with what is typed there. `isFilled` tells
   * whether a pasted row holds anything: a copied column may be longer than what is in it.
   */
  function tableGrowth(pasted: CellRange, isFilled: (row: number) => boolean): SpreadsheetAction[] {
    const { tables, cells } = sheet.value
    let { row: last } = pasted.end
    while (last > pasted.start.row && !isFilled(last - pasted.start.row)) last--
    const target = { ...pasted, end: { ...pasted.end, row: last } }
    const areas = tables.map((table) => ({ table, area: parseRangeAddress(table.range) }))
    const found = areas.find(
      ({ table, area }) =>
        !table.totalsRow &&
        target.start.row >= area.start.row &&
        target.start.row <= area.end.row + 1 &&
        target.end.row > area.end.row &&
        target.start.column >= area.start.column &&
        target.end.column <= area.end.column,
    )
    if (!found) return []
    const { start, end } = found.area
    const added = { start: { ...start, row: end.row + 1 }, end: { ...end, row: target.end.row } }
    if (areas.some(({ area }) => rangesIntersect(area, added))) return []
    for (let { row } = added.start; row <= added.end.row; row++) {
      for (let { column } = start; column <= end.column; column++) {
        if (column >= target.start.column && column <= target.end.column) continue
        if (hasContent(cellAt(cells, row, column))) return []
      }
    }
    const range = formatRangeAddress({ start, end: added.end })
    return [{ type: 'table.update', sheet: sheet.value.id, table: found.table.id, patch: { range } }]
  }

  /** Rows pasted from a table's empty last row on are new ones, for which its totals make room. Undefined where none are needed. */
  function roomAboveTotals({ start, end }: CellRange) {
    const { id, tables, cells } = sheet.value
    for (const { range, headerRow, totalsRow } of tables) {
      const area = parseRangeAddress(range)
      const totals = area.end.row
      const isWithin = start.column >= area.start.column && end.column <= area.end.column
      if (!totalsRow || !isWithin || start.row < area.start.row + (headerRow ? 1 : 0)) continue
      if (start.row >= totals || end.row < totals) continue
      const replaced = { start, end: { row: totals - 1, column: end.column } }
      if ([...cellsIn(cells, replaced)].some(({ cell }) => hasContent(cell) && !cell.formula)) continue
      return { type: 'row.insert', sheet: id, index: totals, count: end.row - totals + 1 } as const
    }
    return undefined
  }

  /** Writes copied cells there, which stood at `from`. */
  function writing(
    cells: readonly (readonly CellInput[])[],
    { range, stretches = [{ first: range.start.row, last: range.end.row, from: 0 }] }: PasteTarget,
    from: CellPosition,
    translateFormulas: boolean,
  ): SpreadsheetAction[] {
    return stretches.map(({ first, last, from: taken }) => ({
      type: 'range.setCells',
      sheet: sheet.value.id,
      range: formatRangeAddress({ start: { ...range.start, row: first }, end: { ...range.end, row: last } }),
      cells: cells.slice(taken, taken + last - first + 1),
      options: { sourceStart: formatCellAddress({ ...from, row: from.row + taken }), translateFormulas },
    }))
  }

  /** Rows find their height by themselves, but not for lines in merged cells. `sizes` are widths that columns get now. */
  function rowsForMerges(
    cells: readonly (readonly CellInput[])[],
    merges: readonly CopiedMerge[],
    start: CellPosition,
    sizes: readonly SpreadsheetAction[],
  ): SpreadsheetAction[] {
    const { id, protection, rowHeights } = sheet.value
    if (protection?.enabled) return []
    const given = new Map(
      sizes.flatMap((one) => (one.type === 'column.width.set' && one.size ? [[one.index, one.size * 7 + 5]] : [])),
    )
    const heightOf = (row: number, column: number) => {
      const { value, style } = cells[row]![column]!
      const { columnSpan = 1 } = merges.find((one) => one.row === row && one.column === column) ?? {}
      const covered = Array.from({ length: columnSpan }, (_, at) => start.column + column + at)
      const width = covered.reduce((sum, at) => sum + (given.get(at) ?? columnPixelsOf(sheet.value, at)), 0)
      return estimateCellTextHeight(String(value ?? ''), style ?? undefined, width)
    }
    const tall = merges.filter(({ rowSpan }) => rowSpan > 1)
    const isTall = (row: number, column: number) => tall.some((one) => one.row === row && one.column === column)
    const ownHeight = (row: number) =>
      Math.max(...cells[row]!.map((_, column) => (isTall(row, column) ? 0 : heightOf(row, column))))
    const heights = new Map<number, number>()
    for (const { row, column, rowSpan } of merges) {
      const { style } = cells[row]?.[column] ?? {}
      const line = estimateCellTextHeight('', style ?? undefined, 1)
      if (rowSpan === 1 && cells[row]?.[column] && heightOf(row, column) > line) heights.set(row, ownHeight(row))
    }
    // Of several rows the last one has the room that the others lack.
    for (const { row, column, rowSpan } of tall) {
      const last = row + rowSpan - 1
      if (!cells[last] || rowHeights[start.row + last] !== undefined) continue
      const rows = Array.from({ length: rowSpan }, (_, at) => heights.get(row + at) ?? ownHeight(row + at))
      const missing = heightOf(row, column) - rows.reduce((sum, height) => sum + height, 0)
      if (missing > 0) heights.set(last, Math.min(409, rows.at(-1)! + missing))
    }
    return Array.from(heights, ([row, size]): SpreadsheetAction => {
      return { type: 'row.height.set', sheet: id, index: start.row + row, count: 1, size }
    })
  }

  /** Writes cells at the selection; what a filter hides stays as it is. */
  async function pasteCells(
    matrix: readonly (readonly CellInput[])[],
    merges: readonly CopiedMerge[],
    from: CellPosition = { row: 0, column: 0 },
    translateFormulas = false,
    marks: readonly CopiedMark[] = [],
    sizes: readonly SpreadsheetAction[] = [],
  ): Promise<boolean> {
    const width = widthOf(matrix)
    const whole = matrix.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? {}))
    const cells = withCodes(sheet.value.cells, selection.range.value.start, whole)
    const [main, ...others] = targetsOf(cells.length, width)
    if (main.stretches) [merges, marks] = [[], []]
    const { start } = main.range
    const sheetId = sheet.value.id
    const more = merges.length ? [] : others
    const room = main.stretches || more.length ? undefined : roomAboveTotals(main.range)
    const actions: SpreadsheetAction[] = [
      ...sizes,
      ...(room ? [room] : []),
      ...[main, ...more].flatMap((target) => writing(cells, target, from, translateFormulas)),
      ...merges.map(({ row, column, rowSpan, columnSpan }): SpreadsheetAction => {
        const first = { row: start.row + row, column: start.column + column }
        const corner = { row: first.row + rowSpan - 1, column: first.column + columnSpan - 1 }
        return { type: 'range.merge', sheet: sheetId, range: formatRangeAddress({ start: first, end: corner }) }
      }),
      ...marks.map(({ areas, rule }): SpreadsheetAction => {
        const placed = ({ row, column }: CellPosition) => ({ row: start.row + row, column: start.column + column })
        const ranges = areas.map((area) => formatRangeAddress({ start: placed(area.start), end: placed(area.end) }))
        return { type: 'conditionalFormatting.add', sheet: sheetId, ranges, rule }
      }),
      ...rowsForMerges(cells, merges, start, sizes),
      ...(merges.length || main.stretches
        ? []
        : tableGrowth(main.range, (row) => cells[row % cells.length]!.some(hasContent))),
    ]
    return applyKeepingSource(actions, () => more.length || selectPasted(main))
  }

  /** Columns that nobody gave a width get those that were `wanted`, in pixels, where they are narrower. */
  function columnsFor(wanted: readonly number[]) {
    const { column: first } = selection.range.value.start
    const { id, columnWidths, protection } = sheet.value
    const own = Array.from(wanted, (_, at) => columnPixelsOf(sheet.value, first + at))
    const widths = own.map((width, at) =>
      columnWidths[first + at] === undefined && !protection?.enabled ? Math.max(width, wanted[at] ?? 0) : width,
    )
    const sizes = widths.flatMap((width, at): SpreadsheetAction[] =>
      width === own[at]
        ? []
        : [{ type: 'column.width.set', sheet: id, index: first + at, count: 1, size: (width - 5) / 7 }],
    )
    return { widths, sizes }
  }

  /** Tables of documents and slides bring the room that their words have. */
  function pasteTable(table: OfficeTablePayload): Promise<boolean> {
    const { cells: read, merges } = cellsFromOfficeTable(table, snapshot.value.workbook.locale)
    const copied = { cells: withoutOldLinks(read), merges }
    if (table.source === 'xlsx' || !table.columnWidthsPx) return pasteCells(copied.cells, copied.merges)
    const { widths, sizes } = columnsFor(table.columnWidthsPx)
    return pasteCells(withBreaksWithin(copied, widths), copied.merges, undefined, false, [], sizes)
  }

  async function pastePayload(payload: SpreadsheetPayload): Promise<boolean> {
    const { cells, merges, range, sheetId, revision } = payload
    const isOwn = payload.workbookId === workbookId()
    if (cells && !isOwn) {
      const others = cellsForOtherWorkbook(
        payload,
        selection.range.value.start,
        snapshot.value.workbook.locale?.dateSystem,
      )
      const matrix = others.cells as readonly (readonly CellInput[])[]
      const { start } = selection.range.value
      const takesWidths = start.row === 0 && !sheet.value.protection?.enabled
      const sizes = takesWidths ? widthActions(payload.columnWidths ?? [], start.column) : []
      if (!(await pasteCells(matrix, merges, parseRangeAddress(range).start, true, payload.marks, sizes))) return false
      if (others.hasResults) notify('clipboardResults')
      else await lastCut?.takeAway(payload)
      return true
    }
    const copied = freshSource()
    const isTogether = !cells || targetsOf(cells.length, widthOf(cells)).every(({ stretches }) => !stretches)
    if (isTogether && isStored(payload) && copied?.sheetId === sheetId && !copied.isCut) {
      return copyRange(sheetId, copied.range, {})
    }
    if (cells) {
      const matrix = sheetId === sheet.value.id ? cells : cellsForOtherSheet(cells)
      return pasteCells(matrix as readonly (readonly CellInput[])[], merges, parseRangeAddress(range).start, true)
    }
    // Too many cells to travel: they are copied inside the workbook, while they are still the same.
    if (isOwn && revision === snapshot.value.revision) return copyRange(sheetId, range, {})
    const kept = cellsOf(payload)
    return kept !== undefined && pastePayload({ ...payload, cells: kept })
  }

  /** Copies inside the workbook, with all that belongs to the cells; what comes `afterwards` is of the same step. */
  async function copyRange(
    sourceSheet: string,
    sourceRange: string,
    options: PasteOptions,
    afterwards: readonly SpreadsheetAction[] = [],
  ): Promise<boolean> {
    const from = parseRangeAddress(sourceRange)
    const hidden = session.value!.view.getFilteredOutRows(sourceSheet)
    const [height, width] = shownExtent(sourceSheet, from)
    const targets = options.transpose ? targetsOf(width, height) : targetsOf(height, width)
    const [{ range: target, stretches }] = targets
    const copiesContent = ['all', 'values', 'formulas'].includes(options.mode ?? 'all')
    const { cells, merges } = sheetOf({ sheetId: sourceSheet })
    const hasMerges = merges.some((merge) => rangesIntersect(parseRangeAddress(merge), from))
    const copiesAt = ({ range, stretches }: PasteTarget): SpreadsheetAction[] => {
      const copy = (part: CellRange, { start, end }: CellRange): SpreadsheetAction => ({
        type: 'range.copy',
        sourceSheet,
        sourceRange: formatRangeAddress(part),
        targetSheet: sheet.value.id,
        targetRange: formatRangeAddress({ start, end }),
        onlyShown: true,
        ...options,
      })
      if (!stretches) return [copy(from, range)]
      const copies = stretches.map(({ first, last, from: taken }) =>
        copy(partOf(from, new Set(hidden), taken, last - first + 1, options.transpose), {
          start: { ...range.start, row: first },
          end: { ...range.end, row: last },
        }),
      )
      // Downwards the last rows go first, so that none is written over before it was copied.
      return range.start.row > from.start.row ? copies.toReversed() : copies
    }
    const rows = shownRows(from, new Set(hidden))
    const columns = Array.from({ length: width }, (_, index) => from.start.column + index)
    const isFilled = (row: number) =>
      options.transpose || columns.some((column) => hasContent(cellAt(cells, rows[row % rows.length]!, column)))
    const isWhole = source.value?.range === sourceRange && areWholeColumns(sheetOf({ sheetId: sourceSheet }), from)
    const areColumns = !Object.keys(options).length && isWhole && waitingAxis() !== undefined
    const room = copiesContent && !stretches && targets.length === 1 ? roomAboveTotals(target) : undefined
    // What stands below the totals would be somewhere else by the time it is copied.
    const isLeft = sourceSheet !== sheet.value.id || (room !== undefined && from.end.row < room.index)
    const actions = [
      ...(room && isLeft ? [room] : []),
      ...targets.flatMap(copiesAt),
      ...(copiesContent && !hasMerges && !stretches ? tableGrowth(target, isFilled) : []),
      ...(areColumns && target.start.row === 0 ? widthsOf(sourceSheet, columns, target.start.column) : []),
      ...afterwards,
    ]
    return applyKeepingSource(actions, () => targets.length > 1 || selectPasted(targets[0]))
  }

  /** Gives columns from `index` on the widths of others; new ones have whatever was beside them. */
  function widthsOf(sheetId: string, columns: readonly number[], index: number, areNew = false): SpreadsheetAction[] {
    const { columnWidths } = sheetOf({ sheetId })
    return widthActions(
      columns.map((column) => columnWidths[column]),
      index,
      areNew,
    )
  }

  function widthActions(
    sizes: readonly (number | null | undefined)[],
    index: number,
    areNew = false,
  ): SpreadsheetAction[] {
    const { id, columnWidths } = sheet.value
    return sizes.flatMap((given, offset): SpreadsheetAction[] => {
      const [size, at] = [given ?? undefined, index + offset]
      if (!areNew && size === columnWidths[at]) return []
      return [{ type: 'column.width.set', sheet: id, index: at, count: 1, ...(size !== undefined && { size }) }]
    })
  }

  const areWholeColumns = (of: WorksheetState, { start, end }: CellRange) =>
    start.row === 0 && end.row >= countOf(of, 'row') - 1

  /** The grid's own record may have more rows and columns. */
  const sheetOf = ({ sheetId }: Pick<ClipboardSource, 'sheetId'>) =>
    snapshot.value.workbook.worksheets.find(({ id }) => id === sheetId) ?? sheet.value

  function waitingAxis(): Axis | undefined {
    const { value: waiting } = source
    if (!isWaiting(waiting)) return undefined
    const { start, end } = parseRangeAddress(waiting.range)
    const spans = (axis: Axis) => start[axis] === 0 && end[axis] >= countOf(sheetOf(waiting), axis) - 1
    return spans('column') ? 'row' : spans('row') ? 'column' : undefined
  }

  /** Makes room for copied rows or columns and writes them there, in one step; cut ones come from another sheet. */
  async function insertCopied({ sheetId, range, isCut }: ClipboardSource, axis: Axis, index: number) {
    const { start, end } = parseRangeAddress(range)
    const isHere = sheetId === sheet.value.id
    const shownIn = (first: number, last: number) =>
      last - first + 1 - (axis === 'row' ? hiddenCount(sheetId, first, last) : 0)
    const count = shownIn(start[axis], end[axis])
    // The new ones may part the copied ones, which move on behind them.
    const isParted = isHere && index > start[axis] && index <= end[axis]
    const parts = isParted
      ? [
          [start[axis], index - 1],
          [index, end[axis]],
        ]
      : [[start[axis], end[axis]]]
    const moved = (first: number, last: number) => {
      const step = isHere && first >= index ? count : 0
      return formatRangeAddress({
        start: { ...start, [axis]: first + step },
        end: { ...end, [axis]: last + step },
      })
    }
    let next = index
    const copies = (parts as [number, number][]).flatMap(([first, last]): SpreadsheetAction[] => {
      const size = shownIn(first, last)
      if (!size) return []
      next += size
      return [
        {
          type: 'range.copy',
          sourceSheet: sheetId,
          sourceRange: moved(first, last),
          targetSheet: sheet.value.id,
          targetRange: formatCellAddress({ row: 0, column: 0, [axis]: next - size }),
          onlyShown: true,
        },
        ...(axis === 'column'
          ? widthsOf(
              sheetId,
              Array.from({ length: size }, (_, offset) => first + offset),
              next - size,
              true,
            )
          : []),
      ]
    })
    const room = { type: `${axis}.insert`, sheet: sheet.value.id, index, count } as SpreadsheetAction
    // A heading that the copied ones have part in, and that the new ones lie in, is one heading above all of them.
    const merges = sheet.value.merges.flatMap((merge): SpreadsheetAction[] => {
      const { start: first, end: last } = parseRangeAddress(merge)
      const isThrough = first[axis] < index && last[axis] >= index
      if (!isHere || !isThrough || first[axis] > end[axis] || last[axis] < start[axis]) return []
      const widened = formatRangeAddress({ start: first, end: { ...last, [axis]: last[axis] + count } })
      return [{ type: 'range.merge', sheet: sheetId, range: widened }]
    })
    const clearing: SpreadsheetAction = { type: 'range.clear', sheet: sheetId, range, applyTo: 'all', onlyShown: true }
    const actions = [room, ...copies, ...merges, ...(isCut ? [clearing] : [])]
    if (!(await workbook.run(actions, () => selectLines(axis, index, count))) || isCut) return
    const kept = { sheetId, range: moved(start[axis], end[axis]), isCut: false }
    source.value = isParted ? undefined : { ...kept, sheet: sheetOf(kept) }
  }

  function selectLines(axis: Axis, index: number, count: number) {
    const other = axis === 'row' ? 'column' : 'row'
    const last = countOf(sheet.value, other) - 1
    const [start, end] = [
      { row: 0, column: 0, [axis]: index },
      { row: last, column: last, [axis]: index + count - 1 },
    ]
    selection.selectRanges([formatRangeAddress({ start, end })], start)
  }

  function typedCells(text: string): readonly (readonly CellInput[])[] {
    const { locale = {} } = snapshot.value.workbook
    const rows = parseTabSeparatedText(text)
    const read = pastedInputReader(rows, { locale })
    return rows.map((row) =>
      row.map((field, column): CellInput => {
        const { numberFormat, quotePrefix, ...typed } = read(field, column)
        const style = {
          ...(numberFormat ? { numberFormat } : {}),
          ...(quotePrefix ? { quotePrefix } : {}),
          ...(/[\r\n]/.test(String(typed.value)) ? { wrapText: true } : {}),
        }
        return { ...typed, ...(Object.keys(style).length ? { style } : {}) }
      }),
    )
  }

  async function pasteImages(
    images: readonly Blob[],
    isCurrent: () => boolean,
    { row, column }: CellPosition = selection.range.value.start,
  ): Promise<boolean> {
    const names = new Set(sheet.value.drawings.map(({ name }) => name.toLowerCase()))
    const actions: SpreadsheetAction[] = []
    for (const [index, pasted] of (await convertMetafileImages(images)).entries()) {
      const image = await uprightPicture(pasted)
      const shown = await picturePixels(image)
      const data = toDataUrl(new Uint8Array(await shown.arrayBuffer()), shown.type)
      if (!isCurrent()) return false
      const wanted = images.length > 1 ? `Pasted image ${index + 1}` : 'Pasted image'
      let name = wanted
      for (let number = 2; names.has(name.toLowerCase()); number++) name = `${wanted} ${number}`
      names.add(name.toLowerCase())
      const anchor = { row: row + index, column: column + 1 + index, ...(await pictureSize(image)) }
      const contentType = shown.type || 'image/png'
      actions.push({
        type: 'drawing.image.add',
        sheet: sheet.value.id,
        data,
        options: { name, contentType, altText: 'Pasted image', anchor },
      })
    }
    return actions.length > 0 && chooseCreated(workbook.apply(actions))
  }

  /** What has come to the sheet is what the next key is about. */
  function chooseCreated(done: ReturnType<typeof workbook.apply>): boolean {
    const last = done?.createdIds.at(-1)
    if (last) choose(last)
    return done !== undefined
  }

  /** At the selected cell, or below everything else where there is something already. */
  function pasteDrawing(
    drawing: OfficeDrawingPayload,
    start = selection.range.value.start,
    step?: StepOptions,
  ): boolean {
    let below = start.row
    const free = (rows: number, columns: number, height: number): CellPosition => {
      const end = { row: below + rows - 1, column: start.column + columns - 1 }
      const isFree = shownTexts({ start: { ...start, row: below }, end })
        .flat()
        .every((text) => text === '')
      const row = isFree ? below : Math.max(below, lastUsedCell(sheet.value).row + 2)
      below = row + Math.max(rows, Math.ceil(height / defaultRowPixels(sheet.value))) + 1
      return { row, column: start.column }
    }
    const actions = pastedDrawingActions(drawing, sheet.value.id, start, free)
    return actions.length > 0 && chooseCreated(workbook.apply(actions, step))
  }

  function cellBelow({ row, offsetY = 0, height }: ObjectAnchor): CellPosition {
    const rows = Math.ceil((offsetY + height) / defaultRowPixels(sheet.value))
    return { row: row + rows + 1, column: selection.range.value.start.column }
  }

  /** Where nothing is written, and no object covers what will be. */
  function selectBelowAll(column: number) {
    const { charts, drawings } = sheet.value
    const free = Math.max(...[...charts, ...drawings].map(({ anchor }) => cellBelow(anchor).row))
    const { row: last } = lastUsedCell(sheet.value)
    const cell = { row: last < free ? free : last + 2, column }
    selectBlock(cell, { start: cell, end: cell })
    objects!.reveal({ ...cell, width: 0, height: 0 })
  }

  function isOwnText({ plainText, html }: ClipboardReadResult): boolean {
    if (!stored || !plainText) return false
    const { text, token, object } = stored
    // A shape's word may have been copied elsewhere since.
    if (object && html && !html.includes(token)) return false
    return isSameText(plainText, text)
  }

  /** Whether these are the very cells that were copied here last: then nothing of them needs to be read. */
  const isOwnCopy = ({ html }: ClipboardReadResult) =>
    stored !== undefined && !stored.object && html.includes(stored.token)

  /** The cells that were copied in a workbook. Large ranges travel as text alone, by which this page knows them again. */
  function copiedCells(read: ClipboardReadResult): SpreadsheetPayload | undefined {
    if (isOwnCopy(read)) return stored!.payload
    const given = readSpreadsheetPayload(read.custom[SPREADSHEET_MIME_TYPE])
    if (given || isOwnText(read)) return given ?? stored!.payload
    return largeCopy?.text && isSameText(read.plainText, largeCopy.text) ? largeCopy.payload : undefined
  }

  /** The cells that were cut. Once something was typed, the same words may have been copied from there: words alone don't tell. */
  function cutSource(read: ClipboardReadResult): ClipboardSource | undefined {
    const waiting = freshSource()
    const isCertain = !waiting?.isQuiet || isOwnCopy(read) || readSpreadsheetPayload(read.custom[SPREADSHEET_MIME_TYPE])
    return waiting?.isCut && isCertain ? waiting : undefined
  }

  /** Tries the richest form first. */
  async function paste(given: ClipboardReadResult): Promise<boolean> {
    const isCurrent = workbook.captureOperation()
    const object =
      readCopiedObject(given.custom[SHEET_OBJECT_MIME_TYPE], workbookId()) ??
      (isOwnText(given) ? stored!.object : undefined)
    if (object) return pasteObject(object)
    const read = hasVectorPictures(given) ? await withDrawnPictures(given) : given
    if (!isCurrent()) return false
    const named = parseOfficeImagesPayload(read.custom[OFFICE_IMAGES_MIME_TYPE] ?? '')
    const portable = parseOfficeDrawingPayload(read.custom[OFFICE_DRAWING_MIME_TYPE] ?? '') ?? drawingOfImages(named)
    const drawing = portable && (await withSeenPictures(portable))
    if (!isCurrent()) return false
    const clicked = objects?.clicked.value
    // The cells behind a chart aren't meant: other objects find a place below it, words and cells below everything.
    if (clicked) {
      const below = cellBelow(clicked.record.anchor)
      if (drawing) return pasteDrawing(drawing, below)
      if (!read.plainText.trim()) return read.images.length > 0 && pasteImages(read.images, isCurrent, below)
      selectBelowAll(below.column)
    }
    const payload = copiedCells(read)
    const cut = cutSource(read)
    if (cut && payload?.workbookId === workbookId() && payload.sheetId === cut.sheetId && isStored(payload))
      return moveCut()
    if (registry.canPaste(read)) {
      const context = { editorKind: 'xlsx', operation: 'paste', data: sheet.value } as const
      if (await registry.paste(read, context)) return true
      if (!isCurrent()) return true
    }
    if (payload && (await pastePayload(payload))) return true
    if (drawing && pasteDrawing(drawing)) return true
    const table = tableIn(read)
    if (table) {
      return pasteTable(table)
    }
    const mixed = textWithObjects(read)
    if (mixed) {
      const isPasted = mixed.text.plainText !== '' && (await paste(mixed.text))
      const { start, end } = selection.range.value
      const place = isPasted ? { row: end.row + 2, column: start.column } : start
      return pasteDrawing(await withSeenPictures(mixed.drawing), place, { continuesStep: isPasted })
    }
    const fromHtml = readSpreadsheetHtmlTable(await withPictureSizes(read.html))
    if (!isCurrent()) return true
    if (fromHtml) {
      const cells = withoutOldLinks(typedPage(fromHtml.cells, snapshot.value.workbook.locale))
      const { start } = selection.range.value
      const pictures = pagePictureActions(fromHtml.pictures, cells, sheet.value, start)
      const areCells = cells.some((row) => row.some(({ value }) => value))
      const { sizes } = columnsFor(fromHtml.widths)
      const placed = belowPictures(cells, fromHtml.pictures)
      if (areCells && !(await pasteCells(placed, fromHtml.merges, undefined, false, [], sizes))) return false
      return pictures.length === 0 || workbook.apply(pictures, { continuesStep: areCells }) !== undefined
    }
    const images = read.images.length ? read.images : named ? await collectOfficeImages(named) : []
    if (images.length && (await pasteImages(images, isCurrent))) return true
    if (read.plainText === '' || !isCurrent()) return false
    const said = readSpreadsheetHtmlText(read.html, read.plainText)
    const cells = said && typedPage(said, snapshot.value.workbook.locale)
    return pasteCells(cells ?? typedCells(read.plainText), [])
  }

  /** Whether nothing was copied elsewhere since cells were copied here, as far as the browser tells. */
  const isFromHere = (read: ClipboardReadResult): boolean =>
    stored !== undefined && (isOwnText(read) || !hasPasteableContent(read))

  async function pasteValues(read: ClipboardReadResult, form: 'values' | 'transposed'): Promise<boolean> {
    const copied = freshSource()
    const isOwn = isFromHere(read)
    if (isOwn && copied) {
      return copyRange(copied.sheetId, copied.range, form === 'values' ? { mode: 'values' } : { transpose: true })
    }
    const others = isOwn ? undefined : copiedCells(read)
    const table = tableIn(read)
    const matrix =
      (isOwn && valuesOf(stored!.payload)) ||
      (others && valuesOf(others, true, snapshot.value.workbook.locale?.dateSystem ?? 1900)) ||
      (table && valuesFromOfficeTable(table, snapshot.value.workbook.locale)) ||
      valuesOfMergedTable(read.html, snapshot.value.workbook.locale) ||
      (read.plainText && typedCells(read.plainText))
    if (matrix) return pasteCells(form === 'values' ? matrix : transposed(matrix), [])
    notify('clipboardEmpty')
    return false
  }

  /** Parts of the cells that were copied here, or of what was copied elsewhere since. */
  async function pasteParts(read: ClipboardReadResult, options: PasteOptions): Promise<boolean> {
    const copied = freshSource()
    if (isFromHere(read)) return copied !== undefined && copyRange(copied.sheetId, copied.range, options)
    const { mode = 'all', operation, skipBlanks, transpose } = options
    // Nothing else can be told apart there.
    if (operation || skipBlanks || (mode !== 'all' && mode !== 'values')) return false
    if (transpose || mode === 'values') return pasteValues(read, transpose ? 'transposed' : 'values')
    return paste(read)
  }

  async function pasteRead(read: ClipboardReadResult) {
    const isOwn = stored && (isOwnText(read) || !hasPasteableContent(read))
    if (isOwn && stored!.object) {
      pasteObject(stored!.object)
      return
    }
    if (isOwn && cutSource(read)) {
      await moveCut()
      return
    }
    if (isOwn && (await pastePayload(stored!.payload))) return
    if (hasPasteableContent(read) && (await paste(read))) return
    const notices = {
      denied: 'clipboardDenied',
      unavailable: 'clipboardUnavailable',
      failed: 'clipboardFailed',
    } as const
    notify(read.readStatus === 'success' ? 'clipboardEmpty' : notices[read.readStatus])
  }

  /** The content goes where it was asked for, though people may have gone on while the browser asked them first. */
  async function pasteFromSystem(current: number, pasteIt: (read: ClipboardReadResult) => Promise<unknown>) {
    const { value: asked } = selection.selection
    await withHandsHeld(async () => {
      const read = await registry.readSystem(formats)
      if (operation !== current) return
      const { value: now } = selection.selection
      if (now !== asked) workbook.select(asked)
      await pasteIt(read)
      if (now !== asked) workbook.select(now)
    })
  }

  return {
    source,
    content,
    paste,
    onCopy: (event) => copyTo(event, false),
    onCut: (event) => (workbook.isEditable.value ? copyTo(event, true) : event.preventDefault()),
    async onPaste(event, onlyValues = false) {
      event.preventDefault()
      if (!workbook.isEditable.value) return
      notify()
      if (copying) {
        await copying
        const read = { plainText: stored?.text ?? '', html: '', custom: {}, images: [], readStatus: 'success' } as const
        await (onlyValues ? pasteValues(read, 'values') : paste(read))
        return
      }
      operation++
      const given = registry.readDataTransfer(event.clipboardData, formats)
      // Charts that came with their picture, and metafiles that were drawn, have left their other forms on the page.
      const isBare = Object.keys(given.custom).length === 0
      const read = isBare ? await withLostFormats(given, formats) : given
      if (onlyValues && !objects?.clicked.value) {
        await pasteValues(read, 'values')
        return
      }
      // Pictures and drawings take a while. What is typed or pressed meanwhile follows them, instead of going before.
      const isPasted = await (hasObjects(read) ? withHandsHeld(() => paste(read)) : paste(read))
      if (!isPasted && !hasPasteableContent(read)) notify('clipboardEmpty')
    },
    async run(command) {
      notify()
      if (command === 'paste') await copying
      const current = ++operation
      if (command !== 'paste') {
        const isCut = command === 'cut' && workbook.isEditable.value
        const object = objectContent()
        if (object) {
          if (!(await writeSystemClipboard(object, isCut))) return notify('clipboardWriteFailed')
          void offerPictures(object)
          if (isCut) objects?.deleteClicked()
          return
        }
        const joined = joinedAreas(isCut)
        const range = copiedRange()
        if (!joined && shownSize(range) > MOST_CELLS) {
          await copyLargeRange(range, isCut)
          return
        }
        const copied = content(joined)
        mark(isCut, joined)
        if (!(await writeSystemClipboard(copied))) notify('clipboardWriteFailed')
        return
      }
      if (workbook.isEditable.value) await pasteFromSystem(current, pasteRead)
    },
    async pasteAs(form) {
      if (!workbook.isEditable.value) return
      await copying
      const current = ++operation
      await pasteFromSystem(current, (read) => pasteValues(read, form))
    },
    async pasteLinks({ transpose } = {}) {
      const copied = freshSource()
      if (!copied || copied.isCut || !isFromHere(await registry.readSystem(formats))) return false
      const from = sheetOf(copied)
      const { start, end } = parseRangeAddress(copied.range)
      const last = lastUsedCell(from)
      const hidden = new Set(session.value!.view.getFilteredOutRows(copied.sheetId))
      const prefix = copied.sheetId === sheet.value.id ? '' : sheetPrefixText(from.name)
      const links: CellInput[][] = []
      // Empty rows at the end have none, unless there are no others.
      for (let { row } = start; row <= end.row && (row <= last.row || !links.length); row++) {
        if (hidden.has(row)) continue
        const line: CellInput[] = []
        for (let { column } = start; column <= Math.min(end.column, Math.max(last.column, start.column)); column++) {
          const numberFormat = cellAt(from.cells, row, column)?.style?.numberFormat
          const formula = `=${prefix}${formatCellAddress({ row, column })}`
          line.push({ formula, ...(numberFormat ? { style: { numberFormat } } : {}) })
        }
        links.push(line)
      }
      return pasteCells(transpose ? transposed(links) : links, [])
    },
    waitingAxis,
    async insertWaiting() {
      const waiting = freshSource()
      const axis = waitingAxis()
      if (!waiting || !axis) return
      const index = selection.range.value.start[axis]
      if (!waiting.isCut) {
        await insertCopied(waiting, axis, index)
        return
      }
      source.value = undefined
      const { start, end } = parseRangeAddress(waiting.range)
      const count = end[axis] - start[axis] + 1
      const isElsewhere = waiting.sheetId !== sheet.value.id
      // Rows that a filter hides stay there.
      if (isElsewhere && axis === 'row' && shownExtent(waiting.sheetId, { start, end })[0] < count) {
        await insertCopied(waiting, axis, index)
        return
      }
      if (isElsewhere) {
        const room = { type: `${axis}.insert`, sheet: sheet.value.id, index, count } as SpreadsheetAction
        const move: SpreadsheetAction = {
          type: 'range.move',
          sourceSheet: waiting.sheetId,
          sourceRange: waiting.range,
          targetSheet: sheet.value.id,
          targetAddress: formatCellAddress({ row: 0, column: 0, [axis]: index }),
        }
        await workbook.run([room, move], () => selectLines(axis, index, count))
        return
      }
      if (index >= start[axis] && index <= end[axis]) {
        selectLines(axis, start[axis], count)
        return
      }
      const hidden = axis === 'row' ? session.value!.view.getFilteredOutRows(waiting.sheetId) : []
      const lines = withoutRows([{ index: start[axis], count }], hidden)
      const move = buildMoveActions(axis, sheet.value.id, lines, index)
      await workbook.run(move.actions, () => selectLines(axis, move.first, move.count))
    },
    async drop(range, target, isCopied) {
      const { id: sheetId } = sheet.value
      selection.moveTo(target)
      if (isCopied) return copyRange(sheetId, range, {})
      source.value = { sheetId, range, isCut: true, sheet: sheetOf({ sheetId }) }
      return moveCut()
    },
    async pasteSpecial(options) {
      if (!workbook.isEditable.value) return false
      await copying
      let isPasted = false
      await pasteFromSystem(++operation, async (read) => {
        isPasted = await pasteParts(read, options)
      })
      return isPasted
    },
  }
}

/** Up to `count` of a range's shown rows, or of its columns when these become rows; one alone serves for all. */
function partOf(
  { start, end }: CellRange,
  hidden: ReadonlySet<number>,
  taken: number,
  count: number,
  byColumns = false,
): CellRange {
  if (byColumns) {
    if (start.column === end.column) return { start, end }
    return {
      start: { ...start, column: start.column + taken },
      end: { ...end, column: Math.min(end.column, start.column + taken + count - 1) },
    }
  }
  const rows = shownRows({ start, end }, hidden)
  if (rows.length <= 1) return { start, end }
  return {
    start: { ...start, row: rows[taken]! },
    end: { ...end, row: rows[Math.min(rows.length, taken + count) - 1]! },
  }
}

const shownRows = ({ start, end }: CellRange, hidden: ReadonlySet<number>) =>
  Array.from({ length: end.row - start.row + 1 }, (_, index) => start.row + index).filter((row) => !hidden.has(row))

/** The copied table of another editor. Sheets begin at the left, whatever their words. */
function tableIn({ custom }: ClipboardReadResult): OfficeTablePayload | undefined {
  const table = parseOfficeTablePayload(custom[OFFICE_TABLE_MIME_TYPE] ?? '')
  return table && asSeenFromLeft(table)
}

const hasContent = (cell: Pick<CellInput, 'value' | 'formula'> | undefined) =>
  cell?.formula !== undefined || (cell?.value ?? null) !== null

const widthOf = (matrix: readonly (readonly unknown[])[]) =>
  matrix.reduce((widest, { length }) => Math.max(widest, length), 0)

/** Copied cells without formulas and looks; nothing when there were too many to travel. */
const valuesOf = (
  payload: SpreadsheetPayload,
  withNumberFormats = false,
  system: DateSystem | undefined = payload.dateSystem,
) =>
  cellsOf(payload)?.map((row) =>
    row.map((given): CellInput => {
      const cell = inDateSystem(given, payload.dateSystem, system)
      const numberFormat = withNumberFormats && cell.style?.numberFormat
      return { value: plainCellValue(cell), ...(numberFormat ? { style: { numberFormat } } : {}) }
    }),
  )

/** Each value in the column where it was seen: plain text leaves out what merged cells cover. */
function valuesOfMergedTable(html: string, locale?: WorkbookState['locale']): CellInput[][] | undefined {
  const page = readSpreadsheetHtmlTable(html)
  if (!page?.merges.length) return undefined
  return typedPage(page.cells, locale).map((row) =>
    row.map(({ value, style }): CellInput => {
      const { numberFormat } = style ?? {}
      return { ...(value !== undefined && { value }), ...(numberFormat && { style: { numberFormat } }) }
    }),
  )
}

/** What comes with its own look takes the place of a link, too. */
const withoutOldLinks = (cells: readonly (readonly CellInput[])[]): readonly (readonly CellInput[])[] =>
  cells.map((row) => row.map((cell) => ({ hyperlink: null, ...cell })))

const transposed = (matrix: readonly (readonly CellInput[])[]): CellInput[][] =>
  Array.from({ length: widthOf(matrix) }, (_, column) => matrix.map((row) => row[column] ?? {}))

/** Texts of a page as if they had been typed; formulas stay text. */
function typedPage(
  cells: readonly (readonly CellInput[])[],
  locale: WorkbookState['locale'] = {},
): readonly (readonly CellInput[])[] {
  const texts = cells.map((row) => row.map(({ value }) => value))
  const read = pastedInputReader(texts, { locale })
  return cells.map((row) => row.map((cell, column) => typedCell(cell, (text) => read(text, column))))
}

function typedCell(cell: CellInput, read: (text: string) => ParsedCellInput): CellInput {
  const own = cell.style?.numberFormat
  if (typeof cell.value !== 'string' || own === '@') return cell
  const { value = cell.value, numberFormat } = read(cell.value)
  const style = { ...(numberFormat ? { numberFormat } : {}), ...cell.style }
  const { richText, ...plain } = cell
  return {
    ...plain,
    value,
    ...(richText && typeof value === 'string' ? { richText } : {}),
    ...(Object.keys(style).length ? { style } : {}),
  }
}
