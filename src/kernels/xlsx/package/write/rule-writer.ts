/*
 * Writes a sheet's conditional formats and data validations, both as ordinary elements and as
 * entries of the extension list, which also takes the sparklines. The exported writers compare the
 * sheet with its state before: undefined means there is nothing to write, an empty string that
 * nothing is left of the element. Rules that came from the file are patched in their own markup,
 * while new ones or those of another kind are written afresh. A data bar can be split over both
 * places, tied by an id that `newCompletions` works out anew for each writer, so it must give the
 * same ids for the same context.
 */
import { attributeText, type EditableElement, escapeXml10Text, officeNamespace } from '@/ooxml'
import type { ConditionalFormat, DataValidation, ScalePoint } from '@/spreadsheet/session/model'
import { SPARKLINES_EXTENSION, writeSparklines } from '../../objects/sparklines'
import { writeColor } from '../../styles/color'
import { BAR_ATTRIBUTES, BAR_COLORS } from '../read/conditional-formats'
import { isExtensionValidation, writeDataValidation } from '../read/data-validations'
import type { PatchIndex } from './filter-writer'
import type { SheetElementContext } from './sheet-elements'
import { sourceElement } from './source-element'
import { childOf, childrenOf, descendantsOf, type XmlNode } from '../xml-tree'

const X14 = officeNamespace('x14')
const XM = officeNamespace('xm')
/** Extension entries for rules that the format once didn't know, and for what completes a rule. */
const COMPLETION_EXTENSION = '{B025F937-C7B1-47D3-B67F-A62EFF666E3E}'
const FORMATS_EXTENSION = '{78C0D931-6437-407d-A8EE-F0AAD7539E65}'
const VALIDATIONS_EXTENSION = '{CCE6A557-97BC-4b89-ADB6-D9C93CAAB3DF}'

/**
 * The list `formulas` wins over the single fields. Missing ones are dropped, so a rule with no
 * formula gives an empty list.
 */
const formulasOf = ({ formula, formula1, formula2, formulas }: ConditionalFormat): readonly string[] =>
  formulas ?? [formula ?? formula1, formula2].filter((one) => one !== undefined)

/** Whether a rule stands in the extension: those of the file do, while copies of them, save icons, are rules like others. */
const isInExtension =
  ({ before }: SheetElementContext) =>
  ({ id, x14, type }: ConditionalFormat): boolean =>
    !!x14 && (type === 'iconSet' || before.settings.conditionalFormatting.some((one) => one.x14 && one.id === id))

/** The `conditionalFormatting` elements, one for each rule. Rules of the file keep what we don't know of them. */
export function writeConditionalFormats(context: SheetElementContext, patchIndex: PatchIndex): string | undefined {
  const { sheet, before, root, text, prefix } = context
  const rules = sheet.settings.conditionalFormatting
  // Lists are compared by identity: a change must bring a new list, as one made in place would go
  // unnoticed.
  if (rules === before.settings.conditionalFormatting) return undefined
  const tag = prefix && `${prefix}:`
  const sources = sourceRules(root)
  const completions = newCompletions(context)
  const isElsewhere = isInExtension(context)
  return rules
    .filter((rule) => !isElsewhere(rule))
    .map((rule) => {
      // The old markup is patched as long as the rule is of the same kind. A rule that turned from
      // a colour scale into a data bar is written anew, since its old children no longer fit.
      const source = sources.get(rule.id)
      const content =
        source && isKept(rule, source, before)
          ? patchRule(text, source, rule, prefix)
          : writeRule(rule, tag, patchIndex, completions.get(rule))
      // Rules that shared a block in the file each get a block of their own, because their ranges
      // may have moved apart.
      return `<${tag}conditionalFormatting sqref="${rule.ranges.join(' ')}">${content}</${tag}conditionalFormatting>`
    })
    .join('')
}

/** Whether a rule of the file is still of its kind, and so keeps what we don't know of it. */
const isKept = ({ id, type }: ConditionalFormat, source: XmlNode | undefined, before: SheetElementContext['before']) =>
  source !== undefined && before.settings.conditionalFormatting.find((one) => one.id === id)?.type === type

