/*
 * Writes what changed in the workbook part: sheet list, shown sheet, defined names, protection,
 * calculation, date system, external references, pivot caches and settings of its own.
 * `writeWorkbookPart` compares the content before and after and puts just the elements that differ
 * into the root, keeping the rest of the text. The sheet order comes first, because the active tab
 * and the scope of names are positions in it. Names and own settings are built from the whole
 * content by helpers, so they are replaced as a whole.
 */
import { attributeText, declaredPrefixes, escapeXml10Text } from '@/ooxml'
import { type NameRecord, PAGE_ROWS, type RowFormatTable, type Sheet, type WorkbookContent } from '../../store'
import { isBuiltInName } from '../read/defined-names'
import { linkedFileName } from '../read/external-links'
import { OWN_EXTENSION, OWN_NAMESPACE, type OwnLinkSettings, type OwnSettings } from '../own-settings'
import { passwordHashAttributes } from '../password-hash'
import { filtersOf } from '@/spreadsheet/session/model'
import { areaName, parseArea } from '../references'
import { ownFilter } from '../sheet-filters'
import { sourceElement } from './source-element'
import type { FileSheet } from '../read/workbook-reader'
import { childOf, childrenOf, parseXmlTree } from '../xml-tree'

/** The order that the schema wants in the workbook part. */
export const WORKBOOK_ORDER = [
  'fileVersion',
  'fileSharing',
  'workbookPr',
  'workbookProtection',
  'bookViews',
  'sheets',
  'functionGroups',
  'externalReferences',
  'definedNames',
  'calcPr',
  'oleSize',
  'customWorkbookViews',
  'pivotCaches',
  'smartTagPr',
  'smartTagTypes',
  'webPublishing',
  'fileRecoveryPr',
  'webPublishObjects',
  'extLst',
]

export interface WorkbookPartWriting {
  readonly text: string
  /**
   * Several fields of `before` and `content` are compared by identity, so an unchanged field must
   * be the same object in both.
   */
  readonly before: WorkbookContent
  readonly content: WorkbookContent
  readonly rowFormats: RowFormatTable
  /** All sheets of the file, and how each sheet is related to the workbook part. */
  readonly fileSheets: readonly FileSheet[]
  readonly relationships: ReadonlyMap<number, string>
  /** Ids of relationships to the parts of external links; undefined while these are the file's own. */
  readonly links?: readonly string[]
  /** The list of what pivot tables were built from, when it changed. */
  readonly pivotCaches?: string
}

/** Whether the file lists these sheets, in their order and with their names. Those of a damaged file may lead nowhere. */
const listsSheets = (fileSheets: readonly FileSheet[], before: WorkbookContent, content: WorkbookContent): boolean => {
  // A sheet that was moved, renamed, hidden or shown differs at some position, and then the list
  // is written anew.
  const sheetKey = ({ key, name, settings }: Sheet) => `${key} ${name} ${settings.visibility}`
  return (
    fileSheets.every(({ key, path }) => key !== undefined || path !== undefined) &&
    before.sheets.length === content.sheets.length &&
    content.sheets.every(({ key }) => fileSheets.some((one) => one.key === key)) &&
    content.sheets.every((sheet, index) => sheetKey(sheet) === sheetKey(before.sheets[index]!))
  )
}

/** Whether the file has to say anew which sheet is shown. */
export const showsSheetAnew = ({
  fileSheets,
  before,
  content,
}: Pick<WorkbookPartWriting, 'fileSheets' | 'before' | 'content'>): boolean =>
  content.activeSheet !== before.activeSheet || !listsSheets(fileSheets, before, content)

