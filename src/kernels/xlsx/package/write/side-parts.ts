/*
 * Edits the parts that hang beside the sheets in a workbook package: calculation chain,
 * signatures, cell metadata, theme and links to other workbooks. The functions share no state but
 * the `PackageEditor` passed in, through which they look up relationships, read part texts and
 * write results back. Where a part exists, metadata and theme are patched by cutting the old text
 * at offsets from the parsed tree, so the offsets have to belong to the very text that is cut.
 * External links are compared with their earlier versions, and a part that needs new text is built
 * from the model as a whole.
 */
import { attributeText, escapeXml10Text, type OpenXmlPackage, type PackageEditor } from '@/ooxml'
import { isEqual } from '@/schema'
import {
  type ExternalLink,
  isSpreadsheetErrorValue,
  THEME_COLOR_NAMES,
  type WorkbookTheme,
} from '@/spreadsheet/session/model'
import { THEME_COLOR_ELEMENTS } from '../../styles/theme'
import { attempt, sideText } from '../damaged-part'
import { themeOf } from './new-package'
import { parseArea } from '../references'
import { sourceElement } from './source-element'
import { childOf, childrenOf, MAIN_NAMESPACE, parseXmlTree } from '../xml-tree'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** A list of cells with formulas that programs make anew when it is missing, and trip over when it is wrong. */
export function dropCalculationChain(editor: PackageEditor, mainPath: string): void {
  // Both the relationship and the part have to go, since a relationship left behind would point to
  // a part that isn't there.
  for (const [id, part] of editor.relationshipsOf(mainPath, 'calcChain')) {
    editor.unrelate(mainPath, id)
    editor.remove(part)
  }
}

