/*
 * Reads data validation rules from a worksheet's XML and writes a rule back as an element. Rules
 * of the sheet and of its extension end in the same shape, and only the start of the id records
 * where a rule came from; the writer chooses element names and the place of the ranges by it.
 * Defaults are filled in on reading and left out on writing, so the two sides have to change
 * together.
 */
import { COMPARISON_OPERATORS, type ComparisonOperator, type DataValidation } from '@/spreadsheet/session/model'
import { attributeText, escapeXml10Text } from '@/ooxml'
import { areaName, parseAreas } from '../references'
import { childOf, childrenOf, descendantsOf, isOn, type XmlNode } from '../xml-tree'

/**
 * The element type includes `undefined` so that `isOperator` can test an absent attribute
 * directly.
 */
const OPERATORS = new Set<string | undefined>(COMPARISON_OPERATORS)

export function isOperator(value: string | undefined): value is ComparisonOperator {
  return OPERATORS.has(value)
}

/** Rules of the sheet itself and those of its newer extension, whose formulas may name other sheets. */
export function readDataValidations(root: XmlNode): DataValidation[] {
  const rules = childrenOf(childOf(root, 'dataValidations'), 'dataValidation').map((node, index) =>
    readRule(
      node,
      `validation-${index + 1}`,
      node.attributes.sqref ?? '',
      childOf(node, 'formula1')?.text,
      childOf(node, 'formula2')?.text,
    ),
  )
  const newer = [...descendantsOf(childOf(root, 'extLst'), 'x14:dataValidation')].map((node, index) => {
    // The extension wraps the formula text in an `xm:f` element, one level deeper than the sheet's
    // own rules.
    const formula = (name: string) => childOf(childOf(node, `x14:${name}`), 'xm:f')?.text
    return readRule(
      node,
      `x14-validation-${index + 1}`,
      childOf(node, 'xm:sqref')?.text ?? '',
      formula('formula1'),
      formula('formula2'),
    )
  })
  return [...rules, ...newer]
}

function readRule(
  { attributes }: XmlNode,
  id: string,
  sqref: string,
  formula1: string | undefined,
  formula2: string | undefined,
): DataValidation {
  // A missing type ends as `any` and a missing operator as `between`. An operator that isn't known
  // is left out of the rule.
  const { type = 'none', operator = 'between', errorStyle, promptTitle, prompt, errorTitle, error } = attributes
  return {
    id,
    ranges: parseAreas(sqref).map(areaName),
    type: (type === 'none' ? 'any' : type) as DataValidation['type'],
    ...(isOperator(operator) ? { operator } : {}),
    ...(formula1 === undefined ? {} : { formula1 }),
    ...(formula2 === undefined ? {} : { formula2 }),
    allowBlank: isOn(attributes.allowBlank),
    // The attribute says that the list is hidden.
    showDropDown: !isOn(attributes.showDropDown),
    showInputMessage: isOn(attributes.showInputMessage),
    showErrorMessage: isOn(attributes.showErrorMessage),
    ...(promptTitle ? { promptTitle } : {}),
    ...(prompt ? { prompt } : {}),
    errorStyle: errorStyle === 'warning' || errorStyle === 'information' ? errorStyle : 'stop',
    ...(errorTitle ? { errorTitle } : {}),
    ...(error ? { error } : {}),
  }
}

/**
 * Relies on the ids given by `readDataValidations`: `x14-validation-1` is an extension rule,
 * `validation-1` is not. A rule that gets a new id without that start would be written as one of
 * the sheet's own.
 */
export function isExtensionValidation(rule: DataValidation): boolean {
  return rule.id.startsWith('x14-')
}

/** A `dataValidation` element of the sheet, or of its extension. */
export function writeDataValidation(rule: DataValidation, prefix: string): string {
  const isExtension = isExtensionValidation(rule)
  const name = isExtension ? 'x14:dataValidation' : `${prefix}dataValidation`
  // Entries that are undefined are not written. `any`, `stop` and `between` are among them because
  // `readRule` supplies them again. `showDropDown` is inverted as on reading: "1" is written only
  // when the list is to be hidden.
  const attributes: Record<string, string | undefined> = {
    type: rule.type === 'any' ? undefined : rule.type,
    errorStyle: rule.errorStyle === 'stop' ? undefined : rule.errorStyle,
    operator: rule.operator === 'between' ? undefined : rule.operator,
    allowBlank: rule.allowBlank ? '1' : undefined,
    showDropDown: rule.showDropDown === false ? '1' : undefined,
    showInputMessage: rule.showInputMessage ? '1' : undefined,
    showErrorMessage: rule.showErrorMessage ? '1' : undefined,
    errorTitle: rule.errorTitle,
    error: rule.error,
    promptTitle: rule.promptTitle,
    prompt: rule.prompt,
    sqref: isExtension ? undefined : rule.ranges.join(' '),
  }
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${attributeText(value!)}"`)
    .join('')
  // An empty formula gives no element at all, the same as a missing one.
  const formula = (key: 'formula1' | 'formula2') => {
    const source = rule[key]
    if (source === undefined || source === '') return ''
    const text = escapeXml10Text(source)
    return isExtension ? `<x14:${key}><xm:f>${text}</xm:f></x14:${key}>` : `<${prefix}${key}>${text}</${prefix}${key}>`
  }
  // Extension ranges follow the formulas as an element, in the order that the format's schema asks
  // for. Ranges are separated by spaces, such as `A1:A3 C1`.
  const ranges = isExtension ? `<xm:sqref>${rule.ranges.join(' ')}</xm:sqref>` : ''
  return `<${name}${written}>${formula('formula1')}${formula('formula2')}${ranges}</${name}>`
}
