/*
 * Writes slicers of pivot tables to the places the format spreads them over: the looks in a part
 * of the sheet, the chosen items in slicer cache parts, and lists and defined names in the
 * workbook part. newCacheNames comes first, since its names tie a new slicer to its cache in both
 * writeSheetSlicers and writeSlicerCaches. The caches also need the result of writePivots for
 * their item numbers, and withSlicerCaches then puts what writeSlicerCaches gives into the
 * workbook's text. Elements that belong to others are cut out by their offsets and carried over as
 * text.
 */
import { attributeText, officeNamespace, type PackageEditor } from '@/ooxml'
import type { SlicerRecord } from '@/spreadsheet/session/model'
import { sideText } from '../package/damaged-part'
import { sourceElement } from '../package/write/source-element'
import { WORKBOOK_ORDER } from '../package/write/workbook-part'
import { childOf, childrenOf, descendantsOf, parseXmlTree } from '../package/xml-tree'
import type { Sheet, WorkbookContent } from '../store'
import { itemOrder } from './pivot-cube'
import { itemKey } from './pivot-source'
import type { SlicerParts } from './read-pivots'
import type { WrittenPivots } from './write-pivots'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const X14 = officeNamespace('x14')
const RELATIONSHIPS = 'http://schemas.microsoft.com/office/2007/relationships'
/** Marks the lists of slicers among the extensions of a sheet and of the workbook. */
const SHEET_LIST = '{A8765BA9-456A-4dab-B4F3-ACF838C121DE}'
const WORKBOOK_LIST = '{BBE1A952-AA13-448e-AADC-164F8A28A991}'

/** The names under which the filters of new slicers are shared, by the ids of these. No two are alike in a workbook. */
export function newCacheNames(
  editor: PackageEditor,
  mainPath: string,
  { sheets }: WorkbookContent,
  parts: ReadonlyMap<string, SlicerParts>,
): ReadonlyMap<string, string> {
  const inFile = editor.relationshipsOf(mainPath, 'slicerCache').map(([, part]) => nameOf(sideText(editor, part)))
  // Names are compared in lower case, so two that differ in case alone count as alike.
  const taken = new Set(inFile.map((name) => name?.toLowerCase()))
  const names = new Map<string, string>()
  for (const { id, name } of sheets.flatMap(({ settings }) => settings.slicers)) {
    // Slicers from the file keep the cache name they have.
    if (parts.has(id)) continue
    // Characters other than letters, digits, underscores and dots become underscores: "Unit price"
    // gives Slicer_Unit_price, or Slicer_Unit_price1 if that is taken, then Slicer_Unit_price2.
    const plain = `Slicer_${name.replace(/[^\p{L}\p{N}_.]/gu, '_')}`
    let own = plain
    for (let number = 1; taken.has(own.toLowerCase()); number++) own = `${plain}${number}`
    // Taken at once, so that two new slicers with one name don't get the same cache name.
    taken.add(own.toLowerCase())
    names.set(id, own)
  }
  return names
}

/** Puts an entry into a list of extensions, in place of its own kind; empty takes it away. */
function withExtension(text: string, name: string, uri: string, content: string, prefix: string): string {
  // The list is a fragment cut from a larger part, so it is wrapped before parsing. The offsets
  // count from the start of the wrapped text, so slices must come from `source`, not from `text`.
  const list = text ? parseXmlTree(declared(text, prefix)).children[0] : undefined
  const source = declared(text, prefix)
  const tag = prefix && `${prefix}:`
  // Extensions of other kinds are kept word for word. The uri is compared without regard to case,
  // as the same GUID may be written either way.
  const others = childrenOf(list, 'ext')
    .filter(({ attributes }) => attributes.uri?.toUpperCase() !== uri.toUpperCase())
    .map((node) => source.slice(node.start, node.end))
  const all = others.join('') + (content && `<${tag}ext uri="${uri}" xmlns:x14="${X14}">${content}</${tag}ext>`)
  // With no entries left there is no list at all, not an empty element.
  return all && `<${tag}${name}>${all}</${tag}${name}>`
}

/** Makes a cut-out element readable: its prefixes are declared around it. */
function declared(text: string, prefix: string): string {
  // Gathers the prefixes of elements and attributes. Those without a known namespace get a made-up
  // one, such as urn:x15 for x15, just to make the text parse; the wrapper is never written, as
  // callers keep only slices from inside it.
  const used = new Set(Array.from(text.matchAll(/[<\s]\/?([\w.-]+):[\w.-]+/g), ([, name]) => name!))
  const main = officeNamespace('x')
  const known: Readonly<Record<string, string>> = { x14: X14, [prefix]: main }
  // These two are reserved in XML and must not be declared like the others.
  const names = [...used].filter((name) => name !== 'xmlns' && name !== 'xml')
  const declarations = names.map((name) => ` xmlns:${name}="${known[name] ?? `urn:${name}`}"`)
  return `<part${prefix ? '' : ` xmlns="${main}"`}${declarations.join('')}>${text}</part>`
}

/**
 * Writes how the slicers of a sheet look. `extensions` is the sheet's list of extensions as it will be written; gives
 * the one with these slicers, or nothing when they are as in the file.
 */
