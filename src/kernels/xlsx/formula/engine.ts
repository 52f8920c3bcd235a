/*
 * Reads, stores, adjusts and calculates the formulas of one workbook. Typed text becomes a source
 * and a kind, and these become a number in `workbook.formulas` that cells share when they say the
 * same relative to their place. A calculation takes the areas marked in `workbook.dirty`, brings
 * the dependency index up to date, marks the formulas concerned and their readers, and runs them;
 * an edit that isn't marked there goes unnoticed. Names, shapes and index are made when first
 * needed and given up by `refresh` once names, tables, sheets, links or the locale are others, so
 * methods reach them through getters.
 */
import type { Area, SheetTable, Workbook } from '../store'
import { intersection, type Scalar, type SheetArea } from '../store'
import {
  type AdjustedFormula,
  type CellPlace,
  type EvaluationStep,
  type FormulaEngine,
  type FormulaResult,
  FormulaTextError,
  type ReferenceChange,
} from '../calculation'
import { finish, type Steps } from '@/kernels/frame'
import { addedBeforeSum, adjustFormula, areaOf, changedOnSheets, followedArea } from './adjust'
import { Calculation } from './calculation/calculation'
import { DependencyIndex } from './calculation/dependency-index'
import { type FormulaShape, FormulaShapes, relativeText } from './calculation/shapes'
import { release } from './calculation/spill'
import { Compiler } from './compile/compile'
import { WorkbookNames } from './compile/names'
import { columnIndex, resolveArea, resolveTablePart } from './compile/resolve'
import { FUNCTIONS } from './functions'
import { settled } from './functions/definition'
import { JoinedLists } from './joined-lists'
import { amountFormatOf, type CellsExpression, lookOfSum, resultFormatOf } from './result-format'
import { type Expression, walkExpression } from './syntax/expression'
import { parseFormula, plainFunctionName } from './syntax/parse'
import { formulaForFile, formulaForPeople, translateFormula, turnFormula } from './syntax/rewrite'
import { type ReferenceToken, scanFormula, type SheetPrefix, SyntaxFault } from './syntax/token'
import { TypedFormula } from './syntax/typed-formula'
import { Evaluation, Matrix, Reference } from './value'

const MAX_FORMULA = 8192
/**
 * Matches any text, even an empty one, so its `exec` can't give null. Of `  =A1` it takes three
 * characters.
 */
const TYPED_START = /^\s*=?/

/** What formulas know of a workbook beside its cells. When any of it is another record, formulas are read anew. */
interface Surroundings {
  /**
   * These are compared by identity. A change made inside the same record would go unnoticed, so
   * whoever changes names, links or tables has to put a new record in place.
   */
  readonly names: unknown
  readonly locale: unknown
  readonly links: unknown
  readonly sheets: readonly { readonly key: number; readonly name: string; readonly tables: readonly SheetTable[] }[]
}

/** A formula that was typed last in its column: the next one often is the same, filled down. */
interface Typed {
  readonly formula: TypedFormula
  readonly place: CellPlace
  readonly isSingle: boolean
  readonly number: number
  /** See `ReadFormula`. */
  readonly asked: string | undefined
}

interface ReadFormula {
  readonly source: string
  /**
   * Plain formulas take one value where several are offered; dynamic ones keep them all and may
   * fill neighbouring cells.
   */
  readonly kind: 'plain' | 'dynamic'
  /** The source whose value told how many cells the formula fills, where its text alone doesn't. */
  readonly asked?: string
}

export class Engine implements FormulaEngine {
  private surroundings: Surroundings | undefined
  /** Whether names, tables or sheets are others than at the last calculation. */
  private hasNewSurroundings = false
  /**
   * Read through the getter `names`, which refreshes first. The same goes for `shapesNow` and
   * `index`.
   */
  private namesNow: WorkbookNames | undefined
  private shapesNow: FormulaShapes | undefined
  private index: DependencyIndex | undefined
  /** Areas whose formulas the index must learn anew. */
  private unlearned: SheetArea[] = []
  /**
   * May hold circles that are broken by now; `cycles` sifts them out when asked.
   */
  private cyclesNow: readonly (readonly CellPlace[])[] = []
  /**
   * Formulas that found something in their way, each with the area that it wanted to fill.
   */
  private blocked: ReadonlyMap<string, { readonly place: CellPlace; readonly area: SheetArea }> = new Map()
  /** Numbers of formulas that this engine has added, by their relative text. */
  private readonly added = new Map<string, number>()
  /**
   * Shapes by base and source. `null` remembers a source that gives no shape, so that it isn't
   * tried again.
   */
  private readonly conditions = new Map<string, FormulaShape | null>()
  private readonly typed = new Map<number, Typed>()
  private lastTyped: Typed | undefined
  private joined: JoinedLists | undefined

