/*
 * Writes the two XML parts of a pivot cache: the definition, which describes the fields, and the
 * records, which hold the source's rows. The constructor settles everything that both share: which
 * columns need listed items, what the fields are called and which number each item has. The
 * definition and the records then only look these up, so a number in a record points to the right
 * entry of the definition's list. Tables find their fields through position(), which counts the
 * source's columns first and the added groups after them.
 */
import { attributesMarkup, attributeText, officeNamespace } from '@/ooxml'
import type { CellValue, PivotFieldSettings, PivotGroup, PivotTableRecord } from '@/spreadsheet/session/model'
import { dateFromSerial, type DateSystem, isDateFormat } from '@/text/numbers'
import { encodeCellText, encodeColumnName } from '../package/cell-text'
import { areaName } from '../package/references'
import { MAIN_NAMESPACE } from '../package/xml-tree'
import { CellError, type Scalar, type WorkbookContent } from '../store'
import { groupingOf } from './grouping'
import { itemKey, itemValue, type PivotSource, sourceArea } from './pivot-source'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const X14 = officeNamespace('x14')

/** A column or group of the cache, with the numbers of its items. */
export interface WrittenField {
  /**
   * Unique within the cache, regardless of case.
   */
  readonly name: string
  /** The items that tables show: the column's values or their groups. */
  readonly items: ReadonlyMap<string, number> | undefined
  /**
   * The same items in the order of their numbers: the one at index 3 has number 3. Empty when the
   * column isn't listed.
   */
  readonly values: readonly CellValue[]
  /** The column's own values when they are listed; else its records hold them. */
  readonly shared?: ReadonlyMap<string, number> | undefined
}

export interface CacheWriting {
  readonly table: PivotTableRecord
  /** Others that are built from the same cache. */
  readonly others: readonly PivotTableRecord[]
  /**
   * Its columns must stay as they are between construction and writing, because numbers given to
   * values in the constructor are looked up again for the records.
   */
  readonly source: PivotSource
  readonly content: WorkbookContent
  /** By which slicers name the cache. */
  readonly number: number
  /** What the file says of how the data is kept and read anew, as attributes. */
  readonly settings: Readonly<Record<string, string>>
  /** The relationship to the records, unless the file leaves them out. */
  readonly records: string | undefined
  readonly relationshipBase: string
  /** The file's numbers of its own number formats. */
  readonly formatNumber: (code: string) => number
}

/** Writes what a pivot table was built from. */
export class PivotCacheWriter {
  /**
   * The index of a field here is its number in the file.
   */
  readonly fields: readonly WrittenField[]
  private readonly system: DateSystem
  /**
   * Settings of all tables on this cache together, those of the written table first. Where two
   * tables group the same column, the first one found counts.
   */
  private readonly settings: readonly PivotFieldSettings[]
  /**
   * Only groups that are fields of their own, built on another column. A group without a base
   * replaces the items of its column instead.
   */
  private readonly groups: readonly PivotFieldSettings[]

