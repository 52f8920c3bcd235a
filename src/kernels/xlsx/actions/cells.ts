/*
 * Writes and clears single cells and ranges, then lets what surrounds them follow: number formats,
 * tables, lists and pivot tables. What a later step needs from the old state, such as the value
 * before, the format that the old formula gave and the open lists, must be read before the write
 * destroys it. Content goes through the writers for single cells, which also drop old formulas and
 * mark cells for calculation. Steps that look at the new content come after that, and long ranges
 * yield between bands of rows.
 */
import { type CellInput, withoutFill } from '@/spreadsheet/session/model'
import { numberKind, withTwoDecimals } from '@/text/numbers'
import type { Steps } from '@/kernels/frame'
import { type Area, arrayAt, bandsOf, encloses, type Scalar, type Sheet } from '../store'
import { occupiedAreas } from '../pivots/built-pivot'
import { removeComments } from './comments'
import { changeStyles } from './formats'
import { growLists, openLists } from './list-growth'
import { cutRanges } from './rules'
import { growTable, growTableUnder } from './table-growth'
import { forgetFormulas, refusePivotPart, releaseCovered, repeatedArea } from './target-area'
import { checkInput } from './validation'
import { removePivot } from './whole-pivots'
import {
  clearFormula,
  inheritStyle,
  MOST_LINKED,
  ownNumberFormat,
  setExtras,
  writeCell,
  writeFormula,
  writeRuns,
  writeStyle,
} from './cell-input'
import { type ActionContext, type ActionHandlers, areaOf, areaSize, cellOf } from './context'

const ROWS_AT_ONCE = 512

