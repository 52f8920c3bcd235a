import type { TableBlock } from '../records/block'
import type { ParagraphFormat, TextFormat } from '../records/format'
import { colorCss } from './colors'
import { mergeFormats } from './merge-formats'
import type { TableStyleRegion, WordTableStyle } from '../records/style'

/** In the order in which regions are laid over each other: bands first, corners last. */
const REGION_ORDER = [
  'band1Horizontal',
  'band2Horizontal',
  'band1Vertical',
  'band2Vertical',
  'firstColumn',
  'lastColumn',
  'firstRow',
  'lastRow',
  'nwCell',
  'neCell',
  'swCell',
  'seCell',
]

/** A style that gives the same lines to all sides of all cells, and none to the table: they stand round the table, too. */
export const isGridStyle = ({ tableCss, cellCss }: Pick<WordTableStyle, 'tableCss' | 'cellCss'>): boolean =>
  ['top', 'right', 'bottom', 'left'].every((side) => !tableCss?.[`border-${side}`] && cellCss?.[`border-${side}`])

const resolvedStyles = new WeakMap<readonly WordTableStyle[], Map<string | undefined, WordTableStyle | undefined>>()

/** A table style with everything that it inherits; the default one when no id is given. */
export function resolveTableStyle(styles: readonly WordTableStyle[], id?: string): WordTableStyle | undefined {
  let known = resolvedStyles.get(styles)
  if (!known) resolvedStyles.set(styles, (known = new Map()))
  if (!known.has(id)) {
    known.set(id, resolveFrom(styles, id ?? styles.findLast((style) => style.isDefault)?.id, new Set()))
  }
  return known.get(id)
}

function resolveFrom(
  styles: readonly WordTableStyle[],
  id: string | undefined,
  visited: Set<string>,
): WordTableStyle | undefined {
  const style = id === undefined || visited.has(id) ? undefined : styles.find((one) => one.id === id)
  if (!style) return undefined
  visited.add(style.id)
  const base = resolveFrom(styles, style.basedOn, visited)
  const either = <T>(a: T | undefined, b: T | undefined, merge: () => T) => (a || b ? merge() : undefined)
  return {
    ...style,
    allowRowBreakAcrossPages: style.allowRowBreakAcrossPages ?? base?.allowRowBreakAcrossPages,
    paragraphDefaults: either(base?.paragraphDefaults, style.paragraphDefaults, () =>
      mergeFormats<ParagraphFormat>(base?.paragraphDefaults, style.paragraphDefaults),
    ),
    textDefaults: either(base?.textDefaults, style.textDefaults, () =>
      mergeFormats<TextFormat>(base?.textDefaults, style.textDefaults),
    ),
    bandSizes: either(base?.bandSizes, style.bandSizes, () => ({
      rows: style.bandSizes?.rows ?? base?.bandSizes?.rows,
      columns: style.bandSizes?.columns ?? base?.bandSizes?.columns,
    })),
    tableCss: { ...base?.tableCss, ...style.tableCss },
    cellCss: { 'padding-left': '0pt', 'padding-right': '0pt', ...base?.cellCss, ...style.cellCss },
    regions: mergeTableStyleRegions(base?.regions, style.regions),
    cornerRegions: mergeTableStyleRegions(base?.cornerRegions, style.cornerRegions),
  }
}

/** One region for each type, a later one laid over an earlier one. */
export function mergeTableStyleRegions(
  first: readonly TableStyleRegion[] = [],
  second: readonly TableStyleRegion[] = [],
): TableStyleRegion[] {
  const regions = new Map<string, TableStyleRegion>()
  for (const region of [...first, ...second]) {
    const below = regions.get(region.type)
    regions.set(region.type, {
      ...below,
      ...region,
      tableCss: { ...below?.tableCss, ...region.tableCss },
      cellCss: { ...below?.cellCss, ...region.cellCss },
      paragraphCss: { ...below?.paragraphCss, ...region.paragraphCss },
      textCss: { ...below?.textCss, ...region.textCss },
    })
  }
  return [...regions.values()]
}

