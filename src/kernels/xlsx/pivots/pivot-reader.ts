/*
 * Reads the XML of a pivot table part into a table record. The constructor first settles which
 * source column each field of the file stands for, since the axes, values, settings and filters
 * all name their columns through that list. The file refers to items by number, and these are
 * resolved through the cache of the table. Features that the record can't express are noted in one
 * shared reason, where the first one found stays, and reading carries on. Settings are mostly
 * stored only where they depart from the defaults.
 */
import type {
  CellValue,
  PivotAggregation,
  PivotColumn,
  PivotFieldSettings,
  PivotGroup,
  PivotTableRecord,
  PivotValueField,
} from '@/spreadsheet/session/model'
import type { DateSystem } from '@/text/numbers'
import { dateSerialFromIso } from '../package/iso-date'
import { areaName, cellName, parseArea } from '../package/references'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { calendarOrder } from './calendar-order'
import { cacheItem, type PivotCache } from './pivot-cache-reader'
import type { ItemOrder } from './pivot-cube'
import { itemKey, type PivotSource } from './pivot-source'
import { AGGREGATION_NAMES } from './totals'

/** The number by which files name the values among row and column fields. */
const VALUES = -2

/**
 * Functions of value fields. A name that isn't listed is read as a sum.
 */
const AGGREGATIONS: Readonly<Record<string, PivotAggregation>> = {
  sum: 'sum',
  count: 'count',
  countNums: 'countNumbers',
  average: 'average',
  max: 'max',
  min: 'min',
  product: 'product',
  stdDev: 'standardDeviation',
  stdDevp: 'standardDeviationPopulation',
  var: 'variance',
  varp: 'variancePopulation',
}

/**
 * Attribute names of subtotals on a field. They differ from the names for value fields:
 * `countASubtotal` counts all values, while `countSubtotal` counts numbers. The order of the
 * entries decides the order of a field's subtotals.
 */
export const SUBTOTALS: Readonly<Record<string, PivotAggregation>> = {
  sumSubtotal: 'sum',
  countASubtotal: 'count',
  avgSubtotal: 'average',
  maxSubtotal: 'max',
  minSubtotal: 'min',
  productSubtotal: 'product',
  countSubtotal: 'countNumbers',
  stdDevSubtotal: 'standardDeviation',
  stdDevPSubtotal: 'standardDeviationPopulation',
  varSubtotal: 'variance',
  varPSubtotal: 'variancePopulation',
}

/**
 * A calculation that isn't listed marks the table as unsupported. Ascending rank gives 1 to the
 * smallest value, descending rank to the largest.
 */
export const SHARES: Readonly<Record<string, PivotValueField['showValuesAs']>> = {
  normal: 'normal',
  percentOfTotal: 'percentOfGrandTotal',
  percentOfRow: 'percentOfRowTotal',
  percentOfCol: 'percentOfColumnTotal',
  runTotal: 'runningTotal',
  rankAscending: 'rankSmallest',
  rankDescending: 'rankLargest',
}

/**
 * What the reader needs besides the part itself: where the table stands, its cache and source, and
 * how to read dates, formats and the order of items.
 */
export interface PivotReading {
  readonly id: string
  readonly sheetId: string
  readonly cache: PivotCache
  /** The source as it stands now, if it can be found. */
  readonly live: PivotSource | undefined
  /** Whether the file keeps the data from which the table was built. */
  readonly hasRecords: boolean
  readonly source: PivotTableRecord['source']
  readonly system: DateSystem
  readonly compareItems: ItemOrder
  /**
   * Looks up the format behind a format number; when it gives undefined, the record goes without
   * one.
   */
  formatOf(number: number): string | undefined
}

/** Reads a pivot table part; undefined when it names no cells. */
export function readPivotTable(text: string, reading: PivotReading): PivotTableRecord | undefined {
  const root = parseXmlTree(text)
  const output = parseArea(childOf(root, 'location')?.attributes.ref ?? '')
  if (!output) return undefined
  return new PivotPart(root, reading).record(output)
}

