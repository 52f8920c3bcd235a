/*
 * Finds what differs between two versions of the content. Cells lie in blocks of rows, and these
 * in one page per column; a block or page that both versions share as the same object is skipped
 * unread, so the cost follows the size of the change. The functions for areas, bytes, texts and
 * cells all walk the pages found this way. The comparisons of whole versions add checks of the
 * sheets' other fields and of the rows, which the pages don't cover, and differ in how far they
 * let formula results deviate.
 */
import type { SheetArea } from './dirty'
import { isPopulatedIn } from './grid'
import { type CellPage, OWN_TEXT, PAGE_ROWS, TEXT } from './page'
import type { Sheet } from './sheet'
import { styleKey } from './styles'
import type { TextTable } from './texts'
import type { WorkbookContent } from './workbook'

/**
 * One column's stretch of `PAGE_ROWS` rows. One side is undefined where just the other version has
 * the page, but never both.
 */
interface ChangedPage {
  readonly sheet: number
  readonly column: number
  /** The first row. */
  readonly top: number
  readonly before: CellPage | undefined
  readonly after: CellPage | undefined
}

/** The pages that differ between two versions. Costs next to nothing where little does. */
function* changedPages(before: WorkbookContent, after: WorkbookContent): Generator<ChangedPage, void> {
  // Sheets are paired by key, not by position, so a sheet that merely moved yields no pages.
  const old = new Map(before.sheets.map((sheet) => [sheet.key, sheet]))
  const pairs: [number, Sheet | undefined, Sheet | undefined][] = after.sheets.map((sheet) => [
    sheet.key,
    old.get(sheet.key),
    sheet,
  ])
  const kept = new Set(after.sheets.map(({ key }) => key))
  // Removed sheets come last, with nothing on the later side, so all their pages count as changed.
  for (const sheet of before.sheets) if (!kept.has(sheet.key)) pairs.push([sheet.key, sheet, undefined])
  for (const [sheet, one, other] of pairs) {
    for (const page of changedSheetPages(one, other)) yield { sheet, ...page }
  }
}

function* changedSheetPages(
  one: Sheet | undefined,
  other: Sheet | undefined,
): Generator<Omit<ChangedPage, 'sheet'>, void> {
  if (one === other || one?.cells === other?.cells) return
  const [oldBlocks, newBlocks] = [one?.cells.blocks ?? [], other?.cells.blocks ?? []]
  // Either list may be shorter or have gaps, so the longer one sets the range and a missing block
  // counts as one without pages.
  for (let index = 0; index < Math.max(oldBlocks.length, newBlocks.length); index++) {
    const [oldBlock, newBlock] = [oldBlocks[index], newBlocks[index]]
    if (oldBlock === newBlock) continue
    const width = Math.max(oldBlock?.pages.length ?? 0, newBlock?.pages.length ?? 0)
    for (let column = 0; column < width; column++) {
      const [before, after] = [oldBlock?.pages[column], newBlock?.pages[column]]
      if (before !== after) yield { column, top: index * PAGE_ROWS, before, after }
    }
  }
}

/** Areas that hold all cells that differ between two versions, and perhaps some more. */
export function changedAreas(before: WorkbookContent, after: WorkbookContent): SheetArea[] {
  const areas: SheetArea[] = []
  for (const { sheet, column, top } of changedPages(before, after)) {
    // A whole page is reported even if a single cell in it changed. `bottom` is inclusive, hence
    // the minus one.
    areas.push({ sheet, top, left: column, bottom: top + PAGE_ROWS - 1, right: column })
  }
  return areas
}

/** About how many bytes one version holds that the other doesn't. */
export function changedBytes(before: WorkbookContent, after: WorkbookContent): number {
  let bytes = 1000
  for (const { before: page } of changedPages(before, after)) {
    // Only what the earlier version holds is counted; a page that is new in the later one adds
    // nothing.
    if (!page) continue
    // With styles and texts but no formulas this is 9 + 4 + 40 = 53 per cell. A page of 100 such
    // cells with 2 extras adds 5300 + 400, which makes 6700 with the initial 1000.
    const perCell = 9 + (page.styles ? 4 : 0) + (page.formulas ? 4 : 0) + (page.texts ? 40 : 0)
    bytes += page.kinds.length * perCell + (page.extras?.size ?? 0) * 200
  }
  return bytes
}

