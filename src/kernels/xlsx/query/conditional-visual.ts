/*
 * Works out what conditional formatting adds to a cell: style fields, a data bar or an icon. A
 * lookup prepares the rules of the sheet once, in order of priority, tests those whose areas hold
 * the cell, merges what they give and keeps the answer by cell. Preparing turns each rule into a
 * closure over its limits; what it must know of all its cells, such as sorted numbers or counts,
 * is gathered at the first test that asks for it. All that is kept belongs to one content object
 * of the workbook and is dropped when another one takes its place.
 */
import {
  type ConditionalFormat,
  type ConditionalVisual,
  iconSymbol,
  mergeCellStyle,
  type ScalePoint,
} from '@/spreadsheet/session/model'
import type { CellPlace, FormulaResult } from '../calculation'
import { parseArea } from '../package/references'
import {
  type Area,
  CellError,
  contains,
  PAGE_ROWS,
  type Scalar,
  type Sheet,
  type WorkbookContent,
  once,
} from '../store'
import { plainText } from './plain-text'
import { daysOfPeriod } from './periods'
import type { WorkbookView } from './workbook-view'

/** What a rule adds to a cell; undefined where it doesn't apply. */
type RuleTest = (value: Scalar, row: number, column: number) => ConditionalVisual | undefined

interface PreparedRule {
  /**
   * Has at least one area, as prepare drops rules without a readable range.
   */
  readonly areas: readonly Area[]
  readonly stopIfTrue: boolean
  /** Whether rules before it have given all that it could give. */
  readonly isNeeded: (visual: ConditionalVisual) => boolean
  /**
   * Doesn't look at the areas itself: visualBy does so before it calls the test.
   */
  readonly test: RuleTest
}

interface SheetRules {
  readonly rules: readonly PreparedRule[]
  /** By row and column. */
  readonly known: Map<number, ConditionalVisual>
}

/**
 * One object stands for "no change" in all cells, so that a cell found to have none differs from
 * one not looked up yet. Callers share it and must not write to it.
 */
const NOTHING: ConditionalVisual = {}
const MOST_KNOWN = 100_000

/** What rules are tested on. */
type Calculated = Pick<WorkbookView, 'workbook' | 'engine'>

/** Finds how rules change the look of cells; found once for each version, as is what a rule must know of all its cells. */
export class ConditionalVisuals {
  private content: WorkbookContent | undefined
  private readonly sheets = new Map<number, SheetRules>()

  constructor(private readonly view: Calculated) {}

  visual(sheet: Sheet, row: number, column: number): ConditionalVisual {
    const { content } = this.view.workbook
    // Compared by identity: a change of the workbook is seen only when it brings a new content
    // object. Without this, both the rules and the answers by cell would outlive the cells they
    // came from.
    if (content !== this.content) {
      this.sheets.clear()
      this.content = content
    }
    let found = this.sheets.get(sheet.key)
    // Kept even when the list of rules is empty, so that a sheet without usable rules is prepared
    // once too.
    if (!found) this.sheets.set(sheet.key, (found = { rules: this.prepare(sheet), known: new Map() }))
    if (found.rules.length === 0) return NOTHING
    const { rules, known } = found
    // Gives each cell its own number as long as columns stay below 16,384: row 2, column 3 becomes
    // 32,771.
    const key = row * 16_384 + column
    let visual = known.get(key)
    if (!visual) {
      // Emptying the whole map keeps memory bounded and costs no more than finding the answers
      // again.
      if (known.size > MOST_KNOWN) known.clear()
      known.set(key, (visual = visualBy(rules, sheet.cells.value(row, column), row, column)))
    }
    return visual
  }

  private prepare(sheet: Sheet): PreparedRule[] {
    // The lowest priority number comes first, and equal ones keep their order. The sort makes a
    // new array, so the settings stay as they are.
    const rules = sheet.settings.conditionalFormatting.toSorted((one, other) => one.priority - other.priority)
    // Copying cells leaves the same rule many times: only the first one counts.
    const known = new Set<string>()
    return rules.flatMap((rule) => {
      // Fields set to undefined are left out of the JSON, so copies that differ only in id and
      // priority give the same text. The ranges stay in it: the same rule on other cells is kept.
      const same = JSON.stringify({ ...rule, id: undefined, priority: undefined })
      if (known.has(same)) return []
      known.add(same)
      const areas = rule.ranges.flatMap((range) => parseArea(range) ?? [])
      if (!areas.length) return []
      const test = testOf(this.view, sheet, rule, areas)
      return test ? [{ areas, stopIfTrue: rule.stopIfTrue === true, isNeeded: neededBy(rule), test }] : []
    })
  }
}