/**
 * The ordinary element can't say any of these: `writeScale` writes automatic ends there as plain
 * `min` and `max`.
 */
const hasCompletion = ({ type, min, max, negativeColor, barLook }: ConditionalFormat) =>
  type === 'dataBar' && (min?.type === 'autoMin' || max?.type === 'autoMax' || !!negativeColor || !!barLook)

/** New data bars with automatic ends, more colours or a look that only the extension can say, and their ids there. */
function newCompletions(context: SheetElementContext): Map<ConditionalFormat, string> {
  const { sheet, before, root } = context
  const isElsewhere = isInExtension(context)
  const sources = sourceRules(root)
  // Ids are compared in upper case, since GUIDs may be written in either.
  const taken = new Set([...descendantsOf(root, 'x14:id')].map(({ text }) => text.toUpperCase()))
  const completions = new Map<ConditionalFormat, string>()
  let number = 0
  for (const rule of sheet.settings.conditionalFormatting) {
    // Rules that keep their markup also keep the id in it, so a second one would cut them off from
    // their entry in the extension.
    if (isElsewhere(rule) || !hasCompletion(rule) || isKept(rule, sources.get(rule.id), before)) continue
    let id: string
    // The number runs on from rule to rule in hexadecimal, so the tenth id tried ends in
    // 00000000000A. Ids that the file has are passed over. As nothing but the context goes in, a
    // second call gives the same ids, and the `x14:id` of a rule finds its extension entry.
    do id = `{00000000-0000-0000-0003-${(++number).toString(16).toUpperCase().padStart(12, '0')}}`
    while (taken.has(id))
    completions.set(rule, id)
  }
  return completions
}

type CompletedRules = ReadonlyMap<string, ConditionalFormat | undefined>

/** The file's rules by the ids that they got when they were read. */
function sourceRules(root: XmlNode): Map<string, XmlNode> {
  const sources = new Map<string, XmlNode>()
  // Blocks and the rules within them count from 1: the second rule of the first block is `cf-1-2`.
  // This must agree with the numbering at reading, or rules would be patched into the markup of
  // others.
  childrenOf(root, 'conditionalFormatting').forEach((block, blockIndex) =>
    childrenOf(block, 'cfRule').forEach((node, index) => sources.set(`cf-${blockIndex + 1}-${index + 1}`, node)),
  )
  return sources
}

/** The rules whose look the extension completes, by its ids for them: none when a rule is gone. */
function completedRules(root: XmlNode, rules: readonly ConditionalFormat[]): CompletedRules {
  const current = new Map(rules.map((rule) => [rule.id, rule]))
  const completed = new Map<string, ConditionalFormat | undefined>()
  for (const [id, source] of sourceRules(root)) {
    const rule = current.get(id)
    // A rule that is gone or has changed its kind is entered as undefined. That differs from an id
    // that is not in the map at all, and `extensionFormats` treats the two differently.
    const same = rule?.type === source.attributes.type ? rule : undefined
    for (const { text } of descendantsOf(source, 'x14:id')) completed.set(text, same)
  }
  return completed
}

function patchRule(text: string, source: XmlNode, rule: ConditionalFormat, prefix: string): string {
  const tag = prefix && `${prefix}:`
  const element = sourceElement(text, source, 'cfRule', prefix).set('priority', rule.priority)
  const formulas = formulasOf(rule)
  const old = childrenOf(source, 'formula').map((node) => node.text)
  // Formulas that didn't change leave their markup untouched.
  if (formulas.join('\n') !== old.join('\n')) {
    const items = formulas.map((formula) => `<${tag}formula>${escapeXml10Text(formula)}</${tag}formula>`)
    // In a `cfRule`, formulas stand before the scale and `extLst`, hence the names in this order.
    element.setMarkup('formula', items.join(''), ['formula', 'colorScale', 'dataBar', 'iconSet', 'extLst'])
  }
  patchPoints(element, rule)
  return String(element)
}

