import {
  type CellBorder,
  colorCss,
  conditionalRegionsForCell,
  contrastingTextColor,
  type CssDeclarations,
  isGridStyle,
  resolveTableStyle,
  rowGridWidth,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  type TableGridEntry,
  type TableRow,
  type WordTableStyle,
} from '@/word/model'
import { borderWidthPx, cellMarginPx, isVertical, type LayoutPiece, resolveTableBorders, sourceRow } from '../../layout'
import { cssText, type Declarations, drawnWidth, groundStyle, pt, px } from '../declarations'

/** A cell's place in its table, and how it looks. */
export interface CellLook {
  readonly column: number
  readonly css: string
  /** What the screen's whole pixels add to the cell's lines. */
  readonly surplusPx: number
  readonly ground?: string | undefined
}

/** The ground that all cells of a row share, if they take all of it. */
export function rowGround(row: TableRow, looks: ReadonlyMap<string, CellLook>): string | undefined {
  const { cells, gridBefore, gridAfter } = row
  if (gridBefore || gridAfter) return undefined
  const grounds = new Set(cells.map(({ id }) => looks.get(id)?.ground))
  return grounds.size === 1 ? [...grounds][0] : undefined
}

type Side = 'top' | 'right' | 'bottom' | 'left'
const SIDES: readonly Side[] = ['top', 'right', 'bottom', 'left']
const PRESET_LINE = '1px solid #a19f9d'

export function borderCss({ style, widthPt = 0.5, color }: CellBorder): string {
  if (style === 'none' || style === 'nil') return 'none'
  const line = /^(?:double|dashed|dotted)$/.test(style)
    ? style
    : /^(?:thin|thick.*Gap|triple)/.test(style)
      ? 'double'
      : 'solid'
  const width = line === 'double' ? borderWidthPx({ style: 'double', widthPt }) * 0.75 : widthPt
  return `${pt(Math.max(0.25, width))} ${line} ${colorCss(color) ?? 'currentColor'}`
}