/** Which of the texts with numbers below `end` stood in cells before and don't any more. */
export function removedTexts(before: WorkbookContent, after: WorkbookContent, end: number): ReadonlySet<number> {
  // One flag per text number: 1 while the text is thought to be gone.
  const isGone = new Uint8Array(end)
  const mark = ({ kinds, numbers }: CellPage, value: 0 | 1) => {
    for (let index = 0; index < kinds.length; index++) {
      if (kinds[index] === TEXT && numbers[index]! < end) isGone[numbers[index]!] = value
    }
  }
  // First every text on a changed earlier page is marked, then whatever still stands somewhere is
  // cleared. The order matters, as a text may have moved to another cell or sheet.
  for (const { before: page } of changedPages(before, after)) if (page) mark(page, 1)
  // The pass over all cells of the later version is the expensive part, and is spared when no text
  // is in question.
  if (isGone.includes(1)) {
    for (const { cells } of after.sheets) {
      for (const block of cells.blocks) for (const page of block?.pages ?? []) if (page) mark(page, 0)
    }
  }
  const gone = new Set<number>()
  for (let at = isGone.indexOf(1); at >= 0; at = isGone.indexOf(1, at + 1)) gone.add(at)
  return gone
}

/**
 * Whether two versions of a sheet differ in nothing but results of the formulas that `mayDiffer` accepts. Where other sheets
 * changed their shape, what refers to them `mayFollow`: formulas, charts and the like.
 */
export function hasSameSource(
  before: Sheet,
  after: Sheet,
  mayDiffer: (place: { readonly sheet: number; readonly row: number; readonly column: number }) => boolean,
  mayFollow = false,
): boolean {
  if (before === after) return true
  // Cells are compared page by page below, and the owner says nothing about the content.
  const { cells: _, owner: __, ...old } = before
  const { cells: ___, owner: ____, ...next } = after
  // Names of both sides, so that a field which just one of them has is noticed too.
  const names = Object.keys({ ...old, ...next }) as (keyof typeof old)[]
  if (!mayFollow && names.some((name) => old[name] !== next[name])) return false
  if (!hasSameRows(before.cells.blocks, after.cells.blocks)) return false
  for (const { column, top, before: one, after: other } of changedSheetPages(before, after)) {
    // A page on one side only counts as a difference, even if no cell in it is populated.
    if (!one || !other || one.kinds.length !== other.kinds.length) return false
    for (let index = 0; index < one.kinds.length; index++) {
      // `Object.is` takes NaN as equal to itself, which `===` would not, and tells 0 from -0.
      const isSameResult =
        one.kinds[index] === other.kinds[index] &&
        Object.is(one.numbers[index], other.numbers[index]) &&
        one.texts?.[index] === other.texts?.[index]
      const [formula, next] = [one.formulas?.[index] ?? 0, other.formulas?.[index] ?? 0]
      // With `mayFollow`, formula 3 may become formula 7, but a cell may neither gain nor lose its
      // formula.
      if (formula !== next && !(mayFollow && formula > 0 && next > 0)) return false
      if ((one.styles?.[index] ?? 0) !== (other.styles?.[index] ?? 0)) return false
      if (one.extras?.get(index) !== other.extras?.get(index)) return false
      // A differing result is accepted only in a cell with a formula, and `mayDiffer` is asked
      // about no other cells.
      if (!isSameResult && (!formula || !mayDiffer({ sheet: after.key, row: top + index, column }))) return false
    }
  }
  return true
}

/** Whether the same cells of the same sheets have formulas. */
export function hasSameFormulaCells(before: WorkbookContent, after: WorkbookContent): boolean {
  // A sheet that went is a difference even if it had no formulas; an added one matters only if it
  // has some.
  if (before.sheets.some(({ key }) => !after.sheets.some((sheet) => sheet.key === key))) return false
  for (const { before: one, after: other } of changedPages(before, after)) {
    for (let index = 0; index < PAGE_ROWS; index++) {
      // Only presence is compared: formula 3 against 7 is the same here, 0 against 7 is not.
      if ((one?.formulas?.[index] ?? 0) > 0 !== (other?.formulas?.[index] ?? 0) > 0) return false
    }
  }
  return true
}