/** What a scale's points refer to may have moved. */
function patchPoints(element: EditableElement, { stops, thresholds, min, max }: ConditionalFormat, prefix = ''): void {
  // Colour scales have stops, icon sets thresholds and data bars two ends. They meet the `cfvo`
  // elements by position, so both must be in the same order.
  const points = stops ?? thresholds ?? [min, max]
  const scale = ['colorScale', 'dataBar', 'iconSet'].map((name) => element.child(prefix + name)).find(Boolean)
  for (const [index, one] of (scale?.all(`${prefix}cfvo`) ?? []).entries()) {
    const value = points[index]?.value
    // Texts, such as references, are written back. Numbers stay as the file has them.
    if (typeof value !== 'string') continue
    // In the extension a point's value stands in an `xm:f` child, elsewhere in `val`. A point that
    // has no such place doesn't get one.
    if (prefix) one.child('xm:f')?.setText(value)
    else if (one.attributes.val !== undefined) one.set('val', value)
  }
}

function writeRule(given: ConditionalFormat, tag: string, patchIndex: PatchIndex, completion?: string): string {
  // Only the extension has rules whose text stands in a cell. Their first formula says all.
  const isByCell = given.type in TEXT_OPERATORS && given.text === undefined && given.formulas !== undefined
  // A text rule with two formulas and no text becomes an `expression` with the first formula
  // alone.
  const rule = isByCell ? { ...given, type: 'expression', formulas: given.formulas.slice(0, 1) } : given
  // False and undefined leave the attribute out and true becomes 1, but the number 0 is still
  // written.
  const attribute = (name: string, value: string | number | boolean | undefined) => {
    if (value === undefined || value === false) return ''
    return ` ${name}="${value === true ? 1 : attributeText(String(value))}"`
  }
  // The format counts a rule as above average unless told otherwise, so `below` must be written as
  // a zero. A format number is asked for just when the rule has a style.
  const attributes =
    attribute('type', rule.type) +
    (rule.style ? attribute('dxfId', patchIndex(rule.style)) : '') +
    attribute('priority', rule.priority) +
    attribute('stopIfTrue', rule.stopIfTrue) +
    attribute('operator', rule.operator ?? TEXT_OPERATORS[rule.type]) +
    attribute('text', rule.text) +
    attribute('rank', rule.rank) +
    attribute('percent', rule.percent) +
    attribute('bottom', rule.bottom) +
    (rule.below ? ' aboveAverage="0"' : '') +
    attribute('equalAverage', rule.equalAverage) +
    attribute('stdDev', rule.stdDev) +
    attribute('timePeriod', rule.period)
  const content = formulasOf(rule)
    .map((formula) => `<${tag}formula>${escapeXml10Text(formula)}</${tag}formula>`)
    .join('')
  // The entry declares `x14` itself, so it doesn't depend on the root of the sheet.
  const extension = completion
    ? `<${tag}extLst><${tag}ext xmlns:x14="${X14}" uri="${COMPLETION_EXTENSION}"><x14:id>${completion}</x14:id></${tag}ext></${tag}extLst>`
    : ''
  return `<${tag}cfRule${attributes}>${content}${writeScale(rule, tag)}${extension}</${tag}cfRule>`
}

/**
 * The keys also tell `writeRule` which kinds are text rules. Kind and operator differ for
 * `notContainsText`.
 */
const TEXT_OPERATORS: Readonly<Record<string, string>> = {
  containsText: 'containsText',
  notContainsText: 'notContains',
  beginsWith: 'beginsWith',
  endsWith: 'endsWith',
}

