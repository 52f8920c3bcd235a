/*
 * Copies a source range over a target range, repeating the source where the target is larger, and
 * offers the copying of single cells and of rules to other code. The range action first fixes
 * which source rows and columns count, keeps the workbook as it is, then reads from the old
 * versions of the sheets while it writes to the new one. Rules and sparklines go first, cells
 * follow one by one, and heights, list growth, arrays and merges come last because they build on
 * the written cells. Plain helpers map places between source and target; the closures that rewrite
 * formulas remember their results for the length of one copy.
 */
import {
  type ConditionalFormat,
  type DataValidation,
  type RecognizedInput,
  recognizeNumberInput,
  recognizeWholeDate,
} from '@/spreadsheet/session/model'
import { regionOf } from '@/text/numbers'
import {
  type Area,
  CellError,
  contains,
  encloses,
  type Scalar,
  type Sheet,
  intersection,
  LAST_COLUMN,
  LAST_ROW,
} from '../store'
import { followLook, followText } from './automatic-heights'
import { growLists, openLists } from './list-growth'
import { clearFormula, fillArray, inheritStyle, ownNumberFormat, setExtras, writeStyle } from './cell-input'
import { forgetFormulas, releaseCovered, repeatedArea } from './target-area'
import { type ActionContext, type ActionHandlers, areaOf, areaSize } from './context'
import { cutRanges, withRanges } from './rules'
import { copySparklines } from './sparklines'
import { columnFormatAt, formatColumns, formatRows } from './row-column-formats'
import { parseArea, areaName } from '../package/references'

/** What of a cell is copied. */
export interface CopiedParts {
  /**
   * Left out, value and formula of the target stay. 'formulas' brings constants along too, while
   * 'values' writes the result in place of a formula.
   */
  readonly content?: 'formulas' | 'values'
  readonly style?: boolean
  readonly links?: boolean
  readonly notes?: boolean
}

export const WHOLE_CELL: CopiedParts = { content: 'formulas', style: true, links: true, notes: true }

/**
 * Copies a cell. Relative references move along, because formulas stand in the grid by their relative form. `from` may be
 * an older version of the sheet that is written.
 */
export function copyCell(
  context: ActionContext,
  from: Sheet,
  sourceRow: number,
  sourceColumn: number,
  to: Sheet,
  row: number,
  column: number,
  { content, style, links, notes }: CopiedParts,
): void {
  const { workbook } = context
  if (style) {
    // followLook compares the target's look with the new one, so it has to run before setStyle
    // replaces the old look.
    const look = from.cells.style(sourceRow, sourceColumn)
    followLook(context, to, row, to.cells.style(row, column), look)
    to.cells.setStyle(row, column, look)
  }
  if (links || notes) {
    const source = from.cells.extras(sourceRow, sourceColumn)
    const extras = to.cells.extras(row, column)
    if (source || extras) {
      // Extras of the target that aren't asked for stay. A link or note that the source lacks is
      // written as undefined and so takes the target's own away.
      setExtras(to, row, column, {
        ...extras,
        ...(links ? { hyperlink: source?.hyperlink } : {}),
        ...(notes ? { note: source?.note } : {}),
      })
    }
  }
  if (!content) return
  if (!style && from.cells.isPopulated(sourceRow, sourceColumn)) inheritStyle(context, to, row, column)
  // The old formula goes first on every path below, whether a formula, a text or a plain value
  // takes its place.
  clearFormula(context, to, row, column)
  const formula = from.cells.formula(sourceRow, sourceColumn)
  const value = from.cells.value(sourceRow, sourceColumn)
  // A positive number is a formula of the cell itself; a negative one marks a cell that an array
  // elsewhere fills. Formulas of data tables don't come along: they drop through to the code
  // below, which writes their result as a plain value.
  if (content === 'formulas' && formula > 0) {
    const { kind } = workbook.formulas.get(formula)
    if (kind !== 'dataTable') {
      // The source's result is written with the formula, and the cell is marked dirty so that the
      // next calculation replaces it with the right one for its new place.
      to.cells.setResult(row, column, value)
      to.cells.setFormula(row, column, formula)
      workbook.dirty.add(to.key, row, column)
      return
    }
  }
  // A page holds 256 rows, so row 300 stands at 300 & 255 = 44 in its page. A text with runs is
  // written by its number among the workbook's texts, because the string alone would lose them.
  const page = from.cells.pageAt(sourceRow, sourceColumn)
  const runs =
    typeof value === 'string' && !formula ? workbook.texts.runsOf(page!.numbers[sourceRow & 255]!) : undefined
  // When formulas are copied, a cell that an array fills gets null: its value belongs to the
  // array, which copyArrays or a calculation has to fill in again.
  if (runs) to.cells.setText(row, column, page!.numbers[sourceRow & 255]!)
  else to.cells.setValue(row, column, content === 'formulas' && formula < 0 ? null : value)
  followText(context, to, row, column)
  workbook.dirty.add(to.key, row, column)
}

