/*
 * Keeps the data validations and conditional formats of a sheet in step with their cells. The
 * formulas of a rule are written as seen from the first cell of its first range, so whatever
 * changes the ranges goes through withRanges, which rewrites the formulas when that cell moves.
 * Handlers clean up or extend the lists, and the exported functions serve moves of cells and
 * inserted rows and columns. Lists are not altered in place: each step builds a new one and hands
 * it to context.set, so code that goes on after a cut has to read the settings again.
 */
import {
  type ConditionalFormat,
  type DataValidation,
  mergeCellStyle,
  NEWER_ICON_SETS,
  type ScalePoint,
} from '@/spreadsheet/session/model'
import type { CellPlace, ReferenceChange } from '../calculation'
import { areaName, cellName, parseArea } from '../package/references'
import { type Area, CellError, intersection, type Sheet, withoutArea } from '../store'
import { type ActionContext, type ActionHandlers, areaOf } from './context'

type RuleList = 'dataValidations' | 'conditionalFormatting'

/** Takes areas out of the ranges of rules, or of `only` one; rules without a range left go. Gives how many were touched. */
export function cutRanges(
  context: ActionContext,
  { key }: Sheet,
  areas: readonly Area[],
  list: RuleList,
  only?: string,
): number {
  const sheet = context.workbook.sheet(key)!
  let count = 0
  const rules = (sheet.settings[list] as readonly (DataValidation | ConditionalFormat)[]).flatMap((rule) => {
    if (only !== undefined && rule.id !== only) return [rule]
    // Ranges are compared as names made from the parsed areas, so a mere difference in spelling
    // does not count as a cut.
    let ranges = rule.ranges.flatMap((range) => parseArea(range) ?? [])
    const before = ranges.map(areaName).join(' ')
    // Each area is taken from what the ones before it left over, and one range can fall into
    // several pieces.
    for (const area of areas) ranges = ranges.flatMap((range) => withoutArea(range, area))
    const names = ranges.map(areaName)
    if (names.join(' ') === before) return [rule]
    count++
    // Cutting can remove the first cell. A rule on A1:A10 that loses A1:A3 keeps A4:A10, and its
    // formula "A1>5" has to become "A4>5" to mean the same.
    return names.length ? [withRanges(context, rule, key, names)] : []
  })
  if (count) context.set(sheet, { [list]: rules })
  return count
}

/**
 * A rule for other ranges: its formulas, written for the first cell of the first range, say the same for each cell. The
 * ranges stand from left to right, because some programs take the leftmost cell for the first.
 */
export function withRanges<T extends Formulas & { readonly ranges: readonly string[] }>(
  { engine }: ActionContext,
  rule: T,
  sheet: number,
  unordered: readonly string[],
): T {
  const areas = unordered.flatMap((range) => parseArea(range) ?? [])
  // Sorted by left edge, then by top: "C1:C5" and "A3:A4" come out as "A3:A4", "C1:C5", which
  // makes A3 the cell that the formulas are written for.
  const ranges = areas.toSorted((one, other) => one.left - other.left || one.top - other.top).map(areaName)
  // The old first cell comes from the rule as it was and the new one from the sorted ranges. The
  // order matters, as the formulas are translated from the one to the other.
  const [before, after] = [rule.ranges[0], ranges[0]].map((range) => {
    const { top = 0, left = 0 } = parseArea(range ?? '') ?? {}
    return { sheet, row: top, column: left }
  }) as [CellPlace, CellPlace]
  // With the same first cell the formulas already fit, so only the ranges change.
  if (before.row === after.row && before.column === after.column) return { ...rule, ranges }
  return { ...rule, ranges, ...mapFormulas(rule, (formula) => engine.translate(formula, before, after)) }
}

/**
 * Takes the rules of cells that are about to stand elsewhere, and those of the cells that they will cover. The answer
 * puts them where their cells went.
 */