class PivotPart {
  /**
   * The column for each cache field, by its index. It is a number where only the position can be
   * relied on, and otherwise a name.
   */
  private readonly names: readonly PivotColumn[]
  private readonly fields: readonly XmlNode[]
  /**
   * Starts with the reason of the cache, if any. Later reasons are set with `??=` and so never
   * replace an earlier one.
   */
  private unsupported: string | undefined

  constructor(
    private readonly root: XmlNode,
    private readonly reading: PivotReading,
  ) {
    const { cache, live } = reading
    this.unsupported = cache.unsupported
    this.fields = childrenOf(childOf(root, 'pivotFields'), 'pivotField')
    this.names = cache.fields.map(({ name, isColumn }, index) => {
      // Fields made by grouping have no column of their own and keep their cached name. Without a
      // live source, a real column keeps its name only if the file has records to look it up in.
      if (!isColumn || !live) return isColumn && !reading.hasRecords ? index : name
      const own = name.trim().toLowerCase()
      const isOwn = (header: string | undefined) => header?.trim().toLowerCase() === own
      // The column in the same place is tried first, so that of two columns with equal headers
      // each field finds its own.
      const place = isOwn(live.headers[index]) ? index : live.headers.findIndex(isOwn)
      if (place >= 0) return live.name(place)
      // Headers that are missing or stand there twice have a number behind them in the file.
      const header = live.headers[index]?.toLowerCase()
      // With the header "Sales" in that place, the cached name "Sales2" leaves "2" and matches; an
      // empty header matches names such as "column3". Anything but digits behind the header means
      // another column.
      if (
        header !== undefined &&
        own.startsWith(header || 'column') &&
        /^\d+$/.test(own.slice((header || 'column').length))
      )
        return live.name(index)
      // A column that is gone must not become the one in its place.
      return reading.hasRecords ? name : index
    })
  }

  record(output: NonNullable<ReturnType<typeof parseArea>>): PivotTableRecord {
    const { root, reading } = this
    const { attributes } = root
    const axis = (name: string) => this.axisFields(name)
    const rows = axis('rowFields')
    const columns = axis('colFields')
    const pages = childrenOf(childOf(root, 'pageFields'), 'pageField').map((node) => this.pageField(node))
    const valueFields = childrenOf(childOf(root, 'dataFields'), 'dataField').map((node) => this.valueField(node))
    // The first axis field sets the layout for the whole table, and fields that differ carry their
    // own. Only a table without axis fields uses the attributes of the table.
    const [first] = [...rows, ...columns]
    const layout = first === undefined ? formOf(attributes, true) : formOf(this.fields[first]?.attributes ?? {}, false)
    const settings = this.fields.flatMap((node, index) => this.fieldSettings(node, index, layout) ?? [])
    // Changes the list in place, so it has to run before the record is put together.
    this.readFilters(settings)
    if (childOf(root, 'pivotHierarchies')) this.unsupported ??= 'Its source lies outside the workbook.'
    const { rowHeaderCaption, colHeaderCaption, grandTotalCaption } = attributes
    const captions = {
      ...(rowHeaderCaption ? { rows: rowHeaderCaption } : {}),
      ...(colHeaderCaption ? { columns: colHeaderCaption } : {}),
      ...(grandTotalCaption ? { total: grandTotalCaption } : {}),
    }
    const style = childOf(root, 'pivotTableStyleInfo')?.attributes.name
    // Falls back on the bare index when the cache lists no such field.
    const fieldOf = (index: number) => ({ sourceColumn: this.names[index] ?? index })
    return {
      id: reading.id,
      name: attributes.name ?? 'PivotTable',
      source: reading.source,
      destination: { sheetId: reading.sheetId, address: cellName(output.top, output.left) },
      rowFields: rows.map(fieldOf),
      columnFields: columns.map(fieldOf),
      ...(pages.length ? { pageFields: pages } : {}),
      valueFields,
      ...(settings.length ? { fields: settings } : {}),
      layout,
      showRowGrandTotals: isOn(attributes.rowGrandTotals, true),
      showColumnGrandTotals: isOn(attributes.colGrandTotals, true),
      ...(Object.keys(captions).length ? { captions } : {}),
      ...(isOn(attributes.showHeaders, true) ? {} : { hidesHeaders: true }),
      ...(style ? { style } : {}),
      outputRange: areaName(output),
      ...(this.unsupported ? { unsupported: this.unsupported } : {}),
    }
  }