const ROWS_AT_ONCE = 512

export const copyHandlers: ActionHandlers = {
  *'range.copy'(action, context) {
    const { sourceSheet, targetSheet, operation, skipBlanks = false, transpose = false } = action
    // Money that is raised by a plain factor stays money.
    const mode = operation && (action.mode ?? 'all') === 'all' ? 'formulas' : (action.mode ?? 'all')
    // Whole columns shrink to the used cells here, so later steps that need to know whether whole
    // rows were named must parse the action's address again.
    const source = limited(context.sheet(sourceSheet), areaOf(action.sourceRange))
    // From here on, `rows` lists the source rows to copy from the top down, and undefined means
    // all of them. An empty list ends the action before anything is changed.
    const rows = action.onlyShown ? shownRows(context, context.sheet(sourceSheet), source) : undefined
    if (rows?.length === 0) return 0
    const height = rows?.length ?? source.bottom - source.top + 1
    const width = source.right - source.left + 1
    // A transposed source of 2 rows by 5 columns takes up 5 rows by 2 columns, hence the swapped
    // sizes.
    const target = repeatedArea(areaOf(action.targetRange), transpose ? width : height, transpose ? height : width)
    // The source as it is now, whatever is written over it.
    context.workbook.keep()
    // Both are got before `edit`, so that an overlapping target can't change what is still to be
    // read. `before` supplies the old numbers and formulas that an operation combines with.
    const from = context.sheet(sourceSheet)
    const before = context.sheet(targetSheet)
    const to = context.edit(targetSheet)
    if (mode === 'columnWidths') {
      // Widths go once to as many columns as the source has, however wide the target is. A source
      // column without a format of its own resets the target's width.
      const last = target.left + width - 1
      formatColumns(context, to, target.left, last, (format, column) => {
        const own = columnFormatAt(from, column - target.left + source.left)
        return { ...format, width: own?.width, customWidth: own?.customWidth }
      })
      return width
    }
    if (mode === 'validation' || mode === 'all') copyRules(context, from, source, to, target, { mode, transpose, rows })
    if (mode === 'validation') return areaSize(target)
    if (mode === 'all') copySparklines(context, from, source, to, target, { transpose, rows })
    // An operation with mode 'all' has become 'formulas' above, so it leaves the target's look,
    // links and notes alone.
    const parts: CopiedParts = {
      all: WHOLE_CELL,
      values: { content: 'values' as const },
      formulas: { content: 'formulas' as const },
      formats: { style: true },
      comments: { notes: true },
    }[mode]
    // Lists are noted before any cell is written, and are grown only after the loop has filled the
    // target.
    const lists = parts.content && openLists(context, to, target)
    if (parts.content) releaseCovered(context, to, target)
    // These closures are made once per copy, outside the loop, so that what they remember serves
    // all cells. `bound` is needed only when rows are left out, since otherwise formulas keep all
    // the cells that they read.
    const outside = formulasOutside(context, from.key)
    const bound = rows && parts.content === 'formulas' ? formulasAboutRows(context, from, source, rows) : undefined
    const combined = combinedFormulas(context, before)
    const { locale, dateSystem } = context.workbook.content.locale
    const region = regionOf(locale)
    /** Texts that look like numbers or dates become some: people multiply them by 1 for that alone. */
    const numberIn = (value: Scalar): RecognizedInput | undefined => {
      // A blank counts as 0. Booleans and errors give undefined, as do texts that can't be read as
      // a number or date, and the target cell is then left as it was. Only numbers read from text
      // carry a numberFormat, which the loop uses to tell them apart.
      if (typeof value !== 'string')
        return typeof value === 'number' || value === null ? { value: value ?? 0 } : undefined
      const text = value.trim()
      const read = recognizeNumberInput(text, region) ?? recognizeWholeDate(text, { region, dateSystem })
      return read && { numberFormat: 'General', ...read }
    }
    for (let row = target.top; row <= target.bottom; row++) {
      // Counts by sheet rows, not from the target's top: a target of rows 1000 to 1999 first
      // pauses at row 1024 and reports 24 / 1000 as done.
      if (row % ROWS_AT_ONCE === 0) yield (row - target.top) / (target.bottom - target.top + 1)
      for (let column = target.left; column <= target.right; column++) {
        // The remainders wrap the place back into the source. With source rows 2 to 4 and a target
        // from row 10, row 14 gives 4 % 3 = 1, thus source row 3. Transposed, the step down picks
        // the source column and the step across picks the row, or the entry in `rows`.
        const down = (row - target.top) % (transpose ? width : height)
        const across = (column - target.left) % (transpose ? height : width)
        const place = transpose ? across : down
        const sourceRow = rows?.[place] ?? source.top + place
        const sourceColumn = source.left + (transpose ? down : across)
        // A formula whose result is null isn't blank and is still copied. A skipped cell keeps its
        // content and its look.
        if (
          skipBlanks &&
          from.cells.value(sourceRow, sourceColumn) === null &&
          !from.cells.formula(sourceRow, sourceColumn)
        )
          continue
        if (operation && parts.content) {
          const value = numberIn(from.cells.value(sourceRow, sourceColumn))?.value
          const old = numberIn(before.cells.value(row, column))
          if (old && value !== undefined) {
            // The target's old number stands first: 10 in the target divided by a copied 4 gives
            // 2.5.
            const result = combine(operation, old.value, value)
            if (!parts.style) inheritStyle(context, to, row, column)
            clearFormula(context, to, row, column)
            to.cells.setValue(row, column, result)
            // Must follow setValue: a cell that had its own formula gets it back with the number
            // appended, the others get 0 and keep just the value.
            to.cells.setFormula(row, column, combined(row, column, operation, value))
            context.workbook.dirty.add(to.key, row, column)
            // The old content was text that now is a number. It takes the format it was read with,
            // unless the cell already has a number format other than '@', the one for text.
            if (old.numberFormat) {
              const own = ownNumberFormat(context, to, row, column)
              if (!own || own === '@') writeStyle(context, to, row, column, { numberFormat: old.numberFormat })
            }
          }
          if (parts.style) copyCell(context, from, sourceRow, sourceColumn, to, row, column, { style: true })
        } else {
          // Such a formula would read rows that aren't copied, or belongs to an array that stays
          // behind, so only its value is written.
          const isBound =
            parts.content === 'formulas' &&
            (bound?.has(`${sourceRow} ${sourceColumn}`) || isLeftBehind(from, sourceRow, sourceColumn, source, rows))
          copyCell(
            context,
            from,
            sourceRow,
            sourceColumn,
            to,
            row,
            column,
            isBound ? { ...parts, content: 'values' } : parts,
          )
          // Read back from the target, because copyCell may have written a value instead; the
          // formula is then 0 and needs no rewriting.
          let formula = parts.content === 'formulas' ? to.cells.formula(row, column) : 0
          if (formula > 0 && leavesTable(from, sourceRow, sourceColumn, to, row, column)) {
            formula = outside(formula, sourceRow, sourceColumn)
            to.cells.setFormula(row, column, formula)
          }
          if (transpose && formula > 0) {
            const { engine, workbook } = context
            // Moving along isn't enough here, as references must swap rows and columns too. The
            // formula is turned as text, from its source place to its target place, and stored as
            // a formula of the same kind.
            const source = engine.turn(
              engine.source(formula, sourceRow, sourceColumn),
              { sheet: from.key, row: sourceRow, column: sourceColumn },
              { sheet: to.key, row, column },
            )
            const { kind } = workbook.formulas.get(formula)
            to.cells.setFormula(row, column, workbook.formulas.add({ source, row, column, kind }))
          }
        }
      }
    }
    // The address must start at the first column and reach the sheet's last one, or column 26 if
    // the sheet has fewer: with 10 columns, `right` has to be at least 25, counted from 0.
    const isWholeRows = source.left === 0 && areaOf(action.sourceRange).right >= Math.max(from.columnCount, 26) - 1
    if (mode === 'all' && !transpose && isWholeRows && target.left === 0)
      copyHeights(context, from, to, target, (row) => rows?.[row % height] ?? source.top + (row % height))
    if (parts.content) forgetFormulas(to, target)
    if (lists) yield* growLists(context, to, lists)
    // Without some of their rows, arrays and merged ranges aren't what they were.
    if (rows) return areaSize(target)
    // Both steps look at the written target: copyArrays takes the formula from each array's first
    // cell, and copyMerges checks which cells are blank.
    if (parts.content === 'formulas' && !operation && !transpose) copyArrays(context, from, source, to, target)
    if (mode === 'all' && !transpose) copyMerges(from, source, to, target)
    return areaSize(target)
  },
}

