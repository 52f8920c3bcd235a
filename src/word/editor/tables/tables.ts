/*
 * Finds the table and cells that the selection stands in and turns actions of the ribbon into
 * commands on them. Selected table, cell grid, selected cells and their bounds are computed one
 * from the other, so each action reads them fresh and works on the state of that moment. Most
 * actions build a list of commands and pass it to one of two senders: one applies it directly, the
 * other may ask people first. The border pen is shared state: it follows the borders in the
 * selection until another pen is chosen.
 */
import { computed, shallowRef, watch, type ComputedRef, type ShallowRef } from 'vue'
import { isEqual } from '@/schema'
import type { RibbonGalleryItem } from '@/ui/ribbon'
import type { TableBorderId } from '@/ui/tools'
import {
  columnDeletion,
  type DocxCommand,
  findTable,
  locateBlock,
  placeOfBlocks,
  type TableBlock,
  tableCellGrid,
  type TableGridEntry,
  type WordDocument,
  type WordTableStyle,
} from '@/word/model'
import { resolveTableGeometry, textColumnWidth } from '@/word/layout'
import type { DocxEditorController } from '../editor-context'
import { tableSelection } from '../selection/selection'
import { shownStyleName } from '../styles/style-names'
import { areBordersDrawn, type BorderPen, borderedCells } from './table-borders'

export type StyleOption = 'headerRow' | 'totalRow' | 'firstColumn' | 'lastColumn' | 'bandedRows' | 'bandedColumns'

export interface CellSize {
  readonly columnWidth: number
  readonly rowHeight: number
  readonly cellMargins: number
}

/** The table that the selection stands in, and what can be done with it. */
export interface DocxTables {
  readonly selectedTable: ComputedRef<TableBlock | undefined>
  /** The selected cells; the one with the caret when none is. */
  readonly selectedCells: ComputedRef<readonly TableGridEntry[]>
  /**
   * True for two or more cells that together fill a rectangle of the grid.
   */
  readonly canMergeCells: ComputedRef<boolean>
  readonly canSplitCell: ComputedRef<boolean>
  readonly tableStyleItems: ComputedRef<readonly RibbonGalleryItem[]>
  /**
   * Callers may replace it; moving to cells with other borders replaces it again.
   */
  readonly borderPen: ShallowRef<BorderPen>
  insertTable(rows: number, columns: number): void
  deleteTable(): void
  insertRow(side: 'above' | 'below'): void
  insertColumn(side: 'left' | 'right'): void
  deleteRows(): void
  deleteColumns(): void
  mergeCells(): void
  /**
   * Asynchronous because a cell merged over rows and columns is split in two steps, the second
   * after the first is confirmed.
   */
  splitCell(): Promise<void>
  /** Direct borders and shading give way to the style. */
  applyTableStyle(styleId: string): void
  isStyleOptionOn(option: StyleOption): boolean
  toggleStyleOption(option: StyleOption): void
  toggleRepeatedHeader(): void
  areBordersDrawn(target: TableBorderId): boolean
  applyBorders(target: TableBorderId): void
  shadeCells(color: string | undefined): void
  alignCells(verticalAlign: 'top' | 'center' | 'bottom'): void
  setAutoFit(autoFit: 'content' | 'window' | 'fixed'): void
  /**
   * True for a direction in which the selected cells span more than one column or row.
   */
  readonly canDistribute: ComputedRef<{ readonly columns: boolean; readonly rows: boolean }>
  distributeColumns(): void
  distributeRows(): void
  /** Of the first selected cell, in points. */
  readonly cellSize: ComputedRef<CellSize>
  resizeCells(size: Partial<CellSize>): void
  selectTablePart(part: 'table' | 'row' | 'column' | 'cell'): void
}

/** Of a column, in points. */
const ROOM_FOR_WORDS = 28

/** Of a row that is as high as its text, in points. */
const USUAL_ROW_HEIGHT = 20

/**
 * Stands in for options that a table doesn't state, both when they are read and when one is
 * switched.
 */
const DEFAULT_OPTIONS: Readonly<Record<StyleOption, boolean>> = {
  headerRow: true,
  totalRow: false,
  firstColumn: false,
  lastColumn: false,
  bandedRows: true,
  bandedColumns: false,
}

