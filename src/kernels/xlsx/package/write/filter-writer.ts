import { attributeText } from '@/ooxml'
import type { AutoFilter, CellStyle, CellValue, FilterCondition, FilterCriteria } from '@/spreadsheet/session/model'
import { CellError, formatScalar, PAGE_ROWS, type Sheet, type Workbook } from '../../store'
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
    const index = patchIndex(color.value === 'none' ? {} : style)
    return `<${tag}colorFilter dxfId="${index}"${color.target === 'font' ? ' cellColor="0"' : ''}/>`
  }
  if (conditions) {
    const items = conditions.map((condition) => {
      const [operator, value] = fileCondition(condition)
      const attribute = operator === 'equal' ? '' : ` operator="${operator}"`
      return `<${tag}customFilter${attribute} val="${attributeText(value)}"/>`
    })
    const both = conjunction === 'and' && conditions.length > 1 ? ' and="1"' : ''
    return `<${tag}customFilters${both}>${items.join('')}</${tag}customFilters>`
  }
  if (foreign?.element) {
    const { name, attributes } = foreign.element
    const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${attributeText(value)}"`)
    return `<${tag}${name}${written.join('')}/>`
  }
  if (!values) return ''
  const items = shownTexts(workbook, sheet, filter, offset, values).map(
    (text) => `<${tag}filter val="${attributeText(text)}"/>`,
  )
  return `<${tag}filters${includeBlanks ? ' blank="1"' : ''}>${items.join('')}</${tag}filters>`
}

/** Files name values by the texts that cells show. */
function shownTexts(
  workbook: Workbook,
  sheet: Sheet,
  filter: AutoFilter,
  offset: number,
  values: NonNullable<FilterCriteria['values']>,
): string[] {
  const area = parseArea(filter.range)!
  const keyOf = (value: CellValue) => (typeof value === 'string' ? value.toLowerCase() : value)
  const wanted = new Set(values.map(keyOf))
  const met = new Set<CellValue>()
  const texts = new Set<string>()
  const last = Math.min(area.bottom, sheet.cells.blocks.length * PAGE_ROWS - 1)
  for (let row = area.top; row <= last; row++) {
    const value = sheet.cells.value(row, area.left + offset)
    const plain = value instanceof CellError ? value.text : value
    if (plain === null || !wanted.has(keyOf(plain))) continue
    met.add(keyOf(plain))
    texts.add(formatScalar(workbook, value, sheet.cells.style(row, area.left + offset)))
  }
  for (const value of values) if (value !== null && !met.has(keyOf(value))) texts.add(formatScalar(workbook, value, 0))
  return [...texts]
}

function fileCondition({ operator, value }: FilterCondition): [operator: string, value: string] {
  const text = String(value ?? '')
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
    default:
      return [operator, text]
  }
}