export function takeRules(
  context: ActionContext,
  from: Sheet,
  source: Area,
  targetKey: number,
  target: Area,
  change: ReferenceChange,
): () => void {
  const { engine, workbook } = context
  // How far the cells go, negative for moves up or to the left.
  const [rows, columns] = [target.top - source.top, target.left - source.left]
  const bring: (() => void)[] = []
  for (const list of ['dataValidations', 'conditionalFormatting'] as const) {
    // Copies the part of each rule that lies within the source, with formulas and ranges as they
    // will be at the target. This has to come before the cuts below, which take these very parts
    // out of the sheet.
    const taken = (from.settings[list] as readonly (DataValidation | ConditionalFormat)[]).flatMap((rule) => {
      const areas = rule.ranges.flatMap((range) => {
        const area = parseArea(range)
        return (area && intersection(area, source)) ?? []
      })
      const [first] = areas
      if (!first) return []
      const place = { sheet: from.key, row: first.top, column: first.left }
      const after = { sheet: targetKey, row: first.top + rows, column: first.left + columns }
      const own = withRanges(context, rule, from.key, areas.map(areaName))
      const formulas = mapFormulas(own, (formula) => engine.adjustSource(formula, place, change, after).formula)
      return [{ ...own, ...formulas, ranges: areas.map((area) => areaName(shifted(area, rows, columns))) }]
    })
    cutRanges(context, from, [source], list)
    // The target is looked up by its key after the first cut, because it can be the sheet that has
    // just been cut.
    cutRanges(context, workbook.sheet(targetKey)!, [target], list)
    if (!taken.length) continue
    // Rules are put down only when the answer is called. The sheet and its list are read at that
    // moment, so changes made in between are kept.
    bring.push(() => {
      const sheet = workbook.sheet(targetKey)!
      const rules = [...sheet.settings[list]] as (DataValidation | ConditionalFormat)[]
      for (const rule of taken) {
        // If only part of a range moved within a sheet, the rest of the rule still stands there
        // under the old id, and the moved part needs a new one. A rule that moved as a whole keeps
        // its id.
        const isKnown = rules.some(({ id }) => id === rule.id)
        const id = isKnown ? context.newId(list === 'dataValidations' ? 'validation' : 'cf') : rule.id
        rules.push({ ...rule, id })
      }
      context.set(sheet, { [list]: rules })
    })
  }
  return () => bring.forEach((one) => one())
}

/** New rows and columns right after a list with a rule belong to the list: to any, or to the one that is given. */
export function inheritRules(
  context: ActionContext,
  sheet: Sheet,
  axis: 'row' | 'column',
  index: number,
  count: number,
  list?: Area,
): void {
  const [first, last] = axis === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const)
  // A list that starts in the line just before the new ones has only that line, so a rule of a
  // single line may grow with it. Otherwise such a rule is not taken for a list and stays.
  const isOne = list?.[first] === index - 1
  growRules(context, sheet, (area) => {
    const isOfList = (isOne || area[first] < area[last]) && (!list || intersection(area, list))
    // Only areas that end right before the gap grow: with 2 new rows at index 5, rows 0 to 4
    // become 0 to 6.
    return isOfList && area[last] === index - 1 ? { ...area, [last]: area[last] + count } : area
  })
}

/** New rows, or cells in some columns of them, have the rules of a list that begins with them now or that they go on. */
export function inheritRulesInRows(
  context: ActionContext,
  sheet: Sheet,
  { top, left, bottom, right }: Area,
  isFirst: boolean,
): void {
  growRules(context, sheet, (area) => {
    // Areas of one row do not count as lists, and areas that reach beyond the given columns would
    // spread the rule to cells that aren't new.
    if (area.top === area.bottom || area.left < left || area.right > right) return area
    // New rows 1 to 2 above a list that begins in row 3 move its start to 1. This changes the
    // first cell, so growRules has the formulas translated.
    if (isFirst) return area.top === bottom + 1 ? { ...area, top } : area
    return area.bottom === top - 1 ? { ...area, bottom } : area
  })
}

/**
 * The function must give back the very same object for an area that doesn't grow, because changes
 * are recognized by identity.
 */
function growRules(context: ActionContext, sheet: Sheet, grown: (area: Area) => Area): void {
  for (const list of ['dataValidations', 'conditionalFormatting'] as const) {
    const rules: readonly (DataValidation | ConditionalFormat)[] = sheet.settings[list]
    const next = rules.map((rule) => {
      const areas = rule.ranges.flatMap((range) => parseArea(range) ?? [])
      const after = areas.map(grown)
      if (after.every((area, at) => area === areas[at])) return rule
      return withRanges(context, rule, sheet.key, after.map(areaName))
    })
    // The sheet is set only if at least one rule was replaced.
    if (next.some((rule, at) => rule !== rules[at])) context.set(sheet, { [list]: next })
  }
}

const shifted = ({ top, left, bottom, right }: Area, rows: number, columns: number): Area => ({
  top: top + rows,
  left: left + columns,
  bottom: bottom + rows,
  right: right + columns,
})

/** They stand in the newer extension of a file, where rules go by GUIDs. */
function extensionId({ workbook }: ActionContext): string {
  // The ids of all sheets count, so that the new one is unique within the workbook.
  const taken = new Set(
    workbook.content.sheets.flatMap(({ settings }) => settings.conditionalFormatting.map(({ id }) => id)),
  )
  let number = 1
  // The number is written in hexadecimal with 12 digits: 10 ends in "00000000000A".
  const id = () => `{00000000-0000-0000-0002-${number.toString(16).toUpperCase().padStart(12, '0')}}`
  while (taken.has(id())) number++
  return id()
}

