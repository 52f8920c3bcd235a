import { type PackageEditor } from '@/ooxml'
import type { PivotTableRecord } from '@/spreadsheet/session/model'
import { sideText } from '../package/damaged-part'
import { areaName } from '../package/references'
import { sourceElement } from '../package/write/source-element'
import { childOf, childrenOf, descendantsOf, numberOf, parseXmlTree } from '../package/xml-tree'
import type { Workbook, WorkbookContent } from '../store'
import type { FormatNumbers } from '../styles/format-numbers'
import { buildPivot, builtSource } from './built-pivot'
import { PivotCacheWriter } from './pivot-cache-writer'
import { type PivotSource, placedAsOnSheet, readPivotSource, sourceArea } from './pivot-source'
import { writePivotTable } from './pivot-writer'
import type { PivotParts, SlicerParts } from './read-pivots'
import { sharingSlicers } from './shared-slicers'

const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

export interface PivotWriting {
  readonly editor: PackageEditor
  readonly workbook: Workbook
  readonly content: WorkbookContent
  readonly before: WorkbookContent
  readonly mainPath: string
  /** The workbook part as the file has it. */
  readonly mainText: string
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
  const relation =
    /xmlns:([\w.-]+)\s*=\s*["'][^"']*officeDocument(?:\/2006)?\/relationships["']/.exec(mainText)?.[1] ?? 'r'
  /** Numbers and relationships of the caches that the workbook names. */
  const caches = new Map(
    childrenOf(childOf(root, 'pivotCaches'), 'pivotCache').map(({ attributes }) => [
      attributes['r:id'] ?? '',
      Number(attributes.cacheId),
    ]),
  )
  const count = caches.size
  let highest = Math.max(0, ...caches.values())
  let isOther = false

  for (const [id, { part }] of parts) {
    if (tables.has(id)) continue
    for (const [relationship, owner] of ownersOf(editor, before, writing, part)) editor.unrelate(owner, relationship)
    editor.remove(part)
  }

  const tablesWith = (id: string) => [id, ...sharingSlicers(content, id)].map((one) => tables.get(one)!.table)
  /** Whether columns came to the source or left it, and the table can be written over their new places. */
  const hasOtherPlaces = (id: string, last: PivotTableRecord) => {
    if (columnCount(before, last) === columnCount(content, tables.get(id)!.table)) return false
    const all = tablesWith(id)
    const filed = writing.workbook.filedPivotSources.get(id)?.()
    const placed = filed && placedAsOnSheet(writing.workbook, filed, all)
    if (!placed || placed === filed || all.some(({ unsupported }) => unsupported)) return false
    try {
      for (const table of all) buildPivot(writing.workbook, table, placed)
      return true
    } catch {
      return false
    }
  }
  const isAsInFile = (id: string) => {
    const last = old.get(id)?.table
    // A new slicer needs the numbers of the items.
    const hasNewSlicer = content.sheets.some(({ settings }) =>
      settings.slicers.some((slicer) => slicer.pivotTable === id && !writing.slicers.has(slicer.id)),
    )
    const isSame =
      last &&
      !content.pivotSources.has(id) &&
      !hasNewSlicer &&
      isSameTable(last, tables.get(id)!.table) &&
      !hasOtherPlaces(id, last)
    return parts.has(id) && isSame === true
  }
  for (const [id, { key, table }] of tables) {
    const known = parts.get(id)
    const source = content.pivotSources.get(id)
    const sharing = sharingSlicers(content, id)
    if (known && isAsInFile(id) && [...sharing].every(isAsInFile)) {
      if (old.get(id)?.table !== table) movePart(editor, known, table)
      moveSource(editor, known, table, content)
      continue
    }
    const sheetPath = writing.sheetPath(key)
    if (!sheetPath || table.unsupported) continue
    const part = known?.part ?? editor.freePath('xl/pivotTables/pivotTable%.xml')
    if (known && old.get(id)?.key !== key) {
      for (const [relationship, owner] of ownersOf(editor, before, writing, part)) editor.unrelate(owner, relationship)
      editor.relate(sheetPath, 'pivotTable', part)
    }
    const present = [...sharing].flatMap((other) => written.get(other) ?? [])[0]
    if (known && present) {
      const pivot = buildPivot(writing.workbook, table, present.source)
      const text = sideText(editor, part)
      editor.write(part, writePivotTable(pivot, table, present.cache, present.cacheId, text, known.cache))
      relateCache(editor, part, present.cachePart)
      written.set(id, present)
      continue
    }
    const isAlone =
      known &&
      ![...parts].some(([other, one]) => other !== id && !sharing.has(other) && one.cachePart === known.cachePart)
    const cachePart = isAlone ? known.cachePart : editor.freePath('xl/pivotCache/pivotCacheDefinition%.xml')
    if (!isAlone) editor.add({ path: cachePart, contentType: `${TYPES}.pivotCacheDefinition+xml`, content: '' })
    const recordsPart =
      editor.relatedPart(cachePart, 'pivotCacheRecords') ?? editor.freePath('xl/pivotCache/pivotCacheRecords%.xml')
    if (!editor.has(recordsPart)) {
      editor.add({ path: recordsPart, contentType: `${TYPES}.pivotCacheRecords+xml`, content: '' })
    }
    const records =
      editor.relationshipsOf(cachePart, 'pivotCacheRecords')[0]?.[0] ??
      editor.relate(cachePart, 'pivotCacheRecords', recordsPart)
    let relationship = editor
      .relationshipsOf(mainPath, 'pivotCacheDefinition')
      .find(([, one]) => one === cachePart)?.[0]
    if (!relationship) relationship = editor.relate(mainPath, 'pivotCacheDefinition', cachePart)
    if (!caches.has(relationship)) {
      caches.set(relationship, ++highest)
      isOther = true
    }
    const cacheNumber = isAlone ? (slicerNumber(editor, cachePart) ?? 1000 + highest) : 1000 + highest
    const values = placedAsOnSheet(writing.workbook, source ?? sourceOf(writing.workbook, table), tablesWith(id))
    const cache = new PivotCacheWriter({
      table,
      others: tablesWith(id).slice(1),
      source: values,
      content,
      number: cacheNumber,
      records,
      relationshipBase: editor.relationshipBase,
      formatNumber: (code) => writing.formatNumbers.of(code),
    })
    editor.write(cachePart, cache.definition())
    editor.write(recordsPart, cache.records())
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
  for (const cachePart of new Set(Array.from(parts.values(), (one) => one.cachePart))) {
    const isUsed = [...parts.values()].some(
      ({ part }) => editor.has(part) && editor.relatedPart(part, 'pivotCacheDefinition') === cachePart,
    )
    if (isUsed || !editor.has(cachePart)) continue
    for (const [, records] of editor.relationshipsOf(cachePart, 'pivotCacheRecords')) editor.remove(records)
    for (const [relationship, target] of editor.relationshipsOf(mainPath, 'pivotCacheDefinition')) {
      if (target !== cachePart) continue
      editor.unrelate(mainPath, relationship)
      isOther = caches.delete(relationship) || isOther
    }
    editor.remove(cachePart)
  }
  if (!isOther && caches.size === count) return { written }
  const items = [...caches].map(([id, number]) => `<pivotCache cacheId="${number}" ${relation}:id="${id}"/>`)
  return { written, caches: items.length ? `<pivotCaches>${items.join('')}</pivotCaches>` : '' }
}

function columnCount(content: WorkbookContent, { source }: PivotTableRecord): number {
  const area = sourceArea(content, source)
  return area ? area.right - area.left : 0
}

function relateCache(editor: PackageEditor, part: string, cachePart: string): void {
  const present = editor.relationshipsOf(part, 'pivotCacheDefinition')
  if (present.length === 1 && present[0]![1] === cachePart) return
  for (const [own] of present) editor.unrelate(part, own)
  editor.relate(part, 'pivotCacheDefinition', cachePart)
}

function sourceOf(workbook: Workbook, table: PivotTableRecord) {
  try {
    return builtSource(workbook, table)
  } catch {
    return readPivotSource(workbook, table.source)
  }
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
    if (!path || !editor.has(path)) return []
    return editor
      .relationshipsOf(path, 'pivotTable')
      .flatMap(([id, target]) => (target === part ? [[id, path]] : []) as [string, string][])
  })
}

