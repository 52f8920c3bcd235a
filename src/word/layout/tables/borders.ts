/*
 * Works out how wide a table's borders are, per cell, per horizontal line and per vertical line.
 * `resolveTableBorders` keeps one result for each table and calls `resolve` when the styles or the
 * display of hidden text have changed. `resolve` goes through the cell grid once, picks each
 * side's border from the cell, the table, CSS or the preset, and raises the shared horizontal
 * lines as it goes. Vertical lines are settled afterwards by `sharedColumnLines`, since they need
 * the claims of all cells.
 */
import {
  type CellBorder,
  type CellBorders,
  conditionalRegionsForCell,
  type CssDeclarations,
  resolveTableStyle,
  rowGridWidth,
  type TableBlock,
  tableCellGrid,
  type TableRow,
} from '@/word/model'
import { cssLengthPx } from '../rules/lengths'
import { isHiddenTextShown } from '../rules/line-metrics'
import { layoutSettings } from '../settings'
import { sourceRow } from './source-row'

/**
 * Components above 255 are capped, and small ones padded: 10 becomes `0a`.
 */
const hex = (component: string) => Math.min(255, Number(component)).toString(16).padStart(2, '0')

/** Six upper-case hexadecimal digits. */
export function cssColorToHex(color: string): string | undefined {
  const digits = /#([0-9a-f]{6})\b/i.exec(color)?.[1]
  if (digits) return digits.toUpperCase()
  const rgb = /rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i.exec(color)
  if (rgb) return rgb.slice(1, 4).map(hex).join('').toUpperCase()
  // The colour is taken from the last word, so `1px solid black` gives `000000`.
  const name = color.trim().split(/\s+/).at(-1)?.toLowerCase()
  return name === 'black' ? '000000' : name === 'white' ? 'FFFFFF' : undefined
}

const STYLES: readonly (readonly [word: string, style: string])[] = [
  ['double', 'double'],
  ['dashed', 'dashed'],
  ['dotted', 'dotted'],
  ['solid', 'single'],
]

/**
 * Undefined means that the text names no known style and leaves the choice to the caller's
 * fallback, while a style of `none` is a decision against a border.
 */
export function parseCssBorder(css: string | undefined): CellBorder | undefined {
  const text = css?.trim().toLowerCase()
  if (!text) return undefined
  if (/\b(?:none|hidden)\b/.test(text)) return { style: 'none' }
  const style = STYLES.find(([word]) => text.includes(word))?.[1]
  if (!style) return undefined
  // Widths are kept in points: `4px` becomes 3. Without a number and unit the width stays absent,
  // which `borderWidthPx` counts as 0.
  const width = /(-?\d*\.?\d+)(pt|px)/.exec(text)
  const color = cssColorToHex(css!)
  return {
    style,
    ...(width && { widthPt: Number(width[1]) * (width[2] === 'px' ? 0.75 : 1) }),
    ...(color && { color }),
  }
}

/** Pixels that a border takes. A double one is two lines and the gap between them. */
export function borderWidthPx(border: CellBorder | undefined): number {
  if (!border?.widthPt || border.style === 'none') return 0
  // A double border of 1.5 points is 2 pixels a line and takes 6.
  return ((border.widthPt * 96) / 72) * (border.style === 'double' ? 3 : 1)
}