const MOST_LISTED = 255

export const ruleHandlers: ActionHandlers = {
  'dataValidation.set'({ sheet: reference, ranges, validation }, context) {
    const sheet = context.edit(reference)
    const areas = ranges.map(areaOf)
    // The cells lose their earlier validations first, so the new rule replaces them instead of
    // standing beside them.
    cutRanges(context, sheet, areas, 'dataValidations')
    // Formulas are read as seen from the first cell of the first range. The ranges keep their
    // given order below, so this stays the cell that the rule starts from.
    const base = { sheet: sheet.key, row: areas[0]!.top, column: areas[0]!.left }
    const source = (formula: string) => {
      const read = readSource(context, formula, base)!
      // Such a rule would let everything in.
      if (read && context.engine.evaluate(read, base, base) === CellError.of('#NAME?'))
        throw new Error(`Nothing in the workbook is named as in "${formula}"`)
      return read
    }
    const { type, formula1 } = validation
    // Other programs refuse workbooks with more.
    if (type === 'list' && formula1?.startsWith('"') && formula1.length > MOST_LISTED + 2)
      throw new Error(`A list that is typed has at most ${MOST_LISTED} characters`)
    // The usual values come first, so that the given validation overrides them; the id and the
    // ranges come last and can't be overridden.
    const rule: DataValidation = {
      allowBlank: true,
      showDropDown: true,
      showInputMessage: true,
      showErrorMessage: true,
      errorStyle: 'stop',
      ...validation,
      ...(validation.formula1 === undefined ? {} : { formula1: source(validation.formula1) }),
      ...(validation.formula2 === undefined ? {} : { formula2: source(validation.formula2) }),
      id: context.newId('validation'),
      ranges: areas.map(areaName),
    }
    // Read again by key, because the cut above may have put another list in place.
    const others = context.workbook.sheet(sheet.key)!.settings.dataValidations
    // A rule that allows anything and shows no prompt has no effect, so only the removal of the
    // earlier ones remains.
    context.set(sheet, { dataValidations: rule.type === 'any' && !rule.prompt ? others : [...others, rule] })
    return 1
  },

  'dataValidation.remove'({ sheet, ranges }, context) {
    return cutRanges(context, context.edit(sheet), ranges.map(areaOf), 'dataValidations')
  },

  'conditionalFormatting.add'({ sheet: reference, ranges, rule, replaces }, context) {
    const sheet = context.edit(reference)
    const areas = ranges.map(areaOf)
    const base = { sheet: sheet.key, row: areas[0]!.top, column: areas[0]!.left }
    const implied = impliedFormula(rule, cellName(base.row, base.column))
    const points = [...(rule.stops ?? []), ...(rule.thresholds ?? []), rule.min, rule.max]
    // Only null, undefined and empty text count as missing. A value of 0 is fine.
    const empty = points.find((point) => point && /^(?:num|per|formula)/.test(point.type) && (point.value ?? '') === '')
    if (empty) throw new Error(`A point of the type "${empty.type}" needs a value`)
    const isNewer = rule.type === 'iconSet' && NEWER_ICON_SETS.some((name) => name === rule.name)
    // A given x14 mark is dropped and set anew from the name of the icon set, so the mark and the
    // kind of id agree.
    const { x14: _, ...given } = rule
    // Later members win: formulas that the rule brings along replace the implied ones, and the id,
    // ranges and priority are set here in any case.
    const added: ConditionalFormat = {
      ...given,
      ...(given.style && { style: mergeCellStyle({}, given.style)! }),
      ...(isNewer && { x14: true }),
      ...(implied.length ? { formulas: implied } : {}),
      ...mapFormulas(rule, (formula) => readSource(context, formula, base)!),
      id: isNewer ? extensionId(context) : context.newId('cf'),
      ranges: areas.map(areaName),
      priority: 1,
    }
    const { conditionalFormatting: rules } = sheet.settings
    if (replaces !== undefined) {
      const old = findRule(rules, replaces)
      // The replacement takes over both the priority and the place in the list, so the order among
      // the rules stays.
      const placed = { ...added, priority: old.priority }
      context.set(sheet, { conditionalFormatting: rules.map((one) => (one === old ? placed : one)) })
    } else {
      // The new rule goes to the front with priority 1, so the others each move back by one: 1 and
      // 2 become 2 and 3.
      const others = rules.map((one) => ({ ...one, priority: one.priority + 1 }))
      context.set(sheet, { conditionalFormatting: [added, ...others] })
    }
    context.created.add(added.id)
    return 1
  },

  'conditionalFormatting.update'({ rule: id, patch }, context) {
    // The action names only the rule, so the sheets are searched in order until one has it.
    for (const sheet of context.workbook.content.sheets) {
      const rules = sheet.settings.conditionalFormatting
      const rule = rules.find((one) => one.id === id)
      if (!rule) continue
      const base = parseArea(rule.ranges[0] ?? 'A1') ?? { top: 0, left: 0 }
      const place = { sheet: sheet.key, row: base.top, column: base.left }
      const changed = { ...rule, ...mapFormulas(patch, (formula) => readSource(context, formula, place)!) }
      context.edit(`sheet-${sheet.key}`)
      context.set(sheet, { conditionalFormatting: rules.map((one) => (one === rule ? changed : one)) })
      return 1
    }
    throw new Error(`Conditional format not found: ${id}`)
  },

  'conditionalFormatting.remove'({ sheet: reference, ranges, rule }, context) {
    const sheet = context.edit(reference)
    // Looked up only for its error: an unknown id throws instead of counting as 0 rules touched.
    if (rule !== undefined) findRule(sheet.settings.conditionalFormatting, rule)
    return cutRanges(context, sheet, ranges.map(areaOf), 'conditionalFormatting', rule)
  },
}

