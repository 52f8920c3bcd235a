/*
 * Turns the parsed XML of a worksheet into the settings that stand around its cells, and
 * back-fills what the file leaves unsaid. One path yields the saved selection, one the column
 * formats, and one gathers view, print, protection and scenario settings into a single partial
 * object. Small readers serve that last path: each takes one element, which may be missing, and
 * answers with undefined or an empty list, which the gathering step turns into an absent key.
 * Widths pass through a shared notion of the usual column width, so the sheet's default and the
 * single columns agree on it.
 */
import type {
  HeaderFooter,
  PageMargins,
  PageSetup,
  PrintOptions,
  Scenario,
  SheetProtection,
  WorkbookSelection,
} from '@/spreadsheet/session/model'
import { type ColumnFormat, contains, type SheetSettings } from '../../store'
import { type Palette, readColor } from '../../styles/color'
import { toGridWidth } from '../../styles/digit-width'
import { readPasswordHash } from '../password-hash'
import { areaName, cellName, parseArea, parseAreas } from '../references'
import { childOf, childrenOf, isOn, numberOf, type XmlNode } from '../xml-tree'

/** Flags that forbid something, as files name them, and whether they do so when they are absent. */
export const SHEET_PROTECTION_FLAGS = {
  objects: false,
  scenarios: false,
  formatCells: true,
  formatColumns: true,
  formatRows: true,
  insertColumns: true,
  insertRows: true,
  insertHyperlinks: true,
  deleteColumns: true,
  deleteRows: true,
  selectLockedCells: false,
  sort: true,
  autoFilter: true,
  pivotTables: true,
  selectUnlockedCells: false,
} as const

/** The cells that were selected when the file was saved. */
export function readSelection(root: XmlNode): Omit<WorkbookSelection, 'sheetId'> {
  // Just the first view counts here; a selection kept by a further view is not looked at.
  const view = childOf(childOf(root, 'sheetViews'), 'sheetView')
  const all = childrenOf(view, 'selection')
  // A view with panes holds one selection for each of them. The active pane's is wanted, and both
  // the pane and the selection count as topLeft when they don't say.
  const pane = childOf(view, 'pane')?.attributes.activePane ?? 'topLeft'
  // If no selection belongs to the active pane, the last one listed stands in. A missing `sqref`
  // means that the active cell alone is selected.
  const { activeCell = 'A1', sqref = activeCell } =
    (all.find(({ attributes }) => (attributes.pane ?? 'topLeft') === pane) ?? all.at(-1))?.attributes ?? {}
  const cell = parseArea(activeCell)
  const ranges = parseAreas(sqref)
  // The main range is the first that holds the active cell. With activeCell B2 and sqref "A1:C3
  // E5" it is A1:C3, `ranges` lists both, and B2 is reported as the active cell because the range
  // is larger than one cell.
  const main = cell && ranges.find((area) => contains(area, cell.top, cell.left))
  // Unreadable references, or an active cell outside its own ranges, fall back to A1, so callers
  // get a range in every case.
  if (!cell || !main) return { range: 'A1' }
  return {
    range: areaName(main),
    ...(ranges.length > 1 ? { ranges: ranges.map(areaName) } : {}),
    ...(main.top === main.bottom && main.left === main.right ? {} : { activeCell: cellName(cell.top, cell.left) }),
  }
}

