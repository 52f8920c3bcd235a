/*
 * Builds the XML of a pivot table's part from the laid-out cube, the table's record and the cache
 * writer, which gives each field its position. writePivotTable edits the markup that the file has,
 * or starts from an empty element, so the same steps serve both. The fields have to come first:
 * they settle the order of items in a map by position, and the row and column lines, page fields
 * and kept formats point at items by their place in it. fieldXml, linesXml and filtersXml return
 * text that goes into the element under a fixed order of children.
 */
import { attributeText, editableFragment, type EditableElement, officeNamespace } from '@/ooxml'
import type {
  CellValue,
  PivotAggregation,
  PivotColumn,
  PivotFieldSettings,
  PivotTableRecord,
} from '@/spreadsheet/session/model'

import { sourceElement } from '../package/write/source-element'
import { childOf, childrenOf, descendantsOf, isOn, MAIN_NAMESPACE, parseXmlTree } from '../package/xml-tree'
import type { BuiltPivot } from './built-pivot'
import { fieldPlace, keptFormats, type PivotPlaces } from './kept-formats'
import type { PivotCache } from './pivot-cache-reader'
import type { PivotCacheWriter } from './pivot-cache-writer'
import { calendarOrder } from './calendar-order'
import { type ItemOrder, keyOf } from './pivot-cube'
import type { PivotLine } from './pivot-layout'
import { SHARES, SUBTOTALS } from './pivot-reader'
import { itemKey } from './pivot-source'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const X14 = officeNamespace('x14')

/**
 * Goes into dataField. Sum has no entry, so its attribute is left out, and sum is what the format
 * then assumes. The names differ from those of ITEM_TYPES: countNumbers is countNums here and
 * count there.
 */
const FUNCTION_NAMES: Readonly<Partial<Record<PivotAggregation, string>>> = {
  count: 'count',
  countNumbers: 'countNums',
  average: 'average',
  max: 'max',
  min: 'min',
  product: 'product',
  standardDeviation: 'stdDev',
  standardDeviationPopulation: 'stdDevp',
  variance: 'var',
  variancePopulation: 'varp',
}

/** How lines and items of subtotals name their functions. */
const ITEM_TYPES: Readonly<Record<PivotAggregation, string>> = {
  sum: 'sum',
  count: 'countA',
  countNumbers: 'count',
  average: 'avg',
  max: 'max',
  min: 'min',
  product: 'product',
  standardDeviation: 'stdDev',
  standardDeviationPopulation: 'stdDevP',
  variance: 'var',
  variancePopulation: 'varP',
}

/** Attributes that a new table starts with. */
const USUAL =
  'applyNumberFormats="0" applyBorderFormats="0" applyFontFormats="0" applyPatternFormats="0" applyAlignmentFormats="0" ' +
  'applyWidthHeightFormats="1" dataCaption="Values" updatedVersion="6" minRefreshableVersion="3" useAutoFormatting="1" ' +
  'itemPrintTitles="1" createdVersion="6" indent="0" multipleFieldFilters="0"'

/**
 * The format wants the children in this sequence; the list goes along with setMarkup so that a new
 * child lands between the right neighbours.
 */
const ORDER = [
  'location',
  'pivotFields',
  'rowFields',
  'rowItems',
  'colFields',
  'colItems',
  'pageFields',
  'dataFields',
  'formats',
  'conditionalFormats',
  'chartFormats',
  'pivotHierarchies',
  'pivotTableStyleInfo',
  'filters',
  'rowHierarchiesUsage',
  'colHierarchiesUsage',
  'extLst',
]

const FIELD_ORDER = ['items', 'autoSortScope', 'extLst']
/**
 * Marks the extension that holds fillDownLabels. It stays in capitals because setRepeats compares
 * it with uris in capitals.
 */
const REPEATS = '{2946ED86-A175-432A-8AC1-64E0C546D7DE}'

