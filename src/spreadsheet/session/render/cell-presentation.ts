/*
 * Turns the cells of a worksheet into views with class names and CSS texts, one row at a time. The
 * constructor prepares what holds for the whole frame; `row` then gathers the records a row
 * depends on and returns the stored view if they are the same objects. Otherwise `present` drafts
 * each cell by itself, lets `computeOverflowSpans` decide over the whole row which texts run into
 * neighbours, and only then has `view` write the CSS. Ask `accepts` before using an instance for
 * another state. Merged styles and font CSS are stored at module level, shared between instances.
 */
import { formatSpreadsheetValue, type FormattedValue } from '@/text/numbers'
import { beginsRightToLeft, type ScriptTag } from '@/text/scripts'
import {
  cellAt,
  type TextRun,
  type CellBorder,
  type CellFont,
  type CellRange,
  type CellRecord,
  type CellStyle,
  columnIndexToName,
  type ConditionalVisual,
  DEFAULT_ROW_PIXELS,
  isSpreadsheetErrorValue,
  mergeCellStyle,
  parseRangeAddress,
  plainCellValue,
  type TableLook,
  textColorOn,
  type WorkbookState,
  type WorksheetState,
} from '../model'
import { type AxisLayout, sizeOf, startOf } from './axis-layout'
import { type BackgroundLayer, cssColor, diagonalLayers, type Edge, edgeLayers, fillLayer } from './background-layers'
import { DEFAULT_FONT_SIZE, fontStack, measuringFont, scriptOf, wholeFont } from './cell-font'
import { conditionIconStyle } from './condition-icons'
import { ideographLanguage } from './ideograph-language'
import { paintSparkline, type Sparkline } from './sparklines'
import { placePivotTables } from './pivot-style'
import { type PlacedTable, placeTables } from './table-style'
import {
  breaksLines,
  computeOverflowSpans,
  fitCellText,
  INDENT,
  isRotated,
  isWrapping,
  type SpanInput,
  TEXT_INSET,
  type TextAlignment,
  type TextSpan,
  withoutBreaks,
} from './text-layout'
import { measureCellText } from './text-measure'

/** A cell as the grid draws it. Styles are CSS texts; what is drawn below the text is all in `box`. */
export interface CellView {
  /**
   * Rows and columns count from zero, the number in the address from one.
   */
  readonly row: number
  readonly column: number
  readonly address: string
  readonly text: string
  /** As drawn: what the cell's table and conditions add is in it. */
  readonly font?: CellFont
  readonly className: string
  /**
   * Holds position, size, background layers, font, alignment and padding of the cell's element.
   */
  readonly box: string
  /** Style of an element of its own around the text, where it needs one. */
  readonly value?: string
  /**
   * Left out when the cell shows hashes in place of its text, as the parts would bring the full
   * text back.
   */
  readonly runs?: readonly { readonly text: string; readonly style: string }[]
  /** A character that fills the room between two texts. */
  readonly fill?: NonNullable<FormattedValue['fill']>
  readonly icon?: { readonly symbol: string; readonly style: string }
  readonly title?: string
  /**
   * Both spans are set only on the first cell of a merged area; the cells it covers have no view.
   */
  readonly rowSpan?: number
  readonly columnSpan?: number
}

export interface RowView {
  readonly row: number
  readonly top: number
  readonly height: number
  /**
   * Covered, hidden and empty cells are left out, so a position in this list is not a column
   * number.
   */
  readonly cells: readonly CellView[]
  /** Merged cells reach into the rows below. */
  readonly hasTallCells: boolean
}

/** What the look of cells depends on beside their records. */
export interface PresentationFrame {
  readonly workbook: WorkbookState
  readonly sheet: WorksheetState
  readonly rows: AxisLayout
  readonly columns: AxisLayout
  /** The columns to draw, ascending. */
  readonly visibleColumns: readonly number[]
  readonly showFormulas: boolean
  /** Whether corners point out notes, comments and numbers that are texts. */
  readonly hasMarks?: boolean
  /**
   * Keyed by cell address, like the argument of `conditionalVisual`, which is asked only about
   * cells inside a conditional area.
   */
  readonly sparklines: ReadonlyMap<string, Sparkline>
  readonly conditionalVisual: (address: string) => ConditionalVisual
}

/** Columns left of the window whose texts may run into it. */
const MOST_LEADING = 24

/** Everything that a cell's look is made of, before its neighbours are known. */
interface DraftCell {
  readonly column: number
  readonly record: CellRecord | undefined
  readonly style: CellStyle | undefined
  readonly visual: ConditionalVisual
  readonly look: TableLook | undefined
  readonly merge: CellRange | undefined
  readonly sparkline: Sparkline | undefined
  readonly formatted: FormattedValue
  /**
   * The text after fitting, which can differ from `formatted.text`.
   */
  readonly text: string
  /**
   * A factor on the style's font size; absent when the text keeps its size.
   */
  readonly fontScale?: number
  readonly spacing?: number
  readonly isHashed?: boolean
  readonly isNumber: boolean
  readonly horizontal: TextAlignment
}

/**
 * The records around a cell whose borders fall on its own edges.
 */