  constructor(private readonly workbook: Workbook) {}

  /**
   * A property and not a method, because it is handed on as a bare function and has to keep its
   * `this`.
   */
  private readonly formulaText = (number: number, row: number, column: number) => this.text(number, row, column)

  /** Gives up what was made for other names, tables or sheets. */
  private refresh(): void {
    const { sheets, names, locale, externalLinks: links } = this.workbook.content
    const known = this.surroundings
    const isSame =
      known !== undefined &&
      known.names === names &&
      known.locale === locale &&
      known.links === links &&
      known.sheets.length === sheets.length &&
      sheets.every((sheet, index) => {
        // Compares only what formulas know of a sheet. Edited cells don't count, or each edit
        // would throw the index away.
        const one = known.sheets[index]!
        return one.key === sheet.key && one.name === sheet.name && one.tables === sheet.tables
      })
    if (isSame) return
    this.surroundings = {
      names,
      locale,
      links,
      sheets: sheets.map(({ key, name, tables }) => ({ key, name, tables })),
    }
    this.namesNow = new WorkbookNames(this.workbook)
    this.shapesNow = new FormulaShapes(this.workbook, this.namesNow, FUNCTIONS)
    this.conditions.clear()
    // Text that was typed before may mean something else now, for instance once a name is defined.
    // `added` can stay, since it goes by text alone.
    this.typed.clear()
    this.lastTyped = undefined
    this.index = undefined
    // The first reading isn't a change, so it marks nothing for calculation.
    if (known) this.hasNewSurroundings = true
  }

  private get names(): WorkbookNames {
    this.refresh()
    return this.namesNow!
  }

  private get shapes(): FormulaShapes {
    this.refresh()
    return this.shapesNow!
  }

  private get dependencies(): DependencyIndex {
    // Has to come first: asking for the shapes may refresh, and that drops the index.
    const { shapes } = this
    if (this.index) for (const area of this.unlearned) this.index.update(area)
    else this.index = new DependencyIndex(this.workbook, shapes)
    // Settled either way, because a new index is built from the whole workbook.
    this.unlearned = []
    return this.index
  }

  /** Whether a formula calls what nobody here can calculate. */
  isForeign(number: number): boolean {
    // A formula without a shape counts as foreign, too.
    return this.shapes.get(number)?.compiled.isForeign ?? true
  }

  add(text: string, place: CellPlace, isSingle = false): number {
    const { sheet, row, column } = place
    this.refresh()
    const typed = text.replace(TYPED_START, '')
    // The last one in this column catches formulas filled down, the last one anywhere those filled
    // to the right. After `A1*2` in C1, the text expected in C2 is `A2*2`; if that is what was
    // typed, the number is used again without parsing.
    for (const one of [this.typed.get(column), this.lastTyped]) {
      if (one?.place.sheet !== sheet || one.isSingle !== isSingle || one.formula.textAt(row, column) !== typed) continue
      // The same text can fill one cell here and several there, as `INDEX` does when its column
      // number is 0. So where the kind hung on a value, it is calculated for the new place first.
      if (one.asked === undefined || !this.givesSeveral(one.asked, one.place, place)) return one.number
    }
    const { source, kind, asked } = this.read(text, place, isSingle)
    const number = this.workbook.formulas.add({ source, row, column, kind })
    // Names of a table's columns may mean another table elsewhere.
    if (kind === 'plain' && !source.includes('[')) {
      this.lastTyped = { formula: new TypedFormula(typed, row, column), place, isSingle, number, asked }
      this.typed.set(column, this.lastTyped)
    }
    return number
  }

