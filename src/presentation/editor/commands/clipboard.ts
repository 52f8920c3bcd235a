import { chartRows } from '@/graphics/charts'
import {
  asSeenFromLeft,
  drawingOfImages,
  drawingWithin,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  type OfficeDrawingPayload,
  parseOfficeDrawingPayload,
  parseOfficeImagesPayload,
  parseOfficeTablePayload,
  parseTabSeparatedText,
  readClipboardHtmlToken,
  serializeOfficeDrawingPayload,
  serializeOfficeTablePayload,
  TEXT_OBJECTS_MIME_TYPE,
  wayOntoPage,
  wrapClipboardHtmlWithToken,
} from '@/graphics/payloads'
import { type Box, frameOf, inReadingOrder, outerBox, selectionBounds } from '@/graphics/shapes'
import { toDataUrl } from '@/ooxml'
import { isEqual } from '@/schema'
import { withoutTypedMarks } from '@/text/numerals'
import { beginsRightToLeft } from '@/text/scripts'
import { withHandsHeld } from '@/ui/base'
import {
  type ClipboardAdapter,
  type ClipboardContent,
  type ClipboardReadResult,
  convertMetafileImages,
  drawnPicture,
  createClipboardRegistry,
  hasPasteableContent,
  hasVectorPictures,
  offerPictures,
  offerToSystem,
  readDataTransfer,
  readSystemClipboard,
  textWithObjects,
  writeClipboardContentToTransfer,
  writeSystemClipboard,
  withDrawnPictures,
  shownSize,
  takePicturesOut,
  withLostFormats,
  withPicturedCharts,
  withSeenPictures,
  darkenLetters,
  isTurnedTable,
  writeOutPage,
} from '@/ui/canvas'
import {
  besideOthers,
  type EditorAction,
  type EditorActions,
  isInheritedProjection,
  movesOfSlides,
  paragraphText,
  type PptxAnimation,
  type PptxDocument,
  type PptxElement,
  type PptxParagraph,
  type PptxRunStyle,
  type PptxSlide,
  type PptxTableElement,
} from '../../model'
import { symbolFamilyOf } from '../../render'
import type { PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import { type CellRange, withWholeCells } from '../cell-range'
import { type DeckSelection, groupOf } from '../deck-selection'
import { withEquation, writtenText } from '../text/equations'
import {
  isReadable,
  listFields,
  markedRanges,
  type MarkedText,
  type PastedPicture,
  plainParagraphs,
  readPastedHtml,
  type TextMark,
} from '../text/pasted-text'
import { letterFormat } from '../text/text-formats'
import type { TextEditing } from '../text/text-editing'
import type { TextPlace } from '../text/typed-texts'
import {
  adoptedElements,
  type ForeignSlides,
  foreignSlides,
  inPresentTheme,
  scaledElements,
  type SlideLook,
} from './adopted-slides'
import type { ArrangeCommands } from './arrange-commands'
import type { ContentImport } from './content-import'
import {
  diagramLines,
  elementHtml,
  numberedElements,
  paragraphsHtml,
  slideHtml,
  withoutFurniture,
  withSlideNumber,
} from './element-html'
import { fitted, type InsertCommands, pictureSize } from './insert-commands'
import { legibleMarks, legibleTexts } from './legible-texts'
import { drawnRowHeights, markersOf, officeDrawingOf, pastedDrawing, seenPicture, STEP } from './office-drawing'
import {
  type CarriedCells,
  cellsOfHtmlTable,
  cellsOfOfficeTable,
  columnsWithin,
  columnWidthsForWords,
  columnWidthsOf,
  officeTableOf,
  withLettersOf,
  withWholeWords,
} from './office-table'
import { portableRecords, PptxUnsupportedMediaError } from './portable-records'
import type { SlideCommands } from './slide-commands'

export const PPTX_ELEMENT_CLIPBOARD_MIME = 'application/x-vornhall-pptx-elements'
export const PPTX_SLIDE_CLIPBOARD_MIME = 'application/x-vornhall-pptx-slides'

/** What is copied: elements of a slide, whole slides, or letters of the text that is typed in. */
export type CopySubject = 'elements' | 'slides' | 'text'

export type ClipboardNotice =
  | 'clipboardKept'
  | 'clipboardDenied'
  | 'clipboardUnavailable'
  | 'clipboardEmpty'
  | 'clipboardFailed'
  | 'objectsPictured'

/** What else than texts and pictures is understood, the fullest first. */
export const CLIPBOARD_FORMATS = [
  PPTX_ELEMENT_CLIPBOARD_MIME,
  PPTX_SLIDE_CLIPBOARD_MIME,
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  TEXT_OBJECTS_MIME_TYPE,
]

export interface DeckClipboard {
  /** What copying gives; nothing without a selection. */
  content(subject: CopySubject): ClipboardContent | undefined
  /** Pastes what came otherwise than by the clipboard. */
  take(found: ClipboardReadResult): Promise<boolean>
  /** For the events of the page, which reach the clipboard without being asked for a right. */
  copyTo(data: DataTransfer | null, subject: CopySubject): boolean
  /** What was copied to be cut goes. */
  takeOut(subject: CopySubject): void
  pasteFrom(data: DataTransfer | null): Promise<boolean>
  /** For menus and buttons. Slides of another presentation take the look of this one unless they shall keep theirs. */
  run(command: 'copy' | 'cut' | 'paste', subject?: CopySubject, look?: SlideLook): Promise<void>
  /** Whether the text or the cells that were pasted last are selected, still as they came: letters that are typed go on with them. */
  isPastedSelected(): boolean
}

type TableStyle = Omit<EditorActions['updateTableStyle'], 'type' | 'slideId' | 'elementId'>

interface Copied {
  readonly token: string
  readonly session: WeakRef<PptxKernelSession>
  /** The presentation as it was then, with these slides alone. */
  readonly document?: PptxDocument
  /** The document's only slide has nothing but the copied elements. */
  readonly areElements?: boolean
  readonly cells?: { readonly given: CarriedCells; readonly widths: readonly number[]; readonly style: TableStyle }
  /** Letters, and the text that they come from. */
  readonly letters?: { readonly place: TextPlace; readonly paragraphs: readonly PptxParagraph[] }
  /** The slides were cut, and haven't been pasted yet. */
  readonly isCut?: boolean
}

/** The last copy on this page, with everything that it refers to in its package. */
let copied: Copied | undefined

/** Letters of a text that is drawn twice. */
const MOST_TRIED = 20_000
/** For fonts, in milliseconds. */
const LONGEST_WAIT = 1000

/** How high the rows of a new table are. */
const ROW_HEIGHT = 38
/** Of a heading of usual size. */
const NAME_HEIGHT = 60
/** The rows of several tables on one slide, and how large their letters are: lower ones where it is too low for them. */
const ROWS = [
  { row: ROW_HEIGHT, letters: 1 },
  { row: 28, letters: 1 },
  { row: 20, letters: 0.7 },
  { row: 14, letters: 0.45 },
]
/** In one line. */
const wordsOfCell = ({ text = [] }: CarriedCells[number][number]): string =>
  text
    .map(({ runs }) => writtenText(runs))
    .join(' ')
    .replaceAll(/[\t\n]/g, ' ')
const textOf = (element: PptxElement): string => {
  if (element.type === 'text') return element.paragraphs.map(({ runs }) => writtenText(runs)).join('\n')
  if (element.type === 'image') return element.description ?? element.title ?? ''
  if (element.type === 'chart' && element.chart)
    return chartRows(element.chart)
      .map((row) => row.join('\t'))
      .join('\n')
  if (element.type === 'diagram')
    return diagramLines(element)
      .map(({ text }) => text)
      .join('\n')
  if (element.type !== 'table') return ''
  return element.rows.map(({ cells }) => cells.map(wordsOfCell).join('\t')).join('\n')
}

/** Programs that take only texts know no lists: several paragraphs come with their numbers and bullets. */
function listedText(paragraphs: readonly PptxParagraph[], marks = markersOf(paragraphs)): string {
  const lines = paragraphs.map(({ runs }) => writtenText(runs))
  const isAlone = lines.filter((line) => line.trim()).length < 2
  return lines.map((line, index) => (isAlone || !line.trim() ? line : marks[index] + line)).join('\n')
}
const listedTextOf = (element: PptxElement): string =>
  element.type === 'text' ? listedText(element.paragraphs) : textOf(element)

/** Which placeholders are made for a kind of content. */
const PLACES_FOR: Partial<Record<PptxElement['type'], readonly string[]>> = {
  chart: ['obj', 'chart'],
  diagram: ['obj', 'dgm'],
  table: ['obj', 'tbl'],
  image: ['obj', 'pic'],
  media: ['obj', 'media'],
}

/** What a slide's texts stand on: those that come from another ground may turn dark or light. */
export const groundOf = ({ background, inheritedBackground, backgroundFill, inheritedBackgroundFill }: PptxSlide) => [
  background ?? inheritedBackground,
  backgroundFill ?? inheritedBackgroundFill,
]

/** About so wide is a letter, and the room beside a cell's words. */
const [LETTER_WIDTH, CELL_ROOM] = [10, 20]

/** As wide as the words of the columns need; long texts break into lines. */
const widthsOfWords = (cells: CarriedCells, font?: string): readonly number[] =>
  columnWidthsForWords(cells, font).map((least, column) => {
    const widths = cells.flatMap((row) => {
      const { text = [], colSpan = 1 } = row[column] ?? {}
      const widthOf = (paragraph: PptxParagraph) =>
        Math.min(paragraphText(paragraph).length, 30) * LETTER_WIDTH + (paragraph.marginLeft ?? 0)
      return colSpan > 1 ? [] : text.map(widthOf)
    })
    return Math.max(least, Math.max(4 * LETTER_WIDTH, ...widths) + CELL_ROOM)
  })

/** How high a table becomes at this width: long words and texts need more than one line. */
function tableHeight(cells: CarriedCells, width: number, rowHeight: number, font?: string): number {
  const widths = widthsOfWords(cells, font)
  const colWidths = columnsWithin(widths, columnWidthsForWords(cells, font), width)
  return heightOf(withWholeWords(cells, colWidths, font), colWidths, rowHeight, font)
}

/** How high all rows are with at least so much each. The font is that of letters without their own. */
function heightOf(cells: CarriedCells, colWidths: readonly number[], rowHeight: number, font?: string): number {
  const inFont = ({ runs, ...paragraph }: PptxParagraph): PptxParagraph => {
    return { ...paragraph, runs: runs.map((run) => ({ ...(font && { fontFamily: font }), ...run })) }
  }
  const rows = cells.map((row) => ({
    height: rowHeight,
    cells: row.map((cell) => ({ ...cell, text: (cell.text ?? []).map(inFont) })),
  }))
  return drawnRowHeights({ rows, colWidths }).reduce((sum, height) => sum + height, 0)
}

/** How much smaller the letters of a single table get where the slide is too low for it. */
const SMALLER_LETTERS = [1, 0.95, 0.85, 0.7, 0.55, 0.45]

/** The cells with the largest letters, up to their own, with which they aren't higher than so much. */
function withRowsWithin(
  cells: CarriedCells,
  colWidths: readonly number[],
  height: number,
  font?: string,
): CarriedCells {
  let shown = cells
  for (const share of SMALLER_LETTERS) {
    shown = withSmallerLetters(cells, share)
    if (heightOf(shown, colWidths, 0, font) <= height) break
  }
  return shown
}

/** The cells with smaller letters, and less room around these. */
function withSmallerLetters(cells: CarriedCells, share: number): CarriedCells {
  if (share === 1) return cells
  const smaller = <Style extends PptxRunStyle>(style: Style): Style => ({
    ...style,
    fontSize: Math.max(1, Math.round((style.fontSize ?? 18) * share)),
  })
  return cells.map((row) =>
    row.map(({ text = [], padding, ...cell }) => ({
      ...cell,
      padding: { ...padding, top: 2, bottom: 2 },
      text: (text.length ? text : [{ runs: [] }]).map((paragraph) => ({
        ...paragraph,
        runs: paragraph.runs.map(smaller),
        endRunStyle: smaller(paragraph.endRunStyle ?? {}),
      })),
    })),
  )
}

/** A placeholder that nobody has filled: only its own slide shows what it is for. */
const isEmptyPlace = (element: PptxElement): boolean =>
  element.type === 'text' && element.placeholder !== undefined && !textOf(element).trim()

const isLarge = (rows: readonly (readonly unknown[])[], columns = 1) =>
  rows.flat().length > 1 && rows.some(({ length }) => length >= columns)

/** Whether a table was copied and nothing else, here, in a spreadsheet or from a page, with at least so many columns. */
function holdsTable({ html, custom }: ClipboardReadResult, columns = 1): boolean {
  const table = parseOfficeTablePayload(custom[OFFICE_TABLE_MIME_TYPE] ?? '')
  if (table) return isLarge(table.rows, columns)
  if (!/<table\b/i.test(html) || !isReadable(html)) return false
  const { tables, around } = htmlTables(html.replaceAll(/<caption\b.*?<\/caption>/gis, ''))
  return !around.text && tables.length === 1 && isLarge(tables[0]!, columns)
}

/** Text with tables between it, whose cells would give a line each. */
const mixesTables = ({ html }: ClipboardReadResult): boolean =>
  /<table\b/i.test(html) && isReadable(html) && htmlTables(html).tables.some((rows) => isLarge(rows, 2))

/** Whether more than one cell was copied. */
const holdsCells = (found: ClipboardReadResult): boolean =>
  holdsTable(found) || (!found.html && found.plainText.trimEnd().includes('\t'))

/** Shapes, charts, tables or pictures that can't stand in a line of text. Equations can, and a column gives lines. */
function holdsObjects(found: ClipboardReadResult): boolean {
  const { plainText, html, images, custom } = found
  if (custom[OFFICE_DRAWING_MIME_TYPE] || holdsTable(found, 2)) return true
  // Browsers tell the address of a picture along with it.
  const hasWords = () => new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''
  return !custom[PPTX_ELEMENT_CLIPBOARD_MIME] && images.length > 0 && !plainText.trim() && !hasWords()
}

const lettersHtml = (paragraphs: readonly PptxParagraph[]) => {
  const [only, another] = paragraphs
  // Words of one line are no item of a list.
  return paragraphsHtml(only && !another ? [{ runs: only.runs }] : paragraphs)
}

const MOVED_FIELDS = [
  ...(['level', 'marginLeft', 'indent', 'bullet', 'bulletChar', 'autoNumber', 'autoNumberStart'] as const),
  ...(['bulletSize', 'bulletColor', 'bulletFontFamily', 'align', 'lineSpacing', 'spaceBefore', 'spaceAfter'] as const),
] satisfies readonly (keyof EditorActions['updateParagraphStyle'])[]

/** Letters with all that they looked like, for the text that they come from. */
function movedText(paragraphs: readonly PptxParagraph[]): MarkedText {
  const marks: TextMark[] = []
  let text = ''
  for (const [index, { runs }] of paragraphs.entries()) {
    if (index > 0) text += '\n'
    for (const { text: words, ...run } of runs) {
      const { hyperlink, hyperlinkAction, hyperlinkTooltip } = run
      const links = (hyperlink ?? hyperlinkAction) ? { hyperlink, hyperlinkAction, hyperlinkTooltip } : {}
      const fontFamily = symbolFamilyOf(run, words)
      // Arrows and ticks of a symbol font are boxes in any other.
      const symbols = fontFamily !== run.fontFamily && { fontFamily }
      const fields = { ...links, ...letterFormat(run), ...symbols }
      marks.push({ start: text.length, end: text.length + words.length, fields })
      text += words === '\n' ? '\v' : words
    }
  }
  const paragraphFormats = paragraphs.map((one) => ({
    ...Object.fromEntries(MOVED_FIELDS.map((name) => [name, one.themeRefs?.[name] ?? one[name] ?? null])),
    rtl: one.rtl === true,
  }))
  return { text, marks, paragraphFormats }
}

/** Those that move nothing else, nor wait for a click on it. */
function animationsOf(elements: readonly PptxElement[], animations: readonly PptxAnimation[]) {
  const ids = new Set(elements.flatMap((element) => [element.id, groupOf(element)]))
  return animations.filter(
    ({ targetElementId, triggerTargetElementId }) =>
      ids.has(targetElementId) && (triggerTargetElementId === undefined || ids.has(triggerTargetElementId)),
  )
}

/** The part of a table that is selected, as a table of its own. */
function selectedCells(table: PptxTableElement, range: CellRange): PptxTableElement {
  const { startRow, startColumn, endRow, endColumn } = range
  const rows = table.rows.slice(startRow, endRow + 1).map(({ height, cells }) => ({
    height,
    cells: cells.slice(startColumn, endColumn + 1),
  }))
  return { ...table, rows, colWidths: table.colWidths.slice(startColumn, endColumn + 1) }
}

/** Of a table without a style. */
const NO_STYLE = '{2D5ABB26-0587-4C30-8999-92F81FD0307C}'

/** Copied cells without a ground have none, whatever the style has at their new place. */
const withOwnGrounds = (cells: CarriedCells): CarriedCells =>
  cells.map((row) => row.map((cell) => (cell.fillGradient ? cell : { fill: 'none', ...cell })))

/** What cells look like that are taken out of a table: those of its middle are no heads, sums or edges. */
function styleOfCells(table: PptxTableElement, range: CellRange): TableStyle {
  const { rows, colWidths, tableStyleId = NO_STYLE } = table
  return {
    tableStyleId,
    firstRow: table.firstRow === true && range.startRow === 0,
    lastRow: table.lastRow === true && range.endRow === rows.length - 1,
    firstColumn: table.firstColumn === true && range.startColumn === 0,
    lastColumn: table.lastColumn === true && range.endColumn === colWidths.length - 1,
    bandedRows: table.bandedRows === true,
    bandedColumns: table.bandedColumns === true,
    ...(table.rightToLeft && { rightToLeft: true }),
  }
}

const officeTable = (table: PptxTableElement) =>
  officeTableOf(
    table.rows.map(({ cells }) => cells),
    {
      columnWidthsPx: table.colWidths,
      rowHeightsPx: drawnRowHeights(table),
      ...(table.rightToLeft && { isRightToLeft: true }),
    },
  )

/** Text that stands above a table, not beside it. */
const isName = (words: string) => /^.{1,50}$/.test(words.trim())

/** With letters as the slide has them. */
const withoutFonts = (cells: CarriedCells): CarriedCells =>
  cells.map((row) =>
    row.map(({ text, ...cell }) => {
      const plain = <Style extends PptxRunStyle>(style: Style) => {
        const { fontFamily: _, fontSize: __, ...others } = style
        return others
      }
      const paragraphs = text?.map(({ runs, endRunStyle, ...paragraph }) => ({
        ...paragraph,
        runs: runs.map(plain),
        ...(endRunStyle && { endRunStyle: plain(endRunStyle) }),
      }))
      return { ...cell, ...(paragraphs && { text: paragraphs }) }
    }),
  )

/**
 * The tables of copied text, and the text around them. `hasTurned` is for places where they can begin at the right,
 * `isPlain` for those whose letters they take.
 */
function htmlTables(
  html: string,
  { hasTurned = true, isPlain = false } = {},
): {
  readonly tables: readonly CarriedCells[]
  readonly areRightToLeft: readonly boolean[]
  readonly around: MarkedText
  /** That text comes after the first table, as notes do. */
  readonly isBelow: boolean
} {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  writeOutPage(body, hasTurned)
  if (readClipboardHtmlToken(html) === undefined) darkenLetters(body)
  takePicturesOut(body)
  const found = [...body.querySelectorAll('table')].filter((table) => !table.parentElement?.closest('table'))
  const filled = found.filter(({ rows }) => rows.length > 0)
  const tables = filled.map(cellsOfHtmlTable).map((cells) => (isPlain ? withoutFonts(cells) : cells))
  const areRightToLeft = filled.map(isTurnedTable)
  const before = body.ownerDocument.createRange()
  before.selectNodeContents(body)
  if (found[0]) before.setEndBefore(found[0])
  const isBelow = before.toString().trim() === ''
  for (const table of found) table.remove()
  return { tables, areRightToLeft, isBelow, around: readPastedHtml(body.innerHTML, { isPart: true, isPlain }) }
}

export function useDeckClipboard(
  deck: DeckBinding,
  selection: DeckSelection,
  text: TextEditing,
  insert: InsertCommands,
  arrange: ArrangeCommands,
  slides: SlideCommands,
  imports: Pick<ContentImport, 'pasteSlides'>,
  /** Without a notice: something new begins, what was said of the last is over. */
  notify: (notice?: ClipboardNotice) => void,
  /** What was copied elsewhere can't come here. */
  onRefused: (problem: Error) => void,
  /** Formats of the host's own. */
  adapters: readonly ClipboardAdapter[] = [],
  /** Gives the words a point of their own behind the one that somebody has just finished. False: nobody has. */
  goOnInDiagram: (words: string) => boolean = () => false,
): DeckClipboard {
  const registry = createClipboardRegistry(adapters)
  /** The look that was chosen in a menu whose paste the browser refused: people are told to press the keys instead. */
  let asked: SlideLook | undefined
  const formats = [...CLIPBOARD_FORMATS, ...registry.mimeTypes()]
  /** The text that was pasted last, by its letters: when others are at work, its box comes a little later. */
  let pastedText: string | undefined
  const lettersIn = (words: string) => words.replaceAll(/\s/g, '')
  const deckFont = () => deck.document.value?.theme?.minorFont?.latin
  const context = (operation: 'copy' | 'paste', data: unknown) => ({
    editorKind: 'pptx',
    operation,
    selection: selection.record.value,
    editor: deck,
    data,
  })
  function content(subject: CopySubject): ClipboardContent | undefined {
    const own = ownContent(subject)
    const data =
      subject === 'slides' ? selection.slideIds.value : subject === 'text' ? text.place.value : selection.elements.value
    return own && registry.copy(context('copy', data), own)
  }

  function ownContent(subject: CopySubject): ClipboardContent | undefined {
    const { value: session } = deck.session
    const { value: document } = deck.document
    if (!session || !document) return undefined
    const token = crypto.randomUUID()
    const numberOf = (slideId: string | undefined) =>
      document.slides.findIndex(({ id }) => id === slideId) + (document.properties?.presentation?.firstSlideNumber ?? 1)
    const number = numberOf(selection.slide.value?.id)
    if (subject === 'text') {
      text.flush()
      const paragraphs = text.selectedParagraphs()
      const { value: place } = text.place
      if (!paragraphs.length || !place) return undefined
      copied = { token, session: new WeakRef(session), letters: { place, paragraphs } }
      const { from, to } = text.range.value!
      const marks = markersOf(text.paragraphs()).slice(from.paragraph, to.paragraph + 1)
      // The rest of an item is none.
      if (from.offset > 0) marks[0] = ''
      return {
        plainText: listedText(paragraphs, marks),
        html: wrapClipboardHtmlWithToken(lettersHtml(withSlideNumber(paragraphs, number)), token),
      }
    }
    if (subject === 'slides') {
      const chosen = new Set(selection.slideIds.value)
      const found = document.slides.filter(({ id }) => chosen.has(id))
      if (!found.length) return undefined
      copied = { token, session: new WeakRef(session), document: { ...document, slides: found } }
      const plainText = found
        .map(({ id, elements }) =>
          inReadingOrder(numberedElements(withoutFurniture(elements), numberOf(id)))
            .map(listedTextOf)
            .filter(Boolean)
            .join('\n'),
        )
        .join('\n\n')
      const { records, problem, pictured } = portableRecords(found, session)
      const payload = JSON.stringify({ token, ...foreignSlides(document, records), pictured, ...refusalOf(problem) })
      // One slide goes to other editors as its shapes, several as their words.
      const [only, another] = records
      const shown = another
        ? []
        : (only?.elements ?? []).filter((one) => !isInheritedProjection(one) && !isEmptyPlace(one))
      const drawing = officeDrawingOf(numberedElements(shown, numberOf(only?.id)), document.slideSize, document.theme)
      const pageOf = ({ id, elements }: PptxSlide) => slideHtml(numberedElements(elements, numberOf(id)), textOf)
      return {
        plainText,
        html: wrapClipboardHtmlWithToken(records.map(pageOf).join(''), token),
        customFormats: [
          { mime: PPTX_SLIDE_CLIPBOARD_MIME, payload },
          ...(drawing ? [{ mime: OFFICE_DRAWING_MIME_TYPE, payload: serializeOfficeDrawingPayload(drawing) }] : []),
        ],
      }
    }
    const { value: elements } = selection.elements
    if (!elements.length) return undefined
    const { animations = [], ...slide } = selection.slide.value!
    const part = { ...slide, elements, animations: animationsOf(elements, animations) }
    copied = { token, session: new WeakRef(session), document: { ...document, slides: [part] }, areElements: true }
    const plainText = inReadingOrder(numberedElements(withoutFurniture(elements), number))
      .map(listedTextOf)
      .filter(Boolean)
      .join('\n')
    const { value: table } = selection.table
    const { value: range } = selection.cells
    if (table && range) {
      const cells = withWholeCells(table, range)
      const part = selectedCells(table, cells)
      const given = part.rows.map((row) => row.cells)
      const style = styleOfCells(table, cells)
      copied = { token, session: new WeakRef(session), cells: { given, widths: part.colWidths, style } }
      return {
        plainText: textOf(part),
        html: wrapClipboardHtmlWithToken(elementHtml(part), token),
        customFormats: [{ mime: OFFICE_TABLE_MIME_TYPE, payload: serializeOfficeTablePayload(officeTable(part)) }],
      }
    }
    const { records: portable, problem, pictured } = portableRecords(elements, session)
    const leaving = numberedElements(withoutFurniture(portable), number)
    const html = inReadingOrder(leaving).map(elementHtml).join('')
    const { theme } = document
    const payload = JSON.stringify({ token, elements: portable, theme, pictured, ...refusalOf(problem) })
    const seen = leaving.filter((one) => !isEmptyPlace(one))
    // Equations go as text, which other editors read as such.
    const areEquations = seen.every(
      (one) =>
        one.type === 'text' && one.paragraphs.every(({ runs }) => runs.length > 0 && runs.every(({ math }) => math)),
    )
    const drawing = areEquations ? undefined : officeDrawingOf(seen.length ? seen : leaving, document.slideSize, theme)
    return {
      plainText,
      html: wrapClipboardHtmlWithToken(html, token),
      customFormats: [
        { mime: PPTX_ELEMENT_CLIPBOARD_MIME, payload },
        ...(drawing ? [{ mime: OFFICE_DRAWING_MIME_TYPE, payload: serializeOfficeDrawingPayload(drawing) }] : []),
        ...(table ? [{ mime: OFFICE_TABLE_MIME_TYPE, payload: serializeOfficeTablePayload(officeTable(table)) }] : []),
      ],
    }
  }

  /** One object into the empty placeholder that is selected; nothing where there is none for it. */
  function inSelectedPlace(element: PptxElement, more: object): readonly EditorAction[] | undefined {
    const place = insert.freePlace(PLACES_FOR[element.type] ?? [])
    const empty = selection.elements.value.find(({ id }) => id === place?.placeholderId)
    const { id: slideId } = selection.slide.value!
    if (!place || !empty?.placeholder) return undefined
    const { hasCustomPrompt: _, ...placeholder } = empty.placeholder
    const { placeholder: __, ...plain } = element
    // Places for text only give up their room.
    const isText = placeholder.type === 'body'
    const pasted = (isText ? plain : { ...plain, placeholder }) as PptxElement
    const elementId = insert.newElementId()
    const { x, y, width } = place.box
    const isPicture = element.type === 'image' || element.type === 'media'
    const box = isPicture ? fitted(place.box, element) : element.type === 'table' ? { x, y, width } : place.box
    return [
      ...(isText ? clearing(slideId, empty.id) : []),
      { type: 'pasteElements', slideId, elements: [pasted], newElementIds: [elementId], ...more },
      { type: 'updateElementGeometry', slideId, elements: [{ elementId, ...box }] },
    ]
  }

  /**
   * Where they were, moved by `way`, unless the same stands there already. One alone takes the empty placeholder that is
   * selected.
   */
  function pasteElements(elements: readonly PptxElement[], more: object = {}, way = { x: 0, y: 0 }): boolean {
    const { value: slide } = selection.slide
    const [first, second] = elements
    if (!slide || !first) return false
    const inPlace = second ? undefined : inSelectedPlace(first, more)
    if (inPlace) return insert.add(inPlace)
    const isTaken = (offset: number) =>
      slide.elements.some(
        (one) =>
          !isInheritedProjection(one) &&
          one.type === first.type &&
          Math.abs(one.x - first.x - offset) < 1 &&
          Math.abs(one.y - first.y - offset) < 1 &&
          Math.abs(one.width - first.width) < 1 &&
          !(one.type === 'text' && one.placeholder && !textOf(one)),
      )
    let offset = 0
    while (isTaken(offset)) offset += STEP
    const place = { offsetX: offset + way.x, offsetY: offset + way.y }
    return insert.add(
      withClearing(slide.id, [{ type: 'pasteElements', slideId: slide.id, elements, ...place, ...more }]),
    )
  }

  /** From the selected cells on, which are those that came then. Nothing while no cells are selected. */
  function fillCells(
    given: { readonly cells: CarriedCells } | { readonly values: readonly (readonly string[])[] },
  ): boolean | undefined {
    const slideId = selection.slide.value?.id
    const { value: table } = selection.table
    const { value: range } = selection.cells
    if (slideId === undefined || !table || !range) return undefined
    const { startRow: rowIndex, startColumn: columnIndex } = range
    const { id: elementId } = table
    if (!deck.run([{ type: 'pasteTableCells', slideId, elementId, rowIndex, columnIndex, ...given }])) return false
    const rows = 'cells' in given ? given.cells.map((row) => row.map(wordsOfCell)) : given.values
    pastedText = lettersIn(rows.flat().join(''))
    selection.selectCells(elementId, rowIndex, columnIndex)
    const width = Math.max(1, ...rows.map(({ length }) => length))
    selection.selectCells(elementId, rowIndex + rows.length - 1, columnIndex + width - 1, { extends: true })
    return true
  }

  /** From the selected cells on, else as a table of its own. New figures for a table are as large as those before. */
  function pasteCells(
    cells: CarriedCells,
    {
      widths = [],
      areFigures = false,
      style,
      isRightToLeft = false,
    }: {
      readonly widths?: readonly number[]
      readonly areFigures?: boolean
      readonly style?: TableStyle
      readonly isRightToLeft?: boolean
    } = {},
  ): boolean {
    const slideId = selection.slide.value?.id
    if (slideId === undefined) return false
    const { value: target } = selection.table
    const { value: range } = selection.cells
    const at = range && { rowIndex: range.startRow, columnIndex: range.startColumn }
    const isFilled = fillCells({ cells: target && at && areFigures ? withLettersOf(target, at, cells) : cells })
    if (isFilled !== undefined) return isFilled
    const shown = style ? withOwnGrounds(cells) : cells
    const place = insert.freePlace(['obj', 'tbl'])
    if (!place) {
      const y = belowOthers(ROW_HEIGHT * cells.length)
      const table = tableActions(slideId, shown, widths, y === undefined ? {} : { y }, { style, isRightToLeft })
      return insert.add(withClearing(slideId, table))
    }
    const { placeholderId, box } = place
    const room = { x: box.x, y: box.y, width: box.width, placeholderId }
    return insert.add(tableActions(slideId, shown, widths, room, { style, isRightToLeft }))
  }

  /**
   * Empty places go from under a drawing that covers much of them, where their prompts would look out. A small shape leaves
   * room for words.
   */
  function withClearing(slideId: string, pasted: readonly EditorAction[]): readonly EditorAction[] {
    const boxes = pasted.flatMap((action): readonly Box[] => {
      if (action.type === 'addSmartArt') return [{ x: 0, y: 0, width: 0, height: 0, ...action }]
      if (action.type === 'addTable') {
        const { width = 0, height = 0 } = action
        const { width: across, height: down } = deck.document.value!.slideSize
        const { x = (across - width) / 2, y = (down - height) / 2 } = action
        return [{ x, y, width, height }]
      }
      if (action.type !== 'pasteElements') return []
      const { elements, offsetX = 0, offsetY = 0 } = action
      const free = elements.filter(({ placeholder }) => !placeholder).map((one) => outerBox(frameOf(one)))
      return free.map((box) => ({ ...box, x: box.x + offsetX, y: box.y + offsetY }))
    })
    const bounds = selectionBounds(boxes)
    const isUnder = ({ x, y, width, height }: PptxElement) => {
      const across = Math.min(x + width, bounds!.x + bounds!.width) - Math.max(x, bounds!.x)
      const down = Math.min(y + height, bounds!.y + bounds!.height) - Math.max(y, bounds!.y)
      return across > 0 && down > 0 && across * down > (width * height) / 3
    }
    const elementIds = withoutFurniture(selection.slide.value!.elements)
      .filter((one) => bounds && !isInheritedProjection(one) && isEmptyPlace(one) && isUnder(one))
      .map(({ id }) => id)
    // At first, since what is pasted may take an empty place itself.
    return elementIds.length > 0 ? [{ type: 'deleteSelection', slideId, elementIds }, ...pasted] : pasted
  }

  /** Takes an empty placeholder away; those of the layout aren't on the slide. */
  const clearing = (slideId: string, placeholderId: string): readonly EditorAction[] =>
    selection.slide.value!.elements.some(({ id }) => id === placeholderId)
      ? [{ type: 'deleteSelection', slideId, elementIds: [placeholderId] }]
      : []

  /** Charts and diagrams take the room of an empty placeholder, shapes only of the one where the caret was. */
  function pasteDrawing(slideId: string, drawing: OfficeDrawingPayload): boolean {
    const { slideSize } = deck.document.value!
    const { elements, diagrams = [], charts = [] } = drawing
    const place = insert.freePlace(['obj', 'chart', 'dgm'])
    if (!place || (elements.length > 0 && !selection.elementIds.value.includes(place.placeholderId)))
      return insert.add(
        withClearing(slideId, pastedDrawing(drawing, slideId, slideSize, selection.slide.value!.elements)),
      )
    const { box, placeholderId } = place
    const [chart] = charts
    const isOneChart = chart && charts.length + diagrams.length + elements.length === 1
    const placed = drawingWithin(drawing, box)
    return insert.add([
      ...pastedDrawing(isOneChart ? { ...placed, charts: [{ ...chart, ...box }] } : placed, slideId, slideSize),
      ...clearing(slideId, placeholderId),
    ])
  }

  /** Columns keep their proportions, and fit the slide. Where nobody tells their widths, they have those of their words. */
  function tableActions(
    slideId: string,
    cells: CarriedCells,
    given: readonly number[],
    box: Partial<Box> & { readonly placeholderId?: string } = {},
    {
      before = 0,
      // A single row is the head of nothing.
      style = cells.length > 1 ? undefined : { firstRow: false },
      isRightToLeft = false,
    }: { readonly before?: number; readonly style?: TableStyle | undefined; readonly isRightToLeft?: boolean } = {},
  ) {
    const areGiven = given.length === cells[0]?.length && given.some((width) => width > 0)
    const font = deckFont()
    const widths = areGiven ? given : widthsOfWords(cells, font)
    const total = widths.reduce((sum, width) => sum + width, 0)
    const { width: room, height: lowest } = deck.document.value!.slideSize
    // Long tables are lower rather than run off the slide.
    const free = Math.max(1, lowest * 0.95 - (box.y ?? lowest * 0.05))
    const height = box.height ?? Math.min(ROW_HEIGHT * cells.length, free)
    // Sheets are narrow beside slides.
    const width = box.width ?? Math.min(room * 0.9, Math.max(total, room * 0.4))
    const elementId = insert.newElementId(before)
    const colWidths = columnsWithin(widths, columnWidthsForWords(cells, font), width)
    const whole = withWholeWords(cells, colWidths, font)
    const shown = box.height ? whole : withRowsWithin(whole, colWidths, free, font)
    const table = { slideId, elementId }
    // With another style than new tables have, the cells come after it: what they say themselves stays.
    const first = style ? shown.map((row) => row.map(({ rowSpan, colSpan }) => ({ rowSpan, colSpan }))) : shown
    return [
      { type: 'addTable', slideId, id: elementId, cells: first, ...box, width, height } as EditorAction,
      ...(style
        ? [
            { type: 'updateTableStyle', ...table, ...style } satisfies EditorAction,
            { type: 'pasteTableCells', ...table, rowIndex: 0, columnIndex: 0, cells: shown } satisfies EditorAction,
          ]
        : []),
      {
        type: 'updateTableLayout',
        ...table,
        colWidths,
        // New tables have rows of a usual height at least.
        rowHeights: cells.map(() => height / cells.length),
      } satisfies EditorAction,
      ...(isRightToLeft ? [{ type: 'updateTableStyle', ...table, rightToLeft: true } satisfies EditorAction] : []),
    ]
  }

  /** Tables below one another, with rows and letters that are as low as so much height asks for, if that is enough. */
  function stackedTables(
    slideId: string,
    tables: readonly CarriedCells[],
    width: number,
    free: number,
    areRightToLeft: readonly boolean[],
  ) {
    const total = (heights: readonly number[]) => heights.reduce((sum, height) => sum + height, 0)
    let [row, shown, heights]: [number, readonly CarriedCells[], readonly number[]] = [ROW_HEIGHT, tables, []]
    for (const lower of ROWS) {
      row = lower.row
      shown = tables.map((one) => withSmallerLetters(one, lower.letters))
      heights = shown.map((one) => tableHeight(one, width, lower.row, deckFont()) + STEP / 2)
      if (total(heights) <= free) break
    }
    return {
      height: total(heights),
      /** After so many new elements of the same step. */
      actions: ({ x, y }: Pick<Box, 'x' | 'y'>, before: number): readonly EditorAction[] =>
        shown.flatMap((one, index) => {
          const box = { x, y: y + total(heights.slice(0, index)), width, height: row * one.length }
          const isRightToLeft = areRightToLeft[index] === true
          return tableActions(slideId, one, [], box, { before: before + index, isRightToLeft })
        }),
    }
  }

  function pasteSlides(pasted: readonly PptxSlide[]): boolean {
    const before = new Set(deck.document.value?.slides.map(({ id }) => id))
    const { value: index } = selection.afterSlides
    const ids = pasted.map(({ id }) => id)
    // Somebody else was at work on them, and the cut was taken back: they go with what was written there.
    const isBack = copied?.isCut && deck.session.value?.coauthoring && ids.every((id) => before.has(id))
    if (copied?.isCut) copied = { ...copied, isCut: false }
    if (isBack) {
      if (!deck.run(movesOfSlides(deck.document.value!, ids, index))) return false
      selection.selectSlides(ids)
      return true
    }
    if (!deck.run([{ type: 'pasteSlides', slides: pasted, index, fromThisDeck: true }])) return false
    selection.selectSlides(deck.document.value!.slides.filter(({ id }) => !before.has(id)).map(({ id }) => id))
    return true
  }

  /** A copy of slides or their elements: its page, with pictures of them, is for others. */
  function bringsElements({ custom, html }: ClipboardReadResult): boolean {
    const token = readClipboardHtmlToken(html)
    const isFromHere = token !== undefined && token === copied?.token
    return isFromHere || !!custom[PPTX_ELEMENT_CLIPBOARD_MIME] || !!custom[PPTX_SLIDE_CLIPBOARD_MIME]
  }

  const isOfDeck = ({ html }: ClipboardReadResult): boolean =>
    copied !== undefined &&
    readClipboardHtmlToken(html) === copied.token &&
    copied.session.deref() === deck.session.value

  /** What was copied here needs no copy of its pictures. */
  function pasteOwn({ custom, html }: ClipboardReadResult, look: SlideLook): boolean | Promise<boolean> | undefined {
    const elements = custom[PPTX_ELEMENT_CLIPBOARD_MIME]
    const whole = custom[PPTX_SLIDE_CLIPBOARD_MIME]
    const parsed = parse(elements ?? whole)
    const token = parsed?.token ?? readClipboardHtmlToken(html)
    if (token !== undefined && token === copied?.token && copied.session.deref() === deck.session.value) {
      if (copied.letters) return undefined
      if (copied.cells) return pasteCells(copied.cells.given, copied.cells)
      const slides = inPresentTheme(copied.document!, deck.session.value!)
      if (!copied.areElements) return pasteSlides(slides)
      const [from] = slides
      const { elements: own, animations = [] } = from!
      // What was cut brings its animations, a copy leaves them to the original.
      const present = new Set(deck.document.value!.slides.flatMap((slide) => slide.elements.map(({ id }) => id)))
      const isCut = !own.some(({ id }) => present.has(id))
      const { value: to } = selection.slide
      return pasteElements(own, {
        fromThisDeck: true,
        // Black words from a light slide would be lost on a dark one.
        ...(to && !isEqual(groundOf(from!), groundOf(to)) && { keepLegible: true }),
        ...(isCut && animations.length > 0 && { animations }),
      })
    }
    if (parsed?.refusal) {
      onRefused(new PptxUnsupportedMediaError(parsed.refusal.code, parsed.refusal.details))
      return false
    }
    if (parsed?.pictured?.length) notify('objectsPictured')
    if (parsed?.elements) {
      const { background, inheritedBackground, backgroundFill, inheritedBackgroundFill } = selection.slide.value ?? {}
      const isPlain = /^(?:none|solid)$/.test((backgroundFill ?? inheritedBackgroundFill)?.type ?? 'none')
      const given = adoptedElements(parsed.elements, parsed.theme, deck.session.value!)
      const wayOf = (pasted: readonly PptxElement[]) => {
        const bounds = selectionBounds(pasted.map((element) => outerBox(frameOf(element))))
        return bounds && wayOntoPage(bounds, deck.document.value!.slideSize, custom[OFFICE_DRAWING_MIME_TYPE])
      }
      const { scale } = wayOf(given) ?? {}
      const adopted = scale === undefined ? given : scaledElements(given, scale, deck.session.value!)
      const way = wayOf(adopted)
      return pasteElements(isPlain ? legibleTexts(adopted, background ?? inheritedBackground) : adopted, {}, way)
    }
    return parsed?.slides ? imports.pasteSlides(parsed as ForeignSlides, look) : undefined
  }

  /** A text box as high as the text needs. Text from elsewhere keeps its emphasis, links and lists. */
  function textActions(slideId: string, given: MarkedText, box: object = {}): EditorAction[] {
    const { background, inheritedBackground } = selection.slide.value ?? {}
    const marked = legibleMarks(given, background ?? inheritedBackground)
    const id = insert.newElementId()
    const styles = markedRanges(marked, { paragraph: 0, offset: 0 }).flatMap(({ ranges, fields }) =>
      ranges.length
        ? [{ type: 'updateTextRangeStyle', slideId, elementId: id, ranges, ...fields } as EditorAction]
        : [],
    )
    const target = { slideId, elementIds: [id] }
    const lists = (marked.listItems ?? []).map((item): EditorAction => {
      const ranges = [{ paragraphIndex: item.paragraphIndex }]
      return { type: 'updateParagraphStyle', ...target, ranges, ...listFields(item) }
    })
    const turned = marked.text.split('\n').flatMap((line, paragraphIndex): EditorAction[] => {
      if (!beginsRightToLeft(line)) return []
      return [{ type: 'updateParagraphStyle', ...target, ranges: [{ paragraphIndex }], rtl: true }]
    })
    const sides = (marked.alignments ?? []).map(({ paragraphIndex, align }) => {
      return { type: 'updateParagraphStyle', ...target, ranges: [{ paragraphIndex }], align } as EditorAction
    })
    const width = Math.max(240, deck.document.value!.slideSize.width / 2)
    return endingOnSlide(slideId, id, [
      { type: 'addTextBox', slideId, id, text: marked.text, width, ...box },
      ...(marked.equations
        ? [{ type: 'rewriteSlideText', slideId, elementId: id, paragraphs: plainParagraphs(marked) } as EditorAction]
        : []),
      ...styles,
      ...lists,
      ...turned,
      ...sides,
      { type: 'autoFitBoxToText', ...target },
    ])
  }

  /** Fonts load once a text is drawn in them. Until then it would be measured in other letters. */
  async function loadFontsOf(slideId: string, marked: MarkedText | undefined): Promise<void> {
    if (!marked?.text || marked.text.length > MOST_TRIED) return
    textActions(slideId, marked)
    if (document.fonts.status !== 'loading') return
    await Promise.race([document.fonts.ready, new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))])
  }

  /** What a slide would have after these actions. */
  function afterwards(slideId: string, actions: readonly EditorAction[]): readonly PptxElement[] {
    const { value: session } = deck.session
    const planned = session?.planActionsOnDocument(session.peekDocument(), actions).document ?? deck.document.value
    return planned?.slides.find(({ id }) => id === slideId)?.elements ?? []
  }

  /** The same, with smaller letters if the new text would run off the slide's end. */
  function endingOnSlide(slideId: string, elementId: string, actions: EditorAction[]): EditorAction[] {
    const { height } = deck.document.value!.slideSize
    const text = afterwards(slideId, actions).find(({ id }) => id === elementId)
    const end = height - STEP / 2
    if (!text || text.y + text.height <= height || text.y >= end) return actions
    return [
      ...actions,
      { type: 'updateElementGeometry', slideId, elements: [{ elementId, height: end - text.y }] },
      { type: 'autoFitTextToBox', slideId, elementIds: [elementId] },
    ]
  }

  /** Equations take the places of their plain forms, which are typed with the rest. */
  function insertWithEquations(marked: MarkedText) {
    const { from } = text.range.value ?? {}
    text.insert(marked)
    const { value: place } = text.place
    if (!marked.equations || !from || !place || place.cell) return
    const element = selection.slide.value?.elements.find(({ id }) => id === place.elementId)
    if (element?.type !== 'text') return
    let { paragraphs } = element
    for (const { start, run } of marked.equations) {
      const mark = { start, end: start + run.text.length, fields: {} }
      const [range] = markedRanges({ ...marked, marks: [mark] }, from)[0]!.ranges
      if (!range) continue
      const { paragraphIndex: paragraph, startOffset, endOffset } = range
      const stretch = { from: { paragraph, offset: startOffset }, to: { paragraph, offset: endOffset } }
      paragraphs = withEquation({ ...element, paragraphs }, stretch, run)
    }
    const { slideId, elementId } = place
    const write = { type: 'rewriteSlideText', slideId, elementId, paragraphs, hasLooks: true } as EditorAction
    text.change([write], text.range.value!, { continuesStep: true })
  }

  /**
   * Text with tables, while the caret is in an empty place: the words are put there as they would be without the tables,
   * which share its room. False where the caret is elsewhere, or pictures and shapes came with them.
   */
  function shareEmptyPlace(found: ClipboardReadResult): boolean {
    const { value: slide } = selection.slide
    const { elementId, cell } = text.place.value ?? {}
    const place = slide?.elements.find(({ id }) => id === elementId)
    const isForContent = place && isEmptyPlace(place) && /^(?:obj|body)$/.test(place.placeholder!.type ?? 'obj')
    if (!isForContent || cell || textWithObjects(found)) return false
    const { tables, areRightToLeft, around, isBelow } = htmlTables(found.html, { isPlain: true })
    if (!around.text || around.pictures) return false
    insertWithEquations(around)
    const { id: slideId } = slide!
    const target = { slideId, elementIds: [place.id] }
    const { x, y, height } = place
    const isBeside = !isName(around.text) && place.width > deck.document.value!.slideSize.width * 0.6
    const width = isBeside ? (place.width - STEP) / 2 : place.width
    const resized = (sides: object): EditorAction => {
      return { type: 'updateElementGeometry', slideId, elements: [{ elementId: place.id, ...sides }] }
    }
    const fitted = afterwards(slideId, [resized({ width }), { type: 'autoFitBoxToText', ...target }])
    const needed = fitted.find(({ id }) => id === place.id)!.height
    const room = isBeside ? height : Math.min(needed, height / 2)
    const free = isBeside ? height : height - room - STEP / 2
    const stacked = stackedTables(slideId, tables, width, free, areRightToLeft)
    const isNote = isBelow && !isBeside
    const start = isBeside ? { x: x + width + STEP, y } : { x, y: isNote ? y : y + room + STEP / 2 }
    const top = isNote ? y + Math.min(stacked.height, free) + STEP / 2 : y
    const beside = [
      resized({ x, y: top, width, height: room }),
      ...(needed > room ? [{ type: 'autoFitTextToBox', ...target } satisfies EditorAction] : []),
      ...stacked.actions(start, 0),
    ]
    deck.run(beside, { continuesStep: true })
    return true
  }

  /** Where the place for the title of the slide ends, if that is at the top. */
  function belowTitle(): number {
    const { height } = deck.document.value!.slideSize
    const title = selection.slide.value?.elements.find(({ placeholder }) => placeholder?.type === 'title')
    const bottom = title ? title.y + title.height : 0
    return Math.max(height / 20, bottom < height * 0.35 ? bottom : 0)
  }

  /** Where so much finds room below all that the slide has; nothing if it doesn't, or the slide is empty. */
  function belowOthers(needed: number): number | undefined {
    const { height } = deck.document.value!.slideSize
    const { id: slideId, elements } = selection.slide.value!
    // Places are often higher than what is written there.
    const places = elements.filter((one) => one.type === 'text' && one.placeholder && !isEmptyPlace(one))
    const fitting: EditorAction = { type: 'autoFitBoxToText', slideId, elementIds: places.map(({ id }) => id) }
    const written = new Map((places.length > 0 ? afterwards(slideId, [fitting]) : []).map((one) => [one.id, one]))
    const others = withoutFurniture(elements)
      .filter((one) => !isInheritedProjection(one) && !isEmptyPlace(one) && one.placeholder?.type !== 'title')
      .map((one) => (one.height > (written.get(one.id)?.height ?? one.height) ? written.get(one.id)! : one))
    // Words make rows higher than their records say.
    const heightOfElement = (one: PptxElement) =>
      one.type === 'table' ? drawnRowHeights(one).reduce((sum, row) => sum + row, 0) : one.height
    const start = Math.max(belowTitle(), ...others.map((one) => one.y + heightOfElement(one) + STEP / 2))
    return others.length > 0 && start + needed <= height * 0.95 ? start : undefined
  }

  /** Takes away the empty places below `start`: much that is pasted covers them, and their prompts would show through. */
  function clearingFrom(slideId: string, start: number): readonly EditorAction[] {
    const elementIds = withoutFurniture(selection.slide.value!.elements)
      .filter((one) => !isInheritedProjection(one) && isEmptyPlace(one) && one.y + one.height > start + 1)
      .map(({ id }) => id)
    return elementIds.length > 0 ? [{ type: 'deleteSelection', slideId, elementIds }] : []
  }

  /** Pictures below one another on the right, or in the middle where there is nothing else; many of them in columns. */
  async function pictureActions(
    slideId: string,
    pictures: readonly PastedPicture[],
    { isAlone = false, top: start, below = 0 }: { isAlone?: boolean; top?: number; below?: number } = {},
  ) {
    const { width, height } = deck.document.value!.slideSize
    const margin = width / 20
    const top = start ?? (isAlone ? margin : belowTitle())
    const room = { width: width * (isAlone ? 0.8 : 0.425), height: height - margin - top - below }
    const left = isAlone ? (width - room.width) / 2 : width - margin - room.width
    const sizes = await Promise.all(
      pictures.map(async ({ src, size }) => {
        const whole = (await pictureSize(await (await fetch(src)).blob())) ?? { width: 360, height: 270 }
        return shownSize(size, whole)
      }),
    )
    const cellOf = (columns: number) => ({
      width: room.width / columns,
      height: room.height / Math.ceil(pictures.length / columns),
    })
    const factorIn = (cell: ReturnType<typeof cellOf>, own: (typeof sizes)[number]) => {
      const gap = cell.width < room.width ? STEP / 2 : 0
      return Math.min(1, (cell.width - gap) / own.width, Math.max(1, cell.height - STEP / 2) / own.height)
    }
    const seen = pictures.map((_, index) => sizes.reduce((sum, own) => sum + factorIn(cellOf(index + 1), own), 0))
    const columns = seen.findIndex((sum) => sum > Math.max(...seen) * 0.99) + 1
    const cell = cellOf(columns)
    const actions: EditorAction[] = []
    let [y, end] = [top, top]
    for (const [index, { src, description }] of pictures.entries()) {
      const own = sizes[index]!
      const factor = factorIn(cell, own)
      const box = { width: own.width * factor, height: own.height * factor }
      const [row, column] = [Math.floor(index / columns), index % columns]
      if (column === 0) y = end
      end = Math.max(end, y + box.height + STEP / 2)
      const place = isAlone
        ? { x: left + (column + 0.5) * cell.width - box.width / 2, y: top + (row + 0.5) * cell.height - box.height / 2 }
        : { x: left + column * cell.width, y }
      actions.push({ type: 'addImage', slideId, src, ...(description && { description }), ...place, ...box })
    }
    return actions
  }

  function pasteText(slideId: string, marked: MarkedText): boolean {
    const isDone = addText(slideId, marked)
    const [box] = selection.elements.value
    pastedText = lettersIn(isDone && box ? textOf(box) : marked.text)
    return isDone
  }

  /** Long texts begin high enough to end on the slide, as far as can be told, but not on its title. */
  function addText(slideId: string, marked: MarkedText): boolean {
    const { width } = deck.document.value!.slideSize
    // East Asian letters are as wide as two Latin ones.
    const letters = marked.text.replaceAll(
      /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu,
      'xx',
    )
    // Sums and fractions are as high as three lines.
    const lines = marked.text.split('\n').length + 2 * (marked.equations?.length ?? 0)
    const isLong = letters.length > 400 || lines > 8
    if (!isLong) return insert.add(textActions(slideId, marked))
    const box = besideOthers(
      selection.slide.value!.elements.filter((one) => !isEmptyPlace(one)),
      { x: width * 0.05, y: belowTitle(), width: width * 0.9 },
    )
    return insert.add([...textActions(slideId, marked, box), ...clearingFrom(slideId, box.y)])
  }

  async function paste(given: ClipboardReadResult, look: SlideLook = 'destination'): Promise<boolean> {
    if (!deck.isEditable.value) return false
    const found = !bringsElements(given) && hasVectorPictures(given) ? await withDrawnPictures(given) : given
    const { value: cells } = selection.cells
    const isArea = cells && (cells.endRow > cells.startRow || cells.endColumn > cells.startColumn)
    // What was typed in before the cells were selected.
    if (isArea && text.place.value) text.end()
    // Several cells go into the cells from the caret on, not all into one.
    if (text.place.value?.cell && holdsCells(found)) text.end()
    if (text.place.value && mixesTables(found) && shareEmptyPlace(found)) return true
    // They come onto the slide, also while a text has the caret.
    if (text.place.value && (holdsObjects(found) || (!text.place.value.cell && mixesTables(found)))) text.end()
    if (text.place.value) {
      const { elementId, cell } = text.place.value
      const marked =
        found.html && !(cell && mixesTables(found))
          ? readPastedHtml(found.html, { isPlain: true, isOfDeck: isOfDeck(found) })
          : undefined
      const plain = found.plainText.replace(/\r?\n$/, '')
      if (!marked?.text && !plain && !marked?.pictures) return false
      const { letters, token } = copied ?? {}
      const from = letters?.place
      const isFromHere =
        from?.elementId === elementId && from.cell?.row === cell?.row && from.cell?.column === cell?.column
      const isBack = letters && isFromHere && readClipboardHtmlToken(found.html) === token
      if (isBack) text.insert(movedText(letters.paragraphs))
      else if (marked?.marks.length || marked?.listItems || marked?.equations) insertWithEquations(marked)
      else text.insert(plain || marked!.text)
      const { value: slide } = selection.slide
      if (marked?.pictures && slide) deck.run(await pictureActions(slide.id, marked.pictures))
      return true
    }
    const own = pasteOwn(found, look)
    if (own !== undefined) return own
    const words = found.plainText.trim()
    if (words && !holdsObjects(found) && !holdsCells(found) && goOnInDiagram(withoutTypedMarks(words, ''))) return true
    const slideId = selection.slide.value?.id
    if (slideId === undefined) return false
    if (await registry.paste(found, context('paste', deck.document.value))) return true
    const images = parseOfficeImagesPayload(found.custom[OFFICE_IMAGES_MIME_TYPE] ?? '')
    const drawing = parseOfficeDrawingPayload(found.custom[OFFICE_DRAWING_MIME_TYPE] ?? '') ?? drawingOfImages(images)
    if (drawing) {
      const seen = await withSeenPictures(drawing, ['elements', 'diagrams'])
      return pasteDrawing(slideId, await withPicturedCharts(seen))
    }
    const copiedTable = parseOfficeTablePayload(found.custom[OFFICE_TABLE_MIME_TYPE] ?? '')
    const isInOther = selection.cells.value !== undefined && !selection.table.value?.rightToLeft
    if (copiedTable) {
      const table = isInOther ? asSeenFromLeft(copiedTable) : copiedTable
      return pasteCells(cellsOfOfficeTable(table), {
        widths: columnWidthsOf(table),
        areFigures: table.source === 'xlsx',
        isRightToLeft: table.isRightToLeft === true,
        ...(table.source === 'pptx' && { style: { firstRow: false, bandedRows: false } }),
      })
    }
    const objects = textWithObjects(found)
    const { html } = objects?.text ?? found
    const {
      tables,
      around,
      areRightToLeft = [],
      isBelow = false,
    } = (objects || /<table\b/i.test(html)) && isReadable(html)
      ? htmlTables(html, { hasTurned: !isInOther })
      : { tables: [] }
    const [first] = tables
    if (first?.length || objects) {
      const { value: target } = selection.table
      const { value: cells } = selection.cells
      if ((!target || !cells) && (objects || around?.text || around?.pictures || tables.length > 1)) {
        await loadFontsOf(slideId, around)
        // Text on the left, tables on the right, objects and pictures below them. The name of a table stands above
        // it, and a note below.
        const size = deck.document.value!.slideSize
        const margin = size.width / 20
        const isNamed = tables.length === 1 && !objects && !around?.pictures && isName(around?.text ?? '')
        const width = isNamed ? size.width - 2 * margin : size.width * 0.425
        const named = isNamed ? NAME_HEIGHT : 0
        const rows = tables.reduce((sum, one) => sum + one.length + 1, isNamed ? 1 : 0)
        const lines = Math.max(rows, around?.text.split('\n').length ?? 0)
        const below = objects || around?.pictures ? undefined : belowOthers(ROW_HEIGHT * lines)
        const present = selection.slide.value!.elements.filter((one) => !isEmptyPlace(one))
        const aside = besideOthers(present, { x: margin, y: below ?? belowTitle(), width })
        const start = aside.y + (isBelow ? 0 : named)
        const x = around?.text ? aside.x + size.width - 2 * margin - width : aside.x
        const whole = size.height - start - margin
        const hasMore = objects !== undefined || around?.pictures !== undefined
        const free = hasMore ? whole * 0.7 : whole - (isBelow ? named : 0)
        const stacked = stackedTables(slideId, tables, width, free, areRightToLeft)
        // Tables that are too many for the slide are the last thing on it.
        const [above, last] = stacked.height <= free ? [stacked.height, 0] : [0, free]
        const room = (whole - above - last) * (around?.pictures ? 0.5 : 1)
        const isAlone = !around?.text && !tables.length
        const place = { x, y: start + above, width: isAlone ? size.width - 2 * margin : width, height: room }
        return insert.add([
          ...(around?.text
            ? textActions(slideId, around, { x: aside.x, y: isBelow && isNamed ? start + above : aside.y, width })
            : []),
          ...stacked.actions({ x, y: start + (last && whole - last) }, around?.text ? 1 : 0),
          ...(objects ? pastedDrawing(drawingWithin(objects.drawing, place), slideId, size) : []),
          ...(await pictureActions(slideId, around?.pictures ?? [], {
            top: start + above + (objects ? room : 0),
            below: last,
          })),
          ...clearingFrom(slideId, aside.y),
        ])
      }
      if (first?.length) return pasteCells(first, { isRightToLeft: areRightToLeft[0] === true })
    }
    const pictures = images?.images ?? []
    const blobs = pictures.length
      ? await Promise.all(pictures.map(async ({ src }) => (await fetch(src)).blob()))
      : await convertMetafileImages(found.images)
    if (blobs.length) {
      await insert.pictures(blobs)
      return true
    }
    const isFilled = found.plainText.trim() ? fillCells({ values: parseTabSeparatedText(found.plainText) }) : undefined
    if (isFilled !== undefined) return isFilled
    const marked = found.html ? readPastedHtml(found.html, { isOfDeck: isOfDeck(found) }) : undefined
    await loadFontsOf(slideId, marked)
    if (marked?.pictures) {
      const { width: room } = deck.document.value!.slideSize
      const box = { x: room / 20, y: belowTitle(), width: room * 0.425 }
      const words = marked.text ? textActions(slideId, marked, box) : []
      return insert.add([
        ...words,
        ...(await pictureActions(slideId, marked.pictures, { isAlone: marked.text === '' })),
        ...clearingFrom(slideId, belowTitle()),
      ])
    }
    if (marked?.marks.length || marked?.listItems || marked?.alignments || marked?.equations)
      return pasteText(slideId, marked)
    const plain = found.plainText.replaceAll(/\r\n?/g, '\n').replace(/\n$/, '')
    return plain.trim() !== '' && pasteText(slideId, { text: plain, marks: [] })
  }

  /** A picture by itself, for programs that take nothing else. */
  async function selectedPicture(): Promise<Blob | undefined> {
    const [only, another] = selection.elements.value
    if (only?.type !== 'image' || another) return undefined
    const { relId, sourcePath, src } = only
    const { value: parts } = deck.parts
    const loaded = relId !== undefined && sourcePath !== undefined && (await parts?.load(sourcePath, relId))
    const url = (loaded && loaded.url) || (src && (parts?.source.assetUrl?.(src) ?? src))
    if (!url) return undefined
    try {
      const blob = await (await fetch(url)).blob()
      const source = toDataUrl(new Uint8Array(await blob.arrayBuffer()), blob.type)
      const seen = seenPicture({ ...only, src: source })
      if (seen !== source) return await (await fetch((await drawnPicture(seen, only)).src)).blob()
      const picture = await createImageBitmap(blob)
      const canvas = new OffscreenCanvas(picture.width, picture.height)
      canvas.getContext('2d')!.drawImage(picture, 0, 0)
      return await canvas.convertToBlob({ type: 'image/png' })
    } catch {
      // The other forms of the copy still say what it shows.
      return undefined
    }
  }

  const chosenPlace = () => JSON.stringify([selection.slideIds.value, selection.record.value])

  async function withPicture(taken: ClipboardContent): Promise<ClipboardContent | undefined> {
    const png = await selectedPicture()
    return png && { ...taken, binaryFormats: [{ mime: 'image/png', data: png }] }
  }

  /** The event of a copy takes texts only. */
  async function addPicture(taken: ClipboardContent) {
    const { token } = copied!
    const full = await withPicture(taken)
    if (full && copied?.token === token) await offerToSystem(full)
  }

  function takeOut(subject: CopySubject): void {
    if (subject === 'text') return text.insert('')
    if (subject === 'elements') return void arrange.takeOut()
    slides.remove()
    if (copied) copied = { ...copied, isCut: true }
  }

  return {
    content,
    takeOut,
    isPastedSelected() {
      const { value: table } = selection.table
      const { value: cells } = selection.cells
      const [element] = table && cells ? [selectedCells(table, cells)] : selection.elements.value
      return (element?.type === 'text' || cells !== undefined) && lettersIn(textOf(element!)) === pastedText
    },
    take(found) {
      text.end()
      return paste(found)
    },
    copyTo(data, subject) {
      const taken = content(subject)
      if (!taken || !writeClipboardContentToTransfer(data, taken)) return false
      if (subject === 'elements') {
        void addPicture(taken)
        void offerPictures(taken)
      }
      return true
    },
    async pasteFrom(data) {
      notify()
      const given = readDataTransfer(data, formats)
      const look = asked
      asked = undefined
      return withHandsHeld(async () => {
        const found = await withLostFormats(given, formats)
        if (hasPasteableContent(found)) return paste(found, look)
        notify('clipboardEmpty')
        return false
      })
    },
    async run(command, subject = 'elements', look = 'destination') {
      notify()
      if (command === 'paste') {
        const found = await readSystemClipboard(formats)
        deck.message.value = ''
        if (hasPasteableContent(found) && (await withHandsHeld(() => paste(found, look)))) return
        const { readStatus } = found
        // What was refused has said why.
        if (deck.message.value) return
        if (readStatus !== 'success') asked = look
        if (readStatus === 'success') notify('clipboardEmpty')
        else
          notify(
            readStatus === 'denied'
              ? 'clipboardDenied'
              : readStatus === 'failed'
                ? 'clipboardFailed'
                : 'clipboardUnavailable',
          )
        return
      }
      if (text.place.value && subject === 'elements') {
        const selected = content('text')
        if (!selected) return
        if (!(await writeSystemClipboard(selected, command === 'cut'))) notify('clipboardKept')
        if (command === 'cut') takeOut('text')
        return
      }
      const taken = content(subject)
      if (!taken) return
      const place = chosenPlace()
      const full = (subject === 'elements' && (await withHandsHeld(() => withPicture(taken)))) || taken
      if (await writeSystemClipboard(full, command === 'cut')) void offerPictures(full)
      else notify('clipboardKept')
      // Somebody may have chosen something else meanwhile.
      if (command === 'copy' || place !== chosenPlace()) return
      takeOut(subject)
    },
  }
}

type Refusal = Pick<PptxUnsupportedMediaError, 'code' | 'details'>

/** Told with the copy, because only its presentation knows what it lacks elsewhere. */
const refusalOf = (problem: PptxUnsupportedMediaError | undefined) =>
  problem && { refusal: { code: problem.code, details: problem.details } satisfies Refusal }

interface Payload extends Partial<Omit<ForeignSlides, 'slides'>> {
  readonly refusal?: Refusal
  readonly pictured?: readonly string[]
  readonly token?: string
  readonly elements?: readonly PptxElement[]
  readonly slides?: readonly PptxSlide[]
}

function parse(text: string | undefined): Payload | undefined {
  if (!text) return undefined
  try {
    const parsed = JSON.parse(text) as Payload
    const { elements, slides } = parsed
    return Array.isArray(elements) || (Array.isArray(slides) && parsed.slideSize) ? parsed : undefined
  } catch {
    // Another program's format under the same name.
    return undefined
  }
}