export const cellHandlers: ActionHandlers = {
  *'cell.set'({ sheet: reference, address, cell, validateInput }, context) {
    const sheet = context.edit(reference)
    const { row, column } = cellOf(address)
    // Only new content is refused inside a pivot table; a style, link or note alone passes.
    if (cell.value !== undefined || cell.formula || cell.richText) {
      refusePivotPart(sheet, { top: row, left: column, bottom: row, right: column })
    }
    // A warning doesn't keep the cell from being written. It goes back to the caller together with
    // the count.
    const inputWarning = validateInput ? checkInput(context, sheet, row, column, cell) : undefined
    const before = sheet.cells.value(row, column)
    const lists = validateInput && openLists(context, sheet, { top: row, bottom: row, left: column, right: column })
    // Looks at the formula that is about to be replaced, so it can't move below the write.
    const given = givenFormat(context, sheet, row, column)
    // A populated cell no longer takes the format of its row or column. It has to be copied while
    // the cell may still be empty.
    inheritStyle(context, sheet, row, column)
    writeCell(context, sheet, row, column, cell)
    if (validateInput || isUnformatted(cell)) showResult(context, sheet, row, column, given)
    if (validateInput) {
      growTable(context, sheet, row, column)
      showDecimals(context, sheet, row, column, before)
      // Copies the format of the first cell downwards, so that cell must have received its own
      // from `showResult` by now.
      showAllResults(context, sheet, row, column)
      if (lists) yield* growLists(context, sheet, lists)
    }
    return inputWarning ? { count: 1, result: { inputWarning } } : 1
  },

  'cell.richText.set'({ sheet: reference, address, runs }, context) {
    const { row, column } = cellOf(address)
    writeRuns(context, context.edit(reference), row, column, runs)
    return 1
  },

  *'range.setCells'({ sheet: reference, range, cells: matrix, options = {} }, context) {
    const sheet = context.edit(reference)
    const height = matrix.length
    const width = matrix.reduce((widest, row) => Math.max(widest, row.length), 0)
    // Rows may differ in length, and the longest sets the width. Without any cell there is nothing
    // to repeat, and the remainders below would divide by zero.
    if (!width) return 0
    const target = repeatedArea(areaOf(range), height, width)
    const source = options.translateFormulas && options.sourceStart ? cellOf(options.sourceStart) : undefined
    // What is pasted comes from somewhere.
    const lists = options.sourceStart && openLists(context, sheet, target)
    // Has to precede the first write, since `clearFormula` throws at a cell that an array still
    // fills.
    releaseCovered(context, sheet, target)
    for (let row = target.top; row <= target.bottom; row++) {
      if (row % ROWS_AT_ONCE === 0) yield (row - target.top) / height
      const line = matrix[(row - target.top) % height]!
      for (let column = target.left; column <= target.right; column++) {
        const offset = (column - target.left) % width
        // A missing cell counts as an empty record. Without a source that leaves the content
        // alone; with one it empties the cell, because the record stands for the whole.
        const cell = line[offset] ?? {}
        if (!source) {
          // Only a cell that receives content takes on the look of its row or column. 0 and false
          // are content, an empty string is not, and a style of null asks for no look at all.
          if (cell.style !== null && (cell.formula || (cell.value ?? '') !== '' || cell.richText?.length))
            inheritStyle(context, sheet, row, column)
          const before = sheet.cells.value(row, column)
          writeCell(context, sheet, row, column, cell)
          if (isUnformatted(cell)) showResult(context, sheet, row, column)
          if (options.sourceStart && !cell.style?.numberFormat) showDecimals(context, sheet, row, column, before)
          continue
        }
        // Each repetition is translated from the original cell. With a source row of 4 and 2
        // lines, the fourth row of the target comes from row 4 + 3 % 2 = 5.
        const from = { row: source.row + ((row - target.top) % height), column: source.column + offset }
        writeWholeCell(context, sheet, row, column, cell, from)
      }
    }
    forgetFormulas(sheet, target)
    growTableUnder(context, sheet, target)
    if (lists) yield* growLists(context, sheet, lists)
    return areaSize(target)
  },

  *'range.clear'({ sheet: reference, range, applyTo, onlyShown = false }, context) {
    const sheet = context.edit(reference)
    const area = areaOf(range)
    switch (applyTo) {
      case 'contents': {
        const count = yield* clearContents(context, sheet, area, onlyShown)
        removeCleared(context, sheet, area)
        return count
      }
      case 'formats':
        return yield* clearFormats(context, sheet, area, onlyShown)
      case 'fill':
        return yield* changeStyles(context, sheet, area, withoutFill, onlyShown)
      case 'comments':
        return clearExtras(sheet, area, 'note') + removeComments(context, sheet, area)
      case 'hyperlinks':
        return clearExtras(sheet, area, 'hyperlink')
      case 'all': {
        // Only emptied cells are counted for `all`; formats, links, notes and rules that go as
        // well don't add to the number.
        const count = yield* clearContents(context, sheet, area, onlyShown)
        removeCleared(context, sheet, area)
        yield* clearFormats(context, sheet, area, onlyShown)
        clearExtras(sheet, area, 'hyperlink')
        clearExtras(sheet, area, 'note')
        removeComments(context, sheet, area)
        // Validation rules go with `all` alone: clearing only the contents leaves them for the
        // next input.
        cutRanges(context, sheet, [area], 'dataValidations')
        return count
      }
    }
  },

  'hyperlink.set'({ sheet: reference, address, hyperlink }, context) {
    const sheet = context.edit(reference)
    const { row, column } = cellOf(address)
    // `writeCell` drops a link that is too long without a word, whereas here the link is the whole
    // request and the caller is told. A link without a target counts as length 0.
    if ((hyperlink?.target ?? '').length > MOST_LINKED) {
      throw new Error(`A link has at most ${MOST_LINKED.toLocaleString('en-US')} characters`)
    }
    setExtras(sheet, row, column, { ...sheet.cells.extras(row, column), hyperlink })
    return 1
  },

  'note.set'({ sheet: reference, address, note }, context) {
    const { row, column } = cellOf(address)
    // An empty note becomes null, which removes the note; undefined would leave it in place.
    writeCell(context, context.edit(reference), row, column, { note: note || null })
    return 1
  },
}

/** Whether a cell is given a formula, and no word on how its numbers look. */
const isUnformatted = ({ formula, style }: CellInput) => Boolean(formula) && style?.numberFormat === undefined

/** The number format that a cell has only because its formula gave it. */
function givenFormat(context: ActionContext, sheet: Sheet, row: number, column: number): string | undefined {
  // Positive numbers are formulas of the cell itself, negative ones mark cells that an array
  // fills, and 0 is none.
  const formula = sheet.cells.formula(row, column)
  const own = formula > 0 ? ownNumberFormat(context, sheet, row, column) : undefined
  return own && context.engine.resultFormat(formula, { sheet: sheet.key, row, column }) === own ? own : undefined
}