/** Writes the part of a pivot table. `before` is what the file has of it, and `oldCache` what that was built from. */
export function writePivotTable(
  { cube, layout }: BuiltPivot,
  table: PivotTableRecord,
  cache: PivotCacheWriter,
  cacheId: number,
  before: string | undefined,
  oldCache: PivotCache | undefined,
): string {
  // A part whose elements have a prefix is written anew.
  const isPlain = before !== undefined && before.startsWith('<pivotTableDefinition', parseXmlTree(before).start)
  const text = isPlain
    ? before
    : `${HEAD}<pivotTableDefinition xmlns="${MAIN_NAMESPACE}" ${USUAL}></pivotTableDefinition>`
  const root = parseXmlTree(text)
  const element = sourceElement(text, root, 'pivotTableDefinition')
  // Filled while the fields are written and read by the steps after that: the items of a field in
  // their written order, by position.
  const items = new Map<number, readonly CellValue[]>()
  const pages = new Map((table.pageFields ?? []).map((page) => [cache.position(page.sourceColumn), page]))
  const isCompact = table.layout === 'compact'

  // An attribute gets undefined where the format's default says the same: grand totals, headers
  // and compact are on by default, outline is off.
  element
    .set('name', table.name)
    .set('cacheId', cacheId)
    .set('rowGrandTotals', table.showRowGrandTotals ? undefined : false)
    .set('colGrandTotals', table.showColumnGrandTotals ? undefined : false)
    .set('showHeaders', table.hidesHeaders ? false : undefined)
    .set('rowHeaderCaption', table.captions?.rows)
    .set('colHeaderCaption', table.captions?.columns)
    .set('grandTotalCaption', table.captions?.total)
    .set('outline', table.layout === 'tabular' ? undefined : true)
    .set('outlineData', table.layout === 'tabular' ? undefined : true)
    .set('compact', isCompact ? undefined : false)
    .set('compactData', isCompact ? undefined : false)

  const firstHeader = layout.hasCaptionRow || cube.values.length === 1 ? 1 : 0
  const filters = pages.size ? ` rowPageCount="${pages.size}" colPageCount="1"` : ''
  element.setMarkup(
    'location',
    `<location ref="${table.outputRange}" firstHeaderRow="${firstHeader}" firstDataRow="${layout.headerRows}" ` +
      `firstDataCol="${layout.labelColumns}"${filters}/>`,
    ORDER,
  )

  const axisOf = (position: number) => {
    const isAt = ({ sourceColumn }: { readonly sourceColumn: PivotColumn }) => cache.position(sourceColumn) === position
    if (table.rowFields.some(isAt)) return 'axisRow'
    if (table.columnFields.some(isAt)) return 'axisCol'
    return pages.has(position) ? 'axisPage' : undefined
  }
  const names = cache.fields.map(({ name }) => name)
  // Old markup is looked up by the place that its field has now, because columns may have moved
  // since the part was written. Without the old cache the old places can't be matched, so the
  // fields start anew.
  const oldFields = new Map(
    (isPlain && oldCache ? childrenOf(childOf(root, 'pivotFields'), 'pivotField') : []).map((node, old) => [
      fieldPlace(oldCache!.fields, old, names),
      node,
    ]),
  )
  const known = (table.fields ?? []).filter(({ sourceColumn }) => cache.has(sourceColumn))
  const fields = cache.fields.map((field, position) => {
    const settings: Partial<PivotFieldSettings> =
      known.find(({ sourceColumn }) => cache.position(sourceColumn) === position) ?? {}
    const axis = axisOf(position)
    const isValue = table.valueFields.some(({ sourceColumn }) => cache.position(sourceColumn) === position)
    // Only fields on an axis or with shown items list any; the others keep an empty list and get
    // no items element.
    const listed = axis || settings.shownItems ? orderedItems(field.values, settings, cube.compareItems) : []
    items.set(position, listed)
    const page = pages.get(position)
    // Several chosen page items are written by hiding the rest. A single one isn't: pageField
    // names it by its place further down.
    const shown = settings.shownItems ?? (page && page.items.length > 1 ? page.items : undefined)
    const format = cache.formatNumber(settings.numberFormat)
    const element = sourceElement(text, oldFields.get(position), 'pivotField')
    return fieldXml({ element, axis, isValue, settings, table, cacheItems: field.items, listed, shown, page, format })
  })
  element.setMarkup('pivotFields', `<pivotFields count="${fields.length}">${fields.join('')}</pivotFields>`, ORDER)

  const several = cube.values.length > 1
  // With several values, the values themselves take part in the columns, as field -2 behind the
  // column fields. linesXml adds their number at the same end of the path.
  const axis = (name: string, columns: readonly { readonly sourceColumn: PivotColumn }[], hasValues: boolean) => {
    const numbers = [...columns.map(({ sourceColumn }) => cache.position(sourceColumn)), ...(hasValues ? [-2] : [])]
    const list = numbers.map((number) => `<field x="${number}"/>`).join('')
    element.setMarkup(name, list && `<${name} count="${numbers.length}">${list}</${name}>`, ORDER)
  }
  axis('rowFields', table.rowFields, false)
  axis('colFields', table.columnFields, several)
  const lines = (
    name: string,
    list: readonly PivotLine[],
    columns: PivotTableRecord['rowFields'],
    hasValues: boolean,
  ) => {
    const positions = columns.map(({ sourceColumn }) => cache.position(sourceColumn))
    const places = positions.map(
      (position) => new Map(items.get(position)!.map((item, index) => [itemKey(item), index])),
    )
    const xml = list.length ? linesXml(list, places, hasValues) : ['<i/>']
    element.setMarkup(name, `<${name} count="${xml.length}">${xml.join('')}</${name}>`, ORDER)
  }
  lines('rowItems', table.rowFields.length ? layout.lines : [], table.rowFields, false)
  lines('colItems', table.columnFields.length || several ? layout.columns : [], table.columnFields, several)

  const pageFields = [...pages].map(([position, { items: chosen }]) => {
    // Exactly one chosen item is named by its place in the written order, so West in third place
    // gives item="2". None, several or an unknown one leave the attribute out.
    const at = chosen.length === 1 ? items.get(position)!.findIndex((one) => itemKey(one) === itemKey(chosen[0]!)) : -1
    return `<pageField fld="${position}"${at < 0 ? '' : ` item="${at}"`} hier="-1"/>`
  })
  element.setMarkup(
    'pageFields',
    pageFields.length ? `<pageFields count="${pageFields.length}">${pageFields.join('')}</pageFields>` : '',
    ORDER,
  )
  const dataFields = cube.values.map((value) => {
    const { name, aggregation, settings } = value
    const { showValuesAs = 'normal', baseField, numberFormat } = settings
    // SHARES leads from the file's name to the record's, so it is searched backwards. Each
    // showValuesAs needs an entry there, or this throws.
    const share = Object.entries(SHARES).find(([, own]) => own === showValuesAs)![0]
    const isRank = showValuesAs.startsWith('rank')
    const subtotal = FUNCTION_NAMES[aggregation]
    // Without a base field the innermost row field serves, or column 0 when there are no row
    // fields. A negative position is written as 0.
    const base =
      baseField === undefined ? cache.position(table.rowFields.at(-1)?.sourceColumn ?? 0) : cache.position(baseField)
    const number = cache.formatNumber(numberFormat)
    const rank = isRank
      ? `<extLst><ext uri="{E15A36E0-9728-4e99-A89B-3F7291B0FE68}" xmlns:x14="${X14}"><x14:dataField pivotShowAs="${share}"/></ext></extLst>`
      : ''
    return (
      `<dataField name="${attributeText(name)}" fld="${cache.position(value.column)}"` +
      (subtotal ? ` subtotal="${subtotal}"` : '') +
      (share === 'normal' || isRank ? '' : ` showDataAs="${share}"`) +
      ` baseField="${Math.max(base, 0)}" baseItem="0"${number === undefined ? '' : ` numFmtId="${number}"`}` +
      (rank ? `>${rank}</dataField>` : '/>')
    )
  })
  element.setMarkup(
    'dataFields',
    dataFields.length ? `<dataFields count="${dataFields.length}">${dataFields.join('')}</dataFields>` : '',
    ORDER,
  )
  const positions = (columns: readonly { readonly sourceColumn: PivotColumn }[]) =>
    columns.map(({ sourceColumn }) => cache.position(sourceColumn))
  // What keptFormats needs to point old formats at new places. The map of items has to be full by
  // now, and -2 stands last among the columns just as in colFields.
  const places: PivotPlaces = {
    fieldNames: names,
    items: new Map(Array.from(items, ([field, list]) => [field, list.map(itemKey)])),
    valueNames: cube.values.map(({ name }) => name),
    valueFields: cube.values.map(({ column }) => cache.position(column)),
    axes: [
      positions(table.rowFields),
      [...positions(table.columnFields), ...(several ? [-2] : [])],
      positions(table.pageFields ?? []),
    ],
  }
  // Formats point at fields and items by number, so they can't be carried over without the cache
  // they were made for.
  for (const name of ['formats', 'conditionalFormats', 'chartFormats']) {
    element.setMarkup(name, oldCache && isPlain ? keptFormats(name, text, root, oldCache, places) : '', ORDER)
  }
  const look = element.child('pivotTableStyleInfo')
  if (look) look.set('name', table.style)
  else if (table.style) {
    element.setMarkup(
      'pivotTableStyleInfo',
      `<pivotTableStyleInfo name="${attributeText(table.style)}" showRowHeaders="1" showColHeaders="1" ` +
        'showRowStripes="0" showColStripes="0" showLastColumn="1"/>',
      ORDER,
    )
  }
  element.setMarkup('filters', filtersXml(known, cache), ORDER)
  return text.slice(0, root.start) + String(element) + text.slice(root.end)
}