  read(text: string, place: CellPlace, isSingle = false): ReadFormula {
    // Kept to move the position of an error from the source to the whole text that was typed.
    const start = TYPED_START.exec(text)![0].length
    const typed = text.slice(start)
    try {
      // Checked before anything is parsed, so that a huge text costs nothing.
      if (typed.length > MAX_FORMULA)
        throw new SyntaxFault(`A formula has at most ${MAX_FORMULA} characters`, MAX_FORMULA)
      const { names } = this
      const table = names.tableAt(place.sheet, place.row, place.column)?.table.name
      const { externalLinks: links, names: defined } = this.workbook.content
      // Names of the workbook win over functions and tables that are called the same.
      const isDefined = (name: string) => defined.some((one) => one.name.toLowerCase() === name.toLowerCase())
      const isFunction = (name: string) =>
        !/^(?:TRUE|FALSE)$/i.test(name) && Object.hasOwn(FUNCTIONS, name.toUpperCase()) && !isDefined(name)
      const isTable = (name: string) => names.table(name) !== undefined && !isDefined(name)
      // Keeps a column as typed if it differs from the table's own name by case alone; otherwise
      // it gives the name that was found, or undefined if there is none.
      const columnName = (name: string, column: string) => {
        const columns = names.table(name)?.table.columns ?? []
        const found = columns[columnIndex(columns, column)]?.name
        return found?.toLowerCase() === column.toLowerCase() ? column : found
      }
      const definedName = (name: string) => names.name(name, place.sheet)?.name
      const sheetName = (name: string) => this.workbook.sheet(names.sheetKey(name) ?? -1)?.name
      const how = { links, table, isFunction, isTable, columnName, definedName, sheetName }
      const written = (takesSingles: boolean) => formulaForFile(typed, { ...how, takesSingles })
      if (isSingle) return { source: written(true), kind: 'plain' }
      // Where several values are asked for on the way, the formula keeps them, and "@" must be written.
      const arrays = written(false)
      // The form that keeps several values is compiled first, since only that shows whether any
      // arise. The plain form would already have cut them down to one.
      const compiled = Compiler.compile(parseFormula(arrays, place.row, place.column), names, FUNCTIONS, true)
      checkParts(compiled.expression)
      // Set only where the text leaves it open. The formula is then calculated once at its place,
      // and the outcome decides its kind.
      const asked = !compiled.isMany && compiled.mayBeMany ? arrays : undefined
      const isMany = compiled.isMany || (asked !== undefined && this.givesSeveral(asked, place, place))
      if (isMany) return { source: arrays, kind: 'dynamic' }
      return { source: written(true), kind: 'plain', asked }
    } catch (error) {
      if (error instanceof SyntaxFault) throw new FormulaTextError(error.message, start + error.position)
      // Deep nesting uses up the call stack, which JavaScript reports as a RangeError.
      if (error instanceof RangeError) throw new FormulaTextError('The formula is nested too deeply', start)
      throw error
    }
  }

  private givesSeveral(source: string, base: CellPlace, place: CellPlace): boolean {
    const { value, hasMany } = this.calculator(source, base)(place)
    // A matrix of one row and one column is a single value and doesn't make a formula dynamic.
    return hasMany || (value instanceof Matrix && value.rows * value.columns > 1)
  }

  text(number: number, row: number, column: number): string {
    const shape = this.shapes.get(number)
    const source = this.source(number, row, column)
    const isPlain = this.workbook.formulas.get(number).kind === 'plain'
    // Only plain formulas need an "@" where they take one of several values. Without it, the shown
    // text would be read as dynamic when somebody edits it, and give another result.
    return `=${this.forPeople(source, isPlain && shape ? this.singlesOf(source, row, column) : undefined)}`
  }

  /** Places in a source where one value of several is taken: a moved formula has them elsewhere. */
  private singlesOf(source: string, row: number, column: number): ReadonlySet<number> {
    // The places are positions in this very text. Moving a formula can change the length of its
    // references, say from `A9` to `A10`, so they are found anew each time.
    return Compiler.compile(parseFormula(source, row, column), this.names, FUNCTIONS, false).singles
  }

  textOf(source: string): string {
    return this.forPeople(source)
  }

  private forPeople(source: string, singles?: ReadonlySet<number>): string {
    const { locale, externalLinks: links } = this.workbook.content
    try {
      return formulaForPeople(source, { separator: locale.formulaArgumentSeparator, links, singles })
    } catch (error) {
      // A source that can't be read is shown as it stands, since a cell must show something.
      if (error instanceof SyntaxFault) return source
      throw error
    }
  }

  source(number: number, row: number, column: number): string {
    const formula = this.workbook.formulas.get(number)
    if (formula.row === row && formula.column === column) return formula.source
    return translated(formula.source, row - formula.row, column - formula.column)
  }

  unknownNames(number: number, { sheet, row, column }: CellPlace): number {
    const { names } = this
    // References into other workbooks count as known, because nothing here could tell. A missing
    // sheet makes everything behind it unknown. Where neither `Foo` nor `NOSUCH` is defined,
    // `Foo+NOSUCH(1)` counts 2.
    const isKnown = (one: Expression): boolean => {
      const span = one.type === 'area' || one.type === 'name' ? one.span : undefined
      if (span?.book) return true
      const key = span ? names.sheetKey(span.sheet) : sheet
      if (key === undefined || (span?.lastSheet && names.sheetKey(span.lastSheet) === undefined)) return false
      if (one.type === 'table') return !one.part.table || names.table(one.part.table) !== undefined
      if (one.type === 'call' && Object.hasOwn(FUNCTIONS, one.name)) return true
      return (one.type !== 'name' && one.type !== 'call') || names.name(one.name, key) !== undefined
    }
    let unknown = 0
    walkExpression(parseFormula(this.source(number, row, column), row, column), (one) => {
      if (!isKnown(one)) unknown++
    })
    return unknown
  }

