import { compileDateSection } from './date-section'
import { compileFractionSection } from './fraction-section'
import { GENERAL_WIDTH, generalText } from './general'
import { type Language, languageOf } from './language'
import { type DateSystem, DEFAULT_LOCALE_SETTINGS, type LocaleSettings } from './locale'
import { compileNumberSection, fixedText } from './number-section'
import {
  type ConditionOperator,
  type NumberFormatSection,
  splitNumberFormatSections,
  tokenizeNumberFormatSection,
} from './sections'

/** What a cell holds. Errors are their texts, such as "#N/A". */
export type CellValue = number | string | boolean | null | undefined

export interface FormattedValue {
  /** The display text. The character that a code repeats takes no room in it. */
  readonly text: string
  /** Colour that the code asks for, "#RRGGBB". */
  readonly color?: string
  /** Set when a character fills the cell: `before`, `char` as often as there is room, `after`. */
  readonly fill?: { readonly before: string; readonly char: string; readonly after: string }
}

/**
 * The display text, colour and fill of a value. An absent or empty code is General; `settings` may be partial or
 * absent, as workbooks store them. `generalWidth` is the room of the General format in characters.
 */
export function formatSpreadsheetValue(
  value: CellValue,
  code?: string,
  settings: Partial<LocaleSettings> = DEFAULT_LOCALE_SETTINGS,
  generalWidth = GENERAL_WIDTH,
): FormattedValue {
  if (value === null || value === undefined || value === '') return { text: '' }
  const format = compiledFormat(code, settings)
  const section = sectionFor(format, value)
  const text = render(format, section, value, generalWidth)
  if (text === undefined) return { text: NO_DATE, fill: { before: '', char: '#', after: '' } }
  const filled = section?.filled && render(format, section.filled, value, generalWidth)
  const mark = filled?.indexOf(FILL_MARK) ?? -1
  return {
    text,
    ...(section?.color && { color: section.color }),
    ...(filled &&
      mark >= 0 && { fill: { before: filled.slice(0, mark), char: section.fillChar!, after: filled.slice(mark + 1) } }),
  }
}

/** The display text alone: the quick way for many cells. */
export function formatCellValue(
  value: CellValue,
  code?: string,
  settings: Partial<LocaleSettings> = DEFAULT_LOCALE_SETTINGS,
): string {
  if (value === null || value === undefined || value === '') return ''
  const format = compiledFormat(code, settings)
  const section = sectionFor(format, value)
  return render(format, section, value, GENERAL_WIDTH) ?? NO_DATE
}

/** Shown for a number that no date or time can be. */
const NO_DATE = '########'

/** Stands in a text where the fill character goes. XML can't hold it, so no cell can. */
const FILL_MARK = '\0'

interface CompiledSection {
  readonly accepts: (value: number) => boolean
  /** True when only negative numbers come here, so that the section's own text stands for the sign. */
  readonly onlyNegative: boolean
  readonly isDate: boolean
  /** It counts hours, minutes or seconds alone, which may be fewer than none. */
  readonly isElapsed: boolean
  readonly number: (magnitude: number, generalWidth: number) => string | undefined
  readonly text: (value: string) => string
  readonly color?: string
  readonly fillChar?: string
  /** The same section with `FILL_MARK` in its texts. */
  readonly filled?: CompiledSection
}

interface CompiledFormat {
  readonly decimal: string
  readonly numbers: readonly CompiledSection[]
  readonly text?: CompiledSection
  readonly system: DateSystem
}

function sectionFor(format: CompiledFormat, value: number | string | boolean): CompiledSection | undefined {
  if (typeof value !== 'number') return typeof value === 'string' && ERRORS.has(value) ? undefined : format.text
  for (const section of format.numbers) if (section.accepts(value)) return section
  return undefined
}

const ERRORS = new Set('#NULL! #DIV/0! #VALUE! #REF! #NAME? #N/A #NUM! #SPILL! #CALC! #CYCLE! #GETTING_DATA'.split(' '))

function render(
  format: CompiledFormat,
  section: CompiledSection | undefined,
  value: number | string | boolean,
  generalWidth: number,
): string | undefined {
  if (typeof value !== 'number') {
    const text = typeof value === 'string' ? value : value ? 'TRUE' : 'FALSE'
    return section ? section.text(text) : text
  }
  if (!section || !Number.isFinite(value)) return generalText(value, format.decimal, generalWidth)
  if (value >= 0) return section.number(value, generalWidth)
  if (section.isDate && !section.isElapsed && format.system === 1900) return undefined
  const text = section.number(-value, generalWidth)
  return section.onlyNegative || text === undefined ? text : `-${text}`
}

/** Compiled codes for each language and date system. A workbook holds a few hundred codes, a hostile one any number. */
const formats = new Map<string, Map<string, CompiledFormat>>()
const CODES_KEPT = 5000

/** Longer codes are no codes that a program has written; they count as General. */
const LONGEST_CODE = 4096