export function writeSheetSlicers(
  editor: PackageEditor,
  path: string,
  sheet: Sheet,
  before: Sheet,
  parts: ReadonlyMap<string, SlicerParts>,
  extensions: string,
  prefix: string,
  newNames: ReadonlyMap<string, string>,
): string | undefined {
  const { slicers } = sheet.settings
  // Position and chosen items are left out of the comparison, as they aren't stored in the slicer
  // part that this function writes.
  const plain = (list: readonly SlicerRecord[]) =>
    JSON.stringify(list.map((slicer) => ({ ...slicer, anchor: undefined, selectedItems: undefined })))
  if (slicers === before.settings.slicers || plain(slicers) === plain(before.settings.slicers)) return undefined
  const known = editor.relationshipsOf(path, 'slicer')
  // Slicers of other kinds of tables stay in their part.
  const own = new Set(before.settings.slicers.map(({ id }) => parts.get(id)?.part))
  // The part that held this sheet's pivot slicers before. If there were none, a new part is made,
  // even when the sheet has a part for other slicers.
  const target = known.find(([, part]) => own.has(part))
  const text = target && sideText(editor, target[1])
  const others = text ? parseXmlTree(text).children : []
  // Names as they were in the file, by id, so a slicer that was renamed still finds its old
  // element.
  const names = new Map(before.settings.slicers.map(({ id, name }) => [id, name]))
  const kept = others
    .filter(({ attributes }) => ![...names.values()].includes(attributes.name ?? ''))
    .map((node) => text!.slice(node.start, node.end))
  const items = slicers.map((slicer) => {
    const old = others.find(({ attributes }) => attributes.name === names.get(slicer.id))
    const element = sourceElement(text ?? '', old, 'slicer').set('name', slicer.name)
    // Only a new element gets a cache and a row height; an old one keeps what the file has.
    if (!old) element.set('cache', newNames.get(slicer.id)).set('rowHeight', 241300)
    // The defaults mirror the reader, which leaves out a title or column count that the file
    // doesn't give.
    return String(element.set('caption', slicer.title ?? slicer.name).set('columnCount', slicer.columns ?? 1))
  })
  const content = [...kept, ...items].join('')
  let relationship = target?.[0]
  if (target && content) {
    // Only the content between the root's tags is replaced, so its attributes and namespace
    // declarations stay for the kept elements that use them.
    const root = parseXmlTree(text!)
    editor.write(target[1], text!.slice(0, root.contentStart) + content + text!.slice(root.contentEnd))
  } else if (target) {
    // No slicers are left for the part, so it goes along with its relationship, which then drops
    // out of the sheet's list below.
    editor.unrelate(path, target[0])
    editor.remove(target[1])
    relationship = undefined
  } else if (content) {
    const part = editor.freePath('xl/slicers/slicer%.xml')
    editor.add({
      path: part,
      contentType: 'application/vnd.ms-excel.slicer+xml',
      content: `${HEAD}<slicers xmlns="${X14}">${content}</slicers>`,
    })
    relationship = editor.relate(path, `${RELATIONSHIPS}/slicer`, part)
  }
  // `known` was read before the edits, so the target is taken out and put back only if its part
  // still exists.
  const ids = [...known.map(([id]) => id).filter((id) => id !== target?.[0]), ...(relationship ? [relationship] : [])]
  const list = ids.map((id) => `<x14:slicer xmlns:r="${editor.relationshipBase}" r:id="${id}"/>`).join('')
  return withExtension(extensions, 'extLst', SHEET_LIST, list && `<x14:slicerList>${list}</x14:slicerList>`, prefix)
}

export interface WrittenSlicers {
  readonly relationships: readonly string[]
  readonly names: readonly string[]
}