  adjust(number: number, before: CellPlace, after: CellPlace, change: ReferenceChange): AdjustedFormula<number> {
    const shape = this.shapes.get(number)
    if (!shape) return { formula: number, isChanged: false }
    // Such a formula may give another result after a change although its text stays the same, so
    // it is reported as changed.
    const asksPlace = shape.compiled.asksPlace
    this.listsAfter(change).follow(after)
    // The short way for most formulas: the number stays and no text is made.
    if (this.staysRelative(shape, before, after, change)) return { formula: number, isChanged: asksPlace }
    const source = this.source(number, before.row, before.column)
    const { text, isChanged } = adjustFormula(source, before, after, change, this.names, this.listsAfter(change))
    const { kind, ...formula } = this.workbook.formulas.get(number)
    const relative = relativeText(formula.source, formula.row, formula.column)
    // With a row inserted above, `A1+1` in B1 becomes `A2+1` in B2. Relative to its cell that is
    // the same formula, so the cell keeps its number and goes on sharing it.
    const isOther = relativeText(text, after.row, after.column) !== relative
    const next = isOther ? this.numberOf(text, after, kind) : number
    // True where the text at the old place holds `#REF!` and no longer says the same as the stored
    // formula that it was made from.
    const isOwn = source.includes('#REF!') && relativeText(source, before.row, before.column) !== relative
    return { formula: next, isChanged: isChanged || asksPlace, isOwn }
  }

  hasListFrom(change: ReferenceChange): boolean {
    // Answers for the change that was handled last; for any other it is false.
    return this.joined?.change === change && this.joined.hasNewFirstRow
  }

  hasListTo(change: ReferenceChange): boolean {
    return this.joined?.change === change && this.joined.hasNewLastRow
  }

  private listsAfter(change: ReferenceChange): JoinedLists {
    // Kept for one change and known by identity, so callers should pass the same object for all
    // formulas that one change concerns. A copy would start the lists again.
    if (this.joined?.change !== change) {
      const source = (formula: number, row: number, column: number) => this.source(formula, row, column)
      this.joined = new JoinedLists(this.workbook, source, change)
    }
    return this.joined
  }

  /** Whether all references move exactly as their cell does, which is most common and needs no text. */
  private staysRelative(shape: FormulaShape, before: CellPlace, after: CellPlace, change: ReferenceChange): boolean {
    // Other changes, such as renaming a sheet, alter the text itself and can't take the short way.
    if (!('axis' in change) && change.type !== 'move' && change.type !== 'joinList') return false
    if (before.sheet !== after.sheet) return false
    const joined = this.listsAfter(change)
    // The walk can't be stopped, so once this is false the remaining parts are skipped one by one.
    let stays = true
    walkExpression(shape.expression, (one) => {
      if (!stays || one.type !== 'area') return
      const { span } = one
      if (span?.lastSheet !== undefined && span.book === undefined) {
        const cells = resolveArea(one.area, before.row, before.column)
        const areas = this.names.sheetSpan(span.sheet, span.lastSheet).map(({ key }) => ({ sheet: key, ...cells }))
        // Gets the same object back where a change leaves the area alone, so identity is enough.
        stays = areas.every((area) => changedOnSheets(area, change) === area)
        if (!stays) return
      }
      // Cells of other workbooks and of several sheets at once stay where they are, wherever the formula goes.
      const isElsewhere = span?.book !== undefined || span?.lastSheet !== undefined
      const sheet = isElsewhere ? undefined : span ? this.names.sheetKey(span.sheet) : before.sheet
      // -1 stands for a sheet that isn't there or isn't in this workbook. Such an area stays put,
      // so it passes only if the formula's new place still points at the same cells.
      const area = { sheet: sheet ?? -1, ...resolveArea(one.area, before.row, before.column) }
      const next = sheet === undefined ? area : followedArea(area, change, before)
      // Where the reference would point if it simply moved along. With a row inserted at the top,
      // `A1` in B1 follows to A2, and B2 expects A2: it stays. `$A$1` follows to `$A$2`, but B2
      // still expects row 1, so new text is needed.
      const expected = resolveArea(one.area, after.row, after.column)
      stays =
        next !== undefined &&
        !addedBeforeSum(area, before, change) &&
        !joined.rowsOf(area, next) &&
        next.sheet === area.sheet &&
        next.top === expected.top &&
        next.left === expected.left &&
        next.bottom === expected.bottom &&
        next.right === expected.right
    })
    return stays
  }

  private numberOf(
    source: string,
    { row, column }: CellPlace,
    kind: 'plain' | 'array' | 'dynamic' | 'dataTable',
  ): number {
    // The kind belongs to the key, because the same text gives one value as plain and may give
    // several as dynamic.
    const key = `${kind} ${relativeText(source, row, column)}`
    let number = this.added.get(key)
    if (number === undefined) {
      number = this.workbook.formulas.add({ source, row, column, kind })
      this.added.set(key, number)
    }
    return number
  }

