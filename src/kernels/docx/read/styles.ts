/*
 * Turns the style sheet of a Word document into the paragraph, character and table styles of the
 * model. readStyles first gathers the document defaults, then walks the style elements once and
 * sends each to readStyle or readTableStyle by its type. Defaults are merged into paragraph styles
 * without a base, so that styles built on those can inherit them. Table styles end up as maps of
 * CSS declarations, for the whole table and for regions such as the first row or a band. The CSS
 * helpers leave out what the file doesn't state, because an explicit "off" and silence mean
 * different things once styles are layered.
 */
import {
  type CssDeclarations,
  mergeFormats,
  type ParagraphFormat,
  type TableStyleRegion,
  type TextFormat,
  type WordStyle,
  type WordTableStyle,
} from '@/word/model'
import type { ListDefinition } from '../lists/labels'
import { childOf, childrenNamed, findIn, isOn, numberOf, switchOf, valueOf, type XmlElement } from '../xml/element'
import { defined, readParagraphFormat, readShading, readStyleTextFormat, readTextFormat } from './formats'
import { listFormat } from './numbering'
import { pt, readBorders, readMargins, readWidth, type TableBorders } from './table'
import type { WordTheme } from './theme'

export interface ReadStyles {
  readonly styles: WordStyle[]
  readonly tableStyles: WordTableStyle[]
  /** The default paragraph style when it isn't called "Normal". */
  readonly defaultStyleId?: string
  /** The language of text that names none. */
  readonly language?: string
}

/** The names of built-in styles as people read them; files write many of them in small letters. */
export function displayStyleName(name: string, isCustom: boolean): string {
  // A custom name stays exactly as written. Built-in ones are adjusted: "toc 1" gives "TOC 1",
  // "heading 1" gives "Heading 1", and "table of figures" needs both replacements, the first for
  // its T and the second for its F.
  if (isCustom) return name
  if (/^toc /i.test(name)) return `TOC ${name.slice(4)}`
  return name.replace(/^[a-z]/, (letter) => letter.toUpperCase()).replace(/^Table of figures$/, 'Table of Figures')
}

export function readStyles(
  theme: WordTheme,
  root: XmlElement | undefined,
  lists: readonly ListDefinition[],
): ReadStyles {
  const defaults = childOf(root, 'w:docDefaults')
  // The 10 points stand first so that a size in w:rPrDefault overrides them; they hold just when
  // the document gives none.
  const defaultText: TextFormat = {
    fontSizePt: 10,
    ...readStyleTextFormat(theme, findIn(defaults, 'w:rPrDefault', 'w:rPr')),
  }
  const defaultParagraph = readParagraphFormat(theme, findIn(defaults, 'w:pPrDefault', 'w:pPr'))
  // The line height rule comes back beside the format, not in it, so it is put in under its own
  // key here, as readStyle and readTableStyle do for theirs.
  const base: ParagraphFormat = {
    ...defaultParagraph.format,
    ...(defaultParagraph.lineHeightRule && { __docxStyleLineHeightRule: defaultParagraph.lineHeightRule }),
  }
  const styles: WordStyle[] = []
  const tableStyles: WordTableStyle[] = []
  let defaultStyleId: string | undefined
  // Ids are shared by all types: a table style with the id of an earlier paragraph style is
  // skipped too. Styles without an id all count as '', so the first of them is kept.
  const known = new Set<string>()
  for (const element of childrenNamed(root, 'w:style')) {
    const { 'w:type': type = 'paragraph', 'w:styleId': id = '', 'w:default': isDefault } = element.attributes
    // Some programs write a style twice; the first one holds.
    if (known.has(id)) continue
    known.add(id)
    if (type === 'table') tableStyles.push(readTableStyle(theme, element, id))
    else if (type === 'paragraph' || type === 'character') {
      // A style with a base gets no defaults of its own. Merged in there, they would look like
      // settings of that style and hide what its base says. Character styles don't get them
      // either.
      const isRoot = type === 'paragraph' && valueOf(element, 'w:basedOn') === undefined
      const style = readStyle(theme, element, id, type, lists)
      styles.push(isRoot ? withDefaults(style, base, defaultText) : style)
      // If several paragraph styles are marked as default, the last one read holds.
      if (type === 'paragraph' && isDefault && isOn(isDefault)) defaultStyleId = id
    }
  }
  // Without a marked default or a style with the id "Normal", the defaults might have no style to
  // live in, so one is made and put first. A marked default under another id prevents this and is
  // reported as defaultStyleId instead.
  if (defaultStyleId === undefined && !styles.some((style) => style.id === 'Normal')) {
    styles.unshift(withDefaults({ id: 'Normal', name: 'Normal', builtIn: true, quickStyle: true }, base, defaultText))
  }
  return {
    styles,
    tableStyles,
    ...(defaultStyleId !== undefined && defaultStyleId !== 'Normal' && { defaultStyleId }),
    ...(defaultText.language !== undefined && { language: defaultText.language }),
  }
}

