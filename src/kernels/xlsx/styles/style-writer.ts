/*
 * Writes the styles part back after edits by extending its XML instead of building it anew.
 * `appendStyles` parses the kept source and wraps each list in a `StyleList`, which hands out
 * places after the file's own elements. Named styles are written first, because added cell formats
 * refer to their places; number formats come last, because the steps before ask for their numbers.
 * Lists that were touched are then set into the root element, and the text around the root is
 * kept. `renameThemeFonts` works apart from this, on the source text alone.
 */
import { attributeText, type EditableElement } from '@/ooxml'
import type { CellStyle, NamedCellStyle, WorkbookTheme } from '@/spreadsheet/session/model'
import { completeFormatCode } from '@/text/numbers'
import type { FileIndices } from '../package/bytes/file-indices'
import { withPrefix } from '../package/write/shared-string-writer'
import { sourceElement } from '../package/write/source-element'
import { childOf, childrenOf, parseXmlTree, valueOf, type XmlNode } from '../package/xml-tree'
import { type StyleTable, styleKey } from '../store'
import { writeBorders } from './border'
import { writeFill } from './fill'
import { writeFontContent } from './font'
import type { FormatNumbers } from './format-numbers'
import type { FormatParts, StyleSheet } from './style-sheet'

/**
 * The schema fixes the order of these children, so a list that the file lacks has to be put in at
 * its proper place.
 */
const ORDER = [
  'numFmts',
  'fonts',
  'fills',
  'borders',
  'cellStyleXfs',
  'cellXfs',
  'cellStyles',
  'dxfs',
  'tableStyles',
  'colors',
  'extLst',
]

/** A list of the styles part to which elements are added. */
class StyleList {
  private readonly added: string[] = []
  /**
   * Knows just what `add` put in: an element equal to one of the file's own still gets a new
   * place.
   */
  private readonly places = new Map<string, number>()
  private readonly own: number
  /**
   * Made on first use, and its presence marks the list as changed. Even reading `items()`
   * therefore causes the list to be written again.
   */
  private element: EditableElement | undefined
  private removed = 0

  constructor(
    private readonly root: XmlNode,
    private readonly source: string,
    private readonly name: string,
    private readonly item: string,
    private readonly prefix: string,
  ) {
    this.own = childrenOf(childOf(root, name), item).length
  }

  private get list(): EditableElement {
    return (this.element ??= sourceElement(this.source, childOf(this.root, this.name), this.name, this.prefix))
  }

  /** The file's own elements, to change them where they stand. */
  items(): readonly EditableElement[] {
    return this.list.all(this.item)
  }

  replace(item: EditableElement, xml: string): void {
    this.list.replace(item, withPrefix(xml, this.prefix && `${this.prefix}:`))
  }

  remove(item: EditableElement): void {
    this.list.drop(item)
    // Lowers the written count alone. `own` stays, so places already given out don't move.
    this.removed++
  }

  /** Gives the element's place; equal ones share it. */
  add(xml: string): number {
    let place = this.places.get(xml)
    if (place === undefined) this.places.set(xml, (place = this.append(xml)))
    return place
  }

  append(xml: string): number {
    // `push` gives the new length: with 4 elements in the file, the first added one gets 4 + 1 - 1
    // = 4, the next free zero-based place.
    return this.own + this.added.push(xml) - 1
  }

  get isChanged(): boolean {
    return this.added.length > 0 || this.element !== undefined
  }

  toString(): string {
    const xml = String(this.list.set('count', this.own + this.added.length - this.removed))
    const tag = this.prefix && `${this.prefix}:`
    const items = withPrefix(this.added.join(''), tag)
    // An empty list may be a self-closing tag, which has to be opened to take the items. Otherwise
    // they go before the last closing tag, after the file's own.
    return xml.endsWith('/>')
      ? `${xml.slice(0, -2)}>${items}</${tag}${this.name}>`
      : xml.slice(0, xml.lastIndexOf('</')) + items + xml.slice(xml.lastIndexOf('</'))
  }
}

/**
 * The styles part with the formats that edits added at the end of its lists: what stands there keeps its place.
 * `patches` are added formats of rules, in the order of their places.
 */
