import { type ConditionalFormat, type DataValidation, NEWER_ICON_SETS } from '@/spreadsheet/session/model'
import { areaName, cellName, parseArea } from '../package/references'
import { type Area, type Sheet, withoutArea } from '../store'
import { type ActionContext, type ActionHandlers, areaOf } from './context'

type RuleList = 'dataValidations' | 'conditionalFormatting'

/** Takes areas out of the ranges of rules; rules without a range left go. Gives how many were touched. */
export function cutRanges(context: ActionContext, { key }: Sheet, areas: readonly Area[], list: RuleList): number {
  const sheet = context.workbook.sheet(key)!
  let count = 0
  const rules = (sheet.settings[list] as readonly (DataValidation | ConditionalFormat)[]).flatMap((rule) => {
    let ranges = rule.ranges.flatMap((range) => parseArea(range) ?? [])
    const before = ranges.map(areaName).join(' ')
    for (const area of areas) ranges = ranges.flatMap((range) => withoutArea(range, area))
    const names = ranges.map(areaName)
    if (names.join(' ') === before) return [rule]
    count++
    return names.length ? [{ ...rule, ranges: names }] : []
  })
  if (count) context.set(sheet, { [list]: rules })
  return count
}

/** They stand in the newer extension of a file, where rules go by GUIDs. */

function extensionId({ workbook }: ActionContext): string {
  const taken = new Set(
    workbook.content.sheets.flatMap(({ settings }) => settings.conditionalFormatting.map(({ id }) => id)),
  )
  let number = 1
  const id = () => `{00000000-0000-0000-0002-${number.toString(16).toUpperCase().padStart(12, '0')}}`
  while (taken.has(id())) number++
  return id()
}

export const ruleHandlers: ActionHandlers = {
  'dataValidation.set'({ sheet: reference, ranges, validation }, context) {
    const sheet = context.edit(reference)
    const areas = ranges.map(areaOf)
    cutRanges(context, sheet, areas, 'dataValidations')
    const base = { sheet: sheet.key, row: areas[0]!.top, column: areas[0]!.left }
    const source = (formula: string | undefined) => readSource(context, formula, base)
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
    const others = context.workbook.sheet(sheet.key)!.settings.dataValidations
    context.set(sheet, { dataValidations: rule.type === 'any' && !rule.prompt ? others : [...others, rule] })
    return 1
  },

  'dataValidation.remove'({ sheet, ranges }, context) {
    return cutRanges(context, context.edit(sheet), ranges.map(areaOf), 'dataValidations')
  },

  'conditionalFormatting.add'({ sheet: reference, ranges, rule }, context) {
    const sheet = context.edit(reference)
    const areas = ranges.map(areaOf)
    const base = { sheet: sheet.key, row: areas[0]!.top, column: areas[0]!.left }
    const implied = impliedFormula(rule, cellName(base.row, base.column))
    const isNewer = rule.type === 'iconSet' && NEWER_ICON_SETS.some((name) => name === rule.name)
    const { x14: _, ...given } = rule
    const added: ConditionalFormat = {
      ...given,
      ...(isNewer && { x14: true }),
      ...(implied.length ? { formulas: implied } : {}),
      ...mapFormulas(rule, (formula) => readSource(context, formula, base)!),
      id: isNewer ? extensionId(context) : context.newId('cf'),
      ranges: areas.map(areaName),
      priority: 1,
    }
    const others = sheet.settings.conditionalFormatting.map((one) => ({ ...one, priority: one.priority + 1 }))
    context.set(sheet, { conditionalFormatting: [added, ...others] })
    context.created.add(added.id)
    return 1
  },

  'conditionalFormatting.update'({ rule: id, patch }, context) {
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

  'conditionalFormatting.remove'({ sheet, ranges }, context) {
    return cutRanges(context, context.edit(sheet), ranges.map(areaOf), 'conditionalFormatting')
  },
}

type Formulas = Pick<ConditionalFormat, 'formula' | 'formula1' | 'formula2' | 'formulas'>

/** The formulas that are given, each changed by a function. */
export function mapFormulas(
  { formula, formula1, formula2, formulas }: Formulas,
  change: (source: string) => string,
): Formulas {
  return {
    ...(formula === undefined ? {} : { formula: change(formula) }),
    ...(formula1 === undefined ? {} : { formula1: change(formula1) }),
    ...(formula2 === undefined ? {} : { formula2: change(formula2) }),
    ...(formulas === undefined ? {} : { formulas: formulas.map(change) }),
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
  try {
    return engine.read(`=${text}`, place).source
  } catch {
    // Plain words, as people type them for lists.
    return `"${text.replace(/^"|"$/g, '').replaceAll('"', '""')}"`
  }
}

/** Programs evaluate rules about texts, blanks and errors by a formula that says the same. */
function impliedFormula({ type, text = '' }: Pick<ConditionalFormat, 'type' | 'text'>, cell: string): string[] {
  const quoted = `"${text.replaceAll('"', '""')}"`
  switch (type) {
    case 'containsText':
      return [`NOT(ISERROR(SEARCH(${quoted},${cell})))`]
    case 'notContainsText':
      return [`ISERROR(SEARCH(${quoted},${cell}))`]
    case 'beginsWith':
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
      return []
  }
}