  adjustSource(
    source: string,
    place: CellPlace,
    change: ReferenceChange,
    after: CellPlace = place,
    showsLists = false,
  ): AdjustedFormula<string> {
    try {
      const shown = showsLists ? this.listsAfter(change) : undefined
      // There is no cell to follow here, as the source stands for itself and not for a stored
      // formula.
      shown?.follow(undefined)
      const { text, isChanged } = adjustFormula(source, place, after, change, this.names, undefined, shown)
      return { formula: text, isChanged }
    } catch (error) {
      // A source that can't be read can't be adjusted either, so it goes back untouched.
      if (error instanceof SyntaxFault) return { formula: source, isChanged: false }
      throw error
    }
  }

  translate(source: string, from: CellPlace, to: CellPlace): string {
    return translated(source, to.row - from.row, to.column - from.column)
  }

  sorted(number: number, before: CellPlace, after: CellPlace, stays?: (area: Area) => boolean): number {
    const { source, kind } = this.workbook.formulas.get(number)
    // Without a "!" there is no other sheet to hold on to, so the formula simply moves along with
    // its cell.
    if (!stays && !source.includes('!')) return number
    const own = this.workbook.sheet(after.sheet)?.name.toLowerCase()
    // A prefix that names the cell's own sheet doesn't make a reference foreign.
    const isElsewhere = ({ book, sheet, lastSheet }: SheetPrefix) =>
      book !== undefined || lastSheet !== undefined || sheet.toLowerCase() !== own
    // When a row is sorted from row 5 to row 2, `A5` becomes `A2`, but `Sheet2!A5` stays, since
    // the cells over there weren't sorted.
    const isKept = (token: ReferenceToken) =>
      (token.prefix && isElsewhere(token.prefix)) || (stays?.(areaOf(token, after.sheet)) ?? false)
    const [rows, columns] = [after.row - before.row, after.column - before.column]
    const text = translated(this.source(number, before.row, before.column), rows, columns, isKept)
    // If nothing was held back, the text is what the shared formula gives here anyway, and the
    // number stays.
    return text === this.source(number, after.row, after.column) ? number : this.numberOf(text, after, kind)
  }

  turn(source: string, from: CellPlace, to: CellPlace): string {
    return turnFormula(source, from, to)
  }

  follow(areas?: readonly SheetArea[]): void {
    // Only notes the areas; the index learns them the next time it is needed.
    if (areas) this.unlearned = this.unlearned.concat(areas)
    else {
      // Without areas, everything learned is dropped and the workbook counts as calculated.
      // Results change only when something is marked or `all` is asked for.
      this.index = undefined
      this.unlearned = []
      this.cyclesNow = []
      this.blocked = new Map()
      this.hasNewSurroundings = false
    }
  }

  calculate(scope: 'changed' | 'all' = 'changed'): void {
    finish(this.calculateInSteps(scope))
  }

  *calculateInSteps(scope: 'changed' | 'all' = 'changed'): Steps<void> {
    const { workbook } = this
    // Empties the list, so that what is marked from here on can be told apart.
    const edited = workbook.dirty.take()
    this.refresh()
    const { hasNewSurroundings } = this
    // Taken back at once, as this calculation deals with it. `refresh` has to run before, or the
    // flag would tell of an older state.
    this.hasNewSurroundings = false
    // In manual mode the edited formulas are calculated, but not what reads them.
    const isManual = workbook.content.calculation.mode === 'manual' && scope !== 'all'
    // True as well while there is no index yet, since nobody can say then whether something
    // volatile exists.
    const hasVolatile = this.unlearned.length > 0 || this.index?.volatileRuns.length !== 0
    if (edited.length === 0 && !hasNewSurroundings && scope !== 'all' && !hasVolatile) return

    this.releaseArrays(edited)
    // Releasing arrays marks further cells as dirty, so the list is taken a second time.
    const dirty = [...edited, ...workbook.dirty.take()]
    // The index must know the new formulas before it is asked which runs lie in the dirty areas.
    this.unlearned = this.unlearned.concat(dirty)
    const index = this.dependencies
    const calculation = new Calculation(workbook, this.shapes, index, this.formulaText)
    if (scope === 'all') for (const run of index.allRuns()) calculation.markRun(run)
    for (const area of dirty) {
      for (const run of index.runsIn(area)) {
        // Only the rows in both: of a run in rows 1 to 100 and an edit in rows 10 to 20, just 10
        // to 20 are calculated.
        calculation.markRun(run, Math.max(run.top, area.top), Math.min(run.bottom, area.bottom))
      }
    }
    if (!isManual) {
      for (const run of index.volatileRuns) calculation.markRun(run)
      if (hasNewSurroundings) {
        for (const run of index.allRuns()) if (readsSurroundings(run.shape.expression)) calculation.markRun(run)
      }
      this.markFreed(dirty, calculation)
      // Comes after the other marks, because readers of those formulas have to be calculated, too.
      calculation.markReaders(dirty)
    }
    if (calculation.isIdle) return
    const outcome = yield* calculation.run()
    // This run saw only what was marked. Older circles elsewhere remain as long as their cells
    // still show the error.
    this.cyclesNow = [...this.cyclesNow.filter((cells) => this.isStillCycle(cells)), ...outcome.cycles]
    this.blocked = new Map([...this.blocked, ...outcome.blocked])
  }