function writeScale(rule: ConditionalFormat, tag: string): string {
  const point = ({ type, value, gte }: ScalePoint) => {
    const val = value === undefined ? '' : ` val="${attributeText(String(value))}"`
    // The automatic kinds exist in the extension alone, and `newCompletion` repeats the ends there
    // with their real kinds.
    const kind = type === 'autoMin' ? 'min' : type === 'autoMax' ? 'max' : type
    return `<${tag}cfvo type="${attributeText(kind)}"${val}${gte === false ? ' gte="0"' : ''}/>`
  }
  const color = (value = '#FFFFFF') => writeColor(`${tag}color`, value, undefined)
  const hidden = rule.showValue === false ? ' showValue="0"' : ''
  if (rule.type === 'colorScale') {
    const stops = rule.stops ?? []
    // All points come before all colours, as the format wants them, not in pairs. A stop without a
    // colour becomes white.
    return `<${tag}colorScale>${stops.map(point).join('')}${stops.map((stop) => color(stop.color)).join('')}</${tag}colorScale>`
  }
  if (rule.type === 'dataBar') {
    const { min = { type: 'min' }, max = { type: 'max' } } = rule
    return `<${tag}dataBar${hidden}>${point(min)}${point(max)}${color(rule.color ?? '#638EC6')}</${tag}dataBar>`
  }
  if (rule.type !== 'iconSet') return ''
  const set = rule.name ? ` iconSet="${attributeText(rule.name)}"` : ''
  return `<${tag}iconSet${set}${hidden}${rule.reverse ? ' reverse="1"' : ''}>${(rule.thresholds ?? []).map(point).join('')}</${tag}iconSet>`
}

/** The `dataValidations` element. */
export function writeDataValidations(context: SheetElementContext): string | undefined {
  const { sheet, before, prefix } = context
  const rules = sheet.settings.dataValidations
  if (rules === before.settings.dataValidations) return undefined
  const tag = prefix && `${prefix}:`
  // Rules that need the extension are left to `writeExtensionRules` and don't enter the count.
  const own = rules.filter((rule) => !isExtensionValidation(rule))
  if (!own.length) return ''
  return `<${tag}dataValidations count="${own.length}">${own.map((rule) => writeDataValidation(rule, tag)).join('')}</${tag}dataValidations>`
}

/** The `extLst` element when one of the rules in it changed; other entries stay as they are. */
export function writeExtensionRules(context: SheetElementContext): string | undefined {
  const { sheet, before, root, text, prefix } = context
  const formats = (one: typeof sheet) => one.settings.conditionalFormatting.filter(isInExtension(context))
  const validations = (one: typeof sheet) => one.settings.dataValidations.filter(isExtensionValidation)
  // Items are compared by identity and in order, so moving a rule counts as a change too.
  const differs = (one: readonly unknown[], other: readonly unknown[]) =>
    one.length !== other.length || one.some((item, index) => item !== other[index])
  // Data bars are watched although they are ordinary rules, because the extension may hold part of
  // their look and a copy of their ranges.
  const bars = (one: typeof sheet) => one.settings.conditionalFormatting.filter(({ type }) => type === 'dataBar')
  const hasFormats = differs(formats(sheet), formats(before)) || differs(bars(sheet), bars(before))
  const hasValidations = differs(validations(sheet), validations(before))
  const groups = sheet.settings.sparklineGroups ?? []
  const hasSparklines = sheet.settings.sparklineGroups !== before.settings.sparklineGroups
  const list = childOf(root, 'extLst')
  const known = new Set([...descendantsOf(list, 'x14:cfRule')].map(({ attributes }) => attributes.id))
  const added = hasFormats ? formats(sheet).filter(({ id }) => !known.has(id)) : []
  const completions = hasFormats ? [...newCompletions(context)].map(newCompletion) : []
  const holdsFormats = childrenOf(list, 'ext').some((one) => isExtension(one, FORMATS_EXTENSION))
  const tag = prefix && `${prefix}:`
  // A formats entry is made here when the file has none. Otherwise the new rules go into the
  // existing one further down, so they are never written twice.
  const newFormats =
    added.length + completions.length > 0 && !holdsFormats
      ? `<${tag}ext xmlns:x14="${X14}" uri="${FORMATS_EXTENSION}">${extensionFormats('', undefined, added, completions)}</${tag}ext>`
      : ''
  const newSparklines =
    groups.length && !childrenOf(list, 'ext').some((one) => isExtension(one, SPARKLINES_EXTENSION))
      ? `<${tag}ext uri="${SPARKLINES_EXTENSION}">${writeSparklines(text, root, groups)}</${tag}ext>`
      : ''
  if (!list) {
    return newFormats || newSparklines ? `<${tag}extLst>${newFormats}${newSparklines}</${tag}extLst>` : undefined
  }
  if (!hasFormats && !hasValidations && !hasSparklines) return undefined
  // Entries whose rules changed are patched, and the others are copied from the source character
  // by character. An entry left without content becomes an empty string and so disappears.
  const items = childrenOf(list, 'ext').map((node) => {
    const extension = sourceElement(text, node, 'ext', prefix)
    if (hasFormats && isExtension(node, FORMATS_EXTENSION)) {
      const completed = completedRules(root, sheet.settings.conditionalFormatting)
      const content = extensionFormats(text, node, formats(sheet), completions, completed)
      return content && String(extension.setMarkup('x14:conditionalFormattings', content))
    }
    if (hasValidations && isExtension(node, VALIDATIONS_EXTENSION)) {
      const content = extensionValidations(validations(sheet))
      return content && String(extension.setMarkup('x14:dataValidations', content))
    }
    if (hasSparklines && isExtension(node, SPARKLINES_EXTENSION)) {
      const content = writeSparklines(text, root, groups)
      return content && String(extension.setMarkup('x14:sparklineGroups', content))
    }
    return text.slice(node.start, node.end)
  })
  const content = newFormats + newSparklines + items.join('')
  // When no entry is left, the whole list goes as well.
  return content && String(sourceElement(text, list, 'extLst', prefix).setMarkup('ext', content))
}