/** A style without a base, with the document's defaults below it. */
function withDefaults(style: WordStyle, paragraph: ParagraphFormat, text: TextFormat): WordStyle {
  const own = { ...style.paragraphFormat }
  // Remembers which values came from the defaults and not from the style. If the defaults give
  // spaceAfterPt 8 and fontSizePt 10 and the style sets just spaceAfterPt, the list is
  // ["fontSizePt"]. After the merge below the two sources can't be told apart any more.
  const keys = [
    ...Object.keys(paragraph).filter((key) => own[key] === undefined),
    ...Object.keys(text).filter((key) => style.textFormat?.[key] === undefined),
  ]
  return {
    ...style,
    paragraphFormat: mergeFormats<ParagraphFormat>(paragraph, own),
    textFormat: mergeFormats<TextFormat>(text, style.textFormat),
    ...(keys.length > 0 && { __docxTableDefaultKeys: keys }),
    ...(text.fontSizePt !== undefined && { __docxDocumentDefaultFontSizePt: text.fontSizePt }),
  }
}

function readStyle(
  theme: WordTheme,
  element: XmlElement,
  id: string,
  type: 'paragraph' | 'character',
  lists: readonly ListDefinition[],
): WordStyle {
  // Without the attribute a style counts as built in, which also lets displayStyleName change its
  // name.
  const isCustom = isOn(element.attributes['w:customStyle'] ?? '0')
  const properties = childOf(element, 'w:pPr')
  const { format, lineHeightRule, borders } = readParagraphFormat(theme, properties)
  const outlineLevel = numberOf(valueOf(properties, 'w:outlineLvl'))
  const numbering = childOf(properties, 'w:numPr')
  const listId = valueOf(numbering, 'w:numId')
  const list = listId === undefined ? undefined : lists.find((one) => one.id === listId)
  // A style may name a list but no level. The level is then the one in the list definition that
  // points back to this style's id; a written w:ilvl goes before it.
  const linkedLevel = list?.levels.find((level) => level.style === id)?.level
  const listLevel = numberOf(valueOf(numbering, 'w:ilvl')) ?? linkedLevel
  // Only the rest of the list format, such as indents, is wanted; type and level are taken out
  // because the style carries listId and listLevel itself. In the object below, the style's own
  // format is spread later and so wins over the list's.
  const { listType: _, listLevel: __, ...listIndents } = listFormat(list, listLevel ?? 0)
  const paragraphFormat: ParagraphFormat = {
    ...listIndents,
    ...format,
    ...(lineHeightRule && { __docxStyleLineHeightRule: lineHeightRule }),
  }
  const textFormat = readStyleTextFormat(theme, childOf(element, 'w:rPr'))
  // Outline levels 0 to 8 are kept and 9, which stands for body text, is dropped. List id "0"
  // means "no list" in WordprocessingML, so neither an id nor a level is passed on for it. The
  // paragraph format is left out for character styles.
  return defined<WordStyle>({
    id,
    name: displayStyleName(valueOf(element, 'w:name') ?? id, isCustom),
    type: type === 'character' ? 'character' : undefined,
    builtIn: !isCustom,
    quickStyle: switchOf(element, 'w:qFormat') ?? false,
    basedOn: valueOf(element, 'w:basedOn'),
    nextStyleId: valueOf(element, 'w:next'),
    linkedStyleId: valueOf(element, 'w:link'),
    paragraphFormat: type === 'paragraph' ? paragraphFormat : undefined,
    textFormat,
    outlineLevel: outlineLevel !== undefined && outlineLevel < 9 ? outlineLevel : undefined,
    listId: listId === '0' ? undefined : listId,
    listLevel: listId === undefined || listId === '0' ? undefined : listLevel,
    __paragraphBorders: borders,
  })
}

