/*
 * Turns the look of a cell into the fields of a dialog, and the difference between two sets of
 * fields into spreadsheet actions. Most differences become one style patch that is sent for each
 * range. What a patch doesn't express is sent separately: fills and raised or lowered text are
 * taken away, border lines go to the part of the range they lie on, and merging has actions of its
 * own. Fills and borders aren't compared with the earlier fields; being touched is enough for them
 * to be written.
 */
import {
  type CellBorder,
  type CellBorders,
  type CellFont,
  type CellRange,
  type CellStyle,
  cellsIn,
  formatRangeAddress,
  type HorizontalAlignment,
  type SheetCells,
  type SpreadsheetAction,
  type VerticalAlignment,
  type WorksheetState,
} from '../../session'
import { rowFitActions } from '../grid/headers/dimension-ranges'

/**
 * The inside edges and the diagonals are no border fields of a cell. They are translated when the
 * actions are built: insideHorizontal to bottom, insideVertical to right, and both diagonals to
 * one shared field.
 */
export type BorderEdge =
  | 'top'
  | 'bottom'
  | 'left'
  | 'right'
  | 'insideHorizontal'
  | 'insideVertical'
  | 'diagonalUp'
  | 'diagonalDown'

export type Underline = 'none' | 'single' | 'double' | 'singleAccounting' | 'doubleAccounting'

/** What the dialog edits. */
export interface FormatFields {
  numberFormat: string
  horizontalAlignment: HorizontalAlignment
  verticalAlignment: VerticalAlignment
  indent: number
  /** Degrees from −90, downwards, to 90, upwards. */
  angle: number
  /**
   * Wins over the angle, as both are stored in the one text rotation.
   */
  isStacked: boolean
  wrapText: boolean
  shrinkToFit: boolean
  isMerged: boolean
  family: string
  size: number
  bold: boolean
  italic: boolean
  strike: boolean
  underline: Underline
  color: string
  position: 'normal' | 'superscript' | 'subscript'
  /** Edges that were touched; one without a line is removed. */
  borders: Partial<Record<BorderEdge, CellBorder>>
  /**
   * Decides alone whether the fill is written, so choosing the fill that is already there still
   * sends it.
   */
  isFillTouched: boolean
  fillKind: 'none' | 'solid' | 'pattern' | 'gradient'
  /**
   * The plain fill, the background of a pattern or the first color of a gradient, depending on the
   * kind.
   */
  fillColor: string
  patternType: string
  patternColor: string
  gradientColor: string
  gradientAngle: number
  locked: boolean
  hidden: boolean
}

/** The fields of a cell's look. A look without a font of its own has the default one. */
export function readFormatFields(style: CellStyle, defaultFont: CellFont, isMerged: boolean): FormatFields {
  // Stored rotations above 90 point downwards: 135 reads as 90 − 135 = −45. The value 255 means
  // stacked letters and reads as angle 0.
  const { font = {}, textRotation = 0, fillPattern, fillGradient, protection } = style
  const [first, last] = fillGradient?.stops ?? []
  return {
    numberFormat: style.numberFormat?.trim() || 'General',
    horizontalAlignment: style.horizontalAlignment ?? 'general',
    verticalAlignment: style.verticalAlignment ?? 'bottom',
    indent: style.indent ?? 0,
    angle: textRotation === 255 ? 0 : textRotation > 90 ? 90 - textRotation : textRotation,
    isStacked: textRotation === 255,
    wrapText: style.wrapText ?? false,
    shrinkToFit: style.shrinkToFit ?? false,
    isMerged,
    family: font.family ?? defaultFont.family ?? 'Aptos Narrow',
    size: font.size ?? defaultFont.size ?? 11,
    bold: font.bold ?? false,
    italic: font.italic ?? false,
    strike: font.strike ?? false,
    underline: font.underline === true ? 'single' : font.underline || 'none',
    color: font.color ?? '#000000',
    position: font.verticalAlign ?? 'normal',
    borders: {},
    isFillTouched: false,
    fillKind: fillGradient ? 'gradient' : fillPattern ? 'pattern' : style.fill ? 'solid' : 'none',
    fillColor: fillPattern?.background ?? first?.color ?? style.fill ?? '#FFFFFF',
    patternType: fillPattern?.type ?? 'gray125',
    patternColor: fillPattern?.foreground ?? '#000000',
    gradientColor: last?.color ?? '#A6C9EC',
    gradientAngle: fillGradient?.degree ?? 90,
    locked: protection?.locked ?? true,
    hidden: protection?.hidden ?? false,
  }
}

