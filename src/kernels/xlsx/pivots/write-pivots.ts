/*
 * Brings the pivot parts of a package in line with the workbook's content. Parts of deleted tables
 * go first; then a table that is as in the file, along with all that share its cache, gets only
 * its place, name and source patched in the text, and others are built anew over a rewritten or
 * new cache. The `written` map lets later tables reuse a cache written earlier in the same run,
 * and hands writeSlicerCaches the item numbers it needs. Caches that no table relates to any more
 * are dropped at the end.
 */
import { type PackageEditor } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PivotTableRecord } from '@/spreadsheet/session/model'
import { attempt, sideText } from '../package/damaged-part'
import { areaName } from '../package/references'
import { sourceElement } from '../package/write/source-element'
import { relationPrefix } from '../package/write/workbook-part'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, parseXmlTree } from '../package/xml-tree'
import type { Workbook, WorkbookContent } from '../store'
import type { FormatNumbers } from '../styles/format-numbers'
import { buildPivot, builtSource } from './built-pivot'
import { PivotCacheWriter } from './pivot-cache-writer'
import { type PivotSource, placedAsOnSheet, sourceArea } from './pivot-source'
import { writePivotTable } from './pivot-writer'
import type { PivotParts, SlicerParts } from './read-pivots'
import { sharingSlicers } from './shared-slicers'

const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

export interface PivotWriting {
  readonly editor: PackageEditor
  readonly workbook: Workbook
  readonly content: WorkbookContent
  /**
   * The state that `content` is compared with; tables and slicers that are alike in both can keep
   * their parts.
   */
  readonly before: WorkbookContent
  readonly mainPath: string
  /** The workbook part as the file has it. */
  readonly mainText: string
  /**
   * Holds only tables that were read from the file, so an id without an entry here is a new table.
   */
  readonly parts: ReadonlyMap<string, PivotParts>
  readonly slicers: ReadonlyMap<string, SlicerParts>
  readonly formatNumbers: FormatNumbers
  /** The part of a sheet, new ones too. */
  readonly sheetPath: (key: number) => string | undefined
}

export interface WrittenPivots {
  /** The list of caches for the workbook part, when it changed. */
  readonly caches?: string
  /** What slicers need of the tables that were written, by their ids. */
  readonly written: ReadonlyMap<string, WrittenCache>
}

interface WrittenCache {
  readonly cache: PivotCacheWriter
  /** By which slicers name it. */
  readonly cacheNumber: number
  /** By which the workbook and its pivot tables name it. */
  readonly cacheId: number
  readonly cachePart: string
  /**
   * The values the cache was written from. Tables that reuse the cache are built over these, so
   * that both count the same columns and items.
   */
  readonly source: PivotSource
}

const tablesOf = ({ sheets }: WorkbookContent) =>
  new Map(
    sheets.flatMap(({ key, settings }) => settings.pivotTables.map((table) => [table.id, { key, table }] as const)),
  )