/** Looks by cell. A piece of a table takes them from the places of its rows in the whole one. */
export function cellLooks(
  table: LayoutPiece<TableBlock>,
  tableStyles: readonly WordTableStyle[],
): Map<string, CellLook> {
  const columnCount = Math.max(1, table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  const { cells, columnBorders } = resolveTableBorders(table)
  return new Map(
    tableCellGrid(table).map((entry) => {
      const lines = cells.get(entry.cell.id)
      const { top = 0, bottom = 0 } = lines ?? {}
      const declarations = {
        ...tableCellStyle(table, tableStyles, entry, columnCount),
        ...besideLines(entry.cell, table, columnBorders?.get(entry.cell.id)),
      }
      const surplusPx = (drawnWidth(top) - top + drawnWidth(bottom) - bottom) / (columnBorders ? 2 : 1)
      const ground = declarations['background-color']?.toString()
      return [entry.cell.id, { column: entry.columnStart, css: cssText(declarations) ?? '', surplusPx, ground }]
    }),
  )
}

function tableCellStyle(
  table: LayoutPiece<TableBlock>,
  tableStyles: readonly WordTableStyle[],
  entry: TableGridEntry,
  columnCount: number,
): Declarations {
  const { cell, columnStart, columnEnd } = entry
  const style = resolveTableStyle(tableStyles, table.styleId)
  const source = sourceRow(table, entry)
  const position = { columnStart, columnEnd, columnCount }
  const regions = style ? conditionalRegionsForCell(tableStyles, source.table, source.rowIndex, position) : []
  const styled: CssDeclarations = Object.assign(
    {},
    withoutBorders(style?.cellCss),
    ...regions.flatMap(({ cellCss, textCss }) => [withoutBorders(cellCss), withoutSize(textCss)]),
  )
  const verticalAlign: string = cell.verticalAlign ?? styled['vertical-align'] ?? 'top'
  const ground = colorCss(cell.shading) ?? styled['background-color'] ?? colorCss(table.shading)
  return {
    color: contrastingTextColor(ground),
    ...groundStyle(ground),
    ...styled,
    ...cell.style,
    ...cellBorders(table, style, regions, entry, columnCount),
    ...cellPadding(cell, table),
    'background-color': ground,
    'vertical-align': verticalAlign === 'center' ? 'middle' : verticalAlign,
    // Cells give up their own widths: the columns have them.
    width: undefined,
  }
}

const withoutBorders = (css: CssDeclarations = {}): CssDeclarations =>
  Object.fromEntries(Object.entries(css).filter(([property]) => !property.startsWith('border')))

/** The size of a region's text reaches its paragraphs by their formats. */
const withoutSize = (css: CssDeclarations = {}): CssDeclarations =>
  Object.fromEntries(Object.entries(css).filter(([property]) => property !== 'font-size'))

const cellPadding = (cell: TableCell, table: TableBlock): Declarations =>
  Object.fromEntries(SIDES.map((side) => [`padding-${side}`, px(cellPaddingPx(cell, table, side))]))

/** Turned text keeps the distance from the lines above and below it that other text has from those at its sides. */
export const cellPaddingPx = (cell: TableCell, table: TableBlock, side: Side): number => {
  const own = cellMarginPx(cell, table, side)
  const isTurned = isVertical(cell) && (side === 'top' || side === 'bottom')
  return isTurned ? Math.max(own, cellMarginPx(cell, table, 'left')) : own
}

/** Lines at the sides take nothing of the text's room: they stand in the cell's margins. */
const besideLines = (
  cell: TableCell,
  table: TableBlock,
  lines: Readonly<Record<'left' | 'right', number>> | undefined,
): Declarations => {
  const padding = (side: 'left' | 'right') =>
    px(Math.max(0, cellMarginPx(cell, table, side) - drawnWidth(lines![side]) / 2))
  return lines ? { 'padding-left': padding('left'), 'padding-right': padding('right') } : {}
}

/**
 * A side's border is the cell's own, else the table's, else that of the style's regions, else the style's. Lines round
 * the table and lines between cells are told apart at each step.
 */
function cellBorders(
  table: TableBlock,
  style: WordTableStyle | undefined,
  regions: readonly {
    readonly type: string
    readonly tableCss?: CssDeclarations
    readonly cellCss?: CssDeclarations
  }[],
  { cell, rowIndex, rowEndIndex, columnStart, columnEnd }: TableGridEntry,
  columnCount: number,
): Declarations {
  if (table.borderPreset === 'none') return Object.fromEntries(SIDES.map((side) => [`border-${side}`, 'hidden']))
  const isOuter: Readonly<Record<Side, boolean>> = {
    top: rowIndex === 0,
    bottom: rowEndIndex >= table.rows.length - 1,
    left: columnStart === 0,
    right: columnEnd >= columnCount - 1,
  }
  const borders: Record<string, string | undefined> = {}
  for (const side of SIDES) {
    const name = `border-${side}`
    const inside = side === 'top' || side === 'bottom' ? 'insideH' : 'insideV'
    const own = cell.borders?.[side] ?? (isOuter[side] ? table.borders?.[side] : table.borders?.[inside])
    const region = regions.findLast(({ type, tableCss, cellCss }) =>
      regionBorder(type, side, tableCss, cellCss, isOuter),
    )
    const styled =
      (region && regionBorder(region.type, side, region.tableCss, region.cellCss, isOuter)) ??
      (isOuter[side] && !(style && isGridStyle(style)) ? style?.tableCss?.[name] : style?.cellCss?.[name])
    borders[name] = own
      ? borderCss(own)
      : (cell.style?.[name] ?? styled ?? presetLine(table.borderPreset, side, isOuter[side]))
  }
  return borders
}

/** Rows have their region's outer lines above and below, columns at their sides; the others are lines between cells. */
function regionBorder(
  type: string,
  side: Side,
  tableCss: CssDeclarations | undefined,
  cellCss: CssDeclarations | undefined,
  isOuter: Readonly<Record<Side, boolean>>,
): string | undefined {
  const name = `border-${side}`
  const isRow = /Row$|Horizontal$/.test(type)
  const isAcross = side === 'top' || side === 'bottom'
  const isEdge = type.endsWith('Cell') || isRow === isAcross || isOuter[side]
  return (isEdge ? tableCss?.[name] : undefined) ?? cellCss?.[name]
}

function presetLine(preset: string | undefined, side: Side, isOuter: boolean): string | undefined {
  const isInside = !isOuter && (side === 'bottom' || side === 'right')
  const applies = preset === 'all' || (preset === 'outside' && isOuter) || (preset === 'inside' && isInside)
  return applies ? PRESET_LINE : undefined
}