const CSS_SIDES = ['top', 'right', 'bottom', 'left'] as const
/**
 * Line styles that have no entry here are drawn solid by borderCss.
 */
const CSS_LINES: Readonly<Record<string, string>> = {
  single: 'solid',
  thick: 'solid',
  none: 'none',
  double: 'double',
  dashed: 'dashed',
  dotted: 'dotted',
}

/**
 * Gives undefined for a side that isn't stated but 'none' for one that is switched off, so that a
 * region can remove a line. A single border of 0.5 points without a color becomes "0.5pt solid
 * #000000".
 */
function borderCss(borders: TableBorders | undefined, side: keyof TableBorders): string | undefined {
  const border = borders?.[side]
  if (!border) return undefined
  if (border.style === 'none') return 'none'
  return `${border.widthPt ?? 0.5}pt ${CSS_LINES[border.style] ?? 'solid'} #${border.color ?? '000000'}`
}

/** Lines between cells go to all cells; lines round the table to the table. */
function tableBorderCss(borders: TableBorders | undefined): { table: CssDeclarations; cell: CssDeclarations } {
  const table: Record<string, string> = {}
  const cell: Record<string, string> = {}
  for (const side of CSS_SIDES) {
    const outer = borderCss(borders, side)
    // A cell's top and bottom come from insideH, its left and right from insideV.
    const inner = borderCss(borders, side === 'top' || side === 'bottom' ? 'insideH' : 'insideV')
    if (outer) table[`border-${side}`] = outer
    if (inner) cell[`border-${side}`] = inner
  }
  return { table, cell }
}

/**
 * Joins what the table says about its cells with what the cell properties say. Margins are merged
 * side by side with the cell's on top, so a cell that sets just the left one keeps the table's
 * other three. For the fill, the cell's shading goes before the table's.
 */
function cellCss(theme: WordTheme, tableProperties: XmlElement | undefined, cell: XmlElement | undefined) {
  const borders = readBorders(theme, childOf(cell, 'w:tcBorders'))
  const margins = { ...readMargins(childOf(tableProperties, 'w:tblCellMar')), ...readMargins(childOf(cell, 'w:tcMar')) }
  const fill = readShading(theme, childOf(cell, 'w:shd')) ?? readShading(theme, childOf(tableProperties, 'w:shd'))
  const alignment = valueOf(cell, 'w:vAlign')
  return defined({
    ...Object.fromEntries(Object.entries(margins).map(([side, value]) => [`padding-${side}`, pt(value)])),
    ...Object.fromEntries(CSS_SIDES.map((side) => [`border-${side}`, borderCss(borders, side)])),
    'background-color': fill && `#${fill}`,
    'vertical-align': alignment === 'center' ? 'middle' : alignment,
  }) as CssDeclarations
}

/**
 * Bold and italic have three states: true gives 700, false gives 400, and undefined gives nothing.
 * The explicit 400 lets a region undo the bold of the layer below it.
 */
function textCss(format: TextFormat): CssDeclarations {
  return defined({
    color: format.color && `#${format.color}`,
    'font-weight': format.bold === undefined ? undefined : format.bold ? '700' : '400',
    'font-style': format.italic === undefined ? undefined : format.italic ? 'italic' : 'normal',
    'font-size': pt(format.fontSizePt),
    'font-family': format.fontFamily,
    'text-transform': format.allCaps ? 'uppercase' : undefined,
  }) as CssDeclarations
}

function paragraphCss(format: ParagraphFormat): CssDeclarations {
  return defined({
    'text-align': format.alignment,
    'margin-top': pt(format.spaceBeforePt),
    'margin-bottom': pt(format.spaceAfterPt),
    'line-height': format.lineSpacing === undefined ? undefined : String(format.lineSpacing),
  }) as CssDeclarations
}

/**
 * Maps the region types of the file to the names in the model. The four corner cells aren't here,
 * since readTableStyle collects them in a list of their own.
 */
