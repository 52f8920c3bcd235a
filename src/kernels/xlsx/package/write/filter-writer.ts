/*
 * Turns the filter criteria of a range into the markup of its filter columns, one element per
 * column that has something to say. Lists of values need the cells: the column is read to learn
 * under which text or date each wanted value must be named, and dates are then merged into months
 * or years where none of these was passed over. Colour filters refer to formats by number, which
 * the caller's callback hands out.
 */
import { attributesMarkup, attributeText } from '@/ooxml'
import type { AutoFilter, CellStyle, CellValue, FilterCondition, FilterCriteria } from '@/spreadsheet/session/model'
import { dateFromSerial, type DateSystem, numberKind } from '@/text/numbers'
import { CellError, formatScalar, PAGE_ROWS, type Scalar, type Sheet, type Workbook } from '../../store'
import { parseArea } from '../references'

/** Gives the number of a format that is laid over others, which stands in the styles part. */
export type PatchIndex = (style: CellStyle) => number

/** The content of an `autoFilter` element. */
export function writeFilterColumns(
  workbook: Workbook,
  sheet: Sheet,
  filter: AutoFilter,
  tag: string,
  patchIndex: PatchIndex,
): string {
  return Object.entries(filter.columns)
    .map(([offset, criteria]) => {
      const content = writeCriteria(workbook, sheet, filter, Number(offset), criteria, tag, patchIndex)
      return content && `<${tag}filterColumn colId="${offset}">${content}</${tag}filterColumn>`
    })
    .join('')
}

/**
 * Kinds are tried in a fixed order and the first one present wins: top, colour, conditions,
 * foreign element, values. Criteria that hold both `top` and `values` therefore lose their values
 * here.
 */
function writeCriteria(
  workbook: Workbook,
  sheet: Sheet,
  filter: AutoFilter,
  offset: number,
  { values, includeBlanks, conditions, conjunction, top, color, foreign }: FilterCriteria,
  tag: string,
  patchIndex: PatchIndex,
): string {
  if (top) {
    const { count, percent = false, direction = 'top' } = top
    return `<${tag}top10${direction === 'bottom' ? ' top="0"' : ''}${percent ? ' percent="1"' : ''} val="${count}"/>`
  }
  if (color) {
    const style: CellStyle = color.target === 'fill' ? { fill: color.value } : { font: { color: color.value } }
    // A filter for no colour still needs a format number, so an empty style is registered for it.
    const index = patchIndex(color.value === 'none' ? {} : style)
    return `<${tag}colorFilter dxfId="${index}"${color.target === 'font' ? ' cellColor="0"' : ''}/>`
  }
  if (conditions) {
    const items = conditions.map((condition) => {
      const [operator, value] = fileCondition(condition)
      const attribute = operator === 'equal' ? '' : ` operator="${operator}"`
      return `<${tag}customFilter${attribute} val="${attributeText(value)}"/>`
    })
    // A single condition has nothing to be joined with, so `and` is written from two conditions
    // on.
    const both = conjunction === 'and' && conditions.length > 1 ? ' and="1"' : ''
    return `<${tag}customFilters${both}>${items.join('')}</${tag}customFilters>`
  }
  if (foreign?.element) {
    const { name, attributes } = foreign.element
    const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${attributeText(value)}"`)
    return `<${tag}${name}${written.join('')}/>`
  }
  // Without a list the column gets no element. An empty list still writes `filters`, which may
  // carry `blank` alone.
  if (!values) return ''
  const { texts, moments } = shownItems(workbook, sheet, filter, offset, values)
  const items = [
    ...texts.map((text) => `<${tag}filter val="${attributeText(text)}"/>`),
    ...moments.map((moment) => `<${tag}dateGroupItem${attributesMarkup(moment)}/>`),
  ]
  return `<${tag}filters${includeBlanks ? ' blank="1"' : ''}>${items.join('')}</${tag}filters>`
}

/**
 * Files name values by the texts that cells show, and dates by their parts: other programs don't know them by their texts,
 * which are other ones in each region.
 */
