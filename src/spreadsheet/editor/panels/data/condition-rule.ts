/*
 * Turns the fields of the panel for conditional formatting into a rule and an existing rule back
 * into fields. ruleOf joins the condition with the format of the cells. fieldsOfRule goes the
 * other way and then builds the rule again with ruleOf: only when both say the same does the panel
 * get fields, so that editing does not silently drop a part of the rule. What is typed passes
 * through the reader's locale in both directions, and describeRule uses the same conversion for
 * the list of rules.
 */
import { isEqual } from '@/schema'
import type { LocaleSettings } from '@/text/numbers'
import type {
  CellStyle,
  ComparisonOperator,
  ConditionalFormat,
  ScalePoint,
  SpreadsheetActionOf,
} from '../../../session'
import { neutralFormula, regionalFormula } from '../../formula/regional-formula'
import { operandSource, operandText } from './rule-operand'

/** What the panel offers. The kinds of text, blank and error rules that files know are chosen by their own lists. */
export const RULE_KINDS = [
  'cellIs',
  'text',
  'top10',
  'aboveAverage',
  'timePeriod',
  'repeated',
  'blanksErrors',
  'expression',
  'colorScale',
  'dataBar',
  'iconSet',
] as const
export type RuleKind = (typeof RULE_KINDS)[number]

/**
 * These names are types of rules and also parts of translation keys, so a new entry needs a text
 * under "rule." as well.
 */
export const TEXT_RULES = ['containsText', 'notContainsText', 'beginsWith', 'endsWith'] as const
export const REPEATED_RULES = ['duplicateValues', 'uniqueValues'] as const
export const CONTENT_RULES = ['containsBlanks', 'notContainsBlanks', 'containsErrors', 'notContainsErrors'] as const
export const PERIODS = [
  'today',
  'yesterday',
  'tomorrow',
  'last7Days',
  'lastWeek',
  'thisWeek',
  'nextWeek',
  'lastMonth',
  'thisMonth',
  'nextMonth',
] as const
/**
 * A name has to begin with its number of icons, since conditionOf reads that digit to make the
 * thresholds.
 */
export const ICON_SETS = [
  '3Arrows',
  '3TrafficLights1',
  '3Symbols',
  '3Stars',
  '4Arrows',
  '4Rating',
  '5Arrows',
  '5Quarters',
  '5Rating',
] as const

/** Bars of positive numbers begin at 0, so that the lowest one has a bar, too. */
const AUTOMATIC_ENDS = { min: { type: 'autoMin' }, max: { type: 'autoMax' } } as const

/**
 * Holds the fields of all kinds side by side. conditionOf reads those of the chosen kind, so the
 * others keep their values while somebody tries out kinds.
 */
export interface RuleFields {
  kind: RuleKind
  operator: ComparisonOperator
  first: string
  second: string
  textRule: (typeof TEXT_RULES)[number]
  repeatedRule: (typeof REPEATED_RULES)[number]
  contentRule: (typeof CONTENT_RULES)[number]
  text: string
  period: string
  rank: number
  isPercent: boolean
  isBottom: boolean
  isBelow: boolean
  formula: string
  /** Lowest, middle and highest; without a middle it is "none". */
  colors: [string, string, string]
  barColor: string
  /** Not chosen here: a changed rule keeps those that it had. */
  barShape: Pick<ConditionalFormat, 'min' | 'max' | 'barLook'>
  iconSet: string
  isReversed: boolean
  hidesValue: boolean
  fill: string
  fontColor: string
  isBold: boolean
}

/**
 * Also the fallback in fieldsOfRule for what a rule leaves open, such as its period or icon set.
 */
export const createRuleFields = (): RuleFields => ({
  kind: 'cellIs',
  operator: 'greaterThan',
  first: '',
  second: '',
  textRule: 'containsText',
  repeatedRule: 'duplicateValues',
  contentRule: 'containsErrors',
  text: '',
  period: 'last7Days',
  rank: 10,
  isPercent: false,
  isBottom: false,
  isBelow: false,
  formula: '',
  colors: ['#F8696B', '#FFEB84', '#63BE7B'],
  barColor: '#63C384',
  barShape: AUTOMATIC_ENDS,
  iconSet: '3Arrows',
  isReversed: false,
  hidesValue: false,
  fill: '#FFC7CE',
  fontColor: '#9C0006',
  isBold: false,
})

type Rule = SpreadsheetActionOf<'conditionalFormatting.add'>['rule']