function changedFont(before: FormatFields, after: FormatFields): CellFont {
  const font: Record<string, unknown> = {}
  for (const name of ['family', 'size', 'bold', 'italic', 'strike', 'color'] as const) {
    if (after[name] !== before[name]) font[name] = after[name]
  }
  // A field that was emptied asks for nothing.
  if (!(after.size >= 1)) delete font.size
  const { underline, position } = after
  // No underline is written as false and a single one as true; the other kinds go by name.
  if (underline !== before.underline)
    font.underline = underline === 'none' ? false : underline === 'single' || underline
  // Going back to normal can't be said in this patch. formatCellsActions takes the position out of
  // the stored looks instead.
  if (position !== before.position && position !== 'normal') font.verticalAlign = position
  return font
}

/**
 * Patterns and gradients also set the plain fill, which is why readFormatFields asks for a
 * gradient first, then a pattern, and only then a fill. The kind "none" gives an empty patch;
 * clearing is an action of its own.
 */
function fillOf(fields: FormatFields): CellStyle {
  const { fillKind, fillColor, patternType, patternColor, gradientColor, gradientAngle } = fields
  if (fillKind === 'solid') return { fill: fillColor }
  if (fillKind === 'pattern') {
    const fillPattern = { type: patternType, foreground: patternColor, background: fillColor }
    return { fill: patternColor, fillPattern }
  }
  if (fillKind !== 'gradient') return {}
  const stops = [
    { position: 0, color: fillColor },
    { position: 1, color: gradientColor },
  ]
  return { fill: fillColor, fillGradient: { type: 'linear', degree: Number(gradientAngle) || 0, stops } }
}

/** What differs between the fields, as a patch of the look. */
export function changedStyle(before: FormatFields, after: FormatFields): CellStyle {
  const style: Record<string, unknown> = {}
  const simple = ['numberFormat', 'horizontalAlignment', 'verticalAlignment', 'wrapText', 'shrinkToFit'] as const
  for (const name of simple) if (after[name] !== before[name]) style[name] = after[name]
  // Kept between 0 and 15, so 20 becomes 15.
  if (after.indent !== before.indent) style.indent = Math.max(0, Math.min(15, Math.round(after.indent)))
  if (after.angle !== before.angle || after.isStacked !== before.isStacked) {
    const angle = Math.max(-90, Math.min(90, Math.round(after.angle)))
    // Reverses what readFormatFields does: −45 becomes 90 + 45 = 135, and −90 becomes 180. Upward
    // angles stay as they are.
    style.textRotation = after.isStacked ? 255 : angle < 0 ? 90 - angle : angle
  }
  const font = changedFont(before, after)
  if (Object.keys(font).length) style.font = font
  // Both flags are sent even if just one has changed.
  if (after.locked !== before.locked || after.hidden !== before.hidden) {
    style.protection = { locked: after.locked, hidden: after.hidden }
  }
  return after.isFillTouched ? { ...style, ...fillOf(after) } : style
}

/**
 * Takes something away from the looks of stored cells; `strip` answers the look itself where there is nothing to take.
 * Cells below each other with one look are one action.
 */
export function stripStyles(
  sheet: string,
  cells: SheetCells,
  range: CellRange,
  strip: (style: CellStyle) => CellStyle,
): readonly SpreadsheetAction[] {
  const actions: SpreadsheetAction[] = []
  // The open run of each column. Keeping them by column lets runs in several columns grow side by
  // side while the cells are walked through.
  const runs = new Map<number, { readonly style: CellStyle; readonly first: number; last: number }>()
  const finish = (column: number) => {
    const run = runs.get(column)
    if (!run) return
    const area = { start: { row: run.first, column }, end: { row: run.last, column } }
    actions.push({
      type: 'range.format',
      sheet,
      range: formatRangeAddress(area),
      style: strip(run.style),
      replace: true,
      onlyShown: true,
    })
    runs.delete(column)
  }
  for (const { row, column, cell } of cellsIn(cells, range)) {
    const { style } = cell
    const run = runs.get(column)
    // Looks are compared by identity, and the row must follow directly. A gap or another style
    // object ends the run, even if that object has equal contents.
    if (run && run.style === style && run.last === row - 1) run.last = row
    else {
      finish(column)
      // Cells with nothing to take away start no run and get no action. With B2 and B3 sharing a
      // raised look and B4 having none, B4 closes the run as B2:B3.
      if (style && strip(style) !== style) runs.set(column, { style, first: row, last: row })
    }
  }
  // Runs that reach the last stored cell of their column haven't been closed by a later one.
  for (const column of runs.keys()) finish(column)
  return actions
}

/**
 * Answers the same object if there is no position, as stripStyles tells by identity that nothing
 * changes. A font that held just the position stays as an empty one.
 */