  private axisFields(name: string): number[] {
    const fields = childrenOf(childOf(this.root, name), 'field').map(({ attributes }) => Number(attributes.x))
    // The marker for the values is expected last among the columns, which is the only place the
    // layout can give them. Anywhere else it makes the table unsupported, and it is removed in
    // either case.
    const at = fields.indexOf(VALUES)
    const isUsual = at < 0 || (name === 'colFields' && at === fields.length - 1)
    if (!isUsual) this.unsupported ??= 'Its values stand among the rows.'
    return fields.filter((field) => field !== VALUES)
  }

  private pageField({ attributes }: XmlNode): NonNullable<PivotTableRecord['pageFields']>[number] {
    const index = Number(attributes.fld)
    // The number counts the items of the field in shown order, not those of the cache. Without it
    // the list stays empty, which means no choice.
    const chosen = numberOf(attributes.item)
    const items = chosen === undefined ? [] : [this.itemsOf(index)[chosen]?.value ?? null]
    const allowsSeveral = isOn(this.fields[index]?.attributes.multipleItemSelectionAllowed)
    return { sourceColumn: this.names[index] ?? index, items, ...(allowsSeveral ? { allowsSeveral } : {}) }
  }

  /** The items of a field in the order in which they are shown. */
  private itemsOf(index: number) {
    const field = this.reading.cache.fields[index]
    // Entries without `x`, such as those for subtotals, stand for no cached item and are left out.
    return childrenOf(childOf(this.fields[index], 'items'), 'item')
      .filter(({ attributes }) => attributes.x !== undefined)
      .map(({ attributes }) => ({
        value: cacheItem(field, Number(attributes.x)),
        place: Number(attributes.x),
        isHidden: isOn(attributes.h),
        isCollapsed: !isOn(attributes.sd, true),
        isMissing: isOn(attributes.m),
        caption: attributes.n,
      }))
  }

  private valueField(node: XmlNode): PivotValueField {
    const { attributes } = node
    const { fld, name, subtotal = 'sum', showDataAs = 'normal', baseField, numFmtId } = attributes
    const index = Number(fld)
    // The extension element knows calculations that the plain attribute can't name, ranks among
    // them, so it goes first where present.
    const later = [...descendantsOf(node, 'x14:dataField')][0]?.attributes.pivotShowAs
    const showValuesAs = SHARES[later ?? showDataAs]
    if (!showValuesAs) this.unsupported ??= 'Its values are compared with others.'
    // Not a number when the attribute is absent; the lookup in `names` then finds nothing and no
    // base field is stored.
    const base = Number(baseField)
    const needsBase = showValuesAs === 'runningTotal' || showValuesAs?.startsWith('rank')
    const numberFormat = numFmtId === undefined ? undefined : this.reading.formatOf(Number(numFmtId))
    const aggregation = AGGREGATIONS[subtotal] ?? 'sum'
    // A name that equals the generated one is left out, so that it is generated anew along with
    // the function and the header.
    const isUsualName = name === `${AGGREGATION_NAMES[aggregation]} of ${this.reading.cache.fields[index]?.name}`
    return {
      sourceColumn: this.names[index] ?? index,
      aggregation,
      ...(showValuesAs && showValuesAs !== 'normal' ? { showValuesAs } : {}),
      ...(needsBase && this.names[base] !== undefined ? { baseField: this.names[base] } : {}),
      ...(name === undefined || isUsualName ? {} : { name }),
      ...(numberFormat ? { numberFormat } : {}),
    }
  }