/** Writes the pivot tables that changed, each with what it was built from. */
export function writePivots(writing: PivotWriting): WrittenPivots {
  const { editor, content, before, mainPath, mainText, parts } = writing
  const tables = tablesOf(content)
  const old = tablesOf(before)
  const written = new Map<string, WrittenCache>()
  const root = parseXmlTree(mainText)
  // New list entries go into the workbook's own text, so they use its prefix for relationships.
  const relation = relationPrefix(mainText)
  /** Numbers and relationships of the caches that the workbook names. */
  const caches = new Map(
    childrenOf(childOf(root, 'pivotCaches'), 'pivotCache').map(({ attributes }) => [
      attributes['r:id'] ?? '',
      Number(attributes.cacheId),
    ]),
  )
  const count = caches.size
  // The 0 covers a workbook without caches, whose first new cache gets id 1. With ids 3 and 7 the
  // next one is 8.
  let highest = Math.max(0, ...caches.values())
  let isOther = false

  // Relationships from sheets are cut before the part is removed, so no sheet points to a part
  // that is gone.
  for (const [id, { part }] of parts) {
    if (tables.has(id)) continue
    for (const [relationship, owner] of ownersOf(editor, before, writing, part)) editor.unrelate(owner, relationship)
    editor.remove(part)
  }

  /** Tables that were built from one cache, and anew from the same data, go on sharing it. */
  const isSameCache = (one: string, other: string) => {
    const [source, otherSource] = [content.pivotSources.get(one), content.pivotSources.get(other)]
    const [{ table }, { table: otherTable }] = [tables.get(one)!, tables.get(other)!]
    // Sharing needs one cache part in the file and the same mark on the newly read data; two
    // tables without new data don't count as alike here. Groups must be equal because the format
    // keeps them in the cache, where both tables would see them.
    return (
      parts.has(one) &&
      parts.get(one)!.cachePart === parts.get(other)?.cachePart &&
      source !== undefined &&
      source.mark === otherSource?.mark &&
      !table.unsupported &&
      !otherTable.unsupported &&
      isEqual(table.source, otherTable.source) &&
      isEqual(groupsOf(table), groupsOf(otherTable))
    )
  }
  const sharingCache = (id: string): ReadonlySet<string> => {
    // A Set that grows during its loop also visits the new entries, so this follows chains: if A
    // shares with B and B with C, A gets both B and C. Slicers bind tables together as well, since
    // a slicer names one cache.
    const found = new Set([id])
    for (const one of found) {
      for (const other of sharingSlicers(content, one)) found.add(other)
      for (const other of tables.keys()) if (isSameCache(one, other)) found.add(other)
    }
    found.delete(id)
    return found
  }
  // The table itself comes first; the cache writer below gets slice(1) of this list as the others.
  const tablesWith = (id: string) => [id, ...sharingCache(id)].map((one) => tables.get(one)!.table)
  /** Whether columns came to the source or left it, and the table can be written over their new places. */
  const hasOtherPlaces = (id: string, last: PivotTableRecord) => {
    // The cheap test comes first, so the filed records are parsed only when the width of the
    // source has changed.
    if (columnCount(before, last) === columnCount(content, tables.get(id)!.table)) return false
    const all = tablesWith(id)
    const filed = writing.workbook.filedPivotSources.get(id)?.()
    const placed = filed && placedAsOnSheet(writing.workbook, filed, all)
    // Getting the same object back means that no column had to move. One unsupported table among
    // the sharing ones rules out the rewrite for all of them.
    if (!placed || placed === filed || all.some(({ unsupported }) => unsupported)) return false
    // A trial run whose results are thrown away. If any of the tables can't be built over the new
    // places, the change is not counted and the table can stay as filed.
    try {
      for (const table of all) buildPivot(writing.workbook, table, placed)
      return true
    } catch {
      return false
    }
  }
  const hasSlicers = (id: string) =>
    content.sheets.some(({ settings }) =>
      settings.slicers.some(({ pivotTable, otherPivotTables }) => pivotTable === id || otherPivotTables?.includes(id)),
    )
  const isAsInFile = (id: string) => {
    const last = old.get(id)?.table
    // A new slicer needs the numbers of the items.
    const hasNewSlicer = content.sheets.some(({ settings }) =>
      settings.slicers.some((slicer) => slicer.pivotTable === id && !writing.slicers.has(slicer.id)),
    )
    // Data read anew rules out keeping the part. The name counts only when slicers use the table:
    // their caches refer to it by name, so a rename must go through the full write to reach them.
    const isSame =
      last &&
      !content.pivotSources.has(id) &&
      !hasNewSlicer &&
      isSameTable(last, tables.get(id)!.table, hasSlicers(id)) &&
      !hasOtherPlaces(id, last)
    return parts.has(id) && isSame === true
  }
  for (const [id, { key, table }] of tables) {
    const known = parts.get(id)
    const source = content.pivotSources.get(id)
    const sharing = sharingCache(id)
    // All sharing tables must be unchanged too, because a rewritten cache can number its items
    // differently and a table that was left alone would then point to the wrong ones.
    if (known && isAsInFile(id) && [...sharing].every(isAsInFile)) {
      // Here a table that isn't the same object can differ only in place, name or source range.
      // moveSource runs in any case, as renaming the source's sheet needn't touch the table.
      if (old.get(id)?.table !== table) movePart(editor, known, table)
      moveSource(editor, known, table, content)
      continue
    }
    const sheetPath = writing.sheetPath(key)
    // A table without a sheet part isn't written, and an unsupported one isn't rebuilt, so a part
    // it already has stays as it is.
    if (!sheetPath || table.unsupported) continue
    const part = known?.part ?? editor.freePath('xl/pivotTables/pivotTable%.xml')
    // The table now stands on another sheet, so its part is related to that one instead of the old
    // one.
    if (known && old.get(id)?.key !== key) {
      for (const [relationship, owner] of ownersOf(editor, before, writing, part)) editor.unrelate(owner, relationship)
      editor.relate(sheetPath, 'pivotTable', part)
    }
    // The first sharing table in this loop wrote the cache, and the ones after it join it. Only
    // tables from the file do so; a new table goes on to a cache of its own.
    const present = [...sharing].flatMap((other) => written.get(other) ?? [])[0]
    if (known && present) {
      const pivot = buildPivot(writing.workbook, table, present.source)
      const text = sideText(editor, part)
      editor.write(part, writePivotTable(pivot, table, present.cache, present.cacheId, text, known.cache))
      relateCache(editor, part, present.cachePart)
      written.set(id, present)
      continue
    }
    // Data read anew comes first; otherwise the source is built from what the workbook still has.
    const built = source ?? attempt(() => builtSource(writing.workbook, table))
    if (!built) {
      // Neither the file nor the sheets have its data any more.
      if (known) {
        movePart(editor, known, table)
        moveSource(editor, known, table, content)
      }
      continue
    }
    // The cache part may be overwritten only if no table outside the sharing group came with it.
    // If tables 1 and 2 have one cache but don't share, changing table 1 gives it a new cache
    // part, and table 2 keeps the old one untouched.
    const isAlone =
      known &&
      ![...parts].some(([other, one]) => other !== id && !sharing.has(other) && one.cachePart === known.cachePart)
    const cachePart = isAlone ? known.cachePart : editor.freePath('xl/pivotCache/pivotCacheDefinition%.xml')
    // Added empty for now: the records have to be related to this part first, because the
    // definition is written with the id of that relationship.
    if (!isAlone) editor.add({ path: cachePart, contentType: `${TYPES}.pivotCacheDefinition+xml`, content: '' })
    // Read from the old cache part before it is overwritten, so the choices also carry over to a
    // new part.
    const settings = known ? cacheSettings(editor, known.cachePart) : {}
    // saveData is set only when records are to be left out, and then no records part is made.
    const records = settings.saveData === undefined ? recordsOf(editor, cachePart) : undefined
    let relationship = editor
      .relationshipsOf(mainPath, 'pivotCacheDefinition')
      .find(([, one]) => one === cachePart)?.[0]
    if (!relationship) relationship = editor.relate(mainPath, 'pivotCacheDefinition', cachePart)
    // A cache that the workbook's list doesn't name yet gets the next free id, and the list has to
    // be written again.
    if (!caches.has(relationship)) {
      caches.set(relationship, ++highest)
      isOther = true
    }
    // A cache that stays in its part keeps the number that slicers already use. Others get one
    // from the highest id: a new cache with id 4 gets 1004.
    const cacheNumber = isAlone ? (slicerNumber(editor, cachePart) ?? 1000 + highest) : 1000 + highest
    // The places are worked out for all sharing tables together, as they will all read this cache.
    const values = placedAsOnSheet(writing.workbook, built, tablesWith(id))
    const cache = new PivotCacheWriter({
      table,
      others: tablesWith(id).slice(1),
      source: values,
      content,
      number: cacheNumber,
      settings,
      records: records?.relationship,
      relationshipBase: editor.relationshipBase,
      formatNumber: (code) => writing.formatNumbers.of(code),
    })
    editor.write(cachePart, cache.definition())
    if (records) editor.write(records.part, cache.records())
    const pivot = buildPivot(writing.workbook, table, values)
    const cacheId = caches.get(relationship)!
    const text = writePivotTable(pivot, table, cache, cacheId, known && sideText(editor, part), known?.cache)
    if (known) editor.write(part, text)
    else {
      editor.add({ path: part, contentType: `${TYPES}.pivotTable+xml`, content: text })
      editor.relate(sheetPath, 'pivotTable', part)
    }
    relateCache(editor, part, cachePart)
    written.set(id, { cache, cacheNumber, cacheId, cachePart, source: values })
  }
  // Runs after the loop, since that may have related tables to other caches. Parts of deleted
  // tables are no longer in the editor, so they don't keep a cache alive.
  for (const cachePart of new Set(Array.from(parts.values(), (one) => one.cachePart))) {
    const isUsed = [...parts.values()].some(
      ({ part }) => editor.has(part) && editor.relatedPart(part, 'pivotCacheDefinition') === cachePart,
    )
    if (isUsed || !editor.has(cachePart)) continue
    // The records are found through the cache part, so they go before it does.
    for (const [, records] of editor.relationshipsOf(cachePart, 'pivotCacheRecords')) editor.remove(records)
    for (const [relationship, target] of editor.relationshipsOf(mainPath, 'pivotCacheDefinition')) {
      if (target !== cachePart) continue
      editor.unrelate(mainPath, relationship)
      // The delete stands on the left so that it runs even when isOther is already true.
      isOther = caches.delete(relationship) || isOther
    }
    editor.remove(cachePart)
  }
  // Without `caches` the workbook's list can stay as it is; an empty string means that the last
  // cache went and the list goes with it.
  if (!isOther && caches.size === count) return { written }
  const items = [...caches].map(([id, number]) => `<pivotCache cacheId="${number}" ${relation}:id="${id}"/>`)
  return { written, caches: items.length ? `<pivotCaches>${items.join('')}</pivotCaches>` : '' }
}