/**
 * The case of a GUID's letters says nothing, and files differ in it.
 */
const isExtension = ({ attributes: { uri = '' } }: XmlNode, wanted: string) =>
  uri.toUpperCase() === wanted.toUpperCase()

/** The rules of the file's extension, as far as they are still there, and new ones. */
function extensionFormats(
  text: string,
  node: XmlNode | undefined,
  rules: readonly ConditionalFormat[],
  completions: readonly string[],
  completed: CompletedRules = new Map(),
): string {
  const sources = new Set<string | undefined>()
  const blocks: string[] = []
  for (const block of descendantsOf(node, 'x14:conditionalFormatting')) {
    for (const source of childrenOf(block, 'x14:cfRule')) {
      sources.add(source.attributes.id)
      const rule = rules.find(({ id }) => id === source.attributes.id)
      // An entry without a priority is no rule of its own but completes an ordinary one.
      const isCompletion = source.attributes.priority === undefined
      const id = source.attributes.id ?? ''
      const scale = rule ?? completed.get(id)
      // Three cases: a rule that is still there gives its present ranges, a completed rule that is
      // gone gives an empty list, and an id that no ordinary rule refers to gives undefined.
      const place = scale?.ranges ?? (completed.has(id) ? [] : undefined)
      // Dropped are full rules that were deleted, and entries whose place is empty. A completion
      // of unknown origin has an undefined place and passes.
      if ((!rule && !isCompletion) || place?.length === 0) continue
      const element = sourceElement(text, source, 'x14:cfRule')
      // Completions have no formulas to replace, so just their points and ranges are brought up to
      // date.
      const formulas = rule ? formulasOf(rule) : []
      if (rule) element.set('priority', rule.priority)
      if (formulas.length)
        element.setMarkup('xm:f', formulas.map((one) => `<xm:f>${escapeXml10Text(one)}</xm:f>`).join(''), ['xm:f'])
      if (scale) patchPoints(element, scale, 'x14:')
      // Where the place is unknown, the block's own ranges are kept.
      const ranges = place?.join(' ') ?? childOf(block, 'xm:sqref')?.text ?? ''
      blocks.push(
        `<x14:conditionalFormatting xmlns:xm="${XM}">${String(element)}<xm:sqref>${ranges}</xm:sqref></x14:conditionalFormatting>`,
      )
    }
  }
  // Ids met above are skipped, so what remains are rules that the file's extension doesn't hold.
  // Without a node these are all the rules.
  for (const rule of rules) if (!sources.has(rule.id)) blocks.push(newExtensionRule(rule))
  blocks.push(...completions)
  return blocks.length
    ? `<x14:conditionalFormattings xmlns:x14="${X14}">${blocks.join('')}</x14:conditionalFormattings>`
    : ''
}