/** The workbook part with what changed in it; the very same text when nothing did. */
export function writeWorkbookPart({
  text,
  before,
  content,
  rowFormats,
  fileSheets,
  relationships,
  links,
  pivotCaches,
}: WorkbookPartWriting): string {
  const root = parseXmlTree(text)
  // New elements have to carry the root's prefix: `<x:workbook>` gives `x` here and `x:` in `tag`,
  // and a root without one gives empty strings.
  const prefix = (/^<((?:[\w.-]+:)?)/.exec(text.slice(root.start))?.[1] ?? '').replace(/:$/, '')
  const tag = prefix && `${prefix}:`
  const relation = relationPrefix(text)
  const workbook = sourceElement(text, root, 'workbook', prefix)
  const child = (name: string) => sourceElement(text, childOf(root, name), name, prefix)
  let isChanged = false
  // Every change goes through here. A change made on `workbook` directly would be lost if nothing
  // else set the flag, as the function then returns the old text.
  const put = (name: string, xml: string) => {
    isChanged = true
    workbook.setMarkup(name, xml, WORKBOOK_ORDER)
  }

  // Entries that lead nowhere are dropped; `listsSheets` is false for such a file, so its list is
  // rewritten without them.
  const found = fileSheets.filter(({ key, path }) => key !== undefined || path !== undefined)
  const order = orderSheets(content.sheets, found)
  const isSameList = listsSheets(fileSheets, before, content)
  if (!isSameList) {
    const nodes = childrenOf(childOf(root, 'sheets'), 'sheet')
    const items = order.map((one) => {
      if (typeof one === 'string') {
        // A string is the relationship id of a sheet that isn't a worksheet, whose element is
        // copied as it stands.
        const node = nodes.find(({ attributes }) => attributes['r:id'] === one)!
        return text.slice(node.start, node.end)
      }
      // Looked up by relationship and not by name, so a renamed sheet keeps the other attributes
      // of its element. A sheet that the file doesn't have yet gets a fresh element.
      const old = nodes.find(({ attributes }) => attributes['r:id'] === relationships.get(one.key))
      const { visibility } = one.settings
      return String(
        sourceElement(text, old, 'sheet', prefix)
          .set('name', one.name)
          .set('sheetId', one.key)
          .set('state', visibility === 'visible' ? undefined : visibility)
          .set(`${relation}:id`, relationships.get(one.key)),
      )
    })
    put('sheets', `<${tag}sheets>${items.join('')}</${tag}sheets>`)
  }

  if (showsSheetAnew({ fileSheets, before, content })) {
    // Tabs are counted over all sheets, not just worksheets: with a worksheet, a chart sheet and
    // another worksheet that is active, the index is 2.
    const index = order.findIndex((one) => typeof one !== 'string' && one.key === content.activeSheet)
    const views = childOf(root, 'bookViews')
    const view = sourceElement(text, childOf(views, 'workbookView'), 'workbookView', prefix)
    // 0 is the default, so the attribute is dropped for the first sheet, and also when the active
    // one isn't found.
    view.set('activeTab', index > 0 ? index : undefined)
    // `firstSheet` is the leftmost tab in view. If it were 4 with tab 1 active, the active tab
    // would be scrolled out of sight, so it goes back to the default.
    if (Number(childOf(views, 'workbookView')?.attributes.firstSheet ?? 0) > index) view.set('firstSheet', undefined)
    put('bookViews', String(sourceElement(text, views, 'bookViews', prefix).setMarkup('workbookView', String(view))))
  }

  const numbers = new Map(fileSheets.map(({ relationship, number }) => [relationship, number]))
  // Maps a sheet's number to its position. Worksheets bring their key, and the others get their
  // number from the file's list, so names scoped to them can be placed too.
  const positions = new Map(order.map((one, index) => [typeof one === 'string' ? numbers.get(one)! : one.key, index]))
  // A changed sheet list is reason enough to rewrite the names, as their scope is a position and
  // print areas spell out the sheet's name.
  if (!isSameList || content.names !== before.names || hasChangedPrintNames(before, content)) {
    put('definedNames', writeNames(content, positions, tag))
  }
  if (content.protection !== before.protection) {
    const { enabled, lockStructure, lockWindows, hash } = content.protection ?? {}
    // Started from nothing and not from the file's element, so that attributes of an earlier
    // password don't outlive it.
    const protector = sourceElement('', undefined, 'workbookProtection', prefix)
    for (const [name, value] of Object.entries(passwordHashAttributes(hash, 'workbook'))) protector.set(name, value)
    protector.set('lockStructure', lockStructure ? true : undefined).set('lockWindows', lockWindows ? true : undefined)
    // Without protection, or with `enabled` off, the empty string takes the element out.
    put('workbookProtection', enabled ? String(protector) : '')
  }
  if (content.calculation !== before.calculation) {
    const { mode, iterate, maxIterations, maxChange } = content.calculation
    // Defaults of the format are left out: automatic mode, no iteration, 100 steps and a change of
    // 0.001.
    const written = child('calcPr')
      .set('calcMode', mode === 'manual' ? 'manual' : mode === 'automaticExceptTables' ? 'autoNoTable' : undefined)
      .set('iterate', iterate || undefined)
      .set('iterateCount', maxIterations === 100 ? undefined : maxIterations)
      .set('iterateDelta', maxChange === 0.001 ? undefined : maxChange)
    put('calcPr', String(written))
  }
  if (content.locale.dateSystem !== before.locale.dateSystem) {
    put('workbookPr', String(child('workbookPr').set('date1904', content.locale.dateSystem === 1904 || undefined)))
  }
  // An empty list is not the same as undefined: it removes the element, while undefined keeps the
  // file's.
  if (links) {
    const items = links.map((id) => `<${tag}externalReference ${relation}:id="${id}"/>`)
    put(
      'externalReferences',
      items.length ? `<${tag}externalReferences>${items.join('')}</${tag}externalReferences>` : '',
    )
  }
  // The markup comes without a prefix, so one is added to opening and closing tags: with `x:`,
  // `</pivotCaches>` becomes `</x:pivotCaches>`.
  if (pivotCaches !== undefined) put('pivotCaches', pivotCaches.replace(/<(\/?)pivot/g, `<$1${tag}pivot`))
  const own = ownSettings(content, rowFormats)
  // Compared as JSON since the settings are built afresh on each call and are never the same
  // object. Both sides use the same row formats.
  if (JSON.stringify(own) !== JSON.stringify(ownSettings(before, rowFormats))) {
    const list = childOf(root, 'extLst')
    const extensions = sourceElement(text, list, 'extLst', prefix)
    // Extensions of other programs are kept verbatim; the own entry is replaced, or left out when
    // there is nothing to store.
    const others = childrenOf(list, 'ext').filter(({ attributes }) => attributes.uri !== OWN_EXTENSION)
    const kept = others.map((node) => text.slice(node.start, node.end)).join('')
    const settings = escapeXml10Text(JSON.stringify(own))
    const entry = Object.keys(own).length
      ? `<${tag}ext uri="${OWN_EXTENSION}" xmlns:vs="${OWN_NAMESPACE}"><vs:settings>${settings}</vs:settings></${tag}ext>`
      : ''
    extensions.setMarkup('ext', kept + entry)
    put('extLst', kept + entry ? String(extensions) : '')
  }
  // Returns the input itself, so a caller can tell by comparison that nothing was changed.
  if (!isChanged) return text
  const written = String(workbook)
  // When the root doesn't declare the relationships namespace, the declaration is put right behind
  // its tag name. `relationPrefix` falls back to `r` in that case, so the ids written above
  // resolve.
  const isDeclared = RELATIONSHIPS.test(text.slice(root.start, root.contentStart))
  const declared = declaredPrefixes('r', text.includes('http://purl.oclc.org/ooxml/'))
  return (
    text.slice(0, root.start) +
    (isDeclared ? written : written.replace(/^<[^\s/>]+/, (start) => start + declared)) +
    text.slice(root.end)
  )
}