export function appendStyles(
  sheet: StyleSheet,
  table: StyleTable,
  indices: FileIndices,
  cellStyles: readonly NamedCellStyle[],
  patches: readonly CellStyle[],
  formatNumbers: FormatNumbers,
): string {
  const { source } = sheet
  const root = parseXmlTree(source)
  // New elements need the namespace prefix that the root is written with: `x:styleSheet` gives
  // `x`, a plain `styleSheet` an empty prefix.
  const written = /^<((?:[\w.-]+:)?)[\w.-]+/.exec(source.slice(root.start))?.[1] ?? ''
  const prefix = written.replace(/:$/, '')
  const list = (name: string, item: string) => new StyleList(root, source, name, item, prefix)
  const fonts = list('fonts', 'font')
  const fills = list('fills', 'fill')
  const borders = list('borders', 'border')
  const formats = list('cellXfs', 'xf')
  const namedFormats = list('cellStyleXfs', 'xf')
  const names = list('cellStyles', 'cellStyle')
  const patchList = list('dxfs', 'dxf')
  const codes = list('numFmts', 'numFmt')
  const codeNumber = (code?: string) => formatNumbers.of(code)

  /** Parts that equal those of the format from which this one was made stay the file's own. */
  const partsOf = (style: CellStyle, base: CellStyle | undefined, parts: FormatParts | undefined) => {
    // Compared by content, not identity. A piece that is kept goes on using the file's element
    // with whatever the model doesn't hold of it.
    const keeps = (one: unknown, other: unknown) =>
      parts !== undefined && base !== undefined && styleKey(one) === styleKey(other)
    // A fill is spread over four fields of the style, and a change in one of them means a new
    // element.
    const fillOf = ({ fill, fillSource, fillPattern, fillGradient }: CellStyle) => ({
      fill,
      fillSource,
      fillPattern,
      fillGradient,
    })
    return {
      numberFormat:
        parts && base && base.numberFormat === style.numberFormat ? parts.numberFormat : codeNumber(style.numberFormat),
      font: keeps(style.font, base?.font)
        ? parts!.font
        : style.font
          ? fonts.add(`<font>${writeFontContent(style.font)}</font>`)
          : 0,
      fill: keeps(fillOf(style), base && fillOf(base)) ? parts!.fill : style.fill ? fills.add(writeFill(style)) : 0,
      border: keeps(style.borders, base?.borders)
        ? parts!.border
        : style.borders
          ? borders.add(writeBorders(style.borders))
          : 0,
    }
  }

  const places = new Map(sheet.namedFormats)
  for (const named of cellStyles) {
    const index = sheet.namedStyles.findIndex(({ name }) => name === named.name)
    const old = sheet.namedStyles[index]
    if (old === named || (old && styleKey(old) === styleKey(named))) continue
    // Written without a base, so its pieces are added or 0, and without `xfId`, which belongs to
    // cell formats.
    const xml = writeFormat(named.style, partsOf(named.style, undefined, undefined), undefined)
    const own = places.get(named.name)
    const format = own === undefined ? undefined : namedFormats.items()[own]
    // With A and B both at 3, a changed A is appended elsewhere and B keeps 3. `places` is updated
    // as the loop runs, so if B changes after that, it is alone at 3 and is replaced there. Place
    // 0 is replaced even when shared, since formats without a named style point to it.
    const isShared = [...places].some(([name, place]) => place === own && name !== named.name)
    // Cells are known by the place: a changed style keeps its own, and names with one look don't share theirs.
    if (format && (!isShared || own === 0)) namedFormats.replace(format, xml)
    else places.set(named.name, namedFormats.append(xml))
    const place = places.get(named.name)!
    if (old) {
      const item = names.items()[index]!.set('xfId', place)
      // Tells programs that this built-in style no longer has its stock look.
      if (old.builtinId !== undefined) item.set('customBuiltin', 1)
    } else {
      const builtin = named.builtinId === undefined ? '' : ` builtinId="${named.builtinId}"`
      names.add(`<cellStyle name="${attributeText(named.name)}" xfId="${place}"${builtin}/>`)
    }
  }
  const left = new Set(cellStyles.map(({ name }) => name))
  // The elements are collected before the first is removed, so that the indices still match. Their
  // formats stay in `cellStyleXfs`, because taking one out would shift the places of those after
  // it.
  const deleted = sheet.namedStyles.flatMap(({ name }, index) => (left.has(name) ? [] : [names.items()[index]!]))
  for (const item of deleted) names.remove(item)

  // Cells of the file name them.
  for (let lost = 0; lost < indices.missing; lost++)
    formats.append('<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>')
  // Appended even when two come out equal: each index needs a place of its own, in this order.
  for (const index of indices.added()) {
    const style = table.get(index)
    let base = table.baseOf(index)
    // A format may be made from another added one, which has no parts in the file. With 20 formats
    // in the file, 25 made from 22 made from 7 goes back to 7; without such an origin, all pieces
    // are written anew.
    while (base !== undefined && base >= sheet.formats.length) base = table.baseOf(base)
    const parts = base === undefined ? undefined : sheet.formats[base]
    const named = (style.namedStyle ? places.get(style.namedStyle) : undefined) ?? 0
    formats.append(writeFormat(style, partsOf(style, base === undefined ? undefined : table.get(base), parts), named))
  }
  for (const patch of patches) patchList.append(writePatch(patch, codeNumber))
  // Has to follow the formats and patches, whose codes get their numbers through `codeNumber`.
  for (const [code, number] of formatNumbers.added()) {
    codes.add(`<numFmt numFmtId="${number}" formatCode="${attributeText(completeFormatCode(code))}"/>`)
  }

  const lists = {
    numFmts: codes,
    fonts,
    fills,
    borders,
    cellStyleXfs: namedFormats,
    cellXfs: formats,
    cellStyles: names,
    dxfs: patchList,
  }
  const element = sourceElement(source, root, 'styleSheet', prefix)
  for (const [name, changed] of Object.entries(lists)) {
    // `isChanged` is asked before the list becomes text, since `toString` creates the element and
    // would make any list count as changed.
    if (changed.isChanged) element.setMarkup(name, String(changed), ORDER)
  }
  return source.slice(0, root.start) + String(element) + source.slice(root.end)
}