/** Whole rows bring the heights along that somebody gave them. `sourceOf` counts from the target's first row. */
function copyHeights(
  context: ActionContext,
  from: Sheet,
  to: Sheet,
  { top, bottom }: Area,
  sourceOf: (row: number) => number,
): void {
  const { rowFormats } = context.workbook
  formatRows(context, to, top, bottom, (format, row) => {
    const { height, customHeight } = rowFormats.get(from.cells.rowFormat(sourceOf(row - top)))
    // If neither row has a height that somebody gave it, nothing changes. If only the target row
    // has one, it is dropped.
    if (!customHeight && !format.customHeight) return format
    return { ...format, height: customHeight ? height : undefined, customHeight }
  })
}

/** Whether a copy can't read the row of the table that its original reads. */
function leavesTable(from: Sheet, sourceRow: number, sourceColumn: number, to: Sheet, row: number, column: number) {
  const table = from.tables.find(({ area }) => contains(area, sourceRow, sourceColumn))
  // A copy in the same row of the same sheet still reads the same table row, and one inside the
  // table reads its own row there. Elsewhere, the reference to "this row" has lost its table.
  return !!table && !(from.key === to.key && (row === sourceRow || contains(table.area, row, column)))
}

/** Whether a formula that doesn't come along has filled a cell, which brings its value then. */
export function isLeftBehind(
  from: Sheet,
  row: number,
  column: number,
  source: Area,
  rows?: readonly number[],
): boolean {
  // Cells filled by an array hold its key with a minus sign, so a cell with its own formula or
  // none finds nothing here.
  const array = from.arrays.get(-from.cells.formula(row, column))
  if (!array) return false
  const comesAlong = contains(source, array.top, array.left) && (rows?.includes(array.top) ?? true)
  // A dynamic array comes along with its first cell alone, whereas a fixed one has to lie wholly
  // in the source. Data tables stay behind.
  return array.isDataTable || !comesAlong || !(array.dynamic || isInside(array, source))
}