  private fieldSettings(
    node: XmlNode,
    index: number,
    layout: PivotTableRecord['layout'],
  ): PivotFieldSettings | undefined {
    const { attributes } = node
    // Hidden and collapsed states, captions and order all come from this one list, while most
    // other settings come from the attributes of the field.
    const items = this.itemsOf(index)
    const isOnAxis = attributes.axis !== undefined
    const hidden = items.some(({ isHidden }) => isHidden)
    const captions = items.flatMap(({ value, caption }) => (caption === undefined ? [] : [{ item: value, caption }]))
    const collapsed = items.filter(({ isCollapsed }) => isCollapsed).map(({ value }) => value)
    const functions = Object.entries(SUBTOTALS).flatMap(([name, value]) => (isOn(attributes[name]) ? [value] : []))
    const group = this.group(index)
    const form = formOf(attributes, false)
    // Groups are numbered in the order of time or size.
    const present = items.filter(({ isMissing }) => !isMissing)
    // Cached groups compare by their number, so places 0, 1, 4 are in the usual order and 0, 4, 1
    // are not. Other items compare by value.
    const isUsualOrder = group
      ? present.every(({ place }, at) => at === 0 || place > present[at - 1]!.place)
      : isAscending(
          present.map(({ value }) => value),
          this.reading.compareItems,
        )
    // Any other sort type, or none, means that the items stand as the file lists them. That list
    // is stored only if it differs from the usual order; otherwise the field simply sorts
    // ascending.
    const sort =
      attributes.sortType === 'ascending' || attributes.sortType === 'descending' ? attributes.sortType : 'manual'
    const reference = [...descendantsOf(childOf(node, 'autoSortScope'), 'reference')][0]
    // Position of the value field whose totals decide the order, kept only for fields that sort by
    // themselves.
    const sortBy = numberOf(childOf(reference, 'x')?.attributes.v)
    const repeats = [...descendantsOf(node, 'x14:pivotField')].some((one) => isOn(one.attributes.fillDownLabels))
    const numberFormat = this.reading.formatOf(Number(attributes.numFmtId ?? 0))
    // Filters are stored as the items that remain, not as those hidden. Absent subtotals mean the
    // default total, while an empty list means that it is switched off.
    const settings: Omit<PivotFieldSettings, 'sourceColumn'> = {
      ...(attributes.name ? { caption: attributes.name } : {}),
      ...(isOnAxis && sort === 'manual' && !isUsualOrder ? { sort, items: present.map(({ value }) => value) } : {}),
      ...(sort === 'descending' ? { sort } : {}),
      ...(sort !== 'manual' && sortBy !== undefined ? { sortBy } : {}),
      ...(hidden ? { shownItems: items.filter(({ isHidden }) => !isHidden).map(({ value }) => value) } : {}),
      ...(collapsed.length ? { collapsedItems: collapsed } : {}),
      ...(captions.length ? { captions } : {}),
      ...(functions.length
        ? { subtotals: functions }
        : isOn(attributes.defaultSubtotal, true)
          ? {}
          : { subtotals: [] }),
      ...(isOn(attributes.subtotalTop, true) ? {} : { subtotalsBelow: true }),
      ...(isOnAxis && form !== layout ? { layout: form } : {}),
      ...(repeats ? { repeatsLabels: true } : {}),
      ...(isOn(attributes.insertBlankRow) ? { hasBlankLines: true } : {}),
      ...(isOnAxis && numberFormat && numberFormat !== 'General' ? { numberFormat } : {}),
      ...(group ? { group } : {}),
    }
    // A field off the axes matters only if it hides records or defines a group; its other settings
    // would have no effect.
    const isNeeded = isOnAxis || hidden || group
    return isNeeded && Object.keys(settings).length
      ? { sourceColumn: this.names[index] ?? index, ...settings }
      : undefined
  }

