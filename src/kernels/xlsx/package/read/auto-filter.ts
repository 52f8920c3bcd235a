/*
 * Turns the filter of a sheet or table, as parsed XML, into a range and criteria for each filtered
 * column. Each column is tried against the known kinds in turn, and the first that is present
 * decides; whatever is left is kept as a foreign element. Custom conditions are further sorted
 * into plain comparisons and text matches by where their wildcards stand.
 */
import type { FilterCondition, FilterCriteria } from '@/spreadsheet/session/model'
import type { CellStyle } from '@/spreadsheet/session/model'
import { childOf, childrenOf, isOn, numberOf, type XmlNode } from '../xml-tree'

/** What a filter column of a file asks for, as the file says it: values are texts as they are shown. */
export interface FileCriteria {
  readonly criteria: FilterCriteria
  /** Shown texts that stay visible; they become stored values once the cells are known. */
  readonly shown?: ReadonlySet<string>
  readonly dateGroups?: readonly Readonly<Record<string, string>>[]
}

export interface FileFilter {
  readonly range: string
  /**
   * Keyed by colId, which counts from 0 at the first column of the range.
   */
  readonly columns: ReadonlyMap<number, FileCriteria>
}

const OPERATORS: Readonly<Record<string, FilterCondition['operator']>> = {
  equal: 'equal',
  notEqual: 'notEqual',
  greaterThan: 'greaterThan',
  greaterThanOrEqual: 'greaterThanOrEqual',
  lessThan: 'lessThan',
  lessThanOrEqual: 'lessThanOrEqual',
}

/** Reads an `autoFilter` element of a sheet or table. */
export function readAutoFilter(node: XmlNode | undefined, patches: readonly CellStyle[]): FileFilter | undefined {
  // "$A$1:$C$9" becomes "A1:C9". A filter without a range is treated as none.
  const range = node?.attributes.ref?.replaceAll('$', '')
  if (!node || !range) return undefined
  const columns = new Map<number, FileCriteria>()
  for (const column of childrenOf(node, 'filterColumn')) {
    // Columns without children ask for nothing and are skipped.
    if (column.children.length) columns.set(numberOf(column.attributes.colId) ?? 0, readCriteria(column, patches))
  }
  return { range, columns }
}

function readCriteria(node: XmlNode, patches: readonly CellStyle[]): FileCriteria {
  const filters = childOf(node, 'filters')
  if (filters) {
    const dateGroups = childrenOf(filters, 'dateGroupItem').map(({ attributes }) => attributes)
    // The values stay empty here because the file lists texts as shown, which go into the separate
    // set.
    return {
      criteria: { values: [], includeBlanks: isOn(filters.attributes.blank) },
      shown: new Set(childrenOf(filters, 'filter').map(({ attributes }) => attributes.val ?? '')),
      ...(dateGroups.length ? { dateGroups } : {}),
    }
  }
  const custom = childOf(node, 'customFilters')
  if (custom) {
    const conditions = childrenOf(custom, 'customFilter').map(({ attributes }) =>
      readCondition(attributes.operator ?? 'equal', attributes.val ?? ''),
    )
    const isBoth = isOn(custom.attributes.and)
    // The conjunction is given only when there are several conditions to join.
    return { criteria: { conditions, ...(conditions.length > 1 ? { conjunction: isBoth ? 'and' : 'or' } : {}) } }
  }
  const top = childOf(node, 'top10')
  if (top) {
    const { val, percent, top: isTop } = top.attributes
    return {
      criteria: {
        top: { count: numberOf(val) ?? 10, percent: isOn(percent), direction: isOn(isTop, true) ? 'top' : 'bottom' },
      },
    }
  }
  const color = childOf(node, 'colorFilter')
  if (color) {
    // A missing dxfId looks up index -1, which finds no patch, so the colour ends up as "none".
    const patch = patches[numberOf(color.attributes.dxfId) ?? -1]
    const isFill = isOn(color.attributes.cellColor, true)
    return {
      criteria: {
        color: { target: isFill ? 'fill' : 'font', value: (isFill ? patch?.fill : patch?.font?.color) ?? 'none' },
      },
    }
  }
  // Takes the first element without a namespace prefix, such as dynamicFilter; its name and
  // attributes are kept, but not its children.
  const own = node.children.find(({ name }) => !name.includes(':') && name !== 'extLst')
  const element = own && { name: own.name, attributes: own.attributes }
  return { criteria: { foreign: { hiddenRows: [], ...(element ? { element } : {}) } } }
}

/** Texts with "*" at an end stand for words at the other end. */
function readCondition(operator: string, value: string): FilterCondition {
  const known = OPERATORS[operator] ?? 'equal'
  const inner = value.slice(1, -1)
  // A "*" or "?" right after "~" is a literal character and doesn't count as a wildcard.
  const isPlain = (text: string) => !/(?<!~)[*?]/.test(text)
  if ((known === 'equal' || known === 'notEqual') && value.length > 1) {
    // "*a*" becomes contains "a". In "*a~*" the last star is literal, so the inner text ends with
    // "~" and the value falls through to endsWith "a*".
    if (value.startsWith('*') && value.endsWith('*') && isPlain(inner) && !inner.endsWith('~')) {
      return { operator: known === 'equal' ? 'contains' : 'notContains', value: unescapeWildcards(inner) }
    }
    if (known === 'equal' && value.endsWith('*') && !value.endsWith('~*') && isPlain(value.slice(0, -1))) {
      return { operator: 'beginsWith', value: unescapeWildcards(value.slice(0, -1)) }
    }
    if (known === 'equal' && value.startsWith('*') && isPlain(value.slice(1))) {
      return { operator: 'endsWith', value: unescapeWildcards(value.slice(1)) }
    }
  }
  // Other patterns, such as "a*b", keep their wildcards in the value. Numeric texts become
  // numbers.
  const number = numberOf(value)
  return { operator: known, value: number ?? value }
}

const unescapeWildcards = (text: string) => text.replace(/~([*?~])/g, '$1')