/** The styles part with the names that the theme's fonts have now: some programs go by them alone. */
export function renameThemeFonts(source: string, { majorFont, minorFont }: WorkbookTheme): string {
  const fonts = childrenOf(childOf(parseXmlTree(source), 'fonts'), 'font')
  // Goes from the last font to the first: `start` and `end` are offsets in the unchanged source,
  // and a name of another length would shift those of the fonts behind it. Fonts without a major
  // or minor scheme keep their name.
  return fonts.reduceRight((text, font) => {
    const [name, scheme] = [childOf(font, 'name'), valueOf(font, 'scheme')]
    if (!name || (scheme !== 'major' && scheme !== 'minor')) return text
    const renamed = sourceElement(source, name, 'name').set('val', scheme === 'major' ? majorFont : minorFont)
    return text.slice(0, name.start) + String(renamed) + text.slice(name.end)
  }, source)
}

function writeFormat(
  style: CellStyle,
  parts: Pick<FormatParts, 'numberFormat' | 'font' | 'fill' | 'border'>,
  named: number | undefined,
): string {
  const alignment = writeAlignment(style)
  const protection = writeProtection(style)
  // Index 0 stands for the default piece, so it gets no flag: `fontId` 3 adds `applyFont`,
  // `fontId` 0 doesn't.
  const flag = (name: string, applies: unknown) => (applies ? ` ${name}="1"` : '')
  return (
    `<xf numFmtId="${parts.numberFormat}" fontId="${parts.font}" fillId="${parts.fill}" borderId="${parts.border}"` +
    (named === undefined ? '' : ` xfId="${named}"`) +
    flag('quotePrefix', style.quotePrefix) +
    flag('applyNumberFormat', parts.numberFormat) +
    flag('applyFont', parts.font) +
    flag('applyFill', parts.fill) +
    flag('applyBorder', parts.border) +
    flag('applyAlignment', alignment) +
    flag('applyProtection', protection) +
    (alignment || protection ? `>${alignment}${protection}</xf>` : '/>')
  )
}

function writeAlignment(style: CellStyle): string {
  const { horizontalAlignment, verticalAlignment, indent, textRotation, wrapText, shrinkToFit, readingOrder } = style
  const attributes =
    (horizontalAlignment && horizontalAlignment !== 'general' ? ` horizontal="${horizontalAlignment}"` : '') +
    (verticalAlignment ? ` vertical="${verticalAlignment}"` : '') +
    (textRotation ? ` textRotation="${textRotation}"` : '') +
    (wrapText ? ' wrapText="1"' : '') +
    (indent ? ` indent="${indent}"` : '') +
    (shrinkToFit ? ' shrinkToFit="1"' : '') +
    (readingOrder ? ` readingOrder="${readingOrder === 'leftToRight' ? 1 : 2}"` : '')
  return attributes && `<alignment${attributes}/>`
}

function writeProtection({ protection }: CellStyle): string {
  const attributes = (protection?.locked === false ? ' locked="0"' : '') + (protection?.hidden ? ' hidden="1"' : '')
  return attributes && `<protection${attributes}/>`
}

/** A `dxf` element. */
function writePatch(style: CellStyle, codeNumber: (code: string) => number): string {
  // The pieces below follow the order that the schema sets for a `dxf`.
  const font = style.font ? writeFontContent(style.font, 'name', true) : ''
  const code = style.numberFormat
  return (
    '<dxf>' +
    (font && `<font>${font}</font>`) +
    (code ? `<numFmt numFmtId="${codeNumber(code)}" formatCode="${attributeText(code)}"/>` : '') +
    writeFill(style, true) +
    writeAlignment(style) +
    (style.borders ? writeBorders(style.borders) : '') +
    writeProtection(style) +
    '</dxf>'
  )
}