function findRule(rules: readonly ConditionalFormat[], id: string): ConditionalFormat {
  const rule = rules.find((one) => one.id === id)
  if (!rule) throw new Error(`Conditional format not found: ${id}`)
  return rule
}

type Formulas = Pick<ConditionalFormat, 'formula' | 'formula1' | 'formula2' | 'formulas'>

/** The formulas that are given, each changed by a function. */
export function mapFormulas(
  { formula, formula1, formula2, formulas }: Formulas,
  change: (source: string) => string,
): Formulas {
  // Formulas that are missing stay missing instead of becoming undefined, so the result can be
  // spread over a rule without wiping what it has.
  return {
    ...(formula === undefined ? {} : { formula: change(formula) }),
    ...(formula1 === undefined ? {} : { formula1: change(formula1) }),
    ...(formula2 === undefined ? {} : { formula2: change(formula2) }),
    ...(formulas === undefined ? {} : { formulas: formulas.map(change) }),
  }
}

type Points = Pick<ConditionalFormat, 'stops' | 'thresholds' | 'min' | 'max'>

/** The points of a scale, bar or icon set that are given, their formulas changed by a function. */
export function mapPoints({ stops, thresholds, min, max }: Points, change: (source: string) => string): Points {
  // Only text is handed to the change; numbers and points without a value pass through.
  const changed = (point: ScalePoint) =>
    typeof point.value === 'string' ? { ...point, value: change(point.value) } : point
  return {
    ...(stops && { stops: stops.map(changed) }),
    ...(thresholds && { thresholds: thresholds.map(changed) }),
    ...(min && { min: changed(min) }),
    ...(max && { max: changed(max) }),
  }
}

/** A formula or constant of a rule as files write it. Lists of words stand in quotes. */
function readSource(
  { engine }: ActionContext,
  text: string | undefined,
  place: { readonly sheet: number; readonly row: number; readonly column: number },
): string | undefined {
  if (text === undefined || text.trim() === '') return text
  if (/^\s*=/.test(text)) return engine.read(text, place).source
  // Text without an equals sign is first tried as a formula, which covers numbers and references.
  // If that fails, one quote at either end is removed and those inside are doubled: 5" pipe,nail
  // becomes "5"" pipe,nail".
  try {
    return engine.read(`=${text}`, place).source
  } catch {
    // Plain words, as people type them for lists.
    return `"${text.replace(/^"|"$/g, '').replaceAll('"', '""')}"`
  }
}

/** Programs evaluate rules about texts, blanks and errors by a formula that says the same. */
function impliedFormula({ type, text = '' }: Pick<ConditionalFormat, 'type' | 'text'>, cell: string): string[] {
  // Quotes within a formula's text are written twice.
  const quoted = `"${text.replaceAll('"', '""')}"`
  switch (type) {
    case 'containsText':
      return [`NOT(ISERROR(SEARCH(${quoted},${cell})))`]
    case 'notContainsText':
      return [`ISERROR(SEARCH(${quoted},${cell}))`]
    case 'beginsWith':
      // The length is that of the text before quotes are doubled: "ab" for cell C3 gives
      // LEFT(C3,2)="ab".
      return [`LEFT(${cell},${text.length})=${quoted}`]
    case 'endsWith':
      return [`RIGHT(${cell},${text.length})=${quoted}`]
    case 'containsBlanks':
      return [`LEN(TRIM(${cell}))=0`]
    case 'notContainsBlanks':
      return [`LEN(TRIM(${cell}))>0`]
    case 'containsErrors':
      return [`ISERROR(${cell})`]
    case 'notContainsErrors':
      return [`NOT(ISERROR(${cell}))`]
    default:
      // Other types say what they test by their own members, so the caller adds no formulas for
      // them.
      return []
  }
}
