/*
 * Formats the selected cells and works out the number codes and border lines for that. What the
 * toolbar shows comes from the active cell, through `style` and `font`, while changes go to every
 * selected address. Most setters go through `apply`, which first offers a font change to the
 * letters marked in a cell and otherwise runs `range.format` actions. Merging, borders, clearing
 * and painting build their own actions with `each`. The painter's style, the last border, and its
 * colour and line are kept between calls.
 */
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { currencyOf, stepFormatDecimals, typedDecimal } from '@/text/numbers'
import {
  cellAt,
  type CellFont,
  type CellPosition,
  type CellRecord,
  cellsIn,
  type CellStyle,
  cellStyleAt,
  formatCellAddress,
  type HorizontalAlignment,
  parseRangeAddress,
  plainCellValue,
  rangesIntersect,
  type SpreadsheetAction,
  type SpreadsheetActionOf,
  type VerticalAlignment,
} from '../../session'
import { type GridSelection } from '../grid/grid-selection'
import { rowFitActions } from '../grid/headers/dimension-ranges'
import { lastUsedCell } from '../grid/sheet-areas'
import { withoutFillActions } from '../panels/format-cells'
import type { WorkbookBinding } from '../workbook-binding'

type BorderOptions = SpreadsheetActionOf<'range.borders'>['options']

export const BORDER_PRESETS = [
  'bottom',
  'top',
  'left',
  'right',
  'none',
  'all',
  'outside',
  'thickOutside',
  'inside',
  'bottomDouble',
  'thickBottom',
  'topBottom',
  'topThickBottom',
  'topDoubleBottom',
] as const
export type BorderPreset = (typeof BORDER_PRESETS)[number]

/** The edges that a preset draws. */
export function borderPresetSpecs(preset: BorderPreset, color: string, style = 'thin'): readonly BorderOptions[] {
  // The line defaults to the caller's style; presets with a line of their own pass it explicitly
  // and so ignore the chosen one, though not the colour.
  const edge = (name: BorderOptions['preset'], line = style) => ({ preset: name, style: line, color })
  switch (preset) {
    case 'none':
      return [{ preset: 'none' }]
    case 'thickOutside':
      return [edge('outside', 'thick')]
    case 'bottomDouble':
      return [edge('bottom', 'double')]
    case 'thickBottom':
      return [edge('bottom', 'thick')]
    case 'topBottom':
      return [edge('top'), edge('bottom')]
    case 'topThickBottom':
      return [edge('top'), edge('bottom', 'thick')]
    case 'topDoubleBottom':
      return [edge('top'), edge('bottom', 'double')]
    default:
      // The remaining presets go by the same name in the action: `outside` with the style `medium`
      // gives a single medium `outside` entry.
      return [edge(preset)]
  }
}

/** Lines that the border menu offers. */
export const BORDER_LINES = ['thin', 'medium', 'thick', 'double', 'dotted', 'dashed'] as const
export type BorderLine = (typeof BORDER_LINES)[number]

/**
 * `numberPreset` takes the first entry that matches, so the order decides should two presets have
 * the same code in a region.
 */
export const NUMBER_PRESETS = [
  'general',
  'number',
  'currency',
  'accounting',
  'shortDate',
  'longDate',
  'time',
  'percentage',
  'fraction',
  'scientific',
  'text',
] as const
export type NumberPreset = (typeof NUMBER_PRESETS)[number]

/**
 * Two decimals give `#,##0.00`; none give `#,##0`, without a trailing point.
 */
const amountCode = (decimals: number) => `#,##0${decimals ? `.${'0'.repeat(decimals)}` : ''}`

/** The sign stands at the left edge of the cell, the numbers below each other. */
export function accountingCode(sign: string, decimals = 2): string {
  // Four sections follow: positive, negative, zero and text. `_(` leaves the width of a bracket
  // and `* ` fills with spaces, which pushes the sign to the left. For "$" and 2 decimals the
  // first is `_("$"* #,##0.00_)`, the negative one has real brackets, and zero shows a dash with
  // `??` in place of the decimals.
  const number = amountCode(decimals)
  const start = sign ? `"${sign}"* ` : '* '
  return `_(${start}${number}_);_(${start}\\(${number}\\);_(${start}"-"${'?'.repeat(decimals)}_);_(@_)`
}