/** Rules that come first win, field by field. */
function visualBy(rules: readonly PreparedRule[], value: Scalar, row: number, column: number): ConditionalVisual {
  let visual: ConditionalVisual | undefined
  for (const { areas, stopIfTrue, isNeeded, test } of rules) {
    if (!areas.some((area) => contains(area, row, column))) continue
    // A rule that stops the others is tested even when it has nothing new to give, since its match
    // still ends the loop.
    if (visual && !stopIfTrue && !isNeeded(visual)) continue
    const added = test(value, row, column)
    if (!added) continue
    // What is there already is spread last and so wins over what this rule adds. Styles are merged
    // apart, because the spread alone would replace the later style as a whole, and a fill from
    // one rule with a font from another would not come together.
    visual = visual
      ? {
          ...added,
          ...visual,
          ...(added.style || visual.style ? { style: mergeCellStyle(added.style, visual.style)! } : {}),
        }
      : added
    if (stopIfTrue) break
  }
  return visual ?? NOTHING
}

/**
 * Lets visualBy skip a test whose result could not show, which saves running formulas. A rule
 * without a style has no field to offer, so it is skipped as soon as an earlier rule has matched,
 * unless it stops the others.
 */
function neededBy({ type, style = {} }: ConditionalFormat): PreparedRule['isNeeded'] {
  if (type === 'dataBar') return ({ dataBar }) => !dataBar
  if (type === 'iconSet') return ({ icon }) => !icon
  if (type === 'colorScale') return (visual) => visual.style?.fill === undefined
  return ({ style: given = {} }) => Object.entries(style).some(([field, value]) => !holds(given[field as never], value))
}

/** Whether a field is given; fonts and borders are put together from several rules. */
function holds(given: unknown, value: unknown): boolean {
  if (given === undefined || value === null || typeof value !== 'object') return given !== undefined
  // A font given with bold alone doesn't hold one with bold and a colour, so the later rule is
  // still tested for its colour. Object() keeps the "in" check from throwing on a plain value.
  return Object.keys(value).every((part) => part in Object(given))
}

/**
 * Builds the test once for each rule; visualBy then calls it for each cell. Work over all the
 * cells belongs inside once, or it would be repeated for every cell tested.
 */