/** Where the records of a cache stand, made when it has none. */
function recordsOf(editor: PackageEditor, cachePart: string): { readonly relationship: string; readonly part: string } {
  const [known] = editor.relationshipsOf(cachePart, 'pivotCacheRecords')
  if (known && editor.has(known[1])) return { relationship: known[0], part: known[1] }
  const part = editor.freePath('xl/pivotCache/pivotCacheRecords%.xml')
  editor.add({ path: part, contentType: `${TYPES}.pivotCacheRecords+xml`, content: '' })
  return { relationship: editor.relate(cachePart, 'pivotCacheRecords', part), part }
}

/** What people chose for the data of a pivot table, such as reading it anew whenever the file is opened. */
function cacheSettings(editor: PackageEditor, cachePart: string): Readonly<Record<string, string>> {
  const text = sideText(editor, cachePart)
  const { saveData, ...attributes } = text ? parseXmlTree(text).attributes : {}
  // Only these attributes are carried over, and absent ones stay absent instead of being written
  // as undefined.
  const kept = ['refreshOnLoad', 'enableRefresh', 'missingItemsLimit'].flatMap((name) =>
    attributes[name] === undefined ? [] : [[name, attributes[name]] as const],
  )
  // Data that shouldn't be in the file stays out of it.
  const isLeftOut = !isOn(saveData, true) && !editor.relatedPart(cachePart, 'pivotCacheRecords')
  // A missing saveData counts as on. A cache that has it off but still has a records part is
  // treated as one with records.
  return { ...Object.fromEntries(kept), ...(isLeftOut ? { saveData: '0' } : {}) }
}