function orderedItems(
  values: readonly CellValue[],
  { sort, items = [], group }: Partial<PivotFieldSettings>,
  compareItems: ItemOrder,
): readonly CellValue[] {
  // Groups stand in the order of time or size already.
  if (group && !sort) return values
  // Ranks come from the manual list or else the calendar; items without a rank share the last one
  // and fall to compareItems. Descending turns this round too: ranks 0 and 1 and an unranked item
  // come out as unranked, 1, 0.
  const order = sort === 'manual' ? items : (calendarOrder(values, compareItems.locale) ?? [])
  const ranks = new Map(order.map((item, index) => [itemKey(item), index]))
  const direction = sort === 'descending' ? -1 : 1
  return [...values].sort((one, other) => {
    // Nulls are settled before the direction counts, so they stand last both ways: 7, 3, null when
    // descending.
    if (one === null || other === null) return Number(one === null) - Number(other === null)
    const rank = (item: CellValue) => ranks.get(itemKey(item)) ?? ranks.size
    return direction * (rank(one) - rank(other)) || direction * compareItems(one, other)
  })
}

interface FieldWriting {
  /** What the file has of the field. */
  readonly element: EditableElement
  readonly axis: string | undefined
  readonly isValue: boolean
  readonly settings: Partial<PivotFieldSettings>
  readonly table: PivotTableRecord
  /**
   * Numbers of the items in the cache by itemKey. Every listed item needs one, since fieldXml
   * takes it for granted.
   */
  readonly cacheItems: ReadonlyMap<string, number> | undefined
  readonly listed: readonly CellValue[]
  readonly shown: readonly CellValue[] | undefined
  readonly page: NonNullable<PivotTableRecord['pageFields']>[number] | undefined
  readonly format: number | undefined
}