/** A cell's place in the grid: its first and last column, and how many there are. */
export interface CellGridPosition {
  readonly columnStart: number
  readonly columnEnd: number
  readonly columnCount: number
}

/** The regions of the table's style that a cell lies in, in the order in which they are applied. */
export function conditionalRegionsForCell(
  styles: readonly WordTableStyle[],
  table: TableBlock,
  rowIndex: number,
  { columnStart, columnEnd, columnCount }: CellGridPosition,
): TableStyleRegion[] {
  const style = resolveTableStyle(styles, table.styleId)
  if (!style) return []
  const options = table.styleOptions ?? { headerRow: true, bandedRows: true }
  // Rows below it that are repeated with it belong to the header, too.
  const isRepeated =
    Boolean(table.rows[rowIndex]?.isHeader) && table.rows.slice(0, rowIndex).every((row) => row.isHeader)
  const firstRow = Boolean(options.headerRow) && (rowIndex === 0 || isRepeated)
  const lastRow = Boolean(options.totalRow) && rowIndex === table.rows.length - 1
  const firstColumn = Boolean(options.firstColumn) && columnStart === 0
  const lastColumn = Boolean(options.lastColumn) && columnEnd >= Math.max(0, columnCount - 1)
  const rowBand = table.rowBandSize ?? (style.bandSizes ? (style.bandSizes.rows ?? 0) : 1)
  const columnBand = table.columnBandSize ?? (style.bandSizes ? (style.bandSizes.columns ?? 0) : 1)
  const band = (index: number, size: number) => (Math.floor(index / size) % 2 === 0 ? 'band1' : 'band2')

  const active = new Set<string>()
  if (firstRow) active.add('firstRow')
  if (lastRow) active.add('lastRow')
  if (firstColumn) active.add('firstColumn')
  if (lastColumn) active.add('lastColumn')
  if (rowBand > 0 && options.bandedRows && !firstRow && !lastRow) {
    active.add(`${band(options.headerRow ? rowIndex - 1 : rowIndex, rowBand)}Horizontal`)
  }
  if (columnBand > 0 && options.bandedColumns && !firstColumn && !lastColumn) {
    active.add(`${band(options.firstColumn ? columnStart - 1 : columnStart, columnBand)}Vertical`)
  }
  if (firstRow && firstColumn) active.add('nwCell')
  if (firstRow && lastColumn) active.add('neCell')
  if (lastRow && firstColumn) active.add('swCell')
  if (lastRow && lastColumn) active.add('seCell')
  return [...(style.regions ?? []), ...(style.cornerRegions ?? [])]
    .filter((region) => active.has(region.type))
    .sort((a, b) => REGION_ORDER.indexOf(a.type) - REGION_ORDER.indexOf(b.type))
}

/** The ground of a cell and what its letters look like, as far as the table's style says it. */
export interface StyledCell {
  readonly ground?: string | undefined
  readonly format: Pick<TextFormat, 'bold' | 'italic' | 'color'>
}

/** For places that don't know the style, such as other programs. */
export function styledCell(
  styles: readonly WordTableStyle[],
  table: TableBlock,
  rowIndex: number,
  position: CellGridPosition,
): StyledCell {
  const style = resolveTableStyle(styles, table.styleId)
  const regions = conditionalRegionsForCell(styles, table, rowIndex, position)
  const { bold, italic, color } = style?.textDefaults ?? {}
  const css = Object.assign({}, style?.cellCss, ...regions.flatMap(({ cellCss, textCss }) => [cellCss, textCss]))
  const weight: unknown = css['font-weight']
  const slope: unknown = css['font-style']
  return {
    ground: colorCss(css['background-color'] as string | undefined),
    format: {
      bold: weight === undefined ? bold : weight === 'bold' || Number(weight) >= 600,
      italic: slope === undefined ? italic : slope === 'italic',
      color: colorCss((css.color as string | undefined) ?? color),
    },
  }
}