  constructor(private readonly writing: CacheWriting) {
    const { table, others, source, content } = writing
    const tables = [table, ...others]
    this.system = content.locale.dateSystem
    // Positions of the columns whose values must be listed, because a table or slicer names their
    // items by number. Other columns keep their values in the records alone.
    const used = new Set<number>()
    // Columns that the source no longer has are passed over.
    const use = (column: PivotFieldSettings['sourceColumn'] | undefined) => {
      const position = column === undefined ? undefined : source.position(column)
      if (position !== undefined) used.add(position)
    }
    const axes = tables.flatMap((one) => [...one.rowFields, ...one.columnFields, ...(one.pageFields ?? [])])
    for (const { sourceColumn } of axes) use(sourceColumn)
    this.settings = tables.flatMap(({ fields = [] }) => fields)
    for (const { sourceColumn, shownItems, group } of this.settings) {
      if (shownItems || group) use(sourceColumn)
      // The items of a group point to the values of its base, so the base must be listed even
      // where no table shows it.
      use(group?.base)
    }
    for (const { settings } of content.sheets) {
      for (const slicer of settings.slicers)
        if (tables.some(({ id }) => id === slicer.pivotTable)) use(slicer.sourceColumn)
    }
    // Settings may outlive the column that they group.
    this.groups = this.settings.filter(
      ({ sourceColumn, group }, at, all) =>
        group?.base !== undefined &&
        source.position(group.base) !== undefined &&
        all.findIndex((one) => one.group && one.sourceColumn === sourceColumn) === at,
    )
    const taken = new Set<string>()
    // Headers "Sales", "sales" and an empty third one become "Sales", "sales2" and "Column3". The
    // search ignores case but keeps the spelling of the header.
    const uniqueName = (wish: string, index: number) => {
      const plain = wish || `Column${index + 1}`
      let name = plain
      for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${plain}${number}`
      taken.add(name.toLowerCase())
      return name
    }
    const columns = source.headers.map((header, index): WrittenField => {
      const name = uniqueName(header, index)
      const group = this.groupOf(index)
      // The name is taken before this return, so columns that aren't listed also keep later ones
      // from using it.
      if (!used.has(index)) return { name, items: undefined, values: [] }
      const own = numbered(source.columns[index]!.map(itemValue))
      // A grouped column shows its groups as items, but still lists its own values for the records
      // to point to.
      return { name, ...(group ? this.groupItems(group, source.columns[index]!) : own), shared: own.items }
    })
    this.fields = [
      ...columns,
      ...this.groups.map(({ sourceColumn, group }, index): WrittenField => {
        // Groups get their names after all columns, so in a clash the group gets the number added
        // and the column keeps its header.
        const name = uniqueName(String(sourceColumn), columns.length + index)
        // The filter on groups has already made sure that the base exists in the source.
        return { name, ...this.groupItems(group!, source.columns[source.position(group!.base!)!]!) }
      }),
    ]
  }

  /** The place of a field among those of the cache. */
  position(column: PivotFieldSettings['sourceColumn']): number {
    // An unknown column gives 0, which is also the first field; has() tells the two apart.
    return this.find(column) ?? 0
  }

  has(column: PivotFieldSettings['sourceColumn']): boolean {
    return this.find(column) !== undefined
  }

  private find(column: PivotFieldSettings['sourceColumn']): number | undefined {
    const { source } = this.writing
    const group = this.groups.findIndex(({ sourceColumn }) => sourceColumn === column)
    // Groups follow the columns: with five columns, the second group is field 6. A group found
    // under the identifier goes before a source column.
    return group >= 0 ? source.headers.length + group : source.position(column)
  }

  /** The file's number of a format; undefined when it has none. */
  formatNumber(code: string | undefined): number | undefined {
    return code === undefined ? undefined : this.writing.formatNumber(code)
  }

  private groupOf(index: number): PivotGroup | undefined {
    const { source } = this.writing
    // Finds a group that changes the column itself. Groups with a base are left out, as they are
    // written as separate fields.
    return this.settings.find(
      ({ sourceColumn, group }) => group && group.base === undefined && source.position(sourceColumn) === index,
    )?.group
  }

  private groupItems(group: PivotGroup, values: readonly Scalar[]): Pick<WrittenField, 'items' | 'values'> {
    const { order, groupOf } = groupingOf(group, values, this.system)
    const [first, last] = [order[0], order.at(-1)]
    // Groups that values fall into but the fixed order doesn't name, such as years. They are
    // sorted with numbers in mind, so "Item 2" comes before "Item 10".
    const found = [...new Set(values.map(groupOf))].filter((item) => !order.includes(item))
    found.sort((one, other) => String(one).localeCompare(String(other), 'en', { numeric: true }))
    if (group.by === 'items') return numbered([...order, ...found])
    // The groups below the start and above the end must stay outermost, so found ones go between
    // them: years give "<1/1/2020", "2020", "2021", ">12/31/2021".
    return numbered([first!, ...order.slice(1, -1), ...found, last!])
  }

  definition(): string {
    const { table, source, content, number, settings, records, relationshipBase } = this.writing
    const { source: origin } = table
    const area = sourceArea(content, origin)
    const sheet = content.sheets.find(({ key }) => key === area?.sheet)
    // A source known by a name is written by that name alone. Otherwise the area as resolved now
    // goes before the range in the table's record.
    const place = origin.name
      ? ` name="${attributeText(origin.name)}"`
      : ` ref="${area ? areaName(area) : (origin.range ?? 'A1')}" sheet="${attributeText(sheet?.name ?? '')}"`
    const fields = this.fields.map((field, index) => this.fieldXml(field, index))
    return (
      `${HEAD}<pivotCacheDefinition xmlns="${MAIN_NAMESPACE}" xmlns:r="${relationshipBase}"` +
      `${attributesMarkup({ 'r:id': records, ...settings })} ` +
      `refreshedVersion="6" minRefreshableVersion="3" createdVersion="6" recordCount="${source.recordCount}">` +
      `<cacheSource type="worksheet"><worksheetSource${place}/></cacheSource>` +
      `<cacheFields count="${fields.length}">${fields.join('')}</cacheFields>` +
      `<extLst><ext uri="{725AE2AE-9491-48be-B2B4-4EB974FC3084}" xmlns:x14="${X14}">` +
      `<x14:pivotCacheDefinition pivotCacheId="${number}"/></ext></extLst></pivotCacheDefinition>`
    )
  }

  records(): string {
    const { source } = this.writing
    const lines: string[] = []
    for (let record = 0; record < source.recordCount; record++) {
      let line = ''
      source.columns.forEach((column, index) => {
        const { shared } = this.fields[index]!
        const value = column[record]!
        // Values are looked up by the same key by which the constructor numbered them, so each one
        // has a number. Entries follow the order of the columns; added groups get none, as their
        // fields are marked with databaseField="0".
        line += shared ? `<x v="${shared.get(itemKey(itemValue(value)))}"/>` : this.item(value, source.format(index))
      })
      lines.push(`<r>${line}</r>`)
    }
    return `${HEAD}<pivotCacheRecords xmlns="${MAIN_NAMESPACE}" count="${lines.length}">${lines.join('')}</pivotCacheRecords>`
  }

  private fieldXml(field: WrittenField, index: number): string {
    const { source } = this.writing
    const name = attributeText(encodeColumnName(field.name))
    const isColumn = index < source.headers.length
    // A column may have a group in place or none, while a field after the columns exists only
    // because of its group.
    const own = isColumn ? this.groupOf(index) : this.groups[index - source.headers.length]!.group
    const format = isColumn ? source.format(index) : undefined
    const number = this.formatNumber(format) ?? 0
    const shared = isColumn ? this.sharedItems(source.columns[index]!, field.shared, format) : ''
    const group = own ? this.groupXml(own, field, index) : ''
    return `<cacheField name="${name}" numFmtId="${number}"${isColumn ? '' : ' databaseField="0"'}>${shared}${group}</cacheField>`
  }

  /** The values that a column has, as a list or only summed up. */
  private sharedItems(column: readonly Scalar[], items: WrittenField['items'], format: string | undefined): string {
    const isDate = isDateFormat(format)
    // Counts each kind of value in one pass. Booleans and errors are the others, which the
    // attributes below treat like texts.
    let [texts, others, numbers, blanks, isWhole, least, most] = [0, 0, 0, 0, true, Infinity, -Infinity]
    for (const value of column) {
      if (value === null) blanks++
      else if (typeof value === 'number') {
        numbers++
        isWhole &&= Number.isInteger(value)
        least = Math.min(least, value)
        most = Math.max(most, value)
      } else if (typeof value === 'string') texts++
      else others++
    }
    // Without numbers these limits are still infinite, so they are added only when a number was
    // counted.
    const limits = isDate
      ? ` minDate="${this.date(least)}" maxDate="${this.date(most)}"`
      : ` minValue="${least}" maxValue="${most}"`
    const hasTexts = texts + others > 0
    // The values 1, 2.5 and blank give containsString="0", containsBlank="1" and
    // containsNumber="1" with limits 1 and 2.5. There is no containsInteger, because 2.5 isn't
    // whole.
    const attributes =
      (hasTexts || blanks ? '' : ' containsSemiMixedTypes="0"') +
      (numbers && isDate && !hasTexts
        ? ' containsNonDate="0"'
        : blanks && !numbers && !hasTexts
          ? ' containsNonDate="0"'
          : '') +
      (numbers && isDate ? ' containsDate="1"' : '') +
      (hasTexts ? '' : ' containsString="0"') +
      (blanks ? ' containsBlank="1"' : '') +
      (hasTexts && numbers ? ' containsMixedTypes="1"' : '') +
      (numbers && !isDate ? ` containsNumber="1"${isWhole ? ' containsInteger="1"' : ''}` : '') +
      (numbers ? limits : '')
    if (!items) return `<sharedItems${attributes}/>`
    // Keys don't give back the value itself, so the first value with each key is kept to write it
    // with its proper type.
    const first = new Map<string, Scalar>()
    for (const value of column) {
      const key = itemKey(itemValue(value))
      if (!first.has(key)) first.set(key, value)
    }
    // A Map keeps the order of insertion, which is the order of the numbers. Sorting this list
    // would make the records point to wrong values.
    const list = [...items.keys()].map((key) => this.item(first.get(key) ?? null, format))
    return `<sharedItems${attributes} count="${list.length}">${list.join('')}</sharedItems>`
  }

  private item(value: Scalar, format?: string): string {
    if (value === null) return '<m/>'
    if (value instanceof CellError) return `<e v="${value.text}"/>`
    if (typeof value === 'boolean') return `<b v="${value ? 1 : 0}"/>`
    if (typeof value === 'string') return `<s v="${attributeText(encodeCellText(value))}"/>`
    // The format decides only for numbers: the same serial is written as a date in a date column
    // and as a plain number elsewhere.
    return isDateFormat(format) ? `<d v="${this.date(value)}"/>` : `<n v="${value}"/>`
  }

  private date(serial: number): string {
    // A serial without a date falls back to day 0 of January 1900, which is raised to day 1 below
    // to give a valid date.
    const { year, month, day } = dateFromSerial(serial, this.system) ?? { year: 1900, month: 1, day: 0 }
    const seconds = Math.round((serial - Math.floor(serial)) * 86_400) % 86_400
    // Rounding down happens here, so callers may pass fractions: 45,296 seconds give 12.58, 34.93
    // and 56, written as 12:34:56.
    const pad = (part: number, length = 2) => String(Math.floor(part)).padStart(length, '0')
    return (
      `${pad(year, 4)}-${pad(month)}-${pad(Math.max(day, 1))}T` +
      `${pad(seconds / 3600)}:${pad((seconds / 60) % 60)}:${pad(seconds % 60)}`
    )
  }

  private groupXml(group: PivotGroup, { values }: WrittenField, index: number): string {
    const { source } = this.writing
    // A group without a base groups the very column that it is written in.
    const base = group.base === undefined ? index : source.position(group.base)!
    const items = `<groupItems count="${values.length}">${values.map((item) => this.item(item)).join('')}</groupItems>`
    if (group.by === 'items') {
      const { groupOf } = groupingOf(group, source.columns[base]!, this.system)
      const keys = new Map(values.map((item, at) => [itemKey(item), at]))
      // Gives one entry for each listed value of the base, in the order of its numbers, naming the
      // group it falls into. With A and B grouped as "AB" and C left alone, the groups are AB and
      // C and the entries 0, 0, 1.
      const members = numbered(source.columns[base]!.map(itemValue)).values.map(
        (item) => `<x v="${keys.get(itemKey(groupOf(item))) ?? 0}"/>`,
      )
      return `<fieldGroup base="${base}"><discretePr count="${members.length}">${members.join('')}</discretePr>${items}</fieldGroup>`
    }
    const numbers = source.columns[base]!.filter((value) => typeof value === 'number')
    // Starting from the first number, or 0 when there is none, keeps infinite limits out of the
    // file.
    const [first = 0] = numbers
    const start = group.start ?? numbers.reduce((one, other) => Math.min(one, other), first)
    const end = group.end ?? numbers.reduce((one, other) => Math.max(one, other), first)
    const isNumber = group.by === 'range'
    const limits = isNumber
      ? ` startNum="${start}" endNum="${end}"`
      : ` startDate="${this.date(start)}" endDate="${this.date(end)}"`
    // Limits count as automatic unless the group sets them, so only set ones are marked.
    const automatic =
      (group.start === undefined ? '' : ' autoStart="0"') + (group.end === undefined ? '' : ' autoEnd="0"')
    const by = isNumber ? '' : ` groupBy="${group.by}"`
    const interval = group.interval === undefined || group.interval === 1 ? '' : ` groupInterval="${group.interval}"`
    return `<fieldGroup base="${base}"><rangePr${automatic}${by}${limits}${interval}/>${items}</fieldGroup>`
  }
}

/**
 * Numbers items from 0 in the order they first appear and skips repeats: B, A, B gives B number 0
 * and A number 1. Both the listed values and the groups are numbered here, which keeps their
 * numbers consistent wherever they are looked up.
 */
function numbered(list: readonly CellValue[]): Pick<WrittenField, 'items' | 'values'> {
  const items = new Map<string, number>()
  const values: CellValue[] = []
  for (const item of list) {
    const key = itemKey(item)
    if (items.has(key)) continue
    items.set(key, values.length)
    values.push(item)
  }
  return { items, values }
}