function fieldXml(field: FieldWriting): string {
  const { element, axis, isValue, settings, table, cacheItems, listed, shown, page, format } = field
  element.set('axis', axis).set('dataField', isValue ? true : undefined)
  // The file alone knows how a field looks that stands nowhere.
  if (!axis && Object.keys(settings).length === 0 && element.attributes.showAll !== undefined) {
    // A field without showAll goes on below, where that is set. Item numbers belong to the old
    // cache, so items and sort scope are taken out here.
    return String(element.setMarkup('items', '').setMarkup('autoSortScope', ''))
  }
  const form = settings.layout ?? table.layout
  const { subtotals, sort, sortBy, caption } = settings
  const isShown = shown && new Set(shown.map(itemKey))
  const isCollapsed = new Set((settings.collapsedItems ?? []).map(itemKey))
  // No list of subtotals means the default one, an empty list means none, and each function in a
  // list adds an item of its own.
  const totals = subtotals ? subtotals.map((one) => `<item t="${ITEM_TYPES[one]}"/>`) : ['<item t="default"/>']
  // An item has two numbers: x is the one in the cache, while lines and page fields use its place
  // in this list. North with cache number 5, listed first, has x="5" here and is 0 in the lines.
  const list = listed.map((item) => {
    const key = itemKey(item)
    const name = settings.captions?.find((one) => itemKey(one.item) === key)?.caption
    return (
      `<item${name === undefined ? '' : ` n="${attributeText(name)}"`}` +
      `${isShown && !isShown.has(key) ? ' h="1"' : ''}${isCollapsed.has(key) ? ' sd="0"' : ''} x="${cacheItems!.get(key)}"/>`
    )
  })
  const all = list.length ? [...list, ...totals] : []
  for (const [name, own] of Object.entries(SUBTOTALS)) element.set(name, subtotals?.includes(own) ? true : undefined)
  const isSorted = sort === 'descending' || (sortBy !== undefined && sort !== 'manual')
  // With no descending sort and no sortBy, an ascending mark that the file has stays, unless the
  // order is manual.
  const isAscending = sort !== 'manual' && element.attributes.sortType === 'ascending'
  // The field 4294967294 is -2 as an unsigned 32-bit number, so it means the values as in
  // colFields; v is the place of the value to sort by.
  const scope =
    sortBy === undefined
      ? ''
      : '<autoSortScope><pivotArea dataOnly="0" outline="0" fieldPosition="0"><references count="1">' +
        `<reference field="4294967294" count="1" selected="0"><x v="${sortBy}"/></reference></references></pivotArea></autoSortScope>`
  const isSeveral = page && (page.allowsSeveral || page.items.length > 1)
  element
    .set('name', caption || undefined)
    .set('numFmtId', format)
    .set('compact', form === 'compact' ? undefined : false)
    .set('outline', form === 'tabular' ? false : undefined)
    .set('multipleItemSelectionAllowed', isSeveral ? true : undefined)
    .set('showAll', false)
    .set('subtotalTop', settings.subtotalsBelow ? false : undefined)
    .set('insertBlankRow', settings.hasBlankLines ? true : undefined)
    .set('sortType', isSorted ? (sort ?? 'ascending') : isAscending ? 'ascending' : undefined)
    .set('defaultSubtotal', subtotals ? false : undefined)
    .setMarkup('items', all.length ? `<items count="${all.length}">${all.join('')}</items>` : '', FIELD_ORDER)
    .setMarkup('autoSortScope', scope, FIELD_ORDER)
  setRepeats(element, settings.repeatsLabels === true)
  return String(element)
}