/** Whether two versions differ in nothing but where their cells stand. */
function isSameTable(one: PivotTableRecord, other: PivotTableRecord): boolean {
  if (one === other) return true
  const plain = ({ destination, source, ...rest }: PivotTableRecord) =>
    JSON.stringify([{ ...rest, outputRange: '' }, destination.sheetId, source.sheetId, source.name])
  return plain(one) === plain(other)
}

function movePart(editor: PackageEditor, { part }: PivotParts, { outputRange }: PivotTableRecord): void {
  const text = sideText(editor, part)
  const moved = text?.replace(/(<(?:[\w.-]+:)?location\b[^>]*?\sref=")[^"]*/, (_, start) => start + outputRange)
  if (moved && moved !== text) editor.write(part, moved)
}

/** The source's range and sheet name as they are now. */
function moveSource(
  editor: PackageEditor,
  { cachePart, cache }: PivotParts,
  { source }: PivotTableRecord,
  content: WorkbookContent,
): void {
  const area = cache.range && !cache.name ? sourceArea(content, source) : undefined
  const sheet = content.sheets.find(({ key }) => key === area?.sheet)
  if (!area || !sheet || (areaName(area) === cache.range && sheet.name === cache.sheet)) return
  const text = sideText(editor, cachePart)
  const [node] = text ? [...descendantsOf(parseXmlTree(text), 'worksheetSource')] : []
  if (!text || !node) return
  const element = sourceElement(text, node, 'worksheetSource').set('ref', areaName(area)).set('sheet', sheet.name)
  editor.write(cachePart, text.slice(0, node.start) + String(element) + text.slice(node.end))
}

/** The number by which slicers name a cache. */
function slicerNumber(editor: PackageEditor, cachePart: string): number | undefined {
  const text = sideText(editor, cachePart)
  const [node] = text ? [...descendantsOf(parseXmlTree(text), 'x14:pivotCacheDefinition')] : []
  return numberOf(node?.attributes.pivotCacheId)
}