/**
 * Serves only to compare two versions of one source. A source that can't be placed counts as 0, so
 * one that can't be placed in either version isn't a change.
 */
function columnCount(content: WorkbookContent, { source }: PivotTableRecord): number {
  const area = sourceArea(content, source)
  return area ? area.right - area.left : 0
}

function relateCache(editor: PackageEditor, part: string, cachePart: string): void {
  // Leaves a table alone that has just the right cache; otherwise all its cache relationships are
  // replaced, so that exactly one remains.
  const present = editor.relationshipsOf(part, 'pivotCacheDefinition')
  if (present.length === 1 && present[0]![1] === cachePart) return
  for (const [own] of present) editor.unrelate(part, own)
  editor.relate(part, 'pivotCacheDefinition', cachePart)
}

/** Relationships of sheets to the part of a pivot table. */
function ownersOf(
  editor: PackageEditor,
  before: WorkbookContent,
  { sheetPath }: PivotWriting,
  part: string,
): [relationship: string, owner: string][] {
  return before.sheets.flatMap(({ key }) => {
    const path = sheetPath(key)
    // Sheets that were deleted have no part to look into.
    if (!path || !editor.has(path)) return []
    return editor
      .relationshipsOf(path, 'pivotTable')
      .flatMap(([id, target]) => (target === part ? [[id, path]] : []) as [string, string][])
  })
}

