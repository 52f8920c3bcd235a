/*
 * Turns the pivot tables and slicers of an xlsx package into records in the sheet settings, and
 * gives maps from each record's id to the package parts it came from. readPivots has to run first:
 * readSlicers looks up its tables in the settings that readPivots filled, and takes their caches
 * from the map it returned. Parsing runs inside attempt, and whatever comes back undefined is
 * skipped, so one bad part doesn't cost the other tables or slicers.
 */
import { decodeXmlBytes, type OpenXmlPackage } from '@/ooxml'
import type { ObjectAnchor, PivotTableRecord, SlicerRecord } from '@/spreadsheet/session/model'
import { readAnchor } from '../objects/drawing-reader'
import type { SheetGeometry } from '../objects/sheet-geometry'
import { attempt } from '../package/damaged-part'
import { areaName } from '../package/references'
import { childOf, childrenOf, contentOf, descendantsOf, isOn, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { once, type Workbook } from '../store'
import { builtInFormat } from '../styles/number-format-codes'
import { cacheItem, type PivotCache, readPivotCache, readPivotRecords } from './pivot-cache-reader'
import { itemOrder } from './pivot-cube'
import { readPivotSource, sourceArea } from './pivot-source'
import { readPivotTable } from './pivot-reader'

/** Where a pivot table stands in its package. */
export interface PivotParts {
  readonly part: string
  readonly cachePart: string
  readonly cache: PivotCache
}

interface ReadingSheet {
  readonly key: number
  readonly path: string
}

/** Reads the pivot tables of all sheets into their settings. Gives their parts by id. */
export function readPivots(
  file: OpenXmlPackage,
  workbook: Workbook,
  sheets: readonly ReadingSheet[],
  numberFormats: ReadonlyMap<number, string>,
): Map<string, PivotParts> {
  const parts = new Map<string, PivotParts>()
  const { dateSystem: system, locale } = workbook.content.locale
  const compareItems = itemOrder(locale)
  // Formats from the file win over the built-in ones with the same number.
  const formatOf = (number: number) => numberFormats.get(number) ?? builtInFormat(number)
  // Asserts that the part is there, so callers check file.get first.
  const load = (part: string) => decodeXmlBytes(file.get(part)!.bytes())
  // Keyed by part, so tables over one cache get the same PivotCache object. A cache that failed to
  // read is stored as undefined, and asking with has rather than get keeps it from being parsed
  // again for the next table.
  const caches = new Map<string, PivotCache | undefined>()
  for (const { key, path } of sheets) {
    const tables: PivotTableRecord[] = []
    for (const { kind, partPath: part } of file.loadRelationships(path)) {
      if (kind !== 'pivotTable' || !part || !file.get(part)) continue
      const cachePart = file.relatedPart(part, 'pivotCacheDefinition')
      if (!cachePart || !file.get(cachePart)) continue
      if (!caches.has(cachePart)) {
        caches.set(
          cachePart,
          attempt(() => readPivotCache(load(cachePart), system)),
        )
      }
      const cache = caches.get(cachePart)
      if (!cache) continue
      // Worked out for each table, while the parsed cache itself is shared.
      const source = sourceOf(workbook, cache)
      const records = file.relatedPart(cachePart, 'pivotCacheRecords')
      const hasRecords = records !== undefined && file.get(records) !== undefined
      // The id follows the part's number: pivotTable3.xml gives pivot-3. A part name without
      // digits before .xml falls back to the sheet and the count so far, so the second table of
      // sheet 4 gets pivot-4-2.
      const id = `pivot-${/(\d+)\.xml$/.exec(part)?.[1] ?? `${key}-${tables.length + 1}`}`
      // The inner attempt around the live source is separate, so a table whose source can't be
      // read from the sheets is still read, with live undefined.
      const table = attempt(() =>
        readPivotTable(load(part), {
          id,
          sheetId: `sheet-${key}`,
          cache,
          live: attempt(() => readPivotSource(workbook, source)),
          hasRecords,
          source,
          system,
          compareItems,
          formatOf,
        }),
      )
      if (!table) continue
      tables.push(table)
      parts.set(id, { part, cachePart, cache })
      if (hasRecords) {
        // The records aren't parsed here but when the stored function is called, which writePivots
        // does only for tables whose source has another column count.
        const read = once(() => attempt(() => readPivotRecords(load(records), cache, formatOf, system)))
        workbook.filedPivotSources.set(id, read)
      }
    }
    // Sheets without pivot tables aren't opened for editing.
    if (!tables.length) continue
    const sheet = workbook.edit(key)
    sheet.settings = { ...sheet.settings, pivotTables: tables }
  }
  return parts
}

function sourceOf(workbook: Workbook, { range, sheet, name }: PivotCache): PivotTableRecord['source'] {
  // Sheet names are compared without regard to case. If no sheet matches, the source keeps its
  // range but has no sheetId.
  const found = sheet && workbook.content.sheets.find((one) => one.name.toLowerCase() === sheet.toLowerCase())
  const own = {
    ...(found ? { sheetId: `sheet-${found.key}` } : {}),
    ...(range ? { range } : {}),
    ...(name ? { name } : {}),
  }
  // A named source takes its sheet and range from where the name leads in this workbook, over
  // those in the cache. When the name leads nowhere, the cache's own values stay.
  const area = name ? sourceArea(workbook.content, own) : undefined
  return area ? { ...own, sheetId: `sheet-${area.sheet}`, range: areaName(area) } : own
}

/** Where a slicer stands in its package. */
export interface SlicerParts {
  readonly part: string
  readonly cachePart: string
}

/** Reads the slicers of pivot tables. Those of other tables stay in the file alone. */
export function readSlicers(
  file: OpenXmlPackage,
  mainPath: string,
  workbook: Workbook,
  sheets: readonly ReadingSheet[],
  pivots: ReadonlyMap<string, PivotParts>,
  geometryOf: (key: number) => SheetGeometry,
): Map<string, SlicerParts> {
  const parts = new Map<string, SlicerParts>()
  const load = (part: string) => parseXmlTree(decodeXmlBytes(file.get(part)!.bytes()))
  const caches = new Map<string, { readonly part: string; readonly root: XmlNode }>()
  // Caches are related to the main part, not to sheets, and are kept by their name attribute
  // because that is how slicer elements refer to them.
  for (const { kind, partPath: part } of file.loadRelationships(mainPath)) {
    const root = kind === 'slicerCache' && part && file.get(part) ? attempt(() => load(part)) : undefined
    if (root?.attributes.name) caches.set(root.attributes.name, { part: part!, root })
  }
  if (!caches.size) return parts
  for (const { key, path } of sheets) {
    const anchors = slicerAnchors(file, path, geometryOf(key))
    const slicers: SlicerRecord[] = []
    for (const { kind, partPath: part } of file.loadRelationships(path)) {
      const root = kind === 'slicer' && part && file.get(part) ? attempt(() => load(part)) : undefined
      for (const { name, attributes } of root?.children ?? []) {
        // No cache is stored under an empty name, so a slicer without a cache attribute finds none
        // and is skipped.
        const cache = caches.get(attributes.cache ?? '')
        const anchor = anchors.get(attributes.name ?? '')
        // endsWith lets prefixed elements such as x14:slicer through. A slicer also needs its
        // cache, a place in the sheet's drawing and a pivot table that was read; otherwise it gets
        // no record and no entry in the parts.
        const slicer =
          name.endsWith('slicer') && cache && anchor && slicerOf(workbook, cache.root, attributes, anchor, pivots)
        if (!slicer) continue
        // Counts accepted slicers only, so skipped ones leave no gaps: the third accepted on sheet
        // 2 is slicer-2-3.
        const id = `slicer-${key}-${slicers.length + 1}`
        slicers.push({ id, ...slicer })
        parts.set(id, { part: part!, cachePart: cache.part })
      }
    }
    if (!slicers.length) continue
    const sheet = workbook.edit(key)
    sheet.settings = { ...sheet.settings, slicers }
  }
  return parts
}

function slicerAnchors(file: OpenXmlPackage, path: string, geometry: SheetGeometry): Map<string, ObjectAnchor> {
  const part = file.relatedPart(path, 'drawing')
  const root = part && file.get(part) ? attempt(() => parseXmlTree(file.load(part)!)) : undefined
  const anchors = new Map<string, ObjectAnchor>()
  for (const node of contentOf(root)) {
    // The slicer element may sit at any depth below the anchor node; the first one found gives the
    // name.
    const [slicer] = [...descendantsOf(node, 'sle:slicer')]
    const anchor = slicer && readAnchor(node, geometry)
    // Slicer elements in the slicer part carry no position, so the name joins them to their
    // anchor. Of two anchors with one name, the later wins.
    if (anchor) anchors.set(slicer.attributes.name ?? '', anchor)
  }
  return anchors
}

function slicerOf(
  { content }: Workbook,
  root: XmlNode,
  attributes: XmlNode['attributes'],
  anchor: ObjectAnchor,
  pivots: ReadonlyMap<string, PivotParts>,
): Omit<SlicerRecord, 'id'> | undefined {
  const tables = content.sheets.flatMap(({ key, settings }) => settings.pivotTables.map((table) => ({ key, table })))
  const [found, ...others] = childrenOf(childOf(root, 'x14:pivotTables'), 'x14:pivotTable').flatMap(
    ({ attributes: { name, tabId } }) => {
      // Table names can repeat across sheets, so tabId decides between them. With the same name on
      // sheets 1 and 3, tabId 3 takes the one on sheet 3, while tabId 7 falls back to the one on
      // sheet 1. An empty array drops a name that no table has.
      const alike = tables.filter(({ table }) => table.name === name)
      return alike.find(({ key }) => key === Number(tabId)) ?? alike[0] ?? []
    },
  )
  const tabular = childOf(childOf(root, 'x14:data'), 'x14:tabular')
  if (!found || !tabular) return undefined
  const { sourceName = '' } = root.attributes
  // Relies on readPivots storing parts for each table that it puts into the settings.
  const { cache } = pivots.get(found.table.id)!
  const index = cache.fields.findIndex(({ name }) => name === sourceName)
  const items = childrenOf(childOf(tabular, 'x14:items'), 'x14:i')
  // Items marked nd never count as selected, even when s is on.
  const selected = items.filter((item) => isOn(item.attributes.s) && !isOn(item.attributes.nd))
  // An empty selection stands for no filter, and writeSlicerCaches marks every item when it meets
  // one. Items marked nd don't stand in the way: s, s, nd gives an empty list, while s, unmarked,
  // nd gives the first item alone.
  const isAll = items.every((item) => isOn(item.attributes.s) || isOn(item.attributes.nd))
  const { name = sourceName, caption, columnCount } = attributes
  return {
    name,
    ...(caption ? { title: caption } : {}),
    pivotTable: found.table.id,
    ...(others.length ? { otherPivotTables: others.map(({ table }) => table.id) } : {}),
    sourceColumn: sourceName,
    ...(columnCount ? { columns: Number(columnCount) } : {}),
    selectedItems: isAll ? [] : selected.map((item) => cacheItem(cache.fields[index], Number(item.attributes.x))),
    anchor,
  }
}