interface Neighbours {
  readonly left: CellRecord | undefined
  readonly above: CellRecord | undefined
  /** For a merged area, what `mergeEdges` gives. */
  readonly edges: readonly (CellRecord | undefined)[]
}

interface KnownRow {
  /**
   * Together with `above` this is the key of the stored view. Records are compared by identity, so
   * an edit must replace a record; a change inside the old object would go unnoticed.
   */
  readonly records: readonly (CellRecord | undefined)[]
  readonly above: readonly (CellRecord | undefined)[]
  readonly view: RowView
}

const NO_VISUAL: ConditionalVisual = {}
/**
 * Begins one pixel inside and is two pixels smaller than the box, so a frame of one pixel stays
 * open on each side.
 */
const INSIDE = 'linear-gradient(var(--qrn-kit-xlsx-cell-bg) 0 0) 1px 1px/calc(100% - 2px) calc(100% - 2px) no-repeat'
const NOTHING: FormattedValue = { text: '' }

/**
 * Makes the views of rows. A row whose cells are the same as before has the same view, so that an edit redraws what it
 * changed and scrolling makes only the rows that come.
 */
export class CellPresentation {
  private readonly known = new Map<number, KnownRow>()
  private readonly merges: readonly CellRange[]
  /** By the row in which they begin. */
  private readonly mergesFrom = new Map<number, CellRange[]>()
  private readonly tables: readonly PlacedTable[]
  /** That of cells without a format. */
  private readonly plainColor: string | undefined
  private readonly ignored: readonly CellRange[]
  private readonly conditionalAreas: readonly CellRange[]
  private readonly names: readonly string[]

  constructor(private readonly frame: PresentationFrame) {
    const { sheet, workbook, rows, columns } = frame
    this.merges = sheet.merges.map(parseRangeAddress)
    for (const merge of this.merges) {
      const { row } = merge.start
      // The order inside a group matters: `row` appends four records for each merge in this order,
      // and `present` finds them again by the merge's index.
      this.mergesFrom.set(row, [...(this.mergesFrom.get(row) ?? []), merge])
    }
    // `draft` takes the first table that contains a cell, so the sheet's tables go before pivot
    // tables where both cover it.
    this.tables = [...placeTables(sheet.tables, workbook.theme, rows), ...placePivotTables(sheet, workbook.theme)]
    this.plainColor = workbook.cellStyles.find(({ builtinId }) => builtinId === 0)?.style.font?.color
    // Years and other groups stand as texts in pivot tables.
    const pivots = sheet.pivotTables.flatMap(({ outputRange }) => outputRange ?? [])
    this.ignored = [...(sheet.ignoredNumberAsText ?? []), ...pivots].map(parseRangeAddress)
    this.conditionalAreas = sheet.conditionalFormatting.flatMap(({ ranges }) => ranges.map(parseRangeAddress))
    this.names = Array.from({ length: columns.count }, (_, index) => columnIndexToName(index))
  }

  /** Whether the views hold for another state of the same sheet: only its cells may differ. */
  accepts(next: PresentationFrame): boolean {
    const { frame } = this
    // Everything but the sheet, the workbook and the conditional visuals must be the identical
    // object or value. A new array of visible columns is refused even if it lists the same
    // numbers.
    const isSame = (Object.keys(next) as (keyof PresentationFrame)[]).every(
      (name) => name === 'sheet' || name === 'workbook' || name === 'conditionalVisual' || frame[name] === next[name],
    )
    // Parts of the sheet that the constructor or the views draw on beside the cells. They too are
    // compared by identity.
    const fields = [
      'id',
      'merges',
      'tables',
      'pivotTables',
      'conditionalFormatting',
      'ignoredNumberAsText',
      'rowStyles',
      'columnStyles',
      'threadedComments',
    ] as const
    return (
      isSame &&
      fields.every((field) => frame.sheet[field] === next.sheet[field]) &&
      frame.workbook.theme === next.workbook.theme &&
      frame.workbook.locale === next.workbook.locale &&
      frame.workbook.definedNames === next.workbook.definedNames &&
      ideographLanguage(frame.workbook) === ideographLanguage(next.workbook)
    )
  }

  /** The view of a row; `cells` are those of the sheet now. */
  row(row: number, { cells }: WorksheetState): RowView {
    const columns = this.columnsOf(row, cells)
    const records = columns.map((column) => cellAt(cells, row, column))
    // The row above belongs to the key because its lower borders are drawn again on the upper edge
    // of this row.
    const around = columns.map((column) => (row > 0 ? cellAt(cells, row - 1, column) : undefined))
    const merges = this.mergesFrom.get(row) ?? []
    // The far edges of a merged area can lie outside the drawn columns, so their records are
    // appended: four for each merge, after one record for each column. With 10 columns, those of
    // the second merge begin at index 14.
    const above = merges.length ? [...around, ...merges.flatMap((merge) => mergeEdges(cells, merge))] : around
    const known = this.known.get(row)
    // A conditional look can change while the records of the row stay the same, so such a row is
    // made anew on each call.
    const isConditional = this.conditionalAreas.some(({ start, end }) => row >= start.row && row <= end.row)
    // Comparing records is enough to notice other columns: the visible ones are fixed for the
    // frame and the leading ones run up to them without a gap, so equal length means equal
    // columns.
    if (known && !isConditional && isSameList(known.records, records) && isSameList(known.above, above)) {
      return known.view
    }
    const view = this.present(row, columns, records, above)
    // The whole store is dropped once it has passed 400 rows; a row that is asked for again is
    // simply made again.
    if (this.known.size > 400) this.known.clear()
    this.known.set(row, { records, above, view })
    return view
  }