/** Gives formulas of tables as they read outside; those of a column are all the same. */
function formulasOutside({ engine }: ActionContext, sheet: number) {
  const known = new Map<string, number>()
  return (formula: number, row: number, column: number): number => {
    const key = `${formula} ${column}`
    const next = known.get(key)
    if (next !== undefined) return next
    const place = { sheet, row, column }
    const adjusted = engine.adjust(formula, place, place, { type: 'leaveTable' })
    // A result marked isOwn isn't remembered, so it is worked out again for each cell.
    if (!adjusted.isOwn) known.set(key, adjusted.formula)
    return adjusted.formula
  }
}

/**
 * The cells whose formulas read other rows of the list. Where some rows stay behind, such a total or running sum can only
 * say what was seen: it would read the original, or rows that aren't there.
 */
function formulasAboutRows({ engine }: ActionContext, from: Sheet, source: Area, rows: readonly number[]) {
  const found = new Set<string>()
  for (const row of rows) {
    for (let column = source.left; column <= source.right; column++) {
      if (from.cells.formula(row, column) <= 0) continue
      // With rows 2, 4 and 5 copied, a sum over rows 2 to 4 that stands in row 4 is found. A
      // formula that reads only row 4, or cells outside the source, stays a formula.
      const readsOthers = engine
        .precedents({ sheet: from.key, row, column })
        .some(
          (area) => area.sheet === from.key && intersection(area, source) && (area.top !== row || area.bottom !== row),
        )
      if (readsOthers) found.add(`${row} ${column}`)
    }
  }
  return found
}