function shownItems(
  workbook: Workbook,
  sheet: Sheet,
  filter: AutoFilter,
  offset: number,
  values: NonNullable<FilterCriteria['values']>,
): { readonly texts: readonly string[]; readonly moments: readonly Moment[] } {
  const area = parseArea(filter.range)!
  // Texts match whatever their case, while the number 1 and the text "1" stay different keys.
  const keyOf = (value: CellValue) => (typeof value === 'string' ? value.toLowerCase() : value)
  const wanted = new Set(values.map(keyOf))
  const met = new Set<CellValue>()
  const texts = new Set<string>()
  const moments = new Map<number, Moment>()
  const leftOut = new Map<number, Moment>()
  const { dateSystem } = workbook.content.locale
  const add = (value: Scalar, style: number, isDate: boolean) => {
    // A number in a date format that gives no valid date falls back to its shown text.
    const moment = isDate && typeof value === 'number' ? momentOf(value, dateSystem) : undefined
    if (moment) moments.set(value as number, moment)
    else texts.add(formatScalar(workbook, value, style))
  }
  /** Few styles serve all rows. */
  const known = new Map<number, boolean>()
  // Style numbers count from one here, and 0, a cell without a style, reads the same first entry
  // as 1.
  const isDateStyle = (style: number) => {
    let isDate = known.get(style)
    if (isDate === undefined) {
      isDate = numberKind(workbook.styles.get(style ? style - 1 : 0).numberFormat) === 'date'
      known.set(style, isDate)
    }
    return isDate
  }
  // A date in the header row must not count as left out, or it would break up a month or year that
  // is otherwise wanted in full.
  const first = area.top + (filter.hasHeader === false ? 0 : 1)
  // Rows beyond the stored blocks hold nothing, so a range that reaches far down the sheet costs
  // no more than its filled part.
  const last = Math.min(area.bottom, sheet.cells.blocks.length * PAGE_ROWS - 1)
  for (let row = area.top; row <= last; row++) {
    const value = sheet.cells.value(row, area.left + offset)
    const plain = value instanceof CellError ? value.text : value
    if (plain === null) continue
    const style = sheet.cells.style(row, area.left + offset)
    const isDate = isDateStyle(style)
    // The same value can stand under several formats, and each shown text is added: 0.5 may give
    // both "50%" and "0.5".
    if (wanted.has(keyOf(plain))) {
      met.add(keyOf(plain))
      add(value, style, isDate)
    } else if (isDate && typeof value === 'number' && !leftOut.has(value) && row >= first) {
      const moment = momentOf(value, dateSystem)
      if (moment) leftOut.set(value, moment)
    }
  }
  // Those that no cell has any more were like the others.
  const areDates = moments.size > 0
  // Null gets no item of its own, as blanks are said by `includeBlanks`. Missing numbers count as
  // dates as soon as one wanted date was found in the column.
  for (const value of values) if (value !== null && !met.has(keyOf(value))) add(value, 0, areDates)
  return { texts: [...texts], moments: wholePeriods([...moments.values()], [...leftOut.values()]) }
}

type Moment = Readonly<Record<string, string | number>>

/** Years and months of which no date is left out stand for all their dates, also for those that come later. */
function wholePeriods(moments: readonly Moment[], leftOut: readonly Moment[]): Moment[] {
  const yearOf = ({ year }: Moment): Moment => ({ year: year!, dateTimeGrouping: 'year' })
  const monthOf = ({ year, month }: Moment): Moment => ({ year: year!, month: month!, dateTimeGrouping: 'month' })
  const keyOf = (moment: Moment) => Object.values(moment).join(' ')
  // A left-out date spoils its year and its month. With 5 and 6 March 2024 wanted and 7 April 2024
  // left out, the year 2024 and April are torn but March is not, so both days become March 2024,
  // which the map below reduces to one entry.
  const torn = new Set(leftOut.flatMap((moment) => [keyOf(yearOf(moment)), keyOf(monthOf(moment))]))
  const found = moments.map(
    (moment) => [yearOf(moment), monthOf(moment)].find((one) => !torn.has(keyOf(one))) ?? moment,
  )
  return [...new Map(found.map((moment) => [keyOf(moment), moment])).values()]
}

/** A day, or a second of it. */
function momentOf(serial: number, system: DateSystem): Moment | undefined {
  const date = dateFromSerial(serial, system)
  if (!date) return undefined
  const { year, month, day } = date
  // A time that rounds up to 86,400 seconds wraps to 0 and counts as a plain day, as there is no
  // hour 24. A fraction of 0.75 gives 64,800, which is 18:00:00.
  const seconds = Math.round((serial - Math.floor(serial)) * 86_400) % 86_400
  if (!seconds) return { year, month, day, dateTimeGrouping: 'day' }
  const [hour, minute] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  return { year, month, day, hour, minute, second: seconds % 60, dateTimeGrouping: 'second' }
}

function fileCondition({ operator, value }: FilterCondition): [operator: string, value: string] {
  const text = String(value ?? '')
  // Wildcards in the user's text are escaped, so that "contains a*b" becomes `*a~*b*` and finds a
  // real asterisk.
  const plain = text.replace(/[*?~]/g, '~$&')
  switch (operator) {
    case 'contains':
      return ['equal', `*${plain}*`]
    case 'notContains':
      return ['notEqual', `*${plain}*`]
    case 'beginsWith':
      return ['equal', `${plain}*`]
    case 'endsWith':
      return ['equal', `*${plain}`]
    // Other operators take the text unescaped, so wildcards in it keep their meaning.
    default:
      return [operator, text]
  }
}
