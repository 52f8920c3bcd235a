/*
 * Brings the table parts of one sheet in line with the model. `writeTables` matches tables by id
 * with those before the change, then patches, adds or removes parts and reports whether the
 * sheet's own list has to be written anew. Both existing and new tables go through `patchTable`,
 * which for a new one starts from an empty root. Columns are matched with those in the file so
 * that their ids and unknown attributes survive.
 */
import { attributeText, escapeXml10Text, type PackageEditor } from '@/ooxml'
import type { Sheet, SheetTable } from '../../store'
import { encodeColumnName } from '../cell-text'
import { areaName } from '../references'
import { sourceElement } from './source-element'
import { childOf, childrenOf, MAIN_NAMESPACE, parseXmlTree } from '../xml-tree'

export const TABLE_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.table+xml'
/**
 * Order of a table's children in the schema, by which `setMarkup` places those that are missing.
 */
const ORDER = ['autoFilter', 'sortState', 'tableColumns', 'tableStyleInfo', 'extLst']

/** Filter columns of a table's own filter; undefined keeps those of the file. */
export type TableFilter = (table: SheetTable) => string | undefined

/**
 * Writes the tables of a sheet that changed, each in its own part. Gives the sheet's `tableParts` element when a table
 * came or went.
 */
export function writeTables(
  editor: PackageEditor,
  path: string,
  sheet: Sheet,
  before: Sheet,
  parts: ReadonlyMap<SheetTable, string>,
  nextId: () => number,
  filter: TableFilter,
  tag: string,
): string | undefined {
  // `parts` is keyed by object, so it is asked with the table from `before`; a changed table is
  // another object with the same id.
  const known = new Map(before.tables.map((table) => [table.id, { table, part: parts.get(table) }]))
  const relationships = new Map<string, string>()
  for (const [id, target] of editor.relationshipsOf(path, 'table')) relationships.set(target, id)
  const ids: string[] = []
  let isOther = sheet.tables.length !== before.tables.length
  for (const table of sheet.tables) {
    const old = known.get(table.id)
    // Tables left in `known` after the loop no longer exist, and their parts are removed.
    known.delete(table.id)
    const columns = filter(table)
    if (old?.part) {
      // An untouched table with no new filter columns keeps its part as it is.
      if (old.table !== table || columns !== undefined)
        editor.write(old.part, patchTable(editor.text(old.part)!, table, columns))
      ids.push(relationships.get(old.part) ?? '')
      continue
    }
    isOther = true
    const part = editor.freePath('xl/tables/table%.xml')
    const id = nextId()
    const empty = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<table xmlns="${MAIN_NAMESPACE}" id="${id}"></table>`
    // A new part has no filter columns to keep, so undefined becomes an empty string here.
    editor.add({ path: part, contentType: TABLE_TYPE, content: patchTable(empty, table, columns ?? '') })
    ids.push(editor.relate(path, 'table', part))
  }
  for (const { part } of known.values()) {
    if (!part) continue
    isOther = true
    const id = relationships.get(part)
    if (id) editor.unrelate(path, id)
    editor.remove(part)
  }
  // Three outcomes: undefined leaves the sheet's element alone, an empty string means that no
  // table is left, and markup replaces the list.
  if (!isOther) return undefined
  if (!ids.length) return ''
  // The relationship prefix is declared on the element itself, so the sheet needn't declare it.
  const items = ids.map((id) => `<${tag}tablePart xmlns:r="${editor.relationshipBase}" r:id="${id}"/>`)
  return `<${tag}tableParts count="${ids.length}">${items.join('')}</${tag}tableParts>`
}

function patchTable(source: string, table: SheetTable, filterColumns: string | undefined): string {
  const root = parseXmlTree(source)
  const prefix = /^<([\w.-]+):/.exec(source.slice(root.start))?.[1] ?? ''
  const tag = prefix && `${prefix}:`
  const { name, area, headerRows, totalsRows, columns, style, hidesFilter } = table
  // Values that equal the schema's default are left out: one header row is the default, so
  // `headerRowCount` appears for 0 but not for 1.
  const element = sourceElement(source, root, 'table', prefix)
    .set('name', name)
    .set('displayName', name)
    .set('ref', areaName(area))
    .set('headerRowCount', headerRows === 1 ? undefined : headerRows)
    .set('totalsRowCount', totalsRows || undefined)
    .set('totalsRowShown', totalsRows ? undefined : false)
  const filter = sourceElement(source, childOf(root, 'autoFilter'), 'autoFilter', prefix)
  // The filter's range ends above the totals: `A1:C10` with one totals row gives `A1:C9`.
  filter.set('ref', areaName({ ...area, bottom: area.bottom - totalsRows }))
  if (filterColumns !== undefined) filter.setMarkup('filterColumn', filterColumns, ['filterColumn'])
  element.setMarkup('autoFilter', headerRows && !hidesFilter ? String(filter) : '', ORDER)

  const old = childrenOf(childOf(root, 'tableColumns'), 'tableColumn')
  // New columns get ids above the highest in the file: after 1, 2 and 5 comes 6, so a gap is never
  // filled.
  let highest = Math.max(0, ...old.map(({ attributes }) => Number(attributes.id)))
  const byName = new Map(old.map((item) => [item.attributes.name, item]))
  // Columns of the file whose names are still in use. They mustn't be taken for a renamed one,
  // even when they moved to another position.
  const kept = new Set(columns.map(({ name }) => byName.get(encodeColumnName(name))))
  const items = columns.map((column, index) => {
    const escaped = encodeColumnName(column.name)
    // A new name in the place of one that is gone is the same column.
    const isRenamed = old.length === columns.length && !kept.has(old[index])
    // With A, B, C in the file and A, X, C in the model, X takes over B's element and id. With A,
    // B, X, C the counts differ, so X becomes a new column.
    const source_ = byName.get(escaped) ?? (isRenamed ? old[index] : undefined)
    const item = sourceElement(source, source_, 'tableColumn', prefix)
    if (!source_) item.set('id', ++highest)
    item.set('name', escaped)
    item.set('totalsRowFunction', column.totalsFunction)
    item.set('totalsRowLabel', column.totalsLabel)
    const formula = column.calculatedFormula
    // An equal formula isn't touched, which keeps the attributes of its element.
    if (formula !== childOf(source_, 'calculatedColumnFormula')?.text) {
      const name_ = `${tag}calculatedColumnFormula`
      item.setMarkup('calculatedColumnFormula', formula ? `<${name_}>${escapeXml10Text(formula)}</${name_}>` : '')
    }
    return String(item)
  })
  element.setMarkup(
    'tableColumns',
    `<${tag}tableColumns count="${items.length}">${items.join('')}</${tag}tableColumns>`,
    ORDER,
  )
  const flag = (key: string, value: boolean | undefined) => ` ${key}="${value ? 1 : 0}"`
  element.setMarkup(
    'tableStyleInfo',
    `<${tag}tableStyleInfo${style.name ? ` name="${attributeText(style.name)}"` : ''}` +
      flag('showFirstColumn', style.showFirstColumn) +
      flag('showLastColumn', style.showLastColumn) +
      flag('showRowStripes', style.showRowStripes) +
      `${flag('showColumnStripes', style.showColumnStripes)}/>`,
    ORDER,
  )
  return source.slice(0, root.start) + String(element) + source.slice(root.end)
}