  /** The columns to draw, and before them those up to the nearest text on the left, which may run into the window. */
  private columnsOf(row: number, cells: WorksheetState['cells']): readonly number[] {
    const { visibleColumns, sheet } = this.frame
    // The place where the frozen columns end and the scrolled ones begin. Without scrolled columns
    // it is -1 and `first` is undefined.
    const gap = visibleColumns.findIndex((column, index) => column >= sheet.frozenColumns && index >= 0)
    const first = visibleColumns[gap]
    if (first === undefined || first <= sheet.frozenColumns) return visibleColumns
    // With 2 frozen columns and a window from column 30 the search ends at column 6; with a window
    // from column 10 it ends at column 2, where the frozen ones stop.
    const least = Math.max(sheet.frozenColumns, first - MOST_LEADING)
    for (let column = first - 1; column >= least; column--) {
      if (!isOccupied(cellAt(cells, row, column))) continue
      // The columns between the text and the window come along, so that the overflow is worked out
      // over an unbroken stretch. A text in column 27 before a window from 30 adds 27, 28 and 29,
      // placed after the frozen columns to keep the list ascending.
      const leading = Array.from({ length: first - column }, (_, index) => column + index)
      return [...visibleColumns.slice(0, gap), ...leading, ...visibleColumns.slice(gap)]
    }
    return visibleColumns
  }

  private present(
    row: number,
    columns: readonly number[],
    records: readonly (CellRecord | undefined)[],
    above: readonly (CellRecord | undefined)[],
  ): RowView {
    const { rows, columns: layout, sheet } = this.frame
    // Merges from rows further up count as well, since they cover cells of this row.
    const merges = this.merges.filter(({ start, end }) => row >= start.row && row <= end.row)
    const tables = this.tables.filter(({ range }) => row >= range.start.row && row <= range.end.row)
    const isPlainRow = !merges.length && !tables.length && !this.hasLooksBesideCells(row)
    /** Most cells of a window that is zoomed out are empty, and nothing reaches into them. */
    const isBlank = (column: number, index: number) =>
      isPlainRow &&
      !records[index] &&
      !sheet.columnStyles?.[column] &&
      !records[index - 1]?.style?.borders &&
      !above[index]?.style?.borders
    // Keeps the index of `columns`, with holes for hidden, covered and blank cells, so that the
    // same index still finds the matching entries of `records` and `above` below.
    const drafts: (DraftCell | undefined)[] = []
    const spanInputs: SpanInput[] = []
    columns.forEach((column, index) => {
      const width = sizeOf(layout, column)
      const merge = merges.find(({ start, end }) => column >= start.column && column <= end.column)
      const isCovered = !!merge && (merge.start.row !== row || merge.start.column !== column)
      // A merged area that begins in a hidden column still has to be drawn, as its other columns
      // can give it width.
      if (width === 0 && !merge) return
      const input = { column, width, text: '', font: '', horizontal: 'left' as const }
      const flags = { isOverflowing: false, isOccupied: false, isCenteredAcross: false }
      if (isCovered) {
        // A covered cell has no draft but is still reported, so that the overflow is worked out
        // with the merged area in it.
        spanInputs.push({ ...input, ...flags, isCovered: column !== merge.start.column || merge.start.row !== row })
        return
      }
      if (isBlank(column, index)) {
        // A blank cell skips the costly draft, yet has to be listed as a free place into which a
        // neighbour's text may run.
        spanInputs.push({ ...input, ...flags, isCovered: false })
        return
      }
      const { draft, font, isOverflowing, needed } = this.draft(row, column, records[index], merge, tables)
      drafts[index] = draft
      spanInputs.push({
        ...input,
        text: draft.text,
        font,
        ...(needed === undefined ? {} : { needed }),
        indent: (draft.style?.indent ?? 0) * INDENT,
        horizontal: draft.horizontal,
        isOverflowing,
        isOccupied: draft.text !== '' || draft.record?.formula !== undefined,
        isCovered: false,
        isCenteredAcross: draft.style?.horizontalAlignment === 'centerContinuous',
      })
    })
    // Drawn columns needn't be next to each other, as between the frozen and the scrolled ones.
    // For columns 1 and 5 this looks at 2 to 4: they form no barrier only if each is hidden and
    // empty, as a text can't run across columns that aren't drawn.
    const { spans } = computeOverflowSpans(spanInputs, (from, to) => {
      for (let column = from + 1; column < to; column++) {
        if (sizeOf(layout, column) > 0 || isOccupied(cellAt(this.frame.sheet.cells, row, column))) return false
      }
      return true
    })
    // Needed for the whole row before the first view is made, because a text running over must
    // know about fills on both sides of it.
    const filled = new Set(
      drafts.flatMap((draft) => (draft && (draft.style?.fill || draft.look?.fill) ? [draft.column] : [])),
    )
    const cells = drafts.flatMap((draft, index) => {
      if (!draft) return []
      // Only the first cell of a merged area has a draft, so its merge is found among those that
      // begin in this row. Index 0 is valid, hence the test against undefined below.
      const merge = draft.merge && this.mergesFrom.get(row)!.indexOf(draft.merge)
      const view = this.view(row, draft, spans.get(draft.column), filled, {
        left: records[index - 1],
        above: above[index],
        edges: merge === undefined ? [] : above.slice(columns.length + 4 * merge),
      })
      return view ? [view] : []
    })
    const hasTallCells = !!this.mergesFrom.get(row)?.some(({ end }) => end.row > row)
    return { row, top: startOf(rows, row), height: sizeOf(rows, row), cells, hasTallCells }
  }