  volatileCells(): (place: CellPlace) => boolean {
    this.refresh()
    const calculation = new Calculation(this.workbook, this.shapes, this.dependencies, this.formulaText)
    for (const run of this.dependencies.volatileRuns) calculation.markRun(run)
    // No area is dirty here, so readers are sought from the volatile formulas alone. Nothing is
    // calculated; the marks only answer the question.
    calculation.markReaders([])
    return (place) => calculation.reaches(place)
  }

  /** Empties what dynamic arrays filled whose formula is gone. */
  private releaseArrays(dirty: readonly SheetArea[]): void {
    for (const { sheet: key, top, left, bottom, right } of dirty) {
      const sheet = this.workbook.sheet(key)
      for (const [number, area] of sheet?.arrays ?? []) {
        if (!area.dynamic || !intersection(area, { top, left, bottom, right })) continue
        // The formula of an array stands in the first cell of its area.
        const formula = sheet!.cells.formula(area.top, area.left)
        // The formula is still there, so it is marked to run again and to find out for itself
        // whether it can fill its cells.
        if (formula > 0 && this.workbook.formulas.get(formula).kind === 'dynamic') {
          // Something was written over its cells.
          this.workbook.dirty.add(key, area.top, area.left)
          continue
        }
        const own = this.workbook.edit(key)
        release(own, number, area)
        // A new map takes the place of the old one, which the loop is still going through.
        own.arrays = new Map([...own.arrays].filter(([other]) => other !== number))
        // The emptied cells count as edited, so that formulas reading them are calculated again.
        this.workbook.dirty.addArea(key, area)
      }
    }
  }

  /** Formulas that couldn't fill their cells try again once something in their way changed. */
  private markFreed(dirty: readonly SheetArea[], calculation: Calculation): void {
    const left = new Map(this.blocked)
    for (const [key, { place, area }] of this.blocked) {
      const isTouched = dirty.some(
        (one) =>
          one.sheet === area.sheet &&
          one.top <= area.bottom &&
          one.bottom >= area.top &&
          one.left <= area.right &&
          one.right >= area.left,
      )
      if (!isTouched) continue
      // Taken off the list for now. If something else is still in the way, the calculation reports
      // the formula again.
      left.delete(key)
      const { sheet, row, column } = place
      for (const run of this.dependencies.runsIn({ sheet, top: row, left: column, bottom: row, right: column })) {
        calculation.markRun(run, row, row)
      }
    }
    this.blocked = left
  }

  private isStillCycle(cells: readonly CellPlace[]): boolean {
    // One cell with another value is enough to break a circle.
    return cells.every(
      ({ sheet, row, column }) => String(this.workbook.sheet(sheet)?.cells.value(row, column)) === '#CYCLE!',
    )
  }

  cycles(): readonly (readonly CellPlace[])[] {
    return this.cyclesNow.filter((cells) => this.isStillCycle(cells))
  }

  evaluate(source: string, base: CellPlace, place: CellPlace): FormulaResult {
    return this.prepare(source, base)(place)
  }

  resultFormat(formula: number, place: CellPlace): string | undefined {
    const expression = this.shapes.get(formula)?.expression
    const formatOf = (sheet: number, area: Area) => {
      const cells = this.workbook.sheet(sheet)?.cells
      const like = cells && lookOfSum(this.workbook, cells, area)
      // Cells store a style one higher than its number, and 0 for none, which means the first
      // style.
      const style = like ? cells.style(like.row, like.column) : 0
      const { numberFormat = 'General' } = this.workbook.styles.get(style ? style - 1 : 0)
      const value = like && numberFormat === 'General' ? cells.value(like.row, like.column) : undefined
      // Where the cell has no format of its own, its number decides: 12 gives `0`, 12.5 gives
      // `0.00`.
      return like?.numberFormat ?? (typeof value === 'number' ? (Number.isInteger(value) ? '0' : '0.00') : numberFormat)
    }
    const formatAt = (one: CellsExpression): string | undefined => {
      if (one.type === 'name') {
        const named = this.names.name(one.name, place.sheet)
        const meant = named && this.shapes.of(named.source, 0, 0, false)?.expression
        // A name helps only if it stands for an area. One that stands for a calculation has no
        // cell whose format could be taken.
        return meant?.type === 'area' ? formatAt(meant) : undefined
      }
      if (one.type === 'table') {
        const { part } = one
        // A part without a table's name means the table that the cell itself lies in.
        const table = part.table
          ? this.names.table(part.table)
          : this.names.tableAt(place.sheet, place.row, place.column)
        const area = table && resolveTablePart(table, part, place.row)
        return area && formatOf(area.sheet, area)
      }
      const sheet = one.span ? this.names.sheetKey(one.span.sheet) : place.sheet
      if (one.span?.book !== undefined || sheet === undefined) return undefined
      return formatOf(sheet, resolveArea(one.area, place.row, place.column))
    }
    return expression && (resultFormatOf(expression, formatAt) ?? amountFormatOf(expression, formatAt))
  }