function withoutVerticalPosition(style: CellStyle): CellStyle {
  if (!style.font?.verticalAlign) return style
  const { verticalAlign: _, ...font } = style.font
  return { ...style, font }
}

export const withoutFillActions = (sheet: string, ranges: readonly CellRange[]): readonly SpreadsheetAction[] =>
  ranges.map((range) => ({
    type: 'range.clear',
    sheet,
    range: formatRangeAddress(range),
    applyTo: 'fill',
    onlyShown: true,
  }))

/** The part of a range that an edge lies on; nothing where the range has no such edge. */
function edgeRange({ start, end }: CellRange, edge: BorderEdge): CellRange | undefined {
  switch (edge) {
    case 'top':
      return { start, end: { ...end, row: start.row } }
    case 'bottom':
      return { start: { ...start, row: end.row }, end }
    case 'left':
      return { start, end: { ...end, column: start.column } }
    case 'right':
      return { start: { ...start, column: end.column }, end }
    case 'insideHorizontal':
      // Inside lines are the bottom lines of every row but the last: B2:B4 gives B2:B3, and a
      // single row gives nothing.
      return end.row > start.row ? { start, end: { ...end, row: end.row - 1 } } : undefined
    case 'insideVertical':
      return end.column > start.column ? { start, end: { ...end, column: end.column - 1 } } : undefined
    default:
      return { start, end }
  }
}

export function formatCellsBorderActions(
  sheet: string,
  ranges: readonly CellRange[],
  borders: FormatFields['borders'],
): readonly SpreadsheetAction[] {
  // The diagonals are set apart because a cell has one line for both, with a flag for each
  // direction.
  const { diagonalUp, diagonalDown, ...edges } = borders
  const patches: [BorderEdge, CellBorders][] = Object.entries(edges).map(([edge, line]) => {
    const field = edge === 'insideHorizontal' ? 'bottom' : edge === 'insideVertical' ? 'right' : edge
    return [edge as BorderEdge, { [field]: line }]
  })
  if (diagonalUp ?? diagonalDown) {
    // The upward line wins if both have a style: thin upwards and thick downwards become one thin
    // line in both directions. If neither has one, the empty diagonal stands for removal.
    const line = diagonalUp?.style ? diagonalUp : diagonalDown?.style ? diagonalDown : undefined
    const diagonal = line ? { ...line, up: !!diagonalUp?.style, down: !!diagonalDown?.style } : {}
    // The edge named here serves just to pick the area; for a diagonal, edgeRange answers the
    // whole range.
    patches.push(['diagonalUp', { diagonal }])
  }
  return ranges.flatMap((range) =>
    patches.flatMap(([edge, patch]): SpreadsheetAction[] => {
      const area = edgeRange(range, edge)
      return area
        ? [{ type: 'range.format', sheet, range: formatRangeAddress(area), style: { borders: patch }, onlyShown: true }]
        : []
    }),
  )
}

/** One batch that changes only what somebody changed in the dialog. */
export function formatCellsActions(
  sheet: Pick<WorksheetState, 'id' | 'cells' | 'protection'>,
  ranges: readonly CellRange[],
  before: FormatFields,
  after: FormatFields,
): readonly SpreadsheetAction[] {
  // True only if the first fields showed raised or lowered text, so stored looks aren't searched
  // without need.
  const isLevelled = after.position === 'normal' && before.position !== 'normal'
  const removals = isLevelled
    ? ranges.flatMap((range) => stripStyles(sheet.id, sheet.cells, range, withoutVerticalPosition))
    : []
  const style = changedStyle(before, after)
  const isStyled = Object.keys(style).length > 0
  const addresses = ranges.map(formatRangeAddress)
  // The removals carry whole looks, taken from the cells as they were before the batch, so they
  // must precede the patches or they would undo them. A changed merge first unmerges each range;
  // then those whose address has a colon are merged, so B2 alone never is. Rows are fitted at the
  // end, once the new rotation is in place.
  return [
    ...removals,
    ...(after.isFillTouched && after.fillKind === 'none' ? withoutFillActions(sheet.id, ranges) : []),
    ...(isStyled
      ? addresses.map((range) => ({ type: 'range.format', sheet: sheet.id, range, style, onlyShown: true }) as const)
      : []),
    ...formatCellsBorderActions(sheet.id, ranges, after.borders),
    ...(after.isMerged === before.isMerged
      ? []
      : addresses.flatMap((range) => [
          { type: 'range.unmerge', sheet: sheet.id, range } as const,
          ...(after.isMerged && range.includes(':') ? [{ type: 'range.merge', sheet: sheet.id, range } as const] : []),
        ])),
    ...(style.textRotation === undefined ? [] : rowFitActions(sheet, ranges)),
  ]
}