/** The rows of an area that no filter hides; undefined when none is hidden. */
function shownRows({ workbook }: ActionContext, sheet: Sheet, { top, bottom }: Area): readonly number[] | undefined {
  const rows: number[] = []
  for (let row = top; row <= bottom; row++) {
    // Only `filtered` counts: rows hidden in another way are copied.
    if (!workbook.rowFormats.get(sheet.cells.rowFormat(row)).filtered) rows.push(row)
  }
  // Undefined rather than a full list, since any list makes the caller leave out arrays and
  // merges.
  return rows.length === bottom - top + 1 ? undefined : rows
}

/** A source of whole rows or columns ends with the used cells. */
function limited(sheet: Sheet, area: Area): Area {
  if (area.bottom < LAST_ROW && area.right < LAST_COLUMN) return area
  // If the used cells end at row 40, a whole column ends there too. Where they end before the area
  // begins, or there are none, its first row or column is kept, so the size never falls below 1.
  const used = sheet.cells.usedArea()
  return {
    ...area,
    bottom: area.bottom === LAST_ROW ? Math.max(area.top, used?.bottom ?? 0) : area.bottom,
    right: area.right === LAST_COLUMN ? Math.max(area.left, used?.right ?? 0) : area.right,
  }
}

const OPERATORS = { add: '+', subtract: '-', multiply: '*', divide: '/' } as const
type Operation = keyof typeof OPERATORS

/** Gives the formulas of cells with a number added to them, or what else was chosen; 0 for cells that have none of their own. */
function combinedFormulas({ engine, workbook }: ActionContext, sheet: Sheet) {
  const known = new Map<string, number>()
  return (row: number, column: number, operation: Operation, value: number): number => {
    const formula = sheet.cells.formula(row, column)
    const isArray = [...sheet.arrays.values()].some(({ top, left }) => top === row && left === column)
    if (formula <= 0 || isArray) return 0
    // Cells with the same relative formula share the combined one. The operation isn't part of the
    // key because it is the same throughout a copy.
    const key = `${formula} ${value}`
    let next = known.get(key)
    if (next === undefined) {
      const { kind } = workbook.formulas.get(formula)
      // The brackets keep the order of calculation: A1+B1 times 1.5 becomes (A1+B1)*1.5. Upper
      // case turns an exponent such as 1e+21 into 1E+21.
      const source = `(${engine.source(formula, row, column)})${OPERATORS[operation]}${String(value).toUpperCase()}`
      known.set(key, (next = workbook.formulas.add({ source, row, column, kind })))
    }
    return next
  }
}

function combine(operation: Operation, one: number, other: number): Scalar {
  if (operation === 'add') return one + other
  if (operation === 'subtract') return one - other
  if (operation === 'multiply') return one * other
  return other === 0 ? CellError.of('#DIV/0!') : one / other
}