  prepare(source: string, base: CellPlace): (place: CellPlace) => FormulaResult {
    // Done once for all places, so that a caller with many cells doesn't have the source read for
    // each of them.
    const calculate = this.calculator(source, base)
    return (place) => {
      const { value } = calculate(place)
      return value instanceof Matrix ? rowsOf(value) : value
    }
  }

  private calculator(source: string, base: CellPlace) {
    const { shapes } = this
    // The same text means other cells from another base: `A1` written for B1 is the cell to the
    // left, but written for B2 it is one row higher.
    const key = `${base.row},${base.column} ${source}`
    let shape = this.conditions.get(key)
    // Undefined means not tried yet, while `null` is a remembered failure.
    if (shape === undefined) {
      shape = shapes.of(source, base.row, base.column, true)
      // Drops everything at once when it grows too large; the shapes are simply made again.
      if (this.conditions.size > 10_000) this.conditions.clear()
      this.conditions.set(key, shape)
    }
    if (!shape) return () => ({ value: null, hasMany: false })
    const { run } = shape.compiled
    // One evaluation serves all places of the returned function, so `hasMany` has to be read
    // before the next place is entered.
    const e = new Evaluation(this.workbook, this.formulaText)
    e.wraps = true
    return (place: CellPlace) => {
      e.enter(place.sheet, place.row, place.column)
      const value = settled(() => e.read(run(e))) as Scalar | Matrix
      return { value, hasMany: e.hasMany }
    }
  }

  references(source: string, place: CellPlace): readonly SheetArea[] | undefined {
    try {
      const expression = parseFormula(source, place.row, place.column)
      const areas = this.areasOf(expression, place)
      return areas
    } catch (error) {
      if (error instanceof SyntaxFault) return undefined
      throw error
    }
  }

  private areasOf(expression: Expression, place: CellPlace): readonly SheetArea[] | undefined {
    const isReference = ['area', 'table', 'name', 'union', 'range', 'intersection'].includes(expression.type)
    // A calculation such as `A1+1` has a value but no cells, so the answer is undefined, as it is
    // for text that can't be read.
    if (!isReference) return undefined
    const e = new Evaluation(this.workbook, this.formulaText)
    e.enter(place.sheet, place.row, place.column)
    const { run } = Compiler.compile(expression, this.names, FUNCTIONS, true)
    const value = settled(() => run(e))
    return value instanceof Reference ? value.areas : undefined
  }

  steps(place: CellPlace, limit: number): readonly EvaluationStep[] {
    const number = this.workbook.sheet(place.sheet)?.cells.formula(place.row, place.column) ?? 0
    // Below zero, the cell is filled by an array whose formula stands elsewhere, so there are no
    // steps to show here.
    if (number <= 0) return []
    const source = this.source(number, place.row, place.column)
    const steps: EvaluationStep[] = []
    for (const text of partsOf(source)) {
      // Parts come from the inside out, so a low limit cuts off the outer ones and the final
      // result.
      if (steps.length >= limit) break
      const value = this.evaluate(text, place, place)
      // Of several values the first one stands for the step, or `null` if there are no rows.
      const first = Array.isArray(value)
        ? ((value as readonly (readonly Scalar[])[])[0]?.[0] ?? null)
        : (value as Scalar)
      steps.push({ expression: this.forPeople(text), value: first })
    }
    return steps
  }

  describe(place: CellPlace): ReturnType<FormulaEngine['describe']> {
    const number = this.workbook.sheet(place.sheet)?.cells.formula(place.row, place.column) ?? 0
    if (number <= 0) return { functions: [], references: [] }
    const source = this.source(number, place.row, place.column)
    const functions = new Set<string>()
    const references: { text: string; area: SheetArea }[] = []
    for (const token of scanFormula(source)) {
      if (token.kind === 'function') functions.add(plainFunctionName(token.name))
      if (token.kind !== 'reference' && token.kind !== 'table' && token.kind !== 'name') continue
      const text = source.slice(token.start, token.end)
      // A plain reference can be worked out from its token. Names, tables and references to other
      // sheets need the workbook.
      const areas =
        token.kind === 'reference' && !token.prefix ? [areaOf(token, place.sheet)] : this.references(text, place)
      // A name may stand for several areas and then gives one entry for each.
      for (const area of areas ?? []) references.push({ text: this.forPeople(text), area })
    }
    return { functions: [...functions], references }
  }