/** How the cell looks that a formula only repeats; nothing for other formulas. */
function repeatedFormat(context: ActionContext, sheet: Sheet, row: number, column: number): string | undefined {
  const { engine, workbook } = context
  const place = { sheet: sheet.key, row, column }
  // Exactly one reference to exactly one cell passes: A1 does, while A1+B1 and A1:A3 don't.
  const [area, ...more] = engine.references(engine.source(sheet.cells.formula(row, column), row, column), place) ?? []
  const from = area && workbook.sheet(area.sheet)
  if (!from || more.length || area.top !== area.bottom || area.left !== area.right) return undefined
  // `ownNumberFormat` gives nothing for General. It is spelled out here so that it can replace a
  // format left by the formula before.
  return ownNumberFormat(context, from, area.top, area.left) ?? 'General'
}

/**
 * A typed formula that gives a date, money or a percentage shows it, unless the cell has a number format of its own. What
 * the formula before gave, `given`, is none.
 */
function showResult(context: ActionContext, sheet: Sheet, row: number, column: number, given?: string): void {
  const formula = sheet.cells.formula(row, column)
  if (formula <= 0) return
  const own = ownNumberFormat(context, sheet, row, column)
  // A format that someone chose stays. One that equals `given` came from the old formula and may
  // be replaced.
  if (own && own !== given) return
  const numberFormat =
    context.engine.resultFormat(formula, { sheet: sheet.key, row, column }) ??
    (own && repeatedFormat(context, sheet, row, column))
  if (numberFormat && numberFormat !== own) writeStyle(context, sheet, row, column, { numberFormat })
}

/** What a formula fills below its cell looks like that one. Columns beside it may hold something else. */
function showAllResults(context: ActionContext, sheet: Sheet, row: number, column: number): void {
  const formula = sheet.cells.formula(row, column)
  const isMany = formula > 0 && context.workbook.formulas.get(formula).kind === 'dynamic'
  const numberFormat = isMany ? ownNumberFormat(context, sheet, row, column) : undefined
  if (!numberFormat) return
  // How far the results reach is known only after calculating. The return above spares that work
  // when there is no format to copy.
  context.calculate()
  const bottom = arrayAt(sheet.arrays, row, column)?.[1].bottom ?? row
  for (let below = row + 1; below <= bottom; below++) {
    // Cells below that have a number format already keep it.
    if (!ownNumberFormat(context, sheet, below, column)) writeStyle(context, sheet, below, column, { numberFormat })
  }
}

/** Rows above a new number in which others of its list are looked for. */
const MOST_GAPS = 100

/**
 * A typed or pasted number shows its decimals below whole ones, whose format would round it. Where that has rounded the
 * number before it already, people want it so; and a word that is corrected to the number it was keeps the cell's look.
 */
function showDecimals(context: ActionContext, sheet: Sheet, row: number, column: number, before: Scalar): void {
  const { cells } = sheet
  const value = cells.value(row, column)
  // Leaves constants with a fraction; whole numbers and results of formulas are not touched.
  if (typeof value !== 'number' || Number.isInteger(value) || cells.formula(row, column) !== 0) return
  if (typeof before === 'string') return
  const numberFormat = ownNumberFormat(context, sheet, row, column)
  const longer = numberFormat && withTwoDecimals(numberFormat)
  if (!longer) return
  // A share counts in percent: 0.25 is whole as 25%, 0.255 is not.
  const unit = numberKind(numberFormat) === 'share' ? 100 : 1
  // Rounding to 15 digits removes the noise of binary fractions: 0.07 * 100 gives
  // 7.000000000000001, which must pass as 7.
  const isWhole = (number: number) => Number.isInteger(Number((number * unit).toPrecision(15)))
  let last: Scalar = before
  // The cell's own earlier number decides if there was one. Otherwise the nearest number above
  // with the same format does, at most 100 rows up.
  for (let above = row - 1; typeof last !== 'number' && above >= Math.max(0, row - MOST_GAPS); above--) {
    if (ownNumberFormat(context, sheet, above, column) === numberFormat) last = cells.value(above, column)
  }
  // Below 12, a typed 3.5 gets the longer format. Below 12.5 it doesn't, as the short format has
  // rounded there already.
  if (typeof last === 'number' && isWhole(last) && !isWhole(value)) {
    writeStyle(context, sheet, row, column, { numberFormat: longer })
  }
}