/** The innermost table around a block. */
export function tableAround(document: WordDocument, blockId: string): TableBlock | undefined {
  const search = (tables: readonly TableBlock[]): TableBlock | undefined => {
    for (const table of tables) {
      // The table's own id is passed over: a block is looked for within a table, and a table is
      // not around itself.
      if (!locateBlock([table], blockId) || table.id === blockId) continue
      const inner = table.rows.flatMap((row) =>
        row.cells.flatMap((cell) => cell.blocks.filter((block): block is TableBlock => block.type === 'table')),
      )
      // Nested tables are searched first, and this one is the answer only if none of them holds
      // the block.
      return search(inner) ?? table
    }
    return undefined
  }
  return search(document.blocks.filter((block): block is TableBlock => block.type === 'table'))
}

const hasBlock = ({ cell }: TableGridEntry, blockId: string) => locateBlock(cell.blocks, blockId) !== undefined

/**
 * Numbers and bare digits are pixels, at 0.75 points each; "2.54cm" gives 72. Values such as
 * "auto" or "50%" give undefined, and callers then use a default.
 */
const pointsOf = (width: string | number | undefined): number | undefined => {
  if (typeof width === 'number') return width * 0.75
  const match = /^([\d.]+)(pt|px|in|cm|mm)?$/.exec(width ?? '')
  if (!match) return undefined
  const factor = { pt: 1, px: 0.75, in: 72, cm: 72 / 2.54, mm: 7.2 / 2.54 }[match[2] ?? 'px']!
  return Number(match[1]) * factor
}