export interface SideWidths {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

/** Widths of a table's borders in pixels. Lines are counted between the rows that are seen, from 0 above the first. */
export interface ResolvedTableBorders {
  readonly cells: ReadonlyMap<string, SideWidths>
  /** The lines beside each cell, as wide as the widest cell on them has them. Only where borders collapse. */
  readonly columnBorders?: ReadonlyMap<string, Pick<SideWidths, 'left' | 'right'>>
  /**
   * One entry more than there are rows seen: entry `i` lies above row `i`, the last one below the
   * table.
   */
  readonly boundaries: readonly number[]
  readonly rowIndices: ReadonlyMap<string, number>
  readonly showHiddenText: boolean
  /** Between rows whose borders are separate. */
  readonly rowSpacing: number
  readonly separate: boolean
}

type Side = keyof SideWidths
const SIDES: readonly Side[] = ['top', 'right', 'bottom', 'left']
/**
 * Wins every comparison for the widest claim on a line, and is filtered out as not finite at the
 * end, so that the line counts 0.
 */
const HIDDEN = Infinity
const DEFAULT_WIDTH = (0.75 * 96) / 72

/**
 * Held by the table object itself, so a table changed in place would still get its old widths.
 * Entries go away with their tables.
 */
const known = new WeakMap<TableBlock, { readonly styles: unknown; readonly borders: ResolvedTableBorders }>()

export function resolveTableBorders(table: TableBlock): ResolvedTableBorders {
  const { tableStyles } = layoutSettings()
  const entry = known.get(table)
  if (entry?.styles === tableStyles && entry?.borders.showHiddenText === isHiddenTextShown()) return entry.borders
  const borders = resolve(table)
  known.set(table, { styles: tableStyles, borders })
  return borders
}

export const isRowSeen = (row: TableRow): boolean => !row.hidden || isHiddenTextShown()

function resolve(table: TableBlock): ResolvedTableBorders {
  const { tableStyles = [] } = layoutSettings()
  const style = resolveTableStyle(tableStyles, table.styleId)
  const css = (name: string) => table.style?.[name] ?? style?.tableCss?.[name]
  const separate = css('border-collapse') === 'separate'
  const spacing = (css('border-spacing') ?? '').split(/\s+/)
  const seen = table.rows.filter(isRowSeen)
  const rowIndices = new Map(seen.map((row, index) => [row.id, index]))
  const lineAbove: number[] = []
  // Counts the rows seen up to and including each row. For seen, hidden, seen this gives 1, 1, 2;
  // less one, that is the row's index among the seen ones.
  for (const row of table.rows) lineAbove.push((lineAbove.at(-1) ?? 0) + (isRowSeen(row) ? 1 : 0))

  const columnCount = Math.max(1, table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  // One line for each row seen and one more below the last; none at all when no row is seen.
  const boundaries = seen.concat(seen.slice(0, 1)).map(() => 0)
  const cells = new Map<string, SideWidths>()
  const claims: { id: string; first: number; last: number; start: number; end: number; left: number; right: number }[] =
    []
  const nilLines = new Set<number>()
  const spanned: [first: number, last: number][] = []

  for (const entry of tableCellGrid(table)) {
    const { cell, rowIndex, rowEndIndex, columnStart, columnEnd } = entry
    // A cell that starts in a hidden row gets no widths, even if it reaches into rows that are
    // seen.
    if (!isRowSeen(table.rows[rowIndex]!)) continue
    const first = lineAbove[rowIndex]! - 1
    // A span that ends in a hidden row ends at the last seen row before it, but never above its
    // own first row.
    const last = Math.max(first, (lineAbove[Math.min(rowEndIndex, table.rows.length - 1)] ?? seen.length) - 1)
    const isOuter: Readonly<Record<Side, boolean>> = {
      top: first === 0,
      bottom: last >= seen.length - 1,
      left: columnStart === 0,
      right: columnEnd >= columnCount - 1,
    }
    const position = { columnStart, columnEnd, columnCount }
    const source = sourceRow(table, entry)
    const regions = style ? conditionalRegionsForCell(tableStyles, source.table, source.rowIndex, position) : []
    // Later sources win: the style's cell rules, then its table borders on outer sides, then the
    // conditional regions in their order, each with its cell rules last.
    const styled: CssDeclarations = Object.assign(
      {},
      style?.cellCss,
      ...SIDES.map((side) => {
        const line = isOuter[side] ? style?.tableCss?.[`border-${side}`] : undefined
        return line ? { [`border-${side}`]: line } : {}
      }),
      ...regions.flatMap(({ tableCss, cellCss }) => [tableCss, cellCss]),
    )
    const widths = { top: 0, right: 0, bottom: 0, left: 0 }
    const sideClaims = { left: 0, right: 0 }
    for (const side of SIDES) {
      const own = (cell.borders as CellBorders | undefined)?.[side]
      // The cell's own border comes before the table's. CSS is parsed only when both are missing,
      // and the preset applies only when CSS says nothing either.
      const border = own ?? tableBorder(table, side, isOuter[side])
      const text = cell.style?.[`border-${side}`] ?? styled[`border-${side}`]
      // The shorthand `border` counts for left and right only, and only where borders collapse.
      const sideCss = text ?? (separate || side === 'top' || side === 'bottom' ? undefined : styled.border)
      const isNone = table.borderPreset === 'none'
      const parsed = border ?? parseCssBorder(sideCss)
      widths[side] = isNone ? 0 : parsed ? borderWidthPx(parsed) : presetWidth(table.borderPreset, side, isOuter[side])
      if (side === 'left' || side === 'right') {
        // A hidden side claims its line only when no border is set on the cell or table; those
        // take precedence over CSS.
        const isHidden = !isNone && !border && /\bhidden\b/.test(`${sideCss} ${styled[`border-${side}-style`]}`)
        sideClaims[side] = isHidden ? HIDDEN : widths[side]
      }
      // Remembers lines that a cell switches off explicitly, for the repair of spanned lines
      // below.
      if (own?.style === 'none' && side === 'top') nilLines.add(first)
      if (own?.style === 'none' && side === 'bottom') nilLines.add(last + 1)
    }
    cells.set(cell.id, widths)
    claims.push({ id: cell.id, first, last, start: columnStart, end: columnEnd + 1, ...sideClaims })
    if (last > first) spanned.push([first, last])
    // Cells above and below share a line, and the widest of them sets its height.
    raise(boundaries, first, widths.top)
    raise(boundaries, last + 1, widths.bottom)
  }

  const inside = borderWidthPx(table.borders?.insideH)
  if (!separate && inside > 0 && table.borderPreset !== 'none') {
    for (const line of nilLines) {
      const isCrossed = spanned.some(([first, last]) => first < line && line <= last)
      if (isCrossed && boundaries[line] === 0) boundaries[line] = inside
    }
  }
  // Without any vertical line the map stays empty, so a lookup by cell id finds nothing there.
  const hasLines = claims.some(({ left, right }) => left > 0 || right > 0)
  return {
    cells,
    ...(!separate && { columnBorders: hasLines ? sharedColumnLines(claims) : new Map() }),
    boundaries,
    rowIndices,
    showHiddenText: isHiddenTextShown(),
    rowSpacing: separate ? Math.max(0, cssLengthPx(spacing[1] ?? spacing[0])) : 0,
    separate,
  }
}

const raise = (widths: number[], index: number, width: number) => {
  widths[index] = Math.max(widths[index] ?? 0, width)
}

function tableBorder({ borders }: TableBlock, side: Side, isOuter: boolean): CellBorder | undefined {
  if (isOuter) return borders?.[side]
  return side === 'top' || side === 'bottom' ? borders?.insideH : borders?.insideV
}

function presetWidth(preset: string | undefined, side: Side, isOuter: boolean): number {
  // Inner lines are given to the bottom and right sides only, so the preset `inside` puts each on
  // one of the two cells that meet there.
  const isInside = !isOuter && (side === 'bottom' || side === 'right')
  const applies = preset === 'all' || (preset === 'outside' && isOuter) || (preset === 'inside' && isInside)
  return applies ? DEFAULT_WIDTH : 0
}

/**
 * Rows run from `first` to `last` inclusive. `start` and `end` are grid lines, so one cell's `end`
 * is the `start` of its right neighbour.
 */
interface ColumnClaim {
  readonly id: string
  readonly first: number
  readonly last: number
  readonly start: number
  readonly end: number
  readonly left: number
  readonly right: number
}

/** Cells on one line of a row share its widest border, unless one of them hides it. */
function sharedColumnLines(claims: readonly ColumnClaim[]): Map<string, Pick<SideWidths, 'left' | 'right'>> {
  const widest = new Map<string, number>()
  // Claims are kept per row, because a cell that spans rows can have different neighbours in each.
  const claim = (row: number, line: number, width: number) => {
    const key = `${row} ${line}`
    widest.set(key, Math.max(widest.get(key) ?? 0, width))
  }
  const rowsOf = ({ first, last }: ColumnClaim) => Array.from({ length: last - first + 1 }, (_, index) => first + index)
  for (const cell of claims) {
    for (const row of rowsOf(cell)) {
      claim(row, cell.start, cell.left)
      claim(row, cell.end, cell.right)
    }
  }
  // With 1 pixel claimed from the left and 2 from the right, both cells get 2. A hidden row of the
  // line is left out, while the other rows of a spanning cell still count.
  const lineOf = (cell: ColumnClaim, line: number) =>
    Math.max(
      0,
      ...rowsOf(cell)
        .map((row) => widest.get(`${row} ${line}`) ?? 0)
        .filter(Number.isFinite),
    )
  return new Map(claims.map((cell) => [cell.id, { left: lineOf(cell, cell.start), right: lineOf(cell, cell.end) }]))
}