interface Money {
  readonly sign: string
  /** The sign stands behind the number. */
  readonly isBehind: boolean
  readonly gap: string
  /** Yen have none. */
  readonly decimals: number
}

/** How a region writes its money. */
export function moneyOf(locale: string): Money {
  const options = { style: 'currency', currency: currencyOf(locale), currencyDisplay: 'narrowSymbol' } as const
  const format = new Intl.NumberFormat(locale, options)
  const parts = format.formatToParts(1)
  const { maximumFractionDigits: decimals = 2 } = format.resolvedOptions()
  const at = parts.findIndex(({ type }) => type === 'currency')
  // `trim` also strips no-break spaces, which many regions put between number and sign; whichever
  // kind it was, the code gets an ordinary space.
  const gap = parts.some(({ type, value }) => type === 'literal' && !value.trim()) ? ' ' : ''
  return { sign: parts[at]!.value, isBehind: parts.findIndex(({ type }) => type === 'integer') < at, gap, decimals }
}

/** Money of a region whose losses stand out. */
export function moneyCode(locale: string): string {
  const code = numberPresetCode('currency', locale)
  // Dollar amounts put losses in brackets, and `_)` keeps the positive numbers in line with them:
  // `"$"#,##0.00_);[Red]\("$"#,##0.00\)`. Other signs get a red minus.
  return moneyOf(locale).sign === '$' ? `${code}_);[Red]\\(${code}\\)` : `${code};[Red]-${code}`
}

/** The codes of the usual formats in a region. */
export function numberPresetCode(preset: NumberPreset, locale: string): string {
  const isChinese = locale.startsWith('zh')
  const { sign, isBehind, gap, decimals } = moneyOf(locale)
  const amount = amountCode(decimals)
  // The whole table is built for each call and one entry picked from it. The currency code follows
  // the region's order, such as `#,##0.00" €"`, whereas accounting keeps the sign in front
  // everywhere.
  return {
    general: 'General',
    number: '0.00',
    currency: isBehind ? `${amount}"${gap}${sign}"` : `"${sign}${gap}"${amount}`,
    accounting: accountingCode(sign, decimals),
    shortDate: 'm/d/yyyy',
    longDate: isChinese ? 'yyyy"年"m"月"d"日"' : '[$-F800]dddd, mmmm dd, yyyy',
    time: isChinese ? 'h:mm:ss' : '[$-F400]h:mm:ss AM/PM',
    percentage: '0.00%',
    fraction: '# ?/?',
    scientific: '0.00E+00',
    text: '@',
  }[preset]
}

export type MergeKind = 'center' | 'across' | 'merge' | 'unmerge'

/** Formats what is selected. Toggles go by the selection's first cell. */
export interface FormatCommands {
  readonly style: ComputedRef<CellStyle>
  readonly font: ComputedRef<CellFont>
  /** With whatever decimals. */
  readonly numberPreset: ComputedRef<NumberPreset | undefined>
  readonly isMerged: ComputedRef<boolean>
  readonly lastBorder: Ref<BorderPreset>
  /** The line that border presets draw; some have a line of their own. */
  readonly borderColor: Ref<string>
  readonly borderLine: Ref<BorderLine>
  /** The style that the next selection gets. */
  readonly painter: ShallowRef<CellStyle | undefined>
  apply(style: CellStyle): void
  toggle(flag: 'bold' | 'italic' | 'underline' | 'strike'): void
  /** Takes the line away where it is the same already. */
  setUnderline(kind: 'single' | 'double'): void
  setFont(font: CellFont): void
  /** Points; false when the text is no size of a font. */
  setTypedFontSize(text: string): boolean
  stepFontSize(step: 1 | -1): void
  setFill(color: string | undefined): void
  setNumberFormat(code: string): void
  stepDecimals(step: 1 | -1): void
  align(horizontal: HorizontalAlignment): void
  alignVertically(vertical: VerticalAlignment): void
  stepIndent(step: 1 | -1): void
  setRotation(degrees: number): void
  toggleWrap(): void
  merge(kind: MergeKind): Promise<void>
  setBorders(preset: BorderPreset): void
  /** With `isKept` it paints until it is put down. */
  togglePainter(isKept?: boolean): void
  /** Paints the selection, when a style is held. */
  paint(): void
  clear(what: SpreadsheetActionOf<'range.clear'>['applyTo']): void
}