/** Kinds that colour cells by their place among the others, and so have no format of their own. */
export const isScaled = (kind: RuleKind) => ['colorScale', 'dataBar', 'iconSet'].includes(kind)
/**
 * The case is ignored because of the capital letter in notBetween.
 */
export const needsTwo = (operator: ComparisonOperator) => /between/i.test(operator)

/** Whether something that the rule needs is still to be typed. */
export function isIncomplete({ kind, first, second, operator, text, formula }: RuleFields): boolean {
  // Blanks do not count as an operand. In a rule about text they do, since a space is something
  // that cells can contain.
  if (kind === 'cellIs') return !first.trim() || (needsTwo(operator) && !second.trim())
  // A formula needs more than one character: "=" alone says nothing yet.
  return kind === 'text' ? !text : kind === 'expression' && formula.trim().length < 2
}

function conditionOf(fields: RuleFields, locale: Partial<LocaleSettings> | undefined): Rule {
  // Written only when values are hidden, as a rule without showValue shows them.
  const value = fields.hidesValue ? { showValue: false } : {}
  switch (fields.kind) {
    case 'cellIs':
      return {
        type: 'cellIs',
        operator: fields.operator,
        formula1: operandSource(fields.first, locale),
        ...(needsTwo(fields.operator) ? { formula2: operandSource(fields.second, locale) } : {}),
      }
    case 'text':
      return { type: fields.textRule, text: fields.text }
    case 'top10':
      // The rank becomes a whole number of at least 1: 2.6 gives 3 and -4 gives 1, while 0 or
      // something that is no number gives 10.
      return {
        type: 'top10',
        rank: Math.max(1, Math.round(Number(fields.rank)) || 10),
        ...(fields.isPercent ? { percent: true } : {}),
        ...(fields.isBottom ? { bottom: true } : {}),
      }
    case 'aboveAverage':
      return { type: 'aboveAverage', ...(fields.isBelow ? { below: true } : {}) }
    case 'timePeriod':
      return { type: 'timePeriod', period: fields.period }
    case 'repeated':
      return { type: fields.repeatedRule }
    case 'blanksErrors':
      return { type: fields.contentRule }
    case 'expression':
      // Puts exactly one equals sign in front, whether it was typed or not: "A1>5" and "=A1>5"
      // give the same formula.
      return { type: 'expression', formula: neutralFormula(fields.formula.trim().replace(/^=?/, '='), locale) }
    case 'colorScale': {
      const [low, middle, high] = fields.colors
      // Without a middle colour the scale has two points; otherwise the middle one stands at the
      // 50th percentile.
      const stops: ScalePoint[] = [
        { type: 'min', color: low },
        ...(middle === 'none' ? [] : [{ type: 'percentile', value: 50, color: middle }]),
        { type: 'max', color: high },
      ]
      return { type: 'colorScale', stops }
    }
    case 'dataBar':
      return { type: 'dataBar', color: fields.barColor, ...fields.barShape, ...value }
    case 'iconSet': {
      const count = Number(fields.iconSet[0])
      // Even steps in percent, beginning at 0: three icons get 0, 33 and 67, four get 0, 25, 50
      // and 75.
      const thresholds = Array.from({ length: count }, (_, index) => ({
        type: 'percent',
        value: Math.round((index * 100) / count),
      }))
      const reverse = fields.isReversed ? { reverse: true } : {}
      return { type: 'iconSet', name: fields.iconSet, thresholds, ...reverse, ...value }
    }
  }
}

export function ruleOf(fields: RuleFields, locale?: Partial<LocaleSettings>): Rule {
  const condition = conditionOf(fields, locale)
  // These kinds return before a style is added, whatever fill and font the fields still hold from
  // another kind.
  if (isScaled(fields.kind)) return condition
  const font = {
    ...(fields.fontColor === 'none' ? {} : { color: fields.fontColor }),
    ...(fields.isBold ? { bold: true } : {}),
  }
  // "none" leaves a property out of the style, so the cell's own fill or font colour stays.
  const style: CellStyle = {
    ...(fields.fill === 'none' ? {} : { fill: fields.fill }),
    ...(Object.keys(font).length ? { font } : {}),
  }
  return { ...condition, style }
}

/** Whether a rule compares cells with plain numbers. */
export const comparesNumbers = ({ type, formula1 = '', formula2 = formula1 }: Rule): boolean =>
  type === 'cellIs' && [formula1, formula2].every((one) => one !== '' && !Number.isNaN(Number(one)))

const isOneOf = <Value extends string>(values: readonly Value[], value: string): value is Value =>
  (values as readonly string[]).includes(value)