  /** Whether cells of the row may show something though they are empty. */
  private hasLooksBesideCells(row: number): boolean {
    const { sheet, sparklines } = this.frame
    // One sparkline or threaded comment anywhere in the sheet makes every row count. That costs
    // only time: the empty cells are then drafted, and `view` drops those that show nothing.
    return (
      sparklines.size > 0 ||
      sheet.threadedComments.length > 0 ||
      sheet.rowStyles?.[row] !== undefined ||
      this.conditionalAreas.some(({ start, end }) => row >= start.row && row <= end.row)
    )
  }

  private draft(
    row: number,
    column: number,
    record: CellRecord | undefined,
    merge: CellRange | undefined,
    tables: readonly PlacedTable[],
  ) {
    const { sheet, workbook, sparklines, showFormulas, columns, conditionalVisual } = this.frame
    const address = this.names[column]! + (row + 1)
    const isConditional = this.conditionalAreas.some((area) => isIn(area, row, column))
    const visual = isConditional ? conditionalVisual(address) : NO_VISUAL
    // A record decides about its style even if it has none; the row's style, and after it the
    // column's, serve only places without a record.
    const own = record ? record.style : (sheet.rowStyles?.[row] ?? sheet.columnStyles?.[column])
    const style = visual.style ? mergedStyle(own, visual.style) : own
    const showsFormula = showFormulas && record?.formula !== undefined
    const value = showsFormula ? record.formula! : plainCellValue(record)
    const code = showsFormula ? undefined : style?.numberFormat
    const isNumber = typeof value === 'number'
    // Rich text stays as it is, since its parts are drawn one by one; a number format could make
    // the whole differ from them.
    const formatted: FormattedValue =
      value === null
        ? NOTHING
        : record?.richText?.length && !showsFormula
          ? { text: String(value) }
          : formatSpreadsheetValue(value, code, workbook.locale)
    const horizontal = alignmentOf(style, value)
    // A merged area over columns 2 to 4 is as wide as the start of column 5 less the start of
    // column 2, which counts hidden columns as nothing.
    const width = merge
      ? startOf(columns, merge.end.column + 1) - startOf(columns, merge.start.column)
      : sizeOf(columns, column)
    // Only a number in the general format may be written again with fewer characters to fit; a
    // format of its own fixes how it looks.
    const isGeneral = isNumber && (!code || code.trim().toLowerCase() === 'general')
    const table = tables.find(({ range }) => isIn(range, row, column))
    const look = table?.lookAt(row, column)
    const font = formatted.text
      ? measuringFont(
          drawnFont(style, look),
          fontStack(style?.font, workbook.theme, scriptOf(formatted.text, workbook)),
        )
      : ''
    const { fill } = formatted
    // One font can't measure a text whose parts differ, so the sum of the parts replaces the usual
    // measurement.
    const needed = record?.richText?.length && !showsFormula ? this.widthOf(record.richText, style) : undefined
    // With a fill character only the texts before and after it need room, as the character takes
    // whatever is left over.
    const fitted = fitCellText({
      ...(needed === undefined ? {} : { needed }),
      text: fill ? fill.before + fill.after : formatted.text,
      isNumber,
      font,
      width,
      horizontal,
      style,
      isMerged: !!merge,
      inCharacters: isGeneral
        ? (count) => formatSpreadsheetValue(value, undefined, workbook.locale, count).text
        : undefined,
    })
    const { isHashed, fontScale, spacing, isOverflowing = false } = fitted
    // Hashes win over everything: with a fill character the formatted text is kept, unless the
    // number turned out not to fit.
    const draft: DraftCell = {
      column,
      record,
      style,
      visual,
      look,
      merge,
      sparkline: sparklines.get(address),
      formatted,
      text: fill && !isHashed ? formatted.text : fitted.text,
      isNumber,
      horizontal,
      ...(fontScale === undefined ? {} : { fontScale }),
      ...(spacing === undefined ? {} : { spacing }),
      ...(isHashed ? { isHashed } : {}),
    }
    return { draft, font, isOverflowing, needed }
  }