/** Whether a field repeats its labels. What else programs know of it stays. */
function setRepeats(element: EditableElement, isWished: boolean): void {
  const list = element.child('extLst')
  const isRepeating = [...descendantsOf(list, 'x14:pivotField')].some(({ attributes }) =>
    isOn(attributes.fillDownLabels),
  )
  if (isRepeating === isWished) return
  // Only the extension with this uri goes; the others are put back in their order, with a new one
  // behind them if labels are to repeat. An extLst left with nothing is taken away whole.
  const others = (list?.children ?? []).filter(({ attributes }) => attributes.uri?.toUpperCase() !== REPEATS)
  const repeats = `<ext uri="${REPEATS}" xmlns:x14="${X14}"><x14:pivotField fillDownLabels="1"/></ext>`
  const next = isWished ? [...others, editableFragment(repeats)] : others
  if (next.length) element.ensure('extLst').setChildren(next)
  else element.setMarkup('extLst', '')
}

/** Rows or columns: each names the items that differ from the one before. */
function linesXml(
  lines: readonly PivotLine[],
  places: readonly ReadonlyMap<string, number>[],
  hasValues: boolean,
): string[] {
  // Numbers of the item line before, carried from one line to the next, so the lines have to be
  // walked in order.
  let last: readonly number[] = []
  const x = (number: number) => (number ? `<x v="${number}"/>` : '<x/>')
  return lines.map(({ kind, node, value, aggregation }) => {
    const path = keyOf(node).map((item, depth) => places[depth]?.get(itemKey(item)) ?? 0)
    const at = hasValues && value ? ` i="${value}"` : ''
    if (kind === 'item') {
      const own = hasValues ? [...path, value] : path
      let repeated = 0
      while (repeated < own.length - 1 && own[repeated] === last[repeated]) repeated++
      last = own
      return `<i${repeated ? ` r="${repeated}"` : ''}${at}>${own.slice(repeated).map(x).join('')}</i>`
    }
    // After a total or blank line the next item line shares nothing and names its full path.
    last = []
    if (kind === 'grand') return `<i t="grand"${at}><x/></i>`
    const type = kind === 'blank' ? 'blank' : aggregation ? ITEM_TYPES[aggregation] : 'default'
    // A total names just its innermost item: the path 1, 4 gives r="1" and an x with 4.
    return `<i t="${type}"${path.length > 1 ? ` r="${path.length - 1}"` : ''}${at}>${x(path.at(-1) ?? 0)}</i>`
  })
}

function filtersXml(fields: readonly PivotFieldSettings[], cache: PivotCacheWriter): string {
  // Ids follow the place among the fields, so they stay distinct but may have gaps: if only the
  // first and third field have a top, they get 1 and 3.
  const list = fields.flatMap(({ sourceColumn, top }, index) => {
    if (!top) return []
    const side = top.direction === 'bottom' ? ' top="0"' : ''
    return [
      `<filter fld="${cache.position(sourceColumn)}" type="count" evalOrder="-1" id="${index + 1}" iMeasureFld="${top.valueField}">` +
        `<autoFilter ref="A1"><filterColumn colId="0"><top10${side} val="${top.count}" filterVal="${top.count}"/></filterColumn></autoFilter></filter>`,
    ]
  })
  return list.length ? `<filters count="${list.length}">${list.join('')}</filters>` : ''
}