function isInside(area: Area, outer: Area): boolean {
  const part = intersection(area, outer)
  return part !== undefined && areaSize(part) === areaSize(area)
}

/** Where areas of the source lie in each repetition of it. */
function* repeated(areas: readonly Area[], source: Area, target: Area): Generator<Area> {
  const height = source.bottom - source.top + 1
  const width = source.right - source.left + 1
  // With source rows 5 and 6 and target rows 10 to 13, an area in row 5 is given for rows 10 and
  // 12.
  for (let top = target.top; top <= target.bottom; top += height) {
    for (let left = target.left; left <= target.right; left += width) {
      for (const area of areas) yield moved(area, top - source.top, left - source.left)
    }
  }
}

/** Array formulas whose cells lie wholly in the source fill as many cells in each repetition of it. */
function copyArrays(context: ActionContext, from: Sheet, source: Area, to: Sheet, target: Area): void {
  const fixed = [...from.arrays.values()].filter((array) => !array.dynamic && !array.isDataTable)
  for (const area of repeated(
    fixed.filter((array) => areaSize(array) > 1 && isInside(array, source)),
    source,
    target,
  )) {
    // The formula comes from `to`, where the cell loop has already put it, fitted to its new
    // place.
    fillArray(context, to, { ...area, dynamic: false }, to.cells.formula(area.top, area.left))
  }
}

/**
 * Merges that lie wholly in the source stand in each repetition of it. One that begins before the target, such as a title
 * above all columns, stays as long as only blank cells come into it.
 */
function copyMerges(from: Sheet, source: Area, to: Sheet, target: Area): void {
  const inside = from.merges.filter((merge) => isInside(merge, source))
  const copies = [...repeated(inside, source, target)]
  const kept = to.merges.filter((merge) => {
    const part = intersection(merge, target)
    if (!part) return true
    // A merge that begins in the target gives way even if nothing replaces it, and one that a
    // copied merge would overlap can't stay either.
    if (contains(target, merge.top, merge.left) || copies.some((copy) => intersection(copy, merge))) return false
    return isBlank(to, part)
  })
  if (!copies.length && kept.length === to.merges.length) return
  to.merges = [...kept, ...copies]
}

function isBlank({ cells }: Sheet, { top, left, bottom, right }: Area): boolean {
  for (let row = top; row <= bottom; row++) {
    for (let column = left; column <= right; column++) {
      if (cells.value(row, column) !== null || cells.formula(row, column)) return false
    }
  }
  return true
}

export function moved({ top, left, bottom, right }: Area, rows: number, columns: number): Area {
  return { top: top + rows, left: left + columns, bottom: bottom + rows, right: right + columns }
}

/**
 * Cells get the rules of the cells that they are copied from, in place of their own. `rows` are those of the source that
 * are copied, from the top, when some are left out.
 */