/** Writes a record that stands for the whole cell: what it doesn't have, the cell loses. */
function writeWholeCell(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  cell: CellInput,
  from: { readonly row: number; readonly column: number },
): void {
  const { formula, ...rest } = cell
  // A cell that another one's formula filled brings its look only.
  const content: CellInput =
    cell.formulaType === 'spill' ? { value: null } : formula ? {} : { value: rest.value ?? null }
  // `writeStyle` merges into the style that the cell has, so the old one is taken off first or
  // parts of it would show through.
  sheet.cells.setStyle(row, column, 0)
  writeCell(context, sheet, row, column, {
    ...content,
    ...(rest.richText && cell.formulaType !== 'spill' ? { richText: rest.richText } : {}),
    style: rest.style ?? null,
    hyperlink: rest.hyperlink ?? null,
    note: rest.note ?? null,
  })
  if (!formula) return
  const { engine } = context
  const place = { sheet: sheet.key, ...from }
  // The formula is read where it came from, moved to its new place and turned back into text: =A1
  // taken from B1 to B3 becomes =A3.
  const source = engine.read(formula, place).source
  writeFormula(
    context,
    sheet,
    row,
    column,
    engine.textOf(engine.translate(source, place, { sheet: sheet.key, row, column })),
  )
}

/** Empties cells and keeps their looks, links and notes. Cells that a formula outside fills stay. */
export function* clearContents(context: ActionContext, sheet: Sheet, area: Area, onlyShown: boolean): Steps<number> {
  const { rowFormats } = context.workbook
  // With `onlyShown` no arrays are released beforehand, so `clearFormula` still throws at one of
  // fixed size that spans several cells.
  if (onlyShown) refusePivotPart(sheet, area)
  else releaseCovered(context, sheet, area)
  let count = 0
  for (const [band, done] of bandsOf(area, sheet.cells.usedArea()?.bottom ?? -1)) {
    yield done
    sheet.cells.forEachIn(band, (row, column) => {
      // The mark set by a filter is what counts; rows hidden in another way are emptied too.
      if (onlyShown && rowFormats.get(sheet.cells.rowFormat(row)).filtered) return
      const formula = sheet.cells.formula(row, column)
      if (formula < 0 && sheet.arrays.get(-formula)?.dynamic) return
      // In the first cell of a dynamic array this also empties the cells it filled. A formula
      // counts as emptied even if its value was null.
      if (formula) clearFormula(context, sheet, row, column)
      else if (sheet.cells.value(row, column) === null) return
      sheet.cells.setValue(row, column, null)
      context.workbook.dirty.add(sheet.key, row, column)
      count++
    })
  }
  return count
}

/** Pivot tables go with all of their cells. */
function removeCleared(context: ActionContext, sheet: Sheet, area: Area): void {
  for (const table of sheet.settings.pivotTables) {
    const cells = occupiedAreas(table)
    // `every` is true for an empty list, so without the check of the length a table that occupies
    // no cells would go with any clearing.
    if (cells.length && cells.every((one) => encloses(area, one))) removePivot(context, sheet, table)
  }
}

function* clearFormats(context: ActionContext, sheet: Sheet, area: Area, onlyShown: boolean): Steps<number> {
  const count = yield* changeStyles(context, sheet, area, () => undefined, onlyShown)
  // The number adds conditional formatting that was cut to the cells whose style changed.
  return count + cutRanges(context, sheet, [area], 'conditionalFormatting')
}

function clearExtras(sheet: Sheet, area: Area, name: 'note' | 'hyperlink'): number {
  let count = 0
  sheet.cells.forEachIn(area, (row, column) => {
    const extras = sheet.cells.extras(row, column)
    if (!extras?.[name]) return
    // `setExtras` drops entries that are undefined, and the whole record once none is left.
    setExtras(sheet, row, column, { ...extras, [name]: undefined })
    count++
  })
  return count
}