function testOf(view: Calculated, sheet: Sheet, rule: ConditionalFormat, areas: readonly Area[]): RuleTest | undefined {
  // Formulas are prepared against the top left cell of the first area and then run at the place of
  // the tested cell, so the order of the areas matters.
  const base = { sheet: sheet.key, row: areas[0]!.top, column: areas[0]!.left }
  const prepared = new Map<string, (place: CellPlace) => FormulaResult>()
  // Without a row and column the formula runs at the base cell. The points of scales, bars and
  // icons use it so, as they hold for the whole rule and not for one cell.
  const evaluate = (source: string, row = base.row, column = base.column): Scalar => {
    let formula = prepared.get(source)
    if (!formula) prepared.set(source, (formula = view.engine.prepare(source, base)))
    return single(formula({ sheet: sheet.key, row, column }))
  }
  // A match without a style gives an empty object and not undefined, so that the rule can still
  // stop those after it.
  const matched: ConditionalVisual = rule.style ? { style: rule.style } : NOTHING
  const when =
    (test: (value: Scalar, row: number, column: number) => boolean): RuleTest =>
    (value, row, column) =>
      test(value, row, column) ? matched : undefined
  const numbers = () => numbersIn(sheet, areas)
  const whenTrue = (formula: string) =>
    when((_, row, column) => {
      const result = evaluate(formula, row, column)
      // Numbers other than 0 count as true; texts, errors and blanks don't match.
      return result === true || (typeof result === 'number' && result !== 0)
    })

  switch (rule.type) {
    case 'expression':
      return whenTrue(rule.formula ?? '')
    case 'cellIs': {
      const { formula1 = '0', formula2 = formula1, operator = 'equal' } = rule
      // A limit such as "5" or "-1.5" is read here once; one such as "B1" stays undefined and is
      // calculated for each cell.
      const [fixedLow, fixedHigh] = [numberIn(formula1), numberIn(formula2)]
      return when((value, row, column) => {
        // Comes before the operator, so that an error doesn't match "notEqual" or "notBetween"
        // either.
        if (value instanceof CellError) return false
        const low = fixedLow ?? evaluate(formula1, row, column)
        return compareBy(
          operator,
          value,
          low,
          formula2 === formula1 ? low : (fixedHigh ?? evaluate(formula2, row, column)),
        )
      })
    }
    case 'containsText':
    case 'notContainsText':
    case 'beginsWith':
    case 'endsWith': {
      // The text may stand in a cell, which only the formula names.
      if (rule.text === undefined && rule.formulas?.[0]) return whenTrue(rule.formulas[0])
      const wanted = (rule.text ?? '').toLowerCase()
      return when((value) => {
        const text = plainText(value).toLowerCase()
        if (rule.type === 'beginsWith') return text.startsWith(wanted)
        if (rule.type === 'endsWith') return text.endsWith(wanted)
        // One comparison serves both kinds: finding the text must agree with wanting it.
        return text.includes(wanted) === (rule.type === 'containsText')
      })
    }
    case 'containsBlanks':
    case 'notContainsBlanks':
      return when((value) => (plainText(value).trim() === '') === (rule.type === 'containsBlanks'))
    case 'containsErrors':
    case 'notContainsErrors':
      return when((value) => value instanceof CellError === (rule.type === 'containsErrors'))
    case 'duplicateValues':
    case 'uniqueValues': {
      // Counted over all areas of the rule together, so a value repeated in another area is a
      // duplicate as well.
      const counts = once(() => countValues(sheet, areas))
      return when((value) => {
        // Blank cells and empty texts are neither duplicates nor unique.
        if (value === null || value === '') return false
        const isRepeated = (counts().get(keyOf(value)) ?? 0) > 1
        return isRepeated === (rule.type === 'duplicateValues')
      })
    }
    case 'top10': {
      // Finds the value at the last place that counts, and cells are compared with it, so ties can
      // bring in more cells than the rank: of 9, 7, 7 and 5 with rank 2 the limit is 7 and three
      // cells match. A percentage is rounded down but gives at least one place: 10 percent of 25
      // numbers is 2. Without numbers the limit is undefined and nothing matches.
      const limit = once(() => {
        const sorted = numbers().toSorted((one, other) => (rule.bottom ? one - other : other - one))
        const rank = rule.rank ?? 10
        const count = rule.percent ? Math.max(1, Math.floor((sorted.length * rank) / 100)) : rank
        return sorted[Math.min(count, sorted.length) - 1]
      })
      return when((value) => {
        const last = limit()
        return typeof value === 'number' && last !== undefined && (rule.bottom ? value <= last : value >= last)
      })
    }
    case 'aboveAverage': {
      // The deviation is that of a sample, divided by one less than the count. For 2, 4 and 6 the
      // mean is 4 and the deviation 2, so one deviation above puts the limit at 6; the 6 itself
      // then matches only with equalAverage. A single number has no such deviation: the limit is
      // NaN and no comparison holds.
      const limits = once(() => {
        const all = numbers()
        const mean = all.reduce((sum, value) => sum + value, 0) / all.length
        const deviation = rule.stdDev
          ? rule.stdDev * Math.sqrt(all.reduce((sum, value) => sum + (value - mean) ** 2, 0) / (all.length - 1))
          : 0
        return mean + (rule.below ? -deviation : deviation)
      })
      return when((value) => {
        if (typeof value !== 'number') return false
        const limit = limits()
        return (rule.below ? value < limit : value > limit) || (rule.equalAverage === true && value === limit)
      })
    }
    case 'timePeriod': {
      const days = once(() => daysOfPeriod(view.workbook, rule.period ?? 'today'))
      return when((value) => {
        // The end is exclusive, so a time during the last day still counts. Without days both
        // bounds are undefined and the comparisons are false.
        const [start, end] = days() ?? []
        return typeof value === 'number' && value >= start! && value < end!
      })
    }
    case 'colorScale': {
      const stops = once(() => {
        const sorted = numbers().toSorted((one, other) => one - other)
        return (rule.stops ?? []).map((stop) => ({
          at: pointValue(stop, sorted, evaluate),
          color: stop.color ?? '#FFFFFF',
        }))
      })
      return (value) => (typeof value === 'number' ? { style: { fill: colorAt(stops(), value) } } : undefined)
    }
    case 'dataBar': {
      const range = once(() => {
        const sorted = numbers().toSorted((one, other) => one - other)
        return [
          pointValue(rule.min ?? { type: 'min' }, sorted, evaluate),
          pointValue(rule.max ?? { type: 'max' }, sorted, evaluate),
        ] as const
      })
      return (value) => {
        if (typeof value !== 'number') return undefined
        // Between 10 and 30, the number 15 fills a quarter; numbers outside are held to an empty
        // or a full bar.
        const [min, max] = range()
        // Equal numbers fill their cells, but nothing has no bar.
        const percent =
          max > min ? Math.min(Math.max((value - min) / (max - min), 0), 1) : value >= max && value !== 0 ? 1 : 0
        const color = value < 0 && rule.negativeColor ? rule.negativeColor : (rule.color ?? '#638EC6')
        return { dataBar: { percent, color, ...(rule.showValue === false ? { showValue: false } : {}) } }
      }
    }
    case 'iconSet': {
      const thresholds = once(() => {
        const sorted = numbers().toSorted((one, other) => one - other)
        return (rule.thresholds ?? []).map((point) => ({
          at: pointValue(point, sorted, evaluate),
          gte: point.gte !== false,
        }))
      })
      return (value) => {
        if (typeof value !== 'number') return undefined
        const points = thresholds()
        // Values below all thresholds stay at level 0, so the first threshold is never compared.
        // The last one passed decides: with 0, 33 and 67, the number 80 gets level 2, or 0 when
        // reversed.
        let level = 0
        points.forEach(({ at, gte }, index) => {
          if (index > 0 && (gte ? value >= at : value > at)) level = index
        })
        if (rule.reverse) level = points.length - 1 - level
        const own = rule.icons?.[level]
        const isNone = own?.set === 'NoIcons'
        // A level without an icon adds nothing while values are shown. When they are hidden, an
        // icon with an empty symbol must still be returned, as it carries showValue.
        if (isNone && rule.showValue !== false) return undefined
        const symbol = isNone
          ? ''
          : own
            ? iconSymbol(own.set, own.icon, Number.parseInt(own.set, 10))
            : iconSymbol(rule.name ?? '', level, points.length)
        return { icon: { symbol, ...(rule.showValue === false ? { showValue: false } : {}) } }
      }
    }
    default:
      // Other types get no test, and prepare then drops the rule, even if it would stop others.
      return undefined
  }
}