  private group(index: number): PivotGroup | undefined {
    const { cache, system } = this.reading
    const node = cache.fields[index]?.group
    const ranges = childOf(node, 'rangePr')
    const base = numberOf(node?.attributes.base)
    // A group whose base is its own field needs no origin. Only a field that groups another column
    // names that column here.
    const named = base === undefined || base === index ? undefined : this.names[base]
    const origin = named === undefined ? {} : { base: named }
    if (ranges) {
      const { groupBy = 'range', startNum, endNum, startDate, endDate, groupInterval } = ranges.attributes
      // A limit comes as a number or as a date, which becomes a serial number in the date system
      // of the workbook. The number wins if both are there.
      const limit = (value: string | undefined, date: string | undefined) =>
        value === undefined ? (date === undefined ? undefined : dateSerialFromIso(date, system)) : Number(value)
      const [start, end] = [limit(startNum, startDate), limit(endNum, endDate)]
      // Limits are kept only if the file switches the automatic ones off; by default they follow
      // the data.
      return {
        by: groupBy as PivotGroup['by'],
        ...origin,
        ...(start === undefined || isOn(ranges.attributes.autoStart, true) ? {} : { start }),
        ...(end === undefined || isOn(ranges.attributes.autoEnd, true) ? {} : { end }),
        ...(groupInterval === undefined ? {} : { interval: Number(groupInterval) }),
      }
    }
    const discrete = childOf(node, 'discretePr')
    // Hand-made groups list items of the base field, so they can't be read without knowing which
    // field that is.
    if (!discrete || base === undefined) return undefined
    const groups = new Map<number, CellValue[]>()
    // The position of an entry is the base item and its value is the group: entries 0, 1, 0 put
    // items 0 and 2 into group 0 and item 1 into group 1.
    childrenOf(discrete, 'x').forEach(({ attributes }, item) => {
      const to = Number(attributes.v)
      const list = groups.get(to) ?? []
      groups.set(to, [...list, cacheItem(cache.fields[base], item)])
    })
    return {
      by: 'items',
      ...origin,
      groups: [...groups].map(([to, items]) => ({ name: cacheItem(cache.fields[index], to), items })),
    }
  }

  /** Only the first or last items by their totals can be kept anew. */
  private readFilters(settings: PivotFieldSettings[]): void {
    for (const node of childrenOf(childOf(this.root, 'filters'), 'filter')) {
      const top = [...descendantsOf(node, 'top10')][0]?.attributes
      const index = Number(node.attributes.fld)
      // Only filters by a count of items pass; any other kind marks the table as unsupported and
      // is skipped.
      if (node.attributes.type !== 'count' || !top) {
        this.unsupported ??= 'It has filters that can’t be applied here.'
        continue
      }
      const sourceColumn = this.names[index] ?? index
      // The limit joins the settings that the field already has. A field without any gets a new
      // entry at the end.
      const at = settings.findIndex((one) => one.sourceColumn === sourceColumn)
      const next: PivotFieldSettings = {
        ...(at < 0 ? { sourceColumn } : settings[at]!),
        top: {
          count: Number(top.val),
          direction: isOn(top.top, true) ? 'top' : 'bottom',
          valueField: numberOf(node.attributes.iMeasureFld) ?? 0,
        },
      }
      settings.splice(at < 0 ? settings.length : at, at < 0 ? 0 : 1, next)
    }
  }
}

function formOf(attributes: XmlNode['attributes'], isTable: boolean): PivotTableRecord['layout'] {
  // Without outline the form is tabular whatever `compact` says. The default of `outline` differs:
  // off for the table, on for a field.
  if (!isOn(attributes.outline, !isTable)) return 'tabular'
  return isOn(attributes.compact, true) ? 'compact' : 'outline'
}

/** Whether items stand in the order that they take without any wish. */
function isAscending(items: readonly CellValue[], compareItems: ItemOrder): boolean {
  // Month or weekday names are held against calendar order instead of the alphabet. Past the end
  // of that order only blanks are accepted.
  const order = calendarOrder(items, compareItems.locale)
  if (order) return items.every((item, index) => item === (order[index] ?? null))
  // Mirrors how the cube sorts without settings: blanks may only stand at the end, so a value
  // after a blank breaks the order. Items with equal keys may follow each other.
  return items.every((item, index) => {
    const before = items[index - 1]
    if (index === 0 || item === null) return true
    if (before === null || before === undefined) return false
    return itemKey(before) === itemKey(item) || compareItems(before, item) <= 0
  })
}