/**
 * Takes both forms of the namespace, with `/2006` and without it as in strict files, and captures
 * the declared prefix.
 */
const RELATIONSHIPS = /\sxmlns:([\w.-]+)\s*=\s*["'][^"']*officeDocument(?:\/2006)?\/relationships["']/

/**
 * The prefix by which new elements of a workbook part name relationships. Some programs declare theirs on each sheet's
 * element only: then the part is written with one for all.
 */
export const relationPrefix = (text: string): string =>
  RELATIONSHIPS.exec(/<[^?!][^>]*>/.exec(text)?.[0] ?? '')?.[1] ?? 'r'

/** Worksheets in their order; the file's other sheets, by relationship id, stay behind the sheet that they followed. */
function orderSheets(sheets: readonly Sheet[], fileSheets: readonly FileSheet[]): (Sheet | string)[] {
  const order: (Sheet | string)[] = [...sheets]
  // Runs in the file's order, so a sheet placed earlier can serve as the anchor of the next one.
  fileSheets.forEach(({ key, relationship }, index) => {
    if (key !== undefined) return
    let at = 0
    // Walks back to the nearest predecessor that still exists. `findIndex` gives -1 for a deleted
    // one, so `at` stays 0 and the search goes on; with none left, the sheet goes to the front. A
    // file with A, a chart and B, reordered to B, A, becomes B, A, chart.
    for (let i = index - 1; i >= 0 && at === 0; i--) {
      const { key: other, relationship: otherRelationship } = fileSheets[i]!
      at = 1 + order.findIndex((one) => (typeof one === 'string' ? one === otherRelationship : one.key === other))
    }
    order.splice(at, 0, relationship)
  })
  return order
}