/** Bars as they are drawn here: in one colour, all from the cell's left side. Copies of a file's bars look as those do. */
function newCompletion([rule, id]: [ConditionalFormat, string]) {
  const { ranges, min = { type: 'min' }, max = { type: 'max' }, negativeColor } = rule
  // A negative colour must switch off `negativeBarColorSameAsPositive`, or it would have no
  // effect.
  const usual = {
    minLength: '0',
    maxLength: '100',
    gradient: '0',
    negativeBarColorSameAsPositive: negativeColor ? '0' : '1',
    axisPosition: 'none',
  }
  // The rule's negative colour comes last and so replaces one in `barLook`, even when it is
  // undefined.
  const look: Readonly<Record<string, string | undefined>> = {
    ...(rule.barLook ?? usual),
    negativeFillColor: negativeColor,
  }
  const attributes = BAR_ATTRIBUTES.map((name) => {
    const value = look[name]
    return value === undefined ? '' : ` ${name}="${attributeText(value)}"`
  })
  const colors = BAR_COLORS.map((name) => writeColor(`x14:${name}`, look[name], undefined))
  // Automatic kinds keep their names here, unlike in `writeScale`, and a value goes into `xm:f`
  // instead of `val`.
  const point = ({ type, value }: ScalePoint) =>
    value === undefined
      ? `<x14:cfvo type="${attributeText(type)}"/>`
      : `<x14:cfvo type="${attributeText(type)}"><xm:f>${escapeXml10Text(String(value))}</xm:f></x14:cfvo>`
  // No priority is written, which is how `extensionFormats` knows a completion when the file is
  // saved again.
  return (
    `<x14:conditionalFormatting xmlns:xm="${XM}"><x14:cfRule type="dataBar" id="${id}">` +
    `<x14:dataBar${attributes.join('')}>${point(min)}${point(max)}${colors.join('')}</x14:dataBar></x14:cfRule><xm:sqref>${ranges.join(' ')}</xm:sqref></x14:conditionalFormatting>`
  )
}

/** Only icons of the newer sets are made as rules of the extension. */
function newExtensionRule(rule: ConditionalFormat) {
  const { priority, ranges, name = '', thresholds = [], icons = [], reverse, showValue } = rule
  // Rules of copied sheets are numbered here, but files want GUIDs.
  const number = (/\d+$/.exec(rule.id)?.[0] ?? '0').padStart(12, '0')
  const id = rule.id.startsWith('{') ? rule.id : `{00000000-0000-0000-0004-${number}}`
  // A threshold without a value is written as 0, so `xm:f` is always there for `patchPoints` to
  // fill later.
  const points = thresholds.map(
    ({ type, value = 0, gte }) =>
      `<x14:cfvo type="${attributeText(type)}"${gte === false ? ' gte="0"' : ''}><xm:f>${escapeXml10Text(String(value))}</xm:f></x14:cfvo>`,
  )
  // `custom` goes together with the `cfIcon` elements: both are written when the rule names its
  // own icons.
  const look =
    `${showValue === false ? ' showValue="0"' : ''}${reverse ? ' reverse="1"' : ''}` +
    (icons.length > 0 ? ' custom="1"' : '')
  const own = icons.map(({ set, icon }) => `<x14:cfIcon iconSet="${attributeText(set)}" iconId="${icon}"/>`)
  return (
    `<x14:conditionalFormatting xmlns:xm="${XM}"><x14:cfRule type="iconSet" priority="${priority}" id="${attributeText(id)}">` +
    `<x14:iconSet iconSet="${attributeText(name)}"${look}>${points.join('')}${own.join('')}</x14:iconSet></x14:cfRule>` +
    `<xm:sqref>${ranges.join(' ')}</xm:sqref></x14:conditionalFormatting>`
  )
}

function extensionValidations(rules: readonly DataValidation[]): string {
  // The empty string makes `writeExtensionRules` drop the whole entry instead of leaving an empty
  // list.
  if (!rules.length) return ''
  const items = rules.map((rule) => writeDataValidation(rule, ''))
  return `<x14:dataValidations xmlns:x14="${X14}" xmlns:xm="${XM}" count="${rules.length}">${items.join('')}</x14:dataValidations>`
}