/** Most limits are plain numbers, which need no calculation for each cell. */
const numberIn = (formula: string): number | undefined =>
  /^-?\d+(?:\.\d+)?$/.test(formula) ? Number(formula) : undefined

/**
 * Of a formula that gives an array, the top left value counts; an empty array gives null.
 */
function single(result: FormulaResult): Scalar {
  return Array.isArray(result) ? ((result as readonly (readonly Scalar[])[])[0]?.[0] ?? null) : (result as Scalar)
}

function* valuesIn(sheet: Sheet, areas: readonly Area[]): Generator<Scalar, void> {
  for (const { top, left, bottom, right } of areas) {
    // Ends at the last block that exists, so a range of whole columns doesn't walk all the empty
    // rows below.
    const last = Math.min(bottom, sheet.cells.blocks.length * PAGE_ROWS - 1)
    for (let column = left; column <= right; column++) {
      for (let row = top; row <= last; row++) {
        if (!sheet.cells.pageAt(row, column)) {
          // Jumps to the last row of the missing page, and the loop's step enters the next one:
          // with pages of 256 rows, row 300 becomes 511 and then 512. This needs PAGE_ROWS to be a
          // power of two.
          row |= PAGE_ROWS - 1
          continue
        }
        const value = sheet.cells.value(row, column)
        if (value !== null) yield value
      }
    }
  }
}

function numbersIn(sheet: Sheet, areas: readonly Area[]): number[] {
  const numbers: number[] = []
  for (const value of valuesIn(sheet, areas)) if (typeof value === 'number') numbers.push(value)
  return numbers
}

/**
 * The type is part of the key, so the number 5 and the text "5" aren't duplicates, while "Yes" and
 * "yes" are.
 */
const keyOf = (value: Scalar) => `${typeof value} ${plainText(value).toLowerCase()}`

function countValues(sheet: Sheet, areas: readonly Area[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const value of valuesIn(sheet, areas)) counts.set(keyOf(value), (counts.get(keyOf(value)) ?? 0) + 1)
  return counts
}

