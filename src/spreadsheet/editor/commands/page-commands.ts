/*
 * Turns choices about printing into actions for the active sheet, and reads that sheet's setup and
 * margins back as computed values. The methods look up the sheet when they are called, so one
 * instance goes on working after a switch to another sheet. Page breaks are worked out by a
 * separate function that takes a sheet and a cell and only returns actions; setBreak applies them.
 */
import { computed, type ComputedRef } from 'vue'
import type {
  CellPosition,
  PageMargins,
  PageSetup,
  PrintOptions,
  SpreadsheetAction,
  WorksheetState,
} from '../../session'
import type { GridSelection } from '../grid/grid-selection'
import { wholeRanges } from '../panels/data/rule-ranges'
import type { WorkbookBinding } from '../workbook-binding'

/** Numbers that workbooks store for paper sizes. Names are the same in every language. */
export const PAPER_SIZES = [
  [1, 'Letter (8.5 × 11 in)'],
  [5, 'Legal (8.5 × 14 in)'],
  [3, 'Tabloid (11 × 17 in)'],
  [7, 'Executive (7.25 × 10.5 in)'],
  [8, 'A3 (297 × 420 mm)'],
  [9, 'A4 (210 × 297 mm)'],
  [11, 'A5 (148 × 210 mm)'],
  [12, 'B4 (250 × 353 mm)'],
  [13, 'B5 (176 × 250 mm)'],
] as const

/** Inches. */
export const MARGINS = {
  normal: { top: 0.75, bottom: 0.75, left: 0.7, right: 0.7, header: 0.3, footer: 0.3 },
  wide: { top: 1, bottom: 1, left: 1, right: 1, header: 0.5, footer: 0.5 },
  narrow: { top: 0.75, bottom: 0.75, left: 0.25, right: 0.25, header: 0.3, footer: 0.3 },
} as const satisfies Readonly<Record<string, PageMargins>>
export type MarginPreset = keyof typeof MARGINS

/** Puts page breaks before a cell, or takes them away. Before the first row and column none is possible. */
export function pageBreakActions(
  sheet: Pick<WorksheetState, 'id' | 'rowPageBreaks' | 'columnPageBreaks'>,
  cell: CellPosition,
  isRemoved: boolean,
): SpreadsheetAction[] {
  // Each axis is judged on its own, so one call gives no action, one or two. A cell in the first
  // column but a later row gets a row break only.
  return (['row', 'column'] as const).flatMap((axis) => {
    const before = (axis === 'row' ? sheet.rowPageBreaks : sheet.columnPageBreaks) ?? []
    // Positions count from 0, and a break is stored as the index of the row or column before it:
    // the cell in row 4 has its break at 3, and row 0 would need -1.
    const index = cell[axis] - 1
    // Adding needs the break to be absent, removing needs it to be present. Anything else is left
    // out, which also keeps the list free of duplicates.
    if (index < 0 || before.includes(index) !== isRemoved) return []
    // The action carries the whole list, not the difference. Adding 6 to [3, 9] gives [3, 6, 9];
    // the comparison is needed because sorting without one orders numbers as text, 10 before 9.
    const breaks = isRemoved
      ? before.filter((other) => other !== index)
      : [...before, index].toSorted((one, other) => one - other)
    return [{ type: 'pageBreaks.set', sheet: sheet.id, axis, breaks } as const]
  })
}

/** How the active sheet is printed. */
export interface PageCommands {
  readonly setup: ComputedRef<PageSetup>
  /**
   * Undefined when the margins of the sheet match no preset.
   */
  readonly margins: ComputedRef<MarginPreset | undefined>
  setUp(setup: PageSetup): void
  setMargins(preset: MarginPreset): void
  /** Percent; false when the text is no scale. */
  setScale(text: string): boolean
  /** Pages; 0 leaves the direction free. */
  setFit(axis: 'width' | 'height', pages: number): void
  setPrintArea(): void
  clearPrintArea(): void
  setBreak(isRemoved: boolean): void
  clearBreaks(): void
  setOption(option: keyof PrintOptions, isOn: boolean): void
}

export function usePageCommands(workbook: WorkbookBinding, selection: GridSelection): PageCommands {
  const { sheet } = workbook
  const target = () => ({ sheet: sheet.value.id })
  const setUp = (setup: PageSetup) => void workbook.apply([{ type: 'page.setup.set', ...target(), setup }])

  return {
    setup: computed(() => sheet.value.pageSetup ?? {}),
    margins: computed(() => {
      // Sides that the sheet doesn't store count as normal, so a sheet without margins shows the
      // normal preset.
      const current = { ...MARGINS.normal, ...sheet.value.pageMargins }
      const names = Object.keys(MARGINS) as MarginPreset[]
      // Header and footer distances are not compared: a sheet with the sides of a preset matches
      // it whatever those two are.
      return names.find((name) =>
        (['top', 'bottom', 'left', 'right'] as const).every((side) => MARGINS[name][side] === current[side]),
      )
    }),
    setUp,
    setMargins: (preset) => void workbook.apply([{ type: 'page.margins.set', ...target(), margins: MARGINS[preset] }]),
    setScale(text) {
      // ' 85 % ' becomes 85. Text that is empty or no number becomes NaN.
      const scale = Number(text.replace('%', '').trim() || NaN)
      // Written as a negated range because every comparison with NaN is false; testing for too
      // small or too large would let NaN through. The check comes before rounding, so 9.6 is
      // refused although it would round to 10.
      if (!(scale >= 10 && scale <= 400)) return false
      // A fixed scale and fitting to pages exclude each other here, so both directions are set
      // free along with it.
      setUp({ scale: Math.round(scale), fitToWidth: 0, fitToHeight: 0 })
      return true
    },
    setFit: (axis, pages) => setUp(axis === 'width' ? { fitToWidth: pages } : { fitToHeight: pages }),
    setPrintArea() {
      const ranges = wholeRanges(selection.addresses.value, sheet.value)
      workbook.apply([{ type: 'print.area.set', ...target(), ranges }])
    },
    clearPrintArea: () => void workbook.apply([{ type: 'print.area.clear', ...target() }]),
    // Only the start of the selection counts, however many cells are selected.
    setBreak: (isRemoved) => void workbook.apply(pageBreakActions(sheet.value, selection.range.value.start, isRemoved)),
    clearBreaks() {
      const { rowPageBreaks, columnPageBreaks } = sheet.value
      // Both axes go into one `apply`, and an axis without breaks adds no action.
      workbook.apply([
        ...(rowPageBreaks?.length ? [{ type: 'pageBreaks.set', ...target(), axis: 'row', breaks: [] } as const] : []),
        ...(columnPageBreaks?.length
          ? [{ type: 'pageBreaks.set', ...target(), axis: 'column', breaks: [] } as const]
          : []),
      ])
    },
    setOption: (option, isOn) =>
      void workbook.apply([{ type: 'print.options.set', ...target(), options: { [option]: isOn } }]),
  }
}