  /** Pixels of a text whose parts have fonts of their own. */
  private widthOf(runs: readonly TextRun[], style: CellStyle | undefined): number {
    const { theme } = this.frame.workbook
    return runs.reduce((sum, { text, font: own }) => {
      const font = own ? wholeFont(own, style?.font) : style?.font
      // The factor 0.7 for raised and lowered text must match the one in `fontCss`, or widths are
      // measured for another size than is drawn. A size of 10 becomes 7 in both.
      const size = (font?.size ?? DEFAULT_FONT_SIZE) * (font?.verticalAlign ? 0.7 : 1)
      return sum + measureCellText(text, measuringFont({ ...font, size }, fontStack(font, theme, scriptOf(text))))
    }, 0)
  }

  /** Nothing for a cell that shows no more than the empty grid does. */
  private view(
    row: number,
    draft: DraftCell,
    span: TextSpan | undefined,
    filled: ReadonlySet<number>,
    around: Neighbours,
  ): CellView | undefined {
    const { column, record, style, visual, look, merge, sparkline, text } = draft
    const address = this.names[column]! + (row + 1)
    const { rows, columns, workbook, sheet, hasMarks = true } = this.frame
    const width = merge ? startOf(columns, merge.end.column + 1) - startOf(columns, column) : sizeOf(columns, column)
    const height = merge ? startOf(rows, merge.end.row + 1) - startOf(rows, row) : sizeOf(rows, row)
    // A merged area whose rows or columns are all hidden has no size and is left out.
    if (width === 0 || height === 0) return undefined

    const hasComment = sheet.threadedComments.some((comment) => comment.address === address)
    // CSS paints the first layer on top, so the order is marks, borders, sparkline or diagonals,
    // data bar, fill. Moving the fill forward would hide the rest, and a bare colour is only valid
    // at the end.
    const layers: BackgroundLayer[] = []
    if (hasMarks && (record?.note !== undefined || hasComment)) {
      layers.push(
        `linear-gradient(225deg,${hasComment ? '#7346b5' : '#c2410c'} 50%,#0000 50%) 100% 1px/7px 7px no-repeat`,
      )
    }
    if (hasMarks && this.isNumberAsText(record, row, column)) {
      layers.push('linear-gradient(135deg,#1e8449 50%,#0000 50%) 1px 1px/6px 6px no-repeat')
    }
    const borders = style?.borders
    // A neighbour's border goes before the cell's own, and that before the table's. The neighbour
    // has drawn its line in full already, so only the shared pixel is repeated.
    const edge = (side: Edge, neighbour?: CellBorder): readonly BackgroundLayer[] =>
      neighbour?.style
        ? edgeLayers(side, neighbour, true)
        : edgeLayers(side, borders?.[side]?.style ? borders[side] : look?.[side])
    // In the order of `mergeEdges`: the cells at the right and at the bottom of the area, then
    // those beyond them. Without a merge the list is empty and all four are undefined.
    const [atRight, atBottom, beyond, below] = around.edges.map((cell) => cell?.style?.borders)
    // On the far edges of a merged area the border of the cell that lies there wins over that of
    // the neighbour beyond. Other cells fall through to their own right and lower borders.
    layers.push(
      ...edge('top', around.above?.style?.borders?.bottom),
      ...(atRight?.right?.style ? edgeLayers('right', atRight.right) : edge('right', beyond?.left)),
      ...(atBottom?.bottom?.style ? edgeLayers('bottom', atBottom.bottom) : edge('bottom', below?.top)),
      ...edge('left', around.left?.style?.borders?.right),
    )
    const picture = sparkline && paintSparkline(sparkline, width, height)
    // A sparkline takes the place of diagonal lines; the two are not drawn together.
    if (picture) layers.push(`${picture} 1px 1px no-repeat`)
    else if (borders?.diagonal) layers.push(...diagonalLayers(borders))
    if (visual.dataBar) {
      const bar = cssColor(visual.dataBar.color, '#63C384')
      // A percent of 0.5 gives a share of 50, so in a box of 105 pixels the bar is (105 - 5) * 0.5
      // = 50 pixels long.
      const share = Math.round(visual.dataBar.percent * 100)
      layers.push(`linear-gradient(${bar} 0 0) 3px 3px/calc((100% - 5px)*${share / 100}) calc(100% - 6px) no-repeat`)
    }
    const fill = fillLayer(style) ?? cssColor(look?.fill, '')
    if (fill) layers.push(fill)
    // Merged cells hide the grid lines inside, not those around them.
    else if (merge) layers.push(INSIDE)
    // Tested after the layers are complete, as an empty cell can still have a border, a mark or a
    // fill to show.
    if (!text && !layers.length && !visual.icon) return undefined

    const css = cssOf(style, workbook, look, scriptOf(text, workbook))
    // A colour from the number format wins over those of style and table.
    const color = draft.formatted.color ?? textColorOn(look, style?.font?.color, this.plainColor)
    const size = draft.fontScale && `font-size:${(style?.font?.size ?? DEFAULT_FONT_SIZE) * draft.fontScale}pt;`
    const wraps = breaksLines(style, text, draft.isNumber) && !isRotated(style)
    // The value is made invisible but keeps its element, so bar or icon stay and the layout
    // doesn't shift.
    const isHidden = visual.dataBar?.showValue === false || visual.icon?.showValue === false
    // The box starts one pixel early and is one pixel larger, so it overlaps the last pixel of its
    // neighbour, where the shared border lies. The order of the parts counts too: `css.text` holds
    // the `font` shorthand, which would reset a font size written before it.
    const box =
      `left:${startOf(columns, column) - 1}px;width:${width + 1}px;height:${height + 1}px;` +
      (layers.length ? `background:${layers.join()};` : '') +
      (merge ? 'z-index:1;' : '') +
      (text ? `${css.text}${wraps ? WRAPPING : ''}${alignmentCss(draft, width, height === DEFAULT_ROW_PIXELS)}` : '') +
      (color ? `color:${cssColor(color, 'inherit')};` : '') +
      (size ?? '') +
      (draft.spacing ? `letter-spacing:${draft.spacing.toFixed(3)}px;` : '') +
      (span ? 'overflow:visible;z-index:1;' : '')
    const valueStyle =
      (span ? this.spanStyle(draft, span, filled) : '') +
      (draft.formatted.fill ? FILLING : '') +
      css.value +
      (isHidden ? 'visibility:hidden;' : '')
    const hyperlink = record?.hyperlink
    const title = hyperlink?.tooltip
    const font = drawnFont(style, look)
    // The merge spans include both ends: an area from row 3 to row 5 gives 5 - 3 + 1 = 3.
    return {
      row,
      column,
      address,
      text,
      ...(font && text ? { font } : {}),
      className: classNames(record, text, hasComment),
      box,
      ...(valueStyle ? { value: valueStyle } : {}),
      ...(record?.richText?.length && !draft.isHashed
        ? {
            runs: record.richText.map((run) => ({
              text: isWrapping(style) ? run.text : withoutBreaks(run.text),
              style: runStyle(run.font && wholeFont(run.font, style?.font), workbook, run.text),
            })),
          }
        : {}),
      ...(draft.formatted.fill && !draft.isHashed ? { fill: draft.formatted.fill } : {}),
      ...(visual.icon?.symbol
        ? { icon: { symbol: visual.icon.symbol, style: conditionIconStyle(visual.icon.symbol) } }
        : {}),
      ...(title ? { title } : {}),
      ...(merge ? { rowSpan: merge.end.row - row + 1, columnSpan: merge.end.column - column + 1 } : {}),
    }
  }