  precedents(place: CellPlace): readonly SheetArea[] {
    const number = this.workbook.sheet(place.sheet)?.cells.formula(place.row, place.column) ?? 0
    const shape = number > 0 ? this.shapes.get(number) : null
    // An area without a sheet means the sheet of the formula itself.
    return (shape?.precedents(place.sheet) ?? []).map(({ sheet = place.sheet, area }) => ({
      sheet,
      ...resolveArea(area, place.row, place.column),
    }))
  }

  dependents(area: SheetArea, limit: number): readonly CellPlace[] {
    const found = new Map<string, CellPlace>()
    this.dependencies.readers(area, ({ sheet, column }, from, to) => {
      // The index answers by runs of rows, so each cell is checked against what it reads itself.
      // The limit is tested in the loop, because one run can have a million rows.
      for (let row = from; row <= to && found.size < limit; row++) {
        const place = { sheet, row, column }
        const reads = this.precedents(place).some(
          (one) =>
            one.sheet === area.sheet &&
            one.top <= area.bottom &&
            one.bottom >= area.top &&
            one.left <= area.right &&
            one.right >= area.left,
        )
        if (reads) found.set(`${sheet},${row},${column}`, place)
      }
    })
    return [...found.values()]
  }
}

/** These tell of the sheets themselves. */
const ABOUT_SHEETS: ReadonlySet<string> = new Set(['SHEET', 'SHEETS'])

/** Whether a formula calls names, tables or other sheets, which may mean others now. */
function readsSurroundings(expression: Expression): boolean {
  let reads = false
  walkExpression(expression, (one) => {
    if (one.type === 'name' || one.type === 'table' || (one.type === 'area' && one.span)) reads = true
    // A call of something that isn't built in may go to a name of the workbook, and that name may
    // be another one now.
    if (one.type === 'call' && (ABOUT_SHEETS.has(one.name) || !Object.hasOwn(FUNCTIONS, one.name))) reads = true
  })
  return reads
}

function translated(source: string, rows: number, columns: number, stays?: (token: ReferenceToken) => boolean): string {
  try {
    return translateFormula(source, rows, columns, stays)
  } catch (error) {
    // A source that can't be read has no references to move, so it stays as it is.
    if (error instanceof SyntaxFault) return source
    throw error
  }
}

const rowsOf = (matrix: Matrix): Scalar[][] =>
  Array.from({ length: matrix.rows }, (_, row) => matrix.values.slice(row * matrix.columns, (row + 1) * matrix.columns))

/** Refuses a typed call that has too few or too many arguments, and a column of no table. */
function checkParts(expression: Expression): void {
  walkExpression(expression, (one) => {
    if (one.type === 'table' && one.part.table === undefined)
      throw new SyntaxFault('Outside a table, a column needs the name of its table', one.at)
    // Unknown functions pass, since they may be names of the workbook and nobody knows their
    // arguments.
    if (one.type !== 'call' || !Object.hasOwn(FUNCTIONS, one.name)) return
    const { required, parameters, repeated } = FUNCTIONS[one.name]!
    const count = one.arguments.length
    if (count < required) throw new SyntaxFault(`${one.name} needs more arguments`, one.at)
    // More arguments than parameters are fine if some of the parameters repeat.
    if (count > parameters.length && repeated === 0) throw new SyntaxFault(`${one.name} takes fewer arguments`, one.at)
  })
}

/** The parts of a formula that are calculated on the way, innermost first, the whole last. */
function partsOf(source: string): string[] {
  const parts: string[] = []
  const open: number[] = []
  const tokens = scanFormula(source)
  for (const [index, token] of tokens.entries()) {
    if (token.kind === 'open') {
      const before = tokens[index - 1]
      // A call begins at its function's name, a group at the bracket itself. `SUM(A1,(B1+1)*2)`
      // gives `(B1+1)` first and then the whole.
      open.push(before?.kind === 'function' ? before.start : token.start)
    } else if (token.kind === 'close') {
      const start = open.pop()
      if (start !== undefined) parts.push(source.slice(start, token.end))
    }
  }
  // If the last bracket closes the whole formula, that part is there already and would otherwise
  // be shown twice.
  if (parts.at(-1) !== source) parts.push(source)
  return parts
}

export function createFormulaEngine(workbook: Workbook): Engine {
  return new Engine(workbook)
}