const PRINT_SETTINGS = ['printArea', 'printTitleRows', 'printTitleColumns', 'autoFilter'] as const

function hasChangedPrintNames(before: WorkbookContent, content: WorkbookContent): boolean {
  return content.sheets.some((sheet) => {
    const old = before.sheets.find(({ key }) => key === sheet.key)
    // The filter is compared by its range alone, because that is all its built-in name holds; the
    // loop below therefore skips `autoFilter`.
    if (ownFilter(sheet)?.range !== (old && ownFilter(old)?.range)) return true
    return PRINT_SETTINGS.some((name) => name !== 'autoFilter' && sheet.settings[name] !== old?.settings[name])
  })
}

/** All names: those of people, and the built-in ones that the sheets' settings ask for. */
function writeNames(content: WorkbookContent, positions: ReadonlyMap<number, number>, tag: string): string {
  // These names are made anew from the settings below, so the stored ones are left out to avoid
  // duplicates. Those scoped to a sheet that isn't a worksheet are kept, as no settings would
  // bring them back.
  const isOfSettings = ({ name, sheet }: NameRecord) =>
    /^_xlnm\.(Print_Area|Print_Titles|_FilterDatabase)$/.test(name) &&
    (sheet === undefined || content.sheets.some(({ key }) => key === sheet))
  const names = content.names.filter(
    (one) => !isOfSettings(one) && (one.sheet === undefined || positions.has(one.sheet)),
  )
  for (const one of content.sheets) {
    const { key, name, settings } = one
    // A quote within a sheet name is doubled: `Bob's` becomes `'Bob''s'!`.
    const sheet = `'${name.replaceAll("'", "''")}'!`
    // Makes every reference absolute, whole columns and rows included: `A1:C5` gives `$A$1:$C$5`,
    // `A:B` gives `$A:$B` and `1:2` gives `$1:$2`. Dollar signs already there are part of the
    // match, so they aren't doubled.
    const absolute = (text: string) =>
      text.replace(
        /\$?([A-Za-z]+)?\$?(\d+)?/g,
        (_, column, row) => (column ? `$${column}` : '') + (row ? `$${row}` : ''),
      )
    const { printArea, printTitleRows, printTitleColumns } = settings
    if (printArea?.length) {
      names.push({
        name: '_xlnm.Print_Area',
        sheet: key,
        source: printArea.map((area) => sheet + absolute(area)).join(','),
      })
    }
    // Either part may be missing. With both, columns come first, as in `'S'!$A:$B,'S'!$1:$2`.
    const titles = [printTitleColumns, printTitleRows].filter((title) => title)
    if (titles.length) {
      names.push({
        name: '_xlnm.Print_Titles',
        sheet: key,
        source: titles.map((title) => sheet + absolute(title!)).join(','),
      })
    }
    const area = parseArea(ownFilter(one)?.range ?? '')
    if (area) {
      names.push({ name: '_xlnm._FilterDatabase', sheet: key, source: sheet + absolute(areaName(area)), hidden: true })
    }
  }
  if (!names.length) return ''
  const items = names.map(({ name, source, sheet, hidden, attributes = {} }) => {
    // `localSheetId` is the zero-based position in the written list, not the sheet's key. The
    // filter above has removed names whose sheet has no position.
    const scope = sheet === undefined ? '' : ` localSheetId="${positions.get(sheet)}"`
    const others = Object.entries(attributes).map(([key, value]) => ` ${key}="${attributeText(value)}"`)
    return `<${tag}definedName name="${attributeText(name)}"${scope}${hidden ? ' hidden="1"' : ''}${others.join('')}>${escapeXml10Text(source)}</${tag}definedName>`
  })
  return `<${tag}definedNames>${items.join('')}</${tag}definedNames>`
}