/**
 * Must stay ascending: `stepFontSize` takes the first larger or the last smaller entry as the
 * neighbour.
 */
export const FONT_SIZES = [8, 9, 10, 11, 12, 14, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72]

export function useFormatCommands(
  workbook: WorkbookBinding,
  selection: GridSelection,
  locale: () => string,
  /** Asks whether cells may be merged of which only one keeps its content. */
  confirmMerge: () => Promise<boolean>,
  /** Changes letters that are marked in a cell; false when there are none. */
  formatMarkedPart: (font: CellFont, own: CellFont) => boolean = () => false,
): FormatCommands {
  const { sheet } = workbook
  const lastBorder = ref<BorderPreset>('bottom')
  const borderColor = ref('#000000')
  const borderLine = ref<BorderLine>('thin')
  const painter = shallowRef<CellStyle>()
  // Not reactive, since only `paint` reads it.
  let isPainterKept = false
  // Follows the active cell alone, even when the selection holds cells of other styles; a cell
  // without a style gives an empty object.
  const style = computed<CellStyle>(() => {
    const { row, column } = selection.active.value
    return cellStyleAt(workbook.snapshot.value.workbook, sheet.value, row, column) ?? {}
  })
  // Fills the gaps that `style` leaves, with the theme's minor font and size 11, so that readers
  // find both a family and a size.
  const font = computed<CellFont>(() => {
    const { family, size = 11, ...rest } = style.value.font ?? {}
    return { family: family ?? workbook.snapshot.value.workbook.theme.minorFont, size, ...rest }
  })
  const merges = computed(() => sheet.value.merges.map(parseRangeAddress))
  const isMerged = computed(() =>
    selection.ranges.value.some((range) => merges.value.some((merge) => rangesIntersect(merge, range))),
  )

  // Makes one flat list over all selected addresses, whether the callback gives one action or
  // several, so that a change goes to `workbook.run` in a single call.
  const each = (action: (range: string) => SpreadsheetAction | readonly SpreadsheetAction[]) =>
    selection.addresses.value.flatMap(action)
  const format = (range: string, patch: CellStyle): SpreadsheetAction => ({
    type: 'range.format',
    sheet: sheet.value.id,
    range,
    style: patch,
    onlyShown: true,
  })
  const apply = (patch: CellStyle) => {
    // When marked letters take the font, the cells are left alone and anything else in the patch
    // is dropped too. Callers here therefore send font changes by themselves.
    if (!patch.font || !formatMarkedPart(patch.font, font.value))
      void workbook.run(each((range) => format(range, patch)))
  }

  /** The active cell, or the first number where that is a heading above some. */
  function chosenNumber(): CellPosition {
    // With the heading "Total" active in B1 and 12.5 in B2, selecting B1:B5 gives B2. Without any
    // number the active cell is returned.
    const { cells } = sheet.value
    const { row, column } = selection.active.value
    const isNumber = (cell: CellRecord | undefined) => typeof plainCellValue(cell) === 'number'
    if (isNumber(cellAt(cells, row, column))) return { row, column }
    for (const place of cellsIn(cells, selection.range.value)) if (isNumber(place.cell)) return place
    return { row, column }
  }

  // A formula counts even when its result is empty, and so does the number 0; an empty text
  // doesn't.
  const isFilled = (cell: CellRecord | undefined) =>
    cell !== undefined && (cell.formula !== undefined || (plainCellValue(cell) ?? '') !== '')
  /** Whether merging would leave out what some cells hold. */
  function losesContent(address: string, across: boolean): boolean {
    const { start, end } = parseRangeAddress(address)
    // Limits the walk to the used area, so that selecting a whole column doesn't mean visiting
    // each of its rows.
    const last = lastUsedCell(sheet.value)
    let filled = 0
    for (let row = start.row; row <= Math.min(end.row, last.row); row++) {
      // Merging across joins each row by itself, so the count starts again. With only A1 and A2
      // filled in A1:B2, merging across loses nothing, but merging the whole block would lose one
      // of them.
      if (across) filled = 0
      for (let column = start.column; column <= Math.min(end.column, last.column); column++) {
        if (isFilled(cellAt(sheet.value.cells, row, column)) && ++filled > 1) return true
      }
    }
    return false
  }

  async function merge(kind: MergeKind) {
    const target = { sheet: sheet.value.id }
    const unmerge = each((range) => ({ type: 'range.unmerge', ...target, range }))
    // Centering works as a toggle: when some selected range touches a merge, it only unmerges.
    if (kind === 'unmerge' || (kind === 'center' && isMerged.value)) {
      void workbook.run(unmerge)
      return
    }
    // Leaves out ranges with nothing to join. A1:A5 is dropped for `across`, which needs two
    // columns, but stays for the other kinds.
    const eligible = selection.addresses.value.filter((address) => {
      const { start, end } = parseRangeAddress(address)
      return end.column > start.column || (kind !== 'across' && end.row > start.row)
    })
    if (!eligible.length) return
    const isAcross = kind === 'across'
    const across = isAcross ? { across: true } : {}
    // Taken before the question is asked, as the user may take a while to answer. If the operation
    // is no longer current afterwards, the merge is given up.
    const isCurrent = workbook.captureOperation()
    if (eligible.some((address) => losesContent(address, isAcross)) && !(await confirmMerge())) return
    if (!isCurrent()) return
    // The order matters: old merges are dissolved before the new ones are made, and centering
    // comes last.
    void workbook.run([
      ...unmerge,
      ...eligible.map((range) => ({ type: 'range.merge', ...target, range, ...across }) as const),
      ...(kind === 'center' ? eligible.map((range) => format(range, { horizontalAlignment: 'center' })) : []),
    ])
  }

  return {
    style,
    font,
    numberPreset: computed(() => {
      // Drops the point and the zeros behind it, so `0.0%` and `0.00%` both become `0%` and count
      // as the same preset.
      const kindOf = (code: string) => code.replace(/\.0+/g, '')
      const kind = kindOf(style.value.numberFormat ?? 'General')
      return NUMBER_PRESETS.find((preset) => kindOf(numberPresetCode(preset, locale())) === kind)
    }),
    isMerged,
    lastBorder,
    borderColor,
    borderLine,
    painter,
    apply,
    // The active cell decides for the whole selection: if it is bold, bold is taken from all,
    // otherwise given to all.
    toggle: (flag) => apply({ font: { [flag]: !style.value.font?.[flag] } }),
    setUnderline(kind) {
      const { underline = false } = style.value.font ?? {}
      // A single underline is stored as true and a double one as "double". Asking for "single" on
      // a doubly underlined cell is thus a change, not a removal.
      const isSame = kind === 'double' ? underline === 'double' : !!underline && underline !== 'double'
      apply({ font: { underline: isSame ? false : kind === 'single' || kind } })
    },
    setFont: (patch) => apply({ font: patch }),
    setTypedFontSize(text) {
      // Rounds to tenths, so 10.26 becomes 10.3. Text that is no number, and 0, end up as NaN,
      // which the negated test below refuses along with sizes outside 1 to 409.
      const size = Math.round((typedDecimal(text) || NaN) * 10) / 10
      if (!(size >= 1 && size <= 409)) return false
      apply({ font: { size } })
      return true
    },
    stepFontSize(step) {
      const { size = 11 } = font.value
      const next = step > 0 ? FONT_SIZES.find((other) => other > size) : FONT_SIZES.findLast((other) => other < size)
      // Beyond the list it goes in tens within 1 to 409: 72 steps up to 82, and 8 steps down to 1.
      apply({ font: { size: next ?? Math.max(1, Math.min(409, size + 10 * step)) } })
    },
    setFill(color) {
      if (color) {
        apply({ fill: color })
        return
      }
      // Without a colour there is nothing to patch in, so removing a fill has actions of its own.
      void workbook.run(withoutFillActions(sheet.value.id, selection.ranges.value))
    },
    setNumberFormat: (numberFormat) => apply({ numberFormat }),
    stepDecimals(step) {
      const { row, column } = chosenNumber()
      const address = formatCellAddress({ row, column })
      // The displayed text is passed along with the code to `stepFormatDecimals`; without a
      // session it is empty.
      const shown = workbook.session.value?.view.formatCellDisplay(sheet.value.id, address) ?? ''
      const { numberFormat = '' } = cellStyleAt(workbook.snapshot.value.workbook, sheet.value, row, column) ?? {}
      const code = stepFormatDecimals(numberFormat, step, shown)
      // The code comes from one cell but is applied to the whole selection, which then shares one
      // format. Undefined means there is nothing to change.
      if (code !== undefined) apply({ numberFormat: code })
    },
    // Choosing the alignment that the active cell already has goes back to `general`.
    align: (horizontal) =>
      apply({ horizontalAlignment: style.value.horizontalAlignment === horizontal ? 'general' : horizontal }),
    alignVertically: (verticalAlignment) => apply({ verticalAlignment }),
    stepIndent(step) {
      // Keeps the indent between 0 and 15. An indent above 0 also turns `general` into `left`,
      // while a return to 0 leaves the alignment as it is.
      const indent = Math.max(0, Math.min(15, (style.value.indent ?? 0) + step))
      const { horizontalAlignment = 'general' } = style.value
      apply({ indent, ...(indent && horizontalAlignment === 'general' ? { horizontalAlignment: 'left' } : {}) })
    },
    // The row fit actions come after the formatting in the same run, since turned text can need
    // another row height; `toggleWrap` does likewise.
    setRotation: (textRotation) =>
      void workbook.run([
        ...each((range) => format(range, { textRotation })),
        ...rowFitActions(sheet.value, selection.ranges.value),
      ]),
    toggleWrap() {
      const wrapText = !style.value.wrapText
      void workbook.run([
        ...each((range) => format(range, { wrapText })),
        ...rowFitActions(sheet.value, selection.ranges.value),
      ])
    },
    merge,
    setBorders(preset) {
      lastBorder.value = preset
      const specs = borderPresetSpecs(preset, borderColor.value, borderLine.value)
      // One action for each range and each edge: `topBottom` on two ranges makes four.
      void workbook.run(
        each((range) =>
          specs.map((options) => ({ type: 'range.borders', sheet: sheet.value.id, range, options, onlyShown: true })),
        ),
      )
    },
    togglePainter(isKept = false) {
      // A plain call picks the style up or, when one is held, puts it down. With `isKept` it picks
      // up afresh even then, so a second click can turn a single use into a lasting one.
      painter.value = painter.value && !isKept ? undefined : style.value
      isPainterKept = isKept
    },
    paint() {
      const { value: held } = painter
      // A read-only workbook leaves the held style in place.
      if (!held || !workbook.isEditable.value) return
      // Put down before the run, so one pick-up paints once unless it is kept.
      if (!isPainterKept) painter.value = undefined
      // `replace` is set here but not in `format`, because the held style is a complete one and
      // not a patch.
      void workbook.run(each((range) => ({ ...format(range, held), replace: true }) as SpreadsheetAction))
    },
    clear: (applyTo) =>
      void workbook.run(
        each((range) => ({ type: 'range.clear', sheet: sheet.value.id, range, applyTo, onlyShown: true })),
      ),
  }
}