const groupsOf = ({ fields = [] }: PivotTableRecord) =>
  fields.flatMap(({ sourceColumn, group }) => (group ? [{ sourceColumn, group }] : []))

/** Whether two versions differ in nothing but where their cells stand and, unless others know it, their name. */
function isSameTable(one: PivotTableRecord, other: PivotTableRecord, isNameKnown: boolean): boolean {
  if (one === other) return true
  // The output range is blanked, and of the destination and source only the sheet and name are
  // compared, so inserting rows above a table isn't a change but moving it to another sheet is.
  const plain = ({ destination, source, name, ...rest }: PivotTableRecord) =>
    JSON.stringify([
      { ...rest, outputRange: '' },
      isNameKnown && name,
      destination.sheetId,
      source.sheetId,
      source.name,
    ])
  return plain(one) === plain(other)
}

/** Its place and name as they are now. */
function movePart(editor: PackageEditor, { part }: PivotParts, { outputRange, name }: PivotTableRecord): void {
  const text = sideText(editor, part)
  // Changes the ref of the first location element under any prefix and leaves the rest of the text
  // alone: with outputRange B5:D9, ref="A3:C7" becomes ref="B5:D9".
  const moved = text?.replace(/(<(?:[\w.-]+:)?location\b[^>]*?\sref=")[^"]*/, (_, start) => start + outputRange)
  if (!moved) return
  // Parsed after the replacement, because a longer or shorter range shifts the offsets used for
  // cutting.
  const root = parseXmlTree(moved)
  const element = sourceElement(moved, root, 'pivotTableDefinition').set('name', name)
  const named =
    root.attributes.name === name ? moved : moved.slice(0, root.start) + String(element) + moved.slice(root.end)
  // Nothing is written when place and name were right already, which keeps the part as it was.
  if (named !== text) editor.write(part, named)
}

/** The source's range and sheet, or its name, as they are now. */
function moveSource(
  editor: PackageEditor,
  { cachePart, cache }: PivotParts,
  { source }: PivotTableRecord,
  content: WorkbookContent,
): void {
  // Only for sources given by a range; a source with a name follows that name and needs no new
  // ref.
  const area = cache.range && !cache.name ? sourceArea(content, source) : undefined
  const sheet = content.sheets.find(({ key }) => key === area?.sheet)
  const isMoved = area && sheet && (areaName(area) !== cache.range || sheet.name !== cache.sheet)
  const isRenamed = cache.name !== undefined && source.name !== undefined && source.name !== cache.name
  if (!isMoved && !isRenamed) return
  const text = sideText(editor, cachePart)
  // A cache without a worksheetSource element has nothing to patch and is left alone.
  const [node] = text ? [...descendantsOf(parseXmlTree(text), 'worksheetSource')] : []
  if (!text || !node) return
  const element = sourceElement(text, node, 'worksheetSource')
  if (isMoved) element.set('ref', areaName(area)).set('sheet', sheet.name)
  else element.set('name', source.name)
  editor.write(cachePart, text.slice(0, node.start) + String(element) + text.slice(node.end))
}

/** The number by which slicers name a cache. */
function slicerNumber(editor: PackageEditor, cachePart: string): number | undefined {
  // Stands in an extension that not every cache has; the caller then falls back to a number of its
  // own.
  const text = sideText(editor, cachePart)
  const [node] = text ? [...descendantsOf(parseXmlTree(text), 'x14:pivotCacheDefinition')] : []
  return numberOf(node?.attributes.pivotCacheId)
}