/** The four colours in which a table style's sample is drawn. */
function previewOf({ id, name, cellCss = {}, regions = [] }: WordTableStyle): RibbonGalleryItem {
  // Takes the first region in the style's own order that has one of the types, so either kind of
  // band can supply the colour.
  const region = (...types: string[]) => regions.find(({ type }) => types.includes(type))
  const first = region('firstRow')
  const band = region('band1Horizontal', 'band1Vertical')
  // Uses the first value that is given. A hex colour is cut out of a longer one, such as "#156082"
  // from "1px solid #156082"; a value without one is passed on whole.
  const pick = (usual: string, ...values: (string | undefined)[]) => {
    const given = values.find(Boolean)
    return (given && /#[0-9a-f]{3,8}/i.exec(given)?.[0]) ?? given ?? usual
  }
  return {
    id,
    label: name,
    previewKind: 'table',
    background: pick('#FFFFFF', cellCss['background-color']),
    accent: pick('#156082', first?.cellCss?.['background-color'], first?.textCss?.color, cellCss['border-bottom']),
    foreground: pick('#323130', first?.textCss?.color, cellCss.color),
    surface: pick('#F2F2F2', band?.cellCss?.['background-color']),
  }
}

export function useDocxTables(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'i18n'
    | 'applyChange'
    | 'applyChanges'
    | 'dispatchConfirmingUnmarked'
    | 'setEditorSelection'
    | 'activeSection'
  >,
): DocxTables {
  // For a table selection the anchor names the table itself, while a caret or marked text is
  // looked up from the inside out.
  const selectedTable = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection) return undefined
    return selection.kind === 'table'
      ? findTable(document, selection.anchor.blockId)
      : tableAround(document, selection.anchor.blockId)
  })
  const grid = computed(() => (selectedTable.value ? tableCellGrid(selectedTable.value) : []))
  const selectedCells = computed(() => {
    const { selection } = editor.snapshot.value
    const { value: table } = selectedTable
    if (!selection || !table) return []
    // For text, only the anchor counts: marked text that runs over several cells gives the one it
    // began in.
    if (selection.kind !== 'table') return grid.value.filter((entry) => hasBlock(entry, selection.anchor.blockId))
    const ids = new Set(selection.objectIds)
    // A table selection may name rows or cells. Row ids become indexes, and a cell merged over
    // rows belongs to the row it begins in.
    const rows = new Set(table.rows.flatMap((row, index) => (ids.has(row.id) ? [index] : [])))
    const picked = grid.value.filter(({ cell, rowIndex }) => ids.has(cell.id) || rows.has(rowIndex))
    // A table selection that names no part of it means all of the table, which is how
    // selectTablePart marks it.
    return picked.length ? picked : grid.value
  })
  // The rectangle around the selected cells in grid places, both ends included. Without cells, top
  // and left are Infinity and bottom and right -Infinity, so comparisons such as right > left are
  // false.
  const bounds = computed(() => {
    const cells = selectedCells.value
    return {
      top: Math.min(...cells.map(({ rowIndex }) => rowIndex)),
      bottom: Math.max(...cells.map(({ rowEndIndex }) => rowEndIndex)),
      left: Math.min(...cells.map(({ columnStart }) => columnStart)),
      right: Math.max(...cells.map(({ columnEnd }) => columnEnd)),
    }
  })
  // Copies with translated names, for display only; commands refer to a style by its id.
  const styles = computed(() => {
    const { locale } = editor.i18n.value
    const { tableStyles } = editor.snapshot.value.document
    return tableStyles.map((style) => ({ ...style, name: shownStyleName(style.name, locale) }))
  })

  const borderPen = shallowRef<BorderPen>({ style: 'single', widthPt: 0.5, color: '#000000' })
  /** The pen as it was before somebody chose another style, width or colour. */
  let penThere = borderPen.value
  /** The pen starts with the borders that are there. */
  const sample = computed(() => {
    // Borders of the selected cells come before those of the table, and lines that are "none" are
    // passed over.
    const cellBorders = selectedCells.value.flatMap(({ cell }) => Object.values(cell.borders ?? {}))
    return [...cellBorders, ...Object.values(selectedTable.value?.borders ?? {})].find(
      (border) => border && border.style !== 'none',
    )
  })
  watch(sample, (border) => {
    // Cells without any border leave the pen as it is, so a choice made before isn't lost.
    if (!border) return
    const color = (border.color ?? '').replace(/^#/, '')
    borderPen.value = {
      style: border.style,
      widthPt: border.widthPt ?? 0.5,
      color: /^[0-9a-f]{6}$/i.test(color) ? `#${color}` : borderPen.value.color,
    }
    // Remembered so that applyBorders can tell whether the pen has been changed since.
    penThere = borderPen.value
  })

  /** The same for changes that can't always be marked: people are asked while changes are tracked. */
  function writeAsking(make: (table: TableBlock) => readonly DocxCommand[]) {
    const commands = selectedTable.value ? make(selectedTable.value) : []
    // The answer isn't awaited. An action that has more to do afterwards, such as splitCell,
    // dispatches for itself.
    if (commands.length) void editor.dispatchConfirmingUnmarked(commands)
  }
  /** Sends what is made of the selected table, if there is one. */
  function write(make: (table: TableBlock) => readonly DocxCommand[], keepsSelection = false) {
    const { value: table } = selectedTable
    const { selection } = editor.snapshot.value
    const commands = table ? make(table) : []
    if (!commands.length) return
    // The selection as it was is set again by the last command of the same batch, so that the same
    // cells stay selected for the next action.
    const kept = keepsSelection && selection ? [{ type: 'selection.set' as const, selection }] : []
    editor.applyChanges([...commands, ...kept])
  }
  const formatCells = (format: DocxCommand<'table.cell.format'>['format']) =>
    write(
      ({ id }) => [
        {
          type: 'table.cell.format',
          tableId: id,
          cellIds: selectedCells.value.map(({ cell }) => cell.id),
          format,
        },
      ],
      true,
    )
  /** Widths that were asked for go. The columns keep what their content takes now, which other programs build upon. */
  function fitToContent(table: TableBlock): DocxCommand[] {
    const { document } = editor.snapshot.value
    // Measured on a copy without any widths, because old ones would otherwise have a say in what
    // the content needs.
    const bare = {
      ...table,
      autoFit: 'content' as const,
      width: 'auto',
      columns: [],
      rows: table.rows.map((row) => ({ ...row, cells: row.cells.map((cell) => ({ ...cell, width: 'auto' })) })),
    }
    const { columnWidths } = resolveTableGeometry(bare, textColumnWidth(editor.activeSection.value), document.styles)
    // Pixels become points, rounded up to a twentieth so that no column gets too narrow: 100.3
    // pixels give 1504.5, then 1505, and so "75.25pt".
    const columns = columnWidths.map((pixels) => ({ width: `${Math.ceil(pixels * 15) / 20}pt` }))
    const cellIds = table.rows.flatMap(({ cells }) => cells.map(({ id }) => id))
    // The null widths take away those of the table and of each cell, while the measured columns
    // are stored.
    return [
      { type: 'table.format', tableId: table.id, format: { autoFit: 'content', width: null, columns } },
      { type: 'table.cell.format', tableId: table.id, cellIds, format: { width: null } },
    ]
  }
  // Whole numbers with both ends included: 2 to 4 gives 2, 3, 4, and an end one below the start
  // gives none.
  const span = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index)
  /** The column behind them gives way. One that would have no room for words keeps its width, and the table grows. */
  function resizeColumns(table: TableBlock, left: number, right: number, widthPt: number): DocxCommand[] {
    // A table may state fewer columns than its cells cover, so the selected ones are counted in.
    const count = Math.max(right + 1, table.columns?.length ?? 0)
    const widths = span(0, count - 1).map((index) => columnWidth(table, index))
    const next = right + 1
    // What the selected columns gain together. With three columns of 72, making the first 100
    // gains 28 and leaves the second 44. Making it 130 would leave 14, less than the room for
    // words, so the second stays at 72 and the table grows by 58.
    const growth = span(left, right).reduce((sum, index) => sum + widthPt - widths[index]!, 0)
    // Shrinking is always made up for by the column behind, if there is one; only growing can run
    // out of room.
    const isRoomBehind = next < count && (growth <= 0 || widths[next]! - growth >= ROOM_FOR_WORDS)
    if (isRoomBehind) widths[next]! -= growth
    // Columns behind the selection are sent with their widths as well, so those that had only the
    // default of 72 now state it.
    return span(left, count - 1).map((columnIndex) => {
      const width = columnIndex > right ? widths[columnIndex]! : widthPt
      return { type: 'table.column.resize', tableId: table.id, columnIndex, widthPt: width }
    })
  }
  // A width that is missing or not a length, such as a percentage, counts as 72 points.
  const columnWidth = (table: TableBlock, index: number) => pointsOf(table.columns?.[index]?.width) ?? 72
  const rowHeight = ({ rows }: TableBlock, index: number) => pointsOf(rows[index]?.height) ?? USUAL_ROW_HEIGHT
  const optionsOf = (table: TableBlock) => ({ ...DEFAULT_OPTIONS, ...table.styleOptions })
  const areDrawn = (target: TableBorderId) =>
    selectedTable.value !== undefined && areBordersDrawn(selectedTable.value, selectedCells.value, target)

  return {
    selectedTable,
    selectedCells,
    borderPen,
    canMergeCells: computed(() => {
      const cells = selectedCells.value
      // Checked before the bounds are used, which have no real numbers when no cell is selected.
      if (cells.length < 2) return false
      const { top, bottom, left, right } = bounds.value
      // Counts the grid places that the cells cover. Three cells of a two by two block cover 3 of
      // 4 and can't be merged; one over two columns with two below it covers all 4 and can.
      const area = cells.reduce(
        (sum, one) => sum + (one.rowEndIndex - one.rowIndex + 1) * (one.columnEnd - one.columnStart + 1),
        0,
      )
      return area === (bottom - top + 1) * (right - left + 1)
    }),
    canSplitCell: computed(() => selectedCells.value.length === 1),
    tableStyleItems: computed(() =>
      styles.value
        .filter(({ quickStyle }) => quickStyle !== false)
        .sort((a, b) => a.name.localeCompare(b.name))
        .map(previewOf),
    ),
    // Needs only a selection, not a table around it, so it is the one action here that doesn't go
    // through a sender.
    insertTable(rows, columns) {
      const { document, selection } = editor.snapshot.value
      if (selection) {
        editor.applyChange({
          type: 'table.insert',
          at: placeOfBlocks(document, selection.anchor),
          rows,
          columns,
          trailingParagraph: true,
        })
      }
    },
    deleteTable: () => write(({ id }) => [{ type: 'table.delete', tableId: id }]),
    insertRow: (side) =>
      write(({ id, rows }) => {
        // Goes by the rim of the selection: with rows 1 to 3 selected, "above" is before row 1 and
        // "below" after row 3.
        const row = rows[side === 'above' ? bounds.value.top : bounds.value.bottom]
        if (!row) return []
        return [
          {
            type: 'table.row.insert',
            tableId: id,
            ...(side === 'above' ? { beforeRowId: row.id } : { afterRowId: row.id }),
          },
        ]
      }),
    insertColumn: (side) =>
      write(({ id, style }) => {
        // Sides are as seen on the page, indexes in the order of the table. From right to left the
        // two are reversed: "left" then means behind the last selected column.
        const isBefore = (side === 'left') !== (style?.direction === 'rtl')
        const columnIndex = isBefore ? bounds.value.left : bounds.value.right + 1
        return [{ type: 'table.column.insert', tableId: id, columnIndex }]
      }),
    deleteRows: () =>
      write(({ id, rows }) => {
        // All rows that the selection reaches go, including those a merged cell only extends into.
        const rowIds = rows.slice(bounds.value.top, bounds.value.bottom + 1).map((row) => row.id)
        // A table can't be left without rows, so taking all of them deletes the table itself.
        return rowIds.length === rows.length
          ? [{ type: 'table.delete', tableId: id }]
          : [{ type: 'table.row.delete', tableId: id, rowIds }]
      }),
    deleteColumns: () =>
      writeAsking((table) => {
        const { top, left, right } = bounds.value
        const columnIndexes = Array.from({ length: right - left + 1 }, (_, index) => left + index)
        // The number of columns comes from the grid, since a merged cell can reach further than
        // the cells of one row would tell.
        const width = Math.max(...grid.value.map(({ columnEnd }) => columnEnd)) + 1
        return columnIndexes.length === width
          ? [{ type: 'table.delete', tableId: table.id }]
          : columnDeletion(table, top, columnIndexes)
      }),
    // Sends the ids as they are selected; whether they form a rectangle is for canMergeCells to
    // say beforehand.
    mergeCells: () =>
      writeAsking(({ id }) => [
        { type: 'table.cells.merge', tableId: id, cellIds: selectedCells.value.map(({ cell }) => cell.id) },
      ]),
    async splitCell() {
      const [only] = selectedCells.value
      const tableId = selectedTable.value?.id
      // Table and cell are held from before the first dispatch, as the selection may be another
      // once it has been answered.
      if (!only || tableId === undefined) return
      const covered = only.columnEnd - only.columnStart + 1
      const isHigh = only.rowEndIndex > only.rowIndex
      const split = (cellId: string, columns: number) =>
        ({ type: 'table.cell.split', tableId, cellId, columns }) as const
      // A cell over several rows is first split into its rows, in one column. Otherwise it falls
      // into the columns it covers, or into two if it covers just one.
      const first = split(only.cell.id, isHigh ? 1 : Math.max(2, covered))
      const isSplit = await editor.dispatchConfirmingUnmarked([first])
      // A cell of two by two goes on from here: its two rows are apart, and each is then split
      // into two columns. When turned down, or without merged columns, there is nothing more to
      // do.
      if (!isSplit || !isHigh || covered === 1) return
      // The merged rows are apart now; each still covers the merged columns.
      const rows = grid.value.filter(
        ({ rowIndex, columnStart }) =>
          columnStart === only.columnStart && rowIndex >= only.rowIndex && rowIndex <= only.rowEndIndex,
      )
      editor.applyChanges(
        rows.map(({ cell }) => split(cell.id, covered)),
        { continuesStep: true, untracked: true },
      )
    },
    // Emptied on the table and on all of its cells, since direct formatting left on a cell would
    // still hide the style. The options are written out in full, with defaults for those not
    // stated.
    applyTableStyle: (styleId) =>
      write(
        (table) => [
          {
            type: 'table.format',
            tableId: table.id,
            format: { styleId, styleOptions: optionsOf(table), borderPreset: null, borders: {}, shading: '' },
          },
          {
            type: 'table.cell.format',
            tableId: table.id,
            cellIds: table.rows.flatMap(({ cells }) => cells.map(({ id }) => id)),
            format: { borders: {}, shading: '' },
          },
        ],
        true,
      ),
    isStyleOptionOn: (option) => selectedTable.value !== undefined && optionsOf(selectedTable.value)[option],
    toggleStyleOption: (option) =>
      write((table) => {
        // The whole set is sent, not just the switched option, so defaults shown until now stay as
        // they were.
        const styleOptions = { ...optionsOf(table), [option]: !optionsOf(table)[option] }
        return [{ type: 'table.format', tableId: table.id, format: { styleOptions } }]
      }, true),
    // Read from the first row alone: a first row that isn't marked as header turns the repetition
    // on.
    toggleRepeatedHeader: () =>
      write(
        ({ id, rows }) => [
          { type: 'table.format', tableId: id, format: { repeatHeaderRow: rows[0]?.isHeader !== true } },
        ],
        true,
      ),
    areBordersDrawn: areDrawn,
    applyBorders: (target) =>
      write(({ id }) => {
        // Chosen once more, borders go, unless they are to be drawn with another pen.
        const isOff = target !== 'none' && areDrawn(target) && isEqual(borderPen.value, penThere)
        // Without a pen the lines are set to "none" instead of being removed, which also hides
        // those that the table itself draws.
        const pen = isOff ? undefined : borderPen.value
        const { value: chosen } = selectedCells
        // Found by identity, which works because the selected cells are entries of this same grid.
        const others = grid.value.filter((entry) => !chosen.includes(entry))
        // One command for each cell, as each gets a border set of its own.
        return borderedCells(chosen, others, target, pen).map(({ cellId, borders }) => ({
          type: 'table.cell.format',
          tableId: id,
          cellIds: [cellId],
          format: { borders },
        }))
      }, true),
    // Stored without "#"; no colour becomes the empty string.
    shadeCells: (color) => formatCells({ shading: color?.replace(/^#/, '') ?? '' }),
    alignCells: (verticalAlign) => formatCells({ verticalAlign }),
    setAutoFit: (autoFit) =>
      write((table) => {
        // Only fitting to the content measures anew. "window" sets the table to the full width,
        // and "fixed" changes the mode and leaves all widths.
        if (autoFit === 'content') return fitToContent(table)
        const format = autoFit === 'window' ? { autoFit, width: '100%' } : { autoFit }
        return [{ type: 'table.format', tableId: table.id, format }]
      }, true),
    distributeColumns: () =>
      write((table) => {
        const { left, right } = bounds.value
        // Columns of 60 and 120 both become 90. Their sum stays the same, so nothing is taken from
        // the column behind them.
        const total = span(left, right).reduce((sum, index) => sum + columnWidth(table, index), 0)
        return resizeColumns(table, left, right, total / (right - left + 1))
      }, true),
    canDistribute: computed(() => {
      const { top, bottom, left, right } = bounds.value
      return { columns: right > left, rows: bottom > top }
    }),
    distributeRows: () =>
      write((table) => {
        const indexes = span(bounds.value.top, bounds.value.bottom)
        // The average of the selected rows, where one without a height counts as 20: rows of 20
        // and 40 both become 30.
        const heightPt = indexes.reduce((sum, index) => sum + rowHeight(table, index), 0) / indexes.length
        return indexes.map((index) => ({
          type: 'table.row.resize',
          tableId: table.id,
          rowId: table.rows[index]!.id,
          heightPt,
        }))
      }, true),
    cellSize: computed(() => {
      const { value: table } = selectedTable
      // Usual sizes, so that the fields have numbers to show while no table is selected.
      if (!table || !selectedCells.value.length) return { columnWidth: 72, rowHeight: USUAL_ROW_HEIGHT, cellMargins: 5 }
      // The margins may be one number or one for each side; of the latter, the left one is shown.
      const { cellPaddingPt: padding = 5 } = table
      return {
        columnWidth: columnWidth(table, bounds.value.left),
        rowHeight: rowHeight(table, bounds.value.top),
        cellMargins: typeof padding === 'number' ? padding : (padding.left ?? 5),
      }
    }),
    resizeCells: ({ columnWidth: widthPt, rowHeight: heightPt, cellMargins }) =>
      write((table) => {
        const tableId = table.id
        const { top, bottom, left, right } = bounds.value
        // One size is changed in each call: margins come first, then the width, then the height.
        // Margins apply to the whole table, the others to the selected columns or rows.
        if (cellMargins !== undefined)
          return [{ type: 'table.format', tableId, format: { cellPaddingPt: cellMargins } }]
        if (widthPt !== undefined) return resizeColumns(table, left, right, widthPt)
        if (heightPt === undefined) return []
        return table.rows
          .slice(top, bottom + 1)
          .map(({ id: rowId }) => ({ type: 'table.row.resize', tableId, rowId, heightPt }))
      }, true),
    selectTablePart(part) {
      const { value: table } = selectedTable
      if (!table) return
      const { top, bottom, left, right } = bounds.value
      // No ids stand for the whole table. A column takes in merged cells that only reach into it,
      // while a row is named by its own id.
      const ids =
        part === 'table'
          ? []
          : part === 'row'
            ? table.rows.slice(top, bottom + 1).map(({ id }) => id)
            : part === 'cell'
              ? selectedCells.value.map(({ cell }) => cell.id)
              : grid.value
                  .filter(({ columnStart, columnEnd }) => columnStart <= right && columnEnd >= left)
                  .map(({ cell }) => cell.id)
      // The new selection feeds selectedCells, so the next action works on exactly the part chosen
      // here.
      editor.setEditorSelection(tableSelection(table.id, ids))
    },
  }
}