export function copyRules(
  context: ActionContext,
  from: Sheet,
  source: Area,
  to: Sheet,
  target: Area,
  {
    mode = 'all',
    transpose = false,
    rows: copied,
  }: { readonly mode?: 'validation' | 'all'; readonly transpose?: boolean; readonly rows?: readonly number[] } = {},
): void {
  // `down` and `across` tell after how many target rows and columns the source repeats.
  const [height, width] = [copied?.length ?? source.bottom - source.top + 1, source.right - source.left + 1]
  const [down, across] = transpose ? [width, height] : [height, width]
  const lists =
    mode === 'all' ? (['dataValidations', 'conditionalFormatting'] as const) : (['dataValidations'] as const)
  for (const list of lists) {
    const rules = from.settings[list] as readonly (DataValidation | ConditionalFormat)[]
    const copies = rules.flatMap((rule) => {
      const ranges: Area[] = []
      for (const range of rule.ranges) {
        const area = parseArea(range)
        const part = area && intersection(area, source)
        if (!part) continue
        // Turns rows into places among the copied ones, which must be in ascending order. With
        // rows 3, 5 and 8 copied, a rule on rows 4 to 6 gives places 1 to 1. One on rows 6 to 7
        // gives 2 to 1, which is empty and skipped below.
        const rows = copied
          ? ([copied.findIndex((row) => row >= part.top), copied.findLastIndex((row) => row <= part.bottom)] as const)
          : ([part.top - source.top, part.bottom - source.top] as const)
        if (rows[0] < 0 || rows[0] > rows[1]) continue
        const columns = [part.left - source.left, part.right - source.left] as const
        const [vertical, horizontal] = transpose ? [columns, rows] : [rows, columns]
        for (const [top, bottom] of repetitions(vertical, down, target.top, target.bottom)) {
          for (const [left, right] of repetitions(horizontal, across, target.left, target.right)) {
            ranges.push({ top, left, bottom, right })
          }
        }
      }
      return ranges.length ? [{ rule, areas: ranges }] : []
    })
    // A rule that holds all of both stays in one piece.
    const hasSame = rules.every((rule) => {
      const areas = rule.ranges.flatMap((range) => parseArea(range) ?? [])
      const copy = copies.find((one) => one.rule === rule)
      // Nothing needs doing if each copied rule would fill exactly the target and already has a
      // range around it, and no other rule touches the target.
      return copy
        ? joined(copy.areas).join() === areaName(target) && areas.some((area) => encloses(area, target))
        : areas.every((area) => !intersection(area, target))
    })
    if (from.key === to.key && hasSame) continue
    cutRanges(context, to, [target], list)
    if (!copies.length) continue
    // Got again after cutRanges, so that the new list starts from the ranges already cut.
    const present = context.workbook.sheet(to.key)!.settings[list] as readonly (DataValidation | ConditionalFormat)[]
    const next = present.map((rule) => {
      // Within one sheet, a rule is widened by its copies instead of being doubled. On another
      // sheet, or if it is no longer present, it is added below under a new id.
      const copy = from.key === to.key ? copies.find((one) => one.rule.id === rule.id) : undefined
      return copy
        ? withRanges(
            context,
            rule,
            to.key,
            joined([...rule.ranges.flatMap((range) => parseArea(range) ?? []), ...copy.areas]),
          )
        : rule
    })
    for (const { rule, areas } of copies) {
      if (from.key === to.key && present.some(({ id }) => id === rule.id)) continue
      next.push({
        ...withRanges(context, rule, to.key, joined(areas)),
        id: context.newId(list === 'dataValidations' ? 'validation' : 'cf'),
      })
    }
    context.set(to, { [list]: next })
  }
}

/** Where a stretch of the source lies in each repetition of it; one that is as long as the source gives a single one. */
function repetitions(
  [first, last]: readonly [number, number],
  length: number,
  from: number,
  to: number,
): (readonly [number, number])[] {
  // A stretch over the full length covers the target in one piece. Otherwise, with length 5,
  // stretch 1 to 2 and target 10 to 19, the places are 11 to 12 and 16 to 17; the last is cut at
  // the target's end.
  if (first === 0 && last === length - 1) return [[from, to]]
  const places: [number, number][] = []
  for (let at = from; at + first <= to; at += length) places.push([at + first, Math.min(at + last, to)])
  return places
}

/** Areas that lie side by side as one, as far as that is seen at once. */
function joined(areas: readonly Area[]): string[] {
  const joint: Area[] = []
  for (const area of areas) {
    // An area joins the first earlier one that holds it or that it continues downwards or to the
    // right. Joined areas aren't compared with each other again, so the order of the input matters
    // and several ranges may remain.
    const index = joint.findIndex(
      (one) =>
        encloses(one, area) ||
        (one.left === area.left && one.right === area.right && area.top >= one.top && area.top <= one.bottom + 1) ||
        (one.top === area.top && one.bottom === area.bottom && area.left >= one.left && area.left <= one.right + 1),
    )
    if (index < 0) joint.push(area)
    else {
      const one = joint[index]!
      joint[index] = { ...one, bottom: Math.max(one.bottom, area.bottom), right: Math.max(one.right, area.right) }
    }
  }
  return joint.map(areaName)
}