/** Reads what stands around the cells and concerns the sheet as a whole. */
export function readSheetSettings(root: XmlNode, palette: Palette, digit: number): Partial<SheetSettings> {
  const properties = childOf(root, 'sheetPr')
  const outline = childOf(properties, 'outlinePr')?.attributes
  const tabColor = readColor(childOf(properties, 'tabColor'), palette)
  const view = childOf(childOf(root, 'sheetViews'), 'sheetView')
  const pane = childOf(view, 'pane')?.attributes
  // Only frozen panes count as rows and columns. In a pane that is merely split, the same
  // attributes hold distances, so the counts below stay 0 for it.
  const isFrozen = pane?.state === 'frozen' || pane?.state === 'frozenSplit'
  const zoom = numberOf(view?.attributes.zoomScale)
  // With frozen panes the scrolled part has its own first cell, which stands on the pane;
  // otherwise the view's own is taken.
  const firstShown = parseArea((isFrozen ? pane : view?.attributes)?.topLeftCell ?? 'A1')
  const frozenRows = isFrozen ? Math.floor(numberOf(pane.ySplit) ?? 0) : 0
  const frozenColumns = isFrozen ? Math.floor(numberOf(pane.xSplit) ?? 0) : 0
  const format = childOf(root, 'sheetFormatPr')?.attributes
  const pageSetup = readPageSetup(root)
  const pageMargins = readPageMargins(childOf(root, 'pageMargins'))
  const printOptions = readPrintOptions(childOf(root, 'printOptions'))
  const headerFooter = readHeaderFooter(childOf(root, 'headerFooter'))
  const rowBreaks = readBreaks(childOf(root, 'rowBreaks'))
  const columnBreaks = readBreaks(childOf(root, 'colBreaks'))
  const protection = readSheetProtection(childOf(root, 'sheetProtection'))
  const scenarios = readScenarios(childOf(root, 'scenarios'))
  const errors = childrenOf(childOf(root, 'ignoredErrors'), 'ignoredError')
  // The other kinds of ignored error are not told apart here, but their places still go into
  // `keptAreas` below.
  const ignored = errors.filter(({ attributes }) => isOn(attributes.numberStoredAsText)).flatMap(placesOf)
  const ranges = childrenOf(childOf(root, 'protectedRanges'), 'protectedRange')
  // Ranges that need a password or a certain user are left out of `openAreas`, yet `keptAreas`
  // lists them together with the open ones.
  const open = ranges.filter(isOpenToAll).flatMap(placesOf)
  // Optional settings are spread in only where they say something, so an absent key means the
  // default. `firstShownCell` is dropped when it is simply the cell after the frozen part: with
  // two frozen rows and one frozen column that is B3. Summary positions count as below and right
  // when absent, so only a false is noted.
  return {
    frozenRows,
    frozenColumns,
    showGridLines: isOn(view?.attributes.showGridLines, true),
    showRowColHeaders: isOn(view?.attributes.showRowColHeaders, true),
    ...(zoom ? { zoom } : {}),
    ...(firstShown && (firstShown.top !== frozenRows || firstShown.left !== frozenColumns)
      ? { firstShownCell: cellName(firstShown.top, firstShown.left) }
      : {}),
    ...(tabColor ? { tabColor: tabColor.color } : {}),
    ...(isOn(outline?.summaryBelow, true) ? {} : { summaryBelow: false }),
    ...(isOn(outline?.summaryRight, true) ? {} : { summaryRight: false }),
    defaultRowHeight: numberOf(format?.defaultRowHeight) ?? 15,
    defaultColumnWidth: charactersFromFileWidth(toGridWidth(usualWidth(root, digit), digit)),
    ...(pageSetup ? { pageSetup } : {}),
    ...(pageMargins ? { pageMargins } : {}),
    ...(printOptions ? { printOptions } : {}),
    ...(headerFooter ? { headerFooter } : {}),
    ...(rowBreaks.length ? { rowPageBreaks: rowBreaks } : {}),
    ...(columnBreaks.length ? { columnPageBreaks: columnBreaks } : {}),
    ...(protection ? { protection } : {}),
    ...(scenarios.length ? { scenarios } : {}),
    ...(ignored.length ? { ignoredNumberAsText: ignored } : {}),
    ...(open.length ? { openAreas: open } : {}),
    ...(errors.length || ranges.length
      ? { keptAreas: { ignoredErrors: errors.map(placesOf), protectedRanges: ranges.map(placesOf) } }
      : {}),
  }
}

/** Characters as people count them from the width that files hold, which has room at the sides. */
export function charactersFromFileWidth(width: number): number {
  // Takes seven pixels for a character and five for the sides. A width of 8.7109375 makes 61
  // pixels, less 5 is 56, which gives 8 characters. Rounding to whole pixels comes first, so small
  // inaccuracies of the file vanish; widths narrower than the sides end at 0 rather than below.
  return Math.max(0, Math.round(((Math.round(7 * width) - 5) / 7) * 100) / 100)
}

/**
 * The way back from `charactersFromFileWidth`, cut down to steps of 1/256. 8 characters make 61/7,
 * about 8.7143, which becomes 2230/256 = 8.7109375, and the other function turns that into 8
 * again.
 */
export function fileWidthFromCharacters(characters: number): number {
  return Math.trunc(((7 * characters + 5) / 7) * 256) / 256
}