/** Signatures say that nothing was changed. */
export function dropSignatures(editor: PackageEditor): void {
  for (const [id, part] of editor.relationshipsOf(null, 'origin')) {
    editor.unrelate(null, id)
    editor.remove(part)
  }
  // The loop above removes what the package itself relates to as signature origin. Signature parts
  // hang on that origin, so they are found by their folder instead.
  for (const part of editor.paths(/^_xmlsignatures\//i)) editor.remove(part)
}

/**
 * The name here and the name on the `futureMetadata` element written below must stay the same,
 * because it is what ties the type to its block.
 */
const DYNAMIC_TYPE =
  '<metadataType name="XLDAPR" minSupportedVersion="120000" copy="1" pasteAll="1" pasteValues="1" merge="1" splitFirst="1" ' +
  'rowColShift="1" clearFormats="1" clearComments="1" assign="1" coerce="1" cellMeta="1"/>'
const DYNAMIC_BLOCK =
  '<bk><extLst><ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}" ' +
  'xmlns:xda="http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray">' +
  '<xda:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk>'

/** How many entries for cells a metadata part has. */
export function countCellMetadata(file: OpenXmlPackage, mainPath: string): number {
  // Gives 0 when there is no such part, when the attempt to parse it yields nothing, or when it
  // has no `cellMetadata`. As new entries go last, the count after an addition is also the
  // one-based position of the newest entry.
  const part = file.relatedPart(mainPath, 'sheetMetadata')
  const root = part && attempt(() => parseXmlTree(file.load(part)!))
  return root ? childrenOf(childOf(root, 'cellMetadata'), 'bk').length : 0
}

/** Adds an entry that marks formulas whose result spills, behind all that are there. */
export function addDynamicArrayEntry(editor: PackageEditor, mainPath: string): void {
  const part = editor.relatedPart(mainPath, 'sheetMetadata')
  // Without a usable text the work starts from an empty root, so the code below needs no case of
  // its own for a new part.
  const source = sideText(editor, part) ?? `${HEAD}<metadata xmlns="${MAIN_NAMESPACE}"></metadata>`
  const root = parseXmlTree(source)
  // Order of the children in the schema; it tells `setMarkup` where an element goes that the part
  // doesn't have yet.
  const order = [
    'metadataTypes',
    'metadataStrings',
    'mdxMetadata',
    'futureMetadata',
    'cellMetadata',
    'valueMetadata',
    'extLst',
  ]
  // Rebuilds a list with its old content verbatim, the new item behind it and a matching count:
  // two children give `count="3"`, and a missing list gives `count="1"`. Adding at the end matters
  // because entries are referred to by position.
  const append = (name: string, item: string) => {
    const node = childOf(root, name)
    const content = node ? source.slice(node.contentStart, node.contentEnd) : ''
    return `<${name} count="${(node?.children.length ?? 0) + 1}">${content}${item}</${name}>`
  }
  // Counted before the new type is added, so `types + 1` is its one-based position: with one type
  // in the file, the cell entry gets `t="2"`. Its `v="0"` is zero-based and picks the single block
  // of the new `futureMetadata`.
  const types = childrenOf(childOf(root, 'metadataTypes'), 'metadataType').length
  // This element may occur once for each type, so those in the file are copied in front of the new
  // one.
  const future = childrenOf(root, 'futureMetadata')
    .map((node) => source.slice(node.start, node.end))
    .join('')
  const element = sourceElement(source, root, 'metadata')
    .setMarkup('metadataTypes', append('metadataTypes', DYNAMIC_TYPE), order)
    .setMarkup(
      'futureMetadata',
      `${future}<futureMetadata name="XLDAPR" count="1">${DYNAMIC_BLOCK}</futureMetadata>`,
      order,
    )
    .setMarkup('cellMetadata', append('cellMetadata', `<bk><rc t="${types + 1}" v="0"/></bk>`), order)
  // What stands before and after the root, such as the XML declaration, is carried over unchanged.
  const text = source.slice(0, root.start) + String(element) + source.slice(root.end)
  if (part) editor.write(part, text)
  else {
    editor.add({ path: 'xl/metadata.xml', contentType: `${TYPES}.sheetMetadata+xml`, content: text })
    editor.relate(mainPath, 'sheetMetadata', 'xl/metadata.xml')
  }
}

/** The theme's name, colours and fonts; its other parts stay. */
export function writeThemePart(editor: PackageEditor, mainPath: string, theme: WorkbookTheme): void {
  const part = editor.relatedPart(mainPath, 'theme')
  const source = sideText(editor, part)
  // With no text to patch, a whole theme is made from the model and related to the workbook.
  if (!part || !source) {
    const path = editor.freePath('xl/theme/theme%.xml')
    editor.add({
      path,
      contentType: 'application/vnd.openxmlformats-officedocument.theme+xml',
      content: HEAD + themeOf(theme),
    })
    editor.relate(mainPath, 'theme', path)
    return
  }
  const elements = childOf(parseXmlTree(source), 'a:themeElements')
  // Offsets in these edits refer to `source`, so nothing is applied until all of them are
  // collected.
  const edits: { start: number; end: number; text: string }[] = []
  const colors = childOf(elements, 'a:clrScheme')
  // The two lists run in parallel: the colour name at an index belongs to the element name at the
  // same index. A slot that the file lacks is skipped.
  THEME_COLOR_NAMES.forEach((name, index) => {
    const node = childOf(colors, `a:${THEME_COLOR_ELEMENTS[index]}`)
    if (!node) return
    // The new child takes the prefix that the file uses on the slot, colon included: `<a:dk1>`
    // gives `a:`, and a tag without a prefix gives an empty string.
    const prefix = /^<((?:[\w.-]+:)?)/.exec(source.slice(node.start))![1]
    // The whole content of the slot is replaced, so a system colour there becomes a plain RGB one.
    // `slice(1)` cuts the leading sign: `#4472C4` is written as `4472C4`.
    edits.push({
      start: node.contentStart,
      end: node.contentEnd,
      text: `<${prefix}srgbClr val="${theme.colors[name].slice(1)}"/>`,
    })
  })
  const fonts = childOf(elements, 'a:fontScheme')
  for (const [slot, family] of [
    ['a:majorFont', theme.majorFont],
    ['a:minorFont', theme.minorFont],
  ] as const) {
    const latin = childOf(childOf(fonts, slot), 'a:latin')
    // Only the Latin typeface is set; fonts for other scripts in the same slot stay as they are.
    if (latin) {
      edits.push({
        start: latin.start,
        end: latin.end,
        text: String(sourceElement(source, latin, 'latin').set('typeface', family)),
      })
    }
  }
  let text = source
  // Applied from the end backwards, so that a replacement of another length doesn't shift the
  // offsets of edits still to come.
  for (const { start, end, text: next } of edits.sort((one, other) => other.start - one.start)) {
    text = text.slice(0, start) + next + text.slice(end)
  }
  // The edits have moved the offsets, so the new text is parsed again before its root is cut out.
  const root = parseXmlTree(text)
  const named = sourceElement(text, root, 'theme').set('name', theme.name)
  editor.write(part, text.slice(0, root.start) + String(named) + text.slice(root.end))
}

/** Writes links to other workbooks; gives the ids of their relationships in the order in which formulas number them. */
export function writeExternalLinks(
  editor: PackageEditor,
  mainPath: string,
  links: readonly ExternalLink[],
  before: readonly ExternalLink[],
  relationships: readonly string[],
): string[] {
  const parts = new Map(editor.relationshipsOf(mainPath, 'externalLink'))
  // `relationships` runs parallel to `before`: the id at an index belongs to the link at that
  // index.
  const old = new Map(before.map((link, index) => [link.id, { link, relationship: relationships[index]! }]))
  const ids = links.map((link) => {
    const known = old.get(link.id)
    // What is still in `old` after the loop are links that are gone; their parts are removed
    // below.
    old.delete(link.id)
    // The same object means an unchanged link, so its part isn't even read.
    if (known?.link === link) return known.relationship
    const own = parts.get(known?.relationship ?? '')
    const part = own ?? editor.freePath('xl/externalLinks/externalLink%.xml')
    // The empty content is a placeholder that is always overwritten: a new part has no `lead`, so
    // `target !== lead` holds below and the text is written.
    if (!own) editor.add({ path: part, contentType: `${TYPES}.externalLink+xml`, content: '' })
    const text = own === undefined ? undefined : editor.text(own)
    const lead = text === undefined ? undefined : childOf(parseXmlTree(text), 'externalBook')?.attributes['r:id']
    // An unchanged target keeps its relationship. Otherwise the old one is dropped first and its
    // id is handed to `relate` for the new one, so that the `r:id` in the part can stay valid.
    const isLeading = lead !== undefined && known?.link.target === link.target
    if (lead && !isLeading) editor.unrelate(part, lead)
    const target = isLeading ? lead : editor.relate(part, 'externalLinkPath', link.target, true, lead)
    const holdsTheSame = (['sheetNames', 'cachedValues', 'definedNames'] as const).every((name) =>
      isEqual(known?.link[name], link[name]),
    )
    // When just the target address changed and the id stayed, the relationship holds the whole
    // change and the part's text is left alone.
    if (!holdsTheSame || target !== lead) editor.write(part, externalLinkText(link, target, editor.relationshipBase))
    return known?.relationship ?? editor.relate(mainPath, 'externalLink', part)
  })
  for (const { relationship } of old.values()) {
    const part = parts.get(relationship)
    editor.unrelate(mainPath, relationship)
    if (part) editor.remove(part)
  }
  return ids
}

/**
 * Builds the part from the model alone, so nothing of an earlier text is carried over.
 */
function externalLinkText(
  { sheetNames, cachedValues, definedNames = [] }: ExternalLink,
  target: string,
  base: string,
): string {
  const names = sheetNames.map((name) => `<sheetName val="${attributeText(name)}"/>`)
  // `sheetId` is the zero-based position in `sheetNames`, so it must come from the index before
  // sheets without cached cells drop out.
  const data = sheetNames.flatMap((name, index) => {
    const rows = new Map<number, { column: number; xml: string }[]>()
    for (const [address, value] of Object.entries(cachedValues[name] ?? {})) {
      const cell = parseArea(address)
      if (!cell || value === null) continue
      const type =
        typeof value === 'boolean'
          ? ' t="b"'
          : isSpreadsheetErrorValue(value)
            ? ' t="e"'
            : typeof value === 'string'
              ? ' t="str"'
              : ''
      // Booleans are stored as 1 and 0, beside `t="b"`; numbers carry no type at all.
      const text = typeof value === 'boolean' ? Number(value) : escapeXml10Text(String(value))
      const list = rows.get(cell.top) ?? []
      rows.set(cell.top, list)
      list.push({ column: cell.left, xml: `<cell r="${address}"${type}><v>${text}</v></cell>` })
    }
    // Cached values come in the order of the object's keys, but rows and their cells are to be
    // written ascending. Rows are zero-based here: a value for `B3` is gathered under row 2 and
    // written with `r="3"`.
    const lines = [...rows].sort(([one], [other]) => one - other)
    const content = lines.map(
      ([row, cells]) =>
        `<row r="${row + 1}">${cells
          .sort((one, other) => one.column - other.column)
          .map(({ xml }) => xml)
          .join('')}</row>`,
    )
    return content.length ? [`<sheetData sheetId="${index}">${content.join('')}</sheetData>`] : []
  })
  const namedCells = definedNames.map(({ name, formula, sheet }) => {
    // A name without a sheet belongs to the whole linked workbook and gets no `sheetId`.
    const place = sheet === undefined ? '' : ` sheetId="${sheetNames.indexOf(sheet)}"`
    return `<definedName name="${attributeText(name)}" refersTo="=${attributeText(formula)}"${place}/>`
  })
  return (
    `${HEAD}<externalLink xmlns="${MAIN_NAMESPACE}"><externalBook xmlns:r="${base}" r:id="${target}">` +
    (names.length ? `<sheetNames>${names.join('')}</sheetNames>` : '') +
    (namedCells.length ? `<definedNames>${namedCells.join('')}</definedNames>` : '') +
    (data.length ? `<sheetDataSet>${data.join('')}</sheetDataSet>` : '') +
    '</externalBook></externalLink>'
  )
}