/** Whether two versions say the same, whatever their formulas resulted in. */
export function isSameContent(before: WorkbookContent, after: WorkbookContent, texts: TextTable): boolean {
  // The generator stops at the first differing cell, so the rest isn't read.
  return hasSameFrame(before, after) && changedCells(before, after, texts).next().done === true
}

/** Whether two versions differ in nothing but cells. */
export function hasSameFrame(before: WorkbookContent, after: WorkbookContent): boolean {
  const { sheets: oldSheets, moves: _, ...old } = before
  const { sheets, moves: __, ...rest } = after
  if (!isSame(old, rest) || sheets.length !== oldSheets.length) return false
  // Here sheets are paired by position, and their keys are among the compared parts, so a changed
  // order is a difference.
  return sheets.every((sheet, index) => {
    const { cells, owner: _, ...parts } = sheet
    const { cells: oldCells, owner: __, ...oldParts } = oldSheets[index]!
    return (sheet === oldSheets[index] || isSame(oldParts, parts)) && hasSameRows(oldCells.blocks, cells.blocks)
  })
}

/** The cells that say something else, whatever their formulas resulted in. */
export function* changedCells(
  before: WorkbookContent,
  after: WorkbookContent,
  texts: TextTable,
): Generator<{ readonly sheet: number; readonly row: number; readonly column: number }, void> {
  for (const { sheet, column, top, before: one, after: other } of changedPages(before, after)) {
    for (let index = 0; index < PAGE_ROWS; index++) {
      if (!isSameCell(one, other, index, texts)) yield { sheet, row: top + index, column }
    }
  }
}

function isSame(one: object, other: object): boolean {
  const names = new Set([...Object.keys(one), ...Object.keys(other)])
  for (const name of names) {
    const [a, b] = [one[name as never], other[name as never]] as [unknown, unknown]
    // Identity is tried first; the keys are built only for values that are different objects and
    // may still say the same.
    if (a !== b && comparable(a) !== comparable(b)) return false
  }
  return true
}

/**
 * The entries of a Map are not properties of it, so they are laid out as a list.
 */
const comparable = (value: unknown) => styleKey(value instanceof Map ? [...value] : value)

function hasSameRows(one: Sheet['cells']['blocks'], other: Sheet['cells']['blocks']): boolean {
  for (let index = 0; index < Math.max(one.length, other.length); index++) {
    // A block without row entries is equal to one whose entries are all 0.
    const [a, b] = [one[index]?.rows, other[index]?.rows]
    if (a === b) continue
    for (let row = 0; row < PAGE_ROWS; row++) if ((a?.[row] ?? 0) !== (b?.[row] ?? 0)) return false
  }
  return true
}

/** Whether a cell of one page says the same as one of another, in the same row unless another one is given. */
export function isSameCell(
  one: CellPage | undefined,
  other: CellPage | undefined,
  index: number,
  texts: TextTable,
  otherIndex = index,
): boolean {
  const isThere = one !== undefined && isPopulatedIn(one, index)
  // Two unpopulated cells are the same, whether their page exists or not.
  if (isThere !== (other !== undefined && isPopulatedIn(other, otherIndex))) return false
  if (!isThere || !other) return true
  const formula = one.formulas?.[index] ?? 0
  if (
    formula !== (other.formulas?.[otherIndex] ?? 0) ||
    (one.styles?.[index] ?? 0) !== (other.styles?.[otherIndex] ?? 0)
  )
    return false
  const extras = one.extras?.get(index)
  const otherExtras = other.extras?.get(otherIndex)
  // Missing extras equal empty ones.
  if (extras !== otherExtras && styleKey(extras ?? {}) !== styleKey(otherExtras ?? {})) return false
  // The formulas are equal at this point, so the results are left out of the comparison.
  if (formula) return true
  // A text may stand in the shared table or in the page itself. Comparing the resolved strings
  // makes both forms equal when they read the same.
  const textOf = (page: CellPage, at: number) =>
    page.kinds[at] === TEXT ? texts.get(page.numbers[at]!) : page.kinds[at] === OWN_TEXT ? page.texts![at] : undefined
  const text = textOf(one, index)
  const [number, otherNumber] = [one.numbers[index]!, other.numbers[otherIndex]!]
  if (text !== undefined)
    return text === textOf(other, otherIndex) && texts.runsOf(number) === texts.runsOf(otherNumber)
  return one.kinds[index] === other.kinds[otherIndex] && Object.is(number, otherNumber)
}