/** What a column without a width has. Where only its characters are given, its margins come to them, and 8 pixels make a step. */
function usualWidth(root: XmlNode, digit: number): number {
  const format = childOf(root, 'sheetFormatPr')?.attributes
  const characters = numberOf(format?.baseColWidth) ?? 8
  // An explicit default width wins. Otherwise, with digits 7 pixels wide, 8 characters come to 61
  // pixels, go up to 64, and yield 64/7, about 9.14.
  return numberOf(format?.defaultColWidth) ?? (Math.ceil((characters * digit + 5) / 8) * 8) / digit
}

/** `digit` is the width of one in the default font. */
export function readColumns(root: XmlNode, digit: number): ColumnFormat[] {
  // Must be the same width that the sheet's default comes from, since a column left without a
  // width below falls back on that default.
  const usual = usualWidth(root, digit)
  // Columns that only have a look say the usual width too.
  const isUsual = (width: string) => Math.abs(Number(width) - usual) < 0.01
  // Entries that start before the first column or end before they start are dropped, and the rest
  // are put in order of their first column.
  return childrenOf(childOf(root, 'cols'), 'col')
    .map(({ attributes }): ColumnFormat => {
      // `rest` collects the attributes that have no field of their own here, so that they can be
      // carried along as text.
      const { min, max, width, customWidth, hidden, style, outlineLevel, collapsed, ...rest } = attributes
      const kept = Object.entries(rest).map(([name, value]) => ` ${name}="${value}"`)
      // Files count columns from 1, the format from 0, and nothing goes past column 16384: min 3
      // and max 20000 become 2 and 16383. A missing `max` means one column. The width is left out
      // if absent, or if it is the usual one and not marked as custom. Style numbers move up by
      // one, so 3 becomes 4, while 0 or none leaves the style out.
      return {
        first: (numberOf(min) ?? 1) - 1,
        last: Math.min(numberOf(max) ?? numberOf(min) ?? 1, 16384) - 1,
        ...(width === undefined || (!isOn(customWidth) && isUsual(width))
          ? {}
          : { width: toGridWidth(Number(width), digit) }),
        ...(isOn(customWidth) ? { customWidth: true } : {}),
        ...(isOn(hidden) ? { hidden: true } : {}),
        ...(Number(style) ? { style: Number(style) + 1 } : {}),
        ...(Number(outlineLevel) ? { outline: Number(outlineLevel) } : {}),
        ...(isOn(collapsed) ? { collapsed: true } : {}),
        ...(kept.length ? { attributes: kept.join('') } : {}),
      }
    })
    .filter(({ first, last }) => first >= 0 && last >= first)
    .sort((one, other) => one.first - other.first)
}

/** Scale and page numbers are reported only while the file's switch says that they count. */
function readPageSetup(root: XmlNode): PageSetup | undefined {
  const attributes = childOf(root, 'pageSetup')?.attributes
  // The switch stands in the sheet's properties and not on the page setup element, which is why
  // the whole root is passed in.
  const fits = isOn(childOf(childOf(root, 'sheetPr'), 'pageSetUpPr')?.attributes.fitToPage)
  // The switch alone is enough for a result: without a page setup element it yields one page by
  // one.
  if (!attributes && !fits) return undefined
  const { orientation, paperSize, scale, fitToWidth, fitToHeight } = attributes ?? {}
  // A page count of 0 is kept, because only a missing number becomes 1; a scale or paper size of 0
  // is treated as not given.
  const setup: PageSetup = {
    ...(orientation === 'portrait' || orientation === 'landscape' ? { orientation } : {}),
    ...(numberOf(paperSize) ? { paperSize: Number(paperSize) } : {}),
    ...(fits
      ? { fitToWidth: numberOf(fitToWidth) ?? 1, fitToHeight: numberOf(fitToHeight) ?? 1 }
      : numberOf(scale)
        ? { scale: Number(scale) }
        : {}),
  }
  // A page setup element with nothing usable in it counts as none.
  return Object.keys(setup).length ? setup : undefined
}

function readPageMargins(node: XmlNode | undefined): PageMargins | undefined {
  if (!node) return undefined
  const names = ['left', 'right', 'top', 'bottom', 'header', 'footer'] as const
  // A side without a readable number is left out, but a margin of 0 stays. An element with no
  // readable side gives an empty object, not undefined.
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = numberOf(node.attributes[name])
      return value === undefined ? [] : [[name, value]]
    }),
  )
}