/** What a rule says, without its place, what follows from it and what holds anyway. */
function contentOf(rule: Rule | ConditionalFormat) {
  const left = ['id', 'ranges', 'priority', 'formulas']
  // Leaves out what equals the default: showValue when it is true, anything else when it is false.
  // So "bottom: false" and no bottom at all compare as equal.
  const isUsual = (name: string, value: unknown) => value === undefined || value === (name === 'showValue')
  const parts = Object.entries(rule).filter(([name, value]) => !isUsual(name, value) && !left.includes(name))
  // Formulas may be stored with or without the equals sign, and both mean the same.
  const plain = (value: unknown) => (typeof value === 'string' ? value.replace(/^=/, '') : value)
  return Object.fromEntries(parts.map(([name, value]) => [name, plain(value)]))
}

/** The fields that make an existing rule; nothing when it holds more than they can say. */
export function fieldsOfRule(rule: ConditionalFormat, locale?: Partial<LocaleSettings>): RuleFields | undefined {
  const { type, style, stops = [] } = rule
  const fields = createRuleFields()
  // Three kinds each stand for several types of rule, so their lists are tried first. Any other
  // type has to be a kind by its own name.
  if (isOneOf(TEXT_RULES, type)) Object.assign(fields, { kind: 'text', textRule: type, text: rule.text ?? '' })
  else if (isOneOf(REPEATED_RULES, type)) Object.assign(fields, { kind: 'repeated', repeatedRule: type })
  else if (isOneOf(CONTENT_RULES, type)) Object.assign(fields, { kind: 'blanksErrors', contentRule: type })
  else if (isOneOf(RULE_KINDS, type)) fields.kind = type
  else return undefined
  // Filled in without regard to the kind. What does not belong to it is ignored when the rule is
  // built again below.
  Object.assign(fields, {
    operator: rule.operator ?? fields.operator,
    first: operandText(rule.formula1, '', locale),
    second: operandText(rule.formula2, '', locale),
    period: rule.period ?? fields.period,
    rank: rule.rank ?? fields.rank,
    isPercent: rule.percent === true,
    isBottom: rule.bottom === true,
    isBelow: rule.below === true,
    formula: rule.formula ? regionalFormula(rule.formula.replace(/^=?/, '='), locale) : '',
    colors: stops.length < 3 ? [stops[0]?.color, 'none', stops[1]?.color] : stops.map(({ color }) => color),
    barColor: rule.color ?? fields.barColor,
    barShape:
      type === 'dataBar'
        ? { min: rule.min, max: rule.max, ...(rule.barLook && { barLook: rule.barLook }) }
        : fields.barShape,
    iconSet: rule.name ?? fields.iconSet,
    isReversed: rule.reverse === true,
    hidesValue: rule.showValue === false,
    fill: style?.fill ?? 'none',
    fontColor: style?.font?.color ?? 'none',
    isBold: style?.font?.bold === true,
  })
  // An icon set with thresholds 0, 50 and 80, for example, would come back as 0, 33 and 67. The
  // two differ, so there are no fields for it.
  return isEqual(contentOf(ruleOf(fields, locale)), contentOf(rule)) ? fields : undefined
}

type Translate = (key: string, parameters?: Readonly<Record<string, unknown>>) => string

/** A rule in words, for the list of rules. */
export function describeRule(rule: ConditionalFormat, t: Translate, locale?: Partial<LocaleSettings>): string {
  const { type } = rule
  if (type === 'cellIs') {
    // Most comparisons have one operand; between and notBetween show two, joined by a dash.
    const operands = [rule.formula1, rule.formula2]
      .filter((one) => one !== undefined)
      .map((one) => operandText(one, '', locale))
    return `${t(`comparison.${rule.operator ?? 'equal'}`)} ${operands.join(' – ')}`
  }
  if (type === 'expression') return regionalFormula(`=${(rule.formula ?? '').replace(/^=/, '')}`, locale)
  // Reads like "10" or "10%" after the word for top or bottom; a rule without a rank counts as 10.
  if (type === 'top10')
    return `${t(rule.bottom ? 'rule.bottom' : 'rule.top')} ${rule.rank ?? 10}${rule.percent ? '%' : ''}`
  if (type === 'aboveAverage') return t(rule.below ? 'rule.below' : 'rule.above')
  if (type === 'timePeriod') return t(`period.${rule.period ?? 'today'}`)
  if ((TEXT_RULES as readonly string[]).includes(type)) return `${t(`rule.${type}`)} “${rule.text ?? ''}”`
  // Whatever is left is described by its type alone, so each such type needs its own text.
  return t(`rule.${type}`)
}