/** Writes what slicers let through. Gives all of the workbook when some came or went. */
export function writeSlicerCaches(
  editor: PackageEditor,
  mainPath: string,
  content: WorkbookContent,
  before: WorkbookContent,
  parts: ReadonlyMap<string, SlicerParts>,
  { written }: WrittenPivots,
  newNames: ReadonlyMap<string, string>,
): WrittenSlicers | undefined {
  const slicersOf = ({ sheets }: WorkbookContent) => sheets.flatMap(({ settings }) => settings.slicers)
  const compareItems = itemOrder(content.locale.locale)
  const now = slicersOf(content)
  const old = new Map(slicersOf(before).map((slicer) => [slicer.id, slicer]))
  let isOther = false
  for (const [id, { cachePart }] of parts) {
    // Several slicers can share one cache, which stays while any of them is left.
    const isUsed = now.some((slicer) => parts.get(slicer.id)?.cachePart === cachePart)
    if (now.some((slicer) => slicer.id === id) || isUsed || !editor.has(cachePart)) continue
    for (const [relationship, part] of editor.relationshipsOf(mainPath, 'slicerCache')) {
      if (part === cachePart) editor.unrelate(mainPath, relationship)
    }
    editor.remove(cachePart)
    isOther = true
  }
  for (const slicer of now) {
    const known = parts.get(slicer.id)
    const pivot = written.get(slicer.pivotTable)
    // The table's cache wasn't written anew, so the item numbers in the slicer's part still hold
    // and it is left alone.
    if (!pivot) continue
    const filtered = [slicer.pivotTable, ...(slicer.otherPivotTables ?? [])]
    const tables = content.sheets.flatMap(({ key, settings }) =>
      settings.pivotTables.flatMap(({ id, name: table }) =>
        filtered.includes(id) ? `<pivotTable tabId="${key}" name="${attributeText(table)}"/>` : [],
      ),
    )
    const position = pivot.cache.position(slicer.sourceColumn)
    const { items, values, name } = pivot.cache.fields[position]!
    // Compared by key, as equal items needn't be the same object.
    const selected = new Set(slicer.selectedItems.map(itemKey))
    // Sorts a copy, since the order of the cache's own values isn't this function's to change.
    // Blanks come last: null against a value gives 1 - 0 = 1.
    const list = [...values].sort((one, other) =>
      one === null || other === null ? Number(one === null) - Number(other === null) : compareItems(one, other),
    )
    const entries = list.map((item) => {
      // An empty selection means no filter, so every item is marked. The x is the item's number in
      // the written cache, not its place in this sorted list.
      const isLet = !selected.size || selected.has(itemKey(item))
      return `<i x="${items!.get(itemKey(item))}"${isLet ? ' s="1"' : ''}/>`
    })
    // A cache from the file keeps its name, because slicer elements refer to it by that.
    const cacheName = (known && nameOf(sideText(editor, known.cachePart))) ?? newNames.get(slicer.id) ?? ''
    const text =
      `${HEAD}<slicerCacheDefinition xmlns="${X14}" name="${attributeText(cacheName)}" sourceName="${attributeText(name)}">` +
      `<pivotTables>${tables.join('')}</pivotTables>` +
      `<data><tabular pivotCacheId="${pivot.cacheNumber}"><items count="${entries.length}">${entries.join('')}</items></tabular></data>` +
      '</slicerCacheDefinition>'
    // A cache part from the file is overwritten in place, so its relationship and the workbook's
    // list needn't change.
    if (known) editor.write(known.cachePart, text)
    else if (!old.has(slicer.id)) {
      const part = editor.freePath('xl/slicerCaches/slicerCache%.xml')
      editor.add({ path: part, contentType: 'application/vnd.ms-excel.slicerCache+xml', content: text })
      editor.relate(mainPath, `${RELATIONSHIPS}/slicerCache`, part)
      isOther = true
    }
  }
  // The workbook part names only which caches there are, so a changed selection alone doesn't
  // touch it.
  if (!isOther) return undefined
  // Asked for after all edits, so it has the new caches and not the removed ones, and also those
  // of slicers that aren't over pivot tables.
  const all = editor.relationshipsOf(mainPath, 'slicerCache')
  return {
    relationships: all.map(([id]) => id),
    names: all.flatMap(([, part]) => nameOf(sideText(editor, part)) ?? []),
  }
}

const nameOf = (text: string | undefined) => (text ? parseXmlTree(text).attributes.name : undefined)

/** The workbook part with the list of all slicers' filters, and the names that belong to them. */
export function withSlicerCaches(text: string, { relationships, names }: WrittenSlicers, base: string): string {
  const root = parseXmlTree(text)
  // The workbook's own prefix, which new elements must share: a root of <x:workbook gives x, a
  // plain one an empty string.
  const prefix = /^<([\w.-]+):/.exec(text.slice(root.start))?.[1] ?? ''
  const tag = prefix && `${prefix}:`
  const workbook = sourceElement(text, root, 'workbook', prefix)
  const list = childOf(root, 'extLst')
  const ids = relationships.map((id) => `<x14:slicerCache xmlns:r="${base}" r:id="${id}"/>`).join('')
  const extensions = withExtension(
    list ? text.slice(list.start, list.end) : '',
    'extLst',
    WORKBOOK_LIST,
    ids && `<x14:slicerCaches>${ids}</x14:slicerCaches>`,
    prefix,
  )
  workbook.setMarkup('extLst', extensions, WORKBOOK_ORDER)
  const defined = childOf(root, 'definedNames')
  const present = [...descendantsOf(defined, 'definedName')]
  // Both tests are needed: a name such as Slicer_Total that refers to cells is someone's own and
  // stays.
  const isSlicerName = ({ attributes, text: value }: (typeof present)[number]) =>
    (attributes.name ?? '').startsWith('Slicer_') && value === '#N/A'
  const kept = present.filter((node) => !isSlicerName(node)).map((node) => text.slice(node.start, node.end))
  // Names for all caches are written again, which brings back those filtered out above whose cache
  // still exists.
  const added = names.map((name) => `<${tag}definedName name="${attributeText(name)}">#N/A</${tag}definedName>`)
  const all = [...kept, ...added].join('')
  workbook.setMarkup('definedNames', all && `<${tag}definedNames>${all}</${tag}definedNames>`, WORKBOOK_ORDER)
  // What stands around the root element, such as the XML declaration, stays as it was.
  return text.slice(0, root.start) + String(workbook) + text.slice(root.end)
}