  /** The text's own element reaches into the neighbours, and hides the grid lines on its way. */
  private spanStyle(draft: DraftCell, { left, right }: TextSpan, filled: ReadonlySet<number>): string {
    const { column } = draft
    const { columns, sheet } = this.frame
    // Where the widened element begins, but for the one pixel by which the box starts early. That
    // pixel makes the offsets in `hide` meet the last pixel of a column, which holds its grid
    // line.
    const origin = startOf(columns, column) - left
    const lines: string[] = []
    if (sheet.showGridLines) {
      const end = startOf(columns, column + 1) + right
      // The first loop walks left from the cell's own left line, the second right from its right
      // line; both stop at the ends of the text's room, whose outer lines stay visible.
      for (let line = column - 1; line >= 0 && startOf(columns, line + 1) > origin; line--) hide(line)
      for (let line = column; line < columns.count && startOf(columns, line + 1) < end; line++) hide(line)
    }
    function hide(line: number) {
      // The lines on both sides of a filled column are left alone.
      if (filled.has(line) || filled.has(line + 1)) return
      const x = startOf(columns, line + 1) - origin
      lines.push(`linear-gradient(var(--qrn-kit-xlsx-cell-bg) 0 0) ${x}px 0/1px 100% no-repeat`)
    }
    // Its middle stays above that of its cell, however much room there is on either side.
    const isAcross = draft.style?.horizontalAlignment === 'centerContinuous'
    // With 10 pixels of room on the left and 30 on the right, 20 pixels of padding after the text
    // make both sides equal, so the text is centred on its cell.
    const isUneven = draft.horizontal === 'center' && !isAcross && left !== right
    const [before, after] = isUneven ? [Math.max(0, left - right), Math.max(0, right - left)] : paddingOf(draft)
    const padding = `padding:0 ${after}px 0 ${before}px;`
    return (
      `position:absolute;display:flex;align-items:inherit;justify-content:${sideOf(draft)};` +
      `inset:1px ${-right}px 1px ${-left}px;${padding}overflow:hidden;text-decoration:inherit;` +
      (lines.length ? `background:${lines.join()};` : '')
    )
  }

  private isNumberAsText(record: CellRecord | undefined, row: number, column: number): boolean {
    // Takes an optional sign, one decimal point or comma and an exponent, as in "-1,5e3". A text
    // with two separators, such as "1,234.5", is not marked. Formulas, rich text and ignored areas
    // are exempt.
    return (
      typeof record?.value === 'string' &&
      record.formula === undefined &&
      // A formula beside it has filled the cell.
      record.formulaType === undefined &&
      !record.richText?.length &&
      /^\s*[+-]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(?:[eE][+-]?\d+)?\s*$/.test(record.value) &&
      !this.ignored.some((area) => isIn(area, row, column))
    )
  }
}