/** What the format has no place for. */
function ownSettings(
  { ownLocale, solverModels, sheets, externalLinks }: WorkbookContent,
  rowFormats: RowFormatTable,
): OwnSettings {
  // The date system is left out, as `date1904` in `workbookPr` already stores it.
  const { dateSystem: _, ...locale } = ownLocale
  // Just an explicit false counts; a filter that doesn't say is taken to have a header.
  const headless = sheets
    .filter(({ settings }) => filtersOf(settings).some(({ hasHeader }) => hasHeader === false))
    .map(({ key }) => key)
  const hidden = sheets.flatMap((sheet) => {
    const runs = hiddenInFilters(sheet, rowFormats)
    return runs.length ? [[sheet.key, runs] as const] : []
  })
  const links = externalLinks.flatMap(({ id, target, name, refreshOnOpen }): OwnLinkSettings[] => {
    // A name is stored when it can't be derived again, so one that equals the id or the target's
    // file name is left out.
    const isNamed = name !== id && name !== linkedFileName(target)
    return isNamed || refreshOnOpen
      ? [{ target, ...(isNamed && { name }), ...(refreshOnOpen && { refreshOnOpen }) }]
      : []
  })
  // Empty groups are omitted, so a workbook without such settings gives an empty object and no
  // extension entry.
  return {
    ...(Object.keys(locale).length ? { locale } : {}),
    ...(solverModels?.length ? { solverModels } : {}),
    ...(headless.length ? { filtersWithoutHeader: headless } : {}),
    ...(hidden.length ? { hiddenInFilters: Object.fromEntries(hidden) } : {}),
    ...(links.length ? { links } : {}),
  }
}

/** Rows of filtered lists that are hidden by hand or with their group: files say "hidden" for these and the filter's alike. */
function hiddenInFilters({ cells, settings }: Sheet, rowFormats: RowFormatTable): [first: number, last: number][] {
  const runs: [first: number, last: number][] = []
  for (const { range, columns } of filtersOf(settings)) {
    // A filter without criteria on any column hides nothing, so its rows are skipped: `end`
    // becomes -1 and the loop doesn't run.
    const area = Object.keys(columns).length ? parseArea(range) : undefined
    // Stops at the last row that the blocks cover, so a filter over whole columns doesn't walk
    // through rows that hold nothing.
    const end = Math.min(area?.bottom ?? -1, cells.blocks.length * PAGE_ROWS - 1)
    for (let row = area?.top ?? 0; row <= end; row++) {
      if (!rowFormats.get(cells.rowFormat(row)).hidden) continue
      // Consecutive rows are joined to the last run: hidden rows 4, 5, 6 and 9 give `[4, 6]` and
      // `[9, 9]`, zero-based and with both ends included.
      const last = runs.at(-1)
      if (last?.[1] === row - 1) last[1] = row
      else runs.push([row, row])
    }
  }
  return runs
}

export { isBuiltInName }