/** The table of the settings used last: sheets format many cells under one record. */
let lastSettings: Partial<LocaleSettings> | undefined
let lastFormats = new Map<string, CompiledFormat>()

function compiledFormat(code: string | undefined, settings: Partial<LocaleSettings>): CompiledFormat {
  if (settings !== lastSettings) {
    const key = `${settings.locale ?? ''} ${settings.dateSystem ?? ''}`
    let table = formats.get(key)
    if (!table) {
      table = new Map()
      formats.set(key, table)
    }
    lastSettings = settings
    lastFormats = table
  }
  const known = code && code.length <= LONGEST_CODE ? code : 'General'
  let format = lastFormats.get(known)
  if (!format) {
    if (lastFormats.size >= CODES_KEPT) lastFormats.clear()
    const language = languageOf(settings.locale || DEFAULT_LOCALE_SETTINGS.locale)
    format = compile(known, language, settings.dateSystem ?? DEFAULT_LOCALE_SETTINGS.dateSystem)
    lastFormats.set(known, format)
  }
  return format
}

/** Files name these by a number, and each region has its own short date for it. */
const SHORT_DATES: Readonly<Record<string, string>> = { 'm/d/yyyy': '', 'm/d/yyyy h:mm': ' h:mm' }

function compile(code: string, language: Language, system: DateSystem): CompiledFormat {
  const time = SHORT_DATES[code]
  const sections = splitNumberFormatSections(time === undefined ? code : language.shortDate + time).map(
    tokenizeNumberFormatSection,
  )
  // Text comes last, but needs no other section before it: "0;@" has one section for numbers.
  const last = sections.at(-1)!
  const textSection = sections.length === 4 || last.isText ? last : undefined
  const numbers = textSection && sections.length > 1 ? sections.slice(0, -1) : sections
  const text = textSection && compileSection(textSection, language, system, NO_NUMBERS)
  return {
    decimal: language.decimal,
    numbers: numbers.map((section, index) => compileSection(section, language, system, numberRange(numbers, index))),
    ...(text && { text }),
    system,
  }
}

const NO_NUMBERS = { accepts: () => false, onlyNegative: false }

/** Which numbers a section takes, once the sections before it have refused them. */
function numberRange(
  sections: readonly NumberFormatSection[],
  index: number,
): Pick<CompiledSection, 'accepts' | 'onlyNegative'> {
  const { condition } = sections[index]!
  if (condition) {
    const { operator, value: limit } = condition
    const onlyNegative = (operator === '<' && limit <= 0) || (operator === '<=' && limit < 0)
    return { accepts: comparison(operator, limit), onlyNegative: onlyNegative || (operator === '=' && limit < 0) }
  }
  const first = sections[0]!.condition
  if (index === 0 && sections.length > 1) {
    return { accepts: sections.length === 2 ? (value) => value >= 0 : (value) => value > 0, onlyNegative: false }
  }
  if (index === 1 && sections.length > 2) return { accepts: (value) => value < 0, onlyNegative: true }
  const restIsNegative = index === 1 && (!first || (first.value === 0 && first.operator.startsWith('>')))
  return { accepts: () => true, onlyNegative: restIsNegative }
}

function comparison(operator: ConditionOperator, limit: number): (value: number) => boolean {
  switch (operator) {
    case '<':
      return (value) => value < limit
    case '<=':
      return (value) => value <= limit
    case '>':
      return (value) => value > limit
    case '>=':
      return (value) => value >= limit
    case '=':
      return (value) => value === limit
    case '<>':
      return (value) => value !== limit
  }
}

function compileSection(
  source: NumberFormatSection,
  language: Language,
  system: DateSystem,
  range: Pick<CompiledSection, 'accepts' | 'onlyNegative'>,
): CompiledSection {
  const section = withSystemDate(source, language)
  const { tokens } = section
  const fill = tokens.find((token) => token.kind === 'fill')
  const dates = tokens.filter((token) => token.kind === 'date')
  const mark = tokens.map((token) => (token === fill ? ({ kind: 'literal', text: FILL_MARK } as const) : token))
  return {
    ...range,
    isDate: section.isDate,
    isElapsed: dates.length === 1 && dates[0]!.code.startsWith('['),
    number: section.isDate
      ? compileDateSection(section, language, system)
      : (compileFractionSection(section, language) ?? compileNumberSection(section, language)),
    text: (value) => tokens.map((token) => (token.kind === 'text' ? value : fixedText(token))).join(''),
    ...(section.color && { color: section.color }),
    ...(fill && { fillChar: fill.char, filled: compileSection({ ...section, tokens: mark }, language, system, range) }),
  }
}

function withSystemDate(section: NumberFormatSection, language: Language): NumberFormatSection {
  if (!section.systemDate) return section
  const system = tokenizeNumberFormatSection(section.systemDate === 'date' ? language.longDate : language.time)
  return section.color ? { ...system, color: section.color } : system
}