const drawnFont = (style: CellStyle | undefined, look: TableLook | undefined): CellFont | undefined =>
  look?.bold ? { ...style?.font, bold: true } : style?.font

/**
 * Compares the items by identity and not by content.
 */
const isSameList = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((item, index) => item === other[index])

/** The cells that draw the right and the lower edge of a merged area, and their neighbours beyond it. */
const mergeEdges = (cells: WorksheetState['cells'], { start, end }: CellRange) => [
  cellAt(cells, start.row, end.column),
  cellAt(cells, end.row, start.column),
  cellAt(cells, start.row, end.column + 1),
  cellAt(cells, end.row + 1, start.column),
]

const isIn = ({ start, end }: CellRange, row: number, column: number) =>
  row >= start.row && row <= end.row && column >= start.column && column <= end.column

/**
 * A formula counts even if its result is empty, and so do 0 and false. A cell that has only a
 * style does not, so texts may run over it.
 */
const isOccupied = (cell: CellRecord | undefined) =>
  !!cell && (cell.formula !== undefined || !!cell.richText?.length || (cell.value ?? '') !== '')

/** Conditional formats give the same few styles again and again. */
const mergedStyles = new WeakMap<CellStyle, WeakMap<object, CellStyle>>()
/**
 * Weak maps take only objects as keys, so this one stands for a cell without a style, here and in
 * `cssOf`.
 */
const NO_STYLE = {}

/**
 * Looks up the patch first, then the cell's own style, both by identity. The same pair gives the
 * same object each time, which lets `cssOf` find its CSS again; neither style may be changed in
 * place.
 */
function mergedStyle(own: CellStyle | undefined, patch: CellStyle): CellStyle {
  let byOwn = mergedStyles.get(patch)
  if (!byOwn) mergedStyles.set(patch, (byOwn = new WeakMap()))
  let merged = byOwn.get(own ?? NO_STYLE)
  if (!merged) byOwn.set(own ?? NO_STYLE, (merged = mergeCellStyle(own, patch)!))
  return merged
}

/**
 * An explicit alignment wins. Without one, or with `general`, the value decides: numbers go right,
 * booleans and errors to the centre, everything else left.
 */
export function alignmentOf(style: CellStyle | undefined, value: unknown): TextAlignment {
  const wanted = style?.horizontalAlignment
  if (wanted === 'centerContinuous') return 'center'
  if (wanted && wanted !== 'general') return wanted
  if (typeof value === 'number') return 'right'
  return typeof value === 'boolean' || isSpreadsheetErrorValue(value) ? 'center' : 'left'
}

const CROSS: Readonly<Record<string, string>> = { top: 'flex-start', center: 'center', bottom: 'flex-end' }

/** Unless somebody has set it, its first letter says how a text is read. */
const isRightToLeft = ({ style, text }: DraftCell): boolean =>
  style?.readingOrder ? style.readingOrder === 'rightToLeft' : beginsRightToLeft(text) === true

/** Text from right to left keeps to the same side of its cell. */
function sideOf(draft: DraftCell): string {
  if (draft.horizontal === 'center') return 'center'
  // The flex start is the right side once the direction is from right to left. Right-aligned
  // Hebrew therefore gets `flex-start`, and right-aligned English `flex-end`.
  return (draft.horizontal === 'right') === isRightToLeft(draft) ? 'flex-start' : 'flex-end'
}

/** Pixels before and after a text. */
function paddingOf({ style, horizontal, spacing }: DraftCell): readonly [number, number] {
  const isCentered = horizontal === 'center'
  // Text with narrowed or widened spacing gets a fixed small margin on the side away from its
  // indent, or on both when centred.
  const far = spacing === undefined ? TEXT_INSET : isCentered ? 2 : 1
  const indent = (isCentered ? far : TEXT_INSET) + (style?.indent ?? 0) * INDENT
  const [before, after] = horizontal === 'right' ? [far, indent] : [indent, horizontal === 'distributed' ? indent : far]
  // The extra pixel makes up for the box starting one pixel before its column.
  return [before + 1, after]
}

/** The rows of a new workbook are higher than their text, which looks better in the middle. */
function alignmentCss(draft: DraftCell, width: number, isPlainRow: boolean): string {
  const { style, horizontal } = draft
  const vertical = style?.verticalAlignment ?? (isPlainRow ? 'center' : 'bottom')
  const text = horizontal === 'fill' ? 'left' : horizontal === 'distributed' ? 'justify' : horizontal
  const [before, after] = paddingOf(draft)
  // A wider indent would make the cell grow; there is no room for the text then.
  const isBeyond = before + after > width + 1
  // For a width of 20, paddings of 30 and 3 exceed the box of 21 pixels. They become 21 and 0, or
  // 0 and 21 for right-aligned text, which adds up to exactly the box.
  const [left, right] = !isBeyond ? [before, after] : horizontal === 'right' ? [0, width + 1] : [width + 1, 0]
  return (
    `align-items:${CROSS[vertical] ?? 'center'};justify-content:${sideOf(draft)};text-align:${text};` +
    (isRightToLeft(draft) ? 'direction:rtl;' : '') +
    `padding:1px ${right}px 1px ${left}px;`
  )
}