function readPrintOptions(node: XmlNode | undefined): PrintOptions | undefined {
  if (!node) return undefined
  const { gridLines, headings, horizontalCentered, verticalCentered } = node.attributes
  // Once the element exists, all four switches are reported, including those that are off.
  return {
    printGridLines: isOn(gridLines),
    printHeadings: isOn(headings),
    horizontalCentered: isOn(horizontalCentered),
    verticalCentered: isOn(verticalCentered),
  }
}

function readHeaderFooter(node: XmlNode | undefined): HeaderFooter | undefined {
  if (!node) return undefined
  // The name serves both as the tag to look for and as the key of the result. An element without
  // text is still reported, unlike one that is absent.
  const text = (name: keyof HeaderFooter) => {
    const child = childOf(node, name)
    return child ? { [name]: child.text } : {}
  }
  const { differentOddEven, differentFirst, scaleWithDoc, alignWithMargins } = node.attributes
  // The first two switches are off by default and noted when on; the last two are on by default
  // and noted when off.
  return {
    ...text('oddHeader'),
    ...text('oddFooter'),
    ...text('evenHeader'),
    ...text('evenFooter'),
    ...text('firstHeader'),
    ...text('firstFooter'),
    ...(isOn(differentOddEven) ? { differentOddEven: true } : {}),
    ...(isOn(differentFirst) ? { differentFirst: true } : {}),
    ...(isOn(scaleWithDoc, true) ? {} : { scaleWithDoc: false }),
    ...(isOn(alignWithMargins, true) ? {} : { alignWithMargins: false }),
  }
}

/** A break's number counts the rows before it, so that the page ends after the index below. */
function readBreaks(node: XmlNode | undefined): number[] {
  // Only breaks set by hand are taken, and a break numbered 0 has no row before it and is dropped.
  // Number 10 becomes index 9. The comparison is numeric because a plain sort would compare as
  // text and put 10 before 9.
  return childrenOf(node, 'brk')
    .filter(({ attributes }) => isOn(attributes.man) && numberOf(attributes.id))
    .map(({ attributes }) => Number(attributes.id) - 1)
    .sort((one, other) => one - other)
}

/**
 * Several areas share one attribute, parted by white space. Without the attribute the list is
 * empty, and the element adds nothing when lists are joined.
 */
const placesOf = ({ attributes }: XmlNode): readonly string[] => (attributes.sqref ?? '').split(/\s+/).filter(Boolean)

/** The others ask for a password, or for who somebody is. */
const isOpenToAll = ({ attributes, children }: XmlNode): boolean =>
  !attributes.password && !attributes.hashValue && !attributes.securityDescriptor && !children.length

function readSheetProtection(node: XmlNode | undefined): SheetProtection | undefined {
  if (!node) return undefined
  const hash = readPasswordHash(node.attributes)
  // Every flag of the table gets a value, taken from the table where the file is silent. True
  // means that the action is forbidden.
  const flags = Object.entries(SHEET_PROTECTION_FLAGS).map(([name, absent]) => [
    name,
    isOn(node.attributes[name], absent),
  ])
  // `enabled` depends on the `sheet` attribute alone, so flags and hash survive even while the
  // protection is off.
  return { enabled: isOn(node.attributes.sheet), ...Object.fromEntries(flags), ...(hash ? { hash } : {}) }
}

function readScenarios(node: XmlNode | undefined): Scenario[] {
  // Ids follow the position in the file, since names may be missing or repeated.
  return childrenOf(node, 'scenario').map((scenario, index) => {
    const { name = '', comment } = scenario.attributes
    // Inputs marked as deleted are skipped. Text that reads as a finite number becomes one; the
    // check for blanks is needed because `Number('')` is 0. If a cell is named twice, its last
    // value holds.
    const values = childrenOf(scenario, 'inputCells')
      .filter(({ attributes }) => !isOn(attributes.deleted))
      .map(({ attributes: { r = '', val = '' } }) => [
        r,
        val.trim() !== '' && Number.isFinite(Number(val)) ? Number(val) : val,
      ])
    return { id: `scenario-${index + 1}`, name, values: Object.fromEntries(values), ...(comment ? { comment } : {}) }
  })
}