/** Numbers stand before texts, texts before booleans; an empty cell is 0 or an empty text, as its counterpart needs. */
function order(one: Scalar, other: Scalar): number {
  const rank = (value: Scalar) => (typeof value === 'number' ? 0 : typeof value === 'string' ? 1 : 2)
  const a = one ?? (typeof other === 'string' ? '' : 0)
  const b = other ?? (typeof one === 'string' ? '' : 0)
  // Ignores case but not accents: "a" equals "A" and differs from "á".
  if (typeof a === 'string' && typeof b === 'string') return a.localeCompare(b, undefined, { sensitivity: 'accent' })
  // Numbers are subtracted only within one rank, where false counts as 0 and true as 1.
  return rank(a) - rank(b) || Number(a) - Number(b)
}

function compareBy(
  operator: NonNullable<ConditionalFormat['operator']>,
  value: Scalar,
  low: Scalar,
  high: Scalar,
): boolean {
  // A limit that is an error matches nothing, whichever the operator.
  if (low instanceof CellError || high instanceof CellError) return false
  const isBetween = () => {
    // The limits may come in either order: 10 and 1 mean the same as 1 and 10, both included.
    const [first, last] = order(low, high) <= 0 ? [low, high] : [high, low]
    return order(value, first) >= 0 && order(value, last) <= 0
  }
  switch (operator) {
    case 'between':
      return isBetween()
    case 'notBetween':
      return !isBetween()
    case 'equal':
      return order(value, low) === 0
    case 'notEqual':
      return order(value, low) !== 0
    case 'greaterThan':
      return order(value, low) > 0
    case 'lessThan':
      return order(value, low) < 0
    case 'greaterThanOrEqual':
      return order(value, low) >= 0
    case 'lessThanOrEqual':
      return order(value, low) <= 0
  }
}

/** Where a point of a scale lies among the sorted numbers. */
function pointValue(
  { type, value }: ScalePoint,
  sorted: readonly number[],
  evaluate: (source: string) => Scalar,
): number {
  // Expects the numbers in ascending order; without any, both ends are 0.
  const min = sorted[0] ?? 0
  const max = sorted.at(-1) ?? 0
  const given = () => {
    const result = typeof value === 'string' ? evaluate(value) : value
    // A formula that doesn't give a number counts as 0.
    return typeof result === 'number' ? result : 0
  }
  switch (type) {
    case 'min':
      return min
    case 'max':
      return max
    case 'autoMin':
      // Takes 0 into the scale, so bars start there unless there are negative numbers.
      return Math.min(0, min)
    case 'autoMax':
      return Math.max(0, max)
    case 'percent':
      return min + ((max - min) * given()) / 100
    case 'percentile': {
      // Falls between two neighbours and mixes them: in 1, 2, 4 and 10 the 50th percentile has
      // place 1.5, halfway from 2 to 4, which gives 3.
      const place = ((sorted.length - 1) * given()) / 100
      const below = sorted[Math.floor(place)] ?? 0
      return below + ((sorted[Math.ceil(place)] ?? below) - below) * (place % 1)
    }
    default:
      return given()
  }
}

/**
 * Expects stops in ascending order and colours as # with six hex digits. Values outside the stops
 * take the colour of the nearest end; those between are mixed channel by channel: 5 between
 * #000000 at 0 and #FF0000 at 10 gives 127.5, rounded to 128, so #800000.
 */
function colorAt(stops: readonly { readonly at: number; readonly color: string }[], value: number): string {
  const next = stops.findIndex(({ at }) => value < at)
  if (next === 0 || stops.length === 0) return stops[0]?.color ?? '#FFFFFF'
  const before = stops[next < 0 ? stops.length - 1 : next - 1]!
  const after = next < 0 ? before : stops[next]!
  // Past the last stop both neighbours are the same one, and stops may share a place; part is then
  // 0, which avoids a division by zero.
  const part = after.at > before.at ? (value - before.at) / (after.at - before.at) : 0
  const channel = (color: string, index: number) => Number.parseInt(color.slice(index, index + 2), 16)
  const mixed = [1, 3, 5].map((index) => {
    const level = channel(before.color, index) + (channel(after.color, index) - channel(before.color, index)) * part
    return Math.round(level).toString(16).toUpperCase().padStart(2, '0')
  })
  return `#${mixed.join('')}`
}