interface StyleCss {
  /** For the cell. */
  readonly text: string
  /** For an element around the text. */
  readonly value: string
}

let cssTheme: unknown
/** By style, then by script. */
let knownCss = new WeakMap<object, Map<ScriptTag, StyleCss>>()

function cssOf(
  style: CellStyle | undefined,
  workbook: WorkbookState,
  look: TableLook | undefined,
  script: ScriptTag,
): StyleCss {
  // Font stacks depend on the theme, so another theme empties the whole store. Two workbooks with
  // different themes drawn in turn would empty it each time.
  if (cssTheme !== workbook.theme) {
    knownCss = new WeakMap()
    cssTheme = workbook.theme
  }
  // The weight follows the `font` shorthand and so overrides it. The call without a look uses the
  // stored CSS, so the table's bold never gets into the entry that plain cells share.
  if (look?.bold) {
    const { text, value } = cssOf(style, workbook, undefined, script)
    return { text: `${text}font-weight:700;`, value }
  }
  let scripts = knownCss.get(style ?? NO_STYLE)
  if (!scripts) knownCss.set(style ?? NO_STYLE, (scripts = new Map()))
  let css = scripts.get(script)
  if (!css) {
    css = {
      text: fontCss(style?.font, workbook, script),
      value: rotationCss(style) + baselineCss(style?.font) + accountingLine(style?.font),
    }
    scripts.set(script, css)
  }
  return css
}

/** What stands before and behind a repeated character keeps to the edges of the cell. */
const FILLING = 'display:flex;flex:1 1 0;min-width:0;'
const WRAPPING = 'white-space:pre-wrap;overflow-wrap:anywhere;'

function fontCss(font: CellFont | undefined, { theme }: WorkbookState, script: ScriptTag): string {
  const size = (font?.size ?? DEFAULT_FONT_SIZE) * (font?.verticalAlign ? 0.7 : 1)
  const { underline, strike } = font ?? {}
  // Accounting underlines are left out here, as `accountingLine` draws them as a border.
  const lines = [underline && !String(underline).endsWith('Accounting') && 'underline', strike && 'line-through']
  const decoration = lines.filter(Boolean).join(' ')
  return (
    `font:${font?.italic ? 'italic ' : ''}${font?.bold ? 700 : 400} ${size}pt/1.15 ${fontStack(font, theme, script).replaceAll('"', "'")};` +
    (decoration ? `text-decoration:${decoration}${underline === 'double' ? ' double' : ''};` : '') +
    (font?.outline ? '-webkit-text-stroke:0.5px currentColor;' : '') +
    (font?.shadow ? 'text-shadow:1px 1px 1px currentColor;' : '')
  )
}

/**
 * Moves the text of a whole cell without changing the layout; parts of a text use `vertical-align`
 * in `runStyle`.
 */
const baselineCss = (font: CellFont | undefined) =>
  font?.verticalAlign ? `transform:translateY(${font.verticalAlign === 'superscript' ? '-0.35em' : '0.25em'});` : ''

/**
 * A border follows the width of the element around the text and not that of its letters.
 */
function accountingLine(font: CellFont | undefined): string {
  if (font?.underline === 'singleAccounting') return 'border-bottom:1px solid currentColor;'
  return font?.underline === 'doubleAccounting' ? 'border-bottom:3px double currentColor;' : ''
}

function rotationCss(style: CellStyle | undefined): string {
  const rotation = style?.textRotation
  if (!rotation) return ''
  if (rotation === 255) return 'writing-mode:vertical-rl;text-orientation:upright;letter-spacing:0;margin:auto;'
  // Up to 90 the text turns counterclockwise, above that clockwise by what exceeds 90: 45 gives
  // -45deg and 135 gives 45deg. The value 255 was handled before as upright letters below each
  // other.
  const degrees = rotation <= 90 ? -rotation : rotation - 90
  return `flex:none;white-space:nowrap;overflow:visible;margin:auto;transform:rotate(${degrees}deg);`
}

function runStyle(whole: CellFont | undefined, workbook: WorkbookState, text: string): string {
  // A part without a font gets no style and inherits the look of its cell.
  if (!whole) return ''
  const { underline } = whole
  // Only whole cells have lines that span them.
  const font =
    underline === 'singleAccounting' || underline === 'doubleAccounting'
      ? { ...whole, underline: underline === 'doubleAccounting' ? ('double' as const) : true }
      : whole
  const raised = font.verticalAlign && `vertical-align:${font.verticalAlign === 'superscript' ? 'super' : 'sub'};`
  const color = font.color && `color:${cssColor(font.color, 'inherit')};`
  return fontCss(font, workbook, scriptOf(text, workbook)) + (raised ?? '') + (color ?? '')
}

function classNames(record: CellRecord | undefined, text: string, hasComment: boolean): string {
  let names = 'qrn-kit-xlsx-cell'
  // Judged by the text as shown, so a cell that displays its formula is not marked for an error in
  // its value.
  if (isSpreadsheetErrorValue(text)) names += ' is-error'
  if (record?.note !== undefined) names += ' has-note'
  if (hasComment) names += ' has-comment'
  if (record?.hyperlink) names += ' has-hyperlink'
  return names
}