const REGIONS: Readonly<Record<string, string>> = {
  firstRow: 'firstRow',
  lastRow: 'lastRow',
  firstCol: 'firstColumn',
  lastCol: 'lastColumn',
  band1Horz: 'band1Horizontal',
  band2Horz: 'band2Horizontal',
  band1Vert: 'band1Vertical',
  band2Vert: 'band2Vertical',
}

function readRegion(theme: WordTheme, element: XmlElement, type: string): TableStyleRegion {
  const properties = childOf(element, 'w:tblPr')
  const borders = tableBorderCss(readBorders(theme, childOf(properties, 'w:tblBorders')))
  // In cellCss the inner table lines come first and the region's own cell borders after them, so a
  // cell border wins on the side it names.
  const maps = {
    tableCss: borders.table,
    cellCss: { ...borders.cell, ...cellCss(theme, properties, childOf(element, 'w:tcPr')) },
    paragraphCss: paragraphCss(readParagraphFormat(theme, childOf(element, 'w:pPr')).format),
    textCss: textCss(readTextFormat(theme, childOf(element, 'w:rPr'))),
  }
  // Maps without a declaration are left out, so a region that sets just text color has type and
  // textCss and nothing else. The test counts keys, so an undefined value left in a map would make
  // it look filled.
  return { type, ...Object.fromEntries(Object.entries(maps).filter(([, css]) => Object.keys(css).length > 0)) }
}

function readTableStyle(theme: WordTheme, element: XmlElement, id: string): WordTableStyle {
  const isCustom = isOn(element.attributes['w:customStyle'] ?? '0')
  const properties = childOf(element, 'w:tblPr')
  const borders = tableBorderCss(readBorders(theme, childOf(properties, 'w:tblBorders')))
  const paragraph = readParagraphFormat(theme, childOf(element, 'w:pPr'))
  const text = readTextFormat(theme, childOf(element, 'w:rPr'))
  const rows = numberOf(valueOf(properties, 'w:tblStyleRowBandSize'))
  const columns = numberOf(valueOf(properties, 'w:tblStyleColBandSize'))
  const cantSplit = switchOf(childOf(element, 'w:trPr'), 'w:cantSplit')
  const regions: TableStyleRegion[] = []
  const cornerRegions: TableStyleRegion[] = []
  for (const region of childrenNamed(element, 'w:tblStylePr')) {
    const type = region.attributes['w:type'] ?? ''
    // A type that is neither in REGIONS nor one of the corners is passed over.
    if (REGIONS[type]) regions.push(readRegion(theme, region, REGIONS[type]))
    else if (/^(nw|ne|sw|se)Cell$/.test(type)) cornerRegions.push(readRegion(theme, region, type))
  }
  const paragraphDefaults: ParagraphFormat = {
    ...paragraph.format,
    ...(paragraph.lineHeightRule && { __docxStyleLineHeightRule: paragraph.lineHeightRule }),
  }
  // An indent of "0pt" is treated like none, so no margin is written for it.
  const indent = readWidth(childOf(properties, 'w:tblInd'))
  // Without w:qFormat, a table style is offered as a quick style unless it is semi-hidden, whereas
  // readStyle falls back to false. cantSplit is turned round, as the model asks whether rows may
  // break; undefined stays undefined.
  return defined<WordTableStyle>({
    id,
    name: displayStyleName(valueOf(element, 'w:name') ?? id, isCustom),
    builtIn: !isCustom,
    quickStyle: switchOf(element, 'w:qFormat') ?? !switchOf(element, 'w:semiHidden'),
    isDefault: isOn(element.attributes['w:default'] ?? '0') || undefined,
    basedOn: valueOf(element, 'w:basedOn'),
    tableCss: { ...borders.table, ...(indent && indent !== '0pt' && { 'margin-inline-start': indent }) },
    cellCss: { ...borders.cell, ...cellCss(theme, properties, childOf(element, 'w:tcPr')) },
    paragraphDefaults: Object.keys(paragraphDefaults).length > 0 ? paragraphDefaults : undefined,
    textDefaults: Object.keys(text).length > 0 ? text : undefined,
    bandSizes: rows === undefined && columns === undefined ? undefined : defined({ rows, columns }),
    allowRowBreakAcrossPages: cantSplit === undefined ? undefined : !cantSplit,
    regions: regions.length > 0 ? regions : undefined,
    cornerRegions: cornerRegions.length > 0 ? cornerRegions : undefined,
  })
}
